// Tables of the L*a*b* conversions. Each is filled once, at its first use.
#pragma once

#include <array>
#include <cstdint>

namespace QMT::fastcv {

// Linear light of a byte, times 2040.
const std::array<uint16_t, 256>& srgbToLinearU16();
// The companding curve f of i / 2040, times 32768.
const std::array<uint16_t, 3072>& labCubeRootU16();

// A curve over 0 to 1 in 1024 pieces a + t (b + t (c + t d)).
struct Cubic {
  float a, b, c, d;
};
using Spline = std::array<Cubic, 1024>;
const Spline& srgbToLinearSpline();
const Spline& linearToSrgbSpline();

// Outside 0 to 1 the first and the last piece go on.
float Evaluate(const Spline& spline, float x);

}  // namespace QMT::fastcv
