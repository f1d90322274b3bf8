/*
 * Keeps the weights of one layer as tensors, beside a list of operands through which the layer's
 * type sees them. Declare gives the shapes, Allocate the memory, and then Fill or the two
 * quantising methods bring the values. Whatever replaces or frees memory must end with
 * UpdateOperands, because the operands carry data pointers.
 */
#include "network/vrkwrapper/layers/layer_weights.h"

namespace qmt::vrkwrapper {
namespace {

void Reshape(const std::vector<uint64_t>& dims, Tensor& weight) {
  if (dims.size() == 1) weight.reshape1D(dims[0]);
  if (dims.size() == 2) weight.reshape2D(dims[0], dims[1]);
  if (dims.size() == 3) weight.reshape3D(dims[0], dims[1], dims[2]);
  if (dims.size() == 4) weight.reshapeDims(dims.data());
}

}  // namespace

uint64_t LayerWeights::StoredCount() const {
  uint64_t count = 0;
  for (const auto& [tensor, stored] : entries_)
    if (stored) count += tensor.count;
  return count;
}

bool LayerWeights::HaveTheCountsOf(const std::vector<Weight>& wanted) const {
  // Compares counts and not dims, so 1 x 8 fits 8 x 1. The number of weights must agree too.
  const auto fits = [](const Operand& have, const Weight& want) { return have.count == CountOf(want.dims); };
  return std::ranges::equal(operands_, wanted, fits);
}

void LayerWeights::Declare(const std::vector<Weight>& wanted, const LayerParameter& owner) {
  entries_.clear();
  for (const Weight& weight : wanted) {
    Entry& entry = entries_.emplace_back();
    entry.stored = weight.stored;
    owner.initWeightTensor(&entry.tensor);
    Reshape(weight.dims, entry.tensor);
  }
  UpdateOperands();
}

void LayerWeights::Allocate() {
  // Skips tensors that have memory, so a second call keeps their values.
  for (Entry& entry : entries_)
    if (!entry.tensor.getDataPtr()) entry.tensor.allocateMemory();
  UpdateOperands();
}

void LayerWeights::Release(size_t index) {
  entries_[index].tensor.memory()->Release();
  UpdateOperands();
}

void LayerWeights::Fill(const void* values) {
  const char* next = static_cast<const char*>(values);
  for (auto& [tensor, stored] : entries_) {
    // A weight that is not stored takes no bytes from the source, so the next one starts at the
    // same place.
    if (!stored) continue;
    tensor.setMemoryData(next);
    next += tensor.byte_size;
  }
}

void LayerWeights::FillQuantised(size_t index, const oplib::QuantParam& quant, const float* values) {
  Tensor& tensor = entries_[index].tensor;
  tensor.quant = quant;
  tensor.setFloatMemoryData(values);
  UpdateOperands();
}

void LayerWeights::FillWithIntegers(size_t index, const int32_t* values) {
  Tensor& tensor = entries_[index].tensor;
  tensor.elem_type = oplib::kInt32;
  Reshape({tensor.dims, tensor.dims + tensor.ndims}, tensor);  // for the new size in bytes
  tensor.allocateMemory();
  tensor.setMemoryData(values);
  UpdateOperands();
}

void LayerWeights::UpdateOperands() {
  operands_.clear();
  for (const Entry& entry : entries_)
    operands_.push_back({entry.tensor, static_cast<float*>(entry.tensor.getDataPtr())});
}

}  // namespace qmt::vrkwrapper
