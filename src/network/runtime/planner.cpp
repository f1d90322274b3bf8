/*
 * Packs blocks greedily: each one walks the blocks placed before it by rising offset and settles
 * in the first gap that holds it, so blocks whose steps do not meet can share bytes.
 */
#include "network/runtime/planner.h"

#include <algorithm>
#include <vector>

namespace vrk {

uint64_t PlanMemory(std::span<Lifetime> blocks) {
  std::vector<Lifetime*> order, placed;  // `placed` by offset
  for (Lifetime& block : blocks) order.push_back(&block);
  std::ranges::stable_sort(order, std::greater(), &Lifetime::size);
  uint64_t total = 0;
  for (Lifetime* block : order) {
    block->offset = 0;
    for (const Lifetime* other : placed) {
      if (other->last < block->first || block->last < other->first) continue;
      if (block->offset + block->size <= other->offset) break;
      // Neighbours in the list may overlap each other when their times differ, so a shorter one
      // must not pull the offset back.
      block->offset = std::max(block->offset, other->offset + other->size);
    }
    placed.insert(std::ranges::upper_bound(placed, block->offset, {}, &Lifetime::offset), block);
    total = std::max(total, block->offset + block->size);
  }
  return total;
}

}  // namespace vrk
