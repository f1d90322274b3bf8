#include "network/oplib/pooling.h"

#include <arm_neon.h>

#include <cfloat>
#include <cmath>

#include "base/numeric.h"
#include "network/kernels/window.h"
#include "network/oplib/parallel.h"
#include "network/oplib/planes.h"

namespace oplib {
namespace {

using kernels::PoolRange;

enum class Op { kMax, kMaxWithIndex, kPaddedAverage, kAverage };

constexpr bool Averages(Op op) { return op == Op::kPaddedAverage || op == Op::kAverage; }
constexpr float Start(Op op) { return Averages(op) ? 0 : -FLT_MAX; }

// This maximum passes over a quiet not-a-number. That of the packed forms, MaxOfPixels, hands it on: what a window with
// one gives depends on the form that pooling_forward_max takes.
template <Op op>
float Combine(float a, float b) {
  return Averages(op) ? a + b : std::fmax(a, b);
}
template <Op op>
float32x4_t Combine(float32x4_t a, float32x4_t b) {
  return Averages(op) ? a + b : vmaxnmq_f32(a, b);
}

template <Op op>
float Divisor(const PoolRange& rows, const PoolRange& columns) {
  if (rows.Length() < 1 || columns.Length() < 1) return 1;  // of a sum of 0
  return static_cast<float>(op == Op::kAverage ? rows.Length() * columns.Length() : rows.padded * columns.padded);
}

struct Axis {
  Axis(const PoolingDesc& desc, const TensorDesc& input, const TensorDesc& output, int i)
      : window(desc.window[i]), stride(desc.stride[i]), pad(desc.pad[i]), in(input.dims[i]), out(output.dims[i]) {}
  PoolRange Range(int64_t position) const { return {window, stride, pad, position, in}; }

