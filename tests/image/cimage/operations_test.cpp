// Crop, rotation, flip and resize of C images, over buffers of exactly their size.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <tuple>

#include "image/cimage/image.h"
#include "image/cimage/test_image.h"

namespace {

constexpr Format kFormats[] = {
    {CV_PIX_FMT_GRAY8, 1},   {CV_PIX_FMT_BGR888, 3},  {CV_PIX_FMT_RGBA8888, 4},
    {CV_PIX_FMT_GRAY16, 2},  {CV_PIX_FMT_RGB565, 2},  {CV_PIX_FMT_GRAYF32, 4},
    {CV_PIX_FMT_NV12, 1, 2}, {CV_PIX_FMT_NV21, 1, 2}, {CV_PIX_FMT_YUV420P, 1, 1},
};

// Whether every pixel (x, y) of the result is the pixel source(x, y, plane index) of the input.
template <class Source>
void ExpectMoved(const Format& format, const cv_image_t& in, const cv_image_t& out, Source source) {
  const auto from = Planes(format, in), to = Planes(format, out);
  for (size_t k = 0; k < to.size(); ++k) {
    for (int y = 0; y < to[k].height; ++y) {
      for (int x = 0; x < to[k].width; ++x) {
        const auto [sx, sy] = source(x, y, from[k], k);
        ASSERT_EQ(to[k].Pixel(x, y), from[k].Pixel(sx, sy)) << format.format << ": " << x << ", " << y;
      }
    }
  }
}

using Place = std::pair<int, int>;

}  // namespace

TEST(ImageCrop, CopiesTheWindowOfEveryPlane) {
  for (const Format& format : kFormats) {
    // The 4:2:0 formats of the internal layouts are packed.
    for (int gap : {0, format.chroma == 1 ? 0 : 4}) {
      const TestImage in = Image(format, 12, 8, gap);
      const int side = format.chroma ? 4 : 5;
      TestImage out = Image(format, side, side, gap);
      const cv_rect_t rect{3, 1, 3 + side, 1 + side};
      ASSERT_EQ(cv_common_image_crop(&in, &rect, &out), CV_OK) << format.format;
      ExpectMoved(format, in, out, [](int x, int y, const TestPlane&, size_t k) {
        return k == 0 ? Place{x + 3, y + 1} : Place{x + 1, y};
      });
    }
  }
}

// A frame can be a window of a larger picture, and its last row can end with its last pixel.
TEST(ImageCopies, KeepToThePixels) {
  const cv_rect_t whole{0, 0, 6, 4};
  const std::function<int(const cv_image_t*, cv_image_t*)> copies[] = {
      cv_common_color_convert,
      [](auto* in, auto* out) { return cv_common_image_resize(in, out, CV_IMAGE_RESIZE_AREA); },
      [](auto* in, auto* out) { return cv_common_image_rotate(in, out, 0); },
      [&](auto* in, auto* out) { return cv_common_image_crop(in, &whole, out); }};
  for (const Format& format : kFormats) {
    if (format.chroma == 1) continue;  // is packed
    for (const auto& copy : copies) {
      TestImage in = Image(format, 6, 4, 4), out = in;
      in.bytes = Bytes(in.bytes.begin(), in.bytes.end() - 4);
      in.data = in.bytes.data();
      std::fill(out.bytes.begin(), out.bytes.end(), 0xEE);
      ASSERT_EQ(copy(&in, &out), CV_OK) << format.format;
      ExpectMoved(format, in, out, [](int x, int y, const TestPlane&, size_t) { return Place{x, y}; });
      for (int y = 0; y < 4; ++y) {
        const auto gap = out.bytes.begin() + y * in.stride + 6 * format.pixel;
        EXPECT_THAT(Bytes(gap, gap + 4), testing::Each(0xEE)) << format.format;
      }
    }
  }
}

TEST(ImageRotate, TurnsClockwise) {
  for (const Format& format : kFormats) {
    for (int degree : {0, 90, 180, 270}) {
      const int gap = format.chroma ? 0 : 4;
      const TestImage in = Image(format, 6, 4, gap);
      TestImage out = degree % 180 == 0 ? Image(format, 6, 4, gap) : Image(format, 4, 6, gap);
      ASSERT_EQ(cv_common_image_rotate(&in, &out, degree), CV_OK) << format.format;
      ExpectMoved(format, in, out, [&](int x, int y, const TestPlane& plane, size_t) {
        switch (degree) {
          case 90:
            return Place{y, plane.height - 1 - x};
          case 180:
            return Place{plane.width - 1 - x, plane.height - 1 - y};
          case 270:
            return Place{plane.width - 1 - y, x};
          default:
            return Place{x, y};
        }
      });
    }
  }
}

