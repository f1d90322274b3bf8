/*
 * Lists the cases of layers that pass their values on unchanged, at most in another shape, and of
 * the layer that gives out its weights. Where values are expected they count up, so a layer that
 * changed their order would be noticed.
 */
#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {

LayerCases ViewCases() {
  // It has 120 values. In the first case dim 0 keeps the 2 and -1 takes the rest, 120 / (2 * 6) =
  // 10. In the second, axis -3 with num_axes 2 replaces 3 and 4 by 6 and 2. A shape of 121 is
  // refused.
  const Blob block = {{2, 3, 4, 5}};
  // Flatten folds the axes from axis to end_axis: an end_axis of 2 makes 3 * 4 = 12 and leaves the
  // 5. For Parameter, m and n win over channel: 2 and 3 give {1, 2, 3, 1} in spite of the 9.
  return {
      {.type = "Reshape",
       .settings = "reshape_param { shape { dim: 0 dim: -1 dim: 6 } }",
       .bottoms = {block},
       .tops = {{{2, 10, 6, 1}, Counting(120)}},
       .in_place = true},
      {.type = "Reshape",
       .settings = "reshape_param { shape { dim: 6 dim: 2 } axis: -3 num_axes: 2 }",
       .bottoms = {block},
       .tops = {{{2, 6, 2, 5}}}},
      {.type = "Reshape",
       .settings = "reshape_param { shape { dim: 121 } }",
       .bottoms = {block},
       .status = oplib::kInvalidArguments},

      {.type = "Flatten", .bottoms = {block}, .tops = {{{2, 60, 1, 1}, Counting(120)}}, .in_place = true},
      {.type = "Flatten", .settings = "flatten_param { axis: -2 }", .bottoms = {block}, .tops = {{{2, 3, 20, 1}}}},
      {.type = "Flatten", .settings = "flatten_param { end_axis: 2 }", .bottoms = {block}, .tops = {{{2, 12, 5, 1}}}},
      {.type = "Flatten",
       .settings = "flatten_param { axis: 2 end_axis: 1 }",
       .bottoms = {block},
       .status = oplib::kInvalidArguments},

      {.type = "Split",
       .bottoms = {{{1, 1, 2, 3}}},
       .tops = {{{1, 1, 2, 3}, Counting(6)}, {{1, 1, 2, 3}, Counting(6)}},
       .in_place = true},

      {.type = "Dropout",
       .settings = "dropout_param { dropout_ratio: 0.3 }",
       .bottoms = {{{1, 2, 1, 3}}},
       .tops = {{{1, 2, 1, 3}, Counting(6)}},
       .in_place = true},

      {.type = "Parameter",
       .settings = "parameter_param { m: 2 n: 3 channel: 9 }",
       .weights = Counting(6),
       .tops = {{{1, 2, 3, 1}, Counting(6)}}},
      {.type = "Parameter",
       .settings = "parameter_param { batch: 2 channel: 3 height: 1 width: 4 }",
       .weights = Counting(24),
       .tops = {{{2, 3, 1, 4}, Counting(24)}}},
      {.type = "Parameter", .settings = "parameter_param { m: 2 }", .log = "the parameter_param should be [m, n] or"},
  };
}

}  // namespace qmt::vrkwrapper
