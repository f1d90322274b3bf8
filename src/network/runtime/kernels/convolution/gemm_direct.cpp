/*
 * Runs 1 x 1 convolutions as one matrix product per image and group, straight from the input
 * tensor to the output tensor. GemmDirectPackWeights and Forward both take the split into bands
 * from FirstBand, and the weights fit the kernels only while the two agree. An addend and slopes
 * can go along into the same product.
 */
#include "network/runtime/kernels/convolution/gemm_direct.h"

#include "network/kernels/panels.h"
#include "network/runtime/kernels/convolution/tile_gemm.h"

namespace vrk {
namespace {

// Rows and depth of one group's product.
int64_t Rows(const ConvShape& s) { return base::RoundUp(s.GroupOutputs(), 4); }
int64_t Depth(const ConvShape& s) { return base::RoundUp(s.GroupInputs(), 4); }

// The first band has 12 rows where that avoids a band of 4.
int64_t FirstBand(int64_t rows) { return rows > 4 && rows % 8 == 4 ? 12 : 0; }

// All offsets are in whole blocks of four channels; `addend` is laid out like the output, and
// `slopes` has one value per output row of each group.
int Forward(const ConvShape& s, const ConvData& d, Ending ending, const float* addend = nullptr,
            const float* slopes = nullptr) {
  const int64_t rows = Rows(s), depth = Depth(s), pixels = s.Pixels();
  for (int64_t i = 0; i < int64_t{s.n} * s.group; ++i) {
    const int64_t group = i % s.group;
    // A single block of rows, so after the first band come bands of 8: 20 rows run as 12 + 8,
    // while 4 rows stay one band of 4.
    const TileGemm product{.a = d.weights + group * rows * depth,
                           .rows = rows,
                           .block_rows = rows,
                           .depth = depth,
                           .b_plane = pixels,
                           .c_plane = pixels,
                           .bias = d.bias + group * rows,
                           .ending = ending,
                           .first_band = FirstBand(rows),
                           .addend = addend ? addend + i * rows * pixels : nullptr,
                           .slopes = slopes ? slopes + group * rows : nullptr};
    product.Run(d.in + i * depth * pixels, d.out + i * rows * pixels, pixels);
  }
  return kOk;
}

}  // namespace

bool GemmDirectFits(const ConvShape& s) {
  // With several groups, channel counts that are not multiples of 4 would make two groups share a
  // block, which Forward cannot address.
  return s.Taps() == 1 && s.stride_h == 1 && s.stride_w == 1 && s.pad_h == 0 && s.pad_w == 0 &&
         (s.group == 1 || (s.GroupInputs() % 4 == 0 && s.GroupOutputs() % 4 == 0));
}

uint64_t GemmDirectWeightSize(const ConvShape& s) { return 4 * s.group * Rows(s) * Depth(s); }

void GemmDirectPackWeights(const ConvShape& s, const float* raw, float* packed) {
  const int64_t inputs = s.GroupInputs(), outputs = s.GroupOutputs(), first = FirstBand(Rows(s));
  for (int group = 0; group < s.group; ++group, raw += inputs * outputs) {
    // Inputs that only fill up the last block get weight 0.
    const auto weight = [&](int64_t row, int64_t k) { return k < inputs ? raw[row * inputs + k] : 0.0f; };
    if (first) packed = kernels::PackBand(0, outputs, 12, Depth(s), weight, packed);
    packed = kernels::PackBands(first, outputs, Depth(s), weight, packed);
  }
}

int GemmDirectForward(const ConvShape& s, const ConvData& d) { return Forward(s, d, Ending::kNone); }
int GemmDirectForwardRelu(const ConvShape& s, const ConvData& d) { return Forward(s, d, Ending::kRelu); }
int GemmDirectForwardRelu6(const ConvShape& s, const ConvData& d) { return Forward(s, d, Ending::kRelu6); }
// TileGemm reads the slopes only together with an addend, so without one they have no effect.
void GemmDirectForwardAndAdd(const ConvShape& s, const ConvData& d, const Addition& addition) {
  Forward(s, d, addition.then.relu ? Ending::kRelu : Ending::kNone, addition.addend, addition.then.slopes);
}

}  // namespace vrk
