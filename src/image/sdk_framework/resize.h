// Bilinear and area resizes. Bytes (uint8_t) and floats exist.
#pragma once

#include <cstdint>

#include "base/visibility.h"
#include "image/imgcore/image.h"
#include "image/sdk_framework/image_view.h"

namespace imgbase {

// Images of `cn` interleaved channels with any stride. Sizes below 1 write nothing.
template <class T>
void img_resize_bilinear_impl(imgcore::Image<const T> src, imgcore::Image<T> dst, int cn);
template <class T>
void img_resize_area_impl(imgcore::Image<const T> src, imgcore::Image<T> dst, int cn);

// Strides in bytes. They also tell the channels: source and destination have as many as a row has room for. Throws
// base::ImageError when the two differ. Equal sizes are copied, unless dst is src.
template <class T>
CVFACE_EXPORT void resizeImageBilinear_multichannel(const T* src, int srcWidth, int srcHeight, T* dst, int dstWidth,
                                                    int dstHeight, int srcStride, int dstStride);
template <class T>
CVFACE_EXPORT void resizeImageArea_multichannel(const T* src, int srcWidth, int srcHeight, T* dst, int dstWidth,
                                                int dstHeight, int srcStride, int dstStride);

// Enlarges packed images by area, and fills the caller's tables: for each value of a row and for each row the source
// position and two weights, of which 2048 make a whole for bytes. Bytes use the short weights, floats the others. From
// column *xmax on only the last source column counts.
template <class T>
CVFACE_EXPORT void img_resize_area_impl_helper(const T* src, T* dst, int* xofs, int* yofs, short* ialpha, short* ibeta,
                                               float* alpha, float* beta, int* xmin, int* xmax, int ksize, int ksize2,
                                               int srcWidth, int srcHeight, int dstWidth, int dstHeight, int cn);

void resizeImageBilinearGray(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst);
void resizeImageAreaGray(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst);
void resizeImageNearestGray(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst);
template <class P>
void resizeImageBilinearRGB(const CRGBImageRef<P>& src, CRGBImageRef<P>& dst);
template <class P>
void resizeImageAreaRGB(const CRGBImageRef<P>& src, CRGBImageRef<P>& dst);

// One channel. Strides in bytes; 0 means rows without gaps.
template <class T>
void resizeImageBilinearStrided(const T* src, int srcWidth, int srcHeight, T* dst, int dstWidth, int dstHeight,
                                int srcStride, int dstStride);
template <class T>
void resizeImageAreaStrided(const T* src, int srcWidth, int srcHeight, T* dst, int dstWidth, int dstHeight,
                            int srcStride, int dstStride);

}  // namespace imgbase
