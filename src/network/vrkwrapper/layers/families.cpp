/*
 * Joins the tables of the layer families into one list, in the order written here, with the rows
 * of each family kept in their own order.
 */
#include "network/vrkwrapper/layers/families.h"

namespace qmt::vrkwrapper {

std::vector<LayerRow> AllLayerRows() {
  const LayerRows families[] = {
      ConvolutionLayers(), CorrelationLayers(),   DetectionLayers(), ElementwiseLayers(), MatrixLayers(),
      MovementLayers(),    NormalisationLayers(), PoolingLayers(),   RecurrentLayers(),   ReductionLayers(),
      RegionLayers(),      SamplingLayers(),      ViewLayers(),
  };
  LayerRows rows;
  for (const LayerRows& family : families) rows.insert(rows.end(), family.begin(), family.end());
  return rows;
}

}  // namespace qmt::vrkwrapper
