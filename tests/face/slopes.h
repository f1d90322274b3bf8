// A picture whose colours tell the place.
#pragma once

#include "image/cimage/test_image.h"

struct Slopes : TestImage {
  static constexpr int kWidth = 80, kHeight = 60;

  // In the plane of blue, green or red.
  static float Colour(int plane, float x, float y) {
    constexpr float kSlopes[3][2] = {{3, 0}, {0, 4}, {1, 2}};
    return kSlopes[plane][0] * x + kSlopes[plane][1] * y;
  }

  Slopes() : TestImage(CV_PIX_FMT_BGR888, kWidth, kHeight, Bytes(3 * kWidth * kHeight), 3 * kWidth) {
    for (int i = 0; i < 3 * kWidth * kHeight; ++i)
      bytes[i] = static_cast<uint8_t>(Colour(i % 3, i / 3 % kWidth, i / 3 / kWidth));
  }
};
