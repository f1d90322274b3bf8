/*
 * Runs arithmetic, activations, reductions and fills over arrays, and ends with a few helpers for
 * lanes and scalars. Most elementwise functions wrap one expression in a generic lambda and leave
 * the loop to Map or Blend; where Map has to build on the old y, y is passed in as one more input.
 * Sigmoid and tanh go through MapInDouble. No state outlasts a call, and n counts elements, or
 * bytes in the two byte functions.
 */
#include "network/oplib/vec.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstring>
#include <functional>
#include <numeric>
#include <random>

#include "network/fmath/fmath.h"
#include "network/kernels/lanes.h"
#include "network/oplib/double_lanes.h"

namespace oplib {
namespace {

using kernels::All, kernels::Blend, kernels::Fma, kernels::Map, kernels::Max;

bool Negligible(float value) { return std::abs(value) < 1e-30; }

void FillPattern(uint64_t n, const uint32_t* pattern, int length, uint32_t* y) {
  for (uint64_t i = 0; i < n; ++i) y[i] = pattern[i % length];
}

// y = function(x, y) in double precision. Unless it `reads_y`, the function gets 0 in its place.
template <class Function>
void MapInDouble(uint64_t n, const float* x, float* y, bool reads_y, Function function) {
  // With a beta of 0 the old y could still spoil the result, as 0 times a NaN is a NaN; a constant
  // 0 in its place prevents that.
  const auto widened = [=]<class V>(V v, V old) { return InDouble(function, v, reads_y ? old : All<V>(0)); };
  // x stands in as the second input, so that y may be uninitialised.
  Map(n, y, widened, x, reads_y ? y : x);
}

// The small term keeps the root above 0: at x = 0 it is 0.0001, so scalar_soft_sign has a divisor
// there.
float SoftSquare(float x) { return std::fma(x, x, 1e-8f); }

}  // namespace

void vec_add(uint64_t n, const float* a, const float* b, float* y) { Map(n, y, std::plus(), a, b); }
void vec_sub(uint64_t n, const float* a, const float* b, float* y) { Map(n, y, std::minus(), a, b); }
void vec_mul(uint64_t n, const float* a, const float* b, float* y) { Map(n, y, std::multiplies(), a, b); }
void vec_div(int64_t n, const float* a, const float* b, float* y) {
  if (n > 0) Map(n, y, std::divides(), a, b);
}

void vec_add_scalar(uint64_t n, const float* x, float* y, float alpha) {
  const auto add = [=](auto v) { return v + alpha; };
  Map(n, y, add, x);
}

void vec_scale(uint64_t n, const float* x, float* y, float alpha) {
  const auto scale = [=](auto v) { return v * alpha; };
  Map(n, y, scale, x);
}

void vec_sqr(uint64_t n, const float* x, float* y) { vec_mul(n, x, x, y); }

void vec_sqrt(int64_t n, const float* x, float* y) {
  for (int64_t i = 0; i < n; ++i) y[i] = std::sqrt(x[i]);
}

void vec_powx(uint64_t n, const float* x, float* y, float exponent) {
  std::transform(x, x + n, y, [=](float v) {
    if (exponent != -0.75f) return std::pow(v, exponent);
    // This is v^-0.75 by two square roots: 16 gives r^3 = 1/4096, whose root is 1/64; the root of
    // 64 is 8, and the result 1/8. A v near 0 gives 1 here instead of a huge number or infinity.
    const float r = 1 / v;
    return Negligible(v) ? 1 : 1 / std::sqrt(1 / std::sqrt(r * r * r));
  });
}

void vec_exp(uint64_t n, const float* x, float* y) {
  constexpr uint64_t kPiece = 1 << 30;  // the count of armVectorExp is an int
  for (uint64_t i = 0; i < n; i += kPiece)
    QMT::fmath::armVectorExp(static_cast<int>(std::min(n - i, kPiece)), x + i, y + i);
}

void vec_scale_shift(uint64_t n, const float* x, float* y, float a, float b) {
  const auto scale_and_shift = [=]<class V>(V v) { return Fma(v, All<V>(a), All<V>(b)); };
  Map(n, y, scale_and_shift, x);
}

void vec_axpy(uint64_t n, const float* x, float* y, float a) {
  const auto add_scaled = [=]<class V>(V v, V old) { return Fma(v, All<V>(a), old); };
  Map(n, y, add_scaled, x, y);
}

void vec_axpby(uint64_t n, const float* x, float* y, float alpha, float beta) {
  Blend(0, n, y, alpha, beta, [=](auto load) { return load(x); });
}

void vec_mul_add(uint64_t n, const float* a, const float* b, float* y) {
  const auto add_product = [](auto u, auto v, auto old) { return Fma(u, v, old); };
  Map(n, y, add_product, a, b, y);
}

void vec_mul_sub(uint64_t n, const float* a, const float* b, float* y) {
  const auto subtract_product = [](auto u, auto v, auto old) { return Fma(-u, v, old); };
  Map(n, y, subtract_product, a, b, y);
}

// Goes one element at a time, so that repeated indices add up: {4, 4} puts both products into
// y[4]. n counts index and x, and each index must lie within y.
void vec_scatter_axpy(uint64_t n, const uint32_t* index, const float* x, float* y, float a) {
  for (uint64_t i = 0; i < n; ++i) y[index[i]] = std::fma(x[i], a, y[index[i]]);
}

void vec_swap_scaled(uint64_t n, float* x, float* y, float a, float b) {
  for (uint64_t i = 0; i < n; ++i) {
    const float old_y = y[i];
    y[i] = a * x[i];
    x[i] = b * old_y;
  }
}

void vec_sigmoid(uint64_t n, const float* x, float* y, float alpha, float beta) {
  const auto sigmoid = [=](float64x2_t v, float64x2_t old) {
    return vfmaq_f64(vdupq_n_f64(alpha) / (1.0 + Exp(-v)), old, vdupq_n_f64(beta));
  };
  MapInDouble(n, x, y, beta != 0, sigmoid);
}

void vec_tanh(uint64_t n, const float* x, float* y, float alpha, float beta) {
  const auto tanh = [=](float64x2_t v, float64x2_t old) {
    return vfmaq_f64(Tanh(v) * double{alpha}, old, vdupq_n_f64(beta));
  };
  MapInDouble(n, x, y, beta != 0, tanh);
}

void vec_relu_axpby(uint64_t n, const float* x, float* y, float alpha, float beta) {
  Blend(0, n, y, alpha, Negligible(beta) ? 0 : beta, [=](auto load) { return Max(load(x), 0); });
}

void vec_threshold_gate(uint64_t n, const float* x, const float* g, float* y, float a, float threshold, float c,
                        float beta) {
  // Each element has a scale of its own, so Blend is called for one at a time. An x equal to the
  // threshold, or a NaN, gives 0.
  for (uint64_t i = 0; i < n; ++i) Blend(x[i] > threshold ? 1.0f : 0.0f, y + i, a * g[i] * c, beta);
}

void vec_prelu(bool shared, uint64_t width, int64_t rows, int64_t batches, const float* input, uint64_t input_stride,
               const float* slopes, uint64_t output_stride, float* output) {
  vec_prelu_axpby(shared, 0, width, rows, batches, input, input_stride, slopes, output_stride, output, 1, 0);
}

void vec_prelu_axpby(bool shared, int, uint64_t width, int64_t rows, int64_t batches, const float* input,
                     uint64_t input_stride, const float* slopes, uint64_t output_stride, float* output, float alpha,
                     float beta) {
  if (alpha == 1 && Negligible(beta)) beta = 0;
  for (int64_t batch = 0; batch < batches; ++batch)
    for (int64_t row = 0; row < rows; ++row) {
      // Rows lie width apart and batches a stride apart: with a width of 8 and a stride of 40, row
      // 2 of batch 1 starts at 56.
      const float* x = input + batch * input_stride + row * width;
      // Without sharing, each row has its own slope, and all batches use the same ones.
      const float slope = slopes[shared ? 0 : row];
      Blend(0, width, output + batch * output_stride + row * width, alpha, beta,
            [=](auto load) { return kernels::Leaky(load(x), slope); });
    }
}

float vec_sum(uint64_t n, const float* x) { return std::accumulate(x, x + n, 0.0f); }

float vec_sumsq(uint64_t n, const float* x) {
  return std::accumulate(x, x + n, 0.0f, [](float sum, float v) { return std::fma(v, v, sum); });
}

// fmax passes over a NaN, and an empty array gives -FLT_MAX. In vec_minmax an empty array thus
// ends with min above max.
float vec_max(uint64_t n, const float* x) {
  return std::accumulate(x, x + n, -FLT_MAX, [](float most, float v) { return std::fmax(most, v); });
}

void vec_minmax(uint64_t n, const float* x, float* min, float* max) {
  *min = std::accumulate(x, x + n, FLT_MAX, [](float least, float v) { return std::fmin(least, v); });
  *max = vec_max(n, x);
}

void vec_copy(uint64_t n, const float* src, float* dst) { vec_copy_bytes(n * sizeof(float), src, dst); }

void vec_copy_bytes(uint64_t n, const void* src, void* dst) {
  // memmove allows the two to overlap, and the test of n keeps null pointers away from it when
  // there is nothing to copy.
  if (n > 0 && src != dst) std::memmove(dst, src, n);
}

void vec_set(uint64_t n, float* y, float value) { std::fill_n(y, n, value); }
void vec_set_bytes(uint64_t n, uint8_t value, void* y) { std::fill_n(static_cast<uint8_t*>(y), n, value); }
void vec_fill_pattern2(uint64_t n, const uint32_t* pattern, uint32_t* y) { FillPattern(n, pattern, 2, y); }
void vec_fill_pattern3(uint64_t n, const uint32_t* pattern, uint32_t* y) { FillPattern(n, pattern, 3, y); }
void vec_fill_pattern4(uint64_t n, const uint32_t* pattern, uint32_t* y) { FillPattern(n, pattern, 4, y); }

void vec_random_uniform(uint64_t n, float* y) {
  // Seeded anew by each call, so the numbers cannot be repeated. A draw of 2^31 gives 0.5.
  std::mt19937 engine(std::random_device{}());
  // The largest draws would be rounded up to 1.
  std::generate_n(y, n, [&] { return std::min(static_cast<float>(engine()) * 0x1p-32f, 1 - 0x1p-24f); });
}

float32x4_t lane_tent_weight(int32x4_t positions, float32x4_t x) {
  // The peak lies half a unit past the position: position 3 weighs 0.75 at x = 3.75 and 0 from x =
  // 4.5 on.
  return Max(1.0f - vabsq_f32(vcvtq_f32_s32(positions) + 0.5f - x), 0);
}

float32x4_t lane_div_approx(float32x4_t a, float32x4_t b) {
  const float32x4_t estimate = vrecpeq_f32(b);
  // One Newton step refines the coarse estimate of 1 / b, which leaves the quotient less exact
  // than a true division.
  return a * (vrecpsq_f32(b, estimate) * estimate);
}

float scalar_soft_abs(float x) { return std::sqrt(SoftSquare(x)); }
float scalar_soft_sign(float x) { return static_cast<float>(x / std::sqrt(double{SoftSquare(x)})); }
float scalar_soft_tent(float x) { return std::max(1 - scalar_soft_abs(x), 0.0f); }
// Up to its sign this is the slope of scalar_soft_tent, which is flat once the soft size of x
// passes 1.
float scalar_soft_sign_clipped(float x) { return scalar_soft_abs(x) > 1 ? 0 : scalar_soft_sign(x); }

}  // namespace oplib
