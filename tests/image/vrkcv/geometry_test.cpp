/*
 * Checks resizing, cropping, flipping, turning, warping and remapping, on single images and on the
 * planes of YUV images. Apply hands the sizes, strides and data of two TestImages to a kernel and
 * puts the kernel's own arguments last. Tables of exact values pin down rounding and borders; the
 * sweeps fill random images and compare with the formulas of resize_check and warp_check. YUV
 * kernels mostly run through CheckPlanes, which compares plane by plane with the single-image
 * kernels or with the same formulas.
 */
#include "image/vrkcv/geometry.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#include "base/vrk_log.h"
#include "image/fastcv/geometry.h"
#include "image/imgcore/resize_check.h"
#include "image/imgcore/warp_check.h"

namespace {

using namespace vrk::cv;
using namespace vrk::cv::arm;
using namespace resize_check;
using namespace warp_check;
using testing::ElementsAre;
using testing::ElementsAreArray;
using u8 = uint8_t;
using Bytes = std::vector<u8>;

template <class T>
using Kernel = void (*)(int, int, int, const T*, int, int, int, T*);

template <class T, class Run, class... More>
void Apply(Run run, const TestImage<T>& in, TestImage<T>& out, More... more) {
  run(in.height, in.width, in.stride, in.data(), out.height, out.width, out.stride, out.data(), more...);
}

// Replaces the storage of a gray image without padding, so values must hold exactly height * width
// bytes, row by row.
TestImage<u8> Image(int height, int width, Bytes values) {
  TestImage<u8> image(height, width);
  image.values = std::move(values);
  return image;
}

TEST(PortableGeometry, ResizesKnownImages) {
  TestImage<u8> ramp(10, 10);
  ramp.Fill([](int x, int, int) { return 10 * x; });
  // Area enlarging is still a mean: output 1 of 5 covers 0.6 to 1.2 of the input, two thirds of it
  // the 0 and one third the 30, hence 10. Nearest cuts x * 5 / 3 to pixels 0, 1 and 3. With an
  // empty input the output keeps its fill of 77.
  const struct {
    const char* name;
    Kernel<u8> resize;
    TestImage<u8> in;
    int height, width;
    Bytes first_row;
  } cases[] = {
      {"gray shrinks with 7 bits", ResizeLinear<u8, 1>, ramp, 8, 8, {1, 13, 26, 38, 51, 63, 76, 88}},
      {"a small output does not", ResizeLinear<u8, 1>, ramp, 7, 8, {1, 14, 26, 39, 51, 64, 76, 89}},
      {"half", ResizeLinear<u8, 1>, ramp, 5, 5, {5, 25, 45, 65, 85}},
      {"enlarged", ResizeLinear<u8, 1>, Image(1, 2, {10, 20}), 1, 4, {10, 13, 18, 20}},
      {"areas are cut", ResizeArea<u8, 1>, Image(1, 6, {7, 7, 7, 7, 7, 7}), 1, 5, {6, 7, 7, 7, 7}},
      {"blocks are cut", ResizeArea<u8, 1>, Image(2, 2, {0, 0, 1, 1}), 1, 1, {0}},
      {"area enlarges", ResizeArea<u8, 1>, Image(1, 3, {0, 30, 60}), 1, 5, {0, 10, 30, 50, 60}},
      {"nearest", ResizeNearestPoint<u8, 1>, Image(1, 5, {1, 2, 3, 4, 5}), 1, 3, {1, 2, 4}},
      {"nothing to read", ResizeLinear<u8, 1>, Image(0, 0, {}), 1, 3, {77, 77, 77}},
  };
  // Only the first output row is compared. From 10 columns to 8, column 1 sits at 1.5 * 1.25 - 0.5
  // = 1.375, which is worth 13.75: the output of 8 rows ends at 13, the one of 7 rows is rounded
  // to 14.
  for (const auto& [name, resize, in, height, width, first_row] : cases) {
    TestImage<u8> out(height, width);
    Apply(resize, in, out);
    EXPECT_EQ(Bytes(out.values.begin(), out.values.begin() + width), first_row) << name;
  }
  TestImage<u8> down(10, 10), shrunk(8, 8);
  // The ramp turned on its side must give the same numbers down the rows. They are read from the
  // first table entry, so that entry has to stay first.
  down.Fill([](int, int y, int) { return 10 * y; });
  Apply(ResizeLinear<u8, 1>, down, shrunk);
  ExpectImage(shrunk, [&](int, int y, int) { return cases[0].first_row[y]; });

  TestImage<u8> stripes(2, 8, 3), fewer(2, 5, 3);
  stripes.Fill([](int x, int, int) { return x % 2 * 255; });
  Apply(ResizeLinear<u8, 3>, stripes, fewer);
  // Column 3 sits at 3.5 * 1.6 - 0.5 = 5.1, so the white column 5 weighs 0.9. In 11 bits that is
  // 1843.2, rounded to 1843, and 255 * 1843 / 2048 = 229.48. Cutting the other weight to 204 would
  // leave 1844 and give 229.6, stored as 230.
  const Bytes rounded = {76, 26, 128, 229, 179};  // cut weights would end in 230, 178
  ExpectImage(fewer, [&](int x, int, int) { return rounded[x]; });

  TestImage<float> in(1, 3), out(1, 2);
  in.values = {1, 2, INFINITY};
  // Each output covers 1.5 inputs: (1 + 2 / 2) / 1.5 = 4 / 3. The infinity in the second is
  // clamped to the largest float.
  Apply(ResizeArea<float, 1>, in, out);
  EXPECT_FLOAT_EQ(out.values[0], 4 / 3.f);
  EXPECT_EQ(out.values[1], std::numeric_limits<float>::max());
}

template <class T, int C>
void SweepResizes() {
  TestImage<T> in(24, 30, C, 2);
  in.FillRandomly();
  // The weights of bytes have 11 bits, those of shrinking gray only 7.
  const double by_weights = sizeof(T) == 4 ? 0.01 : 0.3, by_gray_weights = sizeof(T) == 1 && C == 1 ? 5 : by_weights;
  const struct {
    int height, width;
    double error;
  } sizes[] = {{20, 17, by_gray_weights},
               {20, 30, by_gray_weights},
               {24, 17, by_gray_weights},
               {8, 15, by_gray_weights},
               {40, 50, by_weights}};
  for (const auto& [height, width, error] : sizes) {
    SCOPED_TRACE(testing::Message() << C << " channels to " << width << " x " << height);
    TestImage<T> linear(height, width, C, 3), nearest = linear, area = linear;
    Apply(ResizeLinear<T, C>, in, linear);
    // The second argument tells how a byte is stored, 0.5 for rounding and 0 for cutting. Area
    // results are therefore checked with 0 when shrinking, but like linear ones when enlarging,
    // where limited weights come in.
    ExpectStored(
        linear, 0.5, [&](int x, int y, int c) { return Bilinear(in, linear, x, y, c); }, error);
    Apply(ResizeNearestPoint<T, C>, in, nearest);
    ExpectImage(nearest, [&](int x, int y, int c) { return in.At(x * 30 / width, y * 24 / height, c); });
    Apply(ResizeArea<T, C>, in, area);
    const auto mean = [&](int x, int y, int c) { return AreaMean(in, area, x, y, c); };
    if (height > 24)
      ExpectStored(area, 0.5, mean, by_weights);
    else
      ExpectStored(area, 0, mean);
  }
}

TEST(PortableGeometry, ResizesByDefinition) {
  SweepResizes<u8, 1>();
  SweepResizes<u8, 2>();
  SweepResizes<u8, 3>();
  SweepResizes<u8, 4>();
  SweepResizes<float, 1>();
  SweepResizes<float, 3>();
}

// Collects log lines while it lives. The constructor installs the object as the sink and the
// destructor sets nullptr, so two of them must not overlap.
class Records : public vrk::LogSink {
 public:
  Records() { vrk::SetLogSink(this); }
  ~Records() override { vrk::SetLogSink(nullptr); }
  void Write(const char* tag, int32_t level, const char* file, int32_t, const char* text, size_t) override {
    EXPECT_STREQ(tag, "[VRK3CV]");
    EXPECT_EQ(level, vrk::kLogError);
    lines.push_back(std::string(file) + ": " + text);
  }
  std::vector<std::string> lines;
};

TEST(PortableGeometry, CropsAndReports) {
  const Bytes in = {255, 3, 1, 0};
  Bytes out(4, 9);
  // The buffers are one row of 4 bytes, so width times channels has to be 4. The lambda returns a
  // copy of out even when to is null.
  const auto crop = [&](auto run, int width, int left, float scale, u8* to, int top = 0) {
    run(1, width, 4, in.data(), 1, width, 4, to, left, top, scale);
    return out;
  };
  // Half of 255, 3 and 1 is 127.5, 1.5 and 0.5: one channel rounds up to 128, 2 and 1, two
  // channels cut to 127, 1 and 0. Products beyond a byte, such as 3 * 200, stop at 255, and a NaN
  // scale gives 0.
  EXPECT_THAT(crop(Crop<u8, 1>, 4, 0, 0.5f, out.data()), ElementsAre(128, 2, 1, 0));
  EXPECT_THAT(crop(Crop<u8, 2>, 2, 0, 0.5f, out.data()), ElementsAre(127, 1, 0, 0));
  EXPECT_THAT(crop(Crop<u8, 1>, 4, 0, 200, out.data()), ElementsAre(255, 255, 200, 0));
  EXPECT_THAT(crop(Crop<u8, 1>, 4, 0, NAN, out.data()), ElementsAre(0, 0, 0, 0));
  EXPECT_THAT(crop(Crop<u8, 4>, 1, 0, 1, out.data()), ElementsAreArray(in));

  // Filled with 9 again, so the last check can show that no refused crop wrote anything.
  out.assign(4, 9);
  Records records;
  // The window is as large as the image, so every shift leaves it. With INT32_MAX a bounds check
  // that simply adds left and width would overflow. Three values in two directions give the six
  // lines.
  for (int beyond : {1, -1, INT32_MAX}) {
    crop(Crop<u8, 1>, 4, beyond, 1, out.data());
    crop(Crop<u8, 1>, 4, 0, 1, out.data(), beyond);
  }
  EXPECT_EQ(records.lines, std::vector<std::string>(6, "crop_u8: Out of Range!"));
  records.lines.clear();
  crop(Crop<u8, 1>, 4, 0, 1, nullptr);
  EXPECT_THAT(records.lines, ElementsAre("crop_u8: Buffer pointer is NULL!"));
  records.lines.clear();
  // The variable takes effect once ReadLogLevelFromEnv runs again. At FATAL the crop is still
  // refused but stays silent; INFO is put back so that later errors are logged.
  setenv("VRK3LOGLEVEL", "FATAL", 1);
  vrk::ReadLogLevelFromEnv();
  crop(Crop<u8, 1>, 4, 1, 1, out.data());
  setenv("VRK3LOGLEVEL", "INFO", 1);
  vrk::ReadLogLevelFromEnv();
  EXPECT_THAT(records.lines, testing::IsEmpty());
  EXPECT_THAT(out, ElementsAre(9, 9, 9, 9));
}

// Whole reductions of bytes blend the four pixels in the middle of a block, and round.
template <int C>
void SweepReductions() {
  // The centre of output x lies at factor * (x + 0.5) - 0.5, halfway between two pixels for an
  // even factor, so the four neighbours count a quarter each. With factor 6, output 1 blends
  // columns 8 and 9.
  for (int factor : {2, 4, 6})
    for (int width : {1, 8, 19}) {
      SCOPED_TRACE(testing::Message() << C << " channels, a " << factor << "th, width " << width);
      TestImage<u8> in(9 * factor, width * factor, C, 1), out(9, width, C, 2);
      in.FillRandomly();
      const auto sum = [&](int x, int y, int c) {
        const int left = factor * x + factor / 2 - 1, top = factor * y + factor / 2 - 1;
        return in.At(left, top, c) + in.At(left + 1, top, c) + in.At(left, top + 1, c) + in.At(left + 1, top + 1, c);
      };
      if (C > 1 || factor != 4) {  // gray has steps there
        Apply(ResizeLinear<u8, C>, in, out);
        ExpectImage(out, [&](int x, int y, int c) { return (sum(x, y, c) + 2) / 4; });
      }
      // At a half the four pixels are the whole block, so their sum serves the area mean as well.
      // A sum of 2 gives 2 / 4 = 0 when cut and (2 + 2) / 4 = 1 when rounded.
      if (factor != 2) continue;
      // By area this library cuts the mean, and the fast one rounds it.
      Apply(ResizeArea<u8, C>, in, out);
      ExpectImage(out, [&](int x, int y, int c) { return sum(x, y, c) / 4; });
      Apply(QMT::fastcv::armResizeArea<u8, C, u8, C, C>, in, out);
      ExpectImage(out, [&](int x, int y, int c) { return (sum(x, y, c) + 2) / 4; });
    }
}

TEST(PortableGeometry, ReducesImages) {
  SweepReductions<1>();
  SweepReductions<2>();
  SweepReductions<3>();
  SweepReductions<4>();
}

template <class T, int C>
void SweepFlips() {
  for (int width : {1, 4, 17, 31, 95, 100})  // around one and two blocks of 48 bytes
    for (int height : {1, 2, 5})
      for (int code : {0, 2, -1}) {
        SCOPED_TRACE(testing::Message() << width << " x " << height << ", code " << code);
        TestImage<T> in(height, width, C, 2), out(height, width, C, 3);
        in.FillRandomly();
        // Code 0 turns the rows upside down, a positive code mirrors the columns and a negative
        // one does both.
        const auto expected = [&](int x, int y, int c) {
          return in.At(code != 0 ? width - 1 - x : x, code <= 0 ? height - 1 - y : y, c);
        };
        Flip<T, C>(height, width, in.stride, in.data(), out.stride, out.data(), code);
        ExpectImage(out, expected);
        // In place, a pixel must be saved before its partner replaces it. With an odd height the
        // middle row is its own partner: code 0 leaves it alone, but code -1 still has to mirror
        // it.
        TestImage<T> same = in;
        Flip<T, C>(height, width, in.stride, same.data(), in.stride, same.data(), code);
        ExpectImage(same, expected);
      }
}

TEST(PortableGeometry, FlipsAlsoInPlace) {
  SweepFlips<u8, 1>();
  SweepFlips<u8, 3>();
  SweepFlips<float, 2>();
}

template <class T, int C>
void SweepMoves() {
  TestImage<T> in(9, 21, C, 1);
  in.FillRandomly();
  for (int degree : {90, 180, 270}) {
    TestImage<T> out(degree == 180 ? 9 : 21, degree == 180 ? 21 : 9, C, 2);
    Apply(RotateNx90degree<T, C>, in, out, degree);
    ExpectTurned(in, out, degree);
  }
  TestImage<T> window(5, 13, C, 3);
  Apply(Crop<T, C>, in, window, 7, 2, 0.7f);
  ExpectStored(window, C == 2 ? 0 : 0.5, [&](int x, int y, int c) { return 0.7 * in.At(x + 7, y + 2, c); });

  TestImage<T> out(9, 21, C);
  // An angle of 91 is ignored, so the output keeps the fill of a new image.
  Apply(RotateNx90degree<T, C>, in, out, 91);
  EXPECT_EQ(out.values, TestImage<T>(9, 21, C).values);
}

TEST(PortableGeometry, TurnsAndCrops) {
  SweepMoves<u8, 1>();
  SweepMoves<u8, 2>();
  SweepMoves<u8, 3>();
  SweepMoves<float, 4>();
}

// What each family of warps makes of a position half a pixel to the right, by border type: the last pixel shows it.
TEST(PortableGeometry, WarpsTreatBordersByFamily) {
  const float half[9] = {1, 0, 0.5f, 0, 1, 0, 0, 0, 1}, whole[9] = {1, 0, 1, 0, 1, 0, 0, 0, 1};
  const float x_half[] = {0.5f, 1.5f, 2.5f}, x_whole[] = {1, 2, 3}, y_map[] = {0, 0, 0};
  // The matrices and maps lead from an output pixel to its input position, so the last column
  // samples 2.5 or 3 in an image that ends at 2. Half a pixel out blends 30 with the fill of 100
  // to 65, a whole pixel out gives 100, and 9 shows that nothing was stored.
  const auto last = [&](auto kernel, BorderType type, auto... more) {
    TestImage<u8> in(2, 3), out(1, 3);
    in.Fill([](int x, int, int) { return 10 * (x + 1); });
    out.Fill([](int, int, int) { return 9; });
    Apply(kernel, in, out, more..., type, u8{100});
    return int{out.values[2]};
  };
  // The field other is the result for reflect: perspective warps treat it like constant, while
  // affine warps and remaps leave the pixel alone.
  const struct {
    const char* name;
    std::function<int(BorderType)> last;
    int constant, replicate, transparent, other;
  } cases[] = {
      {"affine, nearest", [&](auto type) { return last(WarpAffineNearestPoint<u8, 1>, type, whole); }, 100, 30, 9, 9},
      {"affine, bilinear", [&](auto type) { return last(WarpAffineLinear<u8, 1>, type, half); }, 65, 30, 9, 9},
      {"perspective, nearest", [&](auto type) { return last(WarpPerspectiveNearestPoint<u8, 1>, type, whole); }, 100,
       30, 9, 100},
      {"perspective, bilinear", [&](auto type) { return last(WarpPerspectiveLinear<u8, 1>, type, half); }, 65, 30, 9,
       65},
      {"remap, nearest", [&](auto type) { return last(RemapNearestPoint<u8, 1>, type, x_whole, y_map); }, 100, 30, 9,
       9},
      {"remap, bilinear", [&](auto type) { return last(RemapLinear<u8, 1>, type, x_half, y_map); }, 65, 30, 9, 9},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(row.last(BORDER_TYPE_CONSTANT), row.constant) << row.name;
    EXPECT_EQ(row.last(BORDER_TYPE_REPLICATE), row.replicate) << row.name;
    EXPECT_EQ(row.last(BORDER_TYPE_TRANSPARENT), row.transparent) << row.name;
    EXPECT_EQ(row.last(BORDER_TYPE_REFLECT), row.other) << row.name;
  }
}

TEST(PortableGeometry, NearestHalvesDependOnTheColumn) {
  TestImage<u8> in(1, 8), out(1, 6);
  in.Fill([](int x, int, int) { return x; });
  const float half[9] = {1, 0, 0.5f, 0, 1, 0, 0, 0, 1};
  // The positions are x + 0.5. Columns 0 to 3 take halves to the even neighbour, 0.5 to 0 and 1.5
  // to 2, while columns 4 and 5 go up, 4.5 to 5. The affine warp goes up in all six.
  Apply(WarpPerspectiveNearestPoint<u8, 1>, in, out, half, BORDER_TYPE_CONSTANT, u8{99});
  EXPECT_THAT(out.values, ElementsAre(0, 2, 2, 4, 5, 6));
  Apply(WarpAffineNearestPoint<u8, 1>, in, out, half, BORDER_TYPE_CONSTANT, u8{99});
  EXPECT_THAT(out.values, ElementsAre(1, 2, 3, 4, 5, 6));
}

TEST(PortableGeometry, BlendsFloats) {
  TestImage<float> in(2, 3), out(1, 3);
  in.Fill([](int x, int, int) { return 10 * (x + 1); });
  const float identity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1}, half[9] = {1, 0, 0.5f, 0, 1, 0, 0, 0, 1};
  Apply(WarpAffineLinear<float, 1>, in, out, identity, BORDER_TYPE_REPLICATE, 0.f);
  EXPECT_EQ(out.values[1], 20 * (32767 / 32768.f));  // the whole weight does not fit its 16 bits
  Apply(WarpAffineLinear<float, 1>, in, out, half, BORDER_TYPE_CONSTANT, 100.f);
  EXPECT_THAT(out.values, ElementsAre(15, 25, 65));
  Apply(WarpPerspectiveLinear<float, 1>, in, out, half, BORDER_TYPE_CONSTANT, 100.f);
  EXPECT_THAT(out.values, ElementsAre(15, 25, 65));
  const float x_map[] = {-0.25f, -1.25f, 2}, y_map[] = {0, 0, 0};
  // Position -0.25 is cut to pixel 0 with fraction -0.25: 10 * 1.25 - 20 * 0.25 = 7.5. Position
  // -1.25 is cut to -1, which is outside: 100 * 1.25 - 10 * 0.25 = 122.5, more than either
  // neighbour.
  Apply(RemapLinear<float, 1>, in, out, x_map, y_map, BORDER_TYPE_CONSTANT, 100.f);
  EXPECT_THAT(out.values, ElementsAre(7.5f, 122.5f, 30));  // cut toward 0, so fractions can be negative
}

