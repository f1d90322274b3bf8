#include "face/detect/input.h"

#include <gmock/gmock.h>

#include <cmath>

#include "base/errors.h"
#include "face/detect/fake_net.h"
#include "image/cimage/test_image.h"

using namespace kvsdk::detection;
using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

VostrelParameters Plain() {
  VostrelParameters params;
  params.image_std = {1, 1, 1};
  return params;
}

}  // namespace

TEST(DetectorInput, Plan) {
  const struct {
    const char* policy;
    int width, height;
    std::vector<int> entry;
    float factor;
    int drawn_width, drawn_height, canvas_width, canvas_height;
    bool even = false;
  } cases[] = {
      {"default", 1280, 720, {360, 640}, 0.5f, 640, 360, 640, 360},
      {"default", 320, 240, {480, 800}, 2, 640, 480, 640, 480},
      {"default", 640, 480, {360, 640}, 1, 640, 480, 640, 480},
      {"default", 640, 480, {800, 1333}, 5.f / 3, 1066, 800, 1066, 800},
      {"fix_width", 1000, 750, {0, 333}, 0.333f, 333, 249, 333, 249},
      {"fix_width", 301, 100, {0, 320}, 320 / 301.f, 320, 106, 320, 106},  // 301 times this is less than 320
      {"fix_range", 640, 480, {720, 1280}, 1.5f, 960, 720, 960, 720},
      {"fix_range", 480, 640, {720, 1280}, 1.5f, 720, 960, 720, 960},
      {"fix_range", 400, 1600, {360, 640}, 0.4f, 160, 640, 160, 640},
      {"fix_range", 1282, 722, {361, 641}, 0.5f, 640, 360, 640, 360, true},
      {"fix_range", 1280, 3, {360, 640}, 0.5f, 640, 1, 640, 1},
      {"fix_range", 1280, 2, {360, 640}, 0.5f, 640, 2, 640, 2, true},
      {"fill_bnd", 1280, 720, {480, 640}, 0.5f, 640, 360, 640, 480},
      {"fill_bnd", 720, 1280, {480, 640}, 0.375f, 270, 480, 640, 480},
      {"fix_scale", 1280, 720, {480, 640}, 0.5f, 640, 480, 640, 480},
      {"fix_width_height", 1280, 720, {360, 640}, 1, 640, 360, 640, 360},
      {"none", 1280, 720, {}, 1, 1280, 720, 1280, 720},
      {"", 1281, 721, {}, 1, 1281, 721, 1281, 721},
  };
  for (const auto& row : cases) {
    const ResizePlan plan = PlanResize(row.policy, row.width, row.height, row.entry, row.even);
    EXPECT_FLOAT_EQ(plan.factor, row.factor) << row.policy;
    EXPECT_THAT((std::vector{plan.width, plan.height, plan.canvas_width, plan.canvas_height}),
                ElementsAre(row.drawn_width, row.drawn_height, row.canvas_width, row.canvas_height))
        << row.policy;
  }
  for (const std::vector<int>& entry : {std::vector{480}, std::vector{0, 0}, std::vector{-480, 640}}) {
    try {
      PlanResize("fix_range", 640, 480, entry, false);
      ADD_FAILURE();
    } catch (const kvsdk::core::CV_Common_Exception& error) {
      EXPECT_EQ(error.code, CV_E_OPERATION_FAILED);
    }
  }
}

TEST(DetectorInput, OnlyPackedPixelsAreReady) {
  TestImage image(CV_PIX_FMT_BGR888, 2, 1, Bytes(6));
  EXPECT_TRUE(IsReady(image, CV_PIX_FMT_BGR888));
  EXPECT_FALSE(IsReady(image, CV_PIX_FMT_GRAY8));
  image.image_pointers = 1;
  EXPECT_FALSE(IsReady(image, CV_PIX_FMT_BGR888));
}

