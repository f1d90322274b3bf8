/*
 * Computes operators that work place by place: eltwise, rectifiers, simple functions, and products
 * with factors and shifts. The check, shape and workspace functions come before a run and return a
 * status; the forward functions test the element type again, but mostly take pointers as valid. A
 * forward function then hands its values to a vec_ function, an fmath kernel or Map with a small
 * function for one place. Eltwise, the rectifiers of relu_forward and sigmoid are split with
 * ForRanges, while the others run as one call or a plain loop. No state is kept between calls,
 * except that a moving average, and a power with a beta other than 0, read the old output.
 */
#include "network/oplib/elementwise.h"

#include <cmath>

#include "network/fmath/fmath.h"
#include "network/kernels/lanes.h"
#include "network/oplib/parallel.h"
#include "network/oplib/vec.h"

namespace oplib {
namespace {

using kernels::All, kernels::Fma, kernels::Map, kernels::Max, kernels::Min;

// Map calls the function with four floats at a time or with one, so it takes `auto`, here and in
// the functions below.
void Relu(int64_t count, const float* src, float* dst) {
  const auto rectify = [](auto x) { return Max(x, 0); };
  Map(count, dst, rectify, src);
}

void LeakyRelu(int64_t count, const float* src, float* dst, float slope) {
  const auto rectify = [=](auto x) { return kernels::Leaky(x, slope); };
  Map(count, dst, rectify, src);
}

float32x4_t Clip(float32x4_t x) { return Min(Max(x, 0), 1); }
float Clip(float x) { return std::clamp(x, 0.0f, 1.0f); }  // keeps not-a-number, as the vector does

// Below -3 the factor is 0 and from 3 on it is 1; between them x = 1 gives 4 / 6 * 1 = 0.667. The
// vector multiplies by a rounded 1/6 where the single value divides, so the last bit can depend on
// which of the two handles a place.
float32x4_t HSwish(float32x4_t x) { return Min(Max(x + 3.0f, 0), 6) * (1.0f / 6) * x; }
float HSwish(float x) { return x * (std::clamp(x + 3, 0.0f, 6.0f) / 6); }

// Vectors round the share of the new value before they add, single values that of the old one.
float32x4_t Decay(float32x4_t old, float32x4_t x, float decay) { return Fma(old, vdupq_n_f32(decay), x * (1 - decay)); }
// With decay 0.9, an old value of 10 and a new one of 20 this is 20 * 0.1 + 9 = 11.
float Decay(float old, float x, float decay) { return Fma(x, 1 - decay, old * decay); }

}  // namespace

// Only the maximum asks for room that grows with the element count; the reserve for threads is
// added in all modes. eltwise_forward does not touch the workspace it is given.
OpStatus eltwise_get_workspace_size(const OpContext* context, uint32_t mode, uint64_t, const TensorDesc* input,
                                    const TensorDesc* output, uint64_t* size) {
  if (AnyNull(context, input, output, size)) return kInvalidArguments;
  if (input->elem_type == kUint8) return kNotSupported;
  *size = (mode == kEltwiseMax ? Bytes(input->count, sizeof(float)) : 0) + ThreadReserve(*context, 80);
  return kSuccess;
}

// Alpha and beta are read in all three modes, so neither may be null; the coefficients are passed
// on for the sum alone.
OpStatus eltwise_forward(const OpContext* context, uint32_t mode, uint64_t input_count, const float* coefficients,
                         const float* alpha, const TensorDesc* input, const float* const* src, const float* beta,
                         const TensorDesc*, float* dst, void*) {
  if (context->thread_count < 1) return kInvalidArguments;
  // Half floats on several threads end here with kNotImplemented; on one thread they pass, and the
  // next test answers kNotSupported.
  if (mode > kEltwiseProduct || (input->elem_type == kFloat16 && context->thread_count > 1)) return kNotImplemented;
  if (!IsFloat32(input)) return kNotSupported;
  // The kernels get the range along with the unshifted pointers, because src is a list of inputs.
  // Adding begin to src here would skip inputs, not values.
  ForRanges(*context, input->count, [&](int64_t begin, int64_t end, int) {
    if (mode == kEltwiseMax)
      QMT::fmath::armEltwise_max_normal(input_count, begin, end, src, dst, *alpha, *beta);
    else if (mode == kEltwiseSum)
      QMT::fmath::armEltwise_sum_normal(input_count, begin, end, src, dst, coefficients, *alpha, *beta);
    else
      QMT::fmath::armEltwise_prod_normal(input_count, begin, end, src, dst, *alpha, *beta);
  });
  return kSuccess;
}

OpStatus eltwise_forward_u8(const OpContext*, uint32_t, uint64_t, const float*, const float*, const TensorDesc*,
                            const float* const*, const float*, const TensorDesc*, float*, void*) {
  return kNotSupported;
}

// The shape of the slopes is not compared with the input. For kReluPerChannel the caller must
// provide one slope for each channel, since relu_forward reads that many.
OpStatus prelu_check(const TensorDesc* input, const TensorDesc* slope, const TensorDesc* output) {
  if (AnyNull(input, slope, output)) return kInvalidArguments;
  if (!Is4D(input, output) || !SameDims(input, output)) return kMismatchedDimensions;
  return Require(InSet(input->elem_type, kFloatAndByteTypes) && SameType(input, slope, output));
}

// Tests for null only; the element type is left to relu_forward.
OpStatus prelu_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* slope,
                             const TensorDesc* output) {
  return Require(!AnyNull(context, input, slope, output));
}

