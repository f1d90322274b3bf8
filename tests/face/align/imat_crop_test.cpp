/*
 * Cuts patches out of small painted images and checks both the normalised floats and the
 * transforms that come back. In the painted picture blue grows by one per column and green by one
 * per row, so the direction of the ramp in a plane tells how its patch was turned. Normalising
 * takes away offset and scale, so a ramp can't show where a patch was cut; crop_to_image is
 * checked for that. The last test also hands one transform from call to call, where it decides
 * whether the crop moves.
 */
#include "face/align/imat_crop.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/check.h"
#include "image/sdk_cv/operations.h"

namespace {

// Blue is the column, green the row, red 5; alpha is there in some formats.
struct Format {
  const char* name;
  sdk_cv::PixelFormat format;
  // Bytes per pixel, then the byte offset of each colour within the pixel.
  int size, blue, green, red;
};
constexpr Format kFormats[] = {
    {"BGR24", sdk_cv::PIX_FMT_BGR24, 3, 0, 1, 2}, {"RGB24", sdk_cv::PIX_FMT_RGB24, 3, 2, 1, 0},
    {"BGRA", sdk_cv::PIX_FMT_BGRA, 4, 0, 1, 2},   {"RGBA", sdk_cv::PIX_FMT_RGBA, 4, 2, 1, 0},
    {"ARGB", sdk_cv::PIX_FMT_ARGB, 4, 3, 2, 1},   {"ABGR", sdk_cv::PIX_FMT_ABGR, 4, 1, 2, 3}};

sdk_cv::IMat Picture(const Format& format) {
  sdk_cv::IMat image(sdk_cv::DEV_CPU, 1, 60, 80, format.format);
  for (int y = 0; y < 60; ++y)
    for (int x = 0; x < 80; ++x) {
      uint8_t* pixel = image.Data() + y * image.Steps()[1] + x * format.size;
      // Alpha has no offset in the table, so it keeps this 255 while the colours are overwritten.
      std::fill_n(pixel, format.size, 255);
      pixel[format.blue] = static_cast<uint8_t>(x);
      pixel[format.green] = static_cast<uint8_t>(y);
      pixel[format.red] = 5;
    }
  return image;
}

constexpr int kSide = 16, kPlane = kSide * kSide;

// Every plane is a ramp with the deviation that 16 whole numbers have: along the rows or along the columns.
void ExpectRamp(const float* plane, double step_x, double step_y, const std::string& name, double tolerance = 0.02) {
  // The numbers 0 to 15 have the variance 255 / 12 = 21.25, and 256 / 255 makes it the sample
  // variance of 256 pixels: a deviation of 4.619 for a step of 1. Column 1 must then hold (1 -
  // 7.5) / 4.619 = -1.407.
  const double deviation = std::hypot(step_x, step_y) * std::sqrt((256 - 1) / 12. * 256 / 255);
  for (int y : {1, 7, 14})
    for (int x : {1, 7, 14})
      EXPECT_NEAR(plane[y * kSide + x], (step_x * (x - 7.5) + step_y * (y - 7.5)) / deviation, tolerance)
          << name << " " << x << " " << y;
}

}  // namespace

TEST(ImatCrop, CutsTheSameFromEveryFormat) {
  int served = 0;
  for (const Format& format : kFormats) {
    const sdk_cv::IMat image = Picture(format);
    imgbase::CropTransformPair pairs[2];
    for (cv_pixel_format patch : {CV_PIX_FMT_BGR888, CV_PIX_FMT_RGB888}) {
      const auto target = patch == CV_PIX_FMT_BGR888 ? sdk_cv::PIX_FMT_BGR24 : sdk_cv::PIX_FMT_RGB24;
      if (format.format != target && !sdk_cv::CanConvert(format.format, target)) continue;
      ++served;
      // Half of each side is added at each edge: the first box becomes 16 x 12 from x = 10. The
      // second becomes 12 x 16 around (48, 28), and its square of 16 reaches from 40 to 56; turned
      // by 90 degrees, its upper left patch pixel comes from the right edge, 56.
      const auto turned =
          FastCropFacesByAngle(image, {{14, 15, 22, 21}, {45, 24, 51, 32}}, {0, 90}, kSide, kSide, patch, pairs, 0.5f);
      ExpectRamp(turned.get(), 1, 0, format.name);
      ExpectRamp(turned.get() + kPlane, 0, 1, format.name);
      ExpectRamp(turned.get() + 3 * kPlane, 0, -1, format.name);
      ExpectRamp(turned.get() + 4 * kPlane, 1, 0, format.name);
      // A plane without any deviation must come out as zeros, not as the result of a division by
      // zero.
      EXPECT_EQ(turned[2 * kPlane], 0);  // red is the same everywhere
      EXPECT_NEAR(pairs[0].crop_to_image[2], 10, 1e-3);
      EXPECT_NEAR(pairs[1].crop_to_image[2], 56, 1e-3);
    }
    if (!sdk_cv::CanConvert(format.format, sdk_cv::PIX_FMT_GRAY8)) continue;
    const auto gray = FastCropFacesByAngle(image, {{10, 10, 26, 26}}, {0}, kSide, kSide, CV_PIX_FMT_GRAY8, pairs, 0);
    ExpectRamp(gray.get(), 0.114, 0.587, format.name, 0.3);  // by the weights of blue and green, in whole numbers
  }
  // Unsupported conversions are skipped above, so this keeps the test from passing with hardly any
  // of the 12 combinations tried.
  EXPECT_GE(served, 10);
}

