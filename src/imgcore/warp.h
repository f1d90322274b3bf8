// Warps: every output pixel takes what lies at its own position of the source.
//
// A warp is put together from a grid, which says where the output pixels lie in the source; a border rule; and, for
// bilinear sampling, a blend of four source pixels. Grids fill up to kTile neighbouring output pixels at once.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "base/numeric.h"
#include "imgcore/image.h"
#include "imgcore/neon.h"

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

// Source pixels and the parts that they, their right, lower, and lower right neighbours have in the result.
template <class Part>
struct Cells : Places {
  Part parts[kTile][4];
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
    const float row_x = std::fma(m[1], static_cast<float>(y), m[2]),
                row_y = std::fma(m[4], static_cast<float>(y), m[5]),
                row_w = std::fma(m[7], static_cast<float>(y), m[8]);
    for (int i = 0; i < count; ++i) {
      const float column = static_cast<float>(x + i), w = std::fma(m[6], column, row_w);
      positions->x[i] = std::fma(m[0], column, row_x) / w;
      positions->y[i] = std::fma(m[3], column, row_y) / w;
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
      vst4q_f32(cells->parts[i], (float32x4x4_t{upper * left, right * upper, lower * left, right * lower}));
    }
  }
};

// Parts in 1/32 of a pixel along each axis, 1024 in all.
struct Shares {
  int right, lower;
  template <class Part>
  void Store(Part* parts) const {
    parts[0] = static_cast<Part>((32 - right) * (32 - lower));
    parts[1] = static_cast<Part>(right * (32 - lower));
    parts[2] = static_cast<Part>((32 - right) * lower);
    parts[3] = static_cast<Part>(right * lower);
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
      Shares{static_cast<int>(at_x >> 5 & 31), static_cast<int>(at_y >> 5 & 31)}.Store(cells->parts[i]);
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

  template <class Value>
  static Value Sum(const float* parts, Value p00, Value p01, Value p10, Value p11) {
    const auto add = [](Value value, float part, Value sum) {
      if constexpr (std::is_same_v<Value, float>)
        return std::fma(part, value, sum);
      else
        return vfmaq_n_f32(sum, value, part);
    };
    return add(p11, parts[3], add(p10, parts[2], add(p00, parts[0], p01 * parts[1])));
  }
  auto operator()(const float* parts, float p00, float p01, float p10, float p11) const {
    return store(Sum(parts, p00, p01, p10, p11));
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

// Blends one pixel from the pixels at `upper` and `lower` and those to their right.
template <int C, class Value, class Part, class Tin, class Tout, class Blend>
void BlendPixel(const Blend& blend, const Part* parts, const Tin* upper, const Tin* lower, Tout* out) {
  for (int c = 0; c < C; ++c)
    out[c] = blend(parts, Value(upper[c]), Value(upper[C + c]), Value(lower[c]), Value(lower[C + c]));
}

// Colour pixels have their channels side by side in a vector.
template <int C, class Value, class Store>
requires(C > 2) void BlendPixel(const FusedBlend<Store>& blend, const float* parts, const uint8_t* upper,
                                const uint8_t* lower, uint8_t* out) {
  const auto pair = [](const uint8_t* at) {
    uint64_t bytes = 0;
    std::memcpy(&bytes, at, 2 * C);
    return vcombine_u8(vcreate_u8(bytes), vcreate_u8(0));
  };
  const auto pixel = [](uint8x16_t pair, int side) {
    // Each byte becomes a word. Places from 128 on lie outside and give 0.
    const uint8x16_t left = vreinterpretq_u8_u32(uint32x4_t{0x80808000, 0x80808001, 0x80808002, 0x80808003});
    const uint8x16_t places = left + static_cast<uint8_t>(side * C);
    return vcvtq_f32_u32(vreinterpretq_u32_u8(vqtbl1q_u8(pair, places)));
  };
  const uint8x16_t above = pair(upper), below = pair(lower);
  const float32x4_t sum = blend.Sum(parts, pixel(above, 0), pixel(above, 1), pixel(below, 0), pixel(below, 1));
  const uint16x4_t words = vqmovn_u32(blend.store(sum));
  const uint64_t bytes = vget_lane_u64(vreinterpret_u64_u8(vqmovn_u16(vcombine_u16(words, words))), 0);
  std::memcpy(out, &bytes, C);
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
  ForTiles(out.height, out.width, [&](int left, int y, int count) {
    Places places;
    grid(left, y, count, &places);
    Tout* to = out.Row(y) + ptrdiff_t{C} * left;
    for (int i = 0; i < count; ++i, to += C) {
      int x = places.x[i], row = places.y[i];
      if (border == Border::kReplicate) {
        x = std::clamp(x, 0, in.width - 1);
        row = std::clamp(row, 0, in.height - 1);
      }
      if (x >= 0 && x < in.width && row >= 0 && row < in.height) {
        std::copy_n(in.Row(row) + ptrdiff_t{C} * x, C, to);
      } else if (border != Border::kTransparent) {
        std::copy_n(outside, C, to);
      }
    }
  });
}

// `outside` is a pixel of the numbers that are blended.
template <int C, class Part, class Tin, class Tout, class Grid, class Blend, class Value>
void WarpLinear(Image<const Tin> in, Image<Tout> out, const Grid& grid, const Blend& blend, Border border,
                const Value* outside) {
  if (border == Border::kReplicate && in.Empty()) return;
  ForTiles(out.height, out.width, [&](int left, int y, int count) {
    Cells<Part> cells;
    grid(left, y, count, &cells);
    Tout* to = out.Row(y) + ptrdiff_t{C} * left;
    for (int i = 0; i < count; ++i, to += C) {
      const int x = cells.x[i], row = cells.y[i];
      const Part* parts = cells.parts[i];
      if (x >= 0 && x < in.width - 1 && row >= 0 && row < in.height - 1) {
        const Tin* upper = in.Row(row) + ptrdiff_t{C} * x;
        BlendPixel<C, Value>(blend, parts, upper, upper + in.stride, to);
        continue;
      }
      if (border == Border::kTransparent) continue;
      Value near[C][4];
      bool inside[4];
      for (int n = 0; n < 4; ++n) {
        int64_t at_x = int64_t{x} + n % 2, at_y = int64_t{row} + n / 2;
        if (border == Border::kReplicate) {
          at_x = std::clamp<int64_t>(at_x, 0, in.width - 1);
          at_y = std::clamp<int64_t>(at_y, 0, in.height - 1);
        }
        inside[n] = at_x >= 0 && at_x < in.width && at_y >= 0 && at_y < in.height;
        for (int c = 0; c < C; ++c) near[c][n] = inside[n] ? Value(in.Row(at_y)[C * at_x + c]) : outside[c];
      }
      for (int c = 0; c < C; ++c) to[c] = BlendEdge(blend, parts, near[c], inside);
    }
  });
}

}  // namespace imgcore
