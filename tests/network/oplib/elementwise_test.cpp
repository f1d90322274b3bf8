/*
 * Runs the elementwise forwards on generated or hand-picked values and compares the output with a
 * formula written out in the test. A table pairs each wrapped forward with its formula, so one
 * test body covers activations, logarithms, powers and scales, into a fresh output and in place.
 * Other tests cover extreme values, combining several inputs, blending into old output, and shape
 * or type checks. The TEST_P cases run once per thread count with the fixture's context.
 */
#include "network/oplib/elementwise.h"

#include "network/oplib/forward.h"

namespace oplib {
namespace {

constexpr Shape kShape = {7, 3, 3, 2};  // planes and whole end in a tail behind the vectors
// The slopes are powers of two, so multiplying by one is exact, and fused and separate
// multiply-adds round alike.
constexpr float kSlopes[] = {0.25, -0.5, 2}, kBiases[] = {1, 2, 3};

struct Call {
  const OpContext* context;
  const TensorDesc* desc;
  const float* src;
  float* dst;
};

template <UnaryForward forward>
OpStatus Unary(Call c) {
  return forward(c.context, c.desc, c.src, c.desc, c.dst);
}
template <uint32_t mode>
OpStatus Relu(Call c) {
  return relu_forward(c.context, mode, c.desc, c.src, nullptr, kSlopes, c.desc, c.dst);
}
template <const float* slope>
OpStatus Relu6(Call c) {
  return relu6_forward(c.context, c.desc, c.src, nullptr, slope, c.desc, c.dst);
}
template <bool has_bias>
OpStatus Scale(Call c) {
  // 2 and 21 are kShape's batches and the 7 * 3 elements of a plane; only the channel count
  // follows the descriptor, and it alone becomes 0 in the empty run.
  return scale_forward(c.context, 2, c.desc->channels(), 21, has_bias, c.desc, c.src, kSlopes,
                       has_bias ? kBiases : nullptr, c.dst);
}
OpStatus Scales(Call c) { return scales_forward(c.context, &kSlopes[0], c.desc, c.src, &kBiases[2], c.desc, c.dst); }
OpStatus Exp(Call c) {
  const ExpDesc desc = {.scale = 0.5, .shift = 1};
  return exp_forward(c.context, &desc, c.desc, c.src, c.desc, c.dst);
}
template <int base>
OpStatus Log(Call c) {
  // The shift of 17 keeps 2 * x + 17 positive for each x above -8.5; base -1 selects the natural
  // logarithm.
  const LogDesc desc = {.base = base, .scale = 2, .shift = 17};
  return log_forward(c.context, &desc, c.desc, c.src, c.desc, c.dst);
}
template <int power>
OpStatus Power(Call c) {
  const PowerDesc desc = {.power = power, .scale = 2, .shift = 17};
  return power_forward(c.context, &desc, &kOne, c.desc, c.src, &kZero, c.desc, c.dst);
}

const struct {
  const char* name;
  OpStatus (*run)(Call);
  OpStatus for_halves;
  double (*expected)(double x, int channel);
  double tolerance = 0;
} kFunctions[] = {
    {"ReLU", Relu<kReluPlain>, kNotImplemented, [](double x, int) { return x > 0 ? x : 0; }},
    {"leaky", Relu<kReluLeaky>, kNotImplemented, [](double x, int) { return x > 0 ? x : x / 4; }},
    {"PReLU", Relu<kReluPerChannel>, kNotImplemented, [](double x, int c) { return x > 0 ? x : x * kSlopes[c]; }},
    {"ReLU6", Relu6<nullptr>, kNotSupported, [](double x, int) { return std::clamp(x, 0.0, 6.0); }},
    {"leaky ReLU6", Relu6<kSlopes>, kNotSupported, [](double x, int) { return x > 0 ? std::min(x, 6.0) : x / 4; }},
    {"Abs", Unary<abs_forward>, kInvalidArguments, [](double x, int) { return std::abs(x); }},
    {"Clip", Unary<clip_forward>, kNotSupported, [](double x, int) { return std::clamp(x, 0.0, 1.0); }},
    {"Sigmoid", Unary<sigmoid_forward>, kNotImplemented, [](double x, int) { return 1 / (1 + std::exp(-x)); }},
    {"TanH", Unary<tanh_forward>, kNotSupported, [](double x, int) { return std::tanh(x); }},
    {"HSwish", Unary<hswish_forward>, kInvalidArguments,
     [](double x, int) { return x * std::clamp(x + 3, 0., 6.) / 6; }, 1e-6},
    {"EXP", Exp, kNotSupported, [](double x, int) { return std::exp(x / 2 + 1); }, 1e-6},
    {"Log", Log<-1>, kNotImplemented, [](double x, int) { return std::log(2 * x + 17); }, 1e-6},
    {"Log 10", Log<10>, kNotImplemented, [](double x, int) { return std::log10(2 * x + 17); }, 1e-6},
    {"Power 1", Power<1>, kNotSupported, [](double x, int) { return 2 * x + 17; }},
    {"Power -2", Power<-2>, kNotSupported, [](double x, int) { return std::pow(2 * x + 17, -2); }, 1e-6},
    {"Scale", Scale<false>, kInvalidArguments, [](double x, int c) { return x * kSlopes[c]; }},
    {"Scale with bias", Scale<true>, kInvalidArguments, [](double x, int c) { return x * kSlopes[c] + kBiases[c]; }},
    {"Scales", Scales, kNotSupported, [](double x, int) { return x / 4 + 3; }},
};

class Elementwise : public WithThreads {};
INSTANTIATE_TEST_SUITE_P(Threads, Elementwise, kThreadCounts);

TEST_P(Elementwise, FunctionsFollowTheirFormulaAlsoInPlace) {
  Tensor in(kShape, 1);
  // Stretches the inputs, since a clamp at 6, or at -3 and 3, shows only on values beyond it.
  for (float& x : in.values()) x *= 8;
  for (const auto& function : kFunctions) {
    SCOPED_TRACE(function.name);
    Tensor out(kShape), same(kShape);
    // Null data with a half-precision type: the status has to come from the descriptor, before an
    // element is read.
    EXPECT_EQ(function.run({context, Described(kShape, kFloat16), nullptr, nullptr}), function.for_halves);
    // No channels means no elements, which counts as success even with null data.
    EXPECT_FORWARD(function.run({context, Described({7, 3, 0, 2}), nullptr, nullptr}));
    EXPECT_FORWARD(function.run({context, &in.desc, in.data(), out.data()}));
    EXPECT_TRUE(Holds(
        out, [&](int n, int c, int y, int x) { return function.expected(in.at(n, c, y, x), c); }, function.tolerance));
    // With one buffer as source and destination the result must have the very bits of the run
    // above, even where the formula has a tolerance, so no element may be read after it is
    // overwritten.
    std::ranges::copy(in.values(), same.data());
    function.run({context, &in.desc, same.data(), same.data()});
    EXPECT_TRUE(same.SameBits(out));
  }
}

// e^-80 is about 1.8e-35, still a normal float, so -80 must not end at 0 as -1000 does. The
// infinities reach exactly 0 and 1, and NaN stays NaN.
TEST_P(Elementwise, SigmoidHoldsAtTheEnds) {
  Tensor values({7, 1, 1, 1}, {-INFINITY, -1000, -80, 1000, INFINITY, 0, NAN});
  sigmoid_forward(context, &values.desc, values.data(), &values.desc, values.data());
  EXPECT_THAT(values.vector(),
              testing::ElementsAre(0, 0, testing::FloatEq(1.8048514e-35), 1, 1, 0.5, testing::IsNan()));
}

// Near zero tanh(x) is about x - x^3 / 3: 0.001 loses 3.3e-10 and gives 0.00099999967, while 1e-30
// must come back unchanged. Computing e^x - e^-x in float would give 0 there, as both terms round
// to 1.
TEST(TanH, HoldsAtTheEndsAndNearZero) {
  Tensor values({7, 1, 1, 1}, {-INFINITY, 1000, 1e-30, -2e-5, 0.001, 0, NAN});
  tanh_forward(nullptr, &values.desc, values.data(), &values.desc, values.data());
  EXPECT_THAT(values.vector(),
              testing::ElementsAre(-1, 1, 1e-30f, -2e-5f, testing::FloatEq(0.00099999967), 0, testing::IsNan()));
}

TEST_P(Elementwise, InputsAreCombined) {
  Tensor a(kShape, 1), b(kShape, 2), c(kShape, 3), old(kShape, 4);
  const float* inputs[] = {a.data(), b.data(), c.data()};
  for (uint32_t mode : {kEltwiseMax, kEltwiseSum, kEltwiseProduct})
    for (int count : {2, 3})
      for (const float beta : {0.0f, 0.5f}) {
        const float alpha = 1 + 2 * beta;
        // Has the same seed as old, which keeps the values that beta blends in once out is
        // overwritten.
        Tensor out(kShape, 4);
        EXPECT_FORWARD(eltwise_forward(context, mode, count, kSlopes, &alpha, &a.desc, inputs, &beta, &out.desc,
                                       out.data(), nullptr));
        for (size_t i = 0; i < out.size(); ++i) {
          // Neutral starts for maximum, sum and product, picked by mode, so the constants must
          // index them in that order. The -1 serves the maximum as long as no input is below it.
          float results[] = {-1, 0, 1};
          for (int k = 0; k < count; ++k) {
            results[kEltwiseMax] = std::max(results[kEltwiseMax], inputs[k][i]);
            results[kEltwiseSum] += kSlopes[k] * inputs[k][i];
            results[kEltwiseProduct] *= inputs[k][i];
          }
          ASSERT_EQ(out[i], alpha * results[mode] + beta * old[i]) << mode << " " << count << " " << i;
        }
      }
}

TEST_P(Elementwise, EltwiseStatusesAndSizesDependOnTheThreads) {
  const auto status = [&](uint32_t mode, uint32_t type) {
    return eltwise_forward(context, mode, 0, nullptr, &kOne, Described(kShape, type), nullptr, &kZero, nullptr, nullptr,
                           nullptr);
  };
  EXPECT_EQ(status(3, kUint8), kNotImplemented);
  EXPECT_EQ(status(kEltwiseSum, kUint8), kNotSupported);
  EXPECT_EQ(status(kEltwiseSum, kFloat16), threads == 1 ? kNotSupported : kNotImplemented);
  const Described desc(kShape);
  // 504 bytes are one float for each of the 7 * 3 * 3 * 2 elements. Three threads add 240 bytes,
  // which the sum needs too, although it takes nothing on one thread.
  EXPECT_EQ(Size(eltwise_get_workspace_size, context, kEltwiseMax, 2, desc, desc), threads == 1 ? 504 : 744);
  EXPECT_EQ(Size(eltwise_get_workspace_size, context, kEltwiseSum, 2, desc, desc), threads == 1 ? 0 : 240);
}

TEST(Power, BlendsIntoItsOutput) {
  Tensor in({2, 1, 1, 1}, {1, 3}), out({2, 1, 1, 1}, {10, 20});
  const PowerDesc desc = {.power = 1, .scale = 2, .shift = 1};
  const float alpha = 2, beta = 0.5;
  // The first element is 2 * (2 * 1 + 1) + 0.5 * 10 = 11, the second 2 * (2 * 3 + 1) + 0.5 * 20 =
  // 24.
  EXPECT_FORWARD(power_forward(nullptr, &desc, &alpha, &in.desc, in.data(), &beta, &out.desc, out.data()));
  EXPECT_THAT(out.vector(), testing::ElementsAre(11, 24));
}

// a holds 3 * 2 values, one per channel and batch, and each multiplies a whole plane of 21
// elements before y is added with a single rounding.
TEST(Axpy, EachPlaneHasItsFactor) {
  Tensor a({1, 1, 3, 2}, 1), x(kShape, 2), y(kShape, 3), out(kShape);
  EXPECT_FORWARD(axpy_forward(nullptr, &a.desc, a.data(), &x.desc, x.data(), &y.desc, y.data(), &out.desc, out.data()));
  EXPECT_TRUE(Holds(
      out, [&](int n, int c, int r, int i) { return std::fma(a.at(n, c, 0, 0), x.at(n, c, r, i), y.at(n, c, r, i)); }));
}

TEST(MovingAvg, StartsWithACopyAndThenDecays) {
  const MovingAvgDesc desc = {.decay = 0.9};
  Tensor first({23, 1, 1, 1}, 1), second({23, 1, 1, 1}, 2), out({23, 1, 1, 1});
  EXPECT_FORWARD(movingavg_forward(nullptr, &first.desc, first.data(), &desc, true, &out.desc, out.data()));
  EXPECT_FORWARD(movingavg_forward(nullptr, &first.desc, second.data(), &desc, false, &out.desc, out.data()));
  // The first 20 elements, whole groups of four, round the new value's product before the fused
  // addition; the last 3 round the old value's product instead. The last bit can depend on it.
  EXPECT_TRUE(Holds(out, [&](int, int, int, int i) {
    return i < 20 ? std::fma(0.9f, first[i], (1 - 0.9f) * second[i]) : std::fma(1 - 0.9f, second[i], 0.9f * first[i]);
  }));
}

TEST(ElementwiseChecks, CompareShapesAndTypes) {
  // turned has the same 126 elements as kShape, so a check must compare the dimensions and not
  // just the size.
  const Described desc(kShape), turned({3, 7, 3, 2}), bytes(kShape, kUint8);
  const PowerDesc power;
  EXPECT_EQ(power_check(&power, desc, desc), kSuccess);
  EXPECT_EQ(power_check(&power, desc, turned), kInvalidArguments);
  EXPECT_EQ(power_check(nullptr, desc, desc), kInvalidArguments);
  EXPECT_EQ(abs_check(bytes, bytes), kSuccess);
  EXPECT_EQ(clip_check(bytes, bytes), kInvalidArguments);
  EXPECT_EQ(prelu_check(bytes, bytes, bytes), kSuccess);
  EXPECT_EQ(prelu_check(desc, desc, turned), kMismatchedDimensions);
  EXPECT_EQ(prelu_check(desc, bytes, desc), kInvalidArguments);
}

}  // namespace
}  // namespace oplib
