// Joining and cutting tensors along an axis.
#pragma once

#include "runtime/kernel.h"

namespace vrk {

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
