// Recurrent layers with input, forget, candidate and output gates, in this order in all weights. Plain tensors.
#pragma once

#include "network/runtime/kernel.h"

namespace vrk {

struct LstmWeights {
  const float* input;      // 4 * hidden rows, one value for each input
  const float* recurrent;  // as many rows, one value for each hidden unit
  const float* biases[2];  // both or none
};

uint64_t LstmCellScratchSize(int batch, int hidden, int inputs);
// One step of `batch` rows. The previous state may be null, and may lie where the new one goes.
void LstmCellForward(int batch, int inputs, int hidden, const float* x, const float* h0, const float* c0,
                     const LstmWeights& weights, float* scratch, float* h, float* c);

// A sequence forwards, and with two directions also backwards. `out` gets all hidden states, those of the directions
// side by side; the states before the first step (or null) and after the last lie one direction after the other.
void LstmForward(int steps, int batch, int inputs, int hidden, int directions, const float* x, const float* h0,
                 const float* c0, const LstmWeights* weights, float* scratch, float* out, float* h, float* c);

class LstmBase : public RuntimeKernel {
 protected:
  // The constants with these indices; without biases there are only two.
  int Read(const uint32_t* indices, bool biases);
  // Do they suit this many inputs?
  bool Suit(int64_t inputs) const;

  int64_t hidden_ = 0;
  std::vector<std::array<ConstantView, 4>> constants_;  // for each direction
  LstmWeights Weights(size_t direction) const {
    const auto& [input, recurrent, a, b] = constants_[direction];
    return {input.data, recurrent.data, {a.data, b.data}};
  }
};

// A whole sequence. Words: hidden units, also backwards, constants of W, R and the two biases [, the same backwards].
// x (steps, batch, inputs, 1) [, h0, c0 (directions, batch, hidden, 1)] to all hidden states (steps, batch, directions
// * hidden, 1), and the last h and c.
class LstmKernel final : public LstmBase {
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  uint64_t ScratchSize() override { return LstmCellScratchSize(Input().dims[1], hidden_, Input().dims[2]); }
  int Execute() override;
};

// One step. Words: hidden units, constants of W, R [, the two biases]. x (batch, inputs, 1, 1) [, h0, c0 (batch,
// hidden, 1, 1)] to h and c.
class LstmCellKernel final : public LstmBase {
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  uint64_t ScratchSize() override { return LstmCellScratchSize(Input().dims[0], hidden_, Input().dims[1]); }
  int Execute() override;
};

}  // namespace vrk
