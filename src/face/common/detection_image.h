// Where things that were found in a detector's image lie in the frame. The image is `crop` of the frame (null: all of
// it), scaled by `scale`, then turned clockwise by 0 to 3 quarter turns. Width and height are those of the image.
#pragma once

#include <array>

#include "cv_face.h"

namespace kvsdk {

cv_rect_t MapDetectionBox(const cv_rect_t& box, int width, int height, int quarter_turns, float scale,
                          const cv_rect_t* crop);

class DetectionToFrame {
 public:
  DetectionToFrame(int width, int height, int quarter_turns, float scale, const cv_rect_t* crop);

  template <class Point>
  void MovePoint(Point& point) const {
    const float x = point.x, y = point.y;
    point.x = to_frame_[0] * x + to_frame_[1] * y + to_frame_[2];
    point.y = to_frame_[3] * x + to_frame_[4] * y + to_frame_[5];
  }
  // A 3 x 3 matrix that takes points of the image then takes those of the frame.
  void MoveMatrix(float* matrix) const;

 private:
  std::array<float, 9> to_frame_, to_image_;
};

}  // namespace kvsdk
