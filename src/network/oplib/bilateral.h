// Operators that change the colours of an image by a small grid of affine maps. Every pixel takes its map from between
// the cells around its place, at the depth that its value in a guide image names.
//
// Channel k * depth + z of the grid holds coefficient k at depth z. With C channels in the image, coefficient j * C + c
// leads from input channel j to output channel c, and coefficient C * C + c is the offset of that.
#pragma once

#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

// BilateralSliceApply: the guide runs from 0 to 1 through the depth. For images of 1 or 3 channels --------------------

struct BilateralSliceApplyDesc {
  uint64_t coef_channels = 1;
  struct {  // stored for the caller; no operator reads them
    uint32_t code = UINT32_MAX;
    float values[2] = {-1, -1};
    uint64_t counts[3] = {};
  } further = {};
  bool has_offset = false;
};
inline constexpr auto bilateralsliceapply_create = Create<BilateralSliceApplyDesc>;
inline constexpr auto bilateralsliceapply_destroy = Destroy<BilateralSliceApplyDesc>;
// The count includes the offsets, also where the grid has none.
OpStatus bilateralsliceapply_set_param(BilateralSliceApplyDesc* desc, const TensorDesc* image,
                                       uint64_t coefficient_count, bool has_offset);
OpStatus bilateralsliceapply_set_param_full(BilateralSliceApplyDesc* desc, uint64_t coef_channels, uint32_t code,
                                            uint64_t count0, uint64_t count1, uint64_t count2, float value0,
                                            float value1);
OpStatus bilateralsliceapply_infer_shape(const BilateralSliceApplyDesc* desc, const TensorDesc* guide,
                                         const TensorDesc* image, uint64_t* out_ndims, uint64_t* out_dims);
OpStatus bilateralsliceapply_check(const BilateralSliceApplyDesc* desc, const TensorDesc* guide, const TensorDesc* grid,
                                   const TensorDesc* image, const TensorDesc* output);
// For an output that holds the coefficients of every pixel.
OpStatus bilateralsliceapply_infer_shape_coef(const BilateralSliceApplyDesc* desc, const TensorDesc* guide,
                                              uint64_t* out_ndims, uint64_t* out_dims);
OpStatus bilateralsliceapply_check_coef(const BilateralSliceApplyDesc* desc, const TensorDesc* guide,
                                        const TensorDesc* grid, const TensorDesc* output);
OpStatus bilateralsliceapply_get_workspace_size(const OpContext* context, const BilateralSliceApplyDesc* desc,
                                                const TensorDesc* guide, const TensorDesc* grid,
                                                const TensorDesc* image, uint64_t* size);
OpStatus bilateralsliceapply_forward(const OpContext* context, const TensorDesc* guide_desc, const float* guide,
                                     const TensorDesc* grid_desc, const float* grid, const TensorDesc* image_desc,
                                     const float* image, const BilateralSliceApplyDesc* desc, void* workspace,
                                     const TensorDesc* output, float* dst);
// One image, and its second step, which finds a plane for each coefficient.
void bilateralsliceapply_slice_apply(const BilateralSliceApplyDesc& desc, const TensorDesc& guide_desc,
                                     const float* guide, const TensorDesc& grid_desc, const float* grid,
                                     int64_t channels, const float* image, void* workspace, float* dst);
void bilateralsliceapply_apply_affine(float* dst, const float* coefficients, const float* image, int64_t height,
                                      int64_t width, int64_t channels, bool has_offset);

// AdaptiveBilateralSliceApply: in each cell the depth is (guide - centre) / scale. Always with offsets ----------------

struct ABSADesc {
  uint32_t depth_d = 0;
};
inline constexpr auto absa_create = Create<ABSADesc>;
inline constexpr auto absa_destroy = Destroy<ABSADesc, kSuccess>;
inline constexpr auto absa_copy_param = Copy<ABSADesc>;
OpStatus absa_set_param(ABSADesc* desc, uint32_t depth_d);
OpStatus absa_get_param(const ABSADesc* desc, uint32_t* depth_d);
OpStatus absa_infer_shape(const ABSADesc* desc, const TensorDesc* image, uint64_t* out_ndims, uint64_t* out_dims);
OpStatus absa_check(const ABSADesc* desc, const TensorDesc* image, const TensorDesc* output);
OpStatus absa_get_workspace_size(const OpContext* context, const ABSADesc* desc, const TensorDesc* grid,
                                 const TensorDesc* image, const TensorDesc* output);
// The caller vouches for the shapes: a depth of at least 1, and for each image a grid with all coefficients, one plane
// of the guide, and one each of centres and scales as large as a plane of the grid.
OpStatus absa_forward(const OpContext* context, const ABSADesc* desc, const TensorDesc* grid_desc,
                      const TensorDesc* image_desc, const float* grid, const float* guide, const float* centres,
                      const float* scales, const float* image, const TensorDesc* output, float* dst);

}  // namespace oplib
