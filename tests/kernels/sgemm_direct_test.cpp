/*
 * Compares matrix product kernels with a plain triple loop. Reference defines the packed layouts
 * and the order of the fused steps, and Check fills the operands, runs both and compares bits. The
 * first test covers each kernel with several sizes in up to three forms. The last two pin the sign
 * of zero and the columns that a kernel leaves untouched.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "kernels/asm/armv8_kernels.h"
#include "kernels/kernel_call.h"

namespace {

// A kernel handles height rows at a time and block columns, with tail columns left for the end.
// The first function overwrites the output, the second adds to it.
struct Kernel {
  int height, block, tail;
  SgemmDirectKernelFn *first, *adds;
};

#define KERNEL(height, block, tail)                                            \
  {                                                                            \
    height, block, tail, sgemm_direct_kernel_armv8_m##height##n##tail##_first, \
        sgemm_direct_kernel_armv8_m##height##n##tail                           \
  }
const Kernel kKernels[] = {
    KERNEL(12, 7, 7),  KERNEL(12, 7, 6),  KERNEL(12, 7, 5),  KERNEL(12, 7, 4),  KERNEL(12, 7, 3),  KERNEL(12, 7, 2),
    KERNEL(12, 7, 1),  KERNEL(8, 10, 10), KERNEL(8, 10, 9),  KERNEL(8, 10, 8),  KERNEL(8, 10, 7),  KERNEL(8, 10, 6),
    KERNEL(8, 10, 5),  KERNEL(8, 10, 4),  KERNEL(8, 10, 3),  KERNEL(8, 10, 2),  KERNEL(8, 10, 1),  KERNEL(4, 15, 15),
    KERNEL(4, 15, 14), KERNEL(4, 15, 13), KERNEL(4, 15, 12), KERNEL(4, 15, 11), KERNEL(4, 15, 10), KERNEL(4, 15, 9),
    KERNEL(4, 15, 8),  KERNEL(4, 15, 7),  KERNEL(4, 15, 6),  KERNEL(4, 15, 5),  KERNEL(4, 15, 4),  KERNEL(4, 15, 3),
    KERNEL(4, 15, 2),  KERNEL(4, 15, 1),
};
#undef KERNEL

// kFirst and kBias ignore what the output held, and kAdds continues from it. kBias also adds one
// bias per row and applies a lower bound.
enum Form { kFirst, kAdds, kBias };

// One fused chain per output with ascending input channel.
void Reference(int height, Form form, const float* a, const float* b, float* c, int m, int n, int k, const float* bias,
               float lowest) {
  for (int row = 0; row < m; ++row)
    for (int column = 0; column < n; ++column) {
      // The output keeps four rows together. With n = 10, row 5 and column 2 are at (1 * 10 + 2) *
      // 4 + 1 = 49.
      float& out = c[(row / 4 * n + column) * 4 + row % 4];
      float sum = out;
      for (int step = 0; step < k; ++step) {
        // Weights are packed in panels of height rows, step by step. With height 12 and k = 4, row
        // 13 at step 2 is at 48 + 24 + 1 = 73. The input below uses the layout of the output, with
        // the step in place of the row.
        const float weight = a[row / height * height * k + step * height + row % height];
        const float input = b[(step / 4 * n + column) * 4 + step % 4];
        // The first step is a bare product unless the form adds, because a fused step onto +0
        // would turn a product of -0 into +0.
        sum = step || form == kAdds ? std::fma(weight, input, sum) : weight * input;
      }
      if (form == kBias) sum = std::max(sum + bias[row], lowest);
      out = sum;
    }
}

void Check(const Kernel& kernel, Form form, const void* function, int m, int n, int k) {
  GuardedFloats a(m * k), b(k * n), c(m * n), expected(m * n), bias(m);
  // The output and the expected values share a seed, so the adding form starts from the same
  // numbers in both.
  a.Fill(1u), b.Fill(2u), c.Fill(3u), expected.Fill(3u), bias.Fill(4u);
  // A kernel that should overwrite but reads the old output would carry NaN into its result.
  if (form != kAdds) c.Fill([](size_t) { return NAN; });
  // Minus infinity makes the lower bound do nothing, and 0 cuts off negative sums. Thus k = 4
  // shows the plain bias and the larger k show the bound.
  const float lowest = k == 4 ? -INFINITY : 0.0f;
  Reference(kernel.height, form, a.data(), b.data(), expected.data(), m, n, k, bias.data(), lowest);
  const bool kept = Call(function, lowest, a.data(), b.data(), c.data(), m, n, k, bias.data());
  EXPECT_TRUE(kept && c.SameBits(expected) && c.FrontIntact())
      << kernel.height << "x" << kernel.tail << " form " << form << ": " << m << " " << n << " " << k;
}

TEST(SgemmDirect, EqualsThePlainProduct) {
  const std::pair<int, SgemmDirectBiasFn*> with_bias[] = {
      {12, sgemm_direct_m12_bias}, {8, sgemm_direct_m8_bias}, {4, sgemm_direct_m4_bias}};
  for (const Kernel& kernel : kKernels)
    for (int k : {4, 8, 12})
      for (int blocks : {0, 1, 2}) {
        // The tail follows whole blocks: 12 x 7 with a tail of 3 runs with n = 3, 10 and 17. One
        // block goes with two panels of rows, the other counts with one.
        const int n = kernel.tail + blocks * kernel.block, m = kernel.height * (1 + blocks % 2);
        Check(kernel, kFirst, (void*)kernel.first, m, n, k);
        Check(kernel, kAdds, (void*)kernel.adds, m, n, k);
        // There is one bias function per height and none per tail, so it runs again for each tail
        // and must split the columns itself.
        for (const auto& [height, function] : with_bias)
          if (height == kernel.height) Check(kernel, kBias, (void*)function, m, n, k);
      }
}

// A sum that started from a cleared register would end as +0.
TEST(SgemmDirect, MinusZeroStays) {
  GuardedFloats a(16), b(4), c(4);
  a.Fill([](size_t) { return -1.0f; }), b.Fill([](size_t) { return 0.0f; });
  sgemm_direct_kernel_armv8_m4n1_first(a.data(), b.data(), c.data(), 4, 1, 4);
  // Both zeros compare equal to 0, so signbit has to tell them apart.
  for (float value : c.values()) EXPECT_TRUE(value == 0 && std::signbit(value));
}

// With more columns left than its tail a kernel leaves the last ones alone.
TEST(SgemmDirect, TheNameGivesTheTail) {
  GuardedFloats a(32), b(5 * 4), c(5 * 8);
  a.Fill(1u), b.Fill(2u), c.Fill([](size_t) { return 7.0f; });
  sgemm_direct_kernel_armv8_m8n3_first(a.data(), b.data(), c.data(), 8, 5, 4);
  // Four rows of 5 columns take 20 floats, and the 3 columns that are written take the first 12 of
  // them. The rest must still be 7.
  for (int i = 0; i < 40; ++i) EXPECT_EQ(c[i] == 7.0f, i % 20 >= 12) << i;
}

}  // namespace
