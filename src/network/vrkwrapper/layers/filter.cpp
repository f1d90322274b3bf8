#include "network/vrkwrapper/layers/filter.h"

#include "base/numeric.h"

namespace qmt::vrkwrapper {

bool PackedFilterType::Quantise(const float* values, std::deque<Tensor>& weights, const Operands& io) const {
  Tensor &filter = weights[0], &bias = weights[1];
  filter.quant = quantised.quant;
  filter.setFloatMemoryData(values);

  std::vector<int32_t> steps(bias.count);
  if (bias_term)
    for (size_t i = 0; i < steps.size(); ++i)
      steps[i] = base::RoundSaturate<int32_t>(values[filter.count + i] / filter.quant.step / io.in(0).quant.step);
  const TensorDesc bytes = bias;
  io.Check(oplib::tensor_desc_set_nd(oplib::kInt32, bytes.ndims, bytes.dims, &bias));
  bias.allocateMemory();
  bias.setMemoryData(steps.data());
  return true;
}

}  // namespace qmt::vrkwrapper