TEST(PortableGeometry, RemapsAnyNumberOfChannels) {
  TestImage<u8> in(4, 5, 2, 1), out(3, 4, 2, 3);
  in.FillRandomly();
  std::vector<float> x_map(12), y_map(12);
  // Positions end at column 3.25 and row 2.5, so all four neighbours are inside and the border
  // type plays no part. Fractions of 1/4 and 1/2 give the weights 0.375 and 0.125 in both rows.
  for (int i = 0; i < 12; ++i) x_map[i] = i % 4 + 0.25f, y_map[i] = i / 4 + 0.5f;
  const auto expected = [&](int x, int y, int c) {
    const float upper = in.At(x, y, c) * 0.375f + in.At(x + 1, y, c) * 0.125f;
    return std::floor(upper + in.At(x, y + 1, c) * 0.375f + in.At(x + 1, y + 1, c) * 0.125f + 0.5f);
  };
  RemapLinear<u8>(2, in.height, in.width, in.stride, in.data(), out.height, out.width, out.stride, out.data(),
                  x_map.data(), y_map.data(), BORDER_TYPE_TRANSPARENT, 0);
  ExpectImage(out, expected);

  // The one value where colour rounds the other way.
  TestImage<u8> edge(1, 2, 3), pixel(1, 1, 3);
  edge.Fill([](int x, int, int) { return x; });
  // Between a 0 and a 1 the blend is the position itself, the last float below one half. Adding
  // 0.5 in floats is a tie that goes to exactly 1.0, so cutting afterwards gives 1, while rounding
  // the value directly gives 0.
  const float nearly_half = 0.49999997f, top = 0;
  for (auto [type, wanted] : {std::pair{BORDER_TYPE_CONSTANT, 0}, std::pair{BORDER_TYPE_REPLICATE, 1}}) {
    Apply(RemapLinear<u8, 3>, edge, pixel, &nearly_half, &top, type, u8{0});
    EXPECT_EQ(pixel.values[0], wanted);
  }
}

