/*
 * Does the geometry of whole images for callers that have already checked sizes and pointers. Most
 * kernels only wrap pointer, size and stride in an Image and hand it to imgcore, which does the
 * loops. Two do work of their own: the turning of planar chroma, which packs each plane before it
 * is turned, and the equalising of a histogram, which counts the levels, builds a table and then
 * maps the pixels.
 */
#include "fastcv/geometry.h"

#include <array>
#include <cmath>
#include <vector>

#include "imgcore/instances.h"
#include "imgcore/resize.h"
#include "imgcore/transfer.h"

namespace QMT::fastcv {

using imgcore::Image;

namespace {

// Row `row` of the chroma of an I420 image: U, then V, two rows of half the width to a row of the buffer.
template <class T>
T* ChromaRow(Image<T> luma, int row) {
  // In a 640 by 480 image, U row 0 starts at row 480 of the buffer, U row 1 in the middle of it,
  // and V, from row 240 on, at buffer row 600.
  return luma.Row(luma.height + ptrdiff_t{row / 2}) + row % 2 * (luma.width / 2);
}

}  // namespace

template <class Tin, int Cin, class Tout, int Cout, int C>
void armImageCrop(int top, int left, int inStride, const Tin* in, int outHeight, int outWidth, int outStride, Tout* out,
                  float scale) {
  // `left` counts pixels and the stride counts values: with top 2, left 5, stride 300 and 3
  // channels the window starts at value 615.
  const Tin* start = in + ptrdiff_t{top} * inStride + ptrdiff_t{C} * left;
  imgcore::ScaleRows<C>(Image<const Tin>{outHeight, outWidth, inStride, start},
                        Image<Tout>{outHeight, outWidth, outStride, out}, scale);
}

template <class Tin, int Cin, class Tout, int Cout, int C>
void armResizeLinear(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight, int outWidth, int outStride,
                     Tout* out) {
  imgcore::ResizeTwoTap<imgcore::Linear>(Image<const Tin>{inHeight, inWidth, inStride, in},
                                         Image<Tout>{outHeight, outWidth, outStride, out}, C);
}

template <class Tin, int Cin, class Tout, int Cout, int C>
void armResizeNearestPoint(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight, int outWidth,
                           int outStride, Tout* out) {
  imgcore::ResizeNearest<C>(Image<const Tin>{inHeight, inWidth, inStride, in},
                            Image<Tout>{outHeight, outWidth, outStride, out});
}

template <class Tin, int Cin, class Tout, int Cout, int C>
void armResizeArea(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight, int outWidth, int outStride,
                   Tout* out) {
  using Store = std::conditional_t<std::is_same_v<Tout, float>, imgcore::AsIs, imgcore::Rounded>;
  imgcore::ResizeArea(Image<const Tin>{inHeight, inWidth, inStride, in},
                      Image<Tout>{outHeight, outWidth, outStride, out}, C, Store());
}

template <class T, int Cin, int Cout, int C>
void armRotateNx90degree(int inHeight, int inWidth, int inStride, const T* in, int outHeight, int outWidth,
                         int outStride, T* out, int degree) {
  imgcore::Rotate<C>(Image<const T>{inHeight, inWidth, inStride, in}, Image<T>{outHeight, outWidth, outStride, out},
                     degree);
}

template <class T>
void armRotateNx90degree_YUV420(int inHeight, int inWidth, int inStride, const T* in, int outHeight, int outWidth,
                                int outStride, T* out, int degree, int layout) {
  // The height holds luma and chroma rows: 720 give 480 of luma, followed by 240 of chroma.
  const Image<const T> luma{static_cast<int>(int64_t{inHeight} * 2 / 3), inWidth, inStride, in};
  const Image<T> turned{static_cast<int>(int64_t{outHeight} * 2 / 3), outWidth, outStride, out};
  const int height = luma.height / 2, width = inWidth / 2, turned_height = turned.height / 2,
            turned_width = outWidth / 2;
  if (luma.Empty() || turned.Empty()) return;
  // Interleaved chroma turns as an image of two-channel pixels, so each pair keeps its inner order
  // and NV12 and NV21 need no distinction. A layout other than 0 and 1 writes nothing.
  if (layout == 0) {
    imgcore::Rotate<1>(luma, turned, degree);
    imgcore::Rotate<2>(Image<const T>{height, width, inStride, luma.Row(luma.height)},
                       Image<T>{turned_height, turned_width, outStride, turned.Row(turned.height)}, degree);
  } else if (layout == 1) {
    // Planar chroma has two rows side by side in a buffer row, which no single stride can
    // describe, so each plane is packed tightly, turned and spread out again.
    std::vector<T> from(size_t(height) * width), to(size_t(turned_height) * turned_width);
    imgcore::Rotate<1>(luma, turned, degree);
    for (int plane : {0, 1}) {
      for (int y = 0; y < height; ++y)
        std::copy_n(ChromaRow(luma, plane * height + y), width, &from[size_t(y) * width]);
      // The output is read first, so that pixels which the rotation may leave unwritten return
      // unchanged.
      for (int y = 0; y < turned_height; ++y)
        std::copy_n(ChromaRow(turned, plane * turned_height + y), turned_width, &to[size_t(y) * turned_width]);
      imgcore::Rotate<1>(Image<const T>{height, width, width, from.data()},
                         Image<T>{turned_height, turned_width, turned_width, to.data()}, degree);
      for (int y = 0; y < turned_height; ++y)
        std::copy_n(&to[size_t(y) * turned_width], turned_width, ChromaRow(turned, plane * turned_height + y));
    }
  }
}

template <class T, int C>
void armMergeChannels(int height, int width, int inStride, const T* const* planes, int outStride, T* out) {
  imgcore::Merge<C>(planes, inStride, Image<T>{height, width, outStride, out});
}

template <class T, int C>
void armSplitChannels(int height, int width, int inStride, const T* in, int outStride, T* const* planes) {
  imgcore::Split<C>(Image<const T>{height, width, inStride, in}, outStride, planes);
}

void armEqualizeHist(int height, int width, int inStride, const uint8_t* in, int outStride, uint8_t* out) {
  // Without pixels the search for the lowest level below would run past the table.
  if (height < 1 || width < 1) return;
  const Image<const uint8_t> source{height, width, inStride, in};
  std::array<int64_t, 256> count{};
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) ++count[source.Row(y)[x]];
  const int64_t pixels = int64_t{height} * width;
  size_t lowest = 0;
  while (count[lowest] == 0) ++lowest;

