// The kernels behind the YUV 4:2:0 conversions. They check nothing and work on whole 2 x 2 blocks: a last odd row or
// column stays as it was.
//
// NV12 images come with their pairs in the place of U, NV21 images in that of V; encoders write both kinds of pairs to
// the place of U. What a kernel does not need can be null.
#pragma once

#include <cstddef>
#include <cstdint>

#include "image/imgcore/yuv420.h"

namespace vrk::cv::arm {

using DecodeKernel = void(int height, int width, int inYStride, const uint8_t* inY, int inUStride, const uint8_t* inU,
                          int inVStride, const uint8_t* inV, int outWidthStride, uint8_t* out);
using EncodeKernel = void(int height, int width, int inWidthStride, const uint8_t* in, int outYStride, uint8_t* outY,
                          int outUStride, uint8_t* outU, int outVStride, uint8_t* outV);

// The constants, the pixel layout and the chroma layout are bound at compile time, so every
// instance keeps the run-time signature of DecodeKernel and can be held in a plain function
// pointer. Height comes before width. Both are ints, so a caller that swaps them still compiles.
template <const imgcore::YuvDecoder& kSet, class Pixel, imgcore::Chroma kChroma>
void DecodeBlocks(int height, int width, int inYStride, const uint8_t* inY, int inUStride, const uint8_t* inU,
                  int inVStride, const uint8_t* inV, int outWidthStride, uint8_t* out) {
  using imgcore::Chroma;
  // Exactly one of the three tests below holds for the layouts named here and fills this view. A
  // further layout would compile without a branch of its own and leave the view unassigned, so it
  // needs a line here too.
  imgcore::Yuv420<const uint8_t> yuv;
  // The tests depend on kChroma, so the branches not taken are dropped when the template is
  // instantiated. Pairs is therefore never instantiated for kPlanes.
  if constexpr (kChroma == Chroma::kPlanes) yuv = imgcore::Planes(inYStride, inY, inUStride, inU, inVStride, inV);
  if constexpr (kChroma == Chroma::kPairsUv) yuv = imgcore::Pairs<kChroma>(inYStride, inY, inUStride, inU);
  // For V-first pairs the pointer and stride of V are used and those of U are not looked at. A
  // caller that passes the pairs as U would have its V argument read instead.
  if constexpr (kChroma == Chroma::kPairsVu) yuv = imgcore::Pairs<kChroma>(inYStride, inY, inVStride, inV);
  // Clearing the lowest bit rounds down to even: 5 rows of 7 pixels are handled as 4 rows of 6,
  // and a height or width of 1 becomes 0. The strides go through uncut, so the rows still start
  // where the caller laid them out.
  imgcore::DecodeImage<kSet, Pixel, kChroma>(height & ~1, width & ~1, yuv, outWidthStride, out);
}

// The counterpart of DecodeBlocks, with the packed image first and the three planes after it, in
// the parameter order of EncodeKernel.
template <const imgcore::YuvEncoder& kSet, class Pixel, imgcore::Chroma kChroma>
void EncodeBlocks(int height, int width, int inWidthStride, const uint8_t* in, int outYStride, uint8_t* outY,
                  int outUStride, uint8_t* outU, int outVStride, uint8_t* outV) {
  imgcore::Yuv420<uint8_t> yuv;
  if constexpr (kChroma == imgcore::Chroma::kPlanes) {
    yuv = imgcore::Planes(outYStride, outY, outUStride, outU, outVStride, outV);
  } else {
    // Both pair orders land here, so outV and its stride go unused even for V-first pairs. The
    // order reaches the code below only through kChroma.
    yuv = imgcore::Pairs<kChroma>(outYStride, outY, outUStride, outU);
  }
  // TopLeft is fixed here instead of being a template parameter, so changing it changes every
  // encoder in this header, in both ranges.
  imgcore::EncodeImage<kSet, Pixel, imgcore::TopLeft, kChroma>(height & ~1, width & ~1, inWidthStride, in, yuv);
}

// The declared pointer type ties DecodeBlocks to DecodeKernel: changing the parameter types of one
// without the other stops the build here.
template <class Pixel, imgcore::Chroma kChroma>
constexpr DecodeKernel* kVideoDecode = DecodeBlocks<imgcore::kVideoDecoder, Pixel, kChroma>;
template <class Pixel, imgcore::Chroma kChroma>
constexpr EncodeKernel* kVideoEncode = EncodeBlocks<imgcore::kVideoEncoder, Pixel, kChroma>;
// Differs from kVideoDecode in the set of constants alone. The pointer types are equal, so the
// compiler cannot tell when a caller picks the wrong range.
template <class Pixel, imgcore::Chroma kChroma>
constexpr DecodeKernel* kFullRangeDecode = DecodeBlocks<imgcore::kFullRangeDecoder, Pixel, kChroma>;
template <class Pixel, imgcore::Chroma kChroma>
constexpr EncodeKernel* kFullRangeEncode = EncodeBlocks<imgcore::kFullRangeEncoder, Pixel, kChroma>;

// Video range. The planes of YV12 are passed for what they hold, so its kernels are those of I420.
inline constexpr auto i4202bgrRows = kVideoDecode<imgcore::Bgr, imgcore::Chroma::kPlanes>;
inline constexpr auto i4202bgraRows = kVideoDecode<imgcore::Bgra, imgcore::Chroma::kPlanes>;
inline constexpr auto i4202rgbRows = kVideoDecode<imgcore::Rgb, imgcore::Chroma::kPlanes>;
inline constexpr auto i4202rgbaRows = kVideoDecode<imgcore::Rgba, imgcore::Chroma::kPlanes>;
// The same instance as i4202bgrRows, so both names hold one address. YV12 stores V before U: in a
// gapless 4 x 4 image Y takes bytes 0 to 15, V starts at 16 and U at 20, and the caller passes
// base + 20 as inU and base + 16 as inV.
inline constexpr auto yv122bgrRows = kVideoDecode<imgcore::Bgr, imgcore::Chroma::kPlanes>;
inline constexpr auto yv122bgraRows = kVideoDecode<imgcore::Bgra, imgcore::Chroma::kPlanes>;
inline constexpr auto yv122rgbRows = kVideoDecode<imgcore::Rgb, imgcore::Chroma::kPlanes>;
inline constexpr auto yv122rgbaRows = kVideoDecode<imgcore::Rgba, imgcore::Chroma::kPlanes>;
// The V pointer and stride are not used by these four.
inline constexpr auto nv122bgrRows = kVideoDecode<imgcore::Bgr, imgcore::Chroma::kPairsUv>;
inline constexpr auto nv122bgraRows = kVideoDecode<imgcore::Bgra, imgcore::Chroma::kPairsUv>;
inline constexpr auto nv122rgbRows = kVideoDecode<imgcore::Rgb, imgcore::Chroma::kPairsUv>;
inline constexpr auto nv122rgbaRows = kVideoDecode<imgcore::Rgba, imgcore::Chroma::kPairsUv>;
// These four take the pairs through inV and inVStride, and inU may be null.
inline constexpr auto nv212bgrRows = kVideoDecode<imgcore::Bgr, imgcore::Chroma::kPairsVu>;
inline constexpr auto nv212bgraRows = kVideoDecode<imgcore::Bgra, imgcore::Chroma::kPairsVu>;
inline constexpr auto nv212rgbRows = kVideoDecode<imgcore::Rgb, imgcore::Chroma::kPairsVu>;
inline constexpr auto nv212rgbaRows = kVideoDecode<imgcore::Rgba, imgcore::Chroma::kPairsVu>;

// All three planes are written. A 6 x 4 image fills 24 values of Y and 3 x 2 = 6 values each of U
// and V.
inline constexpr auto bgr2i420Rows = kVideoEncode<imgcore::Bgr, imgcore::Chroma::kPlanes>;
inline constexpr auto bgra2i420Rows = kVideoEncode<imgcore::Bgra, imgcore::Chroma::kPlanes>;
inline constexpr auto rgb2i420Rows = kVideoEncode<imgcore::Rgb, imgcore::Chroma::kPlanes>;
inline constexpr auto rgba2i420Rows = kVideoEncode<imgcore::Rgba, imgcore::Chroma::kPlanes>;
// outU must point to the U plane, the later one in a YV12 buffer. Passing the planes in memory
// order would swap the two chroma channels.
inline constexpr auto bgr2yv12Rows = kVideoEncode<imgcore::Bgr, imgcore::Chroma::kPlanes>;
inline constexpr auto bgra2yv12Rows = kVideoEncode<imgcore::Bgra, imgcore::Chroma::kPlanes>;
inline constexpr auto rgb2yv12Rows = kVideoEncode<imgcore::Rgb, imgcore::Chroma::kPlanes>;
inline constexpr auto rgba2yv12Rows = kVideoEncode<imgcore::Rgba, imgcore::Chroma::kPlanes>;
// A row of pairs is as long as a row of luma: 6 pixels give 3 pairs, or 6 values.
inline constexpr auto bgr2nv12Rows = kVideoEncode<imgcore::Bgr, imgcore::Chroma::kPairsUv>;
inline constexpr auto bgra2nv12Rows = kVideoEncode<imgcore::Bgra, imgcore::Chroma::kPairsUv>;
inline constexpr auto rgb2nv12Rows = kVideoEncode<imgcore::Rgb, imgcore::Chroma::kPairsUv>;
inline constexpr auto rgba2nv12Rows = kVideoEncode<imgcore::Rgba, imgcore::Chroma::kPairsUv>;
// The buffer passed as outU here has to be passed as inV to the nv21 decoders when the image is
// read back.
inline constexpr auto bgr2nv21Rows = kVideoEncode<imgcore::Bgr, imgcore::Chroma::kPairsVu>;
inline constexpr auto bgra2nv21Rows = kVideoEncode<imgcore::Bgra, imgcore::Chroma::kPairsVu>;
inline constexpr auto rgb2nv21Rows = kVideoEncode<imgcore::Rgb, imgcore::Chroma::kPairsVu>;
inline constexpr auto rgba2nv21Rows = kVideoEncode<imgcore::Rgba, imgcore::Chroma::kPairsVu>;

// Full range.
inline constexpr auto i4202bgrFullRangeRows = kFullRangeDecode<imgcore::Bgr, imgcore::Chroma::kPlanes>;
inline constexpr auto i4202bgraFullRangeRows = kFullRangeDecode<imgcore::Bgra, imgcore::Chroma::kPlanes>;
inline constexpr auto i4202rgbFullRangeRows = kFullRangeDecode<imgcore::Rgb, imgcore::Chroma::kPlanes>;
inline constexpr auto i4202rgbaFullRangeRows = kFullRangeDecode<imgcore::Rgba, imgcore::Chroma::kPlanes>;
// As in video range, these are the I420 instances under a second name, and the caller sorts out
// the plane order.
inline constexpr auto yv122bgrFullRangeRows = kFullRangeDecode<imgcore::Bgr, imgcore::Chroma::kPlanes>;
inline constexpr auto yv122bgraFullRangeRows = kFullRangeDecode<imgcore::Bgra, imgcore::Chroma::kPlanes>;
inline constexpr auto yv122rgbFullRangeRows = kFullRangeDecode<imgcore::Rgb, imgcore::Chroma::kPlanes>;
inline constexpr auto yv122rgbaFullRangeRows = kFullRangeDecode<imgcore::Rgba, imgcore::Chroma::kPlanes>;
inline constexpr auto nv122bgrFullRangeRows = kFullRangeDecode<imgcore::Bgr, imgcore::Chroma::kPairsUv>;
inline constexpr auto nv122bgraFullRangeRows = kFullRangeDecode<imgcore::Bgra, imgcore::Chroma::kPairsUv>;
inline constexpr auto nv122rgbFullRangeRows = kFullRangeDecode<imgcore::Rgb, imgcore::Chroma::kPairsUv>;
inline constexpr auto nv122rgbaFullRangeRows = kFullRangeDecode<imgcore::Rgba, imgcore::Chroma::kPairsUv>;
// The pairs are taken from inV here too; the range changes nothing about the arguments.
inline constexpr auto nv212bgrFullRangeRows = kFullRangeDecode<imgcore::Bgr, imgcore::Chroma::kPairsVu>;
inline constexpr auto nv212bgraFullRangeRows = kFullRangeDecode<imgcore::Bgra, imgcore::Chroma::kPairsVu>;
inline constexpr auto nv212rgbFullRangeRows = kFullRangeDecode<imgcore::Rgb, imgcore::Chroma::kPairsVu>;
inline constexpr auto nv212rgbaFullRangeRows = kFullRangeDecode<imgcore::Rgba, imgcore::Chroma::kPairsVu>;

inline constexpr auto bgr2i420FullRangeRows = kFullRangeEncode<imgcore::Bgr, imgcore::Chroma::kPlanes>;
inline constexpr auto bgra2i420FullRangeRows = kFullRangeEncode<imgcore::Bgra, imgcore::Chroma::kPlanes>;
inline constexpr auto rgb2i420FullRangeRows = kFullRangeEncode<imgcore::Rgb, imgcore::Chroma::kPlanes>;
inline constexpr auto rgba2i420FullRangeRows = kFullRangeEncode<imgcore::Rgba, imgcore::Chroma::kPlanes>;
inline constexpr auto bgr2yv12FullRangeRows = kFullRangeEncode<imgcore::Bgr, imgcore::Chroma::kPlanes>;
inline constexpr auto bgra2yv12FullRangeRows = kFullRangeEncode<imgcore::Bgra, imgcore::Chroma::kPlanes>;
inline constexpr auto rgb2yv12FullRangeRows = kFullRangeEncode<imgcore::Rgb, imgcore::Chroma::kPlanes>;
inline constexpr auto rgba2yv12FullRangeRows = kFullRangeEncode<imgcore::Rgba, imgcore::Chroma::kPlanes>;
inline constexpr auto bgr2nv12FullRangeRows = kFullRangeEncode<imgcore::Bgr, imgcore::Chroma::kPairsUv>;
inline constexpr auto bgra2nv12FullRangeRows = kFullRangeEncode<imgcore::Bgra, imgcore::Chroma::kPairsUv>;
inline constexpr auto rgb2nv12FullRangeRows = kFullRangeEncode<imgcore::Rgb, imgcore::Chroma::kPairsUv>;
inline constexpr auto rgba2nv12FullRangeRows = kFullRangeEncode<imgcore::Rgba, imgcore::Chroma::kPairsUv>;
// The pairs go to outU, as with the video range encoders.
inline constexpr auto bgr2nv21FullRangeRows = kFullRangeEncode<imgcore::Bgr, imgcore::Chroma::kPairsVu>;
inline constexpr auto bgra2nv21FullRangeRows = kFullRangeEncode<imgcore::Bgra, imgcore::Chroma::kPairsVu>;
inline constexpr auto rgb2nv21FullRangeRows = kFullRangeEncode<imgcore::Rgb, imgcore::Chroma::kPairsVu>;
inline constexpr auto rgba2nv21FullRangeRows = kFullRangeEncode<imgcore::Rgba, imgcore::Chroma::kPairsVu>;

// Unscaled luma and chroma without rounding, to R, G, B.
template <imgcore::Chroma kChroma>
void DecodeUnscaled(uint8_t* out, const uint8_t* inY, const uint8_t* inUV, int width, int height, int inYStride,
                    int inUVStride, int outWidthStride) {
  // The one chroma pointer is passed as both U and V, so whichever of them DecodeBlocks picks for
  // the pair order is the right one. Width and height change places here, since this signature has
  // width first.
  DecodeBlocks<imgcore::kUnscaledDecoder, imgcore::Rgb, kChroma>(height, width, inYStride, inY, inUVStride, inUV,
                                                                 inUVStride, inUV, outWidthStride, out);
}
// The output comes first in this signature, so these pointers are not DecodeKernels and cannot
// share a table with the kernels above.
inline constexpr auto nv122rgbUnscaledRows = DecodeUnscaled<imgcore::Chroma::kPairsUv>;
inline constexpr auto nv212rgbUnscaledRows = DecodeUnscaled<imgcore::Chroma::kPairsVu>;
// The chroma rows follow each other without gaps, whatever the two strides say.
inline void i4202rgbUnscaledRows(uint8_t* out, const uint8_t* inY, const uint8_t* inU, const uint8_t* inV, int width,
                                 int height, int inYStride, int, int, int outWidthStride) {
  // Chroma row n is read from n * (width / 2): with a width of 6, row 2 starts at value 6. A width
  // of 7 also gives 3, which matches the 6 columns that are decoded. Padding after chroma rows
  // would be read as samples, while the strides of Y and of the output are still followed.
  DecodeBlocks<imgcore::kUnscaledDecoder, imgcore::Rgb, imgcore::Chroma::kPlanes>(
      height, width, inYStride, inY, width / 2, inU, width / 2, inV, outWidthStride, out);
}

}  // namespace vrk::cv::arm
