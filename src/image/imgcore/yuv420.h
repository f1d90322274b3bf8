// YUV and colour: weights, rows, and whole 4:2:0 images.
#pragma once

#include <arm_neon.h>

#include <cstddef>
#include <cstdint>

#include "image/imgcore/neon.h"
#include "image/imgcore/numeric.h"
#include "image/imgcore/pixel.h"

namespace imgcore {

// B = (luma * max(Y - black, 0) + b_u * U + half) >> shift, likewise G and R, with U and V around 0.
struct YuvDecoder {
  int shift, luma, black, b_u, g_u, g_v, r_v;
  bool rounds = true;  // adds one half before the shift
};
inline constexpr YuvDecoder kFastPairsDecoder = {6, 64, 0, 110, -24, -44, 86};
inline constexpr YuvDecoder kFastPlanesDecoder = {20, 1220542, 16, 2116026, -409993, -852492, 1673527};
inline constexpr YuvDecoder kVideoDecoder = {6, 74, 16, 129, -25, -52, 102};
inline constexpr YuvDecoder kUnscaledDecoder = {6, 64, 0, 110, -24, -44, 86, false};
inline constexpr YuvDecoder kFullRangeDecoder = {6, 64, 0, 113, -22, -46, 90};
inline constexpr YuvDecoder kViewDecoder = {8, 256, 0, 545, -55, -97, 328};

struct Weights {
  int b, g, r;
};
// Y = ((y * colour + half) >> y_shift) + black; U = ((u * colour + half) >> shift) + 128, likewise V.
struct YuvEncoder {
  int y_shift, black;
  Weights y;
  int shift;
  Weights u, v;
};
inline constexpr YuvEncoder kFastPairsEncoder = {7, 0, {16, 74, 38}, 7, {65, -43, -22}, {-12, -55, 67}};
inline constexpr YuvEncoder kFastPlanesEncoder = {
    20, 16, {102760, 528482, 269484}, 20, {460324, -305135, -155188}, {-74448, -385875, 460324}};
inline constexpr YuvEncoder kVideoEncoder = {7, 16, {13, 65, 33}, 7, {56, -37, -19}, {-9, -47, 56}};
inline constexpr YuvEncoder kFullRangeEncoder = {7, 0, {15, 75, 38}, 7, {64, -42, -22}, {-10, -54, 64}};
inline constexpr YuvEncoder kViewEncoder = {8, 0, {29, 150, 76}, 8, {112, -74, -38}, {-26, -132, 157}};
inline constexpr YuvEncoder kJfifEncoder = {7, 0, {15, 75, 38}, 8, {127, -84, -43}, {-20, -107, 127}};

// Where the chroma of a row lies: in two rows, or in pairs in one row. The pointers lead to the first U and V.
enum class Chroma { kPlanes, kPairsUv, kPairsVu };
constexpr int Step(Chroma chroma) { return chroma == Chroma::kPlanes ? 1 : 2; }

template <const YuvDecoder& kSet>
constexpr Colour<uint8_t> Decode(int y, int u, int v) {
  const int luma = kSet.luma * std::max(y - kSet.black, 0) + (kSet.rounds ? 1 << (kSet.shift - 1) : 0);
  u -= 128;
  v -= 128;
  return {ClampToByte((luma + kSet.b_u * u) >> kSet.shift),
          ClampToByte((luma + kSet.g_u * u + kSet.g_v * v) >> kSet.shift),
          ClampToByte((luma + kSet.r_v * v) >> kSet.shift), 255};
}

constexpr int Weigh(const Weights& weight, int shift, const auto& colour) {
  return (weight.b * colour.b + weight.g * colour.g + weight.r * colour.r + (1 << (shift - 1))) >> shift;
}

namespace internal {

inline int16x8_t WeighChroma(int16x8_t u, int16x8_t v, int u_weight, int v_weight) {
  return u * static_cast<int16_t>(u_weight) + v * static_cast<int16_t>(v_weight);
}

// Sixteen columns in bytes, for luma that enters unchanged: chroma only adds to it or takes from it.
template <const YuvDecoder& kSet>
struct ByteLanes {
  struct Sum {
    uint8x16_t more, less;
  };
  static uint8x16_t Luma(uint8x16_t y) { return y; }
  static Sum Chroma(int16x8_t u, int16x8_t v, int u_weight, int v_weight) {
    const int16x8_t sum = WeighChroma(u, v, u_weight, v_weight);
    const int16x8_t negative = vdupq_n_s16(kSet.rounds ? 31 : 63) - sum;  // -(x >> 6) = (63 - x) >> 6
    const uint8x8_t more = kSet.rounds ? vqrshrun_n_s16(sum, 6) : vqshrun_n_s16(sum, 6);
    const uint8x16_t both = vqshrun_high_n_s16(more, negative, 6);
    return {vzip1q_u8(both, both), vzip2q_u8(both, both)};
  }
  static uint8x16_t Add(uint8x16_t luma, const Sum& chroma) {
    return vqsubq_u8(vqaddq_u8(luma, chroma.more), chroma.less);
  }
};

// The same in 16-bit lanes, for luma with a scale. A sum that saturates is far above 255.
template <const YuvDecoder& kSet>
struct NarrowLanes {
  static constexpr int kShift = kSet.shift;  // a plain constant, which the intrinsics need without optimisation
  struct Sum {
    int16x8_t part[2];
  };
  static Sum Luma(uint8x16_t y) {
    const uint8x16_t scale = vdupq_n_u8(kSet.luma);
    return {vreinterpretq_s16_u16(vmull_u8(vget_low_u8(y), vget_low_u8(scale))),
            vreinterpretq_s16_u16(vmull_high_u8(y, scale))};
  }
  static Sum Chroma(int16x8_t u, int16x8_t v, int u_weight, int v_weight) {
    const int16x8_t sum = WeighChroma(u, v, u_weight, v_weight);
    return {vzip1q_s16(sum, sum), vzip2q_s16(sum, sum)};
  }
  static uint8x16_t Add(const Sum& luma, const Sum& chroma) {
    const int16x8_t low = vqaddq_s16(luma.part[0], chroma.part[0]);
    const int16x8_t high = vqaddq_s16(luma.part[1], chroma.part[1]);
    if constexpr (kSet.rounds) return vqrshrun_high_n_s16(vqrshrun_n_s16(low, kShift), high, kShift);
    return vqshrun_high_n_s16(vqshrun_n_s16(low, kShift), high, kShift);
  }
};

// Sixteen columns in 32-bit lanes. All weights are brought to a shift of 20, which is 16 for the high half and 4 more.
template <const YuvDecoder& kSet>
struct WideLanes {
  static constexpr int kScale = 1 << (20 - kSet.shift);
  struct Sum {
    int32x4_t part[4];
  };
  static Sum Luma(uint8x16_t y) {
    const uint16x8_t low = vmovl_u8(vget_low_u8(y)), high = vmovl_high_u8(y);
    const auto scaled = [](uint32x4_t luma) { return vreinterpretq_s32_u32(luma * uint32_t{kSet.luma * kScale}); };
    return {scaled(vmovl_u16(vget_low_u16(low))), scaled(vmovl_high_u16(low)), scaled(vmovl_u16(vget_low_u16(high))),
            scaled(vmovl_high_u16(high))};
  }
  static Sum Chroma(int16x8_t u, int16x8_t v, int u_weight, int v_weight) {
    const auto sum = [=](int32x4_t u, int32x4_t v) {
      return u * (u_weight * kScale) + v * (v_weight * kScale) + (1 << 19);
    };
    const int32x4_t low = sum(vmovl_s16(vget_low_s16(u)), vmovl_s16(vget_low_s16(v)));
    const int32x4_t high = sum(vmovl_high_s16(u), vmovl_high_s16(v));
    return {vzip1q_s32(low, low), vzip2q_s32(low, low), vzip1q_s32(high, high), vzip2q_s32(high, high)};
  }
  static uint8x16_t Add(const Sum& luma, const Sum& chroma) {
    const auto high_half = [&](int part) {
      return vaddhn_high_s32(vaddhn_s32(luma.part[part], chroma.part[part]), luma.part[part + 1],
                             chroma.part[part + 1]);
    };
    return vqshrun_high_n_s16(vqshrun_n_s16(high_half(0), 4), high_half(2), 4);
  }
};

// Writes sixteen columns of kRows rows that share their eight chroma samples.
template <const YuvDecoder& kSet, class Pixel, int kRows>
[[gnu::always_inline]] inline void DecodeBlock(ptrdiff_t y_stride, const uint8_t* y, uint8x8_t u, uint8x8_t v,
                                               ptrdiff_t out_stride, uint8_t* out) {
  constexpr bool kUnchangedLuma = kSet.luma == 1 << kSet.shift && kSet.black == 0;
  using Lanes = std::conditional_t<kSet.shift != 6, WideLanes<kSet>,
                                   std::conditional_t<kUnchangedLuma, ByteLanes<kSet>, NarrowLanes<kSet>>>;
  const int16x8_t u16 = vreinterpretq_s16_u16(vsubl_u8(u, vdup_n_u8(128)));
  const int16x8_t v16 = vreinterpretq_s16_u16(vsubl_u8(v, vdup_n_u8(128)));
  const auto b = Lanes::Chroma(u16, v16, kSet.b_u, 0);
  const auto g = Lanes::Chroma(u16, v16, kSet.g_u, kSet.g_v);
  const auto r = Lanes::Chroma(u16, v16, 0, kSet.r_v);
  uint8x16_t rows[kRows];  // all before the first store, which the compiler cannot move them over
  for (int row = 0; row < kRows; ++row) rows[row] = Load<uint8x16_t>(y + row * y_stride);
  for (int row = 0; row < kRows; ++row) {
    const auto luma = Lanes::Luma(kSet.black ? vqsubq_u8(rows[row], vdupq_n_u8(kSet.black)) : rows[row]);
    Pixel::Store16(out + row * out_stride, Lanes::Add(luma, b), Lanes::Add(luma, g), Lanes::Add(luma, r));
  }
}

}  // namespace internal

// Decodes kRows rows of `width` pixels that share one row of chroma.
template <const YuvDecoder& kSet, class Pixel, Chroma kChroma, int kRows>
void DecodeRows(ptrdiff_t y_stride, const uint8_t* y, const uint8_t* u, const uint8_t* v, ptrdiff_t out_stride,
                uint8_t* out, int width) {
  constexpr int kStep = Step(kChroma);
  ptrdiff_t x = 0;
  if constexpr (Pixel::kSize > 2) {
    for (; x + 16 <= width; x += 16) {
      uint8x8x2_t pairs;
      if constexpr (kChroma == Chroma::kPlanes) {
        pairs = {Load<uint8x8_t>(u + x / 2), Load<uint8x8_t>(v + x / 2)};
      } else {
        pairs = vld2_u8((kChroma == Chroma::kPairsUv ? u : v) + x);
      }
      constexpr int kU = kChroma == Chroma::kPairsVu;
      internal::DecodeBlock<kSet, Pixel, kRows>(y_stride, y + x, pairs.val[kU], pairs.val[1 - kU], out_stride,
                                                out + x * Pixel::kSize);
    }
  }
  for (; x < width; ++x) {
    for (int row = 0; row < kRows; ++row) {
      Pixel::Store(out + row * out_stride + x * Pixel::kSize,
                   Decode<kSet>(y[row * y_stride + x], u[x / 2 * kStep], v[x / 2 * kStep]));
    }
  }
}

template <const YuvDecoder& kSet, class Pixel, Chroma kChroma>
void DecodeRow(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint8_t* out, int width) {
  DecodeRows<kSet, Pixel, kChroma, 1>(0, y, u, v, 0, out, width);
}

// No set leaves the range of a byte in luma.
template <const YuvEncoder& kSet, class Pixel>
void LumaRow(const uint8_t* in, uint8_t* y, int width) {
  for (ptrdiff_t x = 0; x < width; ++x) {
    y[x] = static_cast<uint8_t>(Weigh(kSet.y, kSet.y_shift, Pixel::Load(in + x * Pixel::kSize)) + kSet.black);
  }
}

constexpr Colour<int> Sum(const auto& a, const auto& b) { return {a.b + b.b, a.g + b.g, a.r + b.r, 0}; }

// Which colour gives the chroma of a block of two rows and one or two columns.
struct TopLeft {
  template <class Pixel>
  static Colour<uint8_t> Sample(const uint8_t* top, const uint8_t*, bool) {
    return Pixel::Load(top);
  }
};
struct Mean {  // rounded down
  template <class Pixel>
  static Colour<int> Sample(const uint8_t* top, const uint8_t* bottom, bool two_columns) {
    const auto sum = Sum(Pixel::Load(top), Pixel::Load(bottom));
    if (!two_columns) return {sum.b / 2, sum.g / 2, sum.r / 2, 0};
    const auto all = Sum(sum, Sum(Pixel::Load(top + Pixel::kSize), Pixel::Load(bottom + Pixel::kSize)));
    return {all.b / 4, all.g / 4, all.r / 4, 0};
  }
};
struct RoundedMean {  // of the means of both columns, rounded up each time
  template <class Pixel>
  static Colour<int> Sample(const uint8_t* top, const uint8_t* bottom, bool two_columns) {
    const auto mean = [](const auto& a, const auto& b) {
      return Colour<int>{(a.b + b.b + 1) / 2, (a.g + b.g + 1) / 2, (a.r + b.r + 1) / 2, 0};
    };
    const auto first = mean(Pixel::Load(top), Pixel::Load(bottom));
    if (!two_columns) return first;
    return mean(first, mean(Pixel::Load(top + Pixel::kSize), Pixel::Load(bottom + Pixel::kSize)));
  }
};
struct FieldSum {  // the fields of 16-bit pixels are added before they become bytes
  template <class Pixel>
  static Colour<uint8_t> Sample(const uint8_t* top, const uint8_t* bottom, bool two_columns) {
    const auto sum = Sum(Pixel::Fields(top), Pixel::Fields(bottom));
    if (!two_columns) return Pixel::template ToBytes<1>(sum);
    return Pixel::template ToBytes<2>(
        Sum(sum, Sum(Pixel::Fields(top + Pixel::kSize), Pixel::Fields(bottom + Pixel::kSize))));
  }
};

namespace internal {

// The U or V of eight blocks from their sixteen columns.
inline uint8x8_t WeighBlocks(const Weights& weight, const Colour<uint8x16_t>& colour, bool wide) {
  const auto even = [](uint8x16_t columns) {
    return vreinterpretq_s16_u16(vandq_u16(vreinterpretq_u16_u8(columns), vdupq_n_u16(255)));
  };
  const int16x8_t b = even(colour.b), g = even(colour.g), r = even(colour.r);
  if (!wide) {
    const int16x8_t sum =
        b * static_cast<int16_t>(weight.b) + g * static_cast<int16_t>(weight.g) + r * static_cast<int16_t>(weight.r);
    return vqmovun_s16(vrsraq_n_s16(vdupq_n_s16(128), sum, 7));
  }
  const auto sum = [&](int32x4_t b, int32x4_t g, int32x4_t r) {
    return vshrn_n_s32(b * weight.b + g * weight.g + r * weight.r + ((128 << 20) + (1 << 19)), 16);
  };
  return vqshrun_n_s16(
      vcombine_s16(sum(vmovl_s16(vget_low_s16(b)), vmovl_s16(vget_low_s16(g)), vmovl_s16(vget_low_s16(r))),
                   sum(vmovl_high_s16(b), vmovl_high_s16(g), vmovl_high_s16(r))),
      4);
}

}  // namespace internal

// One row of chroma from a row and the row `stride` after it.
template <const YuvEncoder& kSet, class Pixel, class Sampler, Chroma kChroma>
void ChromaRow(const uint8_t* in, int stride, uint8_t* u, uint8_t* v, int width) {
  constexpr int kStep = Step(kChroma);
  ptrdiff_t x = 0;
  if constexpr (std::is_same_v<Sampler, TopLeft>) {
    static_assert(kSet.shift == 7 || kSet.shift == 20);
    for (; x + 16 <= width; x += 16) {
      const auto colour = Pixel::Load16(in + x * Pixel::kSize);
      const uint8x8_t u8 = internal::WeighBlocks(kSet.u, colour, kSet.shift == 20);
      const uint8x8_t v8 = internal::WeighBlocks(kSet.v, colour, kSet.shift == 20);
      if constexpr (kChroma == Chroma::kPlanes) {
        Store(u + x / 2, u8);
        Store(v + x / 2, v8);
      } else if constexpr (kChroma == Chroma::kPairsUv) {
        vst2_u8(u + x, (uint8x8x2_t{u8, v8}));
      } else {
        vst2_u8(v + x, (uint8x8x2_t{v8, u8}));
      }
    }
  }
  for (; x < width; x += 2) {
    const uint8_t* top = in + x * Pixel::kSize;
    const auto colour = Sampler::template Sample<Pixel>(top, top + stride, x + 1 < width);
    u[x / 2 * kStep] = ClampToByte(Weigh(kSet.u, kSet.shift, colour) + 128);
    v[x / 2 * kStep] = ClampToByte(Weigh(kSet.v, kSet.shift, colour) + 128);
  }
}

// A chroma plane. Two rows can share a stride row, so the way from row to row can alternate.
template <class Byte>
struct ChromaPlane {
  Byte* data;
  ptrdiff_t to_second, to_third;

