// Operators that take their values from between the pixels of an image. Only NNUpsample uses threads.
#pragma once

#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

// Interp: bilinear resizing -------------------------------------------------------------------------------------------

// Zooming and shrinking multiply and divide the steps between the pixels: 5 pixels become 9 or 3.
enum InterpMode : uint32_t { kInterpFixedSize, kInterpZoom, kInterpShrink };

struct InterpDesc {
  uint64_t zoom_factor = 0, shrink_factor = 0, width = 0, height = 0;
  bool align_corners = false;  // the first and last pixels of input and output meet; otherwise their outer edges
  uint32_t mode = kInterpFixedSize;
};
inline constexpr auto interp_create = Create<InterpDesc>;
inline constexpr auto interp_destroy = Destroy<InterpDesc, kSuccess>;
inline constexpr auto interp_copy_param = Copy<InterpDesc>;
// Both pads have to be 0.
OpStatus interp_set_param(InterpDesc* desc, uint32_t mode, uint64_t zoom_factor, uint64_t shrink_factor, uint64_t width,
                          uint64_t height, uint64_t pad_beg, uint64_t pad_end, bool align_corners);
OpStatus interp_get_param(const InterpDesc* desc, uint32_t* mode, uint64_t* zoom_factor, uint64_t* shrink_factor,
                          uint64_t* width, uint64_t* height, uint64_t* pad_beg, uint64_t* pad_end, bool* align_corners);
OpStatus interp_infer_shape(const InterpDesc* desc, const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims);
OpStatus interp_check(const TensorDesc* input, const TensorDesc* output);
OpStatus interp_get_workspace_size(const OpContext* context, const InterpDesc* desc, const TensorDesc* input,
                                   const TensorDesc* output, uint64_t* size);
OpStatus interp_forward(const OpContext* context, const InterpDesc* desc, const TensorDesc* input, const float* src,
                        uint64_t workspace_size, void* workspace, const TensorDesc* output, float* dst);

// NNUpsample: every pixel becomes a square ----------------------------------------------------------------------------

OpStatus nnupsample_infer_shape(const TensorDesc* input, uint64_t factor, uint64_t* out_ndims, uint64_t* out_dims);
OpStatus nnupsample_check(const TensorDesc* input, const TensorDesc* output);
OpStatus nnupsample_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* output);
// alpha and beta are not read.
OpStatus nnupsample_forward(const OpContext* context, const float* alpha, const TensorDesc* input, const float* src,
                            int64_t factor, const float* beta, const TensorDesc* output, float* dst);

// Warps. A flow has two planes for each image: how far each pixel lies to the right, and how far down -----------------

// Every pixel fetches its value from where its flow points; `fill` from outside the image.
OpStatus backwardwarp_forward(const OpContext* context, const TensorDesc* image_desc, const float* image,
                              const float* flow, float* dst);
void backwardwarp_kernel(int64_t width, int64_t height, int64_t channels, int64_t batch, const float* image,
                         const float* flow, float* dst, float fill);

// Every pixel of two images carries its value to where its flow points. The output is the weighted mean of what
// arrives, and `weight` the sum of the weights. Where the pixels of only one image pile up, that image does not count.
// The workspace holds twice as many floats as an input.
OpStatus forwardwarp_forward(const OpContext* context, const TensorDesc* image_desc, const float* image0,
                             const float* flow0, const float* image1, const float* flow1, float* dst, float* weight,
                             void* workspace);
void forwardwarp_kernel(int64_t width, int64_t height, int64_t channels, int64_t batch, const float* image0,
                        const float* flow0, const float* image1, const float* flow1, float* dst, float* weight,
                        float* workspace, float initial);

// Samplers. Their grids give places from -1 to 1; beyond the image lie zeros ------------------------------------------

// The grid has a plane of rows and one of columns for each image.
OpStatus bilinearsample_infer_shape(const TensorDesc* grid, const TensorDesc* image, uint64_t* out_ndims,
                                    uint64_t* out_dims);
OpStatus bilinearsample_check(const TensorDesc* grid, const TensorDesc* image, const TensorDesc* output);
OpStatus bilinearsample_check_forward(const OpContext* context, const TensorDesc* grid, const TensorDesc* image,
                                      const TensorDesc* output);
OpStatus bilinearsample_forward(const OpContext* context, const TensorDesc* grid_desc, const float* grid,
                                const TensorDesc* image_desc, const float* image, const TensorDesc* output, float* dst);
void bilinearsample_kernel(const float* image, const float* grid, int64_t batch, int64_t channels, int64_t height,
                           int64_t width, float* dst);

constexpr uint32_t kPaddingBorder = 1;  // with this padding mode, places beyond the volume move onto its border

// The channels of a volume are its depth. A point of the grid is x, y, z; all output channels get the same values.
OpStatus gridsample3d_forward(const OpContext* context, const float* volume, const float* grid, uint32_t padding_mode,
                              bool align_corners, int64_t output_channels, const TensorDesc* volume_desc,
                              const TensorDesc* grid_desc, float* dst);
void gridsample3d_kernel(const float* volume, const float* grid, uint32_t padding_mode, bool align_corners,
                         int64_t width, int64_t height, int64_t depth, int64_t batch, int64_t output_channels,
                         int64_t grid_width, int64_t grid_height, float* dst);

}  // namespace oplib
