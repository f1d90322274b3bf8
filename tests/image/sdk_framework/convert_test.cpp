#include "image/sdk_framework/convert.h"

#include "image/imgcore/colour_check.h"

namespace imgbase {
namespace {

using namespace colour_check;

// A conversion from a view into a buffer, as a kernel over rows.
template <class View, auto kConvert>
void FromView(int height, int width, int in_stride, const uint8_t* in, int, uint8_t* out) {
  EXPECT_TRUE(kConvert(View(const_cast<uint8_t*>(in), width, height, in_stride), out));
}
template <class View, auto kConvert>
void ToView(int height, int width, int, const uint8_t* in, int out_stride, uint8_t* out) {
  View view(out, width, height, out_stride);
  EXPECT_TRUE(kConvert(in, view));
}

constexpr Encoding kEncoding = {8, {29, 150, 76, 128}, 8, {112, -74, -38, 32896}, {-26, -132, 157, 32896}, true};
constexpr Decoding kDecoding = {8, 256, 0, 545, -55, -97, 328, 128};

TEST(ViewConversions, EncodePackedYuv) {
  ExpectEncoding("bgrImageToI420", FromView<BgrView, bgrImageToI420>, kEncoding, Place::kPackedPlanes, "BGR");
  ExpectEncoding("bgrImageToNV12", FromView<BgrView, bgrImageToNV12>, kEncoding, Place::kPackedUv, "BGR");
  ExpectEncoding("bgrImageToNV21", FromView<BgrView, bgrImageToNV21>, kEncoding, Place::kPackedVu, "BGR");
  ExpectEncoding("bgraImageToNV12", FromView<BgraView, bgraImageToNV12>, kEncoding, Place::kPackedUv, "BGRA");
  ExpectEncoding("bgraImageToNV21", FromView<BgraView, bgraImageToNV21>, kEncoding, Place::kPackedVu, "BGRA");
}

TEST(ViewConversions, DecodePackedYuv) {
  ExpectDecoding("i420ToBgrImage", ToView<BgrView, i420ToBgrImage>, kDecoding, Place::kPackedPlanes, "BGR");
  ExpectDecoding("nv12ToBgrImage", ToView<BgrView, nv12ToBgrImage>, kDecoding, Place::kPackedUv, "BGR");
  ExpectDecoding("nv21ToBgrImage", ToView<BgrView, nv21ToBgrImage>, kDecoding, Place::kPackedVu, "BGR");
  ExpectDecoding("nv12ToBgraImage", ToView<BgraView, nv12ToBgraImage>, kDecoding, Place::kPackedUv, "BGRA");
  ExpectDecoding("nv21ToBgraImage", ToView<BgraView, nv21ToBgraImage>, kDecoding, Place::kPackedVu, "BGRA");
  ExpectDecoding("nv12ToRgbaImage", ToView<RgbaView, nv12ToRgbaImage>, kDecoding, Place::kPackedUv, "RGBA");
  ExpectDecoding("nv21ToRgbaImage", ToView<RgbaView, nv21ToRgbaImage>, kDecoding, Place::kPackedVu, "RGBA");
}

TEST(ViewConversions, ReorderViews) {
  uint8_t bgra[] = {1, 2, 3, 4, 5, 6, 7, 8}, gray[] = {9, 10}, out[8] = {};
  const BgraView colour(bgra, 2, 1);
  RgbaView rgba(out, 2, 1);
  BgraView back(bgra, 2, 1);
  BgrView bgr(out, 2, 1);
  EXPECT_TRUE(bgraToRgbaImage(colour, rgba));
  EXPECT_EQ(std::vector<uint8_t>(out, out + 8), (std::vector<uint8_t>{3, 2, 1, 4, 7, 6, 5, 8}));
  EXPECT_TRUE(bgraToBgrImage(colour, bgr));
  EXPECT_EQ(std::vector<uint8_t>(out, out + 6), (std::vector<uint8_t>{1, 2, 3, 5, 6, 7}));
  EXPECT_TRUE(bgrToBgraImage(bgr, back));
  EXPECT_EQ(std::vector<uint8_t>(bgra, bgra + 8), (std::vector<uint8_t>{1, 2, 3, 255, 5, 6, 7, 255}));
  EXPECT_TRUE(grayToBgraImage(GrayView(gray, 2, 1), back));
  EXPECT_EQ(std::vector<uint8_t>(bgra, bgra + 8), (std::vector<uint8_t>{9, 9, 9, 255, 10, 10, 10, 255}));
}

TEST(ViewConversions, RefuseWhatIsMissing) {
  uint8_t pixels[64] = {};
  BgrView image(pixels, 2, 2), empty(pixels, 0, 2), none(nullptr, 2, 2), low(pixels, 2, 1);
  BgraView wide(pixels, 2, 2);
  EXPECT_FALSE(bgrImageToNV12(image, nullptr));
  EXPECT_FALSE(bgrImageToNV12(none, pixels));
  EXPECT_FALSE(bgrImageToI420(empty, pixels));
  EXPECT_FALSE(nv12ToBgrImage(nullptr, image));
  EXPECT_FALSE(nv12ToBgrImage(pixels, none));
  EXPECT_FALSE(grayToBgrImage(GrayView(pixels, 2, 1), image));
  EXPECT_TRUE(bgraToBgrImage(BgraView(pixels, 2, 0), image));
  EXPECT_THROW(bgraToBgrImage(wide, low), base::ImageError);
}

}  // namespace
}  // namespace imgbase
