// The colour kernels that reorder channels, and those between colour, gray and YUV.
#include "image/fastcv/colour.h"

#include <cstddef>

#include "image/fastcv/colour_kernel.h"
#include "image/imgcore/yuv420.h"

namespace QMT::fastcv {

using imgcore::Abgr;
using imgcore::Bgr;
using imgcore::Bgra;
using imgcore::BigEndianRgb565;
using imgcore::Chroma;
using imgcore::Gray;

KERNEL(armBGR2BGRAImage) { imgcore::ConvertRows<Bgr, Bgra>(height, width, inStride, in, outStride, out); }
KERNEL(armBGRA2BGRImage) { imgcore::ConvertRows<Bgra, Bgr>(height, width, inStride, in, outStride, out); }
KERNEL(armBGR2RGBImage) { imgcore::ConvertRows<BgrOf<Cin>, RgbOf<Cout>>(height, width, inStride, in, outStride, out); }
KERNEL(armBGR2ABGRImage) {
  using In = std::conditional_t<Cin == 3, Bgr, Abgr>;
  using Out = std::conditional_t<Cout == 3, Bgr, Abgr>;
  imgcore::ConvertRows<In, Out>(height, width, inStride, in, outStride, out);
}
KERNEL(armGRAY2BGRImage) { imgcore::ConvertRows<Gray, BgrOf<Cout>>(height, width, inStride, in, outStride, out); }
KERNEL(armGRAY2RGBImage) { imgcore::ConvertRows<Gray, BgrOf<Cout>>(height, width, inStride, in, outStride, out); }
KERNEL(armBGR2GRAYImage) { imgcore::GrayRows<BgrOf<Cin>>(height, width, inStride, in, outStride, out); }
KERNEL(armRGB2GRAYImage) { imgcore::GrayRows<RgbOf<Cin>>(height, width, inStride, in, outStride, out); }
KERNEL(armABGR2GRAYImage) {
  if constexpr (Cin == 4) {
    imgcore::GrayRows<Abgr>(height, width, inStride, in, outStride, out);
  } else {
    imgcore::ConvertRows<Gray, Abgr>(height, width, inStride, in, outStride, out);
  }
}
KERNEL(armRGB5652BGRImage) { imgcore::ConvertRows<BigEndianRgb565, Bgr>(height, width, inStride, in, outStride, out); }
KERNEL(armRGB5652GRAYImage) { imgcore::GrayRows<BigEndianRgb565>(height, width, inStride, in, outStride, out); }
KERNEL(armYUV2GRAYImage) { imgcore::ConvertRows<Gray, Gray>(height, width, inStride, in, outStride, out); }

BYTES_AND_FLOATS(armBGR2BGRAImage, 3, 4)
BYTES_AND_FLOATS(armBGRA2BGRImage, 4, 3)
BYTES_AND_FLOATS(armBGR2RGBImage, 3, 3)
BYTES_AND_FLOATS(armBGR2RGBImage, 3, 4)
BYTES_AND_FLOATS(armBGR2RGBImage, 4, 3)
BYTES_AND_FLOATS(armBGR2RGBImage, 4, 4)
BYTES_AND_FLOATS(armBGR2ABGRImage, 3, 4)
BYTES_AND_FLOATS(armBGR2ABGRImage, 4, 3)
BYTES_AND_FLOATS(armGRAY2BGRImage, 1, 3)
BYTES_AND_FLOATS(armGRAY2BGRImage, 1, 4)
BYTES_AND_FLOATS(armGRAY2RGBImage, 1, 3)
BYTES_AND_FLOATS(armGRAY2RGBImage, 1, 4)
BYTES_AND_FLOATS(armBGR2GRAYImage, 3, 1)
BYTES_AND_FLOATS(armBGR2GRAYImage, 4, 1)
BYTES_AND_FLOATS(armRGB2GRAYImage, 3, 1)
BYTES_AND_FLOATS(armRGB2GRAYImage, 4, 1)
BYTES_AND_FLOATS(armABGR2GRAYImage, 4, 1)
BYTES_AND_FLOATS(armABGR2GRAYImage, 1, 4)
BYTES(armRGB5652BGRImage, 2, 3)
BYTES(armRGB5652GRAYImage, 2, 1)
BYTES(armYUV2GRAYImage, 1, 1)

// Conversions from and to NV12 and NV21, of any size. In one buffer the pairs follow the luma rows.
#define PAIRS_DECODER(name, PixelOf, kOrder)                                                                    \
  template <class Tin, int Cin, class Tout, int Cout>                                                           \
  void name(int height, int width, int inStride, const Tin* y, const Tin* uv, int outStride, Tout* out) {       \
    imgcore::DecodeImage<imgcore::kFastPairsDecoder, PixelOf<Cout>, kOrder>(                                    \
        height, width, imgcore::Pairs<kOrder>(inStride, y, inStride, uv), outStride, out);                      \
  }                                                                                                             \
  KERNEL(name) {                                                                                                \
    name<Tin, Cin, Tout, Cout>(height, width, inStride, in, in + ptrdiff_t{height} * inStride, outStride, out); \
  }                                                                                                             \
  BYTES(name, 1, 3)                                                                                             \
  BYTES(name, 1, 4)                                                                                             \
  template void name<u8, 1, u8, 3>(int, int, int, const u8*, const u8*, int, u8*);                              \
  template void name<u8, 1, u8, 4>(int, int, int, const u8*, const u8*, int, u8*);
PAIRS_DECODER(armNV212BGRImage, BgrOf, Chroma::kPairsVu)
PAIRS_DECODER(armNV122BGRImage, BgrOf, Chroma::kPairsUv)
PAIRS_DECODER(armNV212RGBImage, RgbOf, Chroma::kPairsVu)
PAIRS_DECODER(armNV122RGBImage, RgbOf, Chroma::kPairsUv)

#define PAIRS_ENCODER(name, PixelOf, kOrder)                                                                      \
  template <class Tin, int Cin, class Tout, int Cout>                                                             \
  void name(int height, int width, int inStride, const Tin* in, int outStride, Tout* y, Tout* uv) {               \
    imgcore::EncodeImage<imgcore::kFastPairsEncoder, PixelOf<Cin>, imgcore::TopLeft, kOrder>(                     \
        height, width, inStride, in, imgcore::Pairs<kOrder>(outStride, y, outStride, uv));                        \
  }                                                                                                               \
  KERNEL(name) {                                                                                                  \
    name<Tin, Cin, Tout, Cout>(height, width, inStride, in, outStride, out, out + ptrdiff_t{height} * outStride); \
  }                                                                                                               \
  BYTES(name, 3, 1)                                                                                               \
  BYTES(name, 4, 1)                                                                                               \
  template void name<u8, 3, u8, 1>(int, int, int, const u8*, int, u8*, u8*);                                      \
  template void name<u8, 4, u8, 1>(int, int, int, const u8*, int, u8*, u8*);
PAIRS_ENCODER(armBGR2NV21Image, BgrOf, Chroma::kPairsVu)
PAIRS_ENCODER(armBGR2NV12Image, BgrOf, Chroma::kPairsUv)
PAIRS_ENCODER(armRGB2NV21Image, RgbOf, Chroma::kPairsVu)
PAIRS_ENCODER(armRGB2NV12Image, RgbOf, Chroma::kPairsUv)

// Conversions from and to I420. They work on whole blocks: a last odd row or column stays as it was.
#define PLANES_DECODER(name, PixelOf)                                                                               \
  KERNEL(name) {                                                                                                    \
    imgcore::DecodeImage<imgcore::kFastPlanesDecoder, PixelOf<Cout>, Chroma::kPlanes>(                              \
        height & ~1, width & ~1, imgcore::PlanesTwoToARow(height, width, inStride, in), outStride, out);            \
  }                                                                                                                 \
  template <class Tin, int Cin, class Tout, int Cout>                                                               \
  void name(int height, int width, int yStride, int uStride, int vStride, const Tin* y, const Tin* u, const Tin* v, \
            int outStride, Tout* out) {                                                                             \
    imgcore::DecodeImage<imgcore::kFastPlanesDecoder, PixelOf<Cout>, Chroma::kPlanes>(                              \
        height & ~1, width & ~1, imgcore::Planes(yStride, y, uStride, u, vStride, v), outStride, out);              \
  }                                                                                                                 \
  BYTES(name, 1, 3)                                                                                                 \
  BYTES(name, 1, 4)                                                                                                 \
  template void name<u8, 1, u8, 3>(int, int, int, int, int, const u8*, const u8*, const u8*, int, u8*);             \
  template void name<u8, 1, u8, 4>(int, int, int, int, int, const u8*, const u8*, const u8*, int, u8*);
PLANES_DECODER(armI4202BGRImage, BgrOf)
PLANES_DECODER(armI4202RGBImage, RgbOf)

#define PLANES_ENCODER(name, PixelOf)                                                                           \
  KERNEL(name) {                                                                                                \
    imgcore::EncodeImage<imgcore::kFastPlanesEncoder, PixelOf<Cin>, imgcore::TopLeft, Chroma::kPlanes>(         \
        height & ~1, width & ~1, inStride, in, imgcore::PlanesTwoToARow(height, width, outStride, out));        \
  }                                                                                                             \
  template <class Tin, int Cin, class Tout, int Cout>                                                           \
  void name(int height, int width, int inStride, const Tin* in, int yStride, int uStride, int vStride, Tout* y, \
            Tout* u, Tout* v) {                                                                                 \
    imgcore::EncodeImage<imgcore::kFastPlanesEncoder, PixelOf<Cin>, imgcore::TopLeft, Chroma::kPlanes>(         \
        height & ~1, width & ~1, inStride, in, imgcore::Planes(yStride, y, uStride, u, vStride, v));            \
  }                                                                                                             \
  BYTES(name, 3, 1)                                                                                             \
  BYTES(name, 4, 1)                                                                                             \
  template void name<u8, 3, u8, 1>(int, int, int, const u8*, int, int, int, u8*, u8*, u8*);                     \
  template void name<u8, 4, u8, 1>(int, int, int, const u8*, int, int, int, u8*, u8*, u8*);
PLANES_ENCODER(armBGR2I420Image, BgrOf)
PLANES_ENCODER(armRGB2I420Image, RgbOf)

}  // namespace QMT::fastcv
