// Values of resized images from their definition, before they are stored.
#pragma once

#include <algorithm>
#include <cmath>

#include "image/imgcore/test_image.h"

namespace resize_check {

// Pixel centres keep their place, and what lies between them is blended.
template <class T>
double Bilinear(const TestImage<T>& in, const TestImage<T>& out, int x, int y, int c) {
  const double at_x = std::clamp((x + 0.5) * in.width / out.width - 0.5, 0., in.width - 1.);
  const double at_y = std::clamp((y + 0.5) * in.height / out.height - 0.5, 0., in.height - 1.);
  double sum = 0;
  for (int row = static_cast<int>(at_y); row < std::min(at_y + 1, 1. * in.height); ++row)
    for (int column = static_cast<int>(at_x); column < std::min(at_x + 1, 1. * in.width); ++column)
      sum += in.At(column, row, c) * (1 - std::abs(at_x - column)) * (1 - std::abs(at_y - row));
  return sum;
}

// The mean of what an output pixel covers.
template <class T>
double AreaMean(const TestImage<T>& in, const TestImage<T>& out, int x, int y, int c) {
  const double wide = 1. * in.width / out.width, high = 1. * in.height / out.height;
  const auto part = [](int pixel, double start, double size) {
    return std::max(std::min(pixel + 1., start + size) - std::max(1. * pixel, start), 0.);
  };
  double sum = 0;
  for (int row = static_cast<int>(y * high); row < std::min((y + 1) * high, 1. * in.height); ++row)
    for (int column = static_cast<int>(x * wide); column < std::min((x + 1) * wide, 1. * in.width); ++column)
      sum += in.At(column, row, c) * part(column, x * wide, wide) * part(row, y * high, high);
  return sum / (wide * high);
}

}  // namespace resize_check
