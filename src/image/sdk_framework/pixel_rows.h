// Kernels over rows of pixels: layouts, blending, effects, edges, box means. A source is only read and does not overlap
// the destination. Widths count pixels where nothing else is said; below 1 nothing is written.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "base/numeric.h"
#include "image/imgcore/pixel.h"

namespace imgbase {

template <class In, class Out>
constexpr auto* kRowTo = imgcore::ConvertRow<In, Out, uint8_t>;

// (pixels, pixels, width)
inline constexpr auto bgrRowToBGRA = kRowTo<imgcore::Bgr, imgcore::Bgra>;
inline constexpr auto rgbRowToBGRA = kRowTo<imgcore::Rgb, imgcore::Bgra>;
inline constexpr auto rgb565RowToBGRA = kRowTo<imgcore::LittleEndianRgb565, imgcore::Bgra>;
inline constexpr auto argb1555RowToBGRA = kRowTo<imgcore::Argb1555, imgcore::Bgra>;
inline constexpr auto argb4444RowToBGRA = kRowTo<imgcore::Argb4444, imgcore::Bgra>;
inline constexpr auto grayRowToBGRA = kRowTo<imgcore::Gray, imgcore::Bgra>;
inline constexpr auto bgraRowToBGR = kRowTo<imgcore::Bgra, imgcore::Bgr>;
inline constexpr auto bgraRowToRGB = kRowTo<imgcore::Bgra, imgcore::Rgb>;
inline constexpr auto bgraRowToRGB565 = kRowTo<imgcore::Bgra, imgcore::LittleEndianRgb565>;
inline constexpr auto bgraRowToARGB1555 = kRowTo<imgcore::Bgra, imgcore::Argb1555>;
inline constexpr auto bgraRowToARGB4444 = kRowTo<imgcore::Bgra, imgcore::Argb4444>;

inline void reverseByteRow(const uint8_t* in, uint8_t* out, int width) {
  for (ptrdiff_t i = 0; i < width; ++i) out[i] = in[width - 1 - i];
}
inline void reversePixelRow(const uint8_t* in, uint8_t* out, int width) {
  for (ptrdiff_t i = 0; i < width; ++i) std::memcpy(out + 4 * i, in + 4 * (width - 1 - i), 4);
}
inline void copyBytes(const uint8_t* in, uint8_t* out, int count) {
  if (count > 0) std::memcpy(out, in, count);
}
inline void fillBytes(uint8_t* out, int value, int count) {
  if (count > 0) std::memset(out, value, count);
}
inline void fillPixels32(uint8_t* out, uint32_t value, int width, int stride, int height) {
  for (int row = 0; row < height; ++row, out += stride) {
    for (ptrdiff_t x = 0; x < width; ++x) std::memcpy(out + 4 * x, &value, 4);
  }
}

// The kernels below take pixels of four bytes. Where they use alpha, it is byte 3.

// Calls change(i) with the index of each pixel's first byte.
template <class Change>
void ForPixels(int width, Change change) {
  for (ptrdiff_t i = 0; i < ptrdiff_t{4} * width; i += 4) change(i);
}
// Sets each byte of a row to value(i).
template <class Value>
void SetBytes(uint8_t* out, ptrdiff_t count, Value value) {
  for (ptrdiff_t i = 0; i < count; ++i) out[i] = static_cast<uint8_t>(value(i));
}

// a * b / 255, nearly, for bytes: both are repeated to 16 bits.
constexpr uint32_t MultiplyFractions(uint32_t a, uint32_t b) { return (a * 257) * (b * 257) >> 24; }

// A premultiplied front over a back; the result is opaque.
inline void compositeBGRARow(const uint8_t* front, const uint8_t* back, uint8_t* out, int width) {
  ForPixels(width, [=](ptrdiff_t i) {
    SetBytes(out + i, 3, [=](ptrdiff_t c) { return front[i + c] + ((256 - front[i + 3]) * back[i + c] >> 8); });
    out[i + 3] = 255;
  });
}

inline void premultiplyBGRARow(const uint8_t* in, uint8_t* out, int width) {
  ForPixels(width, [=](ptrdiff_t i) {
    SetBytes(out + i, 3, [=](ptrdiff_t c) { return MultiplyFractions(in[i + c], in[i + 3]); });
    out[i + 3] = in[i + 3];
  });
}

inline int InverseAlpha(int alpha) {  // 65536 / alpha, nearly
  if (alpha < 2) return alpha * 65535;
  return alpha == 255 ? 256 : 65536 / alpha;
}

inline void unpremultiplyBGRARow(const uint8_t* in, uint8_t* out, int width) {
  ForPixels(width, [=](ptrdiff_t i) {
    const int inverse = InverseAlpha(in[i + 3]);
    SetBytes(out + i, 3, [=](ptrdiff_t c) { return std::min(255, in[i + c] * inverse >> 8); });
    out[i + 3] = in[i + 3];
  });
}

// A row of an integral image from the row above it: four sums for each pixel. Sums wrap, differences stay right.
inline void integralImageRow(const uint8_t* in, int32_t* sums, const int32_t* previous, int width) {
  uint32_t row[4] = {};
  for (ptrdiff_t i = 0; i < ptrdiff_t{4} * width; ++i) {
    row[i % 4] += in[i];
    sums[i] = static_cast<int32_t>(row[i % 4] + static_cast<uint32_t>(previous[i]));
  }
}

// Means of boxes between two rows of an integral image. `box` is their width in sums, four for each pixel.
inline void integralRowsToBoxMean(const int32_t* upper, const int32_t* lower, int box, int area, uint8_t* out,
                                  int count) {
  const float scale = 1 / static_cast<float>(area);
  const auto at = [](const int32_t* sums, ptrdiff_t i) { return static_cast<uint32_t>(sums[i]); };
  SetBytes(out, ptrdiff_t{4} * count, [=](ptrdiff_t i) {
    const uint32_t sum = at(lower, i + box) + at(upper, i) - at(lower, i) - at(upper, i + box);
    return base::Saturate<uint32_t>(static_cast<float>(static_cast<int32_t>(sum)) * scale);
  });
}

// The pixels under (u, v), (u + du, v + dv) and so on. Nothing checks that they lie inside.
inline void sampleBGRAAlongLine(const uint8_t* in, int stride, uint8_t* out, float u, float v, float du, float dv,
                                int width) {
  ForPixels(width, [&](ptrdiff_t i) {
    std::memcpy(out + i, in + base::Saturate<ptrdiff_t>(v) * stride + base::Saturate<ptrdiff_t>(u) * 4, 4);
    u += du;
    v += dv;
  });
}

// `fraction` of the next row, from 0 to 256, and the rest of this one.
inline void blendBGRARowPair(uint8_t* out, const uint8_t* in, int stride, int width, int fraction) {
  SetBytes(out, ptrdiff_t{4} * width,
           [=](ptrdiff_t i) { return (in[i + stride] * fraction + in[i] * (256 - fraction)) >> 8; });
}
inline void averageRowPair(const uint8_t* in, int stride, uint8_t* out, int bytes) {
  SetBytes(out, bytes, [=](ptrdiff_t i) { return (in[i] + in[i + stride] + 1) >> 1; });
}

// One byte of each pixel. The two low bytes of the selector are offsets into a pair of pixels.
inline void pickBytesRow(const uint8_t* in, uint8_t* out, uint32_t selector, int width) {
  const ptrdiff_t offsets[] = {selector & 255, selector >> 8 & 255};
  SetBytes(out, width, [=](ptrdiff_t x) { return in[x / 2 * 8 + offsets[x % 2]]; });
}
inline void permuteBGRARow(const uint8_t* in, uint8_t* out, const uint8_t* order, int width) {
  SetBytes(out, ptrdiff_t{4} * width, [=](ptrdiff_t i) { return in[i / 4 * 4 + order[i % 4]]; });
}

inline void bgraRowGrayscale(const uint8_t* in, uint8_t* out, int width) {
  ForPixels(width, [=](ptrdiff_t i) {
    const int gray = (15 * in[i] + 75 * in[i + 1] + 38 * in[i + 2] + 64) >> 7;
    SetBytes(out + i, 3, [=](ptrdiff_t) { return gray; });
    out[i + 3] = in[i + 3];
  });
}

// The four kernels below change a row in place.

// Each colour becomes a sum of B, G, R and A with the weights of its row, in units of 1 / 128.
inline void bgraRowColorMatrix(uint8_t* row, const int8_t* matrix, int width) {
  ForPixels(width, [=](ptrdiff_t i) {
    const int b = row[i], g = row[i + 1], r = row[i + 2], a = row[i + 3];
    SetBytes(row + i, 3, [=](ptrdiff_t c) {
      const int8_t* weight = matrix + 4 * c;
      return imgcore::ClampToByte((weight[0] * b + weight[1] * g + weight[2] * r + weight[3] * a) >> 7);
    });
  });
}
inline void bgraRowSepia(uint8_t* row, int width) {
  constexpr int8_t kSepia[] = {17, 68, 35, 0, 22, 88, 45, 0, 24, 98, 50, 0};
  bgraRowColorMatrix(row, kSepia, width);
}
inline void bgraRowColorTable(uint8_t* row, const uint8_t* table, int width) {
  SetBytes(row, ptrdiff_t{4} * width, [=](ptrdiff_t i) { return table[4 * row[i] + i % 4]; });
}
inline void bgraRowQuantize(uint8_t* row, int scale, int interval, int offset, int width) {
  ForPixels(width, [=](ptrdiff_t i) {
    SetBytes(row + i, 3, [=](ptrdiff_t c) { return (int64_t{row[i + c]} * scale >> 16) * interval + offset; });
  });
}

// Byte c of the shade is the factor of channel c.
inline void bgraRowShade(const uint8_t* in, uint8_t* out, int width, uint32_t shade) {
  SetBytes(out, ptrdiff_t{4} * width,
           [=](ptrdiff_t i) { return MultiplyFractions(in[i], shade >> (8 * (i % 4)) & 255); });
}
inline void bgraRowsMultiply(const uint8_t* a, const uint8_t* b, uint8_t* out, int width) {
  SetBytes(out, ptrdiff_t{4} * width, [=](ptrdiff_t i) { return (a[i] * 257 * b[i]) >> 16; });
}
inline void bgraRowsAdd(const uint8_t* a, const uint8_t* b, uint8_t* out, int width) {
  SetBytes(out, ptrdiff_t{4} * width, [=](ptrdiff_t i) { return std::min(255, a[i] + b[i]); });
}
inline void bgraRowsSubtract(const uint8_t* a, const uint8_t* b, uint8_t* out, int width) {
  SetBytes(out, ptrdiff_t{4} * width, [=](ptrdiff_t i) { return std::max(0, a[i] - b[i]); });
}

// Edges of gray rows. The sources hold two samples more than the result; result i belongs to column i + 1.
inline void grayRowsSobelX(const uint8_t* top, const uint8_t* middle, const uint8_t* bottom, uint8_t* out, int width) {
  SetBytes(out, width, [=](ptrdiff_t i) {
    return std::min(255, std::abs(top[i] - top[i + 2] + 2 * (middle[i] - middle[i + 2]) + bottom[i] - bottom[i + 2]));
  });
}
inline void grayRowsSobelY(const uint8_t* top, const uint8_t* bottom, uint8_t* out, int width) {
  SetBytes(out, width, [=](ptrdiff_t i) {
    return std::min(255, std::abs(top[i] - bottom[i] + 2 * (top[i + 1] - bottom[i + 1]) + top[i + 2] - bottom[i + 2]));
  });
}
inline void sobelRowsToBGRA(const uint8_t* x_edges, const uint8_t* y_edges, uint8_t* out, int width) {
  for (ptrdiff_t x = 0; x < width; ++x) {
    const auto edge = static_cast<uint8_t>(std::min(255, x_edges[x] + y_edges[x]));
    imgcore::Bgra::Store(out + 4 * x, imgcore::GrayColour(edge));
  }
}
// Blue holds the Y edges, red the X edges and green their sum.
inline void sobelXYRowsToBGRA(const uint8_t* x_edges, const uint8_t* y_edges, uint8_t* out, int width) {
  for (ptrdiff_t x = 0; x < width; ++x) {
    const auto edge = static_cast<uint8_t>(std::min(255, x_edges[x] + y_edges[x]));
    imgcore::Bgra::Store<uint8_t>(out + 4 * x, {y_edges[x], edge, x_edges[x], 255});
  }
}

}  // namespace imgbase