  Byte* Row(ptrdiff_t row) const { return data + row / 2 * to_third + row % 2 * to_second; }
};
template <class Byte>
struct Yuv420 {
  Byte* y;
  ptrdiff_t stride;
  ChromaPlane<Byte> u, v;
};

template <class Byte>
Yuv420<Byte> Planes(ptrdiff_t y_stride, Byte* y, ptrdiff_t u_stride, Byte* u, ptrdiff_t v_stride, Byte* v) {
  return {y, y_stride, {u, u_stride, 2 * u_stride}, {v, v_stride, 2 * v_stride}};
}
template <Chroma kOrder, class Byte>
Yuv420<Byte> Pairs(ptrdiff_t y_stride, Byte* y, ptrdiff_t pairs_stride, Byte* pairs) {
  static_assert(kOrder != Chroma::kPlanes);
  return Planes(y_stride, y, pairs_stride, pairs + (kOrder == Chroma::kPairsVu), pairs_stride,
                pairs + (kOrder == Chroma::kPairsUv));
}
// I420 in one buffer, with two chroma rows in each stride row. The V plane can begin in the middle of one.
template <class Byte>
Yuv420<Byte> PlanesTwoToARow(int height, int width, ptrdiff_t stride, Byte* data) {
  const ChromaPlane<Byte> u = {data + height * stride, width / 2, stride};
  const bool middle = height / 2 % 2 != 0;
  return {data, stride, u, {u.Row(height / 2), middle ? stride - width / 2 : width / 2, stride}};
}

template <const YuvDecoder& kSet, class Pixel, Chroma kChroma>
void DecodeImage(int height, int width, const Yuv420<const uint8_t>& in, ptrdiff_t out_stride, uint8_t* out) {
  for (int row = 0; row < height; row += 2, out += 2 * out_stride) {
    const auto decode = row + 1 < height ? DecodeRows<kSet, Pixel, kChroma, 2> : DecodeRows<kSet, Pixel, kChroma, 1>;
    decode(in.stride, in.y + row * in.stride, in.u.Row(row / 2), in.v.Row(row / 2), out_stride, out, width);
  }
}

template <const YuvEncoder& kSet, class Pixel, class Sampler, Chroma kChroma>
void EncodeImage(int height, int width, int in_stride, const uint8_t* in, const Yuv420<uint8_t>& out) {
  for (int row = 0; row < height; ++row, in += in_stride) {
    LumaRow<kSet, Pixel>(in, out.y + row * out.stride, width);
    if (row % 2 != 0) continue;
    // The last row of an odd height is paired with itself.
    ChromaRow<kSet, Pixel, Sampler, kChroma>(in, row + 1 < height ? in_stride : 0, out.u.Row(row / 2),
                                             out.v.Row(row / 2), width);
  }
}

}  // namespace imgcore
