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
  Move(face, 43, 51, 5);    // fast
  Move(face, 78, 83, 5);
  const LandmarkFrame<106> second = SmoothLandmarks(filter, face);
  EXPECT_NEAR(second[0], 50.223, 1e-3);
  EXPECT_NEAR(second[2 * 90], 51.647, 1e-3);
  EXPECT_EQ(second[2 * 46], 55);
  EXPECT_NEAR(second[2 * 90 + 1], 200, 1e-3);
}

TEST(Smoothing, DensePointsGoWithTheirPart) {
  LandmarkFilter<282> filter;
  LandmarkFrame<282> face = Face<282>();
  SmoothLandmarksWithIris(filter, face);
  Move(face, 218, 236, 0.5f);  // the left iris alone
  Move(face, 52, 57, 10);      // the left eye, on the mean over all its points
  const LandmarkFrame<282> second = SmoothLandmarksWithIris(filter, face);
  EXPECT_NEAR(second[2 * 220], 50.223, 1e-3);
  EXPECT_EQ(second[2 * 240], 50);
  EXPECT_LT(second[2 * 55], 60);  // 60 / 34 points: between still and fast
  EXPECT_GT(second[2 * 55], 50);
}

TEST(Smoothing, CollapsedFaceComesBackUnchanged) {
  LandmarkFilter<106> filter;
  LandmarkFrame<106> points;
  points.fill(7);
  for (int call = 0; call < 2; ++call) EXPECT_EQ(SmoothLandmarks(filter, points), points);
}
