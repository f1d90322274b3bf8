// Winograd convolution. A piece has up to 12 x 12 of the family's tiles, here called cells; they are numbered row by
// row, and a vector holds four of them. For each block of input channels and each of the n * n positions of a
// transformed cell, the operand has a matrix with a row for each channel and a column for each cell.
#include "network/kernels/transpose.h"
#include "network/kernels/winograd/tile.h"
#include "network/kernels/winograd/weights.h"
#include "network/oplib/conv/schedule.h"

namespace oplib::conv {
namespace {

using namespace kernels::winograd;

// Being a multiple of 4, the 144 cells of a whole piece fill 36 vectors with no cell repeated.
constexpr int64_t kSide = 12, kCells = kSide * kSide;  // of a whole piece
// The block size unless the split is by channels. It must stay a multiple of 4, because the
// offsets of later blocks assume that the earlier ones carry no padding.
constexpr int64_t kInputBlock = 384;

// With m = 4 the limit is 48 pixels: a 40 x 40 output with 32 channels stays on one thread, a 100
// x 100 one is split by pieces, and 64 or more channels on both sides mean a split by channels
// whatever the size.
template <class F>
Split ParallelMode(const Conv& conv) {
  return SplitFor(std::max(conv.out_h, conv.out_w) < kSide * F::m, std::min(conv.c, conv.outputs) >= 64);
}

constexpr auto convolution_winograd_f2_k3_parallel_mode = ParallelMode<F2x3>;
constexpr auto convolution_winograd_f4_k3_parallel_mode = ParallelMode<F4x3>;
constexpr auto convolution_winograd_f4_k5_parallel_mode = ParallelMode<F4x5>;
constexpr auto convolution_winograd_f6_k3_parallel_mode = ParallelMode<F6x3>;

// What the plan needs to know of a family.
struct Geometry {
  // A cell yields m x m outputs and is transformed as n x n values, where n = m + r - 1 for a
  // filter of side r: m = 4 and r = 3 give n = 6 and so 36 matrices.
  int64_t m, n;
  uint64_t reserve;  // bytes for each thread, which the reported size counts and nothing uses
  Split (*parallel_mode)(const Conv&);
};

// Workspace size, packing and forward each build the plan anew, so it must depend on nothing but
// these arguments. In a split by channels the block steps follow from the thread count, and they
// fix the order of the packed weights; weights packed for one count may therefore not fit another.
Plan MakePlan(const Geometry& family, const Conv& conv, int threads) {
  const int64_t m = family.m, positions = family.n * family.n, side = kSide * m;
  Plan plan{};
  plan.split = threads > 1 ? family.parallel_mode(conv) : Split::kOneThread;
  plan.grid = {.height = conv.out_h, .width = conv.out_w, .side = side};
  plan.in = {.channels = conv.c, .step = kInputBlock};
  plan.out = {.channels = conv.outputs, .step = kOutputBlock};

  // A low output of one piece has room for its own cells only.
  const bool small = conv.out_h < side && conv.out_w <= side;
  // An output of 20 x 26 with m = 4 needs 5 x 7 = 35 cells, which become 36 columns. Any output
  // that is not small reserves all 144, even if its last pieces are clipped.
  const int64_t down = small ? DivideUp(conv.out_h, m) : kSide, across = small ? DivideUp(conv.out_w, m) : kSide;
  const int64_t columns = RoundUp4(down * across), pieces = plan.grid.Count();
  // One slot holds every input block of a piece, one behind the other.
  plan.operands = {.offset = 0, .slot = FloatBytes(positions, RoundUp4(conv.c), columns)};

  // A window and the products take turns in the scratch.
  const auto scratch = [&](int64_t inputs, int64_t outputs, int64_t cells_down, int64_t cells_across) {
    // Sharing the memory works because a worker is done with the window copies of a Gather before
    // its Multiply writes products there.
    return std::max(FloatBytes(inputs, conv.RowsUnder(m * cells_down), conv.ColumnsUnder(m * cells_across)),
                    FloatBytes(positions, outputs, RoundUp4(cells_down * cells_across)));
  };
  // Reached also with several threads, if the family chooses to stay on one. Pieces follow one
  // another in a single operand slot, so the scratch starts right behind it.
  if (plan.split == Split::kOneThread) {
    const int64_t outputs = std::min(RoundUp4(conv.outputs), kOutputBlock);
    plan.scratch = {.offset = plan.operands.slot, .slot = scratch(conv.c, outputs, down, across)};
    plan.bytes = plan.scratch.offset + plan.scratch.slot + family.reserve;
    return plan;
  }
  // A split by channels gathers all pieces before it multiplies any, so each needs a slot of its
  // own. A split by pieces uses no more slots than there are pieces.
  plan.scratch.offset = Bytes(pieces, plan.operands.slot);
  uint64_t piece_reserve;
  if (plan.split == Split::kByPieces) {
    plan.scratch.slot = scratch(conv.c, RoundUp4(conv.outputs), kSide, kSide);
    piece_reserve = 176;
  } else {
    // Two threads with 512 inputs and 512 outputs: 256 outputs would exceed kOutputBlock, so each
    // thread gets two blocks of 128; 256 inputs times 128 stays within the budget, so there are
    // two input blocks.
    const ChannelSteps steps(threads, conv.c, conv.outputs, kOutputBlock * kInputBlock);
    plan.in.step = steps.in;
    plan.out.step = steps.out;
    plan.scratch.slot = scratch(steps.most_in, steps.most_out, kSide, kSide);
    piece_reserve = 32 + 104 * threads;
  }
  // The reserves enter only this total; no offset or slot includes them.
  plan.bytes = plan.scratch.offset + Bytes(threads, plan.scratch.slot + family.reserve) + Bytes(pieces, piece_reserve);
  return plan;
}

// The cells of a piece. The last one fills up the last vector.
struct Cells {
  int64_t columns = 0;     // of the piece's matrices
  int64_t offset[kCells];  // from the piece's first pixel to the cell's, in rows that lie `row_step` apart
  struct {
    int rows, cols;
  } size[kCells];          // its outputs within the piece
  bool cut[kCells / 4]{};  // a vector has a cell that is not whole

