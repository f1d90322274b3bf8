// 1 x 1 convolution at stride 1 without padding: a matrix product on the tensors as they lie, without scratch.
#pragma once

#include "network/runtime/kernels/convolution/convolution.h"

namespace vrk {

bool GemmDirectFits(const ConvShape& s);
uint64_t GemmDirectWeightSize(const ConvShape& s);
void GemmDirectPackWeights(const ConvShape& s, const float* raw, float* packed);
int GemmDirectForward(const ConvShape& s, const ConvData& d);
int GemmDirectForwardRelu(const ConvShape& s, const ConvData& d);
int GemmDirectForwardRelu6(const ConvShape& s, const ConvData& d);
void GemmDirectForwardAndAdd(const ConvShape& s, const ConvData& d, const Addition& addition);

}  // namespace vrk
