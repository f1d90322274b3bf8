/*
 * Checks the stereo cost volume: its output shape and refusals first, then its values against a
 * direct computation in whole numbers. View turns one image into gray or slope values and measures
 * how far a value lies from a pixel's surroundings. PixelCost uses two Views to compare a pixel
 * with its partner at one disparity, and the last test adds such costs over three by three output
 * places. The images are read with their channels interleaved.
 */
#include "network/oplib/stereo.h"

#include "network/oplib/forward.h"

namespace oplib {
namespace {

TEST(BTCostVolume, ShapesAndChecks) {
  const TensorDesc input = Desc({9, 5, 3, 2});
  BTCostVolumeDesc desc;
  EXPECT_EQ(btcostvolume_set_param(&desc, 0, 64, 2, 2, 0, 3), kInvalidArguments);
  // Sizes are rounded up: width 9 in steps of 2 gives 5, and height 5 in steps of 3 gives 2. The
  // disparities take the place of the channels. A horizontal step of 0 yields an empty width, but
  // a negative vertical step or disparity count is refused.
  const std::pair<BTCostVolumeDesc, Shape> kCases[] = {
      {{.disparity_num = 64, .step_w = 2, .step_h = 3}, {5, 2, 64, 2}},
      {{.disparity_num = 64, .step_w = 0}, {0, 5, 64, 2}},
      {{.disparity_num = 64, .step_h = -9}, kRefused},
      {{.disparity_num = -1}, kRefused},
  };
  for (const auto& [settings, shape] : kCases) EXPECT_EQ(Infer(btcostvolume_infer_shape, &settings, &input), shape);
  const OpContext context;
  EXPECT_EQ(Size(btcostvolume_get_workspace_size, &context, &input, Described(kCases[0].second), &kCases[0].first),
            24558);
  EXPECT_EQ(btcostvolume_check(&desc, &input, &input), kSuccess);
  EXPECT_EQ(btcostvolume_check(&desc, Described({9, 5, 2, 2}), &input), kInvalidArguments);
}

// One image of a pair, as derivatives or as it is. Places outside are those of the border.
struct View {
  Tensor& image;
  int64_t n;
  bool sobel;

  // The row is clamped but the column is not: Value asks only for columns with a neighbour on both
  // sides. The result is cut to a whole number on return.
  int Gray(int64_t y, int64_t x) const {
    const auto [w, h, c, images] = ShapeOf(&image.desc);
    const float* pixel = &image[((n * h + std::clamp<int64_t>(y, 0, h - 1)) * w + x) * c];
    return std::clamp<float>(c == 1 ? *pixel : 0.114 * pixel[0] + 0.587 * pixel[1] + 0.299 * pixel[2], 0, 255);
  }
  int Value(int64_t y, int64_t x) const {
    if (x <= 0 || x >= image.desc.width() - 1) return 63;
    const auto slope = [&](int64_t row) { return Gray(row, x + 1) - Gray(row, x - 1); };
    // The slope is limited to 63 either way and moved up by 63, so it lies in 0 to 126 and flat
    // ground gives 63, the same as the border columns.
    return sobel ? 63 + std::clamp(slope(y - 1) + 2 * slope(y) + slope(y + 1), -63, 63) : Gray(y, x);
  }
  int Distance(int value, int64_t y, int64_t x) const {
    const int here = Value(y, x);
    // The range spans the pixel and the points halfway to its neighbours. For 10, 20, 40 it is 15
    // to 30, so 35 is at distance 5 and 18 at distance 0. Given a list, std::minmax returns
    // copies, so the bindings outlive the temporaries.
    const auto [low, high] = std::minmax({(Value(y, x - 1) + here) / 2, here, (Value(y, x + 1) + here) / 2});
    return std::abs(value - std::clamp(value, low, high));
  }
};

// Each term is cut to a whole number.
int PixelCost(const BTCostVolumeDesc& desc, Tensor& left, Tensor& right, int64_t n, int64_t k, int64_t row,
              int64_t column) {
  const int64_t y = row * desc.step_h, first = column * desc.step_w, width = left.desc.width();
  int sum = 0;
  for (const bool sobel : {true, false})
    for (int64_t x = first; x < std::min(first + (desc.unit_step_w ? desc.step_w : 1), width); ++x) {
      const View a{left, n, sobel}, b{right, n, sobel};
      // Worked out in 64 bits, so that even INT32_MIN or INT32_MAX as the least disparity does not
      // overflow before the clamp brings it to an edge column.
      const int64_t partner = std::clamp<int64_t>(x - desc.min_disparity - k, 0, width - 1);
      const int cost = std::min(b.Distance(a.Value(y, x), y, partner), a.Distance(b.Value(y, partner), y, x));
      // The division comes before the sum: two image costs of 7 add 1 + 1 = 2, not 14 / 4 = 3.
      if (desc.cost_domain_type == kSobelAndImage) sum += sobel ? cost : cost / 4;
      if (desc.cost_domain_type == (sobel ? kSobelOnly : kImageOnly)) sum += cost;
    }
  return sum;
}

TEST(BTCostVolume, SumsTheCostsOfThreeByThreePlaces) {
  // With accumulation and a step of 3, width 8 gives three places, the last of which sums only
  // columns 6 and 7. Steps of 9 leave a single place, whose cost then counts nine times.
  const struct {
    Shape input;
    int min_disparity, step_w, step_h, accumulate;
    CostDomain domain;
  } kCases[] = {
      {{9, 5, 1, 2}, -1, 1, 1, 0, kSobelOnly},        {{7, 5, 3, 2}, 0, 2, 3, 0, kImageOnly},
      {{8, 4, 3, 1}, 1, 3, 1, 1, kSobelAndImage},     {{6, 3, 1, 1}, 0, 9, 9, 1, kSobelAndImage},
      {{5, 2, 1, 1}, INT32_MAX, 1, 1, 0, kImageOnly}, {{1, 1, 1, 1}, INT32_MIN, 1, 1, 0, kSobelOnly},
  };
  const OpContext context;
  for (const auto& c : kCases) {
    BTCostVolumeDesc desc;
    ASSERT_EQ(btcostvolume_set_param(&desc, c.min_disparity, 3, c.step_w, c.step_h, c.accumulate, c.domain), kSuccess);
    Tensor left(c.input, 1), right(c.input, 2), out(Infer(btcostvolume_infer_shape, &desc, &left.desc));
    for (float& value : left.values()) value = 20 + 30 * value;
    for (float& value : right.values()) value = 120 + 160 * value;
    uint64_t bytes = 0;
    ASSERT_EQ(btcostvolume_get_workspace_size(&context, &left.desc, &out.desc, &desc, &bytes), kSuccess);
    Workspace workspace(bytes);
    EXPECT_FORWARD(btcostvolume_forward(&context, &kOne, &left.desc, left.data(), right.data(), &desc, bytes,
                                        workspace.data(), &kZero, &out.desc, out.data()));
    EXPECT_TRUE(Holds(out, [&](int64_t n, int64_t k, int64_t y, int64_t x) {
      int sum = 0;
      for (const int64_t row : {y - 1, y, y + 1})
        for (const int64_t column : {x - 1, x, x + 1})
          sum += PixelCost(desc, left, right, n, k, std::clamp<int64_t>(row, 0, out.desc.height() - 1),
                           std::clamp<int64_t>(column, 0, out.desc.width() - 1));
      return sum;
    })) << &c - kCases;
  }
}

}  // namespace
}  // namespace oplib
