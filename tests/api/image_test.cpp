#include "image/cimage/image.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/allocations.h"
#include "image/cimage/test_image.h"

TEST(ColorConvert, FollowsTheFormulasOfTheFormats) {
  struct {
    int from;
    Bytes in;
    int to;
    Bytes out;
  } const kCases[] = {
      {CV_PIX_FMT_NV21,
       {100, 100, 100, 100, 200, 90},
       CV_PIX_FMT_BGR888,
       {35, 65, 197, 35, 65, 197, 35, 65, 197, 35, 65, 197}},
      {CV_PIX_FMT_NV12,
       {100, 100, 100, 100, 200, 90},
       CV_PIX_FMT_BGR888,
       {224, 99, 49, 224, 99, 49, 224, 99, 49, 224, 99, 49}},
      {CV_PIX_FMT_NV12, {1, 2, 3, 4, 5, 6}, CV_PIX_FMT_YUV420P, {1, 2, 3, 4, 5, 6}},
      {CV_PIX_FMT_YUV420P, {1, 2, 3, 4, 5, 6}, CV_PIX_FMT_NV21, {1, 2, 3, 4, 6, 5}},
      {CV_PIX_FMT_GRAY8, {1, 2, 3, 4}, CV_PIX_FMT_NV21, {1, 2, 3, 4, 128, 128}},
      {CV_PIX_FMT_NV21, {1, 2, 3, 4, 5, 6}, CV_PIX_FMT_GRAY8, {1, 2, 3, 4}},
      {CV_PIX_FMT_RGB565,
       {0xF8, 0, 0xFF, 0xFF, 0, 0, 0, 0x1F},
       CV_PIX_FMT_BGR888,
       {0, 0, 248, 248, 252, 248, 0, 0, 0, 248, 0, 0}},
      {CV_PIX_FMT_RGB565, {0xF8, 0, 0xFF, 0xFF, 0, 0, 0, 0}, CV_PIX_FMT_GRAY8, {75, 250, 0, 0}},
      {CV_PIX_FMT_YUYV,
       {16, 128, 235, 128, 81, 90, 145, 240},
       CV_PIX_FMT_BGR888,
       {0, 0, 0, 254, 254, 254, 0, 0, 254, 73, 73, 255}},
      {CV_PIX_FMT_UYVY, {128, 16, 128, 235, 90, 81, 240, 145}, CV_PIX_FMT_GRAY8, {16, 235, 81, 145}},
      {CV_PIX_FMT_BGR888,
       {255, 0, 0, 0, 0, 255, 0, 255, 0, 8, 4, 8},
       CV_PIX_FMT_RGB565,
       {0, 0xF8, 0x1F, 0, 0xE0, 0x07, 0x21, 0x08}},
  };
  for (const auto& [from, in, to, out] : kCases) {
    const TestImage src(from, 2, 2, in);
    TestImage dst(to, 2, 2, Bytes(out.size(), 0xEE));
    EXPECT_EQ(cv_common_image_color_convert(&src, &dst), CV_OK);
    EXPECT_EQ(dst.bytes, out) << from << " to " << to;
  }
}

