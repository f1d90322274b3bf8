// What direct convolution, packed GEMM and Winograd have in common. The output falls into pieces. For a piece, Gather
// brings a block of input channels into the form that the kernels read, the operand; Multiply computes a block of
// output channels from the whole operand and stores it with the bias. Run shares these steps out among the threads.
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/numeric.h"
#include "network/kernels/gemm.h"
#include "network/kernels/window.h"
#include "network/oplib/conv/algorithm.h"
#include "network/oplib/parallel.h"

namespace oplib::conv {

using kernels::Beyond;

constexpr int64_t RoundUp4(int64_t count) { return base::RoundUp<int64_t>(count, 4); }
constexpr int64_t DivideUp(int64_t count, int64_t size) { return (count + size - 1) / size; }

// The bytes of so many floats, at most kSizeLimit.
template <class... Factors>
constexpr uint64_t FloatBytes(Factors... factors) {
  return Bytes(sizeof(float), factors...);
}

// Pieces --------------------------------------------------------------------------------------------------------------

struct Tile {
  int64_t y, x, rows, cols;  // of the output

  // For kernels without tails: they compute a few outputs more, which are not stored.
  Tile RoundedUp(int64_t row_step, int64_t col_step) const {
    return {.y = y, .x = x, .rows = base::RoundUp(rows, row_step), .cols = base::RoundUp(cols, col_step)};
  }
};

// Square tiles, row by row; the last ones are clipped.
struct Grid {
  int64_t height, width, side;

  int64_t Count() const { return DivideUp(height, side) * DivideUp(width, side); }
  Tile At(int64_t piece) const {
    const int64_t across = DivideUp(width, side), y = piece / across * side, x = piece % across * side;
    return {.y = y, .x = x, .rows = std::min(side, height - y), .cols = std::min(side, width - x)};
  }
};

// The input under a tile, in any channel.
class Window {
 public:
  Window(const Conv& conv, const Tile& tile, Beyond border)
      : conv_(conv),
        y_(tile.y * conv.stride_h - conv.pad_h),
        x_(tile.x * conv.stride_w - conv.pad_w),
        rows_(conv.RowsUnder(tile.rows)),
        cols_(conv.ColumnsUnder(tile.cols)),
        inside_(y_ >= 0 && x_ >= 0 && y_ + rows_ <= conv.h && x_ + cols_ <= conv.w),
        copy_(border == Beyond::kZero ? kernels::CopyWindow<1, Beyond::kZero>
                                      : kernels::CopyWindow<1, Beyond::kMirror>) {}

  int64_t Floats() const { return rows_ * cols_; }
  void Copy(const float* in, int64_t channel, float* to) const {
    copy_(in + channel * conv_.h * conv_.w, conv_.h, conv_.w, y_, x_, rows_, cols_, to);
  }

  // The window where it lies, or its copy in `scratch` if it reaches over the plane; its rows lie RowStep() apart.
  const float* Read(const float* in, int64_t channel, float* scratch) const {
    if (inside_) return in + (channel * conv_.h + y_) * conv_.w + x_;
    Copy(in, channel, scratch);
    return scratch;
  }
  int64_t RowStep() const { return inside_ ? conv_.w : cols_; }

 private:
  const Conv& conv_;
  int64_t y_, x_, rows_, cols_;
  bool inside_;
  decltype(&kernels::CopyWindow<1, Beyond::kZero>) copy_;
};

// Blocks of channels --------------------------------------------------------------------------------------------------

// Channels in blocks of `step`; the last block has the rest.
struct Blocks {
  int64_t channels, step;

  int64_t Count() const { return DivideUp(channels, step); }
  int64_t First(int64_t block) const { return block * step; }
  int64_t Length(int64_t block) const { return std::min(step, channels - block * step); }
};

constexpr int64_t kOutputBlock = 144;  // the most output channels of one product

// The blocks for a split by channels: about as many as there are threads, or a multiple of that, so that a block has at
// most kOutputBlock output channels, and the weights of one product at most `budget` filters.
struct ChannelSteps {
  int64_t in, out;            // channels of a block, multiples of 4
  int64_t most_in, most_out;  // what the sizes of the workspace count for one thread

