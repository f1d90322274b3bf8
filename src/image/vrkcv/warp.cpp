/*
 * Samples an image at positions given by an affine matrix, a perspective matrix or a pair of maps,
 * by nearest point or bilinearly. Each path hands imgcore::WarpNearest or WarpLinear a grid that
 * turns output pixels into source positions, a border rule with its value and, for linear
 * sampling, a blend that joins the four neighbours. Grids and blends round differently by pixel
 * type and channel count, so similar paths need not agree to the last bit. PlaneWarp reuses the
 * matrix paths for YUV planes. Border types outside the three known ones are handled path by path.
 */
#include "image/imgcore/warp.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <type_traits>
#include <vector>

#include "base/numeric.h"
#include "image/imgcore/instances.h"
#include "image/imgcore/store.h"
#include "image/vrkcv/planes.h"

namespace vrk::cv::arm {
namespace {

using imgcore::Border;
using imgcore::Image;

bool IsKnown(BorderType type) {
  return type == BORDER_TYPE_CONSTANT || type == BORDER_TYPE_REPLICATE || type == BORDER_TYPE_TRANSPARENT;
}

// An unknown type becomes `other`: constant unless the caller says otherwise, as the byte version
// of AffineLinear does with transparent.
Border ToBorder(BorderType type, Border other = Border::kConstant) {
  if (!IsKnown(type)) return other;
  return type == BORDER_TYPE_CONSTANT    ? Border::kConstant
         : type == BORDER_TYPE_REPLICATE ? Border::kReplicate
                                         : Border::kTransparent;
}

// A border pixel with the same value in all C channels. Where it is a temporary, it lives until
// the warp call it is passed to returns, so its data() must not be kept longer.
template <class Value, int C>
struct Outside : std::array<Value, C> {
  explicit Outside(Value value) { this->fill(value); }
};

// The weights are rounded to 16 bits, so that the largest one is a unit short. At the border of the source each border
// value is weighed before it is added; other values are fused.
struct RoundedShareBlend {
  static constexpr bool kHasFour = false;

  // Parts are shares of 1024, and the sum is divided by 1024 at the end. A part of 1024 is cut to
  // 1023.96875, so a sample of 1 that has the whole weight gives 32767/32768 and not 1.
  float operator()(const float* parts, const float (&near)[4], const bool (&inside)[4]) const {
    constexpr float kWhole = 1024, kLargest = kWhole - 1 / 32.f;
    // With all four flags false every step is fused, the same as with all four true; only in a mix
    // are the terms with a false flag multiplied first and then added.
    const bool fused = std::none_of(inside, inside + 4, [](bool value) { return value; });
    float sum = 0;
    for (int n = 0; n < 4; ++n) {
      const float part = std::min(parts[n], kLargest);
      sum = fused || inside[n] ? std::fma(near[n], part, sum) : sum + near[n] * part;
    }
    return sum / kWhole;
  }
};

// Nothing is fused.
template <class Store>
struct PlainBlend {
  static constexpr bool kHasFour = false;

