/*
 * Scales images in three ways: bilinear, nearest point and by area. The entry points for
 * interleaved pixels wrap their raw pointers in Image views and call the imgcore routines, with
 * ResizeBilinear choosing the arithmetic by pixel type, channel count and sizes. The YUV entry
 * points go through small functors whose Run takes one plane at a time and ends in the same
 * routines. LinearResize and NearestResize keep no state, but AreaResize remembers a choice made
 * on the luma plane, so luma has to come first.
 */
#include "image/imgcore/resize.h"

#include <algorithm>
#include <cmath>
#include <type_traits>
#include <vector>

#include "image/imgcore/instances.h"
#include "image/imgcore/store.h"
#include "image/vrkcv/planes.h"

namespace vrk::cv::arm {
namespace {

using imgcore::Image;

// Gray images that grow nowhere: weights of 7 bits, cut to a byte after the columns and again after the rows.
void ShrinkGray(Image<const uint8_t> in, Image<uint8_t> out) {
  // One output column or row as two neighbouring input positions; the second one weighs 128 -
  // weight.
  struct Tap {
    int first, second, weight;  // of the first
  };
  // Maps the centre of output pixel i to the input. From 12 to 8 pixels the scale is 1.5 and the
  // offset 0.25, so pixel 1 lands on 1.75: inputs 1 and 2 with weights 32 and 96. At equal sizes
  // the last pixel would take its second input from past the end, with weight 0, hence the clamp.
  const auto tap = [](int in, int out, int i) {
    const float scale = static_cast<float>(in) / static_cast<float>(out), offset = std::fma(scale, 0.5f, -0.5f);
    const float position = std::fma(static_cast<float>(i), scale, offset);
    const float second = std::floor(position) + 1;
    const int at = static_cast<int>(second), weight = static_cast<int>((second - position) * 128);
    return Tap{std::clamp(at - 1, 0, in - 1), std::min(at, in - 1), weight};
  };
  // The two weights add up to 128, so the result stays within 0 to 255 and needs no clamp.
  const auto blend = [](int first, int second, int weight) {
    return static_cast<uint8_t>((first * weight + second * (128 - weight)) >> 7);
  };
  std::vector<Tap> columns(out.width);
  for (int x = 0; x < out.width; ++x) columns[x] = tap(in.width, out.width, x);
  std::vector<uint8_t> line(in.width);
  for (int y = 0; y < out.height; ++y) {
    const Tap row = tap(in.height, out.height, y);
    const uint8_t *upper = in.Row(row.first), *lower = in.Row(row.second);
    // The two input rows are blended first, at full input width, and the columns then read from
    // that one line.
    for (int x = 0; x < in.width; ++x) line[x] = blend(upper[x], lower[x], row.weight);
    uint8_t* to = out.Row(y);
    for (const Tap& column : columns) *to++ = blend(line[column.first], line[column.second], column.weight);
  }
}

// Bytes have rules of their own when they shrink, except for whole reductions that these would blur.
template <int C, class T>
void ResizeBilinear(Image<const T> in, Image<T> out) {
  if (in.Empty() || out.Empty()) return;
  if constexpr (sizeof(T) == 1 && C != 2) {
    // Both sides must shrink by exactly this factor; the 64-bit products cannot overflow.
    const auto reduced_by = [&](int factor) {
      return in.width == int64_t{factor} * out.width && in.height == int64_t{factor} * out.height;
    };
    const bool reduced = reduced_by(2) || reduced_by(6);
    const bool shrinks = out.height <= in.height && out.width <= in.width && in.height >= 2 && in.width >= 2;
    if (shrinks && !reduced) {
      if constexpr (C > 1) return imgcore::ResizeTwoTap<imgcore::LinearShrink>(in, out, C);
      // Smaller gray outputs go on to the common path below.
      if (out.height >= 8 && out.width >= 8) return ShrinkGray(in, out);
    }
  }
  imgcore::ResizeTwoTap<imgcore::Linear>(in, out, C);
}

struct LinearResize {
  template <int C, class T>
  void Run(Image<const T> in, Image<T> out, Plane) const {
    ResizeBilinear<C>(in, out);
  }
};

struct NearestResize {
  template <int C, class T>
  void Run(Image<const T> in, Image<T> out, Plane) const {
    imgcore::ResizeNearest<C>(in, out);
  }
};

// Bytes are cut, not rounded. All planes of an image follow its luma.
struct AreaResize {
  bool shrinks = false;

  template <int C, class T>
  void Run(Image<const T> in, Image<T> out, Plane plane = Plane::kLuma) {
    // Later planes reuse the answer, so one object must see the luma plane of an image before its
    // chroma.
    if (plane == Plane::kLuma) shrinks = in.height >= out.height && in.width >= out.width;
    using Store = std::conditional_t<sizeof(T) == 1, imgcore::Cut<>, imgcore::Finite>;
    if (shrinks)
      imgcore::ShrinkByArea(in, out, C, Store());
    else
      imgcore::ResizeTwoTap<imgcore::AreaEnlarge<double>>(in, out, C);
  }
};

}  // namespace

template <class T, int C>
void ResizeLinear(int inHeight, int inWidth, int inWidthStride, const T* inData, int outHeight, int outWidth,
                  int outWidthStride, T* outData) {
  ResizeBilinear<C>(Image<const T>{inHeight, inWidth, inWidthStride, inData},
                    Image<T>{outHeight, outWidth, outWidthStride, outData});
}
template <class T, int C>
void ResizeNearestPoint(int inHeight, int inWidth, int inWidthStride, const T* inData, int outHeight, int outWidth,
                        int outWidthStride, T* outData) {
  imgcore::ResizeNearest<C>(Image<const T>{inHeight, inWidth, inWidthStride, inData},
                            Image<T>{outHeight, outWidth, outWidthStride, outData});
}
template <class T, int C>
void ResizeArea(int inHeight, int inWidth, int inWidthStride, const T* inData, int outHeight, int outWidth,
                int outWidthStride, T* outData) {
  // A fresh object and the default plane kLuma make the choice depend on these sizes alone.
  AreaResize().Run<C>(Image<const T>{inHeight, inWidth, inWidthStride, inData},
                      Image<T>{outHeight, outWidth, outWidthStride, outData});
}

// The template bodies are in this source, so other sources can link only to the combinations
// instantiated by these macros.
#define INTERLEAVED(T, C)               \
  INSTANTIATE(ResizeLinear<T, C>)       \
  INSTANTIATE(ResizeNearestPoint<T, C>) \
  INSTANTIATE(ResizeArea<T, C>)
FOR_ALL_PIXELS(INTERLEAVED)

#define BYTES_AND_FLOATS(nv12, nv21, i420, kernel) \
  YUV_KERNELS(nv12, nv21, i420, kernel)            \
  INSTANTIATE(nv12<float>)                         \
  INSTANTIATE(nv21<float>)                         \
  INSTANTIATE(i420<float>)
BYTES_AND_FLOATS(ResizeLinear_NV12, ResizeLinear_NV21, ResizeLinear_I420, LinearResize())
BYTES_AND_FLOATS(ResizeNearestPoint_NV12, ResizeNearestPoint_NV21, ResizeNearestPoint_I420, NearestResize())
BYTES_AND_FLOATS(ResizeArea_NV12, ResizeArea_NV21, ResizeArea_I420, AreaResize())

}  // namespace vrk::cv::arm
