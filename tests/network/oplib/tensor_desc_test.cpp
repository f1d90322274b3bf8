/*
 * Checks how a tensor descriptor derives its strides and sizes from its dimensions, and its
 * quantisation from a range, a step or a zero point. The shape setters must report a bad shape and
 * leave the descriptor as it was.
 */
#include "network/oplib/operands.h"

namespace oplib {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::FloatEq;

TEST(TensorDesc, CountsItsElementsPlainAndPadded) {
  TensorDesc desc = Desc({5, 3, 6, 2});
  // Unused dimensions are 1. Padding rounds the 6 channels up to 8, so 5 * 3 * 8 * 2 = 240
  // elements.
  EXPECT_THAT(desc.dims, ElementsAre(5, 3, 6, 2, 1, 1));
  EXPECT_THAT(desc.strides, ElementsAre(1, 5, 15, 90, 90, 90));
  EXPECT_THAT((std::array{desc.count, desc.byte_size, desc.padded_count, desc.padded_byte_size}),
              ElementsAre(180, 720, 240, 960));
  tensor_desc_init_2d(&desc, kFloat16, 5, 3);
  EXPECT_EQ(desc.padded_byte_size, 30u);
  EXPECT_EQ(Desc({5, 3, 6, 2}, 7).byte_size, 0u);
}

TEST(TensorDesc, SizesDoNotWrap) {
  // The product is 2^64, which would wrap to 0 in 64 bits. A zero dimension still gives 0, even
  // after factors that overflow.
  EXPECT_EQ(Desc({1 << 16, 1 << 16, 1 << 16, 1 << 16}).byte_size, kSizeLimit);
  EXPECT_EQ(Desc({1, 1, -1, 1}).padded_count, kSizeLimit);
  EXPECT_EQ(Desc({1 << 30, 1 << 30, 1 << 30, 0}).count, 0u);
}

TEST(TensorDesc, ARefusedShapeChangesNothing) {
  // A plane of 4 by 4 takes 16 elements: a stride of 15 would make planes overlap, and 20 only
  // leaves a gap. The gaps count: 3 * 20 * 4 = 240 bytes.
  const uint64_t dims[] = {4, 4, 3}, overlapping[] = {1, 4, 15}, loose[] = {1, 4, 20};
  const TensorDesc before = Desc({1, 2, 3, 4});
  TensorDesc desc = before;
  EXPECT_EQ(tensor_desc_set_nd_strided(kFloat32, 3, dims, overlapping, &desc), kInvalidArguments);
  EXPECT_EQ(tensor_desc_set_nd(kFloat32, 0, dims, &desc), kMismatchedDimensions);
  EXPECT_EQ(tensor_desc_set_nd(kFloat32, 7, dims, &desc), kMismatchedDimensions);
  EXPECT_EQ(tensor_desc_set_nd(kFloat32, 3, nullptr, &desc), kNullPointer);
  tensor_desc_set_layout(&desc, kChannelsInFours);
  EXPECT_TRUE(tensor_desc_equal(&desc, &before));
  EXPECT_EQ(tensor_desc_set_nd_strided(kFloat32, 3, dims, loose, &desc), kSuccess);
  EXPECT_EQ(desc.byte_size, 240u);
  EXPECT_FALSE(tensor_desc_equal(&desc, &before));
}

TEST(TensorDesc, QuantisationFollowsFromARange) {
  // With adjust, the range is first widened to include 0 and given a span of at least 0.0001. For
  // -0.5 to 1.5 the zero point 63.75 becomes 64; the step is then the larger of 0.5 / 64 and 1.5 /
  // 191, and the lower end moves to -64 steps.
  const struct {
    bool adjust;
    float low, high;
    QuantParam expected;
  } kCases[] = {
      {false, -10, 245, {1, -10, 245, 10}},
      {false, -0.5, 1.5, {2 / 255.0, -0.5, 1.5, 64}},
      {true, 2, 5, {5 / 255.0, 0, 5, 0}},
      {true, -3, -1, {3 / 255.0, -3, 0, 255}},
      {true, 0, 0, {0.0001 / 255, 0, 0, 0}},
      {true, 1, -1, {0.0001 / 255, 0, 0, 0}},
      {true, -1, 1, {1 / 127.0, -1, 128 / 127.0, 127}},
      {true, -0.5, 1.5, {1.5 / 191, -96 / 191.0, 1.5, 64}},
  };
  TensorDesc desc;
  for (const auto& [adjust, low, high, q] : kCases)
    EXPECT_THAT(tensor_desc_set_quant_range(&desc, adjust, low, high)->quant,
                FieldsAre(FloatEq(q.step), FloatEq(q.range_min), FloatEq(q.range_max), q.zero_point))
        << low << " to " << high;
  EXPECT_THAT(tensor_desc_set_quant_step(&desc, 128, 0.5)->quant, FieldsAre(0.5, -64, 63.5, 128));
  quant_param_from_step_min(&desc.quant, 2, -7);
  // The upper end is -7 + 255 * 2 = 503, and the zero point 3.5 becomes 3.
  EXPECT_THAT(desc.quant, FieldsAre(2, -7, 503, 3));
  quant_param_from_zero_step(5, &desc.quant, 2);
  EXPECT_THAT(desc.quant, FieldsAre(2, -10, 500, 5));
}

}  // namespace
}  // namespace oplib