  std::array<uint8_t, 256> table{};
  // A single level stays as it is; the scale would divide by zero.
  if (count[lowest] == pixels) {
    table[lowest] = static_cast<uint8_t>(lowest);
  } else {
    // The lowest level maps to 0 and its pixels are left out of the sum. For the pixels 10, 10,
    // 20, 30 the scale is 127.5, which sends 20 to 128 and 30 to 255.
    const float scale = 255.0f / static_cast<float>(pixels - count[lowest]);
    int64_t sum = 0;
    for (size_t level = lowest + 1; level < table.size(); ++level) {
      sum += count[level];
      // Float rounding can pass 255, which a byte cannot hold.
      table[level] = static_cast<uint8_t>(std::min(255.0f, std::rint(static_cast<float>(sum) * scale)));
    }
  }
  // A second pass, after all pixels are counted, lets `out` be `in`.
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) out[ptrdiff_t{y} * outStride + x] = table[source.Row(y)[x]];
}

// decltype repeats each kernel's type, so that the signature need not be written again. A kernel
// left out here compiles for its callers but fails to link.
#define INTERLEAVED(T, C)                                                                       \
  template decltype(armImageCrop<T, C, T, C, C>) armImageCrop<T, C, T, C, C>;                   \
  template decltype(armResizeLinear<T, C, T, C, C>) armResizeLinear<T, C, T, C, C>;             \
  template decltype(armResizeNearestPoint<T, C, T, C, C>) armResizeNearestPoint<T, C, T, C, C>; \
  template decltype(armResizeArea<T, C, T, C, C>) armResizeArea<T, C, T, C, C>;                 \
  template decltype(armRotateNx90degree<T, C, C, C>) armRotateNx90degree<T, C, C, C>;
FOR_ALL_PIXELS(INTERLEAVED)

#define PLANES(T, C)                                                \
  template decltype(armMergeChannels<T, C>) armMergeChannels<T, C>; \
  template decltype(armSplitChannels<T, C>) armSplitChannels<T, C>;
FOR_COLOUR_PIXELS(PLANES)

template decltype(armRotateNx90degree_YUV420<uint8_t>) armRotateNx90degree_YUV420<uint8_t>;

}  // namespace QMT::fastcv
