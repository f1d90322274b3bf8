/*
 * Warps image views through a 3 x 3 matrix and builds the matrices for turned face crops. A warp
 * first checks both views, then fills the whole destination with the value for outside pixels, and
 * only then lets an imgcore kernel write the pixels whose positions fall inside the source. That
 * order carries the border handling, as the kernel mostly runs in a mode that leaves outside
 * pixels alone. Positions come from one of two formulas chosen by pixel size, which differ in
 * rounding. WarpCropRect derives its matrix from the box and the destination size, then uses the
 * same warps.
 */
#include "image/sdk_framework/warp.h"

#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <type_traits>

#include "base/check.h"
#include "base/numeric.h"
#include "image/imgcore/store.h"
#include "image/imgcore/warp.h"

namespace imgbase {
namespace {

using imgcore::Positions;

// Tells single numbers from pixel structs. The structs are handled as bytes: a BGR pixel is 3
// values of uint8_t, while a float is 1 value of its own type.
template <class T>
constexpr bool kIsNumber = std::is_arithmetic_v<T>;

// A pixel is kChannels values.
template <class T>
using Value = std::conditional_t<kIsNumber<T>, T, uint8_t>;
template <class T>
constexpr int kChannels = sizeof(T) / sizeof(Value<T>);

// Types without a specialization below, such as float and uint16_t, get 0.
template <class T>
constexpr T kDefaultBorder{};
template <>
constexpr uint8_t kDefaultBorder<uint8_t> = 127;
template <>
constexpr Pixel_BGR_888 kDefaultBorder<Pixel_BGR_888> = {127, 127, 127};
template <>
constexpr Pixel_RGB_888 kDefaultBorder<Pixel_RGB_888> = {127, 127, 127};
template <>
constexpr Pixel_BGRA_8888 kDefaultBorder<Pixel_BGRA_8888> = {127, 127, 127, 255};
template <>
constexpr Pixel_RGBA_8888 kDefaultBorder<Pixel_RGBA_8888> = {127, 127, 127, 255};

// Converts the stride from bytes to values, so 1600 bytes of floats become 400. The divisor is
// signed because a negative stride would turn into a huge number in an unsigned division.
template <class T>
imgcore::Image<Value<T>> Pixels(const CImageRef<T>& view) {
  using V = Value<T>;
  return {view.Height(), view.Width(), view._stride / static_cast<ptrdiff_t>(sizeof(V)),
          reinterpret_cast<V*>(view.data)};
}

// Positions far outside stay far outside, and undefined ones go there: whole numbers can hold them all.
struct Limit {
  // The maxnm instruction returns the number when the other operand is NaN, so an undefined
  // position becomes -2^31 and then counts as outside.
  float32x4_t operator()(float32x4_t position) const {
    constexpr float kFar = 2147483648.f;
    return vminnmq_f32(vmaxnmq_f32(position, vdupq_n_f32(-kFar)), vdupq_n_f32(kFar));
  }
};
struct LimitAndTruncate {
  int32x4_t operator()(float32x4_t position) const { return imgcore::Truncate()(Limit()(position)); }
};

// Nearest sampling adds one half before positions are cut to whole numbers.
enum class Sampling { kBilinear, kNearest };

template <Sampling kSampling>
float Divide(float sum, float w) {
  return kSampling == Sampling::kNearest ? sum / w + 0.5f : sum / w;
}

// Every pixel by itself.
template <Sampling kSampling>
struct PixelForm {
  // Nine floats, row after row. They are borrowed, so the matrix must outlive the warp.
  const float* m;

