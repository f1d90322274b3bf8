/*
 * Builds the matrix that takes pixel centres of a resized and turned image to the frame, together
 * with its inverse. Points and matrices use these directly. Boxes are shifted by half a pixel
 * before and after, since their edges lie between centres.
 */
#include "face/common/frame_part.h"

#include <algorithm>
#include <utility>

#include "base/numeric.h"
#include "image/sdk_framework/geometry.h"

namespace kvsdk {

FramePart::FramePart(const cv_image_t& image, int quarter_turns, const cv_image_t& frame, const cv_rect_t* region) {
  const auto [x, y, end_x, end_y] = region ? *region : cv_rect_t{0, 0, frame.width, frame.height};
  const auto width = static_cast<float>(end_x - x), height = static_cast<float>(end_y - y);
  auto columns = static_cast<float>(image.width), rows = static_cast<float>(image.height);
  // An odd turn has swapped the image's sides; the steps below need them as they were.
  if (quarter_turns & 1) std::swap(columns, rows);  // before the turn
  scale_ = std::max(columns, rows) / std::max(width, height);

  // The centres of the first and the last pixel in the frame, and the step from one to the next.
  const float step_x = width / columns, step_y = height / rows;
  // A region 200 wide from x = 0 shown in 100 columns has step 2. The first pixel covers frame
  // pixels 0 and 1, so left is 0.5, and right is 0.5 + 99 * 2 = 198.5.
  const float left = static_cast<float>(x) + (step_x - 1) / 2, right = left + (columns - 1) * step_x;
  const float top = static_cast<float>(y) + (step_y - 1) / 2, bottom = top + (rows - 1) * step_y;
  const Matrix matrices[4] = {{step_x, 0, left, 0, step_y, top, 0, 0, 1},
                              {0, step_x, left, -step_y, 0, bottom, 0, 0, 1},
                              {-step_x, 0, right, 0, -step_y, bottom, 0, 0, 1},
                              {0, -step_x, right, step_y, 0, top, 0, 0, 1}};
  to_frame_ = matrices[quarter_turns & 3];
  imgbase::InvertMatrix3x3(to_frame_.data(), to_image_.data());
}

cv_rect_t FramePart::BoxInFrame(const cv_rect_t& box) const {
  // An edge lies half a pixel before the centre.
  const auto corner = [&](int x, int y) {
    cv_point2_t point = {static_cast<float>(x) - 0.5f, static_cast<float>(y) - 0.5f};
    MoveToFrame(point);
    return std::pair(base::RoundSaturate<int>(point.x + 0.5f), base::RoundSaturate<int>(point.y + 0.5f));
  };
  const auto [x1, y1] = corner(box.left, box.top);
  const auto [x2, y2] = corner(box.right, box.bottom);
  // A turn can exchange the corners, so the edges are sorted again.
  return {std::min(x1, x2), std::min(y1, y2), std::max(x1, x2), std::max(y1, y2)};
}

void FramePart::MoveMatrix(float* matrix) const {
  Matrix moved;
  for (int i = 0; i < 9; ++i) {
    const float *row = matrix + i / 3 * 3, *column = &to_image_[i % 3];
    moved[i] = row[0] * column[0] + row[1] * column[3] + row[2] * column[6];
  }
  std::copy(moved.begin(), moved.end(), matrix);
}

}  // namespace kvsdk