  // The sum is stored without a division, so these parts have to add up to 1, not to 1024 as in
  // RoundedShareBlend.
  auto operator()(const float* parts, const float (&near)[4], const bool (&)[4]) const {
    return Store()(near[0] * parts[0] + near[1] * parts[1] + near[2] * parts[2] + near[3] * parts[3]);
  }
};
// Chosen by RemapBilinear only for bytes of several channels with a constant border.
struct HalvesAway {
  uint8_t operator()(float value) const { return base::RoundSaturate<uint8_t>(value); }
};

template <int C, class T>
void AffineNearest(Image<const T> in, Image<T> out, const float* matrix, BorderType type, T value) {
  // An unknown border type leaves the output as it was.
  if (!IsKnown(type)) return;
  imgcore::WarpNearest<C>(in, out, imgcore::Affine<imgcore::NearestSteps>{matrix}, ToBorder(type),
                          Outside<T, C>(value).data());
}

// Floats and bytes are told apart by overload. This one steps in floats and gives up on an unknown
// border type.
template <int C>
void AffineLinear(Image<const float> in, Image<float> out, const float* matrix, BorderType type, float value) {
  if (!IsKnown(type)) return;
  imgcore::WarpLinear<C, float>(in, out, imgcore::Affine<imgcore::LinearFloatSteps>{matrix}, RoundedShareBlend(),
                                ToBorder(type), Outside<float, C>(value).data());
}
// Shares and border values are 32-bit integers here. An unknown border type is not refused but
// treated as transparent.
template <int C>
void AffineLinear(Image<const uint8_t> in, Image<uint8_t> out, const float* matrix, BorderType type, uint8_t value) {
  imgcore::WarpLinear<C, int32_t>(in, out, imgcore::Affine<imgcore::LinearSteps>{matrix}, imgcore::ByteShareBlend(),
                                  ToBorder(type, Border::kTransparent), Outside<int32_t, C>(value).data());
}

// Halves go to the even pixel in whole groups of four columns, and away from 0 in the rest of a row.
struct NearestByColumn {
  const float* m;
  int width;

  // The whole run is first rounded away from 0, then its first `even` places are replaced by ones
  // rounded to even. A source position of 2.5 so becomes 2 in a group of four and 3 in the rest.
  void operator()(int x, int y, int count, imgcore::Places* places) const {
    // Counted from the start of the row, not of the run. At width 10 the groups end at column 8,
    // so a run of 4 from x = 6 has 2 places to round to even.
    const int even = std::clamp(width / 4 * 4 - x, 0, count);
    const imgcore::Perspective source{m};
    imgcore::NearestTo<imgcore::Perspective, imgcore::RoundAway>{source, {}}(x, y, count, places);
    if (even == 0) return;
    imgcore::Places groups;
    imgcore::NearestTo<imgcore::Perspective, imgcore::RoundToEven>{source, {}}(x, y, even, &groups);
    std::copy_n(groups.x, even, places->x);
    std::copy_n(groups.y, even, places->y);
  }
};

template <int C, class T>
void PerspectiveNearest(Image<const T> in, Image<T> out, const float* matrix, BorderType type, T value) {
  // The grid needs the output width to know where the groups of four end. An unknown border type
  // is taken as constant here; PlaneWarp::Run refuses it beforehand.
  imgcore::WarpNearest<C>(in, out, NearestByColumn{matrix, out.width}, ToBorder(type), Outside<T, C>(value).data());
}

// Positions cut to 1/32 of a pixel.
struct PerspectiveShares {
  const float* m;

  // Splits each source position into a whole pixel and 32nds: 5.7 gives 5 and 22, and -0.25 gives
  // -1 and 24, since the whole part goes down and not towards 0.
  void operator()(int x, int y, int count, imgcore::Cells<int32_t>* cells) const {
    imgcore::Positions positions;
    imgcore::Perspective{m}(x, y, count, &positions);
    const auto whole = [](float position) { return base::Saturate<int32_t>(std::floor(position)); };
    const auto share = [](float position, int32_t whole) {
      // Just below a whole pixel the difference can round up to 1, which would give 32, and for
      // positions beyond the range of int32_t it can be far larger; the clamp keeps the share
      // within 0 to 31.
      return std::clamp(base::Saturate<int32_t>((position - static_cast<float>(whole)) * 32), 0, 31);
    };
    for (int i = 0; i < count; ++i) {
      const int32_t x = whole(positions.x[i]), y = whole(positions.y[i]);
      cells->x[i] = x;
      cells->y[i] = y;
      imgcore::Shares{share(positions.x[i], x), share(positions.y[i], y)}.Put(cells, i);
    }
  }
};

template <int C, class T>
void PerspectiveLinear(Image<const T> in, Image<T> out, const float* matrix, BorderType type, T value) {
  using Store = std::conditional_t<std::is_same_v<T, float>, imgcore::AsIs, imgcore::Cut<>>;
  // Shares stay floats here, unlike in PerspectiveShares. Bytes are cut after the blend, floats
  // stored as they are.
  const imgcore::Around<imgcore::Perspective, imgcore::Floor> grid{{matrix}, {}};
  imgcore::WarpLinear<C, float>(in, out, grid, imgcore::FusedBlend<Store>(), ToBorder(type),
                                Outside<float, C>(value).data());
}

enum class Warp { kAffineNearest, kAffineLinear, kPerspectiveNearest, kPerspectiveLinear };

// Chroma is sampled at half the way of its luma; its neutral value is 128.
template <Warp kWarp>
struct PlaneWarp {
  PlaneWarp(const float* matrix, BorderType type) : matrix(matrix), type(type) {}

