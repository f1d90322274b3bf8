/*
 * Gives the test cases for products of matrices: fully connected layers, plain and transposed
 * products, products per batch, and a convolution with its own filter at each pixel. The shared
 * tests turn the rows into nets and compare the tops. Bottoms without values count up from 1, so
 * wide is the rows 1 2 3 and 4 5 6, and its product with tall starts with 1 * 1 + 2 * 3 + 3 * 5 =
 * 22.
 */
#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {

LayerCases MatrixCases() {
  const Blob wide = {{1, 2, 3, 1}}, tall = {{1, 3, 2, 1}}, single_pixel = {{1, 1, 1, 1}};
  // The left neighbour once and the pixel itself ten times, or the other way round at the second pixel.
  Floats filters(20);
  // Ten channels, nine kernel places and a bias, for two pixels: the index is 2 * place + pixel.
  // So 6 and 7 are the left neighbour, place 3, and 8 and 9 the centre, place 4.
  filters[6] = filters[9] = 1;
  filters[7] = filters[8] = 10;
  // The bias of the first pixel, at place 9. It gets 10 * 1 + 0.5 = 10.5, as its left neighbour is
  // padding; the second gets 10 * 1 + 1 * 2 = 12.
  filters[18] = 0.5;
  return {
      {.type = "InnerProduct",
       .settings = "inner_product_param { num_output: 2 }",
       .bottoms = {{{2, 1, 3, 1}}},
       .weights = {1, 10, 100, 0, 1, 0, 0.5, 0.25},
       .tops = {{{2, 2, 1, 1}, {321.5, 2.25, 654.5, 5.25}}}},
      {.type = "InnerProduct",
       .settings = "inner_product_param { num_output: 2 axis: 3 bias_term: false }",
       .bottoms = {{{1, 2, 1, 1}}},
       .weights = {1, 10, 100, 1000},
       .tops = {{{1, 1, 1, 2}, {21, 2100}}}},
      {.type = "InnerProduct",
       .settings = "inner_product_param { num_output: 2 axis: 0 }",
       .bottoms = {wide},
       .status = oplib::kInvalidArguments,
       .log = "Invalid axis number: 0"},

      {.type = "MatMul", .bottoms = {wide, tall}, .tops = {{{1, 2, 2, 1}, {22, 28, 49, 64}}}},
      {.type = "MatMul",
       .settings = "matmul_param { mode: 2 }",
       .bottoms = {wide, {{2, 1, 3, 1}}},
       .tops = {{{2, 2, 1, 1}, {14, 32, 32, 77}}}},
      {.type = "MatMul",
       .settings = "matmul_param { mode: TT }",
       .bottoms = {tall, wide},
       .tops = {{{1, 2, 2, 1}, {22, 49, 28, 64}}}},
      {.type = "MatMul", .bottoms = {wide, wide}, .status = oplib::kInvalidArguments},

      {.type = "BGemm", .bottoms = {{{2, 1, 2, 1}}, {{2, 2, 2, 1}}}, .tops = {{{2, 1, 2, 1}, {7, 10, 43, 50}}}},
      {.type = "BGemm", .bottoms = {wide, tall, tall}, .status = oplib::kInvalidArguments},

      {.type = "Localconvolution",  // each form reads its own key
       .settings = "convolution_param { kernel_size: 3 pad: 1 bias: true }",
       .bottoms = {{{1, 2, 1, 2}}, {{1, 10, 1, 2}, filters}},
       .tops = {{{1, 2, 1, 2}, {10.5, 12, 30.5, 34}}}},
      {.type = "Localconvolution",
       .settings = "convolution_param { kernel_size: 1 stride: 2 stride_2: 2 bias_term: false }",
       .bottoms = {single_pixel, single_pixel},
       .status = oplib::kNotImplemented},
      {.type = "Localconvolution",
       .settings = "convolution_param { kernel_size: 1 stride_1: 2 }",
       .bottoms = {single_pixel, single_pixel},
       .status = oplib::kNotImplemented,
       .forms = {Form::kText}},
  };
}

}  // namespace qmt::vrkwrapper
