// The tables of the layer types. Each stands at the end of the file that has its name.
#pragma once

#include <vector>

#include "network/vrkwrapper/registry.h"

namespace qmt::vrkwrapper {

using LayerRows = std::vector<LayerRow>;

LayerRows CorrelationLayers();
LayerRows DetectionLayers();
LayerRows RecurrentLayers();
LayerRows RegionLayers();
LayerRows ViewLayers();

}  // namespace qmt::vrkwrapper
