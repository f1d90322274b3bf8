// Results that belong to one of the engines.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "base/check.h"
#include "image/sdk_cv/operations.h"
#include "test_images.h"

using testing::ElementsAre;

namespace sdk_cv {
namespace {

// The pixels are written as bytes because the byte order is what differs. In the decoding cases
// the two pixels are red and white. White becomes 248, 252, 248: the five and six bits are shifted
// up (31 * 8 and 63 * 4) and the low bits stay zero. The last case encodes blue and red, giving
// the words 0xF800 and 0x001F.
TEST(Engines, HaveTheirOwnLayoutsOfRgb565) {
  using Bytes = std::vector<uint8_t>;
  // The engine is held by reference, so a case must name an engine that outlives the table.
  const struct {
    const ImageEngine& engine;
    FormatPair formats;
    Bytes in, out;  // two images of a pixel
  } cases[] = {
      // Big-endian words with red in the high bits.
      {FastcvCpuEngine(), {PIX_FMT_RGB565, PIX_FMT_BGR24}, {0xF8, 0, 0xFF, 0xFF}, {0, 0, 248, 248, 252, 248}},
      {FastcvCpuEngine(), {PIX_FMT_RGB565, PIX_FMT_GRAY8}, {0xF8, 0, 0xFF, 0xFF}, {75, 250}},
      // Little-endian words with red in the high bits.
      {VrkcvCpuEngine(), {PIX_FMT_RGB565, PIX_FMT_BGR24}, {0, 0xF8, 0xFF, 0xFF}, {0, 0, 248, 248, 252, 248}},
      {VrkcvCpuEngine(), {PIX_FMT_RGB565, PIX_FMT_GRAY8}, {0, 0xF8, 0xFF, 0xFF}, {75, 250}},
      // Little-endian words with blue in the high bits.
      {InternalCpuEngine(), {PIX_FMT_BGR24, PIX_FMT_RGB565}, {255, 0, 0, 0, 0, 255}, {0, 0xF8, 0x1F, 0}},
  };
  for (const auto& [engine, formats, in, out] : cases) {
    const Use use(&Context::engine_cvt, engine);
    // Two images of one pixel lie back to back, so a single copy fills both, and the expected
    // bytes also run across both images.
    IMat pixels(DEV_CPU, 2, 1, 1, formats.first);
    std::copy(in.begin(), in.end(), pixels.Data());
    EXPECT_EQ(Values<uint8_t>(CvtColor(pixels, formats.second)), out) << engine.name << ", format " << formats.second;
  }
}

// The luma is scaled from video levels: 1.164 * (100 - 16) is about 97.8. V is 200, so red gets
// about 1.596 * 72 more and ends at 212. U is 90, so blue loses about 2.018 * 38 and ends at 21.
TEST(PortableEngine, DecodesVideoLevels) {
  const Use portable(&Context::engine_cvt, VrkcvCpuEngine());
  const auto bgr =
      Values<uint8_t>(CvtColor(Image<uint8_t>(PIX_FMT_NV21, 2, 2, {100, 100, 100, 100, 200, 90}), PIX_FMT_BGR24));
  // The four pixels have the same luma and share one chroma pair, so the first one stands for the
  // rest.
  EXPECT_THAT(std::vector<uint8_t>(bgr.begin(), bgr.begin() + 3), ElementsAre(21, 53, 212));
}

TEST(PortableEngine, Remaps) {
  const Use portable(&Context::engine_remap, VrkcvCpuEngine());
  const IMat gray = Image<uint8_t>(PIX_FMT_GRAY8, 2, 3, {10, 20, 30, 40, 50, 60});
  IMat columns(DEV_CPU, {1, 3}, ELEMENT_TYPE_FLOAT), rows(DEV_CPU, {1, 3}, ELEMENT_TYPE_FLOAT);
  // Entry i of both maps tells where output pixel i is read. The first reads column 2 of row 1,
  // which is 60, the second lies halfway between 10 and 20, and the third lies outside the image.
  const float x[] = {2, 0.5f, 9}, y[] = {1, 0, 0};
  std::copy(std::begin(x), std::end(x), columns.Data<float>());
  std::copy(std::begin(y), std::end(y), rows.Data<float>());
  const auto remap = [&](InterpType interp) {
    return Values<uint8_t>(Remap(gray, columns, rows, interp, BORDER_CONSTANT, {7.9, 200}));
  };
  // The border of 7.9 loses its fraction in a byte. The 200 belongs to a second channel, which
  // gray does not have.
  EXPECT_THAT(remap(INTERP_BILINEAR), ElementsAre(60, 15, 7));
  // Column 0.5 is a tie, so either neighbour is accepted.
  EXPECT_THAT(remap(INTERP_NEAREST_POINT), ElementsAre(60, testing::AnyOf(10, 20), 7));
  EXPECT_THROW(remap(INTERP_AREA), base::ImageError);
  // Both maps must have the same shape, since they are read in step.
  EXPECT_THROW(Remap(gray, columns, IMat(DEV_CPU, {1, 2}, ELEMENT_TYPE_FLOAT), INTERP_BILINEAR, BORDER_CONSTANT, {}),
               base::ImageError);

  // A tensor is read as images, rows, columns and channels. The values count up, so element 12 is
  // column 2 of row 1 in the first image, and the second image starts at 16.
  const IMat tensor(DEV_CPU, {2, 2, 4, 2}, ELEMENT_TYPE_FLOAT);
  std::iota(tensor.Data<float>(), tensor.Data<float>() + 32, 0.f);
  // The same map numbers are given as three rows of one column. The output takes its shape from
  // the maps, so it becomes upright too.
  const IMat upright_columns(DEV_CPU, {3, 1}, ELEMENT_TYPE_FLOAT, columns.Data());
  const IMat upright_rows(DEV_CPU, {3, 1}, ELEMENT_TYPE_FLOAT, rows.Data());
  const IMat out = Remap(tensor, upright_columns, upright_rows, INTERP_BILINEAR, BORDER_CONSTANT, {7.9, 200});
  EXPECT_EQ(out.Dims(), (DimArray{2, 3, 1, 2}));
  // The first border value goes into both channels of a tensor. The 200 is not used here either.
  EXPECT_THAT(Values<float>(out), ElementsAre(12, 13, 1, 2, 7.9f, 7.9f, 28, 29, 17, 18, 7.9f, 7.9f));
}

TEST(PortableEngine, NormalizesEveryChannel) {
  const IMat bgr = Image<uint8_t>(PIX_FMT_BGR24, 2, 1, {130, 68, 10, 128, 64, 0, 132, 72, 20, 126, 60, 30});
  const Use normalize(&Context::engine_normalize, VrkcvCpuEngine());
  // The first scalar is subtracted and the second divides: (130 - 128) / 2 = 1 and (68 - 64) / 4 =
  // 1, while the third channel passes unchanged.
  EXPECT_THAT(Values<float>(Normalize(bgr, {128, 64, 0, 0}, {2, 4, 1, 1})),
              testing::Pointwise(testing::FloatNear(1e-4f), {1, 1, 10, 0, 0, 0, 2, 2, 20, -1, -1, 30}));
  const Use standardize(&Context::engine_zscore_normalize, VrkcvCpuEngine());
  // Mean and deviation are taken for each channel of each image. The deviation divides by the
  // number of pixels: 130 and 128 have mean 129 and deviation 1, which gives 1 and -1. Dividing by
  // one less would give about 0.71.
  EXPECT_THAT(Values<float>(ZscoreNormalize(bgr)),
              testing::Pointwise(testing::FloatNear(1e-4f), {1, 1, 1, -1, -1, -1, 1, 1, -1, -1, -1, 1}));
  // This engine normalises interleaved channels and refuses a planar image.
  EXPECT_THROW(Normalize(Image<uint8_t>(PIX_FMT_BGRP24, 1, 1, {1, 2, 3}), {}, {}), base::ImageError);
}

TEST(PortableEngine, WarpsAsItsBorderSays) {
  const Use portable(&Context::engine_warp_perspective, VrkcvCpuEngine());
  const IMat gray = Image<uint8_t>(PIX_FMT_GRAY8, 1, 3, {10, 20, 30});
  // The matrix leads from an output pixel to its source: output x reads input x + 1, so the last
  // of the three pixels falls outside.
  const Matrix3x3 shift{{{1, 0, 1}, {0, 1, 0}, {0, 0, 1}}};
  const auto warp = [&](BorderMode mode, InterpType interp = INTERP_NEAREST_POINT) {
    return Values<float>(WarpPerspective(gray, shift, {3, 1}, PIX_FMT_GRAYF32, interp, mode, {300, 0, 0, 0}));
  };
  // The border goes through a byte even though the output is float: 300 - 256 = 44.
  EXPECT_THAT(warp(BORDER_CONSTANT), ElementsAre(20, 30, 44));
  EXPECT_THAT(warp(BORDER_REPLICATE), ElementsAre(20, 30, 30));
  EXPECT_THAT(warp(static_cast<BorderMode>(5)), ElementsAre(20, 30, 0));  // transparent to the kernels
  EXPECT_THROW(warp(BORDER_CONSTANT, INTERP_AREA), base::ImageError);
  EXPECT_THROW(warp(BORDER_MAX), base::ImageError);
  EXPECT_THROW(warp(static_cast<BorderMode>(7)), base::ImageError);
}

// The inputs are exactly representable as half floats, so the way back must return equal values
// without a tolerance. 65504 is the largest finite half float, 0x7BFF.
TEST(PortableEngine, ConvertsHalfFloats) {
  IMat floats(DEV_CPU, {2, 3}, ELEMENT_TYPE_FLOAT);
  const float values[] = {1, -2, 0.5f, 65504, 0, 3};
  std::copy(std::begin(values), std::end(values), floats.Data<float>());
  const Use portable(&Context::engine_cvt_type, VrkcvCpuEngine());
  const IMat half = ConvertType(floats, ELEMENT_TYPE_FLOAT16);
  EXPECT_THAT(Values<uint16_t>(half), ElementsAre(0x3C00, 0xC000, 0x3800, 0x7BFF, 0, 0x4200));
  EXPECT_EQ(Values<float>(ConvertType(half, ELEMENT_TYPE_FLOAT)), Values<float>(floats));
}

TEST(InternalEngine, WeighsGrayInFourteenBits) {
  const std::vector<uint8_t> rgb{255, 255, 255, 0, 0, 0, 255, 0, 0, 0, 255, 0, 0, 0, 255, 128, 128, 128};
  // The weights 4899, 9617 and 1868 for red, green and blue add up to 16384, so white stays 255
  // and a gray keeps its value. Pure red gives (4899 * 255 + 8192) >> 14 = 76. No engine is set
  // yet, so this is what a caller gets by default.
  EXPECT_THAT(Values<uint8_t>(CvtColor(Image(PIX_FMT_RGB24, 2, 3, rgb), PIX_FMT_GRAY8)),
              ElementsAre(255, 0, 76, 150, 29, 128));
  const Use internal(&Context::engine_cvt, InternalCpuEngine());
  EXPECT_THAT(Values<uint8_t>(CvtColor(Image<uint8_t>(PIX_FMT_GRAY8, 1, 2, {7, 9}), PIX_FMT_BGRA)),
              ElementsAre(7, 7, 7, 255, 9, 9, 9, 255));
  // The internal engine writes RGB565 but does not read it.
  EXPECT_THROW(CvtColor(Image<uint8_t>(PIX_FMT_RGB565, 1, 1, {0, 0}), PIX_FMT_BGR24), base::ImageError);
}

// The result must equal the scalar formula bit for bit, wherever a pixel lies in the row. The
// widths sit on and beside multiples of 16, so that both whole blocks and leftovers occur; 4095
// leaves 15 behind its last full block.
TEST(InternalEngine, WeighsGrayAlikeInVectorsAndBehindThem) {
  const Use internal(&Context::engine_cvt, InternalCpuEngine());
  const struct {
    PixelFormat format;
    // The bytes in a pixel, then the offsets of blue and red within it. Green is at offset 1 in
    // these formats, and a fourth byte must not affect the result.
    int size, blue, red;
  } cases[] = {{PIX_FMT_RGB24, 3, 2, 0}, {PIX_FMT_BGR24, 3, 0, 2}, {PIX_FMT_RGBA, 4, 2, 0}, {PIX_FMT_BGRA, 4, 0, 2}};
  // A fixed seed keeps a failure repeatable.
  std::mt19937 random(1);
  for (const auto& [format, size, blue, red] : cases)
    for (int pixels : {15, 16, 31, 32, 33, 48, 4095}) {
      // White is the largest sum that the formula meets: 16384 * 255 + 8192. Keeping one such
      // pixel in each row checks that no intermediate value overflows.
      std::vector<uint8_t> colours(pixels * size, 255), expected;
      std::generate(colours.begin() + size, colours.end(), [&] { return random() % 256; });  // the first stays white
      for (const uint8_t* p = colours.data(); p != colours.data() + colours.size(); p += size)
        expected.push_back((1868 * p[blue] + 9617 * p[1] + 4899 * p[red] + 8192) >> 14);
      EXPECT_EQ(Values<uint8_t>(CvtColor(Image(format, 1, pixels, colours), PIX_FMT_GRAY8)), expected)
          << "format " << format << ", " << pixels << " pixels";
    }
}

TEST(InternalEngine, EncodesChromaFromTheMean) {
  // Blue and black on a checkerboard: one chroma pair covers the four pixels, and their mean blue
  // is 510 / 4, cut to 127. The luma keeps the full range, so black is 0 and not 16.
  const IMat bgr = Image<uint8_t>(PIX_FMT_BGR24, 2, 2, {255, 0, 0, 0, 0, 0, 0, 0, 0, 255, 0, 0});
  const Use internal(&Context::engine_cvt, InternalCpuEngine());
  // Blue 127: 112 * 127 and -26 * 127, in 256ths, around 128.
  EXPECT_THAT(Values<uint8_t>(CvtColor(bgr, PIX_FMT_NV12)), ElementsAre(29, 0, 0, 29, 184, 115));
  // Only the order of the chroma bytes changes, with V now in front.
  EXPECT_THAT(Values<uint8_t>(CvtColor(bgr, PIX_FMT_NV21)), ElementsAre(29, 0, 0, 29, 115, 184));
}

TEST(InternalEngine, DecodesPackedPairsFromVideoLevels) {
  // Two images of Y U Y V Y U. The last pixel has no V.
  std::vector<uint8_t> pairs{100, 140, 200, 110, 50, 150, 255, 255, 0, 128, 16, 128};
  // The third pixel takes its own U and a neutral V, so its red is the luma alone: 1.164 * (50 -
  // 16), cut to 39. In the second image a luma of 0 counts as negative before the chroma is added:
  // about -18.6 + 2.018 * 127 gives 237 for blue. Only the final sum is clamped to a byte.
  const auto colours = ElementsAre(121, 107, 69, 238, 224, 185, 83, 30, 39, 255, 228, 255, 237, 0, 0, 0, 0, 0);
  // The lambda reads the pairs by reference, so its second call sees the swapped bytes.
  const auto bgr = [&](PixelFormat format) {
    IMat in(DEV_CPU, 2, 1, 3, format);
    std::copy(pairs.begin(), pairs.end(), in.Data());
    return Values<uint8_t>(CvtColor(in, PIX_FMT_BGR24));
  };
  EXPECT_THAT(bgr(PIX_FMT_YUYV), colours);
  // Swapping the bytes of each pair turns YUYV into UYVY, which must decode to the same colours.
  for (size_t i = 0; i < pairs.size(); i += 2) std::swap(pairs[i], pairs[i + 1]);
  EXPECT_THAT(bgr(PIX_FMT_UYVY), colours);
}

TEST(InternalEngine, ResizesGray16WithoutAShift) {
  std::vector<uint16_t> values;
  // A value tells its place: 1000 * (4 * row + column).
  for (uint16_t i = 0; i < 16; ++i) values.push_back(1000 * i);
  const IMat gray = Image(PIX_FMT_GRAY16, 4, 4, values);
  // Output x reads source column 2 * x exactly, with no shift of half a pixel. Aligning the pixel
  // centres would give 2500 for the first value, the mean of 0, 1000, 4000 and 5000.
  EXPECT_THAT(Values<uint16_t>(Resize(gray, 2, 2, INTERP_BILINEAR)), ElementsAre(0, 2000, 8000, 10000));
  EXPECT_THAT(Values<uint16_t>(Resize(gray, 4, 2, INTERP_BILINEAR)),
              ElementsAre(0, 1000, 2000, 32767, 8000, 9000, 10000, 32767));  // the last column has no neighbour
  EXPECT_THROW(Resize(gray, 2, 2, INTERP_AREA), base::ImageError);
}

TEST(InternalEngine, WarpsWithABorderOfLowBytes) {
  const IMat pixel = Image<uint8_t>(PIX_FMT_RGBA, 1, 1, {1, 2, 3, 4});
  // The only output pixel is read at column 9, row 9 of an image of one pixel, so the result shows
  // nothing but the border handling.
  const Matrix3x3 away{{{1, 0, 9}, {0, 1, 9}, {0, 0, 1}}};
  const Use internal(&Context::engine_warp_perspective, InternalCpuEngine());
  const auto warp = [&](BorderMode mode) {
    return Values<uint8_t>(
        WarpPerspective(pixel, away, {1, 1}, PIX_FMT_RGBA, INTERP_BILINEAR, mode, {300.0, -5.0, 7.9, 0}));
  };
  // 300 keeps its low byte, 44, while the negative value becomes 0 and 7.9 loses its fraction.
  EXPECT_THAT(warp(BORDER_CONSTANT), ElementsAre(44, 0, 7, 0));
  EXPECT_THAT(warp(BORDER_REPLICATE), ElementsAre(1, 2, 3, 4));
  EXPECT_THAT(warp(BORDER_TRANSPARENT), ElementsAre(0, 0, 0, 0));
  EXPECT_THROW(WarpPerspective(pixel, away, {1, 1}, PIX_FMT_RGBA, INTERP_AREA, BORDER_CONSTANT, {}), base::ImageError);

  const IMat gray = Image<uint8_t>(PIX_FMT_GRAY8, 2, 2, {10, 20, 30, 40});
  // Output 0 is halfway between 10 and 20. Output 1 is read at column 1.5 and gets the border
  // alone: a blend with 20 would be 13.75. Float output keeps the fraction of the border.
  EXPECT_THAT(Values<float>(WarpAffine(gray, {{{1, 0, 0.5f}, {0, 1, 0}, {0, 0, 1}}}, {2, 1}, PIX_FMT_GRAYF32,
                                       INTERP_BILINEAR, BORDER_CONSTANT, {7.5})),
              ElementsAre(15, 7.5f));
}

TEST(FastEngine, ResizesRgb565ThroughColours) {
  // Red, black, black.
  const IMat pixels = Image<uint16_t>(PIX_FMT_RGB565, 1, 3, {0x00F8, 0, 0});
  // Bilinear reads the centre of the three pixels, which is black.
  EXPECT_THAT(Values<uint8_t>(Resize(pixels, 1, 1, INTERP_BILINEAR)), ElementsAre(0, 0));
  // The area mode averages: 248 / 3 is about 82.7, which is 10 in five bits, and 10 * 8 is 0x50.
  EXPECT_THAT(Values<uint8_t>(Resize(pixels, 1, 1, INTERP_AREA)), ElementsAre(0x50, 0));
}

TEST(FastEngine, WarpsWithBothBorders) {
  const IMat gray = Image<uint8_t>(PIX_FMT_GRAY8, 2, 4, {10, 20, 30, 40, 50, 60, 70, 80});
  const Matrix3x3 shift{{{1, 0, 0.5f}, {0, 1, 0}, {0, 0, 1}}};
  const auto warp = [&](PixelFormat format, BorderMode mode, InterpType interp = INTERP_BILINEAR) {
    // The border 383.5 tells the outputs apart: a byte output uses 383 - 256 = 127, a float output
    // uses the value in full.
    return WarpPerspective(gray, shift, {4, 2}, format, interp, mode, {383.5, 0, 0, 0});  // 127 in a byte
  };
  // Output x is read at x + 0.5, so the last column needs a pixel beyond the edge and repeats 40
  // and 80.
  EXPECT_THAT(Values<uint8_t>(warp(PIX_FMT_GRAY8, BORDER_REPLICATE)), ElementsAre(15, 25, 35, 40, 55, 65, 75, 80));
  // Here the border is blended with the edge: (40 + 127) / 2 = 83.5 rounds to 84, and in floats
  // (40 + 383.5) / 2 = 211.75.
  EXPECT_THAT(Values<uint8_t>(warp(PIX_FMT_GRAY8, BORDER_CONSTANT)), ElementsAre(15, 25, 35, 84, 55, 65, 75, 104));
  EXPECT_THAT(Values<float>(warp(PIX_FMT_GRAYF32, BORDER_CONSTANT)),
              ElementsAre(15, 25, 35, 211.75f, 55, 65, 75, 231.75f));
  EXPECT_THROW(warp(PIX_FMT_GRAY8, BORDER_REFLECT_101), base::ImageError);
  EXPECT_THROW(warp(PIX_FMT_GRAY8, BORDER_REPLICATE, INTERP_AREA), base::ImageError);
  EXPECT_THAT(Values<uint8_t>(WarpAffine(gray, shift, {4, 2}, PIX_FMT_GRAY8, INTERP_BILINEAR, BORDER_CONSTANT, {})),
              ElementsAre(15, 25, 35, 20, 55, 65, 75, 40));
  // The affine warp refuses the replicated border that the perspective warp above accepts.
  EXPECT_THROW(WarpAffine(gray, shift, {4, 2}, PIX_FMT_GRAY8, INTERP_BILINEAR, BORDER_REPLICATE, {}), base::ImageError);
}

TEST(FastEngine, BlursWithAReflectedBorder) {
  // The kernel is far wider than the image, so the reflection repeats: 10, 20, 10, 20 and so on.
  // Both values then get about half of the weight, and both pixels become 15.
  EXPECT_THAT(Values<uint8_t>(GaussianBlur(Image<uint8_t>(PIX_FMT_GRAY8, 1, 2, {10, 20}), 9, 0)), ElementsAre(15, 15));
}

TEST(FastEngine, SplitsAndMergesPlanes) {
  const IMat bgr = Image<uint8_t>(PIX_FMT_BGR24, 1, 2, {1, 2, 3, 4, 5, 6});
  const IMat planes = CvtColor(bgr, PIX_FMT_BGRP24);
  // The planes follow one another as blue 1, 4, then green 2, 5, then red 3, 6.
  EXPECT_THAT(Values<uint8_t>(planes), ElementsAre(1, 4, 2, 5, 3, 6));
  EXPECT_EQ(Values<uint8_t>(CvtColor(planes, PIX_FMT_BGR24)), Values<uint8_t>(bgr));
}

}  // namespace
}  // namespace sdk_cv
