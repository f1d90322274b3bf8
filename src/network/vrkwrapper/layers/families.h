// The tables of the layer types. Each stands at the end of the file that has its name.
#pragma once

#include <vector>

#include "network/vrkwrapper/registry.h"

namespace qmt::vrkwrapper {

using LayerRows = std::vector<LayerRow>;

LayerRows ConvolutionLayers();
LayerRows CorrelationLayers();
LayerRows DetectionLayers();
LayerRows ElementwiseLayers();
LayerRows MatrixLayers();
LayerRows MovementLayers();
LayerRows NormalisationLayers();
LayerRows PoolingLayers();
LayerRows RecurrentLayers();
LayerRows ReductionLayers();
LayerRows RegionLayers();
LayerRows SamplingLayers();
LayerRows ViewLayers();

}  // namespace qmt::vrkwrapper
