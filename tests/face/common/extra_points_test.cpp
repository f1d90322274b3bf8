#include "face/common/extra_points.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

// Landmark j at (j, 2j), all visible.
struct Face {
  Face() {
    for (int i = 0; i < 282; ++i) points[i] = {static_cast<float>(i), 2.f * static_cast<float>(i), 0};
    visible.assign(106, 1);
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

TEST(Curves, BendThroughTheirPoints) {
  // The natural spline over two segments of length 5: its second derivative is -0.48 at the top and 0 at the ends.
  for (const Point3f& point : Interpolate_Curve_Point({{0, 0, 0}, {3, 4, 0}, {6, 0, 0}}, 8)) {
    const float s = std::min(point.x, 6 - point.x) / 0.6f;
    EXPECT_NEAR(point.y, 1.2f * s - 0.016f * s * s * s, 1e-3) << point.x;
  }
  // Lengths of 5, 6 and 5: in y the second derivative is -4.8 / 28 at both inner points.
  const Point3f top = Interpolate_Curve_Point({{0, 0, 0}, {3, 4, 0}, {9, 4, 0}, {12, 0, 0}}, 5)[2];
  EXPECT_NEAR(top.x, 6, 0.05);
  EXPECT_NEAR(top.y, 4 + 36 / 8. * 4.8 / 28, 1e-3);
}

TEST(ExtraFacePoints, StandWhereTheyBelong) {
  Face face;
  std::vector<Point3f>& points = face.points;
  // The brows are arches over their ends, upper and lower edge 8 off the middle.
  for (const auto& [first, x] : {std::pair{256, 100.f}, {269, 200.f}}) {
    for (int i = 1; i <= 5; ++i) points[first + i] = {x + 6, -8, 0};
    for (int i = 7; i <= 11; ++i) points[first + i] = {x + 6, 8, 0};
    points[first] = {x, 0, 0};
    points[first + 6] = {x + 12, 4, 0};
    points[first + 12] = {x + 12, -4, 0};
  }
  // The lower edge of the nose is 190 long, so that its curve has a point every 10.
  for (float x = 0; const int i : {80, 82, 47, 48, 49, 50, 51, 83, 81}) {
    points[i] = {x, 7, 0};
    x += 190 / 8.f;
  }
  points[78] = {-30, 7, 0};
  points[79] = {220, 7, 0};

  GenerateExtraFacePoints(face.record, points.data());
  ASSERT_EQ(face.record.points_ext_count, kExtraFacePoints);
  const struct {
    const char* group;
    int index;
    float x, y;
  } expected[] = {{"contour", 0, 0, 0},
                  {"contour", 18, 16, 32},
                  {"contour", 36, 32, 64},
                  {"left brow", 68, 100, 0},
                  {"left brow", 73, 106, -8},
                  {"left brow", 83, 106, 8},
                  {"right brow", 88, 200, 0},
                  {"right brow", 93, 206, -8},
                  {"right brow", 103, 206, 8},
                  {"ridge of the nose", 108, 43, 86},
                  {"ridge of the nose", 111, 46, 92},
                  {"under the nose", 113, 95, 7},
                  {"nose, left", 115, -30, 7},
                  {"nose, left", 118, 0, 7},
                  {"nose, left", 124, 60, 7},
                  {"nose, right", 125, 220, 7},
                  {"nose, right", 128, 190, 7},
                  {"nose, right", 134, 130, 7},
                  {"left eye", 135, 182, 364},
                  {"left eye", 147, 193, 386},
                  {"left eye", 148, 180.083f, 360.167f},
                  {"right eye", 159, 217, 434},
                  {"right eye", 171, 206, 412},
                  {"right eye", 172, 194.917f, 389.833f},
                  {"left eye's centre", 183, 182, 363},
                  {"right eye's centre", 184, 206, 411},
                  {"mouth", 185, 106, 212},
                  {"mouth", 203, 122, 244},
                  {"mouth", 204, 123, 246},
                  {"mouth", 216, 139, 278},
                  {"mouth", 217, 140, 280},
                  {"mouth", 229, 154, 308},
                  {"mouth", 230, 155, 310},
                  {"mouth", 244, 169, 338},
                  {"left iris", 245, 218, 436},
                  {"left iris", 264, 227, 454},
                  {"right iris", 265, 237, 474},
                  {"right iris", 284, 246, 492}};
  for (const auto& row : expected) {
    EXPECT_NEAR(face.record.points_ext[row.index].x, row.x, 0.1) << row.group << row.index;
    EXPECT_NEAR(face.record.points_ext[row.index].y, row.y, 0.1) << row.group << row.index;
  }
  GenerateExtraFacePoints(face.record, points.data());  // a second set would not fit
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
    std::vector<std::pair<int, int>> landmarks;  // each with the number of points that go by it
  } groups[] = {
      {0, {{0, 2}, {1, 1}, {2, 1}, {3, 1}, {4, 1}, {5, 1}, {6, 2}, {7, 1}, {8, 1}, {9, 1}, {10, 1}, {11, 1}}},
      {68, {{33, 3}, {34, 2}, {35, 2}, {36, 2}, {37, 2}, {67, 1}, {66, 2}, {65, 2}, {64, 2}, {63, 2}}},
      {88, {{42, 1}, {41, 2}, {40, 2}, {39, 2}, {38, 2}, {37, 2}, {71, 1}, {70, 2}, {69, 2}, {68, 2}, {67, 2}}},
      {108, {{43, 1}, {44, 1}, {45, 1}, {46, 1}, {48, 1}, {49, 1}, {50, 1}}},
      {115, {{78, 3}, {80, 2}, {82, 3}, {47, 2}}},
      {125, {{79, 3}, {81, 2}, {83, 3}, {51, 2}}},
      {135, {{52, 4}, {53, 4}, {54, 4}, {55, 4}, {56, 4}, {57, 4}}},
      {159, {{58, 4}, {59, 4}, {60, 4}, {61, 4}, {62, 4}, {63, 4}}},
      {183, {{74, 1}, {77, 1}}},
      {185, {{84, 3}, {85, 3}, {86, 3}, {87, 2}, {88, 3}, {89, 3}, {90, 2}}},
      {204, {{96, 3}, {97, 3}, {98, 2}, {99, 3}, {100, 2}}},
      {217, {{103, 1}, {102, 4}, {101, 4}, {100, 4}}},
      {230, {{95, 1}, {94, 3}, {93, 3}, {92, 3}, {91, 3}, {90, 2}}}};
  Face face;
  for (int i = 0; i < 106; ++i) face.visible[i] = static_cast<uint8_t>(i + 1);
  GenerateExtraFacePoints(face.record, face.points.data());
  for (const auto& group : groups)
    for (int at = group.first; const auto& [landmark, count] : group.landmarks)
      for (int k = 0; k < count; ++k, ++at) EXPECT_EQ(face.record.points_ext_occlusion[at], landmark + 1) << at;
}

TEST(ExtraFacePoints, AnIrisIsHiddenWithAnyPointOfItsEye) {
  for (const auto& [hidden, first] : {std::pair{72, 245}, {73, 245}, {74, 245}, {75, 265}, {76, 265}, {77, 265}}) {
    Face face;
    face.visible[hidden] = 0;
    GenerateExtraFacePoints(face.record, face.points.data());
    for (int i = 245; i < 285; ++i)
      EXPECT_EQ(face.record.points_ext_occlusion[i], i < first || i >= first + 20) << hidden << " " << i;
    EXPECT_EQ(face.record.points_ext_occlusion[50], 0);  // the forehead
  }
}