TEST(DetectorInput, NearestPixels) {
  const TestImage from(CV_PIX_FMT_GRAY8, 3, 2, {1, 2, 3, 99, 4, 5, 6, 99}, 4);
  TestImage row(CV_PIX_FMT_GRAY8, 2, 1, Bytes(2)), column(CV_PIX_FMT_GRAY8, 1, 2, Bytes(2));
  EXPECT_EQ(ResizeNearest(&from, &row), 0);
  EXPECT_THAT(row.bytes, ElementsAre(1, 3));
  EXPECT_EQ(ResizeNearest(&from, &column), 0);
  EXPECT_THAT(column.bytes, ElementsAre(1, 4));
  const TestImage from_colour(CV_PIX_FMT_BGR888, 2, 2, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
  TestImage colour(CV_PIX_FMT_BGR888, 3, 2, Bytes(18)), nv21(CV_PIX_FMT_NV21, 2, 2, Bytes(6));
  EXPECT_EQ(ResizeNearest(&from_colour, &colour), 0);  // halves go up
  EXPECT_THAT(colour.bytes, ElementsAre(1, 2, 3, 4, 5, 6, 4, 5, 6, 7, 8, 9, 10, 11, 12, 10, 11, 12));
  EXPECT_EQ(ResizeNearest(&from, &colour), CV_E_OPERATION_FAILED);
  EXPECT_EQ(ResizeNearest(&nv21, &nv21), CV_E_OPERATION_FAILED);
}

TEST(DetectorInput, Channels) {
  VostrelParameters params;
  params.image_mean = {4, 5, 6};
  params.image_std = {1, 0.5f, 0.25f};
  const TestImage colour(CV_PIX_FMT_BGR888, 2, 1, {10, 20, 30, 40, 50, 60});
  EXPECT_THAT(Values(FillBlob(colour, params)), ElementsAre(6, 36, 30, 90, 96, 216));
  params.input_tensor_type = 1;
  EXPECT_THAT(Values(FillBlob(colour, params)), ElementsAre(6, 30, 96, 36, 90, 216));

  const TestImage nv21(CV_PIX_FMT_NV21, 4, 4, {4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,    //
                                               16, 17, 18, 19, 46, 25, 56, 35, 66, 45, 76, 55});  // V, U
  EXPECT_THAT(Values(FillBlob(nv21, params)),
              ElementsAreArray({0,   1,   2,   3,   4,   5,   6,   7,   8,   9,   10,  11,  12,  13,  14,  15,   //
                                40,  40,  60,  60,  40,  40,  60,  60,  80,  80,  100, 100, 80,  80,  100, 100,  //
                                160, 160, 200, 200, 160, 160, 200, 200, 240, 240, 280, 280, 240, 240, 280, 280}));

  params.is_int8 = true;
  const protector::ShadowBlob bytes = FillBlob(colour, params);
  EXPECT_THAT(std::vector<int>(bytes.data.get(), bytes.data.get() + 6), ElementsAre(10, 20, 30, 40, 50, 60));
  params.is_int8 = false;
  EXPECT_EQ(FillBlob(colour, params, bytes).element_type, sdk_cv::ELEMENT_TYPE_FLOAT) << "bytes cannot be used again";

  params = Plain();
  params.size_divisor = 4;
  const protector::ShadowBlob filled_up = FillBlob(colour, params);
  EXPECT_THAT(filled_up.shape, ElementsAre(1, 3, 4, 4));
  std::vector<float> expected(48);
  for (int i = 0; i < 6; ++i) expected[i % 3 * 16 + i / 3] = colour.bytes[i];
  EXPECT_EQ(Values(filled_up), expected);
  // What is filled up stays 0 when there is memory to spare.
  const TestImage pixel(CV_PIX_FMT_BGR888, 1, 1, {1, 1, 1});
  const std::vector<float> values = Values(FillBlob(pixel, params, filled_up));
  EXPECT_EQ(std::count(values.begin(), values.end(), 0), 45);
}

TEST(DetectorInput, Values) {
  const TestImage image(CV_PIX_FMT_GRAY8, 3, 1, {0, 10, 255});
  VostrelParameters params;
  params.image_mean = {127.5f};
  params.image_std = {127.5f};
  EXPECT_THAT(Values(FillBlob(image, params)), ElementsAre(-1, -117.5f / 127.5f, 1));
  params.image_scale_factor = 0.5f;
  params.image_mean = {1};
  params.image_std = {2};
  EXPECT_EQ(Values(FillBlob(image, params))[1], 2);

  params.image_std = {};
  EXPECT_THROW(FillBlob(image, params), kvsdk::core::CV_Common_Exception);
  params.is_int8 = true;  // does not divide
  const auto bytes = [&](float scale) {
    params.image_scale_factor = scale;
    const protector::ShadowBlob blob = FillBlob(image, params);
    return std::vector<int>(blob.data.get(), blob.data.get() + blob.count);
  };
  EXPECT_THAT(bytes(0), ElementsAre(0, 10, 255));
  EXPECT_THAT(bytes(0.75f), ElementsAre(0, 7, 191));
  EXPECT_THAT(bytes(2), ElementsAre(0, 20, 254));
}

TEST(DetectorInput, FormatsWithoutInput) {
  const struct {
    cv_pixel_format format;
    float scale;
    int divisor;
  } cases[] = {{CV_PIX_FMT_BGRA8888, 1, 0},
               {CV_PIX_FMT_RGB888, 1, 0},
               {CV_PIX_FMT_NV12, 1, 0},
               {CV_PIX_FMT_NV21, 0.5f, 0},
               {CV_PIX_FMT_NV21, 1, 32}};
  for (const auto& row : cases) {
    VostrelParameters params = Plain();
    params.image_scale_factor = row.scale;
    params.size_divisor = row.divisor;
    params.inputimage_format = row.format;
    EXPECT_THROW(CheckInputFormat(params), kvsdk::core::CV_Common_Exception) << row.format;
  }
}

TEST(DetectorInput, CornerOfACanvas) {
  const TestImage image(CV_PIX_FMT_NV21, 4, 2, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
  const ImagePtr canvas = DrawForNetwork(image, {1, 4, 2, 6, 4}, false);
  const uint8_t* pixels = cv_image_get_data(canvas.get(), 0);
  EXPECT_THAT(std::vector<int>(pixels, pixels + 36),
              ElementsAreArray({1, 2, 3, 4, 0, 0, 5, 6,  7,  8,  0, 0, 0, 0, 0, 0, 0, 0,
                                0, 0, 0, 0, 0, 0, 9, 10, 11, 12, 0, 0, 0, 0, 0, 0, 0, 0}));
}

TEST(DetectorInput, ACanvasIsUsedAgain) {
  const TestImage image(CV_PIX_FMT_GRAY8, 2, 2, {1, 2, 3, 4});
  for (bool nearest : {false, true}) {
    ImagePtr canvas = DrawForNetwork(image, {1, 3, 3, 3, 3}, nearest);
    const uint8_t* pixels = cv_image_get_data(canvas.get(), 0);
    canvas = DrawForNetwork(image, {1, 2, 2, 3, 3}, nearest, std::move(canvas));
    ASSERT_EQ(canvas->data, pixels);
    EXPECT_THAT(std::vector<int>(pixels, pixels + 9), ElementsAre(1, 2, 0, 3, 4, 0, 0, 0, 0));
    canvas = DrawForNetwork(image, {1, 2, 2, 4, 3}, nearest, std::move(canvas));
    EXPECT_EQ(canvas->width, 4);
    canvas = DrawForNetwork(image, {1, 2, 2, 4, 4}, nearest, std::move(canvas));
    EXPECT_EQ(canvas->height, 4);
    const TestImage colour(CV_PIX_FMT_BGR888, 2, 2, Bytes(12));
    EXPECT_EQ(DrawForNetwork(colour, {1, 2, 2, 4, 4}, nearest, std::move(canvas))->pixel_format, CV_PIX_FMT_BGR888);
  }
  // Half as wide: the nearest pixels, or their mean.
  const TestImage wide(CV_PIX_FMT_GRAY8, 4, 1, {0, 20, 40, 80});
  for (const auto& [nearest, pixels] : {std::pair{true, std::pair{0, 80}}, {false, std::pair{10, 60}}}) {
    const ImagePtr drawn = DrawForNetwork(wide, {0.5f, 2, 1, 2, 1}, nearest);
    const uint8_t* row = cv_image_get_data(drawn.get(), 0);
    EXPECT_EQ((std::pair<int, int>(row[0], row[1])), pixels);
  }
}
