// Filters, statistics and channels of whole images: kernels of the portable kernel library.
//
// T is the element type, uint8_t or float; C the number of interleaved channels. Strides count elements.
#pragma once

#include "base/visibility.h"
#include "image/vrkcv/geometry.h"

namespace vrk::cv::arm {

// C is 1, 3 or 4. Border types are replicate and the two reflections; others write nothing. Negative kernel sizes throw
// std::bad_alloc. outData may be inData.
template <class T, int C>
CVFACE_EXPORT void GaussianBlur(int height, int width, int inWidthStride, const T* inData, int kernelSize, float sigma,
                                int outWidthStride, T* outData, BorderType borderType);

// Mean and standard deviation of the pixels that the mask does not hide with a 0, of all of them without a mask. For
// each channel, or of all values together. C is 1, 3 or 4.
template <class T, int C>
void MeanStdDev(int height, int width, int inWidthStride, const T* inData, float* mean, float* stddev,
                int maskWidthStride, const unsigned char* mask, bool perChannel);

// (value - mean) / deviation, with numbers for each channel or one pair for all. C is 1, 3 or 4.
template <class T, int C>
CVFACE_EXPORT void SubDiv(int height, int width, int inWidthStride, const T* inData, int outWidthStride, float* outData,
                          const float* mean, const float* stddev, bool perChannel);

// The planes share one stride.
template <class T>
CVFACE_EXPORT void Merge3Channels(int height, int width, int inWidthStride, const T* inData0, const T* inData1,
                                  const T* inData2, int outWidthStride, T* outData);
template <class T>
CVFACE_EXPORT void Merge4Channels(int height, int width, int inWidthStride, const T* inData0, const T* inData1,
                                  const T* inData2, const T* inData3, int outWidthStride, T* outData);
template <class T>
CVFACE_EXPORT void Split3Channels(int height, int width, int inWidthStride, const T* inData, int outWidthStride,
                                  T* outData0, T* outData1, T* outData2);
template <class T>
CVFACE_EXPORT void Split4Channels(int height, int width, int inWidthStride, const T* inData, int outWidthStride,
                                  T* outData0, T* outData1, T* outData2, T* outData3);

}  // namespace vrk::cv::arm
