// Operators that compare two feature maps.
#pragma once

#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

// What is averaged over a patch and its channels. With any other type nothing is computed.
enum CorrelationType : uint32_t { kCorrelationMultiply = 0, kCorrelationAbsDiff = 1 };

// Correlation: a patch of the first map, every stride_1 pixels, against the patches of the second map on a square grid
// around it. The points of the grid lie stride_2 apart, and each gives a channel.
struct CorrelationDesc {
  uint64_t pad = 0, kernel_size = 1, stride_1 = 1, stride_2 = 1, max_displacement = 1;
  uint32_t correlation_type = kCorrelationMultiply;
};
inline constexpr auto correlation_create = Create<CorrelationDesc>;
inline constexpr auto correlation_destroy = Destroy<CorrelationDesc>;
inline constexpr auto correlation_copy_param = Copy<CorrelationDesc>;
OpStatus correlation_set_param(CorrelationDesc* desc, uint64_t pad, uint64_t kernel_size, uint64_t stride_1,
                               uint64_t stride_2, uint64_t max_displacement, uint32_t correlation_type);
OpStatus correlation_get_param(const CorrelationDesc* desc, uint64_t* pad, uint64_t* kernel_size, uint64_t* stride_1,
                               uint64_t* stride_2, uint64_t* max_displacement, uint32_t* correlation_type);
OpStatus correlation_infer_shape(const CorrelationDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                                 uint64_t* out_dims);
OpStatus correlation_check(const CorrelationDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus correlation_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* output,
                                        const CorrelationDesc* desc, uint64_t* bytes);
OpStatus correlation_forward(const OpContext* context, const float* alpha, const TensorDesc* input, const float* first,
                             const float* second, const CorrelationDesc* desc, uint64_t workspace_bytes,
                             void* workspace, const float* beta, const TensorDesc* output, float* dst);

// Correlation1D: the same with a grid of one row. Only rows are padded by `pad`; above and below lies what a patch
// needs.
//
// Products of single pixels with both strides 1 and `pad` equal to `max_displacement` go through a matrix product, and
// differ then: a one-sided grid always lies to the left, `pad_shift` moves the second map alone, and alpha and beta are
// not read.
struct Correlation1DDesc {
  uint64_t pad = 0, kernel_size = 0, stride_1 = 1, stride_2 = 1, max_displacement = 1;
  int32_t pad_shift = 0;         // so much of the left padding goes to the right
  int32_t single_direction = 0;  // -1: the grid lies to the left, 1: to the right, 0: on both sides
  bool mvn = false;              // every pixel is first brought to mean 0 and variance 1 over its channels
  uint32_t correlation_type = kCorrelationMultiply;
};
inline constexpr auto correlation1d_create = Create<Correlation1DDesc>;
inline constexpr auto correlation1d_destroy = Destroy<Correlation1DDesc>;
inline constexpr auto correlation1d_copy_param = Copy<Correlation1DDesc>;
OpStatus correlation1d_set_param(Correlation1DDesc* desc, uint64_t pad, uint64_t kernel_size, uint64_t stride_1,
                                 uint64_t stride_2, uint64_t max_displacement, int32_t single_direction,
                                 int32_t pad_shift, bool mvn, uint32_t correlation_type);
OpStatus correlation1d_get_param(const Correlation1DDesc* desc, uint64_t* pad, uint64_t* kernel_size,
                                 uint64_t* stride_1, uint64_t* stride_2, uint64_t* max_displacement,
                                 int32_t* single_direction, int32_t* pad_shift, bool* mvn, uint32_t* correlation_type);
OpStatus correlation1d_infer_shape(const Correlation1DDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                                   uint64_t* out_dims);
OpStatus correlation1d_check(const Correlation1DDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus correlation1d_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* output,
                                          const Correlation1DDesc* desc, uint64_t* bytes);
OpStatus correlation1d_forward(const OpContext* context, const float* alpha, const TensorDesc* input,
                               const float* first, const float* second, const Correlation1DDesc* desc,
                               uint64_t workspace_bytes, void* workspace, const float* beta, const TensorDesc* output,
                               float* dst);

// Correlation2d: a grouped convolution without padding whose filters are a second tensor. Each of its images serves an
// equal share of the searched images.
OpStatus correlation2d_infer_shape(const TensorDesc* search, const TensorDesc* filters, uint64_t* out_ndims,
                                   uint64_t* out_dims, int32_t groups);
OpStatus correlation2d_check(const TensorDesc* search, const TensorDesc* filters, const TensorDesc* output,
                             int32_t groups);
// The number of operands, the output among them.
OpStatus correlation2d_get_count(const void*, uint64_t* count);
OpStatus correlation2d_get_workspace_size(const OpContext* context, const TensorDesc* search, const TensorDesc* filters,
                                          const TensorDesc* output, uint64_t* bytes, int32_t groups);
OpStatus correlation2d_forward(const OpContext* context, const TensorDesc* search, const float* src,
                               const TensorDesc* filters, const float* weights, void* workspace,
                               const TensorDesc* output, float* dst, int32_t groups);

}  // namespace oplib
