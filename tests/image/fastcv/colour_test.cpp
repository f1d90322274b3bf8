/*
 * Runs the channel, gray and YUV conversions from tables whose rows pair a kernel with the memory
 * layout of its input and output. The arm functions are called directly with sizes, strides and
 * pointers, while Entry, FromYuv, ToYuv and Apart bring the functions that take Mat headers to the
 * same signature. For YUV, local ExpectDecoding and ExpectEncoding add the coefficients that suit
 * the chroma layout and pass the row on to the shared checks of colour_check. Tests with
 * written-out bytes cover what the tables leave open, such as padding, working in place and the
 * packing of chroma rows.
 */
#include "image/fastcv/entry.h"

namespace QMT::fastcv {
namespace {

using namespace colour_check;
using u8 = unsigned char;

// from and to spell the channels in memory order, with Y for gray, so the expected result follows
// from these strings; name only labels failures.
template <class T>
struct Row {
  const char* name;
  Kernel<T> run;
  const char *from, *to;
};

// A template, so that bytes and floats go through the same rows. The channel counts settle the
// direction, not the function's name: ABGR2GRAYImage with 1 in and 4 out spreads gray to ABGR, and
// BGR2ABGRImage with 4 in and 3 out goes back from ABGR to BGR.
template <class T>
const Row<T> kReorderings[] = {
    {"BGR2BGRA", Entry<T, BGR2BGRAImage<T, 3, T, 4>>, "BGR", "BGRA"},
    {"BGRA2BGR", Entry<T, BGRA2BGRImage<T, 4, T, 3>>, "BGRA", "BGR"},
    {"BGR2RGB 3 to 3", Entry<T, BGR2RGBImage<T, 3, T, 3>>, "BGR", "RGB"},
    {"BGR2RGB 3 to 4", Entry<T, BGR2RGBImage<T, 3, T, 4>>, "BGR", "RGBA"},
    {"BGR2RGB 4 to 3", Entry<T, BGR2RGBImage<T, 4, T, 3>>, "BGRA", "RGB"},
    {"BGR2RGB 4 to 4", Entry<T, BGR2RGBImage<T, 4, T, 4>>, "BGRA", "RGBA"},
    {"BGR2ABGR 3 to 4", Entry<T, BGR2ABGRImage<T, 3, T, 4>>, "BGR", "ABGR"},
    {"BGR2ABGR 4 to 3", Entry<T, BGR2ABGRImage<T, 4, T, 3>>, "ABGR", "BGR"},
    {"GRAY2BGR", Entry<T, GRAY2BGRImage<T, 1, T, 3>>, "Y", "BGR"},
    {"GRAY2BGRA", Entry<T, GRAY2BGRImage<T, 1, T, 4>>, "Y", "BGRA"},
    {"GRAY2RGB", armGRAY2RGBImage<T, 1, T, 3>, "Y", "RGB"},
    {"GRAY2RGBA", armGRAY2RGBImage<T, 1, T, 4>, "Y", "RGBA"},
    {"GRAY2ABGR", Entry<T, ABGR2GRAYImage<T, 1, T, 4>>, "Y", "ABGR"},
    {"BGR2GRAY", Entry<T, BGR2GRAYImage<T, 3, T, 1>>, "BGR", "Y"},
    {"BGRA2GRAY", Entry<T, BGR2GRAYImage<T, 4, T, 1>>, "BGRA", "Y"},
    {"RGB2GRAY", Entry<T, RGB2GRAYImage<T, 3, T, 1>>, "RGB", "Y"},
    {"RGBA2GRAY", Entry<T, RGB2GRAYImage<T, 4, T, 1>>, "RGBA", "Y"},
    {"ABGR2GRAY", Entry<T, ABGR2GRAYImage<T, 4, T, 1>>, "ABGR", "Y"},
};

TEST(FastColour, ReordersChannelsAndWeighsGray) {
  for (const auto& row : kReorderings<u8>) ExpectConversion(row.name, row.run, row.from, row.to);
  for (const auto& row : kReorderings<float>) ExpectConversion(row.name, row.run, row.from, row.to);
  ExpectConversion("YUV2GRAY", armYUV2GRAYImage<u8, 1, u8, 1>, "Y", "Y");
}

TEST(FastColour, LastBitOfFloatGrayDependsOnTheColumn) {
  std::vector<float> in, out(9);
  // Gray is 0.587 * 17 + 0.299 * 221 = 76.058 for all nine pixels. Column 0 falls in a group of
  // eight and column 8 is left over, and their results lie one float step apart, so a comparison
  // of float gray across columns needs a tolerance.
  for (int x = 0; x < 9; ++x) in.insert(in.end(), {0, 17, 221});
  armBGR2GRAYImage<float, 3, float, 1>(1, 9, 27, in.data(), 9, out.data());
  EXPECT_EQ(out[0], 76.057999f);
  EXPECT_EQ(out[8], 76.058006f);
}

TEST(FastColour, ConvertsInPlace) {
  std::vector<u8> image(3 * 21), expected;
  for (size_t i = 0; i < image.size(); ++i) image[i] = static_cast<u8>(i);
  // Swaps the outer bytes of each pixel: 3, 4, 5 becomes 5, 4, 3, as i + 2 - 2 * (i % 3) adds 2 to
  // the first, keeps the second and takes 2 from the third.
  for (size_t i = 0; i < image.size(); ++i) expected.push_back(static_cast<u8>(i + 2 - 2 * (i % 3)));
  // Source and destination are the same memory, so the kernel must have read a pixel before it
  // writes there. 21 columns leave a rest after groups of 8 or 16.
  armBGR2RGBImage<u8, 3, u8, 3>(1, 21, 63, image.data(), 63, image.data());
  EXPECT_EQ(image, expected);
}

TEST(FastColour, ReadsBigEndianRgb565) {
  // The first byte holds the high bits: {0xF8, 0} is 0xF800 with red at 31, and {7, 224} is 0x07E0
  // with green at 63. The fields move up and their low bits stay zero, so 31 becomes 248, 63
  // becomes 252, and white stops short of 255.
  struct {
    u8 in[2], bgr[3], gray;
  } const cases[] = {{{255, 255}, {248, 252, 248}, 250},
                     {{0xF8, 0}, {0, 0, 248}, 75},
                     {{7, 224}, {0, 252, 0}, 148},
                     {{0, 31}, {248, 0, 0}, 28}};
  for (const auto& [in, bgr, gray] : cases) {
    // One pixel alone, exactly eight, and a width with three left over after sixteen.
    for (int width : {1, 8, 19}) {
      std::vector<u8> row, colour(3 * width), grays(width);
      for (int x = 0; x < width; ++x) row.insert(row.end(), in, in + 2);
      Entry<u8, RGB5652BGRImage<u8, 2, u8, 3>>(1, width, 2 * width, row.data(), 3 * width, colour.data());
      Entry<u8, RGB5652GRAYImage<u8, 2, u8, 1>>(1, width, 2 * width, row.data(), width, grays.data());
      for (int x = 0; x < width; ++x) {
        EXPECT_TRUE(std::equal(bgr, bgr + 3, &colour[3 * x]));
        EXPECT_EQ(grays[x], gray);
      }
    }
  }
}

// The pairs constants serve the NV21 and NV12 layouts and the planes constants I420. The two sets
// round and scale differently, so a kernel checked against the wrong set would fail.
constexpr Decoding kPairsDecoding = {6, 64, 0, 110, -24, -44, 86, 32};
// The first three weights follow blue, green and red, and the fourth is added before the shift:
// luma of pure red is (38 * 255 + 64) >> 7 = 76, the first byte that the odd-sized NV21 test
// expects.
constexpr Encoding kPairsEncoding = {7, {16, 74, 38, 64}, 7, {65, -43, -22, 16448}, {-12, -55, 67, 16448}};
constexpr Decoding kPlanesDecoding = {20, 1220542, 16, 2116026, -409993, -852492, 1673527, 524288};
// Here the shift is 20. Pure red gives U = (134742016 - 155188 * 255) >> 20 = 90 and V =
// (134742016 + 460324 * 255) >> 20 = 240, the values in PacksTwoChromaRowsOfI420IntoOne.
constexpr Encoding kPlanesEncoding = {20,
                                      {102760, 528482, 269484, 17301504},
                                      20,
                                      {460324, -305135, -155188, 134742016},
                                      {-74448, -385875, 460324, 134742016}};

// place tells where the chroma lies and through HasPlanes which coefficients apply; pixel spells
// the channel order of the colour image, whichever side of the conversion it is on.
struct YuvRow {
  const char* name;
  Kernel<u8> run;
  Place place;
  const char* pixel;
};

// True for the two layouts with U and V in separate planes. A new planar Place has to be added
// here, or its rows would be checked with the coefficients for pairs.
bool HasPlanes(Place place) { return place == Place::kTwoToARow || place == Place::kPackedPlanes; }
void ExpectDecoding(const YuvRow& row, const Sweep& sweep) {
  // The qualified name picks the shared check; this function of the same name only fills in the
  // coefficients.
  colour_check::ExpectDecoding(row.name, row.run, HasPlanes(row.place) ? kPlanesDecoding : kPairsDecoding, row.place,
                               row.pixel, sweep);
}
void ExpectEncoding(const YuvRow& row, const Sweep& sweep) {
  colour_check::ExpectEncoding(row.name, row.run, HasPlanes(row.place) ? kPlanesEncoding : kPairsEncoding, row.place,
                               row.pixel, sweep);
}

TEST(FastColour, DecodesYuv) {
  const YuvRow kRows[] = {
      {"NV212BGR", armNV212BGRImage<u8, 1, u8, 3>, Place::kPairsVu, "BGR"},
      {"NV212BGRA", armNV212BGRImage<u8, 1, u8, 4>, Place::kPairsVu, "BGRA"},
      {"NV212RGB", armNV212RGBImage<u8, 1, u8, 3>, Place::kPairsVu, "RGB"},
      {"NV212RGBA", armNV212RGBImage<u8, 1, u8, 4>, Place::kPairsVu, "RGBA"},
      {"NV122BGR", armNV122BGRImage<u8, 1, u8, 3>, Place::kPairsUv, "BGR"},
      {"NV122BGRA", armNV122BGRImage<u8, 1, u8, 4>, Place::kPairsUv, "BGRA"},
      {"NV122RGB", armNV122RGBImage<u8, 1, u8, 3>, Place::kPairsUv, "RGB"},
      {"NV122RGBA", armNV122RGBImage<u8, 1, u8, 4>, Place::kPairsUv, "RGBA"},
      {"I4202BGR", armI4202BGRImage<u8, 1, u8, 3>, Place::kTwoToARow, "BGR"},
      {"I4202BGRA", armI4202BGRImage<u8, 1, u8, 4>, Place::kTwoToARow, "BGRA"},
      {"I4202RGB", armI4202RGBImage<u8, 1, u8, 3>, Place::kTwoToARow, "RGB"},
      {"I4202RGBA", armI4202RGBImage<u8, 1, u8, 4>, Place::kTwoToARow, "RGBA"},
  };
  // I420 rows skip odd sizes, which its entry points refuse with kInvalidArgument; NV21 and NV12
  // round the chroma up instead, so 5 columns have 3 pairs.
  for (const YuvRow& row : kRows) ExpectDecoding(row, {.odd_sizes = !HasPlanes(row.place)});
}

TEST(FastColour, EncodesYuv) {
  const YuvRow kRows[] = {
      {"BGR2NV21", armBGR2NV21Image<u8, 3, u8, 1>, Place::kPairsVu, "BGR"},
      {"BGRA2NV21", armBGR2NV21Image<u8, 4, u8, 1>, Place::kPairsVu, "BGRA"},
      {"RGB2NV21", armRGB2NV21Image<u8, 3, u8, 1>, Place::kPairsVu, "RGB"},
      {"RGBA2NV21", armRGB2NV21Image<u8, 4, u8, 1>, Place::kPairsVu, "RGBA"},
      {"BGR2NV12", armBGR2NV12Image<u8, 3, u8, 1>, Place::kPairsUv, "BGR"},
      {"BGRA2NV12", armBGR2NV12Image<u8, 4, u8, 1>, Place::kPairsUv, "BGRA"},
      {"RGB2NV12", armRGB2NV12Image<u8, 3, u8, 1>, Place::kPairsUv, "RGB"},
      {"RGBA2NV12", armRGB2NV12Image<u8, 4, u8, 1>, Place::kPairsUv, "RGBA"},
      {"BGR2I420", armBGR2I420Image<u8, 3, u8, 1>, Place::kTwoToARow, "BGR"},
      {"BGRA2I420", armBGR2I420Image<u8, 4, u8, 1>, Place::kTwoToARow, "BGRA"},
      {"RGB2I420", armRGB2I420Image<u8, 3, u8, 1>, Place::kTwoToARow, "RGB"},
      {"RGBA2I420", armRGB2I420Image<u8, 4, u8, 1>, Place::kTwoToARow, "RGBA"},
  };
  // As for decoding, odd sizes are left to the layouts with pairs.
  for (const YuvRow& row : kRows) ExpectEncoding(row, {.odd_sizes = !HasPlanes(row.place)});
}

// Black, with red at the top left, blue at the top right, green at the bottom left and white at the bottom right.
TEST(FastColour, EncodesNv21OfOddSizeIntoPaddedRows) {
  u8 image[27] = {0, 0, 255, 0, 0, 0, 255, 0, 0};
  image[19] = image[24] = image[25] = image[26] = 255;
  std::vector<u8> out(20, 7);
  // Three luma rows of 4 bytes are followed by two chroma rows of two V, U pairs, 20 bytes in all.
  // The 7 that closes each luma row is padding and must survive, while the chroma rows use all 4
  // bytes. Each 2 x 2 block takes its chroma from its top left pixel alone: red gives V = (67 *
  // 255 + 16448) >> 7 = 261, cut to 255, and U = 84, though its neighbours are black.
  armBGR2NV21Image<u8, 3, u8, 1>(3, 3, 9, image, 4, out.data());
  EXPECT_EQ(out, (std::vector<u8>{76, 0, 32, 7, 0, 0, 0, 7, 147, 0, 255, 7, 255, 84, 104, 255, 18, 42, 128, 128}));
}

// One buffer with a stride of 8 for a width of 4: black, but for red at (0, 0) and (2, 2). Two chroma rows share a
// stride row, and V begins in the middle of one.
TEST(FastColour, PacksTwoChromaRowsOfI420IntoOne) {
  std::vector<u8> image(6 * 12), out(72, 7);
  // Byte 2 is the red of pixel (0, 0). The other index skips two rows of 12 bytes and two pixels
  // of 3, which gives the red of (2, 2), the top left pixel of chroma block (1, 1).
  image[2] = image[2 * 12 + 2 * 3 + 2] = 255;
  armBGR2I420Image<u8, 3, u8, 1>(6, 4, 12, image.data(), 8, out.data());
  // Luma fills 6 * 8 = 48 bytes. After it, U takes the rows {90, 128}, {128, 90} and {128, 128},
  // and V starts right behind the third, at byte 58, with {240, 128}. The four bytes of padding in
  // each stride row stay 7.
  EXPECT_EQ(std::vector<u8>(out.begin() + 48, out.end()), (std::vector<u8>{90,  128, 128, 90,  7, 7, 7, 7,  //
                                                                           128, 128, 240, 128, 7, 7, 7, 7,  //
                                                                           128, 240, 128, 128, 7, 7, 7, 7}));
}

TEST(FastColour, EntryPointsServeOneHeaderAndPlanes) {
  // Every conversion appears twice: once with luma and chroma under one header, once with a header
  // for each plane. The place changes with it, from kPairsVu to kPackedVu for example, since the
  // chroma then has memory of its own.
  const YuvRow kDecoders[] = {
      {"NV212BGR", FromYuv<NV212BGRImage<u8, 1, u8, 3>>, Place::kPairsVu, "BGR"},
      {"NV212BGR, planes", Apart<NV212BGRImage<u8, 1, u8, 3>>, Place::kPackedVu, "BGR"},
      {"NV212BGRA", FromYuv<NV212BGRImage<u8, 1, u8, 4>>, Place::kPairsVu, "BGRA"},
      {"NV212BGRA, planes", Apart<NV212BGRImage<u8, 1, u8, 4>>, Place::kPackedVu, "BGRA"},
      {"NV212RGB", FromYuv<NV212RGBImage<u8, 1, u8, 3>>, Place::kPairsVu, "RGB"},
      {"NV212RGB, planes", Apart<NV212RGBImage<u8, 1, u8, 3>>, Place::kPackedVu, "RGB"},
      {"NV212RGBA", FromYuv<NV212RGBImage<u8, 1, u8, 4>>, Place::kPairsVu, "RGBA"},
      {"NV212RGBA, planes", Apart<NV212RGBImage<u8, 1, u8, 4>>, Place::kPackedVu, "RGBA"},
      {"NV122BGR", FromYuv<NV122BGRImage<u8, 1, u8, 3>>, Place::kPairsUv, "BGR"},
      {"NV122BGR, planes", Apart<NV122BGRImage<u8, 1, u8, 3>>, Place::kPackedUv, "BGR"},
      {"NV122BGRA", FromYuv<NV122BGRImage<u8, 1, u8, 4>>, Place::kPairsUv, "BGRA"},
      {"NV122BGRA, planes", Apart<NV122BGRImage<u8, 1, u8, 4>>, Place::kPackedUv, "BGRA"},
      {"NV122RGB", FromYuv<NV122RGBImage<u8, 1, u8, 3>>, Place::kPairsUv, "RGB"},
      {"NV122RGB, planes", Apart<NV122RGBImage<u8, 1, u8, 3>>, Place::kPackedUv, "RGB"},
      {"NV122RGBA", FromYuv<NV122RGBImage<u8, 1, u8, 4>>, Place::kPairsUv, "RGBA"},
      {"NV122RGBA, planes", Apart<NV122RGBImage<u8, 1, u8, 4>>, Place::kPackedUv, "RGBA"},
      {"I4202BGR", FromYuv<I4202BGRImage<u8, 1, u8, 3>>, Place::kTwoToARow, "BGR"},
      {"I4202BGR, planes", Apart<I4202BGRImage<u8, 1, u8, 3>>, Place::kPackedPlanes, "BGR"},
      {"I4202BGRA", FromYuv<I4202BGRImage<u8, 1, u8, 4>>, Place::kTwoToARow, "BGRA"},
      {"I4202BGRA, planes", Apart<I4202BGRImage<u8, 1, u8, 4>>, Place::kPackedPlanes, "BGRA"},
      {"I4202RGB", FromYuv<I4202RGBImage<u8, 1, u8, 3>>, Place::kTwoToARow, "RGB"},
      {"I4202RGB, planes", Apart<I4202RGBImage<u8, 1, u8, 3>>, Place::kPackedPlanes, "RGB"},
      {"I4202RGBA", FromYuv<I4202RGBImage<u8, 1, u8, 4>>, Place::kTwoToARow, "RGBA"},
      {"I4202RGBA, planes", Apart<I4202RGBImage<u8, 1, u8, 4>>, Place::kPackedPlanes, "RGBA"},
  };
  const YuvRow kEncoders[] = {
      {"BGR2NV21", ToYuv<BGR2NV21Image<u8, 3, u8, 1>>, Place::kPairsVu, "BGR"},
      {"BGR2NV21, planes", Apart<BGR2NV21Image<u8, 3, u8, 1>>, Place::kPackedVu, "BGR"},
      {"BGRA2NV21", ToYuv<BGR2NV21Image<u8, 4, u8, 1>>, Place::kPairsVu, "BGRA"},
      {"BGRA2NV21, planes", Apart<BGR2NV21Image<u8, 4, u8, 1>>, Place::kPackedVu, "BGRA"},
      {"RGB2NV21", ToYuv<RGB2NV21Image<u8, 3, u8, 1>>, Place::kPairsVu, "RGB"},
      {"RGB2NV21, planes", Apart<RGB2NV21Image<u8, 3, u8, 1>>, Place::kPackedVu, "RGB"},
      {"RGBA2NV21", ToYuv<RGB2NV21Image<u8, 4, u8, 1>>, Place::kPairsVu, "RGBA"},
      {"RGBA2NV21, planes", Apart<RGB2NV21Image<u8, 4, u8, 1>>, Place::kPackedVu, "RGBA"},
      {"BGR2NV12", ToYuv<BGR2NV12Image<u8, 3, u8, 1>>, Place::kPairsUv, "BGR"},
      {"BGR2NV12, planes", Apart<BGR2NV12Image<u8, 3, u8, 1>>, Place::kPackedUv, "BGR"},
      {"BGRA2NV12", ToYuv<BGR2NV12Image<u8, 4, u8, 1>>, Place::kPairsUv, "BGRA"},
      {"BGRA2NV12, planes", Apart<BGR2NV12Image<u8, 4, u8, 1>>, Place::kPackedUv, "BGRA"},
      {"RGB2NV12", ToYuv<RGB2NV12Image<u8, 3, u8, 1>>, Place::kPairsUv, "RGB"},
      {"RGB2NV12, planes", Apart<RGB2NV12Image<u8, 3, u8, 1>>, Place::kPackedUv, "RGB"},
      {"RGBA2NV12", ToYuv<RGB2NV12Image<u8, 4, u8, 1>>, Place::kPairsUv, "RGBA"},
      {"RGBA2NV12, planes", Apart<RGB2NV12Image<u8, 4, u8, 1>>, Place::kPackedUv, "RGBA"},
      {"BGR2I420", ToYuv<BGR2I420Image<u8, 3, u8, 1>>, Place::kTwoToARow, "BGR"},
      {"BGR2I420, planes", Apart<BGR2I420Image<u8, 3, u8, 1>>, Place::kPackedPlanes, "BGR"},
      {"BGRA2I420", ToYuv<BGR2I420Image<u8, 4, u8, 1>>, Place::kTwoToARow, "BGRA"},
      {"BGRA2I420, planes", Apart<BGR2I420Image<u8, 4, u8, 1>>, Place::kPackedPlanes, "BGRA"},
      {"RGB2I420", ToYuv<RGB2I420Image<u8, 3, u8, 1>>, Place::kTwoToARow, "RGB"},
      {"RGB2I420, planes", Apart<RGB2I420Image<u8, 3, u8, 1>>, Place::kPackedPlanes, "RGB"},
      {"RGBA2I420", ToYuv<RGB2I420Image<u8, 4, u8, 1>>, Place::kTwoToARow, "RGBA"},
      {"RGBA2I420, planes", Apart<RGB2I420Image<u8, 4, u8, 1>>, Place::kPackedPlanes, "RGBA"},
  };
  // DecodesYuv and EncodesYuv vary the sizes of the kernels; one width is enough for the entry
  // points, and 18 leaves two pixels after sixteen.
  constexpr Sweep kOneSize = {.odd_sizes = false, .first_width = 18, .last_width = 18};
  for (const YuvRow& row : kDecoders) ExpectDecoding(row, kOneSize);
  for (const YuvRow& row : kEncoders) ExpectEncoding(row, kOneSize);

  // Six rows belong to a 4 x 4 frame, four of luma and two of chroma, and gray must equal the
  // first four. The paddings of 2 and 3 give the images different steps, so a copy that used one
  // step for both would fail.
  TestImage<u8> yuv(6, 4, 1, 2), gray(4, 4, 1, 3);
  yuv.FillRandomly();
  Mat dst = Header(gray);
  ASSERT_EQ((YUV2GRAYImage<u8, 1, u8, 1>(Header(yuv), &dst)), kOk);
  ExpectImage(gray, [&](int x, int y, int) { return yuv.At(x, y); });
}

}  // namespace
}  // namespace QMT::fastcv
