// Colour entry points in the form of their kernels, for the checks that all colour conversions share.
#pragma once

#include <gtest/gtest.h>

#include "image/fastcv/colour.h"
#include "image/imgcore/colour_check.h"

namespace QMT::fastcv {

// TestImage counts its stride in values and Mat in bytes, hence the factor: 10 floats make 40
// bytes. The const is cast away because one kind of header serves sources and targets.
template <class T>
Mat Header(const TestImage<T>& image) {
  return {image.height, image.width, image.channels, sizeof(T), const_cast<T*>(image.data()), image.stride * sizeof(T)};
}
// Colour conversions know the channels of an image without its header.
template <class T>
Mat Header(int rows, int width, int stride, const T* data) {
  return {rows, width, 1, sizeof(T), const_cast<T*>(data), stride * sizeof(T)};
}

// With the entry as a template argument, each instance is a plain function that fits
// colour_check::Kernel<T>.
template <class T, Status (*kEntry)(const Mat&, Mat*)>
void Entry(int height, int width, int in_stride, const T* in, int out_stride, T* out) {
  Mat dst = Header(height, width, out_stride, out);
  ASSERT_EQ(kEntry(Header(height, width, in_stride, in), &dst), kOk);
}

template <Status (*kEntry)(const Mat&, Mat*)>
void FromYuv(int height, int width, int in_stride, const uint8_t* in, int out_stride, uint8_t* out) {
  Mat dst = Header(height, width, out_stride, out);
  // One header spans luma and chroma: a height of 4 gives 6 rows, and 3 gives 4, rounded down.
  ASSERT_EQ(kEntry(Header(height * 3 / 2, width, in_stride, in), &dst), kOk);
}
template <Status (*kEntry)(const Mat&, Mat*)>
void ToYuv(int height, int width, int in_stride, const uint8_t* in, int out_stride, uint8_t* out) {
  Mat dst = Header(height * 3 / 2, width, out_stride, out);
  ASSERT_EQ(kEntry(Header(height, width, in_stride, in), &dst), kOk);
}

// The forms with a header for each plane, over packed images.
template <Status (*kEntry)(const Mat& y, const Mat& uv, Mat* dst)>
void Apart(int height, int width, int, const uint8_t* in, int out_stride, uint8_t* out) {
  // Two gaps make PlanesApart return luma and pairs, three make it return luma, U and V.
  const auto planes = colour_check::PlanesApart(height, width, in, {3, 3});
  Mat dst = Header(height, width, out_stride, out);
  ASSERT_EQ(kEntry(Header(planes[0]), Header(planes[1]), &dst), kOk);
}
// The overloads of Apart take the same arguments, so the signature of the entry picks one. Unequal
// gaps give U and V different strides, which shows when an entry confuses them.
template <Status (*kEntry)(const Mat& y, const Mat& u, const Mat& v, Mat* dst)>
void Apart(int height, int width, int, const uint8_t* in, int out_stride, uint8_t* out) {
  const auto planes = colour_check::PlanesApart(height, width, in, {2, 5, 7});
  Mat dst = Header(height, width, out_stride, out);
  ASSERT_EQ(kEntry(Header(planes[0]), Header(planes[1]), Header(planes[2]), &dst), kOk);
}
template <Status (*kEntry)(const Mat& src, Mat* y, Mat* uv)>
void Apart(int height, int width, int in_stride, const uint8_t* in, int, uint8_t* out) {
  // The planes start with what the target holds, so bytes that the entry leaves alone keep the
  // values that the caller compares.
  const auto planes = colour_check::PlanesApart(height, width, out, {3, 3});
  Mat y = Header(planes[0]), uv = Header(planes[1]);
  ASSERT_EQ(kEntry(Header(height, width, in_stride, in), &y, &uv), kOk);
  colour_check::PackAgain(planes, out);
}
template <Status (*kEntry)(const Mat& src, Mat* y, Mat* u, Mat* v)>
void Apart(int height, int width, int in_stride, const uint8_t* in, int, uint8_t* out) {
  const auto planes = colour_check::PlanesApart(height, width, out, {2, 5, 7});
  Mat y = Header(planes[0]), u = Header(planes[1]), v = Header(planes[2]);
  ASSERT_EQ(kEntry(Header(height, width, in_stride, in), &y, &u, &v), kOk);
  colour_check::PackAgain(planes, out);
}

}  // namespace QMT::fastcv
