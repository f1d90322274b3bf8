// Conversions between BGR and YCrCb, HSV and L*a*b*.
//
// Columns that fill whole groups are computed with other roundings than the rest of a row: see `grouped` below. A
// structured binding names the three channels of a pixel, whatever its colour space.
#include <arm_neon.h>

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "image/fastcv/colour_kernel.h"
#include "image/fastcv/lab_tables.h"

namespace QMT::fastcv {
namespace {

using imgcore::Bgr;
using imgcore::ClampToByte;
using imgcore::Colour;
using imgcore::kOpaque;

// The result borrows the fields of Colour: Y travels in b, Cr in g and Cb in r. Writing it as Bgr
// then puts the three in that order in memory.
Colour<u8> ToYCrCb(const Colour<u8>& pixel) {
  // The factors are scaled by 1 << 14, so 11682 is 0.713 and 9241 is 0.564. This constant adds the
  // offset of 128 and a half for rounding in one go. The clamp matters at the ends: r = 255 with y
  // = 76 gives (179 * 11682 + 2105344) >> 14 = 256, one too many for a byte.
  constexpr int kZero = (128 << 14) + 8192;
  const int y = imgcore::FineLuma(pixel);
  return {static_cast<u8>(y), ClampToByte(((pixel.r - y) * 11682 + kZero) >> 14),
          ClampToByte(((pixel.b - y) * 9241 + kZero) >> 14), 255};
}

Colour<float> ToYCrCb(const Colour<float>& pixel) {
  // Floats run from 0 to 1, so the chroma is centred on 0.5 instead of 128, and nothing is
  // clamped.
  const float y = std::fma(0.299f, pixel.r, std::fma(0.114f, pixel.b, 0.587f * pixel.g));
  return {y, std::fma(0.713f, pixel.r - y, 0.5f), std::fma(0.564f, pixel.b - y, 0.5f), 1};
}

Colour<u8> FromYCrCb(const Colour<u8>& pixel) {
  const auto [y, cr_byte, cb_byte, alpha] = pixel;
  const int cr = cr_byte - 128, cb = cb_byte - 128;
  // The same scale of 1 << 14: 29049 is 1.773 and 22987 is 1.403. With both chroma bytes at 128
  // the added terms are 8192 >> 14 = 0, so gray comes back as y exactly.
  return {ClampToByte(y + ((29049 * cb + 8192) >> 14)), ClampToByte(y + ((-11698 * cr - 5636 * cb + 8192) >> 14)),
          ClampToByte(y + ((22987 * cr + 8192) >> 14)), alpha};
}

Colour<float> FromYCrCb(const Colour<float>& pixel) {
  const auto [y, cr_value, cb_value, alpha] = pixel;
  const float cr = cr_value - 0.5f, cb = cb_value - 0.5f;
  return {std::fma(1.773f, cb, y), std::fma(-0.344f, cb, std::fma(-0.714f, cr, y)), std::fma(1.403f, cr, y), alpha};
}

// 1 / x from the processor's estimate and two Newton steps.
float Reciprocal(float x) {
  // The first estimate is coarse, and each step roughly doubles its correct bits. The result may
  // still differ from a true division in the last place, which is why whole groups and the rest of
  // a row can disagree slightly.
  float r = vrecpes_f32(x);
  r *= vrecpss_f32(x, r);
  return r * vrecpss_f32(x, r);
}

template <bool kGrouped>
float Divide(float a, float b) {
  return kGrouped ? Reciprocal(b) * a : a / b;
}

template <bool kGrouped>
u8 RoundToByte(float value) {
  // The literals differ on purpose: 0.5f adds in float, 0.5 in double. For a value just below a
  // half, 0.49999997f, the float sum rounds up to 1 while the double sum stays below it.
  return kGrouped ? base::Saturate<u8>(value + 0.5f) : base::Saturate<u8>(value + 0.5);
}

constexpr float kFraction = 0.003921569f;  // 1 / 255

// `circle` is the number of hue units: 180 for bytes, 360 for floats. A hue below `wrap` goes once around.
template <bool kGrouped>
Colour<float> ToHsv(const Colour<float>& pixel, float circle, float wrap) {
  // Keeps both divisors above zero. For gray the range is 0 and k becomes huge but finite; it is
  // multiplied by a channel difference of 0, so the hue is 0. For black the saturation is 0 in the
  // same way.
  constexpr float kEpsilon = 1.1920929e-7f;
  const auto [b, g, r, alpha] = pixel;
  const float max = std::max({b, g, r}), range = max - std::min({b, g, r});
  const float k = Divide<kGrouped>(circle / 6, range + kEpsilon);
  // The largest channel picks the third of the circle, and on a tie red goes before green and
  // green before blue. Pure green in bytes gives 0 * k + 180 / 3 = 60.
  float hue = max == r   ? std::fma(g - b, k, 0.0f)
              : max == g ? std::fma(b - r, k, circle / 3)
                         : std::fma(r - g, k, circle / 3 * 2);
  // Bytes use a limit of -0.5 so that a hue of -0.3 stays and rounds to 0. Wrapped, it would
  // become 179.7 and round to 180, one past the last unit of the circle.
  if (hue < wrap) hue += circle;
  return {hue, Divide<kGrouped>(range, max + kEpsilon), max, alpha};
}

// `sector` is the hue in units of 60 degrees.
Colour<float> FromHsv(float sector, float s, float v, float alpha) {
  // In each sector one channel is v, one is `low`, and the third moves between them. For sector
  // 1.5 with s and v at 1, red is -1 * (1.5 - 2) + 0 = 0.5, green 1 and blue 0.
  const float c = s * v, low = v - c;
  if (sector < 1) return {low, std::fma(c, sector, low), v, alpha};
  if (sector < 2) return {low, v, std::fma(-c, sector - 2, low), alpha};
  if (sector < 3) return {std::fma(c, sector - 2, low), v, low, alpha};
  if (sector < 4) return {v, std::fma(-c, sector - 4, low), low, alpha};
  if (sector < 5) return {v, low, std::fma(c, sector - 4, low), alpha};
  return {std::fma(-c, sector - 6, low), low, v, alpha};
}

struct BgrToHsv {
  template <bool kGrouped>
  Colour<float> operator()(const Colour<float>& pixel, std::bool_constant<kGrouped>) const {
    return ToHsv<kGrouped>(pixel, 360, 0);
  }
  template <bool kGrouped>
  Colour<u8> operator()(const Colour<u8>& pixel, std::bool_constant<kGrouped>) const {
    // Half the degrees, because 360 would not fit in a byte. The channels are brought to 0 to 1
    // first, so saturation and value come out in that range and are multiplied by 255 afterwards.
    const auto [h, s, v, alpha] =
        ToHsv<kGrouped>({pixel.b * kFraction, pixel.g * kFraction, pixel.r * kFraction, 1}, 180, -0.5f);
    return {RoundToByte<kGrouped>(h), RoundToByte<kGrouped>(s * 255), RoundToByte<kGrouped>(v * 255), 255};
  }
};

struct HsvToBgr {
  static constexpr float kSixtieth = 0.016666668f;