// Remaps have a rule of their own for positions between -1 and 0. This matrix leads to none.
constexpr std::array<float, 9> kForward = {0.8137f, -0.3071f, 14.033f, 0.3519f, 0.9023f,
                                           1.107f,  0.0021f,  0.0013f, 1.0907f};

// Pairs each border type with what the reference does outside the image. Reflect is missing
// because the families differ on it.
const struct {
  BorderType type;
  Outside outside;
} kBorders[] = {{BORDER_TYPE_CONSTANT, Outside::kValue},
                {BORDER_TYPE_REPLICATE, Outside::kNearestPixel},
                {BORDER_TYPE_TRANSPARENT, Outside::kUnchanged}};

template <class T, int C>
void SweepWarps() {
  TestImage<T> in(30, 37, C, 2);
  in.FillRandomly();
  std::vector<float> x_map, y_map;
  // The maps run row by row without padding, 45 columns to a row, and must match the 40 by 45
  // outputs below.
  for (int i = 0; i < 40 * 45; ++i) {
    x_map.push_back(static_cast<float>(Warp{kForward, Exactly}.Position(0, i % 45, i / 45)));
    y_map.push_back(static_cast<float>(Warp{kForward, Exactly}.Position(1, i % 45, i / 45)));
  }
  // This helper and the next fix everything but the output and the border, so one table can hold
  // warps and remaps. Their lambdas keep references or pointers to the image, matrix and maps,
  // which have to outlive the table.
  const auto warp = [&](auto kernel, const float* matrix) {
    return [&in, kernel, matrix](TestImage<T>& out, BorderType type) { Apply(kernel, in, out, matrix, type, T{100}); };
  };
  const auto remap = [&](auto kernel) {
    return [&, kernel](TestImage<T>& out, BorderType type) {
      Apply(kernel, in, out, x_map.data(), y_map.data(), type, T{100});
    };
  };
  // Gray bytes have steps in perspective warps, colour is cut.
  const Warp perspective = sizeof(T) == 1 && C == 1 ? Warp{kPerspective, DownTo32nd} : Warp{kPerspective, Exactly, 0};
  const struct {
    const char* name;
    std::function<void(TestImage<T>&, BorderType)> run;
    Warp definition;
  } cases[] = {
      {"affine, nearest", warp(WarpAffineNearestPoint<T, C>, kAffine.data()), {kAffine, ToPixel}},
      {"affine, bilinear", warp(WarpAffineLinear<T, C>, kAffine.data()), {kAffine, ToNearest32nd}},
      {"perspective, nearest", warp(WarpPerspectiveNearestPoint<T, C>, kPerspective.data()), {kPerspective, ToPixel}},
      {"perspective, bilinear", warp(WarpPerspectiveLinear<T, C>, kPerspective.data()), perspective},
      {"remap, nearest", remap(RemapNearestPoint<T, C>), {kForward, ToPixel}},
      {"remap, bilinear", remap(RemapLinear<T, C>), {kForward, Exactly}},
      {"remap of any number of channels",
       remap([](auto... arguments) { RemapLinear<T>(C, arguments...); }),
       {kForward, Exactly}},
  };
  for (const auto& row : cases)
    for (const auto& [type, outside] : kBorders) {
      SCOPED_TRACE(testing::Message() << row.name << ", " << C << " channels, border " << type);
      TestImage<T> out(40, 45, C, 3);
      row.run(out, type);
      ExpectWarped(in, out, row.definition, outside, {100, 100, 100, 100});
    }
}

