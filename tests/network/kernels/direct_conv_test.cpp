/*
 * Compares direct convolution kernels bit for bit with a plain fused sum. Kernels with a fixed
 * filter and general ones, which take filter and stride as arguments, go through the same Check
 * and differ only in how they are called. Check derives the input size from the output shape,
 * fills the arrays, computes the expected values in the kernel's own output layout and then calls
 * it. A last test pins that layout with numbers worked out by hand.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/kernel_call.h"

namespace {

struct Kernel {
  const char* name;
  const void* function;
  // Filter and stride are 0 for the general kernels. Check reads a filter of 0 as the sign to pass
  // the shape in the call.
  int filter, stride, outputs;
  int group;  // columns whose channels 0 to 3 lie together, before their channels 4 to 7
  int depth;  // channels of an input plane
};

// clang-format off
#define KERNEL(name, ...) {#name, reinterpret_cast<const void*>(direct_conv_kernel_armv8_##name), __VA_ARGS__}
const Kernel kKernels[] = {
    KERNEL(flt3x3_dst2x4_out8, 3, 1, 8, 4, 4),
    KERNEL(flt3x3_dst2x4_out8_a53, 3, 1, 8, 4, 4),
    KERNEL(flt3x3_dst2x4_out4, 3, 1, 4, 4, 4),
    KERNEL(flt3x3_stride2_dst2x4_out8, 3, 2, 8, 4, 4),
    KERNEL(flt3x3_stride2_dst2x4_out4, 3, 2, 4, 4, 4),
    KERNEL(flt3x3_stride2_dst2x2_out8_a53, 3, 2, 8, 2, 4),
    KERNEL(flt5x5_dst2x4_out8, 5, 1, 8, 4, 4),
    KERNEL(flt5x5_dst2x4_out4, 5, 1, 4, 4, 4),
    KERNEL(flt5x5_stride2_dst2x4_out8, 5, 2, 8, 4, 4),
    KERNEL(flt5x5_stride2_dst2x4_out4, 5, 2, 4, 4, 4),
    KERNEL(flt3x3_dst2x4_out8_cto4c, 3, 1, 8, 4, 1),
    KERNEL(flt3x3_dst2x4_out4_cto4c, 3, 1, 4, 4, 1),
    KERNEL(flt3x3_stride2_dst2x4_out8_cto4c, 3, 2, 8, 4, 1),
    KERNEL(flt3x3_stride2_dst2x4_out4_cto4c, 3, 2, 4, 4, 1),
    KERNEL(flt5x5_dst2x4_out8_cto4c, 5, 1, 8, 4, 1),
    KERNEL(flt5x5_dst2x4_out4_cto4c, 5, 1, 4, 4, 1),
    KERNEL(flt5x5_stride2_dst2x4_out8_cto4c, 5, 2, 8, 4, 1),
    KERNEL(flt5x5_stride2_dst2x4_out4_cto4c, 5, 2, 4, 4, 1),
};
const Kernel kGeneral[] = {
    KERNEL(general_dst1x4_out8_any, 0, 0, 8, 4, 4),
    KERNEL(general_dst1x4_out4_any, 0, 0, 4, 4, 4),
};
#undef KERNEL
// clang-format on

struct Shape {
  // Rows and columns count output pixels, while channels counts input channels and must be a
  // multiple of the kernel's depth.
  int64_t kernel_h, kernel_w, stride_h, stride_w, rows, cols, channels;
};

void Check(const Kernel& k, const Shape& s) {
  // The input has no padding: 2 rows with a 3 x 3 filter and stride 2 need 2 + 3 = 5 input rows.
  const int64_t in_rows = (s.rows - 1) * s.stride_h + s.kernel_h, in_cols = (s.cols - 1) * s.stride_w + s.kernel_w;
  // A row is counted in floats here and turned into bytes, times 4, only in the calls.
  const int64_t planes = s.channels / k.depth, row = in_cols * k.depth, taps = s.kernel_h * s.kernel_w;
  GuardedFloats in(planes * in_rows * row), weights(s.channels * taps * k.outputs);
  GuardedFloats out(s.rows * s.cols * k.outputs), expected(out.size());
  // Output and expectation start from the same random values, because the sums are added to the
  // old contents.
  in.Fill(1u), weights.Fill(2u), out.Fill(3u), expected.Fill(3u);

  for (int64_t i = 0; i < int64_t(out.size()); ++i) {
    const int64_t output = i % k.outputs, x = i / k.outputs % s.cols, y = i / k.outputs / s.cols;
    // With 8 outputs, groups of 4 and 8 columns, output 6 of column 5 in row 0 lies at 32 + 16 + 4
    // + 2 = 54: the group, its second half, the column in it, the channel.
    float& sum = expected[y * s.cols * k.outputs + x / k.group * k.group * k.outputs + output / 4 * 4 * k.group +
                          x % k.group * 4 + output % 4];
    // Weights are stored in the order of this chain: plane, tap, channel, with the outputs
    // innermost. Another order of summing would change the last bits.
    for (int64_t plane = 0; plane < planes; ++plane)
      for (int64_t tap = 0; tap < taps; ++tap)
        for (int64_t c = 0; c < k.depth; ++c)
          sum = std::fma(weights[((plane * taps + tap) * k.depth + c) * k.outputs + output],
                         in[(plane * in_rows + y * s.stride_h + tap / s.kernel_w) * row +
                            (x * s.stride_w + tap % s.kernel_w) * k.depth + c],
                         sum);
  }

  // A pass covers two output rows and ends in input row stride_h + kernel_h - 1. For 3 x 3 with
  // stride 1, 2 rows and 4 columns of depth 4, a row has 24 floats and the step is 24 - 16 = 8
  // floats.
  bool kept;
  if (k.filter) {
    // From the last input row of a pass to the next plane; blocked kernels for 4 columns have gone on by these.
    const int64_t step =
        (in_rows - s.kernel_h - s.stride_h + 1) * row - (k.depth == 4 && k.group == 4) * 16 * s.stride_w;
    kept = Call(k.function, 0, in.data(), s.rows, s.cols, 4 * row, 4 * s.cols * k.outputs, 4 * step, s.channels,
                weights.data(), nullptr, out.data());
  } else {
    // Here the distance to the next plane is counted from behind the kernel_h rows that one output
    // row reads.
    kept = Call(k.function, 0, in.data(), s.stride_h, s.stride_w, s.kernel_h, s.kernel_w, s.rows, s.cols, 4 * row,
                4 * (in_rows - s.kernel_h) * row, s.channels, weights.data(), out.data());
  }
  EXPECT_TRUE(kept && out.SameBits(expected) && out.FrontIntact())
      << k.name << ": " << s.rows << " x " << s.cols << ", " << s.channels << " channels";
}

TEST(DirectConv, EqualsThePlainSum) {
  for (const Kernel& k : kKernels)
    for (int64_t rows : {2, 4})
      for (int64_t cols : {k.group, 2 * k.group, 3 * k.group})
        for (int64_t planes : {1, 2, 3})
          Check(k, {k.filter, k.filter, k.stride, k.stride, rows, cols, planes * k.depth});
  // The shapes include a filter that is not square with unequal strides, so that a swap of height
  // and width shows.
  for (const Kernel& k : kGeneral)
    for (int64_t cols : {4, 8, 12, 20})
      for (const Shape& s :
           {Shape{1, 1, 1, 1, 1, cols, 4}, Shape{1, 1, 2, 2, 3, cols, 8}, Shape{7, 5, 2, 3, 2, cols, 8}})
        Check(k, s);
}

TEST(DirectConv, EightOutputsLieInGroupsOfFourColumns) {
  GuardedFloats in(32), weights(32), out(64);
  // With one row and a 1 x 1 filter, an output is the product of 4 inputs and 4 weights.
  in.Fill([](size_t i) { return i % 5; }), weights.Fill([](size_t i) { return i % 7; }),
      out.Fill([](size_t) { return 0; });
  direct_conv_kernel_armv8_general_dst1x4_out8_any(in.data(), 1, 1, 1, 1, 1, 8, 128, 0, 4, weights.data(), out.data());
  // Column 0 has the inputs 0, 1, 2, 3 and output 0 the weights 0, 1, 2, 3, which gives 14. The
  // fifth value already belongs to column 1, so outputs 0 to 3 of all four columns come first.
  const float wanted[] = {14, 20, 26, 32, 8};
  for (int i = 0; i < 5; ++i) EXPECT_EQ(out[i], wanted[i]);
  // Output 4 of column 0 follows after 4 columns of 4 floats: 1 * 5 + 2 * 6 + 3 * 0 = 17.
  EXPECT_EQ(out[16], 17);
}

}  // namespace