// The plain mode does not read the slopes, so they may be null there. The leaky mode needs one.
OpStatus relu_forward(const OpContext* context, uint32_t mode, const TensorDesc* input, const float* src,
                      const TensorDesc*, const float* slopes, const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kNotImplemented;
  if (input->count == 0) return kSuccess;
  if (mode == kReluPerChannel) {
    const int64_t size = input->plane_size();
    // Threads share whole planes, so that one call of LeakyRelu needs only one slope.
    ForRanges(*context, input->plane_count(), [&](int64_t begin, int64_t end, int) {
      // Planes are numbered through all images, and the remainder finds the channel: with 3
      // channels, plane 4 is channel 1 of the second image and takes slopes[1].
      for (int64_t plane = begin; plane < end; ++plane)
        LeakyRelu(size, src + plane * size, dst + plane * size, slopes[plane % input->channels()]);
    });
  } else if (mode == kReluLeaky) {
    // One slope serves all values, so a range may begin and end inside a plane.
    ForRanges(*context, input->count,
              [&](int64_t begin, int64_t end, int) { LeakyRelu(end - begin, src + begin, dst + begin, slopes[0]); });
  } else if (mode == kReluPlain) {
    ForRanges(*context, input->count,
              [&](int64_t begin, int64_t end, int) { Relu(end - begin, src + begin, dst + begin); });
  }
  return kSuccess;
}

OpStatus relu6_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* slope,
                             const TensorDesc* output) {
  return RequireFloat32(input, kInvalidArguments, context, slope, output);
}

OpStatus relu6_forward(const OpContext*, const TensorDesc* input, const float* src, const TensorDesc*,
                       const float* slopes, const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  relu6_kernel(src, input->count, dst, slopes ? slopes[0] : 0);
  return kSuccess;
}

// A slope of 0 takes the plain path, which turns minus infinity into 0, where a product with 0
// would be not-a-number.
void relu6_kernel(const float* src, int64_t count, float* dst, float slope) {
  if (count < 1) return;
  const auto plain = [](auto x) { return Min(Max(x, 0), 6); };
  // The limit applies to the input, before the slope. With slope 0.1, 8 becomes 6 and -20 becomes
  // -2; with a negative slope such as -0.5, -20 becomes 10, above the limit.
  const auto leaky = [=](auto x) { return kernels::Leaky(Min(x, 6), slope); };
  if (slope == 0)
    Map(count, dst, plain, src);
  else
    Map(count, dst, leaky, src);
}

OpStatus abs_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* output) {
  return RequireFloat32(input, kInvalidArguments, context, output);
}

OpStatus abs_forward(const OpContext*, const TensorDesc* input, const float* src, const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kInvalidArguments;
  const auto magnitude = [](auto x) { return kernels::Abs(x); };
  Map(input->count, dst, magnitude, src);
  return kSuccess;
}

OpStatus clip_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* output) {
  return RequireFloat32(input, kNotSupported, context, output);
}

OpStatus clip_forward(const OpContext*, const TensorDesc* input, const float* src, const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  // Clip is overloaded and can't be passed by name; the lambda lets the argument choose between
  // the vector and the single value.
  const auto clip = [](auto x) { return Clip(x); };
  Map(input->count, dst, clip, src);
  return kSuccess;
}

// Does not look at the element type: sigmoid_forward answers kNotImplemented for anything but
// 32-bit floats.
OpStatus sigmoid_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* output) {
  return Require(!AnyNull(context, input, output));
}

OpStatus sigmoid_forward(const OpContext* context, const TensorDesc* input, const float* src, const TensorDesc*,
                         float* dst) {
  if (!IsFloat32(input)) return kNotImplemented;
  ForRanges(*context, input->count,
            [&](int64_t begin, int64_t end, int) { vec_sigmoid(end - begin, src + begin, dst + begin, 1, 0); });
  return kSuccess;
}

OpStatus tanh_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* output) {
  return RequireFloat32(input, kNotSupported, context, output);
}

