/*
 * Checks the image record behind the C functions: how it is examined, viewed as typed pixels,
 * allocated, and turned into an IMat and back, and how 16-bit samples become bytes. The tests of
 * examination, views and IMats describe pictures over one static buffer and compare codes or
 * addresses, so a wrong stride or plane offset shows up as a wrong pointer. No test writes to that
 * buffer, so they can run in any order. The conversions at the end mostly use buffers of their
 * own, with a gap after each row that must stay out of the result.
 */
#include "image/cimage/image.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <climits>
#include <vector>

#include "base/errors.h"
#include "image/cimage/test_image.h"

using ::testing::Each;
using ::testing::ElementsAre;

namespace {

uint8_t pixels[64];

// Leaves count, device and image_pointers at zero, which ExamineImage accepts as an ordinary
// picture. A stride of 0 stands for packed rows: 3 BGR888 pixels get 9 bytes.
cv_image_t Image(int format, int width, int height, int stride = 0) {
  cv_image_t image{};
  image.data = pixels;
  image.pixel_format = format;
  image.width = width;
  image.height = height;
  image.stride = stride;
  return image;
}

}  // namespace

// Several records have two faults, so the code tells which one is found first. PIX64 without a
// size reports its format, and NV12 with an odd height and a stride of 1 reports the odd side. A
// stride of 11 is less than the 12 bytes of a BGR888 row, and 10 holds two floats but is no
// multiple of 4. 40000 x 36000 luma bytes still fit an int, but with half as much chroma they make
// 2160000000, more than INT_MAX.
TEST(ExamineImage, AnswersWithTheFirstFault) {
  cv_image_t no_data = Image(CV_PIX_FMT_GRAY8, 4, 4), device = no_data, pointers = no_data;
  no_data.data = nullptr;
  device.device = 3;
  void* planes[] = {pixels, nullptr};
  pointers.data = planes;
  pointers.image_pointers = 1;
  pointers.count = 2;
  struct {
    cv_image_t image;
    int code;
  } const kCases[] = {
      {Image(CV_PIX_FMT_GRAY8, 4, 4), CV_OK},
      {Image(CV_PIX_FMT_BGR888, 4, 4, 13), CV_OK},
      {no_data, CV_E_INVALID_ARGUMENT},
      {pointers, CV_E_INVALID_ARGUMENT},
      {Image(CV_PIX_FMT_PIX64, 0, 0), CV_E_INVALID_PIXEL_FORMAT},
      {Image(15, 4, 4), CV_E_INVALID_PIXEL_FORMAT},
      {device, CV_E_INVALID_ARGUMENT},
      {Image(CV_PIX_FMT_NV12, 0, 3), CV_E_INVALID_ARGUMENT},
      {Image(CV_PIX_FMT_NV12, 4, 3, 1), CV_E_MODEL_FAILED},
      {Image(CV_PIX_FMT_YUV420P, 3, 4), CV_E_MODEL_FAILED},
      {Image(CV_PIX_FMT_BGR888, 4, 4, 11), CV_E_INVALID_ARGUMENT},
      {Image(CV_PIX_FMT_BGR888, 4, 4, -12), CV_E_INVALID_ARGUMENT},
      {Image(CV_PIX_FMT_GRAYF32, 2, 2, 10), CV_E_INVALID_ARGUMENT},
      {Image(CV_PIX_FMT_NV21, 40000, 36000), CV_E_OUT_OF_MEMORY},
      {Image(CV_PIX_FMT_BGRA8888, 1 << 30, 1), CV_E_OUT_OF_MEMORY},
  };
  EXPECT_EQ(ExamineImage(nullptr), CV_E_INVALID_ARGUMENT);
  for (const auto& [image, code] : kCases) {
    EXPECT_EQ(ExamineImage(&image), code) << image.pixel_format << " " << image.width << " " << image.stride;
  }
}

