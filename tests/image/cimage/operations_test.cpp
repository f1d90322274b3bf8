// Crop, rotation, flip, resize and equalisation of C images.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>

#include "image/cimage/image.h"
#include "image/cimage/test_image.h"

namespace {

// Later tests pick formats by position: 0 is gray, 7 is NV21 and 8 is YUV420P, so a new entry
// belongs at the end. The third number is 2 for interleaved chroma, 1 for two separate chroma
// planes, and absent for a single plane.
constexpr Format kFormats[] = {
    {CV_PIX_FMT_GRAY8, 1},   {CV_PIX_FMT_BGR888, 3},  {CV_PIX_FMT_RGBA8888, 4},
    {CV_PIX_FMT_GRAY16, 2},  {CV_PIX_FMT_RGB565, 2},  {CV_PIX_FMT_GRAYF32, 4},
    {CV_PIX_FMT_NV12, 1, 2}, {CV_PIX_FMT_NV21, 1, 2}, {CV_PIX_FMT_YUV420P, 1, 1},
};

// Whether every pixel (x, y) of the result is the pixel source(x, y, plane index) of the input.
template <class Source>
void ExpectMoved(const Format& format, const cv_image_t& in, const cv_image_t& out, Source source) {
  // Positions count pixels of plane k, so chroma is addressed at half the size of luma. A pixel is
  // compared as a whole, which keeps its bytes in order: a U and V that changed places would fail.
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

// The right and bottom edges of the rectangle are exclusive. Its corner (3, 1) is odd on purpose:
// chroma starts at 3 / 2 = 1 and 1 / 2 = 0, rounded down. The 4:2:0 formats need even sides, so
// their window is 4 wide and not 5.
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
  // Each of these is asked for an unchanged picture: same format, same size, no turn, the whole
  // window. So a single expectation, that pixel (x, y) stays at (x, y), serves all four.
  const std::function<int(const cv_image_t*, cv_image_t*)> copies[] = {
      cv_common_color_convert,
      [](auto* in, auto* out) { return cv_common_image_resize(in, out, CV_IMAGE_RESIZE_AREA); },
      [](auto* in, auto* out) { return cv_common_image_rotate(in, out, 0); },
      [&](auto* in, auto* out) { return cv_common_image_crop(in, &whole, out); }};
  for (const Format& format : kFormats) {
    if (format.chroma == 1) continue;  // is packed
    for (const auto& copy : copies) {
      TestImage in = Image(format, 6, 4, 4), out = in;
      // Drops the gap after the last row, so that a copy of whole strides would read beyond the
      // buffer. The data pointer has to be set again, as the bytes now lie in a new vector. `out`
      // was copied before this and keeps its last gap.
      in.bytes = Bytes(in.bytes.begin(), in.bytes.end() - 4);
      in.data = in.bytes.data();
      std::fill(out.bytes.begin(), out.bytes.end(), 0xEE);
      ASSERT_EQ(copy(&in, &out), CV_OK) << format.format;
      ExpectMoved(format, in, out, [](int x, int y, const TestPlane&, size_t) { return Place{x, y}; });
      for (int y = 0; y < 4; ++y) {
        // The gap belongs to the larger picture around the window, so the filler 0xEE has to
        // survive in it.
        const auto gap = out.bytes.begin() + y * in.stride + 6 * format.pixel;
        EXPECT_THAT(Bytes(gap, gap + 4), testing::Each(0xEE)) << format.format;
      }
    }
  }
}

// The lambda goes backwards, from a pixel of the result to its origin. At 90 degrees the result's
// (0, 0) comes from (0, 3), the lower left corner of the 6 x 4 input; at 270 it comes from (5, 0),
// the upper right one. The sides are those of the input plane, so the same formulas serve chroma.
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

// The flip works in place, so the untouched input is kept for the comparison. Width 7 has a middle
// column that stays where it is. At width 2 the chroma planes are one pixel wide and must not
// change, not even in the order of U and V.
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

// Turns the bytes of a pixel into numbers that can be averaged, which the bytes of a 16-bit or
// float sample cannot. The RGB565 bytes 255 and 224 give red 31 * 8 = 248, green 7 * 32 + 7 * 4 =
// 252 and blue 0.
std::vector<double> Channels(int format, const Bytes& pixel) {
  if (format == CV_PIX_FMT_GRAYF32) {
    float value;
    std::memcpy(&value, pixel.data(), sizeof value);
    return {value};
  }
  if (format == CV_PIX_FMT_GRAY16) return {pixel[0] + 256.0 * pixel[1]};
  if (format != CV_PIX_FMT_RGB565) return {pixel.begin(), pixel.end()};
  // A big-endian word with red in the high bits.
  return {pixel[0] / 8 * 8.0, pixel[0] % 8 * 32.0 + pixel[1] / 32 * 4, pixel[1] % 32 * 8.0};
}

}  // namespace

