#include "sdk_model/shadow_blob.h"

#include <gtest/gtest.h>

#include "base/errors.h"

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
      EXPECT_EQ(error.code, -1);
    }
  }
  EXPECT_EQ(ShadowBlob({0, 1 << 20, 1 << 20, 1}).count, 0u);
}