// Compares the view's addresses with ones worked out by hand. For BGR888 the stride is 7, so pixel
// (1, 1) begins at byte 7 + 3 = 10, with blue at 10 and red at 12. The odd stride catches a view
// that takes the rows for packed.
TEST(VisitImage, CallsOnceWithTheViewOfTheFormat) {
  const struct {
    int format, size, blue, red;  // bytes of a pixel, and where they are
  } kCases[] = {{CV_PIX_FMT_GRAY8, 1, 0, 0},
                {CV_PIX_FMT_BGR888, 3, 0, 2},
                {CV_PIX_FMT_RGB888, 3, 2, 0},
                {CV_PIX_FMT_BGRA8888, 4, 0, 2},
                {CV_PIX_FMT_RGBA8888, 4, 2, 0}};
  int calls = 0;
  for (const auto& [format, size, blue, red] : kCases) {
    const int stride = 2 * size + 1;
    const cv_image_t image = Image(format, 2, 3, stride);
    const uint8_t *pixel = pixels + stride + size, *found_blue = nullptr, *found_red = nullptr;
    EXPECT_EQ(VisitImage(&image,
                         [&](auto view) {
                           ++calls;
                           EXPECT_EQ(view.Width(), 2);
                           EXPECT_EQ(view.Height(), 3);
                           auto& found = view.Row(1)[1];
                           // A gray row holds plain bytes without members b and r, so this branch
                           // must not be compiled for it.
                           if constexpr (std::is_class_v<std::remove_reference_t<decltype(found)>>)
                             found_blue = &found.b, found_red = &found.r;
                           else
                             found_blue = found_red = &found;
                         }),
              CV_OK);
    EXPECT_EQ(found_blue, pixel + blue) << format;
    EXPECT_EQ(found_red, pixel + red) << format;
  }
  EXPECT_EQ(calls, 5);
  const cv_image_t nv21 = Image(CV_PIX_FMT_NV21, 2, 2);
  EXPECT_EQ(VisitImage(&nv21, [&](auto) { ++calls; }), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(VisitImage(nullptr, [&](auto) { ++calls; }), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(calls, 5);
}

TEST(ImageRecord, AllocatesZeroedImages) {
  cv_image_t* raw = nullptr;
  ASSERT_EQ(cv_image_allocate_ex(3, 4, 2, 0, CV_PIX_FMT_BGR888, CV_DEVICE_CPU, &raw), CV_OK);
  const ImagePtr image(raw);
  EXPECT_EQ(image->stride, 12);
  EXPECT_EQ(cv_image_get_data(raw, 1), static_cast<uint8_t*>(raw->data) + 24);
  // Index 3 equals the count and gives the end of the block: three images of 24 bytes, 72 in all.
  EXPECT_THAT(std::vector<uint8_t>(cv_image_get_data(raw, 0), cv_image_get_data(raw, 3)), Each(0));

  cv_image_t* none = nullptr;
  EXPECT_EQ(cv_image_allocate(641, 480, CV_PIX_FMT_NV12, &none), CV_E_MODEL_FAILED);
  EXPECT_EQ(cv_image_allocate(0, 4, CV_PIX_FMT_GRAY8, &none), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_image_allocate(4, 4, CV_PIX_FMT_GRAY8, nullptr), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_image_allocate_ex(-1, 4, 4, 0, CV_PIX_FMT_GRAY8, CV_DEVICE_CPU, &none), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_image_allocate_ex(1, 4, 4, 0, CV_PIX_FMT_GRAY8, CV_DEVICE_CUDA, &none), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_image_allocate(4, 4, static_cast<cv_pixel_format>(15), &none), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_THROW(cv_image_allocate_ex(1, 4, 4, 1, static_cast<cv_pixel_format>(15), CV_DEVICE_CPU, &none),
               kvsdk::core::CV_Common_DEV_Exception);
  // With INT_MAX the size is about 1.4e19 bytes, past a signed 64-bit number, so the limit has to
  // hold even where a plain product would overflow.
  for (int side : {100000, INT_MAX})
    EXPECT_EQ(cv_image_allocate(side, side, CV_PIX_FMT_BGR888, &none), CV_E_OUT_OF_MEMORY);
  EXPECT_EQ(none, nullptr);
  cv_image_release(nullptr);
}

TEST(ImageRecord, BecomesAnIMatAndBack) {
  cv_image_t image = Image(CV_PIX_FMT_NV21, 4, 2, 6);
  EXPECT_EQ(cv_image_get_data(&image, 1), pixels + 18);
  void* planes[] = {pixels, pixels + 18};
  image.data = planes;
  image.image_pointers = 1;
  image.count = 2;
  const sdk_cv::IMat imat = cv_image_to_imat(&image);
  EXPECT_EQ(imat.Steps(), (sdk_cv::DimArray{18, 6, 1, 1}));
  EXPECT_EQ(imat.Data(1), pixels + 18);
  // The last two arguments are the first image and the one after the last. A range past the count
  // gives a record without data, and so does a range of several images held by pointers, even
  // though these two lie side by side.
  const cv_image_t second = imat_to_cv_image(imat, 1, 2);
  EXPECT_EQ(second.data, pixels + 18);
  EXPECT_EQ(second.pixel_format, uint32_t{CV_PIX_FMT_NV21});
  EXPECT_EQ(second.stride, 6);
  EXPECT_EQ(imat_to_cv_image(imat, 0, 2).data, nullptr);  // not in one piece
  EXPECT_EQ(imat_to_cv_image(imat, 1, 3).data, nullptr);

  cv_image_t block = Image(CV_PIX_FMT_BGR888, 3, 2);
  block.count = 3;
  const cv_image_t last = imat_to_cv_image(cv_image_to_imat(&block), 1, 3);
  EXPECT_EQ(last.data, pixels + 18);
  EXPECT_EQ(last.count, 2);
  EXPECT_EQ(last.width, 3);
  EXPECT_EQ(last.height, 2);
  EXPECT_EQ(last.stride, 9);
  EXPECT_EQ(last.device, uint32_t{CV_DEVICE_CPU});
}

TEST(Gray16, StretchesBetweenTheOutermostRanks) {
  std::vector<uint16_t> ramp(65536);
  for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = static_cast<uint16_t>(i);
  std::vector<uint8_t> out(ramp.size());
  // The expected values fit a stretch from 6 to 65529, rounded down: (262 - 6) * 255 / 65523 is
  // just below 1, and (263 - 6) * 255 / 65523 just above. What lies outside these two ends becomes
  // 0 or 255.
  cv_common_image_gray16_to_gray8(ramp.data(), out.data(), 65536);
  const std::pair<int, int> values[] = {{6, 0}, {262, 0}, {263, 1}, {32768, 127}, {65528, 254}, {65529, 255}};
  for (const auto& [in, expected] : values) EXPECT_EQ(out[in], expected) << in;
  const uint16_t constant[] = {500, 500};
  cv_common_image_gray16_to_gray8(constant, out.data(), 2);
  EXPECT_EQ(out[1], 0);

  const auto image = [](std::vector<uint16_t> values) {  // two columns and rows, with a gap
    const auto* bytes = reinterpret_cast<const uint8_t*>(values.data());
    return TestImage(CV_PIX_FMT_GRAY16, 2, 2, Bytes(bytes, bytes + 16), 8);
  };
  // The 0 and 9 in the gaps are below the darkest pixel and would shift the range if they counted.
  // Over 100 to 400, the 200 becomes 100 * 255 / 300 = 85. The other image spans only 5 to 8, so a
  // batch needs a range for each image.
  const TestImage src = image({100, 200, 0, 9, 300, 400, 9, 0}), other = image({8, 5, 0, 9, 7, 6, 9, 0});
  TestImage dst(CV_PIX_FMT_GRAY8, 2, 2, Bytes(6, 7), 3);
  EXPECT_EQ(cv_common_color_convert(&src, &dst), CV_OK);
  EXPECT_THAT(dst.bytes, ElementsAre(0, 85, 7, 170, 255, 7));
  ExpectBatches(src, other, dst, cv_common_color_convert);
}

TEST(SplitPairs, LimitsValues) {
  // The first value of each pair goes to `even`, though `odd` is passed first. 300 and 256 do not
  // fit a byte and become 255 instead of wrapping to 44 and 0.
  const uint16_t pairs[] = {300, 7, 1, 2, 3, 4, 5, 256};
  TestImage odd(CV_PIX_FMT_GRAY8, 2, 2, Bytes(6), 3), even(CV_PIX_FMT_GRAY8, 2, 2, Bytes(8), 4);
  EXPECT_EQ(cv_common_split_u16_pairs(pairs, 2, 2, &odd, &even), CV_OK);
  EXPECT_THAT(even.bytes, ElementsAre(255, 1, 0, 0, 3, 5, 0, 0));
  EXPECT_THAT(odd.bytes, ElementsAre(7, 2, 0, 4, 255, 0));
  EXPECT_EQ(cv_common_split_u16_pairs(pairs, 1, 3, &odd, &even), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_split_u16_pairs(pairs, 3, 1, &odd, &even), CV_E_INVALID_ARGUMENT);
}
