/*
 * Checks the vector helpers against scalar formulas. Most are rows of one table, each pairing a
 * call with the formula for a single element, and one test runs every row over several lengths.
 * Reductions, scattered updates, fills and the lane functions have tests of their own with results
 * worked out by hand.
 */
#include "network/oplib/vec.h"

#include <cfloat>

#include "network/oplib/operands.h"

namespace oplib {
namespace {

using testing::ElementsAre;
using In = const float*;

// At namespace scope because a lambda in the table takes its address. The lambdas must capture
// nothing, or they would not convert to the function pointers below.
constexpr float kSlope = 0.3f;

// A row without a tolerance keeps 0, so the formulas use std::fma where the helper rounds only
// once. Rows that first set y to NAN show that y is not read when its factor is 0, or as small as
// 1e-31, since 0 * NAN would still be NAN.
const struct {
  const char* name;
  void (*run)(int n, In a, In b, float* y);
  float (*expected)(float a, float b, float y);
  double tolerance = 0;
} kHelpers[] = {
// clang-format off
#define HELPER(call, formula, ...)                                                               \
  {#call,                                                                                        \
   [](int n, In a, [[maybe_unused]] In b, float* y) { call; },                                   \
   [](float a, [[maybe_unused]] float b, [[maybe_unused]] float y) -> float { return formula; }, \
   __VA_ARGS__}
    HELPER(vec_add(n, a, b, y), a + b),
    HELPER(vec_sub(n, a, b, y), a - b),
    HELPER(vec_mul(n, a, b, y), a * b),
    HELPER(vec_div(n, a, b, y), a / b),
    HELPER(vec_add_scalar(n, a, y, 3), a + 3),
    HELPER(vec_scale(n, a, y, 3), a * 3),
    HELPER((vec_sqr(n, a, y), vec_sqrt(n, y, y)), std::abs(a), 1e-6),
    HELPER((vec_sqr(n, a, y), vec_powx(n, y, y, -0.75)), std::pow(std::abs(a), -1.5), 1e-6),
    HELPER(vec_powx(n, a, y, 3), a * a * a, 1e-6),
    HELPER(vec_exp(n, a, y), std::exp(a), 1e-6),
    HELPER(vec_scale_shift(n, a, y, 3, 5), std::fma(a, 3.0f, 5.0f)),
    HELPER(vec_axpy(n, a, y, 3), std::fma(a, 3.0f, y)),
    HELPER(vec_axpby(n, a, y, 3, 5), std::fma(y, 5.0f, 3 * a)),
    HELPER((vec_set(n, y, NAN), vec_axpby(n, a, y, 3, 0)), 3 * a),
    HELPER(vec_mul_add(n, a, b, y), std::fma(a, b, y)),
    HELPER(vec_mul_sub(n, a, b, y), std::fma(-a, b, y)),
    HELPER(vec_sigmoid(n, a, y, 3, 5), 3 / (1 + std::exp(-a)) + 5 * y, 1e-6),
    HELPER(vec_tanh(n, a, y, 3, 5), 3 * std::tanh(a) + 5 * y, 1e-6),
    HELPER((vec_set(n, y, NAN), vec_relu_axpby(n, a, y, 3, 1e-31)), a > 0 ? 3 * a : 0),
    HELPER(vec_threshold_gate(n, a, b, y, 2, 0.25, 4, 1), (a > 0.25 ? 8 * b : 0) + y),
    HELPER(vec_prelu(true, 1, n, 1, a, 0, &kSlope, 0, y), a > 0 ? a : kSlope * a),
    HELPER(vec_prelu_axpby(false, 0, 1, n, 1, a, 0, b, 0, y, 2, 1), 2 * (a > 0 ? a : b * a) + y),
    HELPER(vec_copy(n, a, y), a),
#undef HELPER
    // clang-format on
};

TEST(Vec, VectorsAndTailsFollowTheFormula) {
  // Length 0 does no work, 3 is all tail, 16 is whole vectors of four, and 39 has both. old is
  // filled like y, and keeps what the call overwrites.
  for (const auto& helper : kHelpers)
    for (int n : {0, 3, 16, 39}) {
      Tensor a({n, 1, 1, 1}, 1), b({n, 1, 1, 1}, 2), old({n, 1, 1, 1}, 3), y({n, 1, 1, 1}, 3);
      helper.run(n, a.data(), b.data(), y.data());
      EXPECT_TRUE(Holds(
          y, [&](int, int, int, int i) { return helper.expected(a[i], b[i], old[i]); }, helper.tolerance))
          << helper.name;
    }
}

TEST(Vec, ReducesNegativeValuesToo) {
  // With no positive value, a maximum that started from 0 would be wrong. Over no values it is
  // -FLT_MAX.
  const float values[] = {-3, -1, -2};
  float least, most;
  vec_minmax(3, values, &least, &most);
  EXPECT_THAT((std::array{least, most, vec_max(0, values), vec_sum(3, values), vec_sumsq(3, values)}),
              ElementsAre(-3, -1, -FLT_MAX, -6, 14));
}

TEST(Vec, ScattersSwapsAndFills) {
  const uint32_t index[] = {2, 0, 2};
  float x[] = {1, 2, 3}, y[] = {10, 20, 30};
  // Index 2 occurs twice and both updates must land: 30 + 2 * 1 + 2 * 3 = 38. The swap then gives
  // x half of y, 19 in the last place, and y five times the old x.
  vec_scatter_axpy(3, index, x, y, 2);
  vec_swap_scaled(3, x, y, 5, 0.5);
  EXPECT_THAT(x, ElementsAre(7, 10, 19));
  EXPECT_THAT(y, ElementsAre(5, 10, 15));
  uint32_t words[7];
  vec_fill_pattern3(7, index, words);
  EXPECT_THAT(words, ElementsAre(2, 0, 2, 2, 0, 2, 2));
  std::vector<float> random(1000);
  vec_random_uniform(1000, random.data());
  EXPECT_THAT(random, testing::Each(testing::AllOf(testing::Ge(0), testing::Lt(1))));
  // The sum of 1000 such values has a standard deviation of about 9, so chance will hardly break a
  // margin of 100.
  EXPECT_NEAR(vec_sum(1000, random.data()), 500, 100);
}

TEST(Vec, WeightsOfCells) {
  // The weight is 1 at the middle of cell 2, which is 2.5, and falls by the distance from there:
  // 3.25 gives 1 - 0.75 = 0.25, and 4 is too far and gives 0.
  const float32x4_t weights = lane_tent_weight(vdupq_n_s32(2), float32x4_t{2.5, 3.25, 4, 2});
  EXPECT_THAT((std::array<float, 4>{weights[0], weights[1], weights[2], weights[3]}), ElementsAre(1, 0.25, 0, 0.5));
  EXPECT_NEAR(lane_div_approx(vdupq_n_f32(2), vdupq_n_f32(3))[0], 2 / 3.0, 1e-4);
  EXPECT_FLOAT_EQ(scalar_soft_tent(0), 0.9999);
  EXPECT_FLOAT_EQ(scalar_soft_sign_clipped(-0.5), -1);
  EXPECT_EQ(scalar_soft_sign_clipped(1.5), 0);
}

}  // namespace
}  // namespace oplib
