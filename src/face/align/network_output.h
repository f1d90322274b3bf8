// Points in the outputs of a landmark network.
#pragma once

#include <span>

#include "face/common/landmarks.h"
#include "face/common/outputs.h"

namespace kvsdk {

// As many points as there are values; the others are 0. z stays.
inline void FillPoints(std::span<const float> values, std::span<Point3f> points) {
  for (size_t i = 0; i < points.size(); ++i) {
    const bool given = 2 * i + 1 < values.size();
    points[i].x = given ? values[2 * i] : 0;
    points[i].y = given ? values[2 * i + 1] : 0;
  }
}

}  // namespace kvsdk
