// Colour conversions of whole images: the exported kernels of the portable kernel library.
//
// The template arguments are the element type and the elements of an input and of an output pixel; a YUV image counts
// one. Strides count elements from row to row and may be negative. What a kernel does not write stays as it was, also
// the last odd row or column of a YUV conversion.
#pragma once

#include "base/visibility.h"

namespace vrk::cv::arm {

#define VRKCV_KERNEL(name)                \
  template <class T, int ncIn, int ncOut> \
  CVFACE_EXPORT void name(int height, int width, int inWidthStride, const T* in, int outWidthStride, T* out);

// uint8_t and float.
VRKCV_KERNEL(BGR2RGB)
VRKCV_KERNEL(RGB2BGR)
VRKCV_KERNEL(BGR2RGBA)
VRKCV_KERNEL(RGB2BGRA)
VRKCV_KERNEL(BGRA2RGB)
VRKCV_KERNEL(RGBA2BGR)
VRKCV_KERNEL(BGRA2RGBA)
VRKCV_KERNEL(RGBA2BGRA)
VRKCV_KERNEL(BGR2BGRA)
VRKCV_KERNEL(BGRA2BGR)
VRKCV_KERNEL(BGR2ABGR)
VRKCV_KERNEL(ABGR2BGR)
VRKCV_KERNEL(BGR2GRAY)
VRKCV_KERNEL(BGRA2GRAY)
VRKCV_KERNEL(RGB2GRAY)
VRKCV_KERNEL(RGBA2GRAY)
VRKCV_KERNEL(ABGR2GRAY)
VRKCV_KERNEL(GRAY2BGR)
VRKCV_KERNEL(GRAY2RGB)
VRKCV_KERNEL(GRAY2BGRA)
VRKCV_KERNEL(GRAY2RGBA)
VRKCV_KERNEL(GRAY2ABGR)

// uint8_t from here on. The low byte of a 16-bit pixel comes first.
VRKCV_KERNEL(RGB5652BGR)
VRKCV_KERNEL(RGB5652GRAY)

// YUV 4:2:0 in one buffer. I420 and YV12 have chroma rows of half the stride.
VRKCV_KERNEL(I4202BGR)
VRKCV_KERNEL(I4202BGRA)
VRKCV_KERNEL(I4202RGB)
VRKCV_KERNEL(I4202RGBA)
VRKCV_KERNEL(YV122BGR)
VRKCV_KERNEL(YV122BGRA)
VRKCV_KERNEL(YV122RGB)
VRKCV_KERNEL(YV122RGBA)
VRKCV_KERNEL(NV122BGR)
VRKCV_KERNEL(NV122BGRA)
VRKCV_KERNEL(NV122RGB)
VRKCV_KERNEL(NV122RGBA)
VRKCV_KERNEL(NV212BGR)
VRKCV_KERNEL(NV212BGRA)
VRKCV_KERNEL(NV212RGB)
VRKCV_KERNEL(NV212RGBA)
VRKCV_KERNEL(BGR2I420)
VRKCV_KERNEL(BGRA2I420)
VRKCV_KERNEL(RGB2I420)
VRKCV_KERNEL(RGBA2I420)
VRKCV_KERNEL(BGR2YV12)
VRKCV_KERNEL(BGRA2YV12)
VRKCV_KERNEL(RGB2YV12)
VRKCV_KERNEL(RGBA2YV12)
VRKCV_KERNEL(BGR2NV12)
VRKCV_KERNEL(BGRA2NV12)
VRKCV_KERNEL(RGB2NV12)
VRKCV_KERNEL(RGBA2NV12)
VRKCV_KERNEL(BGR2NV21)
VRKCV_KERNEL(BGRA2NV21)
VRKCV_KERNEL(RGB2NV21)
VRKCV_KERNEL(RGBA2NV21)
#undef VRKCV_KERNEL

// The same with a buffer for each plane.
#define VRKCV_PLANES_DECODER(name)                                                                         \
  template <class T, int ncIn, int ncOut>                                                                  \
  CVFACE_EXPORT void name(int height, int width, int inYStride, const T* inY, int inUStride, const T* inU, \
                          int inVStride, const T* inV, int outWidthStride, T* out);
#define VRKCV_PLANES_ENCODER(name)                                                                        \
  template <class T, int ncIn, int ncOut>                                                                 \
  CVFACE_EXPORT void name(int height, int width, int inWidthStride, const T* in, int outYStride, T* outY, \
                          int outUStride, T* outU, int outVStride, T* outV);
#define VRKCV_PAIRS_DECODER(name)                                                                            \
  template <class T, int ncIn, int ncOut>                                                                    \
  CVFACE_EXPORT void name(int height, int width, int inYStride, const T* inY, int inUVStride, const T* inUV, \
                          int outWidthStride, T* out);
#define VRKCV_PAIRS_ENCODER(name)                                                                         \
  template <class T, int ncIn, int ncOut>                                                                 \
  CVFACE_EXPORT void name(int height, int width, int inWidthStride, const T* in, int outYStride, T* outY, \
                          int outUVStride, T* outUV);

VRKCV_PLANES_DECODER(I4202BGR)
VRKCV_PLANES_DECODER(I4202BGRA)
VRKCV_PLANES_DECODER(I4202RGB)
VRKCV_PLANES_DECODER(I4202RGBA)
VRKCV_PLANES_ENCODER(BGR2I420)
VRKCV_PLANES_ENCODER(BGRA2I420)
VRKCV_PLANES_ENCODER(RGB2I420)
VRKCV_PLANES_ENCODER(RGBA2I420)
VRKCV_PAIRS_DECODER(NV122BGR)
VRKCV_PAIRS_DECODER(NV122BGRA)
VRKCV_PAIRS_DECODER(NV122RGB)
VRKCV_PAIRS_DECODER(NV122RGBA)
VRKCV_PAIRS_DECODER(NV212BGR)
VRKCV_PAIRS_DECODER(NV212BGRA)
VRKCV_PAIRS_DECODER(NV212RGB)
VRKCV_PAIRS_DECODER(NV212RGBA)
VRKCV_PAIRS_ENCODER(BGR2NV12)
VRKCV_PAIRS_ENCODER(BGRA2NV12)
VRKCV_PAIRS_ENCODER(RGB2NV12)
VRKCV_PAIRS_ENCODER(RGBA2NV12)
VRKCV_PAIRS_ENCODER(BGR2NV21)
VRKCV_PAIRS_ENCODER(BGRA2NV21)
VRKCV_PAIRS_ENCODER(RGB2NV21)
VRKCV_PAIRS_ENCODER(RGBA2NV21)
#undef VRKCV_PLANES_DECODER
#undef VRKCV_PLANES_ENCODER
#undef VRKCV_PAIRS_DECODER
#undef VRKCV_PAIRS_ENCODER

}  // namespace vrk::cv::arm
