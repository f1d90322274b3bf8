// The row that one tap of a filter sees: every first, second, third ... float of an input row.
#pragma once

#include <arm_neon.h>

#include <cstdint>

namespace oplib::conv {

// Of 4 * kStride floats, those at kLane, kLane + kStride and so on.
template <int kStride, int kLane>
inline float32x4_t LoadEvery(const float* from) {
  if constexpr (kStride == 1) return vld1q_f32(from);
  if constexpr (kStride == 2) return vld2q_f32(from).val[kLane];
  if constexpr (kStride == 3) return vld3q_f32(from).val[kLane];
  if constexpr (kStride == 4) return vld4q_f32(from).val[kLane];
}

// Nothing behind the last float that is used may be read, so the last vector is loaded from further left.
template <int kStride>
__attribute__((always_inline)) inline void CopyVectors(const float* from, int64_t count, float* to) {
  const int64_t last = count - 4;
  const float32x4_t end = LoadEvery<kStride, kStride - 1>(from + last * kStride - (kStride - 1));
  const auto copy = [&](int64_t i) {
    const float32x4_t four = LoadEvery<kStride, 0>(from + i * kStride);
    vst1q_f32(to + i, four);
  };
  if (last > 8) {
    for (int64_t i = 0; i < last; i += 4) copy(i);
  } else {  // the row of a tile, too short for the call of memcpy that compilers make of the loop
    if (last > 0) copy(0);
    if (last > 4) copy(4);
  }
  vst1q_f32(to + last, end);
}

// to[i] = from[i * stride]. Inlined, so that a stride or a count that is constant leaves no branches.
__attribute__((always_inline)) inline void CopyStrided(const float* from, int64_t stride, int64_t count, float* to) {
  if (stride == 1 && count >= 4) return CopyVectors<1>(from, count, to);
  if (stride == 2 && count > 4) return CopyVectors<2>(from, count, to);
  if (stride == 3 && count > 4) return CopyVectors<3>(from, count, to);
  if (stride == 4 && count > 4) return CopyVectors<4>(from, count, to);
  for (int64_t i = 0; i < count; ++i) to[i] = from[i * stride];
}

}  // namespace oplib::conv
