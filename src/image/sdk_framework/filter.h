// Filters of image views. Outside the image they see its outermost rows and columns again.
#pragma once

#include <cstdint>

#include "image/sdk_framework/image_view.h"

namespace imgbase {

inline constexpr int CONV2D_MAX_SIZE = 256;

// Filters every column with ky and the result along the rows with kx, row after row. When dst is src, the rows above
// are therefore filtered already when a row reads them. Integer taps count 256 as one. Kernels have up to 255 taps;
// without any, all results are 0.
void convolveSeparable(const CImageRef<float>& src, CImageRef<float>& dst, const float* kx, const float* ky, int ksize);
void convolveSeparable(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst, const int32_t* kx, const int32_t* ky,
                       int ksize);
void convolveSeparable(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst, const float* kx, const float* ky,
                       int ksize);

// Writes n taps that add up to 1. Sigma 0 stands for one that suits n.
void makeGaussianKernel(float* out, int n, float sigma);

void gaussianBlurImage(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst, int width, float sigma);
void gaussianBlurImageFloat(const CImageRef<float>& src, CImageRef<float>& dst, int width, float sigma);
template <class P>
void gaussianBlurImageRGB(const CRGBImageRef<P>& src, CRGBImageRef<P>& dst, int width, float sigma);
// Without `fourth` the fourth byte is copied.
void gaussianBlurImageRGBA(const CRGBAImageRef<Pixel_BGRA_8888>& src, CRGBAImageRef<Pixel_BGRA_8888>& dst, int width,
                           bool fourth, float sigma);

void boxBlurImage(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst, int width);

// Kernels of the derivative of order dx and dy, each max(ksize, 3) + 1 values long with a 0 at the end. Size 1 filters
// with three taps that do not smooth.
void getSobelKernels(int dx, int dy, int ksize, bool normalize, float* kx, float* ky);
void sobelImage(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst, int dx, int dy, int ksize);

// The median of the m x m pixels around each pixel.
void medianBlurImage(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst, int m);

}  // namespace imgbase
