// The vector exponential.
#pragma once

#include <arm_neon.h>

namespace kernels {

// e^v = fraction * 2^exponent, for v within +-88.37626.
struct SplitExponential {
  float32x4_t fraction;
  int32x4_t exponent;
};

inline SplitExponential SplitExp(float32x4_t v) {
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

}  // namespace kernels
