// Operators that move values and compute none. An axis is an index of `dims` (0 is W) unless it is said otherwise.
#pragma once

#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

// Concat --------------------------------------------------------------------------------------------------------------

OpStatus concat_infer_shape(uint64_t axis, uint64_t input_count, const TensorDesc* const* inputs, uint64_t* out_ndims,
                            uint64_t* out_dims);
OpStatus concat_check(uint64_t axis, uint64_t input_count, const TensorDesc* const* inputs, const TensorDesc* output);
OpStatus concat_check_args(const OpContext* context, uint64_t axis, const TensorDesc* const* inputs,
                           const TensorDesc* output);
OpStatus concat_forward(const OpContext* context, uint64_t axis, const float* alpha, uint64_t input_count,
                        const TensorDesc* const* inputs, const float* const* src, const float* beta,
                        const TensorDesc* output, float* dst);

// Reshape and Slice, whose axes count from the outermost --------------------------------------------------------------

// `shape` takes the place of num_axes axes from `axis` on; -1 of them are all the rest. A 0 in it keeps an extent, a -1
// stands for what is left. The output keeps the number of dimensions, and never has more elements than the input.
OpStatus reshape_infer_shape(int32_t axis, int32_t num_axes, int32_t shape_count, const int32_t* shape,
                             const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims);

// Without points the parts are equal. out_dims gets four extents for each output.
OpStatus slice_infer_shape(uint64_t axis, uint64_t output_count, uint64_t point_count, const uint64_t* points,
                           const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims);
// For elements of any type.
OpStatus slice_forward(const OpContext* context, uint64_t axis, uint64_t output_count, const TensorDesc* input,
                       const void* src, const TensorDesc* const* outputs, void* const* dst);

// Crop ----------------------------------------------------------------------------------------------------------------

enum CropType : uint32_t { kCropCentre, kCropUnsupported };

struct CropDesc {
  uint64_t crop_h = 0, crop_w = 0;
  uint32_t type = kCropCentre;
};
inline constexpr auto crop_create = Create<CropDesc>;
inline constexpr auto crop_destroy = Destroy<CropDesc>;
inline constexpr auto crop_copy_param = Copy<CropDesc>;
OpStatus crop_set_param(CropDesc* desc, uint32_t type, uint64_t crop_w, uint64_t crop_h);
OpStatus crop_get_param(const CropDesc* desc, uint32_t* type, uint64_t* crop_w, uint64_t* crop_h);
OpStatus crop_infer_shape(const CropDesc* desc, const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims);
OpStatus crop_check(const CropDesc* desc, const TensorDesc* input, const TensorDesc* output);  // a null passes
OpStatus crop_get_workspace_size(const OpContext* context, const CropDesc* desc, const TensorDesc* input,
                                 const TensorDesc* output);
OpStatus crop_forward(const OpContext* context, const CropDesc* desc, const float* alpha, const TensorDesc* input,
                      const float* src, const float* beta, const TensorDesc* output, float* dst);

// Permute: axis i of the output is axis order[i] of the input ---------------------------------------------------------

OpStatus permute_infer_shape(uint64_t axes, const uint64_t* order, const TensorDesc* input, uint64_t* out_ndims,
                             uint64_t* out_dims);
OpStatus permute_check(uint64_t axes, const uint64_t* order, const TensorDesc* input, const TensorDesc* output);
OpStatus permute_get_workspace_size(const OpContext* context, uint64_t axes, const uint64_t* order,
                                    const TensorDesc* input, const TensorDesc* output, uint64_t* size);
OpStatus permute_forward(const OpContext* context, uint64_t axes, const uint64_t* order, const float* alpha,
                         const TensorDesc* input, const float* src, const float* beta, const TensorDesc* output,
                         float* dst, void* workspace);

// Exchange: the innermost axis becomes the outermost ------------------------------------------------------------------

