// Colour conversions of C images.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "image/cimage/image.h"
#include "image/cimage/test_image.h"

namespace {

enum class Yuv { kNone, kFull, kVideo };  // luma from 0 to 255, or from 16 to 235

struct ColourFormat : Format {
  Yuv yuv = Yuv::kNone;
};
constexpr ColourFormat kFormats[] = {
    {{CV_PIX_FMT_GRAY8, 1}},
    {{CV_PIX_FMT_YUV420P, 1, 1}, Yuv::kVideo},
    {{CV_PIX_FMT_NV12, 1, 2}, Yuv::kFull},
    {{CV_PIX_FMT_NV21, 1, 2}, Yuv::kFull},
    {{CV_PIX_FMT_BGRA8888, 4}},
    {{CV_PIX_FMT_BGR888, 3}},
    {{CV_PIX_FMT_RGBA8888, 4}},
    {{CV_PIX_FMT_RGB888, 3}},
    {{CV_PIX_FMT_RGB565, 2}},
    {{CV_PIX_FMT_ABGR8888, 4}},
    {{CV_PIX_FMT_YUYV, 2}, Yuv::kVideo},
    {{CV_PIX_FMT_UYVY, 2}, Yuv::kVideo},
};

struct Colour {
  double b, g, r, y, u, v;
};

Colour FromBgr(double b, double g, double r, Yuv yuv) {
  const double y = 0.114 * b + 0.587 * g + 0.299 * r, u = (b - y) * 0.564, v = (r - y) * 0.713;
  if (yuv != Yuv::kVideo) return {b, g, r, y, 128 + u, 128 + v};
  return {b, g, r, 16 + y * 219 / 255, 128 + u * 224 / 255, 128 + v * 224 / 255};
}

// Which formats give which others, from GRAY8 to UYVY: a character for each destination. `p`: only packed rows.
constexpr const char* kServed[] = {
    // G Y N N B B R R G R A P G Y U
    "1ppp1111..1....",  // GRAY8
    "p1pppppp.......",  // YUV420P
    "pp1p1111.......",  // NV12
    "ppp11111.......",  // NV21
    "1p111111.......",  // BGRA8888
    "1p111111.p1....",  // BGR888
    "pp111111.......",  // RGBA8888
    "pp111111.......",  // RGB888
    "1.......1......",  // GRAY16
    "1....1...1.....",  // RGB565
    "1....1....1....",  // ABGR8888
    "...............",  // PIX64
    "............1..",  // GRAYF32
    "p....p.......1.",  // YUYV
    "p....p........1",  // UYVY
};

// A pixel of one of the planes. RGB565 is written in another layout than it is read.
std::vector<double> PixelOf(int format, size_t plane, bool odd_column, const Colour& c, bool written) {
  switch (format) {
    case CV_PIX_FMT_BGRA8888:
      return {c.b, c.g, c.r, 255};
    case CV_PIX_FMT_BGR888:
      return {c.b, c.g, c.r};
    case CV_PIX_FMT_RGBA8888:
      return {c.r, c.g, c.b, 255};
    case CV_PIX_FMT_RGB888:
      return {c.r, c.g, c.b};
    case CV_PIX_FMT_ABGR8888:
      return {255, c.b, c.g, c.r};
    case CV_PIX_FMT_RGB565: {
      const int b = static_cast<int>(c.b) / 8, g = static_cast<int>(c.g) / 4, r = static_cast<int>(c.r) / 8;
      const std::vector<double> big_endian_rgb = {r * 8.0 + g / 8, g % 8 * 32.0 + b};
      const std::vector<double> little_endian_bgr = {g % 8 * 32.0 + r, b * 8.0 + g / 8};
      return written ? little_endian_bgr : big_endian_rgb;
    }
    case CV_PIX_FMT_YUYV:
      return {c.y, odd_column ? c.v : c.u};
    case CV_PIX_FMT_UYVY:
      return {odd_column ? c.v : c.u, c.y};
  }
  if (plane == 0) return {c.y};
  if (format == CV_PIX_FMT_NV12) return {c.u, c.v};
  if (format == CV_PIX_FMT_NV21) return {c.v, c.u};
  return {plane == 1 ? c.u : c.v};
}

// Squares of two pixels in three colours, that begin with another one in each picture.
TestImage Picture(int first, const ColourFormat& format, int gap, const Colour (&colours)[3], bool written) {
  TestImage image = Image(format, 36, 6, gap);
  const auto planes = Planes(format, image);
  for (size_t k = 0; k < planes.size(); ++k)
    for (int y = 0; y < planes[k].height; ++y)
      for (int x = 0; x < planes[k].width; ++x) {
        const int column = k == 0 ? x / 2 : x, row = k == 0 ? y / 2 : y;
        const auto pixel = PixelOf(format.format, k, x % 2 != 0, colours[(column + 2 * row + first) % 3], written);
        std::ranges::transform(pixel, planes[k].At(x, y), [](double value) { return std::lrint(value); });
      }
  return image;
}

}  // namespace

