// What the convolutions and the inner product share. Their weights are a filter, which they pack once, and a bias.
#pragma once

#include "network/vrkwrapper/layers/frame.h"
#include "network/vrkwrapper/quantisation.h"

namespace qmt::vrkwrapper {

struct PackedFilterType : Type {
  int32_t num_output = 0;
  bool bias_term = true;
  TensorDesc quantised;  // only its quantisation counts: that of the filter in an 8-bit model
  CPUMemory packed;

  void ReadFilter(const auto& read) {
    read(num_output, FIELD(num_output));
    read(bias_term, FIELD(bias_term));
    const auto entry = read.Block(FIELD(quantize_param));
    if (entry.is_text())
      SetWeightQuantisation(entry.text(), &quantised);
    else
      SetWeightQuantisation(entry.message(), &quantised);
  }

  // The bias becomes 32-bit integers, in steps of a product of filter and bottom.
  bool Quantise(const float* values, LayerWeights& weights, const Operands& io) const override;
  uint64_t PackedBytes() const override { return packed.GetCapacity(); }
};

}  // namespace qmt::vrkwrapper
