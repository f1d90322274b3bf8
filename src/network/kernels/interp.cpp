/*
 * Resizes planes bilinearly in two passes: an input row is first stretched to the output width,
 * then an output row is mixed from two stretched rows. Axis turns an output index into two input
 * positions and a weight, for rows and columns alike. The scratch holds the two stretched rows
 * and, behind them, the table of column positions, which is computed once and serves all planes.
 */
#include "network/kernels/interp.h"

#include <arm_neon.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "network/kernels/lanes.h"

namespace kernels {
namespace {

// Between which two positions an output lies.
struct Between {
  int low, high;
  float weight;  // of the high one
};
// Ties the size that callers reserve to the layout used in InterpBilinear: per output column one
// Between, and per float of an output row two stretched values.
static_assert(InterpScratchSize<1>(1) == sizeof(Between) + 2 * sizeof(float));

struct Axis {
  Axis(int extent, int out, Fit fit) : last(extent - 1), align_corners(fit == Fit::kCorners) {
    if (fit == Fit::kDouble)
      scale = 0.5f;
    else if (!align_corners)
      scale = static_cast<float>(extent) / static_cast<float>(out);
    else if (out > 1)
      scale = static_cast<float>(extent - 1) / static_cast<float>(out - 1);
  }
  Between Locate(int i) const {
    const auto place = static_cast<float>(i);
    // Pixel centres are matched unless corners are aligned. From 4 to 8 pixels the scale is 0.5:
    // output 0 falls on -0.25 and is held at input 0, output 1 on 0.25 mixes inputs 0 and 1 with
    // weight 0.25, and output 7 on 3.25 is held at input 3.
    const float at = align_corners ? scale * place : std::fma(place + 0.5f, scale, -0.5f);
    const auto low = static_cast<int64_t>(std::floor(at));
    if (low < 0) return {0, 0, 0};
    // At the last position low + 1 would lie outside the input, so both ends name the last one and
    // the weight is 0.
    if (low >= last) return {last, last, 0};
    return {static_cast<int>(low), static_cast<int>(low + 1), at - static_cast<float>(low)};
  }

  int last;
  bool align_corners;
  float scale = 0;
};

template <class V>
V Mix(V low, V high, float weight) {
  return Fma(high - low, All<V>(weight), low);
}

template <int kFloats>
auto LoadPixel(const float* row, int64_t x) {
  if constexpr (kFloats == 1)
    return row[x];
  else
    return vld1q_f32(row + 4 * x);
}
void StorePixel(float* row, int64_t x, float pixel) { row[x] = pixel; }
void StorePixel(float* row, int64_t x, float32x4_t pixel) { vst1q_f32(row + 4 * x, pixel); }

// Cores that run in order wait for every result. So the loops below load several pixels, then mix them, then store
// them.
template <int kFloats, int kPixels>
void ResizePixels(const float* row, const Between* columns, int64_t x, float* out) {
  decltype(LoadPixel<kFloats>(row, 0)) low[kPixels], high[kPixels];
  for (int i = 0; i < kPixels; ++i) {
    low[i] = LoadPixel<kFloats>(row, columns[x + i].low);
    high[i] = LoadPixel<kFloats>(row, columns[x + i].high);
  }
  for (int i = 0; i < kPixels; ++i) low[i] = Mix(low[i], high[i], columns[x + i].weight);
  for (int i = 0; i < kPixels; ++i) StorePixel(out, x + i, low[i]);
}

template <int kFloats>
void ResizeRow(const float* row, const Between* columns, int64_t out_w, float* out) {
  int64_t x = 0;
  for (; x + 4 <= out_w; x += 4) ResizePixels<kFloats, 4>(row, columns, x, out);
  for (; x < out_w; ++x) ResizePixels<kFloats, 1>(row, columns, x, out);
}

void MixRows(const float* low, const float* high, float weight, int64_t count, float* out) {
  int64_t done = 0;
  for (; done + 16 <= count; done += 16) {
    float32x4_t mixed[4];
    for (int i = 0; i < 4; ++i) mixed[i] = Mix(vld1q_f32(low + done + 4 * i), vld1q_f32(high + done + 4 * i), weight);
    for (int i = 0; i < 4; ++i) vst1q_f32(out + done + 4 * i, mixed[i]);
  }
  ForEach(done, count, [&](auto load, auto store) { store(out, Mix(load(low), load(high), weight)); });
}

}  // namespace

template <int kFloats>
void InterpBilinear(const float* in, int64_t planes, int h, int w, int out_h, int out_w, Fit fit, float* scratch,
                    float* out) {
  const int64_t in_row = int64_t{kFloats} * w, out_row = int64_t{kFloats} * out_w;
  // At equal sizes the other fits map each output onto its own input, so a copy will do. kDouble
  // keeps its scale of 0.5 whatever the sizes, and must be computed.
  if (h == out_h && w == out_w && fit != Fit::kDouble) {
    std::copy_n(in, planes * h * in_row, out);
    return;
  }
  const Axis vertical(h, out_h, fit), horizontal(w, out_w, fit);
  auto* const columns = reinterpret_cast<Between*>(scratch + 2 * out_row);
  for (int x = 0; x < out_w; ++x) columns[x] = horizontal.Locate(x);

  struct Resized {
    float* values;
    int row = -1;  // of the plane, that they were made from
  };
  for (int64_t plane = 0; plane < planes; ++plane, in += h * in_row) {
    // Row numbers count within a plane, so the buffers are marked empty for each new one;
    // otherwise a row of the plane before would be taken for a match.
    Resized low{scratch}, high{scratch + out_row};
    const auto hold = [&](Resized& resized, int row) {
      if (resized.row != row) ResizeRow<kFloats>(in + row * in_row, columns, out_w, resized.values);
      resized.row = row;
      return resized.values;
    };
    for (int y = 0; y < out_h; ++y, out += out_row) {
      const Between rows = vertical.Locate(y);
      // Reuses the old high row when it becomes the low one. Doubling a height of 4, outputs 1 and
      // 2 both mix rows 0 and 1; output 3 needs 1 and 2, swaps, and stretches only row 2.
      if (rows.low == high.row) std::swap(low, high);
      const float* const first = hold(low, rows.low);
      // With weight 0 the high row does not count, so it is not stretched and the first row stands
      // in for it.
      MixRows(first, rows.weight != 0 ? hold(high, rows.high) : first, rows.weight, out_row, out);
    }
  }
}
template void InterpBilinear<1>(const float*, int64_t, int, int, int, int, Fit, float*, float*);
template void InterpBilinear<4>(const float*, int64_t, int, int, int, int, Fit, float*, float*);

}  // namespace kernels