TEST(ColorConvert, KeepsColoursInEveryFormat) {
  for (const ColourFormat& from : kFormats)
    for (const ColourFormat& to : kFormats)
      for (int gap : {0, 4}) {
        SCOPED_TRACE(testing::Message() << from.format << " to " << to.format << ", gap " << gap);
        const char served = kServed[from.format][to.format];
        if (served == '.') continue;
        // Between YUV formats the samples stay as they are, and luma is gray.
        const Yuv yuv = from.yuv != Yuv::kNone ? from.yuv : to.yuv;
        Colour colours[] = {FromBgr(40, 96, 200, yuv), FromBgr(200, 120, 32, yuv), FromBgr(80, 200, 96, yuv)};
        if (from.format == CV_PIX_FMT_GRAY8)
          for (Colour& c : colours) c = {c.y, c.y, c.y, c.y, 128, 128};
        const TestImage src = Picture(0, from, gap, colours, false), second = Picture(1, from, gap, colours, false);
        TestImage dst = Image(to, 36, 6, gap);
        const bool refused = gap != 0 && served == 'p';
        ASSERT_EQ(cv_common_color_convert(&src, &dst), refused ? CV_E_OPERATION_FAILED : CV_OK);
        if (refused) continue;
        const TestImage expected = Picture(0, to, gap, colours, from.format != to.format);
        EXPECT_THAT(dst.bytes, testing::Pointwise(testing::FloatNear(5), expected.bytes));
        ExpectBatches(src, second, Image(to, 36, 6, gap), cv_common_color_convert);
      }
}

TEST(ColorConvert, ServesThesePairs) {
  for (int from = 0; from < 15; ++from) {
    for (int to = 0; to < 15; ++to) {
      const TestImage src(from, 2, 2, Bytes(32, 100));
      TestImage dst(to, 2, 2, Bytes(32, 100));
      EXPECT_EQ(cv_common_color_convert(&src, &dst), kServed[from][to] != '.' ? CV_OK : CV_E_INVALID_PIXEL_FORMAT)
          << from << " to " << to;
    }
  }
}

// A working image is converted into memory that nobody has cleared.
TEST(ColorConvert, WritesEveryPixel) {
  const std::pair<int, int> targets[] = {{CV_PIX_FMT_GRAY8, 1}, {CV_PIX_FMT_BGR888, 3}, {CV_PIX_FMT_RGBA8888, 4}};
  for (const auto& [width, height] : {std::pair{1, 1}, {35, 3}, {34, 6}})
    for (int from = 0; from < 15; ++from)
      for (const auto& [to, size] : targets) {
        const TestImage src(from, width, height, Bytes(8 * width * height, 100));
        TestImage dark(to, width, height, Bytes(size * width * height, 0));
        TestImage light(to, width, height, Bytes(size * width * height, 255));
        if (cv_common_color_convert(&src, &dark) != CV_OK) continue;
        ASSERT_EQ(cv_common_color_convert(&src, &light), CV_OK);
        EXPECT_EQ(dark.bytes, light.bytes) << from << " to " << to << ", width " << width;
      }
}
