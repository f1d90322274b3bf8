// Convolution as products of packed weights with unfolded pieces of the input. A piece is a tile of 12 x 12 outputs, or
// for 1 x 1 filters a run of 144 pixels. Its operand has a column for each pixel and a row for each input channel and
// tap: one matrix in panels for each block of input channels, with zeros up to a multiple of 4 rows and columns.
#include <cstring>

#include "network/oplib/conv/convolution.h"
#include "network/oplib/conv/schedule.h"
#include "network/oplib/conv/strided.h"

namespace oplib::conv {
namespace {

constexpr int64_t kSide = kernels::kTileColumns;  // a row of a whole tile is one panel
constexpr int64_t kPixels = kSide * kSide;

// Unfolding -----------------------------------------------------------------------------------------------------------

// One channel's window, whose rows lie `step` apart, becomes the rows from `row` on of a matrix that has `depth`.
using UnfoldFn = void(const Conv& conv, const Tile& tile, const float* window, int64_t step, float* matrix,
                      int64_t depth, int64_t row);

// The shape with a square filter and a stride as constants for the compiler; with 0, as it is.
template <int kFilter, int kStride>
Conv Fixed(Conv conv) {
  if constexpr (kFilter != 0) {
    conv.kernel_h = conv.kernel_w = kFilter;
    conv.stride_h = conv.stride_w = kStride;
    conv.dilation_h = conv.dilation_w = 1;
  }
  return conv;
}

// For a tile of full width.
template <int kFilter, int kStride>
void UnfoldWide(const Conv& any, const Tile& tile, const float* __restrict window, int64_t step,
                float* __restrict matrix, int64_t depth, int64_t row) {
  const Conv conv = Fixed<kFilter, kStride>(any);
  for (int64_t y = 0, rows = tile.rows; y < rows; ++y) {
    float* to = matrix + (y * depth + row) * kSide;
    for (int64_t ky = 0; ky < conv.kernel_h; ++ky) {
      const float* from = window + (y * conv.stride_h + ky * conv.dilation_h) * step;
      for (int64_t kx = 0; kx < conv.kernel_w; ++kx, to += kSide)
        CopyStrided(from + kx * conv.dilation_w, conv.stride_w, kSide, to);
    }
  }
}

// In a narrower one the rows of pixels run on from panel to panel.
template <int kFilter, int kStride>
void UnfoldNarrow(const Conv& any, const Tile& tile, const float* window, int64_t step, float* matrix, int64_t depth,
                  int64_t row) {
  const Conv conv = Fixed<kFilter, kStride>(any);
  const int64_t rows = tile.rows, cols = tile.cols, columns = RoundUp4(rows * cols);
  const int64_t whole = columns / kSide * kSide, rest = columns - whole;
  float seen[kPixels];
  vst1q_f32(seen + columns - 4, vdupq_n_f32(0));
  for (int64_t ky = 0; ky < conv.kernel_h; ++ky)
    for (int64_t kx = 0; kx < conv.kernel_w; ++kx, ++row) {
      const float* from = window + ky * conv.dilation_h * step + kx * conv.dilation_w;
      for (int64_t y = 0; y < rows; ++y)
        CopyStrided(from + y * conv.stride_h * step, conv.stride_w, cols, seen + y * cols);
      for (int64_t left = 0; left < whole; left += kSide)
        std::memcpy(matrix + left * depth + row * kSide, seen + left, kSide * sizeof(float));
      if (rest > 0) CopyVectors<1>(seen + whole, rest, matrix + whole * depth + row * rest);
    }
}

constexpr auto convolution_gemm_packed_unfold_w12 = UnfoldWide<0, 0>;
constexpr auto convolution_gemm_packed3x3_s1_unfold_w12 = UnfoldWide<3, 1>;
constexpr auto convolution_gemm_packed3x3_s2_unfold_w12 = UnfoldWide<3, 2>;
constexpr auto convolution_gemm_packed5x5_s1_unfold_w12 = UnfoldWide<5, 1>;
constexpr auto convolution_gemm_packed5x5_s2_unfold_w12 = UnfoldWide<5, 2>;
constexpr auto convolution_gemm_packed_unfold_narrow = UnfoldNarrow<0, 0>;
constexpr auto convolution_gemm_packed3x3_s1_unfold_narrow = UnfoldNarrow<3, 1>;
constexpr auto convolution_gemm_packed3x3_s2_unfold_narrow = UnfoldNarrow<3, 2>;
constexpr auto convolution_gemm_packed5x5_s1_unfold_narrow = UnfoldNarrow<5, 1>;
constexpr auto convolution_gemm_packed5x5_s2_unfold_narrow = UnfoldNarrow<5, 2>;

// Plans ---------------------------------------------------------------------------------------------------------------

bool IsOneTile(const Conv& conv) { return conv.out_h <= kSide && conv.out_w <= kSide; }

Split convolution_gemm_packed_parallel_mode(const Conv& conv) {
  return SplitFor(IsOneTile(conv), std::min(conv.c, conv.outputs) >= 64);
}

template <int64_t kSmallOutput>
Split PointwiseSplit(const Conv& conv) {
  return SplitFor(conv.Pixels() < kSmallOutput, std::min(conv.c, conv.outputs) >= 128);
}

constexpr auto convolution_gemm_packed3x3_parallel_mode = convolution_gemm_packed_parallel_mode;
constexpr auto convolution_gemm_packed5x5_parallel_mode = convolution_gemm_packed_parallel_mode;
constexpr auto convolution_gemm_packed1x1_s1_parallel_mode = PointwiseSplit<2304>;
constexpr auto convolution_gemm_packed1x1_s2_parallel_mode = PointwiseSplit<576>;

// How a form cuts up and gathers its input.
struct Cut {
  int64_t in_block;  // channels; 0: as many as have 448 taps, also in a split by channels
  Split (*parallel_mode)(const Conv&);
  UnfoldFn *wide = nullptr, *narrow = nullptr;  // a 1 x 1 filter has nothing to unfold

