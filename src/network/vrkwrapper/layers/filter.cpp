/*
 * Turns float weights, filter first and bias right behind, into the integers of an 8-bit model.
 * With steps of 0.5 and 0.1, a bias of 1 becomes 20; without bias_term it stays 0.
 */
#include "network/vrkwrapper/layers/filter.h"

#include "base/numeric.h"

namespace qmt::vrkwrapper {

bool PackedFilterType::Quantise(const float* values, LayerWeights& weights, const Operands& io) const {
  const float* bias = values + io.weight(0).count;
  std::vector<int32_t> steps(io.weight(1).count);
  if (bias_term)
    for (size_t i = 0; i < steps.size(); ++i)
      steps[i] = base::RoundSaturate<int32_t>(bias[i] / quantised.quant.step / io.in(0).quant.step);
  weights.FillQuantised(0, quantised.quant, values);
  weights.FillWithIntegers(1, steps.data());
  return true;
}

}  // namespace qmt::vrkwrapper
