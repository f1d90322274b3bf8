/*
 * Each operation is run on small images and compared with a value worked out pixel by pixel, or
 * with numbers written into a table. The sweep templates fix a pixel type and channel count, fill
 * a TestImage, pass it to the kernel through Header and hand the result to a checker with a lambda
 * that computes one expected value. Tables of known images pin down rounding and borders. The YUV
 * tests cut buffers into planes with Plane, so that one-plane expectations serve them too. The
 * last test fixes which status is returned when arguments do not fit.
 */
#include "image/fastcv/geometry.h"

#include <gmock/gmock.h>

#include <cmath>
#include <functional>

#include "image/fastcv/entry.h"
#include "image/imgcore/blur_check.h"
#include "image/imgcore/resize_check.h"
#include "image/imgcore/warp_check.h"

namespace {

using namespace QMT::fastcv;
using namespace warp_check;
using colour_check::Place;
using colour_check::YuvBuffer;
using resize_check::AreaMean;
using testing::ElementsAre;
using testing::ElementsAreArray;
using u8 = uint8_t;
using Bytes = std::vector<u8>;

// The bilinear resize value by value.
struct Position {
  // The neighbour at or before the position, -1 ahead of the first centre; f is the share of the
  // neighbour after it.
  int at;
  float f;
};
// Pixel centres lie at halves, so output i reads at (i + 0.5) * scale - 0.5. From 2 pixels to 3
// this gives -0.17, 0.5 and 1.17, hence at = -1, 0, 1 and f = 0.83, 0.5, 0.17. The mix of float
// and double is part of the definition: another precision can change the last bits of f.
Position LinearPosition(int in, int out, int i) {
  const float scale = 1.0f / (static_cast<float>(out) / static_cast<float>(in));
  const float place = static_cast<float>(std::fma(i + 0.5, static_cast<double>(scale), -0.5));
  return {static_cast<int>(std::floor(place)), place - std::floor(place)};
}
// Weights have 11 bits, so 0.5 becomes 1024. In the default rounding mode nearbyint takes halves
// to the even number.
int Fixed(float weight) { return static_cast<int>(std::nearbyint(weight * 2048)); }

// Works in integers and drops bits where the shifts stand, so the order of steps decides the
// result. For the middle of {0, 100, 200, 50} grown to 3 x 3, the rows give 102400 and 256000,
// then 6400 and 16000 after >> 4, then 100 and 250 after weighting with 1024 and >> 16. (350 + 2)
// >> 2 is 88.
u8 LinearValue(const TestImage<u8>& in, int outWidth, int outHeight, int x, int y, int c) {
  const Position column = LinearPosition(in.width, outWidth, x), row = LinearPosition(in.height, outHeight, y);
  const auto along = [&](int r) {
    // A row outside is replaced by the border row but still weighted and shifted like any other,
    // whereas a column outside takes the border pixel alone.
    r = std::clamp(r, 0, in.height - 1);
    if (column.at < 0) return in.At(0, r, c) * 2048;
    if (column.at >= in.width - 1) return in.At(in.width - 1, r, c) * 2048;
    return in.At(column.at, r, c) * Fixed(1 - column.f) + in.At(column.at + 1, r, c) * Fixed(column.f);
  };
  return static_cast<u8>(
      (((along(row.at) >> 4) * Fixed(1 - row.f) >> 16) + ((along(row.at + 1) >> 4) * Fixed(row.f) >> 16) + 2) >> 2);
}

float LinearValue(const TestImage<float>& in, int outWidth, int outHeight, int x, int y, int c) {
  const Position column = LinearPosition(in.width, outWidth, x), row = LinearPosition(in.height, outHeight, y);
  const auto along = [&](int r) {
    r = std::clamp(r, 0, in.height - 1);
    if (column.at < 0) return in.At(0, r, c);
    if (column.at >= in.width - 1) return in.At(in.width - 1, r, c);
    // The right product is rounded before the fused step, the left one is not. Swapping the two
    // can change the last bit.
    return std::fma(in.At(column.at, r, c), 1 - column.f, in.At(column.at + 1, r, c) * column.f);
  };
  return std::fma(along(row.at), 1 - row.f, along(row.at + 1) * row.f);
}

template <class T, int C>
void ExpectLinear(int in_height, int in_width, int out_height, int out_width) {
  SCOPED_TRACE(testing::Message() << C << " channels, " << in_width << " x " << in_height << " to " << out_width
                                  << " x " << out_height);
  // Unequal gaps behind the rows reveal a kernel that uses one stride for both images.
  TestImage<T> in(in_height, in_width, C, 3), out(out_height, out_width, C, 5);
  in.FillRandomly();
  ASSERT_EQ((ResizeLinear<T, C, T, C, C>(Header(in), Header(out))), kOk);
  ExpectImage(out, [&](int x, int y, int c) { return LinearValue(in, out_width, out_height, x, y, c); });
}

template <class T, int C>
void SweepLinear() {
  // The heights follow from the widths, so that both directions vary without a third loop: a
  // source width of 16 has 3 rows, and a target width of 8 has 5.
  for (int in_width : {1, 2, 5, 16, 33, 61, 130})
    for (int out_width : {1, 3, 8, 17, 33, 40})
      ExpectLinear<T, C>(in_width % 7 + 1, in_width, out_width % 5 + 2, out_width);
  // Whole factors put each output at the same place between its neighbours: factor 2 starts at
  // 0.5, halfway, and factor 3 at 1, exactly on a pixel.
  for (int factor : {2, 3, 4, 6, 8}) ExpectLinear<T, C>(3 * factor, 21 * factor, 3, 21);
}

TEST(FastGeometry, BilinearResizeBlendsFourNeighbours) {
  SweepLinear<u8, 1>();
  SweepLinear<u8, 2>();
  SweepLinear<u8, 3>();
  SweepLinear<u8, 4>();
  SweepLinear<float, 1>();
  SweepLinear<float, 3>();
}

template <class T, int C>
void SweepAreasAndPoints() {
  TestImage<T> in(24, 30, C, 2);
  in.FillRandomly();
  // From 24 x 30 these shrink by fractions, shrink by whole factors (3 rows and 2 columns to a
  // pixel), and grow.
  for (const auto& [height, width] : {std::pair{20, 17}, std::pair{8, 15}, std::pair{40, 50}}) {
    SCOPED_TRACE(testing::Message() << C << " channels to " << width << " x " << height);
    TestImage<T> area(height, width, C, 3), nearest = area;
    ASSERT_EQ((ResizeArea<T, C, T, C, C>(Header(in), Header(area))), kOk);
    // The weights of growing bytes have 11 bits.
    const double error = sizeof(T) == 4 ? 0.01 : height > 24 ? 0.3 : 0.001;
    ExpectStored(
        area, 0.5, [&](int x, int y, int c) { return AreaMean(in, area, x, y, c); }, error);
    ASSERT_EQ((ResizeNearestPoint<T, C, T, C, C>(Header(in), Header(nearest))), kOk);
    // Integer division rounds the position down: at width 17 the last column, 16, reads column 480
    // / 17 = 28, not 29.
    ExpectImage(nearest, [&](int x, int y, int c) { return in.At(x * 30 / width, y * 24 / height, c); });
  }
}

TEST(FastGeometry, ResizesByAreaAndPoint) {
  SweepAreasAndPoints<u8, 1>();
  SweepAreasAndPoints<u8, 2>();
  SweepAreasAndPoints<u8, 3>();
  SweepAreasAndPoints<u8, 4>();
  SweepAreasAndPoints<float, 1>();
  SweepAreasAndPoints<float, 3>();
}

// Returns the bare values row by row, which a table can list, since the target is made without a
// gap.
template <class T>
std::vector<T> Resized(Status (*resize)(const Mat&, const Mat&), TestImage<T> in, int height, int width) {
  TestImage<T> out(height, width);
  EXPECT_EQ(resize(Header(in), Header(out)), kOk);
  return out.values;
}

TEST(FastGeometry, ResizesKnownImages) {
  const auto image = [](int height, int width, Bytes values) {
    TestImage<u8> result(height, width);
    result.values = values;
    return result;
  };
  // Shrinking five pixels to two lets each output cover 2.5 of them: (10 + 20 + 15) / 2.5 = 18 and
  // (15 + 40 + 50) / 2.5 = 42. The mean 0.5 of {0, 0, 1, 1} is stored as 1. In the 6 x 1 case, 0
  // and 30 blend with weights 1/3 and 2/3 to 20, where the mean of three rows would be 30. Nearest
  // points read columns 0, 1 and 3, from x * 5 / 3 rounded down.
  const struct {
    Status (*resize)(const Mat&, const Mat&);
    TestImage<u8> in;
    int height, width;
    Bytes out;
  } cases[] = {
      {ResizeLinear<u8, 1, u8, 1, 1>, image(2, 2, {0, 100, 200, 50}), 3, 3, {0, 50, 100, 100, 88, 75, 200, 125, 50}},
      {ResizeArea<u8, 1, u8, 1, 1>, image(1, 6, {7, 7, 7, 7, 7, 7}), 1, 5, {7, 7, 7, 7, 7}},
      {ResizeArea<u8, 1, u8, 1, 1>, image(2, 2, {0, 0, 1, 1}), 1, 1, {1}},
      {ResizeArea<u8, 1, u8, 1, 1>, image(1, 2, {10, 20}), 1, 3, {10, 15, 20}},
      {ResizeArea<u8, 1, u8, 1, 1>, image(1, 5, {10, 20, 30, 40, 50}), 1, 2, {18, 42}},
      // The width grows: both ways two neighbours count, not the three rows that a pixel covers.
      {ResizeArea<u8, 1, u8, 1, 1>, image(6, 1, {0, 30, 60, 90, 120, 150}), 2, 2, {20, 20, 110, 110}},
      {ResizeNearestPoint<u8, 1, u8, 1, 1>, image(1, 5, {1, 2, 3, 4, 5}), 2, 3, {1, 2, 4, 1, 2, 4}},
  };
  for (const auto& [resize, in, height, width, out] : cases)
    EXPECT_THAT(Resized(resize, in, height, width), ElementsAreArray(out));

  TestImage<float> in(2, 2);
  in.values = {0, 100, 200, 50};
  // Floats keep the exact mean of the four pixels, which the byte version above rounds to 88.
  EXPECT_EQ(Resized(ResizeLinear<float, 1, float, 1, 1>, in, 3, 3)[4], 87.5f);
}

template <class T, int C>
void SweepMoves() {
  for (int width : {1, 7, 8, 33, 70})
    for (int height : {1, 9, 65}) {
      SCOPED_TRACE(testing::Message() << C << " channels, " << width << " x " << height);
      // A quarter turn swaps height and width, so 90 and 270 degrees share one target and 180
      // needs the other.
      TestImage<T> in(height, width, C, 1), same(height, width, C, 2), turned(width, height, C, 2);
      in.FillRandomly();
      for (int degree : {90, 180, 270}) {
        TestImage<T>& out = degree == 180 ? same : turned;
        ASSERT_EQ((RotateNx90degree<T, C, C, C>(Header(in), Header(out), degree)), kOk);
        ExpectTurned(in, out, degree);
      }

      // The point is x, then y, while TestImage takes height first. The window reaches from there
      // to the lower right corner: a 33 x 9 image has its point at 11, 4 and a window 22 wide and
      // 5 high.
      const int point[2] = {width / 3, height / 2};
      TestImage<T> window(height - point[1], width - point[0], C, 4);
      ASSERT_EQ((ImageCrop<T, C, T, C, C>(Header(in), point, 1, Header(window))), kOk);
      ExpectImage(window, [&](int x, int y, int c) { return in.At(x + point[0], y + point[1], c); });
      ASSERT_EQ((ImageCrop<T, C, T, C, C>(Header(in), point, 3, Header(window))), kOk);
      ExpectImage(window, [&](int x, int y, int c) {
        // Bytes saturate, so 100 times 3 is stored as 255, and floats may exceed it. The cast to
        // int drops fractions, so this expectation suits float images of whole numbers only.
        const int value = 3 * static_cast<int>(in.At(x + point[0], y + point[1], c));
        return sizeof(T) == 1 ? std::min(value, 255) : value;
      });
    }
}

TEST(FastGeometry, MovesEveryPixelToItsPlace) {
  SweepMoves<u8, 1>();
  SweepMoves<u8, 2>();
  SweepMoves<u8, 3>();
  SweepMoves<u8, 4>();
  SweepMoves<float, 1>();
  SweepMoves<float, 3>();
}

template <class T, int C>
void SweepPlanes() {
  for (int width : {1, 15, 16, 17, 40}) {
    // The planes lie below each other in one image of 3 * C rows. Row y belongs to channel y / 3
    // and is its row y % 3, so row 7 is row 1 of channel 2.
    TestImage<T> in(3, width, C, 1), stacked(3 * C, width, 1, 2), merged(3, width, C, 5);
    in.FillRandomly();
    // SplitChannels accepts a single header over the stacked planes as well as an array with one
    // header for each channel; both forms are tried.
    const Mat all = Header(stacked);
    ASSERT_EQ((SplitChannels<T, C>(Header(in), &all)), kOk);
    ExpectImage(stacked, [&](int x, int y, int) { return in.At(x, y % 3, y / 3); });
    std::vector<Mat> planes;
    // These headers point into the stacked image and keep its stride. The merge therefore reads
    // what the split above has written, and the second split writes to the same place.
    for (int c = 0; c < C; ++c)
      planes.emplace_back(3, width, 1, sizeof(T), &stacked.At(0, 3 * c), stacked.stride * sizeof(T));
    ASSERT_EQ((MergeChannels<T, C>(planes.data(), Header(merged))), kOk);
    ExpectImage(merged, [&](int x, int y, int c) { return in.At(x, y, c); });
    merged.Fill([](int, int, int) { return 0; });
    // Without clearing, the result of the first split would still be there and the second check
    // would pass even if nothing was written.
    stacked.Fill([](int, int, int) { return 0; });
    ASSERT_EQ((SplitChannels<T, C>(Header(in), planes.data())), kOk);
    ExpectImage(stacked, [&](int x, int y, int) { return in.At(x, y % 3, y / 3); });
  }
}

TEST(FastGeometry, SplitsAndMergesChannels) {
  SweepPlanes<u8, 3>();
  SweepPlanes<float, 3>();
  SweepPlanes<float, 4>();
}

template <class T, int C>
void SweepBlur() {
  // Widths 1 and 2 are smaller than the reach of the kernel of 9, so a mirrored position may fall
  // outside again and has to be mirrored repeatedly. At width 2, position -4 goes to 4, -2, 2 and
  // ends at 0.
  for (int width : {1, 2, 9, 40})
    for (int size : {2, 3, 9}) {
      SCOPED_TRACE(testing::Message() << C << " channels, width " << width << ", kernel " << size);
      TestImage<T> in(5, width, C, 1), out(5, width, C, 3);
      in.FillRandomly();
      ASSERT_EQ((GaussianBlur<T, C, C, C>(Header(in), Header(out), size, 1.2f)), kOk);
      // Bytes are stored rounded, which alone can cost half a step, hence 0.51 for them.
      blur_check::ExpectBlurred(in, out, size, 1.2, blur_check::Reflect101, sizeof(T) == 1 ? 0.51 : 0.001);
    }
}

TEST(FastGeometry, BlursWithMirroredBorders) {
  SweepBlur<u8, 1>();
  SweepBlur<u8, 3>();
  SweepBlur<float, 1>();
  SweepBlur<float, 4>();

  // The values come in by copy, and one header over them is both source and target. The image is a
  // single row, so mirroring up and down finds the same row again and only the blur along the row
  // shows.
  const auto blur = [](Bytes values, int size, float sigma) {
    const Mat image(1, static_cast<int>(values.size()), 1, 1, values.data());
    EXPECT_EQ((GaussianBlur<u8, 1, 1, 1>(image, image, size, sigma)), kOk);  // in place
    return values;
  };
  // Mirroring two pixels repeats them as 10, 20, 10, 20, so a wide kernel brings both to the
  // middle.
  EXPECT_THAT(blur({10, 20}, 9, 0), ElementsAre(15, 15));
  // A flat image has to stay flat: weights that add up to slightly less than one would give 254
  // here.
  EXPECT_THAT(blur({255, 255, 255, 255}, 3, 1), ElementsAre(255, 255, 255, 255));
  // An even size has its two middle taps on the pixel and the one before it, and so small a sigma
  // leaves no weight on the others. The first output is the mean of the mirrored 20 and 10, the
  // last that of 20 and 40.
  EXPECT_THAT(blur({10, 20, 40}, 4, 0.01f), ElementsAre(15, 15, 30));  // no tap in the middle
  // A size of 0 lets sigma choose it: 7 taps for the bytes with sigma 1, and 9 for the floats with
  // sigma 2 below.
  EXPECT_EQ(blur({0, 0, 0, 255, 0, 0, 0, 0}, 0, 1), blur({0, 0, 0, 255, 0, 0, 0, 0}, 7, 1));
  TestImage<float> in(1, 12), out(1, 12);
  in.FillRandomly();
  EXPECT_EQ((GaussianBlur<float, 1, 1, 1>(Header(in), Header(out), 0, 2)), kOk);
  blur_check::ExpectBlurred(in, out, 9, 2, blur_check::Reflect101, 0.001);
}

// Matrices are stored row by row and lead from a target pixel to its source position, here from x
// to x + 0.5. The image content thus moves to the left.
constexpr float kHalfRight[9] = {1, 0, 0.5f, 0, 1, 0, 0, 0, 1};

TEST(FastGeometry, WarpsKnownImages) {
  // With no_depth the divisor is 0 everywhere. The expected values show that 0 / 0 counts as
  // position 0 and anything larger over 0 ends at the last pixel, so the first row becomes 10, 40,
  // 40, 40.
  const float no_depth[9] = {1, 0, 0, 0, 1, 0, 0, 0, 0}, turn[9] = {0, 1, 0, -1, 0, 1, 0, 0, 1};
  const float border = 127;
  TestImage<u8> in(2, 4);
  in.Fill([](int x, int y, int) { return 10 * (4 * y + x + 1); });
  // The source rows are 10 to 40 and 50 to 80. At x = 3 the position 3.5 lies half outside: the
  // affine warp blends 40 with 0 to 20, the perspective one repeats the edge and gives 40, and
  // with the border value it gives (40 + 127) / 2, stored as 84. The transparent warp writes only
  // where all four neighbours exist, so the whole last row keeps its 1. Nearest affine takes 0.5
  // up to 1, nearest perspective takes it to the even 0.
  const struct {
    const char* name;
    std::function<Status(const Mat&, const Mat&)> warp;
    Bytes out;
  } cases[] = {
      {"affine",
       [](auto& src, auto& dst) { return WarpAffine<u8, 1, 1, 1>(src, kHalfRight, 1, dst, 0); },
       {15, 25, 35, 20, 55, 65, 75, 40}},
      {"affine, transparent",
       [](auto& src, auto& dst) { return WarpAffine<u8, 1, 1, 1>(src, kHalfRight, 1, dst, 5); },
       {15, 25, 35, 1, 1, 1, 1, 1}},
      {"affine, nearest",
       [](auto& src, auto& dst) { return WarpAffine<u8, 1, 1, 1>(src, kHalfRight, 0, dst, 0); },
       {20, 30, 40, 0, 60, 70, 80, 0}},
      {"perspective",
       [](auto& src, auto& dst) { return WarpPespective<u8, u8, 1, 1, 1>(src, kHalfRight, 1, dst); },
       {15, 25, 35, 40, 55, 65, 75, 80}},
      {"perspective onto a border value",
       [&](auto& src, auto& dst) { return WarpPespective<u8, u8, 1, 1, 1>(src, kHalfRight, 1, dst, &border); },
       {15, 25, 35, 84, 55, 65, 75, 104}},
      {"without depth",
       [&](auto& src, auto& dst) { return WarpPespective<u8, u8, 1, 1, 1>(src, no_depth, 1, dst); },
       {10, 40, 40, 40, 50, 80, 80, 80}},
      {"nearest, halves to even",
       [](auto& src, auto& dst) { return WarpPespective<u8, u8, 1, 1, 1>(src, kHalfRight, 0, dst); },
       {10, 30, 30, 40, 50, 70, 70, 80}},
      {"turned",
       [&](auto& src, auto& dst) { return WarpPespective<u8, u8, 1, 1, 1>(src, turn, 1, dst); },
       {50, 10, 10, 10, 60, 20, 20, 20}},
  };
  for (const auto& [name, warp, expected] : cases) {
    TestImage<u8> out(2, 4);
    // No expected blend yields 1, so a remaining 1 marks a pixel that the warp did not write.
    out.Fill([](int, int, int) { return 1; });
    ASSERT_EQ(warp(Header(in), Header(out)), kOk) << name;
    EXPECT_EQ(out.values, expected) << name;
  }
  TestImage<float> floats(2, 4);
  ASSERT_EQ((WarpPespective<u8, float, 1, 1, 1>(Header(in), kHalfRight, 1, Header(floats))), kOk);
  EXPECT_THAT(floats.values, ElementsAre(15, 25, 35, 40, 55, 65, 75, 80));
}

template <class T, int C>
void SweepWarps() {
  constexpr std::array<float, 4> kBorder = {127, 30, 200, 90};
  // Each row pairs a call with its definition: the matrix, the function that adjusts a source
  // position, and what counts outside the source. Rows without a value expect 0 there. The colour
  // in the last row repeats kBorder as doubles, so both have to change together.
  const struct {
    const char* name;
    std::function<Status(const Mat&, const Mat&)> run;
    Warp definition;
    Outside outside;
    std::array<double, 4> value = {};
  } cases[] = {
      {"affine, nearest",
       [](auto& src, auto& dst) { return WarpAffine<T, C, C, C>(src, kAffine.data(), 0, dst, 0); },
       {kAffine, ToPixel},
       Outside::kValue},
      {"affine",
       [](auto& src, auto& dst) { return WarpAffine<T, C, C, C>(src, kAffine.data(), 1, dst, 1); },
       {kAffine, ToNearest32nd},
       Outside::kValue},
      {"affine, transparent",
       [](auto& src, auto& dst) { return WarpAffine<T, C, C, C>(src, kAffine.data(), 1, dst, 5); },
       {kAffine, ToNearest32nd},
       Outside::kUnchanged},
      {"perspective, nearest",
       [](auto& src, auto& dst) { return WarpPespective<T, T, C, C, C>(src, kPerspective.data(), 0, dst); },
       {kPerspective, ToPixel},
       Outside::kNearestPixel},
      {"perspective",
       [](auto& src, auto& dst) { return WarpPespective<T, T, C, C, C>(src, kPerspective.data(), 1, dst); },
       {kPerspective, Exactly},
       Outside::kNearestPixel},
      {"perspective onto a colour",
       [&](auto& src, auto& dst) {
         return WarpPespective<T, T, C, C, C>(src, kPerspective.data(), 1, dst, kBorder.data());
       },
       {kPerspective, Exactly},
       Outside::kValue,
       {127, 30, 200, 90}},
  };
  for (const auto& [name, run, definition, outside, value] : cases)
    for (int in_width : {1, 2, 7, 9, 37}) {
      SCOPED_TRACE(testing::Message() << name << ", " << C << " channels, source width " << in_width);
      TestImage<T> in(30, in_width, C, 2), out(40, 45, C, 1);
      in.FillRandomly();
      ASSERT_EQ(run(Header(in), Header(out)), kOk);
      ExpectWarped(in, out, definition, outside, value);
    }
}

TEST(FastGeometry, WarpsFollowTheirDefinition) {
  SweepWarps<u8, 1>();
  SweepWarps<u8, 3>();
  SweepWarps<u8, 4>();
  SweepWarps<float, 1>();
  SweepWarps<float, 3>();

  // Bytes warped into floats need their own calls, because SweepWarps uses one type for source and
  // target.
  TestImage<u8> bytes(30, 37, 1, 2);
  TestImage<float> nearest(40, 45, 1, 1), blended = nearest;
  bytes.FillRandomly();
  ASSERT_EQ((WarpPespective<u8, float, 1, 1, 1>(Header(bytes), kPerspective.data(), 0, Header(nearest))), kOk);
  ExpectWarped(bytes, nearest, {kPerspective, ToPixel}, Outside::kNearestPixel);
  ASSERT_EQ((WarpPespective<u8, float, 1, 1, 1>(Header(bytes), kPerspective.data(), 1, Header(blended))), kOk);
  ExpectWarped(bytes, blended, {kPerspective, Exactly}, Outside::kNearestPixel);
}

// The Y, U or V of an image under one header.
TestImage<u8> Plane(const TestImage<u8>& yuv, Place place, char name) {
  // Three rows of buffer hold two rows of image, so 9 rows are an image of 6. Chroma has half of
  // both sides. The offsets come from YuvBuffer, and at() throws if one lies behind the buffer.
  const YuvBuffer buffer(place, yuv.height * 2 / 3, yuv.width, yuv.stride - yuv.width);
  const int share = name == 'Y' ? 1 : 2;
  TestImage<u8> plane(buffer.height / share, buffer.width / share);
  return plane.Fill(
      [&](int x, int y, int) { return yuv.values.at(name == 'Y' ? buffer.Luma(y, x) : buffer.Chroma(name, y, x)); });
}

TEST(FastGeometry, TurnsYuvImages) {
  // For I420 the U and V rows lie two to a stride row. With 3 rows of U, the first V row thus
  // starts in the middle of a stride row, a case that the height of 6 brings about.
  const struct {
    Status (*rotate)(const Mat&, const Mat*, float);
    Place place;
  } cases[] = {{RotateNx90degree_NV12, Place::kPairsUv},
               {RotateNx90degree_NV21, Place::kPairsVu},
               {RotateNx90degree_I420, Place::kTwoToARow}};
  for (const auto& [rotate, place] : cases)
    for (int degree : {90, 180, 270}) {
      // The image is 6 high and 10 wide. After a quarter turn it is 10 high and 6 wide, which
      // takes 15 rows of buffer.
      TestImage<u8> in(9, 10, 1, 3), out(degree == 180 ? 9 : 15, degree == 180 ? 10 : 6, 1, 2);
      in.FillRandomly();
      const Mat header = Header(out);
      ASSERT_EQ(rotate(Header(in), &header, degree), kOk);
      // Plane copies pixels only, so the gaps of the target need a check of their own.
      EXPECT_TRUE(out.GapsAreWhole());
      for (char name : {'Y', 'U', 'V'}) ExpectTurned(Plane(in, place, name), Plane(out, place, name), degree);
    }
  // A buffer of 3 x 4 holds an image 2 high and 4 wide. Its quarter turn needs 6 rows of 2, so the
  // same header cannot be the target.
  Bytes values(12);
  const Mat wide(3, 4, 1, 1, values.data());
  EXPECT_EQ(RotateNx90degree_NV21(wide, &wide, 90), kInvalidArgument);
}

TEST(FastGeometry, WarpsChromaToHalfThePosition) {
  const Warp luma = {kPerspective, Exactly};
  Warp chroma = {kPerspective, [](double position) { return position / 2; }};  // of the first luma pixel
  // Chroma pixel x, y stands for luma pixel 2x, 2y, so the columns of the matrix that multiply x
  // and y are doubled and the shift in the third column is not. The position found is in luma
  // pixels and is halved: under a plain shift by 10, chroma column 3 reads 2 * 3 + 10 = 16, which
  // is chroma column 8.
  for (int i : {0, 1, 3, 4, 6, 7}) chroma.matrix[i] *= 2;
  for (const auto& [warp, place] :
       {std::pair{&WarpPespective_NV12, Place::kPairsUv}, std::pair{&WarpPespective_NV21, Place::kPairsVu}}) {
    TestImage<u8> in(45, 36, 1, 3), out(60, 44, 1, 2);
    in.FillRandomly();
    ASSERT_EQ(warp(Header(in), kPerspective.data(), Header(out)), kOk);
    EXPECT_TRUE(out.GapsAreWhole());
    for (char name : {'Y', 'U', 'V'})
      ExpectWarped(Plane(in, place, name), Plane(out, place, name), name == 'Y' ? luma : chroma,
                   Outside::kNearestPixel);
  }
}

TEST(FastGeometry, ResizesYuvPlaneByPlane) {
  using Resize = Status (*)(const Mat&, const Mat&);
  using OneHeader = Status (*)(const Mat&, const Mat*);
  // The forms for one header and for separate planes are overloads of one name, and the type of
  // the member selects between them.
  const struct {
    Resize plane, pairs;
    OneHeader nv12, nv21, i420;
    Status (*nv12_apart)(const Mat&, const Mat&, const Mat*, const Mat*);
    Status (*nv21_apart)(const Mat&, const Mat&, const Mat*, const Mat*);
    Status (*i420_apart)(const Mat&, const Mat&, const Mat&, const Mat*, const Mat*, const Mat*);
  } cases[] = {
      {.plane = ResizeLinear<u8, 1, u8, 1, 1>,
       .pairs = ResizeLinear<u8, 2, u8, 2, 2>,
       .nv12 = ResizeLinear_NV12,
       .nv21 = ResizeLinear_NV21,
       .i420 = ResizeLinear_I420,
       .nv12_apart = ResizeLinear_NV12,
       .nv21_apart = ResizeLinear_NV21,
       .i420_apart = ResizeLinear_I420},
      {.plane = ResizeNearestPoint<u8, 1, u8, 1, 1>,
       .pairs = ResizeNearestPoint<u8, 2, u8, 2, 2>,
       .nv12 = ResizeNearestPoint_NV12,
       .nv21 = ResizeNearestPoint_NV21,
       .i420 = ResizeNearestPoint_I420,
       .nv12_apart = ResizeNearestPoint_NV12,
       .nv21_apart = ResizeNearestPoint_NV21,
       .i420_apart = ResizeNearestPoint_I420},
      {.plane = ResizeArea<u8, 1, u8, 1, 1>,
       .pairs = ResizeArea<u8, 2, u8, 2, 2>,
       .nv12 = ResizeArea_NV12,
       .nv21 = ResizeArea_NV21,
       .i420 = ResizeArea_I420,
       .nv12_apart = ResizeArea_NV12,
       .nv21_apart = ResizeArea_NV21,
       .i420_apart = ResizeArea_I420},
  };
  // The one-plane resize of the same kind serves as the expectation, so this test covers only how
  // planes are found and passed on; the values themselves are tested above. A failed ASSERT leaves
  // just this lambda, and the loops go on.
  const auto expect_resized = [](Resize resize, TestImage<u8> in, const TestImage<u8>& out) {
    TestImage<u8> expected(out.height, out.width, out.channels);
    ASSERT_EQ(resize(Header(in), Header(expected)), kOk);
    ExpectImage(out, [&](int x, int y, int c) { return expected.At(x, y, c); });
  };
  for (const auto& row : cases) {
    // Unlike in the rotation, I420 chroma is expected without gaps here. With 30 columns and a
    // stride of 33, the third U row starts 30 bytes behind the luma instead of 33.
    const std::pair<OneHeader, Place> one_header[] = {
        {row.nv12, Place::kPairsUv}, {row.nv21, Place::kPairsVu}, {row.i420, Place::kTightUv}};
    for (const auto& [resize, place] : one_header) {
      TestImage<u8> in(36, 30, 1, 3), out(15, 22, 1, 2);
      in.FillRandomly();
      const Mat header = Header(out);
      ASSERT_EQ(resize(Header(in), &header), kOk);
      for (char name : {'Y', 'U', 'V'}) expect_resized(row.plane, Plane(in, place, name), Plane(out, place, name));
    }

    // Luma, U and V, and pairs: no two have the same stride.
    std::vector<TestImage<u8>> in = {{24, 30, 1, 1}, {12, 15, 1, 2}, {12, 15, 1, 3}, {12, 15, 2, 4}};
    // U and V have the same size, so their contents must differ for a swap to be noticed.
    for (unsigned i = 0; i < 4; ++i) in[i].FillRandomly(i);
    // A pair is resized as one pixel of two channels and keeps its order, so NV12 and NV21 have
    // the same expectation.
    for (const auto resize : {row.nv12_apart, row.nv21_apart}) {
      TestImage<u8> y(10, 22, 1, 1), pairs(5, 11, 2, 2);
      const Mat to[] = {Header(y), Header(pairs)};
      ASSERT_EQ(resize(Header(in[0]), Header(in[3]), &to[0], &to[1]), kOk);
      expect_resized(row.plane, in[0], y);
      expect_resized(row.pairs, in[3], pairs);
    }
    TestImage<u8> y(10, 22, 1, 1), u(5, 11, 1, 2), v(5, 11, 1, 3);
    const Mat to[] = {Header(y), Header(u), Header(v)};
    ASSERT_EQ(row.i420_apart(Header(in[0]), Header(in[1]), Header(in[2]), &to[0], &to[1], &to[2]), kOk);
    expect_resized(row.plane, in[0], y);
    expect_resized(row.plane, in[1], u);
    expect_resized(row.plane, in[2], v);
  }
}

TEST(FastGeometry, EqualizesHistograms) {
  // In the first case two pixels lie above the lowest level 10. Level 20 has one of them at or
  // below it, 255 / 2 = 127.5, stored as 128, and 30 has both, hence 255. With a single level
  // there is nothing to divide by, and the image stays as it is.
  const struct {
    Bytes in, out;
  } cases[] = {{{10, 10, 20, 30}, {0, 0, 128, 255}}, {{9, 9, 9, 9}, {9, 9, 9, 9}}, {{0, 255, 0, 7}, {0, 255, 0, 128}}};
  for (const auto& row : cases) {
    TestImage<u8> image(2, 2, 1, 3);
    image.Fill([&](int x, int y, int) { return row.in[2 * y + x]; });
    ASSERT_EQ(EqualizeHist(Header(image), Header(image)), kOk);  // in place
    ExpectImage(image, [&](int x, int y, int) { return row.out[2 * y + x]; });
  }

  // The share of all pixels above the lowest level that a level leaves behind.
  TestImage<u8> in(5, 11, 1, 2), out(5, 11, 1, 4);
  // The lowest level, 40, occurs only at x = 0, y = 0, which leaves 54 of the 55 pixels above it.
  // The constant 40 in the count below has to follow this formula. Level 43 has one pixel to count
  // and becomes 255 / 54, about 5.
  in.Fill([](int x, int y, int) { return 40 + 7 * x + 3 * y * y; });
  ASSERT_EQ(EqualizeHist(Header(in), Header(out)), kOk);
  const auto above_lowest = [&](int level) {
    int count = 0;
    for (int i = 0; i < 55; ++i) count += in.At(i % 11, i / 11) > 40 && in.At(i % 11, i / 11) <= level;
    return count;
  };
  ExpectStored(out, 0.5, [&](int x, int y, int) { return above_lowest(in.At(x, y)) * 255. / above_lowest(255); });
}

TEST(FastGeometry, RefusesWhatDoesNotFit) {
  TestImage<u8> image(8, 10), small(3, 4);
  // Three kinds of nothing are kept apart: a default header, one with a size but no data, and one
  // with data but no rows.
  const Mat src = Header(image), dst = Header(small), empty, no_data(3, 4, 1, 1, nullptr),
            no_rows(0, 10, 1, 1, image.data());
  const auto crop = [&](const Mat& from, int x, int y, const Mat& to) {
    const int point[2] = {x, y};
    return ImageCrop<u8, 1, u8, 1, 1>(from, point, 1, to);
  };
  const auto resize = ResizeLinear<u8, 1, u8, 1, 1>;
  const auto rotate = [&](const Mat& from, const Mat& to, float angle) {
    return RotateNx90degree<u8, 1, 1, 1>(from, to, angle);
  };
  // The calls run in order while the table is built, and the half turn works in place on the
  // shared image, so only statuses are compared, not pixels. Several rows break two rules at once
  // to fix which is reported: a missing target beats a window that does not fit, and missing data
  // beats an unknown interpolation. At INT32_MAX, adding the window width would overflow an int.
  // The image of 8 rows is refused as YUV because 8 is not a multiple of 3.
  const struct {
    const char* name;
    Status got, wanted;
  } cases[] = {
      {"the last window", crop(src, 6, 5, dst), kOk},
      {"a column too far", crop(src, 7, 5, dst), kInvalidArgument},
      {"before the image", crop(src, -1, 0, dst), kInvalidArgument},
      {"far away", crop(src, INT32_MAX, 0, dst), kInvalidArgument},
      {"empty before the window", crop(src, 7, 5, empty), kNotInitialised},
      {"crop without data", crop(src, 0, 0, no_data), kNullPointer},
      {"data before emptiness", resize(empty, no_data), kNullPointer},
      {"nothing to fill from", resize(no_rows, dst), kInvalidArgument},
      {"nothing to fill", resize(src, no_rows), kOk},
      {"header of too few channels", ResizeLinear<u8, 3, u8, 3, 3>(src, dst), kInvalidArgument},
      {"half a turn", rotate(src, src, 180), kOk},
      {"a quarter turn into the same size", rotate(src, src, 90), kInvalidArgument},
      {"no quarter turn", rotate(src, src, 90.5f), kInvalidArgument},
      {"no angle", rotate(src, src, NAN), kInvalidArgument},
      {"histograms of two sizes", EqualizeHist(src, dst), kInvalidArgument},
      {"blur without a size or sigma", GaussianBlur<u8, 1, 1, 1>(src, src, 0, 0), kInvalidArgument},
      {"blur into another size", GaussianBlur<u8, 1, 1, 1>(src, dst, 3, 0), kInvalidArgument},
      {"no such interpolation", WarpAffine<u8, 1, 1, 1>(src, kHalfRight, 3, dst, 0), kNotImplemented},
      {"warp without data", WarpAffine<u8, 1, 1, 1>(src, kHalfRight, 3, no_data, 0), kNullPointer},
      {"YUV of a strange height", WarpPespective_NV21(src, kHalfRight, src), kInvalidArgument},
      {"no output", ResizeLinear_NV12(src, nullptr), kNullPointer},
      {"odd luma height", ResizeLinear_NV12(src, &src), kInvalidArgument},
  };
  for (const auto& [name, got, wanted] : cases) EXPECT_EQ(got, wanted) << name;
}

}  // namespace
