// Compares warped images with their definition.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "image/imgcore/test_image.h"

namespace warp_check {

// Matrices without a 0 or equal entries. The affine one leads to whole 64ths of a pixel.
inline constexpr std::array<float, 9> kAffine = {0.75f, -0.25f, 2.515625f, 0.5f, 1.25f, -7.015625f, 0, 0, 1};
inline constexpr std::array<float, 9> kPerspective = {0.8137f, -0.3071f, 5.033f,  0.3519f, 0.9023f,
                                                      -4.107f, 0.0021f,  0.0013f, 1.0907f};

// What lies outside the source.
enum class Outside { kValue, kNearestPixel, kUnchanged };

// Where positions in the source are moved to before it is looked at.
inline double ToPixel(double position) { return std::floor(position + 0.5); }
inline double ToNearest32nd(double position) { return std::floor(position * 32 + 0.5) / 32; }
inline double DownTo32nd(double position) { return std::floor(position * 32) / 32; }
inline double Exactly(double position) { return position; }

struct Warp {
  std::array<float, 9> matrix;  // from output pixels to source positions
  double (*place)(double);
  double half = 0.5;  // is added to results before they are cut to bytes

  double Position(int axis, int x, int y) const {
    const auto row = [&](int i) {
      return std::fma(matrix[i], static_cast<float>(x), std::fma(matrix[i + 1], static_cast<float>(y), matrix[i + 2]));
    };
    return place(row(3 * axis) / row(6));
  }
};

template <class Tin, class Tout>
void ExpectWarped(const TestImage<Tin>& in, const TestImage<Tout>& out, const Warp& warp, Outside outside,
                  std::array<double, 4> value = {}) {
  ExpectStored(out, warp.half, [&](int x, int y, int c) {
    const double at_x = warp.Position(0, x, y), at_y = warp.Position(1, x, y);
    const int left = static_cast<int>(std::floor(at_x)), top = static_cast<int>(std::floor(at_y));
    double sum = 0;
    for (int n = 0; n < (warp.place == ToPixel ? 1 : 4); ++n) {
      const int column = left + n % 2, row = top + n / 2;
      const int near_column = std::clamp(column, 0, in.width - 1), near_row = std::clamp(row, 0, in.height - 1);
      const bool inside = column == near_column && row == near_row;
      if (!inside && outside == Outside::kUnchanged) return double{TestImage<Tout>::kGap};
      const double part = (1 - std::abs(at_x - column)) * (1 - std::abs(at_y - row));
      sum += part * (inside || outside == Outside::kNearestPixel ? in.At(near_column, near_row, c) : value[c]);
    }
    return sum;
  });
}

}  // namespace warp_check
