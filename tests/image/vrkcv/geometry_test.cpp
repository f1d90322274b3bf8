#include "image/vrkcv/geometry.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#include "base/vrk_log.h"
#include "image/fastcv/geometry.h"
#include "image/imgcore/test_image.h"

namespace {

using namespace vrk::cv;
using namespace vrk::cv::arm;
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

TestImage<u8> Image(int height, int width, Bytes values) {
  TestImage<u8> image(height, width);
  image.values = std::move(values);
  return image;
}

TEST(PortableGeometry, ResizesKnownImages) {
  TestImage<u8> ramp(10, 10);
  ramp.Fill([](int x, int, int) { return 10 * x; });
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
  for (const auto& [name, resize, in, height, width, first_row] : cases) {
    TestImage<u8> out(height, width);
    Apply(resize, in, out);
    EXPECT_EQ(Bytes(out.values.begin(), out.values.begin() + width), first_row) << name;
  }
  TestImage<float> in(1, 3), out(1, 2);
  in.values = {1, 2, INFINITY};
  Apply(ResizeArea<float, 1>, in, out);
  EXPECT_FLOAT_EQ(out.values[0], 4 / 3.f);
  EXPECT_EQ(out.values[1], std::numeric_limits<float>::max());
}

// Shrunk colour has its own tables, which differ from the general ones by a unit at most.
TEST(PortableGeometry, ShrinksColourLikeTheFastKernels) {
  TestImage<u8> in(37, 53, 3, 1), out(20, 31, 3, 2), fast(20, 31, 3);
  in.FillRandomly();
  Apply(ResizeLinear<u8, 3>, in, out);
  Apply(QMT::fastcv::armResizeLinear<u8, 3, u8, 3, 3>, in, fast);
  EXPECT_TRUE(out.GapsAreWhole());
  for (int y = 0; y < 20; ++y)
    for (int x = 0; x < 31; ++x)
      for (int c = 0; c < 3; ++c) ASSERT_NEAR(out.At(x, y, c), fast.At(x, y, c), 1) << x << "," << y;
}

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
  const auto crop = [&](auto run, int width, int left, float scale, u8* to) {
    run(1, width, 4, in.data(), 1, width, 4, to, left, 0, scale);
    return out;
  };
  EXPECT_THAT(crop(Crop<u8, 1>, 4, 0, 0.5f, out.data()), ElementsAre(128, 2, 1, 0));
  EXPECT_THAT(crop(Crop<u8, 2>, 2, 0, 0.5f, out.data()), ElementsAre(127, 1, 0, 0));
  EXPECT_THAT(crop(Crop<u8, 1>, 4, 0, 200, out.data()), ElementsAre(255, 255, 200, 0));
  EXPECT_THAT(crop(Crop<u8, 1>, 4, 0, NAN, out.data()), ElementsAre(0, 0, 0, 0));
  EXPECT_THAT(crop(Crop<u8, 4>, 1, 0, 1, out.data()), ElementsAreArray(in));

  out.assign(4, 9);
  Records records;
  for (int left : {1, -1, INT32_MAX}) crop(Crop<u8, 1>, 4, left, 1, out.data());
  crop(Crop<u8, 1>, 4, 0, 1, nullptr);
  EXPECT_THAT(records.lines, ElementsAre("crop_u8: Out of Range!", "crop_u8: Out of Range!", "crop_u8: Out of Range!",
                                         "crop_u8: Buffer pointer is NULL!"));
  records.lines.clear();
  setenv("VRK3LOGLEVEL", "FATAL", 1);
  vrk::ReadLogLevelFromEnv();
  crop(Crop<u8, 1>, 4, 1, 1, out.data());
  setenv("VRK3LOGLEVEL", "INFO", 1);
  vrk::ReadLogLevelFromEnv();
  EXPECT_THAT(records.lines, testing::IsEmpty());
  EXPECT_THAT(out, ElementsAre(9, 9, 9, 9));
}

// This library cuts the mean of four bytes, the fast one rounds it.
template <int C>
void SweepHalves() {
  for (int width : {1, 8, 19}) {
    TestImage<u8> in(4, 2 * width, C, 1), out(2, width, C, 2);
    in.FillRandomly();
    const auto sum = [&](int x, int y, int c) {
      return in.At(2 * x, 2 * y, c) + in.At(2 * x + 1, 2 * y, c) + in.At(2 * x, 2 * y + 1, c) +
             in.At(2 * x + 1, 2 * y + 1, c);
    };
    Apply(ResizeArea<u8, C>, in, out);
    ExpectImage(out, [&](int x, int y, int c) { return sum(x, y, c) / 4; });
    Apply(QMT::fastcv::armResizeArea<u8, C, u8, C, C>, in, out);
    ExpectImage(out, [&](int x, int y, int c) { return (sum(x, y, c) + 2) / 4; });
  }
}

TEST(PortableGeometry, HalvesByArea) {
  SweepHalves<1>();
  SweepHalves<2>();
  SweepHalves<3>();
  SweepHalves<4>();
}

