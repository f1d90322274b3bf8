// Pixel layouts, and the conversions that look at one pixel at a time.
#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "image/imgcore/neon.h"
#include "image/imgcore/numeric.h"

namespace imgcore {

template <class T>
struct Colour {
  T b, g, r, a;
};

template <class T>
constexpr T kOpaque = std::is_floating_point_v<T> ? T{1} : T{255};

// Values of one type, named by their order in memory. A layout without alpha reads as opaque.
template <int kChannels, int kB, int kG, int kR, int kA = -1>
struct Interleaved {
  static constexpr int kSize = kChannels;

  template <class T>
  static constexpr Colour<T> Load(const T* pixel) {
    if constexpr (kA < 0) {
      return {pixel[kB], pixel[kG], pixel[kR], kOpaque<T>};
    } else {
      return {pixel[kB], pixel[kG], pixel[kR], pixel[kA]};
    }
  }
  template <class T>
  static constexpr void Store(T* pixel, Colour<T> colour) {
    pixel[kB] = colour.b;
    pixel[kG] = colour.g;
    pixel[kR] = colour.r;
    if constexpr (kA >= 0) pixel[kA] = colour.a;
  }

  // Sixteen pixels at once, opaque when stored.
  static Colour<uint8x16_t> Load16(const uint8_t* pixels) {
    const auto in = LoadChannels<kSize>(pixels);
    return {in.val[kB], in.val[kG], in.val[kR], vdupq_n_u8(255)};
  }
  static void Store16(uint8_t* pixels, uint8x16_t b, uint8x16_t g, uint8x16_t r) {
    if constexpr (kSize == 3) {
      uint8x16x3_t out;
      out.val[kB] = b;
      out.val[kG] = g;
      out.val[kR] = r;
      vst3q_u8(pixels, out);
    } else {
      uint8x16x4_t out;
      out.val[kB] = b;
      out.val[kG] = g;
      out.val[kR] = r;
      out.val[kA] = vdupq_n_u8(255);
      vst4q_u8(pixels, out);
    }
  }
};
using Gray = Interleaved<1, 0, 0, 0>;
using Bgr = Interleaved<3, 0, 1, 2>;
using Rgb = Interleaved<3, 2, 1, 0>;
using Bgra = Interleaved<4, 0, 1, 2, 3>;
using Rgba = Interleaved<4, 2, 1, 0, 3>;
using Abgr = Interleaved<4, 1, 2, 3, 0>;
using Argb = Interleaved<4, 3, 2, 1, 0>;

// Bit fields in a word of two bytes: alpha (if any) on top, then red, green and blue.
enum class ByteOrder { kLowFirst, kHighFirst };
enum class Widen { kZeros, kRepeat };  // what fills the bits below a field that becomes a byte

template <int kAlpha, int kRed, int kGreen, int kBlue, ByteOrder kOrder = ByteOrder::kLowFirst,
          Widen kWiden = Widen::kRepeat>
struct Packed16 {
  static constexpr int kSize = 2;

  static constexpr Colour<int> Fields(const uint8_t* pixel) {
    const int word = kOrder == ByteOrder::kLowFirst ? pixel[0] | pixel[1] << 8 : pixel[0] << 8 | pixel[1];
    return {word & ((1 << kBlue) - 1), word >> kBlue & ((1 << kGreen) - 1),
            word >> (kBlue + kGreen) & ((1 << kRed) - 1), word >> (kBlue + kGreen + kRed)};
  }
  // From fields, or from sums of 2^kMoreBits of them.
  template <int kMoreBits = 0>
  static constexpr Colour<uint8_t> ToBytes(Colour<int> field) {
    return {ToByte<kBlue + kMoreBits>(field.b), ToByte<kGreen + kMoreBits>(field.g), ToByte<kRed + kMoreBits>(field.r),
            ToByte<kAlpha>(field.a)};
  }
  static constexpr Colour<uint8_t> Load(const uint8_t* pixel) { return ToBytes(Fields(pixel)); }
  static constexpr void Store(uint8_t* pixel, Colour<uint8_t> colour) {
    const int word = ((colour.a >> (8 - kAlpha) << kRed | colour.r >> (8 - kRed)) << kGreen | colour.g >> (8 - kGreen))
                         << kBlue |
                     colour.b >> (8 - kBlue);
    pixel[kOrder == ByteOrder::kHighFirst] = static_cast<uint8_t>(word);
    pixel[kOrder == ByteOrder::kLowFirst] = static_cast<uint8_t>(word >> 8);
  }

