/*
 * Checks perspective warps and face crops against expectations worked out in the tests themselves.
 * Sweep compares many widths, pixel types and border modes with a model in double precision and
 * leaves out positions too close to a change of pixel. TilePosition repeats the float arithmetic
 * step by step, so that two further tests can compare where the last bit matters. The other tests
 * pin borders, rounding, far positions and the geometry of crops on small images with known
 * values. Test images reach the warps through View, which first makes the buffer long enough.
 */
#include "image/sdk_framework/warp.h"

#include <arm_neon.h>
#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <utility>
#include <vector>

#include "base/check.h"
#include "image/imgcore/test_image.h"

namespace {

using namespace imgbase;
using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::Pointwise;

constexpr float kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
// Both lead out of a source of 40 x 21 pixels on every side. Only the second has a divisor that changes along a row.
constexpr float kTurned[9] = {0.9f, -0.35f, 4, 0.3f, 0.8f, -3, 0, 0.002f, 1.1f};
constexpr float kLeaning[9] = {0.9f, -0.35f, 4, 0.3f, 0.8f, -3, 0.001f, 0.002f, 1.1f};

// A view of a test image. The buffer ends with the gap of the last row, which is cleared as well.
template <class T, class Value>
CImageRef<T> View(TestImage<Value>& image) {
  // Sweep reads whole strides down to the last row, so that row needs its gap too. Growing the
  // buffer may move it, which is why its address is taken afterwards.
  image.values.resize(size_t(image.height) * image.stride);
  // The test image counts its stride in values, the view in bytes: 43 floats become 172.
  return {image.data(), image.width, image.height, static_cast<int>(image.stride * sizeof(Value))};
}

// One pixel from its definition, in double precision.
template <class Value>
double Sample(const TestImage<Value>& in, double x, double y, int c, int mode, double border) {
  // Truncation, not floor: -0.5 gives column 0 with a weight of -0.5 for column 1. Positions
  // between -1 and 0 thus count as inside and extend the line through the first two pixels.
  const double left = std::trunc(x), top = std::trunc(y), right = x - left, lower = y - top;
  // The right and lower neighbours must exist even if their weight is zero, so position 39 in a
  // width of 40 already gets the border.
  if (!(left >= 0 && left + 1 < in.width && top >= 0 && top + 1 < in.height) && mode != kWarpReplicate) return border;
  const auto at = [&](double column, double row) -> double {
    // Clamping matters for the replicating mode: at -5.3 both columns become 0, and the weights
    // add up to the edge pixel itself.
    return in.At(static_cast<int>(std::clamp(column, 0.0, in.width - 1.0)),
                 static_cast<int>(std::clamp(row, 0.0, in.height - 1.0)), c);
  };
  return (at(left, top) * (1 - right) + at(left + 1, top) * right) * (1 - lower) +
         (at(left, top + 1) * (1 - right) + at(left + 1, top + 1) * right) * lower;
}

// Warps of every border mode, the constant one with the default border and with one of its own for each channel.
template <class Pixel, class Value>
void Sweep(const float* m) {
  using Range = std::numeric_limits<Value>;
  constexpr int kDefaultBorder = sizeof(Value) == 1 ? 127 : 0;
  constexpr int kChannels = sizeof(Pixel) / sizeof(Value);
  const Value values[] = {11, 22, 33, 44};
  Pixel own;
  // Copying bytes fills plain values and pixel structs alike. A pixel with fewer than four
  // channels takes the first of the values.
  std::memcpy(&own, values, sizeof own);
  const std::pair<int, const Pixel*> borders[] = {
      {kWarpZero, nullptr}, {kWarpConstant, nullptr}, {kWarpConstant, &own}, {kWarpReplicate, nullptr}};
  for (int width : {1, 3, 7, 8, 9, 30, 33, 43, 70})  // around groups of eight and tiles of 32
    for (const auto& [mode, border] : borders) {
      SCOPED_TRACE(testing::Message() << kChannels << " channels, width " << width << ", mode " << mode);
      TestImage<Value> in(21, 40, kChannels, 2);
      TestImage<Value> out(35, width, kChannels, 3), nearest = out;
      in.FillRandomly();
      auto dst = View<Pixel>(out);
      WarpPerspectiveBilinear(View<Pixel>(in), dst, m, mode, border);
      // The nearest warp is run for bytes alone, so the checks below skip it for wider values.
      if constexpr (sizeof(Value) == 1) {
        auto nearest_dst = View<Pixel>(nearest);
        WarpPerspectiveNearest(View<Pixel>(in), nearest_dst, m, mode, border);
      }
      for (int y = 0; y < out.height; ++y) {
        for (int x = 0; x < width; ++x) {
          const double w = m[6] * x + m[7] * y + m[8];
          const double at_x = (m[0] * x + m[1] * y + m[2]) / w, at_y = (m[3] * x + m[4] * y + m[5]) / w;
          // Bilinear results jump at whole positions and nearest ones at halves. Within 1e-4 of
          // either, float and double may choose differently: 7.49995 doubles to 14.9999, which is
          // 1e-4 from 15 and is skipped.
          const auto uncertain = [](double at) { return std::abs(2 * at - std::round(2 * at)) < 2e-4; };
          if (uncertain(at_x) || uncertain(at_y)) continue;
          for (int c = 0; c < kChannels; ++c) {
            // Without a border of the caller's own, the fourth channel defaults to 255 rather than
            // 127. Modes other than the constant one give 0, which for nearest sampling covers
            // replication as well.
            const double outside = mode != kWarpConstant ? 0 : border ? values[c] : c == 3 ? 255 : kDefaultBorder;
            // Extending the line before the first pixel can leave the range of the type, as 255
            // and 0 at -0.5 give 382.5, so the model is cut to that range.
            const double value =
                std::clamp<double>(Sample(in, at_x, at_y, c, mode, outside), Range::lowest(), Range::max());
            // Single integer channels may lose their whole fraction, nearly one step. The other
            // pixels get half a step, and both limits leave 0.02 for float error.
            ASSERT_NEAR(out.At(x, y, c), value, sizeof(Pixel) <= 2 ? 1.02 : 0.52) << x << "," << y;
            if (sizeof(Value) > 1) continue;
            // The cast cuts towards zero, so -1.2 + 0.5 = -0.7 still lands in column 0. The first
            // pixel therefore reaches out to -1.5.
            const int column = static_cast<int>(at_x + 0.5), row = static_cast<int>(at_y + 0.5);
            const bool inside = column >= 0 && column < in.width && row >= 0 && row < in.height;
            ASSERT_EQ(nearest.At(x, y, c), inside ? in.At(column, row, c) : outside) << x << "," << y;
          }
        }
        // View left zeros in the gap, so another value there means that the warp wrote past the
        // end of a row.
        for (int i = width * kChannels; i < out.stride; ++i) ASSERT_EQ(out.values[y * out.stride + i], 0);
      }
    }
}

TEST(Warp, SamplesWhereTheMatrixSays) {
  for (const float* m : {kTurned, kLeaning}) {
    Sweep<uint8_t, uint8_t>(m);
    Sweep<Pixel_BGR_888, uint8_t>(m);
    Sweep<Pixel_RGBA_8888, uint8_t>(m);
    Sweep<uint16_t, uint16_t>(m);
  }
  Sweep<Pixel_RGB_888, uint8_t>(kTurned);
  Sweep<Pixel_BGRA_8888, uint8_t>(kTurned);
  Sweep<float, float>(kTurned);
}

// One coordinate in the source of gray and BGR pixels, from the matrix row `along`, to the bit. Nearest sampling adds a
// half.
float TilePosition(const float* along, const float* divisor, int x, int y, int width, float half = 0) {
  // Positions restart at each tile of 32 columns: x = 37 is offset 5 from column 32. Counting from
  // column 0 instead would round differently.
  const int first = x / 32 * 32;
  const float k = static_cast<float>(x - first);
  const auto start = [&](const float* m) {
    return std::fma(m[0], static_cast<float>(first), m[1] * static_cast<float>(y)) + m[2];
  };
  // Columns after the last whole group of four use a true division and add the half afterwards. In
  // a width of 43 these are columns 40 to 42.
  if (x >= width / 4 * 4) return std::fma(k, along[0], start(along)) / std::fma(k, divisor[0], start(divisor)) + half;
  const float w = start(divisor) + k * divisor[0];
  // Whole groups multiply by an estimated reciprocal, refined by two Newton steps. It can differ
  // from the exact quotient in the last bits, so a plain division would not reproduce it.
  float reciprocal = vrecpes_f32(w);
  for (int step = 0; step < 2; ++step) reciprocal *= vrecpss_f32(w, reciprocal);
  // The half goes into the fused operation, so product and sum are rounded once together.
  return std::fma(reciprocal, start(along) + k * along[0], half);
}

// Floats show the last bit of positions and sums, which bytes seldom do.
TEST(Warp, KeepsItsArithmeticToTheBit) {
  TestImage<uint8_t> in(21, 40);
  in.FillRandomly();
  for (const float* m : {kTurned, kLeaning})
    for (int width : {6, 15, 43}) {
      TestImage<float> out(35, width);
      auto dst = View<float>(out);
      // A border of zero reads the same as a float and as a byte, so the way borders are stored
      // cannot disturb this comparison.
      WarpPerspectiveBilinear(View<uint8_t>(in), dst, m, kWarpZero);
      ExpectImage(out, [&](int x, int y, int) {
        const float at_x = TilePosition(m, m + 6, x, y, width), at_y = TilePosition(m + 3, m + 6, x, y, width);
        const int left = static_cast<int>(at_x), top = static_cast<int>(at_y);
        if (left < 0 || left + 1 >= in.width || top < 0 || top + 1 >= in.height) return 0.f;
        const float right = at_x - static_cast<float>(left), lower = at_y - static_cast<float>(top);
        const auto value = [&](int dx, int dy) -> float { return in.At(left + dx, top + dy); };
        // The order of the sums is part of the expectation. The product of the upper right pixel
        // is rounded by itself and the other three are fused in, one after another; another order
        // may change the last bit.
        const float upper = std::fma((1 - right) * (1 - lower), value(0, 0), right * (1 - lower) * value(1, 0));
        return std::fma(right * lower, value(1, 1), std::fma((1 - right) * lower, value(0, 1), upper));
      });
    }
}

// A tenth of the positions lie where the last bit decides between two pixels, or between inside and outside.
TEST(Warp, LastBitsDecideBetweenPixels) {
  constexpr float m[9] = {0.1f, 0.9f, -1, 0.1f, 0.9f, -1, 0, 0, 1};
  TestImage<uint8_t> in(8, 8, 4), gray(8, 8), out(30, 30, 4), gray_out(30, 30);
  // The largest value is 64 * 3 + 8 * 7 + 7 = 255, so each channel of each pixel has a byte of its
  // own and a wrong choice shows.
  in.Fill([](int x, int y, int c) { return 64 * c + 8 * y + x; });
  gray.Fill([](int x, int y, int) { return 8 * y + x; });
  const auto expected = [](float x, float y, int c) {
    const int column = static_cast<int>(x), row = static_cast<int>(y);
    return column >= 0 && column < 8 && row >= 0 && row < 8 ? 64 * c + 8 * row + column : c == 3 ? 255 : 127;
  };
  // Gray multiplies by the reciprocal of a divisor, which is not exact here.
  constexpr float divided[9] = {0.102f, 0.102f, -1.7f, 0.102f, 0.102f, -1.7f, 0, 0, 1.7f};
  auto dst = View<uint8_t>(gray_out);
  WarpPerspectiveNearest(View<uint8_t>(gray), dst, divided, kWarpConstant);
  ExpectImage(gray_out, [&](int x, int y, int c) {
    return expected(TilePosition(divided, divided + 6, x, y, 30, 0.5f),
                    TilePosition(divided + 3, divided + 6, x, y, 30, 0.5f), c);
  });

  // Four channels: the sums begin with the row, but for y in nearest sampling, where they begin with the column.
  const auto sum = [](float first, int i, float second, int k) {
    // The product given first is rounded by itself, the second is fused. Swapping the two can move
    // a position across a pixel boundary. The 1 taken off is the shift of both matrix rows, and
    // the divisor is 1.
    return std::fma(second, static_cast<float>(k), first * static_cast<float>(i)) - 1;
  };
  auto colour = View<Pixel_BGRA_8888>(out);
  WarpPerspectiveNearest(View<Pixel_BGRA_8888>(in), colour, m, kWarpConstant);
  ExpectImage(out, [&](int x, int y, int c) {
    return expected(sum(m[1], y, m[0], x) + 0.5f, sum(m[3], x, m[4], y) + 0.5f, c);
  });
  // Any blend of equal pixels is 200 again, so the bilinear result now tells just whether a
  // position counted as inside.
  in.Fill([](int, int, int) { return 200; });
  WarpPerspectiveBilinear(View<Pixel_BGRA_8888>(in), colour, m, kWarpConstant);
  ExpectImage(out, [&](int x, int y, int c) {
    // Cutting towards zero lets in everything above -1, while 7 would need a ninth pixel.
    const auto inside = [](float at) { return at > -1 && at < 7; };
    return inside(sum(m[1], y, m[0], x)) && inside(sum(m[4], y, m[3], x)) ? 200 : c == 3 ? 255 : 127;
  });
}

TEST(Warp, FarAndUndefinedPositionsLieOutside) {
  TestImage<uint8_t> in(2, 20), out(1, 9);
  in.Fill([](int x, int, int) { return 10 + x; });
  auto dst = View<uint8_t>(out);
  // The second number is the pixel that replication should give: 10 from the first column or 29
  // from the last. An undefined position goes to the first.
  const std::pair<float, uint8_t> cases[] = {{NAN, 10}, {-INFINITY, 10}, {-1e30f, 10}, {1e30f, 29}, {INFINITY, 29}};
  for (const auto& [shift, edge] : cases) {
    const float m[9] = {1, 0, shift, 0, 1, 0, 0, 0, 1};
    WarpPerspectiveBilinear(View<uint8_t>(in), dst, m, kWarpConstant);
    EXPECT_THAT(out.values, Each(127)) << shift;
    WarpPerspectiveBilinear(View<uint8_t>(in), dst, m, kWarpReplicate);
    EXPECT_THAT(out.values, Each(edge)) << shift;
    WarpPerspectiveNearest(View<uint8_t>(in), dst, m, kWarpConstant);
    EXPECT_THAT(out.values, Each(127)) << shift;
  }
}

template <class T, int C>
std::vector<uint8_t> Shifted(std::vector<uint8_t> row, float shift, int mode = kWarpConstant) {
  // Two equal rows are needed because bilinear sampling wants a row below. The second output row
  // has none, so the result is read from the first.
  TestImage<uint8_t> in(2, static_cast<int>(row.size()), C), out(2, in.width, C);
  in.Fill([&](int x, int, int) { return row[x]; });
  const float m[9] = {1, 0, shift, 0, 1, 0, 0, 0, 1};
  auto dst = View<T>(out);
  WarpPerspectiveBilinear(View<T>(in), dst, m, mode);
  std::vector<uint8_t> first;
  for (int x = 0; x < in.width; ++x) first.push_back(out.At(x, 0, 0));
  return first;
}

TEST(Warp, RoundsColourAndCutsGray) {
  // Halfway between 10 and 11 lies 10.5, which becomes 11 here and 10 for gray. The last position
  // has no right neighbour and gets the border.
  EXPECT_THAT((Shifted<Pixel_BGR_888, 3>({10, 11, 12}, 0.5f)), ElementsAre(11, 12, 127));
  EXPECT_THAT((Shifted<Pixel_BGRA_8888, 4>({10, 11, 12}, 0.5f)), ElementsAre(11, 12, 127));
  EXPECT_THAT((Shifted<uint8_t, 1>({10, 11, 12}, 0.5f)), ElementsAre(10, 11, 127));
  // Before the first pixel the line through the first two goes on, within the range of a byte.
  EXPECT_THAT((Shifted<Pixel_BGR_888, 3>({100, 120, 0}, -0.5f)), ElementsAre(90, 110, 60));
  EXPECT_THAT((Shifted<Pixel_BGR_888, 3>({255, 0, 0}, -0.5f)), ElementsAre(255, 128, 0));
  // 0 * 1.5 - 255 * 0.5 is negative and becomes 0; the two values of 127.5 are cut to 127.
  EXPECT_THAT((Shifted<uint8_t, 1>({0, 255, 0}, -0.5f)), ElementsAre(0, 127, 127));
  EXPECT_THAT((Shifted<uint8_t, 1>({1, 2, 3}, 0)), ElementsAre(1, 2, 127));
  EXPECT_THAT((Shifted<uint8_t, 1>({1, 2, 3}, 0, kWarpZero)), ElementsAre(1, 2, 0));
  EXPECT_THAT((Shifted<uint8_t, 1>({1, 2, 3}, 0, kWarpReplicate)), ElementsAre(1, 2, 3));
}

TEST(Warp, FloatsFromBytesKeepTheBorderValue) {
  TestImage<uint8_t> in(2, 10);
  TestImage<float> out(2, 10);
  in.Fill([](int x, int, int) { return x; });
  auto dst = View<float>(out);
  // Ten columns are one group of eight and two left over. The group takes the border as a byte,
  // 300 - 256 = 44, while column 9 keeps 300.5.
  const float border = 300.5f;
  WarpPerspectiveBilinear(View<uint8_t>(in), dst, kIdentity, kWarpConstant, &border);
  EXPECT_EQ(out.At(8, 0), 8);
  EXPECT_EQ(out.At(9, 0), 300.5f);
  EXPECT_EQ(out.At(7, 1), 44);  // whole groups of eight columns get a byte
  WarpPerspectiveBilinear(View<uint8_t>(in), dst, kIdentity, kWarpConstant);
  // The default border follows the output type: 0 for floats, although the source holds bytes.
  EXPECT_EQ(out.At(9, 0), 0);
}

struct CropCase {
  int angle;
  bool bilinear;
  // Left, top, width and height, in pixels of the source.
  FaceBox box;
  std::vector<uint8_t> out;
};

// A turned crop reads its reversed axis from the far edge of the box, at left + width or top +
// height. For {1, 2, 3, 2} at 180 degrees that is column 4 and row 4, hence 44 first. Sizes below
// one count as one, and boxes far outside give the border throughout.
TEST(Warp, CropsAndTurnsFaces) {
  // 10 * row + column, in three columns and two rows
  const CropCase cases[] = {
      {0, false, {1, 2, 3, 2}, {21, 22, 23, 31, 32, 33}},
      {0, false, {0, 1, 6, 4}, {10, 12, 14, 30, 32, 34}},
      {90, false, {1, 2, 2, 3}, {51, 41, 31, 52, 42, 32}},
      {180, false, {1, 2, 3, 2}, {44, 43, 42, 34, 33, 32}},
      {270, false, {1, 2, 2, 3}, {23, 33, 43, 22, 32, 42}},
      {0, true, {2, 3, 3, 2}, {32, 33, 34, 42, 43, 44}},
      {0, true, {4, 4, 3, 2}, {44, 127, 127, 127, 127, 127}},
      {0, false, {2, 2, 0, -5}, {22, 22, 23, 32, 32, 33}},
      {0, false, {INT32_MAX, INT32_MIN, INT32_MAX, INT32_MAX}, std::vector<uint8_t>(6, 127)},
  };
  TestImage<uint8_t> in(6, 6, 1, 2);
  in.Fill([](int x, int y, int) { return 10 * y + x; });
  for (const auto& [angle, bilinear, box, expected] : cases) {
    TestImage<uint8_t> out(2, 3);
    auto dst = View<uint8_t>(out);
    CropTransformPair transform;
    WarpCropRect(View<uint8_t>(in), dst, box, bilinear, &transform, angle);
    EXPECT_THAT(out.values, ElementsAreArray(expected)) << angle << " box " << box.left;
    if (expected[4] == 127) continue;  // the middle of the lower row comes from outside
    // Column 1 of row 1 is entry 1 * 3 + 1 = 4 of the output, so the transform must lead to the
    // pixel found there.
    std::vector<Point_<float>> points = {{1, 1}};
    TransformPoints(transform.crop_to_image, points, points);
    EXPECT_EQ(10 * std::lround(points[0].y) + std::lround(points[0].x), expected[4]);
    // The points were overwritten with source positions, so the inverse has to bring them back to
    // (1, 1).
    TransformPoints(transform.image_to_crop, points, points);
    EXPECT_NEAR(points[0].x, 1, 1e-4);
    EXPECT_NEAR(points[0].y, 1, 1e-4);
  }
  CImageRef<uint8_t> nothing;
  EXPECT_THROW(WarpCropRect(View<uint8_t>(in), nothing, FaceBox{}, true, nullptr, 0), base::ImageError);
  EXPECT_THROW(WarpCropRect(nothing, nothing, FaceBox{}, true, nullptr, 0), base::ImageError);
  TestImage<uint8_t> out(3, 3);
  auto dst = View<uint8_t>(out);
  // The empty box is not what throws, since sizes below one are accepted above; the angle is no
  // multiple of 90.
  EXPECT_THROW(WarpCropRect(View<uint8_t>(in), dst, FaceBox{}, true, nullptr, 45), base::ImageError);
}

}  // namespace
