// Transposed convolutions: for every input pixel a product gives what each output channel and filter tap contribute,
// and the contributions are added up where they belong.
#pragma once

#include "network/runtime/kernels/convolution/convolution.h"

namespace vrk {

bool DeconvFits(const ConvShape& s);       // one group
bool DeconvGroupFits(const ConvShape& s);  // any number of groups
uint64_t DeconvWeightSize(const ConvShape& s);
void DeconvPackWeights(const ConvShape& s, const float* raw, float* packed);
uint64_t DeconvWorkspaceSize(const ConvShape& s);
int DeconvForward(const ConvShape& s, const ConvData& d);
inline constexpr auto DeconvGroupWorkspaceSize = DeconvWorkspaceSize;
inline constexpr auto DeconvGroupForward = DeconvForward;

// Weights as VRK3.fp32.deconv stores them: bands of 8 rows, a row being an output channel, a filter row and a column.
uint64_t DeconvPackedWeightSize(const ConvShape& s);
void DeconvRepack(const ConvShape& s, const float* stored, float* packed);

}  // namespace vrk
