#include "network/vrkwrapper/net.h"

#include <algorithm>

#include "network/kernels/limits.h"
#include "network/vrkwrapper/errors.h"
#include "network/vrkwrapper/memory_plan.h"

namespace qmt::vrkwrapper {
namespace {

constexpr char kUnit[] = "vrkwrapper_m/src/vrkwrapper/netimpl";

using Group = std::vector<const LayerParameter*>;

// One group, unless layers follow the first proposal layer: then those that depend on its first top make a second.
std::vector<Group> SplitAtProposals(const NetModelImpl& model) {
  std::vector<Group> groups(1);
  std::set<const BlobDesc*> dependent;
  for (const auto& layer : model.layers) {
    if (!dependent.empty()) groups.resize(2);
    if (std::ranges::any_of(layer->bottoms(), [&](const BlobDesc* bottom) { return dependent.contains(bottom); })) {
      groups[1].push_back(layer.get());
      dependent.insert(layer->tops().begin(), layer->tops().end());
    } else {
      groups[0].push_back(layer.get());
      if (dependent.empty() && IsProposalLayer(*layer)) dependent.insert(layer->top(0));
    }
  }
  return groups;
}

void CheckTopsFit(const SubNet& subnet) {
  for (const auto& layer : subnet.layers())
    for (const Tensor* top : layer->outs())
      if (top->memory() && top->storedSize() > top->memory()->GetCapacity()) Fail(oplib::kAllocationFailed, kUnit);
}

}  // namespace

bool Net::init(const NetModel& model) {
  if (state_ != State::kNew || !model.impl() || !model.impl()->initialised()) return false;
  state_ = State::kBroken;
  model_ = model.impl();
  workspace_memory_ = model_->CreateMemory(kBlobMemory);
  if (!BuildSubNets()) return false;
  PlanBlobs();
  state_ = State::kBuilt;
  return true;
}

bool Net::BuildSubNets() {
  BlobMap blobs;
  std::vector<std::unique_ptr<SubNet>> subnets;
  for (const Group& group : SplitAtProposals(*model_)) {
    subnets.push_back(model_->CreateSubNet(0));
    if (!subnets.back()->CreateLayers(*model_, group, blobs)) return false;
  }
  if (subnets.size() == 2) subnets[1]->WatchProposalsOf(*subnets[0]);

  for (const auto& [name, tensor] : blobs) tensor->owner = this;
  tensor_map_ = std::move(blobs);
  subnets_ = std::move(subnets);
  input_tensors_ = TensorsOf(model_->inputs);
  output_tensors_ = TensorsOf(model_->outputs);
  return true;
}

std::vector<NamedTensor*> Net::TensorsOf(const std::vector<BlobDesc*>& blobs) const {
  std::vector<NamedTensor*> tensors;
  for (const BlobDesc* blob : blobs)
    if (NamedTensor* tensor = getTensorByName(blob->name)) tensors.push_back(tensor);
  return tensors;
}

void Net::PlanBlobs() {
  MemoryNeeds needs = {
      .layers = {}, .inputs = input_tensors_, .outputs = output_tensors_, .kept = {}, .reuse = memory_reuse_};
  for (const auto& subnet : subnets_)
    for (const auto& layer : subnet->layers()) needs.layers.push_back(layer.get());
  for (const std::string& name : kept_blobs_)
    if (NamedTensor* tensor = getTensorByName(name)) needs.kept.push_back(tensor);
  blob_memories_ = PlanMemory(*model_, needs);
}

bool Net::reshape() {
  if (state_ < State::kBuilt) return false;
  state_ = State::kBuilt;
  missing_bytes_ = 0;
  try {
    workspace_memory_->Release();
    ReleaseBlobs();
    for (const auto& subnet : subnets_) subnet->Reshape();
    AllocateBlobs();
    uint64_t workspace = 0;
    for (const auto& subnet : subnets_) workspace = std::max(workspace, subnet->ComputeWorkspaceSizes());
    GrowWorkspace(workspace);
    for (const auto& subnet : subnets_) subnet->CreateExecutors();
  } catch (const insufficient_memory& error) {
    missing_bytes_ = error.bytes();
    ReleaseBlobs();
    for (const auto& memory : blob_memories_) memory->ForgetRequests();  // or smaller shapes would fail like these
    return false;
  } catch (const check_error& error) {
    return Reject(kUnit, "%s", error.what());
  }
  second_is_shaped_ = true;
  state_ = State::kSized;
  return true;
}

// Blocks are filled with zeros, so the system has to find every page. The limit of one block holds for all together.
void Net::AllocateBlobs() {
  for (const auto& [name, tensor] : tensor_map_) tensor->requireMemorySize();
  uint64_t bytes = 0;
  for (const auto& memory : blob_memories_) bytes += memory->requested();
  if (bytes > kernels::kMaxBlockBytes) FailAllocation(bytes);
  for (const auto& memory : blob_memories_) memory->AllocateRequested();
}

void Net::ReleaseBlobs() {
  for (const auto& memory : blob_memories_) memory->Release();
}

// The layers keep the old workspace when no larger one can be had.
void Net::GrowWorkspace(uint64_t bytes) {
  if (bytes > workspace_memory_->GetCapacity()) {
    std::unique_ptr<Memory> larger = model_->CreateMemory(kBlobMemory);
    larger->Allocate(bytes);
    workspace_memory_ = std::move(larger);
  }
  for (const auto& subnet : subnets_) subnet->SetWorkspace(workspace_memory_->GetData());
}

// Shapes the second SubNet for the proposals that the first has made. False when the net has no second one.
bool Net::FollowProposals() {
  if (subnets_.size() < 2) return false;
  SubNet& second = *subnets_[1];
  if (second.WatchedShapeChanged()) second_is_shaped_ = false;
  if (!second_is_shaped_) {  // stays so when a step throws
    second.Reshape();
    CheckTopsFit(second);
    GrowWorkspace(second.ComputeWorkspaceSizes());
    second.CreateExecutors();
    second_is_shaped_ = true;
  }
  return true;
}

void Net::forward() {
  try {
    if (state_ != State::kSized) Fail(oplib::kNotInitialized, kUnit);
    subnets_[0]->Run();
    if (FollowProposals()) subnets_[1]->Run();
    model_->FinishForward();
  } catch (...) {
    LogError(kUnit, "Exception caught!!!");
    throw;
  }
}

void Net::forwardFromTo(const std::string& start, const std::string& end) {
  if (state_ != State::kSized) Fail(oplib::kNotInitialized, kUnit);
  SubNet& first = *subnets_[0];
  first.RunRange(start, end);
  if (!FollowProposals()) return;
  const bool starts_in_first = start.empty() || first.FindLayer(start);
  const bool ends_in_first = !end.empty() && first.FindLayer(end);
  if (!starts_in_first)
    subnets_[1]->RunRange(start, end);
  else if (!ends_in_first)
    subnets_[1]->RunRange("", end);
}

NamedTensor* Net::getTensorByName(const std::string& name) const {
  const auto found = tensor_map_.find(name);
  return found == tensor_map_.end() ? nullptr : found->second.get();
}

Layer* Net::getLayerByName(const std::string& name) const {
  for (const auto& subnet : subnets_)
    if (Layer* layer = subnet->FindLayer(name)) return layer;
  return nullptr;
}

void Net::recreateExecutors(const Layer* layer) {
  for (const auto& subnet : subnets_) subnet->RecreateExecutor(layer);
}

}  // namespace qmt::vrkwrapper
