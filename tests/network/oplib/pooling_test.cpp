/*
 * Checks pooling against a plain reference. Shapes, settings and refusals come first and need no
 * pixels. Then Pooled works out one window from its definition, and the operators are compared
 * with it over a table of windows, widths and thread counts; there the shape is inferred first,
 * then the workspace is sized, then the pooling runs. The four-lane kernels and the variant that
 * derives its windows from the output size have small cases of their own.
 */
#include "network/oplib/pooling.h"

#include <bit>
#include <cfloat>

#include "network/oplib/forward.h"

namespace oplib {
namespace {

using testing::ElementsAre;

PoolingDesc Square(uint64_t window, uint64_t stride, uint64_t pad, bool ceil_mode) {
  PoolingDesc desc;
  pooling_set_param_2d(&desc, kPoolingMax, window, window, pad, pad, stride, stride, ceil_mode);
  return desc;
}

TEST(PoolingShape, RoundsAndRefuses) {
  // The side is (side + 2 * pad - window) / stride, rounded up or down, plus 1: for 8, 3, 2 and no
  // padding that is 2.5, hence 4 or 3. Rounding up drops a last window that would begin behind the
  // input: side 3, window 2, stride 2, pad 1 gives 3, but the third window begins at 2 * 2 - 1 =
  // 3, so 2 remain. A result of 0 is a valid shape, one below 0 is refused.
  const struct {
    int64_t side;
    PoolingDesc desc;
    int64_t expected;  // below 0: refused
  } kCases[] = {
      {8, Square(3, 2, 0, true), 4},  {8, Square(3, 2, 0, false), 3},         {6, Square(3, 2, 1, true), 4},
      {3, Square(2, 2, 1, true), 2},  {2, Square(3, 1, 0, true), 0},          {2, Square(5, 1, 0, true), -1},
      {8, Square(3, 0, 0, true), -1}, {8, Square(3, 1, INT32_MAX, true), -1}, {8, Square(3, -1, 0, true), -1},
  };
  for (const auto& [side, desc, expected] : kCases)
    EXPECT_EQ(Infer(pooling_infer_shape, &desc, Described({side, side, 3, 2})),
              (expected < 0 ? kRefused : Shape{expected, expected, 3, 2}));
}

TEST(PoolingShape, SettingsComeBackAndAreChecked) {
  PoolingDesc desc;
  uint32_t mode;
  uint64_t v[6] = {1, 1, 1};
  EXPECT_EQ(pooling_set_param_nd(&desc, 0, 3, v, v, v, true), kInvalidArguments);
  // No setter has succeeded on desc so far, so the getter has to refuse it.
  EXPECT_EQ(pooling_get_param_2d_noceil(&desc, &mode, v, v, v, v, v, v), kInvalidArguments);
  pooling_set_param_2d_ceil(&desc, kPoolingAverage, 6, 5, 2, 1, 4, 3);
  pooling_get_param_2d_noceil(&desc, &mode, v, v + 1, v + 2, v + 3, v + 4, v + 5);
  EXPECT_THAT(v, ElementsAre(6, 5, 2, 1, 4, 3));
  // This getter answers width before height, so the 6, 5 set above comes back as 5, 6. Outputs
  // that are not wanted may be null.
  pooling_get_param_nd(&desc, nullptr, nullptr, v, v + 2, v + 4, nullptr);
  EXPECT_THAT(v, ElementsAre(5, 6, 1, 2, 3, 4));

  const Described in({9, 9, 3, 1});
  EXPECT_EQ(pooling_check(&desc, in, Described({3, 3, 3, 1})), kSuccess);
  EXPECT_EQ(pooling_check(&desc, in, Described({3, 3, 4, 1})), kInvalidArguments);
  EXPECT_EQ(pooling_check(&desc, in, nullptr), kInvalidArguments);
  // Index 1 is the height; a window without rows is refused whatever the shapes are.
  desc.window[1] = 0;
  EXPECT_EQ(pooling_check(&desc, in, in), kInvalidArguments);
}

// One window, from the definition.
struct Pooled {
  Pooled(const PoolingDesc& desc, Tensor& in, int n, int c, int row, int column) {
    const int height = in.desc.height(), width = in.desc.width(), pad_h = desc.pad[1], pad_w = desc.pad[0];
    // Settings are stored width first, so index 1 goes with rows. The first window begins pad
    // pixels before the plane.
    const int top = row * desc.stride[1] - pad_h, left = column * desc.stride[0] - pad_w;
    double sum = 0, pixels = 0, padded = 0;
    for (int y = top; y < top + int(desc.window[1]); ++y)
      for (int x = left; x < left + int(desc.window[0]); ++x) {
        // The padded average counts padding but not what a rounded-up window covers beyond it.
        // With width 3, window 2, stride 2 and no padding, the second window spans columns 2 and
        // 3, and column 3 does not count. No lower bound is needed, as no window begins before the
        // padding.
        padded += y < height + pad_h && x < width + pad_w;
        if (y < 0 || y >= height || x < 0 || x >= width) continue;
        const float value = in.at(n, c, y, x);
        // This has to precede the update of the maximum. The strict comparison keeps the first of
        // equal values in row order, and the index counts within one plane.
        if (value > by_mode[kPoolingMax]) index = y * width + x;
        by_mode[kPoolingMax] = std::max(by_mode[kPoolingMax], value);
        sum += value;
        ++pixels;
      }
    // A window that lies wholly in the padding has no pixels; it keeps the average 0 instead of
    // dividing.
    if (pixels > 0) by_mode[kPoolingPaddedAverage] = sum / padded;
    if (pixels > 0) by_mode[kPoolingAverage] = sum / pixels;
  }
  // Indexed by pooling mode. A window without pixels leaves the maximum at the lowest float and
  // the index at 0.
  float by_mode[3] = {-FLT_MAX, 0, 0};
  uint32_t index = 0;
};

class Pooling : public WithThreads {};
INSTANTIATE_TEST_SUITE_P(Threads, Pooling, kThreadCounts);

TEST_P(Pooling, AllModesFollowTheDefinition) {
  const struct {
    uint64_t window_h, window_w, pad_h, pad_w, stride_h, stride_w;
  } kWindows[] = {{2, 2, 0, 0, 2, 2}, {2, 2, 1, 0, 2, 2}, {3, 3, 0, 0, 2, 2}, {3, 3, 0, 1, 2, 2}, {3, 5, 1, 2, 1, 1},
                  {2, 4, 1, 2, 3, 3}, {1, 3, 0, 1, 2, 4}, {2, 9, 0, 3, 1, 5}, {1, 2, 2, 3, 2, 1}, {1, 1, 0, 0, 3, 2}};
  for (const auto& w : kWindows)
    for (int64_t width : {3, 16, 27}) {
      SCOPED_TRACE(testing::Message() << "window " << &w - kWindows << ", width " << width);
      PoolingDesc desc;
      // Width 16 rounds down, the other two round up. The mode given here is replaced in the loop
      // below, and the shape is inferred once for the three modes.
      pooling_set_param_2d(&desc, 0, w.window_h, w.window_w, w.pad_h, w.pad_w, w.stride_h, w.stride_w, width != 16);
      Tensor in({width, 6, 3, 2}, 1);
      for (float& value : in.values()) value = std::round(value * 4) / 3;  // so that there are ties
      const Shape shape = Infer(pooling_infer_shape, &desc, &in.desc);
      for (desc.mode = 0; desc.mode < 3; ++desc.mode) {
        Tensor out(shape);
        Workspace workspace(Size(pooling_get_forward_workspace_size, context, &desc, &in.desc, &out.desc));
        EXPECT_FORWARD(pooling_forward(context, &desc, nullptr, &in.desc, in.data(), nullptr, &out.desc, out.data(),
                                       workspace.data()));
        // Maxima are copies of input values and must match exactly; averages may differ by
        // rounding.
        EXPECT_TRUE(Holds(
            out, [&](auto... at) { return Pooled(desc, in, at...).by_mode[desc.mode]; }, desc.mode ? 1e-6 : 0));
      }
      Tensor out(shape), indices(shape);
      // The loop has left desc.mode at 3, so this call must find maxima without regard to the
      // mode.
      EXPECT_FORWARD(pooling_forward_max_with_index(context, &desc, &in.desc, in.data(), &out.desc, out.data(),
                                                    reinterpret_cast<uint32_t*>(indices.data())));
      // The operator wrote integers into the memory of floats. Their bits are turned into float
      // values so that Holds can compare them; indices up to 6 * 27 - 1 = 161 are exact as floats.
      for (float& index : indices.values()) index = std::bit_cast<uint32_t>(index);
      EXPECT_TRUE(Holds(out, [&](auto... at) { return Pooled(desc, in, at...).by_mode[kPoolingMax]; }));
      EXPECT_TRUE(Holds(indices, [&](auto... at) { return Pooled(desc, in, at...).index; }));
    }
}

TEST_P(Pooling, AWorkspaceIsReportedButNotNeeded) {
  const PoolingDesc desc = Square(3, 2, 1, true);
  Tensor in({5, 5, 1, 1}), out({3, 3, 1, 1});
  in.Fill([](int i) { return 7 * i % 11; });
  EXPECT_EQ(Size(pooling_get_workspace_size, context, &desc, &in.desc, &out.desc), threads == 1 ? 1568 : 4752);
  EXPECT_EQ(Size(pooling_get_index_size, context, &desc, &in.desc, &out.desc), 36);
  // The type is refused before a buffer is touched, since the buffers passed here are null.
  EXPECT_EQ(pooling_forward_max(context, &desc, Described({5, 5, 1, 1}, kUint8), nullptr, &out.desc, nullptr, nullptr),
            kNotSupported);
  EXPECT_FORWARD(pooling_forward_max(context, &desc, &in.desc, in.data(), &out.desc, out.data(), nullptr));
  // The input begins 0 7 3 10 6 / 2 9 5 1 8. The first window sees 0, 7, 2, 9 and the second 7, 3,
  // 10, 9, 5, 1, hence 9 and 10.
  EXPECT_THAT(out.vector(), ElementsAre(9, 10, 10, 9, 9, 10, 8, 9, 7));
}

TEST(PoolingKernels, StartFromTheGivenPixel) {
  const float init[] = {-2, 0.9, 2, -2};
  for (int window : {2, 3}) {
    const int rows = window == 3 ? 4 : 3, cols = window == 3 ? 8 : 5;
    // The input is just large enough for the last window: with window 3 and 8 columns, it begins
    // at 14 and ends at 16, the last of 17.
    Tensor in({4, 2 * cols + window - 2, 2 * rows + window - 2, 1}, 1), out({4, cols, rows, 1});
    (window == 3 ? maxPooling_kernel_armv8_w3s2_o4 : maxPooling_kernel_armv8_w2s2_o4)(in.data(), rows, cols, out.data(),
                                                                                      init);
    EXPECT_TRUE(Holds(out, [&](int, int y, int x, int lane) {
      // Each lane has its own starting value, which is a lower limit for the result: lane 2 cannot
      // fall below 2.
      float most = init[lane];
      for (int i = 0; i < window * window; ++i)
        most = std::max(most, in.at(0, 2 * y + i / window, 2 * x + i % window, lane));
      return most;
    }));
  }
}

TEST(PoolingSpecific, FindsItsWindowsAndCountsThePadding) {
  // Windows of 3 x 2. They begin two columns before the plane and a row above it, and end a column behind it.
  Tensor in({9, 3, 1, 1}), out({4, 2, 1, 1});
  in.Fill([](int i) { return 6 * (i + 1); });
  PoolingSpecificDesc desc;
  poolingspecific_set_param(&desc, &in.desc, kPoolingPaddedAverage, 4, 2);
  EXPECT_EQ(Infer(poolingspecific_infer_shape, &desc, &in.desc), ShapeOf(&out.desc));
  EXPECT_EQ(poolingspecific_check(&desc, &in.desc, &out.desc), kSuccess);
  EXPECT_FORWARD(poolingspecific_forward(nullptr, &desc, &in.desc, in.data(), &out.desc, out.data()));
  // The divisor stays 6 however much of a window is padding. The first window holds only the pixel
  // 6, which gives 1; the last holds 102, 108, 156 and 162 in its columns 7 and 8, and 528 / 6 =
  // 88.
  EXPECT_THAT(out.vector(), ElementsAre(1, 9, 18, 17, 29, 99, 117, 88));
  desc.mode = kPoolingMax;
  EXPECT_FORWARD(poolingspecific_forward(nullptr, &desc, &in.desc, in.data(), &out.desc, out.data()));
  EXPECT_THAT(out.vector(), ElementsAre(6, 24, 42, 54, 114, 132, 150, 162));

  // This operator does not offer the average over real pixels alone, and below it refuses an
  // output without columns.
  desc.mode = kPoolingAverage;
  EXPECT_EQ(poolingspecific_check(&desc, &in.desc, &out.desc), kInvalidArguments);
  poolingspecific_set_param(&desc, &in.desc, kPoolingMax, 0, 1);
  EXPECT_EQ(Infer(poolingspecific_infer_shape, &desc, &in.desc), kRefused);
}

}  // namespace
}  // namespace oplib
