/*
 * Runs the small matrix kernels, which take blocks of 8 or 4 rows and up to 10 columns, and
 * compares them with a scalar product. A table describes the shape that each kernel ends with;
 * Reference computes the product in the same packed layout, and Place tells where an element of C
 * lies. Results must agree bit for bit, so the reference keeps to one chain of fused operations in
 * the order of the steps. A second test goes through PickSmallGemm for each number of columns from
 * 1 to 20, and a third compares with fixed numbers, independent of Reference and Place.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/kernel_call.h"
#include "network/kernels/small_gemm.h"

namespace {

struct Kernel {
  const char* name;
  SgemmSmallKernelFn* run;
  // False for a kernel that starts from the first product and ignores the old contents of C.
  bool adds;
  int full;        // columns of a whole block: 10, or 0 when there are only tails
  int tail;        // columns of the last block in each block of rows, 0 for none
  int short_rows;  // rows of the last block of rows
};

// The name is both quoted and pasted, so a failure prints the part that tells the kernels apart.
// The underscore that ends m8n4_ is part of the symbol: without it the name is that of a kernel
// for panels of 12 columns.
#define KERNEL(name, ...) \
  { #name, sgemm_small_kernel_armv8_##name, __VA_ARGS__ }
#define IN_ORDER(core)                                                                   \
  KERNEL(m8n10_##core, true, 10, 0, 0), KERNEL(m8n10_##core##_first, false, 10, 0, 0),   \
      KERNEL(m8n6_##core, true, 10, 6, 0), KERNEL(m8n6_##core##_first, false, 10, 6, 0), \
      KERNEL(m8n4_##core, true, 10, 4, 0), KERNEL(m8n4_##core##_first, false, 10, 4, 0), \
      KERNEL(m4n10_##core, true, 10, 0, 4), KERNEL(m4n10_##core##_first, false, 10, 0, 4)
const Kernel kKernels[] = {
    KERNEL(m8n10, true, 10, 0, 0),
    KERNEL(m8n10_first, false, 10, 0, 0),
    KERNEL(m8n6, true, 10, 6, 0),
    KERNEL(m8n6_first, false, 10, 6, 0),
    KERNEL(m8n4_, true, 10, 4, 0),
    KERNEL(m8n4_first, false, 10, 4, 0),
    KERNEL(m4n10, true, 10, 0, 4),
    KERNEL(m4n10_first, false, 10, 0, 4),
    KERNEL(m8n6_tg, true, 0, 6, 0),
    KERNEL(m8n4_tg, true, 0, 4, 0),
    IN_ORDER(a53),
    IN_ORDER(a55),
};
#undef IN_ORDER
#undef KERNEL

// Where an element of C lies. Every block has room for 10 columns.
int Place(int row, int column, int m, int blocks, int width = 10) {
  // A last block with fewer than 8 rows counts as 4, so m has to be a multiple of 4.
  const int top = row / 8 * 8, height = m - top < 8 ? 4 : 8;
  // For m = 12 and two blocks of columns, row 9 and column 13 lie at (8 * 2 + 1 * 4) * 10 + 0 + 3
  // * 4 + 1 = 213.
  return (top * blocks + column / width * height) * 10 + row % 8 / 4 * 40 + column % width * 4 + row % 4;
}

// One fused chain per element. Every block of B has room for 10 columns, too.
void Reference(const Kernel& kernel, const float* a, const float* b, float* c, int m, int n, int k) {
  // A kernel with only tails steps by its tail: 12 columns at a tail of 6 are two blocks, each
  // still with room for 10.
  const int width = kernel.full ? 10 : kernel.tail, blocks = (n + width - 1) / width;
  for (int row = 0; row < m; ++row)
    for (int column = 0; column < n; ++column) {
      const int block = column / width, top = row / 8 * 8, height = m - top < 8 ? 4 : 8;
      float& out = c[Place(row, column, m, blocks, width)];
      float sum = out;
      for (int step = 0; step < k; ++step) {
        const float left = a[top * k + step * height + row - top];
        // B keeps four steps of a column side by side, so k must be a multiple of 4. Block 1, k =
        // 8, step 5 and column 2 give (8 + 4) * 10 + 2 * 4 + 1 = 129.
        const float right = b[(block * k + step / 4 * 4) * 10 + column % width * 4 + step % 4];
        sum = step || kernel.adds ? std::fma(left, right, sum) : left * right;
      }
      out = sum;
    }
}

TEST(SgemmSmall, EqualsThePlainProduct) {
  for (const Kernel& kernel : kKernels)
    for (int k : {4, 8, 12, 24})
      for (int blocks : {1, 2, 3}) {
        // With short rows, 1, 2 and 3 blocks give 4, 12 and 20 rows. With a tail of 6 after whole
        // blocks, they give 6, 16 and 26 columns.
        const int m = 8 * (kernel.short_rows ? blocks - 1 : blocks) + kernel.short_rows;
        const int n = kernel.full ? 10 * (kernel.tail ? blocks - 1 : blocks) + kernel.tail : kernel.tail * blocks;
        GuardedFloats a(m * k), b(10 * blocks * k), c(m * 10 * blocks), expected(c.size());
        a.Fill(1u), b.Fill(2u), c.Fill(3u), expected.Fill(3u);
        // What lies in the unused columns of a tail does not matter.
        if (kernel.tail)
          for (int group = kernel.full ? (blocks - 1) * k / 4 : 0; group < blocks * k / 4; ++group)
            std::fill_n(&b[group * 40 + 4 * kernel.tail], 40 - 4 * kernel.tail, NAN);
        // Reference leaves the spare columns of C at their first values, so a kernel that writes
        // there fails too, as does one that lets a NaN from B into a sum.
        Reference(kernel, a.data(), b.data(), expected.data(), m, n, k);
        const bool kept = Call((void*)kernel.run, 0, a.data(), b.data(), c.data(), m, n, k);
        EXPECT_TRUE(kept && c.SameBits(expected) && c.FrontIntact()) << kernel.name << " " << m << " " << n << " " << k;
      }
}

TEST(SgemmSmall, ThereIsOneForEveryNumberOfColumns) {
  for (const int m : {8, 12})
    for (int n = 1; n <= 20; ++n)
      for (const bool first : {false, true}) {
        const int blocks = (n + 9) / 10, k = 8;
        GuardedFloats a(m * k), b(10 * blocks * k), c(m * 10 * blocks), expected(c.size());
        a.Fill(1u), b.Fill(2u), c.Fill(3u), expected.Fill(3u);
        // The reference fills whole blocks of 10, while the comparison below looks only at the n
        // columns asked for. What the picked kernel leaves in the others is free.
        Reference({"", nullptr, !first, 10, 0, m % 8}, a.data(), b.data(), expected.data(), m, 10 * blocks, k);
        const kernels::SmallGemm gemm = kernels::PickSmallGemm(m, n, first);
        // The kernel gets gemm.columns in place of n: the two belong together and must come from
        // the same pick.
        gemm.run(a.data(), b.data(), c.data(), m, gemm.columns, k);
        for (int i = 0; i < m * n; ++i) {
          const int place = Place(i / n, i % n, m, blocks);
          ASSERT_EQ(c[place], expected[place]) << m << " x " << n << ", first " << first << ": " << i;
        }
      }
}

TEST(SgemmSmall, ElementsLieInTiles) {
  GuardedFloats a(16 * 8), b(8 * 20), c(16 * 20);
  a.Fill([](size_t i) { return i % 5; }), b.Fill([](size_t i) { return i % 3; });
  for (const auto run : {sgemm_small_kernel_armv8_m8n10_first, sgemm_small_kernel_armv8_m8n10_a53_first}) {
    // A kernel that reads C, or leaves an element unwritten, makes the sum below NaN.
    c.Fill([](size_t) { return NAN; });
    run(a.data(), b.data(), c.data(), 16, 20, 8);
    // Place 0 is 0*0 + 3*1 + 1*2 + 4*0 + 2*1 + 0*2 + 3*0 + 1*1 = 8. Place 253 is row 9 and column
    // 13; place 293 is four rows further down.
    const std::pair<int, float> kValues[] = {{0, 8}, {1, 15}, {40, 11}, {80, 15}, {253, 15}, {293, 22}};
    for (const auto& [place, value] : kValues) EXPECT_EQ(c[place], value) << place;
    // The values are small whole numbers, so the float sum is exact.
    EXPECT_EQ(std::accumulate(c.data(), c.data() + c.size(), 0.0f), 5017);
  }
}

}  // namespace
