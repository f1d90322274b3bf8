// Convolution of planar floats in two dimensions, and the descriptor that it shares with deconvolution.
//
// The caller chooses the algorithm. It asks for the workspace, which also tells whether the algorithm applies, and for
// the size of the packed weights; packs the weights once; and runs the forward as often as it likes. Workspace and
// packed weights depend on the number of threads, so all calls need contexts that have the same.
#pragma once

#include <cstdint>

#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

// Pairs hold the width first, as the extents of a tensor do; the functions take the height first.
struct ConvolutionDesc {
  uint64_t nspatial = 0;  // 2 once it is set
  uint64_t pad[2] = {};   // on each side
  uint64_t stride[2] = {};
  uint64_t multiplier[2] = {};  // of the steps that the filter takes; every setter writes 1
  uint64_t dilation[2] = {1, 1};
  uint64_t groups = 1;
  uint32_t mode = 0;  // kUndilated, kDilated, or 0
  uint8_t flag = 0;   // only kept
};

constexpr uint32_t kUndilated = 1, kDilated = 2;

inline constexpr auto convolution_create = Create<ConvolutionDesc>;
inline constexpr auto convolution_destroy = Destroy<ConvolutionDesc>;

// The setters without dilations leave these as they are; those without a flag set it to 0.
OpStatus convolution_set_param_2d(ConvolutionDesc* desc, uint64_t pad_h, uint64_t pad_w, uint64_t stride_h,
                                  uint64_t stride_w, uint64_t groups, uint32_t mode);
OpStatus convolution_set_param_2d_dilated(ConvolutionDesc* desc, uint64_t pad_h, uint64_t pad_w, uint64_t stride_h,
                                          uint64_t stride_w, uint64_t dilation_h, uint64_t dilation_w, uint64_t groups,
                                          uint32_t mode);
OpStatus convolution_set_param_2d_flag(ConvolutionDesc* desc, uint64_t pad_h, uint64_t pad_w, uint64_t stride_h,
                                       uint64_t stride_w, uint64_t groups, uint32_t mode, uint8_t flag);
OpStatus convolution_get_param_2d(const ConvolutionDesc* desc, uint64_t* pad_h, uint64_t* pad_w, uint64_t* stride_h,
                                  uint64_t* stride_w, uint64_t* groups, uint32_t* mode);
OpStatus convolution_get_param_2d_dilated(const ConvolutionDesc* desc, uint64_t* pad_h, uint64_t* pad_w,
                                          uint64_t* stride_h, uint64_t* stride_w, uint64_t* dilation_h,
                                          uint64_t* dilation_w, uint64_t* groups, uint32_t* mode);
OpStatus convolution_get_param_2d_flag(const ConvolutionDesc* desc, uint64_t* pad_h, uint64_t* pad_w,
                                       uint64_t* stride_h, uint64_t* stride_w, uint64_t* dilation_h,
                                       uint64_t* dilation_w, uint64_t* groups, uint8_t* flag, uint32_t* mode);
// All but the flag, which becomes 0.
OpStatus convolution_copy_param(const ConvolutionDesc* source, ConvolutionDesc* target);

// The filter's extents: width, height, input channels of a group, output channels (_grouped: those of a group).
OpStatus convolution_infer_shape(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                                 uint64_t* out_ndims, uint64_t* out_dims);
OpStatus convolution_infer_shape_grouped(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                                         uint64_t* out_ndims, uint64_t* out_dims);
OpStatus convolution_check(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                           const TensorDesc* output);

// The filter's extents: width, height, output channels, input channels of a group.
OpStatus deconvolution_infer_shape(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                                   uint32_t out_pad_h, uint32_t out_pad_w, uint64_t* out_ndims, uint64_t* out_dims);
OpStatus deconvolution_infer_shape_nopad(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                                         uint64_t* out_ndims, uint64_t* out_dims);
OpStatus deconvolution_check(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                             const TensorDesc* output);

