// The arguments of the geometry kernels as images.
#pragma once

#include "image/imgcore/image.h"
#include "image/vrkcv/geometry.h"

#define VRKCV_IN \
  imgcore::Image<const T> { inHeight, inWidth, inWidthStride, inData }
#define VRKCV_OUT \
  imgcore::Image<T> { outHeight, outWidth, outWidthStride, outData }
#define VRKCV_PAIRS_NAMES \
  inHeight, inWidth, inYStride, inY, inUVStride, inUV, outHeight, outWidth, outYStride, outY, outUVStride, outUV
#define VRKCV_PLANES_NAMES                                                                                  \
  inHeight, inWidth, inYStride, inY, inUStride, inU, inVStride, inV, outHeight, outWidth, outYStride, outY, \
      outUStride, outU, outVStride, outV

namespace vrk::cv::arm {

enum class Plane { kLuma, kChroma };

// Call run<channels>(in, out, plane) for every plane.
template <class T, class Run>
void ForPairs(VRKCV_PAIRS(T), Run run) {
  using In = imgcore::Image<const T>;
  using Out = imgcore::Image<T>;
  run.template operator()<1>(In{inHeight, inWidth, inYStride, inY}, Out{outHeight, outWidth, outYStride, outY},
                             Plane::kLuma);
  run.template operator()<2>(In{inHeight / 2, inWidth / 2, inUVStride, inUV},
                             Out{outHeight / 2, outWidth / 2, outUVStride, outUV}, Plane::kChroma);
}

template <class T, class Run>
void ForPlanes(VRKCV_PLANES(T), Run run) {
  using In = imgcore::Image<const T>;
  using Out = imgcore::Image<T>;
  run.template operator()<1>(In{inHeight, inWidth, inYStride, inY}, Out{outHeight, outWidth, outYStride, outY},
                             Plane::kLuma);
  run.template operator()<1>(In{inHeight / 2, inWidth / 2, inUStride, inU},
                             Out{outHeight / 2, outWidth / 2, outUStride, outU}, Plane::kChroma);
  run.template operator()<1>(In{inHeight / 2, inWidth / 2, inVStride, inV},
                             Out{outHeight / 2, outWidth / 2, outVStride, outV}, Plane::kChroma);
}

}  // namespace vrk::cv::arm