  int64_t window, stride, pad, in, out;
};

// One window, of any size and anywhere. Returns its result; `index` is written only for kMaxWithIndex.
template <Op op>
float PoolOne(const float* plane, int64_t width, const PoolRange& rows, const PoolRange& columns, uint32_t& index) {
  float result = Start(op);
  float32x4_t lanes = vdupq_n_f32(result);
  for (int64_t y = rows.begin; y < rows.end; ++y) {
    const float* row = plane + y * width;
    int64_t x = columns.begin;
    if constexpr (op != Op::kMaxWithIndex)
      for (; x + 4 <= columns.end; x += 4) lanes = Combine<op>(lanes, vld1q_f32(row + x));
    for (; x < columns.end; ++x) {
      if (op == Op::kMaxWithIndex && row[x] > result) index = static_cast<uint32_t>(y * width + x);
      result = Combine<op>(result, row[x]);
    }
  }
  if (!Averages(op)) return std::fmax(result, vmaxnmvq_f32(lanes));
  return (result + (lanes[0] + lanes[1] + lanes[2] + lanes[3])) / Divisor<op>(rows, columns);
}

// Reads 4 * kStride floats. Vector t holds column t of four neighbouring windows.
template <int kStride>
auto LoadTaps(const float* from) {
  struct One {
    float32x4_t val[1];
  };
  if constexpr (kStride == 1) return One{{vld1q_f32(from)}};
  if constexpr (kStride == 2) return vld2q_f32(from);
  if constexpr (kStride == 3) return vld3q_f32(from);
  if constexpr (kStride == 4) return vld4q_f32(from);
}

// Four neighbouring windows that lie inside their rows; `columns` are those of the first.
template <Op op, int kStride>
float32x4_t PoolFour(const float* plane, int64_t width, const PoolRange& rows, const PoolRange& columns,
                     uint32x4_t& index) {
  const uint32x4_t apart = {0, kStride, 2 * kStride, 3 * kStride};
  float32x4_t result = vdupq_n_f32(Start(op));
  for (int64_t y = rows.begin; y < rows.end; ++y)
    for (int64_t x = columns.begin; x < columns.end; x += kStride) {
      const auto taps = LoadTaps<kStride>(plane + y * width + x);
      for (int t = 0; t < kStride; ++t) {
        if (t > 0 && x + t >= columns.end) break;
        if (op == Op::kMaxWithIndex)
          index = vbslq_u32(vcgtq_f32(taps.val[t], result), apart + static_cast<uint32_t>(y * width + x + t), index);
        result = Combine<op>(result, taps.val[t]);
      }
    }
  return Averages(op) ? result * (1 / Divisor<op>(rows, columns)) : result;
}

// With a kStride of 0 the horizontal stride is any, and all windows are taken singly.
template <Op op, int kStride>
void PoolPlane(const Axis across, const Axis down, const float* plane, float* out, uint32_t* indices) {
  // The outputs from `begin` to `end` are taken in fours: their loads stay inside the row.
  int64_t begin = 0, end = 0;
  if constexpr (kStride > 0) {
    const int64_t loaded = base::RoundUp<int64_t>(across.window, kStride);
    begin = (across.pad + kStride - 1) / kStride;
    end = std::min((across.in + across.pad - loaded) / kStride + 1, across.out);
    if (end - begin < 4) begin = end = 0;
  }
  for (int64_t y = 0; y < down.out; ++y) {
    const PoolRange rows = down.Range(y);
    const int64_t row = y * across.out;
    const auto singly = [&](int64_t from, int64_t to) {
      for (int64_t x = from; x < to; ++x) {
        uint32_t index = 0;
        out[row + x] = PoolOne<op>(plane, across.in, rows, across.Range(x), index);
        if (op == Op::kMaxWithIndex) indices[row + x] = index;
      }
    };
    singly(0, begin);
    if constexpr (kStride > 0)
      for (int64_t next = begin; next < end; next += 4) {
        const int64_t x = std::min(next, end - 4);  // the last four may repeat some
        uint32x4_t index = vdupq_n_u32(0);
        const float32x4_t results = PoolFour<op, kStride>(plane, across.in, rows, across.Range(x), index);
        vst1q_f32(out + row + x, results);
        if (op == Op::kMaxWithIndex) vst1q_u32(indices + row + x, index);
      }
    singly(end, across.out);
  }
}

template <Op op>
void PoolPlanes(const OpContext& context, const PoolingDesc& desc, const TensorDesc& input, const float* src,
                const TensorDesc& output, float* dst, uint32_t* indices = nullptr) {
  static constexpr std::array kByStride = {PoolPlane<op, 0>, PoolPlane<op, 1>, PoolPlane<op, 2>, PoolPlane<op, 3>,
                                           PoolPlane<op, 4>};
  if (output.count == 0) return;
  const Axis across(desc, input, output, 0), down(desc, input, output, 1);
  const auto pool = kByStride[desc.stride[0] < kByStride.size() ? desc.stride[0] : 0];
  ForRanges(context, input.plane_count(), [&](int64_t begin, int64_t end, int) {
    for (int64_t plane = begin; plane < end; ++plane) {
      const int64_t at = plane * output.plane_size();
      pool(across, down, src + plane * input.plane_size(), dst + at, indices ? indices + at : nullptr);
    }
  });
}

constexpr auto poolingspecific_max_kernel = PoolPlanes<Op::kMax>;
constexpr auto poolingspecific_average_kernel = PoolPlanes<Op::kPaddedAverage>;

// The maxima of kPixels neighbouring windows at stride 2, in pixels of four lanes.
template <int kWindow, int kPixels>
void MaxOfPixels(const float* in, int64_t in_cols, float32x4_t init, float* out) {
  float32x4_t columns[2 * kPixels + kWindow - 2];
  for (int x = 0; x < std::ssize(columns); ++x) {
    columns[x] = vld1q_f32(in + 4 * x);
    for (int y = 1; y < kWindow; ++y) columns[x] = vmaxq_f32(columns[x], vld1q_f32(in + 4 * (y * in_cols + x)));
  }
  for (int i = 0; i < kPixels; ++i) {
    float32x4_t most = init;
    for (int x = 0; x < kWindow; ++x) most = vmaxq_f32(most, columns[2 * i + x]);
    vst1q_f32(out + 4 * i, most);
  }
}

template <int kWindow>
void MaxPoolC4(const float* in, int64_t rows, int64_t cols, float* out, const float* init) {
  const int64_t in_cols = 2 * cols + kWindow - 2;
  const float32x4_t start = vld1q_f32(init);
  for (int64_t y = 0; y < rows; ++y, in += 8 * in_cols, out += 4 * cols) {
    int64_t x = 0;
    for (; x + 4 <= cols; x += 4) MaxOfPixels<kWindow, 4>(in + 8 * x, in_cols, start, out + 4 * x);
    for (; x < cols; ++x) MaxOfPixels<kWindow, 1>(in + 8 * x, in_cols, start, out + 4 * x);
  }
}

// The extents of the two packed planes along one axis.
struct PackedAxis {
  PackedAxis(int64_t window, int64_t outputs)
      : out(window == 3 ? base::RoundUp<int64_t>(outputs, 4) : outputs), in(2 * out + window - 2) {}
  int64_t out, in;
};

bool HasPackedForm(int64_t window_h, int64_t window_w, int64_t stride_h, int64_t stride_w) {
  return window_h == window_w && (window_w == 2 || window_w == 3) && stride_h == 2 && stride_w == 2;
}

// The workspace holds the pixel that maxima start from, the packed input and the packed output.
template <int kWindow>
void PackedMax(int64_t planes, int64_t height, int64_t width, int64_t out_h, int64_t out_w, int64_t pad_h,
               int64_t pad_w, const float* src, void* workspace, float* dst) {
  const PackedAxis down(kWindow, out_h), across(kWindow, out_w);
  float* const init = static_cast<float*>(workspace);
  float* const in = init + 4;
  float* const out = in + 4 * down.in * across.in;
  std::fill_n(init, 4, -FLT_MAX);
  for (int64_t plane = 0; plane < planes; plane += 4) {
    const int count = static_cast<int>(std::min<int64_t>(planes - plane, 4));
    JoinWindow(src + plane * height * width, count, height, width, -pad_h, -pad_w, down.in, across.in, -FLT_MAX, in);
    MaxPoolC4<kWindow>(in, out_h, across.out, out, init);
    SplitWindow(out, across.out, count, out_h, out_w, dst + plane * out_h * out_w);
  }
}

}  // namespace

OpStatus pooling_set_param_nd(PoolingDesc* desc, uint32_t mode, uint64_t nspatial, const uint64_t* window,
                              const uint64_t* pad, const uint64_t* stride, bool ceil_mode) {
  if (AnyNull(desc, window, pad, stride) || nspatial > 2) return kInvalidArguments;
  desc->nspatial = nspatial;
  std::copy_n(window, nspatial, desc->window);
  std::copy_n(pad, nspatial, desc->pad);
  std::copy_n(stride, nspatial, desc->stride);
  desc->mode = mode;
  desc->ceil_mode = ceil_mode;
  return kSuccess;
}

OpStatus pooling_set_param_2d(PoolingDesc* desc, uint32_t mode, uint64_t window_h, uint64_t window_w, uint64_t pad_h,
                              uint64_t pad_w, uint64_t stride_h, uint64_t stride_w, bool ceil_mode) {
  const uint64_t window[] = {window_w, window_h}, pad[] = {pad_w, pad_h}, stride[] = {stride_w, stride_h};
  return pooling_set_param_nd(desc, mode, 2, window, pad, stride, ceil_mode);
}

OpStatus pooling_set_param_2d_ceil(PoolingDesc* desc, uint32_t mode, uint64_t window_h, uint64_t window_w,
                                   uint64_t pad_h, uint64_t pad_w, uint64_t stride_h, uint64_t stride_w) {
  return pooling_set_param_2d(desc, mode, window_h, window_w, pad_h, pad_w, stride_h, stride_w, true);
}

OpStatus pooling_get_param_nd(const PoolingDesc* desc, uint32_t* mode, uint64_t* nspatial, uint64_t* window,
                              uint64_t* pad, uint64_t* stride, bool* ceil_mode) {
  if (!desc) return kInvalidArguments;
  Give(mode, desc->mode);
  Give(nspatial, desc->nspatial);
  if (window) std::copy_n(desc->window, desc->nspatial, window);
  if (pad) std::copy_n(desc->pad, desc->nspatial, pad);
  if (stride) std::copy_n(desc->stride, desc->nspatial, stride);
  Give(ceil_mode, desc->ceil_mode);
  return kSuccess;
}

OpStatus pooling_get_param_2d(const PoolingDesc* desc, uint32_t* mode, uint64_t* window_h, uint64_t* window_w,
                              uint64_t* pad_h, uint64_t* pad_w, uint64_t* stride_h, uint64_t* stride_w,
                              bool* ceil_mode) {
  if (!desc || desc->nspatial != 2) return kInvalidArguments;
  Give(mode, desc->mode);
  Give(window_h, desc->window[1]);
  Give(window_w, desc->window[0]);
  Give(pad_h, desc->pad[1]);
  Give(pad_w, desc->pad[0]);
  Give(stride_h, desc->stride[1]);
  Give(stride_w, desc->stride[0]);
  Give(ceil_mode, desc->ceil_mode);
  return kSuccess;
}

OpStatus pooling_get_param_2d_noceil(const PoolingDesc* desc, uint32_t* mode, uint64_t* window_h, uint64_t* window_w,
                                     uint64_t* pad_h, uint64_t* pad_w, uint64_t* stride_h, uint64_t* stride_w) {
  return pooling_get_param_2d(desc, mode, window_h, window_w, pad_h, pad_w, stride_h, stride_w, nullptr);
}

OpStatus pooling_infer_shape(const PoolingDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                             uint64_t* out_dims) {
  if (AnyNull(desc, input) || input->ndims != desc->nspatial + 2) return kInvalidArguments;
  Shape shape = ShapeOf(input);
  const bool padded = desc->pad[0] != 0 || desc->pad[1] != 0;
  for (uint64_t i = 0; i < desc->nspatial && out_dims; ++i) {
    if (!InRange(shape[i], desc->window[i], desc->pad[i], desc->stride[i]) || desc->stride[i] == 0)
      return kInvalidArguments;
    shape[i] = kernels::PooledExtent(shape[i], desc->window[i], desc->stride[i], desc->pad[i], desc->ceil_mode, padded);
  }
  return GiveShape(shape, out_ndims, out_dims, input->ndims);
}

OpStatus pooling_check(const PoolingDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  if (AnyNull(desc, input, output) || !SamePlanes(input, output) || desc->mode > kPoolingAverage)
    return kInvalidArguments;
  return Require(std::min({desc->window[0], desc->window[1], desc->stride[0], desc->stride[1]}) > 0);
}

OpStatus pooling_get_workspace_size(const OpContext* context, const PoolingDesc* desc, const TensorDesc* input,
                                    const TensorDesc* output, uint64_t* size) {
  if (AnyNull(context, desc, input, output, size)) return kInvalidArguments;
  *size = 0;
  if (IsFloat32(input))
    max_pooling_packed_workspace_size(context->thread_count, input->height(), input->width(), output->height(),
                                      output->width(), desc->window[1], desc->window[0], desc->stride[1],
                                      desc->stride[0], desc->pad[1], desc->pad[0], input->batch(), nullptr, size);
  return kSuccess;
}

OpStatus pooling_get_forward_workspace_size(const OpContext* context, const PoolingDesc* desc, const TensorDesc* input,
                                            const TensorDesc* output, uint64_t* size) {
  if (!desc || desc->mode == kPoolingMax) return pooling_get_workspace_size(context, desc, input, output, size);
  Give(size, 0);
  return kSuccess;
}

OpStatus pooling_get_index_size(const OpContext* context, const PoolingDesc* desc, const TensorDesc*,
                                const TensorDesc* output, uint64_t* size) {
  if (AnyNull(context, desc, output, size)) return kInvalidArguments;
  *size = Bytes(output->count, sizeof(uint32_t));
  return kSuccess;
}

OpStatus pooling_forward_max(const OpContext* context, const PoolingDesc* desc, const TensorDesc* input,
                             const float* src, const TensorDesc* output, float* dst, void* workspace) {
  if (!IsFloat32(input)) return kNotSupported;
  if (workspace && context->thread_count == 1 && output->count > 0 &&
      HasPackedForm(desc->window[1], desc->window[0], desc->stride[1], desc->stride[0])) {
    const auto packed = desc->window[0] == 3 ? max_pooling_packed_w3s2 : max_pooling_packed_w2s2;
    packed(input->batch(), input->channels(), input->height(), input->width(), output->height(), output->width(),
           desc->pad[1], desc->pad[0], src, workspace, dst);
  } else {
    PoolPlanes<Op::kMax>(*context, *desc, *input, src, *output, dst);
  }
  return kSuccess;
}

OpStatus pooling_forward_max_with_index(const OpContext* context, const PoolingDesc* desc, const TensorDesc* input,
                                        const float* src, const TensorDesc* output, float* dst, uint32_t* index) {
  if (!IsFloat32(input)) return kNotSupported;
  PoolPlanes<Op::kMaxWithIndex>(*context, *desc, *input, src, *output, dst, index);
  return kSuccess;
}

OpStatus pooling_forward_average(const OpContext* context, const PoolingDesc* desc, const TensorDesc* input,
                                 const float* src, const TensorDesc* output, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  if (desc->mode == kPoolingPaddedAverage) PoolPlanes<Op::kPaddedAverage>(*context, *desc, *input, src, *output, dst);
  if (desc->mode == kPoolingAverage) PoolPlanes<Op::kAverage>(*context, *desc, *input, src, *output, dst);
  return kSuccess;
}

OpStatus pooling_forward(const OpContext* context, const PoolingDesc* desc, const float*, const TensorDesc* input,
                         const float* src, const float*, const TensorDesc* output, float* dst, void* workspace) {
  return desc->mode == kPoolingMax ? pooling_forward_max(context, desc, input, src, output, dst, workspace)
                                   : pooling_forward_average(context, desc, input, src, output, dst);
}

void max_pooling_packed_workspace_size(int64_t threads, int64_t, int64_t, int64_t out_h, int64_t out_w,
                                       int64_t window_h, int64_t window_w, int64_t stride_h, int64_t stride_w, int64_t,
                                       int64_t, int64_t batch, bool* ok, uint64_t* size) {
  constexpr uint64_t kPixel = 4 * sizeof(float);
  Give(ok, true);
  *size = 0;
  if (!HasPackedForm(window_h, window_w, stride_h, stride_w)) return;
  const PackedAxis down(window_h, out_h), across(window_w, out_w);
  *size = kPixel + Bytes(threads, down.in, across.in, kPixel) + Bytes(threads, down.out, across.out, kPixel);
  if (threads > 1) *size += Bytes((batch + 3) / 4, 80);
}

void max_pooling_packed_w3s2(int64_t batch, int64_t channels, int64_t height, int64_t width, int64_t out_h,
                             int64_t out_w, int64_t pad_h, int64_t pad_w, const float* src, void* workspace,
                             float* dst) {
  PackedMax<3>(batch * channels, height, width, out_h, out_w, pad_h, pad_w, src, workspace, dst);
}

void max_pooling_packed_w2s2(int64_t batch, int64_t channels, int64_t height, int64_t width, int64_t out_h,
                             int64_t out_w, int64_t pad_h, int64_t pad_w, const float* src, void* workspace,
                             float* dst) {
  PackedMax<2>(batch * channels, height, width, out_h, out_w, pad_h, pad_w, src, workspace, dst);
}

void maxPooling_kernel_armv8_w3s2_o4(const float* in, int64_t rows, int64_t cols, float* out, const float* init) {
  MaxPoolC4<3>(in, rows, cols, out, init);
}

void maxPooling_kernel_armv8_w2s2_o4(const float* in, int64_t rows, int64_t cols, float* out, const float* init) {
  MaxPoolC4<2>(in, rows, cols, out, init);
}

OpStatus poolingspecific_set_param_nd(PoolingSpecificDesc* desc, uint32_t mode, uint64_t nspatial,
                                      const uint64_t* window, const uint64_t* pad, const uint64_t* stride,
                                      uint64_t spe_w, uint64_t spe_h) {
  if (const OpStatus status = pooling_set_param_nd(desc, mode, nspatial, window, pad, stride, true)) return status;
  desc->spe_w = spe_w;
  desc->spe_h = spe_h;
  return kSuccess;
}

OpStatus poolingspecific_set_param(PoolingSpecificDesc* desc, const TensorDesc* input, uint32_t mode, uint64_t spe_w,
                                   uint64_t spe_h) {
  if (!input) return kInvalidArguments;
  const uint64_t wanted[] = {spe_w, spe_h};
  uint64_t window[2], pad[2];
  for (int i = 0; i < 2; ++i) {
    window[i] = wanted[i] ? (input->dims[i] + wanted[i] - 1) / wanted[i] : 0;
    pad[i] = (window[i] * wanted[i] - input->dims[i] + 1) / 2;
  }
  return poolingspecific_set_param_nd(desc, mode, 2, window, pad, window, spe_w, spe_h);
}

OpStatus poolingspecific_check(const PoolingSpecificDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  if (const OpStatus status = pooling_check(desc, input, output)) return status;
  return Require(desc->mode <= kPoolingPaddedAverage && desc->spe_w > 0 && desc->spe_h > 0 &&
                 desc->window[0] > desc->pad[0] && desc->window[1] > desc->pad[1]);
}

OpStatus poolingspecific_get_workspace_size(const OpContext* context, const PoolingSpecificDesc* desc,
                                            const TensorDesc*, const TensorDesc* output, uint64_t* size) {
  if (AnyNull(context, desc, output)) return kInvalidArguments;
  Give(size, 0);
  return kSuccess;
}

OpStatus poolingspecific_forward(const OpContext*, const PoolingSpecificDesc* desc, const TensorDesc* input,
                                 const float* src, const TensorDesc* output, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  poolingspecific_run(desc, input, src, output, dst);
  return kSuccess;
}

void poolingspecific_run(const PoolingSpecificDesc* desc, const TensorDesc* input, const float* src,
                         const TensorDesc* output, float* dst) {
  if (desc->mode > kPoolingPaddedAverage) return;
  const auto kernel = desc->mode == kPoolingMax ? poolingspecific_max_kernel : poolingspecific_average_kernel;
  kernel(OpContext{}, *desc, *input, src, *output, dst, nullptr);
}

}  // namespace oplib
