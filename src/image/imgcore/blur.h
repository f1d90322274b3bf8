// Gaussian blurs: the rows of an image are filtered first, then its columns.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <new>
#include <vector>

#include "image/imgcore/image.h"
#include "image/imgcore/neon.h"

namespace imgcore {

// `size` taps that add up to 1. Sigma 0 or below stands for one that suits the size; the smallest odd sizes then have
// simple fractions. Throws std::bad_alloc for negative sizes.
inline std::vector<float> GetGaussianKernel(int size, double sigma) {
  constexpr float kSmall[4][7] = {{1},
                                  {0.25f, 0.5f, 0.25f},
                                  {0.0625f, 0.25f, 0.375f, 0.25f, 0.0625f},
                                  {0.03125f, 0.109375f, 0.21875f, 0.28125f, 0.21875f, 0.109375f, 0.03125f}};
  if (size < 0) throw std::bad_alloc();
  std::vector<float> taps(size);
  if (size <= 7 && size % 2 != 0 && sigma <= 0) {
    std::copy_n(kSmall[size / 2], size, taps.begin());
    return taps;
  }
  const double middle = (size - 1) * 0.5;
  if (!(sigma > 0)) sigma = std::fma(std::fma(size - 1, 0.5, -1.0), 0.3, 0.8);
  const double scale = -0.5 / (sigma * sigma);
  double sum = 0;
  for (int i = 0; i < size; ++i) {
    taps[i] = static_cast<float>(std::exp(scale * (i - middle) * (i - middle)));
    sum += taps[i];
  }
  if (sum == 0 && size > 0) {  // an even size and a tiny sigma: all the weight lies between the two middle taps
    taps[size / 2 - 1] = 0.5f;
    taps[size / 2] = 0.5f;
    return taps;
  }
  for (float& tap : taps) tap = static_cast<float>(tap * (1 / sum));
  return taps;
}

// What filters read outside the image, written as columns before a b c d.
enum class Mirror {
  kReplicate,  // a a a
  kReflect,    // c b a
  kReflect101  // d c b
};

// The position from 0 to size - 1 that stands for any other one.
inline int Inside(int64_t position, int size, Mirror mirror) {
  if (mirror == Mirror::kReplicate || size == 1) return static_cast<int>(std::clamp<int64_t>(position, 0, size - 1));
  const int edge = mirror == Mirror::kReflect;  // counts twice
  while (position < 0 || position >= size)
    position = position < 0 ? -position - edge : 2 * int64_t{size} - 2 + edge - position;
  return static_cast<int>(position);
}

// Fills so many pixels before and after a row with those that stand for them.
template <class T>
void MirrorEnds(T* row, int width, int channels, int before, int after, Mirror mirror) {
  const auto fill = [&](int64_t x) {
    const T* from = row + ptrdiff_t{channels} * Inside(x, width, mirror);
    for (int c = 0; c < channels; ++c) row[channels * x + c] = from[c];
  };
  for (int x = 1; x <= before; ++x) fill(-x);
  for (int x = 0; x < after; ++x) fill(int64_t{width} + x);
}

// Blur works on whole runs of values; its lines are filled up to that.
inline constexpr int kBlurRun = 32;
using BlurSums = float32x4_t[kBlurRun / 4];

// sums[i] = taps[0] * lines[0][at + i] + taps[1] * lines[1][at + i] + ..., from 0 and fused in this order.
inline void WeighLines(const std::vector<float>& taps, const float* const* lines, size_t at, BlurSums& sums) {
  for (float32x4_t& sum : sums) sum = vdupq_n_f32(0);
  for (const float tap : taps) {
    const float* values = *lines + at;
    ++lines;
    for (int i = 0; i < kBlurRun / 4; ++i) sums[i] = vfmaq_n_f32(sums[i], Load<float32x4_t>(values + 4 * i), tap);
  }
}

// Sums as values of the image, held in floats: bytes are rounded, halves up, and there is no negative zero.
template <class T>
void StoreSums(const BlurSums& sums, float* out) {
  for (int i = 0; i < kBlurRun / 4; ++i)
    Store(out + 4 * i, sizeof(T) == 1 ? vrndq_f32(sums[i] + 0.5f) : sums[i] + 0.0f);
}
template <class T>
void StoreSums(const BlurSums& sums, uint8_t* out) {
  for (int i = 0; i < kBlurRun / 4; i += 4) {
    const auto words = [&](int k) { return vreinterpretq_u16_u32(vcvtq_u32_f32(sums[i + k] + 0.5f)); };
    Store(out + 4 * i, vqmovn_high_u16(vqmovn_u16(vuzp1q_u16(words(0), words(1))), vuzp1q_u16(words(2), words(3))));
  }
}

// For bytes or floats, with taps that are not negative and add up to 1. Bytes are rounded after the rows and again
// after the columns. `out` may be `in`.
template <class T>
void Blur(Image<const T> in, Image<T> out, int channels, const std::vector<float>& taps, Mirror mirror) {
  if (out.Empty() || taps.empty()) return;
  const int size = static_cast<int>(taps.size()), before = size / 2;
  const size_t values = size_t(out.width) * channels, room = (values + kBlurRun - 1) / kBlurRun * kBlurRun;
  std::vector<float> line(room + size_t(size) * channels);
  std::vector<const float*> shifted(size), rows(size);  // what each tap reads, along the line and down the rows
  for (int k = 0; k < size; ++k) shifted[k] = &line[size_t(k) * channels];
  float* const first_pixel = &line[size_t(before) * channels];
  // The last rows that were filtered: all that an output row can need.
  const int kept = static_cast<int>(std::min<int64_t>(int64_t{2} * before + 1, out.height));
  std::vector<float> filtered(kept * room);
  std::vector<T> result(room);

  BlurSums sums;
  for (int y = 0, next = 0; y < out.height; ++y) {
    for (; next < out.height && next - y <= before; ++next) {
      std::copy_n(in.Row(next), values, first_pixel);
      MirrorEnds(first_pixel, out.width, channels, before, size - 1 - before, mirror);
      float* const row = &filtered[next % kept * room];
      for (size_t at = 0; at < room; at += kBlurRun) {
        WeighLines(taps, shifted.data(), at, sums);
        StoreSums<T>(sums, row + at);
      }
    }
    for (int k = 0; k < size; ++k)
      rows[k] = &filtered[Inside(int64_t{y} - before + k, out.height, mirror) % kept * room];
    for (size_t at = 0; at < room; at += kBlurRun) {
      WeighLines(taps, rows.data(), at, sums);
      StoreSums<T>(sums, &result[at]);
    }
    std::copy_n(result.data(), values, out.Row(y));
  }
}

// Blurs of 3, 5 or 7 symmetric taps in one sweep, columns first, with mirrored borders (kReflect101). The image is
// higher and wider than half the taps. Nothing is rounded: 255 can become 254. Whole blocks of eight values are
// filtered with taps of 12 bits, the rest with floats; where the blocks end depends on the number of taps.
template <int kRadius>
class Sweep {
 public:
  static void Run(Image<const uint8_t> in, Image<uint8_t> out, int channels, const std::vector<float>& taps) {
    Sweep sweep(out.width, channels, taps);
    for (int y = 0; y < out.height; ++y) {
      const uint8_t* rows[kTaps];
      for (int k = 0; k < kTaps; ++k) rows[k] = in.Row(Inside(y + k - kRadius, out.height, Mirror::kReflect101));
      sweep.FilterColumns(rows);
      sweep.FilterRow(out.Row(y));
    }
  }

