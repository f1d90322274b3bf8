// Filters, transformed and packed as the left operands of the products: one matrix for each of the n * n positions of a
// tile, in bands of eight output channels and a last one of four.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "base/numeric.h"
#include "network/kernels/winograd/family.h"

namespace kernels::winograd {

// G * g * GT; in each sum the terms follow one another, every one fused.
template <class F>
void TransformFilter(const float* g, float (&out)[F::n][F::n]) {
  const auto row = [](const float* x, int64_t stride, int i) {
    float sum = 0;
    for (int k = 0; k < F::r; ++k)
      if (F::kG[i][k] != 0) sum = std::fma(F::kG[i][k], x[k * stride], sum);
    return sum;
  };
  for (int i = 0; i < F::n; ++i) {
    float columns[F::r];
    for (int c = 0; c < F::r; ++c) columns[c] = row(g + c, F::r, i);
    for (int j = 0; j < F::n; ++j) out[i][j] = row(columns, 1, j);
  }
}

// The filters of `in` input and `out` output channels. Both are filled up to multiples of 4 with zeros.
template <class F>
void PackBlock(const float* raw, int64_t out_stride, int64_t in, int64_t out, float* packed) {
  const int64_t rows = base::RoundUp<int64_t>(out, 4), depth = base::RoundUp<int64_t>(in, 4);
  std::fill_n(packed, F::n * F::n * rows * depth, 0.0f);
  for (int64_t o = 0; o < out; ++o) {
    const int64_t band = o / 8 * 8, width = std::min<int64_t>(8, rows - band);
    for (int64_t i = 0; i < in; ++i) {
      float filter[F::n][F::n];
      TransformFilter<F>(raw + o * out_stride + i * F::r * F::r, filter);
      float* at = packed + band * depth + i * width + o - band;
      for (int position = 0; position < F::n * F::n; ++position, at += rows * depth)
        *at = filter[position / F::n][position % F::n];
    }
  }
}

// All filters, in blocks of out_block output channels and inside them blocks of in_block input channels.
template <class F>
void PackAll(const float* raw, int64_t in, int64_t in_block, int64_t out, int64_t out_block, float* packed) {
  for (int64_t o = 0; o < out; o += out_block)
    for (int64_t i = 0; i < in; i += in_block) {
      const int64_t ins = std::min(in_block, in - i), outs = std::min(out_block, out - o);
      PackBlock<F>(raw + (o * in + i) * F::r * F::r, in * F::r * F::r, ins, outs, packed);
      packed += F::n * F::n * base::RoundUp<int64_t>(ins, 4) * base::RoundUp<int64_t>(outs, 4);
    }
}

}  // namespace kernels::winograd
