#include "runtime/kernels/matmul.h"

#include <algorithm>

#include "kernels/panels.h"
#include "runtime/kernels/tile_gemm.h"

namespace vrk {
namespace {

int64_t R4(int64_t count) { return base::RoundUp<int64_t>(count, 4); }

// A matrix as a blocked tensor holds it.
struct Matrix {
  const float* data;
  int64_t columns;
  float operator()(int64_t row, int64_t column) const { return data[(row / 4 * columns + column) * 4 + row % 4]; }
};

}  // namespace

int MatmulKernel::Init(const uint32_t* words, uint32_t bytes) {
  uint32_t mode = 0;
  if (int status = ReadParams(words, bytes, &mode)) return status;
  a_transposed_ = mode > 2;
  b_transposed_ = mode % 2 == 0;
  return mode >= 1 && mode <= 4 ? kOk : kInvalidData;
}

int MatmulKernel::Reshape() {
  const auto [a_batch, a_rows, a_height, a_columns] = Input(0).dims;
  const auto [b_batch, b_rows, b_height, b_columns] = Input(1).dims;
  rows_ = a_transposed_ ? a_columns : a_rows;
  columns_ = b_transposed_ ? b_rows : b_columns;
  depth_ = a_transposed_ ? a_rows : a_columns;
  const bool batches_fit = a_batch == b_batch || a_batch == 1 || b_batch == 1;
  if (a_height != 1 || b_height != 1 || !batches_fit || depth_ != (b_transposed_ ? b_columns : b_rows))
    return kBadShape;
  return Output().SetDims(std::max(a_batch, b_batch), rows_, 1, columns_);
}

uint64_t MatmulKernel::ScratchSize() {
  return 4 * (R4(rows_) * (R4(depth_) + 1) + (b_transposed_ ? R4(depth_) * columns_ : 0));
}

int MatmulKernel::Execute() {
  const int64_t rows = R4(rows_), depth = R4(depth_), batches = Output().dims[0];
  float *const packed_a = Scratch(), *const no_bias = packed_a + rows * depth, *const turned_b = no_bias + rows;
  std::fill_n(no_bias, rows, 0.0f);
  const TileGemm product{.a = packed_a,
                         .rows = rows,
                         .block_rows = rows,
                         .depth = depth,
                         .b_plane = columns_,
                         .c_plane = columns_,
                         .bias = no_bias};
  for (int64_t i = 0; i < batches; ++i) {
    // An operand that serves the whole batch is prepared once.
    const auto item = [&](RuntimeTensor& t) {
      return t.Data() + (t.dims[0] > 1 ? i * t.PaddedElements() / batches : 0);
    };
    if (i == 0 || Input(0).dims[0] > 1) {
      const Matrix a{item(Input(0)), Input(0).dims[3]};
      const auto value = [&](int64_t row, int64_t step) {
        return step >= depth_ ? 0.0f : a_transposed_ ? a(step, row) : a(row, step);
      };
      kernels::PackBands(0, rows_, depth, value, packed_a);
    }
    const float* b = item(Input(1));
    if (b_transposed_) {
      if (i == 0 || Input(1).dims[0] > 1)
        for (int64_t step = 0; step < depth; ++step)
          for (int64_t column = 0; column < columns_; ++column)
            turned_b[(step / 4 * columns_ + column) * 4 + step % 4] =
                step < depth_ ? Matrix{b, depth_}(column, step) : 0.0f;
      b = turned_b;
    }
    product.Run(b, Output().Data() + i * rows * columns_, columns_);
  }
  return kOk;
}

}  // namespace vrk
