#include "network/vrkwrapper/memory_plan.h"

#include <algorithm>
#include <queue>

namespace qmt::vrkwrapper {
namespace {

constexpr size_t kAlways = SIZE_MAX;

// The position of the last layer that needs each blob.
std::map<const Tensor*, size_t> LastUses(const MemoryNeeds& needs) {
  std::map<const Tensor*, size_t> last;
  for (size_t position = 0; position < needs.layers.size(); ++position) {
    for (const Tensor* bottom : needs.layers[position]->ins()) last[bottom] = position;
    for (const Tensor* top : needs.layers[position]->outs()) last[top] = position;
  }
  for (const Tensor* output : needs.outputs) last[output] = kAlways;
  for (const Tensor* kept : needs.kept) last[kept] = kAlways;
  return last;
}

class Plan {
 public:
  Plan(const NetModelImpl& model, const MemoryNeeds& needs) : model_(model), last_use_(LastUses(needs)) {}

  // Gives the blob a memory unless it has one, and holds that as long as the blob is needed.
  void Bind(Tensor* blob) {
    if (!blob->memory()) blob->setMemory(FreeMemory(), model_.options.device | MT_Planned);
    size_t& held = held_until_[blob->memory()];
    held = std::max(held, last_use_.at(blob));
  }

  void HandBack(const Tensor& blob, size_t position) {
    const auto held = held_until_.find(blob.memory());
    if (!(blob.flags() & MT_Planned) || held == held_until_.end() || held->second > position) return;
    held_until_.erase(held);
    free_.push(blob.memory());
  }

  std::vector<std::unique_ptr<Memory>> TakeMemories() { return std::move(memories_); }

 private:
  Memory* FreeMemory() {
    if (free_.empty()) return memories_.emplace_back(model_.CreateMemory(kBlobMemory)).get();
    Memory* memory = free_.front();
    free_.pop();
    return memory;
  }

  const NetModelImpl& model_;
  const std::map<const Tensor*, size_t> last_use_;
  std::map<const Memory*, size_t> held_until_;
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
    for (Tensor* top : layer.outs()) plan.Bind(top);
    if (needs.reuse)
      for (const Tensor* bottom : layer.ins()) plan.HandBack(*bottom, position);
  }
  return plan.TakeMemories();
}

}  // namespace qmt::vrkwrapper
