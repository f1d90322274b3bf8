// Direct convolution, 3 x 3 and 5 x 5 at stride 1 or 2. A piece is a tile, and its operand the windows of all input
// channels. A kernel sums a block of up to 16 output channels pixel by pixel; the sums are then put into planes.
#include <numeric>
#include <span>

#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/panels.h"
#include "network/kernels/transpose.h"
#include "network/oplib/conv/schedule.h"

namespace oplib::conv {
namespace {

// Run computes whole passes only, so Direct rounds a tile up to multiples of `rows` and `cols`
// before it calls a kernel.
struct Kernel {
  PlanarConvFn* run;
  int channels;
  int rows, cols;        // of the outputs that it computes in one pass
  bool grouped = false;  // its sums lie in groups of 2 x 2 pixels
};

constexpr int64_t kWidest = 16;          // output channels
constexpr int64_t kChannelsOfACall = 8;  // input channels: their windows and weights stay in the first cache

// In this and the other tables the widths must fall and end with 4. BlockAt takes the first kernel
// that is not too wide, and a rest rounded up to a multiple of 4 is at least 4.
constexpr Kernel k3x3Stride1Kernels[] = {
    {.run = conv_kernel_armv8_flt3x3_out16, .channels = 16, .rows = 3, .cols = 2},
    {.run = conv_kernel_armv8_flt3x3_out12, .channels = 12, .rows = 3, .cols = 2},
    {.run = conv_kernel_armv8_flt3x3_out8, .channels = 8, .rows = 3, .cols = 2},
    {.run = conv_kernel_armv8_flt3x3_out4, .channels = 4, .rows = 3, .cols = 6},
};
constexpr Kernel k3x3Stride2Kernels[] = {
    {.run = conv_kernel_armv8_stride2_flt3x3_out16, .channels = 16, .rows = 2, .cols = 2, .grouped = true},
    {.run = conv_kernel_armv8_stride2_flt3x3_out12, .channels = 12, .rows = 2, .cols = 3},
    {.run = conv_kernel_armv8_stride2_flt3x3_out8, .channels = 8, .rows = 2, .cols = 2, .grouped = true},
    {.run = conv_kernel_armv8_stride2_flt3x3_out4, .channels = 4, .rows = 4, .cols = 3},
};
constexpr Kernel k5x5Stride1Kernels[] = {
    {.run = conv_kernel_armv8_flt5x5_out16, .channels = 16, .rows = 2, .cols = 3},
    {.run = conv_kernel_armv8_flt5x5_out12, .channels = 12, .rows = 2, .cols = 4},
    {.run = conv_kernel_armv8_flt5x5_out8, .channels = 8, .rows = 3, .cols = 4},
    {.run = conv_kernel_armv8_flt5x5_out4, .channels = 4, .rows = 4, .cols = 4},
};
// There is no kernel for 12 here, so a rest of 12 takes two blocks, of 8 and 4.
constexpr Kernel k5x5Stride2Kernels[] = {
    {.run = conv_kernel_armv8_stride2_flt5x5_out16, .channels = 16, .rows = 2, .cols = 2, .grouped = true},
    {.run = conv_kernel_armv8_stride2_flt5x5_out8, .channels = 8, .rows = 2, .cols = 2, .grouped = true},
    {.run = conv_kernel_armv8_stride2_flt5x5_out4, .channels = 4, .rows = 2, .cols = 2, .grouped = true},
};

struct Tiling {
  // Because of this, a tile rounded up to whole passes never exceeds the side, and its sums and
  // windows stay within the slots that MakePlan sizes.
  int64_t side;                     // outputs of a tile: a multiple of every kernel's rows and columns
  int64_t spare;                    // floats behind the operand, for the kernels to read
  int64_t small_image;              // up to this height and width, the threads work on one tile at a time
  std::span<const Kernel> kernels;  // the widest first
};

constexpr Tiling k3x3Stride1 = {.side = 24, .spare = 0, .small_image = 26, .kernels = k3x3Stride1Kernels};
constexpr Tiling k3x3Stride2 = {.side = 12, .spare = 4, .small_image = 25, .kernels = k3x3Stride2Kernels};
constexpr Tiling k5x5Stride1 = {.side = 24, .spare = 4, .small_image = 28, .kernels = k5x5Stride1Kernels};
constexpr Tiling k5x5Stride2 = {.side = 14, .spare = 4, .small_image = 30, .kernels = k5x5Stride2Kernels};

// The output channels that one kernel computes.
struct Block {
  int64_t first;
  const Kernel* kernel;