OpStatus tanh_forward(const OpContext*, const TensorDesc* input, const float* src, const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  vec_tanh(input->count, src, dst, 1, 0);
  return kSuccess;
}

OpStatus hswish_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* output) {
  return RequireFloat32(input, kInvalidArguments, context, output);
}

OpStatus hswish_forward(const OpContext*, const TensorDesc* input, const float* src, const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kInvalidArguments;
  hswish_kernel(src, input->count, dst);
  return kSuccess;
}

// Tests the count itself, as it can also be called without hswish_forward; zero or less writes
// nothing.
void hswish_kernel(const float* src, int64_t count, float* dst) {
  const auto hswish = [](auto x) { return HSwish(x); };
  if (count > 0) Map(count, dst, hswish, src);
}

// The braces fill the fields in the order of their declaration, so reordering ExpDesc would swap
// the values without an error. The same holds for the Log and Power setters.
OpStatus exp_set_param(ExpDesc* desc, float scale, float shift) { return Set(desc, {scale, shift}); }

OpStatus exp_get_param(const ExpDesc* desc, float* scale, float* shift) {
  if (!desc) return kInvalidArguments;
  Give(scale, desc->scale);
  Give(shift, desc->shift);
  return kSuccess;
}

OpStatus exp_check(const ExpDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  return desc ? CheckSameShape(input, output) : kInvalidArguments;
}

// Examines the input alone. The descriptor must still be valid, because exp_forward reads it
// without a test.
OpStatus exp_check_forward(const OpContext*, const ExpDesc*, const TensorDesc* input) {
  return RequireFloat32(input, kNotSupported);
}

// The scaled values go to dst first and are then replaced in place, which needs no buffer and
// allows dst to be src. With scale 2 and shift 1, 0.5 becomes 2 and then e^2 = 7.389.
OpStatus exp_forward(const OpContext*, const ExpDesc* desc, const TensorDesc* input, const float* src,
                     const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  vec_scale_shift(input->count, src, dst, desc->scale, desc->shift);
  vec_exp(input->count, dst, dst);
  return kSuccess;
}

OpStatus log_set_param(LogDesc* desc, float base, float scale, float shift) { return Set(desc, {base, scale, shift}); }

OpStatus log_get_param(const LogDesc* desc, float* base, float* scale, float* shift) {
  if (!desc) return kInvalidArguments;
  Give(base, desc->base);
  Give(scale, desc->scale);
  Give(shift, desc->shift);
  return kSuccess;
}

OpStatus log_check(const LogDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  return desc ? CheckSameShape(input, output) : kInvalidArguments;
}

OpStatus log_check_forward(const OpContext* context, const LogDesc* desc, const TensorDesc* input,
                           const TensorDesc* output) {
  return RequireFloat32(input, kInvalidArguments, context, desc, output);
}

// The loop runs over the count of the output, so the input must hold at least as many values. A
// scaled value of 0 has the logarithm minus infinity, a negative one not-a-number.
OpStatus log_forward(const OpContext*, const LogDesc* desc, const TensorDesc* input, const float* src,
                     const TensorDesc* output, float* dst) {
  if (!IsFloat32(input)) return kNotImplemented;
  const auto [base, scale, shift] = *desc;
  // A logarithm to another base is the natural one divided by that of the base. For base 2 the
  // factor is 1 / 0.6931 = 1.4427, and 8 gives 2.0794 * 1.4427 = 3.
  const float to_base = base > 0 ? static_cast<float>(1 / std::log(double{base})) : 1;
  for (uint64_t i = 0; i < output->count; ++i)
    dst[i] = static_cast<float>(std::log(double{std::fma(src[i], scale, shift)}) * to_base);
  return kSuccess;
}

OpStatus power_set_param(PowerDesc* desc, float power, float scale, float shift) {
  return Set(desc, {power, scale, shift});
}

OpStatus power_get_param(const PowerDesc* desc, float* power, float* scale, float* shift) {
  if (!desc) return kInvalidArguments;
  Give(power, desc->power);
  Give(scale, desc->scale);
  Give(shift, desc->shift);
  return kSuccess;
}

OpStatus power_check(const PowerDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  return desc ? CheckSameShape(input, output) : kInvalidArguments;
}

OpStatus power_check_forward(const OpContext* context, const PowerDesc* desc, const TensorDesc* input,
                             const TensorDesc* output) {
  return RequireFloat32(input, kNotSupported, context, desc, output);
}

