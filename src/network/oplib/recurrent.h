// Recurrent cells over the steps of several streams. The input is {1, features, streams, steps}, the output {1, units,
// streams, steps}. Optional are markers {streams, steps}, where a value that is not above 0 clears the state of its
// stream, and a static input {features, streams} that enters every step. Weights have a row for each gate of each unit.
#pragma once

#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

// SLLSTM and SLGRNN differ only in their cell.
struct LstmCell {
  static constexpr int64_t kGates = 4;  // input, forget, output, candidate
};
struct GatedCell {
  static constexpr int64_t kGates = 3;  // update, reset, candidate
};

template <class Cell>
struct Recurrence {
  static OpStatus InferShape(uint64_t units, const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims);
  static OpStatus Check(uint64_t units, const TensorDesc* input, const TensorDesc* markers,
                        const TensorDesc* static_input, const TensorDesc* output, const TensorDesc* recurrent_weights,
                        const TensorDesc* bias, const TensorDesc* input_weights, const TensorDesc* static_weights);
  static OpStatus WorkspaceSize(const OpContext* context, const TensorDesc* input, const TensorDesc* markers,
                                const TensorDesc* static_input, const TensorDesc* output, uint64_t* bytes);
  static OpStatus Forward(const OpContext* context, const TensorDesc* input, const float* src,
                          const TensorDesc* marker_desc, const float* markers, const TensorDesc* static_desc,
                          const float* static_input, const TensorDesc* recurrent_weight_desc,
                          const float* recurrent_weights, const TensorDesc* bias_desc, const float* bias,
                          const TensorDesc* input_weight_desc, const float* input_weights,
                          const TensorDesc* static_weight_desc, const float* static_weights, const TensorDesc* output,
                          float* dst, void* workspace);
};

inline constexpr auto sllstm_infer_shape = Recurrence<LstmCell>::InferShape;
inline constexpr auto sllstm_check = Recurrence<LstmCell>::Check;
inline constexpr auto sllstm_get_workspace_size = Recurrence<LstmCell>::WorkspaceSize;
inline constexpr auto sllstm_forward = Recurrence<LstmCell>::Forward;

inline constexpr auto slgrnn_infer_shape = Recurrence<GatedCell>::InferShape;
inline constexpr auto slgrnn_check = Recurrence<GatedCell>::Check;
inline constexpr auto slgrnn_get_workspace_size = Recurrence<GatedCell>::WorkspaceSize;
inline constexpr auto slgrnn_forward = Recurrence<GatedCell>::Forward;

// GRU has shapes and no forward. Its output is {hidden_size, directions, streams, steps}, its optional first and last
// state {hidden_size, streams, directions}.
OpStatus gru_infer_shape(uint64_t hidden_size, bool bidirectional, const TensorDesc* input,
                         const TensorDesc* first_state, uint64_t* out_ndims, uint64_t* out_dims, uint64_t* state_ndims,
                         uint64_t* state_dims);
OpStatus gru_check(uint64_t hidden_size, bool bidirectional, const TensorDesc* input, const TensorDesc* first_state,
                   const TensorDesc* output, const TensorDesc* last_state, const TensorDesc* input_weights,
                   const TensorDesc* hidden_weights, const TensorDesc* input_bias, const TensorDesc* hidden_bias,
                   const TensorDesc* reverse_input_weights, const TensorDesc* reverse_hidden_weights,
                   const TensorDesc* reverse_input_bias, const TensorDesc* reverse_hidden_bias);

}  // namespace oplib
