#include "network/vrkwrapper/net.h"

#include <algorithm>

#include "network/kernels/limits.h"
#include "network/vrkwrapper/errors.h"
#include "network/vrkwrapper/memory_plan.h"

namespace qmt::vrkwrapper {
namespace {

constexpr char kUnit[] = "vrkwrapper_m/src/vrkwrapper/netimpl";

bool IsProposalLayer(const Layer& layer) {
  return layer.param().type() == "RpnProposal" || layer.param().type() == "RpnProposal_BrenaNet2";
}

void RequireRoom(const Layer& layer) {
  for (const Tensor* top : layer.outs())
    if (top->memory() && top->storedSize() > top->memory()->GetCapacity()) Fail(oplib::kAllocationFailed, kUnit);
}

}  // namespace

bool Net::init(const NetModel& model) {
  if (state_ != State::kNew || !model.impl() || !model.impl()->initialised()) return false;
  state_ = State::kBroken;
  model_ = model.impl();
  workspace_memory_ = model_->CreateMemory(kBlobMemory);
  if (!CreateLayers()) return false;
  ConnectLayers();
  input_tensors_ = TensorsOf(model_->inputs);
  output_tensors_ = TensorsOf(model_->outputs);
  PlanBlobs();
  state_ = State::kBuilt;
  return true;
}

bool Net::CreateLayers() {
  std::vector<Step> steps(model_->layers.size());
  for (size_t i = 0; i < steps.size(); ++i) {
    const LayerParameter& parameter = *model_->layers[i];
    steps[i].layer = model_->CreateLayer(parameter.type(), 0);
    if (!steps[i].layer) return Reject(kUnit, "Cannot create layer. layer type: %s", parameter.type().c_str());
    steps[i].layer->param_ = &parameter;
    steps[i].layer->workspace_ = &workspace_memory_;
  }
  steps_ = std::move(steps);
  return true;
}

void Net::ConnectLayers() {
  std::map<const Tensor*, Step::Bottom> made;
  for (Step& step : steps_) {
    Layer& layer = *step.layer;
    layer.ins_ = Connect(layer, layer.param().bottoms());
    layer.outs_ = Connect(layer, layer.param().tops());
    for (const Tensor* blob : layer.ins()) {
      const Step* maker = step.bottoms.emplace_back(made[blob]).maker;
      if (maker && (maker->proposes || !maker->sources.empty())) step.sources.push_back(maker);
    }
    step.tops.resize(layer.outs().size());
    for (size_t i = 0; i < step.tops.size(); ++i) made[layer.out(i)] = {.maker = &step, .top = i, .shape = {}};
    step.proposes = IsProposalLayer(layer);
  }
}

std::vector<Tensor*> Net::Connect(Layer& layer, const std::vector<BlobDesc*>& operands) {
  std::vector<Tensor*> tensors;
  for (const BlobDesc* operand : operands) {
    std::unique_ptr<NamedTensor>& tensor = tensor_map_[operand->name];
    if (!tensor) tensor = std::make_unique<NamedTensor>(*operand, operand->name);
    tensor->owner = this;
    tensor->users.insert(&layer);
    tensors.push_back(tensor.get());
  }
  return tensors;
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
  for (const Step& step : steps_) needs.layers.push_back(step.layer.get());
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
    for (Step& step : steps_) {
      for (size_t i = 0; i < step.bottoms.size(); ++i) step.bottoms[i].shape.copyShapeFrom(*step.layer->in(i));
      step.layer->Reshape();
      step.KeepTops();
      step.state = Step::kShaped;
    }
    AllocateBlobs();
    Prepare(steps_);
  } catch (const insufficient_memory& error) {
    missing_bytes_ = error.bytes();
    ReleaseBlobs();
    for (const auto& memory : blob_memories_) memory->ForgetRequests();  // or smaller shapes would fail like these
    return false;
  } catch (const check_error& error) {
    return Reject(kUnit, "%s", error.what());
  }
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

// Makes layers that have been shaped ready to run.
void Net::Prepare(std::span<Step> steps) {
  uint64_t workspace = 0, private_bytes = 0;
  for (Step& step : steps) {
    step.layer->ComputeWorkspaceSize();
    workspace = std::max(workspace, step.layer->workspace_size_);
    private_bytes += step.layer->private_size_;
  }
  if (private_bytes > kernels::kMaxBlockBytes) FailAllocation(private_bytes);
  GrowWorkspace(workspace);
  for (Step& step : steps) CreateExecutor(step);
}

// The layers keep the old workspace when no larger one can be had.
void Net::GrowWorkspace(uint64_t bytes) {
  if (bytes <= workspace_memory_->GetCapacity()) return;
  std::unique_ptr<Memory> larger = model_->CreateMemory(kBlobMemory);
  larger->Allocate(bytes);
  workspace_memory_ = std::move(larger);
}

void Net::CreateExecutor(Step& step) {
  Executor* next = step.layer->CreateExecutor(step.executor.get());
  if (next != step.executor.get()) step.executor.reset(next);
}

void Net::Step::KeepTops() {
  for (size_t i = 0; i < tops.size(); ++i) tops[i].copyShapeFrom(*layer->out(i));
}

// A later layer, or the caller, may have given the blobs other shapes since.
void Net::Step::ShapeTops() const {
  for (size_t i = 0; i < tops.size(); ++i) layer->out(i)->copyShapeFrom(tops[i]);
}

bool Net::Step::HasNoProposals() const { return proposes ? tops[0].batch() == 0 : state == kIdle; }

// Shapes a layer again when the extents of its bottoms have changed, or when it becomes idle or ceases to be.
void Net::Follow(Step& step) {
  const bool idle = !step.sources.empty() && std::ranges::all_of(step.sources, &Step::HasNoProposals);
  const Step::State state = idle ? Step::kIdle : Step::kShaped;
  bool changed = step.state != state;
  for (auto& [maker, top, shape] : step.bottoms) {
    if (!maker || std::ranges::equal(maker->tops[top].dims, shape.dims)) continue;
    shape = maker->tops[top];
    changed = true;
  }
  if (!changed) return;

  step.state = Step::kUnshaped;  // stays so when a layer refuses its bottoms
  if (idle) {
    for (ShapedDesc& top : step.tops) top.reshape4D(top.dims[0], top.dims[1], top.dims[2], 0);
  } else {
    Layer& layer = *step.layer;
    for (size_t i = 0; i < step.bottoms.size(); ++i) layer.in(i)->copyShapeFrom(step.bottoms[i].shape);
    layer.Reshape();
    step.KeepTops();
    RequireRoom(layer);
    Prepare({&step, 1});
  }
  step.state = state;
}

void Net::Run(size_t first, size_t last) {
  for (size_t i = 0; i < steps_.size() && i <= last; ++i) {
    Step& step = steps_[i];
    Follow(step);
    if (i < first) continue;  // skipped, but shaped: later layers read its blobs
    step.ShapeTops();
    if (step.state == Step::kIdle) continue;
    step.executor->Run();
    if (step.proposes) step.KeepTops();
  }
}

void Net::forward() {
  try {
    if (state_ != State::kSized) Fail(oplib::kNotInitialized, kUnit);
    Run(0, steps_.size());
    model_->FinishForward();
  } catch (...) {
    LogError(kUnit, "Exception caught!!!");
    throw;
  }
}

void Net::forwardFromTo(const std::string& start, const std::string& end) {
  if (state_ != State::kSized) Fail(oplib::kNotInitialized, kUnit);
  Run(start.empty() ? 0 : PositionOf(start), end.empty() ? steps_.size() : PositionOf(end));
}

size_t Net::PositionOf(const std::string& name) const {
  const auto found = std::ranges::find_if(steps_, [&](const Step& step) { return step.layer->param().name() == name; });
  return found - steps_.begin();
}

NamedTensor* Net::getTensorByName(const std::string& name) const {
  const auto found = tensor_map_.find(name);
  return found == tensor_map_.end() ? nullptr : found->second.get();
}

Layer* Net::getLayerByName(const std::string& name) const {
  const size_t position = PositionOf(name);
  return position < steps_.size() ? steps_[position].layer.get() : nullptr;
}

void Net::recreateExecutors(const Layer* layer) {
  for (Step& step : steps_)
    if (step.layer.get() == layer && step.executor) CreateExecutor(step);
}

}  // namespace qmt::vrkwrapper