  // Gather and Multiply both number the cells here, with different row steps, so that column i
  // means the same cell in both. At stride 1, neighbouring cells start m pixels apart in the input
  // as well as in the output.
  Cells(const Tile& tile, int m, int64_t row_step) {
    for (int y = 0; y < tile.rows; y += m)
      for (int x = 0; x < tile.cols; x += m, ++columns) {
        offset[columns] = y * row_step + x;
        // A tile of 10 rows with m = 4 gives cells of 4, 4 and 2 rows.
        size[columns] = {.rows = std::min<int>(m, tile.rows - y), .cols = std::min<int>(m, tile.cols - x)};
        // One flag for four cells: a single cut cell sends the whole vector down the slower path
        // in StoreCells.
        cut[columns / 4] |= y + m > tile.rows || x + m > tile.cols;
      }
    // Repeating the last cell keeps every load inside the window, and on output merely stores the
    // same values twice. The repeats share a vector with the original, so its `cut` flag already
    // covers them.
    for (; columns % 4 != 0; ++columns) {
      offset[columns] = offset[columns - 1];
      size[columns] = size[columns - 1];
    }
  }
};

// Only the smallest cells stay in registers through a transform without loops.
template <class F>
constexpr bool kWrittenOut = F::n == 4;

// Four cells of one channel, from their windows into the matrices, which lie `matrix` floats apart.
template <class F>
inline void TransformCells(const float* window, const int64_t* offsets, int64_t row_step, float* to, int64_t matrix) {
  constexpr int n = F::n;
  const float* const cells[] = {window + offsets[0], window + offsets[1], window + offsets[2], window + offsets[3]};
  float32x4_t pixels[n][n];  // by column and row
  // Loads four neighbouring pixels from each of the four cells and transposes them, so that each
  // vector holds the same pixel of all four. The first `from` pixels are dropped because an
  // earlier load has supplied them.
  const auto load_four = [&](int y, int x, int from) CVFACE_UNROLLED {
    const int64_t at = y * row_step + x;
    const float32x4x4_t four = kernels::Transpose(
        {{vld1q_f32(cells[0] + at), vld1q_f32(cells[1] + at), vld1q_f32(cells[2] + at), vld1q_f32(cells[3] + at)}});
    for (int i = from; i < 4; ++i) pixels[x + i][y] = four.val[i];
  };
  for (int y = 0; y < n; ++y) {
    load_four(y, 0, 0);
    // The second load ends at the cell's last pixel and so reads nothing beyond it. For n = 6 it
    // starts at x = 2 and keeps pixels 4 and 5; for n = 8 it starts at x = 4 and keeps all four.
    if constexpr (n > 4) load_four(y, n - 4, 8 - n);
  }
  TransformInput<F, Sums::kInOrder, 1, kWrittenOut<F>>(
      1,
      [&](int x, float32x4_t* column) CVFACE_UNROLLED {
        for (int y = 0; y < n; ++y) column[y] = pixels[x][y];
      },
      [&](int, int i, int j, float32x4_t value) CVFACE_UNROLLED { vst1q_f32(to + (i * n + j) * matrix, value); });
}

// One row of outputs of four cells, a vector for each of its kCount pixels, to where each cell's row begins.
template <int kCount>
inline void StoreRowOfCells(const float32x4_t* pixels, float* const* to, int64_t offset) {
  if constexpr (kCount == 2) {
    // Zipping puts both pixels of cells 0 and 1 into the first vector and those of cells 2 and 3
    // into the second, so each half belongs to one cell.
    const float32x4x2_t pairs = vzipq_f32(pixels[0], pixels[1]);
    for (int i = 0; i < 2; ++i) {
      vst1_f32(to[2 * i] + offset, vget_low_f32(pairs.val[i]));
      vst1_f32(to[2 * i + 1] + offset, vget_high_f32(pairs.val[i]));
    }
  } else {
    const float32x4x4_t rows = kernels::Transpose({{pixels[0], pixels[1], pixels[2], pixels[3]}});
    for (int i = 0; i < 4; ++i) vst1q_f32(to[i] + offset, rows.val[i]);
    // A row of 6 pixels is stored as 4 and then 2, which never writes past the cell.
    if constexpr (kCount > 4) StoreRowOfCells<kCount - 4>(pixels + 4, to, offset + 4);
  }
}

// The steps that Run calls. All threads share one object, which stays unchanged and only refers to
// the plan and the arguments of Forward, so it must not outlive that call. Threads keep apart
// because each call writes its own block of channels or its own scratch.
template <class F>
struct Winograd {
  static constexpr int m = F::m, n = F::n;
  static constexpr bool kBiasFirst = m != 2;

