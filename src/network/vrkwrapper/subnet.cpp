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

std::array<uint64_t, 4> DimsOf(const Tensor& blob) { return {blob.dims[0], blob.dims[1], blob.dims[2], blob.dims[3]}; }

bool IsEmpty(const Tensor* blob) { return blob->batch() == 0; }

void EmptyTops(const Layer& layer) {
  for (Tensor* top : layer.outs()) top->reshape4D(top->dims[0], top->dims[1], top->dims[2], 0);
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
    layers_.push_back(std::move(layer));
  }
  executors_.resize(layers_.size());
  sources_.resize(layers_.size());
  idle_.resize(layers_.size());
  return true;
}

void SubNet::WatchProposalsOf(const SubNet& first) {
  std::map<const Tensor*, Tensors> sources_of_blob;
  for (const auto& layer : first.layers_)
    if (IsProposalLayer(layer->param()))
      for (const Tensor* top : layer->outs()) sources_of_blob[top] = {top};

  for (size_t i = 0; i < layers_.size(); ++i) {
    for (const Tensor* bottom : layers_[i]->ins()) {
      const Tensors& inherited = sources_of_blob[bottom];
      sources_[i].insert(inherited.begin(), inherited.end());
    }
    for (const Tensor* top : layers_[i]->outs()) sources_of_blob[top] = sources_[i];
    for (const Tensor* source : sources_[i]) watched_[source] = DimsOf(*source);
  }
}

bool SubNet::WatchedShapeChanged() const {
  for (const auto& [top, saved_dims] : watched_)
    if (DimsOf(*top) != saved_dims) return true;
  return false;
}

void SubNet::Reshape() {
  for (size_t i = 0; i < layers_.size(); ++i) {
    idle_[i] = !sources_[i].empty() && std::ranges::all_of(sources_[i], IsEmpty);
    if (idle_[i])
      EmptyTops(*layers_[i]);
    else
      layers_[i]->Reshape();
  }
  for (auto& [top, saved_dims] : watched_) saved_dims = DimsOf(*top);
}

uint64_t SubNet::ComputeWorkspaceSizes() {
  uint64_t largest = 0, private_bytes = 0;
  for (size_t i = 0; i < layers_.size(); ++i) {
    Layer& layer = *layers_[i];
    if (!idle_[i]) layer.ComputeWorkspaceSize();
    largest = std::max(largest, layer.workspace_size_);
    private_bytes += layer.private_size_;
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

void SubNet::RecreateExecutor(const Layer* layer) {
  for (size_t i = 0; i < layers_.size(); ++i)
    if (layers_[i].get() == layer && executors_[i]) CreateExecutorAt(i);
}

void SubNet::RunAt(size_t position) {
  if (!idle_[position]) executors_[position]->Run();
}

void SubNet::Run() {
  for (size_t i = 0; i < layers_.size(); ++i) RunAt(i);
}

void SubNet::RunRange(const std::string& start, const std::string& end) {
  const size_t first = start.empty() ? 0 : PositionOf(start);
  const size_t last = end.empty() ? layers_.size() : PositionOf(end);
  for (size_t i = first; i <= last && i < layers_.size(); ++i) RunAt(i);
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
