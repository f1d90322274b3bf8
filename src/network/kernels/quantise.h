// Floats become codes of up to 8 bits.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "base/numeric.h"

namespace kernels {

// out[i * step] = (in[i] - minimum) / scale, rounded and limited to 0 .. 2^bits - 1. The vector form can differ from
// the single form in half-way cases. Which elements take which is fixed: whole groups the first, the rest the second.
// With a `group` of 0 all take the second.
inline void Quantise(const float* in, int64_t count, int group, int bits, float scale, float minimum, uint8_t* out,
                     int64_t step) {
  const uint32_t most = (1u << std::min(bits, 8)) - 1;
  const float inverse = 1 / scale;
  const int64_t grouped = group ? count / group * group : 0;
  int64_t i = 0;
  for (; i < grouped; ++i) {
    const float t = std::fma(in[i] - minimum, inverse, 0.5f);
    out[i * step] = static_cast<uint8_t>(std::min(base::Saturate<uint32_t>(t), most));
  }
  for (; i < count; ++i) {
    const float t = std::clamp((in[i] - minimum) * inverse, 0.f, static_cast<float>(most));
    out[i * step] = base::RoundSaturate<uint8_t>(t);
  }
}

}  // namespace kernels
