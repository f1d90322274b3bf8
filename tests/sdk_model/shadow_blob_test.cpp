#include "sdk_model/shadow_blob.h"

#include <gtest/gtest.h>

#include "base/errors.h"
#include "cv_face.h"
#include "image/sdk_cv/imat.h"

using protector::ShadowBlob;

TEST(ShadowBlob, OwnsZerosOrViewsMemory) {
  ShadowBlob own({2, 3, 4, 5});
  EXPECT_EQ(own.count, 120u);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(own.data.get()) % 64, 0u);
  const protector::ShadowBlob_<float> copy(own);
  own = ShadowBlob();
  for (uint32_t i = 0; i < copy.count; ++i) EXPECT_EQ(copy[i], 0);

  float values[6] = {};
  EXPECT_EQ(ShadowBlob(values, 1, 6, 1, 1).data.get(), reinterpret_cast<uint8_t*>(values));
}

TEST(ShadowBlob, RefusesImpossibleShapes) {
  for (const ShadowBlob::shape_t& shape : {ShadowBlob::shape_t{1, -1, 2, 2}, {1, 1 << 15, 1 << 14, 1}, {-1, 0, 1, 1}}) {
    try {
      ShadowBlob blob(nullptr, shape);
      ADD_FAILURE() << shape[1];
    } catch (const kvsdk::core::CV_Common_Exception& error) {
      EXPECT_EQ(error.code, CV_E_INVALID_ARGUMENT);
    }
  }
  EXPECT_EQ(ShadowBlob({0, 1 << 20, 1 << 20, 1}).count, 0u);
}

TEST(ShadowBlob, ViewsAMatrix) {
  std::vector<float> memory(3 * 4 * 5);
  const struct {
    sdk_cv::PixelFormat format;
    sdk_cv::DataLayout layout;
    ShadowBlob::shape_t shape;
  } cases[] = {{sdk_cv::PIX_FMT_BGR24, sdk_cv::NHWC, {1, 3, 4, 5}},
               {sdk_cv::PIX_FMT_BGRPF, sdk_cv::NCHW, {1, 3, 4, 5}},
               {sdk_cv::PIX_FMT_GRAY8, sdk_cv::NCHW, {1, 1, 4, 5}}};
  for (const auto& row : cases) {
    sdk_cv::IMat mat(sdk_cv::DEV_CPU, 1, 4, 5, row.format, memory.data());
    const ShadowBlob blob(mat);
    EXPECT_EQ(blob.layout, row.layout) << row.format;
    EXPECT_EQ(blob.shape, row.shape) << row.format;
    EXPECT_EQ(blob.element_type, mat.ElemType()) << row.format;
    EXPECT_EQ(blob.data.get(), mat.Data()) << row.format;
  }
  sdk_cv::IMat tensor(sdk_cv::DEV_CPU, {1, 4, 5, 3}, sdk_cv::ELEMENT_TYPE_FLOAT, memory.data());
  EXPECT_EQ(ShadowBlob(tensor).shape, (ShadowBlob::shape_t{1, 4, 5, 3}));
  EXPECT_EQ(ShadowBlob(tensor, {}, sdk_cv::NHWC).shape, (ShadowBlob::shape_t{1, 3, 4, 5}));
}
