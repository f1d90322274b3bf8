/*
 * Gives layers bounds-checked access to their blobs and tensors, memory and weight settings from
 * the model that owns them, and a search by name among inner layers.
 */
#include "network/vrkwrapper/layer.h"

#include <algorithm>

#include "network/oplib/status.h"
#include "network/vrkwrapper/errors.h"
#include "network/vrkwrapper/net_model.h"

namespace qmt::vrkwrapper {
namespace {

constexpr char kUnit[] = "vrkwrapper_m/src/vrkwrapper/layer";

template <class Operand>
Operand* At(const std::vector<Operand*>& operands, size_t index) {
  // Fail throws, so the access below is reached only with a good index. A negative number passed
  // as index wraps to a huge one and is caught too.
  if (index >= operands.size()) Fail(oplib::kIndexOutOfBound, kUnit);
  return operands[index];
}

}  // namespace

BlobDesc* LayerParameter::bottom(size_t index) const { return At(bottoms_, index); }
BlobDesc* LayerParameter::top(size_t index) const { return At(tops_, index); }

// Needs the owner, which the graph builder sets after construction; a constructor must not call
// this.
std::unique_ptr<Memory> LayerParameter::createMemory(int kind) const { return owner_->CreateMemory(kind); }

void LayerParameter::initWeightTensor(Tensor* tensor) const {
  tensor->elem_type = owner_->options.element_type;
  tensor->layout = owner_->options.data_layout;
  tensor->ownMemory(createMemory(kWeightMemory));
}

Tensor* Layer::in(size_t index) const { return At(ins_, index); }
Tensor* Layer::out(size_t index) const { return At(outs_, index); }

Layer* Layer::FindInnerLayer(const std::string& name) const {
  // The first match wins if inner layers share a name.
  const auto found = std::ranges::find_if(inner_layers_, [&](Layer* layer) { return layer->param().name() == name; });
  return found == inner_layers_.end() ? nullptr : *found;
}

Executor* Layer::FindInnerExecutor(const std::string& name) const {
  const auto found = std::ranges::find(inner_layers_, FindInnerLayer(name));
  // Layers and executors are parallel lists, so the position of the layer selects its executor. An
  // unknown name searches for null and ends up at end().
  return found == inner_layers_.end() ? nullptr : inner_executors_[found - inner_layers_.begin()];
}

}  // namespace qmt::vrkwrapper
