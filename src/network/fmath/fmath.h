// Float mathematics. Arrays are row-major, strides count floats and hold for input and output alike. Without rows
// nothing is written; a row without columns has the sum 0, and so has a product with K = 0. A leading int without a
// name is not read.
//
// Where a result r is stored with alpha and beta, out = alpha * r when beta is 0 (the old output is not read then),
// else beta * out + alpha * r. An output may be one of the inputs, except in products, in the transpose, and where a
// vector is added.
// Outside code links to the templates, with floats.
#pragma once

#include "base/visibility.h"

namespace QMT::fmath {

using ul = unsigned long;

// C = alpha * A * B + beta * C, C with M rows of N. A letter T: that operand is stored transposed. The sizes of the
// workspace are in bytes and never fall when M, N or K grows.
template <typename T>
CVFACE_EXPORT ul armGemmNNGetSize(int, ul M, ul N, ul K, ul lda, ul ldb, ul ldc);
template <typename T>
CVFACE_EXPORT ul armGemmNTGetSize(int, ul M, ul N, ul K, ul lda, ul ldb, ul ldc);
template <typename T>
CVFACE_EXPORT ul armGemmTNGetSize(int, ul M, ul N, ul K, ul lda, ul ldb, ul ldc);
template <typename T>
CVFACE_EXPORT ul armGemmTTGetSize(int, ul M, ul N, ul K, ul lda, ul ldb, ul ldc);
template <typename T>
CVFACE_EXPORT void armGemmNN(int, ul M, ul N, ul K, ul lda, const T* A, ul ldb, const T* B, T* workspace, ul ldc, T* C,
                             T alpha, T beta);
template <typename T>
CVFACE_EXPORT void armGemmNT(int, ul M, ul N, ul K, ul lda, const T* A, ul ldb, const T* B, T* workspace, ul ldc, T* C,
                             T alpha, T beta);
template <typename T>
CVFACE_EXPORT void armGemmTN(int, ul M, ul N, ul K, ul lda, const T* A, ul ldb, const T* B, T* workspace, ul ldc, T* C,
                             T alpha, T beta);
template <typename T>
CVFACE_EXPORT void armGemmTT(int, ul M, ul N, ul K, ul lda, const T* A, ul ldb, const T* B, T* workspace, ul ldc, T* C,
                             T alpha, T beta);

// y from A * x; sums of the rows; sums of the columns. All with alpha and beta.
template <typename T>
CVFACE_EXPORT void armMatrixGemv_n(int, ul rows, ul cols, T alpha, const T* A, const T* x, T beta, T* y);
template <typename T>
CVFACE_EXPORT void armMatrixGetSum(int, ul rows, ul cols, T alpha, const T* in, T beta, T* out);
template <typename T>
CVFACE_EXPORT void armMatrixSumByRow(int, ul rows, ul cols, ul stride, T alpha, const T* in, T beta, T* out);
template <typename T>
CVFACE_EXPORT void armMatrixSumByCol(int, ul rows, ul cols, ul stride, T alpha, const T* in, T beta, T* out);

// Each row: less its largest value; its softmax; less its mean; divided by its root mean square plus eps.
template <typename T>
CVFACE_EXPORT void armMatrixSubMaxByRow(int, ul rows, ul cols, ul stride, const T* in, T* out);
template <typename T>
CVFACE_EXPORT void armMatrixProbByRow(int, ul rows, ul cols, ul stride, T alpha, const T* in, T beta, T* out);
template <typename T>
CVFACE_EXPORT void armMatrixSubAverageSumByRow(int, ul rows, ul cols, ul stride, const T* in, T* out);
void armMatrixDivRmsByRow(ul rows, ul cols, ul stride, const float* in, float* out, float eps);

template <typename T>
CVFACE_EXPORT void armMatrixTranspose(int, ul rows, ul cols, ul inStride, const T* in, ul outStride, T* out);

// C from v[column], or from v[row].
void armMatrixAddRowVector(int, ul rows, ul cols, ul stride, const float* v, float* C, float alpha, float beta);
void armMatrixAddColVector(int, ul rows, ul cols, ul stride, const float* v, float* C, float alpha, float beta);

void armVectorExp(int n, const float* in, float* out);

// The largest value, the sum weighted with coef, and the product of n inputs at the places begin to end.
template <typename T>
CVFACE_EXPORT void armEltwise_max_special(ul n, ul begin, ul end, const T* const* in, T* out);
template <typename T>
CVFACE_EXPORT void armEltwise_max_normal(ul n, ul begin, ul end, const T* const* in, T* out, T alpha, T beta);
template <typename T>
CVFACE_EXPORT void armEltwise_sum_special(ul n, ul begin, ul end, const T* const* in, T* out, const T* coef);
template <typename T>
CVFACE_EXPORT void armEltwise_sum_normal(ul n, ul begin, ul end, const T* const* in, T* out, const T* coef, T alpha,
                                         T beta);
template <typename T>
CVFACE_EXPORT void armEltwise_prod_special(ul n, ul begin, ul end, const T* const* in, T* out);
template <typename T>
CVFACE_EXPORT void armEltwise_prod_normal(ul n, ul begin, ul end, const T* const* in, T* out, T alpha, T beta);

}  // namespace QMT::fmath