template <class T, int C>
void SweepFlips() {
  for (int width : {1, 4, 17, 31, 95, 100})  // around one and two blocks of 48 bytes
    for (int height : {1, 2, 5})
      for (int code : {0, 2, -1}) {
        SCOPED_TRACE(testing::Message() << width << " x " << height << ", code " << code);
        TestImage<T> in(height, width, C, 2), out(height, width, C, 3);
        in.FillRandomly();
        const auto expected = [&](int x, int y, int c) {
          return in.At(code != 0 ? width - 1 - x : x, code <= 0 ? height - 1 - y : y, c);
        };
        Flip<T, C>(height, width, in.stride, in.data(), out.stride, out.data(), code);
        ExpectImage(out, expected);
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

TEST(PortableGeometry, RotatesPlanes) {
  const Bytes y = {1, 2, 3, 4, 5, 6, 7, 8}, uv = {10, 11, 20, 21}, u = {10, 20}, v = {11, 21};
  Bytes out_y(8), out_uv(4), out_u(2), out_v(2);
  RotateNx90degree_NV21<u8>(2, 4, 4, y.data(), 4, uv.data(), 4, 2, 2, out_y.data(), 2, out_uv.data(), 90);
  EXPECT_THAT(out_y, ElementsAre(5, 1, 6, 2, 7, 3, 8, 4));
  EXPECT_THAT(out_uv, ElementsAreArray(uv));
  RotateNx90degree_I420<u8>(2, 4, 4, y.data(), 2, u.data(), 2, v.data(), 4, 2, 2, out_y.data(), 1, out_u.data(), 1,
                            out_v.data(), 270);
  EXPECT_THAT(out_y, ElementsAre(4, 8, 3, 7, 2, 6, 1, 5));
  EXPECT_THAT(out_u, ElementsAre(20, 10));
  RotateNx90degree_I420<u8>(2, 4, 4, y.data(), 2, u.data(), 2, v.data(), 4, 2, 2, out_y.data(), 1, out_u.data(), 1,
                            out_v.data(), 91);
  EXPECT_EQ(out_y[0], 4);
}

TEST(PortableGeometry, ResizesPlanes) {
  const Bytes y(16, 50), uv = {100, 200, 110, 220, 120, 240, 130, 250};
  Bytes out_y(4), out_uv(2);
  for (auto resize : {ResizeLinear_NV12<u8>, ResizeArea_NV21<u8>}) {
    resize(4, 4, 4, y.data(), 4, uv.data(), 2, 2, 2, out_y.data(), 2, out_uv.data());
    EXPECT_THAT(out_y, ElementsAre(50, 50, 50, 50));
    EXPECT_EQ(out_uv[0], 115);
  }
}

// What each family of warps makes of a position half a pixel to the right, by border type: the last pixel shows it.
TEST(PortableGeometry, WarpsTreatBordersByFamily) {
  const float half[9] = {1, 0, 0.5f, 0, 1, 0, 0, 0, 1}, whole[9] = {1, 0, 1, 0, 1, 0, 0, 0, 1};
  const float x_half[] = {0.5f, 1.5f, 2.5f}, x_whole[] = {1, 2, 3}, y_map[] = {0, 0, 0};
  const auto last = [&](auto kernel, BorderType type, auto... more) {
    TestImage<u8> in(2, 3), out(1, 3);
    in.Fill([](int x, int, int) { return 10 * (x + 1); });
    out.Fill([](int, int, int) { return 9; });
    Apply(kernel, in, out, more..., type, u8{100});
    return int{out.values[2]};
  };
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
  Apply(RemapLinear<float, 1>, in, out, x_map, y_map, BORDER_TYPE_CONSTANT, 100.f);
  EXPECT_THAT(out.values, ElementsAre(7.5f, 122.5f, 30));  // cut toward 0, so fractions can be negative
}

TEST(PortableGeometry, RemapsAnyNumberOfChannels) {
  TestImage<u8> in(4, 5, 2, 1), out(3, 4, 2, 3);
  in.FillRandomly();
  std::vector<float> x_map(12), y_map(12);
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
  const float nearly_half = 0.49999997f, top = 0;
  for (auto [type, wanted] : {std::pair{BORDER_TYPE_CONSTANT, 0}, std::pair{BORDER_TYPE_REPLICATE, 1}}) {
    Apply(RemapLinear<u8, 3>, edge, pixel, &nearly_half, &top, type, u8{0});
    EXPECT_EQ(pixel.values[0], wanted);
  }
}

TEST(PortableGeometry, WarpsPlanesWithABlackBorder) {
  const Bytes y(16, 50), uv(8, 100);
  const float shift[9] = {1, 0, 2, 0, 1, 0, 0, 0, 1};
  using Warp =
      void (*)(int, int, int, const u8*, int, const u8*, int, int, int, u8*, int, u8*, const float*, BorderType);
  for (Warp warp : {WarpAffineNearestPoint_NV12<u8>, WarpAffineLinear_NV21<u8>, WarpPerspectiveNearestPoint_NV21<u8>,
                    WarpPerspectiveLinear_NV12<u8>}) {
    Bytes out_y(16), out_uv(8);
    warp(4, 4, 4, y.data(), 4, uv.data(), 4, 4, 4, out_y.data(), 4, out_uv.data(), shift, BORDER_TYPE_CONSTANT);
    EXPECT_EQ(out_y[0], 50);
    EXPECT_EQ(out_y[3], 0);
    EXPECT_EQ(out_uv[0], 100);
    EXPECT_EQ(out_uv[3], 128);
  }
}

}  // namespace
