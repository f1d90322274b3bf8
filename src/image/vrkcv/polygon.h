#pragma once

#include <cstdint>

namespace vrk::cv::arm {

struct Point {
  int32_t x, y;
};

// Fills closed contours with one colour, by the even-odd rule, and draws their outlines: anti-aliased from line type 16
// on, 8-connected for 0 and 8, else 4-connected. The image has C channels and no gaps between its rows. Coordinates
// have `shift` (0 to 16) fractional bits, and whole ones mark the middle of a pixel; `offset` is added to each. The
// third argument is not read.
template <int C = 1>
void FillPolygon(int height, int width, int, uint8_t* data, const Point* const* contours, const int* counts,
                 int contourCount, const int* color, int lineType, int shift, Point offset);

}  // namespace vrk::cv::arm
