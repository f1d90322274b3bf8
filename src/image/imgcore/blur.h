// Gaussian blurs: the rows of an image are filtered first, then its columns.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <new>
#include <vector>

#include "image/imgcore/image.h"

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
    taps[size / 2 - 1] = taps[size / 2] = 0.5f;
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

// `store` turns sums into values, after the rows and again after the columns. `out` may be `in`.
template <class T, class Store>
void Blur(Image<const T> in, Image<T> out, int channels, const std::vector<float>& taps, Mirror mirror, Store store) {
  if (out.Empty() || taps.empty()) return;
  const int size = static_cast<int>(taps.size()), before = size / 2, values = out.width * channels;
  const int64_t padded = int64_t{out.width} + size - 1;
  std::vector<T> filtered(size_t(out.height) * values), line(padded * channels);
  std::vector<float> sum(values);
  const auto add = [&](float tap, const T* from) {
    for (int i = 0; i < values; ++i) sum[i] = std::fma(tap, static_cast<float>(from[i]), sum[i]);
  };
  for (int y = 0; y < out.height; ++y) {
    for (int64_t x = 0; x < padded; ++x)
      std::copy_n(in.Row(y) + ptrdiff_t{channels} * Inside(x - before, out.width, mirror), channels,
                  &line[x * channels]);
    std::fill(sum.begin(), sum.end(), 0.f);
    for (int i = 0; i < size; ++i) add(taps[i], &line[size_t(i) * channels]);
    std::transform(sum.begin(), sum.end(), &filtered[size_t(y) * values], store);
  }
  for (int y = 0; y < out.height; ++y) {
    std::fill(sum.begin(), sum.end(), 0.f);
    for (int i = 0; i < size; ++i)
      add(taps[i], &filtered[size_t(Inside(int64_t{y} - before + i, out.height, mirror)) * values]);
    std::transform(sum.begin(), sum.end(), out.Row(y), store);
  }
}

// Blurs of 3, 5 or 7 symmetric taps in one sweep, columns first, with mirrored borders (kReflect101). The image is
// higher and wider than half the taps. Nothing is rounded: 255 can become 254. Whole blocks of eight values are
// filtered with taps of 12 bits, the rest with floats; where the blocks end depends on the number of taps.
inline void BlurInOneSweep(Image<const uint8_t> in, Image<uint8_t> out, int channels, const std::vector<float>& taps) {
  const int radius = static_cast<int>(taps.size()) / 2, values = out.width * channels;
  const int in_blocks = radius == 3 && channels > 1 ? (values >= 20 ? (values - 12) / 8 * 8 : 0)
                                                    : (values >= 16 ? values / 8 * 8 - 8 : 0);
  std::vector<uint32_t> fixed_taps;
  for (float tap : taps) fixed_taps.push_back(static_cast<uint32_t>(tap * 4096));

  const auto sum = [&](auto value) {  // of value(-radius) to value(radius), fused in the order of the taps
    float total = std::fma(value(-radius), taps[0], value(1 - radius) * taps[1]);
    for (int i = 2; i <= 2 * radius; ++i) total = std::fma(value(i - radius), taps[i], total);
    return total;
  };
  const auto fixed_sum = [&](auto value) {
    uint32_t total = 0;
    for (int i = 0; i <= 2 * radius; ++i) total += fixed_taps[i] * value(i - radius);
    return total;
  };

  // The filtered columns of a row, times 4096 as integers. The floats hold the same, or levels for 3 taps.
  std::vector<uint32_t> fixed(values);
  std::vector<float> exact(values);
  for (int y = 0; y < out.height; ++y) {
    const uint8_t* rows[7];
    for (int i = 0; i <= 2 * radius; ++i) rows[i] = in.Row(Inside(y + i - radius, out.height, Mirror::kReflect101));
    for (int i = 0; i < values; ++i) {
      const auto column = [&](int step) { return rows[step + radius][i]; };
      exact[i] = sum([&](int step) { return static_cast<float>(column(step)); });
      fixed[i] = fixed_sum([&](int step) { return uint32_t{column(step)}; });
      if (radius == 1) continue;
      if (i >= values / 8 * 8)
        fixed[i] = radius == 2 ? static_cast<uint32_t>(exact[i] * 4096) : static_cast<uint32_t>(exact[i]) * 4096;
      exact[i] = static_cast<float>(fixed[i]);
    }
    for (int i = 0; i < values; ++i) {
      const auto near = [&](int step) {
        return Inside(i / channels + step, out.width, Mirror::kReflect101) * channels + i % channels;
      };
      out.Row(y)[i] = static_cast<uint8_t>(
          i < in_blocks
              ? fixed_sum([&](int step) { return fixed[near(step)]; }) >> 24
              : static_cast<uint32_t>(sum([&](int step) { return exact[near(step)]; })) >> (radius == 1 ? 0 : 12));
    }
  }
}

}  // namespace imgcore