TEST(ColorConvert, RefusesWithACodeAndWritesNothing) {
  const auto image = [](int format, int width = 2, int height = 2, int count = 0) {
    TestImage image(format, width, height, Bytes(64, 7));
    image.count = count;
    return image;
  };
  TestImage no_data = image(CV_PIX_FMT_GRAY8), short_rows = no_data;
  no_data.data = nullptr;
  short_rows.stride = 1;
  TestImage padded = image(CV_PIX_FMT_YUV420P), no_pointers = image(CV_PIX_FMT_GRAY8, 2, 2, -1);
  padded.stride = 4;
  no_pointers.image_pointers = 1;
  struct {
    TestImage src, dst;
    int code;
  } kCases[] = {
      {no_data, image(CV_PIX_FMT_BGR888), CV_E_INVALID_ARGUMENT},
      {image(CV_PIX_FMT_BGR888), no_data, CV_E_INVALID_ARGUMENT},
      {short_rows, image(CV_PIX_FMT_BGR888), CV_E_INVALID_ARGUMENT},
      {image(CV_PIX_FMT_GRAY8), image(CV_PIX_FMT_BGR888, 3), CV_E_INVALID_ARGUMENT},
      {image(CV_PIX_FMT_GRAY8), image(CV_PIX_FMT_BGR888, 2, 3), CV_E_INVALID_ARGUMENT},
      {image(CV_PIX_FMT_GRAY8, 2, 2, 2), image(CV_PIX_FMT_BGR888, 2, 2, 3), CV_E_INVALID_ARGUMENT},
      {image(CV_PIX_FMT_GRAY8, 2, 2, 1), image(CV_PIX_FMT_BGR888), CV_OK},
      {image(CV_PIX_FMT_GRAYF32), image(CV_PIX_FMT_BGR888), CV_E_INVALID_PIXEL_FORMAT},
      {image(CV_PIX_FMT_GRAY8), image(CV_PIX_FMT_GRAY16), CV_E_INVALID_PIXEL_FORMAT},
      {image(CV_PIX_FMT_PIX64), image(CV_PIX_FMT_PIX64), CV_E_INVALID_PIXEL_FORMAT},
      {image(15), image(CV_PIX_FMT_BGR888), CV_E_INVALID_PIXEL_FORMAT},
      {image(CV_PIX_FMT_NV12, 2, 3), image(CV_PIX_FMT_BGR888, 2, 3), CV_E_MODEL_FAILED},
      {image(CV_PIX_FMT_NV12, 3, 2), image(CV_PIX_FMT_BGR888, 3, 2), CV_E_MODEL_FAILED},
      {image(CV_PIX_FMT_GRAY16), no_pointers, CV_E_INVALID_ARGUMENT},
      {padded, image(CV_PIX_FMT_BGR888), CV_E_OPERATION_FAILED},
      {image(CV_PIX_FMT_RGBA8888), padded, CV_E_OPERATION_FAILED},
      {padded, image(CV_PIX_FMT_NV21), CV_E_OPERATION_FAILED},
      {padded, image(CV_PIX_FMT_YUV420P), CV_E_OPERATION_FAILED},
      {image(CV_PIX_FMT_YUV420P), padded, CV_E_OPERATION_FAILED},
      {padded, padded, CV_OK},
  };
  for (auto& [src, dst, code] : kCases) {
    std::fill(src.bytes.begin(), src.bytes.end(), 5);
    EXPECT_EQ(cv_common_image_color_convert(&src, &dst), code) << src.pixel_format << " " << dst.pixel_format;
    EXPECT_EQ(dst.bytes == Bytes(64, 7), code != CV_OK);
  }
  EXPECT_EQ(cv_common_image_color_convert(nullptr, &kCases[0].dst), CV_E_INVALID_ARGUMENT);
}

