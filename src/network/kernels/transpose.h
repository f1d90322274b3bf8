#pragma once

#include <arm_neon.h>

namespace kernels {

inline float32x4x4_t Transpose(const float32x4x4_t& rows) {
  const float32x4x2_t low = vtrnq_f32(rows.val[0], rows.val[1]), high = vtrnq_f32(rows.val[2], rows.val[3]);
  return {{vcombine_f32(vget_low_f32(low.val[0]), vget_low_f32(high.val[0])),
           vcombine_f32(vget_low_f32(low.val[1]), vget_low_f32(high.val[1])),
           vcombine_f32(vget_high_f32(low.val[0]), vget_high_f32(high.val[0])),
           vcombine_f32(vget_high_f32(low.val[1]), vget_high_f32(high.val[1]))}};
}

// Four vectors that lie `step` floats apart.
inline float32x4x4_t LoadRows(const float* from, int64_t step) {
  return {{vld1q_f32(from), vld1q_f32(from + step), vld1q_f32(from + 2 * step), vld1q_f32(from + 3 * step)}};
}
inline void StoreRows(const float32x4x4_t& rows, float* to, int64_t step) {
  for (int i = 0; i < 4; ++i) vst1q_f32(to + i * step, rows.val[i]);
}

}  // namespace kernels