  bool IsPointwise() const { return wide == nullptr; }
  Blocks Inputs(const Conv& conv) const {
    return {.channels = conv.c, .step = in_block != 0 ? in_block : std::max<int64_t>(448 / conv.Taps(), 1)};
  }
};

constexpr Cut k1x1Stride1 = {.in_block = 256, .parallel_mode = convolution_gemm_packed1x1_s1_parallel_mode};
constexpr Cut k1x1Stride2 = {.in_block = 256, .parallel_mode = convolution_gemm_packed1x1_s2_parallel_mode};
constexpr Cut k3x3Stride1 = {.in_block = 32,
                             .parallel_mode = convolution_gemm_packed3x3_parallel_mode,
                             .wide = convolution_gemm_packed3x3_s1_unfold_w12,
                             .narrow = convolution_gemm_packed3x3_s1_unfold_narrow};
constexpr Cut k3x3Stride2 = {.in_block = 32,
                             .parallel_mode = convolution_gemm_packed3x3_parallel_mode,
                             .wide = convolution_gemm_packed3x3_s2_unfold_w12,
                             .narrow = convolution_gemm_packed3x3_s2_unfold_narrow};
constexpr Cut k5x5Stride1 = {.in_block = 16,
                             .parallel_mode = convolution_gemm_packed5x5_parallel_mode,
                             .wide = convolution_gemm_packed5x5_s1_unfold_w12,
                             .narrow = convolution_gemm_packed5x5_s1_unfold_narrow};
constexpr Cut k5x5Stride2 = {.in_block = 16,
                             .parallel_mode = convolution_gemm_packed5x5_parallel_mode,
                             .wide = convolution_gemm_packed5x5_s2_unfold_w12,
                             .narrow = convolution_gemm_packed5x5_s2_unfold_narrow};
constexpr Cut kGeneral = {.in_block = 0,
                          .parallel_mode = convolution_gemm_packed_parallel_mode,
                          .wide = convolution_gemm_packed_unfold_w12,
                          .narrow = convolution_gemm_packed_unfold_narrow};

// The rows that the first `channels` input channels have in the operand.
uint64_t Depth(const Conv& conv, const Blocks& in, int64_t channels) {
  return Bytes(channels / in.step, RoundUp4(in.step * conv.Taps())) + RoundUp4(channels % in.step * conv.Taps());
}

// With several threads the reported size has a reserve behind the areas: so many bytes for each share of the work. Of
// two phases that follow each other, only the larger counts. Callers count on the size; the bytes stay unused.
constexpr uint64_t kTileReserve = 32;      // a tile, in any split
constexpr uint64_t kPieceReserve = 152;    // a tile or run that one thread does alone
constexpr uint64_t kThinningReserve = 32;  // a thread's part of the thinned copy, before such runs
constexpr uint64_t kRunReserve = 80;       // a thread's part of a run that is split by channels
constexpr uint64_t kGatherReserve = 120;   // a part of the gathering of a tile that is split by channels
constexpr uint64_t kMultiplyReserve = 96;  // a thread's part of the products of such a tile

// So many operands, and behind them the scratch of so many workers. Returns the bytes of both.
uint64_t LayOut(Plan& plan, uint64_t operands, uint64_t operand_bytes, uint64_t workers, uint64_t scratch_bytes) {
  plan.operands = {.offset = 0, .slot = operand_bytes};
  plan.scratch = {.offset = Bytes(operands, operand_bytes), .slot = scratch_bytes};
  return plan.scratch.offset + Bytes(workers, scratch_bytes);
}

void LayOutRuns(Plan& plan, const Conv& conv, const ChannelSteps& steps, uint64_t threads) {
  const int64_t columns = RoundUp4(conv.Pixels()), runs = columns / kPixels + 1;
  const int64_t depth = RoundUp4(conv.c), outputs = RoundUp4(conv.outputs);
  plan.grid = {.height = 1, .width = conv.Pixels(), .side = kPixels};
  if (plan.split == Split::kOneThread) {
    const int64_t width = std::min(columns, kPixels);
    plan.bytes = LayOut(plan, 1, FloatBytes(depth, width), 1, FloatBytes(std::min(outputs, kOutputBlock), width));
  } else if (plan.split == Split::kByPieces) {
    plan.bytes = LayOut(plan, threads, FloatBytes(depth, kPixels), threads, FloatBytes(outputs, kPixels));
    plan.bytes += std::max(Bytes(kPieceReserve, runs), conv.IsPointwise(2) ? kThinningReserve * threads : 0);
  } else {
    plan.bytes = LayOut(plan, runs, FloatBytes(depth, kPixels), threads, FloatBytes(steps.most_out, kPixels));
    plan.bytes += Bytes(kRunReserve, threads, runs);
  }
}

void LayOutTiles(Plan& plan, const Cut& cut, const Conv& conv, const ChannelSteps& steps, uint64_t threads) {
  plan.grid = {.height = conv.out_h, .width = conv.out_w, .side = kSide};
  // The size also counts a last row or column of tiles that lies over input but has no output.
  const int64_t down = DivideUp(conv.h + 2 * conv.pad_h - conv.RowsUnder(0), kSide * conv.stride_h);
  const int64_t across = DivideUp(conv.w + 2 * conv.pad_w - conv.ColumnsUnder(0), kSide * conv.stride_w);
  const uint64_t tiles = IsOneTile(conv) ? 1 : Bytes(down, across);
  const uint64_t operand = FloatBytes(Depth(conv, plan.in, conv.c), kPixels);
  // A window and a product take turns in the scratch.
  const auto scratch = [&](int64_t inputs, int64_t outputs) {
    const uint64_t windows =
        FloatBytes(inputs, conv.RowsUnder(kSide), conv.ColumnsUnder(kSide)) + (conv.kernel_w < conv.stride_w ? 16 : 0);
    return FloatBytes(std::max<int64_t>(conv.Taps(), 8), kPixels) + std::max(windows, FloatBytes(outputs, kPixels));
  };
  const int64_t outputs = std::min(RoundUp4(conv.outputs), kOutputBlock);
  if (plan.split == Split::kOneThread) {
    plan.bytes = LayOut(plan, 1, operand, 1, scratch(conv.c, outputs));
  } else if (plan.split == Split::kByPieces) {
    plan.bytes = LayOut(plan, threads, operand, threads, scratch(conv.c, outputs));
    plan.bytes += Bytes(kTileReserve + kPieceReserve, tiles);
  } else {
    const bool general = cut.in_block == 0;
    const int64_t whole = conv.c / plan.in.step, rest = conv.c % plan.in.step;
    const int64_t inputs = general ? std::max(whole * plan.in.step, rest) : steps.most_in;
    const uint64_t gathers = general ? whole + 1 : threads;
    plan.bytes = LayOut(plan, tiles, operand, threads, scratch(inputs, steps.most_out));
    plan.bytes += Bytes(kTileReserve + std::max(kGatherReserve * gathers, kMultiplyReserve * threads), tiles);
  }
}

Plan MakePlan(const Cut& cut, const Conv& conv, int threads) {
  Plan plan{};
  plan.split = threads > 1 ? cut.parallel_mode(conv) : Split::kOneThread;
  plan.in = cut.Inputs(conv);
  plan.out = {.channels = conv.outputs, .step = kOutputBlock};
  const ChannelSteps steps(threads, conv.c, conv.outputs, kOutputBlock * std::max<int64_t>(plan.in.step, 4));
  if (plan.split == Split::kByChannels) {
    plan.out.step = steps.out;
    if (cut.in_block != 0) plan.in.step = steps.in;
  }
  if (cut.IsPointwise())
    LayOutRuns(plan, conv, steps, threads);
  else
    LayOutTiles(plan, cut, conv, steps, threads);
  return plan;
}

// The forward ---------------------------------------------------------------------------------------------------------

// A product of so many channels and pixels, plus the bias. In the output the channels lie `plane` floats apart, and the
// panels of 12 pixels `panel_step`.
void StoreProduct(const float* product, int64_t channels, int64_t pixels, const float* bias, float* out, int64_t plane,
                  int64_t panel_step) {
  const int64_t rows = RoundUp4(channels), columns = RoundUp4(pixels), panels = pixels / kSide, rest = pixels % kSide;
  for (int64_t c = 0; c < channels; ++c) {
    const int64_t band = std::min(kernels::kTileRows, rows - c / kernels::kTileRows * kernels::kTileRows);
    const float* from = product + InProduct(rows, columns, c, 0);
    float* to = out + c * plane;
    const float32x4_t add = vld1q_dup_f32(bias + c);
    for (int64_t panel = 0; panel < panels; ++panel, from += band * kSide, to += panel_step) {
      const float32x4_t sums[] = {vld1q_f32(from), vld1q_f32(from + 4), vld1q_f32(from + 8)};
      for (int i = 0; i < 3; ++i) vst1q_f32(to + 4 * i, sums[i] + add);
    }
    from = product + InProduct(rows, columns, c, panels * kSide);
    for (int64_t i = 0; i < rest; ++i) to[i] = from[i] + add[0];
  }
}

struct PackedGemm {
  const Cut& cut;
  const Plan& plan;
  const Conv& conv;
  const ConvData& data;

