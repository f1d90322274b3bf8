#include "face/track/face_track_utils.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

// Landmark j at (j, 2j), all visible but one.
struct Face {
  Face() {
    for (int i = 0; i < 282; ++i) points[i] = {static_cast<float>(i), 2.f * static_cast<float>(i), 0};
    visible.assign(106, 1);
    visible[73] = 0;
    record.landmarks.points = points.data();
    record.landmarks.occlusion = visible.data();
    record.landmarks.count = 106;
  }
  std::vector<Point3f> points = std::vector<Point3f>(282);
  std::vector<uint8_t> visible;
  cv_face_result_t record{};
};

}  // namespace

TEST(Curves, AreEvenlySpaced) {
  const Curve line = Interpolate_Curve_Point({{0, 0, 0}, {3, 4, 0}, {3, 4, 0}, {9, 12, 0}}, 4);
  ASSERT_EQ(line.size(), 4u);
  for (int i = 0; i < 4; ++i) {
    EXPECT_NEAR(line[i].x, 3 * i, 0.05) << i;
    EXPECT_NEAR(line[i].y, 4 * i, 0.05) << i;
  }
  const Curve corner = Resample_Polyline_Point({{0, 0, 0}, {3, 4, 0}, {3, 11, 0}}, 4);  // 4 apart along the way
  EXPECT_NEAR(corner[1].x, 2.4, 1e-4);
  EXPECT_NEAR(corner[1].y, 3.2, 1e-4);
  EXPECT_NEAR(corner[2].y, 7, 1e-4);
  const Curve repeated = Interpolate_Curve_Point({{1, 2, 3}, {1, 2, 4}}, 5);
  EXPECT_EQ(repeated.size(), 5u);
  EXPECT_EQ(repeated[4].z, 3);
  // The curve leaves a point and comes back to it: no segment of length zero.
  const Curve back = Interpolate_Curve_Point({{0, 0, 0}, {0.0005f, 0, 0}, {0.0015f, 0, 0}, {0, 0, 0}, {5, 0, 0}}, 10);
  for (const Point3f& point : back) EXPECT_TRUE(std::isfinite(point.x) && std::isfinite(point.y));
}

TEST(ExtraFacePoints, StandWhereTheyBelong) {
  Face face;
  GenerateExtraFacePoints(face.record, face.points.data());
  ASSERT_EQ(face.record.points_ext_count, kExtraFacePoints);
  const struct {
    int index;
    float x, y;
  } expected[] = {{0, 0, 0}, {18, 16, 32}, {108, 43, 86}, {264, 227, 454}, {284, 246, 492}};
  for (const auto& row : expected) {
    EXPECT_NEAR(face.record.points_ext[row.index].x, row.x, 1e-3) << row.index;
    EXPECT_NEAR(face.record.points_ext[row.index].y, row.y, 1e-3) << row.index;
  }
  for (int i = 0; i < kExtraFacePoints; ++i) {
    const bool hidden = (i >= 37 && i <= 67) || (i >= 245 && i <= 264);  // forehead, left iris
    EXPECT_EQ(face.record.points_ext_occlusion[i], hidden ? 0 : 1) << i;
  }
  GenerateExtraFacePoints(face.record, face.points.data());  // a second set would not fit
  EXPECT_EQ(face.record.points_ext_count, kExtraFacePoints);
}

// The arc runs from the right temple over a top to the left one. Here each half is a straight line of 17 steps from the
// second point of the contour: the two points that steer it lie on that line.
TEST(ExtraFacePoints, TheForeheadSpansTheTemples) {
  Face face;
  std::vector<Point3f>& points = face.points;
  points[43] = {107, 70, 0};  // the top lies 1.75 lengths of the nose above its root: at (100, 0)
  points[49] = {111, 110, 0};
  points[74] = {27, 110, 0};  // half the way from the root to an eye, from the top: (60, 20) and (160, 20)
  points[77] = {227, 110, 0};
  points[0] = {0, 50, 0};
  points[1] = {-36, 68, 0};
  points[32] = {220, 40, 0};
  points[31] = {253, 51, 0};
  Insert_Face_Head_Point(face.record);
  ASSERT_EQ(face.record.points_ext_count, 31);
  for (int i = 0; i < 31; ++i) {
    const int steps = std::abs(i - 15);  // from the top
    EXPECT_NEAR(face.record.points_ext[i].x, i < 15 ? 100 + 9 * steps : 100 - 8 * steps, 0.2) << i;
    EXPECT_NEAR(face.record.points_ext[i].y, i < 15 ? 3 * steps : 4 * steps, 0.2) << i;
  }
}

TEST(ExtraFacePoints, TakeTheVisibilityOfTheirLandmarks) {
  const struct {
    int first;
    std::vector<int> landmarks;
  } groups[] = {{0, {0, 0, 1, 2, 3, 4, 5, 6, 6, 7, 8, 9, 10, 11, 12, 12, 13}},
                {68, {33, 33, 33, 34, 34, 35, 35, 36, 36, 37, 37, 67, 66, 66, 65, 65, 64, 64, 63, 63}},
                {88, {42, 41, 41, 40, 40, 39, 39, 38, 38, 37, 37, 71, 70, 70, 69, 69, 68, 68, 67, 67}},
                {115, {78, 78, 78, 80, 80, 82, 82, 82, 47, 47}},
                {204, {96, 96, 96, 97, 97, 97, 98, 98, 99, 99, 99, 100, 100, 103, 102, 102, 102, 102, 101}},
                {230, {95, 94, 94, 94, 93, 93, 93, 92, 92, 92, 91, 91, 91, 90, 90}}};
  Face face;
  for (int i = 0; i < 106; ++i) face.visible[i] = static_cast<uint8_t>(i + 1);
  GenerateExtraFacePoints(face.record, face.points.data());
  for (const auto& group : groups)
    for (size_t k = 0; k < group.landmarks.size(); ++k)
      EXPECT_EQ(face.record.points_ext_occlusion[group.first + k], group.landmarks[k] + 1) << group.first + k;
}
