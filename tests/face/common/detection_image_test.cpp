#include "face/common/detection_image.h"

#include <gtest/gtest.h>

#include <utility>

// A region from (100, 50) on, enlarged to 60 x 40 pixels, and then turned clockwise.
TEST(DetectionImage, ItsPointsLieInTheFrame) {
  const cv_rect_t crop = {100, 50, 130, 70};
  const float scale = 2;
  for (int turns = 0; turns < 4; ++turns) {
    int width = 60, height = 40;
    cv_point2_t point = {2 * 7, 2 * 4};  // that of the frame at (107, 54)
    for (int turn = 0; turn < turns; ++turn) {
      point = {static_cast<float>(height - 1) - point.y, point.x};
      std::swap(width, height);
    }
    const kvsdk::DetectionToFrame to_frame(width, height, turns, scale, &crop);
    float matrix[] = {1, 2, 3, 5, 7, 11, 0, 0, 1};  // gives the same for both places
    const float x = point.x + 2 * point.y + 3, y = 5 * point.x + 7 * point.y + 11;
    to_frame.MovePoint(point);
    EXPECT_NEAR(point.x, 107, 1e-4) << turns;
    EXPECT_NEAR(point.y, 54, 1e-4) << turns;
    to_frame.MoveMatrix(matrix);
    EXPECT_NEAR(matrix[0] * 107 + matrix[1] * 54 + matrix[2], x, 1e-2) << turns;
    EXPECT_NEAR(matrix[3] * 107 + matrix[4] * 54 + matrix[5], y, 1e-2) << turns;
  }
}
