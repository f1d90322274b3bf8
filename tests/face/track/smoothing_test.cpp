#include "face/track/smoothing.h"

#include <gtest/gtest.h>

using namespace adpFilter;

namespace {

// All points at (50, 100), the mouth below at y = 200.
template <int kPoints>
LandmarkFrame<kPoints> Face() {
  LandmarkFrame<kPoints> face;
  for (int i = 0; i < kPoints; ++i) {
    face[2 * i] = 50;
    face[2 * i + 1] = (i >= 84 && i <= 103) || (i >= 106 && i <= 169) ? 200 : 100;
  }
  return face;
}

template <size_t kSize>
void Move(std::array<float, kSize>& face, int first, int last, float by) {
  for (int i = first; i <= last; ++i) face[2 * i] += by;
}

}  // namespace

TEST(Smoothing, EachPartByItsOwnMotion) {
  LandmarkFilter<106> filter;
  LandmarkFrame<106> face = Face<106>();
  for (int call = 0; call < 2; ++call) {
    const LandmarkFrame<106> first = SmoothLandmarks(filter, face);
    for (size_t k = 0; k < face.size(); ++k) ASSERT_NEAR(first[k], face[k], 1e-4);
  }
  Move(face, 0, 32, 0.5f);  // still
  Move(face, 84, 103, 2);   // between
  Move(face, 33, 37, 1.2f);
  Move(face, 64, 67, 1.2f);
  Move(face, 43, 51, 5);  // fast
  Move(face, 78, 83, 5);
  const LandmarkFrame<106> second = SmoothLandmarks(filter, face);
  EXPECT_NEAR(second[0], 50.223, 1e-3);
  EXPECT_NEAR(second[2 * 90], 51.647, 1e-3);
  EXPECT_NEAR(second[2 * 35], 50.807, 1e-3);
  EXPECT_EQ(second[2 * 46], 55);
  EXPECT_NEAR(second[2 * 90 + 1], 200, 1e-3);
}

TEST(Smoothing, DensePointsGoWithTheirPart) {
  using Points = std::vector<std::pair<int, int>>;  // from and to
  const std::pair<const char*, Points> parts[] = {
      {"left brow", {{33, 37}, {64, 67}, {256, 268}}},
      {"right brow", {{38, 42}, {68, 71}, {269, 281}}},
      {"left eye", {{52, 57}, {72, 74}, {104, 104}, {170, 193}}},
      {"right eye", {{58, 63}, {75, 77}, {105, 105}, {194, 217}}},
      {"nose", {{43, 51}, {78, 83}}},
      {"mouth", {{84, 103}, {106, 169}}},
      {"contour", {{0, 32}}},
      {"left iris", {{218, 236}}},
      {"right iris", {{237, 255}}},
  };
  for (const auto& [name, points] : parts)
    for (const auto& [by, expected] : {std::pair{0.5f, 0.223f}, {10.f, 10.f}}) {  // still, and fast
      LandmarkFilter<282> filter;
      LandmarkFrame<282> face = Face<282>();
      SmoothLandmarksWithIris(filter, face);
      std::array<bool, 282> moved{};
      for (const auto& [first, last] : points) {
        Move(face, first, last, by);
        std::fill(&moved[first], &moved[last] + 1, true);
      }
      const LandmarkFrame<282> second = SmoothLandmarksWithIris(filter, face);
      for (int i = 0; i < 282; ++i) ASSERT_NEAR(second[2 * i], moved[i] ? 50 + expected : 50, 1e-3) << name << i;
    }
}

TEST(Smoothing, MotionCountsFromFrameToFrame) {
  LandmarkFilter<106> filter;
  LandmarkFrame<106> face = Face<106>();
  SmoothLandmarks(filter, face);
  float contour = 0;
  for (int frame = 0; frame < 3; ++frame) {
    Move(face, 0, 32, 0.9f);  // still, though after three frames it has gone far
    contour = SmoothLandmarks(filter, face)[0];
  }
  EXPECT_NEAR(contour, 52, 2e-3);  // the weighted mean of 50, 50.9, 51.8 and 52.7
}

TEST(Smoothing, AFaceIsMeasuredFromBetweenItsEyes) {
  std::array<float, 212> face{};
  Move(face, 58, 63, 60);
  Move(face, 84, 103, 30);
  for (int i = 84; i <= 103; ++i) face[2 * i + 1] = 40;
  EXPECT_FLOAT_EQ(EyeMouthDistance(face), 40);
}

TEST(Smoothing, CollapsedFaceComesBackUnchanged) {
  LandmarkFilter<106> filter;
  LandmarkFrame<106> points;
  points.fill(7);
  for (int call = 0; call < 2; ++call) EXPECT_EQ(SmoothLandmarks(filter, points), points);
}