// The first three give the same values: from 0, one fused step for each input channel, filter row and filter column in
// this order, then the bias. Only the direct form for depthwise shapes starts with the bias. No result depends on the
// number of threads.
using VRKARMConvolutionForwardAlgo_t = uint32_t;
enum : VRKARMConvolutionForwardAlgo_t {
  ConvAlgoGemm = 2,        // any shape; reads the weights as they are, and takes a null bias
  ConvAlgoDirect = 3,      // 3 x 3 and 5 x 5 at stride 1 or 2; of depthwise shapes only 3 x 3
  ConvAlgoPackedGemm = 4,  // any shape
  ConvAlgoWinogradF2 = 6,  // 3 x 3 at stride 1
  ConvAlgoWinogradF4 = 7,  // 3 x 3 and 5 x 5 at stride 1
  ConvAlgoWinogradF6 = 8,  // 3 x 3 at stride 1
};

// kNotSupported when the algorithm does not apply; `bytes` is written on success only.
OpStatus convolution_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* filter,
                                        const TensorDesc* output, const ConvolutionDesc* desc,
                                        const VRKARMConvolutionForwardAlgo_t* algorithm, uint64_t* bytes);
// For all groups together; 0 on failure. Here and for the packing, Winograd needs the mode kUndilated, as does direct
// except for depthwise shapes.
OpStatus convolution_get_packed_weight_size(const OpContext* context, const ConvolutionDesc* desc,
                                            const TensorDesc* filter, VRKARMConvolutionForwardAlgo_t algorithm,
                                            uint64_t* bytes);
// No algorithm needs the workspace for this.
OpStatus convolution_prepack_weights(const OpContext* context, const ConvolutionDesc* desc, const TensorDesc* filter,
                                     VRKARMConvolutionForwardAlgo_t algorithm, const float* weights, void* workspace,
                                     void* packed);
// An algorithm that does not apply writes nothing, and that is no failure: the query for the workspace has told it.
OpStatus convolution_forward(const OpContext* context, const TensorDesc* input, const float* input_data,
                             const TensorDesc* filter, const float* weights, const TensorDesc* bias_desc,
                             const float* bias, const ConvolutionDesc* desc, VRKARMConvolutionForwardAlgo_t algorithm,
                             void* workspace, const void* packed, const TensorDesc* output, float* output_data);

// The same with a border that mirrors the image at its first and last pixels: direct and Winograd, 3 x 3 at stride 1,
// but not direct for depthwise shapes. The pads must be smaller than the image. The weights are packed as above.
OpStatus reflec_convolution_get_workspace_size(const OpContext* context, const TensorDesc* input,
                                               const TensorDesc* filter, const TensorDesc* output,
                                               const ConvolutionDesc* desc,
                                               const VRKARMConvolutionForwardAlgo_t* algorithm, uint64_t* bytes);
OpStatus reflec_convolution_forward(const OpContext* context, const TensorDesc* input, const float* input_data,
                                    const TensorDesc* filter, const float* weights, const TensorDesc* bias_desc,
                                    const float* bias, const ConvolutionDesc* desc,
                                    VRKARMConvolutionForwardAlgo_t algorithm, void* workspace, const void* packed,
                                    const TensorDesc* output, float* output_data);

// A matrix with a row for each channel, filter row and filter column, and a column for each output pixel: what lies
// under that tap there, 0 outside the plane.
void convolution_im2col(const float* input, int64_t channels, int64_t height, int64_t width, int64_t kernel_h,
                        int64_t kernel_w, int64_t pad_h, int64_t pad_w, int64_t stride_h, int64_t stride_w,
                        int64_t dilation_h, int64_t dilation_w, int64_t out_h, int64_t out_w, float* columns);
// The same for a 1 x 1 filter at stride 2 without a pad.
void convolution_im2col_1x1_s2(const float* input, int64_t channels, int64_t height, int64_t width, int64_t dilation_h,
                               int64_t dilation_w, int64_t out_h, int64_t out_w, float* columns);

}  // namespace oplib
