// The exported kernels for YUV 4:2:0 images, made of one for single planes.
#pragma once

#include "image/imgcore/image.h"
#include "image/imgcore/instances.h"
#include "image/vrkcv/geometry.h"

namespace vrk::cv::arm {

// Tells Run what it is working on, since the channel count cannot: in the planar form luma and
// chroma both come with one channel.
enum class Plane { kLuma, kChroma };

}  // namespace vrk::cv::arm

// Defines the three forms of a kernel and instantiates them for bytes. `kernel` makes an object whose
// Run<channels, T>(in, out, plane) is called for each plane, luma first. The further arguments are the parameters that
// follow the two images; `kernel` can use them.
#define YUV_KERNELS(nv12, nv21, i420, kernel, ...) \
  PAIRS_KERNEL(nv12, kernel, __VA_ARGS__)          \
  PAIRS_KERNEL(nv21, kernel, __VA_ARGS__)          \
  PLANES_KERNEL(i420, kernel, __VA_ARGS__)

// Body for chroma stored in pairs, which runs as one image of 2 channels. NV12 and NV21 get the
// same code, because a kernel that moves whole pairs need not know which half is U. `kernel` is
// evaluated once inside the function, where it sees the parameters, and the same object then
// serves both planes, so what it keeps from the luma run is still there for chroma. Halves are
// cut: a 5 x 5 image has 2 x 2 pairs. __VA_OPT__ adds the comma only when further parameters
// follow.
#define PAIRS_KERNEL(name, kernel, ...)                                                                           \
  template <class T>                                                                                              \
  void name(int inHeight, int inWidth, int inYStride, const T* inY, int inUVStride, const T* inUV, int outHeight, \
            int outWidth, int outYStride, T* outY, int outUVStride, T* outUV __VA_OPT__(, ) __VA_ARGS__) {        \
    auto planes = kernel;                                                                                         \
    planes.template Run<1, T>({inHeight, inWidth, inYStride, inY}, {outHeight, outWidth, outYStride, outY},       \
                              Plane::kLuma);                                                                      \
    planes.template Run<2, T>({inHeight / 2, inWidth / 2, inUVStride, inUV},                                      \
                              {outHeight / 2, outWidth / 2, outUVStride, outUV}, Plane::kChroma);                 \
  }                                                                                                               \
  INSTANTIATE(name<uint8_t>)

// Body for chroma in two planes, each with its own stride and run as one channel. One object
// handles luma, U and V in that order, and both chroma runs get Plane::kChroma, so Run cannot tell
// U from V by its arguments. A change to the sizes or to the order has to be made in the form for
// pairs as well, or the layouts drift apart.
#define PLANES_KERNEL(name, kernel, ...)                                                                        \
  template <class T>                                                                                            \
  void name(int inHeight, int inWidth, int inYStride, const T* inY, int inUStride, const T* inU, int inVStride, \
            const T* inV, int outHeight, int outWidth, int outYStride, T* outY, int outUStride, T* outU,        \
            int outVStride, T* outV __VA_OPT__(, ) __VA_ARGS__) {                                               \
    auto planes = kernel;                                                                                       \
    planes.template Run<1, T>({inHeight, inWidth, inYStride, inY}, {outHeight, outWidth, outYStride, outY},     \
                              Plane::kLuma);                                                                    \
    planes.template Run<1, T>({inHeight / 2, inWidth / 2, inUStride, inU},                                      \
                              {outHeight / 2, outWidth / 2, outUStride, outU}, Plane::kChroma);                 \
    planes.template Run<1, T>({inHeight / 2, inWidth / 2, inVStride, inV},                                      \
                              {outHeight / 2, outWidth / 2, outVStride, outV}, Plane::kChroma);                 \
  }                                                                                                             \
  INSTANTIATE(name<uint8_t>)
