// Winograd convolutions. B4F3 makes tiles of 4 x 4 outputs with a 3 x 3 filter, and so on; S2 has stride 2. The tuning
// words limit the input rows and columns of a block, and the input and output channels of a product.
#pragma once

#include "runtime/kernels/convolution.h"

namespace vrk {

using ConvFitsFn = bool(const ConvShape& s);
using ConvSizeFn = uint64_t(const ConvShape& s);
using ConvPackFn = void(const ConvShape& s, const float* raw, float* packed);
using ConvRunFn = int(const ConvShape& s, const ConvData& d);

ConvFitsFn WinogradB2F3Fits, WinogradB2F5Fits, WinogradB2F5S2Fits, WinogradB3F2Fits, WinogradB4F3Fits, WinogradB4F5Fits,
    WinogradB6F3Fits, WinogradB7F3Fits;
ConvSizeFn WinogradB2F3WeightSize, WinogradB2F5WeightSize, WinogradB2F5S2WeightSize, WinogradB3F2WeightSize,
    WinogradB4F3WeightSize, WinogradB4F5WeightSize, WinogradB6F3WeightSize, WinogradB7F3WeightSize;
ConvPackFn WinogradB2F3TransformWeights, WinogradB2F5TransformWeights, WinogradB2F5S2TransformWeights,
    WinogradB3F2TransformWeights, WinogradB4F3TransformWeights, WinogradB4F5TransformWeights,
    WinogradB6F3TransformWeights, WinogradB7F3TransformWeights;
ConvSizeFn WinogradB2F3ScratchSize, WinogradB2F5ScratchSize, WinogradB2F5S2ScratchSize, WinogradB3F2ScratchSize,
    WinogradB4F3ScratchSize, WinogradB4F5ScratchSize, WinogradB6F3ScratchSize, WinogradB7F3ScratchSize;
ConvRunFn WinogradB2F3Run, WinogradB2F3RunRelu, WinogradB2F5Run, WinogradB2F5RunRelu, WinogradB2F5S2Run,
    WinogradB2F5S2RunRelu, WinogradB3F2Run, WinogradB3F2RunRelu, WinogradB4F3Run, WinogradB4F3RunRelu, WinogradB4F5Run,
    WinogradB4F5RunRelu, WinogradB6F3Run, WinogradB6F3RunRelu, WinogradB7F3Run, WinogradB7F3RunRelu;
ConvRunFn WinogradB2F3RunReflect, WinogradB2F3RunReflectRelu, WinogradB4F3RunReflect, WinogradB4F3RunReflectRelu,
    WinogradB6F3RunReflect, WinogradB6F3RunReflectRelu, WinogradB7F3RunReflect, WinogradB7F3RunReflectRelu;

}  // namespace vrk
