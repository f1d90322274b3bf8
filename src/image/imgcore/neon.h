// Vectors to and from memory. Unlike those of the intrinsics, the address sanitizer sees these accesses.
#pragma once

#include <arm_neon.h>

#include <cstring>

namespace imgcore {

template <class Vector>
Vector Load(const void* from) {
  Vector vector;
  std::memcpy(&vector, from, sizeof vector);
  return vector;
}

template <class Vector>
void Store(void* to, Vector vector) {
  std::memcpy(to, &vector, sizeof vector);
}

// The first 4, 8, 12 or 16 bytes.
template <int kBytes>
void StoreFirst(void* to, uint8x16_t bytes) {
  uint8_t* out = static_cast<uint8_t*>(to);
  if constexpr (kBytes == 16) return Store(out, bytes);
  if constexpr (kBytes >= 8) Store(out, vget_low_u8(bytes));
  if constexpr (kBytes % 8 == 4) Store(out + kBytes - 4, vgetq_lane_u32(vreinterpretq_u32_u8(bytes), kBytes / 4 - 1));
}

// Sixteen pixels of C bytes, a vector for each channel in `val`.
template <int C>
auto LoadChannels(const uint8_t* pixels) {
  struct Gray {
    uint8x16_t val[1];
  };
  if constexpr (C == 1) return Gray{Load<uint8x16_t>(pixels)};
  if constexpr (C == 2) return vld2q_u8(pixels);
  if constexpr (C == 3) return vld3q_u8(pixels);
  if constexpr (C == 4) return vld4q_u8(pixels);
}

// Eight pixels.
template <int C>
void StoreChannels(uint8_t* pixels, const uint8x8_t (&channels)[C]) {
  if constexpr (C == 1) Store(pixels, channels[0]);
  if constexpr (C == 2) vst2_u8(pixels, (uint8x8x2_t{channels[0], channels[1]}));
  if constexpr (C == 3) vst3_u8(pixels, (uint8x8x3_t{channels[0], channels[1], channels[2]}));
  if constexpr (C == 4) vst4_u8(pixels, (uint8x8x4_t{channels[0], channels[1], channels[2], channels[3]}));
}

}  // namespace imgcore
