#include "network/runtime/kernels/interp.h"

#include <arm_neon.h>

#include <cmath>
#include <utility>

namespace vrk {
namespace {

// Between which two positions an output lies.
struct Between {
  int low, high;
  float weight;  // of the high one
};

Between Locate(int i, int extent, int out, bool align_corners) {
  const float scale = !align_corners ? static_cast<float>(extent) / static_cast<float>(out)
                      : out > 1      ? static_cast<float>(extent - 1) / static_cast<float>(out - 1)
                                     : 0;
  const float at = align_corners ? scale * static_cast<float>(i) : std::fma(static_cast<float>(i) + 0.5f, scale, -0.5f);
  const int low = static_cast<int>(std::floor(at));
  if (low < 0) return {0, 0, 0};
  if (low >= extent - 1) return {extent - 1, extent - 1, 0};
  return {low, low + 1, at - static_cast<float>(low)};
}

float32x4_t Mix(float32x4_t low, float32x4_t high, float weight) {
  return vfmaq_n_f32(low, vsubq_f32(high, low), weight);
}

}  // namespace

uint64_t InterpScratchSize(int out_w) { return uint64_t(out_w) * (sizeof(Between) + 2 * sizeof(float32x4_t)); }

void InterpBilinear(const float* in, int64_t planes, int h, int w, int out_h, int out_w, bool align_corners,
                    float* scratch, float* out) {
  if (h == out_h && w == out_w) {
    std::memcpy(out, in, 4 * sizeof(float) * planes * h * w);
    return;
  }
  float *low = scratch, *high = scratch + int64_t{4} * out_w;  // two rows, resized to the new width
  auto* const columns = reinterpret_cast<Between*>(scratch + int64_t{8} * out_w);
  for (int x = 0; x < out_w; ++x) columns[x] = Locate(x, w, out_w, align_corners);
  for (int64_t plane = 0; plane < planes; ++plane, in += int64_t{4} * h * w) {
    int low_row = -1, high_row = -1;  // what the two hold
    const auto resize = [&](int row, float* to) {
      const float* from = in + int64_t{4} * row * w;
      for (int x = 0; x < out_w; ++x) {
        const auto [left, right, weight] = columns[x];
        vst1q_f32(to + 4 * x, Mix(vld1q_f32(from + 4 * left), vld1q_f32(from + 4 * right), weight));
      }
      return row;
    };
    for (int y = 0; y < out_h; ++y) {
      const Between rows = Locate(y, h, out_h, align_corners);
      if (rows.low == high_row) std::swap(low, high), std::swap(low_row, high_row);
      if (rows.low != low_row) low_row = resize(rows.low, low);
      if (rows.high != high_row && rows.weight != 0) high_row = resize(rows.high, high);
      const float* const second = rows.weight != 0 ? high : low;
      for (int x = 0; x < out_w; ++x, out += 4)
        vst1q_f32(out, Mix(vld1q_f32(low + 4 * x), vld1q_f32(second + 4 * x), rows.weight));
    }
  }
}

int InterpKernel::Init(const uint32_t* words, uint32_t bytes) {
  if (int status = ReadParams(words, bytes, &words_)) return status;
  return InputCount() == 2 || words_.height != 0 ? kOk : kInvalidData;
}

int InterpKernel::Reshape() {
  const auto [n, c, h, w] = Input().dims;
  if (words_.height == 0 && words_.width == 0) return Output().SetDims(n, c, Input(1).dims[2], Input(1).dims[3]);
  return Output().SetDims(n, c, words_.height, words_.width);
}

int InterpKernel::Execute() {
  const auto [n, c, h, w] = Input().dims;
  InterpBilinear(Input().Data(), n * ((c + 3) / 4), h, w, Output().dims[2], Output().dims[3], words_.align_corners,
                 Scratch(), Output().Data());
  return kOk;
}

}  // namespace vrk
