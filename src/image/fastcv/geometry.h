// Geometry and filters of whole images.
//
// Each operation has kernels (`arm...`) over raw rows, which check nothing, and entry points over headers, which check
// everything before they call a kernel. Strides of kernels count values of the element type. Channels lie interleaved
// and are treated alike, whatever their order. Matrices map output pixels to source positions.
#pragma once

#include <cstdint>

#include "base/visibility.h"
#include "image/fastcv/mat.h"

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
// C is 1, 3 or 4. `out` may be `in`.
template <class T, int Cin, int Cout, int C>
CVFACE_EXPORT void armGaussianBlur(int height, int width, int inStride, const T* in, int kernelSize, float sigma,
                                   int outStride, T* out);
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
// C is 1, 3 or 4. What lies outside the source is 0, or with border mode 5 leaves the output as it was.
template <class T, int Cin, int Cout, int C>
CVFACE_EXPORT void armWarpAffineNearestPoint(int inHeight, int inWidth, int inStride, const T* in, int outHeight,
                                             int outWidth, int outStride, T* out, const float* matrix);
template <class T, int Cin, int Cout, int C>
CVFACE_EXPORT void armWarpAffineLinear(int inHeight, int inWidth, int inStride, const T* in, int outHeight,
                                       int outWidth, int outStride, T* out, const float* matrix, int borderMode);
// C is 1, 3 or 4; gray bytes can also become floats. What lies outside the source looks like its nearest pixel.
template <class Tin, class Tout, int Cin, int Cout, int C>
CVFACE_EXPORT void armWarpPespectiveNearestPoint(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight,
                                                 int outWidth, int outStride, Tout* out, const float* matrix);
template <class Tin, class Tout, int Cin, int Cout, int C>
CVFACE_EXPORT void armWarpPespectiveLinear(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight,
                                           int outWidth, int outStride, Tout* out, const float* matrix);
// The same with a border value for each channel.
template <class Tin, class Tout, int C>
void WarpPerspectiveOnto(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight, int outWidth,
                         int outStride, Tout* out, const float* matrix, const float* border);
// The heights count the chroma rows too.
template <class T>
void armWarpPespectiveLinear_NV12(int inHeight, int inWidth, int inStride, const T* in, int outHeight, int outWidth,
                                  int outStride, T* out, const float* matrix);
template <class T>
void armWarpPespectiveLinear_NV21(int inHeight, int inWidth, int inStride, const T* in, int outHeight, int outWidth,
                                  int outStride, T* out, const float* matrix);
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
// A kernel size below 1 stands for one that suits sigma, which then has to be above 0.
template <class T, int Cin, int Cout, int C>
Status GaussianBlur(const Mat& src, const Mat& dst, int kernelSize, float sigma);
// Interpolation 0 takes the nearest pixel, 1 is bilinear.
template <class T, int Cin, int Cout, int C>
Status WarpAffine(const Mat& src, const float* matrix, int interpolation, const Mat& dst, int borderMode);
// With `border`, a value for each channel, bilinear warps show it outside the source.
template <class Tin, class Tout, int Cin, int Cout, int C>
Status WarpPespective(const Mat& src, const float* matrix, int interpolation, const Mat& dst,
                      const float* border = nullptr);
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
#define FASTCV_RESIZE_YUV(nv12, nv21, i420)                                          \
  Status nv12(const Mat& src, const Mat* dst);                                       \
  Status nv21(const Mat& src, const Mat* dst);                                       \
  Status i420(const Mat& src, const Mat* dst);                                       \
  Status nv12(const Mat& srcY, const Mat& srcUV, const Mat* dstY, const Mat* dstUV); \
  Status nv21(const Mat& srcY, const Mat& srcUV, const Mat* dstY, const Mat* dstUV); \
  Status i420(const Mat& srcY, const Mat& srcU, const Mat& srcV, const Mat* dstY, const Mat* dstU, const Mat* dstV);
FASTCV_RESIZE_YUV(ResizeLinear_NV12, ResizeLinear_NV21, ResizeLinear_I420)
FASTCV_RESIZE_YUV(ResizeNearestPoint_NV12, ResizeNearestPoint_NV21, ResizeNearestPoint_I420)
FASTCV_RESIZE_YUV(ResizeArea_NV12, ResizeArea_NV21, ResizeArea_I420)
#undef FASTCV_RESIZE_YUV
Status WarpPespective_NV12(const Mat& src, const float* matrix, const Mat& dst);
Status WarpPespective_NV21(const Mat& src, const float* matrix, const Mat& dst);
Status RotateNx90degree_NV12(const Mat& src, const Mat* dst, float angle);
Status RotateNx90degree_NV21(const Mat& src, const Mat* dst, float angle);
Status RotateNx90degree_I420(const Mat& src, const Mat* dst, float angle);

}  // namespace QMT::fastcv
