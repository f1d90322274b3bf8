// Bilinear resizing of blocked tensors.
#pragma once

#include "network/runtime/kernel.h"

namespace vrk {

// The first and last pixels of input and output meet when `align_corners`, otherwise their outer edges.
void InterpBilinear(const float* in, int64_t planes, int h, int w, int out_h, int out_w, bool align_corners,
                    float* scratch, float* out);
uint64_t InterpScratchSize(int out_w);

// Words: height, width, align corners. Height and width 0: those of a second input, whose values are not read.
class InterpKernel final : public RuntimeKernel {
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  uint64_t ScratchSize() override { return InterpScratchSize(Output().dims[3]); }
  int Execute() override;

 private:
  struct {
    uint32_t height, width, align_corners;
  } words_{};
};

}  // namespace vrk
