// Geometry of whole images: the exported kernels of the portable kernel library.
//
// T is the element type, C the number of interleaved channels. Strides count elements. Sizes below 1 write nothing.
// Matrices map output pixels to source positions. YUV 4:2:0 images come as planes and are given the size of their luma;
// chroma has half of it, cut to whole pixels.
#pragma once

#include <cstdint>

#include "base/visibility.h"

namespace vrk::cv {

enum BorderType : int32_t {
  BORDER_TYPE_CONSTANT = 0,
  BORDER_TYPE_REPLICATE = 1,
  BORDER_TYPE_REFLECT = 2,
  BORDER_TYPE_REFLECT_101 = 4,
  BORDER_TYPE_TRANSPARENT = 5,
};

namespace arm {

// For declarations, the parameters that many kernels begin with: two images, and two YUV images with chroma in pairs or
// in planes.
#define VRKCV_IMAGES(T)                                                                                           \
  int inHeight, int inWidth, int inWidthStride, const T *inData, int outHeight, int outWidth, int outWidthStride, \
      T *outData
#define VRKCV_PAIRS(T)                                                                                                \
  int inHeight, int inWidth, int inYStride, const T *inY, int inUVStride, const T *inUV, int outHeight, int outWidth, \
      int outYStride, T *outY, int outUVStride, T *outUV
#define VRKCV_PLANES(T)                                                                                             \
  int inHeight, int inWidth, int inYStride, const T *inY, int inUStride, const T *inU, int inVStride, const T *inV, \
      int outHeight, int outWidth, int outYStride, T *outY, int outUStride, T *outU, int outVStride, T *outV

// Resizes: bytes and floats, 1 to 4 channels.
template <class T, int C>
CVFACE_EXPORT void ResizeLinear(VRKCV_IMAGES(T));
template <class T, int C>
CVFACE_EXPORT void ResizeNearestPoint(VRKCV_IMAGES(T));
template <class T, int C>
CVFACE_EXPORT void ResizeArea(VRKCV_IMAGES(T));
template <class T>
CVFACE_EXPORT void ResizeLinear_NV12(VRKCV_PAIRS(T));
template <class T>
CVFACE_EXPORT void ResizeLinear_NV21(VRKCV_PAIRS(T));
template <class T>
CVFACE_EXPORT void ResizeLinear_I420(VRKCV_PLANES(T));
template <class T>
CVFACE_EXPORT void ResizeNearestPoint_NV12(VRKCV_PAIRS(T));
template <class T>
CVFACE_EXPORT void ResizeNearestPoint_NV21(VRKCV_PAIRS(T));
template <class T>
CVFACE_EXPORT void ResizeNearestPoint_I420(VRKCV_PLANES(T));
template <class T>
CVFACE_EXPORT void ResizeArea_NV12(VRKCV_PAIRS(T));
template <class T>
CVFACE_EXPORT void ResizeArea_NV21(VRKCV_PAIRS(T));
template <class T>
CVFACE_EXPORT void ResizeArea_I420(VRKCV_PLANES(T));

// Copies the window that begins at (left, top), every value times `scale`. Reports missing pointers and windows that
// leave the image, and then does nothing.
template <class T, int C>
CVFACE_EXPORT void Crop(VRKCV_IMAGES(T), int left, int top, float scale);
// Code 0 reverses the rows, a positive one mirrors each of them, a negative one does both. outData may be inData.
template <class T, int C>
CVFACE_EXPORT void Flip(int height, int width, int inWidthStride, const T* inData, int outWidthStride, T* outData,
                        int flipCode);
// Clockwise by 90, 180 or 270 degrees; other angles write nothing.
template <class T, int C>
CVFACE_EXPORT void RotateNx90degree(VRKCV_IMAGES(T), int degree);
template <class T>
CVFACE_EXPORT void RotateNx90degree_NV12(VRKCV_PAIRS(T), int degree);
template <class T>
CVFACE_EXPORT void RotateNx90degree_NV21(VRKCV_PAIRS(T), int degree);
template <class T>
CVFACE_EXPORT void RotateNx90degree_I420(VRKCV_PLANES(T), int degree);

// Remaps: 1, 3 or 4 channels, or any number as first argument. The maps have the size of the output and no gaps. Border
// types other than constant, replicate and transparent write nothing.
template <class T, int C>
CVFACE_EXPORT void RemapNearestPoint(VRKCV_IMAGES(T), const float* mapX, const float* mapY, BorderType border_type,
                                     T borderValue);
template <class T, int C>
CVFACE_EXPORT void RemapLinear(VRKCV_IMAGES(T), const float* mapX, const float* mapY, BorderType border_type,
                               T borderValue);
template <class T>
CVFACE_EXPORT void RemapLinear(int channels, VRKCV_IMAGES(T), const float* mapX, const float* mapY,
                               BorderType border_type, T borderValue);

// Affine warps: 1, 3 or 4 channels, bilinear ones of bytes also 2. Border types other than constant, replicate and
// transparent write nothing; bilinear warps of bytes take them for transparent. YUV images have a black border.
template <class T, int C>
CVFACE_EXPORT void WarpAffineNearestPoint(VRKCV_IMAGES(T), const float* affineMatrix, BorderType borderType,
                                          T borderValue);
template <class T, int C>
CVFACE_EXPORT void WarpAffineLinear(VRKCV_IMAGES(T), const float* affineMatrix, BorderType borderType, T borderValue);
template <class T>
CVFACE_EXPORT void WarpAffineNearestPoint_NV12(VRKCV_PAIRS(T), const float* affineMatrix, BorderType borderType);
template <class T>
CVFACE_EXPORT void WarpAffineNearestPoint_NV21(VRKCV_PAIRS(T), const float* affineMatrix, BorderType borderType);
template <class T>
CVFACE_EXPORT void WarpAffineNearestPoint_I420(VRKCV_PLANES(T), const float* affineMatrix, BorderType borderType);
template <class T>
CVFACE_EXPORT void WarpAffineLinear_NV12(VRKCV_PAIRS(T), const float* affineMatrix, BorderType borderType);
template <class T>
CVFACE_EXPORT void WarpAffineLinear_NV21(VRKCV_PAIRS(T), const float* affineMatrix, BorderType borderType);
template <class T>
CVFACE_EXPORT void WarpAffineLinear_I420(VRKCV_PLANES(T), const float* affineMatrix, BorderType borderType);

// Perspective warps: 1, 3 or 4 channels. Border types other than replicate and transparent are constant; for YUV
// images, which have a black border, they write nothing.
template <class T, int C>
CVFACE_EXPORT void WarpPerspectiveNearestPoint(VRKCV_IMAGES(T), const float* perspectiveMatrix, BorderType borderType,
                                               T borderValue);
template <class T, int C>
CVFACE_EXPORT void WarpPerspectiveLinear(VRKCV_IMAGES(T), const float* perspectiveMatrix, BorderType borderType,
                                         T borderValue);
template <class T>
CVFACE_EXPORT void WarpPerspectiveNearestPoint_NV12(VRKCV_PAIRS(T), const float* perspectiveMatrix,
                                                    BorderType borderType);
template <class T>
CVFACE_EXPORT void WarpPerspectiveNearestPoint_NV21(VRKCV_PAIRS(T), const float* perspectiveMatrix,
                                                    BorderType borderType);
template <class T>
CVFACE_EXPORT void WarpPerspectiveNearestPoint_I420(VRKCV_PLANES(T), const float* perspectiveMatrix,
                                                    BorderType borderType);
template <class T>
CVFACE_EXPORT void WarpPerspectiveLinear_NV12(VRKCV_PAIRS(T), const float* perspectiveMatrix, BorderType borderType);
template <class T>
CVFACE_EXPORT void WarpPerspectiveLinear_NV21(VRKCV_PAIRS(T), const float* perspectiveMatrix, BorderType borderType);
template <class T>
CVFACE_EXPORT void WarpPerspectiveLinear_I420(VRKCV_PLANES(T), const float* perspectiveMatrix, BorderType borderType);

}  // namespace arm
}  // namespace vrk::cv
