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

template <class T>
constexpr bool kIsNumber = std::is_arithmetic_v<T>;

// A pixel is kChannels values.
template <class T>
using Value = std::conditional_t<kIsNumber<T>, T, uint8_t>;
template <class T>
constexpr int kChannels = sizeof(T) / sizeof(Value<T>);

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

template <class T>
imgcore::Image<Value<T>> Pixels(const CImageRef<T>& view) {
  using V = Value<T>;
  return {view.Height(), view.Width(), view._stride / static_cast<ptrdiff_t>(sizeof(V)),
          reinterpret_cast<V*>(view.data)};
}

// Positions far outside stay far outside, and undefined ones go there: whole numbers can hold them all.
constexpr float kFar = 2147483648.f;
float Limit(float position) { return std::fmin(std::fmax(position, -kFar), kFar); }
float32x4_t Limit(float32x4_t position) {
  return vminnmq_f32(vmaxnmq_f32(position, vdupq_n_f32(-kFar)), vdupq_n_f32(kFar));
}

// Every pixel by itself. `half` is what nearest sampling adds before positions are cut to whole numbers.
struct PixelForm {
  const float* m;
  float half;

  void operator()(int x, int y, int count, Positions* positions) const {
    std::array<float, 9> n;  // of its own, so that the loops can keep it
    std::copy_n(m, 9, n.begin());
    const float row = static_cast<float>(y), middle = half;
    const auto fill = [&](auto sum_y) {
      for (int i = 0; i < count; ++i) {
        const float column = static_cast<float>(x + i), w = std::fma(n[6], column, n[7] * row) + n[8];
        positions->x[i] = Limit((std::fma(n[0], column, n[1] * row) + n[2]) / w + middle);
        positions->y[i] = Limit((sum_y(column) + n[5]) / w + middle);
      }
    };
    if (half > 0)
      fill([&](float column) { return std::fma(n[4], row, n[3] * column); });
    else
      fill([&](float column) { return std::fma(n[3], column, n[4] * row); });
  }
};

// One row of the matrix along a row of a tile.
struct Ramp {
  float start, step;

  Ramp(const float* row, int x, int y)
      : start(std::fma(row[0], static_cast<float>(x), row[1] * static_cast<float>(y)) + row[2]), step(row[0]) {}
  float At(float column) const { return std::fma(step, column, start); }
  float32x4_t At(float32x4_t columns) const { return start + columns * step; }  // not fused
};

// x / w + half and y / w + half, from the position where a tile begins. In groups of four, 1 / w is an estimate that is
// refined twice; the rest is divided.
struct TileForm {
  const float* m;
  float half;

  void operator()(int x, int y, int count, Positions* positions) const {
    const Ramp along_x(m, x, y), along_y(m + 3, x, y), along_w(m + 6, x, y);
    const float32x4_t middle = vdupq_n_f32(half);
    constexpr int kGroups = 4;  // each step runs over all of them, so that none waits for itself
    static_assert(imgcore::kTile % (4 * kGroups) == 0);
    float32x4_t columns[kGroups] = {{0, 1, 2, 3}, {4, 5, 6, 7}, {8, 9, 10, 11}, {12, 13, 14, 15}};
    for (int i = 0; i + 4 <= count; i += 4 * kGroups) {
      float32x4_t w[kGroups], reciprocal[kGroups];
      for (int k = 0; k < kGroups; ++k) w[k] = along_w.At(columns[k]);
      for (int k = 0; k < kGroups; ++k) reciprocal[k] = vrecpeq_f32(w[k]);
      for (int k = 0; k < kGroups; ++k) reciprocal[k] *= vrecpsq_f32(w[k], reciprocal[k]);
      for (int k = 0; k < kGroups; ++k) reciprocal[k] *= vrecpsq_f32(w[k], reciprocal[k]);
      for (int k = 0; k < kGroups; ++k) {
        imgcore::Store(positions->x + i + 4 * k, Limit(vfmaq_f32(middle, reciprocal[k], along_x.At(columns[k]))));
        imgcore::Store(positions->y + i + 4 * k, Limit(vfmaq_f32(middle, reciprocal[k], along_y.At(columns[k]))));
        columns[k] += 4 * kGroups;
      }
    }
    for (int i = count / 4 * 4; i < count; ++i) {
      const float column = static_cast<float>(i);
      positions->x[i] = Limit(along_x.At(column) / along_w.At(column) + half);
      positions->y[i] = Limit(along_y.At(column) / along_w.At(column) + half);
    }
  }
};

