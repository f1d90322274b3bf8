// Conversions between number types that saturate instead of being undefined.
#pragma once

#include <cmath>
#include <concepts>
#include <limits>
#include <type_traits>
#include <utility>

namespace base {

// Float to integer, truncated toward zero and limited to the range of To. Not-a-number gives 0.
template <std::integral To, std::floating_point From>
constexpr To Saturate(From value) {
  // max + 1 is a power of two and therefore exact in every floating type.
  constexpr From kEnd = static_cast<From>(std::numeric_limits<To>::max() / 2 + 1) * 2;
  constexpr From kLowest = static_cast<From>(std::numeric_limits<To>::lowest());
  if (!(value > kLowest)) return value == value ? std::numeric_limits<To>::lowest() : To{0};
  return value < kEnd ? static_cast<To>(value) : std::numeric_limits<To>::max();
}

// Integer to integer, limited to the range of To.
template <std::integral To, std::integral From>
constexpr To Saturate(From value) {
  if (std::cmp_less(value, std::numeric_limits<To>::lowest())) return std::numeric_limits<To>::lowest();
  if (std::cmp_greater(value, std::numeric_limits<To>::max())) return std::numeric_limits<To>::max();
  return static_cast<To>(value);
}

// Nearest integer, halves away from zero.
template <std::integral To, std::floating_point From>
To RoundSaturate(From value) {
  return Saturate<To>(std::round(value));
}

template <std::integral T>
constexpr T RoundUp(T value, T multiple) {
  return (value + multiple - 1) / multiple * multiple;
}

}  // namespace base
