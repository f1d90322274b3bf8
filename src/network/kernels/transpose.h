// Four rows become four columns: vectors, and whole planes.
#pragma once

#include <arm_neon.h>

#include <array>
#include <cstdint>

namespace kernels {

inline float32x4x4_t Transpose(const float32x4x4_t& rows) {
  const auto halves = [](float32x4_t x) { return vreinterpretq_f64_f32(x); };
  const auto low = [&](float32x4_t a, float32x4_t b) {
    return vreinterpretq_f32_f64(vzip1q_f64(halves(a), halves(b)));
  };
  const auto high = [&](float32x4_t a, float32x4_t b) {
    return vreinterpretq_f32_f64(vzip2q_f64(halves(a), halves(b)));
  };
  const float32x4x2_t top = vtrnq_f32(rows.val[0], rows.val[1]), bottom = vtrnq_f32(rows.val[2], rows.val[3]);
  return {{low(top.val[0], bottom.val[0]), low(top.val[1], bottom.val[1]), high(top.val[0], bottom.val[0]),
           high(top.val[1], bottom.val[1])}};
}

// Four vectors that lie `step` floats apart.
inline float32x4x4_t LoadRows(const float* from, int64_t step) {
  return {{vld1q_f32(from), vld1q_f32(from + step), vld1q_f32(from + 2 * step), vld1q_f32(from + 3 * step)}};
}
inline void StoreRows(const float32x4x4_t& rows, float* to, int64_t step) {
  for (int i = 0; i < 4; ++i) vst1q_f32(to + i * step, rows.val[i]);
}

// Up to four planes, `distance` floats apart, on one side; pixels of four lanes on the other. `size` values of each
// plane are moved. Lanes without a plane become 0.
template <int kLanes>
void JoinPlanes(const float* planes, int64_t distance, int64_t size, float* pixels) {
  int64_t i = 0;
  for (; i < size - 3; i += 4) {
    const auto load = [&](int lane) {
      return lane < kLanes ? vld1q_f32(planes + lane * distance + i) : vdupq_n_f32(0);
    };
    vst4q_f32(pixels + 4 * i, (float32x4x4_t{load(0), load(1), load(2), load(3)}));
  }
  for (; i < size; ++i)
    for (int lane = 0; lane < 4; ++lane) pixels[4 * i + lane] = lane < kLanes ? planes[lane * distance + i] : 0;
}

template <int kLanes>
void SplitPlanes(const float* pixels, int64_t distance, int64_t size, float* planes) {
  int64_t i = 0;
  for (; i < size - 3; i += 4) {
    const float32x4x4_t lanes = vld4q_f32(pixels + 4 * i);
    for (int lane = 0; lane < kLanes; ++lane) vst1q_f32(planes + lane * distance + i, lanes.val[lane]);
  }
  for (; i < size; ++i)
    for (int lane = 0; lane < kLanes; ++lane) planes[lane * distance + i] = pixels[4 * i + lane];
}

// The same for 1 to 4 planes, counted at run time.
inline void JoinPlanes(const float* planes, int count, int64_t distance, int64_t size, float* pixels) {
  static constexpr std::array kJoin = {JoinPlanes<1>, JoinPlanes<2>, JoinPlanes<3>, JoinPlanes<4>};
  kJoin[count - 1](planes, distance, size, pixels);
}
inline void SplitPlanes(const float* pixels, int count, int64_t distance, int64_t size, float* planes) {
  static constexpr std::array kSplit = {SplitPlanes<1>, SplitPlanes<2>, SplitPlanes<3>, SplitPlanes<4>};
  kSplit[count - 1](pixels, distance, size, planes);
}

}  // namespace kernels
