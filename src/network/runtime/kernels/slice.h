// Joining and cutting tensors along an axis.
#pragma once

#include "network/runtime/kernel.h"

namespace vrk {

using TensorList = std::vector<RuntimeTensor*>;
void ConcatForward(uint32_t axis, const TensorList& parts, const RuntimeTensor& out);
void SliceForward(uint32_t axis, const RuntimeTensor& in, const TensorList& parts);

class ConcatKernel final : public RuntimeKernel {  // word: axis
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  int Execute() override;

 private:
  uint32_t axis_ = 0;
};

class SliceKernel final : public RuntimeKernel {  // words: axis, the extents of all outputs or none
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  int Execute() override;

 private:
  uint32_t axis_ = 0;
  std::vector<uint32_t> extents_;  // none: equal parts
};

}  // namespace vrk
