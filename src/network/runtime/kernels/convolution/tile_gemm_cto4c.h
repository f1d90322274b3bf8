// Convolutions with zero borders from plain tensors to blocked ones, as a matrix product. Tuning words: rows and
// columns of a block, and a number of channels, at least those of a group.
#pragma once

#include "network/runtime/kernels/convolution/convolution.h"

namespace vrk {

bool TiledGemmCto4cFits(const ConvShape& s);
uint64_t TiledGemmCto4cWeightSize(const ConvShape& s);
void TiledGemmCto4cPackWeights(const ConvShape& s, const float* raw, float* packed);
uint64_t TiledGemmCto4cScratchSize(const ConvShape& s);
int TiledGemmCto4cForward(const ConvShape& s, const ConvData& d);
int TiledGemmCto4cForwardRelu(const ConvShape& s, const ConvData& d);

}  // namespace vrk
