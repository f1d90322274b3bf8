/*
 * Compares depthwise convolution kernels, which work on four independent lanes, bit for bit with
 * the definition. The kernels differ in their arguments, so each table entry names a form, and
 * Check picks the matching call. Edge flags say on which sides the input lacks a border row or
 * column, and taps that fall there must be skipped, not multiplied by zero. The inputs are chosen
 * so that the difference shows in the output.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/kernel_call.h"

namespace {

// How a kernel is called. The order matters: forms before kPadded always work with all four edges
// missing and take the width of their first pass.
enum Form { kPairs, kRows, kPadded, kDense, kFlags };

struct Kernel {
  const char* name;
  const void* function;
  int filter, stride;
  bool relu;
  Form form;
};

// clang-format off
#define KERNEL(name, filter, stride, relu, form) {#name, reinterpret_cast<const void*>(name), filter, stride, relu, form}
const Kernel kKernels[] = {
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase, 3, 1, false, kPairs),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_a53, 3, 1, false, kPairs),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_with_relu, 3, 1, true, kPairs),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_with_relu_a53, 3, 1, true, kPairs),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase, 3, 1, false, kRows),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_a53, 3, 1, false, kRows),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_with_relu, 3, 1, true, kRows),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_with_relu_a53, 3, 1, true, kRows),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_cornercase, 3, 1, false, kPadded),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_cornercase_with_relu, 3, 1, true, kPadded),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_cornercase, 3, 1, false, kPadded),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_cornercase_with_relu, 3, 1, true, kPadded),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w1, 3, 1, false, kPadded),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w1_with_relu, 3, 1, true, kPadded),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s2_o4, 3, 2, false, kPadded),
    KERNEL(vrk3_dsconv_kernel_armv8_f5s1_o4_h2w4, 5, 1, false, kPadded),
    KERNEL(vrk3_dsconv_kernel_armv8_f5s2_o4_h2w4, 5, 2, false, kPadded),
    KERNEL(dsconv_kernel_armv8_f3s1_o4, 3, 1, false, kDense),
    KERNEL(dsconv_kernel_armv8_f3s2_o4, 3, 2, false, kDense),
    KERNEL(dsconv_f3s1, 3, 1, false, kFlags),
    KERNEL(dsconv_f3s1_with_relu, 3, 1, true, kFlags),
    KERNEL(dsconv_f3s2, 3, 2, false, kFlags),
    KERNEL(dsconv_f3s2_with_relu, 3, 2, true, kFlags),
    KERNEL(dsconv_f5s1, 5, 1, false, kFlags),
    KERNEL(dsconv_f5s1_with_relu, 5, 1, true, kFlags),
    KERNEL(dsconv_f5s2, 5, 2, false, kFlags),
    KERNEL(dsconv_f5s2_with_relu, 5, 2, true, kFlags),
};
#undef KERNEL
// clang-format on

// An infinite tap and a bias of -0 show whether taps on a missing edge are left out.
void Check(const Kernel& k, int64_t rows, int64_t cols, int edges) {
  // Each missing edge takes one row or column from the input. With a 3 x 3 filter, stride 1 and
  // all edges missing, 4 output rows need 4 input rows instead of 6.
  const int64_t top = (edges & kDsconvTop) != 0, left = (edges & kDsconvLeft) != 0;
  const int64_t in_rows = (rows - 1) * k.stride + k.filter - top - ((edges & kDsconvBottom) != 0);
  const int64_t in_cols = (cols - 1) * k.stride + k.filter - left - ((edges & kDsconvRight) != 0);
  // For an odd number of rows a spare pixel follows each input row, except for kDense, whose call
  // has no argument for the stride.
  const int64_t in_stride = in_cols + (k.form == kDense ? 0 : rows % 2);
  // Small outputs with several missing edges may leave no input at all.
  if (in_rows < 1 || in_cols < 1) return;

  // The last row has no spare pixel, so the input ends right at the guard page.
  GuardedFloats in(4 * ((in_rows - 1) * in_stride + in_cols)), taps(4 * k.filter * k.filter), bias(4);
  GuardedFloats out(4 * rows * cols), expected(4 * rows * cols);
  in.Fill(1u), taps.Fill(2u), bias.Fill(3u);
  for (size_t i = 0; i < in.size(); i += 4) {
    // Spare pixels are NaN and would spoil any sum they enter.
    if (i / 4 % in_stride >= size_t(in_cols))
      std::fill_n(&in[i], 4, NAN);
    else
      in[i + 1] = 0;
  }
  bias[1] = -0.0f;
  // These are the first and the last tap of lane 0, the opposite corners of the filter. Padding
  // with zeros would multiply 0 by infinity and give NaN.
  taps[0] = taps[taps.size() - 4] = INFINITY;

  // The definition: the bias, then the taps row by row, each by one fused step.
  for (int64_t i = 0; i < 4 * rows * cols; ++i) {
    // Position of the filter's first tap in the input, which is -1 at a missing top or left edge.
    const int64_t lane = i % 4, y = i / 4 / cols * k.stride - top, x = i / 4 % cols * k.stride - left;
    float sum = bias[lane];
    for (int tap = 0; tap < k.filter * k.filter; ++tap) {
      const int64_t row = y + tap / k.filter, col = x + tap % k.filter;
      if (row >= 0 && row < in_rows && col >= 0 && col < in_cols)
        sum = std::fma(taps[4 * tap + lane], in[4 * (row * in_stride + col) + lane], sum);
    }
    // The comparison also turns -0 into +0 and lets NaN through.
    expected[i] = k.relu && sum <= 0 ? 0.0f : sum;
  }

  // The first pass is sized so that full passes follow and one column remains for the right edge:
  // 7 columns are 2 + 4 + 1. Inner rows, without the first and the last, are rounded down to
  // pairs, so 7 rows give 4.
  const int64_t lead = 1 + (cols - 2) % 4, pair_lead = 1 + (cols - 2) % 2, pair_rows = (rows - 2) / 2 * 2;
  // Passes the arguments that most forms share, then those of the one form.
  const auto run = [&](auto... last) {
    return Call(k.function, 0, in.data(), rows, k.form < kPadded ? lead : cols, in_stride, cols, taps.data(), last...);
  };
  for (int64_t order : {int64_t{0}, int64_t{kDsconvInOrder}}) {
    const bool kept = k.form == kPairs  ? run(pair_lead, pair_rows, bias.data(), out.data())
                      : k.form == kRows ? run(bias.data(), out.data(), cols - 1)
                      : k.form == kDense
                          ? Call(k.function, 0, in.data(), rows, cols, taps.data(), bias.data(), out.data())
                          : run(bias.data(), out.data(), edges | order);
    EXPECT_TRUE(kept && out.SameBits(expected) && out.FrontIntact())
        << k.name << " " << rows << " x " << cols << " flags " << (edges | order);
    // Only kFlags kernels are run a second time, with kDsconvInOrder. The output is reset to NaN
    // first, so that results of the first run cannot pass for those of the second.
    if (k.form != kFlags) break;
    out.Fill([](size_t) { return NAN; });
  }
}

TEST(Dsconv, EqualsThePlainSum) {
  const int all_edges = kDsconvTop | kDsconvLeft | kDsconvRight | kDsconvBottom;
  for (const Kernel& k : kKernels) {
    const bool whole = k.form < kPadded, any = k.form == kFlags && k.filter == 3;
    // Some kernels need at least two rows. The smallest number of columns is 4 for 5 x 5 filters,
    // 2 for the forms with all edges missing and 1 otherwise.
    const bool two_rows = k.filter == 5 || whole || (any && k.stride == 1);
    // Counting up to all_edges includes each combination of flags. The other kernels get one
    // round, with all edges or with none.
    for (int64_t rows = 1 + two_rows; rows < 8; ++rows)
      for (int64_t cols = k.filter == 5 ? 4 : 1 + whole; cols < 14; ++cols)
        for (int edges = whole ? all_edges : 0; edges <= (whole || any ? all_edges : 0); ++edges)
          Check(k, rows, cols, edges);
  }
}

// 4 x 5 ones, taps 1 to 9, bias 10: each output shows which taps fell on the border.
TEST(Dsconv, BorderTapsAreLeftOut) {
  GuardedFloats in(80), taps(36), bias(4), out(80);
  in.Fill([](size_t) { return 1; }), taps.Fill([](size_t i) { return i / 4 + 1; }),
      bias.Fill([](size_t) { return 10; });
  // After the stride and width of 5 come the values Check would compute: a first pass of 4
  // columns, or 2 for row pairs, and 2 paired rows.
  vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase(in.data(), 4, 4, 5, 5, taps.data(), 2, 2, bias.data(),
                                                                 out.data());
  // The top left corner keeps taps 5, 6, 8 and 9, so 10 + 28 = 38. Inside, all nine count: 10 + 45
  // = 55.
  const float wanted[] = {38, 49, 49, 49, 34, 43, 55, 55, 55, 37, 43, 55, 55, 55, 37, 26, 31, 31, 31, 22};
  for (int i = 0; i < 80; ++i) EXPECT_EQ(out[i], wanted[i / 4]) << i;
}

}  // namespace