TEST(PortableGeometry, WarpsFollowTheirDefinition) {
  SweepWarps<u8, 1>();
  SweepWarps<u8, 3>();
  SweepWarps<u8, 4>();
  SweepWarps<float, 1>();
  SweepWarps<float, 3>();
  SweepWarps<float, 4>();
}

// A YUV image in both forms. No two planes have the same stride.
struct YuvImage {
  // Chroma has half the size each way, as pairs of two channels or as separate u and v. The halves
  // are cut, so heights and widths should be even.
  TestImage<u8> y, pairs, u, v;

  YuvImage(int height, int width)
      : y(height, width, 1, 1),
        pairs(height / 2, width / 2, 2, 2),
        u(height / 2, width / 2, 1, 3),
        v(height / 2, width / 2, 1, 4) {}
};

// One operation in its three layouts. More stands for the parameters after the images: none for
// resizes, an angle for turns, a matrix and a border type for warps.
template <class... More>
struct YuvKernels {
  void (*nv12)(VRKCV_PAIRS(u8), More...);
  void (*nv21)(VRKCV_PAIRS(u8), More...);
  void (*i420)(VRKCV_PLANES(u8), More...);
};

// Calls check(in, out, is_chroma) for each plane that the kernels make.
template <class Check, class... More>
void CheckPlanes(YuvKernels<More...> kernels, int height, int width, Check check, std::type_identity_t<More>... more) {
  // The source is 36 rows by 30 columns for every caller; height and width set only the output.
  // Each plane has its own seed, so a kernel that confuses u and v is noticed.
  YuvImage in(36, 30);
  in.y.FillRandomly(1);
  in.pairs.FillRandomly(2);
  in.u.FillRandomly(3);
  in.v.FillRandomly(4);
  // Both orders of the pairs share one check: these kernels move or blend whole pairs, so it does
  // not matter which byte is U.
  for (const auto run : {kernels.nv12, kernels.nv21}) {
    YuvImage out(height, width);
    run(36, 30, in.y.stride, in.y.data(), in.pairs.stride, in.pairs.data(), height, width, out.y.stride, out.y.data(),
        out.pairs.stride, out.pairs.data(), more...);
    check(in.y, out.y, false);
    check(in.pairs, out.pairs, true);
  }
  YuvImage out(height, width);
  kernels.i420(36, 30, in.y.stride, in.y.data(), in.u.stride, in.u.data(), in.v.stride, in.v.data(), height, width,
               out.y.stride, out.y.data(), out.u.stride, out.u.data(), out.v.stride, out.v.data(), more...);
  check(in.y, out.y, false);
  check(in.u, out.u, true);
  check(in.v, out.v, true);
}

