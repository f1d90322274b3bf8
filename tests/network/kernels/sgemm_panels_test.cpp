// The products over panels of 12 columns, and the fully connected kernels.
#include <gtest/gtest.h>

#include <cmath>

#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/kernel_call.h"

namespace {

// An assembly kernel as an untyped address, with the size of the blocks that must end its panels.
// The kernels have different signatures, which is why the pointer is void and goes through Call.
struct NchwKernel {
  const void* run;
  int rows, columns;  // of the last blocks
  bool short_counts = false;
};
// sgemm_nchw_a55 has six rows because one function is tried with each of the six endings that the
// other names split among themselves.
const NchwKernel kNchwKernels[] = {
    {(void*)vrk3_sgemm_nchw_kernel_armv8_m2n3, 8, 12},
    {(void*)vrk3_sgemm_nchw_kernel_armv8_m2n2, 8, 8},
    {(void*)vrk3_sgemm_nchw_kernel_armv8_m2n1, 8, 4},
    {(void*)vrk3_sgemm_nchw_kernel_armv8_m1n3, 4, 12},
    {(void*)vrk3_sgemm_nchw_kernel_armv8_m1n2, 4, 8},
    {(void*)vrk3_sgemm_nchw_kernel_armv8_m1n1, 4, 4},
    {(void*)sgemm_small_kernel_armv8_m8n12, 8, 12, true},
    {(void*)sgemm_small_kernel_armv8_m8n8, 8, 8, true},
    {(void*)sgemm_small_kernel_armv8_m8n4, 8, 4, true},
    {(void*)sgemm_small_kernel_armv8_m4n12, 4, 12, true},
    {(void*)sgemm_small_kernel_armv8_m4n8, 4, 8, true},
    {(void*)sgemm_small_kernel_armv8_m4n4, 4, 4, true},
    {(void*)sgemm_nchw_a55, 8, 12},
    {(void*)sgemm_nchw_a55, 8, 8},
    {(void*)sgemm_nchw_a55, 8, 4},
    {(void*)sgemm_nchw_a55, 4, 12},
    {(void*)sgemm_nchw_a55, 4, 8},
    {(void*)sgemm_nchw_a55, 4, 4},
};

// Where an element lies in panels whose blocks have `block` rows or columns, the last one perhaps fewer.
int InPanel(int index, int count, int block, int depth, int step) {
  // The blocks before this one are whole and take first * depth elements. With 12 rows in blocks
  // of 8 and a depth of 2, row 9 in step 1 has first = 8 and a block of only 4: 8 * 2 + 1 * 4 + 1
  // = 21.
  const int first = index / block * block;
  return first * depth + step * std::min(block, count - first) + index - first;
}

TEST(SgemmNchw, EqualsThePlainProduct) {
  for (const NchwKernel& kernel : kNchwKernels)
    for (int k : {2, 4, 6, 12})
      for (int blocks : {1, 2, 3}) {
        // Only the last block is short: three blocks with an ending of 4 x 8 give 8 * 2 + 4 = 20
        // rows and 12 * 2 + 8 = 32 columns.
        const int m = 8 * (blocks - 1) + kernel.rows, n = 12 * (blocks - 1) + kernel.columns;
        GuardedFloats a(m * k), b(k * n), c(m * n), expected(m * n);
        // c and expected share a seed because these kernels add to what C already holds.
        a.Fill(1u), b.Fill(2u), c.Fill(3u), expected.Fill(3u);
        for (int row = 0; row < m; ++row)
          for (int column = 0; column < n; ++column) {
            const int top = row / 8 * 8, height = std::min(8, m - top);
            const int left = column / 12 * 12, width = std::min(12, n - left);
            // C is cut into tiles, and each is stored row by row at its own width. In a 12 x 24
            // product, row 9 and column 13 lie at 8 * 24 + 12 * 4 + 1 * 12 + 1 = 253.
            float& out = expected[top * n + left * height + (row - top) * width + column - left];
            for (int step = 0; step < k; ++step)
              out = std::fma(a[InPanel(row, m, 8, k, step)], b[InPanel(column, n, 12, k, step)], out);
          }
        // The counts of the second names have 32 bits: what stands above them means nothing.
        const int64_t above = kernel.short_counts ? int64_t{7} << 32 : 0;
        const bool kept = Call(kernel.run, 0, a.data(), b.data(), c.data(), m + above, n + above, k + above);
        EXPECT_TRUE(kept && c.SameBits(expected) && c.FrontIntact()) << m << " " << n << " " << k;
      }
}

// These kernels overwrite C, so neither c nor expected is filled. They take the depth as an even
// part and a rest: 27 goes in as 26 and 1.
TEST(SgemmCto4c, EqualsThePlainProduct) {
  for (int height : {8, 4})
    for (int k : {2, 3, 4, 5, 6, 27})
      for (int blocks : {1, 2}) {
        const int m = height * blocks, n = 12 * (3 - blocks);
        GuardedFloats a(m * k), b(k * n), c(m * n), expected(m * n);
        a.Fill(1u), b.Fill(2u);
        for (int row = 0; row < m; ++row)
          for (int column = 0; column < n; ++column) {
            const int tile = row / height * n / 12 + column / 12;
            // A tile holds its rows in fours, with the four values of a column side by side. For
            // height 8 and n = 12, row 13 and column 3 are in tile 1, at (8 + 4) * 12 + 3 * 4 + 1
            // = 157.
            float& out = expected[(tile * height + row % height / 4 * 4) * 12 + column % 12 * 4 + row % 4];
            for (int step = 0; step < k; ++step) {
              const float left = a[InPanel(row, m, height, k, step)], right = b[InPanel(column, n, 12, k, step)];
              out = step ? std::fma(left, right, out) : left * right;
            }
          }
        const auto run = height == 8 ? sgemm_small_kernel_armv8_m8n12_cto4c : sgemm_small_kernel_armv8_m4n12_cto4c;
        const bool kept = Call((void*)run, 0, a.data(), b.data(), c.data(), m, n, k / 2 * 2, k % 2);
        EXPECT_TRUE(kept && c.SameBits(expected) && c.FrontIntact()) << m << " " << n << " " << k;
      }
}

TEST(FullyConnected, EqualsThePlainProduct) {
  for (const auto run : {fc_kernel_armv8, fc_kernel_in_order})
    for (int k : {4, 8, 12})
      for (int m : {4, 8, 60, 64, 124, 132}) {
        GuardedFloats x(k), w(m * k), y(m), expected(m);
        x.Fill(1u), w.Fill(2u), y.Fill(3u), expected.Fill(3u);
        const float* weights = w.data();
        // Blocks of 64 rows are halved until they fit and do not grow again: 124 rows become 64,
        // 32, 16, 8 and 4. As first is below m, a block of 1 would always fit, so the halving
        // ends.
        for (int first = 0, block = 64; first < m; first += block, weights += block * k) {
          while (first + block > m) block /= 2;
          // The weights of one step lie together, one for each row of the block, so the stride
          // between steps shrinks with the block.
          for (int i = 0; i < block; ++i)
            for (int step = 0; step < k; ++step)
              expected[first + i] = std::fma(weights[step * block + i], x[step], expected[first + i]);
        }
        const bool kept = Call((void*)run, 0, m, k, x.data(), w.data(), y.data());
        EXPECT_TRUE(kept && y.SameBits(expected) && y.FrontIntact()) << m << " " << k;
      }
}

}  // namespace
