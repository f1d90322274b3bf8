// The colour kernels that reorder channels, and those between colour, gray and YUV.
#include "image/fastcv/colour.h"

#include <cstddef>

#include "image/fastcv/colour_kernel.h"
#include "image/imgcore/yuv420.h"

namespace QMT::fastcv {
namespace {

using imgcore::Chroma;
using imgcore::Gray;

// Layouts by their number of channels, like BgrOf.
template <int C>
using GrayOf = Gray;
// One channel is gray, three are Bgr and four are Abgr. A single alias for both ends lets one
// kernel body run in either direction: armBGR2ABGRImage with 3 and 4 goes from Bgr to Abgr, with 4
// and 3 back again, and armABGR2GRAYImage does the same between 4 and 1.
template <int C>
using AbgrOf = std::conditional_t<C == 1, Gray, std::conditional_t<C == 3, imgcore::Bgr, imgcore::Abgr>>;
// The channel count is ignored, because the layout has just one form. The kernels are still
// instantiated with a count of 2, the number of byte values that one packed pixel takes up in a
// row.
template <int C>
using Rgb565Of = imgcore::BigEndianRgb565;

// Both pointers share the one type T, so a kernel whose Tin and Tout differ does not compile: the
// element type is never changed here, only the layout. In and Out are named by the caller, while T
// is deduced from the pointers.
template <class In, class Out, class T>
void ConvertPixels(int height, int width, int inStride, const T* in, int outStride, T* out) {
  // Colour to gray has to weigh channels and goes its own way. Gray to gray is left out of this
  // branch on purpose, so armYUV2GRAYImage ends in ConvertRows. The test is made at compile time,
  // and the branch not taken is never instantiated, so GrayRows need not accept Gray as its input.
  if constexpr (std::is_same_v<Out, Gray> && !std::is_same_v<In, Gray>) {
    imgcore::GrayRows<In>(height, width, inStride, in, outStride, out);
  } else {
    // Everything else lands here: reordered channels, added or dropped alpha, gray spread over
    // colour channels, and packed pixels unpacked to Bgr.
    imgcore::ConvertRows<In, Out>(height, width, inStride, in, outStride, out);
  }
}

}  // namespace

// Pixel by pixel.
#define PIXEL_KERNEL(name, InOf, OutOf)                                                     \
  template <class Tin, int Cin, class Tout, int Cout>                                       \
  void name(int height, int width, int inStride, const Tin* in, int outStride, Tout* out) { \
    ConvertPixels<InOf<Cin>, OutOf<Cout>>(height, width, inStride, in, outStride, out);     \
  }
// Each line only defines a template; the instantiations further down are what gives the library
// its symbols. The header merely declares these kernels, so a pair of channel counts that is
// missing from that list compiles in a caller and then fails to link. The counts pick the layouts:
// armBGR2RGBImage with 3 and 4 reads Bgr and writes Rgba. Exchanging the first and third channel
// is its own inverse, so the same kernel also turns RGB input into BGR.
PIXEL_KERNEL(armBGR2BGRAImage, BgrOf, BgrOf)
PIXEL_KERNEL(armBGRA2BGRImage, BgrOf, BgrOf)
PIXEL_KERNEL(armBGR2RGBImage, BgrOf, RgbOf)
PIXEL_KERNEL(armBGR2ABGRImage, AbgrOf, AbgrOf)
PIXEL_KERNEL(armGRAY2BGRImage, GrayOf, BgrOf)
PIXEL_KERNEL(armGRAY2RGBImage, GrayOf, BgrOf)  // gray looks alike in any order
PIXEL_KERNEL(armBGR2GRAYImage, BgrOf, GrayOf)
PIXEL_KERNEL(armRGB2GRAYImage, RgbOf, GrayOf)
PIXEL_KERNEL(armABGR2GRAYImage, AbgrOf, AbgrOf)  // both ways
PIXEL_KERNEL(armRGB5652BGRImage, Rgb565Of, BgrOf)
PIXEL_KERNEL(armRGB5652GRAYImage, Rgb565Of, GrayOf)
PIXEL_KERNEL(armYUV2GRAYImage, GrayOf, GrayOf)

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
template ImageKernel<u8, u8> armRGB5652BGRImage<u8, 2, u8, 3>;
// The packed format exists for bytes only, hence no float twin as with the macro above. The 2 also
// reaches the check of the entry point, which multiplies it by the columns: an image 100 pixels
// wide needs rows of 200 bytes.
template ImageKernel<u8, u8> armRGB5652GRAYImage<u8, 2, u8, 1>;
// With gray on both sides this reads one value per pixel and leaves chroma alone. The entry point
// passes the smaller of the two row counts as the height, and that is the gray image's: from an
// I420 image of 6 rows and a gray one of 4, the first 4 rows are read, which are the luma, and the
// 2 rows of chroma below them are never reached.
template ImageKernel<u8, u8> armYUV2GRAYImage<u8, 1, u8, 1>;

// The YUV kernels have two forms: one takes a pointer for each plane, the other one buffer for all.

// NV12 and NV21, of any size. In one buffer the pairs follow the luma rows.
#define PAIRS_DECODER(name, PixelOf, kOrder)                                                                    \
  template <class Tin, int Cin, class Tout, int Cout>                                                           \
  void name(int height, int width, int inStride, const Tin* y, const Tin* uv, int outStride, Tout* out) {       \
    imgcore::DecodeImage<imgcore::kFastPairsDecoder, PixelOf<Cout>, kOrder>(                                    \
        height, width, imgcore::Pairs<kOrder>(inStride, y, inStride, uv), outStride, out);                      \
  }                                                                                                             \
  template <class Tin, int Cin, class Tout, int Cout>                                                           \
  void name(int height, int width, int inStride, const Tin* in, int outStride, Tout* out) {                     \
    name<Tin, Cin, Tout, Cout>(height, width, inStride, in, in + ptrdiff_t{height} * inStride, outStride, out); \
  }                                                                                                             \
  template ImageKernel<u8, u8> name<u8, 1, u8, 3>;                                                              \
  template ImageKernel<u8, u8> name<u8, 1, u8, 4>;                                                              \
  template PairsDecoder name<u8, 1, u8, 3>;                                                                     \
  template PairsDecoder name<u8, 1, u8, 4>;
// The order of the chroma bytes is all that tells NV21 from NV12 here. It goes both to Pairs,
// which describes the planes, and to the decoder, and the macro passes one constant so that they
// cannot disagree. The form for one buffer finds the chroma from the height it is given: with 4
// rows and a stride of 8 the pairs start at value 32. The product is taken as ptrdiff_t, since a
// large image could overflow an int. It then calls the other form, which the additional pointer
// selects.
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
  template <class Tin, int Cin, class Tout, int Cout>                                                             \
  void name(int height, int width, int inStride, const Tin* in, int outStride, Tout* out) {                       \
    name<Tin, Cin, Tout, Cout>(height, width, inStride, in, outStride, out, out + ptrdiff_t{height} * outStride); \
  }                                                                                                               \
  template ImageKernel<u8, u8> name<u8, 3, u8, 1>;                                                                \
  template ImageKernel<u8, u8> name<u8, 4, u8, 1>;                                                                \
  template PairsEncoder name<u8, 3, u8, 1>;                                                                       \
  template PairsEncoder name<u8, 4, u8, 1>;
PAIRS_ENCODER(armBGR2NV21Image, BgrOf, Chroma::kPairsVu)
PAIRS_ENCODER(armBGR2NV12Image, BgrOf, Chroma::kPairsUv)
PAIRS_ENCODER(armRGB2NV21Image, RgbOf, Chroma::kPairsVu)
PAIRS_ENCODER(armRGB2NV12Image, RgbOf, Chroma::kPairsUv)

// I420. Only whole blocks are converted: a last odd row or column stays as it was.
#define PLANES_DECODER(name, PixelOf)                                                                               \
  template <class Tin, int Cin, class Tout, int Cout>                                                               \
  void name(int height, int width, int yStride, int uStride, int vStride, const Tin* y, const Tin* u, const Tin* v, \
            int outStride, Tout* out) {                                                                             \
    imgcore::DecodeImage<imgcore::kFastPlanesDecoder, PixelOf<Cout>, Chroma::kPlanes>(                              \
        height & ~1, width & ~1, imgcore::Planes(yStride, y, uStride, u, vStride, v), outStride, out);              \
  }                                                                                                                 \
  template <class Tin, int Cin, class Tout, int Cout>                                                               \
  void name(int height, int width, int inStride, const Tin* in, int outStride, Tout* out) {                         \
    imgcore::DecodeImage<imgcore::kFastPlanesDecoder, PixelOf<Cout>, Chroma::kPlanes>(                              \
        height & ~1, width & ~1, imgcore::PlanesTwoToARow(height, width, inStride, in), outStride, out);            \
  }                                                                                                                 \
  template ImageKernel<u8, u8> name<u8, 1, u8, 3>;                                                                  \
  template ImageKernel<u8, u8> name<u8, 1, u8, 4>;                                                                  \
  template PlanesDecoder name<u8, 1, u8, 3>;                                                                        \
  template PlanesDecoder name<u8, 1, u8, 4>;
PLANES_DECODER(armI4202BGRImage, BgrOf)
PLANES_DECODER(armI4202RGBImage, RgbOf)

#define PLANES_ENCODER(name, PixelOf)                                                                           \
  template <class Tin, int Cin, class Tout, int Cout>                                                           \
  void name(int height, int width, int inStride, const Tin* in, int yStride, int uStride, int vStride, Tout* y, \
            Tout* u, Tout* v) {                                                                                 \
    imgcore::EncodeImage<imgcore::kFastPlanesEncoder, PixelOf<Cin>, imgcore::TopLeft, Chroma::kPlanes>(         \
        height & ~1, width & ~1, inStride, in, imgcore::Planes(yStride, y, uStride, u, vStride, v));            \
  }                                                                                                             \
  template <class Tin, int Cin, class Tout, int Cout>                                                           \
  void name(int height, int width, int inStride, const Tin* in, int outStride, Tout* out) {                     \
    imgcore::EncodeImage<imgcore::kFastPlanesEncoder, PixelOf<Cin>, imgcore::TopLeft, Chroma::kPlanes>(         \
        height & ~1, width & ~1, inStride, in, imgcore::PlanesTwoToARow(height, width, outStride, out));        \
  }                                                                                                             \
  template ImageKernel<u8, u8> name<u8, 3, u8, 1>;                                                              \
  template ImageKernel<u8, u8> name<u8, 4, u8, 1>;                                                              \
  template PlanesEncoder name<u8, 3, u8, 1>;                                                                    \
  template PlanesEncoder name<u8, 4, u8, 1>;
PLANES_ENCODER(armBGR2I420Image, BgrOf)
PLANES_ENCODER(armRGB2I420Image, RgbOf)

}  // namespace QMT::fastcv