  template <bool kGrouped>
  Colour<float> operator()(const Colour<float>& pixel, std::bool_constant<kGrouped>) const {
    const auto [h, s, v, alpha] = pixel;
    // Multiplying by the rounded 1 / 60 and dividing by 60 can differ in the last bit.
    return FromHsv(kGrouped ? h * kSixtieth : h / 60, s, v, alpha);
  }
  template <bool kGrouped>
  Colour<u8> operator()(const Colour<u8>& pixel, std::bool_constant<kGrouped> grouped) const {
    const auto [h, s, v, alpha] = pixel;
    // A byte hue counts steps of two degrees: 90 becomes 180 degrees and so sector 3. The float
    // operator does the work, and `grouped` is passed on to keep the same arithmetic.
    const auto colour = (*this)(Colour<float>{h * 2.0f, s * kFraction, v * kFraction, 1}, grouped);
    return {RoundToByte<kGrouped>(colour.b * 255), RoundToByte<kGrouped>(colour.g * 255),
            RoundToByte<kGrouped>(colour.r * 255), alpha};
  }
};

Colour<u8> ToLab(const Colour<u8>& pixel) {
  const auto& linear = srgbToLinearU16();
  const auto& root = labCubeRootU16();
  const int b = linear[pixel.b], g = linear[pixel.g], r = linear[pixel.r];
  // Each row of weights adds up to 4096, so the shift by 12 yields a weighted mean that cannot
  // exceed the largest linear value, and the index stays within the range of the inputs. The 2048
  // rounds to nearest.
  const int x = root[(1777 * r + 1541 * g + 778 * b + 2048) >> 12];
  const int y = root[(871 * r + 2929 * g + 296 * b + 2048) >> 12];
  const int z = root[(73 * r + 448 * g + 3575 * b + 2048) >> 12];
  constexpr int kZero = (128 << 15) + (1 << 14);
  // Lightness is 116 * f - 16 stretched from 100 to 255. The factor 296 is 116 * 2.55 rounded, and
  // 1320550 is 40.8 * 32768 less the half that rounds. A root of 32768 gives 8378778 >> 15 = 255.
  return {ClampToByte((296 * y - 1320550) >> 15), ClampToByte((500 * (x - y) + kZero) >> 15),
          ClampToByte((200 * (y - z) + kZero) >> 15), 255};
}

constexpr float kDark = 0.008856f;  // up to here the companding curve is a line
constexpr float kLineSlope = 7.787f;
constexpr float kLineStart = 0.13793103f;  // 16 / 116

Colour<float> ToLab(const Colour<float>& pixel) {
  const Spline& linear = srgbToLinearSpline();
  const float b = Evaluate(linear, pixel.b), g = Evaluate(linear, pixel.g), r = Evaluate(linear, pixel.r);
  // The weights of each row add up to 1, so white gives x = y = z = 1 and both colour differences
  // vanish.
  const float x = std::fma(r, 0.43395275f, std::fma(b, 0.18982783f, g * 0.37621942f));
  const float y = std::fma(r, 0.212671f, std::fma(b, 0.072169f, g * 0.71516f));
  const float z = std::fma(r, 0.017757913f, std::fma(b, 0.87276554f, g * 0.109476514f));
  const auto compand = [](float t) {
    // The line and the cube root meet at kDark, both at about 0.2069, so there is no jump between
    // them.
    return t > kDark ? std::pow(t, 0.33333334f) : std::fma(t, kLineSlope, kLineStart);
  };
  const float fy = compand(y);
  // The two forms of lightness also meet at kDark, near 7.9996. FromLab uses that value to choose
  // its branch, so these limits have to change together.
  return {y > kDark ? std::fma(fy, 116.0f, -16.0f) : y * 903.3f, (compand(x) - fy) * 500, (fy - compand(z)) * 200, 1};
}

template <bool kFused>
float MulAdd(float a, float b, float c) {
  // Fused, the sum is rounded once; otherwise the product is rounded first. The last bit can
  // differ, and a build that lets the compiler contract a * b + c would remove that difference.
  return kFused ? std::fma(a, b, c) : a * b + c;
}

// Nothing is fused in whole groups.
template <bool kFused>
Colour<float> FromLab(float l, float a, float b, float alpha) {
  const bool dark = l <= 7.999625f;
  // The inverse of the dark branch in ToLab: 0.001107052 is 1 / 903.3.
  const float dark_y = l * 0.001107052f;
  const float fy = dark ? MulAdd<kFused>(dark_y, kLineSlope, kLineStart) : MulAdd<kFused>(l, 0.00862069f, kLineStart);
  const float fx = MulAdd<kFused>(a, 0.002f, fy);
  const float fz = MulAdd<kFused>(-b, 0.005f, fy);
  // Undoes `compand`: 0.2068927 is its value at kDark, and 0.12841916 is 1 / 7.787.
  const auto expand = [](float f) { return f > 0.2068927f ? f * (f * f) : (f - kLineStart) * 0.12841916f; };
  // In the dark branch y is already known from the lightness, so it is not recovered from fy.
  const float x = expand(fx), y = dark ? dark_y : fy * fy * fy, z = expand(fz);
  const auto channel = [=](float of_x, float of_y, float of_z) {
    const float linear = MulAdd<kFused>(z, of_z, MulAdd<kFused>(x, of_x, y * of_y));
    // Many L*a*b* values lie outside what BGR can show, so the linear channel is limited to 0 to 1
    // before the curve is evaluated.
    return Evaluate(linearToSrgbSpline(), std::clamp(linear, 0.0f, 1.0f));
  };
  return {channel(0.052890975f, -0.204043f, 1.1511517f), channel(-0.9212352f, 1.875991f, 0.045244265f),
          channel(3.0799327f, -1.53715f, -0.542782f), alpha};
}

struct LabToBgr {
  template <bool kGrouped>
  Colour<float> operator()(const Colour<float>& pixel, std::bool_constant<kGrouped>) const {
    const auto [l, a, b, alpha] = pixel;
    return FromLab<!kGrouped>(l, a, b, alpha);
  }
  template <bool kGrouped>
  Colour<u8> operator()(const Colour<u8>& pixel, std::bool_constant<kGrouped>) const {
    const auto [l, a, b, alpha] = pixel;
    // 0.39215687 is 100 / 255, so a byte lightness of 255 becomes 100. The other two are stored
    // with an offset of 128.
    const auto colour = FromLab<!kGrouped>(l * 0.39215687f, a - 128.0f, b - 128.0f, 1);
    const auto byte = [](float value) { return base::Saturate<u8>(MulAdd<!kGrouped>(value, 255, 0.5f)); };
    return {byte(colour.b), byte(colour.g), byte(colour.r), alpha};
  }
};

}  // namespace

template <class Tin, int Cin, class Tout, int Cout>
void armBGR2YCrCbImage(int height, int width, int inStride, const Tin* in, int outStride, Tout* out) {
  // The lambda ignores the second argument, so every column is computed alike. The output layout
  // is fixed to three channels, whatever Cout says.
  imgcore::MapRows<BgrOf<Cin>, Bgr>(height, width, inStride, in, outStride, out,
                                    [](const auto& pixel, auto) { return ToYCrCb(pixel); });
}
template <class Tin, int Cin, class Tout, int Cout>
void armYCrCb2BGRImage(int height, int width, int inStride, const Tin* in, int outStride, Tout* out) {
  imgcore::MapRows<Bgr, BgrOf<Cout>>(height, width, inStride, in, outStride, out,
                                     [](const auto& pixel, auto) { return FromYCrCb(pixel); });
}
template <class Tin, int Cin, class Tout, int Cout>
void armBGR2HSVImage(int height, int width, int inStride, const Tin* in, int outStride, Tout* out) {
  // Groups of eight for bytes and floats alike: in a row of 20 pixels the first 16 take the
  // grouped arithmetic and the last 4 the other, so equal pixels can differ slightly by column.
  imgcore::MapRows<BgrOf<Cin>, Bgr, 8>(height, width, inStride, in, outStride, out, BgrToHsv());
}
template <class Tin, int Cin, class Tout, int Cout>
void armHSV2BGRImage(int height, int width, int inStride, const Tin* in, int outStride, Tout* out) {
  imgcore::MapRows<Bgr, BgrOf<Cout>, 8>(height, width, inStride, in, outStride, out, HsvToBgr());
}
template <class Tin, int Cin, class Tout, int Cout>
void armBGR2LABImage(int height, int width, int inStride, const Tin* in, int outStride, Tout* out) {
  imgcore::MapRows<BgrOf<Cin>, Bgr>(height, width, inStride, in, outStride, out,
                                    [](const auto& pixel, auto) { return ToLab(pixel); });
}
template <class Tin, int Cin, class Tout, int Cout>
void armLAB2BGRImage(int height, int width, int inStride, const Tin* in, int outStride, Tout* out) {
  // Here the group depends on the element: eight bytes or four floats. A row of 6 float pixels has
  // one group and 2 left over, while 6 byte pixels have no group at all.
  constexpr int kGroup = sizeof(Tin) == 1 ? 8 : 4;
  imgcore::MapRows<Bgr, BgrOf<Cout>, kGroup>(height, width, inStride, in, outStride, out, LabToBgr());
}

// Colour images may have three or four channels, but the other space always has three, so no line
// has a 4 on that side.
BYTES_AND_FLOATS(armBGR2YCrCbImage, 3, 3)
BYTES_AND_FLOATS(armBGR2YCrCbImage, 4, 3)
BYTES_AND_FLOATS(armYCrCb2BGRImage, 3, 3)
BYTES_AND_FLOATS(armYCrCb2BGRImage, 3, 4)
BYTES_AND_FLOATS(armBGR2HSVImage, 3, 3)
BYTES_AND_FLOATS(armBGR2HSVImage, 4, 3)
BYTES_AND_FLOATS(armHSV2BGRImage, 3, 3)
BYTES_AND_FLOATS(armHSV2BGRImage, 3, 4)
BYTES_AND_FLOATS(armBGR2LABImage, 3, 3)
BYTES_AND_FLOATS(armBGR2LABImage, 4, 3)
BYTES_AND_FLOATS(armLAB2BGRImage, 3, 3)
BYTES_AND_FLOATS(armLAB2BGRImage, 3, 4)

}  // namespace QMT::fastcv
