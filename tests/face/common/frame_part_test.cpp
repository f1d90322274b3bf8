#include "face/common/frame_part.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <utility>

#include "image/cimage/test_image.h"
#include "image/cimage/working_image.h"

using kvsdk::FramePart;
using testing::ElementsAre;

namespace {

cv_image_t Sized(int width, int height) {
  cv_image_t image{};
  image.width = width;
  image.height = height;
  return image;
}

}  // namespace

// A region from (100, 50) on, enlarged from 30 x 20 to 60 x 80 pixels, and then turned clockwise.
TEST(FramePart, ItsPointsLieInTheFrame) {
  const cv_rect_t region = {100, 50, 130, 70};
  for (int turns = 0; turns < 4; ++turns) {
    int width = 60, height = 80;
    cv_point2_t point = {14.5f, 17.5f};  // the centre of 2 x 4 pixels that show the frame's at (107, 54)
    for (int turn = 0; turn < turns; ++turn) {
      point = {static_cast<float>(height - 1) - point.y, point.x};
      std::swap(width, height);
    }
    const FramePart part(Sized(width, height), turns, Sized(640, 480), &region);
    float matrix[] = {1, 2, 3, 5, 7, 11, 0, 0, 1};  // gives the same for both places
    const cv_point2_t in_image = point;
    const float x = point.x + 2 * point.y + 3, y = 5 * point.x + 7 * point.y + 11;
    part.MoveToFrame(point);
    EXPECT_NEAR(point.x, 107, 1e-4) << turns;
    EXPECT_NEAR(point.y, 54, 1e-4) << turns;
    part.MoveMatrix(matrix);
    EXPECT_NEAR(matrix[0] * 107 + matrix[1] * 54 + matrix[2], x, 1e-2) << turns;
    EXPECT_NEAR(matrix[3] * 107 + matrix[4] * 54 + matrix[5], y, 1e-2) << turns;
    part.MoveToImage(point);
    EXPECT_NEAR(point.x, in_image.x, 1e-3) << turns;
    EXPECT_NEAR(point.y, in_image.y, 1e-3) << turns;
  }
}

// The frame holds the column of each pixel, or its row: what a pixel of the image shows tells where it lies.
TEST(FramePart, ItsPointsLieWhereAResizedImageShowsThem) {
  const struct {
    const char* name;
    Format format;
    cv_rect_t region;
    int width, height;  // after resizing
  } cases[] = {
      {"gray", {CV_PIX_FMT_GRAY8, 1}, {13, 7, 133, 98}, 24, 13},
      {"one row", {CV_PIX_FMT_GRAY8, 1}, {9, 30, 249, 35}, 48, 1},
      {"colour", {CV_PIX_FMT_BGR888, 3}, {30, 1, 247, 180}, 31, 30},
      {"pairs", {CV_PIX_FMT_NV21, 1, 2}, {20, 4, 222, 158}, 34, 22},
      {"planes", {CV_PIX_FMT_YUV420P, 1, 1}, {2, 10, 62, 170}, 12, 20},
  };
  for (const auto& [name, format, region, width, height] : cases)
    for (int turns = 0; turns < 4; ++turns) {
      SCOPED_TRACE(testing::Message() << name << ", turned " << turns);
      WorkingImage columns, rows;
      for (WorkingImage* image : {&columns, &rows}) {
        const TestImage frame = Image(format, 250, 180);
        const TestPlane plane = Planes(format, frame)[0];
        for (int y = 0; y < 180; ++y)
          for (int x = 0; x < 250; ++x) std::fill_n(plane.At(x, y), format.pixel, image == &rows ? y : x);
        ASSERT_EQ(image->Wrap(frame), CV_OK);
        ASSERT_EQ(image->Crop(region), CV_OK);
        ASSERT_EQ(image->ResizeTo(width, height), CV_OK);
        ASSERT_EQ(image->Turn(turns), CV_OK);
      }
      const FramePart part(columns.get(), turns, Sized(250, 180), &region);
      for (int y = 0; y < columns.get().height; ++y)
        for (int x = 0; x < columns.get().width; ++x) {
          cv_point2_t point = {static_cast<float>(x), static_cast<float>(y)};
          part.MoveToFrame(point);
          EXPECT_NEAR(point.x, *Planes(format, columns.get())[0].At(x, y), 1) << x << ", " << y;
          EXPECT_NEAR(point.y, *Planes(format, rows.get())[0].At(x, y), 1) << x << ", " << y;
        }
    }
}

TEST(FramePart, ItsBoxesGoByTheEdgesOfPixels) {
  const auto map = [](const cv_rect_t& box, int turns, const cv_image_t& frame, const cv_rect_t* region = nullptr) {
    const auto [left, top, right, bottom] = FramePart(Sized(640, 480), turns, frame, region).BoxInFrame(box);
    return std::array{left, top, right, bottom};
  };
  const cv_rect_t box = {10, 20, 110, 220}, small = {11, 21, 31, 41}, region = {100, 50, 420, 170};
  const cv_image_t frame = Sized(640, 480), tall = Sized(480, 640);
  EXPECT_THAT(map(box, 0, frame), ElementsAre(10, 20, 110, 220));
  EXPECT_THAT(map(box, 1, tall), ElementsAre(20, 530, 220, 630));
  EXPECT_THAT(map(box, 2, frame), ElementsAre(530, 260, 630, 460));
  EXPECT_THAT(map(box, 3, tall), ElementsAre(260, 10, 460, 110));
  EXPECT_THAT(map(small, 0, frame, &region), ElementsAre(106, 55, 116, 60));
}
