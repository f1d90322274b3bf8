/*
 * Checks two kinds of recurrent cell, one with four gates and one with three, against their
 * formulas, and then the shape rules. ExpectTheDefinition runs a whole sequence through the
 * operator and recomputes each output from the operator's own output of the step before, so that
 * errors do not add up. The LSTM case with one unit pins the order of the gates by fixed numbers.
 * The checks start from a matching set of descriptors and spoil one at a time.
 */
#include "network/oplib/recurrent.h"

#include "network/fmath/fmath.h"
#include "network/oplib/forward.h"

namespace oplib {
namespace {

TensorDesc Dims(std::initializer_list<uint64_t> dims) {
  TensorDesc desc;
  tensor_desc_set_nd(kFloat32, dims.size(), dims.begin(), &desc);
  return desc;
}

double Sigmoid(double x) { return 1 / (1 + std::exp(-x)); }

// Four steps of two streams; the second stream begins anew at step 2.
template <class Cell>
void ExpectTheDefinition(bool with_options) {
  constexpr int64_t kSteps = 4, kStreams = 2, kFeatures = 5, kUnits = 3, kWidth = Cell::kGates * kUnits;
  // Sequences are indexed (step, stream, feature, 0). The weights have one row per gate and unit,
  // the units of a gate next to each other.
  Tensor x({1, kFeatures, kStreams, kSteps}, 1), fixed({kFeatures, kStreams, 1, 1}, 2), bias({kWidth, 1, 1, 1}, 3);
  Tensor w_h({kUnits, kWidth, 1, 1}, 4), w_x({kFeatures, kWidth, 1, 1}, 5), w_s({kFeatures, kWidth, 1, 1}, 6);
  // One row per step, one column per stream. Only a marker of 0 begins anew; the 0.5 of stream 1
  // at step 1 must carry the state on in full, not halve it.
  Tensor markers({kStreams, kSteps, 1, 1}, {1, 0, 1, 0.5, 1, 0, 1, 1});
  Tensor out(Infer(Recurrence<Cell>::InferShape, kUnits, &x.desc));
  uint64_t bytes = 0;
  ASSERT_EQ(Recurrence<Cell>::WorkspaceSize(nullptr, &x.desc, nullptr, nullptr, &out.desc, &bytes), kSuccess);
  // The matrix product names its own scratch size, so that is taken off and only the remainder is
  // compared with a fixed number.
  const uint64_t scratch = QMT::fmath::armGemmNTGetSize<float>(1, kSteps * kStreams, kWidth, kFeatures, 0, 0, 0);
  EXPECT_EQ(bytes - scratch, Cell::kGates == 4 ? 1080u : 984u);
  Workspace workspace(bytes);
  EXPECT_FORWARD(Recurrence<Cell>::Forward(nullptr, &x.desc, x.data(), nullptr, with_options ? markers.data() : nullptr,
                                           nullptr, with_options ? fixed.data() : nullptr, nullptr, w_h.data(), nullptr,
                                           bias.data(), nullptr, w_x.data(), nullptr, w_s.data(), &out.desc, out.data(),
                                           workspace.data()));

  // Cell state survives from one call of expected to the next. This relies on Holds visiting the
  // steps in ascending order and calling expected even after a mismatch.
  double cells[kStreams][kUnits] = {};
  const auto expected = [&](int64_t t, int64_t n, int64_t unit, int64_t) {
    const bool carries = t > 0 && !(with_options && t == 2 && n == 1);
    // What comes from the input and what comes from the previous output are kept apart, because
    // the cell with three gates scales only the latter in its candidate.
    double fed[4] = {}, fed_back[4] = {};
    for (int64_t gate = 0; gate < Cell::kGates; ++gate) {
      const int64_t row = gate * kUnits + unit;
      fed[gate] = bias[row];
      for (int64_t i = 0; i < kFeatures; ++i)
        fed[gate] +=
            w_x.at(0, 0, row, i) * x.at(t, n, i, 0) + with_options * w_s.at(0, 0, row, i) * fixed.at(0, 0, n, i);
      for (int64_t j = 0; j < kUnits && carries; ++j) fed_back[gate] += w_h.at(0, 0, row, j) * out.at(t - 1, n, j, 0);
    }
    const auto gate = [&](int i) { return Sigmoid(fed[i] + fed_back[i]); };
    // Gate 0 is the share of the previous output that stays, and the candidate gets the rest. Gate
    // 1 acts on the fed-back part alone, not on the input or bias.
    if (Cell::kGates == 3)
      return gate(0) * (carries ? out.at(t - 1, n, unit, 0) : 0) +
             (1 - gate(0)) * std::tanh(fed[2] + gate(1) * fed_back[2]);
    // A stream that begins anew drops its old cell state here, just as fed_back stays 0 for it.
    cells[n][unit] = carries * gate(1) * cells[n][unit] + gate(0) * std::tanh(fed[3] + fed_back[3]);
    return gate(2) * std::tanh(cells[n][unit]);
  };
  EXPECT_TRUE(Holds(out, expected, 1e-6));
}

TEST(Recurrent, CellsFollowTheirDefinitions) {
  for (const bool with_options : {false, true}) {
    ExpectTheDefinition<LstmCell>(with_options);
    ExpectTheDefinition<GatedCell>(with_options);
  }
}

TEST(Recurrent, LstmOrdersItsGatesInputForgetOutputCandidate) {
  Tensor x({1, 1, 1, 2}, {1, 1}), out({1, 1, 1, 2});
  // The four biases differ, so exchanging two gates changes the result. In step 0 the sums are
  // 0.1, 1.1, 2.1 and 3.1: the cell becomes sigmoid(0.1) * tanh(3.1) = 0.5229, and the output
  // sigmoid(2.1) * tanh(0.5229) = 0.4275.
  const float w_h[] = {0.5, 0.5, 0.5, 0.5}, bias[] = {0, 1, 2, 3}, w_x[] = {0.1, 0.1, 0.1, 0.1};
  uint64_t bytes = 0;
  ASSERT_EQ(sllstm_get_workspace_size(nullptr, &x.desc, nullptr, nullptr, &out.desc, &bytes), kSuccess);
  Workspace workspace(bytes);
  EXPECT_FORWARD(sllstm_forward(nullptr, &x.desc, x.data(), nullptr, nullptr, nullptr, nullptr, nullptr, w_h, nullptr,
                                bias, nullptr, w_x, nullptr, nullptr, &out.desc, out.data(), workspace.data()));
  EXPECT_NEAR(out[0], 0.4275433, 1e-6);
  EXPECT_NEAR(out[1], 0.6885715, 1e-6);
}

TEST(Recurrent, CheckComparesEveryOperand) {
  const std::vector<TensorDesc> good = {Dims({1, 5, 2, 7}), Dims({2, 7}), Dims({5, 2}),  Dims({1, 4, 2, 7}),
                                        Dims({4, 12}),      Dims({12}),   Dims({5, 12}), Dims({5, 12})};
  const auto check = [](auto rule, const auto& t) {
    return rule(4, &t[0], &t[1], &t[2], &t[3], &t[4], &t[5], &t[6], &t[7]);
  };
  EXPECT_EQ(check(slgrnn_check, good), kSuccess);
  // With 4 units, 12 rows are right for three gates; the LSTM needs 16.
  EXPECT_EQ(check(sllstm_check, good), kMismatchedDimensions);
  for (size_t i = 0; i < good.size(); ++i) {
    auto bad = good;
    bad[i] = Dims({3, 3});
    EXPECT_EQ(check(slgrnn_check, bad), kMismatchedDimensions) << i;
  }
}

TEST(Recurrent, GruShapes) {
  // The weights take 10 inputs because the first two dimensions, 2 and 5, are joined; 12 is three
  // gates of 4 units. Entries 4 to 7 are repeated as 8 to 11.
  const std::vector<TensorDesc> good = {Dims({2, 5, 3, 7}), Dims({4, 3, 2}), Dims({4, 2, 3, 7}), Dims({4, 3, 2}),
                                        Dims({10, 12}),     Dims({4, 12}),   Dims({12}),         Dims({12}),
                                        Dims({10, 12}),     Dims({4, 12}),   Dims({12}),         Dims({12})};
  uint64_t dims[4], state[3];
  EXPECT_EQ(gru_infer_shape(0, true, &good[0], nullptr, nullptr, dims, nullptr, state), kInvalidArguments);
  ASSERT_EQ(gru_infer_shape(4, true, &good[0], nullptr, nullptr, dims, nullptr, state), kSuccess);
  EXPECT_THAT(dims, testing::ElementsAre(4, 2, 3, 7));
  EXPECT_THAT(state, testing::ElementsAre(4, 3, 2));
  const auto check = [](const auto& t) {
    return gru_check(4, true, &t[0], &t[1], &t[2], &t[3], &t[4], &t[5], &t[6], &t[7], &t[8], &t[9], &t[10], &t[11]);
  };
  EXPECT_EQ(check(good), kSuccess);
  for (size_t i = 0; i < good.size(); ++i) {
    auto bad = good;
    bad[i] = Dims({3, 3});
    EXPECT_EQ(check(bad), kMismatchedDimensions) << i;
  }
}

}  // namespace
}  // namespace oplib
