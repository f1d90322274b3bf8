/*
 * Checks the kernels that convert, blend, filter and rearrange single rows of pixels or samples.
 * Most tests are tables of a kernel with its input and expected output, run in a loop; where the
 * input is random, the expected bytes are computed from the weights in plain integer arithmetic.
 * Adapters such as EncodeRows, FromPairs and FromPacked give kernels of different shapes one
 * signature, so that they fit into one table. Widths are chosen to leave a remainder after groups
 * of 2, 4 or 16 pixels.
 */
#include <gtest/gtest.h>

#include <vector>

#include "image/imgcore/colour_check.h"
#include "image/sdk_framework/pixel_rows.h"
#include "image/sdk_framework/yuv_rows.h"

namespace imgbase {
namespace {

using namespace colour_check;
using Bytes = std::vector<uint8_t>;

template <class T>
std::vector<T> Repeat(const std::vector<T>& values, int times) {
  std::vector<T> row;
  for (int i = 0; i < times; ++i) row.insert(row.end(), values.begin(), values.end());
  return row;
}

// Some pixels that differ, and what they become.
struct PixelCase {
  const char* name;
  void (*run)(const uint8_t* in, uint8_t* out, int width);
  // The number of pixels that in and out describe, from which the bytes for one pixel follow.
  int pixels;
  Bytes in, out;
};

TEST(Rows, ConvertEachPixel) {
  // Words of two bytes are little-endian: 0x00, 0xF8 is 0xF800, pure red. Narrow channels widen by
  // repeating their bits, so 4 of 4 bits becomes 0x44 = 68, and they narrow by dropping the low
  // bits. Unpremultiplying 200 at alpha 128 would give 398 and stops at 255; at alpha 0 the colour
  // becomes 0.
  const PixelCase kCases[] = {
      {"bgraRowToLumaJfif", bgraRowToLumaJfif, 3, {255, 255, 255, 9, 0, 200, 0, 9, 0, 0, 100, 9}, {255, 117, 30}},
      {"rgb565RowToLuma", rgb565RowToLuma, 2, {0xFF, 0xFF, 0x00, 0xF8}, {254, 76}},
      {"argb1555RowToLuma", argb1555RowToLuma, 2, {0x1F, 0x80, 0x00, 0x7C}, {29, 76}},
      {"argb4444RowToLuma", argb4444RowToLuma, 2, {0x0F, 0x00, 0x00, 0x0F}, {29, 76}},
      {"bgrRowToBGRA", bgrRowToBGRA, 2, {1, 2, 3, 4, 5, 6}, {1, 2, 3, 255, 4, 5, 6, 255}},
      {"rgbRowToBGRA", rgbRowToBGRA, 2, {1, 2, 3, 4, 5, 6}, {3, 2, 1, 255, 6, 5, 4, 255}},
      {"rgb565RowToBGRA", rgb565RowToBGRA, 2, {0x00, 0xF8, 0x41, 0x08}, {0, 0, 255, 255, 8, 8, 8, 255}},
      {"argb1555RowToBGRA", argb1555RowToBGRA, 2, {0x00, 0x80, 0xE1, 0x7F}, {0, 0, 0, 255, 8, 255, 255, 0}},
      {"argb4444RowToBGRA", argb4444RowToBGRA, 2, {0x34, 0x12, 0x78, 0x56}, {68, 51, 34, 17, 136, 119, 102, 85}},
      {"bgraRowToBGR", bgraRowToBGR, 2, {1, 2, 3, 4, 5, 6, 7, 8}, {1, 2, 3, 5, 6, 7}},
      {"bgraRowToRGB", bgraRowToRGB, 2, {1, 2, 3, 4, 5, 6, 7, 8}, {3, 2, 1, 7, 6, 5}},
      {"bgraRowToRGB565", bgraRowToRGB565, 2, {0x40, 0x80, 0xC0, 0x80, 8, 4, 0, 0}, {0x08, 0xC4, 0x21, 0}},
      {"bgraRowToARGB1555",
       bgraRowToARGB1555,
       2,
       {0x40, 0x80, 0xC0, 0x80, 0x40, 0x80, 0xC0, 0x7F},
       {0x08, 0xE2, 0x08, 0x62}},
      {"bgraRowToARGB4444", bgraRowToARGB4444, 2, {0x40, 0x80, 0xC0, 0xFF, 16, 0, 0, 0}, {0x84, 0xFC, 1, 0}},
      {"grayRowToBGRA", grayRowToBGRA, 2, {7, 8}, {7, 7, 7, 255, 8, 8, 8, 255}},
      {"i400RowToBGRA", i400RowToBGRA, 2, {7, 8}, {7, 7, 7, 255, 8, 8, 8, 255}},
      {"yuy2RowToLuma", yuy2RowToLuma, 2, {1, 2, 3, 4}, {1, 3}},
      {"uyvyRowToLuma", uyvyRowToLuma, 2, {1, 2, 3, 4}, {2, 4}},
      {"premultiplyBGRARow",
       premultiplyBGRARow,
       2,
       {10, 20, 30, 255, 200, 100, 50, 128},
       {10, 20, 30, 255, 100, 50, 25, 128}},
      {"unpremultiplyBGRARow",
       unpremultiplyBGRARow,
       3,
       {10, 20, 255, 255, 64, 200, 0, 128, 64, 200, 0, 0},
       {10, 20, 255, 255, 128, 255, 0, 128, 0, 0, 0, 0}},
      {"bgraRowGrayscale",
       bgraRowGrayscale,
       3,
       {255, 0, 0, 4, 0, 255, 0, 5, 0, 0, 255, 6},
       {30, 30, 30, 4, 149, 149, 149, 5, 76, 76, 76, 6}},
  };
  for (const auto& [name, run, pixels, in, out] : kCases) {
    for (int width : {0, 1, 15, 16, 17, 33}) {
      Bytes expected = Repeat(out, 33), found(expected.size(), 0xEE);
      // Bytes after the requested width must keep the 0xEE they were filled with, so a kernel that
      // writes too far is noticed. The multiplication comes before the division, as out holds
      // several pixels.
      std::fill(expected.begin() + width * out.size() / pixels, expected.end(), 0xEE);
      run(Repeat(in, 33).data(), found.data(), width);
      EXPECT_EQ(found, expected) << name << ", width " << width;
    }
  }
}

// Luma and chroma of a whole image from the kernels of its rows.
template <auto kLuma, auto kChroma>
void EncodeRows(int height, int width, int in_stride, const uint8_t* in, int, uint8_t* out) {
  // Odd sizes round up, so the last column and row still get chroma. An image 5 wide and 3 high
  // has 15 bytes of luma, then 3 * 2 = 6 of u from offset 15 and 6 of v from 21.
  const int columns = (width + 1) / 2;
  uint8_t *u = out + height * width, *v = u + (height + 1) / 2 * columns;
  for (int y = 0; y < height; ++y, in += in_stride, out += width) {
    kLuma(in, out, width);
    // Two rows share one row of chroma, which is computed at the upper one.
    if (y % 2 != 0) continue;
    // The last row of an odd height has none below it; a stride of 0 pairs it with itself.
    kChroma(in, y + 1 < height ? in_stride : 0, u, v, width);
    u += columns, v += columns;
  }
}

// Weights are for blue, green and red, followed by an offset, and the sum is shifted right by 8.
// The luma weights add up to 255, so white becomes (255 * 255 + 128) >> 8 = 254. The chroma offset
// 32896 is 128 * 256 + 128: the neutral value and a half for rounding.
constexpr Encoding kEncoding = {
    8, {29, 150, 76, 128}, 8, {112, -74, -38, 32896}, {-26, -132, 157, 32896}, BlockColour::kMean};
// Luma weights that add up to 128 with a shift of 7 keep white at 255. The block is averaged down
// each column first and then across.
constexpr Encoding kJfifEncoding = {
    7, {15, 75, 38, 64}, 8, {127, -84, -43, 32896}, {-20, -107, 127, 32896}, BlockColour::kMeanOfColumns};

TEST(Rows, EncodeYuv) {
  const struct {
    const char* layout;
    Kernel<uint8_t> run;
  } kCases[] = {
      {"BGRA", EncodeRows<bgraRowToLuma, bgraRowsToChroma420>},
      {"ARGB", EncodeRows<argbRowToLuma, argbRowsToChroma420>},
      {"RGBA", EncodeRows<rgbaRowToLuma, rgbaRowsToChroma420>},
      {"ABGR", EncodeRows<abgrRowToLuma, abgrRowsToChroma420>},
      {"BGR", EncodeRows<bgrRowToLuma, bgrRowsToChroma420>},
      {"RGB", EncodeRows<rgbRowToLuma, rgbRowsToChroma420>},
  };
  for (const auto& [layout, run] : kCases) ExpectEncoding(layout, run, kEncoding, Place::kPackedPlanes, layout);
  // JFIF is only the name for messages; the pixels are laid out as BGRA.
  ExpectEncoding("JFIF", EncodeRows<bgraRowToLumaJfif, bgraRowsToChroma420Jfif>, kJfifEncoding, Place::kPackedPlanes,
                 "BGRA");
}

struct ChromaCase {
  const char* name;
  void (*run)(const uint8_t* in, int stride, uint8_t* u, uint8_t* v, int width);
  int width;
  Bytes top, bottom, u, v;
};

TEST(Rows, TakeChromaFromBlocks) {
  // In the first case the third column has no partner and is averaged downwards only: red is (200
  // + 101 + 1) / 2 = 151, and u is (32896 - 43 * 151) >> 8 = 103. The packed formats already hold
  // chroma, so the two rows are just averaged, halves going up: 10 and 11 give 11.
  const ChromaCase kCases[] = {
      {"bgraRowsToChroma420Jfif",
       bgraRowsToChroma420Jfif,
       3,
       {200, 100, 50, 0, 0, 0, 0, 0, 0, 0, 200, 0},
       {100, 50, 25, 0, 1, 1, 1, 0, 0, 0, 101, 0},
       {150, 103},
       {116, 203}},
      {"white RGB565, odd", rgb565RowsToChroma420, 3, Bytes(6, 255), Bytes(6, 255), {127, 127}, {125, 126}},
      {"blue and black ARGB1555",
       argb1555RowsToChroma420,
       3,
       {0x1F, 0, 0x1F, 0, 0, 0},
       {0x1F, 0, 0x1F, 0, 0, 0},
       {237, 128},
       {103, 128}},
      {"blue and black ARGB4444",
       argb4444RowsToChroma420,
       3,
       {0x0F, 0, 0x0F, 0, 0, 0},
       {0x0F, 0, 0x0F, 0, 0, 0},
       {234, 128},
       {103, 128}},
      {"yuy2RowsToChroma420",
       yuy2RowsToChroma420,
       3,
       {0, 10, 0, 20, 0, 50, 0, 70},
       {0, 11, 0, 22, 0, 60, 0, 90},
       {11, 55},
       {21, 80}},
      {"uyvyRowsToChroma420",
       uyvyRowsToChroma420,
       3,
       {10, 0, 20, 0, 50, 0, 70, 0},
       {11, 0, 22, 0, 60, 0, 90, 0},
       {11, 55},
       {21, 80}},
  };
  for (const auto& [name, run, width, top, bottom, u, v] : kCases) {
    Bytes rows = top, found_u(u.size()), found_v(v.size());
    rows.insert(rows.end(), bottom.begin(), bottom.end());
    // The bottom row directly follows the top one, so the stride is the length of a row.
    run(rows.data(), top.size(), found_u.data(), found_v.data(), width);
    EXPECT_EQ(found_u, u) << name;
    EXPECT_EQ(found_v, v) << name;
  }
}

TEST(Rows, TakeChromaFromGroups) {
  const struct {
    void (*run)(const uint8_t* in, uint8_t* u, uint8_t* v, int width);
    int group;
  } kCases[] = {{bgraRowToChroma444, 1}, {bgraRowToChroma422, 2}, {bgraRowToChroma411, 4}};
  constexpr int kWidth = 7;  // the last groups are smaller
  const Bytes row = Noise<uint8_t>(4 * kWidth);
  for (const auto& [run, group] : kCases) {
    Bytes expected_u, expected_v;
    for (int x = 0; x < kWidth; x += group) {
      // Seven pixels in groups of four leave a group of three, which must be divided by 3.
      const int count = std::min(group, kWidth - x);
      int bgr[3] = {};
      for (int i = 0; i < 4 * count; ++i)
        if (i % 4 < 3) bgr[i % 4] += row[4 * x + i];
      const auto weigh = [&](const int* weights) {
        // Each channel is averaged and cut to a whole number before it is weighted; weighting the
        // sums would round differently.
        return Clamp((weights[0] * (bgr[0] / count) + weights[1] * (bgr[1] / count) + weights[2] * (bgr[2] / count) +
                      weights[3]) >>
                     8);
      };
      expected_u.push_back(weigh(kEncoding.u));
      expected_v.push_back(weigh(kEncoding.v));
    }
    Bytes u(expected_u.size()), v(u.size());
    run(row.data(), u.data(), v.data(), kWidth);
    EXPECT_EQ(u, expected_u) << group;
    EXPECT_EQ(v, expected_v) << group;
  }
}

// A colour as its channels in memory order, or as a little-endian word with that many bits of A, R, G and B.
Bytes InLayout(const Bytes& bgra, std::string_view layout) {
  // Digits sort before letters, so this separates names such as "BGRA" from bit counts such as
  // "0565".
  if (layout[0] >= 'A') return ConvertPixel<uint8_t>("BGRA", bgra.data(), layout, false);
  int word = 0;
  // Runs from alpha down to blue and keeps the top bits of each. A count of 0 shifts the byte out
  // entirely, so "0565" has no alpha: blue 0x40, green 0x80 and red 0xC0 make 0xC408, returned as
  // 0x08, 0xC4.
  for (int i = 0; i < 4; ++i) {
    const int bits = layout[i] - '0';
    word = word << bits | bgra[3 - i] >> (8 - bits);
  }
  return {static_cast<uint8_t>(word), static_cast<uint8_t>(word >> 8)};
}

using DecodeRow = void (*)(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint8_t* out, int width);

// Kernels for other arrangements of the samples, fed from planes.
template <auto kDecode, bool kVFirst>
void FromPairs(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint8_t* out, int width) {
  Bytes pairs;
  // An odd width still needs a whole pair for its last pixel.
  for (int i = 0; i < (width + 1) / 2; ++i) pairs.insert(pairs.end(), {kVFirst ? v[i] : u[i], kVFirst ? u[i] : v[i]});
  kDecode(y, pairs.data(), out, width);
}
template <DecodeRow kPack, auto kDecode>
void FromPacked(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint8_t* out, int width) {
  // Two pixels share four bytes. The input is built by the packing kernels, so a fault in those
  // shows up here as well; PackPairsOfPixels checks them alone.
  Bytes packed((width + 1) / 2 * 4);
  kPack(y, u, v, packed.data(), width);
  kDecode(packed.data(), out, width);
}

TEST(Rows, DecodeYuv) {
  const struct {
    const char* name;
    DecodeRow run;
    const char* layout;
    int share = 2;  // pixels for a chroma sample
  } kCases[] = {
      {"i420RowToARGB", i420RowToARGB, "ARGB"},
      {"i420RowToBGRA", i420RowToBGRA, "BGRA"},
      {"i420RowToRGBA", i420RowToRGBA, "RGBA"},
      {"i420RowToABGR", i420RowToABGR, "ABGR"},
      {"i420RowToBGR", i420RowToBGR, "BGR"},
      {"i420RowToRGB", i420RowToRGB, "RGB"},
      {"i420RowToRGB565", i420RowToRGB565, "0565"},
      {"i420RowToARGB1555", i420RowToARGB1555, "1555"},
      {"i420RowToARGB4444", i420RowToARGB4444, "4444"},
      {"i444RowToBGRA", i444RowToBGRA, "BGRA", 1},
      {"i411RowToBGRA", i411RowToBGRA, "BGRA", 4},
      {"nv12RowToBGRA", FromPairs<nv12RowToBGRA, false>, "BGRA"},
      {"nv21RowToBGRA", FromPairs<nv21RowToBGRA, true>, "BGRA"},
      {"nv21RowToRGBA", FromPairs<nv21RowToRGBA, true>, "RGBA"},
      {"nv12RowToRGB565", FromPairs<nv12RowToRGB565, false>, "0565"},
      {"nv21RowToRGB565", FromPairs<nv21RowToRGB565, true>, "0565"},
      {"yuy2RowToBGRA", FromPacked<i422RowToYUY2, yuy2RowToBGRA>, "BGRA"},
      {"uyvyRowToBGRA", FromPacked<i422RowToUYVY, uyvyRowToBGRA>, "BGRA"},
  };
  for (const auto& [name, run, layout, share] : kCases)
    for (int width : {1, 6, 16, 35}) {
      const Bytes y = Noise<uint8_t>(width), u = Noise<uint8_t>(width), v = Noise<uint8_t>(width);
      Bytes expected;
      for (int x = 0; x < width; ++x) {
        // The added 128 rounds the later shift by 8. With neutral chroma the pixel is grey with
        // the value of its luma; y = 100 and u = 138 give a blue of (25728 + 5450) >> 8 = 121.
        // Results outside 0 to 255 are clamped.
        const int luma = 256 * y[x] + 128, blue = u[x / share] - 128, red = v[x / share] - 128;
        const Bytes pixel = InLayout({Clamp((luma + 545 * blue) >> 8), Clamp((luma - 55 * blue - 97 * red) >> 8),
                                      Clamp((luma + 328 * red) >> 8), 255},
                                     layout);
        expected.insert(expected.end(), pixel.begin(), pixel.end());
      }
      Bytes found(expected.size());
      run(y.data(), u.data(), v.data(), found.data(), width);
      EXPECT_EQ(found, expected) << name << ", width " << width;
    }
}

TEST(Rows, PackPairsOfPixels) {
  const Bytes y = {1, 2, 3}, u = {10, 11}, v = {20, 21};
  Bytes packed(8), found_u(2), found_v(2);
  i422RowToYUY2(y.data(), u.data(), v.data(), packed.data(), 3);
  // The third pixel has no partner, so its luma fills both places of the last group.
  EXPECT_EQ(packed, (Bytes{1, 10, 2, 20, 3, 11, 3, 21}));
  yuy2RowToChroma422(packed.data(), found_u.data(), found_v.data(), 3);
  EXPECT_EQ(found_u, u);
  EXPECT_EQ(found_v, v);
  i422RowToUYVY(y.data(), u.data(), v.data(), packed.data(), 3);
  EXPECT_EQ(packed, (Bytes{10, 1, 20, 2, 11, 3, 21, 3}));
  // The outputs are exchanged on purpose: both arrays already hold the right samples from the call
  // above, and a kernel that wrote nothing would pass otherwise.
  uyvyRowToChroma422(packed.data(), found_v.data(), found_u.data(), 3);
  EXPECT_EQ(found_v, u);
  EXPECT_EQ(found_u, v);
}

TEST(Rows, RearrangeChroma) {
  const Bytes first = {1, 2, 3}, second = {4, 5, 6};
  Bytes pairs(6), a(3), b(3);
  interleaveChromaRow(first.data(), second.data(), pairs.data(), 3);
  EXPECT_EQ(pairs, (Bytes{1, 4, 2, 5, 3, 6}));
  deinterleaveChromaRow(pairs.data(), a.data(), b.data(), 3);
  EXPECT_EQ(a, first);
  EXPECT_EQ(b, second);
  // Splits the pairs and reverses each plane in one pass; the width counts pairs, not bytes.
  reverseChromaRowToPlanes(pairs.data(), a.data(), b.data(), 3);
  EXPECT_EQ(a, (Bytes{3, 2, 1}));
  EXPECT_EQ(b, (Bytes{6, 5, 4}));
  reverseByteRow(first.data(), a.data(), 3);
  EXPECT_EQ(a, (Bytes{3, 2, 1}));
  Bytes pixels = {1, 2, 3, 4, 5, 6, 7, 8}, turned(8);
  // The order of the pixels turns round, the bytes within each stay in order.
  reversePixelRow(pixels.data(), turned.data(), 2);
  EXPECT_EQ(turned, (Bytes{5, 6, 7, 8, 1, 2, 3, 4}));
}

TEST(Rows, CopyAndFill) {
  Bytes row(5);
  fillBytes(row.data(), 7, 4);
  EXPECT_EQ(row, (Bytes{7, 7, 7, 7, 0}));
  copyBytes(Bytes{1, 2, 3}.data(), row.data() + 1, 3);
  EXPECT_EQ(row, (Bytes{7, 1, 2, 3, 0}));
  Bytes pixels(18);  // a column of two, nine bytes apart
  // The lowest byte of the value comes first in memory. The second pixel starts at byte 9, so the
  // kernel must not rely on aligned addresses.
  fillPixels32(pixels.data(), 0x04030201, 1, 9, 2);
  EXPECT_EQ(pixels, (Bytes{1, 2, 3, 4, 0, 0, 0, 0, 0, 1, 2, 3, 4, 0, 0, 0, 0, 0}));
}

TEST(Rows, BlendTwoRows) {
  const struct {
    const char* name;
    void (*run)(const uint8_t* a, const uint8_t* b, uint8_t* out, int width);
    Bytes a, b, out;
  } kCases[] = {
      {"transparent front", compositeBGRARow, {0, 0, 0, 0}, {10, 20, 30, 4}, {10, 20, 30, 255}},
      {"translucent front", compositeBGRARow, {10, 20, 30, 64}, {100, 200, 48, 4}, {85, 170, 66, 255}},
      {"opaque front", compositeBGRARow, {1, 2, 3, 255}, {10, 20, 30, 4}, {1, 2, 3, 255}},
      {"bgraRowsMultiply", bgraRowsMultiply, {255, 255, 254, 128}, {255, 128, 200, 255}, {254, 127, 199, 127}},
      {"bgraRowsAdd", bgraRowsAdd, {200, 1, 0, 255}, {100, 2, 0, 255}, {255, 3, 0, 255}},
      {"bgraRowsSubtract", bgraRowsSubtract, {100, 3, 0, 255}, {200, 1, 0, 255}, {0, 2, 0, 0}},
  };
  for (const auto& [name, run, a, b, out] : kCases) {
    Bytes found(17 * 4);
    run(Repeat(a, 17).data(), Repeat(b, 17).data(), found.data(), 17);
    EXPECT_EQ(found, Repeat(out, 17)) << name;
  }
  const Bytes rows = {10, 20, 30, 40, 11, 40, 50, 60};
  Bytes out(4);
  // Averages two rows that lie 4 bytes apart, halves going up: 10 and 11 give 11.
  averageRowPair(rows.data(), 4, out.data(), 4);
  EXPECT_EQ(out, (Bytes{11, 30, 40, 50}));
  blendBGRARowPair(out.data(), rows.data(), 4, 1, 0);
  EXPECT_EQ(out, (Bytes{10, 20, 30, 40}));
  // The fraction is in 256ths: 64 is a quarter of the way to the second row, so 20 and 40 give 25.
  // At 0 and 256 one row is taken unchanged.
  blendBGRARowPair(out.data(), rows.data(), 4, 1, 64);
  EXPECT_EQ(out, (Bytes{10, 25, 35, 45}));
  blendBGRARowPair(out.data(), rows.data(), 4, 1, 256);
  EXPECT_EQ(out, (Bytes{11, 40, 50, 60}));
}

TEST(Rows, ChangeColours) {
  Bytes photo = {255, 255, 255, 7, 100, 200, 50, 8};
  bgraRowSepia(photo.data(), 2);
  EXPECT_EQ(photo, (Bytes{239, 255, 255, 7, 133, 172, 191, 8}));
  // Three rows of weights for blue, green, red and alpha, where 128 would be one: blue is (200 *
  // 64 + 100 * 32) >> 7 = 125. A negative sum becomes 0, and alpha is read but not changed.
  const int8_t matrix[] = {64, 32, 0, 0, 0, -127, 0, 0, 0, 16, 8, 127};
  Bytes pixels = {200, 100, 40, 7, 0, 0, 160, 100};
  bgraRowColorMatrix(pixels.data(), matrix, 2);
  EXPECT_EQ(pixels, (Bytes{125, 0, 21, 7, 0, 0, 109, 100}));
  Bytes table(1024);
  // The table has four bytes for each value, one for each channel. Here value v in channel c
  // becomes v + c, so red 21 turns into 23 and alpha 7 into 10; a mix-up of channels would show.
  for (int i = 0; i < 1024; ++i) table[i] = static_cast<uint8_t>(i / 4 + i % 4);
  bgraRowColorTable(pixels.data(), table.data(), 2);
  EXPECT_EQ(pixels, (Bytes{125, 1, 23, 10, 0, 1, 111, 103}));
  // Each colour becomes value / 64 * 64 + 32, the middle of its step: 125 gives 96 and 23 gives
  // 32. The division is done by multiplying with 65536 / 64 and dropping 16 bits. Alpha stays.
  bgraRowQuantize(pixels.data(), 65536 / 64, 64, 32, 2);
  EXPECT_EQ(pixels, (Bytes{96, 32, 32, 10, 32, 32, 96, 103}));
  Bytes out(8);
  // The bytes of the colour scale alpha, red, green and blue from the top down: 0xFF keeps green
  // at 200, and 0x20 takes alpha from 100 to 12.
  bgraRowShade(Bytes{255, 200, 255, 100, 128, 0, 100, 255}.data(), out.data(), 2, 0x20'40'FF'80);
  EXPECT_EQ(out, (Bytes{128, 200, 64, 12, 64, 0, 25, 32}));
  // Entry i names the input byte for output byte i, so bytes may be repeated or left out.
  const uint8_t order[] = {3, 0, 0, 2};
  permuteBGRARow(Bytes{1, 2, 3, 4, 5, 6, 7, 8}.data(), out.data(), order, 2);
  EXPECT_EQ(out, (Bytes{4, 1, 1, 3, 8, 5, 5, 7}));
  Bytes picked(3);
  // The selector holds two offsets into eight bytes, the lower byte first: 2 and 6, then 10 for
  // the next group. The width is odd, so the last offset, 14, must not be read, as the input ends
  // at 12.
  pickBytesRow(Bytes{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}.data(), picked.data(), 0x0602, 3);
  EXPECT_EQ(picked, (Bytes{3, 7, 11}));
}

TEST(Rows, FindEdges) {
  const Bytes top = {1, 2, 3, 5}, middle = {0, 0, 10, 20}, bottom = {0, 10, 0, 7}, step = {0, 0, 255, 255};
  Bytes edges(2), pixels(8);
  // Each output needs three columns, so the rows are two bytes longer than the width. The first is
  // |(1 - 3) + 2 * (0 - 10) + (0 - 0)| = 22: the sign is dropped, and large values stop at 255.
  grayRowsSobelX(top.data(), middle.data(), bottom.data(), edges.data(), 2);
  EXPECT_EQ(edges, (Bytes{22, 40}));
  grayRowsSobelX(step.data(), step.data(), step.data(), edges.data(), 2);
  EXPECT_EQ(edges, (Bytes{255, 255}));
  // The middle row has weight zero and is not passed: |(1 - 0) + 2 * (2 - 10) + (3 - 0)| = 12.
  grayRowsSobelY(top.data(), bottom.data(), edges.data(), 2);
  EXPECT_EQ(edges, (Bytes{12, 4}));
  const uint8_t x[] = {200, 10}, y[] = {100, 20};
  // Blue shows y, red shows x and green their sum, which stops at 255.
  sobelXYRowsToBGRA(x, y, pixels.data(), 2);
  EXPECT_EQ(pixels, (Bytes{100, 255, 200, 255, 20, 30, 10, 255}));
  sobelRowsToBGRA(x, y, pixels.data(), 2);
  EXPECT_EQ(pixels, (Bytes{255, 255, 255, 255, 30, 30, 30, 255}));
}

// An image of three rows and three columns, each pixel ten times its column in byte 0 and its row in byte 1.
TEST(Rows, AverageBoxes) {
  // Each row of sums has four numbers for a column of zeros and for each of the three pixels, 16
  // in all. The first row is zero as well, so that boxes at the edge need no special case.
  std::vector<int32_t> sums[4] = {std::vector<int32_t>(16), {}, {}, {}};
  for (int row = 0; row < 3; ++row) {
    Bytes pixels;
    for (int x = 0; x < 3; ++x) pixels.insert(pixels.end(), {uint8_t(10 * x), uint8_t(row), 0, 255});
    sums[row + 1].resize(16);
    // Starting 4 numbers in leaves the column of zeros in front untouched.
    integralImageRow(pixels.data(), sums[row + 1].data() + 4, sums[row].data() + 4, 3);
  }
  Bytes means(8);
  // The box is the difference of sums two rows and 8 numbers, or two pixels, apart, divided by its
  // 4 pixels. Rows 1 and 2 average 1.5, which is cut to 1; columns 0 and 1 give (0 + 10) / 2 = 5.
  integralRowsToBoxMean(sums[1].data(), sums[3].data(), 8, 4, means.data(), 2);
  EXPECT_EQ(means, (Bytes{5, 1, 0, 255, 15, 1, 0, 255}));
}

TEST(Rows, SampleAlongALine) {
  Bytes image(3 * 12), out(12);
  // Pixel i holds its own number in byte 0, so the output names the pixel that was read.
  for (int i = 0; i < 9; ++i) image[4 * i] = static_cast<uint8_t>(i);
  // Starts at (2.5, 0) and moves by (-0.75, 1). The fractions are cut off: (2, 0), (1, 1) and (1,
  // 2) are pixels 2, 4 and 7 in rows of three.
  sampleBGRAAlongLine(image.data(), 12, out.data(), 2.5f, 0, -0.75f, 1, 3);
  EXPECT_EQ(out[0], 2);
  EXPECT_EQ(out[4], 4);
  EXPECT_EQ(out[8], 7);
}

}  // namespace
}  // namespace imgbase