  void Gather(const Tile& tile, int64_t block, float* operand, float* scratch) const {
    const int64_t first = plan.in.First(block), channels = plan.in.Length(block);
    const int64_t columns = RoundUp4(tile.rows * tile.cols), depth = RoundUp4(channels * conv.Taps());
    float* const matrix = operand + Depth(conv, plan.in, first) * columns;
    if (cut.IsPointwise()) {
      const kernels::GemmOperand pixels = {
          .data = data.in + first * conv.Pixels() + tile.x, .next = 1, .next_step = conv.Pixels()};
      return kernels::PackPanels(pixels, tile.cols, channels, depth, kSide, matrix);
    }
    const Window window(conv, tile, Beyond::kZero);
    UnfoldFn* const unfold = tile.cols == kSide ? cut.wide : cut.narrow;
    for (int64_t c = 0; c < channels; ++c)
      unfold(conv, tile, window.Read(data.in, first + c, scratch), window.RowStep(), matrix, depth, c * conv.Taps());
    ClearLastRows(matrix, depth, columns, channels * conv.Taps());
  }

  void Multiply(const Tile& tile, int64_t block, const float* operand, float* product) const {
    const int64_t first = plan.out.First(block), channels = plan.out.Length(block);
    const int64_t rows = RoundUp4(channels), columns = RoundUp4(tile.rows * tile.cols);
    const float* weights = data.weights + first * Depth(conv, plan.in, conv.c);
    std::fill_n(product, rows * columns, 0.0f);
    for (int64_t i = 0; i < plan.in.Count(); ++i) {
      const int64_t depth = RoundUp4(plan.in.Length(i) * conv.Taps());
      small_gemm(rows, columns, depth, weights, operand, product);
      weights += rows * depth;
      operand += depth * columns;
    }
    Store(tile, product, channels, data.bias + first, data.out + first * conv.Pixels() + tile.y * conv.out_w + tile.x);
  }

