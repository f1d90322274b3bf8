#include <gtest/gtest.h>

#include <vector>

#include "image/sdk_framework/pixel_rows.h"
#include "image/sdk_framework/yuv_rows.h"

namespace imgbase {
namespace {

using Bytes = std::vector<uint8_t>;

template <class T>
std::vector<T> Repeat(const std::vector<T>& values, int times) {
  std::vector<T> row;
  for (int i = 0; i < times; ++i) row.insert(row.end(), values.begin(), values.end());
  return row;
}

// One pixel, and what it becomes.
struct PixelCase {
  const char* name;
  void (*run)(const uint8_t* in, uint8_t* out, int width);
  Bytes in, out;
};

TEST(Rows, ConvertEachPixel) {
  const PixelCase kCases[] = {
      {"bgraRowToLuma", bgraRowToLuma, {255, 0, 0, 9}, {29}},
      {"bgraRowToLuma", bgraRowToLuma, {255, 255, 255, 9}, {254}},
      {"argbRowToLuma", argbRowToLuma, {9, 255, 255, 0}, {225}},
      {"rgbaRowToLuma", rgbaRowToLuma, {0, 0, 255, 9}, {29}},
      {"abgrRowToLuma", abgrRowToLuma, {9, 255, 0, 0}, {29}},
      {"bgrRowToLuma", bgrRowToLuma, {0, 255, 255}, {225}},
      {"rgbRowToLuma", rgbRowToLuma, {255, 255, 0}, {225}},
      {"bgraRowToLumaJfif", bgraRowToLumaJfif, {255, 255, 255, 9}, {255}},
      {"rgb565RowToLuma", rgb565RowToLuma, {0xFF, 0xFF}, {254}},
      {"argb1555RowToLuma", argb1555RowToLuma, {0x1F, 0x80}, {29}},
      {"argb4444RowToLuma", argb4444RowToLuma, {0x0F, 0x00}, {29}},
      {"bgrRowToBGRA", bgrRowToBGRA, {1, 2, 3}, {1, 2, 3, 255}},
      {"rgbRowToBGRA", rgbRowToBGRA, {1, 2, 3}, {3, 2, 1, 255}},
      {"rgb565RowToBGRA", rgb565RowToBGRA, {0x00, 0xF8}, {0, 0, 255, 255}},
      {"rgb565RowToBGRA", rgb565RowToBGRA, {0x41, 0x08}, {8, 8, 8, 255}},
      {"argb1555RowToBGRA", argb1555RowToBGRA, {0x00, 0x80}, {0, 0, 0, 255}},
      {"argb1555RowToBGRA", argb1555RowToBGRA, {0xFF, 0x7F}, {255, 255, 255, 0}},
      {"argb4444RowToBGRA", argb4444RowToBGRA, {0x34, 0x12}, {68, 51, 34, 17}},
      {"bgraRowToBGR", bgraRowToBGR, {1, 2, 3, 4}, {1, 2, 3}},
      {"bgraRowToRGB", bgraRowToRGB, {1, 2, 3, 4}, {3, 2, 1}},
      {"bgraRowToRGB565", bgraRowToRGB565, {0x40, 0x80, 0xC0, 0x80}, {0x08, 0xC4}},
      {"bgraRowToARGB1555", bgraRowToARGB1555, {0x40, 0x80, 0xC0, 0x80}, {0x08, 0xE2}},
      {"bgraRowToARGB1555", bgraRowToARGB1555, {0x40, 0x80, 0xC0, 0x7F}, {0x08, 0x62}},
      {"bgraRowToARGB4444", bgraRowToARGB4444, {0x40, 0x80, 0xC0, 0xFF}, {0x84, 0xFC}},
      {"grayRowToBGRA", grayRowToBGRA, {7}, {7, 7, 7, 255}},
      {"i400RowToBGRA", i400RowToBGRA, {7}, {7, 7, 7, 255}},
      {"yuy2RowToLuma", yuy2RowToLuma, {1, 2}, {1}},
      {"uyvyRowToLuma", uyvyRowToLuma, {1, 2}, {2}},
      {"premultiplyBGRARow", premultiplyBGRARow, {10, 20, 30, 255}, {10, 20, 30, 255}},
      {"premultiplyBGRARow", premultiplyBGRARow, {10, 20, 30, 0}, {0, 0, 0, 0}},
      {"unpremultiplyBGRARow", unpremultiplyBGRARow, {10, 20, 255, 255}, {10, 20, 255, 255}},
      {"unpremultiplyBGRARow", unpremultiplyBGRARow, {64, 200, 0, 128}, {128, 255, 0, 128}},
      {"unpremultiplyBGRARow", unpremultiplyBGRARow, {64, 200, 0, 0}, {0, 0, 0, 0}},
      {"bgraRowGrayscale", bgraRowGrayscale, {255, 255, 255, 4}, {255, 255, 255, 4}},
  };
  for (const auto& [name, run, in, out] : kCases) {
    for (int width : {0, 1, 15, 16, 17, 33}) {
      Bytes expected = Repeat(out, width), found(expected.size() + 1, 0xEE);
      expected.push_back(0xEE);
      run(Repeat(in, width).data(), found.data(), width);
      EXPECT_EQ(found, expected) << name << ", width " << width;
    }
  }
}

struct ChromaCase {
  const char* name;
  void (*run)(const uint8_t* in, int stride, uint8_t* u, uint8_t* v, int width);
  int width;
  Bytes top, bottom, u, v;
};

TEST(Rows, TakeChromaFromBlocks) {
  const Bytes dark = {200, 100, 50, 0, 0, 0, 0, 0}, light = {100, 50, 25, 0, 1, 1, 1, 0};
  const ChromaCase kCases[] = {
      {"bgraRowsToChroma420", bgraRowsToChroma420, 2, dark, light, {147}, {113}},
      {"bgraRowsToChroma420Jfif", bgraRowsToChroma420Jfif, 2, dark, light, {150}, {116}},
      {"odd column", bgraRowsToChroma420, 1, {10, 20, 30, 0}, {11, 21, 31, 0}, {122}, {135}},
      {"saturated", argbRowsToChroma420, 1, {0, 255, 0, 0}, {0, 255, 0, 0}, {90}, {255}},
      {"rgbaRowsToChroma420", rgbaRowsToChroma420, 1, {0, 0, 255, 0}, {0, 0, 255, 0}, {240}, {102}},
      {"abgrRowsToChroma420", abgrRowsToChroma420, 1, {0, 255, 0, 0}, {0, 255, 0, 0}, {240}, {102}},
      {"bgrRowsToChroma420", bgrRowsToChroma420, 1, {255, 0, 0}, {255, 0, 0}, {240}, {102}},
      {"rgbRowsToChroma420", rgbRowsToChroma420, 1, {0, 0, 255}, {0, 0, 255}, {240}, {102}},
      {"white RGB565, odd", rgb565RowsToChroma420, 3, Bytes(6, 255), Bytes(6, 255), {127, 127}, {125, 126}},
      {"blue ARGB1555", argb1555RowsToChroma420, 1, {0x1F, 0}, {0x1F, 0}, {238}, {103}},
      {"blue ARGB4444", argb4444RowsToChroma420, 1, {0x0F, 0}, {0x0F, 0}, {236}, {103}},
      {"yuy2RowsToChroma420", yuy2RowsToChroma420, 2, {0, 10, 0, 20}, {0, 11, 0, 22}, {11}, {21}},
      {"uyvyRowsToChroma420", uyvyRowsToChroma420, 2, {10, 0, 20, 0}, {11, 0, 22, 0}, {11}, {21}},
  };
  for (const auto& [name, run, width, top, bottom, u, v] : kCases) {
    Bytes rows = top, found_u(u.size()), found_v(v.size());
    rows.insert(rows.end(), bottom.begin(), bottom.end());
    run(rows.data(), top.size(), found_u.data(), found_v.data(), width);
    EXPECT_EQ(found_u, u) << name;
    EXPECT_EQ(found_v, v) << name;
  }
  // Groups of one row: the last one has three pixels.
  Bytes row(7 * 4), u(2), v(2);
  row[16] = 50, row[20] = 61, row[24] = 70;
  bgraRowToChroma411(row.data(), u.data(), v.data(), 7);
  EXPECT_EQ(u, (Bytes{128, 154}));
}

TEST(Rows, DecodeYuv) {
  const Bytes y = {100, 100, 100}, u = {50, 50}, v = {200, 200}, uv = {50, 200, 50, 200}, vu = {200, 50, 200, 50};
  const struct {
    const char* name;
    void (*run)(const uint8_t* y, const uint8_t* u, const uint8_t* v, uint8_t* out, int width);
    Bytes pixel;
  } kPlanar[] = {
      {"i420RowToARGB", i420RowToARGB, {255, 192, 89, 0}},    {"i420RowToBGRA", i420RowToBGRA, {0, 89, 192, 255}},
      {"i420RowToRGBA", i420RowToRGBA, {192, 89, 0, 255}},    {"i420RowToABGR", i420RowToABGR, {255, 0, 89, 192}},
      {"i420RowToBGR", i420RowToBGR, {0, 89, 192}},           {"i420RowToRGB", i420RowToRGB, {192, 89, 0}},
      {"i420RowToRGB565", i420RowToRGB565, {0xC0, 0xC2}},     {"i420RowToARGB4444", i420RowToARGB4444, {0x50, 0xFC}},
      {"i420RowToARGB1555", i420RowToARGB1555, {0x60, 0xE1}}, {"i411RowToBGRA", i411RowToBGRA, {0, 89, 192, 255}},
  };
  for (const auto& [name, run, pixel] : kPlanar) {
    Bytes out(3 * pixel.size());
    run(y.data(), u.data(), v.data(), out.data(), 3);
    EXPECT_EQ(out, Repeat(pixel, 3)) << name;
  }
  const struct {
    const char* name;
    void (*run)(const uint8_t* y, const uint8_t* pairs, uint8_t* out, int width);
    const Bytes& pairs;
    Bytes pixel;
  } kPairs[] = {
      {"nv12RowToBGRA", nv12RowToBGRA, uv, {0, 89, 192, 255}}, {"nv21RowToBGRA", nv21RowToBGRA, vu, {0, 89, 192, 255}},
      {"nv21RowToRGBA", nv21RowToRGBA, vu, {192, 89, 0, 255}}, {"nv12RowToRGB565", nv12RowToRGB565, uv, {0xC0, 0xC2}},
      {"nv21RowToRGB565", nv21RowToRGB565, vu, {0xC0, 0xC2}},  {"exchanged", nv21RowToBGRA, uv, {253, 114, 0, 255}},
  };
  for (const auto& [name, run, pairs, pixel] : kPairs) {
    Bytes out(3 * pixel.size());
    run(y.data(), pairs.data(), out.data(), 3);
    EXPECT_EQ(out, Repeat(pixel, 3)) << name;
  }
  Bytes out(12), packed(8);
  const Bytes expected = Repeat<uint8_t>({0, 89, 192, 255}, 3);
  i422RowToYUY2(y.data(), u.data(), v.data(), packed.data(), 3);
  EXPECT_EQ(packed, Repeat<uint8_t>({100, 50, 100, 200}, 2));
  yuy2RowToBGRA(packed.data(), out.data(), 3);
  EXPECT_EQ(out, expected);
  i422RowToUYVY(y.data(), u.data(), v.data(), packed.data(), 3);
  uyvyRowToBGRA(packed.data(), out.data(), 3);
  EXPECT_EQ(out, expected);
  // Every fourth pixel begins a new sample here.
  const Bytes samples = {50, 128}, four = Bytes(5, 100);
  out.resize(20);
  i411RowToBGRA(four.data(), samples.data(), samples.data(), out.data(), 5);
  EXPECT_EQ(out[12], out[0]);
  EXPECT_EQ(out[16], 100);
}

TEST(Rows, RearrangeChroma) {
  const Bytes first = {1, 2, 3}, second = {4, 5, 6};
  Bytes pairs(6), a(3), b(3);
  interleaveChromaRow(first.data(), second.data(), pairs.data(), 3);
  EXPECT_EQ(pairs, (Bytes{1, 4, 2, 5, 3, 6}));
  deinterleaveChromaRow(pairs.data(), a.data(), b.data(), 3);
  EXPECT_EQ(a, first);
  EXPECT_EQ(b, second);
  reverseChromaRowToPlanes(pairs.data(), a.data(), b.data(), 3);
  EXPECT_EQ(a, (Bytes{3, 2, 1}));
  EXPECT_EQ(b, (Bytes{6, 5, 4}));
  reverseByteRow(first.data(), a.data(), 3);
  EXPECT_EQ(a, (Bytes{3, 2, 1}));
  Bytes pixels = {1, 2, 3, 4, 5, 6, 7, 8}, turned(8);
  reversePixelRow(pixels.data(), turned.data(), 2);
  EXPECT_EQ(turned, (Bytes{5, 6, 7, 8, 1, 2, 3, 4}));
}

TEST(Rows, BlendTwoRows) {
  const struct {
    const char* name;
    void (*run)(const uint8_t* a, const uint8_t* b, uint8_t* out, int width);
    Bytes a, b, out;
  } kCases[] = {
      {"transparent front", compositeBGRARow, {0, 0, 0, 0}, {10, 20, 30, 4}, {10, 20, 30, 255}},
      {"opaque front", compositeBGRARow, {1, 2, 3, 255}, {10, 20, 30, 4}, {1, 2, 3, 255}},
      {"bgraRowsMultiply", bgraRowsMultiply, {255, 255, 9, 128}, {255, 128, 0, 255}, {254, 127, 0, 127}},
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
  averageRowPair(rows.data(), 4, out.data(), 4);
  EXPECT_EQ(out, (Bytes{11, 30, 40, 50}));
  blendBGRARowPair(out.data(), rows.data(), 4, 1, 0);
  EXPECT_EQ(out, (Bytes{10, 20, 30, 40}));
  blendBGRARowPair(out.data(), rows.data(), 4, 1, 256);
  EXPECT_EQ(out, (Bytes{11, 40, 50, 60}));
}

TEST(Rows, ChangeColours) {
  Bytes white = {255, 255, 255, 7}, gray = {100, 100, 100, 7}, out(4);
  bgraRowSepia(white.data(), 1);
  EXPECT_EQ(white, (Bytes{239, 255, 255, 7}));
  bgraRowSepia(gray.data(), 1);
  EXPECT_EQ(gray, (Bytes{93, 121, 134, 7}));
  const int8_t diagonal[] = {127, 0, 0, 0, 0, -127, 0, 0, 0, 0, 127, 0};
  Bytes pixel = {255, 100, 100, 7};
  bgraRowColorMatrix(pixel.data(), diagonal, 1);
  EXPECT_EQ(pixel, (Bytes{253, 0, 99, 7}));
  Bytes table(1024);
  for (int i = 0; i < 1024; ++i) table[i] = static_cast<uint8_t>(i / 4 + i % 4);
  bgraRowColorTable(pixel.data(), table.data(), 1);
  EXPECT_EQ(pixel, (Bytes{253, 1, 101, 10}));
  bgraRowQuantize(pixel.data(), 65536 / 64, 64, 32, 1);
  EXPECT_EQ(pixel, (Bytes{224, 32, 96, 10}));
  bgraRowShade(Bytes{255, 200, 255, 100}.data(), out.data(), 1, 0x00'80'FF'80);
  EXPECT_EQ(out, (Bytes{128, 200, 128, 0}));
  const uint8_t order[] = {3, 0, 0, 2};
  permuteBGRARow(Bytes{1, 2, 3, 4}.data(), out.data(), order, 1);
  EXPECT_EQ(out, (Bytes{4, 1, 1, 3}));
  Bytes picked(3);
  pickBytesRow(Bytes{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}.data(), picked.data(), 0x0602, 3);
  EXPECT_EQ(picked, (Bytes{3, 7, 11}));
}

TEST(Rows, FindEdges) {
  const Bytes step = {0, 0, 255, 255}, flat = {9, 9, 9, 9};
  Bytes edges(2), pixel(4);
  grayRowsSobelX(step.data(), step.data(), step.data(), edges.data(), 2);
  EXPECT_EQ(edges, (Bytes{255, 255}));
  grayRowsSobelY(step.data(), step.data(), edges.data(), 2);
  EXPECT_EQ(edges, (Bytes{0, 0}));
  grayRowsSobelY(flat.data(), Bytes{10, 10, 10, 10}.data(), edges.data(), 2);
  EXPECT_EQ(edges, (Bytes{4, 4}));
  const uint8_t x = 200, y = 100;
  sobelXYRowsToBGRA(&x, &y, pixel.data(), 1);
  EXPECT_EQ(pixel, (Bytes{100, 255, 200, 255}));
  sobelRowsToBGRA(&x, &y, pixel.data(), 1);
  EXPECT_EQ(pixel, (Bytes{255, 255, 255, 255}));
}

// An image of three rows and three columns, each pixel ten times its column in byte 0 and its row in byte 1.
TEST(Rows, AverageBoxes) {
  std::vector<int32_t> sums[4] = {std::vector<int32_t>(16), {}, {}, {}};
  for (int row = 0; row < 3; ++row) {
    Bytes pixels;
    for (int x = 0; x < 3; ++x) pixels.insert(pixels.end(), {uint8_t(10 * x), uint8_t(row), 0, 255});
    sums[row + 1].resize(16);
    integralImageRow(pixels.data(), sums[row + 1].data() + 4, sums[row].data() + 4, 3);
  }
  Bytes means(8);
  integralRowsToBoxMean(sums[1].data(), sums[3].data(), 8, 4, means.data(), 2);
  EXPECT_EQ(means, (Bytes{5, 1, 0, 255, 15, 1, 0, 255}));
}

TEST(Rows, SampleAlongALine) {
  Bytes image(3 * 12), out(12);
  for (int i = 0; i < 9; ++i) image[4 * i] = static_cast<uint8_t>(i);
  sampleBGRAAlongLine(image.data(), 12, out.data(), 0.5f, 0, 0.75f, 1, 3);
  EXPECT_EQ(out[0], 0);
  EXPECT_EQ(out[4], 4);
  EXPECT_EQ(out[8], 8);
}

}  // namespace
}  // namespace imgbase
