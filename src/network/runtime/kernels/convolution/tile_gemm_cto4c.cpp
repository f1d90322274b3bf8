/*
 * Computes each group of a convolution as a matrix product of filter rows and output pixels,
 * leaving the result in planes of four channels. Forward copies the plain input with its zero
 * border to scratch, then takes the output pixels a block at a time: Unfold gathers their inputs
 * in panels of 12 columns, a kernel multiplies these by the packed weights, and Store adds the
 * bias and, for kRelu, clamps at zero. Packing, the size functions and Forward must agree on rows,
 * depth and columns, so they draw on the same small helpers.
 */
#include "network/runtime/kernels/convolution/tile_gemm_cto4c.h"

#include <arm_neon.h>

#include <algorithm>

#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/panels.h"
#include "network/kernels/window.h"
#include "network/runtime/kernels/convolution/group.h"

namespace vrk {
namespace {

constexpr int64_t kTile = 12;  // columns

int64_t Rows(const ConvShape& s) { return base::RoundUp(s.GroupOutputs(), 4); }
int64_t Depth(const ConvShape& s) { return int64_t{s.GroupInputs()} * s.Taps(); }  // channel by channel, tap by tap

// The input with its border.
int64_t PaddedRows(const ConvShape& s) { return s.h + 2 * int64_t{s.pad_h}; }
int64_t PaddedColumns(const ConvShape& s) { return s.w + 2 * int64_t{s.pad_w}; }
int64_t PaddedSize(const ConvShape& s) { return PaddedRows(s) * PaddedColumns(s) * s.GroupInputs(); }
// Small images need less than a whole block: 30 output pixels under a block of 48 columns give 36.
int64_t Columns(const ConvShape& s) {
  return base::RoundUp(std::min<int64_t>(s.Block().columns, s.OutPixels()), kTile);
}

// For outputs first to first + 12 the inputs under the filter, one row for each depth step. Those past the last output
// repeat it.
void Unfold(const ConvShape& s, const float* padded, int64_t first, float* panel) {
  const int64_t width = PaddedColumns(s);
  int64_t places[kTile];
  for (int64_t i = 0; i < kTile; ++i) {
    const int64_t output = std::min(first + i, s.OutPixels() - 1);
    // Where the filter's first tap falls in a padded plane. With out_w 5, strides of 2 and a width
    // of 11, output 7 is row 1, column 2, so 1 * 2 * 11 + 2 * 2 = 26.
    places[i] = output / s.out_w * s.stride_h * width + output % s.out_w * s.stride_w;
  }
  // Without repeats the places strictly rise, so a last one 11 past the first means twelve
  // neighbours. Repeats would spoil the test: two outputs left at stride 11 also end 11 apart.
  const bool one_run = first + kTile <= s.OutPixels() && places[kTile - 1] == places[0] + kTile - 1;
  for (int64_t c = 0; c < s.GroupInputs(); ++c, padded += PaddedRows(s) * width)
    for (int64_t ky = 0; ky < s.kernel_h; ++ky)
      for (int64_t kx = 0; kx < s.kernel_w; ++kx, panel += kTile) {
        const float* in = padded + ky * s.dilation_h * width + kx * s.dilation_w;
        if (one_run)
          std::copy_n(in + places[0], kTile, panel);
        else
          for (int64_t i = 0; i < kTile; ++i) panel[i] = in[places[i]];
      }
}

// Four rows of a tile, to `count` pixels of a blocked plane.
template <bool kRelu>
void Store(const float* tile, const float* bias, int64_t count, float* out) {
  // Loads four values even for the last channels, so the bias must be readable up to the outputs
  // rounded up to 4.
  const float32x4_t four = vld1q_f32(bias);
  for (int64_t i = 0; i < count; ++i) {
    const float32x4_t sum = vaddq_f32(vld1q_f32(tile + 4 * i), four);
    vst1q_f32(out + 4 * i, kRelu ? vmaxq_f32(sum, vdupq_n_f32(0)) : sum);
  }
}

template <bool kRelu>
int Forward(const ConvShape& s, const ConvData& d) {
  const int64_t pixels = s.OutPixels(), rows = Rows(s), depth = Depth(s), columns = Columns(s);
  const auto compute = [&](int64_t group, const ConvData& g) {
    float *const padded = g.scratch, *const panels = padded + PaddedSize(s), *const tiles = panels + depth * columns;
    for (int64_t c = 0; c < s.GroupInputs(); ++c)
      kernels::CopyWindow<1, kernels::Beyond::kZero>(g.in + c * s.Pixels(), s.h, s.w, -s.pad_h, -s.pad_w, PaddedRows(s),
                                                     PaddedColumns(s), padded + c * PaddedRows(s) * PaddedColumns(s));
    for (int64_t first = 0; first < pixels; first += columns) {
      const int64_t count = std::min(columns, pixels - first), whole = base::RoundUp(count, kTile);
      for (int64_t i = 0; i < count; i += kTile) Unfold(s, padded, first + i, panels + i * depth);
      for (int64_t row = 0, band; row < rows; row += band) {
        // Bands of 8 rows, and at the end of a block perhaps one of 4.
        const int64_t left = std::min<int64_t>(s.Block().rows - row % s.Block().rows, rows - row);
        // Blocks are multiples of 8 rows, so a band of 4 can only be the last of a group: 20 rows
        // in blocks of 16 go 8, 8, 4.
        band = left < 8 ? 4 : 8;
        const auto kernel = band == 8 ? sgemm_small_kernel_armv8_m8n12_cto4c : sgemm_small_kernel_armv8_m4n12_cto4c;
        // The weights are found from d with the group's own offset, while input, bias, output and
        // scratch come from g. The depth is passed as an even part and a remainder: 27 steps are
        // 26 and 1.
        kernel(d.weights + (group * rows + row) * depth, panels, tiles, band, whole, depth / 2 * 2, depth % 2);
        for (int64_t i = 0; i < count; i += kTile)
          for (int64_t r = 0; r < band; r += 4)
            Store<kRelu>(tiles + i * band + r * kTile, g.bias + row + r, std::min(kTile, count - i),
                         g.out + (row + r) * pixels + (first + i) * 4);
      }
    }
  };
  ForEachGroup(s, d, compute, true);
  return kOk;
}

}  // namespace

bool TiledGemmCto4cFits(const ConvShape& s) {
  // Nothing in Forward splits the depth or adds to earlier tiles, so one block must take all
  // inputs of a group.
  return Depth(s) >= 2 && s.Block().rows % 8 == 0 && s.Block().columns % kTile == 0 &&
         s.Block().depth >= s.GroupInputs();
}

uint64_t TiledGemmCto4cWeightSize(const ConvShape& s) { return 4 * s.group * Rows(s) * Depth(s); }

void TiledGemmCto4cPackWeights(const ConvShape& s, const float* raw, float* packed) {
  const int64_t outputs = s.GroupOutputs(), depth = Depth(s);
  for (int64_t group = 0; group < s.group; ++group, raw += outputs * depth)
    for (int64_t first = 0; first < outputs; first += s.Block().rows) {
      const auto weight = [&](int64_t row, int64_t step) { return raw[(first + row) * depth + step]; };
      packed = kernels::PackBands(0, std::min<int64_t>(s.Block().rows, outputs - first), depth, weight, packed);
    }
}

uint64_t TiledGemmCto4cScratchSize(const ConvShape& s) {
  // Beside the panels, 8 floats a column hold the tiles of the highest band.
  return GroupScratchSize(s, true) + 4 * (PaddedSize(s) + Columns(s) * (Depth(s) + 8));
}

int TiledGemmCto4cForward(const ConvShape& s, const ConvData& d) { return Forward<false>(s, d); }
int TiledGemmCto4cForwardRelu(const ConvShape& s, const ConvData& d) { return Forward<true>(s, d); }

}  // namespace vrk
