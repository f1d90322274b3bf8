/*
 * Builds the cases of plain, reflection-padded and transposed convolutions as data, and runs
 * nothing itself. An entry joins the settings of a layer with its inputs and weights, and with
 * either the expected values or the status of a refusal. The weights hold the kernels first and
 * then one bias for each output, which is left out where bias_term is false. Several entries share
 * the blobs and the settings declared first, so a change to those changes the expected numbers of
 * all their users.
 */
#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {

LayerCases ConvolutionCases() {
  // The plane has no values and so counts from 1 to 12 by rows. With the weights 1, 10, 100 and
  // 1000 each digit of a result names a pixel: a 2 x 2 kernel with hole_w 2 gives 1 + 30 + 500 +
  // 7000 = 7531.
  const Blob plane = {{1, 1, 3, 4}}, pair = {{1, 1, 1, 2}, {2, 20}};
  // One row of two pixels becomes (1 - 1) * 2 + 2 + 1 = 3 rows and (2 - 1) * 2 + 2 + 1 = 5
  // columns. The last row and column come from out_pad and hold only the bias, 0.5.
  const std::string enlarging = "convolution_param { num_output: 1 kernel_size: 2 stride: 2 out_pad: 1 }";
  // In the second case kernel_size wins over kernel_w: four weights make a 2 x 2 kernel.
  // Reflection does not repeat the edge, so the upper left neighbour of the first pixel is the 6
  // in row 1, column 1, which gives 6.5 with the bias. Deconvolution weights go by input before
  // output: the first 42 is 1 * 2 + 5 * 8, from the kernels 1, 2, 3 and 7, 8, 9.
  return {
      {.type = "Convolution",
       .settings =
           "convolution_param { num_output: 2 kernel_h: 1 kernel_w: 2 stride_h: 2 stride_w: 3 pad_h: 0 pad_w: 1 }",
       .bottoms = {plane},
       .weights = {1, 10, 100, 0, 0.5, 0.25},
       .tops = {{{1, 2, 2, 2}, {10.5, 43.5, 90.5, 131.5, 0.25, 300.25, 0.25, 1100.25}}}},
      {.type = "Convolution",
       .settings = "convolution_param { num_output: 1 kernel_size: 2 kernel_w: 5 hole_h: 2 hole_w: 3 "
                   "pad_h: 1 pad_w: 2 stride_h: 3 stride_w: 2 bias_term: false }",
       .bottoms = {{{1, 1, 5, 5}}},
       .weights = {1, 10, 100, 1000},
       .tops = {{{1, 1, 2, 3}, {7000, 9600, 800, 22120, 26251, 2313}}}},
      {.type = "Convolution",
       .settings = "convolution_param { num_output: 1 kernel_size: 2 hole: 2 pad: 1 stride: 2 bias_term: false }",
       .bottoms = {plane},
       .weights = {1, 10, 100, 1000},
       .tops = {{{1, 1, 2, 2}, {6000, 8600, 60, 86}}}},
      {.type = "Convolution",
       .settings = "convolution_param { num_output: 1 kernel_size: 2 hole_h: 1 hole_w: 2 bias_term: false }",
       .bottoms = {plane},
       .weights = {1, 10, 100, 1000},
       .tops = {{{1, 1, 2, 2}, {7531, 8642, 11975, 13086}}}},
      {.type = "Convolution",
       .settings = "convolution_param { num_output: 2 kernel_size: 1 group: 2 }",
       .bottoms = {{{2, 4, 1, 1}}},
       .weights = {1, 10, 100, 1000, 0.5, 0.25},
       .tops = {{{2, 2, 1, 1}, {21.5, 4300.25, 65.5, 8700.25}}}},
      {.type = "Convolution",
       .settings = "convolution_param { num_output: 10 kernel_size: 1 group: 3 }",
       .bottoms = {{{1, 3, 1, 1}}},
       .status = oplib::kInvalidArguments,
       .log = "The output number: 10 must be an integral multiple of group: 3.",
       .forms = {Form::kMessage}},
      {.type = "Convolution",  // no stride across
       .settings = "convolution_param { num_output: 1 kernel_size: 1 stride_h: 1 }",
       .bottoms = {plane},
       .weights = {1, 0},
       .status = oplib::kInvalidArguments},

      {.type = "ReflectionPadConvolution",  // the upper left neighbour
       .settings = "convolution_param { num_output: 1 kernel_size: 3 pad: 1 }",
       .bottoms = {plane},
       .weights = {1, 0, 0, 0, 0, 0, 0, 0, 0, 0.5},
       .tops = {{plane.nchw, {6.5, 5.5, 6.5, 7.5, 2.5, 1.5, 2.5, 3.5, 6.5, 5.5, 6.5, 7.5}}},
       .tolerance = 1e-4},
      {.type = "ReflectionPadConvolution",  // no algorithm applies
       .settings = "convolution_param { num_output: 1 kernel_size: 1 }",
       .bottoms = {plane},
       .weights = {1, 0},
       .status = oplib::kNotSupported},

      {.type = "Deconvolution",
       .settings = enlarging,
       .bottoms = {pair},
       .weights = {1, 2, 3, 4, 0.5},
       .tops = {{{1, 1, 3, 5}, {2.5, 4.5, 20.5, 40.5, 0.5, 6.5, 8.5, 60.5, 80.5, 0.5, 0.5, 0.5, 0.5, 0.5, 0.5}}}},
      {.type = "Deconvolution",
       .settings = "convolution_param { num_output: 2 kernel_h: 1 kernel_w: 3 stride_h: 3 stride_w: 2 pad_w: 1 "
                   "out_pad_h: 1 bias_term: false }",
       .bottoms = {{{1, 2, 2, 2}}},
       .weights = Counting(12),
       .tops = {{{1, 2, 5, 3}, {42, 92,  52, 0, 0, 0, 0, 0, 0, 62, 132, 72,  0, 0, 0,
                                60, 134, 76, 0, 0, 0, 0, 0, 0, 92, 198, 108, 0, 0, 0}}}},
      {.type = "Deconvolution",
       .settings = enlarging + " top_data_type: UINT8",
       .bottoms = {pair},
       .weights = {1, 2, 3, 4, 0.5},
       .status = oplib::kNotSupported},
      {.type = "Deconvolution",
       .settings = "convolution_param { num_output: 2 kernel_size: 1 group: 2 }",
       .bottoms = {{{1, 2, 1, 1}}},
       .weights = Counting(4),
       .status = oplib::kNotSupported,
       .log = "group is not supported for x86 & arm."},
  };
}

}  // namespace qmt::vrkwrapper