  int64_t End() const { return first + kernel->channels; }
};

// Each block takes the widest kernel that the remaining channels fill, rounded up to a multiple of 4.
Block BlockAt(const Tiling& tiling, int64_t outputs, int64_t index) {
  // Up to the first block after the full ones, the start is a plain multiple of 16. Later blocks
  // depend on the width of the one before. With 28 outputs and no kernel for 12, blocks 0, 1 and 2
  // start at 0, 16 and 24.
  const int64_t first =
      index <= RoundUp4(outputs) / kWidest ? index * kWidest : BlockAt(tiling, outputs, index - 1).End();
  // The index must be below CountBlocks. Otherwise no channels remain, no kernel is narrow enough,
  // and the search would run off the table.
  const Kernel* kernel = tiling.kernels.data();
  while (kernel->channels > RoundUp4(outputs - first)) ++kernel;
  return {first, kernel};
}

int64_t CountBlocks(const Tiling& tiling, int64_t outputs) {
  int64_t count = RoundUp4(outputs) / kWidest;
  // The last block may end beyond the outputs: 30 are rounded up to 32 and make two blocks of 16.
  // No outputs make no blocks.
  for (int64_t first = count * kWidest; first < outputs; ++count) first = BlockAt(tiling, outputs, count).End();
  return count;
}

Plan MakePlan(const Tiling& tiling, const Conv& conv, int threads) {
  // The order of the cases matters, as a small image is taken first whatever its channels. With
  // several threads and 3 x 3 at stride 1, an image of 26 x 26 goes piece by piece. One of 27 x 27
  // is split by channels if it has 64 outputs, and by pieces if it has 16.
  const Split split = threads == 1                                     ? Split::kOneThread
                      : std::max(conv.h, conv.w) <= tiling.small_image ? Split::kPieceByPiece
                      : conv.outputs > kWidest                         ? Split::kByChannels
                                                                       : Split::kByPieces;
  const Grid grid{.height = conv.out_h, .width = conv.out_w, .side = tiling.side};
  // Room for the widest kernel on a full tile, so every block of a tile can use the same slot. At
  // side 24 this is 24 * 24 * 16 floats, or 36864 bytes.
  const uint64_t sums = FloatBytes(tiling.side, tiling.side, kWidest);
  const uint64_t windows =
      FloatBytes(conv.c, conv.RowsUnder(tiling.side), conv.ColumnsUnder(tiling.side)) + FloatBytes(tiling.spare);
  // The sums take 64 * side * side bytes for each thread, so with this rounding every operand
  // starts at a multiple of 64 bytes from the start of the workspace.
  const uint64_t operand = base::RoundUp<uint64_t>(windows, 64);

  // The reported size has a reserve for each tile and block. Without a kernel for 12, a rest above 8 counts as two.
  const bool two_for_rest = tiling.kernels[1].channels == 8 && conv.outputs % kWidest > 8;
  const uint64_t for_tile = 120, for_blocks = 112 * (DivideUp(conv.outputs, kWidest) + two_for_rest);
  // The splits differ in how many operands exist at once: one for a single thread or when the
  // threads share a tile, one for each tile when they split by channels, and one for each thread
  // when they split by tiles.
  const uint64_t behind_sums = split == Split::kOneThread      ? windows
                               : split == Split::kPieceByPiece ? operand + for_blocks
                               : split == Split::kByChannels   ? Bytes(grid.Count(), operand + for_tile + for_blocks)
                                                               : threads * operand + Bytes(grid.Count(), for_tile);
  // The sums of all threads lie first and the operands behind them. One step gathers all input
  // channels; it is kept at 1 or more even if there are none.
  return {.split = split,
          .grid = grid,
          .in = {.channels = conv.c, .step = std::max<int64_t>(conv.c, 1)},
          .out = {},
          .operands = {.offset = threads * sums, .slot = operand},
          .scratch = {.offset = 0, .slot = sums},
          .bytes = threads * sums + behind_sums};
}

// The sums of a tile, plus the bias, into the planes of their channels. A pixel has `width` sums, and a row `pitch`
// pixels. Where they are grouped, each pair of pixels in an even row is followed by the pair below it.
template <bool kGrouped>
void Unstage(const float* sums, int64_t width, int64_t pitch, const Tile& tile, int64_t channels, const float* bias,
             const Conv& conv, float* out) {
  const int64_t rows = tile.rows, cols = tile.cols, out_w = conv.out_w, plane = conv.Pixels();
  const int64_t pair = (kGrouped ? 4 : 2) * width;  // from one pair of a row to the next
  // With grouped sums, 8 channels and a pitch of 6, row 3 starts at pixel 2 * 6 + 2 = 14, or float
  // 112. Its pixel 3 lies one pair (32 floats) and one pixel (8) further, at 152. This needs an
  // even pitch, which the rounding to whole passes gives.
  const auto row = [&](int64_t y) { return sums + width * (kGrouped ? (y & ~1) * pitch + (y & 1) * 2 : y * pitch); };
  out += tile.y * out_w + tile.x;

  // Four pixels of four channels at a time, then what is left of each channel.
  const int64_t whole_cols = cols / 4 * 4, whole_channels = channels / 4 * 4;
  for (int64_t c = 0; c < whole_channels; c += 4) {
    // Whole groups of four channels only, so this never reads a bias beyond the last channel.
    const float32x4_t add = vld1q_f32(bias + c);
    for (int64_t y = 0; y < rows; ++y) {
      const float* from = row(y) + c;
      float* const to = out + c * plane + y * out_w;
      // Two pairs are four pixels, so `from` keeps step with x in both layouts.
      for (int64_t x = 0; x < whole_cols; x += 4, from += 2 * pair) {
        const float32x4x4_t pixels = {{vld1q_f32(from) + add, vld1q_f32(from + width) + add,
                                       vld1q_f32(from + pair) + add, vld1q_f32(from + pair + width) + add}};
        // The transposition turns four pixels of four channels into four channels of four pixels.
        // Each of these rows then goes to its own plane, `plane` floats after the one before.
        kernels::StoreRows(kernels::Transpose(pixels), to + x, plane);
      }
    }
  }
  // With 6 channels and 10 columns, the loop above has done columns 0 to 7 of channels 0 to 3.
  // This one adds columns 8 and 9 of those, and all ten columns of channels 4 and 5.
  for (int64_t c = 0; c < channels; ++c)
    for (int64_t x = c < whole_channels ? whole_cols : 0; x < cols; ++x)
      for (int64_t y = 0; y < rows; ++y)
        out[c * plane + y * out_w + x] = row(y)[x / 2 * pair + x % 2 * width + c] + bias[c];
}

// The work that Forward hands to Run. Gather fills the operand of a tile, and Multiply turns it
// into one block of output channels, so a tile's operand must be complete before any of its
// blocks. Both are const and write only to the buffers they get and to the output, where tiles and
// blocks do not overlap.
class Direct {
 public:
  Direct(const Tiling& tiling, Beyond border, const Conv& conv, const ConvData& data)
      : tiling_(tiling), border_(border), conv_(conv), data_(data), blocks_(CountBlocks(tiling, conv.outputs)) {
    for (int64_t i = 0; i < blocks_; ++i) {
      const Kernel& kernel = *BlockAt(tiling, conv.outputs, i).kernel;
      // A tile is gathered once for all blocks, so its size has to suit every kernel in use. With
      // 20 outputs of 3 x 3 at stride 1, the kernels for 16 and 4 need passes of 3 x 2 and 3 x 6.
      // Together that makes 3 x 6, and a tile of 10 x 10 is computed as 12 x 12.
      pass_rows_ = std::lcm(pass_rows_, kernel.rows);
      pass_cols_ = std::lcm(pass_cols_, kernel.cols);
    }
  }

