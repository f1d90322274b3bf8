#include "face/common/landmarks.h"

#include <gmock/gmock.h>

#include <cmath>

using testing::ElementsAre;

namespace {

// A value of its own in every field.
kvsdk::landmarks_result TwoPoints() {
  kvsdk::landmarks_result result;
  result.points = {{1, 2, 3}, {4, 5, 6}};
  result.occlusion = {1, 0};
  result.extra_points = {{7, 8, 9}};
  result.affine_matrix = {11, 12, 13, 14, 15, 16, 17, 18, 19};
  result.input_size = 20;
  result.aux_i0 = 21;
  result.aux_f0 = 22;
  result.score = 23;
  result.point_values = {24};  // too short: the rest reads 0
  result.aux_i1 = 25;
  result.aux_i2 = 26;
  result.eye_scores[0] = 27;
  result.eye_scores[1] = 28;
  result.mouth_score = 29;
  return result;
}

void ExpectTwoPoints(const cv_face_landmarks_t& record, float mouth_score) {
  const auto numbers = [](const cv_point3_t& point) { return std::vector{point.x, point.y, point.z}; };
  ASSERT_EQ(record.count, 2);
  ASSERT_TRUE(record.occlusion && record.point_values && record.extra && record.extra->points);
  EXPECT_THAT(numbers(record.points[0]), ElementsAre(1, 2, 3));
  EXPECT_THAT(numbers(record.points[1]), ElementsAre(4, 5, 6));
  EXPECT_THAT(std::vector(record.occlusion, record.occlusion + 2), ElementsAre(1, 0));
  EXPECT_THAT(std::vector(record.point_values, record.point_values + 2), ElementsAre(24, 0));
  EXPECT_EQ(record.aux0, 21);
  EXPECT_EQ(record.aux1, 22);
  EXPECT_EQ(record.point_score, 23);
  EXPECT_EQ(record.aux2, 25);
  EXPECT_EQ(record.aux3, 26);
  const cv_face_extra_landmarks_t& extra = *record.extra;
  EXPECT_THAT(extra.affine_mat, ElementsAre(11, 12, 13, 14, 15, 16, 17, 18, 19));
  ASSERT_EQ(extra.count, 1);
  EXPECT_THAT(numbers(extra.points[0]), ElementsAre(7, 8, 9));
  EXPECT_EQ(extra.aux0, 20);
  EXPECT_EQ(extra.aux1, 27);
  EXPECT_EQ(extra.aux2, 28);
  EXPECT_EQ(extra.aux3, mouth_score);
}

// A frame of 20 x 5 pixels in an image of 30 x 10.
kvsdk::FramePart Enlarged() {
  cv_image_t image{}, frame{};
  image.width = 30;
  image.height = 10;
  frame.width = 20;
  frame.height = 5;
  return {image, 0, frame};
}

}  // namespace

TEST(Landmarks, RecordsHoldTheirOwnCopies) {
  LandmarksArray records = ToRecords({{}, TwoPoints()}, kIdentityMatrix);
  ExpectTwoPoints(records[1], 29);
  EXPECT_EQ(records[0].points, nullptr);
  EXPECT_EQ(records[0].occlusion, nullptr);
  EXPECT_THAT(records[0].extra->affine_mat, ElementsAre(1, 0, 0, 0, 1, 0, 0, 0, 1));
  EXPECT_EQ(records[0].extra->aux0, 112);

  kvsdk::landmarks_result back = FromRecord(records[1], kZeroMatrix);
  EXPECT_EQ(back.points[1].x, 4);
  EXPECT_EQ(back.points[1].y, 5);
  EXPECT_EQ(back.points[1].z, 0);
  EXPECT_EQ(back.occlusion, TwoPoints().occlusion);
  EXPECT_EQ(back.affine_matrix, TwoPoints().affine_matrix);

  cv_face_landmarks_t copy{};
  DeepCopyLandmarks(records[1], copy);
  records.reset();
  ExpectTwoPoints(copy, 0);
  EXPECT_EQ(ScaleLandmark(copy, Enlarged()), CV_E_INVALID_ARGUMENT);
  ReleaseLandmarks(copy);
  EXPECT_EQ(copy.points, nullptr);
  EXPECT_EQ(FromRecord(copy, kIdentityMatrix).affine_matrix[4], 1);
}

TEST(Landmarks, MoveWithAResizedImage) {
  std::vector<cv_point3_t> points(106, {1, 2, 3});
  cv_face_landmarks_t record{};
  record.points = points.data();
  record.count = 106;
  EXPECT_EQ(ScaleLandmark(record, Enlarged()), CV_OK);
  for (const cv_point3_t& point : points)
    EXPECT_THAT((std::array{point.x, point.y, point.z}), ElementsAre(1.75f, 4.5f, 4.5f));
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
  std::vector<float> columns;
  for (const cv_point2_t& point : few) columns.push_back(point.x);
  EXPECT_THAT(columns, ElementsAre(33, (35 + 65) / 2, (37 + 67) / 2, (38 + 68) / 2, (40 + 70) / 2, 42,  // brows
                                   52, 55, 58, 61,                                                      // eyes
                                   82, 49, 83,                                                          // nose
                                   87, (98 + 102) / 2, 93, 0, 3, 46, 84, 90));
  EXPECT_EQ(cv_face_eye_distance(few.data(), 21, &distance), CV_OK);
  EXPECT_EQ(distance, 5);
}

TEST(Landmarks, TellOpenEyesAndMouthsAndFrontalHeads) {
  cv_point2_t points[106] = {};
  points[105] = {60, 80};  // the eyes lie 100 apart
  points[75] = {0, 10};
  points[73] = {12, 16};
  points[97].y = -10;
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
  points[75].y = 30;
  EXPECT_EQ(says(cv_face_eyes_open, points, 0.2f), 1);
  EXPECT_EQ(says(cv_face_eyes_open, points, 0.21f), 0);
  EXPECT_EQ(says(cv_face_mouth_open, points, 0.3f), 1);
  EXPECT_EQ(says(cv_face_mouth_open, points, 0.31f), 0);
  for (const auto& [pose, frontal] :
       {std::pair{cv_pose_t{-10, 20, -30}, 1}, {{-11, 0, 0}, 0}, {{0, 21, 0}, 0}, {{0, 0, -31}, 0}, {{NAN, 0, 0}, 0}})
    EXPECT_EQ(says(cv_face_pose_frontal, &pose, 10.f, 20.f, 30.f), frontal);
}
