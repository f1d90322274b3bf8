/*
 * Multiplies batches of matrices held in blocked tensors, where either operand may be read as its
 * transpose. The mode picks one of four instances of a template, which packs A into scratch,
 * rearranges B there when it is turned, and runs one TileGemm for each matrix of the batch. Shape,
 * scratch size and product all take their extents from Sizes, so the room asked for matches what
 * the routine fills.
 */
#include "network/runtime/kernels/matmul.h"

#include <algorithm>

#include "network/kernels/panels.h"
#include "network/runtime/kernels/convolution/tile_gemm.h"

namespace vrk {
namespace {

int64_t R4(int64_t count) { return base::RoundUp<int64_t>(count, 4); }

// A matrix as a blocked tensor holds it.
struct Matrix {
  const float* data;
  int64_t columns;
  // Four rows lie interleaved: with 5 columns, element (6, 2) is at (1 * 5 + 2) * 4 + 2 = 30.
  float operator()(int64_t row, int64_t column) const { return data[(row / 4 * columns + column) * 4 + row % 4]; }
};

struct Sizes {  // of a product
  int64_t rows, columns, depth;
  // The depth comes from a alone; Shape checks that b agrees.
  Sizes(bool a_turned, bool b_turned, const Dims& a, const Dims& b)
      : rows(a[a_turned ? 3 : 1]), columns(b[b_turned ? 1 : 3]), depth(a[a_turned ? 1 : 3]) {}
  Sizes(const MatmulWords& words, const Dims& a, const Dims& b) : Sizes(words.ATurned(), words.BTurned(), a, b) {}
};

template <bool kATurned, bool kBTurned>
void Matmul(const RuntimeTensor& a, const RuntimeTensor& b, float* scratch, const RuntimeTensor& out) {
  const Sizes size(kATurned, kBTurned, a.dims, b.dims);
  const int64_t rows = R4(size.rows), depth = R4(size.depth), batches = out.dims[0];
  float *const packed_a = scratch, *const no_bias = packed_a + rows * depth, *const turned_b = no_bias + rows;
  std::fill_n(no_bias, rows, 0.0f);
  const TileGemm product{.a = packed_a,
                         .rows = rows,
                         .block_rows = rows,
                         .depth = depth,
                         .b_plane = size.columns,
                         .c_plane = size.columns,
                         .bias = no_bias};
  for (int64_t i = 0; i < batches; ++i) {
    // An operand that serves the whole batch is prepared once.
    const auto is_new = [=](const RuntimeTensor& t) { return i == 0 || t.dims[0] > 1; };
    const auto item = [=](const RuntimeTensor& t) {
      return Matrix{t.Data() + (t.dims[0] > 1 ? i * t.PaddedElements() / batches : 0), t.dims[3]};
    };
    if (is_new(a)) {
      const auto value = [&, a = item(a)](int64_t row, int64_t step) {
        // The depth is rounded up to a multiple of four, and reading an unturned a past its last
        // column would run into the next four rows. With a depth of 5, steps 5 to 7 are zero.
        return step >= size.depth ? 0.0f : kATurned ? a(step, row) : a(row, step);
      };
      kernels::PackBands(0, size.rows, depth, value, packed_a);
    }
    if (kBTurned && is_new(b))
      for (int64_t step = 0; step < depth; ++step)
        for (int64_t column = 0; column < size.columns; ++column)
          turned_b[(step / 4 * size.columns + column) * 4 + step % 4] =
              step < size.depth ? item(b)(column, step) : 0.0f;
    product.Run(kBTurned ? turned_b : item(b).data, out.Data() + i * rows * size.columns, size.columns);
  }
}
constexpr auto MatmulNN = Matmul<false, false>, MatmulNT = Matmul<false, true>, MatmulTN = Matmul<true, false>,
               MatmulTT = Matmul<true, true>;

}  // namespace

Dims MatmulWords::Shape(const Dims& a, const Dims& b) const {
  const Sizes size(*this, a, b);
  const bool fits =
      (a[0] == b[0] || a[0] == 1 || b[0] == 1) && a[2] == 1 && b[2] == 1 && size.depth == b[BTurned() ? 3 : 1];
  return fits ? Dims{std::max(a[0], b[0]), size.rows, 1, size.columns} : Dims{};
}

uint64_t MatmulScratchSize(const MatmulWords& words, const RuntimeTensor& a, const RuntimeTensor& b) {
  const auto [rows, columns, depth] = Sizes(words, a.dims, b.dims);
  // Bytes for packed A, one bias for each padded row, and B if turned: 5 rows, 3 columns and a
  // depth of 6 take 4 * (8 * 9 + 8 * 3) = 384.
  return 4 * (R4(rows) * (R4(depth) + 1) + (words.BTurned() ? R4(depth) * columns : 0));
}

void MatmulForward(const MatmulWords& words, const RuntimeTensor& a, const RuntimeTensor& b, float* scratch,
                   const RuntimeTensor& out) {
  // In the order of modes 1 to 4; the words have to be valid, as another mode would index outside
  // the table.
  constexpr decltype(MatmulNN) kModes[] = {MatmulNN, MatmulNT, MatmulTN, MatmulTT};
  kModes[words.mode - 1](a, b, scratch, out);
}

}  // namespace vrk