OpStatus exchange_infer_shape(const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims);
OpStatus exchange_check(const TensorDesc* input, const TensorDesc* output);
OpStatus exchange_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* output);
OpStatus exchange_forward(const OpContext* context, const TensorDesc* input, const float* src, const TensorDesc* output,
                          float* dst);

// Tile: the input, several times along an axis ------------------------------------------------------------------------

struct TileDesc {
  uint64_t axis = 2, tiles = 2;
};
inline constexpr auto tile_create = Create<TileDesc>;
inline constexpr auto tile_destroy = Destroy<TileDesc>;
OpStatus tile_set_param(TileDesc* desc, uint64_t axis, uint64_t tiles);
OpStatus tile_infer_shape(const TileDesc* desc, const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims);
OpStatus tile_check(const TileDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus tile_check_forward(const OpContext* context, const TileDesc* desc, const TensorDesc* input,
                            const TensorDesc* output);
OpStatus tile_forward(const OpContext* context, const TileDesc* desc, const TensorDesc* input, const float* src,
                      const TensorDesc* output, float* dst);

// Subpixel: factor * factor channels become squares of pixels (up), or the other way round ----------------------------

enum SubpixelDirection : uint32_t { kSubpixelUp, kSubpixelDown };

struct SubpixelDesc {
  uint64_t factor = 0;
  uint32_t direction = kSubpixelUp;
};
inline constexpr auto subpixel_create = Create<SubpixelDesc>;
inline constexpr auto subpixel_destroy = Destroy<SubpixelDesc, kSuccess>;
OpStatus subpixel_set_param(SubpixelDesc* desc, uint32_t direction, uint64_t factor);
OpStatus subpixel_get_param(const SubpixelDesc* desc, uint32_t* direction, uint64_t* factor);
OpStatus subpixel_infer_shape(const SubpixelDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                              uint64_t* out_dims);
OpStatus subpixel_check(const SubpixelDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus subpixel_check_forward(const OpContext* context, const SubpixelDesc* desc, const TensorDesc* input,
                                const TensorDesc* output);
OpStatus subpixel_forward(const OpContext* context, const SubpixelDesc* desc, const TensorDesc* input, const float* src,
                          const TensorDesc* output, float* dst);
// The extents are those of the output.
using SubpixelKernel = void(int64_t batch, int64_t channels, int64_t height, int64_t width, int64_t factor,
                            const float* src, float* dst);
SubpixelKernel subpixel_up_kernel, subpixel_down_kernel;

// Reverse: the segments of sequences (segments.h), each backwards. N counts the steps and C the streams ---------------

// A null passes.
OpStatus reverse_check(const TensorDesc* indicator, const TensorDesc* input, const TensorDesc* output);
OpStatus reverse_check_forward(const OpContext* context, const TensorDesc* indicator, const TensorDesc* input,
                               const TensorDesc* output);
// Frames outside every segment stay as they were. kUnknownError at a malformed segment.
OpStatus reverse_forward(const OpContext* context, const float* alpha, const TensorDesc* indicator_desc,
                         const float* indicator, const TensorDesc* input, const float* src, const float* beta,
                         const TensorDesc* output, float* dst);

// ReflectionPad: only the shape; its layer copies by itself -----------------------------------------------------------

struct ReflectionPadDesc {
  int32_t pad_w = 0, pad_h = 0;
};
inline constexpr auto reflectionpad_create = Create<ReflectionPadDesc>;
inline constexpr auto reflectionpad_destroy = Destroy<ReflectionPadDesc>;
OpStatus reflectionpad_set_param(ReflectionPadDesc* desc, uint32_t pad_w, uint32_t pad_h);
OpStatus reflectionpad_get_param(const ReflectionPadDesc* desc, uint64_t* pad_w, uint64_t* pad_h);
OpStatus reflectionpad_infer_shape(const ReflectionPadDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                                   uint64_t* out_dims);
OpStatus reflectionpad_check(const ReflectionPadDesc* desc, const TensorDesc* input, const TensorDesc* output);

}  // namespace oplib