TEST(ImageFlip, ExchangesLeftAndRight) {
  for (const Format& format : kFormats) {
    for (int width : {2, 6, 7}) {
      if (format.chroma && width % 2) continue;
      const TestImage in = Image(format, width, 4);
      TestImage out = in;
      ASSERT_EQ(cv_common_image_flip(&out), CV_OK) << format.format;
      ExpectMoved(format, in, out, [](int x, int y, const TestPlane& plane, size_t) {
        return Place{plane.width - 1 - x, y};
      });
    }
  }
}

namespace {

std::vector<double> Channels(int format, const Bytes& pixel) {
  if (format == CV_PIX_FMT_GRAYF32) return {std::bit_cast<float>(*reinterpret_cast<const uint32_t*>(pixel.data()))};
  if (format == CV_PIX_FMT_GRAY16) return {pixel[0] + 256.0 * pixel[1]};
  if (format != CV_PIX_FMT_RGB565) return {pixel.begin(), pixel.end()};
  return {pixel[0] / 8 * 8.0, pixel[0] % 8 * 32.0 + pixel[1] / 32 * 4, pixel[1] % 32 * 8.0};
}

}  // namespace

// To a quarter of the width and half of the height. Of eight pixels the bilinear resize looks at the middle four.
TEST(ImageResize, ScalesEveryPlane) {
  for (const Format& format : kFormats) {
    TestImage in = Image(format, 16, 8);
    for (size_t i = 0; i < in.bytes.size(); ++i) in.bytes[i] = static_cast<uint8_t>(37 * i * i % 253);
    if (format.format == CV_PIX_FMT_GRAYF32)
      for (int i = 0; i < 16 * 8; ++i) static_cast<float*>(in.data)[i] = static_cast<float>(37 * i * i % 253);
    for (auto method : {CV_IMAGE_RESIZE_BILINEAR, CV_IMAGE_RESIZE_AREA}) {
      if (format.format == CV_PIX_FMT_GRAY16 && method == CV_IMAGE_RESIZE_AREA) continue;
      SCOPED_TRACE(testing::Message() << format.format << " method " << method);
      const TestImage out = Image(format, 4, 4);
      ASSERT_EQ(cv_common_image_resize(&in, const_cast<TestImage*>(&out), method), CV_OK);
      // 16-bit images are sampled at the corner of each output pixel.
      const bool corner = format.format == CV_PIX_FMT_GRAY16, bilinear = method == CV_IMAGE_RESIZE_BILINEAR;
      const int left = corner || !bilinear ? 0 : 1, columns = corner ? 1 : bilinear ? 2 : 4, rows = corner ? 1 : 2;
      const double tolerance = format.format == CV_PIX_FMT_RGB565 ? 8 : 1;
      const auto from = Planes(format, in), to = Planes(format, out);
      for (size_t k = 0; k < to.size(); ++k)
        for (int y = 0; y < to[k].height; ++y)
          for (int x = 0; x < to[k].width; ++x) {
            const auto found = Channels(format.format, to[k].Pixel(x, y));
            std::vector<double> mean(found.size());
            for (int i = 0; i < columns * rows; ++i) {
              const auto pixel =
                  Channels(format.format, from[k].Pixel(4 * x + left + i % columns, 2 * y + i / columns));
              for (size_t c = 0; c < mean.size(); ++c) mean[c] += pixel[c] / (columns * rows);
            }
            EXPECT_THAT(found, testing::Pointwise(testing::DoubleNear(tolerance), mean)) << k << ": " << x << ", " << y;
          }
    }
  }
}

TEST(ImageOperations, ServeEveryImageOfABatch) {
  const cv_rect_t window{2, 2, 6, 4}, whole{0, 0, 8, 4};
  const struct {
    int width, height;
    bool padded;
    std::function<int(const cv_image_t*, cv_image_t*)> run;
  } kCases[] = {
      {4, 2, true, [&](auto* in, auto* out) { return cv_common_image_crop(in, &window, out); }},
      {4, 2, true, [](auto* in, auto* out) { return cv_common_image_resize(in, out, CV_IMAGE_RESIZE_BILINEAR); }},
      {4, 8, true, [](auto* in, auto* out) { return cv_common_image_rotate(in, out, 90); }},
      {8, 4, false,
       [&](auto* in, auto* out) {
         const int code = cv_common_image_crop(in, &whole, out);
         return code ? code : cv_common_image_flip(out);
       }},
  };
  for (const Format& format : kFormats)
    for (const auto& [width, height, padded, run] : kCases) {
      SCOPED_TRACE(format.format);
      const int gap = padded && !format.chroma && format.format != CV_PIX_FMT_GRAY16 ? 4 : 0;
      const TestImage first = Image(format, 8, 4, gap);
      TestImage second = first;
      std::ranges::reverse(second.bytes);
      ExpectBatches(first, second, Image(format, width, height, gap), run);
    }
}

