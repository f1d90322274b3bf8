/*
 * Checks the conversion between 32-bit and 16-bit floats for single values at the edges and for
 * arrays of several lengths.
 */
#include "base/half.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

TEST(Half, RoundsAsTheStandardSays) {
  const struct {
    float value;
    // 65520 lies halfway between 65504 and 65536 and goes to infinity; 1 + 3 * 2^-11 goes up to
    // the even 0x3c02.
    uint16_t half;
  } cases[] = {{65504.f, 0x7bff}, {65520.f, 0x7c00},      {0x1p-24f, 0x0001},         {0x1p-26f, 0x0000},
               {-0.f, 0x8000},    {1 + 0x1p-11f, 0x3c00}, {1 + 3 * 0x1p-11f, 0x3c02}, {-INFINITY, 0xfc00}};
  for (const auto& row : cases) {
    uint16_t half = 0;
    convert_fp32_to_fp16(&row.value, &half, 1);
    EXPECT_EQ(half, row.half) << row.value;
  }
  const float nan = NAN;
  uint16_t half = 0;
  convert_fp32_to_fp16(&nan, &half, 1);
  // Sign and payload of a NaN are left open.
  EXPECT_EQ(half & 0x7e00, 0x7e00);
}

TEST(Half, EveryCountIsExact) {
  for (size_t count : {0, 1, 7, 8, 9, 16, 19}) {
    std::vector<float> in(count), back(count + 1, 99.f);
    // The extra element shows writes past the end.
    std::vector<uint16_t> halves(count + 1, 0xabcd);
    for (size_t i = 0; i < count; ++i) in[i] = 0.25f * static_cast<float>(i) - 1;
    convert_fp32_to_fp16(in.data(), halves.data(), count);
    convert_fp16_to_fp32(halves.data(), back.data(), count);
    EXPECT_EQ(halves[count], 0xabcd);
    EXPECT_EQ(back[count], 99.f);
    back.pop_back();
    EXPECT_EQ(back, in);
  }
}
