/*
 * Computes a transposed convolution in two steps for each block of four output channels. A matrix
 * product turns the input pixels into columns, one plane of four channels for each filter tap, and
 * DeconvCol2imC4 adds these planes into the output, each shifted by its tap. Raw and stored
 * weights both go through Pack, which lays them out for that product, so DeconvForward needs to
 * know one form only.
 */
#include "network/runtime/kernels/convolution/deconv.h"

#include <arm_neon.h>

#include <algorithm>

#include "network/kernels/panels.h"
#include "network/kernels/window.h"
#include "network/runtime/kernels/convolution/gemm_conv.h"
#include "network/runtime/kernels/convolution/group.h"
#include "network/runtime/kernels/convolution/tile_gemm.h"

namespace vrk {
namespace {

// The product of one block of four output channels: a row for each filter tap and channel.
int64_t BlockRows(const ConvShape& s) { return 4 * int64_t{s.Taps()}; }
int64_t Depth(const ConvShape& s) { return base::RoundUp(s.GroupInputs(), 4); }
int64_t Blocks(const ConvShape& s) { return (s.GroupOutputs() + 3) / 4; }

// weight(group, output, input, tap)
template <class Weight>
void Pack(const ConvShape& s, Weight weight, float* packed) {
  for (int64_t group = 0; group < s.group; ++group)
    for (int64_t block = 0; block < Blocks(s); ++block) {
      // A row is 4 * tap + channel: in block 1, row 6 is tap 1 of output 6. Channels that only
      // fill up a block or the depth get zeros.
      const auto value = [&](int64_t row, int64_t input) {
        const int64_t output = 4 * block + row % 4;
        return output < s.GroupOutputs() && input < s.GroupInputs() ? weight(group, output, input, row / 4) : 0.0f;
      };
      packed = kernels::PackBands(0, BlockRows(s), Depth(s), value, packed);
    }
}

// Adds the contributions of one block, tap by tap, and then the bias.
void DeconvCol2imC4(const ConvShape& s, const float* columns, const float* bias, float* out) {
  // Needed because windows overlap and are summed. Output pixels that no window reaches end up
  // with the bias alone.
  std::fill_n(out, 4 * s.OutPixels(), 0.0f);
  for (int64_t ky = 0; ky < s.kernel_h; ++ky)
    for (int64_t kx = 0; kx < s.kernel_w; ++kx, columns += 4 * s.Pixels()) {
      // Keeps only input pixels whose tap lands inside the output. With pad 1 and stride 2, tap
      // row 0 sends input row 0 to row -1, which is dropped, and input row 1 to row 1.
      const kernels::Inside rows(ky - s.pad_h, s.stride_h, s.h, s.out_h),
          inside(kx - s.pad_w, s.stride_w, s.w, s.out_w);
      for (int64_t y = rows.begin; y < rows.begin + rows.count; ++y) {
        const float* in = columns + 4 * (y * s.w + inside.begin);
        int64_t to = (y * s.stride_h + ky - s.pad_h) * s.out_w + inside.begin * s.stride_w + kx - s.pad_w;
        for (int64_t i = 0; i < inside.count; ++i, to += s.stride_w)
          vst1q_f32(out + 4 * to, vaddq_f32(vld1q_f32(out + 4 * to), vld1q_f32(in + 4 * i)));
      }
    }
  const float32x4_t four = vld1q_f32(bias);
  for (int64_t i = 0; i < s.OutPixels(); ++i) vst1q_f32(out + 4 * i, vaddq_f32(vld1q_f32(out + 4 * i), four));
}

}  // namespace

bool DeconvFits(const ConvShape& s) { return s.group == 1 && DeconvGroupFits(s); }
bool DeconvGroupFits(const ConvShape& s) {
  return s.activation == kNoActivation && s.border == kZeroBorder && s.dilation_h == 1 && s.dilation_w == 1;
}

uint64_t DeconvWeightSize(const ConvShape& s) { return 4 * s.group * Blocks(s) * BlockRows(s) * Depth(s); }

void DeconvPackWeights(const ConvShape& s, const float* raw, float* packed) {
  const auto weight = [&](int64_t group, int64_t output, int64_t input, int64_t tap) {
    return raw[((group * s.GroupInputs() + input) * s.GroupOutputs() + output) * s.Taps() + tap];
  };
  Pack(s, weight, packed);
}

uint64_t DeconvPackedWeightSize(const ConvShape& s) {
  // Rows are rounded up to whole bands: 6 outputs of 9 taps are 54 rows, stored as 56.
  return 4 * Depth(s) * base::RoundUp<int64_t>(int64_t{s.outputs} * s.Taps(), 8);
}

void DeconvRepack(const ConvShape& s, const float* stored, float* packed) {
  // The group is ignored because DeconvFits admits one group only. With 9 taps, output 1 and tap 2
  // make row 11, which is lane 3 of band 1.
  const auto weight = [&](int64_t, int64_t output, int64_t input, int64_t tap) {
    const int64_t row = output * s.Taps() + tap;
    return stored[(row / 8 * Depth(s) + input) * 8 + row % 8];
  };
  Pack(s, weight, packed);
}

// Beside what the groups need: one row of zeros as bias, then BlockRows floats for each input
// pixel. DeconvForward splits its scratch the same way.
uint64_t DeconvWorkspaceSize(const ConvShape& s) { return GroupScratchSize(s) + 4 * BlockRows(s) * (1 + s.Pixels()); }

int DeconvForward(const ConvShape& s, const ConvData& d) {
  const int64_t rows = BlockRows(s), pixels = s.Pixels();
  ForEachGroup(s, d, [&](int64_t group, const ConvData& g) {
    float *const no_bias = g.scratch, *const columns = no_bias + rows;
    // The product gets a bias of zeros, since its results are partial sums. The real bias is added
    // once per output pixel, after all taps.
    std::fill_n(no_bias, rows, 0.0f);
    for (int64_t block = 0; block < Blocks(s); ++block) {
      const TileGemm product{.a = d.weights + (group * Blocks(s) + block) * rows * Depth(s),
                             .rows = rows,
                             .block_rows = rows,
                             .depth = Depth(s),
                             .b_plane = pixels,
                             .c_plane = pixels,
                             .bias = no_bias};
      product.Run(g.in, columns, pixels);
      DeconvCol2imC4(s, columns, g.bias + 4 * block, g.out + 4 * block * s.OutPixels());
    }
  });
  return kOk;
}

}  // namespace vrk
