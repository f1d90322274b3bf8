/*
 * Compares depthwise convolution kernels with a plain sum over their taps. The table describes
 * each kernel, the test walks through sizes and edges, and Check builds the input, computes the
 * expected output and calls the kernel with the argument list that fits it. Data is stored as
 * groups of four floats, one per lane, and lanes never mix. Results are compared by bits, so the
 * reference has to do the same fused steps in the same order as the kernels.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "kernels/asm/armv8_kernels.h"
#include "kernels/kernel_call.h"

namespace {

enum Border { kHeld, kZeros, kLeftOut };  // in the plane; met as zeros; taps on it are left out

// The function is kept without its type because the kernels take different argument lists. Check
// picks the list from arguments and border. The smallest rows and cols are where the test begins
// to count.
struct Kernel {
  const char* name;
  const void* function;
  int filter, stride;
  bool relu;
  Border border;
  int min_rows, min_cols, arguments;
};

// The name is written once and becomes both the text for failures and the function itself.
#define KERNEL(name, ...) \
  { #name, reinterpret_cast < const void*>(name), __VA_ARGS__ }
const Kernel kKernels[] = {
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase, 3, 1, false, kLeftOut, 2, 2, 10),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_a53, 3, 1, false, kLeftOut, 2, 2, 10),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_with_relu, 3, 1, true, kLeftOut, 2, 2, 10),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_with_relu_a53, 3, 1, true, kLeftOut, 2, 2,
           10),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase, 3, 1, false, kLeftOut, 2, 2, 9),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_a53, 3, 1, false, kLeftOut, 2, 2, 9),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_with_relu, 3, 1, true, kLeftOut, 2, 2, 9),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_with_relu_a53, 3, 1, true, kLeftOut, 2, 2, 9),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_cornercase, 3, 1, false, kHeld, 2, 2, 8),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_cornercase_with_relu, 3, 1, true, kHeld, 2, 2, 8),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_cornercase, 3, 1, false, kHeld, 1, 4, 8),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_cornercase_with_relu, 3, 1, true, kHeld, 1, 4, 8),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w1, 3, 1, false, kHeld, 1, 1, 8),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s1_o4_h1w1_with_relu, 3, 1, true, kHeld, 1, 1, 8),
    KERNEL(vrk3_dsconv_kernel_armv8_f3s2_o4, 3, 2, false, kHeld, 1, 1, 8),
    KERNEL(dsconv_f3s2_with_relu, 3, 2, true, kHeld, 1, 1, 8),
    KERNEL(dsconv_f3s2_edges, 3, 2, false, kZeros, 1, 1, 9),
    KERNEL(dsconv_f3s2_edges_with_relu, 3, 2, true, kZeros, 1, 1, 9),
    KERNEL(vrk3_dsconv_kernel_armv8_f5s1_o4_h2w4, 5, 1, false, kHeld, 2, 4, 8),
    KERNEL(dsconv_f5s1_with_relu, 5, 1, true, kHeld, 2, 4, 8),
    KERNEL(vrk3_dsconv_kernel_armv8_f5s2_o4_h2w4, 5, 2, false, kHeld, 2, 4, 8),
    KERNEL(dsconv_f5s2_with_relu, 5, 2, true, kHeld, 2, 4, 8),
};
#undef KERNEL

// The input lacks the rows and columns of `edges`. An infinite tap and a bias of -0 show whether a tap was left out or
// met a zero.
void Check(const Kernel& k, int64_t rows, int64_t cols, int edges) {
  const int64_t top = (edges & kDsconvTop) != 0, left = (edges & kDsconvLeft) != 0;
  // This is the input needed for the wanted output, less one row for each edge that is missing.
  // With filter 3, stride 2 and 3 output rows it is 2 * 2 + 3 = 7, or 5 when both top and bottom
  // are missing.
  const int64_t in_rows = (rows - 1) * k.stride + k.filter - top - ((edges & kDsconvBottom) != 0);
  const int64_t in_cols = (cols - 1) * k.stride + k.filter - left - ((edges & kDsconvRight) != 0);
  // Odd row counts get one column of padding, so a kernel that steps by the width instead of the
  // stride reads the wrong points.
  const int64_t in_stride = in_cols + rows % 2;
  if (in_rows < 1 || in_cols < 1) return;

  // The last input row has no padding behind it, so the buffer ends with the last value that a
  // kernel needs.
  GuardedFloats in(4 * ((in_rows - 1) * in_stride + in_cols)), taps(4 * k.filter * k.filter), bias(4);
  GuardedFloats out(4 * rows * cols), expected(4 * rows * cols);
  in.Fill(1u), taps.Fill(2u), bias.Fill(3u);
  for (size_t i = 0; i < in.size(); i += 4) {
    // Padding is NaN, which would spread into any sum that used it. In the other columns lane 1 is
    // 0, so there the sign of the resulting zero can be checked.
    if (i / 4 % in_stride >= size_t(in_cols))
      std::fill_n(&in[i], 4, NAN);
    else
      in[i + 1] = 0;
  }
  bias[1] = -0.0f;
  // These are lane 0 of the first and the last tap. At the top left output with both edges
  // missing, the first tap lies outside the input: infinity times 0 gives NaN, while a tap that is
  // left out adds nothing.
  taps[0] = taps[taps.size() - 4] = INFINITY;

  // The definition: the bias, then the taps row by row, each by one fused step.
  for (int64_t i = 0; i < 4 * rows * cols; ++i) {
    // Finds the input point under the first tap, which is -1 on a missing edge. With 5 columns,
    // stride 2 and top and left missing, i = 30 is lane 2 of point 7, thus row 1 and column 2, and
    // y = 1, x = 3.
    const int64_t lane = i % 4, y = i / 4 / cols * k.stride - top, x = i / 4 % cols * k.stride - left;
    float sum = bias[lane];
    for (int tap = 0; tap < k.filter * k.filter; ++tap) {
      const int64_t row = y + tap / k.filter, col = x + tap % k.filter;
      const bool inside = row >= 0 && row < in_rows && col >= 0 && col < in_cols;
      if (inside || k.border != kLeftOut)
        sum = std::fma(taps[4 * tap + lane], inside ? in[4 * (row * in_stride + col) + lane] : 0.0f, sum);
    }
    // A NaN fails the comparison and stays, while -0 passes it and becomes +0.
    expected[i] = k.relu && sum <= 0 ? 0.0f : sum;
  }

  bool kept;
  // The kernels that leave taps out get no edges, as they are checked only with all four missing.
  // The remainders count from 1: 13 columns give 1 + 11 % 4 = 4 and 1 + 11 % 2 = 2, and 7 rows
  // give 5 / 2 * 2 = 4.
  if (k.arguments == 10)
    kept = Call(k.function, 0, in.data(), rows, 1 + (cols - 2) % 4, in_stride, cols, taps.data(), 1 + (cols - 2) % 2,
                (rows - 2) / 2 * 2, bias.data(), out.data());
  else if (k.border == kLeftOut)
    kept = Call(k.function, 0, in.data(), rows, 1 + (cols - 2) % 4, in_stride, cols, taps.data(), bias.data(),
                out.data(), cols - 1);
  else
    kept = Call(k.function, 0, in.data(), rows, cols, in_stride, cols, taps.data(), bias.data(), out.data(), edges);
  EXPECT_TRUE(kept && out.SameBits(expected) && out.FrontIntact())
      << k.name << " " << rows << " x " << cols << " edges " << edges;
}

TEST(Dsconv, EqualsThePlainSum) {
  // Kernels that leave taps out run with this value only, those with the border in the plane with
  // 0 only, and those that meet zeros with every value from 0 up to it.
  const int kAllEdges = kDsconvTop | kDsconvLeft | kDsconvRight | kDsconvBottom;
  for (const Kernel& k : kKernels)
    for (int64_t rows = k.min_rows; rows < 8; ++rows)
      for (int64_t cols = k.min_cols; cols < 14; ++cols)
        for (int edges = k.border == kLeftOut ? kAllEdges : 0; edges <= (k.border == kHeld ? 0 : kAllEdges); ++edges)
          Check(k, rows, cols, edges);
}

}  // namespace
