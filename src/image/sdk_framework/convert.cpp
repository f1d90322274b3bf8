/*
 * Binds the pixel kernels of imgcore to image views and packed YUV buffers. The public functions
 * just choose pixel types and a chroma order; ConvertView, ConvertGray, Encode and Decode check
 * the arguments and hand over sizes, strides and byte pointers. Packed works out where the chroma
 * of a buffer lies, for both directions. The size always comes from a view, as a buffer carries
 * none, so the caller has to make sure that the buffer fits it.
 */
#include "image/sdk_framework/convert.h"

#include "image/imgcore/yuv420.h"

namespace imgbase {
namespace {

using imgcore::Bgr;
using imgcore::Bgra;
using imgcore::Chroma;
using imgcore::Gray;
using imgcore::Rgba;

template <class T>
uint8_t* Bytes(const CImageRef<T>& view) {
  // Strides are counted in bytes, so the kernels get byte pointers whatever the pixel type is.
  return reinterpret_cast<uint8_t*>(view.data);
}

template <class In, class Out, class S, class D>
bool ConvertView(const CImageRef<S>& src, CImageRef<D>& dst) {
  // Comes before the size checks, so a source without rows succeeds with any destination.
  if (src.Height() < 1) return true;
  base::Check(src.Height() <= dst.Height(), "r < height && r>=0");
  base::Check(src.Width() <= dst.Width(), "srcImg.Width()<=Width()");
  // The source gives the size; in a larger destination the pixels to the right and below keep
  // their values.
  imgcore::ConvertRows<In, Out>(src.Height(), src.Width(), src._stride, Bytes(src), dst._stride, Bytes(dst));
  return true;
}

template <class Out, class D>
bool ConvertGray(const GrayView& src, CImageRef<D>& dst) {
  // Equal sizes are required here, so the checks in ConvertView, which throw, cannot fail
  // afterwards.
  if (src.IsNull() || dst.IsNull() || src.Width() != dst.Width() || src.Height() != dst.Height()) return false;
  return ConvertView<Gray, Out>(src, dst);
}

template <Chroma kChroma, class Byte>
imgcore::Yuv420<Byte> Packed(int height, int width, Byte* data) {
  // Odd sizes round up, and widening first keeps the additions and products from overflowing an
  // int. For 5 x 3 pixels there are 15 bytes of luma and 2 rows of 3 chroma columns: the planes
  // start at 15 and 21, while pairs have rows of 6 bytes from 15. Both layouts end at 27.
  const ptrdiff_t rows = (ptrdiff_t{height} + 1) / 2, columns = (ptrdiff_t{width} + 1) / 2;
  Byte* chroma = data + ptrdiff_t{height} * width;
  if constexpr (kChroma == Chroma::kPlanes) {
    return imgcore::Planes<Byte>(width, data, columns, chroma, columns, chroma + rows * columns);
  } else {
    return imgcore::Pairs<kChroma, Byte>(width, data, 2 * columns, chroma);
  }
}

template <class Pixel, Chroma kChroma, class S>
bool Encode(const CImageRef<S>& src, uint8_t* dst) {
  // Has to come before Packed, which computes addresses from the buffer and the size.
  if (src.IsNull() || !dst || src.Width() < 1 || src.Height() < 1) return false;
  imgcore::EncodeImage<imgcore::kViewEncoder, Pixel, imgcore::Mean, kChroma>(
      src.Height(), src.Width(), src._stride, Bytes(src), Packed<kChroma>(src.Height(), src.Width(), dst));
  return true;
}

template <class Pixel, Chroma kChroma, class D>
bool Decode(const uint8_t* src, CImageRef<D>& dst) {
  if (dst.IsNull() || !src || dst.Width() < 1 || dst.Height() < 1) return false;
  // The buffer is laid out by the size of dst: a view of another size would look for the chroma in
  // the wrong place.
  imgcore::DecodeImage<imgcore::kViewDecoder, Pixel, kChroma>(
      dst.Height(), dst.Width(), Packed<kChroma>(dst.Height(), dst.Width(), src), dst._stride, Bytes(dst));
  return true;
}

}  // namespace

bool bgraToRgbaImage(const BgraView& src, RgbaView& dst) { return ConvertView<Bgra, Rgba>(src, dst); }
// The same name serves the opposite direction; the argument types select the overload.
bool bgraToRgbaImage(const RgbaView& src, BgraView& dst) { return ConvertView<Rgba, Bgra>(src, dst); }
bool bgrToBgraImage(const BgrView& src, BgraView& dst) { return ConvertView<Bgr, Bgra>(src, dst); }
bool bgraToBgrImage(const BgraView& src, BgrView& dst) { return ConvertView<Bgra, Bgr>(src, dst); }
bool grayToBgrImage(const GrayView& src, BgrView& dst) { return ConvertGray<Bgr>(src, dst); }
bool grayToBgraImage(const GrayView& src, BgraView& dst) { return ConvertGray<Bgra>(src, dst); }
void grayBufferToImage(const uint8_t* src, GrayView& dst) {
  // The rows of the buffer follow each other without padding, so src has to hold Width() *
  // Height() bytes.
  imgcore::ConvertRows<Gray, Gray>(dst.Height(), dst.Width(), dst.Width(), src, dst._stride, Bytes(dst));
}

bool bgrImageToI420(const BgrView& src, uint8_t* dst) { return Encode<Bgr, Chroma::kPlanes>(src, dst); }
bool bgrImageToNV12(const BgrView& src, uint8_t* dst) { return Encode<Bgr, Chroma::kPairsUv>(src, dst); }
bool bgrImageToNV21(const BgrView& src, uint8_t* dst) { return Encode<Bgr, Chroma::kPairsVu>(src, dst); }
bool bgraImageToI420(const BgraView& src, uint8_t* dst) { return Encode<Bgra, Chroma::kPlanes>(src, dst); }
bool bgraImageToNV12(const BgraView& src, uint8_t* dst) { return Encode<Bgra, Chroma::kPairsUv>(src, dst); }
bool bgraImageToNV21(const BgraView& src, uint8_t* dst) { return Encode<Bgra, Chroma::kPairsVu>(src, dst); }

bool i420ToBgrImage(const uint8_t* src, BgrView& dst) { return Decode<Bgr, Chroma::kPlanes>(src, dst); }
bool nv12ToBgrImage(const uint8_t* src, BgrView& dst) { return Decode<Bgr, Chroma::kPairsUv>(src, dst); }
bool nv21ToBgrImage(const uint8_t* src, BgrView& dst) { return Decode<Bgr, Chroma::kPairsVu>(src, dst); }
bool i420ToBgraImage(const uint8_t* src, BgraView& dst) { return Decode<Bgra, Chroma::kPlanes>(src, dst); }
bool nv12ToBgraImage(const uint8_t* src, BgraView& dst) { return Decode<Bgra, Chroma::kPairsUv>(src, dst); }
bool nv21ToBgraImage(const uint8_t* src, BgraView& dst) { return Decode<Bgra, Chroma::kPairsVu>(src, dst); }
bool nv12ToRgbaImage(const uint8_t* src, RgbaView& dst) { return Decode<Rgba, Chroma::kPairsUv>(src, dst); }
bool nv21ToRgbaImage(const uint8_t* src, RgbaView& dst) { return Decode<Rgba, Chroma::kPairsVu>(src, dst); }

void nv21ToRgbaImageDirect(const uint8_t* src, RgbaView& dst) {
  const ptrdiff_t width = dst.Width();
  // Differs from nv21ToRgbaImage in the chroma stride when the width is odd: for 5 columns the
  // rows are 5 bytes apart, where Packed has 6. With even widths both read the same bytes.
  imgcore::DecodeImage<imgcore::kViewDecoder, Rgba, Chroma::kPairsVu>(
      dst.Height(), dst.Width(), imgcore::Pairs<Chroma::kPairsVu>(width, src, width, src + dst.Height() * width),
      dst._stride, Bytes(dst));
}

}  // namespace imgbase