template <class T>
using Form = std::conditional_t<sizeof(T) == 1 || sizeof(T) == 3, TileForm, PixelForm>;

// Gray is cut to whole numbers, colour is rounded.
template <class T>
using StoreOf = std::conditional_t<std::is_same_v<T, float>, imgcore::AsIs,
                                   std::conditional_t<kIsNumber<T>, imgcore::Cut<Value<T>>, imgcore::Rounded>>;

// Gives every pixel the value it keeps when its position lies outside the source, and clears the gaps.
template <class T, class Outside>
void Prepare(CImageRef<T>& dst, Outside outside) {
  const size_t row_size = size_t(dst.Width()) * sizeof(T);
  for (int y = 0; y < dst.Height(); ++y) {
    T* row = dst.Row(y);
    if (y > 0)
      std::memcpy(row, dst.Row(0), row_size);
    else
      for (int x = 0; x < dst.Width(); ++x) row[x] = outside(x);
    std::memset(reinterpret_cast<uint8_t*>(row) + row_size, 0, size_t(std::abs(int64_t{dst._stride})) - row_size);
  }
}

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
      if (column < columns / 8 * 8) return static_cast<Tout>(static_cast<uint8_t>(base::Saturate<uint32_t>(outside)));
    }
    return outside;
  });
  using imgcore::Border;
  const imgcore::Around<Form<Tin>, imgcore::Truncate> grid{{M, 0}, {}};
  imgcore::WarpLinear<kChannels<Tin>, float>(
      imgcore::Image<const Value<Tin>>(Pixels(src)), Pixels(dst), grid, imgcore::FusedBlend<StoreOf<Tout>>(),
      border_mode == kWarpReplicate ? Border::kReplicate : Border::kTransparent, static_cast<const float*>(nullptr));
}

template <class T>
void WarpPerspectiveNearest(const CImageRef<T>& src, CImageRef<T>& dst, const float* M, int border_mode,
                            const std::type_identity_t<T>* border_value) {
  const T outside = Outside(src, dst, border_mode, border_value);
  Prepare(dst, [&](int) { return outside; });
  const imgcore::NearestTo<Form<T>, imgcore::Truncate> grid{{M, 0.5f}, {}};
  imgcore::WarpNearest<kChannels<T>>(imgcore::Image<const Value<T>>(Pixels(src)), Pixels(dst), grid,
                                     imgcore::Border::kTransparent, static_cast<const Value<T>*>(nullptr));
}

CropTransformPair CropRectTransform(const FaceBox& box, int width, int height, int angle) {
  base::Check(angle == 0 || angle == 90 || angle == 180 || angle == 270, "false");
  using Points = std::vector<Point_<float>>;
  const auto point = [](int64_t x, int64_t y) { return Point_<float>{static_cast<float>(x), static_cast<float>(y)}; };
  const int64_t right = int64_t{box.left} + std::max(box.width, 1), bottom = int64_t{box.top} + std::max(box.height, 1);
  const Points corners = {point(box.left, box.top), point(box.left, bottom), point(right, box.top)};
  // The corners of the image clockwise from the upper left. The box turns over them; its lower left corner comes last.
  const int turns = angle / 90;
  const Points clockwise = {point(0, 0), point(width, 0), point(width, height), point(0, height)};
  const Points targets = {clockwise[turns], clockwise[(turns + 3) % 4], clockwise[(turns + 1) % 4]};

  CropTransformPair pair;
  findAffineTransform(targets, corners, pair.crop_to_image);
  InvertMatrix3x3(pair.crop_to_image, pair.image_to_crop);
  return pair;
}

template <class T>
void WarpCropRect(const CImageRef<T>& src, CImageRef<T>& dst, const FaceBox& box, bool bilinear,
                  CropTransformPair* transform, int angle) {
  base::Check(!dst.IsNull(), "_dst.RawData() != 0");
  base::Check(!src.IsNull(), "_src.RawData()!=0");
  const CropTransformPair pair = CropRectTransform(box, dst.Width(), dst.Height(), angle);
  if (bilinear)
    WarpPerspectiveBilinear(src, dst, pair.crop_to_image, kWarpConstant);
  else
    WarpPerspectiveNearest(src, dst, pair.crop_to_image, kWarpConstant);
  if (transform) *transform = pair;
}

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
template void WarpPerspectiveBilinear(const CImageRef<uint16_t>&, CImageRef<uint16_t>&, const float*, int,
                                      const uint16_t*);

}  // namespace imgbase
