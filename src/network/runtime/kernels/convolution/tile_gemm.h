// The product behind the convolutions, on matrices in planes of four rows, as blocked tensors are.
#pragma once

#include <cstdint>

#include "network/kernels/asm/armv8_kernels.h"

namespace vrk {

// What follows the sum: the bias, and then one of these.
enum class Ending { kNone, kRelu, kHardSwish, kRelu6 };

// C = ending(A * B + bias). Element (row, column) of B and C lies at ((row / 4) * plane + column) * 4 + row % 4.
struct TileGemm {
  const float* a;      // packed in bands, `block_rows` rows at a time
  int64_t rows;        // a multiple of 4
  int64_t block_rows;  // the same
  int64_t depth;       // the same
  int64_t b_plane, c_plane;
  const float* bias;  // one for each row
  Ending ending = Ending::kNone;
  int64_t first_band = 0;  // 12: A starts with a band of 12 rows, the blocks follow
  bool three = false;      // every fourth row of B is a padding lane of zeros, which may be left out
  // Colour images under a filter at stride 2: the list of taps that sgemm_direct_m8_colour wants. For blocks of 8 rows.
  const SgemmTap* taps = nullptr;
  // Lies as C does, and is added before the ending. With it there can be slopes, one for each row, in place of an
  // ending.
  const float *addend = nullptr, *slopes = nullptr;

  void Run(const float* b, float* c, int64_t columns) const;
};

}  // namespace vrk
