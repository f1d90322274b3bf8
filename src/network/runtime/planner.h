#pragma once

#include <cstdint>
#include <span>

namespace vrk {

// Memory that is needed from one step of a run to another, both included.
struct Lifetime {
  uint64_t size;
  uint32_t first, last;
  uint64_t offset = 0;
};

// Gives each block the lowest place that no block of the same time touches, large ones first. Returns the size of all
// together.
uint64_t PlanMemory(std::span<Lifetime> blocks);

}  // namespace vrk
