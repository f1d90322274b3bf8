/*
 * Computes the sRGB and cube root curves behind the L*a*b* conversions, as integer tables and as
 * splines. The curve functions run only while a table is filled; callers then read a
 * function-local static, which C++ initialises once even when threads race for it. Evaluate needs
 * nothing but a spline and a position.
 */
#include "image/fastcv/lab_tables.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/numeric.h"

namespace QMT::fastcv {
namespace {

constexpr int kPieces = 1024;
using Samples = std::array<float, kPieces + 1>;

float SrgbToLinear(float x) {
  if (x <= 0.04045f) return x * 0.07739938f;
  return static_cast<float>(std::pow((x + 0.055) * 0.9478672985781991, 2.4));
}

float LinearToSrgb(float y) {
  if (y <= 0.0031308) return y * 12.92f;
  return static_cast<float>(std::fma(std::pow(y, 0.4166666666666667), 1.055, -0.055));
}

// An estimate from the bits of the number and three Newton steps.
float CubeRoot(float t) {
  constexpr int32_t kOne = std::bit_cast<int32_t>(1.0f);
  // 341 / 1024 is close to a third, so this divides the exponent by about 3. Shifting before
  // multiplying keeps the product within 32 bits.
  float y = std::bit_cast<float>(((std::bit_cast<int32_t>(t) - kOne) >> 10) * 341 + kOne);
  for (int step = 0; step < 3; ++step) {
    const float error = y - t / (y * y);
    y = static_cast<float>(std::fma(-static_cast<double>(error), 0.333333333333, static_cast<double>(y)));
  }
  return y;
}

uint16_t RoundToTable(float value) { return base::Saturate<uint16_t>(value + 0.5); }

// The cubics that meet at the samples with equal slope and curvature. The curvature is 0 at the first sample; the last
// piece is a straight line.
Spline BuildSpline(float (*curve)(float)) {
  Samples f;
  for (int k = 0; k <= kPieces; ++k) f[k] = curve(static_cast<float>(k) / kPieces);

  // Entry 0 and the last entry stay zero, which makes c vanish in the first and the last piece.
  struct {
    float l = 0, z = 0;
  } eliminated[kPieces];
  // Forward elimination of c[k-1] + 4 c[k] + c[k+1] = 3 * bend, with samples one unit apart; l
  // starts at 1/4, then 1/3.75.
  for (int k = 1; k < kPieces - 1; ++k) {
    const auto& previous = eliminated[k - 1];
    const float bend = std::fma(-2.0f, f[k], f[k + 1]) + f[k - 1];
    const float l = 1 / (4 - previous.l);
    eliminated[k] = {l, l * std::fma(3.0f, bend, -previous.z)};
  }

  constexpr float kThird = 0.33333334f;
  Spline spline;
  float next = 0;  // c of the following piece
  // Back substitution has to run downwards, since each c needs that of the following piece.
  for (int k = kPieces - 1; k >= 0; --k) {
    const float c = std::fma(-eliminated[k].l, next, eliminated[k].z);
    spline[k] = {f[k], std::fma(-std::fma(2.0f, c, next), kThird, f[k + 1] - f[k]), c, (next - c) * kThird};
    next = c;
  }
  return spline;
}

}  // namespace

const std::array<uint16_t, 256>& srgbToLinearU16() {
  static const auto table = [] {
    std::array<uint16_t, 256> entries;
    for (int v = 0; v < 256; ++v) entries[v] = RoundToTable(SrgbToLinear(v * 0.003921569f) * 2040);
    return entries;
  }();
  return table;
}

const std::array<uint16_t, 3072>& labCubeRootU16() {
  static const auto table = [] {
    std::array<uint16_t, 3072> entries;
    for (int i = 0; i < 3072; ++i) {
      const float t = i * 0.0004901961f;
      // Entry 18 (t = 0.00882) is still on the straight part, entry 19 on the cube root. The last
      // entry, near 1.146 * 32768, still fits 16 bits.
      entries[i] = RoundToTable((t < 0.008856f ? std::fma(t, 7.787f, 0.13793103f) : CubeRoot(t)) * 32768);
    }
    return entries;
  }();
  return table;
}

const Spline& srgbToLinearSpline() {
  static const Spline spline = BuildSpline(SrgbToLinear);
  return spline;
}

const Spline& linearToSrgbSpline() {
  static const Spline spline = BuildSpline(LinearToSrgb);
  return spline;
}

float Evaluate(const Spline& spline, float x) {
  const float position = kPieces * x;
  // For x = 1 the position is 1024, so piece 1023 is taken with t = 1 and yields the last sample.
  const int piece = std::clamp(base::Saturate<int>(position), 0, kPieces - 1);
  const float t = position - static_cast<float>(piece);
  const auto [a, b, c, d] = spline[piece];
  return std::fma(std::fma(std::fma(d, t, c), t, b), t, a);
}

}  // namespace QMT::fastcv
