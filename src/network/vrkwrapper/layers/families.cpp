#include "network/vrkwrapper/registry.h"

namespace qmt::vrkwrapper {

std::vector<LayerRow> AllLayerRows() { return {}; }

}  // namespace qmt::vrkwrapper
