/*
 * Compares the direct matrix product kernels bit for bit with Product::Run, which spells out data
 * layout and order of summing. Check fills the arrays, runs both sides and compares whole outputs,
 * gaps included. Plain kernels come in pairs, one that starts a sum and one that continues it, and
 * others add a bias and apply a lower limit. Two small tests at the end cover the sign of zero and
 * the columns beyond a tail.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/kernel_call.h"

namespace {

struct Kernel {
  // A kernel handles height rows at a time and block columns per pass, and the last pass has tail
  // columns.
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

// Forms from kBias on add the bias, which Run tests by comparing, so they must stay last. kBias3
// leaves out each fourth input channel.
enum Form { kFirst, kAdds, kBias, kBias3 };

// One fused chain per output with ascending input channel. Only kBias and kBias3 have planes longer than n.
struct Product {
  int height, m, n, k;
  // Distance in columns from one plane of four channels to the next, in input and output. Without
  // a value there is no gap.
  int b_plane = n, c_plane = n;
  float lowest = 0;

  void Run(Form form, const float* a, const float* b, float* c, const float* bias) const {
    for (int row = 0; row < m; ++row)
      for (int column = 0; column < n; ++column) {
        // Rows lie in planes of four: with planes of 7 columns, row 5 and column 2 is at (7 + 2) *
        // 4 + 1 = 37.
        float& out = c[(row / 4 * c_plane + column) * 4 + row % 4];
        float sum = out;
        for (int step = 0; step < k; ++step) {
          // The skipped channel still has its place in the weights and in the input.
          if (form == kBias3 && step % 4 == 3) continue;
          // Weights lie in panels of height rows, step by step: for height 8 and k = 4, row 9 and
          // step 2 is at 32 + 16 + 1 = 49.
          const float weight = a[row / height * height * k + step * height + row % height];
          const float input = b[(step / 4 * b_plane + column) * 4 + step % 4];
          // Unless it continues an old sum, the chain starts with a plain product, so that the old
          // output is not read and a product of -0 keeps its sign.
          sum = step || form == kAdds ? std::fma(weight, input, sum) : weight * input;
        }
        if (form >= kBias) sum = std::max(sum + bias[row], lowest);
        out = sum;
      }
  }
};

void Check(const Product& p, Form form, const void* function) {
  GuardedFloats a(p.m * p.k), b(p.k * p.b_plane), c(p.m * p.c_plane), expected(p.m * p.c_plane), bias(p.m);
  a.Fill(1u), b.Fill(2u), bias.Fill(4u);
  for (GuardedFloats* out : {&c, &expected}) {
    // Only kAdds may read the output. For the others it starts as NaN, which would show in the
    // result, and NaN in the gaps must survive.
    if (form == kAdds)
      out->Fill(3u);
    else
      out->Fill([](size_t) { return NAN; });
  }
  p.Run(form, a.data(), b.data(), expected.data(), bias.data());
  // The lower limit travels in the float register. The plain kernels take only the first six
  // arguments.
  const bool kept =
      Call(function, p.lowest, a.data(), b.data(), c.data(), p.m, p.n, p.k, bias.data(), p.b_plane, p.c_plane);
  EXPECT_TRUE(kept && c.SameBits(expected) && c.FrontIntact())
      << "form " << form << ", " << p.height << ": " << p.m << " " << p.n << " " << p.k;
}

TEST(SgemmDirect, EqualsThePlainProduct) {
  for (const Kernel& kernel : kKernels)
    for (int k : {4, 8, 12})
      for (int blocks : {0, 1, 2}) {
        // For height 12, block 7 and tail 3, one block gives 24 rows and 10 columns, two give 12
        // rows and 17 columns.
        const Product product{kernel.height, kernel.height * (1 + blocks % 2), kernel.tail + blocks * kernel.block, k};
        Check(product, kFirst, (void*)kernel.first);
        Check(product, kAdds, (void*)kernel.adds);
      }
}

TEST(SgemmDirect, AddsTheBias) {
  const struct {
    int height;
    Form form;
    SgemmDirectBiasFn* function;
  } kCases[] = {
      {12, kBias, sgemm_direct_m12_bias}, {8, kBias, sgemm_direct_m8_bias},     {4, kBias, sgemm_direct_m4_bias},
      {8, kBias3, sgemm_direct_m8_bias3}, {8, kBias, sgemm_direct_m8_bias_a53}, {8, kBias, sgemm_direct_m8_bias_a55},
  };
  for (const auto& [height, form, function] : kCases)
    for (int k : {4, 8, 12})
      for (int n = 1; n < 32; ++n)
        Check({height, height * (1 + n % 2), n, k, n + n % 3, n + n % 2, n % 5 ? 0.0f : -INFINITY}, form,
              (void*)function);
}

// A sum that started from a cleared register would end as +0.
TEST(SgemmDirect, MinusZeroStays) {
  GuardedFloats a(16), b(4), c(4);
  // Each product is -1 * 0 = -0, and a sum of only such terms stays -0.
  a.Fill([](size_t) { return -1.0f; }), b.Fill([](size_t) { return 0.0f; });
  sgemm_direct_kernel_armv8_m4n1_first(a.data(), b.data(), c.data(), 4, 1, 4);
  for (float value : c.values()) EXPECT_TRUE(value == 0 && std::signbit(value));
}

// With more columns left than its tail a kernel leaves the last ones alone.
TEST(SgemmDirect, TheNameGivesTheTail) {
  GuardedFloats a(32), b(5 * 4), c(5 * 8);
  a.Fill(1u), b.Fill(2u), c.Fill([](size_t) { return 7.0f; });
  sgemm_direct_kernel_armv8_m8n3_first(a.data(), b.data(), c.data(), 8, 5, 4);
  // Each plane of four rows has 5 columns, or 20 floats. The tail of 3 columns fills the first 12.
  for (int i = 0; i < 40; ++i) EXPECT_EQ(c[i] == 7.0f, i % 20 >= 12) << i;
}

}  // namespace