TEST(PortableGeometry, ResizesAndTurnsEveryPlane) {
  const struct {
    YuvKernels<> kernels;
    Kernel<u8> one, two;
  } resizes[] = {
      {{ResizeLinear_NV12<u8>, ResizeLinear_NV21<u8>, ResizeLinear_I420<u8>}, ResizeLinear<u8, 1>, ResizeLinear<u8, 2>},
      {{ResizeNearestPoint_NV12<u8>, ResizeNearestPoint_NV21<u8>, ResizeNearestPoint_I420<u8>},
       ResizeNearestPoint<u8, 1>,
       ResizeNearestPoint<u8, 2>},
      {{ResizeArea_NV12<u8>, ResizeArea_NV21<u8>, ResizeArea_I420<u8>}, ResizeArea<u8, 1>, ResizeArea<u8, 2>},
  };
  // Each plane must equal what the single-image kernel makes of it, with one channel for y, u and
  // v and two for pairs. The height shrinks from 36 to 20 while the width shrinks to 18 or grows
  // to 44.
  for (const auto& row : resizes)
    for (int width : {18, 44})
      CheckPlanes(row.kernels, 20, width, [&](const TestImage<u8>& in, const TestImage<u8>& out, bool) {
        TestImage<u8> expected(out.height, out.width, out.channels);
        Apply(out.channels == 1 ? row.one : row.two, in, expected);
        ExpectImage(out, [&](int x, int y, int c) { return expected.At(x, y, c); });
      });
  const YuvKernels<int> rotate = {RotateNx90degree_NV12<u8>, RotateNx90degree_NV21<u8>, RotateNx90degree_I420<u8>};
  for (int degree : {90, 180, 270})
    CheckPlanes(
        rotate, degree == 180 ? 36 : 30, degree == 180 ? 30 : 36,
        [&](const auto& in, const auto& out, bool) { ExpectTurned(in, out, degree); }, degree);
}

