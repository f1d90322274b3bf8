// Fully connected layers: the weights of many outputs at once, streamed in the order of the inputs.
#pragma once

#include "network/runtime/kernel.h"

namespace vrk {

// Raw weights, one row of C * H * W for each output, in the order that the kernels read. FcPackWeightsC4 is for blocked
// items, where padding lanes count as inputs; FcPackWeightsFlat for plain ones.
uint64_t FcWeightSize(int64_t outputs, int64_t inputs);  // bytes; both rounded up to multiples of 4
void FcPackWeightsC4(int outputs, int c, int h, int w, const float* raw, float* packed);
void FcPackWeightsFlat(int outputs, int c, int h, int w, const float* raw, float* packed);

struct FcLayer {
  int64_t outputs;
  uint32_t axis;  // of the output that they stand on
  const float* weights;
  const float* bias;    // null: none
  float slope;          // leaky: of values below 0
  const float* slopes;  // PReLU: one for each output
};

// VRK3.fp32.fc reads items as they are, fc_v2 blocked ones in plain order, fc_v3 plain ones.
class FcKernel final : public RuntimeKernel {
 public:
  explicit FcKernel(bool flatten) : flatten_(flatten) {}

  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  uint64_t ScratchSize() override;
  int Prepare() override;
  int Execute() override;

 private:
  bool Flat() { return flatten_ || Input().IsPlain(); }
  bool Packs() { return words_.raw_weights || Input().IsPlain(); }  // plain layers always come with raw weights

  struct {
    int32_t outputs;
    uint32_t axis;  // plain: always 1
    uint32_t has_bias;
    uint32_t weights, bias;
    uint32_t raw_weights;
    uint32_t activation;  // the words from here on may be missing
    float slope;
    uint32_t slopes;
  } words_{};
  const bool flatten_;
  ConstantView stored_, bias_, slopes_;
  FcLayer layer_{};
};

template <bool kFlatten = false>
std::unique_ptr<RuntimeKernel> MakeFc() {
  return std::make_unique<FcKernel>(kFlatten);
}

}  // namespace vrk
