// Gaussian blurs: the rows of an image are filtered first, then its columns.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <new>
#include <vector>

#include "imgcore/image.h"

namespace imgcore {

// `size` taps that add up to 1. Sigma 0 or below stands for one that suits the size; the smallest odd sizes then have
// simple fractions. Throws std::bad_alloc for negative sizes.
inline std::vector<float> GaussianKernel(int size, double sigma) {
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
  std::vector<T> filtered(size_t(out.height) * values), line(size_t(out.width + size - 1) * channels);
  std::vector<float> sum(values);
  const auto add = [&](float tap, const T* from) {
    for (int i = 0; i < values; ++i) sum[i] = std::fma(tap, static_cast<float>(from[i]), sum[i]);
  };
  for (int y = 0; y < out.height; ++y) {
    for (int x = 0; x < out.width + size - 1; ++x)
      std::copy_n(in.Row(y) + ptrdiff_t{channels} * Inside(x - before, out.width, mirror), channels,
                  &line[size_t(x) * channels]);
    std::fill(sum.begin(), sum.end(), 0.f);
    for (int i = 0; i < size; ++i) add(taps[i], &line[size_t(i) * channels]);
    std::transform(sum.begin(), sum.end(), &filtered[size_t(y) * values], store);
  }
  for (int y = 0; y < out.height; ++y) {
    std::fill(sum.begin(), sum.end(), 0.f);
    for (int i = 0; i < size; ++i) add(taps[i], &filtered[size_t(Inside(y - before + i, out.height, mirror)) * values]);
    std::transform(sum.begin(), sum.end(), out.Row(y), store);
  }
}

}  // namespace imgcore
