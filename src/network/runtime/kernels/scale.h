#pragma once

#include "network/runtime/kernel.h"

namespace vrk {

// Multiplies by an array that runs along `axes` axes from `axis` on, and adds another one, unless that is null.
void ScaleForward(const RuntimeTensor& in, uint32_t axis, uint32_t axes, const float* scale, const float* bias,
                  const RuntimeTensor& out);

// Words: scale, bias, first axis, number of axes, with a bias. With two inputs the second is the scale, and the first
// word is not read.
class ScaleKernel final : public RuntimeKernel {
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  uint64_t ScratchSize() override { return InputCount() == 2 ? 4 * Input(1).Elements() : 0; }
  int Execute() override;

 private:
  struct {
    uint32_t scale, bias, axis, axes, has_bias;
  } words_{};
  ConstantView scale_, bias_;
};

}  // namespace vrk
