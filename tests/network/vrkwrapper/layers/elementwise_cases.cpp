/*
 * Gives the table of test cases for layers that work value by value: activations, sums, products
 * and maxima of several bottoms, and factors with biases. The table is plain data. AllCases joins
 * it with the other families, and the parameterised tests build a net from a row, fill its
 * bottoms, run it and compare the tops. A bottom listed without values is filled with 1, 2, 3 and
 * so on, and the expected numbers rest on that. A row with an error status must be refused, while
 * a row with a log and no status must run and still report that text.
 */
#include <cmath>

#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {

// A row's place in the joined table is part of its test's name, so a row inserted in the middle
// renames the tests behind it.
LayerCases ElementwiseCases() {
  // Of -8 -1 0.25 4 9.
  const auto unary = [](const char* type, const char* settings, const Floats& values) {
    // With in_place the result must also be right when the top is the bottom itself. Power here
    // takes (4 * x + 3)^2, so -8 gives 29 * 29 = 841. Log with settings takes log2(4 * x + 12), so
    // -1 gives log2(8) = 3 and -8 gives NAN, which the comparison accepts for NAN alone.
    return LayerCase{.type = type,
                     .settings = settings,
                     .bottoms = {{{1, 1, 1, 5}, {-8, -1, 0.25, 4, 9}}},
                     .tops = {{{1, 1, 1, 5}, values}},
                     .in_place = true};
  };
  // Both channels of negative hold both signs, so a slope taken from the wrong channel shows: with
  // slopes 10 and 100, -1 becomes -10 and -3 becomes -300. Axpy has one factor per batch and
  // channel: 10 * 1 - 1 = 9 at the start, 40 * 8 + 8 = 328 at the end.
  const Blob planes = {{2, 2, 1, 2}}, negative = {{2, 2, 1, 2}, {-1, 2, -3, -4, 5, -6, -7, 8}};
  // Equal counts are enough for a sum: one and ten differ in shape, and the top takes that of one.
  // When coefficients 2 and 3 meet three bottoms, the third counts once: 2 * 1 + 3 * 10 + 100 =
  // 132.
  const Blob one = {{1, 1, 1, 2}, {1, 200}}, ten = {{1, 2, 1, 1}, {10, 20}}, hundred = {{1, 1, 1, 2}, {100, 2}};
  // In the Scale rows the factors come from the weights or from a second bottom; in the latter
  // case the weights hold just the biases, as in 5 * 20 + 0.25 = 100.25.
  return {
      unary("Abs", "", {8, 1, 0.25, 4, 9}),
      unary("Clip", "", {0, 0, 0.25, 1, 1}),
      unary("Sigmoid", "", {0.00033535, 0.26894142, 0.5621765, 0.98201379, 0.99987661}),
      unary("TanH", "", {-0.99999977, -0.76159416, 0.24491866, 0.9993293, 1}),
      unary("HSwish", "", {0, -1 / 3.0, 0.25 * 3.25 / 6, 4, 9}),
      unary("Sqrt", "", {NAN, NAN, 0.5, 2, 3}),
      unary("Exp", "exp_param { base: 2 scale: 0.5 shift: -2 }", {0.00247875, 0.082085, 0.15335497, 1, 12.182494}),
      unary("Log", "", {NAN, NAN, -1.3862944, 1.3862944, 2.1972246}),
      unary("Log", "log_param { base: 2 scale: 4 shift: 12 }", {NAN, 3, 3.7004397, 4.8073549, 5.5849625}),
      unary("Power", "power_param { power: 2 scale: 4 shift: 3 }", {841, 1, 16, 361, 1521}),
      unary("Power", "", {-8, -1, 0.25, 4, 9}),
      unary("ReLU", "", {0, 0, 0.25, 4, 9}),
      unary("ReLU", "relu_param { negative_slope: 0.5 }", {-4, -0.5, 0.25, 4, 9}),
      unary("ReLU6", "", {0, 0, 0.25, 4, 6}),
      unary("ReLU6", "relu6_param { negative_slope: 0.5 }", {-4, -0.5, 0.25, 4, 6}),
      unary("Scales", "scales_param { alpha: 2 beta: 3 }", {-13, 1, 3.5, 11, 21}),

      {.type = "PReLU",
       .bottoms = {negative},
       .weights = {10, 100},
       .tops = {{planes.nchw, {-10, 2, -300, -400, 5, -60, -700, 8}}},
       .in_place = true},
      {.type = "PReLU",
       .settings = "prelu_param { channel_shared: true }",
       .bottoms = {negative},
       .weights = {10},
       .tops = {{planes.nchw, {-10, 2, -30, -40, 5, -60, -70, 8}}}},

      {.type = "Axpy",
       .bottoms = {{{2, 2, 1, 1}, {10, 20, 30, 40}}, planes, negative},
       .tops = {{planes.nchw, {9, 22, 57, 76, 155, 174, 273, 328}}}},

      {.type = "Eltwise", .bottoms = {one, ten}, .tops = {{one.nchw, {11, 220}}}},
      {.type = "Eltwise",
       .settings = "eltwise_param { coeff: 2 coeff: 3 }",
       .bottoms = {one, {one.nchw, {10, 20}}, hundred},
       .tops = {{one.nchw, {132, 462}}},
       .log = "Eltwise layer takes one coefficient per bottom.",
       .in_place = true},
      {.type = "Eltwise",
       .settings = "eltwise_param { operation: MAX coeff: 2 }",
       .bottoms = {one, hundred},
       .tops = {{one.nchw, {100, 200}}}},
      {.type = "Eltwise",
       .settings = "eltwise_param { operation: PROD }",
       .bottoms = {one, hundred},
       .tops = {{one.nchw, {100, 400}}}},
      {.type = "Eltwise",
       .settings = "eltwise_param { operation: max }",
       .bottoms = {one, hundred},
       .tops = {{one.nchw, {101, 202}}},
       .log = "Unsupported eltwise operation mode.",
       .forms = {Form::kText}},
      {.type = "Eltwise", .bottoms = {planes, one}, .status = oplib::kInvalidArguments},

      {.type = "Scale",
       .settings = "scale_param { bias_term: true }",
       .bottoms = {planes},
       .weights = {10, 100, 0.5, 0.25},
       .tops = {{planes.nchw, {10.5, 20.5, 300.25, 400.25, 50.5, 60.5, 700.25, 800.25}}},
       .in_place = true},
      {.type = "Scale",
       .settings = "scale_param { axis: -2 num_axes: -1 }",
       .bottoms = {planes},
       .weights = {10, 100},
       .tops = {{planes.nchw, {10, 200, 30, 400, 50, 600, 70, 800}}}},
      {.type = "Scale",  // the second bottom fits three axes
       .bottoms = {planes, {{1, 4, 1, 1}}},
       .tops = {{planes.nchw, {1, 4, 9, 16, 5, 12, 21, 32}}}},
      {.type = "Scale",
       .settings = "scale_param { axis: 0 bias_term: true }",
       .bottoms = {planes, ten},
       .weights = {0.5, 0.25},
       .tops = {{planes.nchw, {10.5, 20.5, 30.5, 40.5, 100.25, 120.25, 140.25, 160.25}}}},
      {.type = "Scale",  // a bias for the channels, factors for more
       .settings = "scale_param { bias_term: true }",
       .bottoms = {planes, {{1, 4, 1, 1}}},
       .weights = {1, 2},
       .status = oplib::kInvalidArguments},
      {.type = "Scale",
       .bottoms = {planes, {{1, 3, 1, 1}}},
       .status = oplib::kInvalidArguments,
       .log = "Scale dimensions mismatch 4"},
      {.type = "Scale",
       .bottoms = {planes, ten, ten},
       .status = oplib::kInvalidArguments,
       .log = "Scale input size error: 3"},
      {.type = "Scale",
       .settings = "scale_param { axis: 5 }",
       .bottoms = {planes},
       .status = oplib::kInvalidArguments,
       .log = "axis out of bound(-4, 3), it is 5"},
  };
}

}  // namespace qmt::vrkwrapper
