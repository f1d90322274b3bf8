// Conversions that look at one pixel at a time.
#include "image/vrkcv/colour.h"

#include "image/imgcore/pixel.h"

namespace vrk::cv::arm {

using imgcore::Abgr;
using imgcore::Bgr;
using imgcore::Bgra;
using imgcore::Gray;
using imgcore::Rgb;
using imgcore::Rgba;
using Rgb565 = imgcore::ZeroFilledLittleEndianRgb565;

// ncIn and ncOut do not reach the body: the pixel types named in the imgcore call decide the
// layout. That call is taken as variadic arguments because the preprocessor splits ConvertRows<In,
// Out> at its comma, and __VA_ARGS__ joins the halves again.
#define KERNEL(name, ...)                                                                        \
  template <class T, int ncIn, int ncOut>                                                        \
  void name(int height, int width, int inWidthStride, const T* in, int outWidthStride, T* out) { \
    imgcore::__VA_ARGS__(height, width, inWidthStride, in, outWidthStride, out);                 \
  }
// Template bodies stay in this source file, so another combination of arguments compiles for a
// caller but does not link. Taking the counts from kSize keeps them in step with the pixel types.
#define INSTANCE(name, T, In, Out) template void name<T, In::kSize, Out::kSize>(int, int, int, const T*, int, T*);
// Gives byte and float instances. The 565 kernels below use KERNEL and INSTANCE directly, which
// leaves them with bytes alone.
#define CONVERT(name, In, Out)           \
  KERNEL(name, ConvertRows<In, Out>)     \
  INSTANCE(name, unsigned char, In, Out) \
  INSTANCE(name, float, In, Out)
#define TO_GRAY(name, In)                 \
  KERNEL(name, GrayRows<In>)              \
  INSTANCE(name, unsigned char, In, Gray) \
  INSTANCE(name, float, In, Gray)

CONVERT(BGR2RGB, Bgr, Rgb)
CONVERT(RGB2BGR, Rgb, Bgr)
CONVERT(BGR2RGBA, Bgr, Rgba)
CONVERT(RGB2BGRA, Rgb, Bgra)
CONVERT(BGRA2RGB, Bgra, Rgb)
CONVERT(RGBA2BGR, Rgba, Bgr)
CONVERT(BGRA2RGBA, Bgra, Rgba)
CONVERT(RGBA2BGRA, Rgba, Bgra)
CONVERT(BGR2BGRA, Bgr, Bgra)
CONVERT(BGRA2BGR, Bgra, Bgr)
CONVERT(BGR2ABGR, Bgr, Abgr)
CONVERT(ABGR2BGR, Abgr, Bgr)
CONVERT(GRAY2BGR, Gray, Bgr)
CONVERT(GRAY2RGB, Gray, Rgb)
CONVERT(GRAY2BGRA, Gray, Bgra)
CONVERT(GRAY2RGBA, Gray, Rgba)
CONVERT(GRAY2ABGR, Gray, Abgr)
TO_GRAY(BGR2GRAY, Bgr)
TO_GRAY(BGRA2GRAY, Bgra)
TO_GRAY(RGB2GRAY, Rgb)
TO_GRAY(RGBA2GRAY, Rgba)
TO_GRAY(ABGR2GRAY, Abgr)
KERNEL(RGB5652BGR, ConvertRows<Rgb565, Bgr>)
INSTANCE(RGB5652BGR, unsigned char, Rgb565, Bgr)
KERNEL(RGB5652GRAY, GrayRows<Rgb565>)
INSTANCE(RGB5652GRAY, unsigned char, Rgb565, Gray)

}  // namespace vrk::cv::arm
