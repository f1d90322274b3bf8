// Boxes whose sides are turned about their centre. As a cv_rect_t they are stored the way they lie before the turn.
#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>

#include "base/numeric.h"
#include "cv_face.h"

namespace kvsdk {

inline double Radians(float degrees) { return degrees * std::numbers::pi / 180; }

// The rounding of crops and boxes: halves up, and whole numbers below 0 also move up by 1.
inline int RoundPixel(float value) { return base::Saturate<int>(double{value} + 0.5); }

struct CentredBox {
  float x, y;           // the centre
  float width, height;  // along the box's own axes

  CentredBox(float x, float y, float width, float height) : x(x), y(y), width(width), height(height) {}
  explicit CentredBox(const cv_rect_t& rect)
      : CentredBox(static_cast<float>(int64_t{rect.left} + rect.right) * 0.5f,
                   static_cast<float>(int64_t{rect.top} + rect.bottom) * 0.5f,
                   static_cast<float>(int64_t{rect.right} - rect.left),
                   static_cast<float>(int64_t{rect.bottom} - rect.top)) {}

  cv_rect_t ToRect() const {
    return {RoundPixel(x - width / 2), RoundPixel(y - height / 2), RoundPixel(x + width / 2),
            RoundPixel(y + height / 2)};
  }

  // An upright box of about the same place when this one is turned by `radians`: the sides change over smoothly.
  CentredBox UprightExtent(float radians) const {
    const float mean = (width + height) / 2, shift = std::cos(2 * radians) * (width - height) / 2;
    return {x, y, mean + shift, mean - shift};
  }
};

}  // namespace kvsdk
