#include "network/runtime/kernels/sgemm_nchw.h"

#include <algorithm>

#include "base/numeric.h"
#include "network/kernels/gemm.h"

namespace vrk {
namespace {

kernels::GemmBlocks Blocks(int m, int n, int k) {
  // Rows and columns of a panel for depths up to 32, 64, 96 ...
  constexpr int kPanels[][2] = {{216, 216}, {184, 192}, {168, 168}, {136, 168}, {128, 144}, {120, 120},
                                {104, 108}, {96, 108},  {88, 96},   {72, 96},   {72, 84},   {72, 72}};
  const int step = std::clamp((k - 1) / 32, 0, 11);
  const auto block = [](int64_t count, int panel) {
    constexpr int kLargest = 1080;
    return count < kLargest ? base::RoundUp<int64_t>(count, panel) : kLargest / panel * panel;
  };
  const auto [rows, columns] = kPanels[step];
  return {block(m, rows), block(n, columns), 32 * (step + 1), rows, columns};
}

}  // namespace

uint64_t SgemmNchwWorkspaceSize(int, int m, int n, int k) { return 4 * Blocks(m, n, k).WorkspaceFloats(); }

void SgemmNchw(int m, int n, int k, const float* a, int lda, const float* b, int ldb, float* workspace, float* c,
               int ldc, float alpha, float beta) {
  kernels::Gemm(m, n, k, {a, lda, 1}, {b, ldb, 1}, Blocks(m, n, k), workspace, c, ldc, alpha, beta);
}

void SgemmNchwTN(int m, int n, int k, const float* a, int lda, const float* b, int ldb, float* workspace, float* c,
                 int ldc, float alpha, float beta) {
  kernels::Gemm(m, n, k, {a, 1, lda}, {b, 1, ldb}, Blocks(m, n, k), workspace, c, ldc, alpha, beta);
}

}  // namespace vrk
