/*
 * Lists cases for layers that pool a plane and for those that spread it out again. PoolingCases
 * runs nothing: its caller gets settings, bottoms and expected tops, or an expected status or log,
 * as data. A few blobs serve several entries, so the effect of a setting shows in the difference
 * between their tops. Bottoms that give only extents count up from 1, as the expected maxima show,
 * so a value tells its position.
 */
#include <bit>

#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {

LayerCases PoolingCases() {
  // Places are integers in a blob of floats.
  const auto places = [](std::initializer_list<uint32_t> numbers) {
    // The bits are kept, not the value: place 9 becomes a float of about 1.3e-44. Hence the case
    // that expects places as a top sets its tolerance to 0, as a usual margin would take one small
    // place for another.
    Floats values;
    for (uint32_t number : numbers) values.push_back(std::bit_cast<float>(number));
    return values;
  };
  // With padding 1, a 2 by 2 window on `ones` covers one cell and three of padding. AVE divides by
  // 1 and gives 1, while AVE_COUNT_INCLUDE_PADDING divides by 4 and gives 0.25.
  const Blob plane = {{1, 1, 3, 5}}, ones = {{1, 1, 2, 2}, {1, 1, 1, 1}}, pair = {{1, 1, 1, 2}, {36, 72}};
  // Each value is a multiple of 9, so averages over a 3 by 3 kernel stay whole: where all four
  // windows overlap, the top has (36 + 72 + 108 + 144) / 9 = 40.
  const Blob square = {{1, 1, 2, 2}, {36, 72, 108, 144}};
  // In the second case (8 + 2 - 3) / 4 = 1.75 is rounded down to 1, which gives 1 + 1 = 2 columns.
  return {
      {.type = "Pooling",
       .settings = "pooling_param { kernel_size: 2 stride: 2 }",
       .bottoms = {plane},
       .tops = {{{1, 1, 2, 3}, {7, 9, 10, 12, 14, 15}}}},
      {.type = "Pooling",
       .settings = "pooling_param { kernel_h: 2 kernel_w: 3 stride_h: 1 stride_w: 4 pad_w: 1 ceil_mode: false }",
       .bottoms = {{{1, 1, 3, 8}}},  // rounding up would give a third column
       .tops = {{{1, 1, 2, 2}, {10, 14, 18, 22}}, {{1, 1, 2, 2}, places({9, 13, 17, 21})}},
       .tolerance = 0},
      {.type = "Pooling",
       .settings = "pooling_param { pool: AVE kernel_size: 2 stride: 2 pad: 1 }",
       .bottoms = {ones},
       .tops = {ones, {ones.nchw, {0, 0, 0, 0}}}},
      {.type = "Pooling",
       .settings = "pooling_param { pool: AVE_COUNT_INCLUDE_PADDING kernel_size: 2 stride: 2 pad: 1 }",
       .bottoms = {ones},
       .tops = {{ones.nchw, {0.25, 0.25, 0.25, 0.25}}}},
      {.type = "Pooling",
       .settings = "pooling_param { pool: AVE_COUNT_EXCLUDE_PADDING global_pooling: true }",
       .bottoms = {{{1, 2, 2, 3}}},
       .tops = {{{1, 2, 1, 1}, {3.5, 9.5}}}},
      {.type = "Pooling",
       .settings = "pooling_param { pool: STOCHASTIC global_pooling: true }",
       .bottoms = {plane},
       .tops = {{{1, 1, 1, 1}, {15}}},
       .log = "Pool mode IS NOT SUPPORTED"},
      {.type = "Pooling",
       .settings = "pooling_param { kernel_size: 1 stride_w: 2 }",
       .bottoms = {plane},
       .tops = {{{1, 1, 3, 3}, {1, 3, 5, 6}}},
       .forms = {Form::kText}},
      {.type = "Pooling",
       .settings = "pooling_param { kernel_size: 1 stride_w: 2 }",
       .bottoms = {plane},
       .status = oplib::kInvalidArguments,
       .forms = {Form::kMessage}},

      {.type = "PoolingSpecific",
       .settings = "poolingspecific_param { pool: MAX spe_w: 3 spe_h: 2 }",
       .bottoms = {{{1, 1, 3, 8}}},  // the spare row and column of the windows lie before the plane
       .tops = {{{1, 1, 2, 3}, {2, 5, 8, 18, 21, 24}}}},
      {.type = "PoolingSpecific",
       .settings = "poolingspecific_param { pool: AVE spe_w: 2 spe_h: 1 }",
       .bottoms = {{{1, 1, 2, 4}}},
       .tops = {{{1, 1, 1, 2}, {3.5, 5.5}}}},

      {.type = "Unpooling",
       .settings = "unpooling_param { kernel_h: 2 kernel_w: 3 stride_h: 1 stride_w: 2 }",
       .bottoms = {square},
       .tops = {{{1, 1, 3, 5}, {36, 0, 72, 0, 0, 108, 0, 144, 0, 0, 0, 0, 0, 0, 0}}}},
      {.type = "Unpooling",
       .settings = "unpooling_param { kernel_size: 4 stride: 3 pad_h: 1 pad_w: 2 }",
       .bottoms = {square},
       .tops = {{{1, 1, 5, 3}, {36, 72, 0, 0, 0, 0, 108, 144, 0, 0}}}},
      {.type = "Unpooling",  // half a pair does not count
       .settings = "unpooling_param { unpool_size: 2 unpool_h: 5 }",
       .bottoms = {pair},
       .tops = {{{1, 1, 2, 2}, {36, 72, 0, 0}}},
       .forms = {Form::kMessage}},
      {.type = "Unpooling",  // the last place lies outside
       .bottoms = {{{1, 2, 1, 2}}, {{1, 2, 1, 2}, places({3, 0, 1, 6})}, {{1, 1, 2, 3}}},
       .tops = {{{1, 2, 2, 3}, {2, 0, 0, 1, 0, 0, 0, 3, 0, 0, 0, 0}}}},
      {.type = "Unpooling",
       .settings = "unpooling_param { unpool: AVE kernel_size: 3 stride: 2 pad: 1 }",
       .bottoms = {square},
       .tops = {{{1, 1, 3, 3}, {4, 12, 8, 16, 40, 24, 12, 28, 16}}}},
      {.type = "Unpooling",
       .settings = "unpooling_param { unpool: METHOD_2 kernel_size: 2 unpool_h: 1 unpool_w: 4 }",
       .bottoms = {pair},
       .tops = {{{1, 1, 1, 4}, {36, 108, 72, 0}}}},
  };
}

}  // namespace qmt::vrkwrapper
