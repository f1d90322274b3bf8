/*
 * Copies pixels to new places: a cut-out with scaled values, a mirror image, or a turn by a number
 * of degrees. Each entry point wraps its raw pointers in Image views and leaves the loop to
 * imgcore; Crop alone checks its arguments first. Rotation carries the angle to the YUV planes.
 */
#include "image/imgcore/transfer.h"

#include "base/vrk_log.h"
#include "image/imgcore/instances.h"
#include "image/vrkcv/planes.h"

namespace vrk::cv::arm {
namespace {

using imgcore::Image;

struct Rotation {
  int degree;

  template <int C, class T>
  void Run(Image<const T> in, Image<T> out, Plane) const {
    imgcore::Rotate<C>(in, out, degree);
  }
};

}  // namespace

template <class T, int C>
void Crop(int inHeight, int inWidth, int inWidthStride, const T* inData, int outHeight, int outWidth,
          int outWidthStride, T* outData, int left, int top, float scale) {
  // The default argument is evaluated at the call, so the line in the log tells the two reports
  // below apart.
  const auto report = [](const char* text, int line = __builtin_LINE()) {
    if (LogThreshold() <= kLogError)
      WriteLog(kLogError, "[VRK3CV]", sizeof(T) == 1 ? "crop_u8" : "crop_f32", line, "%s", text);
  };
  const bool missing = !inData || !outData;
  // The sums are made in 64 bits, since left + outWidth could overflow an int.
  const bool outside = left < 0 || top < 0 || int64_t{left} + outWidth > inWidth || int64_t{top} + outHeight > inHeight;
  if (missing) report("Buffer pointer is NULL!");
  if (outside) report("Out of Range!");
  if (missing || outside) return;
  // The view starts at the cut-out and has the output's size but keeps the input's stride. Strides
  // count elements of T: with stride 30, three channels, top 2 and left 3 it starts at element 69.
  const Image<const T> in{outHeight, outWidth, inWidthStride,
                          inData + ptrdiff_t{top} * inWidthStride + ptrdiff_t{C} * left};
  // Pairs of bytes are cut, all others rounded.
  imgcore::ScaleRows<C>(in, Image<T>{outHeight, outWidth, outWidthStride, outData}, scale, C == 2 ? 0 : 0.5f);
}

template <class T, int C>
void Flip(int height, int width, int inWidthStride, const T* inData, int outWidthStride, T* outData, int flipCode) {
  // Code 0 sets only the second flag, a positive code only the first, a negative one both.
  imgcore::Flip<C>(Image<const T>{height, width, inWidthStride, inData},
                   Image<T>{height, width, outWidthStride, outData}, flipCode != 0, flipCode <= 0);
}

template <class T, int C>
void RotateNx90degree(int inHeight, int inWidth, int inWidthStride, const T* inData, int outHeight, int outWidth,
                      int outWidthStride, T* outData, int degree) {
  imgcore::Rotate<C>(Image<const T>{inHeight, inWidth, inWidthStride, inData},
                     Image<T>{outHeight, outWidth, outWidthStride, outData}, degree);
}

#define INTERLEAVED(T, C) \
  INSTANTIATE(Crop<T, C>) \
  INSTANTIATE(Flip<T, C>) \
  INSTANTIATE(RotateNx90degree<T, C>)
FOR_ALL_PIXELS(INTERLEAVED)

YUV_KERNELS(RotateNx90degree_NV12, RotateNx90degree_NV21, RotateNx90degree_I420, Rotation{degree}, int degree)

}  // namespace vrk::cv::arm
