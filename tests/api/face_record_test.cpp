#include "api/face_record.h"

#include <gtest/gtest.h>

#include <vector>

// Of a dense set, points 120 to 268 lie inside the face.
TEST(FaceRecord, TheBoxLeavesOutInnerPoints) {
  std::vector<cv_point3_t> points(282, {50.9f, 40.9f, 0});
  points[7] = {10.9f, 60, 0};
  points[119] = {50, 90.9f, 0};
  points[120] = {-500, 500, 0};
  points[268] = {900, -900, 0};
  points[269] = {70.9f, 40, 0};
  points[281] = {50, 5.9f, 0};
  cv_face_landmarks_t landmarks{};
  landmarks.points = points.data();
  landmarks.count = 282;
  const cv_rect_t box = RectFromLandmarks(landmarks);
  EXPECT_EQ(box.left, 10);
  EXPECT_EQ(box.top, 5);
  EXPECT_EQ(box.right, 70);
  EXPECT_EQ(box.bottom, 90);
}

TEST(FaceRecord, ExtraPointsAreMadeOfEnoughLandmarks) {
  const base::ApiLog log("test", "test");
  const struct {
    int landmarks;
    ExtraPoints wanted;
    int count;
  } cases[] = {
      {282, ExtraPoints::kDense, 285},     {106, ExtraPoints::kDense, 137},     {21, ExtraPoints::kDense, 21},
      {106, ExtraPoints::kForehead, 137},  {282, ExtraPoints::kForehead, 137},  {105, ExtraPoints::kForehead, 105},
      {106, ExtraPoints::kLandmarks, 106}, {600, ExtraPoints::kLandmarks, 512},
  };
  for (const auto& [landmarks, wanted, count] : cases) {
    std::vector<cv_point3_t> points(landmarks, {50, 40, 0});
    cv_face_result_t face{};
    face.landmarks.points = points.data();
    face.landmarks.count = landmarks;
    AddExtraPoints(log, wanted, face);
    EXPECT_EQ(face.points_ext_count, count) << landmarks;
  }
}
