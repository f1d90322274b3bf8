/*
 * Undoes the turn, the scaling and the crop of a detector's image, to bring results back to the
 * frame. Boxes are mapped edge by edge, points and matrices through a matrix that is built once
 * with its inverse. Box edges are mirrored at width or height, points at width - 1 or height - 1.
 */
#include "face/common/detection_image.h"

#include <algorithm>

#include "base/numeric.h"
#include "image/sdk_framework/geometry.h"

namespace kvsdk {

cv_rect_t MapDetectionBox(const cv_rect_t& box, int width, int height, int quarter_turns, float scale,
                          const cv_rect_t* crop) {
  const int64_t w = width, h = height;
  const auto [left, top, right, bottom] = box;
  // With w = 100 and one turn, box {10, 20, 30, 60} becomes {20, 70, 60, 90}; scale 0.5 and a crop
  // at (5, 5) make it {45, 145, 125, 185}.
  const struct {
    int64_t left, top, right, bottom;
  } turned[4] = {{left, top, right, bottom},
                 {top, w - right, bottom, w - left},
                 {w - right, h - bottom, w - left, h - top},
                 {h - bottom, left, h - top, right}};
  const auto map = [&](int64_t edge, int origin) {
    // Added in 64 bits, so that a rounded edge near the int limit can't overflow.
    return base::Saturate<int>(int64_t{base::RoundSaturate<int>(static_cast<float>(edge) / scale)} + origin);
  };
  const auto& edges = turned[quarter_turns & 3];
  const int x = crop ? crop->left : 0, y = crop ? crop->top : 0;
  return {map(edges.left, x), map(edges.top, y), map(edges.right, x), map(edges.bottom, y)};
}

DetectionToFrame::DetectionToFrame(int width, int height, int quarter_turns, float scale, const cv_rect_t* crop) {
  const float right = static_cast<float>(width - 1) / scale, bottom = static_cast<float>(height - 1) / scale;
  const float x = crop ? static_cast<float>(crop->left) : 0, y = crop ? static_cast<float>(crop->top) : 0,
              s = 1 / scale;
  const std::array<float, 9> matrices[4] = {{s, 0, x, 0, s, y, 0, 0, 1},
                                            {0, s, x, -s, 0, y + right, 0, 0, 1},
                                            {-s, 0, x + right, 0, -s, y + bottom, 0, 0, 1},
                                            {0, -s, x + bottom, s, 0, y, 0, 0, 1}};
  to_frame_ = matrices[quarter_turns & 3];
  imgbase::InvertMatrix3x3(to_frame_.data(), to_image_.data());
}

void DetectionToFrame::MoveMatrix(float* matrix) const {
  std::array<float, 9> moved;
  for (int i = 0; i < 9; ++i) {
    // For i = 5 this is row 1 times column 2. The product goes to moved first, as matrix is still
    // being read.
    const float *row = matrix + i / 3 * 3, *column = &to_image_[i % 3];
    moved[i] = row[0] * column[0] + row[1] * column[3] + row[2] * column[6];
  }
  std::copy(moved.begin(), moved.end(), matrix);
}

}  // namespace kvsdk