  Beyond border;
  const Plan& plan;
  const Conv& conv;
  const ConvData& data;

  void Gather(const Tile& tile, int64_t block, float* operand, float* scratch) const {
    // Rounding up lets a clipped cell read a full n x n input. What then lies outside the plane is
    // supplied according to `border`: 10 output rows with m = 4 count as 12 and need 14 input rows
    // for a 3 x 3 filter.
    const Window window(conv, tile.RoundedUp(m, m), border);
    // The row step is that of the plane if the window is read in place, and that of the copy
    // otherwise; the offsets have to follow it.
    const Cells cells(tile, m, window.RowStep());
    const int64_t first = plan.in.First(block), channels = plan.in.Length(block), depth = RoundUp4(channels);
    const int64_t matrix = depth * cells.columns;
    // Earlier blocks are full and multiples of 4, so they take exactly this many floats. That lets
    // threads fill different blocks of one operand at the same time.
    operand += n * n * first * cells.columns;
    for (int64_t c = 0; c < channels; ++c) {
      // A copied window is overwritten by the next channel, so all cells of this channel are
      // transformed first.
      const float* pixels = window.Read(data.in, first + c, scratch);
      for (int64_t i = 0; i < cells.columns; i += 4)
        TransformCells<F>(pixels, cells.offset + i, window.RowStep(), operand + InOperand(depth, cells.columns, c, i),
                          matrix);
    }
    // With 6 channels the matrices have 8 rows, and the product reads rows 6 and 7 too. They must
    // be cleared, since the workspace may still hold old values there.
    for (int position = 0; position < n * n; ++position)
      ClearLastRows(operand + position * matrix, depth, cells.columns, channels);
  }

