#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {

LayerCases SamplingCases() {
  const Blob corners = {{1, 1, 2, 2}, {0, 4, 40, 44}};
  return {
      {.type = "Interp",
       .settings = "interp_param { zoom_factor: 2 }",
       .bottoms = {corners},
       .tops = {{{1, 1, 3, 3}, {0, 2, 4, 20, 22, 24, 40, 42, 44}}}},
      {.type = "Interp",
       .settings = "interp_param { zoom_factor: 3 shrink_factor: 2 }",
       .bottoms = {{{1, 1, 3, 5}}},
       .tops = {{{1, 1, 2, 3}, {1, 3, 5, 11, 13, 15}}},
       .log = "Output dimension IS NOT SET. num_specs: 2."},
      {.type = "Interp",
       .settings = "interp_param { height: 2 width: 5 }",
       .bottoms = {corners},
       .tops = {{{1, 1, 2, 5}, {0, 1, 2, 3, 4, 40}}}},
      {.type = "Interp",
       .settings = "interp_param { align_corners: false }",
       .bottoms = {corners, {{3, 3, 2, 4}}},
       .tops = {{{1, 1, 2, 4}, {0, 1, 3, 4, 40, 41, 43, 44}}}},
      {.type = "Interp",
       .settings = "interp_param { zoom_factor: 2 pad_beg: -1 }",
       .bottoms = {corners},
       .status = 7,
       .log = "Only supports non-pos padding (cropping)."},
  };
}

}  // namespace qmt::vrkwrapper
