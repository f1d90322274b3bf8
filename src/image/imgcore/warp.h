// Warps: every output pixel takes what lies at its own position of the source.
//
// A warp is put together from a grid, which says where the output pixels lie in the source; a border rule; and, for
// bilinear sampling, a blend of four source pixels. Grids fill up to kTile neighbouring output pixels at once.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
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
struct Cells : Places {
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

// The pixels that the positions are cut to, and the parts of their neighbours.
template <class Source, class Cut>
struct Around {
  Source source;
  Cut cut;

  void operator()(int x, int y, int count, Cells<float>* cells) const {
    Positions positions{};
    source(x, y, count, &positions);
    for (int i = 0; i < count; i += 4) {
      const float32x4_t at_x = Load<float32x4_t>(positions.x + i), at_y = Load<float32x4_t>(positions.y + i);
      const int32x4_t whole_x = cut(at_x), whole_y = cut(at_y);
      Store(cells->x + i, whole_x);
      Store(cells->y + i, whole_y);
      const float32x4_t right = at_x - vcvtq_f32_s32(whole_x), lower = at_y - vcvtq_f32_s32(whole_y);
      const float32x4_t left = 1 - right, upper = 1 - lower;
      Store(cells->parts[0] + i, upper * left);
      Store(cells->parts[1] + i, right * upper);
      Store(cells->parts[2] + i, lower * left);
      Store(cells->parts[3] + i, right * lower);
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

// Blends with the parts in Cells<float>. The sum is fused in this order and leaves through `store`.
template <class Store>
struct FusedBlend {
  Store store;

  auto operator()(const float* parts, float p00, float p01, float p10, float p11) const {
    return store(std::fma(parts[3], p11, std::fma(parts[2], p10, std::fma(parts[0], p00, parts[1] * p01))));
  }
  auto operator()(const float32x4_t* parts, float32x4_t p00, float32x4_t p01, float32x4_t p10, float32x4_t p11) const {
    const float32x4_t upper = vfmaq_f32(parts[1] * p01, parts[0], p00);
    return store(vfmaq_f32(vfmaq_f32(upper, parts[2], p10), parts[3], p11));
  }
};

// Blends with the parts of Shares. Bytes are rounded to the nearest, halves up.
struct ShareBlend {
  float operator()(const float* parts, float p00, float p01, float p10, float p11) const {
    const float upper = std::fma(parts[1], p01, std::fma(parts[0], p00, 0.f));
    return std::fma(parts[3], p11, std::fma(parts[2], p10, upper)) * (1 / 1024.f);
  }
};
struct ByteShareBlend {
  uint8_t operator()(const int32_t* parts, int p00, int p01, int p10, int p11) const {
    return static_cast<uint8_t>((parts[0] * p00 + parts[1] * p01 + parts[2] * p10 + parts[3] * p11 + 512) >> 10);
  }
};

// Eight bytes of a source row for each of four output pixels.
class FourSamples {
 public:
  FourSamples(const uint8_t* row, uint32x4_t places) {
    const uint8x16_t first = vcombine_u8(Load<uint8x8_t>(row + places[0]), Load<uint8x8_t>(row + places[1]));
    const uint8x16_t second = vcombine_u8(Load<uint8x8_t>(row + places[2]), Load<uint8x8_t>(row + places[3]));
    bytes_ = vzipq_u8(vzip1q_u8(first, second), vzip2q_u8(first, second));
  }

  // Byte n of all four.
  float32x4_t operator[](int n) const {
    // Each byte becomes a word. Places from 128 on lie outside and give 0.
    const uint8x16_t words = vreinterpretq_u8_u32(uint32x4_t{0x80808000, 0x80808001, 0x80808002, 0x80808003});
    return vcvtq_f32_u32(vreinterpretq_u32_u8(vqtbl1q_u8(bytes_.val[n / 4], words + vdupq_n_u8(n % 4 * 4))));
  }

 private:
  uint8x16x2_t bytes_;  // the first byte of all four, then the second, and so on
};

// Four pixels of C bytes, out of a vector for each channel.
template <int C>
uint8x16_t InterleaveFour(const uint16x4_t (&channels)[4]) {
  constexpr uint8_t kPlaces[4][16] = {{0, 1, 2, 3},
                                      {0, 4, 1, 5, 2, 6, 3, 7},
                                      {0, 4, 8, 1, 5, 9, 2, 6, 10, 3, 7, 11},
                                      {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15}};
  const uint8x16_t planes = vcombine_u8(vqmovn_u16(vcombine_u16(channels[0], channels[1])),
                                        vqmovn_u16(vcombine_u16(channels[2], channels[3])));
  return vqtbl1q_u8(planes, Load<uint8x16_t>(kPlaces[C - 1]));
}

// Output pixels i to i + 3: for each channel, the blend of the source pixel and the next one in two rows.
template <int C, class Tout, class Blend>
[[gnu::always_inline]] inline auto BlendFour(const Blend& blend, const Cells<float>& cells, int i,
                                             const uint8_t* source, uint32_t stride) {
  const uint32x4_t places = Load<uint32x4_t>(cells.y + i) * stride + Load<uint32x4_t>(cells.x + i) * C;
  const FourSamples upper(source, places), lower(source + stride, places);
  float32x4_t parts[4];
  for (int n = 0; n < 4; ++n) parts[n] = Load<float32x4_t>(cells.parts[n] + i);
  if constexpr (std::is_same_v<Tout, float>) {
    static_assert(C == 1);
    return blend(parts, upper[0], upper[1], lower[0], lower[1]);
  } else {
    uint16x4_t channels[4] = {};
    for (int c = 0; c < C; ++c) channels[c] = vqmovn_u32(blend(parts, upper[c], upper[C + c], lower[c], lower[C + c]));
    return InterleaveFour<C>(channels);
  }
}

template <int C>
void StoreFour(float* out, float32x4_t pixels) {
  Store(out, pixels);
}
template <int C>
void StoreFour(uint8_t* out, uint8x16_t pixels) {
  StoreFirst<4 * C>(out, pixels);
}

// Blends output pixels from `first` on, four at once, as long as their source pixels are inside and have eight bytes of
// their row to the right. Answers where it stopped. Images of 2 GB and more go pixel by pixel.
template <int C, class Store, class Tout>
int BlendFours(const FusedBlend<Store>& blend, const Cells<float>& cells, int first, int count,
               const Image<const uint8_t>& in, Tout* out) {
  if (in.stride < 0 || in.height * in.stride > std::numeric_limits<int32_t>::max()) return first;
  const uint8_t* const source = in.data;
  const auto stride = static_cast<uint32_t>(in.stride);
  // Unsigned, so that negative places lie beyond the ends too.
  const uint32x4_t end_x = vdupq_n_u32(std::max(in.width - (7 + C) / C + 1, 0)),
                   end_y = vdupq_n_u32(std::max(in.height - 1, 0));
  const auto inside = [&](int i) {
    return i + 4 <= count &&
           vminvq_u32((Load<uint32x4_t>(cells.x + i) < end_x) & (Load<uint32x4_t>(cells.y + i) < end_y)) != 0;
  };
  for (; inside(first) && inside(first + 4); first += 8) {  // two groups, so that neither waits for itself
    const auto pixels = BlendFour<C, Tout>(blend, cells, first, source, stride);
    const auto more = BlendFour<C, Tout>(blend, cells, first + 4, source, stride);
    StoreFour<C>(out + C * first, pixels);
    StoreFour<C>(out + C * (first + 4), more);
  }
  for (; inside(first); first += 4)
    StoreFour<C>(out + C * first, BlendFour<C, Tout>(blend, cells, first, source, stride));
  return first;
}
// Other blends go pixel by pixel.
template <int C, class Blend, class Part, class Tin, class Tout>
int BlendFours(const Blend&, const Cells<Part>&, int first, int, const Image<Tin>&, Tout*) {
  return first;
}

// Blends four values of which some lie outside. That matters to a blend that takes them all at once.
template <class Blend, class Part, class Value>
auto BlendEdge(const Blend& blend, const Part* parts, const Value (&near)[4], const bool (&inside)[4]) {
  if constexpr (std::is_invocable_v<Blend, const Part*, decltype(near), decltype(inside)>) {
    return blend(parts, near, inside);
  } else {
    return blend(parts, near[0], near[1], near[2], near[3]);
  }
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
    for (int c = 0; c < C; ++c) to[c] = BlendEdge(blend, parts, near[c], inside);
  };
  ForTiles(out.height, out.width, [&](int left, int y, int count) {
    Cells<Part> cells;
    grid(left, y, count, &cells);
    Tout* to = out.Row(y) + ptrdiff_t{C} * left;
    for (int i = 0; i < count; ++i) {
      i = BlendFours<C>(blend, cells, i, count, in, to);
      if (i == count) return;
      const Part parts[4] = {cells.parts[0][i], cells.parts[1][i], cells.parts[2][i], cells.parts[3][i]};
      blend_one(cells.x[i], cells.y[i], parts, to + C * i);
    }
  });
}

}  // namespace imgcore
