/*
 * Checks colour conversions by running each kernel from tables that name its channel order and
 * plane layout. Shared helpers get the expected fixed-point numbers, while small adapters give
 * kernels with other parameter lists the one signature that the tables hold. Video range entry
 * points, full range row kernels and unscaled kernels have constants of their own. Further tests
 * fix known colours, the place of planes in a buffer with a gap, and the log records left by
 * refused arguments.
 */
#include "image/vrkcv/colour.h"

#include <gmock/gmock.h>

#include "base/vrk_log.h"
#include "image/imgcore/colour_check.h"
#include "image/vrkcv/yuv_rows.h"

namespace vrk::cv::arm {
namespace {

using namespace colour_check;
using u8 = unsigned char;

// The two strings give the channel order in memory on either side, with Y for a single gray
// channel. They have to agree with the channel counts in the template arguments of the kernel.
template <class T>
struct Conversion {
  const char* name;
  Kernel<T> run;
  const char *from, *to;
};

// Being a template, the table is written once and instantiated for bytes and for floats.
template <class T>
const Conversion<T> kConversions[] = {
    {"BGR2RGB", BGR2RGB<T, 3, 3>, "BGR", "RGB"},       {"RGB2BGR", RGB2BGR<T, 3, 3>, "RGB", "BGR"},
    {"BGR2RGBA", BGR2RGBA<T, 3, 4>, "BGR", "RGBA"},    {"RGB2BGRA", RGB2BGRA<T, 3, 4>, "RGB", "BGRA"},
    {"BGRA2RGB", BGRA2RGB<T, 4, 3>, "BGRA", "RGB"},    {"RGBA2BGR", RGBA2BGR<T, 4, 3>, "RGBA", "BGR"},
    {"BGRA2RGBA", BGRA2RGBA<T, 4, 4>, "BGRA", "RGBA"}, {"RGBA2BGRA", RGBA2BGRA<T, 4, 4>, "RGBA", "BGRA"},
    {"BGR2BGRA", BGR2BGRA<T, 3, 4>, "BGR", "BGRA"},    {"BGRA2BGR", BGRA2BGR<T, 4, 3>, "BGRA", "BGR"},
    {"BGR2ABGR", BGR2ABGR<T, 3, 4>, "BGR", "ABGR"},    {"ABGR2BGR", ABGR2BGR<T, 4, 3>, "ABGR", "BGR"},
    {"BGR2GRAY", BGR2GRAY<T, 3, 1>, "BGR", "Y"},       {"BGRA2GRAY", BGRA2GRAY<T, 4, 1>, "BGRA", "Y"},
    {"RGB2GRAY", RGB2GRAY<T, 3, 1>, "RGB", "Y"},       {"RGBA2GRAY", RGBA2GRAY<T, 4, 1>, "RGBA", "Y"},
    {"ABGR2GRAY", ABGR2GRAY<T, 4, 1>, "ABGR", "Y"},    {"GRAY2BGR", GRAY2BGR<T, 1, 3>, "Y", "BGR"},
    {"GRAY2RGB", GRAY2RGB<T, 1, 3>, "Y", "RGB"},       {"GRAY2BGRA", GRAY2BGRA<T, 1, 4>, "Y", "BGRA"},
    {"GRAY2RGBA", GRAY2RGBA<T, 1, 4>, "Y", "RGBA"},    {"GRAY2ABGR", GRAY2ABGR<T, 1, 4>, "Y", "ABGR"},
};

TEST(PortableColour, ReordersChannelsAndWeighsGray) {
  for (const auto& row : kConversions<u8>) ExpectConversion(row.name, row.run, row.from, row.to);
  for (const auto& row : kConversions<float>) ExpectConversion(row.name, row.run, row.from, row.to);
}

// The low byte comes first: {0x00, 0xF8} is 0xF800, whose top five bits are red, 31 * 8 = 248. The
// freed low bits stay zero, so full red is 248 and full green 63 * 4 = 252, not 255.
TEST(PortableColour, ReadsLittleEndianRgb565) {
  struct {
    u8 in[2], bgr[3], gray;
  } const kCases[] = {{{0x1F, 0x00}, {248, 0, 0}, 28},
                      {{0x00, 0xF8}, {0, 0, 248}, 75},
                      {{0xE0, 0x07}, {0, 252, 0}, 148},
                      {{0x21, 0x08}, {8, 4, 8}, 6}};
  for (const auto& [in, bgr, gray] : kCases) {
    u8 colour[3], gray_out;
    RGB5652BGR<u8, 2, 3>(1, 1, 2, in, 3, colour);
    RGB5652GRAY<u8, 2, 1>(1, 1, 2, in, 1, &gray_out);
    EXPECT_THAT(colour, testing::ElementsAreArray(bgr));
    EXPECT_EQ(gray_out, gray);
  }
}

// A luma of 100 gives 74 * (100 - 16) = 6216. The chroma terms and 32 for rounding are added
// before the shift by 6; the end of ConvertsKnownColours has a full example.
constexpr Decoding kVideoDecoding = {6, 74, 16, 129, -25, -52, 102, 32};
// The weights stand in the order blue, green, red, followed by offset and rounding in one number:
// 2112 = 16 * 128 + 64 and 16448 = 128 * 128 + 64. Black thus becomes 16 with a chroma of 128.
constexpr Encoding kVideoEncoding = {7, {13, 65, 33, 2112}, 7, {56, -37, -19, 16448}, {-9, -47, 56, 16448}};
// A luma factor of 64 with a shift of 6 is exactly one, and nothing is taken off first, so gray
// passes through unchanged.
constexpr Decoding kFullRangeDecoding = {6, 64, 0, 113, -22, -46, 90, 32};
// The luma weights add up to 128, so white stays (128 * 255 + 64) >> 7 = 255. The offset is just
// the rounding half.
constexpr Encoding kFullRangeEncoding = {7, {15, 75, 38, 64}, 7, {64, -42, -22, 16448}, {-10, -54, 64, 16448}};
// The last number is 0 instead of 32, so results are cut rather than rounded, and the chroma
// factors differ from the full range ones.
constexpr Decoding kUnscaledDecoding = {6, 64, 0, 110, -24, -44, 86, 0};

// First and last width are the same, which leaves a single width to try.
constexpr Sweep kOneSize = {.odd_sizes = false, .first_width = 18, .last_width = 18};

// The kernels under an entry point, over an image in one buffer with pairs or with U and V rows of half the stride.
template <auto kRows>
void FromBuffer(int height, int width, int in_stride, const u8* in, int out_stride, u8* out) {
  const u8* chroma = in + height * in_stride;
  // The row kernels have a slot for each chroma plane. Interleaved pairs are one plane, so both
  // slots get the same pointer.
  kRows(height, width, in_stride, in, in_stride, chroma, in_stride, chroma, out_stride, out);
}
template <auto kRows>
void FromPlanes(int height, int width, int in_stride, const u8* in, int out_stride, u8* out) {
  const int luma = height * in_stride, half = in_stride / 2;
  // Half the rows at half the stride take a quarter of the luma size, so the second chroma plane
  // starts at 5/4. With 6 rows and a stride of 8 the planes lie at 48 and 60.
  kRows(height, width, in_stride, in, half, in + luma, half, in + luma * 5 / 4, out_stride, out);
}
template <auto kRows>
void ToBuffer(int height, int width, int in_stride, const u8* in, int out_stride, u8* out) {
  // When writing pairs the second chroma slot is left empty, unlike in FromBuffer, where it
  // repeats the first.
  kRows(height, width, in_stride, in, out_stride, out, out_stride, out + height * out_stride, 0, nullptr);
}
template <auto kRows>
void ToPlanes(int height, int width, int in_stride, const u8* in, int out_stride, u8* out) {
  const int luma = height * out_stride, half = out_stride / 2;
  // The first chroma plane goes into the first slot whatever the kernel is called; EncodesYuv
  // allows for that with the YV12 kernels.
  kRows(height, width, in_stride, in, out_stride, out, half, out + luma, half, out + luma * 5 / 4);
}

// The forms with a buffer for each plane, over packed images.
template <void (*kRun)(int, int, int, const u8*, int, const u8*, int, u8*)>
void Apart(int height, int width, int, const u8* in, int out_stride, u8* out) {
  // The stride parameter is ignored since the input is packed. Each plane brings its own stride,
  // so a kernel that derived the chroma stride from the luma one would show up.
  const auto planes = PlanesApart(height, width, in, {2, 5});
  kRun(height, width, planes[0].stride, planes[0].data(), planes[1].stride, planes[1].data(), out_stride, out);
}
// The entry points are overloaded, and the parameter type of each Apart selects the overload to
// test. This one takes three input planes.
template <void (*kRun)(int, int, int, const u8*, int, const u8*, int, const u8*, int, u8*)>
void Apart(int height, int width, int, const u8* in, int out_stride, u8* out) {
  const auto planes = PlanesApart(height, width, in, {2, 5, 7});
  kRun(height, width, planes[0].stride, planes[0].data(), planes[1].stride, planes[1].data(), planes[2].stride,
       planes[2].data(), out_stride, out);
}
// This differs from the first Apart in the sixth parameter alone: a writable pointer makes the
// middle plane an output. Dropping a const would pick the wrong form.
template <void (*kRun)(int, int, int, const u8*, int, u8*, int, u8*)>
void Apart(int height, int width, int in_stride, const u8* in, int, u8* out) {
  auto planes = PlanesApart(height, width, out, {2, 5});
  kRun(height, width, in_stride, in, planes[0].stride, planes[0].data(), planes[1].stride, planes[1].data());
  // The kernel wrote into the separate planes, so they must be packed back into the buffer that
  // the caller compares.
  PackAgain(planes, out);
}
template <void (*kRun)(int, int, int, const u8*, int, u8*, int, u8*, int, u8*)>
void Apart(int height, int width, int in_stride, const u8* in, int, u8* out) {
  auto planes = PlanesApart(height, width, out, {2, 5, 7});
  kRun(height, width, in_stride, in, planes[0].stride, planes[0].data(), planes[1].stride, planes[1].data(),
       planes[2].stride, planes[2].data());
  // As with pairs, this has to follow the kernel, or the caller would not see its result.
  PackAgain(planes, out);
}

struct YuvRow {
  const char* name;
  // The first is the public entry point, the second an adapter around the full range row kernel;
  // each is checked with its own constants.
  Kernel<u8> run, full_range;
  Place place;
  // Channel order of the colour side, which is the output when decoding and the input when
  // encoding.
  const char* pixel;
};

TEST(PortableColour, DecodesYuv) {
  const YuvRow kRows[] = {
      {"I4202BGR", I4202BGR<u8, 1, 3>, FromPlanes<i4202bgrFullRangeRows>, Place::kHalfUv, "BGR"},
      {"I4202BGRA", I4202BGRA<u8, 1, 4>, FromPlanes<i4202bgraFullRangeRows>, Place::kHalfUv, "BGRA"},
      {"I4202RGB", I4202RGB<u8, 1, 3>, FromPlanes<i4202rgbFullRangeRows>, Place::kHalfUv, "RGB"},
      {"I4202RGBA", I4202RGBA<u8, 1, 4>, FromPlanes<i4202rgbaFullRangeRows>, Place::kHalfUv, "RGBA"},
      {"YV122BGR", YV122BGR<u8, 1, 3>, FromPlanes<yv122bgrFullRangeRows>, Place::kHalfVu, "BGR"},
      {"YV122BGRA", YV122BGRA<u8, 1, 4>, FromPlanes<yv122bgraFullRangeRows>, Place::kHalfVu, "BGRA"},
      {"YV122RGB", YV122RGB<u8, 1, 3>, FromPlanes<yv122rgbFullRangeRows>, Place::kHalfVu, "RGB"},
      {"YV122RGBA", YV122RGBA<u8, 1, 4>, FromPlanes<yv122rgbaFullRangeRows>, Place::kHalfVu, "RGBA"},
      {"NV122BGR", NV122BGR<u8, 1, 3>, FromBuffer<nv122bgrFullRangeRows>, Place::kPairsUv, "BGR"},
      {"NV122BGRA", NV122BGRA<u8, 1, 4>, FromBuffer<nv122bgraFullRangeRows>, Place::kPairsUv, "BGRA"},
      {"NV122RGB", NV122RGB<u8, 1, 3>, FromBuffer<nv122rgbFullRangeRows>, Place::kPairsUv, "RGB"},
      {"NV122RGBA", NV122RGBA<u8, 1, 4>, FromBuffer<nv122rgbaFullRangeRows>, Place::kPairsUv, "RGBA"},
      {"NV212BGR", NV212BGR<u8, 1, 3>, FromBuffer<nv212bgrFullRangeRows>, Place::kPairsVu, "BGR"},
      {"NV212BGRA", NV212BGRA<u8, 1, 4>, FromBuffer<nv212bgraFullRangeRows>, Place::kPairsVu, "BGRA"},
      {"NV212RGB", NV212RGB<u8, 1, 3>, FromBuffer<nv212rgbFullRangeRows>, Place::kPairsVu, "RGB"},
      {"NV212RGBA", NV212RGBA<u8, 1, 4>, FromBuffer<nv212rgbaFullRangeRows>, Place::kPairsVu, "RGBA"},
  };
  for (const auto& [name, run, full_range, place, pixel] : kRows) {
    // Sizes are kept even because two columns and two rows share one chroma sample.
    ExpectDecoding(name, run, kVideoDecoding, place, pixel, {.odd_sizes = false});
    // The wrapper of the planar kernels passes U first.
    const Place own = place == Place::kHalfVu ? Place::kHalfUv : place;
    // The full range kernels run at one size, against constants of their own.
    ExpectDecoding(name, full_range, kFullRangeDecoding, own, pixel, kOneSize);
  }
}

TEST(PortableColour, EncodesYuv) {
  const YuvRow kRows[] = {
      {"BGR2I420", BGR2I420<u8, 3, 1>, ToPlanes<bgr2i420FullRangeRows>, Place::kHalfUv, "BGR"},
      {"BGRA2I420", BGRA2I420<u8, 4, 1>, ToPlanes<bgra2i420FullRangeRows>, Place::kHalfUv, "BGRA"},
      {"RGB2I420", RGB2I420<u8, 3, 1>, ToPlanes<rgb2i420FullRangeRows>, Place::kHalfUv, "RGB"},
      {"RGBA2I420", RGBA2I420<u8, 4, 1>, ToPlanes<rgba2i420FullRangeRows>, Place::kHalfUv, "RGBA"},
      {"BGR2YV12", BGR2YV12<u8, 3, 1>, ToPlanes<bgr2yv12FullRangeRows>, Place::kHalfVu, "BGR"},
      {"BGRA2YV12", BGRA2YV12<u8, 4, 1>, ToPlanes<bgra2yv12FullRangeRows>, Place::kHalfVu, "BGRA"},
      {"RGB2YV12", RGB2YV12<u8, 3, 1>, ToPlanes<rgb2yv12FullRangeRows>, Place::kHalfVu, "RGB"},
      {"RGBA2YV12", RGBA2YV12<u8, 4, 1>, ToPlanes<rgba2yv12FullRangeRows>, Place::kHalfVu, "RGBA"},
      {"BGR2NV12", BGR2NV12<u8, 3, 1>, ToBuffer<bgr2nv12FullRangeRows>, Place::kPairsUv, "BGR"},
      {"BGRA2NV12", BGRA2NV12<u8, 4, 1>, ToBuffer<bgra2nv12FullRangeRows>, Place::kPairsUv, "BGRA"},
      {"RGB2NV12", RGB2NV12<u8, 3, 1>, ToBuffer<rgb2nv12FullRangeRows>, Place::kPairsUv, "RGB"},
      {"RGBA2NV12", RGBA2NV12<u8, 4, 1>, ToBuffer<rgba2nv12FullRangeRows>, Place::kPairsUv, "RGBA"},
      {"BGR2NV21", BGR2NV21<u8, 3, 1>, ToBuffer<bgr2nv21FullRangeRows>, Place::kPairsVu, "BGR"},
      {"BGRA2NV21", BGRA2NV21<u8, 4, 1>, ToBuffer<bgra2nv21FullRangeRows>, Place::kPairsVu, "BGRA"},
      {"RGB2NV21", RGB2NV21<u8, 3, 1>, ToBuffer<rgb2nv21FullRangeRows>, Place::kPairsVu, "RGB"},
      {"RGBA2NV21", RGBA2NV21<u8, 4, 1>, ToBuffer<rgba2nv21FullRangeRows>, Place::kPairsVu, "RGBA"},
  };
  for (const auto& [name, run, full_range, place, pixel] : kRows) {
    ExpectEncoding(name, run, kVideoEncoding, place, pixel, {.odd_sizes = false});
    // ToPlanes fills the slots in memory order, so YV12 row kernels are expected to leave U first
    // here, although their entry points write V first.
    const Place own = place == Place::kHalfVu ? Place::kHalfUv : place;
    ExpectEncoding(name, full_range, kFullRangeEncoding, own, pixel, kOneSize);
  }
}

struct ApartRow {
  const char* name;
  Kernel<u8> run;
  // Just packed layouts occur in these tables, because Apart splits and joins images without gaps.
  Place place;
  const char* pixel;
};

TEST(PortableColour, ServesPlanesInBuffersOfTheirOwn) {
  const ApartRow kDecoders[] = {
      {"I4202BGR", Apart<I4202BGR<u8, 1, 3>>, Place::kPackedPlanes, "BGR"},
      {"I4202BGRA", Apart<I4202BGRA<u8, 1, 4>>, Place::kPackedPlanes, "BGRA"},
      {"I4202RGB", Apart<I4202RGB<u8, 1, 3>>, Place::kPackedPlanes, "RGB"},
      {"I4202RGBA", Apart<I4202RGBA<u8, 1, 4>>, Place::kPackedPlanes, "RGBA"},
      {"NV122BGR", Apart<NV122BGR<u8, 1, 3>>, Place::kPackedUv, "BGR"},
      {"NV122BGRA", Apart<NV122BGRA<u8, 1, 4>>, Place::kPackedUv, "BGRA"},
      {"NV122RGB", Apart<NV122RGB<u8, 1, 3>>, Place::kPackedUv, "RGB"},
      {"NV122RGBA", Apart<NV122RGBA<u8, 1, 4>>, Place::kPackedUv, "RGBA"},
      {"NV212BGR", Apart<NV212BGR<u8, 1, 3>>, Place::kPackedVu, "BGR"},
      {"NV212BGRA", Apart<NV212BGRA<u8, 1, 4>>, Place::kPackedVu, "BGRA"},
      {"NV212RGB", Apart<NV212RGB<u8, 1, 3>>, Place::kPackedVu, "RGB"},
      {"NV212RGBA", Apart<NV212RGBA<u8, 1, 4>>, Place::kPackedVu, "RGBA"},
  };
  const ApartRow kEncoders[] = {
      {"BGR2I420", Apart<BGR2I420<u8, 3, 1>>, Place::kPackedPlanes, "BGR"},
      {"BGRA2I420", Apart<BGRA2I420<u8, 4, 1>>, Place::kPackedPlanes, "BGRA"},
      {"RGB2I420", Apart<RGB2I420<u8, 3, 1>>, Place::kPackedPlanes, "RGB"},
      {"RGBA2I420", Apart<RGBA2I420<u8, 4, 1>>, Place::kPackedPlanes, "RGBA"},
      {"BGR2NV12", Apart<BGR2NV12<u8, 3, 1>>, Place::kPackedUv, "BGR"},
      {"BGRA2NV12", Apart<BGRA2NV12<u8, 4, 1>>, Place::kPackedUv, "BGRA"},
      {"RGB2NV12", Apart<RGB2NV12<u8, 3, 1>>, Place::kPackedUv, "RGB"},
      {"RGBA2NV12", Apart<RGBA2NV12<u8, 4, 1>>, Place::kPackedUv, "RGBA"},
      {"BGR2NV21", Apart<BGR2NV21<u8, 3, 1>>, Place::kPackedVu, "BGR"},
      {"BGRA2NV21", Apart<BGRA2NV21<u8, 4, 1>>, Place::kPackedVu, "BGRA"},
      {"RGB2NV21", Apart<RGB2NV21<u8, 3, 1>>, Place::kPackedVu, "RGB"},
      {"RGBA2NV21", Apart<RGBA2NV21<u8, 4, 1>>, Place::kPackedVu, "RGBA"},
  };
  // The planes are what is new here, so one size is enough; DecodesYuv and EncodesYuv vary the
  // sizes of the same conversions.
  for (const auto& row : kDecoders) ExpectDecoding(row.name, row.run, kVideoDecoding, row.place, row.pixel, kOneSize);
  for (const auto& row : kEncoders) ExpectEncoding(row.name, row.run, kVideoEncoding, row.place, row.pixel, kOneSize);
}

template <auto kRows>
void FromUnscaled(int height, int width, int in_stride, const u8* in, int out_stride, u8* out) {
  // These kernels take the output first and the width before the height, the reverse of the other
  // kernels. Swapping the two sizes would still compile.
  kRows(out, in, in + height * in_stride, width, height, in_stride, in_stride, out_stride);
}

TEST(PortableColour, DecodesUnscaledYuv) {
  const Sweep kEven = {.odd_sizes = false};
  ExpectDecoding("nv12", FromUnscaled<nv122rgbUnscaledRows>, kUnscaledDecoding, Place::kPairsUv, "RGB", kEven);
  ExpectDecoding("nv21", FromUnscaled<nv212rgbUnscaledRows>, kUnscaledDecoding, Place::kPairsVu, "RGB", kEven);
  const auto i420 = [](int height, int width, int in_stride, const u8* in, int out_stride, u8* out) {
    // The planes are placed by width, not by stride, which fits the packed layout named below. U
    // starts after height * width bytes and V a quarter of that later.
    const u8* u = in + height * width;
    // Zeros are passed as chroma strides, and the packed chroma rows are still expected to be
    // found.
    i4202rgbUnscaledRows(out, in, u, u + height * width / 4, width, height, in_stride, 0, 0, out_stride);
  };
  ExpectDecoding("i420", i420, kUnscaledDecoding, Place::kPackedPlanes, "RGB", kEven);
}

TEST(PortableColour, ConvertsKnownColours) {
  // Red shows the sums: Y = (33 * 255 + 2112) >> 7 = 82, U = (-19 * 255 + 16448) >> 7 = 90 and V =
  // (56 * 255 + 16448) >> 7 = 240.
  const struct {
    u8 bgr[3], y, u, v;
  } kColours[] = {{{0, 0, 255}, 82, 90, 240}, {{0, 255, 0}, 145, 54, 34}, {{255, 0, 0}, 42, 240, 110}};
  for (const auto& [bgr, y, u, v] : kColours) {
    u8 image[12], yuv[6];
    // All four pixels are alike, so the one chroma pair does not depend on which of them it is
    // taken from.
    for (int i = 0; i < 12; ++i) image[i] = bgr[i % 3];
    BGR2I420<u8, 3, 1>(2, 2, 6, image, 2, yuv);
    EXPECT_THAT(yuv, testing::ElementsAre(y, y, y, y, u, v));
  }
  // Four luma bytes, then V = 200 before U = 90, as NV21 stores its pairs.
  const u8 nv21[] = {100, 100, 100, 100, 200, 90};
  u8 out[12];
  NV212BGR<u8, 1, 3>(2, 2, 2, nv21, 6, out);
  // With kVideoDecoding, luma gives 74 * 84 = 6216. Blue is (6216 - 129 * 38 + 32) >> 6 = 21,
  // green (6216 + 25 * 38 - 52 * 72 + 32) >> 6 = 53 and red (6216 + 102 * 72 + 32) >> 6 = 212.
  EXPECT_THAT(std::vector<u8>(out, out + 3), testing::ElementsAre(21, 53, 212));
}

// One buffer with a stride of 8 for a width of 4: black, but for red at (0, 0) and (2, 2).
TEST(PortableColour, PlacesPlanesByHalfTheStride) {
  // The output is 48 bytes of luma and 12 for each chroma plane. Filling it with 7 makes bytes
  // that were not written visible.
  std::vector<u8> image(6 * 12), out(72, 7);
  // Red is the third byte of a pixel, hence the 2 in both indices; a row of four pixels takes 12
  // bytes.
  image[2] = image[2 * 12 + 2 * 3 + 2] = 255;
  BGR2I420<u8, 3, 1>(6, 4, 12, image.data(), 8, out.data());
  const std::vector<u8> u(out.begin() + 48, out.begin() + 60), v(out.begin() + 60, out.end());
  // Chroma rows are 4 bytes apart with 2 in use, and the 7s show that the gap stays untouched. One
  // red pixel in a block of four gives the full 90, so chroma comes from the upper left pixel; an
  // average would be near 118.
  EXPECT_THAT(u, testing::ElementsAre(90, 128, 7, 7, 128, 90, 7, 7, 128, 128, 7, 7));
  EXPECT_THAT(v, testing::ElementsAre(240, 128, 7, 7, 128, 240, 7, 7, 128, 128, 7, 7));
}

// Collects log records for as long as it lives. Construction installs it as the sink and
// destruction takes it out, so the logger keeps no pointer to a dead object.
struct Records : LogSink {
  Records() { SetLogSink(this); }
  ~Records() override { SetLogSink(nullptr); }
  void Write(const char* tag, int32_t level, const char* file, int32_t, const char* text, size_t) override {
    // The source line number is left out, so the expected strings hold tag, level, file and text.
    records.push_back(std::string(tag) + std::to_string(level) + ' ' + file + ' ' + text);
  }
  // Taking the records also empties the list, so each check sees what was logged since the one
  // before.
  std::vector<std::string> Take() { return std::exchange(records, {}); }
  std::vector<std::string> records;
};

TEST(PortableColour, ReportsBadArgumentsAndConvertsNothing) {
  // Several different faults share this one message, and it names the same file for the decoder as
  // for the encoder.
  const std::string one =
      "[VRK3CV]4 bgr2nv12 Error in (height > 0 && width > 0 && inWidthStride >= width && outWidthStride > 0)";
  const std::string none = "[VRK3CV]4 bgr2nv12 Buffer pointer is NULL!";
  std::vector<u8> in(256, 9), out(256, 7);
  const std::vector<u8> before = out;
  Records log;
  using testing::ElementsAre;
  using testing::IsEmpty;
  BGR2NV12<u8, 3, 1>(4, 0, 24, in.data(), 8, out.data());
  EXPECT_THAT(log.Take(), ElementsAre(one));
  // The input stride is compared with the width in pixels, so 6 is refused for a width of 8.
  BGR2NV12<u8, 3, 1>(4, 8, 6, in.data(), 8, out.data());
  EXPECT_THAT(log.Take(), ElementsAre(one));
  BGR2NV12<u8, 3, 1>(4, 8, 23, in.data(), 8, out.data());  // too short for its rows, but nobody reports it
  EXPECT_THAT(log.Take(), IsEmpty());
  // With separate planes, a missing chroma output is enough for the whole call to be refused.
  BGR2NV12<u8, 3, 1>(4, 8, 24, in.data(), 8, out.data(), 8, nullptr);
  EXPECT_THAT(log.Take(), ElementsAre(none));
  // Eight pixels of three bytes need 24, and on the output side a stride of 23 is reported.
  NV122BGR<u8, 1, 3>(4, 8, 8, in.data(), 23, out.data());
  EXPECT_THAT(log.Take(), ElementsAre(one));
  // Both records come from a single call: the check of the sizes does not stop the check of the
  // pointers.
  NV122BGR<u8, 1, 3>(0, 8, 8, nullptr, 24, out.data());
  EXPECT_THAT(log.Take(), ElementsAre(one, none));
  // From here to the next check nothing is logged: a null input, a chroma stride of 3 where 4 are
  // needed, and missing chroma planes are refused silently.
  NV212RGB<u8, 1, 3>(4, 8, 8, nullptr, 24, out.data());
  I4202BGR<u8, 1, 3>(4, 8, 8, in.data(), 3, in.data(), 4, in.data(), 24, out.data());
  I4202BGR<u8, 1, 3>(4, 8, 8, in.data(), 4, nullptr, 4, in.data(), 24, out.data());
  BGR2I420<u8, 3, 1>(4, 8, 24, in.data(), 8, out.data(), 4, out.data(), 4, nullptr);
  EXPECT_THAT(log.Take(), IsEmpty());
  // One comparison covers all calls above, as each of them was given this buffer or a part of it.
  EXPECT_EQ(out, before);

  setenv("VRK3LOGLEVEL", "FATAL", 1);
  // The new level takes effect once the variable is read again, so each change is followed by this
  // call.
  ReadLogLevelFromEnv();
  // A null input is still refused at this level, but without a record.
  BGR2NV12<u8, 3, 1>(4, 8, 24, nullptr, 8, out.data());
  // Variable and level belong to the whole process and would outlast this test, so a level that
  // lets records through is set again.
  setenv("VRK3LOGLEVEL", "INFO", 1);
  ReadLogLevelFromEnv();
  EXPECT_THAT(log.Take(), IsEmpty());
  EXPECT_EQ(out, before);
}

}  // namespace
}  // namespace vrk::cv::arm
