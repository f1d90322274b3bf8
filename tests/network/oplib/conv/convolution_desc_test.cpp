/*
 * Tests the descriptor of a convolution without running one: what its setters store, which output
 * shapes follow from it, and which combinations are refused. Inferring a shape and checking
 * operands are separate steps with separate rules, so some cases get a shape from the first and
 * still fail the second. Shapes are written width, height, channels, images.
 */
#include "network/oplib/conv/convolution.h"
#include "network/oplib/operands.h"

namespace oplib {
namespace {

struct Settings {
  uint64_t pad = 0, stride = 1, dilation = 1, groups = 1;
  // Dilated is the default because a dilation above 1 is refused in the undilated mode.
  uint32_t mode = kDilated;
};

ConvolutionDesc DescOf(const Settings& s) {
  ConvolutionDesc desc;
  convolution_set_param_2d_dilated(&desc, s.pad, s.pad, s.stride, s.stride, s.dilation, s.dilation, s.groups, s.mode);
  return desc;
}

TEST(ConvolutionDesc, KeepsItsSettings) {
  ConvolutionDesc desc, copy;
  std::array<uint64_t, 7> v = {};
  uint32_t mode = 9;
  uint8_t flag = 0;
  const auto get = [&](const ConvolutionDesc& from) {
    return convolution_get_param_2d_flag(&from, &v[0], &v[1], &v[2], &v[3], &v[4], &v[5], &v[6], &flag, &mode);
  };
  // A descriptor that was never set can be neither read nor copied.
  EXPECT_EQ(get(desc), kInvalidArguments);
  EXPECT_EQ(convolution_copy_param(&desc, &copy), kInvalidArguments);

  convolution_set_param_2d_dilated(&desc, 0, 0, 1, 1, 5, 6, 1, 0);
  // This setter takes no dilations, so the 5 and 6 from the call before must survive it.
  convolution_set_param_2d_flag(&desc, 1, 2, 3, 4, 7, kDilated, 8);
  EXPECT_EQ(get(desc), kSuccess);
  EXPECT_THAT(v, testing::ElementsAre(1, 2, 3, 4, 5, 6, 7));
  // The calls take the height first, but the descriptor stores the width first: pad[0] is the 2.
  EXPECT_TRUE(mode == kDilated && flag == 8 && desc.pad[0] == 2);

  v = {};
  EXPECT_TRUE(convolution_copy_param(&desc, &copy) == kSuccess && get(copy) == kSuccess);
  EXPECT_THAT(v, testing::ElementsAre(1, 2, 3, 4, 5, 6, 7));
  // The copy reports flag 0 although its source has 8.
  EXPECT_EQ(flag, 0);
}

TEST(ConvolutionDesc, ShapesAndChecks) {
  // The first case gives (224 + 2 - 3) / 2 + 1 = 112. In the second, a dilation of 2 widens the
  // filter to 5 but leaves its height of 1. Near the end, a filter widened to 7 exceeds the input
  // of 5, yet -2 / 4 + 1 would be 1 with truncating division; and twice a pad of 2^63 wraps to 0
  // in 64 bits. Both must be refused before such arithmetic yields a plausible side.
  const struct {
    Settings settings;
    Shape input, filter, output;
    OpStatus check;
  } kCases[] = {
      {{.pad = 1, .stride = 2}, {224, 100, 3, 2}, {3, 3, 3, 8}, {112, 50, 8, 2}, kSuccess},
      {{.pad = 2, .stride = 2, .dilation = 2}, {224, 224, 3, 1}, {3, 1, 3, 8}, {112, 114, 8, 1}, kSuccess},
      {{.groups = 2}, {5, 5, 6, 1}, {5, 5, 3, 4}, {1, 1, 4, 1}, kSuccess},
      {{.groups = 2}, {5, 5, 6, 1}, {5, 5, 3, 5}, {1, 1, 5, 1}, kInvalidArguments},
      {{.stride = 0}, {5, 5, 1, 1}, {3, 3, 1, 1}, {1, 1, 1, 1}, kInvalidArguments},
      {{.groups = 0}, {5, 5, 0, 1}, {3, 3, 1, 1}, {3, 3, 1, 1}, kInvalidArguments},
      {{.dilation = 2, .mode = kUndilated}, {5, 5, 1, 1}, {3, 3, 1, 1}, {1, 1, 1, 1}, kInvalidArguments},
      {{.mode = 3}, {5, 5, 1, 1}, {3, 3, 1, 1}, {3, 3, 1, 1}, kInvalidArguments},
      {{}, {5, 5, 2, 1}, {3, 3, 1, 1}, kRefused, kInvalidArguments},
      {{}, {5, 5, 1, 1}, {7, 7, 1, 1}, kRefused, kInvalidArguments},
      {{.stride = 4, .dilation = 3}, {5, 5, 1, 1}, {3, 3, 1, 1}, kRefused, kInvalidArguments},
      {{.pad = uint64_t{1} << 63}, {5, 5, 1, 1}, {3, 3, 1, 1}, kRefused, kInvalidArguments},
  };
  for (const auto& [settings, input, filter, output, check] : kCases) {
    const ConvolutionDesc desc = DescOf(settings);
    EXPECT_EQ(Infer(convolution_infer_shape, &desc, Described(input), Described(filter)), output);
    // The output is passed as 1 x 1 even where 112 x 50 was inferred: the check compares its
    // channels and images, not its sides.
    EXPECT_EQ(convolution_check(&desc, Described(input), Described(filter), Described({1, 1, filter[3], input[3]})),
              check)
        << testing::PrintToString(output);
  }

  const ConvolutionDesc desc = DescOf({.groups = 2});
  const Described input({5, 4, 6, 1}), filter({3, 3, 3, 4});
  // Here the filter's 4 counts the outputs of one group, so two groups give 8. The plain check
  // below wants 4 in all, and refuses 8.
  EXPECT_EQ(Infer(convolution_infer_shape_grouped, &desc, input, filter), (Shape{3, 2, 8, 1}));
  EXPECT_EQ(convolution_check(&desc, input, filter, Described({3, 2, 4, 1}, kFloat16)), kInvalidArguments);
  EXPECT_EQ(convolution_check(&desc, input, filter, Described({3, 2, 4, 2})), kInvalidArguments);
  EXPECT_EQ(convolution_check(&desc, input, filter, Described({3, 2, 8, 1})), kInvalidArguments);
}

TEST(ConvolutionDesc, ShapesAndChecksOfDeconvolution) {
  const Described input({7, 5, 6, 2}), filter({4, 4, 8, 3}), output({14, 10, 8, 2});
  const ConvolutionDesc desc = DescOf({.pad = 1, .stride = 2, .groups = 2});
  // (7 - 1) * 2 + 4 - 2 * 1 = 14 wide and (5 - 1) * 2 + 4 - 2 = 10 high. The filter names 3 input
  // channels for each of the 2 groups.
  EXPECT_EQ(Infer(deconvolution_infer_shape_nopad, &desc, input, filter), (Shape{14, 10, 8, 2}));
  // The first of the two extra sizes is added to the height.
  EXPECT_EQ(Infer(deconvolution_infer_shape, &desc, input, filter, 1, 0), (Shape{14, 11, 8, 2}));
  EXPECT_EQ(deconvolution_check(&desc, input, filter, output), kSuccess);

  // A pad of 4 leaves a height of 4 + 4 - 8 = 0; the other two give sides beyond 32 bits.
  for (const Settings& settings : {Settings{.pad = 4}, {.stride = 1 << 30}, {.dilation = uint64_t{1} << 32}}) {
    const ConvolutionDesc refused = DescOf(settings);
    EXPECT_EQ(Infer(deconvolution_infer_shape_nopad, &refused, input, filter), kRefused);
  }
  for (const Settings& settings : {Settings{.groups = 1}, {.groups = 0}, {.stride = 0, .groups = 2}}) {
    const ConvolutionDesc refused = DescOf(settings);
    EXPECT_EQ(deconvolution_check(&refused, input, filter, output), kInvalidArguments);
  }
}

}  // namespace
}  // namespace oplib