// The result is alpha * (scale * x + shift)^power + beta * old output. With power 2, scale 1,
// shift 1, alpha 0.5 and beta 1, an x of 2 over an old 3 gives 0.5 * 9 + 3 = 7.5.
OpStatus power_forward(const OpContext*, const PowerDesc* desc, const float* alpha, const TensorDesc* input,
                       const float* src, const float* beta, const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  const auto [power, scale, shift] = *desc;
  // All three conditions are needed, as this path applies neither alpha nor the old output.
  if (power == 1 && *alpha == 1 && *beta == 0) {  // how most networks use it
    vec_scale_shift(input->count, src, dst, scale, shift);
    return kSuccess;
  }
  for (uint64_t i = 0; i < input->count; ++i) {
    const double result = std::pow(double{std::fma(src[i], scale, shift)}, double{power});
    // When beta is 0 the old output is not read, so an infinity or not-a-number in a fresh buffer
    // can't reach the result.
    dst[i] = static_cast<float>(std::fma(result, double{*alpha}, *beta == 0 ? 0.0 : *beta * dst[i]));
  }
  return kSuccess;
}

// The extents, not the input's descriptor, decide how much is read and written. The bias is read
// only with has_bias and may be null otherwise.
OpStatus scale_forward(const OpContext*, uint64_t outer, uint64_t channels, uint64_t inner, bool has_bias,
                       const TensorDesc* input, const float* src, const float* scale, const float* bias, float* dst) {
  if (!IsFloat32(input)) return kInvalidArguments;
  // Without this, an empty block would still go through all rounds of `outer` for nothing.
  if (Bytes(channels, inner) == 0) return kSuccess;
  // Both pointers move on by one block per channel, while the factors start again for each outer
  // step. With 2 x 3 x 4 values, the block at offset 16 is outer 1, channel 1, and uses scale[1].
  for (uint64_t i = 0; i < outer; ++i)
    for (uint64_t c = 0; c < channels; ++c, src += inner, dst += inner)
      if (has_bias)
        vec_scale_shift(inner, src, dst, scale[c], bias[c]);
      else
        vec_scale(inner, src, dst, scale[c]);
  return kSuccess;
}

OpStatus scales_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* output,
                                   uint64_t* size) {
  // The status doubles as the condition, which relies on kSuccess being 0.
  if (const OpStatus status = RequireFloat32(input, kNotSupported, context, output, size)) return status;
  // Only the numbers of elements must agree; the shapes may differ.
  if (input->count != output->count) return kInvalidArguments;
  *size = 0;
  return kSuccess;
}

// With alpha 2 and beta 1, 3 becomes 7, whatever dst held before.
OpStatus scales_forward(const OpContext*, const float* alpha, const TensorDesc* input, const float* src,
                        const float* beta, const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  vec_scale_shift(input->count, src, dst, *alpha, *beta);
  return kSuccess;
}

// Only the type of x is tested, and its shape sets the loop: y and dst must hold as many floats,
// and `a` one for each plane of x.
OpStatus axpy_forward(const OpContext*, const TensorDesc*, const float* a, const TensorDesc* x_desc, const float* x,
                      const TensorDesc*, const float* y, const TensorDesc*, float* dst) {
  if (!IsFloat32(x_desc)) return kInvalidArguments;
  if (x_desc->count > 0) axpy_kernel(a, x, y, x_desc->plane_count(), x_desc->plane_size(), dst);
  return kSuccess;
}

void axpy_kernel(const float* a, const float* x, const float* y, int64_t planes, int64_t plane_size, float* dst) {
  for (int64_t plane = 0, at = 0; plane < planes; ++plane, at += plane_size) {
    // Both arguments share the type V, so All<V> can give the factor the same form, four equal
    // floats or one. A factor of 2 with x = 3 and y = 1 gives 7.
    const auto add_scaled = [factor = a[plane]]<class V>(V u, V v) { return Fma(u, All<V>(factor), v); };
    Map(plane_size, dst + at, add_scaled, x + at, y + at);
  }
}

OpStatus movingavg_set_param(MovingAvgDesc* desc, float decay) { return Set(desc, {decay}); }

OpStatus movingavg_infer_shape(const MovingAvgDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                               uint64_t* out_dims) {
  return desc ? CopyShape(input, out_ndims, out_dims) : kInvalidArguments;
}

OpStatus movingavg_check(const MovingAvgDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  return desc ? CheckSameFloats4D(input, output) : kInvalidArguments;
}

// The first run copies the input, so dst needs no initial values. Later runs need the same dst
// with the previous average still in it, for it is the only place where that is kept.
OpStatus movingavg_forward(const OpContext*, const TensorDesc* input, const float* src, const MovingAvgDesc* desc,
                           bool first, const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kNotImplemented;
  // The order of the arguments matters: Map is given dst before src, so `old` is the value held so
  // far. Exchanged, the new value would get the share `decay`.
  const auto average = [decay = desc->decay](auto old, auto x) { return Decay(old, x, decay); };
  if (first)
    vec_copy(input->count, src, dst);
  else
    Map(input->count, dst, average, dst, src);
  return kSuccess;
}

}  // namespace oplib
