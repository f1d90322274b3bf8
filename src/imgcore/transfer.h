// Moves pixels to other places: crop, quarter turns, split and merge of channels. C is the number of channels.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>

#include "imgcore/image.h"
#include "imgcore/numeric.h"

namespace imgcore {

template <int C, class T>
void CopyRows(Image<const T> in, Image<T> out) {
  if (out.Empty()) return;
  for (int y = 0; y < out.height; ++y) std::memcpy(out.Row(y), in.Row(y), sizeof(T) * C * out.width);
}

// Copies with every value multiplied. `half` is added to scaled bytes before they are cut: 0.5 rounds.
template <int C, class T>
void ScaleRows(Image<const T> in, Image<T> out, float scale, float half = 0.5f) {
  if (scale == 1) return CopyRows<C>(in, out);
  for (int y = 0; y < out.height; ++y) {
    const T* from = in.Row(y);
    T* to = out.Row(y);
    for (ptrdiff_t x = 0; x < ptrdiff_t{C} * out.width; ++x) {
      if constexpr (sizeof(T) == 1) {
        const float value = std::fma(scale, static_cast<float>(from[x]), half);
        to[x] = value > 0 ? static_cast<T>(std::min(value, 255.f)) : T{0};
      } else {
        to[x] = from[x] * scale;
      }
    }
  }
}

// Output pixel (x, y) takes the pixel x * right + y * down values after `start`. Squares of 64 pixels keep the source
// in the cache when it is read across its rows.
template <int C, class T>
void Walk(const T* start, ptrdiff_t right, ptrdiff_t down, Image<T> out) {
  constexpr int kTile = 64;
  for (int top = 0; top < out.height; top += kTile)
    for (int left = 0; left < out.width; left += kTile)
      for (int y = top; y < std::min(top + kTile, out.height); ++y) {
        const T* from = start + y * down + left * right;
        T* to = out.Row(y) + ptrdiff_t{C} * left;
        for (int n = std::min(kTile, out.width - left); n > 0; --n, from += right, to += C)
          for (int c = 0; c < C; ++c) to[c] = from[c];
      }
}

// Clockwise by 90, 180 or 270 degrees; other angles write nothing. An output larger than the turned image is cut where
// it would read before the source.
template <int C, class T>
void Rotate(Image<const T> in, Image<T> out, int degree) {
  if (out.Empty()) return;
  const T* last_row = in.Row(in.height - ptrdiff_t{1});
  const ptrdiff_t last_pixel = ptrdiff_t{C} * (in.width - 1);
  switch (degree) {
    case 90:
      out.width = std::min(out.width, in.height);
      return Walk<C>(last_row, -in.stride, C, out);
    case 180:
      out.width = std::min(out.width, in.width);
      out.height = std::min(out.height, in.height);
      return Walk<C>(last_row + last_pixel, -C, -in.stride, out);
    case 270:
      out.height = std::min(out.height, in.width);
      return Walk<C>(in.data + last_pixel, in.stride, -C, out);
  }
}

// Mirrors rows (left and right), their order, or both. Works in place when both strides are equal: whatever changes
// places with each other is read before it is written.
template <int C, class T>
void Flip(Image<const T> in, Image<T> out, bool left_right, bool up_down) {
  for (int top = 0; top < (up_down ? (out.height + 1) / 2 : out.height); ++top) {
    const int bottom = up_down ? out.height - 1 - top : top;
    const T *from_top = in.Row(top), *from_bottom = in.Row(bottom);
    T *to_top = out.Row(top), *to_bottom = out.Row(bottom);
    for (ptrdiff_t x = 0; x < (left_right ? (out.width + 1) / 2 : out.width); ++x)
      for (ptrdiff_t c = 0; c < C; ++c) {
        const ptrdiff_t left = C * x + c, right = left_right ? C * (out.width - 1 - x) + c : left;
        const T a = from_top[left], b = from_top[right], d = from_bottom[left], e = from_bottom[right];
        to_top[left] = e;
        to_top[right] = d;
        to_bottom[left] = b;
        to_bottom[right] = a;
      }
  }
}

// `planes` are C planes of one stride.
template <int C, class T>
void Split(Image<const T> in, ptrdiff_t stride, T* const* planes) {
  for (int y = 0; y < in.height; ++y) {
    const T* from = in.Row(y);
    T* to[C];
    for (int c = 0; c < C; ++c) to[c] = planes[c] + y * stride;
    for (ptrdiff_t x = 0; x < in.width; ++x)
      for (int c = 0; c < C; ++c) to[c][x] = from[C * x + c];
  }
}

template <int C, class T>
void Merge(const T* const* planes, ptrdiff_t stride, Image<T> out) {
  for (int y = 0; y < out.height; ++y) {
    const T* from[C];
    for (int c = 0; c < C; ++c) from[c] = planes[c] + y * stride;
    T* to = out.Row(y);
    for (ptrdiff_t x = 0; x < out.width; ++x)
      for (int c = 0; c < C; ++c) to[C * x + c] = from[c][x];
  }
}

}  // namespace imgcore
