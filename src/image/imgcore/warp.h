// Warps: every output pixel takes what lies at its own position of the source.
//
// A warp is put together from a grid, which says where the output pixels lie in the source; a border rule; and, for
// bilinear sampling, a blend of four source pixels. Grids fill up to kTile neighbouring output pixels at once.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <type_traits>

#include "base/numeric.h"
#include "image/imgcore/image.h"
#include "image/imgcore/neon.h"

namespace imgcore {

inline constexpr int kTile = 32;

// Source positions.
struct Positions {
  float x[kTile], y[kTile];
};

// Source pixels.
struct Places {
  int32_t x[kTile], y[kTile];
};

// Source pixels, and the parts that they and their right, lower, and lower right neighbours have in the result.
template <class Part>
struct Cells {
  int32_t x[kTile], y[kTile];
  Part parts[4][kTile];
};

// What lies outside the source.
enum class Border {
  kConstant,     // has the border value
  kReplicate,    // looks like the nearest pixel of the source
  kTransparent,  // leaves output pixels that need it as they were
};

// Positions of the perspective transform that the 3 x 3 matrix describes.
struct Perspective {
  const float* m;

  void operator()(int x, int y, int count, Positions* positions) const {
    const auto row = [&](int i) { return std::fma(m[i], static_cast<float>(y), m[i + 1]); };
    const float row_x = row(1), row_y = row(4), row_w = row(7), step_x = m[0], step_y = m[3], step_w = m[6];
    for (int i = 0; i < count; ++i) {
      const float column = static_cast<float>(x + i), w = std::fma(step_w, column, row_w);
      positions->x[i] = std::fma(step_x, column, row_x) / w;
      positions->y[i] = std::fma(step_y, column, row_y) / w;
    }
  }
};

// Positions from two maps of the size of the output.
struct Maps {
  const float *x_map, *y_map;
  int width;

  void operator()(int x, int y, int count, Positions* positions) const {
    const ptrdiff_t at = ptrdiff_t{y} * width + x;
    std::copy_n(x_map + at, count, positions->x);
    std::copy_n(y_map + at, count, positions->y);
  }
};

// From positions to whole numbers. Too large values become the largest, and undefined ones 0.
struct Floor {
  int32x4_t operator()(float32x4_t value) const { return vcvtmq_s32_f32(value); }
};
struct Truncate {
  int32x4_t operator()(float32x4_t value) const { return vcvtq_s32_f32(value); }
};
struct RoundToEven {
  int32x4_t operator()(float32x4_t value) const { return vcvtnq_s32_f32(value); }
};
struct RoundAway {
  int32x4_t operator()(float32x4_t value) const { return vcvtaq_s32_f32(value); }
};

// The pixels that the positions round to.
template <class Source, class Round>
struct NearestTo {
  Source source;
  Round round;

  void operator()(int x, int y, int count, Places* places) const {
    Positions positions{};
    source(x, y, count, &positions);
    for (int i = 0; i < count; i += 4) {
      Store(places->x + i, round(Load<float32x4_t>(positions.x + i)));
      Store(places->y + i, round(Load<float32x4_t>(positions.y + i)));
    }
  }
};

// Four source pixels that positions are cut to, and the parts as in Cells.
struct FourCells {
  int32x4_t x, y;
  float32x4_t parts[4];
};

// The pixels that the positions are cut to, and the parts of their neighbours. Limit first moves positions that whole
// numbers cannot hold; it leaves those inside the source alone, so that they can do without it.
template <class Source, class Cut, class Limit = std::identity>
struct Around {
  Source source;
  Cut cut;

  FourCells Four(float32x4_t at_x, float32x4_t at_y) const {
    const int32x4_t x = cut(at_x), y = cut(at_y);
    const float32x4_t right = at_x - vcvtq_f32_s32(x), lower = at_y - vcvtq_f32_s32(y);
    const float32x4_t left = 1 - right, upper = 1 - lower;
    return {x, y, {upper * left, right * upper, lower * left, right * lower}};
  }

