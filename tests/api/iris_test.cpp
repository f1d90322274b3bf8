#include "api/iris.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "api/stage_package.h"
#include "image/cimage/test_image.h"

namespace {

// Points for each eye, always at the same places of the crop of 16 x 16 pixels.
cv_result_t CreateFixedIris(const std::vector<float>& places) {
  const std::string count = std::to_string(places.size());
  const protector::Bytes bytes = StagePackage(
      "align", "input data 2 1 16 16\nfc points data out=" + count + " w=const:0 b=places\noutput points\n", "{}",
      {{"places", places}});
  return CreateIris({bytes.data(), bytes.data() + bytes.size()});
}

// The left eye lies in a square of 50 pixels around (100, 100), the right one around (160, 100). The brows can make the
// squares larger.
void OpenEyes(StageFace& face, float brows = 80) {
  face.points[74] = {100, 100, 0};
  face.points[77] = {160, 100, 0};
  face.points[55].x = 120;
  face.points[58].x = 140;
  face.points[35].y = face.points[40].y = brows;
}

const TestImage kFrame(CV_PIX_FMT_GRAY8, 300, 200, Bytes(300 * 200, 9), 300);

}  // namespace

TEST(Iris, HasToBeCreatedFirst) {
  StageFace face;
  OpenEyes(face);
  float marker, *output = &marker;
  EXPECT_EQ(kv_iris_process(nullptr, &kFrame, &output, &face.record, 0), CV_OK);
  EXPECT_EQ(output, &marker);
  EXPECT_EQ(kv_iris_process(nullptr, &kFrame, &output, &face.record, 1), CV_E_INVALID_HANDLE);
  EXPECT_EQ(output, nullptr);
  EXPECT_EQ(kv_iris_process(nullptr, &kFrame, nullptr, &face.record, 1), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(kv_iris_process(nullptr, &kFrame, &output, nullptr, 1), CV_E_INVALID_ARGUMENT);
  kv_iris_destroy();
  kv_iris_destroy();
}

TEST(Iris, WorksWithAPackage) {
  ASSERT_EQ(CreateFixedIris({1, 2, 3, 4}), CV_OK);
  ASSERT_EQ(CreateFixedIris({4, 8, 8, 4, 0, 0, 0, 0, 0, 0}), CV_OK);  // takes the place of the first
  EXPECT_EQ(CreateIris({}), CV_E_INVALID_ARGUMENT);                   // changes nothing
  StageFace good, high_brows, closed, few(105);
  OpenEyes(good);
  OpenEyes(high_brows, 20);
  OpenEyes(few);
  const cv_face_result_t faces[] = {good.record, few.record, closed.record, {}, high_brows.record};
  float* outputs[5];
  ASSERT_EQ(kv_iris_process(nullptr, &kFrame, outputs, faces, 5), CV_OK);
  for (int i : {1, 2, 3}) EXPECT_EQ(outputs[i], nullptr) << i;
  for (int i : {0, 4}) {
    ASSERT_NE(outputs[i], nullptr) << i;
    // The crop of the second eye is mirrored.
    const float quarter = i == 0 ? 12.5f : 20;
    const float expected[] = {100 - quarter, 100, 0, 100, 100 - quarter, 0,
                              160 + quarter, 100, 0, 160, 100 - quarter, 0};
    for (int j = 0; j < 12; ++j) EXPECT_NEAR(outputs[i][j / 6 * 15 + j % 6], expected[j], 1e-3) << j;
    std::free(outputs[i]);
  }

  cv_image_t other = kFrame;
  other.pixel_format = CV_PIX_FMT_NV21;
  for (const cv_image_t* image : {static_cast<const cv_image_t*>(nullptr), static_cast<const cv_image_t*>(&other)}) {
    float marker;
    outputs[0] = &marker;
    EXPECT_EQ(kv_iris_process(nullptr, image, outputs, faces, 1), CV_OK);
    EXPECT_EQ(outputs[0], nullptr);
  }
  ASSERT_EQ(CreateFixedIris({4, 8, 8, 4}), CV_OK);
  EXPECT_EQ(kv_iris_process(nullptr, &kFrame, outputs, faces, 1), CV_OK);
  EXPECT_EQ(outputs[0], nullptr) << "there would be less than 30 floats";
  kv_iris_destroy();
  EXPECT_EQ(kv_iris_process(nullptr, &kFrame, outputs, faces, 1), CV_E_INVALID_HANDLE);
}