TEST(SizeCrop, HalvesTheWindowForChroma) {
  Bytes bytes{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 10, 11, 12, 13, 14, 15, 16, 17};
  const TestImage src(CV_PIX_FMT_NV12, 4, 4, bytes);
  TestImage dst(CV_PIX_FMT_NV12, 2, 2, Bytes(6));
  const cv_rect_t rect{1, 1, 3, 3}, outside{3, 1, 5, 3}, wide{0, 1, 3, 3};
  EXPECT_EQ(cv_common_image_size_crop(&src, &outside, &dst), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_size_crop(&src, &wide, &dst), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_image_size_crop(&src, nullptr, &dst), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(dst.bytes, Bytes(6));
  EXPECT_EQ(cv_common_image_size_crop(&src, &rect, &dst), CV_OK);
  EXPECT_THAT(dst.bytes, testing::ElementsAre(5, 6, 9, 10, 10, 11));
}

TEST(ImageRelease, FreesRecordAndPixels) {
  const long before = allocations.living;
  cv_image_t* image = nullptr;
  ASSERT_EQ(cv_image_allocate(4, 4, CV_PIX_FMT_GRAY8, &image), CV_OK);
  EXPECT_EQ(allocations.living, before + 2);
  cv_common_image_release(image);
  EXPECT_EQ(allocations.living, before);
  cv_common_image_release(nullptr);
}

TEST(SizeCrop, RefusesRowsThatEndInsideAFloat) {
  const TestImage src(CV_PIX_FMT_GRAYF32, 2, 2, Bytes(20), 10);
  TestImage dst(CV_PIX_FMT_GRAYF32, 1, 1, Bytes(4));
  const cv_rect_t rect{1, 1, 2, 2};
  EXPECT_EQ(cv_common_image_size_crop(&src, &rect, &dst), CV_E_INVALID_ARGUMENT);
}

TEST(ImageFunctions, GiveTheSameInSharedMemory) {
  static constexpr cv_rect_t kWindow{2, 2, 6, 4};
  const struct {
    int width, height;  // from 8 x 4 pixels
    cv_result_t (*run)(const cv_image_t* src, cv_image_t* dst);
  } kFunctions[] = {
      {8, 4, cv_common_image_color_convert},
      {4, 2, [](auto* src, auto* dst) { return cv_common_image_size_crop(src, &kWindow, dst); }},
  };
  const struct {
    int shift, gap;         // bytes from src to dst, and between the rows of both
    bool pointers = false;  // to the images of dst, and the second one lies in front
  } kWays[] = {{0, 0}, {4, 0}, {-4, 0}, {40, 4}, {-40, 4}, {140, 4}, {0, 0, true}, {-40, 4, true}, {64, 64}};
  constexpr int kPixelSizes[] = {1, 1, 1, 1, 4, 3, 4, 3, 2, 2, 4, 8, 4, 2, 2};
  Bytes before(2000);
  for (size_t i = 0; i < before.size(); ++i) before[i] = static_cast<uint8_t>(37 * i * i % 253);
  for (const auto& [width, height, run] : kFunctions)
    for (const auto& way : kWays)
      for (int from = 0; from < 15; ++from)
        for (int to = 0; to < 15; ++to) {
          const auto& [shift, gap, pointers] = way;
          const auto result = [&](Bytes& in, Bytes& out) {
            cv_image_t src = TestImage(from, 8, 4, {}, 8 * kPixelSizes[from] + gap);
            cv_image_t dst = TestImage(to, width, height, {}, width * kPixelSizes[to] + gap);
            src.count = dst.count = 2;
            src.data = &in[100];
            dst.data = &out[100 + shift];
            uint8_t* places[] = {cv_image_get_data(&dst, 1), cv_image_get_data(&dst, 0)};
            if (pointers) dst.data = places;
            dst.image_pointers = pointers;
            return run(&src, &dst);
          };
          Bytes source = before, separate = before, shared = before;
          EXPECT_EQ(result(shared, shared), result(source, separate)) << from << " to " << to;
          EXPECT_EQ(shared, separate) << from << " to " << to << ", way " << &way - kWays;
        }
}

// An image ends with its last pixel, and what lies between its rows is not its own.
TEST(ImageFunctions, TakeMemoryOnlyWhereImagesOverlap) {
  constexpr int kStride = 128, kSource = 47 * kStride + 32, kTarget = 31 * kStride + 96;  // first to last pixel
  const struct {
    int src, dst;
    cv_result_t code;
  } kCases[] = {{0, kSource, CV_OK},
                {0, kSource - 1, CV_E_OUT_OF_MEMORY},
                {kTarget, 0, CV_OK},
                {kTarget - 1, 0, CV_E_OUT_OF_MEMORY},
                {0, 32, CV_OK},
                {0, 31, CV_E_OUT_OF_MEMORY},
                {10 * kStride, 0, CV_E_OUT_OF_MEMORY},
                {96 + 10 * kStride, 0, CV_OK}};
  for (const auto& [from, to, code] : kCases) {
    Bytes bytes(kSource + kTarget, 100);
    TestImage src(CV_PIX_FMT_NV21, 32, 32, {}, kStride), dst(CV_PIX_FMT_BGR888, 32, 32, {}, kStride);
    src.data = &bytes[from];
    dst.data = &bytes[to];
    allocations.limit = kSource - 1;
    EXPECT_EQ(cv_common_image_color_convert(&src, &dst), code) << from << " to " << to;
    allocations.limit = SIZE_MAX;
    EXPECT_EQ(bytes == Bytes(bytes.size(), 100), code != CV_OK);
  }
}