// The luma grows in width: chroma is enlarged too, where two neighbours count and not the three rows that it covers.
TEST(PortableGeometry, AreaResizeOfChromaFollowsLuma) {
  // Chroma goes from 6 rows to 2 and keeps its width of 2, so only the luma asks for enlarging.
  // Rows 0 and 1 weigh 1/3 and 2/3, giving 30 * 2 / 3 = 20, and rows 3 and 4 give 90 + 30 * 2 / 3
  // = 110. Means of three rows would be 30 and 120.
  const Bytes y(12 * 4), u = {0, 0, 30, 30, 60, 60, 90, 90, 120, 120, 150, 150};
  Bytes out_y(4 * 5), out_u(4), out_v(4);
  ResizeArea_I420<u8>(12, 4, 4, y.data(), 2, u.data(), 2, u.data(), 4, 5, 5, out_y.data(), 2, out_u.data(), 2,
                      out_v.data());
  EXPECT_THAT(out_u, ElementsAre(20, 20, 110, 110));
  EXPECT_EQ(out_v, out_u);
}

// Chroma is sampled at half the way of its luma, and is 128 outside.
TEST(PortableGeometry, WarpsEveryPlane) {
  const struct {
    YuvKernels<const float*, BorderType> kernels;
    Warp luma;
  } cases[] = {
      {{WarpAffineNearestPoint_NV12<u8>, WarpAffineNearestPoint_NV21<u8>, WarpAffineNearestPoint_I420<u8>},
       {kAffine, ToPixel}},
      {{WarpAffineLinear_NV12<u8>, WarpAffineLinear_NV21<u8>, WarpAffineLinear_I420<u8>}, {kAffine, ToNearest32nd}},
      {{WarpPerspectiveNearestPoint_NV12<u8>, WarpPerspectiveNearestPoint_NV21<u8>,
        WarpPerspectiveNearestPoint_I420<u8>},
       {kPerspective, ToPixel}},
      {{WarpPerspectiveLinear_NV12<u8>, WarpPerspectiveLinear_NV21<u8>, WarpPerspectiveLinear_I420<u8>},
       {kPerspective, Exactly, 0}},
  };
  for (const auto& [kernels, luma] : cases)
    for (const auto& [type, outside] : kBorders) {
      Warp chroma = luma;
      // In an affine warp, halving all coordinates keeps the factors and halves the offsets: a *
      // 2x + c for luma becomes a * x + c / 2 for chroma. The kernels receive only the luma matrix
      // and have to derive this themselves.
      chroma.matrix[2] /= 2;
      chroma.matrix[5] /= 2;
      CheckPlanes(
          kernels, 40, 44,
          [&](const TestImage<u8>& in, const TestImage<u8>& out, bool is_chroma) {
            ExpectWarped(in, out, is_chroma ? chroma : luma, outside, {is_chroma ? 128. : 0, 128});
          },
          luma.matrix.data(), type);
    }
  // These are picked by index, so the order of the table matters. With reflect the perspective
  // warps of YUV images leave all planes untouched, unlike the single-image ones, which treat it
  // like constant.
  for (const auto& kernels : {cases[2].kernels, cases[3].kernels})  // perspective
    CheckPlanes(
        kernels, 40, 44,
        [](auto&, const TestImage<u8>& out, bool) {
          ExpectImage(out, [](int, int, int) { return TestImage<u8>::kGap; });
        },
        kPerspective.data(), BORDER_TYPE_REFLECT);
}

}  // namespace
