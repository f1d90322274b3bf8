/*
 * Runs long short-term memory layers, one step at a time, for a single cell or for whole sequences
 * in one or two directions. LstmCellForward forms the sums of four gates by matrix products and
 * derives the new cell and hidden state from them; LstmForward calls it for each step and feeds
 * the states back. The kernels load one set of weights per direction in Init, and Reshape checks
 * their sizes against the input before Execute uses them.
 */
#include "network/runtime/kernels/lstm.h"

#include <algorithm>
#include <cmath>

#include "network/runtime/kernels/sgemm_nchw.h"

namespace vrk {

uint64_t LstmCellScratchSize(int batch, int hidden, int inputs) {
  // 16 bytes are four gates of one float each. The two products run one after the other and share
  // a workspace, so the larger need is enough.
  return uint64_t{16} * batch * hidden + std::max(SgemmNchwWorkspaceSize(1, batch, 4 * hidden, inputs),
                                                  SgemmNchwWorkspaceSize(1, batch, 4 * hidden, hidden));
}

void LstmCellForward(int batch, int inputs, int hidden, const float* x, const float* h0, const float* c0,
                     const LstmWeights& weights, float* scratch, float* h, float* c) {
  const int gates = 4 * hidden;
  float* const workspace = scratch + int64_t{gates} * batch;
  SgemmNchw(batch, gates, inputs, x, inputs, weights.input, inputs, workspace, scratch, gates, 1, 0);
  // The first product overwrites the sums and this one adds to them, as the last argument says. It
  // finishes reading `h0` before the loop below writes `h`, so both may be the same memory.
  if (h0) SgemmNchw(batch, gates, hidden, h0, hidden, weights.recurrent, hidden, workspace, scratch, gates, 1, 1);
  const auto sigmoid = [](float v) { return 1 / (std::exp(-v) + 1); };
  for (int64_t row = 0; row < batch; ++row)
    for (int64_t unit = 0; unit < hidden; ++unit) {
      // A row of sums holds the gates one after another: with hidden = 3, unit 1 of gate 2 is
      // column 7. Biases come as a pair or not at all, so testing one is enough.
      const auto gate = [&](int64_t k) {
        const float sum = scratch[row * gates + k * hidden + unit];
        const auto& [a, b] = weights.biases;
        return a ? (sum + b[k * hidden + unit]) + a[k * hidden + unit] : sum;
      };
      const int64_t i = row * hidden + unit;
      const float fresh = std::tanh(gate(2)) * sigmoid(gate(0));
      // Gate 0 admits new content, gate 1 decides how much of the old cell stays, and gate 3 how
      // much of the cell shows in `h`. `c0[i]` is read before `c[i]` is written, so they may share
      // memory.
      c[i] = c0 ? std::fma(c0[i], sigmoid(gate(1)), fresh) : fresh;
      h[i] = std::tanh(c[i]) * sigmoid(gate(3));
    }
}

void LstmForward(int steps, int batch, int inputs, int hidden, int directions, const float* x, const float* h0,
                 const float* c0, const LstmWeights* weights, float* scratch, float* out, float* h, float* c) {
  const int64_t state = int64_t{batch} * hidden;
  // `h` and `c` move on to the next direction here, while the initial states are indexed by `d`,
  // as they may be null.
  for (int64_t d = 0; d < directions; ++d, h += state, c += state) {
    const float *h_before = h0 ? h0 + d * state : nullptr, *c_before = c0 ? c0 + d * state : nullptr;
    for (int64_t step = 0; step < steps; ++step) {
      // The second direction reads the sequence from its end: with 5 steps its first is t = 4.
      // Results are stored at t, not at the step, so both directions line up in time.
      const int64_t t = d == 0 ? step : steps - 1 - step;
      LstmCellForward(batch, inputs, hidden, x + t * batch * inputs, h_before, c_before, weights[d], scratch, h, c);
      // Each row of a step holds the directions side by side: with batch = 2 and two directions, t
      // = 1, row 1, d = 1 starts at 7 * hidden.
      for (int64_t row = 0; row < batch; ++row)
        std::copy_n(h + row * hidden, hidden, out + ((t * batch + row) * directions + d) * hidden);
      // From the second step on, the state is read from and written to the same place, which ends
      // up holding the final state of this direction.
      h_before = h;
      c_before = c;
    }
  }
}

int LstmBase::Read(const uint32_t* indices, bool biases) {
  // Each call adds one direction, so the size of `constants_` later serves as their number.
  auto& constants = constants_.emplace_back();
  for (int i = 0; i < (biases ? 4 : 2); ++i) {
    constants[i] = runtime().GetConstantFloat(indices[i]);
    if (!constants[i].data) return kInvalidData;
  }
  return kOk;
}

// Counts must match exactly: 8 units and 5 inputs need 160 input weights, 256 recurrent ones and,
// if present, 32 values in each bias.
bool LstmBase::Suit(int64_t inputs) const {
  const int64_t gates = 4 * hidden_;
  return std::ranges::all_of(constants_, [=, this](const auto& c) {
    return c[0].count == gates * inputs && c[1].count == gates * hidden_ &&
           (!c[2].data || (c[2].count == gates && c[3].count == gates));
  });
}

int LstmKernel::Init(const uint32_t* words, uint32_t bytes) {
  const uint32_t count = bytes / 4;
  // Word 1 asks for a second direction, whose four indices are words 6 to 9. Two inputs are
  // refused because the hidden and cell states only come together.
  if (count < 6 || (words[1] && count < 10) || words[0] < 1 || words[0] > kMaxExtent || InputCount() == 2)
    return kInvalidData;
  hidden_ = words[0];
  if (int status = Read(words + 2, true)) return status;
  return words[1] ? Read(words + 6, true) : kOk;
}

int LstmKernel::Reshape() {
  const auto [steps, batch, inputs, one] = Input().dims;
  const int64_t directions = constants_.size();
  const Dims state{directions, batch, hidden_, 1};
  if (one != 1 || !Suit(inputs)) return kBadShape;
  for (size_t i = 1; i < InputCount(); ++i)
    if (Input(i).dims != state) return kBadShape;
  for (size_t i : {1, 2})
    if (int status = Output(i).SetDims(state)) return status;
  return Output().SetDims(steps, batch, directions * hidden_, 1);
}

int LstmKernel::Execute() {
  const auto [steps, batch, inputs, one] = Input().dims;
  const bool state = InputCount() == 3;
  // With one direction both entries are the same weights, and LstmForward reads only the first.
  const LstmWeights weights[] = {Weights(0), Weights(constants_.size() - 1)};
  LstmForward(steps, batch, inputs, hidden_, constants_.size(), Input().Data(), state ? Input(1).Data() : nullptr,
              state ? Input(2).Data() : nullptr, weights, Scratch(), Output(0).Data(), Output(1).Data(),
              Output(2).Data());
  return kOk;
}

int LstmCellKernel::Init(const uint32_t* words, uint32_t bytes) {
  if (bytes < 12 || words[0] < 1 || words[0] > kMaxExtent || InputCount() == 2) return kInvalidData;
  hidden_ = words[0];
  // Three words are the size and two weight indices; with five, the biases follow.
  return Read(words + 1, bytes >= 20);
}

int LstmCellKernel::Reshape() {
  const auto [batch, inputs, h, w] = Input().dims;
  const Dims state{batch, hidden_, 1, 1};
  if (h * w != 1 || !Suit(inputs)) return kBadShape;
  for (size_t i = 1; i < InputCount(); ++i)
    if (Input(i).dims != state) return kBadShape;
  if (int status = Output(1).SetDims(state)) return status;
  return Output().SetDims(state);
}

int LstmCellKernel::Execute() {
  const bool state = InputCount() == 3;
  LstmCellForward(Input().dims[0], Input().dims[1], hidden_, Input().Data(), state ? Input(1).Data() : nullptr,
                  state ? Input(2).Data() : nullptr, Weights(0), Scratch(), Output(0).Data(), Output(1).Data());
  return kOk;
}

}  // namespace vrk
