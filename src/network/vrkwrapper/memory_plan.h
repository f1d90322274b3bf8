// Decides once for a net which memory stands behind each blob. No data are allocated here.
#pragma once

#include <memory>
#include <vector>

#include "network/vrkwrapper/net_model.h"

namespace qmt::vrkwrapper {

struct MemoryNeeds {
  std::vector<Layer*> layers;  // in the order in which they run
  std::vector<NamedTensor*> inputs, outputs;
  std::vector<NamedTensor*> kept;  // keep their contents through runs
  bool reuse;
};

// Binds every bottom and top to a memory, and returns the memories. With reuse, a memory goes back after the last
// layer that needs any blob in it, and the one that went back first serves the next new blob.
std::vector<std::unique_ptr<Memory>> PlanMemory(const NetModelImpl& model, const MemoryNeeds& needs);

}  // namespace qmt::vrkwrapper
