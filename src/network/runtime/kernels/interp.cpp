/*
 * Resizes blocked tensors bilinearly, to a size given by the words or by a second input.
 */
#include "network/runtime/kernels/interp.h"

namespace vrk {

int InterpKernel::Init(const uint32_t* words, uint32_t bytes) {
  if (int status = ReadParams(words, bytes, &words_)) return status;
  if (words_.fit > static_cast<uint32_t>(kernels::Fit::kDouble)) return kInvalidData;
  // Height 0 needs the second input, from which Reshape may take the extents.
  return InputCount() == 2 || words_.height != 0 ? kOk : kInvalidData;
}

int InterpKernel::Reshape() {
  const auto [n, c, h, w] = Input().dims;
  if (words_.height == 0 && words_.width == 0) return Output().SetDims(n, c, Input(1).dims[2], Input(1).dims[3]);
  return Output().SetDims(n, c, words_.height, words_.width);
}

int InterpKernel::Execute() {
  const auto [n, c, h, w] = Input().dims;
  // Images and channel blocks count as one run: 2 images of 6 channels are 4 blocks.
  kernels::InterpBilinear<4>(Input().Data(), n * ((c + 3) / 4), h, w, Output().dims[2], Output().dims[3],
                             static_cast<kernels::Fit>(words_.fit), Scratch(), Output().Data());
  return kOk;
}

}  // namespace vrk
