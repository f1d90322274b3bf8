// Tensors to and from dense N, C, H, W data, and to each other.
#pragma once

#include "network/runtime/kernel.h"

namespace vrk {

// `element` says what the dense data holds. kInvalidData where there is no conversion: between codes and floats only
// the tensor can hold the codes.
int CopyToTensor(const void* dense, Element element, const RuntimeTensor& tensor);
int CopyFromTensor(const RuntimeTensor& tensor, Element element, void* dense);

// From any form to any other. Where neither side is dense floats, they go through the scratch.
class CopyKernel final : public RuntimeKernel {
 public:
  uint64_t ScratchSize() override { return IsDense(Input()) || IsDense(Output()) ? 0 : 4 * Input().Elements(); }
  int Execute() override;

 private:
  static bool IsDense(const RuntimeTensor& tensor) { return tensor.IsPlain() && tensor.element == Element::kFloat; }
};

}  // namespace vrk
