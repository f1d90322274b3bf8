// How well one map fits onto the places of another.
#pragma once

#include "runtime/kernels/convolution.h"

namespace vrk {

// Inputs: templates and search maps; each template serves as many maps in a row as there are more of them. A template
// is moved over its map like the filter of a convolution. Word: groups of channels, each with sums of its own; 0 is 1.
class Correlation2dKernel final : public RuntimeKernel {
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  uint64_t ScratchSize() override;
  int Execute() override;

 private:
  bool PerChannel() const { return shape_.group == shape_.c; }
  bool Sums() const { return PerChannel() && groups_ != shape_.c; }
  int64_t PlainTemplate() const;

  int64_t groups_ = 1;
  ConvShape shape_;  // of one search map
};

}  // namespace vrk
