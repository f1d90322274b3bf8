// Numbers as bytes, for all image algorithms.
#pragma once

#include <algorithm>
#include <cstdint>

namespace imgcore {

constexpr uint8_t ClampToByte(int value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); }

// Rounded to the nearest, halves up; 0 for not-a-number.
constexpr uint8_t RoundToByte(float value) {
  return static_cast<uint8_t>(std::min(std::max(0.f, value) + 0.5f, 255.f));
}

}  // namespace imgcore
