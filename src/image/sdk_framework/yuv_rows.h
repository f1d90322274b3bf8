// Kernels between rows of pixels and rows of YUV samples. A source is only read and does not overlap the destination.
// Widths count pixels; below 1 nothing is written.
//
// Most names stand for an instance of a template. `bgra...` and the like name the bytes of a pixel in memory order; the
// 16-bit layouts are little-endian words.
#pragma once

#include <cstddef>
#include <cstdint>

#include "image/imgcore/yuv420.h"

namespace imgbase {

template <class Pixel>
constexpr auto* kLumaOf = imgcore::LumaRow<imgcore::kViewEncoder, Pixel>;
template <class Pixel, class Sampler>
constexpr auto* kChromaOf = imgcore::ChromaRow<imgcore::kViewEncoder, Pixel, Sampler, imgcore::Chroma::kPlanes>;

// (pixels, luma, width)
inline constexpr auto bgraRowToLuma = kLumaOf<imgcore::Bgra>;
inline constexpr auto argbRowToLuma = kLumaOf<imgcore::Argb>;
inline constexpr auto rgbaRowToLuma = kLumaOf<imgcore::Rgba>;
inline constexpr auto abgrRowToLuma = kLumaOf<imgcore::Abgr>;
inline constexpr auto bgrRowToLuma = kLumaOf<imgcore::Bgr>;
inline constexpr auto rgbRowToLuma = kLumaOf<imgcore::Rgb>;
inline constexpr auto rgb565RowToLuma = kLumaOf<imgcore::LittleEndianRgb565>;
inline constexpr auto argb1555RowToLuma = kLumaOf<imgcore::Argb1555>;
inline constexpr auto argb4444RowToLuma = kLumaOf<imgcore::Argb4444>;
inline constexpr auto bgraRowToLumaJfif = imgcore::LumaRow<imgcore::kJfifEncoder, imgcore::Bgra>;

// (first row of pixels, bytes to the second row, U, V, width): one sample for each 2 x 2 block.
inline constexpr auto bgraRowsToChroma420 = kChromaOf<imgcore::Bgra, imgcore::Mean>;
inline constexpr auto argbRowsToChroma420 = kChromaOf<imgcore::Argb, imgcore::Mean>;
inline constexpr auto rgbaRowsToChroma420 = kChromaOf<imgcore::Rgba, imgcore::Mean>;
inline constexpr auto abgrRowsToChroma420 = kChromaOf<imgcore::Abgr, imgcore::Mean>;
inline constexpr auto bgrRowsToChroma420 = kChromaOf<imgcore::Bgr, imgcore::Mean>;
inline constexpr auto rgbRowsToChroma420 = kChromaOf<imgcore::Rgb, imgcore::Mean>;
inline constexpr auto rgb565RowsToChroma420 = kChromaOf<imgcore::LittleEndianRgb565, imgcore::FieldSum>;
inline constexpr auto argb1555RowsToChroma420 = kChromaOf<imgcore::Argb1555, imgcore::FieldSum>;
inline constexpr auto argb4444RowsToChroma420 = kChromaOf<imgcore::Argb4444, imgcore::FieldSum>;
inline constexpr auto bgraRowsToChroma420Jfif =
    imgcore::ChromaRow<imgcore::kJfifEncoder, imgcore::Bgra, imgcore::RoundedMean, imgcore::Chroma::kPlanes>;

// One sample for each kGroup pixels of a row, from their mean. The last group can be smaller.
template <int kGroup>
void BgraRowToChroma(const uint8_t* in, uint8_t* u, uint8_t* v, int width) {
  for (int x = 0; x < width; x += kGroup) {
    const int count = std::min(kGroup, width - x);
    imgcore::Colour<int> sum = {};
    for (int i = 0; i < count; ++i, in += 4) sum = imgcore::Sum(sum, imgcore::Bgra::Load(in));
    const imgcore::Colour<int> mean = {sum.b / count, sum.g / count, sum.r / count, 0};
    constexpr auto& kSet = imgcore::kViewEncoder;
    *u++ = imgcore::ClampToByte(imgcore::Weigh(kSet.u, kSet.shift, mean) + 128);
    *v++ = imgcore::ClampToByte(imgcore::Weigh(kSet.v, kSet.shift, mean) + 128);
  }
}
inline constexpr auto bgraRowToChroma444 = BgraRowToChroma<1>;
inline constexpr auto bgraRowToChroma422 = BgraRowToChroma<2>;
inline constexpr auto bgraRowToChroma411 = BgraRowToChroma<4>;

template <class Pixel>
constexpr auto* kFromI420 = imgcore::DecodeRow<imgcore::kViewDecoder, Pixel, imgcore::Chroma::kPlanes>;

// (Y, U, V, pixels, width); two pixels share a chroma sample.
inline constexpr auto i420RowToARGB = kFromI420<imgcore::Argb>;
inline constexpr auto i420RowToBGRA = kFromI420<imgcore::Bgra>;
inline constexpr auto i420RowToRGBA = kFromI420<imgcore::Rgba>;
inline constexpr auto i420RowToABGR = kFromI420<imgcore::Abgr>;
inline constexpr auto i420RowToBGR = kFromI420<imgcore::Bgr>;
inline constexpr auto i420RowToRGB = kFromI420<imgcore::Rgb>;
inline constexpr auto i420RowToARGB4444 = kFromI420<imgcore::Argb4444>;
inline constexpr auto i420RowToARGB1555 = kFromI420<imgcore::Argb1555>;
inline constexpr auto i420RowToRGB565 = kFromI420<imgcore::LittleEndianRgb565>;

template <int kShare>  // pixels for each chroma sample
void YuvRowToBgra(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint8_t* out, int width) {
  for (ptrdiff_t x = 0; x < width; ++x) {
    imgcore::Bgra::Store(out + 4 * x, imgcore::Decode<imgcore::kViewDecoder>(y[x], u[x / kShare], v[x / kShare]));
  }
}
inline constexpr auto i444RowToBGRA = YuvRowToBgra<1>;
inline constexpr auto i411RowToBGRA = YuvRowToBgra<4>;
inline constexpr auto i400RowToBGRA = imgcore::ConvertRow<imgcore::Gray, imgcore::Bgra, uint8_t>;

// (Y, chroma pairs, pixels, width)
template <class Pixel, imgcore::Chroma kOrder>
void PairsRowTo(const uint8_t* y, const uint8_t* pairs, uint8_t* out, int width) {
  constexpr int kU = kOrder == imgcore::Chroma::kPairsVu;
  imgcore::DecodeRow<imgcore::kViewDecoder, Pixel, kOrder>(y, pairs + kU, pairs + 1 - kU, out, width);
}
inline constexpr auto nv12RowToBGRA = PairsRowTo<imgcore::Bgra, imgcore::Chroma::kPairsUv>;
inline constexpr auto nv21RowToBGRA = PairsRowTo<imgcore::Bgra, imgcore::Chroma::kPairsVu>;
inline constexpr auto nv21RowToRGBA = PairsRowTo<imgcore::Rgba, imgcore::Chroma::kPairsVu>;
inline constexpr auto nv12RowToRGB565 = PairsRowTo<imgcore::LittleEndianRgb565, imgcore::Chroma::kPairsUv>;
inline constexpr auto nv21RowToRGB565 = PairsRowTo<imgcore::LittleEndianRgb565, imgcore::Chroma::kPairsVu>;

// Packed 4:2:2: two pixels in four bytes, Y U Y V (kLuma 0) or U Y V Y (kLuma 1).
template <int kLuma>
void PackedRowToBgra(const uint8_t* in, uint8_t* out, int width) {
  for (ptrdiff_t x = 0; x < width; ++x) {
    const uint8_t* chroma = in + x / 2 * 4 + 1 - kLuma;
    imgcore::Bgra::Store(out + 4 * x, imgcore::Decode<imgcore::kViewDecoder>(in[2 * x + kLuma], chroma[0], chroma[2]));
  }
}
inline constexpr auto yuy2RowToBGRA = PackedRowToBgra<0>;
inline constexpr auto uyvyRowToBGRA = PackedRowToBgra<1>;

template <int kLuma>
void PackedRowToLuma(const uint8_t* in, uint8_t* y, int width) {
  for (ptrdiff_t x = 0; x < width; ++x) y[x] = in[2 * x + kLuma];
}
inline constexpr auto yuy2RowToLuma = PackedRowToLuma<0>;
inline constexpr auto uyvyRowToLuma = PackedRowToLuma<1>;

// The mean of two rows, `stride` bytes apart, rounded up.
template <int kLuma>
void PackedRowsToChroma(const uint8_t* in, int stride, uint8_t* u, uint8_t* v, int width) {
  for (ptrdiff_t k = 0; 2 * k < width; ++k) {
    const uint8_t *top = in + 4 * k + 1 - kLuma, *bottom = top + stride;
    u[k] = (top[0] + bottom[0] + 1) >> 1;
    v[k] = (top[2] + bottom[2] + 1) >> 1;
  }
}
inline constexpr auto yuy2RowsToChroma420 = PackedRowsToChroma<0>;
inline constexpr auto uyvyRowsToChroma420 = PackedRowsToChroma<1>;

inline void yuy2RowToChroma422(const uint8_t* in, uint8_t* u, uint8_t* v, int width) {
  yuy2RowsToChroma420(in, 0, u, v, width);
}
inline void uyvyRowToChroma422(const uint8_t* in, uint8_t* u, uint8_t* v, int width) {
  uyvyRowsToChroma420(in, 0, u, v, width);
}

// (Y, U, V, packed pixels, width). An odd width repeats its last luma.
template <int kLuma>
void PackRow(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint8_t* out, int width) {
  for (ptrdiff_t x = 0; x < width; x += 2, out += 4) {
    out[kLuma] = y[x];
    out[kLuma + 2] = y[x + 1 < width ? x + 1 : x];
    out[1 - kLuma] = u[x / 2];
    out[3 - kLuma] = v[x / 2];
  }
}
inline constexpr auto i422RowToYUY2 = PackRow<0>;
inline constexpr auto i422RowToUYVY = PackRow<1>;

// Chroma pairs from two rows, and back. `count` counts pairs.
inline void interleaveChromaRow(const uint8_t* first, const uint8_t* second, uint8_t* out, int count) {
  for (ptrdiff_t i = 0; i < count; ++i) {
    out[2 * i] = first[i];
    out[2 * i + 1] = second[i];
  }
}
inline void deinterleaveChromaRow(const uint8_t* in, uint8_t* first, uint8_t* second, int count) {
  for (ptrdiff_t i = 0; i < count; ++i) {
    first[i] = in[2 * i];
    second[i] = in[2 * i + 1];
  }
}
inline void reverseChromaRowToPlanes(const uint8_t* in, uint8_t* first, uint8_t* second, int count) {
  for (ptrdiff_t i = 0; i < count; ++i) {
    first[i] = in[2 * (count - 1 - i)];
    second[i] = in[2 * (count - 1 - i) + 1];
  }
}

}  // namespace imgbase
