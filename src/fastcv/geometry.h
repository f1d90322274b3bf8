// Geometry and filters of whole images.
//
// Each operation has kernels (`arm...`) over raw rows, which check nothing, and entry points over headers, which check
// everything before they call a kernel. Strides of kernels count values of the element type. Channels lie interleaved
// and are treated alike, whatever their order. Matrices map output pixels to source positions.
#pragma once

#include <cstdint>

#include "base/visibility.h"
#include "fastcv/mat.h"

namespace QMT::fastcv {

// Kernels. Tin = Tout is uint8_t or float, Cin = Cout = C is 1 to 4 where nothing else is said.

template <class Tin, int Cin, class Tout, int Cout, int C>
CVFACE_EXPORT void armImageCrop(int top, int left, int inStride, const Tin* in, int outHeight, int outWidth,
                                int outStride, Tout* out, float scale);
template <class Tin, int Cin, class Tout, int Cout, int C>
CVFACE_EXPORT void armResizeLinear(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight, int outWidth,
                                   int outStride, Tout* out);
template <class Tin, int Cin, class Tout, int Cout, int C>
CVFACE_EXPORT void armResizeNearestPoint(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight,
                                         int outWidth, int outStride, Tout* out);
template <class Tin, int Cin, class Tout, int Cout, int C>
void armResizeArea(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight, int outWidth, int outStride,
                   Tout* out);
template <class T, int Cin, int Cout, int C>
CVFACE_EXPORT void armRotateNx90degree(int inHeight, int inWidth, int inStride, const T* in, int outHeight,
                                       int outWidth, int outStride, T* out, int degree);
// One buffer for each YUV 4:2:0 image; the heights count its chroma rows too. Layout 0: NV12 and NV21, 1: I420.
template <class T>
CVFACE_EXPORT void armRotateNx90degree_YUV420(int inHeight, int inWidth, int inStride, const T* in, int outHeight,
                                              int outWidth, int outStride, T* out, int degree, int layout);
// C is 3 or 4. The planes share one stride.
template <class T, int C>
void armMergeChannels(int height, int width, int inStride, const T* const* planes, int outStride, T* out);
template <class T, int C>
void armSplitChannels(int height, int width, int inStride, const T* in, int outStride, T* const* planes);
// `out` may be `in`.
void armEqualizeHist(int height, int width, int inStride, const uint8_t* in, int outStride, uint8_t* out);

// Entry points.

// `point` is the column and the row where the window begins; it has the size of dst.
template <class Tin, int Cin, class Tout, int Cout, int C>
Status ImageCrop(const Mat& src, const int* point, Tin scale, const Mat& dst);
template <class Tin, int Cin, class Tout, int Cout, int C>
Status ResizeLinear(const Mat& src, const Mat& dst);
template <class Tin, int Cin, class Tout, int Cout, int C>
Status ResizeNearestPoint(const Mat& src, const Mat& dst);
template <class Tin, int Cin, class Tout, int Cout, int C>
Status ResizeArea(const Mat& src, const Mat& dst);
// Clockwise by 90, 180 or 270 degrees.
template <class T, int Cin, int Cout, int C>
Status RotateNx90degree(const Mat& src, const Mat& dst, float angle);
template <class T, int C>
Status MergeChannels(const Mat* planes, const Mat& dst);
// One header for each plane, or one header of C times the height with all planes one below the other.
template <class T, int C>
Status SplitChannels(const Mat& src, const Mat* planes);
Status EqualizeHist(const Mat& src, const Mat& dst);

// YUV 4:2:0 images under one header, and with a header for each plane.
Status ResizeLinear_NV12(const Mat& src, const Mat* dst);
Status ResizeLinear_NV21(const Mat& src, const Mat* dst);
Status ResizeLinear_I420(const Mat& src, const Mat* dst);
Status ResizeNearestPoint_NV12(const Mat& src, const Mat* dst);
Status ResizeNearestPoint_NV21(const Mat& src, const Mat* dst);
Status ResizeNearestPoint_I420(const Mat& src, const Mat* dst);
Status ResizeArea_NV12(const Mat& src, const Mat* dst);
Status ResizeArea_NV21(const Mat& src, const Mat* dst);
Status ResizeArea_I420(const Mat& src, const Mat* dst);
Status ResizeLinear_NV12(const Mat& srcY, const Mat& srcUV, const Mat* dstY, const Mat* dstUV);
Status ResizeLinear_NV21(const Mat& srcY, const Mat& srcUV, const Mat* dstY, const Mat* dstUV);
Status ResizeNearestPoint_NV12(const Mat& srcY, const Mat& srcUV, const Mat* dstY, const Mat* dstUV);
Status ResizeNearestPoint_NV21(const Mat& srcY, const Mat& srcUV, const Mat* dstY, const Mat* dstUV);
Status ResizeArea_NV12(const Mat& srcY, const Mat& srcUV, const Mat* dstY, const Mat* dstUV);
Status ResizeArea_NV21(const Mat& srcY, const Mat& srcUV, const Mat* dstY, const Mat* dstUV);
Status ResizeLinear_I420(const Mat& srcY, const Mat& srcU, const Mat& srcV, const Mat* dstY, const Mat* dstU,
                         const Mat* dstV);
Status ResizeNearestPoint_I420(const Mat& srcY, const Mat& srcU, const Mat& srcV, const Mat* dstY, const Mat* dstU,
                               const Mat* dstV);
Status ResizeArea_I420(const Mat& srcY, const Mat& srcU, const Mat& srcV, const Mat* dstY, const Mat* dstU,
                       const Mat* dstV);
Status RotateNx90degree_NV12(const Mat& src, const Mat* dst, float angle);
Status RotateNx90degree_NV21(const Mat& src, const Mat* dst, float angle);
Status RotateNx90degree_I420(const Mat& src, const Mat* dst, float angle);

}  // namespace QMT::fastcv
