/*
 * Builds the cases of layers that compare two inputs at several displacements, or slide one over
 * the other. The entries combine a few shared pairs of inputs with settings, and expect either the
 * first values of the top or a refusal. Where a type appears once for messages and once for texts
 * with equal settings, the two forms differ in what they accept.
 */
#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {

LayerCases CorrelationCases() {
  // The second map is ten times the first, so a product tells which pixels met. Channels go
  // through the vertical displacement, then the horizontal one, and outside pixels count as 0. In
  // channel 0, both -1, the pixel 5 meets 10 and gives 50.
  const std::vector<Blob> maps = {{{1, 1, 2, 3}}, {{1, 1, 2, 3}, {10, 20, 30, 40, 50, 60}}};
  const std::vector<Blob> rows = {{{1, 1, 1, 3}}, {{1, 1, 1, 3}, {10, 20, 30}}};
  // The first blob is the filter, 1 and 2 for channel 0, 3 and 4 for channel 1. With two groups
  // the channels stay apart, 1 + 4 = 5 and 21 + 32 = 53; with one they add up to 58.
  const std::vector<Blob> filters_and_map = {{{1, 2, 1, 2}}, {{1, 2, 2, 3}}};
  // Level images differ by 10 at each pixel. Steps of 2 across and 3 down turn 6 x 3 pixels into 3
  // x 1 cells.
  const std::vector<Blob> flat_images = {{{1, 1, 3, 6}, Floats(18, 100)}, {{1, 1, 3, 6}, Floats(18, 90)}};
  // Left open, like the next string, so that a case can add settings. Each user has to close the
  // brace.
  const std::string neighbours = "correlation_param { pad: 1 kernel_size: 1 max_displacement: 1 ";
  const std::string coarse_costs = "btcostvolume_param { step_w: 2 step_h: 3 cost_domain_type: IMAGE_ONLY ";
  return {
      {.type = "Correlation",
       .settings = neighbours + "correlation_type: MULTIPLY }",
       .bottoms = maps,
       .tops = {{{1, 9, 2, 3}, {0, 0, 0, 0, 50, 120, 0, 0, 0, 40, 100, 180}}}},
      {.type = "Correlation",
       .settings = "correlation_param { pad: 3 kernel_size: 3 max_displacement: 2 stride_1: 3 stride_2: 2 "
                   "correlation_type: SUBTRACT }",
       .bottoms = maps,
       .tops = {{{1, 9, 1, 1}, {12 / 9.}}}},
      {.type = "Correlation", .bottoms = maps, .tops = {{{1, 1, 2, 3}}}},
      {.type = "Correlation",
       .settings = neighbours + "}",
       .bottoms = {maps[0], {{1, 1, 3, 2}}},
       .status = oplib::kInvalidArguments},

      {.type = "Correlation1D",
       .settings = neighbours + "}",
       .bottoms = rows,
       .tops = {{{1, 3, 1, 3}, {0, 20, 60, 10, 40, 90, 20, 60, 0}}}},
      {.type = "Correlation1D",
       .settings = neighbours + "correlation_type: SUBTRACT }",
       .bottoms = rows,
       .tops = {{{1, 3, 1, 3}, {1, 8, 17, 9, 18, 27, 19, 28, 3}}}},
      {.type = "Correlation1D",
       .settings = neighbours + "correlation_type: SUBTRACT single_direction: 1 pad_shift: -1 mvn: true }",
       .bottoms = {{{1, 2, 1, 3}, {1, 5, 1, 2, 0, 2}}, {{1, 2, 1, 3}, {1, 1, 5, 2, 2, 0}}},
       .tops = {{{1, 2, 1, 3}, {0, 0, 2, 1, 0, 0}}}},
      {.type = "Correlation1D", .bottoms = rows, .status = oplib::kInvalidArguments},

      {.type = "Correlation2d",
       .settings = "correlation2d_param { groups: 2 }",
       .bottoms = filters_and_map,
       .tops = {{{1, 2, 2, 2}, {5, 8, 14, 17, 53, 60, 74, 81}}}},
      {.type = "Correlation2d",
       .bottoms = filters_and_map,
       .tops = {{{1, 1, 2, 2}, {58, 68, 88, 98}}},
       .forms = {Form::kMessage}},
      {.type = "Correlation2d", .bottoms = filters_and_map, .status = oplib::kInvalidArguments, .forms = {Form::kText}},

      {.type = "BTCostVolume",
       .settings = coarse_costs + "min_disparity: -1 disparity_num: 2 }",
       .bottoms = flat_images,
       .tops = {{{1, 2, 1, 3}, {84, 111, 138, 30, 30, 30}}}},
      {.type = "BTCostVolume",
       .settings = coarse_costs + "unit_step_w: 1 }",
       .bottoms = flat_images,
       .tops = {{{1, 64, 1, 3}, {60, 60, 60}}},
       .forms = {Form::kMessage}},
      {.type = "BTCostVolume", .bottoms = {{{1, 2, 3, 3}}, {{1, 2, 3, 3}}}, .status = oplib::kInvalidArguments},
  };
}

}  // namespace qmt::vrkwrapper
