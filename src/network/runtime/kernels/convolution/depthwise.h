// Depthwise convolution: every channel has a filter of its own. Blocked tensors, zeros around them.
#pragma once

#include "network/runtime/kernels/convolution/convolution.h"

namespace vrk {

bool DepthwiseFits(const ConvShape& s);
uint64_t DepthwiseWeightSize(const ConvShape& s);
// Per block of four channels the taps row by row, each with one float a channel.
void DepthwisePackWeights(const ConvShape& s, const float* raw, float* packed);
uint64_t DepthwiseScratchSize(const ConvShape& s);
int DepthwiseForward(const ConvShape& s, const ConvData& d);
int DepthwiseForwardRelu(const ConvShape& s, const ConvData& d);

}  // namespace vrk
