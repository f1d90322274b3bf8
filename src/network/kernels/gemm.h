// The matrix product of both engines: C = alpha * A * B + beta * C with any layout of A and B, on the calling thread,
// without memory of its own.
#pragma once

#include <cstdint>

namespace kernels {

// A by rows, or B by columns: how far the next row (column) and the next depth step lie.
struct GemmOperand {
  const float* data;
  int64_t next, next_step;
};

// How much is packed at a time, and in which pieces it is multiplied. Rows and columns of a block are multiples of 4,
// those of a panel of 8 and 12 unless a block has only one; the depth is a multiple of 4. They change speed, never a
// result.
struct GemmBlocks {
  int64_t rows, columns, depth;
  int64_t panel_rows, panel_columns;

  int64_t WorkspaceFloats() const { return rows * columns + (rows + columns) * depth; }
};

// The panels that the kernel reads have so many rows of A and columns of B; the last ones may have fewer, in fours.
constexpr int64_t kTileRows = 8, kTileColumns = 12;

// `count` rows or columns of `steps` depth steps, as panels of `tile`. Zeros fill up the width of the last
// panel, and every panel to `depth` steps.
void PackPanels(GemmOperand x, int64_t count, int64_t steps, int64_t depth, int64_t tile, float* out);

// C += A * B over such panels, with the kernel that suits the core. C lies in tiles, one for each pair of panels, those
// of a panel of A together, each row by row. m and n are multiples of 4, k is positive and even.
void MultiplyPanels(int64_t m, int64_t n, int64_t k, const float* a, const float* b, float* c);

// Each element is s = 0, then s = fma(a, b, s) in order of depth, then alpha * s, or fma(beta, c, alpha * s) when beta
// is not 0; otherwise the old C is not read. C overlaps neither the operands nor the workspace.
void Gemm(int64_t m, int64_t n, int64_t k, GemmOperand a, GemmOperand b, const GemmBlocks& blocks, float* workspace,
          float* c, int64_t ldc, float alpha, float beta);

}  // namespace kernels