  void operator()(int x, int y, int count, Cells<float>* cells) const {
    Positions positions{};
    source(x, y, count, &positions);
    for (int i = 0; i < count; i += 4) {
      const FourCells four =
          Four(Limit()(Load<float32x4_t>(positions.x + i)), Limit()(Load<float32x4_t>(positions.y + i)));
      Store(cells->x + i, four.x);
      Store(cells->y + i, four.y);
      for (int n = 0; n < 4; ++n) Store(cells->parts[n] + i, four.parts[n]);
    }
  }
};

// Parts in 1/32 of a pixel along each axis, 1024 in all.
struct Shares {
  int right, lower;
  template <class Part>
  void Put(Cells<Part>* cells, int i) const {
    cells->parts[0][i] = static_cast<Part>((32 - right) * (32 - lower));
    cells->parts[1][i] = static_cast<Part>(right * (32 - lower));
    cells->parts[2][i] = static_cast<Part>((32 - right) * lower);
    cells->parts[3][i] = static_cast<Part>(right * lower);
  }
};

// Affine positions in 1/1024 of a pixel. The terms of the column and of the row are rounded each by itself, in the way
// of Steps, and added in 64 bits.
template <class Steps>
struct Affine {
  const float* m;

  void operator()(int x, int y, int count, Places* places) const {
    Walk(x, y, count, [=](int i, int64_t at_x, int64_t at_y) {
      places->x[i] = static_cast<int32_t>(at_x >> 10);
      places->y[i] = static_cast<int32_t>(at_y >> 10);
    });
  }
  template <class Part>
  void operator()(int x, int y, int count, Cells<Part>* cells) const {
    Walk(x, y, count, [=](int i, int64_t at_x, int64_t at_y) {
      cells->x[i] = static_cast<int32_t>(at_x >> 10);
      cells->y[i] = static_cast<int32_t>(at_y >> 10);
      Shares{static_cast<int>(at_x >> 5 & 31), static_cast<int>(at_y >> 5 & 31)}.Put(cells, i);
    });
  }

 private:
  template <class Take>
  void Walk(int x, int y, int count, Take take) const {
    const int64_t row_x = Steps::Row(std::fma(m[1], static_cast<float>(y), m[2]));
    const int64_t row_y = Steps::Row(std::fma(m[4], static_cast<float>(y), m[5]));
    for (int i = 0; i < count; ++i) {
      const float column = static_cast<float>(x + i);
      take(i, row_x + Steps::Column(column * m[0]), row_y + Steps::Column(column * m[3]));
    }
  }
};
struct NearestSteps {
  static int64_t Column(float term) { return base::Saturate<int32_t>(std::rint(term * 1024)); }
  static int64_t Row(float term) { return Column(term) + 512; }
};
struct LinearSteps {
  static int64_t Column(float term) { return base::Saturate<int32_t>(std::fma(term, 1024.f, 0.5f)); }
  static int64_t Row(float term) { return Column(term) + 16; }
};
struct LinearFloatSteps {
  static int64_t Column(float term) { return NearestSteps::Column(term); }
  static int64_t Row(float term) { return int64_t{base::Saturate<int32_t>(term * 1024)} + 16; }
};

// A blend makes one value of the result: blend(parts, near, inside) takes the values of four source pixels, and which
// of them lie in the source; the others are border values.
//
// Each blend states as kHasFour whether it also has Four(parts, near), which blends four output pixels at once: vectors
// take the place of numbers. Images of bytes then go that way, and their grid has to be an Around.

// Blends with the parts in Cells<float>. The sum is fused in this order and leaves through `store`.
template <class Store>
struct FusedBlend {
  static constexpr bool kHasFour = true;
  Store store;

  auto operator()(const float* parts, const float (&near)[4], const bool (&)[4]) const {
    const float upper = std::fma(parts[0], near[0], parts[1] * near[1]);
    return store(std::fma(parts[3], near[3], std::fma(parts[2], near[2], upper)));
  }
  auto Four(const float32x4_t* parts, const float32x4_t (&near)[4]) const {
    const float32x4_t upper = vfmaq_f32(parts[1] * near[1], parts[0], near[0]);
    return store(vfmaq_f32(vfmaq_f32(upper, parts[2], near[2]), parts[3], near[3]));
  }
};

// Blends with the parts of Shares. Bytes are rounded to the nearest, halves up.
struct ShareBlend {
  static constexpr bool kHasFour = false;

  float operator()(const float* parts, const float (&near)[4], const bool (&)[4]) const {
    const float upper = std::fma(parts[1], near[1], std::fma(parts[0], near[0], 0.f));
    return std::fma(parts[3], near[3], std::fma(parts[2], near[2], upper)) * (1 / 1024.f);
  }
};
struct ByteShareBlend {
  static constexpr bool kHasFour = false;

