/*
 * Checks conversions of single pixels between RGB, HSV, Lab and YCrCb against known triples, then
 * against their own inverses, and last with extreme input. The functions under test fill three
 * output pointers; a small adapter returns the three values as an array instead, so that a result
 * can be compared whole or fed straight into the next conversion. The expected bytes include the
 * rounding of integer arithmetic, so even a more exact formula could fail here.
 */
#include "image/sdk_framework/colour_space.h"

#include <gmock/gmock.h>

#include <array>
#include <cmath>
#include <type_traits>

namespace imgbase {
namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;
using Bytes = std::array<uint8_t, 3>;
using Floats = std::array<float, 3>;

// T is deduced from the function pointer alone: type_identity_t keeps `in` out of the deduction,
// so a plain list such as {255, 0, 0} takes the type of the function.
template <class T>
std::array<T, 3> Convert(void (*convert)(T, T, T, T*, T*, T*), const std::type_identity_t<std::array<T, 3>>& in) {
  std::array<T, 3> out;
  convert(in[0], in[1], in[2], &out[0], &out[1], &out[2]);
  return out;
}

TEST(ColourSpace, ConvertsHsv) {
  EXPECT_THAT(Convert(rgbToHsvPixel, {0, 0, 0}), ElementsAre(0, 0, 0));
  EXPECT_THAT(Convert(rgbToHsvPixel, {255, 0, 0}), ElementsAre(0, 255, 255));
  EXPECT_THAT(Convert(rgbToHsvPixel, {0, 255, 0}), ElementsAre(85, 255, 255));
  EXPECT_THAT(Convert(rgbToHsvPixel, {0, 0, 255}), ElementsAre(171, 255, 255));
  EXPECT_THAT(Convert(rgbToHsvPixel, {255, 0, 255}), ElementsAre(213, 255, 255));  // -43 once around
  EXPECT_THAT(Convert(hsvToRgbPixel, {200, 0, 77}), ElementsAre(77, 77, 77));
  EXPECT_THAT(Convert(hsvToRgbPixel, {43, 255, 255}), ElementsAre(254, 255, 0));
  // The result fits sextants of 43 hue steps: 255 is 40 steps into the sixth, 40 * 6 = 240, and
  // 255 * (255 - (255 * 240 >> 8)) >> 8 leaves 15 for blue.
  EXPECT_THAT(Convert(hsvToRgbPixel, {255, 255, 255}), ElementsAre(255, 0, 15));
  // A hue of each sextant, at three quarters of the saturation.
  const struct {
    // `back` is listed apart from `rgb` because a byte of hue is coarse: {100, 200, 50} has hue
    // 71, which gives a red of 101.
    Bytes rgb, hsv, back;
  } cases[] = {
      {{200, 100, 50}, {14, 191, 200}, {200, 100, 50}}, {{100, 200, 50}, {71, 191, 200}, {101, 200, 50}},
      {{50, 200, 100}, {99, 191, 200}, {50, 200, 96}},  {{50, 100, 200}, {157, 191, 200}, {50, 101, 200}},
      {{100, 50, 200}, {185, 191, 200}, {96, 50, 200}}, {{200, 50, 100}, {242, 191, 200}, {200, 50, 105}},
  };
  for (const auto& [rgb, hsv, back] : cases) {
    EXPECT_EQ(Convert(rgbToHsvPixel, rgb), hsv);
    EXPECT_EQ(Convert(hsvToRgbPixel, hsv), back);
  }
}

TEST(ColourSpace, ConvertsLabBytes) {
  EXPECT_THAT(Convert(rgbToLabPixel, {0, 0, 0}), ElementsAre(0, 128, 128));
  EXPECT_THAT(Convert(rgbToLabPixel, {255, 0, 0}), ElementsAre(135, 208, 195));  // L* 53.2, a* 80.1, b* 67.2
  EXPECT_THAT(Convert(rgbToLabPixel, {60, 200, 99}), ElementsAre(182, 69, 167));
  // The fast pair has its own encoding, with black at 119 and 136 instead of 128, so its bytes
  // must go back through labToRgbPixelFast.
  EXPECT_THAT(Convert(rgbToLabPixelFast, {0, 0, 0}), ElementsAre(0, 119, 136));
  EXPECT_THAT(Convert(rgbToLabPixelFast, {60, 200, 99}), ElementsAre(214, 62, 163));
  EXPECT_THAT(Convert(rgbToLabPixelFast, {3, 2, 1}), ElementsAre(19, 121, 144));
}

TEST(ColourSpace, ConvertsFloats) {
  const float kTolerance = 1e-4f;
  EXPECT_THAT(Convert(rgbToYCrCbPixel, {1, 0.5f, 0}), Pointwise(FloatNear(kTolerance), {0.5925f, 0.79055f, 0.16583f}));
  // Times 255 and cut off, these are the bytes 182, 69 and 167 expected above for the same colour.
  EXPECT_THAT(Convert(rgbToLabPixelFloat, {60 / 255.f, 200 / 255.f, 99 / 255.f}),
              Pointwise(FloatNear(kTolerance), {0.71669f, 0.27249f, 0.65775f}));
}

// Every way there has a way back.
TEST(ColourSpace, ReturnsToRgb) {
  for (const Bytes& rgb : {Bytes{0, 0, 0}, {255, 255, 255}, {255, 0, 0}, {60, 200, 99}, {3, 2, 1}, {90, 20, 240}}) {
    const Bytes lab = Convert(labToRgbPixel, Convert(rgbToLabPixel, rgb));
    const Bytes fast = Convert(labToRgbPixelFast, Convert(rgbToLabPixelFast, rgb));
    const Floats fractions = {rgb[0] / 255.0f, rgb[1] / 255.0f, rgb[2] / 255.0f};
    const Floats exact = Convert(labToRgbPixelFloat, Convert(rgbToLabPixelFloat, fractions));
    const Floats ycc = Convert(yCrCbToRgbPixel, Convert(rgbToYCrCbPixel, fractions));
    for (int c = 0; c < 3; ++c) {
      EXPECT_NEAR(lab[c], rgb[c], 6) << testing::PrintToString(rgb);
      EXPECT_NEAR(fast[c], rgb[c], 6) << testing::PrintToString(rgb);
      // Fractions skip the rounding to bytes, so the limit is tighter: 0.002 is about half a byte
      // step, against six steps above.
      EXPECT_NEAR(exact[c], fractions[c], 2e-3) << testing::PrintToString(rgb);
      EXPECT_NEAR(ycc[c], fractions[c], 2e-3) << testing::PrintToString(rgb);
    }
  }
}

TEST(ColourSpace, LimitsWhatIsOutOfRange) {
  const Floats lab = Convert(rgbToLabPixelFloat, {1e9f, 1e9f, -1e9f});
  // A NaN fails as well, since it compares as false.
  for (float value : lab) EXPECT_LE(std::abs(value), 2);
  EXPECT_THAT(Convert(labToRgbPixelFast, {255, 255, 255}), ElementsAre(255, 76, 13));
}

}  // namespace
}  // namespace imgbase
