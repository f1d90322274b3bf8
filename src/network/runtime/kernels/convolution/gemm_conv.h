// Any convolution with zero borders as a matrix product. Inputs that it cannot read where they are, it gathers for one
// block of output pixels at a time.
#pragma once

#include <algorithm>
#include <array>

#include "network/runtime/kernels/convolution/convolution.h"

namespace vrk {

// The tuning words that suit a convolution.
inline std::array<int32_t, 3> GemmConvTuning(const ConvShape& s) {
  return {std::min(base::RoundUp(s.GroupOutputs(), 4), 32), 50, base::RoundUp(s.GroupInputs(), 4) * s.Taps()};
}
bool GemmConvFits(const ConvShape& s);
uint64_t GemmConvPackedWeightSize(const ConvShape& s);
void GemmConvPackWeights(const ConvShape& s, const float* raw, float* packed);
uint64_t GemmConvScratchSize(const ConvShape& s);
int GemmConvForward(const ConvShape& s, const ConvData& d);
int GemmConvForwardRelu(const ConvShape& s, const ConvData& d);
int GemmConvForwardRelu6(const ConvShape& s, const ConvData& d);

// The same product with other tuning words.
bool TiledGemmConvFits(const ConvShape& s);
inline constexpr auto TiledGemmConvWeightSize = GemmConvPackedWeightSize;
inline constexpr auto TiledGemmConvPackWeights = GemmConvPackWeights;
inline constexpr auto TiledGemmConvScratchSize = GemmConvScratchSize;
inline constexpr auto TiledGemmConvForward = GemmConvForward, TiledGemmConvForwardRelu = GemmConvForwardRelu;

// Weights that a container holds in packed form: blocks of outputs (the rows of the tuning), in them blocks of
// channels (its depth).
uint64_t GemmConvStoredWeightSize(const ConvShape& s);
void GemmConvRepack(const ConvShape& s, const float* stored, float* packed);

// For output pixels first to first + count, in reading order: the vectors of four channels under the filter, one row of
// `count` vectors for each block of channels, filter row and filter column.
void Nc4hw4Im2col(const ConvShape& s, const float* in, int64_t blocks, int64_t first, int64_t count, float* out);

}  // namespace vrk