  void operator()(int x, int y, int count, Positions* positions) const {
    std::array<float, 9> n;  // of its own, so that the loop can keep it
    std::copy_n(m, 9, n.begin());
    const float row = static_cast<float>(y);
    for (int i = 0; i < count; ++i) {
      const float column = static_cast<float>(x + i), w = std::fma(n[6], column, n[7] * row) + n[8];
      // A fused multiply-add rounds only once, but the product passed as its last argument is
      // rounded beforehand. The two samplings differ in which product that is, so swapping the
      // terms can change the last bit of a position.
      const float sum_y =
          kSampling == Sampling::kNearest ? std::fma(n[4], row, n[3] * column) : std::fma(n[3], column, n[4] * row);
      positions->x[i] = Divide<kSampling>(std::fma(n[0], column, n[1] * row) + n[2], w);
      positions->y[i] = Divide<kSampling>(sum_y + n[5], w);
    }
  }
};

// One row of the matrix along a row of a tile.
struct Ramp {
  // start is the value at the tile's first pixel and step the growth per column. The row {2, 0, 5}
  // at x = 64 starts at 133, and column 3 gives 139, the same as 2 * 67 + 5.
  float start, step;

  Ramp(const float* row, int x, int y)
      : start(std::fma(row[0], static_cast<float>(x), row[1] * static_cast<float>(y)) + row[2]), step(row[0]) {}
  float At(float column) const { return std::fma(step, column, start); }
  float32x4_t At(float32x4_t columns) const { return start + columns * step; }  // not fused
};

// An estimate that is refined twice.
float32x4_t Reciprocal(float32x4_t w) {
  // Each refinement multiplies by 2 - w * reciprocal, which squares the relative error. For w = 4
  // an estimate of 0.24 becomes 0.24 * 1.04 = 0.2496, so an error of 4% falls to 0.16%.
  float32x4_t reciprocal = vrecpeq_f32(w);
  reciprocal *= vrecpsq_f32(w, reciprocal);
  return reciprocal * vrecpsq_f32(w, reciprocal);
}

// From the position where a tile begins. Groups of four are multiplied by the Reciprocal of w; the rest is divided.
template <Sampling kSampling>
struct TileForm {
  const float* m;

  static float32x4_t Multiply(float32x4_t sum, float32x4_t reciprocal) {
    return kSampling == Sampling::kNearest ? vfmaq_f32(vdupq_n_f32(0.5f), reciprocal, sum) : reciprocal * sum;
  }