TEST(ImatCrop, OutsideOfTheImageLiesMidGray) {
  for (const Format& format : kFormats) {
    if (!sdk_cv::CanConvert(format.format, sdk_cv::PIX_FMT_BGR24)) continue;
    sdk_cv::IMat image = Picture(format);
    // With a border of any other value the planes would no longer be constant, and the zeros
    // expected below would not come out.
    std::fill_n(image.Data(), 60 * image.Steps()[1], 127);
    imgbase::CropTransformPair pair;
    const auto patch = FastCropFacesByAngle(image, {{-8, -8, 8, 8}}, {0}, kSide, kSide, CV_PIX_FMT_BGR888, &pair, 0);
    for (int i = 0; i < 3 * kPlane; ++i) ASSERT_EQ(patch[i], 0) << format.name << i;
  }
}

TEST(ImatCrop, TurnsAndFollows) {
  const sdk_cv::IMat image = Picture(kFormats[0]);
  imgbase::CropTransformPair pair;
  // A quarter turn clockwise: the lower left corner comes to the upper left. One pixel lies outside of the patch.
  const auto quarter =
      FastCropFacesByOrientation(image, {{10, 10, 26, 26}}, kSide, kSide, CV_PIX_FMT_BGR888, &pair, 90, 0);
  ExpectRamp(quarter.get(), 0, 1, "blue");
  ExpectRamp(quarter.get() + kPlane, -1, 0, "green");

  // Two boxes of 8 x 4 and 16 x 8 pixels, to which their margins add as much.
  imgbase::CropTransformPair two[2];
  FastCropFacesByOrientation(image, {{10, 10, 18, 14}, {30, 20, 46, 28}}, 16, 8, CV_PIX_FMT_BGR888, two, 90, 0.5f);
  // The first box grows to x 6 to 22 and y 8 to 16. Its 16 columns fill 8 patch rows, 2 pixels
  // each, and its 8 rows fill 16 patch columns, half a pixel each, starting from the bottom at 16.
  const float expected[2][6] = {{0, 2, 6, -0.5f, 0, 16}, {0, 4, 22, -1, 0, 32}};  // x of the image grows downwards
  for (int i : {0, 1})
    for (int k = 0; k < 6; ++k) EXPECT_NEAR(two[i].crop_to_image[k], expected[i][k], 1e-4) << i << k;

  const std::vector<imgbase::Point_<float>> mean = {{0, 0}, {16, 0}, {16, 16}, {0, 16}};
  const std::vector<std::vector<Point3f>> leaning = {{{20, 9, 0}, {36, 9, 0}, {36, 25, 0}, {20, 25, 0}},
                                                     {{40, 20, 0}, {54, 22, 0}, {50, 40, 0}, {38, 36, 0}}};
  FastCropFacesByLandmarks(image, leaning, mean, kSide, kSide, CV_PIX_FMT_BGR888, two, false, 0);
  std::vector<imgbase::Point_<float>> corners;
  imgbase::TransformPoints(two[1].crop_to_image, mean, corners);
  // The second face is no parallelogram (40 + 50 differs from 54 + 38), so an affine map could not
  // meet all four corners this closely.
  for (int i = 0; i < 4; ++i) EXPECT_NEAR(corners[i].x, leaning[1][i].x, 1e-2) << i;

  for (bool similarity : {true, false}) {
    imgbase::CropTransformPair followed;
    // The transform is carried through the three steps. A shift of 0.5 is below a tenth of the
    // diagonal, 2.26 pixels, so the crop stays at 20; a shift of 5 is above it and moves the crop
    // to 25.
    for (const auto& [moved, left] : {std::pair{20.f, 20.f}, {20.5f, 20.f}, {25.f, 25.f}}) {
      const std::vector<Point3f> face = {{moved, 9, 0}, {moved + 16, 9, 0}, {moved + 16, 25, 0}, {moved, 25, 0}};
      const auto patch =
          FastCropFacesByLandmarks(image, {face}, mean, kSide, kSide, CV_PIX_FMT_BGR888, &followed, similarity, 0.1f);
      EXPECT_NEAR(followed.crop_to_image[2], left, 1e-3);
      ExpectRamp(patch.get(), 1, 0, "blue");
    }
  }

  // Formats are refused even when there are no faces to cut.
  EXPECT_THROW(FastCropFacesByAngle(image, {}, {}, kSide, kSide, CV_PIX_FMT_NV21, &pair, 0), base::ImageError);
  const sdk_cv::IMat other(sdk_cv::DEV_CPU, 1, 8, 8, sdk_cv::PIX_FMT_NV21);
  EXPECT_THROW(FastCropFacesByAngle(other, {}, {}, kSide, kSide, CV_PIX_FMT_GRAY8, &pair, 0), base::ImageError);
}
