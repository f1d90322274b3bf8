// The largest value or the average of windows of each plane.
#pragma once

#include "base/visibility.h"
#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

// A window without pixels has the lowest float as its maximum, and 0 as its average.
enum PoolingMode : uint32_t {
  kPoolingMax,
  kPoolingPaddedAverage,  // the padding counts as zeros
  kPoolingAverage,
};

struct PoolingDesc {
  uint64_t nspatial = 0;                                 // at most 2
  uint64_t window[2] = {}, pad[2] = {}, stride[2] = {};  // width first
  uint32_t mode = kPoolingMax;
  bool ceil_mode = false;  // a last window that reaches over the padding has an output too
};
inline constexpr auto pooling_create = Create<PoolingDesc>;
inline constexpr auto pooling_destroy = Destroy<PoolingDesc, kSuccess>;
inline constexpr auto pooling_copy_param = Copy<PoolingDesc>;

OpStatus pooling_set_param_nd(PoolingDesc* desc, uint32_t mode, uint64_t nspatial, const uint64_t* window,
                              const uint64_t* pad, const uint64_t* stride, bool ceil_mode);
OpStatus pooling_set_param_2d(PoolingDesc* desc, uint32_t mode, uint64_t window_h, uint64_t window_w, uint64_t pad_h,
                              uint64_t pad_w, uint64_t stride_h, uint64_t stride_w, bool ceil_mode);
OpStatus pooling_set_param_2d_ceil(PoolingDesc* desc, uint32_t mode, uint64_t window_h, uint64_t window_w,
                                   uint64_t pad_h, uint64_t pad_w, uint64_t stride_h, uint64_t stride_w);
OpStatus pooling_get_param_nd(const PoolingDesc* desc, uint32_t* mode, uint64_t* nspatial, uint64_t* window,
                              uint64_t* pad, uint64_t* stride, bool* ceil_mode);
OpStatus pooling_get_param_2d(const PoolingDesc* desc, uint32_t* mode, uint64_t* window_h, uint64_t* window_w,
                              uint64_t* pad_h, uint64_t* pad_w, uint64_t* stride_h, uint64_t* stride_w,
                              bool* ceil_mode);
OpStatus pooling_get_param_2d_noceil(const PoolingDesc* desc, uint32_t* mode, uint64_t* window_h, uint64_t* window_w,
                                     uint64_t* pad_h, uint64_t* pad_w, uint64_t* stride_h, uint64_t* stride_w);

OpStatus pooling_infer_shape(const PoolingDesc* desc, const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims);
OpStatus pooling_check(const PoolingDesc* desc, const TensorDesc* input, const TensorDesc* output);

using PoolingSizeQuery = OpStatus(const OpContext* context, const PoolingDesc* desc, const TensorDesc* input,
                                  const TensorDesc* output, uint64_t* size);
PoolingSizeQuery pooling_get_workspace_size;          // for pooling_forward_max, whatever the mode is
PoolingSizeQuery pooling_get_forward_workspace_size;  // for pooling_forward
PoolingSizeQuery pooling_get_index_size;

// The workspace may be null. An index is the place of the first largest value in its plane.
OpStatus pooling_forward_max(const OpContext* context, const PoolingDesc* desc, const TensorDesc* input,
                             const float* src, const TensorDesc* output, float* dst, void* workspace);
OpStatus pooling_forward_max_with_index(const OpContext* context, const PoolingDesc* desc, const TensorDesc* input,
                                        const float* src, const TensorDesc* output, float* dst, uint32_t* index);
OpStatus pooling_forward_average(const OpContext* context, const PoolingDesc* desc, const TensorDesc* input,
                                 const float* src, const TensorDesc* output, float* dst);
// As the mode says; alpha and beta are not read.
OpStatus pooling_forward(const OpContext* context, const PoolingDesc* desc, const float* alpha, const TensorDesc* input,
                         const float* src, const float* beta, const TensorDesc* output, float* dst, void* workspace);

// Maxima of 3x3 and 2x2 windows at stride 2, with four planes in the lanes of a vector --------------------------------

void max_pooling_packed_workspace_size(int64_t threads, int64_t height, int64_t width, int64_t out_h, int64_t out_w,
                                       int64_t window_h, int64_t window_w, int64_t stride_h, int64_t stride_w,
                                       int64_t pad_h, int64_t pad_w, int64_t batch, bool* ok, uint64_t* size);
using PackedMaxPooling = void(int64_t batch, int64_t channels, int64_t height, int64_t width, int64_t out_h,
                              int64_t out_w, int64_t pad_h, int64_t pad_w, const float* src, void* workspace,
                              float* dst);
PackedMaxPooling max_pooling_packed_w3s2, max_pooling_packed_w2s2;

// rows x cols pixels of four lanes, none below the pixel `init`. The input has 2 * rows x 2 * cols pixels; for the 3x3
// window a row and a column more, and rows and cols are multiples of 4.
extern "C" {
using MaxPoolingKernel = void(const float* in, int64_t rows, int64_t cols, float* out, const float* init);
CVFACE_EXPORT MaxPoolingKernel maxPooling_kernel_armv8_w3s2_o4;
CVFACE_EXPORT MaxPoolingKernel maxPooling_kernel_armv8_w2s2_o4;
}

// PoolingSpecific: windows side by side, as large as an output of spe_w x spe_h needs them ----------------------------

struct PoolingSpecificDesc : PoolingDesc {  // the mode is kPoolingMax or kPoolingPaddedAverage
  uint64_t spe_w = 0, spe_h = 0;
};
inline constexpr auto poolingspecific_create = Create<PoolingSpecificDesc>;
inline constexpr auto poolingspecific_destroy = Destroy<PoolingSpecificDesc, kSuccess>;

OpStatus poolingspecific_set_param_nd(PoolingSpecificDesc* desc, uint32_t mode, uint64_t nspatial,
                                      const uint64_t* window, const uint64_t* pad, const uint64_t* stride,
                                      uint64_t spe_w, uint64_t spe_h);
OpStatus poolingspecific_set_param(PoolingSpecificDesc* desc, const TensorDesc* input, uint32_t mode, uint64_t spe_w,
                                   uint64_t spe_h);
inline constexpr auto poolingspecific_infer_shape = pooling_infer_shape;
OpStatus poolingspecific_check(const PoolingSpecificDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus poolingspecific_get_workspace_size(const OpContext* context, const PoolingSpecificDesc* desc,
                                            const TensorDesc* input, const TensorDesc* output, uint64_t* size);
OpStatus poolingspecific_forward(const OpContext* context, const PoolingSpecificDesc* desc, const TensorDesc* input,
                                 const float* src, const TensorDesc* output, float* dst);
// The forward without the test of the element type.
void poolingspecific_run(const PoolingSpecificDesc* desc, const TensorDesc* input, const float* src,
                         const TensorDesc* output, float* dst);

}  // namespace oplib
