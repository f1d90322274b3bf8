/*
 * Builds the table of cases for layers that resize, sample or warp a map, or apply a grid of
 * coefficients to an image. The inputs are so small that an expected value follows from a few
 * cells. An input that has a shape but no values counts up from 1, as the NNUpsample outputs 1, 1,
 * 2, 2 show. Some cases are bound to the text or the message form of a network, since the two can
 * behave differently.
 */
#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {

LayerCases SamplingCases() {
  // A step to the right adds 4 and a step down adds 40. BilinearSample reads its first channel as
  // the row: (-1, 0) is row 0, column 0.5, which gives 2. For (2, 1) the row is 1.5, half of it
  // off the map, so 44 * 0.5 = 22.
  const Blob corners = {{1, 1, 2, 2}, {0, 4, 40, 44}};
  // ForwardWarp moves row one cell to the right onto the unmoved 10, 21, 32 and takes means: 10
  // alone, (1 + 21) / 2 = 11, (2 + 32) / 2 = 17; its second output counts the arrivals. In
  // BilateralSliceApply guide picks the depth: 0.5 mixes the scales 1 and 2 and the offsets 3 and
  // 4, so 2 * 1.5 + 3.5 = 6.5.
  const Blob row = {{1, 1, 1, 3}}, still = {{1, 2, 1, 3}, Floats(6, 0)}, guide = {{1, 1, 1, 3}, {0, 0.5, 1}};
  // GridSample3D takes the input channels as depth. The point (1.5, -1, 1) lies right of the 9 in
  // the second slice: with zeros outside it gives 4.5, with padding_mode 1 the border value 9. The
  // last two cases differ only in form: the text form takes 1 as scale and 2 as offset, 1 * 1 + 2
  // = 3, and the message form refuses.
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
       .status = oplib::kInvalidArguments,
       .log = "Only supports non-pos padding (cropping)."},
      {.type = "Interp",
       .settings = "interp_param { zoom_factor: 2 pad_end: -1 }",
       .bottoms = {corners},
       .status = oplib::kInvalidArguments,
       .log = "Only supports non-pos padding (cropping)."},

      {.type = "NNUpsample", .bottoms = {{{1, 1, 1, 2}}}, .tops = {{{1, 1, 2, 4}, {1, 1, 2, 2, 1, 1, 2, 2}}}},
      {.type = "NNUpsample",
       .settings = "nn_upsample_param { resize: 3 }",
       .bottoms = {{{2, 1, 1, 2}}},
       .tops = {{{2, 1, 3, 6}, {1, 1, 1, 2, 2, 2, 1}}}},

      {.type = "BilinearSample",
       .bottoms = {{{1, 2, 2, 2}, {-1, 0, 1, 2, 0, 1, -1, 1}}, corners},
       .tops = {{{1, 1, 2, 2}, {2, 24, 40, 22}}}},
      {.type = "BilinearSample", .bottoms = {corners, corners}, .status = oplib::kInvalidArguments},

      {.type = "GridSample3D",
       .settings = "grid_sample_3d_param { align_corners: true output_channel: 2 }",
       .bottoms = {{{1, 2, 2, 3}}, {{1, 1, 2, 3}, {0, 1, -1, 1.5, -1, 1}}},
       .tops = {{{1, 2, 1, 2}, {5, 4.5, 5, 4.5}}}},
      {.type = "GridSample3D",
       .settings = "grid_sample_3d_param { padding_mode: 1 output_channel: 1 }",
       .bottoms = {{{1, 2, 2, 3}}, {{1, 2, 1, 3}, {0, 0.5, -0.5, 1.5, -1, 1}}},
       .tops = {{{1, 1, 2, 1}, {5, 9}}}},
      {.type = "GridSample3D", .bottoms = {{{1, 2, 2, 3}}, {{1, 2, 1, 3}}}, .status = oplib::kInvalidArguments},

      {.type = "BackwardWarp",
       .bottoms = {corners, {{1, 2, 2, 2}, {0.5, 1, 0, -1, 0, 0, -0.5, 0}}},
       .tops = {{{1, 1, 2, 2}, {2, 0, 20, 40}}}},
      {.type = "BackwardWarp", .bottoms = {corners, corners}, .status = oplib::kInvalidArguments, .log = "Flow should have 2 channels"},

      {.type = "ForwardWarp",
       .bottoms = {row, {{1, 2, 1, 3}, {1, 1, 1, 0, 0, 0}}, {{1, 1, 1, 3}, {10, 21, 32}}, still},
       .tops = {{{1, 1, 1, 3}, {10, 11, 17}}, {{1, 1, 1, 3}, {1, 2, 2}}}},
      {.type = "ForwardWarp", .bottoms = {row, still, still, still}, .tops = {{}, {}}, .status = oplib::kInvalidArguments},
      {.type = "ForwardWarp",
       .bottoms = {row, still, corners, still},
       .tops = {{}, {}},
       .status = oplib::kInvalidArguments,
       .log = "Height of all inputs should be the same"},

      {.type = "BilateralSliceApply",
       .bottoms = {guide, {{1, 4, 1, 1}}, row},
       .tops = {{{1, 1, 1, 3}, {4, 6.5, 10}}},
       .forms = {Form::kMessage}},
      {.type = "BilateralSliceApply",
       .bottoms = {guide, {{1, 12, 1, 1}}, {{1, 3, 1, 3}}},
       .tops = {{{1, 3, 1, 3}, {76, 88 * 0.9999, 100, 89}}},  // the tent along the depth has a soft tip
       .forms = {Form::kText}},
      {.type = "BilateralSliceApply",
       .settings = "bilateral_slice_apply_param { coefficient_len: 2 has_offset: false }",
       .bottoms = {guide, {{1, 2, 1, 1}}, row},
       .tops = {{{1, 1, 1, 3}, {1, 3, 6}}}},

      {.type = "AdaptiveBilateralSliceApply",
       .settings = "slicing_param { depth_d: 2 }",
       .bottoms = {{{1, 4, 1, 1}}, guide, {{1, 1, 1, 1}, {0}}, {{1, 1, 1, 1}, {0.5}}, row},
       .tops = {{{1, 1, 1, 3}, {4, 6.5, 10}}}},
      {.type = "AdaptiveBilateralSliceApply",
       .bottoms = {{{1, 2, 1, 1}}, guide, {{1, 1, 1, 1}}, {{1, 1, 1, 1}}, row},
       .tops = {{{1, 1, 1, 3}, {3, 4, 5}}},
       .forms = {Form::kText}},
      {.type = "AdaptiveBilateralSliceApply",
       .bottoms = {{{1, 2, 1, 1}}, guide, {{1, 1, 1, 1}}, {{1, 1, 1, 1}}, row},
       .status = oplib::kInvalidArguments,
       .forms = {Form::kMessage}},
  };
}

}  // namespace qmt::vrkwrapper