 private:
  template <int kBits>
  static constexpr uint8_t ToByte(int field) {
    if constexpr (kBits == 0) return 255;
    if constexpr (kBits == 1) return field ? 255 : 0;
    const int high = field << (8 - kBits);
    return static_cast<uint8_t>(kWiden == Widen::kZeros ? high : high | high >> kBits);
  }
};
using Argb1555 = Packed16<1, 5, 5, 5>;
using Argb4444 = Packed16<4, 4, 4, 4>;

// Four layouts go by the name of RGB565. These names tell the order of the bytes, and the colours from the high bits
// of the word down. Where zeros fill up the bytes, white is read as 248 and 252, elsewhere as 255.
using LittleEndianRgb565 = Packed16<0, 5, 6, 5>;
using ZeroFilledLittleEndianRgb565 = Packed16<0, 5, 6, 5, ByteOrder::kLowFirst, Widen::kZeros>;
using BigEndianRgb565 = Packed16<0, 5, 6, 5, ByteOrder::kHighFirst, Widen::kZeros>;
struct LittleEndianBgr565 {  // is only written
  static constexpr int kSize = 2;
  static constexpr void Store(uint8_t* pixel, Colour<uint8_t> colour) {
    LittleEndianRgb565::Store(pixel, {.b = colour.r, .g = colour.g, .r = colour.b, .a = colour.a});
  }
};

// Writes convert(colour, grouped) for each pixel. `grouped` is true_type for the columns that fill whole groups of
// kGroup, where some conversions round differently. A pixel is read before its place is written, so layouts that do not
// grow can be converted in place.
template <class In, class Out, int kGroup = 1, class T, class Convert>
void MapRows(int height, int width, ptrdiff_t in_stride, const T* in, ptrdiff_t out_stride, T* out, Convert convert) {
  for (int y = 0; y < height; ++y, in += in_stride, out += out_stride) {
    const ptrdiff_t grouped = width / kGroup * kGroup;
    for (ptrdiff_t x = 0; x < grouped; ++x) {
      Out::Store(out + x * Out::kSize, convert(In::Load(in + x * In::kSize), std::true_type()));
    }
    for (ptrdiff_t x = grouped; x < width; ++x) {
      Out::Store(out + x * Out::kSize, convert(In::Load(in + x * In::kSize), std::false_type()));
    }
  }
}

template <class In, class Out, class T>
void ConvertRows(int height, int width, ptrdiff_t in_stride, const T* in, ptrdiff_t out_stride, T* out) {
  MapRows<In, Out>(height, width, in_stride, in, out_stride, out, [](Colour<T> colour, auto) { return colour; });
}

template <class In, class Out, class T>
void ConvertRow(const T* in, T* out, int width) {
  ConvertRows<In, Out>(1, width, 0, in, 0, out);
}

template <class T>
constexpr Colour<T> GrayColour(T gray) {
  return {gray, gray, gray, kOpaque<T>};
}

// Of sixteen pixels: the first eight, and the others. The weights add up to 256 at most.
inline uint16x8x2_t WeightedSums(Colour<uint8x16_t> c, Colour<uint8_t> weights) {
  const uint8x16_t blue = vdupq_n_u8(weights.b), green = vdupq_n_u8(weights.g), red = vdupq_n_u8(weights.r);
  uint16x8_t low = vmull_u8(vget_low_u8(c.b), vget_low_u8(blue)), high = vmull_high_u8(c.b, blue);
  low = vmlal_u8(low, vget_low_u8(c.g), vget_low_u8(green));
  high = vmlal_high_u8(high, c.g, green);
  low = vmlal_u8(low, vget_low_u8(c.r), vget_low_u8(red));
  high = vmlal_high_u8(high, c.r, red);
  return {low, high};
}

// The weights add up to 256: white stays 255.
inline constexpr Colour<uint8_t> kGrayWeights = {.b = 29, .g = 150, .r = 77, .a = 0};

inline uint8_t GrayOf(Colour<uint8_t> c) {
  return static_cast<uint8_t>((kGrayWeights.b * c.b + kGrayWeights.g * c.g + kGrayWeights.r * c.r + 128) >> 8);
}
inline uint8x16_t GrayOf(Colour<uint8x16_t> c) {
  const uint16x8x2_t sums = WeightedSums(c, kGrayWeights);
  return vrshrn_high_n_u16(vrshrn_n_u16(sums.val[0], 8), sums.val[1], 8);
}

// Luma with 14 fractional bits.
inline constexpr Colour<int> kFineWeights = {.b = 1868, .g = 9617, .r = 4899, .a = 0};

inline uint8_t FineLuma(Colour<uint8_t> c) {
  return static_cast<uint8_t>((kFineWeights.b * c.b + kFineWeights.g * c.g + kFineWeights.r * c.r + 8192) >> 14);
}
// The upper and the lower bytes of the weights each make a sum of 16 bits. The last eight bits cannot reach the result.
inline uint8x16_t FineLuma(Colour<uint8x16_t> c) {
  const uint16x8x2_t upper = WeightedSums(c, {kFineWeights.b / 256, kFineWeights.g / 256, kFineWeights.r / 256, 0});
  const uint16x8x2_t lower = WeightedSums(c, {kFineWeights.b % 256, kFineWeights.g % 256, kFineWeights.r % 256, 0});
  const auto sum = [&](int half) { return vsraq_n_u16(upper.val[half], lower.val[half], 8); };
  return vrshrn_high_n_u16(vrshrn_n_u16(sum(0), 6), sum(1), 6);
}

// gray(colour) takes one pixel or sixteen.
template <class In, class ToGray>
void GrayRow(const uint8_t* in, uint8_t* out, ptrdiff_t width, ToGray gray) {
  if (width < 1) return;
  uint8_t* const end = out + width;
  if constexpr (In::kSize >= 3) {
    for (uint8_t* const stop = end - width % 32; out != stop; in += 32 * In::kSize, out += 32) {
      const uint8x16_t first = gray(In::Load16(in));  // two vectors, so that neither waits for itself
      const uint8x16_t second = gray(In::Load16(in + 16 * In::kSize));
      Store(out, first);
      Store(out + 16, second);
    }
    for (; end - out >= 16; in += 16 * In::kSize, out += 16) Store(out, gray(In::Load16(in)));
  }
  for (; out != end; in += In::kSize, ++out) *out = gray(In::Load(in));
}

template <class In>
void FineLumaRow(const uint8_t* in, uint8_t* out, ptrdiff_t width) {
  GrayRow<In>(in, out, width, [](auto colour) { return FineLuma(colour); });
}

template <class In>
void GrayRows(int height, int width, ptrdiff_t in_stride, const uint8_t* in, ptrdiff_t out_stride, uint8_t* out) {
  for (int y = 0; y < height; ++y, in += in_stride, out += out_stride)
    GrayRow<In>(in, out, width, [](auto colour) { return GrayOf(colour); });
}

// The sum starts at green in whole groups of eight columns and at blue in the rest: the last bit can differ.
template <class In>
void GrayRows(int height, int width, ptrdiff_t in_stride, const float* in, ptrdiff_t out_stride, float* out) {
  MapRows<In, Gray, 8>(height, width, in_stride, in, out_stride, out, [](Colour<float> c, auto grouped) {
    constexpr float kBlue = 0.114f, kGreen = 0.587f, kRed = 0.299f;
    if constexpr (grouped) return GrayColour(std::fma(kRed, c.r, std::fma(kBlue, c.b, kGreen * c.g)));
    return GrayColour(std::fma(kGreen, c.g, std::fma(kRed, c.r, kBlue * c.b)));
  });
}

}  // namespace imgcore
