#include "face/common/landmarks.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

kvsdk::landmarks_result TwoPoints() {
  kvsdk::landmarks_result result;
  result.points = {{1, 2, 3}, {4, 5, 6}};
  result.occlusion = {1, 0};
  result.extra_points = {{7, 8, 9}};
  result.affine_matrix = {9, 8, 7, 6, 5, 4, 3, 2, 1};
  result.input_size = 192;
  result.score = 0.5f;
  result.point_values = {0.25f};  // too short: the rest reads 0
  result.eye_scores[1] = 0.75f;
  result.mouth_score = 0.125f;
  return result;
}

}  // namespace

TEST(Landmarks, RecordsHoldTheirOwnCopies) {
  LandmarksArray records = ToRecords({TwoPoints(), {}}, kIdentityMatrix);
  const cv_face_landmarks_t& record = records[0];
  ASSERT_EQ(record.count, 2);
  EXPECT_EQ(record.points[1].y, 5);
  EXPECT_EQ(record.occlusion[0], 1);
  EXPECT_EQ(record.point_score, 0.5f);
  EXPECT_EQ(record.point_values[0], 0.25f);
  EXPECT_EQ(record.point_values[1], 0);
  EXPECT_EQ(record.extra->affine_mat[0], 9);
  EXPECT_EQ(record.extra->aux0, 192);
  EXPECT_EQ(record.extra->aux2, 0.75f);

  EXPECT_EQ(records[1].points, nullptr);
  EXPECT_EQ(records[1].occlusion, nullptr);
  EXPECT_EQ(records[1].extra->affine_mat[4], 1);
  EXPECT_EQ(records[1].extra->aux0, 112);

  const kvsdk::landmarks_result back = FromRecord(record, kZeroMatrix);
  EXPECT_EQ(back.points[0].x, 1);
  EXPECT_EQ(back.points[0].z, 0);
  EXPECT_EQ(back.affine_matrix, TwoPoints().affine_matrix);

  cv_face_landmarks_t copy{};
  DeepCopyLandmarks(record, copy);
  records.reset();
  EXPECT_EQ(copy.points[0].z, 3);
  EXPECT_EQ(copy.extra->points[0].x, 7);
  EXPECT_EQ(copy.extra->aux2, 0.75f);
  EXPECT_EQ(copy.extra->aux3, 0);
  EXPECT_EQ(ScaleLandmark(copy, 2), CV_E_INVALID_ARGUMENT);
  ReleaseLandmarks(copy);
  EXPECT_EQ(copy.points, nullptr);
}

TEST(Landmarks, UnreadableRecords) {
  cv_face_landmarks_t record{};
  EXPECT_TRUE(IsReadable(record));
  record.count = 3;
  EXPECT_FALSE(IsReadable(record));
  record.count = -1;
  EXPECT_FALSE(IsReadable(record));
  cv_face_landmarks_t copy{};
  DeepCopyLandmarks(record, copy);
  EXPECT_EQ(copy.count, 0);
}

TEST(Landmarks, EyesAndLayouts) {
  std::vector<cv_point2_t> points(106);
  for (int i = 0; i < 106; ++i) points[i] = {static_cast<float>(i), 0};
  points[104] = {0, 0};
  points[105] = {3, 4};
  float distance = -1;
  EXPECT_EQ(cv_face_eye_distance(points.data(), 106, &distance), CV_OK);
  EXPECT_EQ(distance, 5);
  EXPECT_EQ(cv_face_eye_distance(points.data(), 68, &distance), CV_E_INVALID_ARGUMENT);

  std::vector<cv_point2_t> few(21);
  ConvertPoints106To21(points.data(), few.data());
  EXPECT_EQ(few[14].x, 100);
  EXPECT_EQ(few[16].x, 0);
  EXPECT_EQ(cv_face_eye_distance(few.data(), 21, &distance), CV_OK);
  EXPECT_EQ(distance, 5);
}

TEST(Landmarks, TellOpenEyesAndMouthsAndFrontalHeads) {
  cv_point2_t points[106] = {};
  points[105] = {60, 80};  // the eyes lie 100 apart
  points[75] = {0, 10};
  points[73] = {12, 16};
  points[97].y = 10;
  points[102].y = 20;
  points[99].x = 60;
  const auto says = [](auto test, const auto* face, auto... limits) {
    int flag = -1;
    EXPECT_EQ(test(face, nullptr, limits...), CV_E_INVALID_ARGUMENT);
    EXPECT_EQ(test(face, &flag, limits...), CV_OK);
    return flag;
  };
  EXPECT_EQ(says(cv_face_eyes_open, points, 0.1f), 1);
  EXPECT_EQ(says(cv_face_eyes_open, points, 0.11f), 0);  // one eye is not enough
  EXPECT_EQ(says(cv_face_mouth_open, points, 0.3f), 1);
  EXPECT_EQ(says(cv_face_mouth_open, points, 0.31f), 0);
  for (const auto& [pose, frontal] :
       {std::pair{cv_pose_t{-10, 20, -30}, 1}, {{-11, 0, 0}, 0}, {{0, 21, 0}, 0}, {{0, 0, -31}, 0}, {{NAN, 0, 0}, 0}})
    EXPECT_EQ(says(cv_face_pose_frontal, &pose, 10.f, 20.f, 30.f), frontal);
}