 private:
  static constexpr int kTaps = 2 * kRadius + 1;

  Sweep(int width, int channels, const std::vector<float>& taps)
      : width_(width),
        channels_(channels),
        values_(width * channels),
        margin_(kRadius * channels),
        fixed_(values_ + 2 * margin_),
        exact_(fixed_.size()) {
    in_blocks_ = std::max(kRadius == 3 && channels > 1 ? (values_ - 12) / 8 * 8 : values_ / 8 * 8 - 8, 0);
    for (int k = 0; k < kTaps; ++k) {
      taps_[k] = taps[k];
      fixed_taps_[k] = static_cast<uint16_t>(taps[k] * 4096);
    }
  }

  // Of value(0) to value(kTaps - 1), fused in the order of the taps.
  float ExactSum(auto value) const {
    float sum = std::fma(value(0), taps_[0], value(1) * taps_[1]);
    for (int k = 2; k < kTaps; ++k) sum = std::fma(value(k), taps_[k], sum);
    return sum;
  }

  void FilterColumns(const uint8_t* const (&rows)[kTaps]) {
    uint32_t* __restrict const fixed = &fixed_[margin_];
    float* const exact = &exact_[margin_];
    const int values = values_;
    const auto taps = fixed_taps_;
    for (int i = 0; i < values; ++i) {
      uint32_t sum = uint32_t{taps[kRadius]} * uint16_t{rows[kRadius][i]};
      for (int k = 0; k < kRadius; ++k)
        sum += uint32_t{taps[k]} * static_cast<uint16_t>(rows[k][i] + rows[kTaps - 1 - k][i]);
      fixed[i] = sum;
    }
    for (int i = std::max(in_blocks_ - margin_, 0); i < values; ++i) {
      if (kRadius == 1 || i >= values / 8 * 8)
        exact[i] = ExactSum([&](int k) { return static_cast<float>(rows[k][i]); });
      if (kRadius == 1) continue;
      if (i >= values / 8 * 8)
        fixed[i] = kRadius == 2 ? static_cast<uint32_t>(exact[i] * 4096) : static_cast<uint32_t>(exact[i]) * 4096;
      exact[i] = static_cast<float>(fixed[i]);
    }
    MirrorEnds(fixed, width_, channels_, kRadius, kRadius, Mirror::kReflect101);
    MirrorEnds(exact, width_, channels_, kRadius, kRadius, Mirror::kReflect101);
  }