TEST(ImageOperations, RefuseWithACode) {
  const Format gray = kFormats[0], yuyv{CV_PIX_FMT_YUYV, 2}, planar = kFormats[8];
  TestImage in = Image(gray, 6, 4), turned = Image(gray, 4, 6), packed = Image(yuyv, 6, 4), half = Image(yuyv, 2, 2);
  TestImage padded = Image(planar, 6, 4, 2), small = Image(planar, 2, 2), no_data = in;
  no_data.data = nullptr;
  const cv_rect_t corner{0, 0, 2, 2};
  EXPECT_EQ(cv_common_image_rotate(&in, &in, 90), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_rotate(&in, &turned, 180), CV_E_INVALID_ARGUMENT);
  for (int degree : {45, 360, -90}) EXPECT_EQ(cv_common_image_rotate(&in, &turned, degree), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_rotate(&packed, &turned, 90), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(cv_common_image_rotate(&packed, &packed, 180), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(cv_common_image_flip(&packed), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(cv_common_image_crop(&packed, &corner, &half), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(cv_common_image_resize(&packed, &half, CV_IMAGE_RESIZE_BILINEAR), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(cv_common_image_resize(&packed, &packed, CV_IMAGE_RESIZE_BILINEAR), CV_OK);  // a copy
  EXPECT_EQ(cv_common_image_resize(&in, &turned, static_cast<cv_image_resize_method>(2)), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_resize(&no_data, &turned, CV_IMAGE_RESIZE_AREA), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_resize(&padded, &small, CV_IMAGE_RESIZE_AREA), CV_E_OPERATION_FAILED);
}

TEST(HistogramEqualization, WorksInPlaceOnGray) {
  const TestImage first(CV_PIX_FMT_GRAY8, 2, 2, {10, 10, 9, 20, 30, 9}, 3);
  const TestImage second(CV_PIX_FMT_GRAY8, 2, 2, {70, 60, 9, 50, 50, 9}, 3);
  ExpectBatches(first, second, first, cv_common_image_histogram_equalization);
  TestImage gray(CV_PIX_FMT_GRAY8, 2, 2, {10, 10, 9, 20, 30}, 3), nv21 = Image(kFormats[7], 2, 2), before = nv21;
  EXPECT_EQ(cv_common_image_histogram_equalization(&gray, &gray), CV_OK);
  EXPECT_THAT(gray.bytes, testing::ElementsAre(0, 0, 9, 128, 255));
  EXPECT_EQ(cv_common_image_histogram_equalization(&nv21, &nv21), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(nv21.bytes, before.bytes);
}

namespace {

// Pictures whose channels rise evenly in both directions, so that every position has a value.
struct ColourFormat : Format {
  const char* channels;
};
constexpr ColourFormat kGray{{CV_PIX_FMT_GRAY8, 1}, "Y"}, kBgr{{CV_PIX_FMT_BGR888, 3}, "BGR"},
    kRgba{{CV_PIX_FMT_RGBA8888, 4}, "RGBA"}, kBgra{{CV_PIX_FMT_BGRA8888, 4}, "BGRA"};

double ValueAt(char channel, double x, double y) {
  if (channel == 'A') return 255;
  return 1.4 * x + 0.6 * y + (channel == 'G' ? 5 : channel == 'R' ? 10 : 0);
}

TestImage Slope(const ColourFormat& format, int width, int height) {
  TestImage image = Image(format, width, height, 4);
  const TestPlane plane = Planes(format, image)[0];
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x)
      for (int c = 0; c < format.pixel; ++c)
        plane.At(x, y)[c] = static_cast<uint8_t>(std::lrint(ValueAt(format.channels[c], x, y)));
  return image;
}

struct WarpCase {
  const ColourFormat &from, &to;
};

}  // namespace

TEST(WarpByPoints, CarriesPointsOntoTheirReferences) {
  // Turned, scaled and moved. The last pair does not count.
  const auto source = [](double x, double y) { return std::pair{0.6 * x + 0.8 * y - 3.9, -0.8 * x + 0.6 * y + 9.1}; };
  const float references[] = {2, 2, 18, 3, 5, 17, 9, 9};
  float points[8] = {};
  for (int i = 0; i < 3; ++i)
    std::tie(points[2 * i], points[2 * i + 1]) = source(references[2 * i], references[2 * i + 1]);
  const WarpCase kCases[] = {{kGray, kGray}, {kBgr, kBgr}, {kRgba, kRgba}, {kGray, kBgr}, {kBgr, kRgba}, {kBgra, kBgr}};
  for (const auto& [from, to] : kCases)
    for (int mode : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << from.channels << " to " << to.channels << ", mode " << mode);
      const TestImage in = Slope(from, 20, 14);
      TestImage out = Image(to, 24, 22, 4);
      ASSERT_EQ(cv_common_warp_image_by_points(&in, points, 3, references, &out, mode), CV_OK);
      const TestPlane plane = Planes(to, out)[0];
      for (int y = 0; y < out.height; ++y)
        for (int x = 0; x < out.width; ++x) {
          const auto [at_x, at_y] = source(x, y);
          // The slope goes on for a pixel before the first column and row, and ends with the last ones.
          const bool inside = at_x > -1 && at_x < in.width - 1 && at_y > -1 && at_y < in.height - 1;
          const auto nearest = [](double at, int size) { return at > -1 ? std::min(at, size - 1.0) : 0; };
          for (int c = 0; c < to.pixel; ++c) {
            const char channel = from.format == CV_PIX_FMT_GRAY8 ? 'Y' : to.channels[c];
            const double border = mode == 0 ? 0 : channel == 'A' ? 255 : 127;
            const double value = ValueAt(channel, nearest(at_x, in.width), nearest(at_y, in.height));
            ASSERT_NEAR(plane.At(x, y)[c], inside || mode == 2 ? std::max(value, 0.0) : border, 1.6) << x << ", " << y;
          }
        }
    }

  const auto warp = [&](auto* in, auto* out) {
    return cv_common_warp_image_by_points(in, points, 3, references, out, 1);
  };
  for (const auto& [from, to] : {WarpCase{kBgr, kBgr}, {kBgr, kRgba}}) {
    const TestImage first = Slope(from, 20, 14);
    TestImage second = first;
    std::ranges::reverse(second.bytes);
    ExpectBatches(first, second, Image(to, 24, 22), warp);
  }

  const TestImage gray = Slope(kGray, 12, 12), bgr = Slope(kBgr, 12, 12);
  TestImage out = gray;
  EXPECT_EQ(cv_common_warp_image_by_points(&bgr, points, 3, references, &out, 1), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_warp_image_by_points(&gray, points, 0, references, &out, 1), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_warp_image_by_points(&gray, points, 3, references, &out, 3), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_warp_image_by_points(&gray, points, 3, references, &out, -1), CV_E_INVALID_ARGUMENT);
}

TEST(CropFace, PutsEyesAndMouthIntoTheTemplate) {
  // Half as large as the template, and moved. The corners of the mouth lie around its place there.
  const auto source = [](double x, double y) { return std::pair{x / 2 + 20, y / 2 + 10}; };
  const struct {
    int count, left_eye, right_eye, left_corner, right_corner;
  } kLandmarks[] = {{21, 16, 17, 19, 20}, {106, 104, 105, 84, 90}};
  const WarpCase kCases[] = {{kGray, kGray}, {kRgba, kRgba}, {kBgr, kBgr}, {kBgra, kBgr}};
  for (const auto& [count, left_eye, right_eye, left_corner, right_corner] : kLandmarks)
    for (const auto& [from, to] : kCases) {
      SCOPED_TRACE(testing::Message() << count << " landmarks, " << from.channels);
      std::vector<float> points(2 * count);
      const auto put = [&](int i, double x, double y) { std::tie(points[2 * i], points[2 * i + 1]) = source(x, y); };
      put(left_eye, 70.745, 112);
      put(right_eye, 108.237, 112);
      put(left_corner, 89.4324 - 12, 153.514 + 4);
      put(right_corner, 89.4324 + 12, 153.514 - 4);
      const TestImage frame = Slope(from, 112, 122);
      TestImage dark(frame);
      for (uint8_t& value : dark.bytes) value /= 2;
      const TestBatch frames(frame, dark, true);
      cv_image_t* out = nullptr;
      EXPECT_EQ(cv_common_crop_face_by_points(&frames, points.data(), 68, &out, 1), CV_E_INVALID_ARGUMENT);
      EXPECT_EQ(out, nullptr);
      ASSERT_EQ(cv_common_crop_face_by_points(&frames, points.data(), count, &out, 1), CV_OK);
      const ImagePtr faces(out);
      EXPECT_EQ(faces->pixel_format, static_cast<uint32_t>(to.format));
      EXPECT_EQ(faces->width, 178);
      EXPECT_EQ(faces->height, 218);
      ASSERT_EQ(faces->count, 2);
      for (int y = 0; y < 218; y += 31)
        for (int x = 0; x < 178; x += 29)
          for (int c = 0; c < to.pixel; ++c) {
            const auto [at_x, at_y] = source(x, y);
            const double value = ValueAt(to.channels[c], at_x, at_y);
            const ptrdiff_t at = (y * 178 + x) * to.pixel + c;
            EXPECT_NEAR(cv_image_get_data(out, 0)[at], value, 1.6) << x << ", " << y;
            EXPECT_NEAR(cv_image_get_data(out, 1)[at], value / 2, 1.6) << x << ", " << y;
          }
    }
}
