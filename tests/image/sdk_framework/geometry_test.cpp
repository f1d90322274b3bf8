/*
 * Checks the matrix, transform-estimating and field-warping functions of imgbase against results
 * known in advance. The estimate tests push points through a chosen matrix, hand both point sets
 * to the estimator, and want the matrix back or, for large coordinates, points that land where
 * they should. Matrices are nine floats row by row that act on column vectors, so the translation
 * sits at indices 2 and 5. Values flattens matrices and points so that Pointwise can compare them
 * number by number.
 */
#include "image/sdk_framework/geometry.h"

#include <gmock/gmock.h>

#include <cmath>

#include "base/check.h"

namespace {

using imgbase::Point_;
using Points = std::vector<Point_<float>>;
using testing::FloatNear;
using testing::Pointwise;

// Reads nine floats that lie together in memory, which is why rows[0] of a float[3][3] can stand
// for the whole matrix.
std::vector<float> Values(const float* m) { return {m, m + 9}; }
std::vector<float> Values(const Points& points) {
  std::vector<float> values;
  for (Point_<float> p : points) values.insert(values.end(), {p.x, p.y});
  return values;
}

TEST(Geometry, InvertsMatrices) {
  const float m[9] = {2, 0, 4, 0, 2, 6, 0, 0, 1};
  float inverse[9];
  imgbase::InvertMatrix3x3(m, inverse);
  EXPECT_THAT(inverse, testing::ElementsAre(0.5f, 0, -2, 0, 0.5f, -3, 0, 0, 1));
  // The determinant is -24 + 40 - 15 = 1, so the inverse consists of whole numbers. Input and
  // output are the same array, so no element may be overwritten while it is still needed.
  float perspective[9] = {1, 2, 3, 0, 1, 4, 5, 6, 0};
  imgbase::InvertMatrix3x3(perspective, perspective);
  EXPECT_THAT(perspective, testing::ElementsAre(-24, 18, 5, 20, -15, -4, -5, 4, 1));
}

TEST(Geometry, RotatesCounterClockwiseOnTheScreen) {
  const float origin[2] = {0, 0}, centre[2] = {3, 4};
  float forward[9], inverse[9];
  imgbase::MakeRotationMatrices(origin, forward, inverse, M_PI / 2, 1);
  // Rows count downwards, so a quarter turn that looks counterclockwise takes (1, 0) up to (0,
  // -1).
  Points points = {{1, 0}};
  imgbase::TransformPoints(forward, points, points);
  EXPECT_THAT(Values(points), Pointwise(FloatNear(1e-6f), {0, -1}));

  imgbase::MakeRotationMatrices(centre, forward, inverse, 0.7, 2.5);
  // The first point is the centre, which must stay put whatever the angle and scale.
  const Points before = {{3, 4}, {10, -2}};
  imgbase::TransformPoints(forward, before, points);
  EXPECT_THAT(Values({points[0]}), Pointwise(FloatNear(1e-5f), {3, 4}));
  imgbase::TransformPoints(inverse, points, points);
  EXPECT_THAT(Values(points), Pointwise(FloatNear(1e-5f), Values(before)));
}

TEST(Geometry, EstimatesCarryTheSourceOntoTheTarget) {
  const Points square = {{0, 0}, {10, 0}, {10, 10}, {0, 10}, {5, 5}};
  const float similarity[9] = {0.8f, 0.6f, 5, -0.6f, 0.8f, -2, 0, 0, 1};
  const float affine[9] = {2, 1, 5, 0.5f, 3, -2, 0, 0, 1};
  const float perspective[9] = {2, 1, 5, 0.5f, 3, -2, 0.01f, 0.02f, 1};
  Points target;
  float m[9], inverse[9], rows[3][3];
  const auto move = [&](const float* transform, bool all) {  // a last point that does not count lies elsewhere
    imgbase::TransformPoints(transform, square, target);
    if (!all) target.back().x += 9;
  };
  // A count of 4 takes just the first four pairs, so the fifth may lie 9 pixels off; 0 takes all
  // five, which then have to agree.
  for (size_t n : {4, 0}) {  // exactly, and with the least squares
    move(perspective, n == 0);
    ASSERT_TRUE(findPerspectiveTransform(square, target, m, n));
    EXPECT_THAT(m, Pointwise(FloatNear(1e-3f), perspective));
  }
  for (size_t n : {3, 0}) {
    move(affine, n == 0);
    ASSERT_TRUE(findAffineTransform(square, target, m, n));
    EXPECT_THAT(m, Pointwise(FloatNear(1e-4f), affine));
  }
  // Here the count is literal: two pairs fix a similarity exactly, five are fitted.
  for (int n : {2, 5}) {
    move(similarity, n == 5);
    imgbase::findNonreflectiveSimilarity(square.data(), target.data(), n, m, inverse);
    EXPECT_THAT(m, Pointwise(FloatNear(1e-5f), similarity));
    // The inverse is checked on all five points, so the one shifted for n = 2 has to be put back
    // first.
    move(similarity, true);
    imgbase::TransformPoints(inverse, target, target);
    EXPECT_THAT(Values(target), Pointwise(FloatNear(1e-4f), Values(square)));
  }
  imgbase::TransformPoints(similarity, square, target);
  // The order is reversed here: the result carries the second set onto the first.
  imgbase::AffineImage::getRigidTransform(target, square, rows);
  EXPECT_THAT(Values(rows[0]), Pointwise(FloatNear(1e-5f), similarity));
}

// A small face in the far corner of a large photo, and its crop.
TEST(Geometry, EstimatesAreCloseFarFromTheOrigin) {
  // The scale is sqrt(0.24 * 0.24 + 0.07 * 0.07) = 0.25, so an error in the photo grows fourfold
  // in the crop. From photo to crop the translations are -48000 and -64000, where neighbouring
  // floats are 1/256 apart; such errors must fit into the tolerance of 0.03.
  const float crop_to_photo[9] = {0.24f, 0.07f, 16000, -0.07f, 0.24f, 12000, 0, 0, 1};
  const Points crop = {{40, 50}, {150, 60}, {90, 180}, {20, 130}, {100, 100}};
  Points photo, moved;
  imgbase::TransformPoints(crop_to_photo, crop, photo);
  float m[9], inverse[9], rows[3][3];
  const auto expect_crop = [&](const float* transform) {
    imgbase::TransformPoints(transform, photo, moved);
    EXPECT_THAT(Values(moved), Pointwise(FloatNear(0.03f), Values(crop)));
  };
  const auto expect_photo = [&](const float* transform) {
    imgbase::TransformPoints(transform, crop, moved);
    EXPECT_THAT(Values(moved), Pointwise(FloatNear(0.01f), Values(photo)));
  };
  for (int n : {2, 5}) {
    imgbase::findNonreflectiveSimilarity(photo.data(), crop.data(), n, m, inverse);
    expect_crop(m);
    expect_photo(inverse);
  }
  for (size_t n : {3, 0}) {
    ASSERT_TRUE(findAffineTransform(photo, crop, m, n));
    expect_crop(m);
  }
  for (size_t n : {4, 0}) {
    ASSERT_TRUE(findPerspectiveTransform(crop, photo, m, n));
    expect_photo(m);
  }
  imgbase::AffineImage::getRigidTransform(photo, crop, rows);
  expect_photo(rows[0]);
}

TEST(Geometry, RefusesWhatDoesNotDetermineATransform) {
  const Points line = {{0, 0}, {1, 1}, {2, 2}, {3, 3}}, undefined = {{0, 0}, {1, NAN}, {5, 2}, {3, 3}};
  float m[9] = {7}, inverse[9];
  EXPECT_FALSE(findAffineTransform(line, line, m, 3));
  EXPECT_FALSE(findPerspectiveTransform(line, line, m));
  EXPECT_FALSE(findAffineTransform(undefined, line, m));
  // A refusal leaves the output as it was.
  EXPECT_EQ(m[0], 7);
  // This estimator shows failure by NaN in the matrix. The square of 1e20 is beyond the range of a
  // float, and for 3e38 even the sum of two is.
  for (float far : {1e20f, 3e38f}) {
    const Points overflowing = {{0, 0}, {far, 0}, {0, far}, {3, 3}};
    imgbase::findNonreflectiveSimilarity(overflowing.data(), line.data(), 4, m, inverse);
    EXPECT_TRUE(std::isnan(m[0])) << far;
  }
  // Too few pairs or sets of unequal size throw, whereas points that merely determine nothing
  // return false.
  EXPECT_THROW(findAffineTransform(line, line, m, 2), base::ImageError);
  EXPECT_THROW(findPerspectiveTransform(line, {}, m), base::ImageError);
  try {
    imgbase::findNonreflectiveSimilarity(line.data(), line.data(), 1, m, inverse);
    FAIL();
  } catch (const imgbase::User_Process_Exception& error) {
    EXPECT_EQ(error.code, 1);
    EXPECT_EQ(error.message, "n < 2 in the FUNC findNonreflectiveSimilarity");
  }
}

TEST(Geometry, FieldWarpFollowsItsSegments) {
  using Segments = std::vector<imgbase::FieldSegment>;
  // The point (14, 12) lies 0.4 along the first segment and 2 below it, which on the moved segment
  // is (12 + 4, 13 + 2). The second segment has no length before the move, so it must weigh
  // nothing.
  const Segments from = {{{10, 10}, {20, 10}}, {{5, 5}, {5, 5}}}, to = {{{12, 13}, {22, 13}}, {{5, 5}, {9, 9}}};
  const double point[2] = {14, 12};
  double moved[2];
  imgbase::fieldWarpPoint(from, to, point, moved);
  EXPECT_NEAR(moved[0], 16, 0.01);
  EXPECT_NEAR(moved[1], 15, 0.01);
  // Turned and stretched to twice its length: the way to the segment keeps its length.
  imgbase::fieldWarpPoint({from[0]}, {{{12, 13}, {12, 33}}}, point, moved);
  EXPECT_NEAR(moved[0], 10, 0.01);
  EXPECT_NEAR(moved[1], 21, 0.01);
  // One pixel behind a segment that moves, and two before a longer one that stays.
  const imgbase::FieldSegment still = {{16, 16}, {32, 16}};
  imgbase::fieldWarpPoint({{{3, 10}, {13, 10}}, still}, {{{5, 13}, {15, 13}}, still}, point, moved);
  // A weight is (sqrt(length) / (0.5 + distance from the line + overshoot past an end)) to the
  // power of 4. Here that gives about 0.67 and 0.14, so the point makes 82% of the move by (2, 3).
  const double moving = std::pow(std::sqrt(10) / (0.5 + 2 + 1), 4),
               staying = std::pow(std::sqrt(16) / (0.5 + 4 + 2), 4);
  EXPECT_NEAR(moved[0], 14 + 2 * moving / (moving + staying), 0.01);
  EXPECT_NEAR(moved[1], 12 + 3 * moving / (moving + staying), 0.01);
  // Without segments there is no weight to divide by, and the result is 0 rather than NaN.
  imgbase::fieldWarpPoint({}, {}, point, moved);
  EXPECT_EQ(moved[0], 0);

  // All segments move alike, the edges of the rectangle stay.
  const int rect[4] = {5, 3, 40, 30};
  const Segments inside = {
      {{20, 15}, {30, 15}}, {{8, 15}, {8, 25}}, {{42, 15}, {42, 25}}, {{20, 6}, {30, 6}}, {{20, 30}, {30, 30}}};
  Segments target = inside;
  for (auto& [p, q] : target) p.x += 2, p.y += 3, q.x += 2, q.y += 3;
  Points out(5);
  // The rectangle is left, top, width and height, so its edges are x = 5 and 45, y = 3 and 33,
  // where the last four points lie.
  imgbase::fieldWarpPoints(rect, inside.data(), target.data(), 5, {{25, 15}, {5, 20}, {45, 20}, {25, 3}, {25, 33}},
                           out);
  EXPECT_THAT(Values(out), Pointwise(FloatNear(0.1f), {27, 18, 5, 20, 45, 20, 25, 3, 25, 33}));
}

}  // namespace
