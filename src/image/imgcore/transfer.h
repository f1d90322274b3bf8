// Moves pixels to other places: crop, quarter turns, split and merge of channels. C is the number of channels.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "image/imgcore/image.h"
#include "image/imgcore/neon.h"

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

// Output pixel (x, y) takes the pixel x * right + y * down values after `start`.
template <int C, class T>
void CopyPixels(const T* start, ptrdiff_t right, ptrdiff_t down, Image<T> out) {
  for (int y = 0; y < out.height; ++y) {
    const T* from = start + y * down;
    T* to = out.Row(y);
    int x = 0;
    if constexpr (C * sizeof(T) == 3) {
      // Compilers turn other pixels round in vectors by themselves.
      for (; right == -3 && x + 16 <= out.width; x += 16, from -= 48, to += 48) {
        uint8x16x3_t pixels = vld3q_u8(from - 45);
        for (uint8x16_t& channel : pixels.val) {
          channel = vrev64q_u8(channel);
          channel = vextq_u8(channel, channel, 8);
        }
        vst3q_u8(to, pixels);
      }
    }
    for (; x < out.width; ++x, from += right, to += C) std::memcpy(to, from, C * sizeof(T));
  }
}

// The same where the source runs down its rows as the output runs along its own. Blocks of four columns and of as many
// rows as fit 16 bytes of the source are turned in registers. Answers how many rows are done; `below` more follow.
template <int C, class T>
int TurnBlocks(const T* start, ptrdiff_t right, ptrdiff_t down, Image<T> out, int below) {
  constexpr int kPixel = C * sizeof(T), kRows = kPixel == 3 ? 4 : 16 / kPixel;
  // Where the pixels of each output row lie in the 16 bytes of four source rows. When `down` leads back, the last pixel
  // ends the 16 bytes.
  uint8_t places[kRows][16] = {};
  for (int row = 0; row < kRows; ++row)
    for (int i = 0; i < 4 * kPixel; ++i) {
      const int first = down > 0 ? row * kPixel : 16 - (row + 1) * kPixel;
      places[row][i] = static_cast<uint8_t>(i / kPixel * 16 + first + i % kPixel);
    }
  const int width = out.width / 4 * 4;
  const ptrdiff_t step = right * static_cast<ptrdiff_t>(sizeof(T)), first_byte = down > 0 ? 0 : kPixel - 16;
  int y = 0;
  for (; y + kRows <= out.height && (out.height + below - y) * kPixel >= 16; y += kRows) {
    const uint8_t* from = reinterpret_cast<const uint8_t*>(start + y * down) + first_byte;
    for (int x = 0; x < width; x += 4, from += 4 * step) {
      const uint8x16x4_t block = {Load<uint8x16_t>(from), Load<uint8x16_t>(from + step),
                                  Load<uint8x16_t>(from + 2 * step), Load<uint8x16_t>(from + 3 * step)};
      for (int row = 0; row < kRows; ++row) {
        const uint8x16_t pixels = vqtbl4q_u8(block, Load<uint8x16_t>(places[row]));
        StoreFirst<4 * kPixel>(out.Row(y + row) + ptrdiff_t{C} * x, pixels);
      }
    }
    CopyPixels<C>(start + y * down + width * right, right, down,
                  Image<T>{kRows, out.width - width, out.stride, out.Row(y) + ptrdiff_t{C} * width});
  }
  return y;
}

// CopyPixels in squares of 64 pixels, which keep the source in the cache when it is read across its rows.
template <int C, class T>
void Walk(const T* start, ptrdiff_t right, ptrdiff_t down, Image<T> out) {
  constexpr int kTile = 64;
  for (int top = 0; top < out.height; top += kTile)
    for (int left = 0; left < out.width; left += kTile) {
      const T* from = start + top * down + left * right;
      Image<T> tile{std::min(kTile, out.height - top), std::min(kTile, out.width - left), out.stride,
                    out.Row(top) + ptrdiff_t{C} * left};
      if constexpr (C * sizeof(T) <= 4) {
        if (down == C || down == -C) {
          const int done = TurnBlocks<C>(from, right, down, tile, out.height - top - tile.height);
          from += done * down;
          tile = {tile.height - done, tile.width, tile.stride, tile.Row(done)};
        }
      }
      CopyPixels<C>(from, right, down, tile);
    }
}

