/*
 * Checks that the measured core form lies in the known range and that a form set by hand decides
 * the core type.
 */
#include "network/kernels/core_type.h"

#include <gtest/gtest.h>

TEST(CoreType, IsMeasuredOnceUnlessSet) {
  const int measured = kernels::DetectCoreForm();
  EXPECT_TRUE(measured >= kernels::kOutOfOrder && measured <= kernels::kCortexA55);
  kernels::SetCoreForm(kernels::kCortexA55);
  EXPECT_EQ(kernels::DetectCoreType(), 1);
  kernels::SetCoreForm(kernels::kOutOfOrder);
  EXPECT_EQ(kernels::DetectCoreType(), 0);
}
