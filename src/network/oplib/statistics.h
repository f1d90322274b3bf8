// Operators that divide values by sums over their neighbours, and plain sums. The output may be the input.
#pragma once

#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

// Softmax -------------------------------------------------------------------------------------------------------------

// The shifted one subtracts the largest value of a group first; without that, large inputs overflow.
enum SoftmaxAlgorithm : uint32_t { kSoftmaxPlain, kSoftmaxShifted };
// A group is a whole image, or the channels of a pixel.
enum SoftmaxMode : uint32_t { kSoftmaxPerImage, kSoftmaxPerPixel };

OpStatus softmax_check(uint32_t algorithm, uint32_t mode, const TensorDesc* input, const TensorDesc* output);
OpStatus softmax_get_workspace_size(const OpContext* context, uint32_t algorithm, uint32_t mode,
                                    const TensorDesc* input, const TensorDesc* output, uint64_t* size);
// The last bits of kSoftmaxPerImage depend on the number of threads.
OpStatus softmax_forward(const OpContext* context, uint32_t algorithm, uint32_t mode, const float* alpha,
                         const TensorDesc* input, const float* src, const float* beta, const TensorDesc* output,
                         float* dst, void* workspace);

// BN: scale * (x - mean) / sqrt(variance + var_eps) + shift, for each channel -----------------------------------------

struct BNDesc {  // with either flag the statistics are stored ones, else those of the batch
  float var_eps = 0;
  bool moving_average = false;
  float decay = 0;
  bool statistics_flag = false;
};
inline constexpr auto bn_create = Create<BNDesc>;
inline constexpr auto bn_destroy = Destroy<BNDesc>;
inline constexpr auto bn_copy_param = Copy<BNDesc>;
OpStatus bn_set_param(BNDesc* desc, bool moving_average, bool statistics_flag, float var_eps, float decay);
OpStatus bn_get_param(const BNDesc* desc, float* var_eps, float* decay, bool* moving_average, bool* statistics_flag);
OpStatus bn_check(const BNDesc* desc, const TensorDesc* input, const TensorDesc* scale, const TensorDesc* shift,
                  const TensorDesc* output);
OpStatus bn_check_stats(const BNDesc* desc, const TensorDesc* input, const TensorDesc* scale, const TensorDesc* shift,
                        const TensorDesc* statistics, const TensorDesc* output);
OpStatus bn_get_workspace_size(const OpContext* context, const BNDesc* desc, const TensorDesc* input,
                               const TensorDesc* scale, const TensorDesc* shift, const TensorDesc* output,
                               uint64_t* statistics_size, uint64_t* workspace_size);
// `statistics` holds the means, then the variances.
OpStatus bn_forward(const OpContext* context, const BNDesc* desc, const TensorDesc* input, const float* src,
                    const TensorDesc* scale_desc, const float* scale, const TensorDesc* shift_desc, const float* shift,
                    const TensorDesc* output, float* dst, const float* statistics, void* workspace);
// Both leave scale / sqrt(variance + eps) in `factors`; the first also gives the means.
void bn_normalize_batch_stats(const OpContext& context, const TensorDesc& input, const float* src, const float* scale,
                              const float* shift, float* dst, float* means, float* factors, float eps);
void bn_normalize_stored_stats(const OpContext& context, const TensorDesc& input, const float* src, const float* scale,
                               const float* shift, float* dst, const float* means, const float* variances,
                               float* factors, float eps);

// BatchNorm: (x - mean) / sqrt(variance + eps), for each channel ------------------------------------------------------

struct BatchNormDesc {
  float eps = 0, moving_average_fraction = 0;
  bool use_global_stats = false;
};
inline constexpr auto batchnorm_create = Create<BatchNormDesc>;
inline constexpr auto batchnorm_destroy = Destroy<BatchNormDesc>;
inline constexpr auto batchnorm_copy_param = Copy<BatchNormDesc>;
OpStatus batchnorm_set_param(BatchNormDesc* desc, bool use_global_stats, float eps, float moving_average_fraction);
OpStatus batchnorm_get_param(const BatchNormDesc* desc, float* eps, float* moving_average_fraction,
                             bool* use_global_stats);
OpStatus batchnorm_check(const BatchNormDesc* desc, const TensorDesc* input, const TensorDesc* mean,
                         const TensorDesc* variance, const TensorDesc* scale_factor, const TensorDesc* output);
OpStatus batchnorm_get_workspace_size(const OpContext* context, const BatchNormDesc* desc, const TensorDesc* input,
                                      const TensorDesc* mean, const TensorDesc* variance,
                                      const TensorDesc* scale_factor, const TensorDesc* output, uint64_t* size);
