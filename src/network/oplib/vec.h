// Arithmetic on arrays of n floats. The output y may be one of the inputs. Where a function takes alpha and beta, it
// stores alpha * result + beta * y, and does not read y when beta is 0.
#pragma once

#include <arm_neon.h>

#include <cstdint>

namespace oplib {

void vec_add(uint64_t n, const float* a, const float* b, float* y);
void vec_sub(uint64_t n, const float* a, const float* b, float* y);
void vec_mul(uint64_t n, const float* a, const float* b, float* y);
void vec_div(int64_t n, const float* a, const float* b, float* y);
void vec_add_scalar(uint64_t n, const float* x, float* y, float alpha);
void vec_scale(uint64_t n, const float* x, float* y, float alpha);
void vec_sqr(uint64_t n, const float* x, float* y);
void vec_sqrt(int64_t n, const float* x, float* y);
// With the exponent -0.75, which normalisations use, an x of 0 gives 1.
void vec_powx(uint64_t n, const float* x, float* y, float exponent);
void vec_exp(uint64_t n, const float* x, float* y);

// The products of these are fused with the sums.
void vec_scale_shift(uint64_t n, const float* x, float* y, float a, float b);  // y = a * x + b
void vec_axpy(uint64_t n, const float* x, float* y, float a);                  // y += a * x
void vec_axpby(uint64_t n, const float* x, float* y, float alpha, float beta);
void vec_mul_add(uint64_t n, const float* a, const float* b, float* y);                       // y += a * b
void vec_mul_sub(uint64_t n, const float* a, const float* b, float* y);                       // y -= a * b
void vec_scatter_axpy(uint64_t n, const uint32_t* index, const float* x, float* y, float a);  // y[index] += a * x

// x becomes b * y, and y becomes a * x.
void vec_swap_scaled(uint64_t n, float* x, float* y, float a, float b);

void vec_sigmoid(uint64_t n, const float* x, float* y, float alpha, float beta);  // both in double precision
void vec_tanh(uint64_t n, const float* x, float* y, float alpha, float beta);
void vec_relu_axpby(uint64_t n, const float* x, float* y, float alpha, float beta);
// The result is a * g * c where x is above the threshold, else 0.
void vec_threshold_gate(uint64_t n, const float* x, const float* g, float* y, float a, float threshold, float c,
                        float beta);
// Negative values are multiplied by the slope of their row; by the first slope when it is `shared`.
void vec_prelu(bool shared, uint64_t width, int64_t rows, int64_t batches, const float* input, uint64_t input_stride,
               const float* slopes, uint64_t output_stride, float* output);
void vec_prelu_axpby(bool shared, int unused, uint64_t width, int64_t rows, int64_t batches, const float* input,
                     uint64_t input_stride, const float* slopes, uint64_t output_stride, float* output, float alpha,
                     float beta);

float vec_sum(uint64_t n, const float* x);  // both in order
float vec_sumsq(uint64_t n, const float* x);
float vec_max(uint64_t n, const float* x);  // of nothing: the lowest float
void vec_minmax(uint64_t n, const float* x, float* min, float* max);

void vec_copy(uint64_t n, const float* src, float* dst);
void vec_copy_bytes(uint64_t n, const void* src, void* dst);
void vec_set(uint64_t n, float* y, float value);
void vec_set_bytes(uint64_t n, uint8_t value, void* y);
void vec_fill_pattern2(uint64_t n, const uint32_t* pattern, uint32_t* y);
void vec_fill_pattern3(uint64_t n, const uint32_t* pattern, uint32_t* y);
void vec_fill_pattern4(uint64_t n, const uint32_t* pattern, uint32_t* y);
void vec_random_uniform(uint64_t n, float* y);  // in [0, 1)

// The weight that the cell at a position has for x: 1 at its centre, 0 from the centres of its neighbours on.
float32x4_t lane_tent_weight(int32x4_t positions, float32x4_t x);
float32x4_t lane_div_approx(float32x4_t a, float32x4_t b);  // good to about 16 bits

// Forms of |x|, of its sign and of the tent above that have no edge at 0.
float scalar_soft_abs(float x);
float scalar_soft_sign(float x);
float scalar_soft_tent(float x);
float scalar_soft_sign_clipped(float x);  // 0 outside the tent

}  // namespace oplib
