/*
 * Checks the operators that divide by, or add up, statistics of their input against slow reference
 * formulas. SumOf walks a whole tensor and adds a term over the elements that a predicate picks,
 * and most expected values are built from it by choosing an image, a pixel, a channel or a window.
 * Holds then compares the operator's output with such a formula, element by element. Several
 * operators run in place on a second tensor filled like the input, so that the formula can still
 * read the untouched input. The last test covers refused settings, types and axes.
 */
#include "network/oplib/statistics.h"

#include "network/oplib/forward.h"

namespace oplib {
namespace {

using testing::ElementsAre, testing::FloatNear;

// Width, height, channels, images. That makes 120 floats or 480 bytes, with 30 values of each
// channel in the whole batch. The four sizes differ, so swapped axes would show.
constexpr Shape kShape = {5, 3, 4, 2};

// The sum of term(value) over the elements at which chosen(n, c, y, x) holds.
template <class Term, class Chosen>
double SumOf(Tensor& tensor, Term term, Chosen chosen) {
  // Adding up in double keeps the rounding of the reference well below the tolerances, which are
  // meant for the float code under test.
  double sum = 0;
  ForElements(tensor.desc, [&](auto... at) { sum += chosen(at...) ? term(tensor.at(at...)) : 0; });
  return sum;
}

double Itself(double x) { return x; }
double Square(double x) { return x * x; }

// (x - mean) / sqrt(variance + 0.01), with the statistics of the channel in the whole batch.
double Standardised(Tensor& in, int channel, double x) {
  // Picks the channel in both images, hence the divisor 5 * 3 * 2 = 30. The variance is the mean
  // of the squares less the square of the mean.
  const auto own = [&](int, int c, int, int) { return c == channel; };
  const double mean = SumOf(in, Itself, own) / 30;
  return (x - mean) / std::sqrt(SumOf(in, Square, own) / 30 - mean * mean + 0.01);
}

// Each TEST_P of this suite runs once for every entry of kThreadCounts, with context and threads
// taken from the base fixture.
class Statistics : public WithThreads {};
INSTANTIATE_TEST_SUITE_P(Threads, Statistics, kThreadCounts);

TEST_P(Statistics, SoftmaxSharesEachGroup) {
  // old is filled the same way as out below, so it still has the previous output that beta scales
  // after out has been overwritten.
  Tensor in(kShape, 1), old(kShape, 2);
  for (uint32_t mode : {kSoftmaxPerImage, kSoftmaxPerPixel})
    for (uint32_t algorithm : {kSoftmaxPlain, kSoftmaxShifted})
      for (const float beta : {0.0f, 0.5f}) {
        // Gives alpha 1 with beta 0, and alpha 2 with beta 0.5, so the second round notices if
        // either factor is dropped.
        const float alpha = 1 + 2 * beta;
        Tensor out(kShape, 2);
        const int64_t size = Size(softmax_get_workspace_size, context, algorithm, mode, &in.desc, &out.desc);
        EXPECT_EQ(size, threads == 1 ? 480 : 672);
        Workspace workspace(size);
        EXPECT_FORWARD(softmax_forward(context, algorithm, mode, &alpha, &in.desc, in.data(), &beta, &out.desc,
                                       out.data(), workspace.data()));
        const auto expected = [&](int n, int c, int y, int x) {
          // Per image, the shares of all 60 values of image n add up to one; per pixel, those of
          // the four channels at one place do.
          const auto group = [&](int m, int, int v, int u) {
            return m == n && (mode == kSoftmaxPerImage || (v == y && u == x));
          };
          return alpha * std::exp(in.at(n, c, y, x)) / SumOf(in, expf, group) + beta * old.at(n, c, y, x);
        };
        EXPECT_TRUE(Holds(out, expected, 2e-7)) << mode << " " << algorithm << " " << beta;
      }
}

TEST_P(Statistics, OnlyTheShiftedSoftmaxTakesLargeValues) {
  // The shares of two values of one pixel: the largest, and in the next channel one less. All others lie 200 below.
  const auto run = [&](uint32_t algorithm, uint32_t mode, float largest, size_t place) {
    Tensor values({5, 1, 3, 1});
    // A channel has five values here, so five further on is the same pixel in the next channel,
    // and the remainder leads from the last channel back to the first. Both values thus share a
    // group in either mode.
    const size_t next = (place + 5) % values.size();
    values.Fill([&](size_t i) { return largest - (i == place ? 0 : i == next ? 1 : 200); });
    Workspace workspace(values.desc.byte_size);
    softmax_forward(context, algorithm, mode, &kOne, &values.desc, values.data(), &kZero, &values.desc, values.data(),
                    workspace.data());
    return std::array{values[place], values[next]};
  };
  // In float, exp(100) overflows and exp(-300) becomes 0, so neither can be divided directly.
  // Taking the largest value off first leaves exp(0) and exp(-1), while the others, at exp(-200),
  // vanish.
  for (float largest : {100, -300})
    for (uint32_t mode : {kSoftmaxPerImage, kSoftmaxPerPixel})
      for (size_t place = 0; place < 15; ++place)
        EXPECT_THAT(run(kSoftmaxShifted, mode, largest, place),
                    ElementsAre(FloatNear(0.7310586, 1e-6), FloatNear(0.2689414, 1e-6)))  // e and 1 over e + 1
            << "mode " << mode << ", " << largest << " at " << place;
  // Without the shift the overflow shows: both shares come out as 0 instead of 0.73 and 0.27.
  EXPECT_THAT(run(kSoftmaxPlain, kSoftmaxPerPixel, 100, 0), ElementsAre(0, 0));
}

TEST_P(Statistics, BNTakesStoredStatisticsOrThoseOfTheBatch) {
  Tensor in(kShape, 1), scale({4, 1, 1, 1}, 2), shift({4, 1, 1, 1}, 3);
  // Four means, then four variances. With the 0.01 added, the variances are 1, 4, 9 and 16, so
  // channel c has the deviation c + 1, and (x - (c + 1)) / (c + 1) is the x / (c + 1) - 1 expected
  // below.
  Tensor stored({8, 1, 1, 1}, {1, 2, 3, 4, 0.99, 3.99, 8.99, 15.99});
  // The batch's own statistics come first, so the second round also shows that the first left the
  // stored ones alone.
  for (bool moving_average : {false, true}) {
    BNDesc desc;
    bn_set_param(&desc, moving_average, false, 0.01, 0.5);
    Tensor out(kShape, 1);
    uint64_t statistics_size, size;
    EXPECT_EQ(bn_check(&desc, &in.desc, &scale.desc, &shift.desc, &out.desc), kSuccess);
    // Eight values do not fit the four channels of the input.
    EXPECT_EQ(bn_check(&desc, &in.desc, &scale.desc, &stored.desc, &out.desc), kInvalidArguments);
    bn_get_workspace_size(context, &desc, &in.desc, &scale.desc, &shift.desc, &out.desc, &statistics_size, &size);
    EXPECT_THAT((std::array{statistics_size, size}), ElementsAre(32, threads == 1 ? 32 : 320));
    Workspace workspace(size);
    EXPECT_FORWARD(bn_forward(context, &desc, &out.desc, out.data(), &scale.desc, scale.data(), &shift.desc,
                              shift.data(), &out.desc, out.data(), stored.data(), workspace.data()));
    const auto expected = [&](int n, int c, int y, int x) {
      const double value = in.at(n, c, y, x);
      return scale[c] * (moving_average ? value / (c + 1) - 1 : Standardised(in, c, value)) + shift[c];
    };
    EXPECT_TRUE(Holds(out, expected, 1e-6));
  }
}

TEST(BatchNorm, DividesStoredSumsByTheirWeightOrMovesItOn) {
  const OpContext context;
  Tensor in(kShape, 1), out(kShape);
  // Sums of weight 2: halved, they are the means 1 to 4 and the variances 0.99 to 15.99, as in the
  // test above.
  const float means[] = {2, 4, 6, 8}, variances[] = {1.98, 7.98, 17.98, 31.98};
  float factor = 2;
  BatchNormDesc desc;
  const auto run = [&](bool use_global_stats) {
    batchnorm_set_param(&desc, use_global_stats, 0.01, 0.75);
    return batchnorm_forward(&context, &desc, &kOne, &in.desc, in.data(), nullptr, means, nullptr, variances, nullptr,
                             &factor, &kZero, &out.desc, out.data(), nullptr);
  };
  EXPECT_FORWARD(run(true));
  EXPECT_TRUE(Holds(
      out, [&](int n, int c, int y, int x) { return in.at(n, c, y, x) / (c + 1) - 1; }, 1e-6));
  EXPECT_FORWARD(run(false));
  EXPECT_TRUE(Holds(
      out, [&](int n, int c, int y, int x) { return Standardised(in, c, in.at(n, c, y, x)); }, 1e-6));
  // The run on batch statistics moved the weight on: 0.75 * 2 + 1 = 2.5. The run on stored ones
  // before it had to leave the weight at 2 for this to come out.
  EXPECT_EQ(factor, 2.5);
  // A weight of 0 must not lead to a division by zero. Mean and variance then count as 0, which
  // leaves x / sqrt(0.01) = 10 * x.
  factor = 0;
  EXPECT_FORWARD(run(true));
  EXPECT_TRUE(Holds(
      out, [&](auto... at) { return 10 * in.at(at...); }, 1e-6));

  TensorDesc list, single;
  tensor_desc_set_1d(kFloat32, 4, &list);
  tensor_desc_set_1d(kFloat32, 1, &single);
  EXPECT_EQ(batchnorm_check(&desc, &in.desc, &list, &list, &single, &out.desc), kSuccess);
  // The weight is a single number, so a list of four is refused in its place.
  EXPECT_EQ(batchnorm_check(&desc, &in.desc, &list, &list, &list, &out.desc), kInvalidArguments);
  EXPECT_EQ(
      Size(batchnorm_get_workspace_size, &context, &desc, Described({2, 2, 3, 1}), &list, &list, &single, &out.desc),
      180);
}

TEST_P(Statistics, LRNDividesByTheEnergyAround) {
  Tensor in(kShape, 1);
  for (uint32_t region : {kLRNAcrossChannels, kLRNWithinChannel})
    for (int side : {1, 3, 4, 9}) {
      const float beta = side == 3 ? 0.75 : 0.5;
      const bool across = region == kLRNAcrossChannels;
      // An even side reaches one further forward than back: side 4 covers the distances -1 to 2,
      // side 3 covers -1 to 1.
      const auto near = [&](int distance) { return distance >= -((side - 1) / 2) && distance <= side / 2; };
      LRNDesc desc;
      lrn_set_param(&desc, region, side, 0.7, beta, 2);
      Tensor out(kShape, 1);
      uint64_t size, size2;
      lrn_get_workspace_size(context, &desc, &in.desc, &out.desc, &size, &size2);
      EXPECT_THAT((std::array{size, size2}), ElementsAre(across ? 480 : 3360, across ? 660 + 60 * side : 0));
      Workspace workspace(size), workspace2(size2);
      EXPECT_FORWARD(lrn_forward(context, &desc, &kOne, &out.desc, out.data(), &kZero, &out.desc, out.data(),
                                 workspace.data(), workspace2.data()));
      // Only the sum across channels starts from the 2 given to lrn_set_param; within a channel it
      // starts from 1. The energy takes in only elements that exist, but side and area also count
      // places in the padding. With side 4 the area is 16, but 3 * 4 = 12 in the last row or
      // column and 9 in the corner.
      const auto expected = [&](int n, int c, int y, int x) {
        const double energy = SumOf(in, Square, [&](int m, int d, int v, int u) {
          return m == n && (across ? v == y && u == x && near(d - c) : d == c && near(v - y) && near(u - x));
        });
        // The last window of an even side reaches beyond the padding, and is that much smaller.
        const double area = (side - (side % 2 == 0 && y == 2)) * (side - (side % 2 == 0 && x == 4));
        return in.at(n, c, y, x) * std::pow(across ? 2 + 0.7 * energy / side : 1 + 0.7 * energy / area, -beta);
      };
      EXPECT_TRUE(Holds(out, expected, 1e-6)) << region << " " << side;
    }
}

TEST(Normalize, ScalesPixelsOrImages) {
  Tensor in(kShape, 1), out(kShape), zeros({3, 1, 1, 1}, {0, 0, 0});
  NormalizeDesc desc = {.coeff = 20};
  EXPECT_FORWARD(normalize_forward(nullptr, &desc, &in.desc, in.data(), &out.desc, out.data()));
  const auto of_image = [&](int n, int c, int y, int x) {
    return 20 * in.at(n, c, y, x) / std::sqrt(SumOf(in, Square, [&](int m, int, int, int) { return m == n; }));
  };
  EXPECT_TRUE(Holds(out, of_image, 1e-6));
  // An image of zeros has the norm 0, and must stay zero rather than turn into NaN by 0 / 0.
  normalize_forward(nullptr, &desc, &zeros.desc, zeros.data(), &zeros.desc, zeros.data());
  EXPECT_THAT(zeros.vector(), testing::Each(0));

  desc.mode = kNormalizeL1;
  EXPECT_FORWARD(normalize_forward(nullptr, &desc, &in.desc, in.data(), &out.desc, out.data()));
  // In this mode the coefficient of 20, still set in desc, has no effect.
  const auto of_pixel = [&](int n, int c, int y, int x) {
    return in.at(n, c, y, x) / SumOf(in, fabsf, [&](int m, int, int v, int u) { return m == n && v == y && u == x; });
  };
  EXPECT_TRUE(Holds(out, of_pixel, 1e-6));
}

TEST(GetSum, AddsEachRow) {
  Tensor in({5, 2, 1, 1}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}), out({1, 2, 1, 1});
  EXPECT_FORWARD(getsum_forward(nullptr, &kOne, &in.desc, in.data(), &kZero, &out.desc, out.data()));
  EXPECT_THAT(out.vector(), ElementsAre(15, 40));
}

TEST(StatisticsChecks, RefuseWhatCannotBeComputed) {
  const Described desc(kShape), halves(kShape, kFloat16);
  const LRNDesc no_size;
  const NormalizeDesc no_mode = {.mode = 3};
  EXPECT_EQ(lrn_check(&no_size, desc, desc), kInvalidArguments);
  EXPECT_EQ(normalize_forward(nullptr, &no_mode, halves, nullptr, halves, nullptr), kNotSupported);
  EXPECT_EQ(softmax_check(1, 1, halves, halves), kSuccess);
  EXPECT_EQ(softmax_check(1, 2, desc, desc), kInvalidArguments);
  // The mode is looked at before the type: an unknown mode gives kNotSupported even for half
  // floats, while a known one gets as far as kNotImplemented. The check two lines up accepts half
  // floats all the same.
  EXPECT_EQ(softmax_forward(nullptr, 1, 2, &kOne, halves, nullptr, &kZero, halves, nullptr, nullptr), kNotSupported);
  EXPECT_EQ(softmax_forward(nullptr, 1, 1, &kOne, halves, nullptr, &kZero, halves, nullptr, nullptr), kNotImplemented);
  // Axes count from the width, so axis 2 is the channels, and 4 is already past the last one.
  EXPECT_EQ(Infer(reduce_infer_shape, 2, desc), (Shape{5, 3, 1, 2}));
  EXPECT_EQ(Infer(reduce_infer_shape, 4, desc), kRefused);
  EXPECT_EQ(Infer(reduce_infer_shape, 2, halves), kRefused);
}

}  // namespace
}  // namespace oplib
