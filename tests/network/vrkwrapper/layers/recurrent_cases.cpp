/*
 * Lists cases for recurrent layers and for the decoding of label scores over time. RecurrentCases
 * only returns data: the SLGRNN weights let the states be worked out by hand, zero weights serve
 * where just shapes and counts matter, and some entries expect a refusal by status. Blobs that
 * several entries share are named first, so that the same input can be compared under different
 * settings.
 */
#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {

LayerCases RecurrentCases() {
  const std::string one_output = "recurrent_param { num_output: 1 }";
  // 0.54930614 is the inverse tanh of 0.5, which makes 0.5 the target, and a gate fed with zeros
  // opens by sigmoid(0) = 0.5. The state therefore runs from 0 to 0.25, 0.375 and 0.4375.
  const Floats halfway = {0, 0, 0, 0, 0, 0.54930614, 0, 0, 0};  // every step goes half the way to 0.5
  // The 0 in `restart` drops the state before the third step, which gives 0.25 again instead of
  // 0.4375.
  const Blob three_steps = {{3, 1, 1, 1}}, restart = {{3, 1, 1, 1}, {1, 1, 0}};
  // Label 0, the blank, wins each step with 0.6. Over both steps it has only 0.6 * 0.6 = 0.36,
  // against 0.64 for the paths that read as label 1, so the choice depends on the type of
  // decoding.
  const Blob unsure = {{2, 1, 2, 1}, {0.6, 0.4, 0.6, 0.4}}, none = {{1, 1, 2, 1}, {0, 0}};
  // The label 1 with -1 after the end, then its place, then its score of 0.4.
  const std::vector<Blob> one_section = {{{1, 1, 2, 1}, {1, -1}}, {{1, 1, 2, 1}, {1, 0}}, {{1, 1, 2, 1}, {0.4, 0}}};
  return {
      {.type = "SLLSTM",
       .settings = one_output,
       .bottoms = {{{2, 1, 1, 1}, {1, 1}}},
       .weights = {0.5, 0.5, 0.5, 0.5, 0, 1, 2, 3, 0.1, 0.1, 0.1, 0.1},
       .tops = {{{2, 1, 1, 1}, {0.4275433, 0.6885715}}}},
      {.type = "SLLSTM",
       .settings = "recurrent_param { num_output: 4 }",
       .bottoms = {{{3, 2, 5, 1}}, {{3, 2, 1, 1}}, {{2, 5, 1, 1}}},
       .weights = Floats(16 * (4 + 1 + 5 + 5)),
       .tops = {{{3, 2, 4, 1}, Floats(24)}}},

      {.type = "SLGRNN",
       .settings = one_output,
       .bottoms = {three_steps},
       .weights = halfway,
       .tops = {{{3, 1, 1, 1}, {0.25, 0.375, 0.4375}}}},
      {.type = "SLGRNN",
       .settings = one_output,
       .bottoms = {three_steps, restart},
       .weights = halfway,
       .tops = {{{3, 1, 1, 1}, {0.25, 0.375, 0.25}}}},
      // The static input in the place of the bias.
      {.type = "SLGRNN",
       .settings = one_output,
       .bottoms = {three_steps, restart, {{1, 1, 1, 1}, {2}}},
       .weights = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0.27465307},
       .tops = {{{3, 1, 1, 1}, {0.25, 0.375, 0.25}}}},
      {.type = "SLGRNN",
       .settings = one_output,
       .bottoms = {three_steps, {{2, 1, 1, 1}}},
       .weights = halfway,
       .status = oplib::kMismatchedDimensions},

      {.type = "GRU",
       .settings = "gru_param { hidden_size: 2 }",
       .bottoms = {{{3, 4, 1, 5}}},
       .weights = Floats(54),
       .status = oplib::kNotImplemented},
      {.type = "GRU",
       .settings = "gru_param { hidden_size: 2 bidirectional: true }",
       .bottoms = {{{3, 4, 5, 1}}},
       .weights = Floats(108),
       .tops = {{}, {}},
       .status = oplib::kNotImplemented},
      {.type = "GRU", .bottoms = {{{3, 4, 5, 1}}}, .status = oplib::kInvalidArguments},

      // Three steps of two streams.
      {.type = "CTC",
       .bottoms = {{{3, 2, 2, 1}, {0.4, 0.6, 1, 0, 0.9, 0.1, 0.3, 0.7, 0.2, 0.8, 0.1, 0.9}}},
       .tops = {{{1, 1, 3, 2}, {1, 1, 1, -1, -1, -1}},
                {{1, 1, 3, 2}, {0, 2, 2, 0, 0, 0}},
                {{1, 1, 3, 2}, {0.6, 0.9, 0.8, 0, 0, 0}}}},
      {.type = "CTC",
       .settings = "ctc_param { type: SEGMENTED }",
       .bottoms = {unsure},
       .tops = {one_section[0], none, none},
       .allocates = true},
      {.type = "CTC",
       .settings = "ctc_param { type: best_path_thres }",
       .bottoms = {unsure},
       .tops = one_section,
       .forms = {Form::kText}},
      {.type = "CTC",
       .settings = "ctc_param { type: BEST_PATH_THRES threshold: 0.9 }",
       .bottoms = {{{2, 1, 1, 1}, {-1, -1}}, {{2, 1, 2, 1}, {0.8, 0.2, 0.6, 0.4}}},
       .tops = {{{1, 1, 2, 1}, {1, 1}}, none, {{1, 1, 2, 1}, {0.2, 0.4}}},
       .forms = {Form::kMessage}},
      {.type = "CTC",
       .bottoms = {{{2, 1, 1, 1}, {-3, 1}}, unsure},
       .tops = {{}, {}, {}},
       .status = oplib::kUnknownError},
  };
}

}  // namespace qmt::vrkwrapper