  uint8_t operator()(const int32_t* parts, const int32_t (&near)[4], const bool (&)[4]) const {
    const int32_t sum = parts[0] * near[0] + parts[1] * near[1] + parts[2] * near[2] + parts[3] * near[3];
    return static_cast<uint8_t>((sum + 512) >> 10);
  }
};

// Eight bytes of a source row for each of four output pixels.
class FourSamples {
 public:
  FourSamples(const uint8_t* row, uint32x4_t places) {
    const uint8x16_t first = vcombine_u8(Load<uint8x8_t>(row + places[0]), Load<uint8x8_t>(row + places[1]));
    const uint8x16_t second = vcombine_u8(Load<uint8x8_t>(row + places[2]), Load<uint8x8_t>(row + places[3]));
    words_ = vuzpq_u32(vreinterpretq_u32_u8(first), vreinterpretq_u32_u8(second));
  }

  // Byte n of all four.
  float32x4_t operator[](int n) const {
    // Each byte becomes a word. Places from 128 on lie outside and give 0.
    const uint32x4_t places = uint32x4_t{0x80808000, 0x80808004, 0x80808008, 0x8080800c} + uint32_t(n % 4);
    const uint8x16_t bytes = vqtbl1q_u8(vreinterpretq_u8_u32(words_.val[n / 4]), vreinterpretq_u8_u32(places));
    return vcvtq_f32_u32(vreinterpretq_u32_u8(bytes));
  }

