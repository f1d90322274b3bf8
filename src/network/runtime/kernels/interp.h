// Bilinear resizing of blocked tensors.
#pragma once

#include "network/kernels/interp.h"
#include "network/runtime/kernel.h"

namespace vrk {

// Words: height, width, kernels::Fit. Height and width 0: those of a second input, whose values are not read.
class InterpKernel final : public RuntimeKernel {
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  uint64_t ScratchSize() override { return kernels::InterpScratchSize<4>(Output().dims[3]); }
  int Execute() override;

 private:
  struct {
    uint32_t height, width, fit;
  } words_{};
};

}  // namespace vrk
