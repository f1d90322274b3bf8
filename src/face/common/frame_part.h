// What an image shows of a frame: a region, resized to the size of the image, then turned clockwise by 0 to 3 quarter
// turns. Points lie where the centres of pixels are, and resizing keeps these; boxes go by the edges of pixels.
#pragma once

#include <array>

#include "cv_face.h"

namespace kvsdk {

class FramePart {
 public:
  // Without a region the image shows the whole frame.
  FramePart(const cv_image_t& image, int quarter_turns, const cv_image_t& frame, const cv_rect_t* region = nullptr);

  // Pixels of the image for one of the frame, along the longer side: the shorter one was rounded.
  float scale() const { return scale_; }

  cv_rect_t BoxInFrame(const cv_rect_t& box) const;

  template <class Point>
  void MoveToFrame(Point& point) const {
    Move(to_frame_, point);
  }
  template <class Point>
  void MoveToImage(Point& point) const {
    Move(to_image_, point);
  }
  // A 3 x 3 matrix that takes points of the image then takes those of the frame.
  void MoveMatrix(float* matrix) const;

 private:
  using Matrix = std::array<float, 9>;

  template <class Point>
  static void Move(const Matrix& matrix, Point& point) {
    const float x = point.x, y = point.y;
    point.x = matrix[0] * x + matrix[1] * y + matrix[2];
    point.y = matrix[3] * x + matrix[4] * y + matrix[5];
  }

  float scale_;
  Matrix to_frame_, to_image_;
};

}  // namespace kvsdk