  template <int C, class T>
  void Run(Image<const T> in, Image<T> out, Plane plane) const {
    constexpr bool kAffine = kWarp == Warp::kAffineNearest || kWarp == Warp::kAffineLinear;
    // Affine warps leave unknown types to the functions below: nearest point then writes nothing,
    // and linear on bytes treats them as transparent.
    if (!kAffine && !IsKnown(type)) return;
    float m[9];
    // A copy, since chroma changes it and the caller's matrix serves all planes. An affine matrix
    // has only 6 values to read.
    std::copy_n(matrix, kAffine ? 6 : 9, m);
    if (plane == Plane::kChroma) {
      // In an affine matrix these two are the shifts, and a shift of 10 luma pixels is 5 in a
      // chroma plane; the factors hold at both sizes.
      m[2] *= 0.5f;
      m[5] *= 0.5f;
    }
    const T black = plane == Plane::kLuma ? 0 : 128;
    if constexpr (kWarp == Warp::kAffineNearest) AffineNearest<C>(in, out, m, type, black);
    if constexpr (kWarp == Warp::kAffineLinear) AffineLinear<C>(in, out, m, type, black);
    if constexpr (kWarp == Warp::kPerspectiveNearest) PerspectiveNearest<C>(in, out, m, type, black);
    if constexpr (kWarp == Warp::kPerspectiveLinear) PerspectiveLinear<C>(in, out, m, type, black);
  }

