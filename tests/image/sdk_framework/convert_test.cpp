/*
 * Checks conversions between image views and packed YUV buffers, and between views of different
 * channel order. Three adapters give the functions one common signature of sizes, strides and raw
 * pointers, which lets the shared checks of colour_check run them against a description of the
 * expected arithmetic. The adapters also assert that the conversion reports success. What those
 * checks are not used for is tested directly: chroma rows of an odd width, gaps between rows, and
 * input that is refused.
 */
#include "image/sdk_framework/convert.h"

#include "image/imgcore/colour_check.h"

namespace imgbase {
namespace {

using namespace colour_check;
using Bytes = std::vector<uint8_t>;

// A conversion from a view into a buffer, as a kernel over rows.
template <class View, auto kConvert>
void FromView(int height, int width, int in_stride, const uint8_t* in, int, uint8_t* out) {
  // The view takes a mutable pointer, hence the const_cast. The kernel passes height first, the
  // view wants width first. The output stride is ignored because these functions write a packed
  // buffer.
  EXPECT_TRUE(kConvert(View(const_cast<uint8_t*>(in), width, height, in_stride), out));
}
template <class View, auto kConvert>
void ToView(int height, int width, int, const uint8_t* in, int out_stride, uint8_t* out) {
  // The view needs a name: the conversions take their target by non-const reference, which a
  // temporary cannot bind to.
  View view(out, width, height, out_stride);
  EXPECT_TRUE(kConvert(in, view));
}

// The full function type, rather than auto, lets In and Out choose the conversion: bgraToRgbaImage
// is used below in both directions under one name.
template <class In, class Out, bool (*kConvert)(const In&, Out&)>
void BetweenViews(int height, int width, int in_stride, const uint8_t* in, int out_stride, uint8_t* out) {
  Out dst(out, width, height, out_stride);
  EXPECT_TRUE(kConvert(In(const_cast<uint8_t*>(in), width, height, in_stride), dst));
}

// Fixed point with 8 fraction bits: weights for B, G and R, then an offset. 32896 is 128 * 256 +
// 128, the middle of chroma plus half a step for rounding. The weights of U sum to 0, so a gray
// gives 32896 >> 8 = 128.
constexpr Encoding kEncoding = {
    8, {29, 150, 76, 128}, 8, {112, -74, -38, 32896}, {-26, -132, 157, 32896}, BlockColour::kMean};
constexpr Decoding kDecoding = {8, 256, 0, 545, -55, -97, 328, 128};

TEST(ViewConversions, EncodePackedYuv) {
  ExpectEncoding("bgrImageToI420", FromView<BgrView, bgrImageToI420>, kEncoding, Place::kPackedPlanes, "BGR");
  ExpectEncoding("bgrImageToNV12", FromView<BgrView, bgrImageToNV12>, kEncoding, Place::kPackedUv, "BGR");
  ExpectEncoding("bgrImageToNV21", FromView<BgrView, bgrImageToNV21>, kEncoding, Place::kPackedVu, "BGR");
  ExpectEncoding("bgraImageToI420", FromView<BgraView, bgraImageToI420>, kEncoding, Place::kPackedPlanes, "BGRA");
  ExpectEncoding("bgraImageToNV12", FromView<BgraView, bgraImageToNV12>, kEncoding, Place::kPackedUv, "BGRA");
  ExpectEncoding("bgraImageToNV21", FromView<BgraView, bgraImageToNV21>, kEncoding, Place::kPackedVu, "BGRA");
}

TEST(ViewConversions, DecodePackedYuv) {
  ExpectDecoding("i420ToBgrImage", ToView<BgrView, i420ToBgrImage>, kDecoding, Place::kPackedPlanes, "BGR");
  ExpectDecoding("nv12ToBgrImage", ToView<BgrView, nv12ToBgrImage>, kDecoding, Place::kPackedUv, "BGR");
  ExpectDecoding("nv21ToBgrImage", ToView<BgrView, nv21ToBgrImage>, kDecoding, Place::kPackedVu, "BGR");
  ExpectDecoding("i420ToBgraImage", ToView<BgraView, i420ToBgraImage>, kDecoding, Place::kPackedPlanes, "BGRA");
  ExpectDecoding("nv12ToBgraImage", ToView<BgraView, nv12ToBgraImage>, kDecoding, Place::kPackedUv, "BGRA");
  ExpectDecoding("nv21ToBgraImage", ToView<BgraView, nv21ToBgraImage>, kDecoding, Place::kPackedVu, "BGRA");
  ExpectDecoding("nv12ToRgbaImage", ToView<RgbaView, nv12ToRgbaImage>, kDecoding, Place::kPackedUv, "RGBA");
  ExpectDecoding("nv21ToRgbaImage", ToView<RgbaView, nv21ToRgbaImage>, kDecoding, Place::kPackedVu, "RGBA");
}

TEST(ViewConversions, DecodeRowsOneWidthApart) {
  // A chroma row takes two pairs, 4 bytes, but the next one starts only 3 bytes later. The rows
  // are bytes 9 to 12 and 12 to 15, sharing byte 12, so 9 + 3 + 4 = 16 bytes suffice.
  Bytes yuv(9 + 7, 100), pixels(9 * 4);  // 3 x 3, and two rows of chroma
  std::fill(yuv.begin() + 9, yuv.end(), 128);
  yuv[13] = 228;  // the first U of the second chroma row
  RgbaView image(pixels.data(), 3, 3);
  nv21ToRgbaImageDirect(yuv.data(), image);
  for (int i = 0; i < 9; ++i) {
    // The changed U belongs to the first two pixels of the last row, 6 and 7. It is 100 above the
    // middle: green is (256 * 100 - 55 * 100 + 128) >> 8 = 79, and blue passes 255 and is limited.
    const Bytes expected = i == 6 || i == 7 ? Bytes{100, 79, 255, 255} : Bytes{100, 100, 100, 255};
    EXPECT_EQ(Bytes(&pixels[4 * i], &pixels[4 * i] + 4), expected) << i;
  }
}

TEST(ViewConversions, ReorderViews) {
  ExpectConversion<uint8_t>("bgraToRgbaImage", BetweenViews<BgraView, RgbaView, bgraToRgbaImage>, "BGRA", "RGBA");
  ExpectConversion<uint8_t>("and back", BetweenViews<RgbaView, BgraView, bgraToRgbaImage>, "RGBA", "BGRA");
  ExpectConversion<uint8_t>("bgraToBgrImage", BetweenViews<BgraView, BgrView, bgraToBgrImage>, "BGRA", "BGR");
  ExpectConversion<uint8_t>("bgrToBgraImage", BetweenViews<BgrView, BgraView, bgrToBgraImage>, "BGR", "BGRA");
  ExpectConversion<uint8_t>("grayToBgrImage", BetweenViews<GrayView, BgrView, grayToBgrImage>, "Y", "BGR");
  ExpectConversion<uint8_t>("grayToBgraImage", BetweenViews<GrayView, BgraView, grayToBgraImage>, "Y", "BGRA");
  Bytes packed = {1, 2, 3, 4}, padded(5);
  // Rows of 2 pixels lie 3 bytes apart, so byte 2 is a gap that has to stay 0, and the last row
  // ends at 3 + 2 = 5.
  GrayView gray(padded.data(), 2, 2, 3);
  grayBufferToImage(packed.data(), gray);
  EXPECT_EQ(padded, (Bytes{1, 2, 0, 3, 4}));
}

TEST(ViewConversions, RefuseWhatIsMissing) {
  uint8_t pixels[64] = {};
  BgrView image(pixels, 2, 2), empty(pixels, 0, 2), none(nullptr, 2, 2), low(pixels, 2, 1), narrow(pixels, 1, 2);
  BgraView wide(pixels, 2, 2);
  EXPECT_FALSE(bgrImageToNV12(image, nullptr));
  EXPECT_FALSE(bgrImageToNV12(none, pixels));
  EXPECT_FALSE(bgrImageToI420(empty, pixels));
  EXPECT_FALSE(nv12ToBgrImage(nullptr, image));
  EXPECT_FALSE(nv12ToBgrImage(pixels, none));
  EXPECT_FALSE(grayToBgrImage(GrayView(pixels, 2, 1), image));
  // An empty source counts as success even though the target has another size. With pixels on both
  // sides, the two calls below throw on a mismatch, while grayToBgrImage returns false.
  EXPECT_TRUE(bgraToBgrImage(BgraView(pixels, 2, 0), image));
  EXPECT_THROW(bgraToBgrImage(wide, low), base::ImageError);
  EXPECT_THROW(bgraToBgrImage(wide, narrow), base::ImageError);
}

}  // namespace
}  // namespace imgbase
