// Operators whose output depends only on the same place of their inputs. The output may be an input.
#pragma once

#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

// Eltwise: several inputs of one shape become one ---------------------------------------------------------------------

enum EltwiseMode : uint32_t { kEltwiseMax, kEltwiseSum, kEltwiseProduct };  // only the sum reads coefficients

OpStatus eltwise_get_workspace_size(const OpContext* context, uint32_t mode, uint64_t input_count,
                                    const TensorDesc* input, const TensorDesc* output, uint64_t* size);
using EltwiseForward = OpStatus(const OpContext* context, uint32_t mode, uint64_t input_count,
                                const float* coefficients, const float* alpha, const TensorDesc* input,
                                const float* const* src, const float* beta, const TensorDesc* output, float* dst,
                                void* workspace);
EltwiseForward eltwise_forward;
EltwiseForward eltwise_forward_u8;  // answers kNotSupported

// Rectifiers ----------------------------------------------------------------------------------------------------------

// What becomes of negative values: 0, times slopes[0], or times the slope of their channel.
enum ReluMode : uint32_t { kReluPlain, kReluLeaky, kReluPerChannel };

OpStatus prelu_check(const TensorDesc* input, const TensorDesc* slope, const TensorDesc* output);
OpStatus prelu_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* slope,
                             const TensorDesc* output);
OpStatus relu_forward(const OpContext* context, uint32_t mode, const TensorDesc* input, const float* src,
                      const TensorDesc* slope, const float* slopes, const TensorDesc* output, float* dst);

// Like the leaky one, but at most 6. No slope means 0.
OpStatus relu6_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* slope,
                             const TensorDesc* output);
OpStatus relu6_forward(const OpContext* context, const TensorDesc* input, const float* src, const TensorDesc* slope,
                       const float* slopes, const TensorDesc* output, float* dst);
void relu6_kernel(const float* src, int64_t count, float* dst, float slope);

// Functions without settings: Abs, Clip (to 0 .. 1), Sigmoid, TanH, HSwish --------------------------------------------

using UnaryCheck = OpStatus(const OpContext* context, const TensorDesc* input, const TensorDesc* output);
UnaryCheck abs_check_forward, clip_check_forward, sigmoid_check_forward, tanh_check_forward, hswish_check_forward;

using UnaryForward = OpStatus(const OpContext* context, const TensorDesc* input, const float* src,
                              const TensorDesc* output, float* dst);
UnaryForward abs_forward, clip_forward, sigmoid_forward, tanh_forward, hswish_forward;

inline constexpr auto abs_check = CheckSameShape;
inline constexpr auto clip_check = CheckSameFloats4D;
inline constexpr auto clip_infer_shape = CopyShape;
void hswish_kernel(const float* src, int64_t count, float* dst);

// Functions of scale * x + shift: EXP, Log, Power ---------------------------------------------------------------------

struct ExpDesc {
  float scale = 0, shift = 0;
};
inline constexpr auto exp_create = Create<ExpDesc>;
inline constexpr auto exp_destroy = Destroy<ExpDesc>;
inline constexpr auto exp_copy_param = Copy<ExpDesc>;
OpStatus exp_set_param(ExpDesc* desc, float scale, float shift);
OpStatus exp_get_param(const ExpDesc* desc, float* scale, float* shift);
OpStatus exp_check(const ExpDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus exp_check_forward(const OpContext* context, const ExpDesc* desc, const TensorDesc* input);
OpStatus exp_forward(const OpContext* context, const ExpDesc* desc, const TensorDesc* input, const float* src,
                     const TensorDesc* output, float* dst);

struct LogDesc {
  float base = 0;  // the natural one unless it is positive
  float scale = 0, shift = 0;
};
inline constexpr auto log_create = Create<LogDesc>;
inline constexpr auto log_destroy = Destroy<LogDesc>;
inline constexpr auto log_copy_param = Copy<LogDesc>;
OpStatus log_set_param(LogDesc* desc, float base, float scale, float shift);
OpStatus log_get_param(const LogDesc* desc, float* base, float* scale, float* shift);
OpStatus log_check(const LogDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus log_check_forward(const OpContext* context, const LogDesc* desc, const TensorDesc* input,
                           const TensorDesc* output);
OpStatus log_forward(const OpContext* context, const LogDesc* desc, const TensorDesc* input, const float* src,
                     const TensorDesc* output, float* dst);

struct PowerDesc {
  float power = 0, scale = 0, shift = 0;
};
inline constexpr auto power_create = Create<PowerDesc>;
inline constexpr auto power_destroy = Destroy<PowerDesc>;
inline constexpr auto power_copy_param = Copy<PowerDesc>;
OpStatus power_set_param(PowerDesc* desc, float power, float scale, float shift);
OpStatus power_get_param(const PowerDesc* desc, float* power, float* scale, float* shift);
OpStatus power_check(const PowerDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus power_check_forward(const OpContext* context, const PowerDesc* desc, const TensorDesc* input,
                             const TensorDesc* output);
OpStatus power_forward(const OpContext* context, const PowerDesc* desc, const float* alpha, const TensorDesc* input,
                       const float* src, const float* beta, const TensorDesc* output, float* dst);

// Factors -------------------------------------------------------------------------------------------------------------

// Scale: the values are [outer][channels][inner], and each channel has a factor and perhaps a bias.
OpStatus scale_forward(const OpContext* context, uint64_t outer, uint64_t channels, uint64_t inner, bool has_bias,
                       const TensorDesc* input, const float* src, const float* scale, const float* bias, float* dst);

// Scales: alpha * x + beta. Here beta is a constant, not a factor of the old output.
OpStatus scales_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* output,
                                   uint64_t* size);
OpStatus scales_forward(const OpContext* context, const float* alpha, const TensorDesc* input, const float* src,
                        const float* beta, const TensorDesc* output, float* dst);

// Axpy: a * x + y, with one a for each plane.
OpStatus axpy_forward(const OpContext* context, const TensorDesc* a_desc, const float* a, const TensorDesc* x_desc,
                      const float* x, const TensorDesc* y_desc, const float* y, const TensorDesc* output, float* dst);
void axpy_kernel(const float* a, const float* x, const float* y, int64_t planes, int64_t plane_size, float* dst);

// MovingAvg: the output keeps the share `decay` of what it held; in the first run nothing.
struct MovingAvgDesc {
  float decay = 0;
};
inline constexpr auto movingavg_create = Create<MovingAvgDesc>;
inline constexpr auto movingavg_destroy = Destroy<MovingAvgDesc>;
OpStatus movingavg_set_param(MovingAvgDesc* desc, float decay);
OpStatus movingavg_infer_shape(const MovingAvgDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                               uint64_t* out_dims);
OpStatus movingavg_check(const MovingAvgDesc* desc, const TensorDesc* input, const TensorDesc* output);
OpStatus movingavg_forward(const OpContext* context, const TensorDesc* input, const float* src,
                           const MovingAvgDesc* desc, bool first, const TensorDesc* output, float* dst);

}  // namespace oplib