// The stored means and variances are sums, and `scale_factor` is their weight. A run with the statistics of the batch
// moves that weight on, and no other stored value.
OpStatus batchnorm_forward(const OpContext* context, const BatchNormDesc* desc, const float* alpha,
                           const TensorDesc* input, const float* src, const TensorDesc* mean_desc, const float* mean,
                           const TensorDesc* variance_desc, const float* variance, const TensorDesc* scale_factor_desc,
                           float* scale_factor, const float* beta, const TensorDesc* output, float* dst,
                           void* workspace);

// LRN: x * (k + alpha * m)^-beta, where m is the mean square of the values around x -----------------------------------

// Around x lie local_size channels, or a square of local_size pixels a side; with the square, k is taken as 1.
enum LRNRegion : uint32_t { kLRNAcrossChannels, kLRNWithinChannel };

struct LRNDesc {
  uint64_t local_size = 0;
  float alpha = 0, beta = 0, k = 0;
  uint32_t norm_region = kLRNAcrossChannels;
};
inline constexpr auto lrn_create = Create<LRNDesc>;
inline constexpr auto lrn_destroy = Destroy<LRNDesc>;
inline constexpr auto lrn_copy_param = Copy<LRNDesc>;
OpStatus lrn_set_param(LRNDesc* desc, uint32_t norm_region, uint64_t local_size, float alpha, float beta, float k);
OpStatus lrn_get_param(const LRNDesc* desc, uint32_t* norm_region, uint64_t* local_size, float* alpha, float* beta,
                       float* k);
OpStatus lrn_check(const LRNDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus lrn_get_workspace_size(const OpContext* context, const LRNDesc* desc, const TensorDesc* input,
                                const TensorDesc* output, uint64_t* size, uint64_t* size2);
OpStatus lrn_forward(const OpContext* context, const LRNDesc* desc, const float* blend_alpha, const TensorDesc* input,
                     const float* src, const float* blend_beta, const TensorDesc* output, float* dst, void* workspace,
                     void* workspace2);
// These two find k in every float of `workspace`.
void lrn_across_channels_kernel(int64_t batch, int64_t channels, int64_t plane_size, const float* src,
                                int64_t local_size, float* workspace2, float* workspace, float* dst, float alpha,
                                float beta, float blend_alpha, float blend_beta);
OpStatus lrn_across_channels_forward(uint32_t elem_type, int64_t batch, int64_t channels, int64_t plane_size,
                                     const float* src, int64_t local_size, float* workspace2, float* workspace,
                                     float* dst, float alpha, float beta, const float* blend_alpha,
                                     const float* blend_beta);
OpStatus lrn_within_channel_forward(const OpContext* context, const TensorDesc* input, const float* src,
                                    uint64_t local_size, float* workspace2, float* workspace, const TensorDesc* output,
                                    float* dst, const float* blend_alpha, const float* blend_beta, float alpha,
                                    float beta);

// Normalize -----------------------------------------------------------------------------------------------------------

enum NormalizeMode : uint32_t {
  kNormalizeL1 = 1,  // the magnitudes of a pixel's channels add up to 1
  kNormalizeL2 = 2,  // an image gets the length `coeff`
};

struct NormalizeDesc {
  float coeff = 1;
  uint32_t mode = kNormalizeL2;
};
inline constexpr auto normalize_create = Create<NormalizeDesc>;
inline constexpr auto normalize_destroy = Destroy<NormalizeDesc>;
OpStatus normalize_set_param(NormalizeDesc* desc, uint32_t mode, float coeff);
OpStatus normalize_get_param(const NormalizeDesc* desc, float* coeff, uint32_t* mode);
OpStatus normalize_infer_shape(const NormalizeDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                               uint64_t* out_dims);
OpStatus normalize_check(const NormalizeDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus normalize_check_forward(const OpContext* context, const NormalizeDesc* desc, const TensorDesc* input,
                                 const TensorDesc* output);
OpStatus normalize_forward(const OpContext* context, const NormalizeDesc* desc, const TensorDesc* input,
                           const float* src, const TensorDesc* output, float* dst);
void normalize_l2_kernel(int64_t items, const float* src, float* dst, int64_t item_size, float coeff);

// GetSum: the sum of each row of a matrix. Reduce: only the shape -----------------------------------------------------

OpStatus getsum_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* output);
OpStatus getsum_forward(const OpContext* context, const float* alpha, const TensorDesc* input, const float* src,
                        const float* beta, const TensorDesc* output, float* dst);

OpStatus reduce_infer_shape(uint64_t axis, const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims);
OpStatus reduce_check(uint64_t axis, uint32_t mode, const TensorDesc* input, const TensorDesc* output);

}  // namespace oplib
