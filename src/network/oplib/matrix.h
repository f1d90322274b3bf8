// Operators that are products of matrices, and the locally connected convolution. Input and output do not overlap.
#pragma once

#include "network/oplib/context.h"
#include "network/oplib/conv/convolution.h"
#include "network/oplib/descriptor.h"

namespace oplib {

// Fully connected: rows {inputs, N} times weights {inputs, outputs} give rows {outputs, N} ----------------------------

OpStatus fc_check_forward(const TensorDesc* input, const TensorDesc* weight, const TensorDesc* output);
OpStatus fc_get_packed_weight_size(const OpContext* context, const TensorDesc* weight, uint64_t* size);
OpStatus fc_prepack_weights(const OpContext* context, const TensorDesc* weight, const float* weights, float* packed);
OpStatus fc_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* weight,
                               const TensorDesc* output, uint64_t* size);
// Only the packed weights are read. The bias may be null; alpha scales nothing but the bias, and beta is not read.
OpStatus fc_forward(const OpContext* context, const float* alpha, const TensorDesc* input, const float* src,
                    const TensorDesc* weight, const float* weights, const float* packed, const float* bias,
                    const float* beta, const TensorDesc* output, float* dst, void* workspace);

uint64_t fc_packed_weight_bytes(uint64_t outputs, uint64_t inputs);
uint64_t fc_workspace_bytes(const OpContext& context, uint64_t outputs, uint64_t inputs);
void fc_pack_weights(int64_t outputs, int64_t inputs, const float* weights, float* packed);

// MatMul and BGemm: a tensor is N matrices of C rows and H columns, and its W is 1 ------------------------------------

// Which operands are transposed.
enum MatMulMode : uint32_t { kMatMulNN = 1, kMatMulNT, kMatMulTN, kMatMulTT };

// A single matrix on one side meets all of the other side.
OpStatus matmul_infer_shape(uint32_t mode, const TensorDesc* a, const TensorDesc* b, uint64_t* out_ndims,
                            uint64_t* out_dims);
OpStatus matmul_check(uint32_t mode, const TensorDesc* a, const TensorDesc* b, const TensorDesc* output);
OpStatus matmul_get_workspace_size(const OpContext* context, uint32_t mode, const TensorDesc* a, const TensorDesc* b,
                                   const TensorDesc* output, uint64_t* size);
OpStatus matmul_forward(const OpContext* context, uint32_t mode, const TensorDesc* a_desc, const float* a,
                        const TensorDesc* b_desc, const float* b, void* workspace, const TensorDesc* output,
                        float* dst);

// kMatMulNN for a list of two inputs with equally many matrices.
OpStatus bgemm_infer_shape(uint64_t input_count, const TensorDesc* const* inputs, uint64_t* out_ndims,
                           uint64_t* out_dims);
OpStatus bgemm_check(uint64_t input_count, const TensorDesc* const* inputs, const TensorDesc* output);
OpStatus bgemm_get_workspace_size(const OpContext* context, uint64_t input_count, const TensorDesc* const* inputs,
                                  const TensorDesc* output, uint64_t* size);
OpStatus bgemm_forward(const OpContext* context, uint64_t input_count, const TensorDesc* const* inputs,
                       const float* const* src, void* workspace, const TensorDesc* output, float* dst);

// Deconvolution: every input pixel adds a patch to the output. Descriptor and shapes are in conv/convolution.h --------

// Both answer kNotSupported for groups and dilations. There is one algorithm, and any `wanted` one gives it.
OpStatus deconvolution_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* filter,
                                          const TensorDesc* output, const ConvolutionDesc* desc, int wanted,
                                          uint32_t* algorithm, uint64_t* size);
// The bias is added unless it is null. alpha, beta, has_bias and the algorithm are not read.
OpStatus deconvolution_forward(const OpContext* context, const float* alpha, const TensorDesc* input, const float* src,
                               const TensorDesc* filter, const float* weights, const TensorDesc* bias_desc,
                               const float* bias, const ConvolutionDesc* desc, uint32_t has_bias, uint32_t algorithm,
                               void* workspace, const float* beta, const TensorDesc* output, float* dst);
// Adds up the patches. `columns` has a plane of in_h x in_w for each channel, filter row and filter column.
void deconv_col2im(const float* columns, int64_t channels, int64_t height, int64_t width, int64_t filter_h,
                   int64_t filter_w, int64_t pad_h, int64_t pad_w, int64_t stride_h, int64_t stride_w, int64_t in_h,
                   int64_t in_w, float* dst);

// LocalConvolution: every pixel has a filter of its own, which all channels share -------------------------------------

// The weights are a plane for each tap of the filter, and then one of biases. Both strides have to be 1.
struct LocalConvolutionDesc {
  bool bias = false;
  uint64_t kernel_size = 0, stride_1 = 0, stride_2 = 0, pad = 0;
};
inline constexpr auto localconvolution_create = Create<LocalConvolutionDesc>;
inline constexpr auto localconvolution_destroy = Destroy<LocalConvolutionDesc>;
inline constexpr auto localconvolution_copy_param = Copy<LocalConvolutionDesc>;
OpStatus localconvolution_set_param(LocalConvolutionDesc* desc, bool bias, uint64_t kernel_size, uint64_t stride_1,
                                    uint64_t stride_2, uint64_t pad);
OpStatus localconvolution_get_param(const LocalConvolutionDesc* desc, bool* bias, uint64_t* kernel_size,
                                    uint64_t* stride_1, uint64_t* stride_2, uint64_t* pad);
OpStatus localconvolution_infer_shape(const LocalConvolutionDesc* desc, const TensorDesc* input,
                                      const TensorDesc* weight, uint64_t* out_ndims, uint64_t* out_dims);
OpStatus localconvolution_check(const LocalConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus localconvolution_get_workspace_size(const OpContext* context, const LocalConvolutionDesc* desc,
                                             const TensorDesc* input, const TensorDesc* weight,
                                             const TensorDesc* output, uint64_t* size);
OpStatus localconvolution_forward(const OpContext* context, const LocalConvolutionDesc* desc, const TensorDesc* input,
                                  const float* src, const TensorDesc* weight, const float* weights, void* workspace,
                                  const TensorDesc* output, float* dst);
void localconvolution_kernel(const LocalConvolutionDesc& desc, const TensorDesc& input, const float* src,
                             const float* weights, float* workspace, float* dst);

}  // namespace oplib
