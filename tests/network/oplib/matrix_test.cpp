/*
 * Compares the matrix operators with plain loops over their definitions: fully connected layers,
 * deconvolution, matrix products and convolution with a filter per pixel. Most tests follow one
 * order: infer the output shape or run the check, ask for the workspace size, allocate it, and
 * only then run the forward, which may not allocate. Where rounding order matters the expected
 * value uses float fused additions, elsewhere double sums with a tolerance. Wrong shapes, modes
 * and parameters must come back as a status.
 */
#include "network/oplib/matrix.h"

#include "network/fmath/fmath.h"
#include "network/kernels/core_type.h"
#include "network/oplib/forward.h"

namespace oplib {
namespace {

// Two-dimensional, as the fully connected operator wants it.
struct Rows : Tensor {
  Rows(int64_t width, int64_t rows, uint32_t seed) : Tensor({width, rows, 1, 1}, seed) {
    tensor_desc_set_2d(kFloat32, width, rows, &desc);
  }
};

class Matrix : public WithThreads {};
INSTANTIATE_TEST_SUITE_P(Threads, Matrix, kThreadCounts);

TEST_P(Matrix, FullyConnectedSumsInOrderOnEveryCore) {
  // {1, 1} runs without a bias, and {0, 3} has sums without terms, which leaves alpha * bias as
  // the output.
  constexpr std::pair<int, int> kSizes[] = {{1, 1}, {5, 70}, {8, 252}, {13, 129}, {0, 3}};
  const float alpha = 2;
  for (const auto form : {kernels::kOutOfOrder, kernels::kCortexA53})
    for (const auto& sizes : kSizes) {
      const int inputs = sizes.first, outputs = sizes.second;
      // The calls below don't take the form, so it is set before the sizes are asked and the
      // weights packed; otherwise the steps of one round could run under different forms.
      kernels::SetCoreForm(form);
      Rows in(inputs, 2, 1), weights(inputs, outputs, 2), bias(outputs, 1, 3), out(outputs, 2, 4);
      EXPECT_EQ(fc_check_forward(&in.desc, &weights.desc, &out.desc), kSuccess);
      Workspace packed(Size(fc_get_packed_weight_size, context, &weights.desc));
      Workspace workspace(Size(fc_get_workspace_size, context, &in.desc, &weights.desc, &out.desc));
      fc_prepack_weights(context, &weights.desc, weights.data(), packed.data());
      EXPECT_FORWARD(fc_forward(context, &alpha, &in.desc, in.data(), &weights.desc, nullptr, packed.data(),
                                outputs > 1 ? bias.data() : nullptr, &kOne, &out.desc, out.data(), workspace.data()));
      EXPECT_TRUE(Holds(out,
                        [&](int, int, int row, int o) {
                          // Each term is fused onto the sum in input order, since another order
                          // can round differently. alpha multiplies only the bias, and out's
                          // former content leaves no trace.
                          float sum = 0;
                          for (int k = 0; k < inputs; ++k)
                            sum = std::fma(weights[o * inputs + k], in[row * inputs + k], sum);
                          return outputs > 1 ? sum + alpha * bias[o] : sum;
                        }))
          << inputs << " to " << outputs;
    }
}

TEST_P(Matrix, FullyConnectedReportsItsSizes) {
  Rows in(5, 1, 1), weights(5, 70, 2), out(70, 1, 3);
  // 2304 bytes are 576 floats against 5 * 70 = 350 weights, so a buffer of the weights' own size
  // would be too small.
  EXPECT_EQ(Size(fc_get_packed_weight_size, context, &weights.desc), 2304);
  EXPECT_EQ(Size(fc_get_workspace_size, context, &in.desc, &weights.desc, &out.desc), threads == 1 ? 320 : 488);
  EXPECT_EQ(fc_packed_weight_bytes(-1, 1 << 30), kSizeLimit);
  EXPECT_EQ(fc_check_forward(&out.desc, &weights.desc, &out.desc), kInvalidArguments);
}

TEST_P(Matrix, DeconvolutionSpreadsEveryPixel) {
  const struct {
    int filter_h, filter_w, pad_h, pad_w, stride_h, stride_w, out_pad;
  } kCases[] = {{3, 3, 1, 1, 1, 1, 0}, {2, 2, 0, 0, 2, 2, 0}, {4, 3, 1, 2, 2, 2, 1}, {1, 2, 0, 5, 2, 3, 2}};
  Tensor in({9, 3, 3, 2}, 1), bias({4, 1, 1, 1}, 2);
  for (const auto& g : kCases) {
    ConvolutionDesc desc;
    convolution_set_param_2d(&desc, g.pad_h, g.pad_w, g.stride_h, g.stride_w, 1, kUndilated);
    Tensor filter({g.filter_w, g.filter_h, 4, 3}, 3);
    Tensor out(Infer(deconvolution_infer_shape, &desc, &in.desc, &filter.desc, g.out_pad, g.out_pad));
    // Written by the size query and passed on to the forward, so size() has to run before run().
    uint32_t algorithm;
    const auto size = [&] {
      return Size(deconvolution_get_workspace_size, context, &in.desc, &filter.desc, &out.desc, &desc, -1, &algorithm);
    };
    // Each filter tap of each of the 4 output channels is a row, multiplied with the 9 * 3 = 27
    // pixels of a plane. The size counts rows * 3 floats, as many as the filter has, and rows * 27
    // for the product: a 3 by 3 filter has 36 rows, hence 4 * 36 * 30 = 4320 bytes. Each thread's
    // scratch comes on top.
    const int64_t rows = 4 * g.filter_h * g.filter_w, several = threads > 1;
    const int64_t scratch = QMT::fmath::armGemmNNGetSize<float>(1, rows / threads + several, 27, 3, 3, 27, 27);
    EXPECT_EQ(size(), 4 * rows * (3 + 27) + threads * (scratch + 96 * several));
    Workspace workspace(size());
    const auto run = [&] {
      return deconvolution_forward(context, &kOne, &in.desc, in.data(), &filter.desc, filter.data(), &bias.desc,
                                   g.out_pad ? bias.data() : nullptr, &desc, 1, algorithm, workspace.data(), &kZero,
                                   &out.desc, out.data());
    };
    EXPECT_FORWARD(run());
    // Input pixel (v, u) reaches output (y, x) through one filter tap, found by undoing stride and
    // padding; OrZero drops taps outside the filter. With stride 2, filter width 2 and no padding,
    // x = 5 is reached from u = 2 by tap 1.
    const auto expected = [&](int n, int c, int y, int x) {
      double sum = g.out_pad ? bias[c] : 0;
      ForElements(in.desc, [&](int m, int d, int v, int u) {
        if (m == n)
          sum += in.at(n, d, v, u) * filter.OrZero(d, c, y + g.pad_h - v * g.stride_h, x + g.pad_w - u * g.stride_w);
      });
      return sum;
    };
    EXPECT_TRUE(Holds(out, expected, 1e-6)) << &g - kCases;

    (g.out_pad ? desc.groups : desc.dilation[1]) = 3;
    // With three groups or a dilation of 3, the size query and the forward must refuse alike; both
    // lambdas see the changed desc by reference.
    EXPECT_EQ(size(), -kNotSupported);
    EXPECT_EQ(run(), kNotSupported);
  }
}

TEST(MatMul, TransposesAndRepeatsItsOperands) {
  constexpr std::pair<int, int> kBatches[] = {{2, 2}, {1, 3}, {3, 1}};
  const OpContext context;
  for (uint32_t mode = kMatMulNN; mode <= kMatMulTT; ++mode)
    for (const auto& batches : kBatches) {
      // Relies on the modes being numbered NN, NT, TN, TT from an odd number. A turned operand is
      // stored with its sides exchanged, so the product stays 5 by 7 times 7 by 9.
      const bool turn_a = mode >= kMatMulTN, turn_b = mode % 2 == 0;
      Tensor a({1, turn_a ? 5 : 7, turn_a ? 7 : 5, batches.first}, 1),
          b({1, turn_b ? 7 : 9, turn_b ? 9 : 7, batches.second}, 2);
      Tensor out(Infer(matmul_infer_shape, mode, &a.desc, &b.desc));
      EXPECT_EQ(ShapeOf(&out.desc), (Shape{1, 9, 5, std::max(batches.first, batches.second)}));
      EXPECT_EQ(matmul_check(mode, &a.desc, &b.desc, &out.desc), kSuccess);
      Workspace workspace(Size(matmul_get_workspace_size, &context, mode, &a.desc, &b.desc, &out.desc));
      EXPECT_FORWARD(matmul_forward(&context, mode, &a.desc, a.data(), &b.desc, b.data(), workspace.data(), &out.desc,
                                    out.data()));
      const auto expected = [&](int n, int i, int j, int) {
        double sum = 0;
        for (int k = 0; k < 7; ++k)
          sum += a.at(n % batches.first, turn_a ? k : i, turn_a ? i : k, 0) *
                 b.at(n % batches.second, turn_b ? j : k, turn_b ? k : j, 0);
        return sum;
      };
      EXPECT_TRUE(Holds(out, expected, 1e-6)) << mode;
    }
}

TEST(MatMul, AProductOverNothingIsZero) {
  const OpContext context;
  // 5 by 0 times 0 by 3 gives 15 sums without terms, which must be written as 0 rather than left
  // alone.
  const Described a({1, 0, 5, 1}), b({1, 3, 0, 1});
  Tensor out(Infer(matmul_infer_shape, kMatMulNN, a, b));
  Workspace workspace(Size(matmul_get_workspace_size, &context, kMatMulNN, a, b, &out.desc));
  EXPECT_FORWARD(matmul_forward(&context, kMatMulNN, a, nullptr, b, nullptr, workspace.data(), &out.desc, out.data()));
  EXPECT_EQ(out.vector(), std::vector(15, 0.0f));
}

TEST(MatMul, RefusesWhatDoesNotFit) {
  const Described a({1, 8, 4, 2}), out({1, 6, 4, 2});
  EXPECT_EQ(Infer(matmul_infer_shape, 5, a, a), kRefused);
  EXPECT_EQ(matmul_check(0, a, Described({1, 6, 8, 2}), out), kInvalidArguments);
  // In turn these have 3 batches against 2, no batches, an inner side of 7 against 8, and a width
  // of 2.
  for (const Shape& b : {Shape{1, 6, 8, 3}, Shape{1, 6, 8, 0}, Shape{1, 6, 7, 2}, Shape{2, 6, 8, 2}})
    EXPECT_EQ(matmul_check(kMatMulNN, a, Described(b), out), kInvalidArguments);
}

TEST(BGemm, MultipliesPairsOfWidthOne) {
  const OpContext context;
  Tensor a({1, 2, 1, 2}, {1, 2, 3, 4}), b({1, 1, 2, 2}, {5, 6, 7, 8});
  const Described wide({2, 2, 2, 1});
  // wide is refused for its width of 2, although its 2 by 2 matrices could be multiplied; unequal
  // pairs 1 by 2 with 1 by 2.
  const TensorDesc *inputs[] = {&a.desc, &b.desc}, *unequal[] = {&a.desc, &a.desc}, *wides[] = {wide, wide};
  const float* values[] = {a.data(), b.data()};
  Tensor out(Infer(bgemm_infer_shape, 2, inputs));
  EXPECT_EQ(bgemm_check(2, inputs, &out.desc), kSuccess);
  EXPECT_EQ(bgemm_check(2, wides, wide), kInvalidArguments);
  EXPECT_EQ(Infer(bgemm_infer_shape, 2, unequal), kMismatched);
  Workspace workspace(Size(bgemm_get_workspace_size, &context, 2, inputs, &out.desc));
  EXPECT_FORWARD(bgemm_forward(&context, 2, inputs, values, workspace.data(), &out.desc, out.data()));
  // The first batch gives 1 * 5 + 2 * 6 = 17 and the second 3 * 7 + 4 * 8 = 53.
  EXPECT_THAT(out.vector(), testing::ElementsAre(17, 53));
}

TEST(LocalConvolution, EachPixelHasItsFilter) {
  const OpContext context;
  Tensor in({7, 4, 2, 2}, 1), out({7, 4, 2, 2});
  for (bool bias : {false, true}) {
    // One channel for each tap of the 3 by 3 filter and, with a bias, a tenth; the input's
    // channels and batches share them.
    Tensor weights({7, 4, 9 + bias, 1}, 2);
    LocalConvolutionDesc desc;
    localconvolution_set_param(&desc, bias, 3, 1, 1, 1);
    const auto size = [&] {
      return Size(localconvolution_get_workspace_size, &context, &desc, &in.desc, &weights.desc, &out.desc);
    };
    // 432 bytes equal 9 * 6 * 2 floats, the two channels of one image with a border of 1.
    EXPECT_EQ(size(), 432);
    Workspace workspace(432);
    const auto run = [&] {
      return localconvolution_forward(&context, &desc, &in.desc, in.data(), &weights.desc, weights.data(),
                                      workspace.data(), &out.desc, out.data());
    };
    EXPECT_FORWARD(run());
    EXPECT_TRUE(Holds(out, [&](int n, int c, int y, int x) {
      float sum = bias ? weights.at(0, 9, y, x) : 0;
      // Tap 5 is row 1, column 2 of the filter and reads the pixel at y, x + 1; pixels beyond the
      // edge count as zero.
      for (int tap = 0; tap < 9; ++tap)
        sum = std::fma(weights.at(0, tap, y, x), in.OrZero(n, c, y + tap / 3 - 1, x + tap % 3 - 1), sum);
      return sum;
    }));

    EXPECT_EQ(localconvolution_forward(&context, &desc, &in.desc, in.data(), Described({7, 4, 9 + bias, 0}), nullptr,
                                       workspace.data(), &out.desc, out.data()),
              kInvalidArguments);
    // The weights keep their 9 or 10 channels, which no longer agree with the flipped flag.
    localconvolution_set_param(&desc, !bias, 3, 1, 1, 1);
    EXPECT_EQ(run(), kInvalidArguments);
    localconvolution_set_param(&desc, bias, 3, 1, 2, 1);
    EXPECT_EQ(run(), kNotImplemented);
    localconvolution_set_param(&desc, bias, 3, 1, 1, 0);
    EXPECT_EQ(run(), kInvalidArguments);
    EXPECT_EQ(size(), -kInvalidArguments);
  }
}

}  // namespace
}  // namespace oplib
