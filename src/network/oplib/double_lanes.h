// Floats that are computed in double precision, two at a time.
#pragma once

#include <arm_neon.h>

#include <initializer_list>

namespace oplib {

// function(x...), which works on pairs of doubles, for four floats or for one.
template <class Function, class... Others>
float32x4_t InDouble(Function function, float32x4_t x, Others... others) {
  const float64x2_t low = function(vcvt_f64_f32(vget_low_f32(x)), vcvt_f64_f32(vget_low_f32(others))...);
  return vcvt_high_f32_f64(vcvt_f32_f64(low), function(vcvt_high_f64_f32(x), vcvt_high_f64_f32(others)...));
}
template <class Function, class... Others>
float InDouble(Function function, float x, Others... others) {
  return static_cast<float>(function(vdupq_n_f64(x), vdupq_n_f64(others)...)[0]);
}

// e^x to about 12 digits. x is limited to +-708 before, so the result is a normal number; not-a-number stays so.
inline float64x2_t Exp(float64x2_t x) {
  constexpr double kLimit = 708, kLn2 = 0.6931471805599453;
  x = vmaxq_f64(vminq_f64(x, vdupq_n_f64(kLimit)), vdupq_n_f64(-kLimit));
  const float64x2_t n = vrndnq_f64(x * (1 / kLn2)), r = vfmsq_f64(x, n, vdupq_n_f64(kLn2));  // e^x = 2^n * e^r
  float64x2_t series = vdupq_n_f64(1.0 / 3628800);
  for (double factorial : {362880, 40320, 5040, 720, 120, 24, 6, 2, 1, 1})
    series = vfmaq_f64(vdupq_n_f64(1 / factorial), series, r);
  return vreinterpretq_f64_s64(vaddq_s64(vreinterpretq_s64_f64(series), vshlq_n_s64(vcvtq_s64_f64(n), 52)));
}

// To about 10 digits. Near 0, where the difference would lose them, it is x itself.
inline float64x2_t Tanh(float64x2_t x) {
  return vbslq_f64(vcaltq_f64(x, vdupq_n_f64(1e-5)), x, 1.0 - 2.0 / (Exp(x + x) + 1.0));
}

}  // namespace oplib
