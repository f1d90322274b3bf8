// Products of plain row-major matrices: C = alpha * A * B + beta * C, C with M rows of N.
#pragma once

#include <cstdint>

namespace vrk {

uint64_t SgemmNchwWorkspaceSize(int, int m, int n, int k);  // bytes; the first argument is not read

// A has M rows of K, B has N rows of K: the product takes B transposed.
void SgemmNchw(int m, int n, int k, const float* a, int lda, const float* b, int ldb, float* workspace, float* c,
               int ldc, float alpha, float beta);
// A has K rows of M, B has K rows of N: the product takes A transposed.
void SgemmNchwTN(int m, int n, int k, const float* a, int lda, const float* b, int ldb, float* workspace, float* c,
                 int ldc, float alpha, float beta);

}  // namespace vrk
