/*
 * Lists cases for layers that reduce an axis to a mean, variance or sum, or to its largest
 * entries. ReductionCases hands them out as data, and a few small blobs serve many of them. Some
 * entries expect a log beside a valid top: the layer complains about a setting but still gives a
 * result.
 */
#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {

LayerCases ReductionCases() {
  // `block` counts from 1 to 12, so the means over the last two axes are 2, 5, 8 and 11, and the
  // sums per batch 21 and 57. `scores` has 5 twice: along axis 1 the later place comes first, {3,
  // 1}, while the case of equal values without an axis expects the earliest places in order.
  const Blob block = {{2, 2, 1, 3}}, scores = {{1, 5, 1, 1}, {1, 5, 3, 5, 2}};
  // Along the channels the first pixel has 10, 30, 20 and the second 60, 40, 50. The two largest
  // are stored channel by channel, as 30, 60 and then 20, 50.
  const Blob two_pixels = {{1, 3, 1, 2}, {10, 60, 30, 40, 20, 50}};
  // Variance divides by one less than the count: 10, 30 and 50 give (400 + 0 + 400) / 2 = 400.
  return {
      {.type = "Mean",
       .settings = "mean_param { dim: 2 dim: 3 }",
       .bottoms = {block},
       .tops = {{{2, 2, 1, 1}, {2, 5, 8, 11}}}},
      {.type = "Mean",
       .settings = "mean_param { dim: 1 keepdim: false }",
       .bottoms = {block},
       .tops = {{{2, 1, 1, 3}, {2.5, 3.5, 4.5, 8.5, 9.5, 10.5}}},
       .log = "Mean only support keepdim = true"},
      {.type = "Mean", .bottoms = {block}, .tops = {{block.nchw, Counting(12)}}},
      {.type = "Mean",
       .settings = "mean_param { dim: 0 dim: 3 }",
       .bottoms = {block},
       .status = oplib::kInvalidArguments},
      {.type = "Variance",
       .settings = "variance_param { dim: 1 }",
       .bottoms = {{{1, 3, 1, 2}, {1, 10, 2, 30, 3, 50}}},
       .tops = {{{1, 1, 1, 2}, {1, 400}}}},

      {.type = "GetSum", .bottoms = {block}, .tops = {{{2, 1, 1, 1}, {21, 57}}}},

      {.type = "Reduce", .settings = "reduce_param { axis: 1 }", .bottoms = {block}, .status = oplib::kNotImplemented},
      {.type = "Reduce",
       .settings = "reduce_param { axis: 1 mode: 1 }",
       .bottoms = {block},
       .status = oplib::kInvalidArguments},
      {.type = "Reduce",
       .settings = "reduce_param { axis: 4 }",
       .bottoms = {block},
       .status = oplib::kInvalidArguments,
       .log = "Reduce: Invalid reduce axis -1. Layer info: Reduce L"},

      {.type = "ArgMax",
       .settings = "argmax_param { axis: 1 top_k: 2 }",
       .bottoms = {scores},
       .tops = {{{1, 2, 1, 1}, {3, 1}}}},
      {.type = "ArgMax",
       .settings = "argmax_param { top_k: 3 }",
       .bottoms = {{{1, 5, 1, 1}, {4, 4, 4, 4, 4}}},
       .tops = {{{1, 1, 3, 1}, {0, 1, 2}}}},
      {.type = "ArgMax",
       .settings = "argmax_param { axis: -3 top_k: 2 out_max_val: true }",
       .bottoms = {two_pixels},
       .tops = {{{1, 2, 1, 2}, {30, 60, 20, 50}}}},
      {.type = "ArgMax",
       .settings = "argmax_param { top_k: 2 out_max_val: true }",
       .bottoms = {{{2, 3, 1, 1}, {10, 60, 30, 40, 20, 50}}},
       .tops = {{{2, 2, 2, 1}, {1, 2, 60, 30, 2, 0, 50, 40}}}},
      {.type = "ArgMax",
       .settings = "argmax_param { axis: 1 top_k: 6 }",
       .bottoms = {scores},
       .status = oplib::kInvalidArguments,
       .log = "top_k must be less than or equal to the dimension of the axis."},
      {.type = "ArgMax",
       .settings = "argmax_param { top_k: 0 }",
       .bottoms = {scores},
       .tops = {{{1, 1, 0, 1}}},
       .log = "top_k must not be less than 1, but which is: 0"},
  };
}

}  // namespace qmt::vrkwrapper
