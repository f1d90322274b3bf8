/*
 * Sets a tensor's extents once all four and the padded element count are within the limits.
 */
#include "network/runtime/tensor.h"

namespace vrk {

int RuntimeTensor::SetDims(int64_t n, int64_t c, int64_t h, int64_t w) {
  for (int64_t extent : {n, c, h, w})
    if (extent < 1) return kBadShape;
  for (int64_t extent : {n, c, h, w})
    if (extent > kMaxExtent) return kInvalidData;
  int64_t elements = n;
  // Padding counts: 5 channels in kBlocked enter as 8.
  for (int64_t extent : {PadChannels(layout, c), h, w}) {
    elements *= extent;
    if (elements > kMaxElements) return kInvalidData;
  }
  dims = {n, c, h, w};
  return kOk;
}

}  // namespace vrk
