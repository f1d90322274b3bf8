// A coordinate moves between a box and a frame of a fixed size, along one axis. The box begins at `low`.
#pragma once

#include <cmath>

namespace kernels {

inline float BoxToFrame(float x, float low, float length, float extent) { return extent * (x - low) / length; }
inline float FrameToBox(float x, float low, float length, float extent) { return std::fma(x / extent, length, low); }

}  // namespace kernels