  void Multiply(const Tile& tile, int64_t block, const float* operand, float* products) const {
    const Cells cells(tile, m, conv.out_w);
    const int64_t first = plan.out.First(block), channels = plan.out.Length(block), rows = RoundUp4(channels);
    const int64_t matrix = rows * cells.columns;
    // The packed weights run by output block, then input block, then position. All earlier output
    // blocks are full, so `first` alone gives the start.
    const float* weights = data.weights + n * n * first * RoundUp4(conv.c);
    // small_gemm adds to what is there, and the sum grows over all input blocks, so it has to
    // start from zero once per output block.
    std::fill_n(products, n * n * matrix, 0.0f);
    for (int64_t i = 0; i < plan.in.Count(); ++i) {
      const int64_t depth = RoundUp4(plan.in.Length(i));
      for (int position = 0; position < n * n; ++position) {
        // Rounding `rows`, `depth` and the columns to multiples of 4 is essential: small_gemm
        // silently does nothing for counts it cannot take.
        small_gemm(rows, cells.columns, depth, weights, operand, products + position * matrix);
        // Both pointers move one matrix at a time and are never reset, so this loop order must
        // equal the order in which Gather and the packing wrote.
        weights += rows * depth;
        operand += depth * cells.columns;
      }
    }
    // Padding rows are computed but not stored: with 146 outputs in blocks of 144, the second
    // block has 4 rows, of which 2 reach the output. The bias must hold a value for every output
    // channel.
    for (int64_t c = 0; c < channels; ++c) {
      float* const out = data.out + (first + c) * conv.Pixels() + tile.y * conv.out_w + tile.x;
      for (int64_t i = 0; i < cells.columns; i += 4)
        StoreCells(products + InProduct(rows, cells.columns, c, i), matrix, data.bias[first + c], cells, i, out);
    }
  }

