#include "network/vrkwrapper/memory_plan.h"

#include <algorithm>
#include <queue>

namespace qmt::vrkwrapper {
namespace {

constexpr size_t kAlways = SIZE_MAX;

// The positions of the last layers that need a blob and that write it.
struct Uses {
  size_t needed = 0, written = 0;
};

std::map<const Tensor*, Uses> FindUses(const MemoryNeeds& needs) {
  std::map<const Tensor*, Uses> uses;
  for (size_t position = 0; position < needs.layers.size(); ++position) {
    for (const Tensor* bottom : needs.layers[position]->ins()) uses[bottom].needed = position;
    for (const Tensor* top : needs.layers[position]->outs()) uses[top] = {.needed = position, .written = position};
  }
  for (auto& [blob, use] : uses)
    if (!needs.reuse) use.needed = kAlways;
  for (const Tensor* output : needs.outputs) uses[output].needed = kAlways;
  for (const Tensor* kept : needs.kept) uses[kept].needed = kAlways;
  return uses;
}

class Plan {
 public:
  Plan(const NetModelImpl& model, const MemoryNeeds& needs) : model_(model), uses_(FindUses(needs)) {}

  // Gives the blob a memory unless it has one, and holds that as long as the blob is needed.
  void Bind(Tensor* blob) {
    if (!blob->memory()) UseFreeMemory(blob);
    const Uses& use = uses_.at(blob);
    Uses& held = held_until_[blob->memory()];
    held = {.needed = std::max(held.needed, use.needed), .written = std::max(held.written, use.written)};
  }

  // A layer in place changes all views of its blob. So a new view gets a memory of its own when it or what it shows is
  // written later, and the other one is still needed.
  void PartFromBottoms(Tensor* top, const Layer& layer, size_t position) {
    const auto is_shown = [&](const Tensor* bottom) { return bottom != top && bottom->memory() == top->memory(); };
    if (!top->memory() || std::ranges::none_of(layer.ins(), is_shown)) return;
    const Uses &shown = held_until_.at(top->memory()), &view = uses_.at(top);
    if ((view.written > position && shown.needed > position) || (shown.written > position && view.needed > position))
      UseFreeMemory(top);
  }

  void HandBack(const Tensor& blob, size_t position) {
    const auto held = held_until_.find(blob.memory());
    if (!(blob.flags() & MT_Planned) || held == held_until_.end() || held->second.needed > position) return;
    held_until_.erase(held);
    free_.push(blob.memory());
  }

  std::vector<std::unique_ptr<Memory>> TakeMemories() { return std::move(memories_); }

 private:
  void UseFreeMemory(Tensor* blob) {
    if (free_.empty()) free_.push(memories_.emplace_back(model_.CreateMemory(kBlobMemory)).get());
    blob->setMemory(free_.front(), model_.options.device | MT_Planned);
    free_.pop();
  }

  const NetModelImpl& model_;
  const std::map<const Tensor*, Uses> uses_;
  std::map<const Memory*, Uses> held_until_;
  std::queue<Memory*> free_;
  std::vector<std::unique_ptr<Memory>> memories_;
};

}  // namespace

std::vector<std::unique_ptr<Memory>> PlanMemory(const NetModelImpl& model, const MemoryNeeds& needs) {
  Plan plan(model, needs);
  for (Tensor* input : needs.inputs) plan.Bind(input);
  // Before anything has gone back: a memory that served an earlier blob would be overwritten by the next run.
  if (needs.reuse)
    for (Tensor* kept : needs.kept) plan.Bind(kept);

  for (size_t position = 0; position < needs.layers.size(); ++position) {
    Layer& layer = *needs.layers[position];
    for (Tensor* bottom : layer.ins()) plan.Bind(bottom);
    layer.BindMemory();
    for (Tensor* top : layer.outs()) {
      plan.PartFromBottoms(top, layer, position);
      plan.Bind(top);
    }
    if (needs.reuse)
      for (const Tensor* bottom : layer.ins()) plan.HandBack(*bottom, position);
  }
  return plan.TakeMemories();
}

}  // namespace qmt::vrkwrapper