// Clockwise by 90, 180 or 270 degrees; other angles write nothing. An output larger than the turned image is cut where
// it would read before the source.
template <int C, class T>
void Rotate(Image<const T> in, Image<T> out, int degree) {
  if (out.Empty()) return;
  const T* last_row = in.Row(in.height - ptrdiff_t{1});
  const ptrdiff_t last_pixel = ptrdiff_t{C} * (in.width - 1);
  if (degree == 180) {
    out.width = std::min(out.width, in.width);
    out.height = std::min(out.height, in.height);
    return Walk<C>(last_row + last_pixel, -C, -in.stride, out);
  }
  if (degree != 90 && degree != 270) return;
  const bool clockwise = degree == 90;
  if (clockwise)
    out.width = std::min(out.width, in.height);
  else
    out.height = std::min(out.height, in.width);
  Walk<C>(clockwise ? last_row : in.data + last_pixel, clockwise ? -in.stride : in.stride, clockwise ? C : -C, out);
}

// 48 bytes hold whole pixels of every size. Where each comes from when the pixels change their order.
template <int kPixel>
constexpr std::array<uint8_t, 48> kMirroredPlaces = [] {
  static_assert(48 % kPixel == 0);
  std::array<uint8_t, 48> places{};
  for (int i = 0; i < 48; ++i) places[i] = static_cast<uint8_t>(48 - (i / kPixel + 1) * kPixel + i % kPixel);
  return places;
}();

// The first `count` pixels of the upper row change places with the same ones of the lower row, or with its last ones in
// reverse. Both are read before either is written.
template <int kPixel, bool kMirror>
void ExchangePixels(const void* upper_in, const void* lower_in, void* upper_out, void* lower_out, int width,
                    int count) {
  const auto *from_upper = static_cast<const uint8_t*>(upper_in), *from_lower = static_cast<const uint8_t*>(lower_in);
  auto *to_upper = static_cast<uint8_t*>(upper_out), *to_lower = static_cast<uint8_t*>(lower_out);
  const ptrdiff_t row = ptrdiff_t{kPixel} * width, end = ptrdiff_t{kPixel} * count;
  const uint8x16x3_t places = vld1q_u8_x3(kMirroredPlaces<kPixel>.data());
  ptrdiff_t at = 0;
  for (; at + 48 <= end; at += 48) {
    const ptrdiff_t opposite = kMirror ? row - at - 48 : at;
    const uint8x16x3_t upper = vld1q_u8_x3(from_upper + at), lower = vld1q_u8_x3(from_lower + opposite);
    for (int i = 0; i < 3; ++i)
      Store(to_upper + at + 16 * i, kMirror ? vqtbl3q_u8(lower, places.val[i]) : lower.val[i]);
    for (int i = 0; i < 3; ++i)
      Store(to_lower + opposite + 16 * i, kMirror ? vqtbl3q_u8(upper, places.val[i]) : upper.val[i]);
  }
  using Pixel = std::array<uint8_t, kPixel>;
  for (; at < end; at += kPixel) {
    const ptrdiff_t opposite = kMirror ? row - at - kPixel : at;
    const Pixel upper = Load<Pixel>(from_upper + at), lower = Load<Pixel>(from_lower + opposite);
    Store(to_upper + at, lower);
    Store(to_lower + opposite, upper);
  }
}

// Mirrors rows (left and right), their order, or both. Works in place when both strides are equal.
template <int C, class T>
void Flip(Image<const T> in, Image<T> out, bool left_right, bool up_down) {
  if (out.Empty()) return;
  const auto exchange = left_right ? ExchangePixels<C * sizeof(T), true> : ExchangePixels<C * sizeof(T), false>;
  for (int top = 0; top < (up_down ? (out.height + 1) / 2 : out.height); ++top) {
    const int bottom = up_down ? out.height - 1 - top : top;
    const int count = left_right && top == bottom ? (out.width + 1) / 2 : out.width;  // the halves of one row
    exchange(in.Row(top), in.Row(bottom), out.Row(top), out.Row(bottom), out.width, count);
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