  void FilterRow(uint8_t* __restrict out) const {
    const uint32_t* const fixed = fixed_.data();
    const ptrdiff_t step = channels_, in_blocks = in_blocks_;
    const auto taps = fixed_taps_;
    for (ptrdiff_t i = 0; i < in_blocks; ++i) {
      uint32_t sum = taps[kRadius] * fixed[i + kRadius * step];
      for (int k = 0; k < kRadius; ++k) sum += taps[k] * (fixed[i + k * step] + fixed[i + (kTaps - 1 - k) * step]);
      out[i] = static_cast<uint8_t>(sum >> 24);
    }
    for (ptrdiff_t i = in_blocks; i < values_; ++i) {
      const float sum = ExactSum([&](int k) { return exact_[i + k * step]; });
      out[i] = static_cast<uint8_t>(static_cast<uint32_t>(sum) >> (kRadius == 1 ? 0 : 12));
    }
  }

  const int width_, channels_, values_, margin_;
  int in_blocks_;  // values of a row that are filtered with integers
  std::array<float, kTaps> taps_;
  std::array<uint16_t, kTaps> fixed_taps_;
  // The filtered columns of a row between its mirrored margins, times 4096 as integers. The floats hold the same, or
  // levels for 3 taps, but only what the values after the blocks read.
  std::vector<uint32_t> fixed_;
  std::vector<float> exact_;
};

inline void BlurInOneSweep(Image<const uint8_t> in, Image<uint8_t> out, int channels, const std::vector<float>& taps) {
  const auto run = taps.size() == 3 ? Sweep<1>::Run : taps.size() == 5 ? Sweep<2>::Run : Sweep<3>::Run;
  run(in, out, channels, taps);
}

}  // namespace imgcore
