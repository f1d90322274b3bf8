// Direct convolution: the kernels run over copies of input tiles that hold their border. The Cto4c forms read
// plain tensors.
#pragma once

#include "network/runtime/kernels/convolution/convolution.h"

namespace vrk {

// Takes the shape alone, so a caller can ask before it has weights, tensors or scratch.
bool DirectConvFits(const ConvShape& s);
bool DirectConvMirrors(const ConvShape& s);
uint64_t DirectConvWeightSize(const ConvShape& s);
// No size is passed for `packed`, so ask DirectConvWeightSize for the same shape before providing
// the buffer.
void DirectConvPackWeights(const ConvShape& s, const float* raw, float* packed);
uint64_t DirectConvScratchSize(const ConvShape& s);
int DirectConvForward(const ConvShape& s, const ConvData& d);
int DirectConvForwardRelu(const ConvShape& s, const ConvData& d);
int DirectConvForwardReflect(const ConvShape& s, const ConvData& d);
int DirectConvForwardReflectRelu(const ConvShape& s, const ConvData& d);

// The Cto4c forms have their own test, weight size, packing and scratch size. Use these, not the
// ones above, for a shape that runs through DirectConvCto4cForward or its variants.
bool DirectConvCto4cFits(const ConvShape& s);
uint64_t DirectConvCto4cWeightSize(const ConvShape& s);
void DirectConvCto4cPackWeights(const ConvShape& s, const float* raw, float* packed);
uint64_t DirectConvCto4cScratchSize(const ConvShape& s);
int DirectConvCto4cForward(const ConvShape& s, const ConvData& d);
int DirectConvCto4cForwardRelu(const ConvShape& s, const ConvData& d);
int DirectConvCto4cForwardReflect(const ConvShape& s, const ConvData& d);
int DirectConvCto4cForwardReflectRelu(const ConvShape& s, const ConvData& d);

}  // namespace vrk
