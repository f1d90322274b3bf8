/*
 * Multiplies matrices block by block, gathering the sums of a block of C in the workspace over the
 * whole depth before C is touched. For each slice of depth, Gemm packs A and B with PackPanels and
 * lets MultiplyPanels add their product to the sums; after the last slice, StorePanel scales the
 * sums and writes them to C without the padding. The workspace holds packed A, packed B and the
 * sums, in that order. Both passes over the sums find a panel through the same offsets, so these
 * must change together.
 */
#include "network/kernels/gemm.h"

#include <arm_neon.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/numeric.h"
#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/core_type.h"
#include "network/kernels/transpose.h"

namespace kernels {
namespace {

// Four rows or columns of a panel whose depth steps lie `width` floats apart, `count` of them there, the others 0.
void PackFour(GemmOperand x, int64_t count, int64_t steps, int64_t depth, int64_t width, float* out) {
  int64_t k = 0;
  // The two fast paths load whole vectors across four lines, so they need four real ones; with
  // fewer they would read outside the operand.
  if (count >= 4 && x.next_step == 1) {
    for (; k + 4 <= steps; k += 4, out += 4 * width) StoreRows(Transpose(LoadRows(x.data + k, x.next)), out, width);
  } else if (count >= 4 && x.next == 1) {
    for (; k < steps; ++k, out += width) vst1q_f32(out, vld1q_f32(x.data + k * x.next_step));
  }
  // Goes on from the k that a fast path reached: it copies the steps left over by fours, serves
  // the other layouts, and writes the zeros for absent lines and for steps up to the depth.
  for (; k < depth; ++k, out += width)
    for (int64_t i = 0; i < 4; ++i) out[i] = i < count && k < steps ? x.data[i * x.next + k * x.next_step] : 0.0f;
}

// A whole panel of 12 columns that lie side by side.
void PackTwelve(GemmOperand x, int64_t steps, int64_t depth, float* out) {
  for (int64_t k = 0; k < steps; ++k, out += kTileColumns)
    std::memcpy(out, x.data + k * x.next_step, kTileColumns * sizeof(float));
  std::fill_n(out, (depth - steps) * kTileColumns, 0.0f);
}

// Without kAdd the old C is not read, so it may be uninitialized or hold not-a-number. The tail
// uses std::fma because the vectors fuse too; an element then gets the same bits in either loop.
template <bool kAdd>
void StoreRow(const float* sum, int64_t count, float* c, float alpha, float beta) {
  int64_t i = 0;
  for (; i + 4 <= count; i += 4) {
    const float32x4_t product = vmulq_n_f32(vld1q_f32(sum + i), alpha);
    vst1q_f32(c + i, kAdd ? vfmaq_n_f32(product, vld1q_f32(c + i), beta) : product);
  }
  for (; i < count; ++i) c[i] = kAdd ? std::fma(beta, c[i], alpha * sum[i]) : alpha * sum[i];
}

// The tiles of one panel, row by row inside each.
void StorePanel(const float* sums, int64_t rows, int64_t columns, float* c, int64_t ldc, float alpha, float beta) {
  const auto store = beta == 0 ? StoreRow<false> : StoreRow<true>;
  for (int64_t top = 0; top < rows; top += kTileRows) {
    // Tiles lie in the sums with sides rounded up to 4. For 10 rows by 14 columns they are 8 x 12,
    // 8 x 4, 4 x 12 and 4 x 4; the rows and columns beyond 10 and 14 are skipped on the way to C.
    const int64_t height = std::min(kTileRows, base::RoundUp<int64_t>(rows - top, 4));
    for (int64_t left = 0; left < columns; left += kTileColumns) {
      const int64_t width = std::min(kTileColumns, base::RoundUp<int64_t>(columns - left, 4));
      for (int64_t row = 0; row < std::min(height, rows - top); ++row)
        store(sums + row * width, std::min(width, columns - left), c + (top + row) * ldc + left, alpha, beta);
      // Advances by the padded size, not by what was stored, or the next tile would be read from
      // the wrong place.
      sums += height * width;
    }
  }
}

}  // namespace

void PackPanels(GemmOperand x, int64_t count, int64_t steps, int64_t depth, int64_t tile, float* out) {
  for (int64_t first = 0; first < count; first += tile) {
    // Ten rows in tiles of 8 give a panel of width 8 and one of width 4, whose last two lines are
    // zeros.
    const int64_t width = std::min(tile, base::RoundUp<int64_t>(count - first, 4));
    if (tile == kTileColumns && first + tile <= count && x.next == 1) {
      PackTwelve({x.data + first, x.next, x.next_step}, steps, depth, out);
    } else {
      // Fills the panel in strips of four lines. Every strip starts i - first floats into a depth
      // step and jumps by the panel's width, so the strips interleave.
      for (int64_t i = first; i < first + width; i += 4)
        PackFour({x.data + i * x.next, x.next, x.next_step}, count - i, steps, depth, width, out + i - first);
    }
    out += width * depth;
  }
}

void MultiplyPanels(int64_t m, int64_t n, int64_t k, const float* a, const float* b, float* c) {
  const auto kernel = DetectCoreForm() == kCortexA55 ? sgemm_nchw_a55 : vrk3_sgemm_nchw_kernel_armv8_m2n3;
  kernel(a, b, c, m, n, k);
}

void Gemm(int64_t m, int64_t n, int64_t k, GemmOperand a, GemmOperand b, const GemmBlocks& blocks, float* workspace,
          float* c, int64_t ldc, float alpha, float beta) {
  float* const packed_a = workspace;
  float* const packed_b = packed_a + blocks.rows * blocks.depth;
  float* const sums = packed_b + blocks.columns * blocks.depth;
  for (int64_t top = 0; top < m; top += blocks.rows)
    for (int64_t left = 0; left < n; left += blocks.columns) {
      const int64_t rows = std::min(blocks.rows, m - top), columns = std::min(blocks.columns, n - left);
      const int64_t all_columns = base::RoundUp<int64_t>(columns, 4);
      // Calls panel(first row, first column, rows, columns, sums) for every piece.
      const auto for_each_panel = [&](auto panel) {
        for (int64_t row = 0; row < rows; row += blocks.panel_rows)
          for (int64_t column = 0; column < columns; column += blocks.panel_columns) {
            const int64_t height = std::min(blocks.panel_rows, rows - row);
            // Panels above take row * all_columns floats, those to the left column * the padded
            // height. With 22 rows, 24 columns and panels of 16 by 12, the one at row 16, column
            // 12 starts at 16 * 24 + 12 * 8 = 480.
            panel(row, column, height, std::min(blocks.panel_columns, columns - column),
                  sums + row * all_columns + column * base::RoundUp<int64_t>(height, 4));
          }
      };
      // The kernel adds to its output, so the sums must start at 0, padding included. With k = 0
      // they stay so.
      std::fill_n(sums, base::RoundUp<int64_t>(rows, 4) * all_columns, 0.0f);
      for (int64_t step = 0; step < k; step += blocks.depth) {
        // Five steps are packed as eight: the kernel needs an even depth, and the three steps of
        // zeros add nothing to the sums.
        const int64_t steps = std::min(blocks.depth, k - step), depth = base::RoundUp<int64_t>(steps, 4);
        PackPanels({a.data + top * a.next + step * a.next_step, a.next, a.next_step}, rows, steps, depth, kTileRows,
                   packed_a);
        PackPanels({b.data + left * b.next + step * b.next_step, b.next, b.next_step}, columns, steps, depth,
                   kTileColumns, packed_b);
        for_each_panel([&](int64_t row, int64_t column, int64_t height, int64_t width, float* out) {
          MultiplyPanels(base::RoundUp<int64_t>(height, 4), base::RoundUp<int64_t>(width, 4), depth,
                         packed_a + row * depth, packed_b + column * depth, out);
        });
      }
      // Runs once the depth is finished, since beta applied after each slice would scale the old C
      // repeatedly.
      for_each_panel([&](int64_t row, int64_t column, int64_t height, int64_t width, float* out) {
        StorePanel(out, height, width, c + (top + row) * ldc + left + column, ldc, alpha, beta);
      });
    }
}

}  // namespace kernels
