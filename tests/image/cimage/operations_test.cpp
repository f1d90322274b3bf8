// Crop, rotation, flip and resize of C images, over buffers of exactly their size.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <numeric>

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

TEST(ImageResize, ScalesEveryPlane) {
  for (const Format& format : kFormats) {
    for (auto method : {CV_IMAGE_RESIZE_BILINEAR, CV_IMAGE_RESIZE_AREA}) {
      if (format.format == CV_PIX_FMT_GRAY16 && method == CV_IMAGE_RESIZE_AREA) continue;
      TestImage in = Image(format, 8, 4), out = Image(format, 4, 2);
      std::fill(in.bytes.begin(), in.bytes.end(), 0x42);  // a pixel that RGB565 keeps as well
      ASSERT_EQ(cv_common_image_resize(&in, &out, method), CV_OK) << format.format;
      EXPECT_THAT(out.bytes, testing::Each(0x42)) << format.format;
    }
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
  TestImage gray(CV_PIX_FMT_GRAY8, 2, 2, {10, 10, 9, 20, 30}, 3), nv21 = Image(kFormats[7], 2, 2), before = nv21;
  EXPECT_EQ(cv_common_image_histogram_equalization(&gray, &gray), CV_OK);
  EXPECT_THAT(gray.bytes, testing::ElementsAre(0, 0, 9, 128, 255));
  EXPECT_EQ(cv_common_image_histogram_equalization(&nv21, &nv21), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(nv21.bytes, before.bytes);
}

TEST(WarpByPoints, CarriesPointsOntoTheirReferences) {
  // A gray ramp, and three points whose references lie at twice the distance.
  TestImage ramp = Image(kFormats[0], 12, 12), big = Image(kFormats[0], 24, 24), bgr = Image(kFormats[1], 24, 24);
  for (int i = 0; i < 144; ++i) ramp.bytes[i] = static_cast<uint8_t>(10 * (i % 12));
  const float points[] = {2, 2, 8, 2, 5, 7}, doubled[] = {4, 4, 16, 4, 10, 14};
  ASSERT_EQ(cv_common_warp_image_by_points(&ramp, points, 3, doubled, &big, 1), CV_OK);
  for (int x = 0; x < 20; ++x) EXPECT_NEAR(big.bytes[10 * 24 + x], 5 * x, 1);
  EXPECT_EQ(big.bytes[10 * 24 + 23], 127);  // outside
  ASSERT_EQ(cv_common_warp_image_by_points(&ramp, points, 3, doubled, &bgr, 0), CV_OK);
  EXPECT_NEAR(bgr.bytes[(10 * 24 + 8) * 3 + 2], 40, 1);
  EXPECT_EQ(bgr.bytes.back(), 0);

  EXPECT_EQ(cv_common_warp_image_by_points(&bgr, points, 3, doubled, &big, 1), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_warp_image_by_points(&ramp, points, 0, doubled, &big, 1), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_warp_image_by_points(&ramp, points, 3, doubled, &big, 3), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_warp_image_by_points(&ramp, points, 3, doubled, &big, -1), CV_E_INVALID_ARGUMENT);
}

TEST(CropFace, PutsEyesAndMouthIntoTheTemplate) {
  TestImage frame(CV_PIX_FMT_BGRA8888, 300, 300, Bytes(300 * 300 * 4, 20));
  float points[2 * 21] = {};
  const int eyes_and_mouth[][3] = {{16, 120, 110}, {17, 160, 110}, {19, 130, 155}, {20, 150, 155}};
  for (const auto& [index, x, y] : eyes_and_mouth) {
    points[2 * index] = static_cast<float>(x);
    points[2 * index + 1] = static_cast<float>(y);
  }
  for (int y = 107; y < 114; ++y) {
    for (int x = 117; x < 124; ++x) frame.bytes[4 * (300 * y + x)] = 250;  // a blue left eye
  }
  cv_image_t* out = nullptr;
  EXPECT_EQ(cv_common_crop_face_by_points(&frame, points, 68, &out, 1), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(out, nullptr);
  ASSERT_EQ(cv_common_crop_face_by_points(&frame, points, 21, &out, 1), CV_OK);
  const ImagePtr face(out);
  EXPECT_EQ(face->pixel_format, uint32_t{CV_PIX_FMT_BGR888});
  EXPECT_EQ(face->width, 178);
  EXPECT_EQ(face->height, 218);
  EXPECT_EQ(cv_image_get_data(out, 0)[3 * (112 * 178 + 71)], 250);
  EXPECT_EQ(cv_image_get_data(out, 0)[3 * (112 * 178 + 108)], 20);
}