// To a quarter of the width and half of the height. Of eight pixels the bilinear resize looks at the middle four.
TEST(ImageResize, ScalesEveryPlane) {
  for (const Format& format : kFormats) {
    TestImage in = Image(format, 16, 8);
    // Uneven bytes, since on an even slope a wrong choice of pixels could still give the right
    // mean. As floats they would be arbitrary numbers, so GRAYF32 is filled again with values from
    // 0 to 252.
    for (size_t i = 0; i < in.bytes.size(); ++i) in.bytes[i] = static_cast<uint8_t>(37 * i * i % 253);
    if (format.format == CV_PIX_FMT_GRAYF32)
      for (int i = 0; i < 16 * 8; ++i) static_cast<float*>(in.data)[i] = static_cast<float>(37 * i * i % 253);
    for (auto method : {CV_IMAGE_RESIZE_BILINEAR, CV_IMAGE_RESIZE_AREA}) {
      if (format.format == CV_PIX_FMT_GRAY16 && method == CV_IMAGE_RESIZE_AREA) continue;
      SCOPED_TRACE(testing::Message() << format.format << " method " << method);
      TestImage out = Image(format, 4, 4);
      ASSERT_EQ(cv_common_image_resize(&in, &out, method), CV_OK);
      // 16-bit images are sampled at the corner of each output pixel.
      const bool corner = format.format == CV_PIX_FMT_GRAY16, bilinear = method == CV_IMAGE_RESIZE_BILINEAR;
      // The input pixels that make up one output pixel. Bilinear looks at the centre, column 4 * x
      // + 1.5 and row 2 * y + 0.5, which weighs columns 4 * x + 1 and 4 * x + 2 and both rows
      // equally. Area takes all 4 x 2 pixels. Chroma shrinks by the same factors, so the numbers
      // hold for every plane.
      const int left = corner || !bilinear ? 0 : 1, columns = corner ? 1 : bilinear ? 2 : 4, rows = corner ? 1 : 2;
      // One step of a 5-bit channel is 8, so RGB565 may be off by one step of red or blue.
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
         // A flip has no separate output, so the input is copied first, and a code other than zero
         // from the copy is passed on.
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
      // ExpectBatches requires the two images to give different results; otherwise it could not
      // notice that a batch served one image twice. Reversing in place keeps second.data valid.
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
  // 360 and -90 are refused too, though they amount to 0 and 270: angles are not reduced.
  for (int degree : {45, 360, -90}) EXPECT_EQ(cv_common_image_rotate(&in, &turned, degree), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_rotate(&packed, &turned, 90), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(cv_common_image_rotate(&packed, &packed, 180), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(cv_common_image_flip(&packed), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(cv_common_image_crop(&packed, &corner, &half), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(cv_common_image_resize(&packed, &half, CV_IMAGE_RESIZE_BILINEAR), CV_E_INVALID_PIXEL_FORMAT);
  // YUYV cannot be scaled, but with equal sizes nothing needs scaling, so the same call succeeds.
  EXPECT_EQ(cv_common_image_resize(&packed, &packed, CV_IMAGE_RESIZE_BILINEAR), CV_OK);  // a copy
  EXPECT_EQ(cv_common_image_resize(&in, &turned, static_cast<cv_image_resize_method>(2)), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_resize(&no_data, &turned, CV_IMAGE_RESIZE_AREA), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_resize(&padded, &small, CV_IMAGE_RESIZE_AREA), CV_E_OPERATION_FAILED);

  // `low` has the right width and too few rows, which only a resize could serve. `pair` and
  // `triple` claim more images than their buffers hold, so the unequal counts have to be refused
  // before any pixel is touched.
  TestImage low = Image(gray, 6, 2), pair = in, triple = in;
  pair.count = 2, triple.count = 3;
  const cv_rect_t whole{0, 0, 6, 4};
  EXPECT_EQ(cv_common_image_rotate(&in, &low, 0), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_crop(&in, &whole, &low), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_color_convert(&in, &low), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_histogram_equalization(&in, &low), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_rotate(&pair, &triple, 0), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_crop(&pair, &whole, &triple), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_resize(&pair, &triple, CV_IMAGE_RESIZE_AREA), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_color_convert(&pair, &triple), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_histogram_equalization(&pair, &triple), CV_E_INVALID_ARGUMENT);
}

// Among the four pixels, 10 occurs twice, and 20 and 30 once. With the darkest value taken off,
// the running counts are 0, 1 and 2 of 2, which gives 0, 127.5 rounded to 128, and 255. The 9 in
// the gap is darker than all of them and would change these counts if it were read as a pixel.
TEST(HistogramEqualization, WorksInPlaceOnGray) {
  const TestImage first(CV_PIX_FMT_GRAY8, 2, 2, {10, 10, 9, 20, 30, 9}, 3);
  const TestImage second(CV_PIX_FMT_GRAY8, 2, 2, {70, 60, 9, 50, 50, 9}, 3);
  ExpectBatches(first, second, first, cv_common_image_histogram_equalization);
  // This buffer ends with the last pixel, without a gap after the second row.
  TestImage gray(CV_PIX_FMT_GRAY8, 2, 2, {10, 10, 9, 20, 30}, 3), nv21 = Image(kFormats[7], 2, 2), before = nv21;
  EXPECT_EQ(cv_common_image_histogram_equalization(&gray, &gray), CV_OK);
  EXPECT_THAT(gray.bytes, testing::ElementsAre(0, 0, 9, 128, 255));
  EXPECT_EQ(cv_common_image_histogram_equalization(&nv21, &nv21), CV_E_INVALID_PIXEL_FORMAT);
  // A refusal has to come before the first write, because input and output are the same image
  // here.
  EXPECT_EQ(nv21.bytes, before.bytes);
}
