/*
 * Checks resizing plans and the steps of WorkingImage with small gray frames whose pixel values
 * tell their place. One image goes through crop, turns and conversion in turn, so each expectation
 * builds on the steps before it, and ExpectShown maps every shown pixel back to the wrapped frame.
 * The last test looks only at dimensions, for gray and NV21.
 */
#include "image/cimage/working_image.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "image/cimage/image.h"
#include "image/cimage/test_image.h"

namespace {

constexpr Format kGray{CV_PIX_FMT_GRAY8, 1}, kBgr{CV_PIX_FMT_BGR888, 3}, kNv21{CV_PIX_FMT_NV21, 1, 2};

// Whether image shows source(x, y) of the frame, where the frame holds 1 to 10 in its first row and so on.
template <class Source>
void ExpectShown(const WorkingImage& image, int width, int height, Source source) {
  ASSERT_EQ(image.get().width, width);
  ASSERT_EQ(image.get().height, height);
  const TestPlane plane = Planes(kGray, image.get())[0];
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      const auto [column, row] = source(x, y);
      // Columns stay below 10, so a value names one place: 22 is column 1 of row 2.
      EXPECT_EQ(*plane.At(x, y), 1 + column + 10 * row) << x << ", " << y;
    }
}

using Place = std::pair<int, int>;

}  // namespace

TEST(ResizeConfig, LongerSideFromFlags) {
  const struct {
    unsigned flags, configuration;
    int length, other;  // from 1000 x 750 pixels
  } kCases[] = {
      {0x101, 0, 0, 0},     {0x02, 2, 320, 240},  {0x07, 4, 480, 360},   {0x0c, 8, 640, 480},
      {0x11, 16, 720, 540}, {0x3e, 32, 960, 720}, {0x42, 64, 1080, 810}, {0xfff, 128, 1280, 960},
  };
  for (const auto& [flags, configuration, length, other] : kCases) {
    // The highest set flag from 2 to 128 wins: 0x0c holds 4 and 8 and gives 8, while 0x101 holds
    // none of them and gives 0.
    EXPECT_EQ(ResizeConfigFromFlags(flags), configuration) << flags;
    for (bool wide : {true, false}) {
      const ResizePlan plan = ShouldResize(configuration, wide ? 1000 : 750, wide ? 750 : 1000);
      EXPECT_EQ(plan.resize, length != 0) << flags;
      EXPECT_EQ(plan.width, wide ? length : other) << flags;
      EXPECT_EQ(plan.height, wide ? other : length) << flags;
      EXPECT_FLOAT_EQ(plan.scale, length ? length / 1000.f : 1) << flags;
    }
  }
  EXPECT_FALSE(ShouldResize(8, 640, 480).resize);
}

TEST(WorkingImage, ShowsTheFrameAfterEveryStep) {
  const TestImage frame = Image(kGray, 8, 6, 2);
  WorkingImage image;
  ASSERT_EQ(image.Wrap(frame.data, CV_PIX_FMT_GRAY8, 8, 6, 10), CV_OK);
  EXPECT_EQ(image.ResizeTo(8, 6), CV_OK);
  EXPECT_EQ(image.Turn(0), CV_OK);
  EXPECT_EQ(image.Convert(CV_PIX_FMT_GRAY8), CV_OK);
  // Right and bottom are exclusive: 8 and 6 would still fit, 9 and 7 do not, and equal edges leave
  // an empty rectangle.
  const cv_rect_t outside[] = {{-1, 0, 4, 4}, {0, -1, 4, 4}, {4, 0, 4, 4}, {0, 4, 4, 4}, {0, 0, 9, 4}, {0, 0, 4, 7}};
  for (const cv_rect_t& rect : outside) EXPECT_EQ(image.Crop(rect), CV_E_INVALID_ARGUMENT) << rect.left << rect.top;
  EXPECT_FALSE(image.is_copy());

  ASSERT_EQ(image.Crop({1, 2, 7, 5}), CV_OK);
  EXPECT_TRUE(image.is_copy());
  ExpectShown(image, 6, 3, [](int x, int y) { return Place{x + 1, y + 2}; });
  // The rectangle now counts from the 6 x 3 crop, so its right edge of 7 lies outside.
  EXPECT_EQ(image.Crop({1, 2, 7, 5}), CV_E_INVALID_ARGUMENT);  // leaves it as it was
  ASSERT_EQ(image.Turn(1), CV_OK);
  // A clockwise quarter turn puts the crop's bottom left corner, column 1 of row 4, at the top
  // left.
  ExpectShown(image, 3, 6, [](int x, int y) { return Place{y + 1, 4 - x}; });
  ASSERT_EQ(image.Turn(2), CV_OK);
  ExpectShown(image, 3, 6, [](int x, int y) { return Place{6 - y, x + 2}; });
  ASSERT_EQ(image.Turn(3), CV_OK);
  // One, two and three quarter turns add up to six, which leaves the crop turned by 180 degrees.
  ExpectShown(image, 6, 3, [](int x, int y) { return Place{6 - x, 4 - y}; });
  EXPECT_EQ(image.given().data, frame.data);

  ASSERT_EQ(image.Convert(CV_PIX_FMT_BGR888), CV_OK);
  EXPECT_EQ(image.get().pixel_format, uint32_t{CV_PIX_FMT_BGR888});
  EXPECT_THAT(Planes(kBgr, image.get())[0].Pixel(2, 1), testing::Each(1 + 4 + 30));
  ASSERT_EQ(image.Wrap(frame), CV_OK);
  EXPECT_FALSE(image.is_copy());
  ExpectShown(image, 8, 6, [](int x, int y) { return Place{x, y}; });
}

TEST(WorkingImage, HasTheSizeThatIsAskedFor) {
  const struct {
    Format format;
    int width, height, resized;  // the height of 320 columns
  } cases[] = {
      {kGray, 640, 326, 163},
      {kNv21, 640, 326, 164},  // two rows share their chroma
      {kGray, 1280, 3, 1},
      {kNv21, 1280, 2, 2},
  };
  for (const auto& [format, width, height, resized] : cases) {
    const TestImage frame = Image(format, width, height);
    WorkingImage image;
    ASSERT_EQ(image.Wrap(frame), CV_OK);
    // 1280 x 3 scaled to 320 columns would have 0.75 rows; at least one is kept, and two for NV21.
    ASSERT_EQ(image.Resize(2), CV_OK) << height;
    EXPECT_EQ(image.get().width, 320) << height;
    EXPECT_EQ(image.get().height, resized) << height;
  }
}
