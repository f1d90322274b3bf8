// Gaussian blurs from their definition.
#pragma once

#include <cmath>
#include <vector>

#include "image/imgcore/test_image.h"

namespace blur_check {

// Which pixel of a row or column stands for one outside, such as a b c d beyond d.
inline int Reflect101(int at, int size) {  // c b a
  while (size > 1 && (at < 0 || at >= size)) at = at < 0 ? -at : 2 * size - 2 - at;
  return size > 1 ? at : 0;
}
inline int Reflect(int at, int size) {  // d c b
  while (at < 0 || at >= size) at = at < 0 ? -at - 1 : 2 * size - 1 - at;
  return at;
}
inline int Replicate(int at, int size) { return std::clamp(at, 0, size - 1); }  // d d d

template <class T>
void ExpectBlurred(const TestImage<T>& in, const TestImage<T>& out, int size, double sigma, int (*inside)(int, int),
                   double error) {
  std::vector<double> taps;
  for (int i = 0; i < size; ++i) taps.push_back(std::exp(-std::pow((i - (size - 1) / 2.0) / sigma, 2) / 2));
  ExpectStored(
      out, 0.5,
      [&](int x, int y, int c) {
        double sum = 0, weights = 0;
        for (int i = 0; i < size; ++i)
          for (int j = 0; j < size; ++j) {
            const double weight = taps[i] * taps[j];
            sum += weight * in.At(inside(x - size / 2 + i, in.width), inside(y - size / 2 + j, in.height), c);
            weights += weight;
          }
        return sum / weights;
      },
      error);
}

}  // namespace blur_check
