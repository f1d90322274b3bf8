/*
 * Computes matrix products, sums, softmax, row normalisation, transposes and elementwise
 * combinations of float arrays with NEON. The products differ only in the steps they hand to one
 * Gemm call, for which the caller first allocates the workspace that the matching size function
 * asks for. Sums, normalisation and elementwise operations pass generic lambdas to the kernel
 * helpers: their load yields four floats or a single one, so one formula serves both the vectors
 * and the rest of a row. Blend stores a result with alpha and beta. No state is kept between
 * calls.
 */
#include "network/fmath/fmath.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <type_traits>

#include "base/numeric.h"
#include "network/kernels/exp.h"
#include "network/kernels/gemm.h"
#include "network/kernels/lanes.h"
#include "network/kernels/transpose.h"

namespace QMT::fmath {
namespace {

using kernels::All, kernels::Blend, kernels::Fma, kernels::ForEach, kernels::Greater, kernels::LaneSum;

float RowSum(ul count, const float* in) {
  return LaneSum(count, [in](auto sum, auto load) { return sum + load(in); });
}

// Caps the blocks of a product at 64 by 504 by 256 and rounds them up to multiples of 4: m = 10
// gives 12 rows, m = 100 gives 64. WorkspaceSize and Product must both take their blocks from
// here, or the workspace would not match what Gemm uses.
kernels::GemmBlocks Blocks(ul m, ul n, ul k) {
  const auto block = [](ul count, ul most) { return static_cast<int64_t>(base::RoundUp(std::min(count, most), 4ul)); };
  const int64_t rows = block(m, 64);
  return {rows, block(n, 504), block(k, 256), std::max<int64_t>(rows, 8), 24};
}
ul WorkspaceSize(ul m, ul n, ul k) { return base::RoundUp(4ul * Blocks(m, n, k).WorkspaceFloats(), 64ul); }
void Product(ul m, ul n, ul k, kernels::GemmOperand a, kernels::GemmOperand b, float* workspace, float* c, ul ldc,
             float alpha, float beta) {
  kernels::Gemm(m, n, k, a, b, Blocks(m, n, k), workspace, c, ldc, alpha, beta);
}

}  // namespace

template <>
ul armGemmNNGetSize<float>(int, ul M, ul N, ul K, ul, ul, ul) {
  return WorkspaceSize(M, N, K);
}
template <>
void armGemmNN<float>(int, ul M, ul N, ul K, ul lda, const float* A, ul ldb, const float* B, float* workspace, ul ldc,
                      float* C, float alpha, float beta) {
  // An operand's two numbers are its steps along its own side of C and along K. A steps lda from
  // row to row and 1 along K; B is entered by columns, so 1 comes first and ldb second. A
  // transposed operand swaps its pair.
  Product(M, N, K, {A, int64_t(lda), 1}, {B, 1, int64_t(ldb)}, workspace, C, ldc, alpha, beta);
}
template <>
ul armGemmNTGetSize<float>(int, ul M, ul N, ul K, ul, ul, ul) {
  return WorkspaceSize(M, N, K);
}
template <>
void armGemmNT<float>(int, ul M, ul N, ul K, ul lda, const float* A, ul ldb, const float* B, float* workspace, ul ldc,
                      float* C, float alpha, float beta) {
  Product(M, N, K, {A, int64_t(lda), 1}, {B, int64_t(ldb), 1}, workspace, C, ldc, alpha, beta);
}
template <>
ul armGemmTNGetSize<float>(int, ul M, ul N, ul K, ul, ul, ul) {
  return WorkspaceSize(M, N, K);
}
template <>
void armGemmTN<float>(int, ul M, ul N, ul K, ul lda, const float* A, ul ldb, const float* B, float* workspace, ul ldc,
                      float* C, float alpha, float beta) {
  Product(M, N, K, {A, 1, int64_t(lda)}, {B, 1, int64_t(ldb)}, workspace, C, ldc, alpha, beta);
}
template <>
ul armGemmTTGetSize<float>(int, ul M, ul N, ul K, ul, ul, ul) {
  return WorkspaceSize(M, N, K);
}
template <>
void armGemmTT<float>(int, ul M, ul N, ul K, ul lda, const float* A, ul ldb, const float* B, float* workspace, ul ldc,
                      float* C, float alpha, float beta) {
  Product(M, N, K, {A, 1, int64_t(lda)}, {B, int64_t(ldb), 1}, workspace, C, ldc, alpha, beta);
}

template <>
void armMatrixGemv_n<float>(int, ul rows, ul cols, float alpha, const float* A, const float* x, float beta, float* y) {
  for (ul i = 0; i < rows; ++i, A += cols)
    Blend(LaneSum(cols, [&](auto sum, auto load) { return Fma(load(A), load(x), sum); }), y + i, alpha, beta);
}

template <>
void armMatrixSumByRow<float>(int, ul rows, ul cols, ul stride, float alpha, const float* in, float beta, float* out) {
  for (ul i = 0; i < rows; ++i) Blend(RowSum(cols, in + i * stride), out + i, alpha, beta);
}

template <>
void armMatrixGetSum<float>(int unread, ul rows, ul cols, float alpha, const float* in, float beta, float* out) {
  armMatrixSumByRow(unread, rows, cols, cols, alpha, in, beta, out);
}

template <>
void armMatrixSumByCol<float>(int, ul rows, ul cols, ul stride, float alpha, const float* in, float beta, float* out) {
  // Without this return, Blend would store a sum of 0, or beta times the old output.
  if (rows == 0) return;
  Blend(0, cols, out, alpha, beta, [&](auto load) {
    auto sum = All<decltype(load(in))>(0);
    // Runs down all rows before anything is stored at these columns, so out may be a row of in.
    for (ul row = 0; row < rows; ++row) sum = sum + load(in + row * stride);
    return sum;
  });
}

template <>
void armMatrixSubMaxByRow<float>(int, ul rows, ul cols, ul stride, const float* in, float* out) {
  if (cols == 0) return;
  for (; rows > 0; --rows, in += stride, out += stride) {
    // Two running maxima start from the first value: four for whole vectors, most for single
    // floats. They are joined before the second pass. For {1, 3, 2, 0, 5} four ends as {1, 3, 2,
    // 1} and most as 5, so the row becomes {-4, -2, -3, -5, 0}.
    float32x4_t four = vdupq_n_f32(in[0]);
    float most = in[0];
    ForEach(0, cols, [&](auto load, auto) {
      if constexpr (std::is_same_v<decltype(load(in)), float>)
        most = Greater(most, load(in));
      else
        four = Greater(four, load(in));
    });
    for (int lane = 0; lane < 4; ++lane) most = Greater(most, four[lane]);
    ForEach(0, cols, [&](auto load, auto store) { store(out, load(in) - All<decltype(load(in))>(most)); });
  }
}

template <>
void armMatrixProbByRow<float>(int, ul rows, ul cols, ul stride, float alpha, const float* in, float beta, float* out) {
  constexpr double kNear = 0.00001;
  // Values this close to 1 and 0 take the vector path, which ignores the old output even for a
  // beta such as 0.000005.
  const bool plain = std::abs(alpha - 1) < kNear && std::abs(beta) < kNear;
  for (; rows > 0; --rows, in += stride, out += stride) {
    if (plain) {
      armVectorExp(static_cast<int>(cols), in, out);
      const float scale = 1.0f / RowSum(cols, out);
      ForEach(0, cols, [&](auto load, auto store) { store(out, load(out) * All<decltype(load(out))>(scale)); });
      continue;
    }
    float sum = 0;
    // The sum must be complete before the first store, as out may be in. With alpha 2 and beta 1,
    // inputs {0, 0} over old outputs {1, 1} have the sum 2 and give 1 * 2 / 2 + 1 = 2 each.
    for (ul i = 0; i < cols; ++i) sum = static_cast<float>(std::exp(double{in[i]}) + sum);
    for (ul i = 0; i < cols; ++i) {
      const double old = beta == 0 ? 0 : beta * out[i];
      out[i] = static_cast<float>(std::exp(double{in[i]}) * alpha / sum + old);
    }
  }
}

// The mean in double precision: a row of equal values becomes all 0.
template <>
void armMatrixSubAverageSumByRow<float>(int, ul rows, ul cols, ul stride, const float* in, float* out) {
  for (; rows > 0; --rows, in += stride, out += stride) {
    double sum = 0;
    for (ul i = 0; i < cols; ++i) sum += in[i];
    const float mean = static_cast<float>(sum / cols);
    ForEach(0, cols, [&](auto load, auto store) { store(out, load(in) - All<decltype(load(in))>(mean)); });
  }
}

void armMatrixDivRmsByRow(ul rows, ul cols, ul stride, const float* in, float* out, float eps) {
  for (; rows > 0; --rows, in += stride, out += stride) {
    const float squares = LaneSum(cols, [&](auto sum, auto load) { return Fma(load(in), load(in), sum); });
    // A positive eps, added outside the root, keeps a row of zeros from dividing by 0. The row {1,
    // 7} has squares of 50, mean 25 and root 5, so a tiny eps gives about {0.2, 1.4}.
    const float divisor = std::sqrt(squares / cols) + eps;
    ForEach(0, cols, [&](auto load, auto store) { store(out, load(in) / All<decltype(load(in))>(divisor)); });
  }
}

template <>
void armMatrixTranspose<float>(int, ul rows, ul cols, ul inStride, const float* in, ul outStride, float* out) {
  // Works in blocks of 4 by 4. A block cut off by an edge is copied float by float, since whole
  // vectors would run past the matrix: of 5 rows by 6 columns only the first block is whole.
  // outStride must be at least rows.
  for (ul i = 0; i < rows; i += 4)
    for (ul j = 0; j < cols; j += 4) {
      const float* from = in + i * inStride + j;
      float* to = out + j * outStride + i;
      if (i + 4 <= rows && j + 4 <= cols) {
        kernels::StoreRows(kernels::Transpose(kernels::LoadRows(from, inStride)), to, outStride);
        continue;
      }
      for (ul y = 0; y < std::min(4ul, rows - i); ++y)
        for (ul x = 0; x < std::min(4ul, cols - j); ++x) to[x * outStride + y] = from[y * inStride + x];
    }
}

// v is read by column and stays put, so each row gets the same vector. A beta of 1 adds to C, 0
// replaces it.
void armMatrixAddRowVector(int, ul rows, ul cols, ul stride, const float* v, float* C, float alpha, float beta) {
  for (; rows > 0; --rows, C += stride) Blend(0, cols, C, alpha, beta, [v](auto load) { return load(v); });
}

void armMatrixAddColVector(int, ul rows, ul cols, ul stride, const float* v, float* C, float alpha, float beta) {
  // v moves on with the row: with alpha and beta 1, v = {1, 2} adds 1 across the first row and 2
  // across the second.
  for (; rows > 0; --rows, C += stride, ++v)
    Blend(0, cols, C, alpha, beta, [v](auto load) { return All<decltype(load(v))>(*v); });
}

void armVectorExp(int n, const float* in, float* out) {
  int i = 0;
  for (; i + 4 <= n; i += 4) vst1q_f32(out + i, kernels::Exp(vld1q_f32(in + i)));
  // The rest goes through the same vector kernel, so a value gives the same result wherever it
  // stands.
  for (; i < n; ++i) out[i] = kernels::Exp(vdupq_n_f32(in[i]))[0];
}

// All inputs of a place are read before it is written.
template <class Term>
static void Eltwise(ul n, ul begin, ul end, const float* const* in, float* out, float alpha, float beta, float start,
                    Term term) {
  // The test begin < end matters because end - begin is unsigned and would wrap.
  if (n == 2 && alpha == 1 && beta == 0 && begin < end) {  // as networks have it
    const auto both = [=]<class V>(V a, V b) { return term(term(All<V>(start), a, 0), b, 1); };
    return kernels::Map(end - begin, out + begin, both, in[0] + begin, in[1] + begin);
  }
  Blend(begin, end, out, alpha, beta, [&](auto load) {
    // With n = 0 the start value itself is the result, so each operation passes its neutral value.
    auto result = All<decltype(load(out))>(start);
    for (ul k = 0; k < n; ++k) result = term(result, load(in[k]), k);
    return result;
  });
}

template <>
void armEltwise_max_normal<float>(ul n, ul begin, ul end, const float* const* in, float* out, float alpha, float beta) {
  const auto greater = [](auto most, auto x, ul) { return Greater(most, x); };
  // lowest() is the most negative finite float; min() is a tiny positive one and would beat
  // negative inputs.
  Eltwise(n, begin, end, in, out, alpha, beta, std::numeric_limits<float>::lowest(), greater);
}
template <>
void armEltwise_sum_normal<float>(ul n, ul begin, ul end, const float* const* in, float* out, const float* coef,
                                  float alpha, float beta) {
  // With coef {1, -1}, inputs 5 and 3 give 0 + 5 - 3 = 2.
  const auto add = [coef](auto sum, auto x, ul k) { return Fma(All<decltype(x)>(coef[k]), x, sum); };
  Eltwise(n, begin, end, in, out, alpha, beta, 0, add);
}
template <>
void armEltwise_prod_normal<float>(ul n, ul begin, ul end, const float* const* in, float* out, float alpha,
                                   float beta) {
  const auto multiply = [](auto product, auto x, ul) { return product * x; };
  Eltwise(n, begin, end, in, out, alpha, beta, 1, multiply);
}

template <>
void armEltwise_max_special<float>(ul n, ul begin, ul end, const float* const* in, float* out) {
  // With alpha 1 and beta 0, two inputs take the short path in Eltwise.
  armEltwise_max_normal(n, begin, end, in, out, 1.0f, 0.0f);
}
template <>
void armEltwise_sum_special<float>(ul n, ul begin, ul end, const float* const* in, float* out, const float* coef) {
  armEltwise_sum_normal(n, begin, end, in, out, coef, 1.0f, 0.0f);
}
template <>
void armEltwise_prod_special<float>(ul n, ul begin, ul end, const float* const* in, float* out) {
  armEltwise_prod_normal(n, begin, end, in, out, 1.0f, 0.0f);
}

}  // namespace QMT::fmath