  int64_t blocks() const { return blocks_; }

  void Gather(const Tile& tile, int64_t, float* operand, float*) const {
    // Multiply derives the distance between the windows from the same rounded tile, so both must
    // round alike. The rounded window can reach past the image, where border_ decides what is
    // read.
    const Window window(conv_, tile.RoundedUp(pass_rows_, pass_cols_), border_);
    for (int64_t c = 0; c < conv_.c; ++c) window.Copy(data_.in, c, operand + c * window.Floats());
  }

  void Multiply(const Tile& tile, int64_t index, const float* operand, float* sums) const {
    const auto [first, kernel] = BlockAt(tiling_, conv_.outputs, index);
    const Tile whole = tile.RoundedUp(pass_rows_, pass_cols_);
    const int64_t width = kernel->channels, window = conv_.RowsUnder(whole.rows) * conv_.ColumnsUnder(whole.cols);
    // The blocks before this one hold `first` channels in all, and the packing stores them at full
    // width. With 3 input channels and 9 taps, the block that starts at output 16 finds its
    // weights at float 16 * 27 = 432.
    const float* weights = data_.weights + first * conv_.c * conv_.Taps();
    // The kernel calls below add to the sums, one after another, so these must start from 0.
    std::fill_n(sums, whole.rows * whole.cols * width, 0.0f);
    // 20 input channels take calls of 8, 8 and 4. They must go upwards from channel 0, since the
    // order of the additions decides the rounding, and the result has to match that of the other
    // algorithms.
    for (int64_t c = 0; c < conv_.c; c += kChannelsOfACall)
      kernel->run(operand + c * window, whole.rows, whole.cols, std::min(kChannelsOfACall, conv_.c - c),
                  weights + c * conv_.Taps() * width, sums);
    const auto unstage = kernel->grouped ? Unstage<true> : Unstage<false>;
    // The surplus of the last block and of the rounded tile is dropped here. With 30 outputs the
    // second block computes 16 channels and stores 14. `tile` gives the pixels to store, while the
    // pitch is that of the rounded tile.
    unstage(sums, width, whole.cols, tile, std::min(width, conv_.outputs - first), data_.bias + first, conv_,
            data_.out + first * conv_.Pixels());
  }

