/*
 * Computes a convolution tile by tile, straight from windows of the input. For each tile
 * CopyWindow brings the input and its border into scratch, a kernel sums up the products for a
 * block of 8 or 4 output channels over runs of input channels, and Store adds the bias and writes
 * the sums in the order of the output. Find chooses a kernel made for the filter and stride, else
 * general ones do the work. PackWeights and Forward both split the channels with BlockOutputs and
 * must go on doing so, or weights and sums no longer match.
 */
#include "network/runtime/kernels/convolution/direct_conv.h"

#include <arm_neon.h>

#include <algorithm>

#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/core_type.h"
#include "network/kernels/panels.h"
#include "network/kernels/window.h"
#include "network/runtime/kernels/convolution/group.h"

namespace vrk {
namespace {

struct Kernel {
  bool plain;
  // `together` is how many columns keep their first four channels side by side in the sums. Store
  // needs it to find each value.
  int filter, stride, outputs, together;
  bool in_order;
  DirectConvFn* run;
};
// Order matters, as Find takes the first match: the rows for in-order cores must stand before the
// rows they replace. Each filter and stride with a kernel for 8 outputs also has one for 4, which
// Forward counts on.
constexpr Kernel kKernels[] = {
    // plain input, filter, stride, output channels, columns that lie together, only for in-order cores
    {false, 3, 1, 8, 4, true, direct_conv_kernel_armv8_flt3x3_dst2x4_out8_a53},
    {false, 3, 2, 8, 2, true, direct_conv_kernel_armv8_flt3x3_stride2_dst2x2_out8_a53},
    {false, 3, 1, 8, 4, false, direct_conv_kernel_armv8_flt3x3_dst2x4_out8},
    {false, 3, 1, 4, 4, false, direct_conv_kernel_armv8_flt3x3_dst2x4_out4},
    {false, 3, 2, 8, 4, false, direct_conv_kernel_armv8_flt3x3_stride2_dst2x4_out8},
    {false, 3, 2, 4, 4, false, direct_conv_kernel_armv8_flt3x3_stride2_dst2x4_out4},
    {false, 5, 1, 8, 4, false, direct_conv_kernel_armv8_flt5x5_dst2x4_out8},
    {false, 5, 1, 4, 4, false, direct_conv_kernel_armv8_flt5x5_dst2x4_out4},
    {false, 5, 2, 8, 4, false, direct_conv_kernel_armv8_flt5x5_stride2_dst2x4_out8},
    {false, 5, 2, 4, 4, false, direct_conv_kernel_armv8_flt5x5_stride2_dst2x4_out4},
    {true, 3, 1, 8, 4, false, direct_conv_kernel_armv8_flt3x3_dst2x4_out8_cto4c},
    {true, 3, 1, 4, 4, false, direct_conv_kernel_armv8_flt3x3_dst2x4_out4_cto4c},
    {true, 3, 2, 8, 4, false, direct_conv_kernel_armv8_flt3x3_stride2_dst2x4_out8_cto4c},
    {true, 3, 2, 4, 4, false, direct_conv_kernel_armv8_flt3x3_stride2_dst2x4_out4_cto4c},
    {true, 5, 1, 8, 4, false, direct_conv_kernel_armv8_flt5x5_dst2x4_out8_cto4c},
    {true, 5, 1, 4, 4, false, direct_conv_kernel_armv8_flt5x5_dst2x4_out4_cto4c},
    {true, 5, 2, 8, 4, false, direct_conv_kernel_armv8_flt5x5_stride2_dst2x4_out8_cto4c},
    {true, 5, 2, 4, 4, false, direct_conv_kernel_armv8_flt5x5_stride2_dst2x4_out4_cto4c},
};

// The first that fits. Null for other filters and strides: then the general kernels do the work.
const Kernel* Find(const ConvShape& s, bool plain, int outputs) {
  const bool in_order = kernels::DetectCoreType();
  for (const Kernel& k : kKernels)
    if (k.plain == plain && s.kernel_h == k.filter && s.kernel_w == k.filter && s.stride_h == k.stride &&
        s.stride_w == k.stride && k.outputs == outputs && in_order >= k.in_order)
      return &k;
  return nullptr;
}

int64_t Rows(const ConvShape& s) { return base::RoundUp(s.GroupOutputs(), 4); }

// Input channels of a group as the kernels see them
int64_t Depth(const ConvShape& s, bool plain) { return plain ? s.GroupInputs() : base::RoundUp(s.GroupInputs(), 4); }

// Output channels of the next block. Filters that never have a kernel of their own take the last 5 to 7 together.
int64_t BlockOutputs(const ConvShape& s, int64_t left) {
  // With a 3 x 3 filter 13 outputs split into 8, 4 and 4, with a 7 x 7 filter into 8 and 8. Either
  // way the sum is Rows(s), 16, so the packed size holds for both.
  const bool special = s.kernel_h == s.kernel_w && (s.kernel_h == 3 || s.kernel_h == 5);
  return left >= (special ? 8 : 5) ? 8 : 4;
}

// Adds the bias and writes the sums of a block to their place in the output. In each row of sums the first four
// channels of some columns lie together, then their last four.
template <bool kRelu>
void Store(const ConvShape& s, const float* sums, int64_t outputs, int64_t together, int64_t cols, const float* bias,
           int64_t out_rows, int64_t out_cols, float* out) {
  for (int64_t half = 0; half < outputs; half += 4) {
    const float32x4_t four = vld1q_f32(bias + half);
    for (int64_t y = 0; y < out_rows; ++y)
      for (int64_t x = 0; x < out_cols; ++x) {
        // With 8 outputs, 8 columns and 4 together, the last four channels of column 5 in row 0
        // start at 4 * 8 + 4 * 4 + 1 * 4 = 52.
        const int64_t at = (y * cols + x / together * together) * outputs + half * together + x % together * 4;
        const float32x4_t sum = vaddq_f32(vld1q_f32(sums + at), four);
        vst1q_f32(out + half * s.OutPixels() + 4 * (y * s.out_w + x), kRelu ? vmaxq_f32(sum, vdupq_n_f32(0)) : sum);
      }
  }
}

template <bool kPlain, Border kBorder, bool kRelu>
int Forward(const ConvShape& s, const ConvData& data) {
  constexpr int kLanes = kPlain ? 1 : 4;  // input channels that lie together
  const Kernel *const eight = Find(s, kPlain, 8), *const four = Find(s, kPlain, 4);
  const int64_t depth = Depth(s, kPlain), taps = s.Taps(), outputs = s.GroupOutputs();
  // Kernels write four columns at once, and the special ones two rows, so the computed size is
  // rounded up: 7 x 10 becomes 8 x 12. Store later leaves out the surplus.
  const int64_t all_rows = eight ? base::RoundUp(s.out_h, 2) : s.out_h, all_cols = base::RoundUp(s.out_w, 4);

  // One tile of a group, from output (y, x) on
  const auto compute = [&](const ConvData& d, const float* weights, int64_t y, int64_t x) {
    const int64_t rows = std::min<int64_t>(s.Tile().rows, all_rows - y),
                  cols = std::min<int64_t>(s.Tile().cols, all_cols - x);
    // The input that the tile's windows cover: 4 output rows at stride 2 with a 3 x 3 filter need
    // 3 * 2 + 3 = 9 rows.
    const int64_t in_rows = (rows - 1) * s.stride_h + s.kernel_h, in_cols = (cols - 1) * s.stride_w + s.kernel_w;
    const int64_t row = 4 * kLanes * in_cols;  // bytes
    // The sums lie right behind the copied input of all channels. ScratchSize counts both parts.
    float* const sums = d.scratch + in_rows * in_cols * depth;
    for (int64_t c = 0; c < depth; c += kLanes)
      kernels::CopyWindow<kLanes, kBorder == kMirroredBorder ? kernels::Beyond::kMirror : kernels::Beyond::kZero>(
          d.in + c * s.Pixels(), s.h, s.w, y * s.stride_h - s.pad_h, x * s.stride_w - s.pad_w, in_rows, in_cols,
          d.scratch + c * in_rows * in_cols);

    for (int64_t o = 0, block; o < outputs; o += block) {
      block = BlockOutputs(s, outputs - o);
      const Kernel* const kernel = block == 8 ? eight : four;
      // The kernels add to what is already there, so that the runs of input channels below
      // accumulate. Each block therefore starts from zero.
      std::fill_n(sums, rows * cols * block, 0.0f);
      for (int64_t c = 0; c < depth; c += s.Tile().channels) {
        const float* const in = d.scratch + c * in_rows * in_cols;
        // Weights of earlier blocks take o * depth * taps floats, and within the block each input
        // channel takes block * taps.
        const float* const w = weights + (o * depth + c * block) * taps;
        const int64_t channels = std::min<int64_t>(s.Tile().channels, depth - c);
        if (kernel) {
          // 64 * stride_w bytes are the input that four output columns move over: 4 columns of 4
          // channels of 4 bytes, times the stride.
          const int64_t ahead = kPlain || kernel->together == 2 ? 0 : 64 * s.stride_w;
          // The offset points one row behind the input row where the last pair of output rows
          // begins. For 4 rows, stride 1 and a 3 x 3 filter in_rows is 6, so it is 6 - 3 - 1 + 1 =
          // 3, while the last pair begins at row 2.
          kernel->run(in, rows, cols, row, 4 * cols * block, (in_rows - s.kernel_h - s.stride_h + 1) * row - ahead,
                      channels, w, d.bias + o, sums);
        } else {
          (block == 8 ? direct_conv_kernel_armv8_general_dst1x4_out8_any
                      : direct_conv_kernel_armv8_general_dst1x4_out4_any)(
              in, s.stride_h, s.stride_w, s.kernel_h, s.kernel_w, rows, cols, row, (in_rows - s.kernel_h) * row,
              channels, w, sums);
        }
      }
      // Rows and columns beyond the real output are clipped here, which keeps the rounded tile
      // from writing past the plane.
      Store<kRelu>(s, sums, block, kernel ? kernel->together : 4, cols, d.bias + o, std::min(rows, s.out_h - y),
                   std::min(cols, s.out_w - x), d.out + o * s.OutPixels() + 4 * (y * s.out_w + x));
    }
  };
  const auto tiles = [&](int64_t group, const ConvData& d) {
    for (int64_t y = 0; y < all_rows; y += s.Tile().rows)
      for (int64_t x = 0; x < all_cols; x += s.Tile().cols)
        compute(d, d.weights + group * Rows(s) * depth * taps, y, x);
  };
  ForEachGroup(s, data, tiles, kPlain);
  return kOk;
}

uint64_t WeightSize(const ConvShape& s, bool plain) { return 4 * s.group * Rows(s) * Depth(s, plain) * s.Taps(); }

// In bands of the kernels' output channels, by input plane, filter row and column, and channel of the plane
void PackWeights(const ConvShape& s, bool plain, const float* raw, float* packed) {
  const int64_t lanes = plain ? 1 : 4, taps = s.Taps(), inputs = s.GroupInputs(), outputs = s.GroupOutputs();
  for (int64_t group = 0; group < s.group; ++group, raw += outputs * inputs * taps) {
    const auto weight = [&](int64_t output, int64_t step) {
      // A step counts lanes first, then taps, then input planes. With 4 lanes and 9 taps, step 41
      // is lane 1 of tap 1 in plane 1, that is input 5. Inputs that only fill up a plane get
      // zeros.
      const int64_t input = step / lanes / taps * lanes + step % lanes;
      return input < inputs ? raw[(output * inputs + input) * taps + step / lanes % taps] : 0.0f;
    };
    for (int64_t o = 0, block; o < outputs; o += block) {
      block = BlockOutputs(s, outputs - o);
      packed = kernels::PackBand(o, outputs, block, Depth(s, plain) * taps, weight, packed);
    }
  }
}

uint64_t ScratchSize(const ConvShape& s, bool plain) {  // of the largest tile
  // Rounded as in Forward, except that rows are rounded for every filter, which can only ask for
  // more. The 8 allows for sums of the larger block.
  const uint64_t rows = std::min(s.Tile().rows, base::RoundUp(s.out_h, 2));
  const uint64_t cols = std::min(s.Tile().cols, base::RoundUp(s.out_w, 4));
  const uint64_t in_rows = (rows - 1) * s.stride_h + s.kernel_h, in_cols = (cols - 1) * s.stride_w + s.kernel_w;
  return GroupScratchSize(s, plain) + 4 * (in_rows * in_cols * Depth(s, plain) + 8 * rows * cols);
}

}  // namespace

bool DirectConvFits(const ConvShape& s) {
  // Whole planes of input channels and steps of four columns must fit the tile, as only the last
  // tile may be cut short. Even rows are needed just where a special kernel computes them in
  // pairs.
  return s.Tile().channels % 4 == 0 && s.Tile().cols % 4 == 0 && (s.Tile().rows % 2 == 0 || !Find(s, false, 8));
}
// Filters without a special kernel are refused a mirrored border: ConvMember::Find then answers
// null.
bool DirectConvMirrors(const ConvShape& s) { return Find(s, false, 8); }
uint64_t DirectConvWeightSize(const ConvShape& s) { return WeightSize(s, false); }
void DirectConvPackWeights(const ConvShape& s, const float* raw, float* packed) { PackWeights(s, false, raw, packed); }
uint64_t DirectConvScratchSize(const ConvShape& s) { return ScratchSize(s, false); }
int DirectConvForward(const ConvShape& s, const ConvData& d) { return Forward<false, kZeroBorder, false>(s, d); }
int DirectConvForwardRelu(const ConvShape& s, const ConvData& d) { return Forward<false, kZeroBorder, true>(s, d); }
int DirectConvForwardReflect(const ConvShape& s, const ConvData& d) {
  return Forward<false, kMirroredBorder, false>(s, d);
}
int DirectConvForwardReflectRelu(const ConvShape& s, const ConvData& d) {
  return Forward<false, kMirroredBorder, true>(s, d);
}

bool DirectConvCto4cFits(const ConvShape& s) {
  // The tile's channels are free here, because plain input has one channel per plane.
  return Find(s, true, 8) && s.Tile().rows % 2 == 0 && s.Tile().cols % 4 == 0;
}
uint64_t DirectConvCto4cWeightSize(const ConvShape& s) { return WeightSize(s, true); }
void DirectConvCto4cPackWeights(const ConvShape& s, const float* raw, float* packed) {
  PackWeights(s, true, raw, packed);
}
uint64_t DirectConvCto4cScratchSize(const ConvShape& s) { return ScratchSize(s, true); }
int DirectConvCto4cForward(const ConvShape& s, const ConvData& d) { return Forward<true, kZeroBorder, false>(s, d); }
int DirectConvCto4cForwardRelu(const ConvShape& s, const ConvData& d) { return Forward<true, kZeroBorder, true>(s, d); }
int DirectConvCto4cForwardReflect(const ConvShape& s, const ConvData& d) {
  return Forward<true, kMirroredBorder, false>(s, d);
}
int DirectConvCto4cForwardReflectRelu(const ConvShape& s, const ConvData& d) {
  return Forward<true, kMirroredBorder, true>(s, d);
}

}  // namespace vrk
