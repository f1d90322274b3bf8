// Convolution as one matrix product: the raw weights times the unfolded input of a whole group.
#include "network/fmath/fmath.h"
#include "network/oplib/conv/convolution.h"
#include "network/oplib/conv/schedule.h"
#include "network/oplib/conv/strided.h"

namespace oplib {
namespace {

// The row of the matrix for one tap of one plane. At the first output that tap lies over (top, left).
void UnfoldTap(const float* plane, int64_t height, int64_t width, int64_t top, int64_t left, int64_t stride_h,
               int64_t stride_w, int64_t out_h, int64_t out_w, float* out) {
  // `begin` and `count` must name exactly the outputs for which this tap falls inside the plane,
  // because the copy below has no bounds check. With top = -1, stride 2, height 5 and three output
  // rows, the tap lands on rows -1, 1 and 3, so the loop runs over y = 1 and 2.
  const kernels::Inside rows(top, stride_h, out_h, height), cols(left, stride_w, out_w, width);
  float* written = out;  // the zeros behind one row and before the next lie together
  // If no column falls inside, the loop is skipped and the last fill clears the whole matrix row.
  for (int64_t y = rows.begin; y < rows.begin + rows.count && cols.count > 0; ++y) {
    float* const to = out + y * out_w + cols.begin;
    // With out_w = 5 and columns 1 to 3 inside, row 0 ends at float 4 and row 1 starts at float 6,
    // so one fill clears floats 4 and 5.
    std::fill(written, to, 0.0f);
    conv::CopyStrided(plane + (top + y * stride_h) * width + left + cols.begin * stride_w, stride_w, cols.count, to);
    written = to + cols.count;
  }
  std::fill(written, out + out_h * out_w, 0.0f);
}

}  // namespace

// Row (c * kernel_h + ky) * kernel_w + kx holds one tap at every output pixel; for a 3 x 3 kernel,
// c = 1, ky = 2, kx = 0 is row 15. This order has to match that of the weights within a filter,
// since the product pairs them by index.
void convolution_im2col(const float* input, int64_t channels, int64_t height, int64_t width, int64_t kernel_h,
                        int64_t kernel_w, int64_t pad_h, int64_t pad_w, int64_t stride_h, int64_t stride_w,
                        int64_t dilation_h, int64_t dilation_w, int64_t out_h, int64_t out_w, float* columns) {
  for (int64_t c = 0; c < channels; ++c)
    for (int64_t ky = 0; ky < kernel_h; ++ky)
      for (int64_t kx = 0; kx < kernel_w; ++kx, columns += out_h * out_w)
        UnfoldTap(input + c * height * width, height, width, ky * dilation_h - pad_h, kx * dilation_w - pad_w, stride_h,
                  stride_w, out_h, out_w, columns);
}

void convolution_im2col_1x1_s2(const float* input, int64_t channels, int64_t height, int64_t width, int64_t, int64_t,
                               int64_t out_h, int64_t out_w, float* columns) {
  convolution_im2col(input, channels, height, width, 1, 1, 0, 0, 2, 2, 1, 1, out_h, out_w, columns);
}

namespace conv {
namespace {

// The threads share the longer side of the product.
bool SplitsPixels(const Conv& conv) { return conv.outputs <= conv.Pixels(); }

// For the product of one thread. The unfolded input lies behind those of all threads.
uint64_t ScratchBytes(const Conv& conv, int threads) {
  const uint64_t depth = Bytes(conv.c, conv.Taps()), pixels = conv.Pixels();
  // Only the side that is split shrinks with the threads, and the share is rounded up to cover the
  // largest one: 64 outputs, 100 pixels and 3 threads give 64 rows by 34 columns.
  const uint64_t rows = SplitsPixels(conv) ? conv.outputs : DivideUp(conv.outputs, threads);
  const uint64_t columns = SplitsPixels(conv) ? DivideUp(pixels, threads) : pixels;
  return QMT::fmath::armGemmNNGetSize<float>(0, rows, columns, depth, depth, pixels, pixels);
}

uint64_t convolution_plain_gemm_get_workspace_size(const Conv& conv, int threads) {
  const bool unfolds = !conv.IsPointwise(1);
  const uint64_t reserve = threads == 1 ? 0 : unfolds ? 160 : 88;
  // `unfolds` acts as a factor 0 or 1, so a pointwise convolution asks for no matrix. The forward
  // lays out its slots without the reserve, which therefore remains as surplus at the end.
  return threads * (ScratchBytes(conv, threads) + reserve) + FloatBytes(unfolds, conv.c, conv.Taps(), conv.Pixels());
}

void convolution_plain_gemm_forward(const OpContext& context, const Conv& conv, const ConvData& data) {
  const int64_t depth = conv.c * conv.Taps(), pixels = conv.Pixels();
  // The slot depends on the thread count, so the workspace must have been sized for the same
  // count.
  const Area scratch{.offset = 0, .slot = ScratchBytes(conv, context.thread_count)};
  const float* matrix = data.in;
  if (!conv.IsPointwise(1)) {
    // The index one past the last worker: with 4 threads the slots 0 to 3 are scratch and the
    // matrix starts where slot 4 would.
    float* const unfolded = scratch.At(data.workspace, context.thread_count);
    // Each channel owns Taps() consecutive rows of the matrix, so the threads write to separate
    // parts.
    ForRanges(context, conv.c, [&](int64_t begin, int64_t end, int) {
      convolution_im2col(data.in + begin * conv.h * conv.w, end - begin, conv.h, conv.w, conv.kernel_h, conv.kernel_w,
                         conv.pad_h, conv.pad_w, conv.stride_h, conv.stride_w, conv.dilation_h, conv.dilation_w,
                         conv.out_h, conv.out_w, unfolded + begin * conv.Taps() * pixels);
    });
    matrix = unfolded;
  }

  // Computes a rectangle of the output. The row steps stay those of the full matrices, so only the
  // starting points move: with 100 pixels, row 2 and column 30 start at float 230 of the output
  // and float 30 of the matrix.
  const auto multiply = [&](int64_t row, int64_t rows, int64_t column, int64_t columns, int worker) {
    float* const out = data.out + row * pixels + column;
    QMT::fmath::armGemmNN<float>(0, rows, columns, depth, depth, data.weights + row * depth, pixels, matrix + column,
                                 scratch.At(data.workspace, worker), pixels, out, 1, 0);
    // Each thread adds the bias to its own rectangle only, so a pixel gets it once under either
    // split.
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

// The weights are read as they come, hence no packing step and a packed size of 0. One function
// serves both forwards, as it takes the number of threads from the context.
const Algorithm kPlainGemm = {
    .supported = [](const Conv&) { return true; },
    .workspace_size = convolution_plain_gemm_get_workspace_size,
    .packed_size = [](const Conv&) { return uint64_t{0}; },
    .prepack = nullptr,
    .forward = convolution_plain_gemm_forward,
    .forward_parallel = convolution_plain_gemm_forward,
};

}  // namespace conv
}  // namespace oplib
