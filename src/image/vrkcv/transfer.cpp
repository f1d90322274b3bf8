#include "image/imgcore/transfer.h"

#include "base/vrk_log.h"
#include "image/imgcore/instances.h"
#include "image/vrkcv/planes.h"

namespace vrk::cv::arm {

template <class T, int C>
void Crop(VRKCV_IMAGES(T), int left, int top, float scale) {
  const auto report = [](const char* text, int line = __builtin_LINE()) {
    if (LogThreshold() <= kLogError)
      WriteLog(kLogError, "[VRK3CV]", sizeof(T) == 1 ? "crop_u8" : "crop_f32", line, "%s", text);
  };
  const bool missing = !inData || !outData;
  const bool outside = left < 0 || top < 0 || int64_t{left} + outWidth > inWidth || int64_t{top} + outHeight > inHeight;
  if (missing) report("Buffer pointer is NULL!");
  if (outside) report("Out of Range!");
  if (missing || outside) return;
  const imgcore::Image<const T> in{outHeight, outWidth, inWidthStride, VRKCV_IN.Row(top) + ptrdiff_t{C} * left};
  // Pairs of bytes are cut, all others rounded.
  imgcore::ScaleRows<C>(in, VRKCV_OUT, scale, C == 2 ? 0 : 0.5f);
}

template <class T, int C>
void Flip(int height, int width, int inWidthStride, const T* inData, int outWidthStride, T* outData, int flipCode) {
  imgcore::Flip<C>(imgcore::Image<const T>{height, width, inWidthStride, inData},
                   imgcore::Image<T>{height, width, outWidthStride, outData}, flipCode != 0, flipCode <= 0);
}

template <class T, int C>
void RotateNx90degree(VRKCV_IMAGES(T), int degree) {
  imgcore::Rotate<C>(VRKCV_IN, VRKCV_OUT, degree);
}
template <class T>
void RotateNx90degree_NV12(VRKCV_PAIRS(T), int degree) {
  ForPairs(VRKCV_PAIRS_NAMES, [=]<int C>(auto in, auto out, Plane) { imgcore::Rotate<C>(in, out, degree); });
}
template <class T>
void RotateNx90degree_NV21(VRKCV_PAIRS(T), int degree) {
  RotateNx90degree_NV12(VRKCV_PAIRS_NAMES, degree);
}
template <class T>
void RotateNx90degree_I420(VRKCV_PLANES(T), int degree) {
  ForPlanes(VRKCV_PLANES_NAMES, [=]<int C>(auto in, auto out, Plane) { imgcore::Rotate<C>(in, out, degree); });
}

#define INTERLEAVED(T, C) \
  INSTANTIATE(Crop<T, C>) \
  INSTANTIATE(Flip<T, C>) \
  INSTANTIATE(RotateNx90degree<T, C>)
FOR_ALL_PIXELS(INTERLEAVED)

INSTANTIATE(RotateNx90degree_NV12<uint8_t>)
INSTANTIATE(RotateNx90degree_NV21<uint8_t>)
INSTANTIATE(RotateNx90degree_I420<uint8_t>)

}  // namespace vrk::cv::arm
