/*
 * Checks matrix and vector functions against results worked out by hand and against plain loops.
 * The four product forms share one table, so a single test body runs them all, first on 2 x 2
 * matrices and then on large ones. Many outputs start as NaN, so a function that lets old contents
 * in despite a factor of 0 fails. Several tests reuse an output as the next call's old contents,
 * so the order of their calls matters.
 */
#include "network/fmath/fmath.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numeric>

#include "network/kernels/kernel_call.h"

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;
using namespace QMT::fmath;

namespace {

using Floats = std::vector<float>;

struct Form {
  const char* name;
  decltype(armGemmNNGetSize<float>)* size;
  decltype(armGemmNN<float>)* run;
  bool a_transposed, b_transposed;
  // Expected product, row by row, after the transpositions of the form. For NT the first value is
  // 1 * 5 + 2 * 6 = 17, for NN it is 1 * 5 + 2 * 7 = 19.
  Floats small;  // [1 2][3 4] times [5 6][7 8]
};
const Form kForms[] = {
    {"NN", armGemmNNGetSize<float>, armGemmNN<float>, false, false, {19, 22, 43, 50}},
    {"NT", armGemmNTGetSize<float>, armGemmNT<float>, false, true, {17, 23, 39, 53}},
    {"TN", armGemmTNGetSize<float>, armGemmTN<float>, true, false, {26, 30, 38, 44}},
    {"TT", armGemmTTGetSize<float>, armGemmTT<float>, true, true, {23, 31, 34, 46}},
};

TEST(Fmath, Products) {
  for (const auto& [name, size, run, a_transposed, b_transposed, small] : kForms) {
    const float a[] = {1, 2, 3, 4}, b[] = {5, 6, 7, 8};
    // The size functions return bytes, hence the division by 4.
    Floats c(4, NAN), workspace(size(0, 2, 2, 2, 1, 1, 1) / 4);
    run(0, 2, 2, 2, 2, a, 2, b, workspace.data(), 2, c.data(), 1, 0);
    EXPECT_EQ(c, small) << name;

    // More than one block each way. The workspace may start at any float.
    const int m = 70, n = 510, k = 260, lda = a_transposed ? m : k, ldb = b_transposed ? k : n;
    // The guarded arrays end exactly at their last float, so an access beyond a matrix or beyond
    // the reported workspace faults.
    GuardedFloats left(m * k), right(k * n), out(m * n), expected(m * n), area(size(0, m, n, k, 1, 1, 1) / 4);
    left.Fill(1u), right.Fill(2u), out.Fill(3u), expected.Fill(3u);
    run(0, m, n, k, lda, left.data(), ldb, right.data(), area.data(), n, out.data(), 0.5, 2);
    // Steps of 23 and 101 sample the result to keep the plain loop cheap. Row 69, the last one, is
    // among the samples.
    for (int i = 0; i < m; i += 23)
      for (int j = 0; j < n; j += 101) {
        float sum = 0;
        for (int step = 0; step < k; ++step)
          sum = std::fma(a_transposed ? left[step * m + i] : left[i * k + step],
                         b_transposed ? right[j * k + step] : right[step * n + j], sum);
        // Equality is exact: the sum must be one fused chain over ascending steps, even across
        // blocks, and the factor 0.5 is applied once to the finished sum.
        EXPECT_EQ(out[i * n + j], std::fma(2.0f, expected[i * n + j], 0.5f * sum)) << name;
      }
  }
}

// Slices of a product run in the area of the widest, and areas follow each other.
TEST(Fmath, WorkspaceGrowsWithEachExtent) {
  const auto size = [](ul m, ul n, ul k) { return armGemmNNGetSize<float>(0, m, n, k, 1, 1, 1); };
  EXPECT_EQ(size(10000, 10000, 10000), 710656u);
  for (ul i = 1; i < 600; ++i) {
    // A multiple of 64 bytes keeps the alignment of whatever area is laid behind this one.
    EXPECT_EQ(size(i, 30, 40) % 64, 0u);
    EXPECT_GE(size(i + 1, 30, 40), size(i, 30, 40));
    EXPECT_GE(size(30, i + 1, 40), size(30, i, 40));
    EXPECT_GE(size(30, 40, i + 1), size(30, 40, i));
  }
}

TEST(Fmath, RowsAndColumns) {
  Floats in(14);  // two rows of 6, 7 apart
  std::iota(in.begin(), in.end(), 1.0f);
  Floats out(2, NAN);
  // The seventh value of each row lies outside the 6 columns and must be skipped: 2 * (1 + ... +
  // 6) = 42 and 2 * (8 + ... + 13) = 126.
  armMatrixSumByRow(0, 2, 6, 7, 2.0f, in.data(), 0.0f, out.data());
  EXPECT_THAT(out, ElementsAre(42, 126));
  // Now all 7 columns count, and half of the previous output is added: 28 + 21 = 49 and 77 + 63 =
  // 140.
  armMatrixGetSum(0, 2, 7, 1.0f, in.data(), 0.5f, out.data());
  EXPECT_THAT(out, ElementsAre(49, 140));
  // The vector is the first row of the matrix itself, so the first result is the sum of the
  // squares of 1 to 7, which is 140.
  armMatrixGemv_n(0, 2, 7, 1.0f, in.data(), in.data(), 0.0f, out.data());
  EXPECT_THAT(out, ElementsAre(140, 336));

  Floats columns(6, NAN);
  armMatrixSumByCol(0, 2, 6, 7, 1.0f, in.data(), 0.0f, columns.data());
  EXPECT_THAT(columns, ElementsAre(9, 11, 13, 15, 17, 19));
  Floats turned(12, NAN);
  armMatrixTranspose(0, 2, 6, 7, in.data(), 2, turned.data());
  EXPECT_THAT(turned, ElementsAre(1, 8, 2, 9, 3, 10, 4, 11, 5, 12, 6, 13));

  Floats c(10, 10);
  const float v[] = {1, 2, 3, 4, 5};
  // The last two arguments scale the vector and the old contents: 2 * 1 + 1 * 10 = 12. The next
  // call has 0 for the old contents and replaces them.
  armMatrixAddRowVector(0, 2, 5, 5, v, c.data(), 2, 1);
  EXPECT_THAT(c, ElementsAre(12, 14, 16, 18, 20, 12, 14, 16, 18, 20));
  armMatrixAddColVector(0, 2, 5, 5, v, c.data(), 1, 0);
  EXPECT_THAT(c, ElementsAre(1, 1, 1, 1, 1, 2, 2, 2, 2, 2));
}

TEST(Fmath, RowsOfEqualValuesBecomeZero) {
  Floats row(7, 0.1f);
  // Both calls work in place. An average that is off by one rounding step would leave about 7.5e-9
  // in each element, which would not be zero after the division, so the average must be exact
  // here.
  armMatrixSubAverageSumByRow(0, 1, 7, 7, row.data(), row.data());
  armMatrixDivRmsByRow(1, 7, 7, row.data(), row.data(), 1e-9f);
  EXPECT_THAT(row, Each(0.0f));
}

TEST(Fmath, Softmax) {
  for (float alpha : {1.0f, 2.0f}) {  // two ways to compute it
    Floats row = {1, 2, 3, 4, 5, 6}, out(6, NAN);
    armMatrixProbByRow(0, 1, 6, 6, alpha, row.data(), 0.0f, out.data());
    // 0.6336913 is the share of the largest element, 1 / (1 + e^-1 + ... + e^-5). Each element
    // before it has 1/e of its successor's share.
    for (int i = 0; i < 6; ++i) EXPECT_NEAR(out[i], alpha * 0.6336913 * std::exp(i - 5.0), 1e-6);
    armMatrixSubMaxByRow(0, 1, 6, 6, row.data(), row.data());
    EXPECT_THAT(row, ElementsAre(-5, -4, -3, -2, -1, 0));
  }
  // Without first subtracting the row's maximum each exponential would underflow to 0 and the
  // division would be 0 / 0. Five equal values must share 1 evenly.
  Floats low(5, -500.0f);  // far below what a float's exponential can hold
  armMatrixProbByRow(0, 1, 5, 5, 1.0f, low.data(), 0.0f, low.data());
  EXPECT_THAT(low, Each(FloatNear(0.2f, 1e-7f)));
}

TEST(Fmath, Exponential) {
  Floats values;
  // Below about -87.3 the results are smaller than the smallest normal float, and the relative
  // bound has to hold there too.
  for (float x = -88.3f; x < 88.3f; x += 0.37f) values.push_back(x);
  Floats out(values.size());
  armVectorExp(values.size(), values.data(), out.data());
  for (size_t i = 0; i < out.size(); ++i) EXPECT_NEAR(out[i] / std::exp(double{values[i]}), 1, 1e-6) << values[i];
  // Infinite inputs give a positive and a finite result, not 0 and infinity, while NaN passes
  // through.
  Floats ends = {-INFINITY, INFINITY, NAN};
  armVectorExp(3, ends.data(), ends.data());
  EXPECT_TRUE(ends[0] > 0 && std::isfinite(ends[1]) && std::isnan(ends[2]));
}

TEST(Fmath, ElementByElement) {
  const Floats a = {1, -2, 3, -4, 5, -6, 7}, b = {2, 2, 2, 2, 2, 2, 2};
  const float* const inputs[] = {a.data(), b.data()};
  const float coef[] = {2, 3};
  Floats out(7, 100);
  // The range 1 to 6 excludes its end, so elements 0 and 6 keep their 100.
  armEltwise_max_special(2, 1, 6, inputs, out.data());
  EXPECT_THAT(out, ElementsAre(100, 2, 3, 2, 5, 2, 100));
  // The old output is added to the weighted sum: the first element is 100 + 2 * 1 + 3 * 2 = 108.
  armEltwise_sum_normal(2, 0, 7, inputs, out.data(), coef, 1.0f, 1.0f);
  EXPECT_THAT(out, ElementsAre(108, 4, 15, 0, 21, -4, 120));
  armEltwise_prod_special(2, 0, 7, inputs, out.data());
  EXPECT_THAT(out, ElementsAre(2, -4, 6, -8, 10, -12, 14));
}

}  // namespace
