#include "image/fastcv/colour.h"

#include "image/imgcore/colour_check.h"

namespace QMT::fastcv {
namespace {

using namespace colour_check;
using u8 = unsigned char;

template <class T>
struct Row {
  const char* name;
  Kernel<T> run;
  const char *from, *to;
};

template <class T>
const Row<T> kReorderings[] = {
    {"BGR2BGRA", armBGR2BGRAImage<T, 3, T, 4>, "BGR", "BGRA"},
    {"BGRA2BGR", armBGRA2BGRImage<T, 4, T, 3>, "BGRA", "BGR"},
    {"BGR2RGB 3 to 3", armBGR2RGBImage<T, 3, T, 3>, "BGR", "RGB"},
    {"BGR2RGB 3 to 4", armBGR2RGBImage<T, 3, T, 4>, "BGR", "RGBA"},
    {"BGR2RGB 4 to 3", armBGR2RGBImage<T, 4, T, 3>, "BGRA", "RGB"},
    {"BGR2RGB 4 to 4", armBGR2RGBImage<T, 4, T, 4>, "BGRA", "RGBA"},
    {"BGR2ABGR 3 to 4", armBGR2ABGRImage<T, 3, T, 4>, "BGR", "ABGR"},
    {"BGR2ABGR 4 to 3", armBGR2ABGRImage<T, 4, T, 3>, "ABGR", "BGR"},
    {"GRAY2BGR", armGRAY2BGRImage<T, 1, T, 3>, "Y", "BGR"},
    {"GRAY2BGRA", armGRAY2BGRImage<T, 1, T, 4>, "Y", "BGRA"},
    {"GRAY2RGB", armGRAY2RGBImage<T, 1, T, 3>, "Y", "RGB"},
    {"GRAY2RGBA", armGRAY2RGBImage<T, 1, T, 4>, "Y", "RGBA"},
    {"GRAY2ABGR", armABGR2GRAYImage<T, 1, T, 4>, "Y", "ABGR"},
    {"BGR2GRAY", armBGR2GRAYImage<T, 3, T, 1>, "BGR", "Y"},
    {"BGRA2GRAY", armBGR2GRAYImage<T, 4, T, 1>, "BGRA", "Y"},
    {"RGB2GRAY", armRGB2GRAYImage<T, 3, T, 1>, "RGB", "Y"},
    {"RGBA2GRAY", armRGB2GRAYImage<T, 4, T, 1>, "RGBA", "Y"},
    {"ABGR2GRAY", armABGR2GRAYImage<T, 4, T, 1>, "ABGR", "Y"},
};

TEST(FastColour, ReordersChannelsAndWeighsGray) {
  for (const auto& row : kReorderings<u8>) ExpectConversion(row.name, row.run, row.from, row.to);
  for (const auto& row : kReorderings<float>) ExpectConversion(row.name, row.run, row.from, row.to);
  ExpectConversion("YUV2GRAY", armYUV2GRAYImage<u8, 1, u8, 1>, "Y", "Y");
}

TEST(FastColour, LastBitOfFloatGrayDependsOnTheColumn) {
  std::vector<float> in, out(9);
  for (int x = 0; x < 9; ++x) in.insert(in.end(), {0, 17, 221});
  armBGR2GRAYImage<float, 3, float, 1>(1, 9, 27, in.data(), 9, out.data());
  EXPECT_EQ(out[0], 76.057999f);
  EXPECT_EQ(out[8], 76.058006f);
}

TEST(FastColour, ConvertsInPlace) {
  std::vector<u8> image(3 * 21), expected;
  for (size_t i = 0; i < image.size(); ++i) image[i] = static_cast<u8>(i);
  for (size_t i = 0; i < image.size(); ++i) expected.push_back(static_cast<u8>(i + 2 - 2 * (i % 3)));
  armBGR2RGBImage<u8, 3, u8, 3>(1, 21, 63, image.data(), 63, image.data());
  EXPECT_EQ(image, expected);
}

TEST(FastColour, ReadsRgb565WithTheHighByteFirst) {
  struct {
    u8 in[2], bgr[3], gray;
  } const cases[] = {{{255, 255}, {248, 252, 248}, 250},
                     {{0xF8, 0}, {0, 0, 248}, 75},
                     {{7, 224}, {0, 252, 0}, 148},
                     {{0, 31}, {248, 0, 0}, 28}};
  for (const auto& [in, bgr, gray] : cases) {
    for (int width : {1, 8, 19}) {
      std::vector<u8> row, colour(3 * width), grays(width);
      for (int x = 0; x < width; ++x) row.insert(row.end(), in, in + 2);
      armRGB5652BGRImage<u8, 2, u8, 3>(1, width, 2 * width, row.data(), 3 * width, colour.data());
      armRGB5652GRAYImage<u8, 2, u8, 1>(1, width, 2 * width, row.data(), width, grays.data());
      for (int x = 0; x < width; ++x) {
        EXPECT_TRUE(std::equal(bgr, bgr + 3, &colour[3 * x]));
        EXPECT_EQ(grays[x], gray);
      }
    }
  }
}

constexpr Decoding kPairsDecoding = {6, 64, 0, 110, -24, -44, 86, 32};
constexpr Encoding kPairsEncoding = {7, {16, 74, 38, 64}, 7, {65, -43, -22, 16448}, {-12, -55, 67, 16448}};
constexpr Decoding kPlanesDecoding = {20, 1220542, 16, 2116026, -409993, -852492, 1673527, 524288};
constexpr Encoding kPlanesEncoding = {20,
                                      {102760, 528482, 269484, 17301504},
                                      20,
                                      {460324, -305135, -155188, 134742016},
                                      {-74448, -385875, 460324, 134742016}};

TEST(FastColour, DecodesYuv) {
  const struct {
    const char* name;
    Kernel<u8> run;
    Place place;
    const char* to;
  } kRows[] = {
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
  for (const auto& [name, run, place, to] : kRows) {
    const bool planes = place == Place::kTwoToARow;
    ExpectDecoding(name, run, planes ? kPlanesDecoding : kPairsDecoding, place, to, {.odd_sizes = !planes});
  }
}

TEST(FastColour, EncodesYuv) {
  const struct {
    const char* name;
    Kernel<u8> run;
    Place place;
    const char* from;
  } kRows[] = {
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
  for (const auto& [name, run, place, from] : kRows) {
    const bool planes = place == Place::kTwoToARow;
    ExpectEncoding(name, run, planes ? kPlanesEncoding : kPairsEncoding, place, from, {.odd_sizes = !planes});
  }
}

// Black, with red at the top left, blue at the top right, green at the bottom left and white at the bottom right.
TEST(FastColour, EncodesNv21OfOddSizeIntoPaddedRows) {
  u8 image[27] = {0, 0, 255, 0, 0, 0, 255, 0, 0};
  image[19] = image[24] = image[25] = image[26] = 255;
  std::vector<u8> out(20, 7);
  armBGR2NV21Image<u8, 3, u8, 1>(3, 3, 9, image, 4, out.data());
  EXPECT_EQ(out, (std::vector<u8>{76, 0, 32, 7, 0, 0, 0, 7, 147, 0, 255, 7, 255, 84, 104, 255, 18, 42, 128, 128}));
}

// One buffer with a stride of 8 for a width of 4: black, but for red at (0, 0) and (2, 2). Two chroma rows share a
// stride row, and V begins in the middle of one.
TEST(FastColour, PacksTwoChromaRowsOfI420IntoOne) {
  std::vector<u8> image(6 * 12), out(72, 7);
  image[2] = image[2 * 12 + 2 * 3 + 2] = 255;
  armBGR2I420Image<u8, 3, u8, 1>(6, 4, 12, image.data(), 8, out.data());
  EXPECT_EQ(std::vector<u8>(out.begin() + 48, out.end()), (std::vector<u8>{90,  128, 128, 90,  7, 7, 7, 7,  //
                                                                           128, 128, 240, 128, 7, 7, 7, 7,  //
                                                                           128, 240, 128, 128, 7, 7, 7, 7}));
}

TEST(FastColour, PlaneFormsEqualTheirOneBufferForms) {
  const int height = 6, width = 20;
  const auto image = Noise<u8>(height * width * 3);
  std::vector<u8> nv21(height * width * 3 / 2), i420 = nv21, planes = nv21, colour = image, expected = image;
  const int luma = height * width;
  armBGR2NV21Image<u8, 3, u8, 1>(height, width, 3 * width, image.data(), width, nv21.data());
  armBGR2NV21Image<u8, 3, u8, 1>(height, width, 3 * width, image.data(), width, planes.data(), &planes[luma]);
  EXPECT_EQ(planes, nv21);
  armBGR2I420Image<u8, 3, u8, 1>(height, width, 3 * width, image.data(), width, i420.data());
  armBGR2I420Image<u8, 3, u8, 1>(height, width, 3 * width, image.data(), width, width / 2, width / 2, planes.data(),
                                 &planes[luma], &planes[luma * 5 / 4]);
  EXPECT_EQ(planes, i420);
  armNV212BGRImage<u8, 1, u8, 3>(height, width, width, nv21.data(), 3 * width, expected.data());
  armNV212BGRImage<u8, 1, u8, 3>(height, width, width, nv21.data(), &nv21[luma], 3 * width, colour.data());
  EXPECT_EQ(colour, expected);
  armI4202BGRImage<u8, 1, u8, 3>(height, width, width, i420.data(), 3 * width, expected.data());
  armI4202BGRImage<u8, 1, u8, 3>(height, width, width, width / 2, width / 2, i420.data(), &i420[luma],
                                 &i420[luma * 5 / 4], 3 * width, colour.data());
  EXPECT_EQ(colour, expected);
}

}  // namespace
}  // namespace QMT::fastcv