  // The cells from `first` on, four of them, from the products of one channel into its plane.
  void StoreCells(const float* from, int64_t matrix, float bias, const Cells& cells, int64_t first, float* out) const {
    float32x4_t pixels[m][m];
    TransformOutput<F, Sums::kInOrder, kBiasFirst, kWrittenOut<F>>(
        [&](int j, float32x4_t* column) CVFACE_UNROLLED {
          for (int i = 0; i < n; ++i) column[i] = vld1q_f32(from + (i * n + j) * matrix);
        },
        vdupq_n_f32(bias), [&](int y, int x, float32x4_t value) CVFACE_UNROLLED { pixels[y][x] = value; });

    const int64_t out_w = conv.out_w, *offset = cells.offset + first;
    float* const to[] = {out + offset[0], out + offset[1], out + offset[2], out + offset[3]};
    // Tiles are clipped only at the edge of the plane, so a cut cell lies at its right or bottom
    // edge. Storing all m x m values there would run into the next row or past the plane, so the
    // other path stores only the cell's own pixels, lane by lane.
    if (!cells.cut[first / 4]) {
      for (int y = 0; y < m; ++y) StoreRowOfCells<m>(pixels[y], to, y * out_w);
      return;
    }
    for (int i = 0; i < 4; ++i) {
      const auto [rows, cols] = cells.size[first + i];
      for (int y = 0; y < rows; ++y)
        for (int x = 0; x < cols; ++x) to[i][y * out_w + x] = pixels[y][x][i];
    }
  }
};

// Each family needs its own specialization: this default has m = 0, by which MakePlan would
// divide, and no parallel mode.
template <class F>
constexpr Geometry kGeometry = {};
template <>
constexpr Geometry kGeometry<F2x3> = {
    .m = F2x3::m, .n = F2x3::n, .reserve = 2304, .parallel_mode = convolution_winograd_f2_k3_parallel_mode};
template <>
constexpr Geometry kGeometry<F4x3> = {
    .m = F4x3::m, .n = F4x3::n, .reserve = 9792, .parallel_mode = convolution_winograd_f4_k3_parallel_mode};
template <>
constexpr Geometry kGeometry<F4x5> = {
    .m = F4x5::m, .n = F4x5::n, .reserve = 20480, .parallel_mode = convolution_winograd_f4_k5_parallel_mode};
template <>
constexpr Geometry kGeometry<F6x3> = {
    .m = F6x3::m, .n = F6x3::n, .reserve = 21760, .parallel_mode = convolution_winograd_f6_k3_parallel_mode};

template <class F>
uint64_t WorkspaceSize(const Conv& conv, int threads) {
  return MakePlan(kGeometry<F>, conv, threads).bytes;
}

template <class F>
uint64_t WeightSize(const Conv& conv) {
  // Both channel counts are padded to multiples of 4: n = 6, 30 outputs and 10 inputs take 36 * 32
  // * 12 = 13824 floats. A filter of another side gives 0.
  return conv.HasKernel(F::r) ? FloatBytes(F::n, F::n, RoundUp4(conv.outputs), RoundUp4(conv.c)) : 0;
}

template <class F>
void Prepack(const Conv& conv, int threads, const float* raw, float* packed) {
  // The weights are cut into the blocks of the plan, so the forward finds them in the order in
  // which Multiply walks.
  const Plan plan = MakePlan(kGeometry<F>, conv, threads);
  PackAll<F>(raw, conv.c, plan.in.step, conv.outputs, plan.out.step, packed);
}

template <class F, Beyond kBorder = Beyond::kZero>
void Forward(const OpContext& context, const Conv& conv, const ConvData& data) {
  const Plan plan = MakePlan(kGeometry<F>, conv, context.thread_count);
  // The plan and the steps live on this stack frame, so Run has to finish all work before it
  // returns.
  Run(context, Pool::kDynamic, plan, plan.out.Count(), data.workspace, Winograd<F>{kBorder, plan, conv, data});
}

bool convolution_winograd_f2_k3_supported(const Conv& conv) { return conv.Is(3, 1); }
// Shared by F4x3 and F4x5, so each of them also accepts the other's filter side; a packed size of
// 0 then tells that the family does not fit.
bool convolution_winograd_f4_supported(const Conv& conv) { return conv.Is(3, 1) || conv.Is(5, 1); }
constexpr auto convolution_winograd_f6_k3_supported = convolution_winograd_f2_k3_supported;

constexpr auto convolution_winograd_f2_k3_get_workspace_size = WorkspaceSize<F2x3>;
constexpr auto convolution_winograd_f2_k3_weight_size = WeightSize<F2x3>;
constexpr auto convolution_winograd_f2_k3_prepack_weights = Prepack<F2x3>;
constexpr auto convolution_winograd_f2_k3_forward_parallel = Forward<F2x3>;
constexpr auto convolution_winograd_f2_k3_forward = OnCaller<Forward<F2x3>>;
// Mirroring changes only how Gather fills the window beyond the plane. Plan, workspace and packed
// weights are the same as for zero padding.
constexpr auto reflec_convolution_winograd_f2_k3_forward_parallel = Forward<F2x3, Beyond::kMirror>;
constexpr auto reflec_convolution_winograd_f2_k3_forward = OnCaller<Forward<F2x3, Beyond::kMirror>>;

constexpr auto convolution_winograd_f4_k3_get_workspace_size = WorkspaceSize<F4x3>;
constexpr auto convolution_winograd_f4_k3_weight_size = WeightSize<F4x3>;
constexpr auto convolution_winograd_f4_k3_prepack_weights = Prepack<F4x3>;
constexpr auto convolution_winograd_f4_k3_forward_parallel = Forward<F4x3>;
constexpr auto convolution_winograd_f4_k3_forward = OnCaller<Forward<F4x3>>;
constexpr auto reflec_convolution_winograd_f4_k3_forward_parallel = Forward<F4x3, Beyond::kMirror>;
constexpr auto reflec_convolution_winograd_f4_k3_forward = OnCaller<Forward<F4x3, Beyond::kMirror>>;

constexpr auto convolution_winograd_f4_k5_get_workspace_size = WorkspaceSize<F4x5>;
constexpr auto convolution_winograd_f4_k5_weight_size = WeightSize<F4x5>;
constexpr auto convolution_winograd_f4_k5_prepack_weights = Prepack<F4x5>;
constexpr auto convolution_winograd_f4_k5_forward_parallel = Forward<F4x5>;
constexpr auto convolution_winograd_f4_k5_forward = OnCaller<Forward<F4x5>>;

constexpr auto convolution_winograd_f6_k3_get_workspace_size = WorkspaceSize<F6x3>;
constexpr auto convolution_winograd_f6_k3_weight_size = WeightSize<F6x3>;
constexpr auto convolution_winograd_f6_k3_prepack_weights = Prepack<F6x3>;
constexpr auto convolution_winograd_f6_k3_forward_parallel = Forward<F6x3>;
constexpr auto convolution_winograd_f6_k3_forward = OnCaller<Forward<F6x3>>;
constexpr auto reflec_convolution_winograd_f6_k3_forward_parallel = Forward<F6x3, Beyond::kMirror>;
constexpr auto reflec_convolution_winograd_f6_k3_forward = OnCaller<Forward<F6x3, Beyond::kMirror>>;

}  // namespace

const Algorithm kWinogradF2x3 = {
    .supported = convolution_winograd_f2_k3_supported,
    .workspace_size = convolution_winograd_f2_k3_get_workspace_size,
    .packed_size = convolution_winograd_f2_k3_weight_size,
    .prepack = convolution_winograd_f2_k3_prepack_weights,
    .forward = convolution_winograd_f2_k3_forward,
    .forward_parallel = convolution_winograd_f2_k3_forward_parallel,
    .reflected = reflec_convolution_winograd_f2_k3_forward,
    .reflected_parallel = reflec_convolution_winograd_f2_k3_forward_parallel,
};

const Algorithm kWinogradF4x3 = {
    .supported = convolution_winograd_f4_supported,
    .workspace_size = convolution_winograd_f4_k3_get_workspace_size,
    .packed_size = convolution_winograd_f4_k3_weight_size,
    .prepack = convolution_winograd_f4_k3_prepack_weights,
    .forward = convolution_winograd_f4_k3_forward,
    .forward_parallel = convolution_winograd_f4_k3_forward_parallel,
    .reflected = reflec_convolution_winograd_f4_k3_forward,
    .reflected_parallel = reflec_convolution_winograd_f4_k3_forward_parallel,
};

// The reflected entries are not set here, as this family has no mirrored forward.
const Algorithm kWinogradF4x5 = {
    .supported = convolution_winograd_f4_supported,
    .workspace_size = convolution_winograd_f4_k5_get_workspace_size,
    .packed_size = convolution_winograd_f4_k5_weight_size,
    .prepack = convolution_winograd_f4_k5_prepack_weights,
    .forward = convolution_winograd_f4_k5_forward,
    .forward_parallel = convolution_winograd_f4_k5_forward_parallel,
};

const Algorithm kWinogradF6x3 = {
    .supported = convolution_winograd_f6_k3_supported,
    .workspace_size = convolution_winograd_f6_k3_get_workspace_size,
    .packed_size = convolution_winograd_f6_k3_weight_size,
    .prepack = convolution_winograd_f6_k3_prepack_weights,
    .forward = convolution_winograd_f6_k3_forward,
    .forward_parallel = convolution_winograd_f6_k3_forward_parallel,
    .reflected = reflec_convolution_winograd_f6_k3_forward,
    .reflected_parallel = reflec_convolution_winograd_f6_k3_forward_parallel,
};

}  // namespace oplib::conv
