#include "network/vrkwrapper/subnet.h"

#include <algorithm>

#include "network/kernels/limits.h"
#include "network/vrkwrapper/errors.h"
#include "network/vrkwrapper/net_model.h"

namespace qmt::vrkwrapper {
namespace {

constexpr char kUnit[] = "vrkwrapper_m/src/vrkwrapper/subnet";

std::vector<Tensor*> Connect(Layer* layer, const std::vector<BlobDesc*>& operands, BlobMap& blobs) {
  std::vector<Tensor*> tensors;
  for (const BlobDesc* operand : operands) {
    std::unique_ptr<NamedTensor>& tensor = blobs[operand->name];
    if (!tensor) tensor = std::make_unique<NamedTensor>(*operand, operand->name);
    tensor->users.insert(layer);
    tensors.push_back(tensor.get());
  }
  return tensors;
}

}  // namespace

bool IsProposalLayer(const LayerParameter& layer) {
  return layer.type() == "RpnProposal" || layer.type() == "RpnProposal_BrenaNet2";
}

bool SubNet::CreateLayers(const NetModelImpl& model, const std::vector<const LayerParameter*>& group, BlobMap& blobs) {
  for (const LayerParameter* parameter : group) {
    std::unique_ptr<Layer> layer = model.CreateLayer(parameter->type(), 0);
    if (!layer) return Reject(kUnit, "Cannot create layer. layer type: %s", parameter->type().c_str());
    layer->param_ = parameter;
    layer->ins_ = Connect(layer.get(), parameter->bottoms(), blobs);
    layer->outs_ = Connect(layer.get(), parameter->tops(), blobs);
    if (IsProposalLayer(*parameter)) {
      watched_ = layer->out(0);
      watched_index_ = layers_.size();
    }
    layers_.push_back(std::move(layer));
  }
  executors_.resize(layers_.size());
  return true;
}

void SubNet::Reshape() {
  for (const auto& layer : layers_) layer->Reshape();
  if (watched_) saved_dims_ = WatchedDims();
}

uint64_t SubNet::ComputeWorkspaceSizes() {
  uint64_t largest = 0, private_bytes = 0;
  for (const auto& layer : layers_) {
    layer->ComputeWorkspaceSize();
    largest = std::max(largest, layer->workspace_size_);
    private_bytes += layer->private_size_;
  }
  if (private_bytes > kernels::kMaxBlockBytes) FailAllocation(private_bytes);
  return largest;
}

void SubNet::SetWorkspace(void* workspace) {
  for (const auto& layer : layers_) layer->workspace_ = workspace;
}

void SubNet::CreateExecutorAt(size_t position) {
  std::unique_ptr<Executor>& executor = executors_[position];
  Executor* next = layers_[position]->CreateExecutor(executor.get());
  if (next != executor.get()) executor.reset(next);
}

void SubNet::CreateExecutors() {
  for (size_t i = 0; i < layers_.size(); ++i) CreateExecutorAt(i);
}

void SubNet::RecreateExecutorAt(size_t position) {
  if (executors_[position]) CreateExecutorAt(position);
}

void SubNet::RecreateExecutor(const Layer* layer) {
  for (size_t i = 0; i < layers_.size(); ++i)
    if (layers_[i].get() == layer) RecreateExecutorAt(i);
}

void SubNet::Run() {
  for (const auto& executor : executors_) executor->Run();
}

void SubNet::RunRange(const std::string& start, const std::string& end) {
  const size_t first = start.empty() ? 0 : PositionOf(start);
  const size_t last = end.empty() ? layers_.size() : PositionOf(end);
  for (size_t i = first; i <= last && i < executors_.size(); ++i) executors_[i]->Run();
}

std::array<uint64_t, 4> SubNet::WatchedDims() const {
  return {watched_->dims[0], watched_->dims[1], watched_->dims[2], watched_->dims[3]};
}

bool SubNet::WatchedShapeChanged() {
  if (!watched_ || WatchedDims() == saved_dims_) return false;
  RecreateExecutorAt(watched_index_);
  saved_dims_ = WatchedDims();
  return true;
}

size_t SubNet::PositionOf(const std::string& name) const {
  const auto found = std::ranges::find_if(layers_, [&](const auto& layer) { return layer->param().name() == name; });
  return found - layers_.begin();
}

Layer* SubNet::FindLayer(const std::string& name) const {
  const size_t position = PositionOf(name);
  return position < layers_.size() ? layers_[position].get() : nullptr;
}

}  // namespace qmt::vrkwrapper