 private:
  // The references, to the shape and the data among others, must outlive the object; in Forward
  // they do, as it is local there.
  const Tiling& tiling_;
  Beyond border_;
  const Conv& conv_;
  const ConvData& data_;
  int64_t blocks_, pass_rows_ = 1, pass_cols_ = 1;
};

template <const Tiling& kTiling>
uint64_t WorkspaceSize(const Conv& conv, int threads) {
  return MakePlan(kTiling, conv, threads).bytes;
}

template <const Tiling& kTiling, Beyond kBorder = Beyond::kZero>
void Forward(const OpContext& context, const Conv& conv, const ConvData& data) {
  const Direct direct(kTiling, kBorder, conv, data);
  // The plan is made anew from the shape and the thread count. It matches the workspace that the
  // caller allocated only if the size was asked for with the same count.
  Run(context, Pool::kStatic, MakePlan(kTiling, conv, context.thread_count), direct.blocks(), data.workspace, direct);
}

constexpr auto convolution_direct3x3_s1_get_workspace_size = WorkspaceSize<k3x3Stride1>;
constexpr auto convolution_direct3x3_s2_get_workspace_size = WorkspaceSize<k3x3Stride2>;
constexpr auto convolution_direct5x5_s1_get_workspace_size = WorkspaceSize<k5x5Stride1>;
constexpr auto convolution_direct5x5_s2_get_workspace_size = WorkspaceSize<k5x5Stride2>;
constexpr auto convolution_direct3x3_s1_forward_parallel = Forward<k3x3Stride1>;
constexpr auto convolution_direct3x3_s2_forward_parallel = Forward<k3x3Stride2>;
constexpr auto convolution_direct5x5_s1_forward_parallel = Forward<k5x5Stride1>;
constexpr auto convolution_direct5x5_s2_forward_parallel = Forward<k5x5Stride2>;
constexpr auto convolution_direct3x3_s1_forward = OnCaller<Forward<k3x3Stride1>>;
constexpr auto convolution_direct3x3_s2_forward = OnCaller<Forward<k3x3Stride2>>;
constexpr auto convolution_direct5x5_s1_forward = OnCaller<Forward<k5x5Stride1>>;
constexpr auto convolution_direct5x5_s2_forward = OnCaller<Forward<k5x5Stride2>>;
// The border changes nothing but what Gather copies, so the tiling, the workspace and the packed
// weights are those of the plain form.
constexpr auto reflec_convolution_direct3x3_s1_forward_parallel = Forward<k3x3Stride1, Beyond::kMirror>;
constexpr auto reflec_convolution_direct3x3_s1_forward = OnCaller<Forward<k3x3Stride1, Beyond::kMirror>>;

struct Form {
  int filter, stride;
  const Tiling& tiling;
  uint64_t (*workspace_size)(const Conv&, int threads);
  ForwardFn *forward, *forward_parallel;
};

constexpr Form kForms[] = {
    {.filter = 3,
     .stride = 1,
     .tiling = k3x3Stride1,
     .workspace_size = convolution_direct3x3_s1_get_workspace_size,
     .forward = convolution_direct3x3_s1_forward,
     .forward_parallel = convolution_direct3x3_s1_forward_parallel},
    {.filter = 3,
     .stride = 2,
     .tiling = k3x3Stride2,
     .workspace_size = convolution_direct3x3_s2_get_workspace_size,
     .forward = convolution_direct3x3_s2_forward,
     .forward_parallel = convolution_direct3x3_s2_forward_parallel},
    {.filter = 5,
     .stride = 1,
     .tiling = k5x5Stride1,
     .workspace_size = convolution_direct5x5_s1_get_workspace_size,
     .forward = convolution_direct5x5_s1_forward,
     .forward_parallel = convolution_direct5x5_s1_forward_parallel},
    {.filter = 5,
     .stride = 2,
     .tiling = k5x5Stride2,
     .workspace_size = convolution_direct5x5_s2_get_workspace_size,
     .forward = convolution_direct5x5_s2_forward,
     .forward_parallel = convolution_direct5x5_s2_forward_parallel},
};

// Null means that no form fits. The functions below use the result without a test, so they may be
// called only for shapes that convolution_direct_supported accepts.
const Form* FormOf(const Conv& conv) {
  for (const Form& form : kForms)
    if (conv.Is(form.filter, form.stride)) return &form;
  return nullptr;
}

bool convolution_direct_supported(const Conv& conv) {
  // The padded image must hold the filter at least once: 3 x 3 fits an image of 1 x 1 with pad 1,
  // but not without a pad.
  return FormOf(conv) && conv.h + 2 * conv.pad_h >= conv.kernel_h && conv.w + 2 * conv.pad_w >= conv.kernel_w;
}

uint64_t convolution_direct_get_workspace_size(const Conv& conv, int threads) {
  return FormOf(conv)->workspace_size(conv, threads);
}

uint64_t convolution_direct_get_packed_weight_size(const Conv& conv) {
  // The widths of the blocks add up to the outputs rounded up to 4. With 30 outputs, 3 input
  // channels and 9 taps that makes 32 * 27 = 864 floats.
  return FloatBytes(RoundUp4(conv.outputs), conv.c, conv.Taps());
}

// Block after block; in each, the block's channels for one tap after another.
void convolution_direct_prepack_weights(const Conv& conv, int, const float* raw, float* packed) {
  const Tiling& tiling = FormOf(conv)->tiling;
  const int64_t depth = conv.c * conv.Taps();
  const auto weight = [&](int64_t output, int64_t step) { return raw[output * depth + step]; };
  for (int64_t i = 0; i < CountBlocks(tiling, conv.outputs); ++i) {
    const Block block = BlockAt(tiling, conv.outputs, i);
    // Multiply finds a block by the widths of those before it, so the packing must use the same
    // tiling and write the blocks without gaps.
    packed = kernels::PackBand(block.first, conv.outputs, block.kernel->channels, depth, weight, packed);
  }
}

void convolution_direct_forward(const OpContext& context, const Conv& conv, const ConvData& data) {
  FormOf(conv)->forward(context, conv, data);
}

void convolution_direct_forward_parallel(const OpContext& context, const Conv& conv, const ConvData& data) {
  FormOf(conv)->forward_parallel(context, conv, data);
}

}  // namespace

// The mirrored entries go straight to 3 x 3 at stride 1 without FormOf, although `supported`
// accepts other forms too. The caller has to make sure of the shape before it uses them.
const Algorithm kDirect = {
    .supported = convolution_direct_supported,
    .workspace_size = convolution_direct_get_workspace_size,
    .packed_size = convolution_direct_get_packed_weight_size,
    .prepack = convolution_direct_prepack_weights,
    .forward = convolution_direct_forward,
    .forward_parallel = convolution_direct_forward_parallel,
    .reflected = reflec_convolution_direct3x3_s1_forward,
    .reflected_parallel = reflec_convolution_direct3x3_s1_forward_parallel,
};

}  // namespace oplib::conv
