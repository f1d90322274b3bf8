// Colour conversions of whole images.
//
// Each conversion has a kernel (`arm...`) over raw rows, which is exported and checks nothing, and an entry point over
// headers, which checks everything before it calls the kernel once. Strides of kernels count values of the element
// type. The template arguments are element type and channels of the input, then of the output.
#pragma once

#include <algorithm>

#include "base/visibility.h"
#include "image/fastcv/mat.h"

namespace QMT::fastcv {

// How the sizes of two headers have to fit. Of a YUV image and a colour image, the colour image has the fewer rows.
using SizeRule = bool (*)(const Mat& src, const Mat& dst);
// A rule gets the source first, whichever side is the YUV image, so each layout needs one function
// for each direction. The two of a pair must accept the same sizes, and they do because both hand
// their headers to one shared check, with the colour image in front.
bool ColourToNv(const Mat& src, const Mat& dst);
bool NvToColour(const Mat& src, const Mat& dst);
// Stricter than the NV rules: I420 in one buffer is accepted for even widths and heights only.
bool ColourToI420(const Mat& src, const Mat& dst);
// YUV2GRAYImage uses this rule as well, with the gray image in the place of the colour image. Its
// gray output therefore has to be even in both directions too.
bool I420ToColour(const Mat& src, const Mat& dst);

// A function type, not a pointer. The sources use it to write explicit instantiations, where it
// also decides which overload is meant: the YUV kernels have two forms under one name with the
// same template arguments, and only the type tells them apart.
template <class Tin, class Tout>
using ImageKernel = void(int height, int width, int inStride, const Tin* in, int outStride, Tout* out);

// Without a kernel the checks run and the answer is kNotImplemented.
template <class Tin, int Cin, class Tout, int Cout>
Status ConvertImage(const Mat& src, Mat* dst, SizeRule fits, ImageKernel<Tin, Tout>* kernel) {
  // This has to come first, as each later check reads through the pointer.
  if (!dst) return kInvalidArgument;
  // A header with no dimensions is reported apart from one that has a shape but no pixels, so it
  // is tested before the data pointers.
  if (!src.dims || !dst->dims) return kNotInitialised;
  if (!src.data || !dst->data) return kInvalidArgument;
  // The channel counts come from the template arguments, not from the headers, so a header is
  // judged by whether its rows are long enough for what the kernel will touch: 640 columns with 3
  // channels ask for 1920 values. The product is taken in 64 bits, because channels times columns
  // could overflow an int.
  if (!HoldsRow<Tin>(src, int64_t{Cin} * src.cols) || !HoldsRow<Tout>(*dst, int64_t{Cout} * dst->cols)) {
    return kInvalidArgument;
  }
  // Row length alone says nothing about how many rows there are or whether the two widths agree.
  // The kernel is told a single height and width for both images, so the rule has to settle that
  // before the call.
  if (!fits(src, *dst)) return kInvalidArgument;
  // Tested last, so a caller with bad headers learns of those first, even for a conversion that
  // has no kernel.
  if (!kernel) return kNotImplemented;
  // The height a kernel expects is that of the colour image, and taking the minimum finds it in
  // either direction: a colour image of 1080 rows and its NV21 image of 1620 give 1080. The
  // one-buffer NV kernels also locate the chroma by this height, so it must sit directly below
  // that many luma rows, even if the YUV header has rows to spare.
  kernel(std::min(src.rows, dst->rows), src.cols, static_cast<int>(ElementStride<Tin>(src)),
         reinterpret_cast<const Tin*>(src.data), static_cast<int>(ElementStride<Tout>(*dst)),
         reinterpret_cast<Tout*>(dst->data));
  return kOk;
}

// Declares a kernel, and defines its entry point.
#define FASTCV_CONVERSION(entry, kernel, rule)                                                             \
  template <class Tin, int Cin, class Tout, int Cout>                                                      \
  CVFACE_EXPORT void kernel(int height, int width, int inStride, const Tin* in, int outStride, Tout* out); \
  template <class Tin, int Cin, class Tout, int Cout>                                                      \
  Status entry(const Mat& src, Mat* dst) {                                                                 \
    return ConvertImage<Tin, Cin, Tout, Cout>(src, dst, rule, kernel<Tin, Cin, Tout, Cout>);               \
  }

// The entry points are templates defined here and compiled in the caller, while the kernels are
// only declared. A combination of types and channels is usable just where a source instantiates
// the kernel; any other ends as a link error, not as kNotImplemented. To add a conversion, add its
// line here, define the kernel and instantiate it.
FASTCV_CONVERSION(BGR2BGRAImage, armBGR2BGRAImage, SameSize)
FASTCV_CONVERSION(BGRA2BGRImage, armBGRA2BGRImage, SameSize)
FASTCV_CONVERSION(BGR2RGBImage, armBGR2RGBImage, SameSize)
FASTCV_CONVERSION(BGR2ABGRImage, armBGR2ABGRImage, SameSize)
FASTCV_CONVERSION(GRAY2BGRImage, armGRAY2BGRImage, SameSize)
FASTCV_CONVERSION(BGR2GRAYImage, armBGR2GRAYImage, SameSize)
FASTCV_CONVERSION(RGB2GRAYImage, armRGB2GRAYImage, SameSize)
FASTCV_CONVERSION(ABGR2GRAYImage, armABGR2GRAYImage, SameSize)
FASTCV_CONVERSION(RGB5652GRAYImage, armRGB5652GRAYImage, SameSize)
FASTCV_CONVERSION(RGB5652BGRImage, armRGB5652BGRImage, SameSize)
FASTCV_CONVERSION(BGR2LABImage, armBGR2LABImage, SameSize)
FASTCV_CONVERSION(LAB2BGRImage, armLAB2BGRImage, SameSize)
FASTCV_CONVERSION(BGR2YCrCbImage, armBGR2YCrCbImage, SameSize)
FASTCV_CONVERSION(YCrCb2BGRImage, armYCrCb2BGRImage, SameSize)
FASTCV_CONVERSION(BGR2HSVImage, armBGR2HSVImage, SameSize)
FASTCV_CONVERSION(HSV2BGRImage, armHSV2BGRImage, SameSize)
FASTCV_CONVERSION(BGR2NV21Image, armBGR2NV21Image, ColourToNv)
FASTCV_CONVERSION(RGB2NV21Image, armRGB2NV21Image, ColourToNv)
FASTCV_CONVERSION(BGR2NV12Image, armBGR2NV12Image, ColourToNv)
FASTCV_CONVERSION(RGB2NV12Image, armRGB2NV12Image, ColourToNv)
FASTCV_CONVERSION(NV212BGRImage, armNV212BGRImage, NvToColour)
FASTCV_CONVERSION(NV212RGBImage, armNV212RGBImage, NvToColour)
FASTCV_CONVERSION(NV122BGRImage, armNV122BGRImage, NvToColour)
FASTCV_CONVERSION(NV122RGBImage, armNV122RGBImage, NvToColour)
FASTCV_CONVERSION(BGR2I420Image, armBGR2I420Image, ColourToI420)
FASTCV_CONVERSION(RGB2I420Image, armRGB2I420Image, ColourToI420)
FASTCV_CONVERSION(I4202BGRImage, armI4202BGRImage, I420ToColour)
FASTCV_CONVERSION(I4202RGBImage, armI4202RGBImage, I420ToColour)
FASTCV_CONVERSION(YUV2GRAYImage, armYUV2GRAYImage, I420ToColour)
#undef FASTCV_CONVERSION

// Two entry points check their headers and answer kNotImplemented, though one of them has a kernel.
template <class Tin, int Cin, class Tout, int Cout>
CVFACE_EXPORT void armGRAY2RGBImage(int height, int width, int inStride, const Tin* in, int outStride, Tout* out);
// The swap itself is available as BGR2RGBImage, which exchanges the first and third channel and so
// works for either order of input.
template <class Tin, int Cin, class Tout, int Cout>
Status RGB2BGRImage(const Mat& src, Mat* dst) {
  // With nullptr the checks still run, and headers that pass them give kNotImplemented with the
  // destination untouched. The types cannot be deduced from nullptr, which is why they are spelled
  // out.
  return ConvertImage<Tin, Cin, Tout, Cout>(src, dst, SameSize, nullptr);
}
// GRAY2BGRImage writes the same values for the same channel counts, since the kernels of both
// names are defined with the same layouts.
template <class Tin, int Cin, class Tout, int Cout>
Status GRAY2RGBImage(const Mat& src, Mat* dst) {
  // Passing nullptr leaves armGRAY2RGBImage reachable only by a direct call with raw rows, without
  // any checks.
  return ConvertImage<Tin, Cin, Tout, Cout>(src, dst, SameSize, nullptr);
}

// The same YUV conversions with a header for each plane. The chroma pairs of a row have the step of the luma.
using PairsDecoder = void(int height, int width, int inStride, const uint8_t* y, const uint8_t* uv, int outStride,
                          uint8_t* out);
using PairsEncoder = void(int height, int width, int inStride, const uint8_t* in, int outStride, uint8_t* y,
                          uint8_t* uv);
using PlanesDecoder = void(int height, int width, int yStride, int uStride, int vStride, const uint8_t* y,
                           const uint8_t* u, const uint8_t* v, int outStride, uint8_t* out);
using PlanesEncoder = void(int height, int width, int inStride, const uint8_t* in, int yStride, int uStride,
                           int vStride, uint8_t* y, uint8_t* u, uint8_t* v);
// Not a template: the checks are compiled once and the entry points hand in what varies.
// `channels` belongs to the colour image, so it is Cout when decoding and Cin when encoding. The
// kernel type is fixed to bytes, and an entry point with another element type does not compile.
Status DecodePairs(const Mat& y, const Mat& uv, Mat* dst, int channels, PairsDecoder* kernel);
// Both planes are written, so both come as pointers and a null one is refused. The kernel takes
// one output stride for the two of them.
Status EncodePairs(const Mat& src, Mat* y, Mat* uv, int channels, PairsEncoder* kernel);
// Here each plane brings its own stride, so the steps of the three headers may differ.
Status DecodePlanes(const Mat& y, const Mat& u, const Mat& v, Mat* dst, int channels, PlanesDecoder* kernel);
// Odd sizes pass the checks, but the kernel rounds down to whole blocks: from a source of 5 by 5
// it converts 4 by 4 pixels into chroma planes of 2 by 2, and the fifth row and column of the luma
// plane keep their old content.
Status EncodePlanes(const Mat& src, Mat* y, Mat* u, Mat* v, int channels, PlanesEncoder* kernel);

// Declares a second kernel under a name that the list above already declared. In the entry point,
// the parameter type PairsDecoder* picks the form with separate planes.
#define FASTCV_PAIRS_DECODER(entry, kernel)                                                                  \
  template <class Tin, int Cin, class Tout, int Cout>                                                        \
  CVFACE_EXPORT void kernel(int height, int width, int inStride, const Tin* y, const Tin* uv, int outStride, \
                            Tout* out);                                                                      \
  template <class Tin, int Cin, class Tout, int Cout>                                                        \
  Status entry(const Mat& y, const Mat& uv, Mat* dst) {                                                      \
    return DecodePairs(y, uv, dst, Cout, kernel<Tin, Cin, Tout, Cout>);                                      \
  }
// Passes Cin, the channels of the colour image, where the decoder passes Cout.
#define FASTCV_PAIRS_ENCODER(entry, kernel)                                                                        \
  template <class Tin, int Cin, class Tout, int Cout>                                                              \
  CVFACE_EXPORT void kernel(int height, int width, int inStride, const Tin* in, int outStride, Tout* y, Tout* uv); \
  template <class Tin, int Cin, class Tout, int Cout>                                                              \
  Status entry(const Mat& src, Mat* y, Mat* uv) {                                                                  \
    return EncodePairs(src, y, uv, Cin, kernel<Tin, Cin, Tout, Cout>);                                             \
  }
// All three strides come before the three plane pointers. They are plain ints, so exchanging two
// of them still compiles.
#define FASTCV_PLANES_DECODER(entry, kernel)                                                                          \
  template <class Tin, int Cin, class Tout, int Cout>                                                                 \
  CVFACE_EXPORT void kernel(int height, int width, int yStride, int uStride, int vStride, const Tin* y, const Tin* u, \
                            const Tin* v, int outStride, Tout* out);                                                  \
  template <class Tin, int Cin, class Tout, int Cout>                                                                 \
  Status entry(const Mat& y, const Mat& u, const Mat& v, Mat* dst) {                                                  \
    return DecodePlanes(y, u, v, dst, Cout, kernel<Tin, Cin, Tout, Cout>);                                            \
  }
// The output strides stand before the pointers they belong to, after the input pointer.
#define FASTCV_PLANES_ENCODER(entry, kernel)                                                                           \
  template <class Tin, int Cin, class Tout, int Cout>                                                                  \
  CVFACE_EXPORT void kernel(int height, int width, int inStride, const Tin* in, int yStride, int uStride, int vStride, \
                            Tout* y, Tout* u, Tout* v);                                                                \
  template <class Tin, int Cin, class Tout, int Cout>                                                                  \
  Status entry(const Mat& src, Mat* y, Mat* u, Mat* v) {                                                               \
    return EncodePlanes(src, y, u, v, Cin, kernel<Tin, Cin, Tout, Cout>);                                              \
  }

// Each of these names now has two entry points, told apart by the number of headers: NV212BGRImage
// takes either one YUV image and a destination, or luma, chroma and a destination. The one-buffer
// form goes through ConvertImage and a size rule, this one through the checks declared above.
FASTCV_PAIRS_DECODER(NV212BGRImage, armNV212BGRImage)
FASTCV_PAIRS_DECODER(NV122BGRImage, armNV122BGRImage)
FASTCV_PAIRS_DECODER(NV212RGBImage, armNV212RGBImage)
FASTCV_PAIRS_DECODER(NV122RGBImage, armNV122RGBImage)
FASTCV_PAIRS_ENCODER(BGR2NV21Image, armBGR2NV21Image)
FASTCV_PAIRS_ENCODER(BGR2NV12Image, armBGR2NV12Image)
FASTCV_PAIRS_ENCODER(RGB2NV21Image, armRGB2NV21Image)
FASTCV_PAIRS_ENCODER(RGB2NV12Image, armRGB2NV12Image)
FASTCV_PLANES_DECODER(I4202BGRImage, armI4202BGRImage)
FASTCV_PLANES_DECODER(I4202RGBImage, armI4202RGBImage)
FASTCV_PLANES_ENCODER(BGR2I420Image, armBGR2I420Image)
FASTCV_PLANES_ENCODER(RGB2I420Image, armRGB2I420Image)
#undef FASTCV_PAIRS_DECODER
#undef FASTCV_PAIRS_ENCODER
#undef FASTCV_PLANES_DECODER
#undef FASTCV_PLANES_ENCODER

}  // namespace QMT::fastcv
