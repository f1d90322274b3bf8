/*
 * Adapts three calling styles to the resize kernels of imgcore: images with interleaved channels,
 * raw pointers with byte strides, and pixel views. The adapters build images whose strides count
 * values instead of bytes, then call a kernel handed to them as a function pointer. The bilinear
 * kernel takes one path for every size ratio, while the area kernel chooses between enlarging,
 * whole blocks and fractional cover. One area variant also writes its sampling positions and
 * weights into tables of the caller.
 */
#include "image/sdk_framework/resize.h"

#include <cmath>
#include <limits>
#include <type_traits>

#include "base/check.h"
#include "image/imgcore/instances.h"
#include "image/imgcore/resize.h"
#include "image/imgcore/store.h"
#include "image/imgcore/transfer.h"

namespace imgbase {
namespace {

using imgcore::Image;

template <class T>
using StoreOf = std::conditional_t<std::is_same_v<T, float>, imgcore::AsIs, imgcore::Rounded>;

// Source pixels for each output pixel: 640 to 320 gives 1 / 0.5 = 2. The division runs twice in
// float, so the last bit can differ from in / out.
float Scale(int in, int out) { return 1 / (static_cast<float>(out) / static_cast<float>(in)); }

// For scales from 1 up, neighbouring floats lie at least 2^-23 apart, far more than the double
// epsilon. Only exact whole numbers pass, so 2.5 and even 2.0000002 do not.
bool IsWhole(float scale) { return std::abs(scale - std::rint(scale)) < std::numeric_limits<double>::epsilon(); }

template <class T>
using Resize = void(Image<const T> src, Image<T> dst, int cn);

// The channel count comes from whole divisions: 100 bytes wide with a stride of 304 gives 304 /
// 100 = 3 channels, the 4 spare bytes being dropped. Row padding must stay below one value per
// pixel, since a stride of 400 would read as 4 channels.
template <class T>
void ResizeByStrides(Resize<T>* resize, const T* src, int srcWidth, int srcHeight, T* dst, int dstWidth, int dstHeight,
                     int srcStride, int dstStride) {
  const Image<const T> in{srcHeight, srcWidth, srcStride / static_cast<int>(sizeof(T)), src};
  const Image<T> out{dstHeight, dstWidth, dstStride / static_cast<int>(sizeof(T)), dst};
  // Must come before the divisions by the widths below.
  if (in.Empty() || out.Empty()) return;
  base::Check(srcStride / srcWidth == dstStride / dstWidth, "STRIDEsrc / Wsrc == STRIDEdst / Wdst");
  const int cn = srcStride / srcWidth / static_cast<int>(sizeof(T));
  if (srcWidth != dstWidth || srcHeight != dstHeight) return resize(in, out, cn);
  if (src == dst) return;
  // Copies only the cn * dstWidth values of a row, so padding in dst keeps its old bytes. The
  // product is formed in ptrdiff_t so that it cannot overflow int.
  for (int y = 0; y < dstHeight; ++y) std::copy_n(in.Row(y), ptrdiff_t{cn} * dstWidth, out.Row(y));
}

template <class T>
void ResizeOneChannel(Resize<T>* resize, const T* src, int srcWidth, int srcHeight, T* dst, int dstWidth, int dstHeight,
                      int srcStride, int dstStride) {
  // A stride of 0 becomes the width, which is right only because there is a single channel.
  // Otherwise bytes become values: 1600 bytes of floats are 400.
  const auto stride = [](int bytes, int width) { return bytes ? bytes / static_cast<int>(sizeof(T)) : width; };
  resize({srcHeight, srcWidth, stride(srcStride, srcWidth), src},
         {dstHeight, dstWidth, stride(dstStride, dstWidth), dst}, 1);
}

// Treats a pixel as sizeof(P) byte channels, 3 for a packed BGR pixel. The stride goes through
// undivided because a value is one byte here, so P must consist of bytes.
template <class P>
void ResizeViews(Resize<uint8_t>* resize, const CImageRef<P>& src, CImageRef<P>& dst) {
  resize({src.Height(), src.Width(), src._stride, reinterpret_cast<const uint8_t*>(src.data)},
         {dst.Height(), dst.Width(), dst._stride, reinterpret_cast<uint8_t*>(dst.data)}, sizeof(P));
}

}  // namespace

template <class T>
void img_resize_bilinear_impl(Image<const T> src, Image<T> dst, int cn) {
  imgcore::ResizeTwoTap<imgcore::Linear>(src, dst, cn);
}

template <class T>
void img_resize_area_impl(Image<const T> src, Image<T> dst, int cn) {
  // Keeps zero sizes away from the divisions in Scale.
  if (src.Empty() || dst.Empty()) return;
  const float scale_x = Scale(src.width, dst.width), scale_y = Scale(src.height, dst.height);
  // One enlarged axis is enough to leave the shrinking paths: 100 x 100 to 200 x 50 has scales 0.5
  // and 2 and is handled here on both axes.
  if (scale_x < 1 || scale_y < 1) return imgcore::ResizeTwoTap<imgcore::AreaEnlarge<float>>(src, dst, cn);
  // 640 to 256 has scale 2.5, so output pixels cover parts of source pixels. With 640 to 320 on
  // both axes the scale is 2, and the whole blocks below serve; equal sizes give blocks of 1 x 1.
  if (!IsWhole(scale_x) || !IsWhole(scale_y))
    return imgcore::ShrinkByCover<float>(src, dst, cn, scale_x, scale_y, StoreOf<T>());
  imgcore::ShrinkByBlocks(src, dst, cn, static_cast<int>(scale_x), static_cast<int>(scale_y), StoreOf<T>());
}

template <class T>
void resizeImageBilinear_multichannel(const T* src, int srcWidth, int srcHeight, T* dst, int dstWidth, int dstHeight,
                                      int srcStride, int dstStride) {
  ResizeByStrides(img_resize_bilinear_impl<T>, src, srcWidth, srcHeight, dst, dstWidth, dstHeight, srcStride,
                  dstStride);
}
template <class T>
void resizeImageArea_multichannel(const T* src, int srcWidth, int srcHeight, T* dst, int dstWidth, int dstHeight,
                                  int srcStride, int dstStride) {
  ResizeByStrides(img_resize_area_impl<T>, src, srcWidth, srcHeight, dst, dstWidth, dstHeight, srcStride, dstStride);
}

// The tables are output only: the resize at the end does not receive them and works from the same
// Rule. Weights lie in pairs, entry i at 2 * i and 2 * i + 1, so weight tables need twice the room
// of the offset tables. The pair of weight tables for the other element type is not touched.
template <class T>
void img_resize_area_impl_helper(const T* src, T* dst, int* xofs, int* yofs, short* ialpha, short* ibeta, float* alpha,
                                 float* beta, int* xmin, int* xmax, int, int, int srcWidth, int srcHeight, int dstWidth,
                                 int dstHeight, int cn) {
  using Rule = imgcore::AreaEnlarge<float>;
  const Image<const T> in{srcHeight, srcWidth, ptrdiff_t{srcWidth} * cn, src};
  const Image<T> out{dstHeight, dstWidth, ptrdiff_t{dstWidth} * cn, dst};
  // Returns before any table, *xmin or *xmax is written. It also keeps cn from being 0 in the
  // division that yields *xmax.
  if (in.Empty() || out.Empty() || cn < 1) return;
  const auto put = [](const imgcore::TapWeights<T>& weights, short* integers, float* floats, size_t i) {
    const auto write = [&](auto* pairs) {
      pairs[2 * i] = weights.first;
      pairs[2 * i + 1] = weights.second;
    };
    if constexpr (std::is_same_v<T, float>)
      write(floats);
    else
      write(integers);
  };
  // Holds an entry for each value of a row, not for each pixel. That is why columns.single is
  // divided by cn for *xmax: value 36 of a three-channel row is column 12.
  const imgcore::Columns<T> columns(Rule(), srcWidth, dstWidth, cn);
  for (size_t i = 0; i < columns.at.size(); ++i) {
    xofs[i] = columns.at[i];
    put(columns.weights[i], ialpha, alpha, i);
  }
  *xmin = 0;
  *xmax = static_cast<int>(columns.single) / cn;
  // Rows need one entry whatever cn is, because the channels of a row share their vertical
  // weights.
  for (int y = 0; y < dstHeight; ++y) {
    const imgcore::Tap tap = Rule::At(srcHeight, dstHeight, y);
    imgcore::TapWeights<T> weights;
    Rule::Weigh(tap.f, &weights);
    yofs[y] = tap.at;
    put(weights, ibeta, beta, y);
  }
  imgcore::ResizeTwoTap<Rule>(in, out, cn);
}

void resizeImageBilinearGray(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst) {
  ResizeViews(img_resize_bilinear_impl<uint8_t>, src, dst);
}
void resizeImageAreaGray(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst) {
  ResizeViews(img_resize_area_impl<uint8_t>, src, dst);
}
// The step is the plain ratio of sizes, not Scale: 100 to 40 advances 2.5 source pixels. The
// lambda captures nothing, so the plus sign can turn it into the function pointer that ResizeViews
// takes.
void resizeImageNearestGray(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst) {
  ResizeViews(
      +[](Image<const uint8_t> in, Image<uint8_t> out, int) {
        imgcore::ResizeNearest<1>(in, out, static_cast<float>(in.width) / static_cast<float>(out.width),
                                  static_cast<float>(in.height) / static_cast<float>(out.height));
      },
      src, dst);
}
template <class P>
void resizeImageBilinearRGB(const CRGBImageRef<P>& src, CRGBImageRef<P>& dst) {
  ResizeViews<P>(img_resize_bilinear_impl<uint8_t>, src, dst);
}
template <class P>
void resizeImageAreaRGB(const CRGBImageRef<P>& src, CRGBImageRef<P>& dst) {
  ResizeViews<P>(img_resize_area_impl<uint8_t>, src, dst);
}

template <class T>
void resizeImageBilinearStrided(const T* src, int srcWidth, int srcHeight, T* dst, int dstWidth, int dstHeight,
                                int srcStride, int dstStride) {
  ResizeOneChannel(img_resize_bilinear_impl<T>, src, srcWidth, srcHeight, dst, dstWidth, dstHeight, srcStride,
                   dstStride);
}
template <class T>
void resizeImageAreaStrided(const T* src, int srcWidth, int srcHeight, T* dst, int dstWidth, int dstHeight,
                            int srcStride, int dstStride) {
  ResizeOneChannel(img_resize_area_impl<T>, src, srcWidth, srcHeight, dst, dstWidth, dstHeight, srcStride, dstStride);
}

// The template bodies live in this source file, so other sources can link only against the element
// types listed below. A new type needs its own line.
#define ELEMENTS(T)                                \
  INSTANTIATE(img_resize_bilinear_impl<T>)         \
  INSTANTIATE(img_resize_area_impl<T>)             \
  INSTANTIATE(resizeImageBilinear_multichannel<T>) \
  INSTANTIATE(resizeImageArea_multichannel<T>)     \
  INSTANTIATE(img_resize_area_impl_helper<T>)      \
  INSTANTIATE(resizeImageBilinearStrided<T>)       \
  INSTANTIATE(resizeImageAreaStrided<T>)
ELEMENTS(uint8_t)
ELEMENTS(float)

#define COLOURS(P)                       \
  INSTANTIATE(resizeImageBilinearRGB<P>) \
  INSTANTIATE(resizeImageAreaRGB<P>)
COLOURS(Pixel_BGR_888)
COLOURS(Pixel_RGB_888)

}  // namespace imgbase