  // Works in two passes: the vector pass writes a full tile whatever count is, then the scalar
  // loop overwrites the last incomplete group. Positions must therefore have room for kTile
  // entries, and those from count on carry no meaning for the caller.
  [[gnu::always_inline]] void operator()(int x, int y, int count, Positions* positions) const {
    const Ramp along_x(m, x, y), along_y(m + 3, x, y), along_w(m + 6, x, y);
    const auto fill = [&](auto reciprocal_at) {  // the whole tile: without a branch, no group waits for itself
      float32x4_t columns = {0, 1, 2, 3};
#pragma GCC unroll 8
      for (int i = 0; i < imgcore::kTile; i += 4, columns += 4) {
        const float32x4_t reciprocal = reciprocal_at(columns);
        imgcore::Store(positions->x + i, Multiply(along_x.At(columns), reciprocal));
        imgcore::Store(positions->y + i, Multiply(along_y.At(columns), reciprocal));
      }
    };
    // With m[6] equal to 0, w is constant along a row, so one reciprocal serves the whole tile.
    if (along_w.step == 0)  // as in all crops that only move, turn and scale
      fill([same = Reciprocal(along_w.At(vdupq_n_f32(0)))](float32x4_t) { return same; });
    else
      fill([&](float32x4_t columns) { return Reciprocal(along_w.At(columns)); });
    // With count = 10 this redoes columns 8 and 9 by true division. It has to follow fill, which
    // would otherwise overwrite them.
    for (int i = count / 4 * 4; i < count; ++i) {
      const float column = static_cast<float>(i);
      positions->x[i] = Divide<kSampling>(along_x.At(column), along_w.At(column));
      positions->y[i] = Divide<kSampling>(along_y.At(column), along_w.At(column));
    }
  }
};

// One-byte and three-byte pixels use the tile formula; four-byte colours, floats and 16-bit values
// use the per-pixel one. The warps pass the source type, so bytes warped to floats take the tile
// formula.
template <class T, Sampling kSampling>
using Form = std::conditional_t<sizeof(T) == 1 || sizeof(T) == 3, TileForm<kSampling>, PixelForm<kSampling>>;

// Gray is cut to whole numbers, colour is rounded.
template <class T>
using StoreOf = std::conditional_t<std::is_same_v<T, float>, imgcore::AsIs,
                                   std::conditional_t<kIsNumber<T>, imgcore::Cut<Value<T>>, imgcore::Rounded>>;

// Gives every pixel the value it keeps when its position lies outside the source, and clears the gaps.
template <class T, class Outside>
void Prepare(CImageRef<T>& dst, Outside outside) {
  // Bytes of real pixels in a row. The stride must be at least this long in magnitude, because the
  // gap size below is an unsigned difference.
  const size_t row_size = size_t(dst.Width()) * sizeof(T);
  for (int y = 0; y < dst.Height(); ++y) {
    T* row = dst.Row(y);
    // Row 0 is built pixel by pixel and then copied to the others, so outside may depend on the
    // column but not on the row.
    if (y > 0)
      std::memcpy(row, dst.Row(0), row_size);
    else
      for (int x = 0; x < dst.Width(); ++x) row[x] = outside(x);
    // For 100 BGR pixels with a stride of 304 this clears 4 bytes. It runs for the last row too,
    // so the buffer must include that row's full stride.
    std::memset(reinterpret_cast<uint8_t*>(row) + row_size, 0, size_t(std::abs(int64_t{dst._stride})) - row_size);
  }
}

// Checks both views before anything is written. A given border value counts only in constant mode;
// the other modes start from zero, alpha included.
template <class Tin, class Tout>
Tout Outside(const CImageRef<Tin>& src, const CImageRef<Tout>& dst, int border_mode, const Tout* border_value) {
  base::Check(!dst.IsNull(), "!dst.IsNull()");
  base::Check(!src.IsNull(), "!src.IsNull()");
  if (border_mode != kWarpConstant) return Tout{};
  return border_value ? *border_value : kDefaultBorder<Tout>;
}

}  // namespace

template <class Tin, class Tout>
void WarpPerspectiveBilinear(const CImageRef<Tin>& src, CImageRef<Tout>& dst, const float* M, int border_mode,
                             const std::type_identity_t<Tout>* border_value) {
  const Tout outside = Outside(src, dst, border_mode, border_value);
  Prepare(dst, [&](int x) {
    if constexpr (!std::is_same_v<Tin, Tout>) {
      // Floats out of bytes get a byte as well, in whole groups of eight columns of a tile.
      const int column = x % imgcore::kTile, columns = std::min(imgcore::kTile, dst.Width() - (x - column));
      // x - column is where the tile begins, and columns is how many of its columns lie inside
      // dst. In a last tile of 13 columns, the first 8 get the byte value and the other 5 keep the
      // exact float.
      if (column < columns / 8 * 8) return static_cast<Tout>(static_cast<uint8_t>(base::Saturate<uint32_t>(outside)));
    }
    return outside;
  });
  using imgcore::Border;
  const imgcore::Around<Form<Tin, Sampling::kBilinear>, imgcore::Truncate, Limit> grid{{M}, {}};
  // Needs the prepared destination: in transparent mode outside pixels keep what Prepare wrote,
  // which is why no border value is passed. Only replicate mode asks the kernel to fill them from
  // the source.
  imgcore::WarpLinear<kChannels<Tin>, float>(
      imgcore::Image<const Value<Tin>>(Pixels(src)), Pixels(dst), grid, imgcore::FusedBlend<StoreOf<Tout>>(),
      border_mode == kWarpReplicate ? Border::kReplicate : Border::kTransparent, static_cast<const float*>(nullptr));
}

template <class T>
void WarpPerspectiveNearest(const CImageRef<T>& src, CImageRef<T>& dst, const float* M, int border_mode,
                            const std::type_identity_t<T>* border_value) {
  const T outside = Outside(src, dst, border_mode, border_value);
  Prepare(dst, [&](int) { return outside; });
  // Nearest sampling needs whole positions, so they are limited before being cut. border_mode has
  // already done its work in Outside, and the kernel is transparent in every mode.
  const imgcore::NearestTo<Form<T, Sampling::kNearest>, LimitAndTruncate> grid{{M}, {}};
  imgcore::WarpNearest<kChannels<T>>(imgcore::Image<const Value<T>>(Pixels(src)), Pixels(dst), grid,
                                     imgcore::Border::kTransparent, static_cast<const Value<T>*>(nullptr));
}

CropTransformPair CropRectTransform(const FaceBox& box, int width, int height, int angle) {
  // Angles outside these four fail, including 360 and -90, so turns stays within 0 to 3.
  base::Check(angle == 0 || angle == 90 || angle == 180 || angle == 270, "false");
  using Points = std::vector<Point_<float>>;
  const auto point = [](int64_t x, int64_t y) { return Point_<float>{static_cast<float>(x), static_cast<float>(y)}; };
  // Summed in 64 bits because left + width can exceed the int32_t range.
  const int64_t right = int64_t{box.left} + std::max(box.width, 1), bottom = int64_t{box.top} + std::max(box.height, 1);
  const Points corners = {point(box.left, box.top), point(box.left, bottom), point(right, box.top)};
  // The corners of the image clockwise from the upper left. The box turns over them; its lower left corner comes last.
  const int turns = angle / 90;
  const Points clockwise = {point(0, 0), point(width, 0), point(width, height), point(0, height)};
  // Lists the targets in the order of corners: upper left, lower left, upper right. At 90 degrees
  // the box's upper left goes to (width, 0), its lower left to (0, 0) and its upper right to
  // (width, height).
  const Points targets = {clockwise[turns], clockwise[(turns + 3) % 4], clockwise[(turns + 1) % 4]};

  CropTransformPair pair;
  // Three point pairs fix an affine map. It runs from crop to image because the warps look up a
  // source position for each output pixel. A 50 x 40 box at (10, 20) shown at 100 x 80 without
  // turning gives x * 0.5 + 10 and y * 0.5 + 20.
  findAffineTransform(targets, corners, pair.crop_to_image);
  InvertMatrix3x3(pair.crop_to_image, pair.image_to_crop);
  return pair;
}

template <class T>
void WarpCropRect(const CImageRef<T>& src, CImageRef<T>& dst, const FaceBox& box, bool bilinear,
                  CropTransformPair* transform, int angle) {
  base::Check(!dst.IsNull(), "_dst.RawData() != 0");
  base::Check(!src.IsNull(), "_src.RawData()!=0");
  // The destination size sets the scale, separately for each axis, so the box's aspect ratio is
  // not kept.
  const CropTransformPair pair = CropRectTransform(box, dst.Width(), dst.Height(), angle);
  if (bilinear)
    WarpPerspectiveBilinear(src, dst, pair.crop_to_image, kWarpConstant);
  else
    WarpPerspectiveNearest(src, dst, pair.crop_to_image, kWarpConstant);
  // Optional output, written after the warp, so a failed check leaves it unchanged.
  if (transform) *transform = pair;
}

// The templates are defined in this source file, so callers elsewhere can link only to the
// combinations instantiated here.
#define PIXELS(T)                                                                                         \
  template void WarpPerspectiveBilinear(const CImageRef<T>&, CImageRef<T>&, const float*, int, const T*); \
  template void WarpPerspectiveNearest(const CImageRef<T>&, CImageRef<T>&, const float*, int, const T*);  \
  template void WarpCropRect(const CImageRef<T>&, CImageRef<T>&, const FaceBox&, bool, CropTransformPair*, int);
PIXELS(uint8_t)
PIXELS(Pixel_BGR_888)
PIXELS(Pixel_RGB_888)
PIXELS(Pixel_BGRA_8888)
PIXELS(Pixel_RGBA_8888)

template void WarpPerspectiveBilinear(const CImageRef<uint8_t>&, CImageRef<float>&, const float*, int, const float*);
template void WarpPerspectiveBilinear(const CImageRef<float>&, CImageRef<float>&, const float*, int, const float*);
// 16-bit images exist only in the bilinear form. Their default border is 0, not 127, and results
// are cut instead of rounded.
template void WarpPerspectiveBilinear(const CImageRef<uint16_t>&, CImageRef<uint16_t>&, const float*, int,
                                      const uint16_t*);

}  // namespace imgbase
