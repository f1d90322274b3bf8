#include "face/align/crop.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/check.h"

TEST(Planes, AGrayImageBecomesNormalisedFloats) {
  uint8_t bytes[] = {0, 2, 99, 4, 6, 99};  // rows of two with a gap; mean 3, sample deviation 2.582
  std::vector<float> values(6, 7), copy(6, 8);
  const imgbase::CImageRef<uint8_t> gray(bytes, 2, 2, 3);
  imgbase::CImageRef<float> floats(values.data(), 2, 3), flat(values.data(), 2, 1);
  EXPECT_THROW(ConvertU8ImageToNormalizedF32(gray, flat), base::ImageError);
  ConvertU8ImageToNormalizedF32(gray, floats);
  CopyF32Plane(values.data(), copy.data(), 5, 1);
  const float expected[] = {-1.1619f, -0.3873f, 0.3873f, 1.1619f, 7, 8};
  for (int i = 0; i < 6; ++i) EXPECT_NEAR(copy[i], expected[i], 1e-4) << i;
}

TEST(Crops, AreWidenedByTheirOwnSides) {
  const imgbase::FaceBox box = Widen({10, 20, 17, 31}, 0.25f);  // by 1.75 and 2.75; the edges are cut to whole pixels
  EXPECT_EQ(box.left, 8);
  EXPECT_EQ(box.top, 17);
  EXPECT_EQ(box.width, 10);
  EXPECT_EQ(box.height, 16);
}

TEST(Crops, FitAllPointsOfTheMeanPose) {
  // A square whose upper side has slid to the right and the lower one to the left: turned back by 0.8 / 8.16.
  const std::vector<Point3f> landmarks = {{1.2f, 1, 0}, {-0.8f, 1, 0}, {-1.2f, -1, 0}, {0.8f, -1, 0}, {99, 99, 0}};
  const imgbase::CropTransformPair crop = EstimateSimilarityToMeanPose(landmarks, {{1, 1}, {-1, 1}, {-1, -1}, {1, -1}});
  EXPECT_NEAR(crop.image_to_crop[0], 8 / 8.16, 1e-5);
  EXPECT_NEAR(std::abs(crop.image_to_crop[1]), 0.8 / 8.16, 1e-5);
  EXPECT_NEAR(crop.image_to_crop[2], 0, 1e-5);
}

TEST(Crops, StayWhileTheirCornersHardlyMove) {
  imgbase::CropTransformPair moved;
  moved.crop_to_image[0] = 1.1f;  // the lower right corner by 10 pixels, on a diagonal of 100.5
  for (const auto& [threshold, expected] : {std::pair{0.11f, 1.f}, {0.09f, 1.1f}}) {
    imgbase::CropTransformPair crop;
    UpdateTransformIfMoved(crop, moved, 100, 10, threshold);
    EXPECT_EQ(crop.crop_to_image[0], expected);
  }
}

TEST(Crops, OfOddWidthHaveTheirCentreOnAWholePixel) {
  const imgbase::CropTransformPair crop = TurnedSquare({20, 30}, 5, 90, 5, {1, 2});
  EXPECT_NEAR(crop.crop_to_image[0] * 3 + crop.crop_to_image[1] * 4 + crop.crop_to_image[2], 20, 1e-4);
  EXPECT_NEAR(crop.crop_to_image[3] * 3 + crop.crop_to_image[4] * 4 + crop.crop_to_image[5], 30, 1e-4);
}
