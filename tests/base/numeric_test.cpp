/*
 * Checks conversions that stop at the limits of the target type instead of overflowing. NaN
 * becomes 0.
 */
#include "base/numeric.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

TEST(Numeric, FloatToIntegerSaturates) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  const struct {
    // Saturate cuts towards zero, RoundSaturate takes halves away from zero: -2.5 gives -2 and -3.
    // 2147483520 is the largest float below 2^31 and must pass unchanged.
    float value;
    int32_t truncated;
    uint8_t byte;
    int32_t rounded;
  } cases[] = {{2.5f, 2, 2, 3},
               {-2.5f, -2, 0, -3},
               {300.7f, 300, 255, 301},
               {NAN, 0, 0, 0},
               {kInfinity, INT32_MAX, 255, INT32_MAX},
               {-kInfinity, INT32_MIN, 0, INT32_MIN},
               {2147483648.f, INT32_MAX, 255, INT32_MAX},
               {-2147483648.f, INT32_MIN, 0, INT32_MIN},
               {2147483520.f, 2147483520, 255, 2147483520}};
  for (const auto& row : cases) {
    EXPECT_EQ(base::Saturate<int32_t>(row.value), row.truncated) << row.value;
    EXPECT_EQ(base::Saturate<uint8_t>(row.value), row.byte) << row.value;
    EXPECT_EQ(base::RoundSaturate<int32_t>(row.value), row.rounded) << row.value;
  }
  EXPECT_EQ(base::Saturate<int64_t>(1e30), INT64_MAX);
  // This is 2^64, one more than fits.
  EXPECT_EQ(base::Saturate<uint64_t>(1.8446744073709552e19), UINT64_MAX);
}

TEST(Numeric, IntegerToIntegerSaturates) {
  EXPECT_EQ(base::Saturate<int32_t>(int64_t{1} << 40), INT32_MAX);
  EXPECT_EQ(base::Saturate<uint8_t>(-1), 0);
  // Read as signed this would be -1.
  EXPECT_EQ(base::Saturate<int32_t>(UINT32_MAX), INT32_MAX);
  EXPECT_EQ(base::Saturate<uint8_t>(77u), 77);
}
