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

}  // namespace imgcore
