/*
 * Runs Gemm on all four transposition forms, with several block sizes and scale factors, and
 * compares with a plain fused sum. The result must not depend on layout or blocks, down to the
 * last bit. Both sides read the matrices through the same operands, so a form differs only in its
 * steps.
 */
#include "network/kernels/gemm.h"

#include <gtest/gtest.h>

#include <cmath>

#include "network/kernels/kernel_call.h"

namespace {

struct Case {
  int m, n, k;
  kernels::GemmBlocks blocks;
};
// The last case has no steps at all: the product is zero, but the output must still be scaled or
// cleared.
const Case kCases[] = {
    {1, 1, 1, {4, 4, 4, 4, 4}},         {5, 13, 7, {8, 16, 8, 8, 16}},      {21, 40, 30, {24, 40, 12, 8, 12}},
    {21, 40, 30, {16, 24, 12, 16, 12}}, {30, 25, 16, {24, 24, 16, 24, 24}}, {3, 12, 0, {4, 12, 4, 4, 12}},
};

TEST(Gemm, EveryLayoutAndBlockGivesTheSameBits) {
  for (const auto& [m, n, k, blocks] : kCases)
    for (int form = 0; form < 4; ++form)
      for (float beta : {0.0f, 0.5f})
        for (float alpha : {1.0f, 0.3f}) {
          const bool a_transposed = form & 1, b_transposed = form & 2;
          // Each matrix has a different gap behind its rows, so mixed up row distances show.
          const int lda = (a_transposed ? m : k) + 1, ldb = (b_transposed ? k : n) + 2, ldc = n + 3;
          GuardedFloats a(lda * (a_transposed ? k : m)), b(ldb * (b_transposed ? n : k)), c(m * ldc), expected(m * ldc);
          GuardedFloats workspace(blocks.WorkspaceFloats());
          a.Fill(1u), b.Fill(2u), c.Fill(3u), expected.Fill(3u);
          // The gaps keep their random values, and the final comparison covers them too, so a
          // write past column n is noticed.
          if (beta == 0)
            for (int i = 0; i < m * ldc; ++i)
              if (i % ldc < n) c[i] = NAN;  // must not be read
          // A step to the next row of the left operand or column of the right one, then a step
          // along the shared extent. Transposing swaps the two.
          const kernels::GemmOperand left{a.data(), a_transposed ? 1 : lda, a_transposed ? lda : 1};
          const kernels::GemmOperand right{b.data(), b_transposed ? ldb : 1, b_transposed ? 1 : ldb};
          for (int i = 0; i < m; ++i)
            for (int j = 0; j < n; ++j) {
              float sum = 0;
              for (int step = 0; step < k; ++step)
                sum = std::fma(left.data[i * left.next + step * left.next_step],
                               right.data[j * right.next + step * right.next_step], sum);
              float& out = expected[i * ldc + j];
              // With beta 0 the old value is left out, as 0 times NaN would still be NaN.
              out = beta == 0 ? alpha * sum : std::fma(beta, out, alpha * sum);
            }
          kernels::Gemm(m, n, k, left, right, blocks, workspace.data(), c.data(), ldc, alpha, beta);
          EXPECT_TRUE(c.SameBits(expected) && workspace.FrontIntact() && c.FrontIntact())
              << m << " " << n << " " << k << " form " << form << " beta " << beta;
        }
}

}  // namespace