  // Borrowed from the caller, so it must stay valid until the last plane is done.
  const float* matrix;
  BorderType type;
};

template <int C, class T>
void RemapBilinear(Image<const T> in, Image<T> out, const float* mapX, const float* mapY, BorderType type, T value) {
  if (!IsKnown(type)) return;
  // The maps go with the output's width, not its stride, which lets the channel-by-channel
  // RemapLinear pass the same maps with packed planes.
  const imgcore::Around<imgcore::Maps, imgcore::Truncate> grid{{mapX, mapY, out.width}, {}};
  const Outside<float, C> outside(value);
  const auto warp = [&](auto blend) {
    imgcore::WarpLinear<C, float>(in, out, grid, blend, ToBorder(type), outside.data());
  };
  if constexpr (std::is_same_v<T, float>)
    warp(PlainBlend<imgcore::AsIs>());
  else if (C > 1 && type == BORDER_TYPE_CONSTANT)
    warp(PlainBlend<HalvesAway>());
  else
    warp(PlainBlend<imgcore::Rounded>());
}

}  // namespace

template <class T, int C>
void RemapNearestPoint(int inHeight, int inWidth, int inWidthStride, const T* inData, int outHeight, int outWidth,
                       int outWidthStride, T* outData, const float* mapX, const float* mapY, BorderType border_type,
                       T borderValue) {
  // Without this test ToBorder would turn an unknown type into a constant border.
  if (!IsKnown(border_type)) return;
  const imgcore::NearestTo<imgcore::Maps, imgcore::RoundAway> grid{{mapX, mapY, outWidth}, {}};
  imgcore::WarpNearest<C>(Image<const T>{inHeight, inWidth, inWidthStride, inData},
                          Image<T>{outHeight, outWidth, outWidthStride, outData}, grid, ToBorder(border_type),
                          Outside<T, C>(borderValue).data());
}
template <class T, int C>
void RemapLinear(int inHeight, int inWidth, int inWidthStride, const T* inData, int outHeight, int outWidth,
                 int outWidthStride, T* outData, const float* mapX, const float* mapY, BorderType border_type,
                 T borderValue) {
  RemapBilinear<C>(Image<const T>{inHeight, inWidth, inWidthStride, inData},
                   Image<T>{outHeight, outWidth, outWidthStride, outData}, mapX, mapY, border_type, borderValue);
}
// The channel count is known only at run time. Three and four channels have their own templates;
// other counts are split up and warped one channel after the other, each rounded as a gray image.
template <class T>
void RemapLinear(int channels, int inHeight, int inWidth, int inWidthStride, const T* inData, int outHeight,
                 int outWidth, int outWidthStride, T* outData, const float* mapX, const float* mapY,
                 BorderType border_type, T borderValue) {
  const Image<const T> in{inHeight, inWidth, inWidthStride, inData};
  const Image<T> out{outHeight, outWidth, outWidthStride, outData};
  if (channels == 3) return RemapBilinear<3>(in, out, mapX, mapY, border_type, borderValue);
  if (channels == 4) return RemapBilinear<4>(in, out, mapX, mapY, border_type, borderValue);
  if (channels < 1 || out.Empty()) return;
  // Channel by channel.
  std::vector<T> from(in.Empty() ? 0 : size_t(inHeight) * inWidth), to(size_t(outHeight) * outWidth);
  // Visits channel c of every pixel together with the pixel's index in a packed plane. With 5
  // channels, c = 2 and x = 3 it is element 17 of the row.
  const auto move = [channels](auto image, int c, auto visit) {
    for (int y = 0; y < image.height; ++y)
      for (ptrdiff_t x = 0; x < image.width; ++x) visit(image.Row(y)[channels * x + c], y * image.width + x);
  };
  for (int c = 0; c < channels; ++c) {
    if (!in.Empty()) move(in, c, [&](const T& value, ptrdiff_t i) { from[i] = value; });
    // The old output is loaded first because the whole plane is copied back afterwards. Pixels the
    // warp leaves alone, under a transparent border or an unknown border type, would otherwise get
    // the zeros or the previous channel's values held in the buffer.
    move(out, c, [&](const T& value, ptrdiff_t i) { to[i] = value; });
    RemapBilinear<1>(Image<const T>{inHeight, inWidth, inWidth, from.data()},
                     Image<T>{outHeight, outWidth, outWidth, to.data()}, mapX, mapY, border_type, borderValue);
    move(out, c, [&](T& value, ptrdiff_t i) { value = to[i]; });
  }
}

template <class T, int C>
void WarpAffineNearestPoint(int inHeight, int inWidth, int inWidthStride, const T* inData, int outHeight, int outWidth,
                            int outWidthStride, T* outData, const float* affineMatrix, BorderType borderType,
                            T borderValue) {
  AffineNearest<C>(Image<const T>{inHeight, inWidth, inWidthStride, inData},
                   Image<T>{outHeight, outWidth, outWidthStride, outData}, affineMatrix, borderType, borderValue);
}
template <class T, int C>
void WarpAffineLinear(int inHeight, int inWidth, int inWidthStride, const T* inData, int outHeight, int outWidth,
                      int outWidthStride, T* outData, const float* affineMatrix, BorderType borderType, T borderValue) {
  AffineLinear<C>(Image<const T>{inHeight, inWidth, inWidthStride, inData},
                  Image<T>{outHeight, outWidth, outWidthStride, outData}, affineMatrix, borderType, borderValue);
}
template <class T, int C>
void WarpPerspectiveNearestPoint(int inHeight, int inWidth, int inWidthStride, const T* inData, int outHeight,
                                 int outWidth, int outWidthStride, T* outData, const float* perspectiveMatrix,
                                 BorderType borderType, T borderValue) {
  PerspectiveNearest<C>(Image<const T>{inHeight, inWidth, inWidthStride, inData},
                        Image<T>{outHeight, outWidth, outWidthStride, outData}, perspectiveMatrix, borderType,
                        borderValue);
}
template <class T, int C>
void WarpPerspectiveLinear(int inHeight, int inWidth, int inWidthStride, const T* inData, int outHeight, int outWidth,
                           int outWidthStride, T* outData, const float* perspectiveMatrix, BorderType borderType,
                           T borderValue) {
  // Gray bytes are blended here in whole numbers with shares of 1/32. Luma planes, though also
  // gray, take the float path through PlaneWarp, so the two can differ slightly.
  if constexpr (sizeof(T) == 1 && C == 1) {
    imgcore::WarpLinear<1, int32_t>(Image<const T>{inHeight, inWidth, inWidthStride, inData},
                                    Image<T>{outHeight, outWidth, outWidthStride, outData},
                                    PerspectiveShares{perspectiveMatrix}, imgcore::ByteShareBlend(),
                                    ToBorder(borderType), Outside<int32_t, 1>(borderValue).data());
  } else {
    PerspectiveLinear<C>(Image<const T>{inHeight, inWidth, inWidthStride, inData},
                         Image<T>{outHeight, outWidth, outWidthStride, outData}, perspectiveMatrix, borderType,
                         borderValue);
  }
}

// The fourth argument is an expression over the parameters declared after it, so `matrix` and
// `type` must keep these names.
YUV_KERNELS(WarpAffineNearestPoint_NV12, WarpAffineNearestPoint_NV21, WarpAffineNearestPoint_I420,
            PlaneWarp<Warp::kAffineNearest>(matrix, type), const float* matrix, BorderType type)
YUV_KERNELS(WarpAffineLinear_NV12, WarpAffineLinear_NV21, WarpAffineLinear_I420,
            PlaneWarp<Warp::kAffineLinear>(matrix, type), const float* matrix, BorderType type)
YUV_KERNELS(WarpPerspectiveNearestPoint_NV12, WarpPerspectiveNearestPoint_NV21, WarpPerspectiveNearestPoint_I420,
            PlaneWarp<Warp::kPerspectiveNearest>(matrix, type), const float* matrix, BorderType type)
YUV_KERNELS(WarpPerspectiveLinear_NV12, WarpPerspectiveLinear_NV21, WarpPerspectiveLinear_I420,
            PlaneWarp<Warp::kPerspectiveLinear>(matrix, type), const float* matrix, BorderType type)

#define INTERLEAVED(T, C)                                                                      \
  INSTANTIATE(RemapNearestPoint<T, C>)                                                         \
  template void RemapLinear<T, C>(VRKCV_IMAGES(T), const float*, const float*, BorderType, T); \
  INSTANTIATE(WarpAffineNearestPoint<T, C>)                                                    \
  INSTANTIATE(WarpAffineLinear<T, C>)                                                          \
  INSTANTIATE(WarpPerspectiveNearestPoint<T, C>)                                               \
  INSTANTIATE(WarpPerspectiveLinear<T, C>)
FOR_GRAY_AND_COLOUR_PIXELS(INTERLEAVED)
INSTANTIATE(WarpAffineLinear<uint8_t, 2>)
template void RemapLinear<uint8_t>(int, VRKCV_IMAGES(uint8_t), const float*, const float*, BorderType, uint8_t);
// The overload with a run-time channel count has T as its only template argument, so it is
// instantiated apart from the macro's list.
template void RemapLinear<float>(int, VRKCV_IMAGES(float), const float*, const float*, BorderType, float);

}  // namespace vrk::cv::arm
