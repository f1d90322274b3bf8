#include "face/common/outputs.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "base/errors.h"
#include "cv_face.h"

TEST(Outputs, FloatsRefusesShortBlobs) {
  float values[6]{};
  EXPECT_EQ(kvsdk::Floats(protector::ShadowBlob(values, 1, 2, 3, 1), 6), values);
  const protector::ShadowBlob refused[] = {{}, {values, 1, 2, 3, 1}, {values, 1, 7, 1, 1, sdk_cv::ELEMENT_TYPE_UINT8}};
  for (const auto& blob : refused) {
    try {
      kvsdk::Floats(blob, 7);
      ADD_FAILURE() << blob.count;
    } catch (const kvsdk::core::CV_Common_Exception& error) {
      EXPECT_EQ(error.code, CV_E_OPERATION_FAILED);
    }
  }
}

TEST(Outputs, BestClass) {
  const struct {
    std::vector<float> scores;
    int index;
    float probability;
  } cases[] = {{{}, 0, 0}, {{3}, 0, 1}, {{0, 2, 2, -1000}, 1, 0.468311f}, {{1000, 0}, 0, 1}};
  for (const auto& row : cases) {
    const auto [index, probability] = kvsdk::BestClass(row.scores);
    EXPECT_EQ(index, row.index);
    EXPECT_NEAR(probability, row.probability, 1e-6);
  }
  EXPECT_FALSE(kvsdk::BestClass(std::vector<float>{1, NAN}).probability > 0);
}

TEST(Outputs, EachFaceHasItsShare) {
  float values[] = {1, 2, 3, 4, 5, 6};
  const kvsdk::FaceOutput faces(protector::ShadowBlob(values, 2, 3, 1, 1), 2, 3);
  EXPECT_EQ(faces[0].size(), 3u);
  EXPECT_EQ(faces[1][0], 4);
}

TEST(Outputs, TheThresholdOfAScoreBecomesFourFifths) {
  const struct {
    float score, threshold, expected;
  } cases[] = {{0.25f, 0.5f, 0.4f}, {0.5f, 0.5f, 0.8f}, {0.75f, 0.5f, 0.9f}, {0.3f, 0.8f, 0.3f}};
  for (const auto& [score, threshold, expected] : cases)
    EXPECT_FLOAT_EQ(kvsdk::RemapScoreAtThreshold(score, threshold), expected) << score;
}
