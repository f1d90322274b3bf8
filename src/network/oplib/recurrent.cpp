#include "network/oplib/recurrent.h"

#include <cmath>

#include "network/fmath/fmath.h"

namespace oplib {
namespace {

using namespace QMT::fmath;

// Also when the tensor is not there.
bool HasDims(const TensorDesc* tensor, std::initializer_list<uint64_t> dims) {
  return !tensor || std::ranges::equal(std::span(tensor->dims, tensor->ndims), dims);
}

float Sigmoid(float x) { return static_cast<float>(1 / (std::exp(-double{x}) + 1)); }
float Tanh(float x) { return static_cast<float>(std::tanh(double{x})); }

// out = rows * transposed weights + beta * out.
void ApplyWeights(const float* rows, int64_t count, int64_t depth, const float* weights, int64_t gate_width,
                  float* scratch, float beta, float* out) {
  armGemmNT(1, count, gate_width, depth, depth, rows, depth, weights, scratch, gate_width, out, 1.f, beta);
}

uint64_t ScratchBytes(const TensorDesc& input, int64_t units, int64_t gate_width) {
  const auto bytes = [=](uint64_t count, uint64_t depth) {
    return armGemmNTGetSize<float>(1, count, gate_width, depth, depth, depth, gate_width);
  };
  // The product of the static input has fewer rows than that of all steps, unless there are no steps.
  return std::max({bytes(Bytes(input.channels(), input.batch()), input.height()),
                   bytes(input.channels(), input.height()), bytes(input.channels(), units)});
}

// One step of all streams.
struct Step {
  int64_t streams, units;
  const float* recurrent_weights;
  float* scratch;
  float* gates;         // a row for each stream, with what the inputs and the bias give
  const float* hidden;  // the output of the step before
  float* memory;        // the cell's own: kGates * units floats for each stream, cleared with its state
  float* out;
};

// The memory holds the cell states.
void Advance(LstmCell, const Step& step) {
  const int64_t units = step.units, gate_width = LstmCell::kGates * units;
  ApplyWeights(step.hidden, step.streams, units, step.recurrent_weights, gate_width, step.scratch, 1, step.gates);
  for (int64_t stream = 0; stream < step.streams; ++stream)
    for (int64_t unit = 0; unit < units; ++unit) {
      const float* gates = step.gates + stream * gate_width + unit;
      const float input = Sigmoid(gates[0]), forget = Sigmoid(gates[units]), output = Sigmoid(gates[2 * units]);
      float& state = step.memory[stream * gate_width + unit];
      state = std::fma(Tanh(gates[3 * units]), input, forget * state);
      step.out[stream * units + unit] = static_cast<float>(output * std::tanh(double{state}));
    }
}

// The memory takes the recurrent share of the gates, which the reset gate scales on its own.
void Advance(GatedCell, const Step& step) {
  const int64_t units = step.units, gate_width = GatedCell::kGates * units;
  ApplyWeights(step.hidden, step.streams, units, step.recurrent_weights, gate_width, step.scratch, 0, step.memory);
  for (int64_t stream = 0; stream < step.streams; ++stream)
    for (int64_t unit = 0; unit < units; ++unit) {
      const float* gates = step.gates + stream * gate_width + unit;
      const float* recurrent = step.memory + stream * gate_width + unit;
      const float update = Sigmoid(recurrent[0] + gates[0]), reset = Sigmoid(recurrent[units] + gates[units]);
      const float candidate = Tanh(std::fma(reset, recurrent[2 * units], gates[2 * units]));
      const int64_t at = stream * units + unit;
      step.out[at] = std::fma(update, step.hidden[at], (1 - update) * candidate);
    }
}

}  // namespace

template <class Cell>
OpStatus Recurrence<Cell>::InferShape(uint64_t units, const TensorDesc* input, uint64_t* out_ndims,
                                      uint64_t* out_dims) {
  if (AnyNull(input, out_ndims, out_dims)) return kInvalidArguments;
  return GiveShape({input->width(), int64_t(units), input->channels(), input->batch()}, out_ndims, out_dims);
}

template <class Cell>
OpStatus Recurrence<Cell>::Check(uint64_t units, const TensorDesc* input, const TensorDesc* markers,
                                 const TensorDesc* static_input, const TensorDesc* output,
                                 const TensorDesc* recurrent_weights, const TensorDesc* bias,
                                 const TensorDesc* input_weights, const TensorDesc* static_weights) {
  if (AnyNull(input, output, recurrent_weights, bias, input_weights)) return kInvalidArguments;
  const uint64_t features = input->height(), streams = input->channels(), steps = input->batch();
  const uint64_t gate_width = Bytes(Cell::kGates, units);
  return Require(input->width() == 1 && HasDims(markers, {streams, steps}) &&
                     HasDims(static_input, {features, streams}) && HasDims(output, {1, units, streams, steps}) &&
                     HasDims(recurrent_weights, {units, gate_width}) && bias->count == gate_width &&
                     HasDims(input_weights, {features, gate_width}) && HasDims(static_weights, {features, gate_width}),
                 kMismatchedDimensions);
}

template <class Cell>
OpStatus Recurrence<Cell>::WorkspaceSize(const OpContext*, const TensorDesc* input, const TensorDesc*,
                                         const TensorDesc*, const TensorDesc* output, uint64_t* bytes) {
  if (AnyNull(input, output, bytes)) return kInvalidArguments;
  if (!IsFloat32(input)) return kNotSupported;
  const int64_t units = output->height();
  const uint64_t floats_a_unit = Bytes(9, input->batch()) + (std::is_same_v<Cell, LstmCell> ? 9 : 5);  // of a stream
  *bytes = ScratchBytes(*input, units, Bytes(Cell::kGates, units)) +
           Bytes(sizeof(float), units, input->channels(), floats_a_unit);
  return kSuccess;
}

template <class Cell>
OpStatus Recurrence<Cell>::Forward(const OpContext*, const TensorDesc* input, const float* src, const TensorDesc*,
                                   const float* markers, const TensorDesc*, const float* static_input,
                                   const TensorDesc*, const float* recurrent_weights, const TensorDesc*,
                                   const float* bias, const TensorDesc*, const float* input_weights, const TensorDesc*,
                                   const float* static_weights, const TensorDesc* output, float* dst, void* workspace) {
  if (!IsFloat32(input)) return kNotSupported;
  if (output->count == 0) return kSuccess;
  const int64_t features = input->height(), streams = input->channels(), steps = input->batch();
  const int64_t units = output->height(), gate_width = Cell::kGates * units, step_gates = streams * gate_width;
  float* const scratch = static_cast<float*>(workspace);
  float* const gates = scratch + ScratchBytes(*input, units, gate_width) / sizeof(float);
  float* const static_gates = gates + steps * step_gates;
  float* const memory = static_gates + step_gates;
  float* const hidden = memory + step_gates;

  ApplyWeights(src, steps * streams, features, input_weights, gate_width, scratch, 0, gates);
  armMatrixAddRowVector(1, steps * streams, gate_width, gate_width, bias, gates, 1, 1);
  if (static_input) {
    ApplyWeights(static_input, streams, features, static_weights, gate_width, scratch, 0, static_gates);
    armMatrixAddRowVector(1, steps, step_gates, step_gates, static_gates, gates, 1, 1);
  }
  for (int64_t t = 0; t < steps; ++t, dst += streams * units) {
    for (int64_t stream = 0; stream < streams; ++stream) {
      if (t > 0 && (!markers || markers[t * streams + stream] > 0)) continue;
      std::fill_n(hidden + stream * units, units, 0.f);
      std::fill_n(memory + stream * gate_width, gate_width, 0.f);
    }
    Advance(Cell{}, {.streams = streams,
                     .units = units,
                     .recurrent_weights = recurrent_weights,
                     .scratch = scratch,
                     .gates = gates + t * step_gates,
                     .hidden = hidden,
                     .memory = memory,
                     .out = dst});
    std::copy_n(dst, streams * units, hidden);
  }
  return kSuccess;
}

template struct Recurrence<LstmCell>;
template struct Recurrence<GatedCell>;

OpStatus gru_infer_shape(uint64_t hidden_size, bool bidirectional, const TensorDesc* input, const TensorDesc*,
                         uint64_t* out_ndims, uint64_t* out_dims, uint64_t* state_ndims, uint64_t* state_dims) {
  if (AnyNull(input, out_dims) || hidden_size == 0) return kInvalidArguments;
  const int64_t units = hidden_size, directions = bidirectional ? 2 : 1;
  if (const OpStatus status = GiveShape({units, directions, input->channels(), input->batch()}, out_ndims, out_dims))
    return status;
  if (state_dims) {
    Give(state_ndims, 3);
    std::ranges::copy(std::array{units, input->channels(), directions}, state_dims);
  }
  return kSuccess;
}

OpStatus gru_check(uint64_t hidden_size, bool bidirectional, const TensorDesc* input, const TensorDesc* first_state,
                   const TensorDesc* output, const TensorDesc* last_state, const TensorDesc* input_weights,
                   const TensorDesc* hidden_weights, const TensorDesc* input_bias, const TensorDesc* hidden_bias,
                   const TensorDesc* reverse_input_weights, const TensorDesc* reverse_hidden_weights,
                   const TensorDesc* reverse_input_bias, const TensorDesc* reverse_hidden_bias) {
  if (AnyNull(input, output, input_weights, hidden_weights, input_bias, hidden_bias) || hidden_size == 0)
    return kInvalidArguments;
  if (bidirectional && AnyNull(reverse_input_weights, reverse_hidden_weights, reverse_input_bias, reverse_hidden_bias))
    return kInvalidArguments;
  const uint64_t directions = bidirectional ? 2 : 1, streams = input->channels(), gate_width = Bytes(3, hidden_size);
  const auto weights_fit = [&](auto* for_input, auto* for_hidden, auto* first_bias, auto* second_bias) {
    return HasDims(for_input, {Bytes(input->width(), input->height()), gate_width}) &&
           HasDims(for_hidden, {hidden_size, gate_width}) && first_bias->count == gate_width &&
           second_bias->count == gate_width;
  };
  const bool states_fit = HasDims(first_state, {hidden_size, streams, directions}) &&
                          HasDims(last_state, {hidden_size, streams, directions});
  const bool output_fits = Is4D(output) && output->batch() == input->batch() && output->dims[2] == streams &&
                           Bytes(output->width(), output->height()) == Bytes(directions, hidden_size);
  return Require(states_fit && output_fits && weights_fit(input_weights, hidden_weights, input_bias, hidden_bias) &&
                     (!bidirectional || weights_fit(reverse_input_weights, reverse_hidden_weights, reverse_input_bias,
                                                    reverse_hidden_bias)),
                 kMismatchedDimensions);
}

}  // namespace oplib
