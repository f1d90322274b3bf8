/*
 * Converts single pixels between RGB and HSV, YCrCb or L*a*b* by plain arithmetic, without shared
 * state or any order of calls. The L*a*b* functions go through linear light and XYZ: the byte and
 * float versions share RgbToLab and LabToRgb and differ in how they scale values at the edges. The
 * fast pair has scales of its own and takes the bytes as linear light, so its results have to go
 * back through its own inverse.
 */
#include "image/sdk_framework/colour_space.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"

namespace imgbase {
namespace {

// The low eight bits; a negative value gives 0.
template <class Real>
uint8_t LowByte(Real value) {
  // The cast wraps above 255, so 256 would become 0: the upper bound has to come from the caller's
  // formula.
  return static_cast<uint8_t>(base::Saturate<uint32_t>(value));
}

float DecodeSrgb(float c) { return c > 0.04045f ? std::pow((c + 0.055f) / 1.055f, 2.4f) : c / 12.92f; }
float EncodeSrgb(float c) {
  return c > 0.0031308f ? static_cast<float>(1.055 * std::pow(double{c}, 1 / 2.4) - 0.055) : 12.92f * c;
}

constexpr float kDark = 0.008856f;  // the companding curve is a line up to here
constexpr float kLineStart = 16.0f / 116;
// Line and cube root meet at the threshold: 7.787 * 0.008856 + 16 / 116 and the cube root of
// 0.008856 both give about 0.20689, which is the threshold that Expand gets for the way back.
float Compand(float t) { return t > kDark ? std::cbrt(t) : 7.787f * t + kLineStart; }
float Expand(float f, float threshold) { return f > threshold ? f * f * f : (f - kLineStart) / 7.787f; }

struct Triple {
  float x, y, z;
};

Triple LinearToXyz(float r, float g, float b) {
  // The rows add up to 0.950456, 1 and 1.088754, the XYZ of white. RgbToLab divides by these, so
  // white gives three equal terms and a = b = 0.
  return {0.412453f * r + 0.357580f * g + 0.180423f * b, 0.212671f * r + 0.715160f * g + 0.072169f * b,
          0.019334f * r + 0.119193f * g + 0.950227f * b};
}

// L from 0 to 100, a and b around 0.
Triple RgbToLab(float r, float g, float b) {
  const auto [x, y, z] = LinearToXyz(DecodeSrgb(r), DecodeSrgb(g), DecodeSrgb(b));
  const float fx = Compand(std::clamp(x, 0.0f, 0.9505f) / 0.950456f), fy = Compand(std::clamp(y, 0.0f, 1.0f)),
              fz = Compand(std::clamp(z, 0.0f, 1.089f) / 1.088754f);
  return {116 * fy - 16, 500 * (fx - fy), 200 * (fy - fz)};
}

Triple LabToRgb(float l, float a, float b) {
  // The limit is 903.3 * 0.008856, the lightness at which Compand changes from line to cube root.
  const bool dark = l <= 7.999625f;
  const float fy = dark ? 7.787f * (l / 903.3f) + kLineStart : (l + 16) / 116;
  const float y = dark ? l / 903.3f : fy * fy * fy;
  const float x = Expand(a / 500 + fy, 0.2068927f), z = Expand(fy - b / 200, 0.2068927f);
  // Lab can describe colours outside RGB. Without the clamp, LowByte would wrap them in
  // labToRgbPixel.
  const auto encode = [](float linear) { return EncodeSrgb(std::clamp(linear, 0.0f, 1.0f)); };
  // The factors of x and z already contain the white point, as in 3.240479 * 0.9505 = 3.0800753,
  // so x and z stay relative to white here.
  return {encode(3.0800753f * x - 1.53715f * y - 0.5429046f * z),
          encode(-0.9212778f * x + 1.875991f * y + 0.045254484f * z),
          encode(0.052893423f * x - 0.204043f * y + 1.1514118f * z)};
}

}  // namespace

void hsvToRgbPixel(uint8_t h, uint8_t s, uint8_t v, uint8_t* r, uint8_t* g, uint8_t* b) {
  // The sector is at most 255 / 43 = 5, within the table below. For h = 100, s = v = 255 it is 2
  // and rest is 14 * 6 = 84, which gives p = 0, t = 84 and the colour (0, 255, 84).
  const int sector = h / 43, rest = (h - 43 * sector) * 6;
  const auto part = [=](int away) { return static_cast<uint8_t>(v * (255 - away) >> 8); };
  const uint8_t p = part(s), q = part(s * rest >> 8), t = part(s * (255 - rest) >> 8);
  const uint8_t sectors[][3] = {{v, t, p}, {q, v, p}, {p, v, t}, {p, q, v}, {t, p, v}, {v, p, q}};
  const uint8_t gray[] = {v, v, v};
  // Gray needs its own branch, because part(0) is v * 255 >> 8, which turns 255 into 254.
  const uint8_t* rgb = s == 0 ? gray : sectors[sector];
  *r = rgb[0];
  *g = rgb[1];
  *b = rgb[2];
}

void rgbToHsvPixel(uint8_t r, uint8_t g, uint8_t b, uint8_t* h, uint8_t* s, uint8_t* v) {
  const int max = std::max({r, g, b}), range = max - std::min({r, g, b});
  const int saturation = max == 0 ? 0 : range * 255 / max;
  const auto hue = [&] {
    // The saturation is 0 exactly when the range is, so this also keeps the divisions below from
    // dividing by zero.
    if (saturation == 0) return 0;
    // Negative when blue exceeds green; the cast to a byte wraps it to the end of the circle.
    // (255, 0, 255) gives -43, stored as 213.
    if (max == r) return 43 * (g - b) / range;
    if (max == g) return 85 + 43 * (b - r) / range;
    return 171 + 43 * (r - g) / range;
  };
  *h = static_cast<uint8_t>(hue());
  *s = static_cast<uint8_t>(saturation);
  *v = static_cast<uint8_t>(max);
}

void rgbToYCrCbPixel(float r, float g, float b, float* y, float* cr, float* cb) {
  // The weights add up to 1, so gray has both differences at 0 and lands on 0.5.
  const auto luma = static_cast<float>(0.299 * r + 0.587 * g + 0.114 * b);
  *y = luma;
  *cr = static_cast<float>((r - luma) * 0.713 + 0.5);
  *cb = static_cast<float>((b - luma) * 0.564 + 0.5);
}

void yCrCbToRgbPixel(float y, float cr, float cb, float* r, float* g, float* b) {
  *r = static_cast<float>(y + 1.403 * (cr - 0.5));
  *g = static_cast<float>(y - 0.714 * (cr - 0.5) - 0.344 * (cb - 0.5));
  *b = static_cast<float>(y + 1.773 * (cb - 0.5));
}

void rgbToLabPixelFloat(float r, float g, float b, float* l, float* a, float* lab_b) {
  const Triple lab = RgbToLab(r, g, b);
  *l = lab.x / 100;
  *a = (lab.y + 128) / 255;
  *lab_b = (lab.z + 128) / 255;
}

void labToRgbPixelFloat(float l, float a, float lab_b, float* r, float* g, float* b) {
  const Triple rgb = LabToRgb(l * 255 * (100.0f / 255), a * 255 - 128, lab_b * 255 - 128);
  *r = rgb.x;
  *g = rgb.y;
  *b = rgb.z;
}

void rgbToLabPixel(uint8_t r, uint8_t g, uint8_t b, uint8_t* l, uint8_t* a, uint8_t* lab_b) {
  const auto fraction = [](uint8_t byte) { return static_cast<float>(byte / 255.0); };
  const Triple lab = RgbToLab(fraction(r), fraction(g), fraction(b));
  *l = LowByte(lab.x * 255.0 / 100);
  *a = LowByte(lab.y + 128);
  *lab_b = LowByte(lab.z + 128);
}

void labToRgbPixel(uint8_t l, uint8_t a, uint8_t lab_b, uint8_t* r, uint8_t* g, uint8_t* b) {
  const Triple rgb = LabToRgb(l * (100.0f / 255), a - 128.0f, lab_b - 128.0f);
  *r = LowByte(rgb.x * 255);
  *g = LowByte(rgb.y * 255);
  *b = LowByte(rgb.z * 255);
}

void rgbToLabPixelFast(uint8_t r, uint8_t g, uint8_t b, uint8_t* l, uint8_t* a, uint8_t* lab_b) {
  constexpr float kFraction = 1.0f / 255;
  const auto [x, y, z] = LinearToXyz(r * kFraction, g * kFraction, b * kFraction);
  // The factors are the reciprocals of the white point. No clamp is needed before Compand, as
  // bytes give no negative sums.
  const float fx = Compand(x * 1.0521265f), fy = Compand(y), fz = Compand(z * 0.91848105f);
  *l = LowByte((y > kDark ? 116 * fy - 16 : 903.3f * y) * 2.55f + 0.5f);
  *a = LowByte(685 * (fx - fy) + 119.5f);
  *lab_b = LowByte(250 * (fy - fz) + 136.5f);
}

void labToRgbPixelFast(uint8_t l, uint8_t a, uint8_t lab_b, uint8_t* r, uint8_t* g, uint8_t* b) {
  const float lightness = l * (100.0f / 255);
  // Tries the cube first and falls back to the line for dark values: l = 20 gives y of about
  // 0.00868, below kDark, while l = 21 gives about 0.00912 and keeps the cube.
  float fy = (lightness + 16) / 116, y = fy * fy * fy;
  if (y <= kDark) {
    y = lightness / 903.3f;
    fy = 7.787f * y + kLineStart;
  }
  const float x = Expand((a - 119) / 685.0f + fy, 0.206893f) * 0.950456f;
  const float z = Expand(fy - (lab_b - 136) / 250.0f, 0.206893f) * 1.088754f;
  const auto byte = [](float linear) { return base::Saturate<uint8_t>(linear * 255 + 0.5f); };
  *r = byte(3.240479f * x - 1.53715f * y - 0.498535f * z);
  *g = byte(-0.969256f * x + 1.875992f * y + 0.041556f * z);
  *b = byte(0.055648f * x - 0.204043f * y + 1.057311f * z);
}

}  // namespace imgbase
