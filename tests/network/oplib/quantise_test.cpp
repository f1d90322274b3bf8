/*
 * Checks the conversion between floats and small integers. Codes are compared for single values,
 * for groups, across threads and in the layout of four-channel blocks, mostly with a step of 1 so
 * that a code equals its value. The last tests cover the range found from the data and the
 * fixed-point helpers. Lengths such as 17, 35 and 251 are not multiples of 16, so both the grouped
 * path and the leftover elements run.
 */
#include "network/oplib/quantise.h"

#include "network/oplib/operands.h"

namespace oplib {
namespace {

using testing::ElementsAre;
using Codes = std::vector<uint8_t>;

constexpr QuantParam kPlain = {.step = 1}, kHalves = {.step = 0.5, .range_min = -10};

TEST(Quantise, RoundsAndLimitsInGroupsAndSingly) {
  // Halves go up (2.5 becomes 3), values beyond the range stop at 0 or 255, and not-a-number
  // becomes 0. Of the 35 elements, 32 fill two groups and 3 are left over.
  const std::pair<float, uint8_t> kCases[] = {{254.5, 255}, {255.7, 255}, {1e20, 255}, {-0.4, 0},
                                              {-900, 0},    {NAN, 0},     {2.5, 3},    {7.4, 7}};
  for (const auto& [value, code] : kCases) {
    Codes codes(35);
    quantize_fp32_to_u8(std::vector(35, value).data(), 35, &kPlain, codes.data());
    EXPECT_EQ(codes, Codes(35, code)) << value;
    EXPECT_EQ(saturate_round_u8(value), code);
  }
}

TEST(Quantise, GroupsAddTheHalfBeforeTheyRound) {
  // This is the float just below 0.5. Adding 0.5 in float rounds the sum to 1, so the 16 grouped
  // elements give 1, while the single one and the reference give 0.
  const std::vector values(17, 0.49999997f);
  Codes codes(17), expected(16, 1);
  expected.push_back(0);
  quantize_fp32_to_u8(values.data(), 17, &kPlain, codes.data());
  EXPECT_EQ(codes, expected);
  quantize_fp32_to_u8_ref(values.data(), 17, &kPlain, codes.data());
  EXPECT_EQ(codes, Codes(17, 0));
}

TEST(Quantise, CodesComeBackWithAnyNumberOfThreads) {
  Codes codes(251);
  // The product wraps at 256. As 7 is odd, the 251 codes are all different.
  for (size_t i = 0; i < codes.size(); ++i) codes[i] = 7 * i;
  for (int threads : {1, 3}) {
    Tensor values({251, 1, 1, 1});
    dequantize_u8_to_fp32_parallel(codes.data(), 251, &kHalves, values.data(), threads);
    EXPECT_TRUE(Holds(values, [&](int, int, int, int i) { return codes[i] / 2.0f - 10; }));
    Codes back(251);
    quantize_fp32_to_u8_parallel(values.data(), 251, &kHalves, back.data(), threads);
    EXPECT_EQ(back, codes);
  }
}

TEST(Quantise, ChannelsGoIntoBlocksOfFourAndBack) {
  constexpr int kPlane = 35;
  for (int channels : {1, 4, 7}) {
    const int blocks = (channels + 3) / 4;
    Tensor values({7, 5, channels, 2});
    Codes plain(values.size()), expected(2 * blocks * kPlane * 4, 99);
    for (int i = 0; i < std::ssize(plain); ++i) {
      const int image = i / kPlane / channels, channel = i / kPlane % channels;
      // Assigned from the right: 3 * i wraps to a byte first, and plain and values take that byte.
      // With 7 channels, pixel 2 of channel 5 in image 1 goes to ((1 * 2 + 1) * 35 + 2) * 4 + 1 =
      // 429. Lanes without a channel keep the filler 99.
      values[i] = plain[i] = expected[((image * blocks + channel / 4) * kPlane + i % kPlane) * 4 + channel % 4] = 3 * i;
    }
    Codes packed(expected.size()), quantised(expected.size()), back(plain.size());
    convert_nchw_to_nc4hw4_u8(plain.data(), 2, channels, 5, 7, 99, packed.data());
    quantize_fp32_nchw_to_u8_nc4hw4(values.data(), 2, channels, 5, 7, &kPlain, 99, quantised.data());
    nc4hw4_to_nchw_u8(expected.data(), 2, channels, 5, 7, back.data());
    EXPECT_EQ(packed, expected);
    EXPECT_EQ(quantised, expected);
    EXPECT_EQ(back, plain);
  }
}

TEST(Quantise, FindsTheRangeOfItsValues) {
  const float values[] = {5, NAN, -10, 245};
  QuantParam q;
  uint8_t codes[4];
  quantize_fp32_to_u8_auto_range(values, 4, &q, codes);
  // Not-a-number is left out of the range, so the step is (245 + 10) / 255 = 1 and zero has the
  // code 10. The value 5 then becomes 5 + 10 = 15.
  EXPECT_THAT(q, testing::FieldsAre(1, -10, 245, 10));
  EXPECT_THAT(codes, ElementsAre(15, 0, 0, 255));
}

TEST(Quantise, FixedPointNumbers) {
  const float values[] = {-5, 1e30};
  int32_t words[2];
  quantize_fp32_to_i32(values, 2, 100, words, 2);
  EXPECT_THAT(words, ElementsAre(97, INT32_MAX));
  EXPECT_THAT((Codes{clamp_to_bits_u8(300, 8), clamp_to_bits_u8(9, 3), clamp_to_bits_u8(-1, 3),
                     round_clamp_to_bits_u8(3, 2.5), round_clamp_to_bits_u8(3, NAN)}),
              ElementsAre(255, 7, 0, 3, 0));
  // Half the divisor is added before the shift, so halves go up for either sign: (5 + 1) >> 1 = 3,
  // (-5 + 1) >> 1 = -2.
  EXPECT_THAT((std::array{rounding_shift_right(5, 1), rounding_shift_right(-5, 1), rounding_shift_right(6, 2)}),
              ElementsAre(3, -2, 2));

  // The multiplier is mantissa / 2^shift: 3 * 2^29 / 2^31 = 0.75. Tiny, negative, infinite and
  // undefined multipliers become 0 with shift 0. The narrow form drops 16 bits from both numbers:
  // 24576 / 2^15 is 0.75 again.
  const struct {
    float multiplier;
    uint32_t mantissa;
    int shift;
  } kCases[] = {{0.75, 3 << 29, 31}, {3, 3 << 29, 29}, {5e-11, 0, 0}, {-1, 0, 0}, {INFINITY, 0, 0}, {NAN, 0, 0}};
  for (const auto& expected : kCases) {
    uint32_t wide;
    uint16_t narrow;
    uint8_t shift;
    float_to_fixed_q31(&wide, &shift, expected.multiplier);
    EXPECT_EQ(wide, expected.mantissa);
    EXPECT_EQ(shift, expected.shift);
    float_to_fixed_q15(&narrow, &shift, expected.multiplier);
    EXPECT_EQ(narrow, expected.mantissa >> 16);
    EXPECT_EQ(shift, std::max(expected.shift - 16, 0));
  }
}

}  // namespace
}  // namespace oplib
