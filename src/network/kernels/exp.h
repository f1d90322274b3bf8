// The vector exponential.
#pragma once

#include <arm_neon.h>

#include <initializer_list>

namespace kernels {

// e^x = fraction * 2^exponent. x is limited to +-88.37626 before, so no result is 0 or infinite; not-a-number stays so.
struct SplitExponential {
  float32x4_t fraction;
  int32x4_t exponent;
};

inline SplitExponential SplitExp(float32x4_t x) {
  constexpr float kLimit = 88.37626f;
  const float32x4_t v = vmaxq_f32(vminq_f32(x, vdupq_n_f32(kLimit)), vdupq_n_f32(-kLimit));
  const float32x4_t f = vfmaq_f32(vdupq_n_f32(0.5f), v, vdupq_n_f32(1.442695f));  // v / ln 2, to be rounded down
  const float32x4_t truncated = vcvtq_f32_s32(vcvtq_s32_f32(f));
  const float32x4_t one = vdupq_n_f32(1), half = vdupq_n_f32(0.5f);
  const uint32x4_t above = vandq_u32(vcgtq_f32(truncated, f), vreinterpretq_u32_f32(one));
  const float32x4_t n = vsubq_f32(truncated, vreinterpretq_f32_u32(above));
  float32x4_t r = vfmsq_f32(v, n, vdupq_n_f32(0.693359375f));  // ln 2 in two parts
  r = vfmsq_f32(r, n, vdupq_n_f32(-2.12194440e-4f));
  float32x4_t p = vdupq_n_f32(0.00019875691f);
  for (float coefficient : {0.0013981999f, 0.008333452f, 0.041665796f, 0.16666666f})
    p = vfmaq_f32(vdupq_n_f32(coefficient), r, p);
  p = vfmaq_f32(half, r, p);
  return {vaddq_f32(vfmaq_f32(r, vmulq_f32(r, r), p), one), vcvtq_s32_f32(n)};
}

inline float32x4_t Exp(float32x4_t x) {
  const auto [fraction, exponent] = SplitExp(x);
  // 2^-127 is no normal number, so the power of two comes in two parts.
  const auto power = [](int32x4_t n) { return vreinterpretq_f32_s32(vshlq_n_s32(vaddq_s32(n, vdupq_n_s32(127)), 23)); };
  const int32x4_t half = vshrq_n_s32(exponent, 1);
  return vmulq_f32(vmulq_f32(fraction, power(half)), power(vsubq_s32(exponent, half)));
}

}  // namespace kernels
