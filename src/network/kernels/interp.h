// Bilinear resizing of planes whose pixels are one float or four.
#pragma once

#include <cstdint>

namespace kernels {

// Two resized rows, and for each column where it comes from.
template <int kFloats>
constexpr uint64_t InterpScratchSize(uint64_t out_w) {
  return out_w * (2 * kFloats * sizeof(float) + 12);
}

// How input and output lie on each other.
enum class Fit {
  kEdges,    // their outer edges meet
  kCorners,  // their first and last pixels meet
  kDouble,   // each pixel becomes two by two; what there is no room for at the end is left out
};

// Rows are resized first; each step is low + weight * (high - low), fused.
template <int kFloats>
void InterpBilinear(const float* in, int64_t planes, int h, int w, int out_h, int out_w, Fit fit, float* scratch,
                    float* out);

}  // namespace kernels
