// How float results become pixels. Not-a-number becomes 0 in bytes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include "base/numeric.h"
#include "image/imgcore/neon.h"
#include "image/imgcore/numeric.h"

namespace imgcore {

struct Rounded {
  uint8_t operator()(float value) const { return RoundToByte(value); }
  // The conversion cuts toward zero and makes negatives 0, so 2.5 gives 3; lanes are not limited
  // to 255 here: 300 stays 300.
  uint32x4_t operator()(float32x4_t value) const { return vcvtq_u32_f32(value + 0.5f); }
};

template <class T = uint8_t>
struct Cut {
  T operator()(float value) const { return base::Saturate<T>(value); }
  uint32x4_t operator()(float32x4_t value) const { return vcvtq_u32_f32(value); }
};

struct AsIs {
  template <class Value>
  Value operator()(Value value) const {
    // -0.0f + 0.0f is +0.0f, but fast-math may drop the addition.
    return value + 0.0f;  // no negative zero
  }
};

struct Finite {
  float operator()(float value) const {
    constexpr float kMax = std::numeric_limits<float>::max();
    // Infinities become ±kMax; not-a-number fails both comparisons and passes through.
    return value > kMax ? kMax : value < -kMax ? -kMax : value;
  }
};

}  // namespace imgcore
