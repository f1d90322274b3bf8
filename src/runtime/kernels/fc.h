// Fully connected layers: the weights of many outputs at once, streamed in the order of the inputs.
#pragma once

#include <array>

#include "runtime/kernel.h"

namespace vrk {

// Raw weights, one row of C * H * W for each output, in the order that the kernels read. FcPackWeightsC4 is for blocked
// items, where padding lanes count as inputs; FcPackWeightsFlat for plain ones.
uint64_t FcWeightSize(int64_t outputs, int64_t inputs);  // bytes; both rounded up to multiples of 4
void FcPackWeightsC4(int outputs, int c, int h, int w, const float* raw, float* packed);
void FcPackWeightsFlat(int outputs, int c, int h, int w, const float* raw, float* packed);

// VRK3.fp32.fc reads items as they are, fc_v2 blocked ones in plain order, fc_v3 plain ones.
class FcKernel final : public RuntimeKernel {
 public:
  explicit FcKernel(bool flatten) : flatten_(flatten) {}

  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  uint64_t ScratchSize() override { return 4 * (PaddedOutputs() + PaddedInputs()); }
  int Prepare() override;
  int Execute() override;

 private:
  bool InPlace() { return !flatten_ && !Input().IsPlain(); }
  int64_t PaddedOutputs() const { return base::RoundUp<int64_t>(params_.outputs, 4); }
  int64_t PaddedInputs();  // of an item, as the weights count them
  void Finish(const float* sums, float* out);

  struct Params {
    int32_t outputs;
    uint32_t axis;  // of the output that they stand on; plain: always 1
    uint32_t has_bias;
    uint32_t weights, bias;
    uint32_t raw;  // the weights are to be packed
  } params_{};
  enum Activation : uint32_t { kNone, kLeaky, kPrelu };
  struct {  // words that may be missing
    uint32_t activation;
    float slope;
    uint32_t slopes;
  } end_{};
  const bool flatten_;
  ConstantView stored_, bias_, slopes_;
  const float* weights_ = nullptr;
};

template <bool kFlatten = false>
std::unique_ptr<RuntimeKernel> MakeFc() {
  return std::make_unique<FcKernel>(kFlatten);
}

}  // namespace vrk