  ChannelSteps(int64_t threads, int64_t inputs, int64_t outputs, int64_t budget) {
    const auto step = [&](int64_t channels, int64_t each) {
      return std::max<int64_t>(RoundUp4(channels / (each * threads)), 4);
    };
    int64_t outs_each = 1, ins_each = 1;  // blocks for each thread
    while (step(outputs, outs_each) > kOutputBlock) ++outs_each;
    out = step(outputs, outs_each);
    while (step(inputs, ins_each) * out > budget) ++ins_each;
    in = step(inputs, ins_each);
    most_in = std::max(inputs - (threads - 1) * ins_each * in, ins_each * in);
    most_out = std::max(RoundUp4(outputs - (threads * outs_each - 1) * out), out);
  }
};

// Products ------------------------------------------------------------------------------------------------------------

// C += A * B, all three in the panels of kernels::MultiplyPanels. Counts that it cannot take leave C alone.
inline void small_gemm(int m, int n, int k, const float* a, const float* b, float* c) {
  if (m > 0 && n > 0 && k > 0 && m % 4 == 0 && n % 4 == 0 && k % 2 == 0) kernels::MultiplyPanels(m, n, k, a, b, c);
}

// Where an element of B lies.
inline int64_t InOperand(int64_t rows, int64_t columns, int64_t row, int64_t column) {
  const int64_t left = column / kernels::kTileColumns * kernels::kTileColumns;
  return left * rows + row * std::min(kernels::kTileColumns, columns - left) + column - left;
}

// Where an element of C lies: each band of its rows is laid out like B.
inline int64_t InProduct(int64_t rows, int64_t columns, int64_t row, int64_t column) {
  const int64_t top = row / kernels::kTileRows * kernels::kTileRows;
  return top * columns + InOperand(std::min(kernels::kTileRows, rows - top), columns, row - top, column);
}

// Zeros for the rows of B from `used` on.
inline void ClearLastRows(float* operand, int64_t rows, int64_t columns, int64_t used) {
  for (int64_t left = 0; left < columns && used < rows; left += kernels::kTileColumns)
    std::fill(operand + InOperand(rows, columns, used, left), operand + InOperand(rows, columns, rows, left), 0.0f);
}

// Sharing out the work ------------------------------------------------------------------------------------------------

enum class Split {
  kOneThread,     // piece after piece on the caller
  kByPieces,      // a thread does all of a piece
  kByChannels,    // first every piece and input block, then every piece and output block
  kPieceByPiece,  // the caller gathers a piece, and the threads multiply its output blocks
};

// The split of packed GEMM and Winograd where there are threads to be had.
constexpr Split SplitFor(bool small_output, bool many_channels) {
  return many_channels ? Split::kByChannels : small_output ? Split::kOneThread : Split::kByPieces;
}

// Slots of one size in the workspace.
struct Area {
  uint64_t offset, slot;  // bytes

  float* At(float* workspace, int64_t index) const { return workspace + (offset + index * slot) / sizeof(float); }
};

// One function of each algorithm makes it, for the size of the workspace, the packing of the weights and the forward.
struct Plan {
  Split split;
  Grid grid;
  Blocks in, out;  // direct convolution has output blocks of its own, whose widths differ
  Area operands;   // a slot for each piece that is in work
  Area scratch;    // a slot for each worker
  uint64_t bytes;  // as reported: the areas, and reserves that nothing uses
};

// steps.Gather(tile, input block, operand, scratch) and steps.Multiply(tile, output block, operand, scratch).
template <class Steps>
void Run(const OpContext& context, Pool pool, const Plan& plan, int64_t out_blocks, float* workspace,
         const Steps& steps) {
  const int64_t pieces = plan.grid.Count(), in_blocks = plan.in.Count();
  const auto gather = [&](int64_t piece, int64_t block, int64_t slot, int worker) {
    steps.Gather(plan.grid.At(piece), block, plan.operands.At(workspace, slot), plan.scratch.At(workspace, worker));
  };
  const auto multiply = [&](int64_t piece, int64_t block, int64_t slot, int worker) {
    steps.Multiply(plan.grid.At(piece), block, plan.operands.At(workspace, slot), plan.scratch.At(workspace, worker));
  };
  const auto whole_piece = [&](int64_t piece, int worker) {
    // Slots for the workers, or for the pieces if these are fewer.
    const int64_t slot = plan.split == Split::kByPieces && pieces < context.thread_count ? piece : worker;
    for (int64_t block = 0; block < in_blocks; ++block) gather(piece, block, slot, worker);
    for (int64_t block = 0; block < out_blocks; ++block) multiply(piece, block, slot, worker);
  };

  switch (plan.split) {
    case Split::kOneThread:
      for (int64_t piece = 0; piece < pieces; ++piece) whole_piece(piece, 0);
      break;
    case Split::kByPieces:
      ForItems(context, pool, pieces, whole_piece);
      break;
    case Split::kByChannels:
      ForItems(context, pool, pieces * in_blocks,
               [&](int64_t i, int worker) { gather(i / in_blocks, i % in_blocks, i / in_blocks, worker); });
      ForItems(context, pool, pieces * out_blocks,
               [&](int64_t i, int worker) { multiply(i / out_blocks, i % out_blocks, i / out_blocks, worker); });
      break;
    case Split::kPieceByPiece:
      for (int64_t piece = 0; piece < pieces; ++piece) {
        for (int64_t block = 0; block < in_blocks; ++block) gather(piece, block, 0, 0);
        ForItems(context, pool, out_blocks, [&](int64_t block, int worker) { multiply(piece, block, 0, worker); });
      }
      break;
  }
}

}  // namespace oplib::conv