 private:
  uint32x4x2_t words_;  // the first four bytes of each, and the other four
};

// Four output pixels, a vector for each channel: the blend of the source pixel and the next one in two rows.
template <int C, class Blend>
[[gnu::always_inline]] inline auto BlendFour(const Blend& blend, const FourCells& cells, const uint8_t* source,
                                             uint32_t stride) {
  const uint32x4_t places = vreinterpretq_u32_s32(cells.y) * stride + vreinterpretq_u32_s32(cells.x) * C;
  const FourSamples upper(source, places), lower(source + stride, places);
  const auto channel = [&](int c) { return blend.Four(cells.parts, {upper[c], upper[C + c], lower[c], lower[C + c]}); };
  std::array<decltype(channel(0)), C> channels;
  for (int c = 0; c < C; ++c) channels[c] = channel(c);
  return channels;
}

template <size_t C>
void StoreEight(uint8_t* out, const std::array<uint32x4_t, C>& first, const std::array<uint32x4_t, C>& second) {
  uint8x8_t channels[C];
  for (size_t c = 0; c < C; ++c) channels[c] = vqmovn_u16(vqmovn_high_u32(vqmovn_u32(first[c]), second[c]));
  StoreChannels<C>(out, channels);
}
inline void StoreEight(float* out, const std::array<float32x4_t, 1>& first, const std::array<float32x4_t, 1>& second) {
  Store(out, first[0]);
  Store(out + 4, second[0]);
}

// All lanes are set when eight positions lie from 0 to below `end`. Compared by their bits, negative and undefined ones
// lie beyond every end.
inline uint32x4_t EightBelow(const float* positions, int end) {
  const uint32x4_t largest = vmaxq_u32(Load<uint32x4_t>(positions), Load<uint32x4_t>(positions + 4));
  return largest < std::bit_cast<uint32_t>(static_cast<float>(end));
}

// A set of the pixels of a run: bit i stands for pixel i.
using RunPixels = uint32_t;
static_assert(kTile <= std::numeric_limits<RunPixels>::digits);

// Blends a run in groups of eight pixels, of which the last can overlap the one before it. Only those groups are
// written whose source pixels are inside and have eight bytes of their row to the right; none of an image of 2 GB.
// Answers which pixels it wrote.
template <int C, class Source, class Cut, class Limit, class Blend, class Tout>
[[gnu::always_inline]] inline RunPixels BlendEights(const Around<Source, Cut, Limit>& grid, const Blend& blend,
                                                    Image<const uint8_t> in, int left, int y, int count, Tout* out) {
  if (count < 8 || in.stride < 0 || in.height * in.stride > std::numeric_limits<int32_t>::max()) return 0;
  const auto stride = static_cast<uint32_t>(in.stride);
  const int end_x = std::max(in.width - (7 + C) / C + 1, 0), end_y = std::max(in.height - 1, 0);
  Positions positions;
  grid.source(left, y, count, &positions);
  // All groups are tested first, so that none waits for its own answer.
  RunPixels inside = 0;
  for (int group = 0; group < kTile; group += 8) {
    const int i = std::min(group, count - 8);
    inside |= (vminvq_u32(EightBelow(positions.x + i, end_x) & EightBelow(positions.y + i, end_y)) & 0xff) << i;
  }
  for (int group = 0; group < count; group += 8) {
    const int i = std::min(group, count - 8);
    if ((inside >> i & 0xff) != 0xff) continue;
    const auto cells = [&](int at) {
      return grid.Four(Load<float32x4_t>(positions.x + at), Load<float32x4_t>(positions.y + at));
    };
    const auto first = BlendFour<C>(blend, cells(i), in.data, stride);
    const auto second = BlendFour<C>(blend, cells(i + 4), in.data, stride);
    StoreEight(out + C * i, first, second);
  }
  return inside;
}

// Calls take(x, y, count) for runs of pixels in one row, square after square: the source pixels of a square are near to
// each other, however the image is turned.
template <class Take>
void ForTiles(int height, int width, Take take) {
  for (int top = 0; top < height; top += kTile)
    for (int left = 0; left < width; left += kTile)
      for (int y = top; y < std::min(top + kTile, height); ++y) take(left, y, std::min(kTile, width - left));
}

// `outside` is a pixel.
template <int C, class Tin, class Tout, class Grid>
void WarpNearest(Image<const Tin> in, Image<Tout> out, const Grid& grid, Border border, const Tout* outside) {
  if (border == Border::kReplicate && in.Empty()) return;
  ForTiles(out.height, out.width, [=, &grid](int left, int y, int count) {
    Places places;
    grid(left, y, count, &places);
    const Image<const Tin> source = in;  // what stores of bytes cannot change
    Tout* to = out.Row(y) + ptrdiff_t{C} * left;
    for (int i = 0; i < count; ++i, to += C) {
      int x = places.x[i], row = places.y[i];
      if (border == Border::kReplicate) {
        x = std::clamp(x, 0, source.width - 1);
        row = std::clamp(row, 0, source.height - 1);
      }
      if (x >= 0 && x < source.width && row >= 0 && row < source.height) {
        const Tin* from = source.Row(row) + ptrdiff_t{C} * x;
        for (int c = 0; c < C; ++c) to[c] = from[c];
      } else if (border != Border::kTransparent) {
        for (int c = 0; c < C; ++c) to[c] = outside[c];
      }
    }
  });
}

// `outside` is a pixel of the numbers that are blended.
template <int C, class Part, class Tin, class Tout, class Grid, class Blend, class Value>
void WarpLinear(Image<const Tin> in, Image<Tout> out, const Grid& grid, const Blend& blend, Border border,
                const Value* outside) {
  if (border == Border::kReplicate && in.Empty()) return;
  const auto blend_one = [&](int x, int row, const Part* parts, Tout* to) {
    const bool whole = x >= 0 && x < in.width - 1 && row >= 0 && row < in.height - 1;
    if (!whole && border == Border::kTransparent) return;
    Value near[C][4];
    bool inside[4];
    for (int n = 0; n < 4; ++n) {
      int64_t at_x = int64_t{x} + n % 2, at_y = int64_t{row} + n / 2;
      if (border == Border::kReplicate) {
        at_x = std::clamp<int64_t>(at_x, 0, in.width - 1);
        at_y = std::clamp<int64_t>(at_y, 0, in.height - 1);
      }
      inside[n] = whole || (at_x >= 0 && at_x < in.width && at_y >= 0 && at_y < in.height);
      for (int c = 0; c < C; ++c) near[c][n] = inside[n] ? Value(in.Row(at_y)[C * at_x + c]) : outside[c];
    }
    for (int c = 0; c < C; ++c) to[c] = blend(parts, near[c], inside);
  };
  ForTiles(out.height, out.width, [&](int left, int y, int count) {
    Tout* to = out.Row(y) + ptrdiff_t{C} * left;
    RunPixels written = 0;
    if constexpr (Blend::kHasFour && std::is_same_v<Tin, uint8_t>) {
      written = BlendEights<C>(grid, blend, in, left, y, count, to);
    }
    if (std::countr_one(written) == count) return;
    Cells<Part> cells;
    grid(left, y, count, &cells);
    for (int i = 0; i < count; ++i) {
      if (written >> i & 1) continue;
      const Part parts[4] = {cells.parts[0][i], cells.parts[1][i], cells.parts[2][i], cells.parts[3][i]};
      blend_one(cells.x[i], cells.y[i], parts, to + C * i);
    }
  });
}

}  // namespace imgcore
