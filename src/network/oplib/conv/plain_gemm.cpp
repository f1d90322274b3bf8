// Convolution as one matrix product: the raw weights times the unfolded input of a whole group.
#include "network/fmath/fmath.h"
#include "network/oplib/conv/schedule.h"
#include "network/oplib/conv/strided.h"

namespace oplib::conv {
namespace {

// The row of the matrix for one tap of one plane. At the first output that tap lies over (top, left). Inlined, because
// the copying loops run out of registers otherwise.
[[gnu::always_inline]] inline void UnfoldTap(const Conv& conv, const float* plane, int64_t top, int64_t left,
                                             float* out) {
  const kernels::Inside rows(top, conv.stride_h, conv.out_h, conv.h), cols(left, conv.stride_w, conv.out_w, conv.w);
  float* written = out;  // the zeros behind one row and before the next lie together
  for (int64_t y = rows.begin; y < rows.begin + rows.count && cols.count > 0; ++y) {
    float* const to = out + y * conv.out_w + cols.begin;
    std::fill(written, to, 0.0f);
    CopyStrided(plane + (top + y * conv.stride_h) * conv.w + left + cols.begin * conv.stride_w, conv.stride_w,
                cols.count, to);
    written = to + cols.count;
  }
  std::fill(written, out + conv.Pixels(), 0.0f);
}

}  // namespace

void Unfold(const Conv& conv, const float* planes, int64_t count, float* columns) {
  for (int64_t plane = 0; plane < count; ++plane)
    for (int64_t ky = 0; ky < conv.kernel_h; ++ky)
      for (int64_t kx = 0; kx < conv.kernel_w; ++kx, columns += conv.Pixels())
        UnfoldTap(conv, planes + plane * conv.h * conv.w, ky * conv.dilation_h - conv.pad_h,
                  kx * conv.dilation_w - conv.pad_w, columns);
}

namespace {

// The threads share the longer side of the product.
bool SplitsPixels(const Conv& conv) { return conv.outputs <= conv.Pixels(); }

// For the product of one thread. The unfolded input lies behind those of all threads.
uint64_t ScratchBytes(const Conv& conv, int threads) {
  const uint64_t depth = Bytes(conv.c, conv.Taps()), pixels = conv.Pixels();
  const uint64_t rows = SplitsPixels(conv) ? conv.outputs : DivideUp(conv.outputs, threads);
  const uint64_t columns = SplitsPixels(conv) ? DivideUp(pixels, threads) : pixels;
  return QMT::fmath::armGemmNNGetSize<float>(0, rows, columns, depth, depth, pixels, pixels);
}

uint64_t convolution_plain_gemm_get_workspace_size(const Conv& conv, int threads) {
  const bool unfolds = !conv.IsPointwise(1);
  const uint64_t reserve = threads == 1 ? 0 : unfolds ? 160 : 88;
  return threads * (ScratchBytes(conv, threads) + reserve) + FloatBytes(unfolds, conv.c, conv.Taps(), conv.Pixels());
}

void convolution_plain_gemm_forward(const OpContext& context, const Conv& conv, const ConvData& data) {
  const int64_t depth = conv.c * conv.Taps(), pixels = conv.Pixels();
  const Area scratch{.offset = 0, .slot = ScratchBytes(conv, context.thread_count)};
  const float* matrix = data.in;
  if (!conv.IsPointwise(1)) {
    float* const unfolded = scratch.At(data.workspace, context.thread_count);
    ForRanges(context, conv.c, [&](int64_t begin, int64_t end, int) {
      Unfold(conv, data.in + begin * conv.h * conv.w, end - begin, unfolded + begin * conv.Taps() * pixels);
    });
    matrix = unfolded;
  }

  const auto multiply = [&](int64_t row, int64_t rows, int64_t column, int64_t columns, int worker) {
    float* const out = data.out + row * pixels + column;
    QMT::fmath::armGemmNN<float>(0, rows, columns, depth, depth, data.weights + row * depth, pixels, matrix + column,
                                 scratch.At(data.workspace, worker), pixels, out, 1, 0);
    if (data.bias) QMT::fmath::armMatrixAddColVector(0, rows, columns, pixels, data.bias + row, out, 1, 1);
  };
  if (SplitsPixels(conv))
    ForRanges(context, pixels,
              [&](int64_t begin, int64_t end, int worker) { multiply(0, conv.outputs, begin, end - begin, worker); });
  else
    ForRanges(context, conv.outputs,
              [&](int64_t begin, int64_t end, int worker) { multiply(begin, end - begin, 0, pixels, worker); });
}

}  // namespace

const Algorithm kPlainGemm = {
    .supported = [](const Conv&) { return true; },
    .workspace_size = convolution_plain_gemm_get_workspace_size,
    .packed_size = [](const Conv&) { return uint64_t{0}; },
    .prepack = nullptr,
    .forward = convolution_plain_gemm_forward,
    .forward_parallel = convolution_plain_gemm_forward,
};

}  // namespace oplib::conv