  void Store(const Tile& tile, const float* product, int64_t channels, const float* bias, float* out) const {
    const int64_t pixels = tile.rows * tile.cols, plane = conv.Pixels();
    if (tile.rows == 1 || tile.cols == conv.out_w)
      return StoreProduct(product, channels, pixels, bias, out, plane, kSide);
    if (tile.cols == kSide) return StoreProduct(product, channels, pixels, bias, out, plane, conv.out_w);
    // A narrow tile: one band of channels at a time is put in order first, then cut into rows.
    float ordered[kernels::kTileRows * kPixels];
    for (int64_t top = 0; top < channels; top += kernels::kTileRows) {
      const int64_t band = std::min(kernels::kTileRows, channels - top);
      StoreProduct(product + top * RoundUp4(pixels), band, pixels, bias + top, ordered, kPixels, kSide);
      for (int64_t c = 0; c < band; ++c)
        for (int64_t y = 0; y < tile.rows; ++y)
          CopyStrided(ordered + c * kPixels + y * tile.cols, 1, tile.cols, out + (top + c) * plane + y * conv.out_w);
    }
  }
};

void ForwardWith(const Cut& cut, const OpContext& context, const Conv& conv, ConvData data) {
  const Plan plan = MakePlan(cut, conv, context.thread_count);
  if (conv.IsPointwise(2)) {  // runs as one at stride 1, on a thinned copy behind all else
    float* const thinned = data.workspace + plan.bytes / sizeof(float);
    ForItems(plan.split == Split::kOneThread ? OpContext{} : context, Pool::kDynamic, conv.c, [&](int64_t c, int) {
      convolution_im2col_1x1_s2(data.in + c * conv.h * conv.w, 1, conv.h, conv.w, 1, 1, conv.out_h, conv.out_w,
                                thinned + c * conv.Pixels());
    });
    data.in = thinned;
  }
  Run(context, Pool::kDynamic, plan, plan.out.Count(), data.workspace, PackedGemm{cut, plan, conv, data});
}

template <const Cut& kCut>
void Forward(const OpContext& context, const Conv& conv, const ConvData& data) {
  ForwardWith(kCut, context, conv, data);
}

// The forms -----------------------------------------------------------------------------------------------------------

constexpr auto convolution_gemm_packed1x1_s1_forward_parallel = Forward<k1x1Stride1>;
constexpr auto convolution_gemm_packed1x1_s2_forward_parallel = Forward<k1x1Stride2>;
constexpr auto convolution_gemm_packed3x3_s1_forward_parallel = Forward<k3x3Stride1>;
constexpr auto convolution_gemm_packed3x3_s2_forward_parallel = Forward<k3x3Stride2>;
constexpr auto convolution_gemm_packed5x5_s1_forward_parallel = Forward<k5x5Stride1>;
constexpr auto convolution_gemm_packed5x5_s2_forward_parallel = Forward<k5x5Stride2>;
constexpr auto convolution_gemm_packed_im2col_forward_parallel = Forward<kGeneral>;
constexpr auto convolution_gemm_packed1x1_s1_forward = OnCaller<Forward<k1x1Stride1>>;
constexpr auto convolution_gemm_packed1x1_s2_forward = OnCaller<Forward<k1x1Stride2>>;
constexpr auto convolution_gemm_packed3x3_s1_forward = OnCaller<Forward<k3x3Stride1>>;
constexpr auto convolution_gemm_packed3x3_s2_forward = OnCaller<Forward<k3x3Stride2>>;
constexpr auto convolution_gemm_packed5x5_s1_forward = OnCaller<Forward<k5x5Stride1>>;
constexpr auto convolution_gemm_packed5x5_s2_forward = OnCaller<Forward<k5x5Stride2>>;
constexpr auto convolution_gemm_packed_im2col_forward = OnCaller<Forward<kGeneral>>;

struct Form {
  int filter = 0, stride = 0;  // 0: any
  const Cut& cut;
  ForwardFn *forward, *forward_parallel;
};

constexpr Form kFixedForms[] = {
    {.filter = 1,
     .stride = 1,
     .cut = k1x1Stride1,
     .forward = convolution_gemm_packed1x1_s1_forward,
     .forward_parallel = convolution_gemm_packed1x1_s1_forward_parallel},
    {.filter = 1,
     .stride = 2,
     .cut = k1x1Stride2,
     .forward = convolution_gemm_packed1x1_s2_forward,
     .forward_parallel = convolution_gemm_packed1x1_s2_forward_parallel},
    {.filter = 3,
     .stride = 1,
     .cut = k3x3Stride1,
     .forward = convolution_gemm_packed3x3_s1_forward,
     .forward_parallel = convolution_gemm_packed3x3_s1_forward_parallel},
    {.filter = 3,
     .stride = 2,
     .cut = k3x3Stride2,
     .forward = convolution_gemm_packed3x3_s2_forward,
     .forward_parallel = convolution_gemm_packed3x3_s2_forward_parallel},
    {.filter = 5,
     .stride = 1,
     .cut = k5x5Stride1,
     .forward = convolution_gemm_packed5x5_s1_forward,
     .forward_parallel = convolution_gemm_packed5x5_s1_forward_parallel},
    {.filter = 5,
     .stride = 2,
     .cut = k5x5Stride2,
     .forward = convolution_gemm_packed5x5_s2_forward,
     .forward_parallel = convolution_gemm_packed5x5_s2_forward_parallel},
};
constexpr Form kGeneralForm = {.cut = kGeneral,
                               .forward = convolution_gemm_packed_im2col_forward,
                               .forward_parallel = convolution_gemm_packed_im2col_forward_parallel};

// The one choice of a form, so that the weights are read as they were packed.
const Form& FormOf(const Conv& conv) {
  for (const Form& form : kFixedForms)
    if (form.filter == 1 ? conv.IsPointwise(form.stride) : conv.Is(form.filter, form.stride)) return form;
  return kGeneralForm;
}

bool convolution_gemm_packed_supported(const Conv&) { return true; }

uint64_t convolution_gemm_packed1x1_s2_get_workspace_size(const Conv& conv, int threads) {
  return MakePlan(k1x1Stride2, conv, threads).bytes + FloatBytes(conv.c, conv.Pixels());
}

uint64_t convolution_gemm_packed_get_workspace_size(const Conv& conv, int threads) {
  if (conv.IsPointwise(2)) return convolution_gemm_packed1x1_s2_get_workspace_size(conv, threads);
  return MakePlan(FormOf(conv).cut, conv, threads).bytes;
}

// A split by channels has other blocks, but no more rows: where it changes them, they are multiples of 4 channels.
uint64_t convolution_gemm_get_packed_weight_size(const Conv& conv) {
  return FloatBytes(RoundUp4(conv.outputs), Depth(conv, FormOf(conv).cut.Inputs(conv), conv.c));
}

// The left operands of the products, in the order in which Multiply takes them.
void convolution_gemm_packed_prepack_weights(const Conv& conv, int threads, const float* raw, float* packed) {
  const Plan plan = MakePlan(FormOf(conv).cut, conv, threads);
  const int64_t filter = conv.c * conv.Taps();
  for (int64_t o = 0; o < plan.out.Count(); ++o)
    for (int64_t i = 0; i < plan.in.Count(); ++i) {
      const int64_t rows = plan.out.Length(o), steps = plan.in.Length(i) * conv.Taps();
      const float* first = raw + plan.out.First(o) * filter + plan.in.First(i) * conv.Taps();
      kernels::PackPanels({.data = first, .next = filter, .next_step = 1}, rows, steps, RoundUp4(steps),
                          kernels::kTileRows, packed);
      packed += RoundUp4(rows) * RoundUp4(steps);
    }
}

template <ForwardFn* Form::*kForward>
void ForwardOfForm(const OpContext& context, const Conv& conv, const ConvData& data) {
  (FormOf(conv).*kForward)(context, conv, data);
}

}  // namespace

const Algorithm kPackedGemm = {
    .supported = convolution_gemm_packed_supported,
    .workspace_size = convolution_gemm_packed_get_workspace_size,
    .packed_size = convolution_gemm_get_packed_weight_size,
    .prepack = convolution_gemm_packed_prepack_weights,
    .forward = ForwardOfForm<&Form::forward>,
    .forward_parallel = ForwardOfForm<&Form::forward_parallel>,
};

}  // namespace oplib::conv
