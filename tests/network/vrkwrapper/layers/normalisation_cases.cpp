/*
 * Gives the test cases for layers that normalise: by stored or measured mean and variance, by
 * neighbouring values, by a norm, by an exponential sum, or by a running average. The shared tests
 * turn the rows into nets and compare the tops. Numbers are chosen so that roots and quotients can
 * be checked by hand, and several rows reach the same statistics by different layouts of their
 * weights.
 */
#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {

LayerCases NormalisationCases() {
  // The first channel has mean 2 and deviation 1, the second 20 and 10, so measured statistics
  // give -1 and 1 in both. With stored ones, the weights of BN are factors, offsets, means and
  // variances: (3 - 1) / sqrt(3 + 1) * 4 + 0.5 = 4.5. BatchNorm stores sums and a divisor: 14 / 2
  // = 7 and 16 / 2 = 8 give (10 - 7) / sqrt(8 + 1) = 1.
  const Blob planes = {{1, 2, 1, 2}, {1, 3, 10, 30}};
  // With 0 beside it, the exponentials are 1 and 3, so Softmax gives 0.25 and 0.75.
  const float ln3 = 1.0986123;
  // The LRN rows divide alpha by the size of the window: 6 / 3 across channels gives 1 / (4 + 2 *
  // (1 + 4)) = 1 / 14, and 18 / 9 within a channel gives 1 / (1 + 2 * 5) = 1 / 11.
  return {
      {.type = "BN",
       .settings = "bn_param { moving_average: true var_eps: 1 }",
       .bottoms = {planes},
       .weights = {4, 6, 0.5, 0.25, 1, 7, 3, 8},
       .tops = {{planes.nchw, {0.5, 4.5, 6.25, 46.25}}},
       .in_place = true},
      {.type = "BN",
       .bottoms = {planes},
       .weights = {4, 6, 0.5, 0.25, 1, 7, 3, 8},
       .tops = {{planes.nchw, {-3.5, 4.5, -5.75, 6.25}}}},

      {.type = "BatchNorm",
       .settings = "batch_norm_param { eps: 1 }",
       .bottoms = {planes},
       .weights = {2, 14, 6, 16, 2},
       .tops = {{planes.nchw, {0, 1, 1, 23 / 3.0}}},
       .in_place = true},
      {.type = "BatchNorm",
       .settings = "batch_norm_param { use_global_stats: false eps: 0 }",
       .bottoms = {planes},
       .weights = {2, 14, 6, 16, 2},
       .tops = {{planes.nchw, {-1, 1, -1, 1}}}},

      {.type = "ZXYBN",
       .settings = "zxybn_param { eps: 1 }",
       .bottoms = {{{2, 2, 1, 1}, {1, 10, 3, 30}}},
       .weights = {4, 6, 0.5, 0.25, 1, 7, 3, 8},
       .tops = {{{2, 2, 1, 1}, {0.5, 6.25, 4.5, 46.25}}},
       .in_place = true},

      {.type = "InstanceNorm",  // a block of eight and a rest; mean 5, variance 60 / 9
       .bottoms = {{{1, 1, 3, 3}}},
       .tops = {{{1, 1, 3, 3}, {-1.5491922, -1.1618941, -0.7745961, -0.387298, 0, 0.387298}}},
       .in_place = true},
      {.type = "InstanceNorm",
       .settings = "instance_norm_param { num_features: 3 eps: 0 affine: true }",
       .bottoms = {planes},
       .weights = {4, 6, 0.5, 0.25},
       .tops = {{planes.nchw, {-3.5, 4.5, -5.75, 6.25}}},
       .log = "num_features must be equal to C in NCHW, but it is: 3"},

      {.type = "LRN",
       .settings = "lrn_param { local_size: 3 alpha: 6 beta: 1 k: 4 }",
       .bottoms = {{{1, 3, 1, 1}}},
       .tops = {{{1, 3, 1, 1}, {1 / 14.0, 2 / 32.0, 3 / 30.0}}},
       .in_place = true},
      {.type = "LRN",
       .settings = "lrn_param { norm_region: WITHIN_CHANNEL local_size: 3 alpha: 18 beta: 1 }",
       .bottoms = {{{1, 1, 1, 3}}},
       .tops = {{{1, 1, 1, 3}, {1 / 11.0, 2 / 29.0, 3 / 27.0}}},
       .in_place = true},

      {.type = "Normalize",
       .settings = "normalize_param { coeff: 10 }",
       .bottoms = {{{1, 2, 1, 1}, {3, -4}}},
       .tops = {{{1, 2, 1, 1}, {6, -8}}},
       .in_place = true},
      {.type = "Normalize",
       .settings = "normalize_param { mode: L1 }",
       .bottoms = {{{1, 2, 1, 2}, {1, 2, -3, 8}}},
       .tops = {{{1, 2, 1, 2}, {0.25, 0.2, -0.75, 0.8}}},
       .in_place = true},

      {.type = "MovingAvg",
       .settings = "movingavg_param { decay: 0.5 }",
       .bottoms = {planes},
       .tops = {planes},
       .in_place = true},

      {.type = "Softmax",
       .bottoms = {{{1, 2, 1, 2}, {0, -100, ln3, 100}}},
       .tops = {{{1, 2, 1, 2}, {0.25, 0, 0.75, 1}}},
       .in_place = true},
      {.type = "Softmax",
       .settings = "softmax_param { axis: -1 }",
       .bottoms = {{{1, 2, 1, 2}, {0, ln3, 7, 7}}},
       .tops = {{{1, 2, 1, 2}, {0.25, 0.75, 0.5, 0.5}}}},
      {.type = "Softmax",
       .settings = "softmax_param { axis: 0 }",
       .bottoms = {{{2, 2, 1, 1}, {0, 7, ln3, 7}}},
       .tops = {{{2, 2, 1, 1}, {0.25, 0.5, 0.75, 0.5}}}},
      {.type = "Softmax",
       .settings = "softmax_param { axis: 4 }",
       .bottoms = {planes},
       .status = oplib::kInvalidArguments},
  };
}

}  // namespace qmt::vrkwrapper
