// BTCostVolume: how badly a pixel of the left image matches the pixel of the right one that lies a disparity further
// left, by the measure of Birchfield and Tomasi, summed over 3 x 3 places of the output. Each disparity gives a
// channel. Unlike all other tensors, the images hold the one or three values of a pixel side by side: 0 to 255, blue
// first.
#pragma once

#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

enum CostDomain : uint32_t { kSobelOnly = 0, kImageOnly = 1, kSobelAndImage = 2 };

struct BTCostVolumeDesc {
  int32_t min_disparity = 0, disparity_num = 0;
  int32_t step_w = 1, step_h = 1;
  int32_t unit_step_w = 0;                   // not 0: the columns that a step passes over count too
  float sobel_weight = 1, image_weight = 0;  // follow from the domain
  uint32_t cost_domain_type = kSobelOnly;
};
inline constexpr auto btcostvolume_create = Create<BTCostVolumeDesc>;
inline constexpr auto btcostvolume_destroy = Destroy<BTCostVolumeDesc>;
inline constexpr auto btcostvolume_copy_param = Copy<BTCostVolumeDesc>;
OpStatus btcostvolume_set_param(BTCostVolumeDesc* desc, int32_t min_disparity, int32_t disparity_num, int32_t step_w,
                                int32_t step_h, int32_t unit_step_w, uint32_t cost_domain_type);
OpStatus btcostvolume_get_param(const BTCostVolumeDesc* desc, int32_t* min_disparity, int32_t* disparity_num,
                                int32_t* step_w, int32_t* step_h, int32_t* unit_step_w, uint32_t* cost_domain_type);
OpStatus btcostvolume_infer_shape(const BTCostVolumeDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                                  uint64_t* out_dims);
OpStatus btcostvolume_check(const BTCostVolumeDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus btcostvolume_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* output,
                                         const BTCostVolumeDesc* desc, uint64_t* bytes);
// Alpha and beta are not read. Costs are 16-bit numbers, and wrap as such.
OpStatus btcostvolume_forward(const OpContext* context, const float* alpha, const TensorDesc* input, const float* left,
                              const float* right, const BTCostVolumeDesc* desc, uint64_t workspace_bytes,
                              void* workspace, const float* beta, const TensorDesc* output, float* dst);

}  // namespace oplib
