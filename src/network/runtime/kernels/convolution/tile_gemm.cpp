/*
 * Splits a product into bands of 12, 8 and 4 rows and hands each to a kernel chosen for the core.
 * Bias, addend and the lower cut-off are applied inside the kernels; the upper limit of Relu6 and
 * the hard swish follow as a second pass over the finished output.
 */
#include "network/runtime/kernels/convolution/tile_gemm.h"

#include <arm_neon.h>

#include <algorithm>
#include <limits>

#include "network/kernels/core_type.h"

namespace vrk {
namespace {

// The kernels for bands of so many rows; in arrays, by the form of the core.
struct Band {
  SgemmDirectBiasFn* plain;
  SgemmDirectSumFn* with_addend;
};
constexpr Band kTwelve{sgemm_direct_m12_bias, sgemm_direct_m12_sum}, kFour{sgemm_direct_m4_bias, sgemm_direct_m4_sum};
// Indexed by CoreForm, as is kColour, so the order of entries must follow that enumeration.
constexpr Band kEight[] = {{sgemm_direct_m8_bias, sgemm_direct_m8_sum},
                           {sgemm_direct_m8_bias_a53, sgemm_direct_m8_sum_a53},
                           {sgemm_direct_m8_bias_a55, sgemm_direct_m8_sum_a55}};
// Only the plain form is special to three inputs; with an addend the general kernel runs.
constexpr Band kEightOfThree{sgemm_direct_m8_bias3, sgemm_direct_m8_sum};
constexpr SgemmColourFn* kColour[] = {sgemm_direct_m8_colour, sgemm_direct_m8_colour_a53, sgemm_direct_m8_colour_a55};

template <class Function>
void ForEachVector(float* c, int64_t planes, int64_t plane, int64_t columns, Function function) {
  for (; planes > 0; --planes, c += 4 * plane)
    for (float* at = c; at < c + 4 * columns; at += 4) vst1q_f32(at, function(vld1q_f32(at)));
}

float32x4_t Limit6(float32x4_t x) { return vminq_f32(x, vdupq_n_f32(6)); }

// For x = 1 the gate is 4 and the result 4 / 6, about 0.67; at -3 and below it is 0, from 3 on x
// itself.
float32x4_t HardSwish(float32x4_t x) {
  const float32x4_t gate = Limit6(vmaxq_f32(vaddq_f32(x, vdupq_n_f32(3)), vdupq_n_f32(0)));
  return vmulq_f32(x, vmulq_f32(gate, vdupq_n_f32(1.0f / 6)));
}

}  // namespace

void TileGemm::Run(const float* b, float* c, int64_t columns) const {
  const kernels::CoreForm core = kernels::DetectCoreForm();
  // The kernels add the bias and cut off below.
  const bool relu = ending == Ending::kRelu || ending == Ending::kRelu6;
  // Hard swish gets no lower bound here, since it needs the negative values between -3 and 0.
  const float lowest = relu ? 0.0f : -std::numeric_limits<float>::infinity();
  const auto multiply = [&](const Band& band, int64_t row, int64_t count) {
    if (count == 0) return;
    const float* const weights = a + row * depth;
    // Rows start at multiples of 4, so this lands on a whole plane: row 8 with c_plane 100 gives
    // 800, two planes of 400 floats.
    const int64_t at = row * c_plane;
    if (addend)
      band.with_addend(weights, b, c + at, count, columns, depth, bias + row, b_plane, c_plane, addend + at,
                       slopes ? slopes + row : nullptr, lowest);
    else
      band.plain(weights, b, c + at, count, columns, depth, bias + row, b_plane, c_plane, lowest);
  };
  // With a tap list the kernel takes all rows in one call; b_plane, first_band and addend are not
  // used.
  if (taps) {
    kColour[core](a, b, c, rows, columns, depth, bias, taps, c_plane, lowest);
  } else {
    multiply(kTwelve, 0, first_band);
    for (int64_t row = first_band; row < rows; row += block_rows) {
      // 20 rows in blocks of 16 give two bands of 8, then a block with one band of 4.
      const int64_t block = std::min(block_rows, rows - row), eights = block / 8 * 8;
      multiply(three ? kEightOfThree : kEight[core], row, eights);
      multiply(kFour, row + eights, block - eights);
    }
  }
  // Touches only the columns of this call, so neighbouring blocks of the output are not changed
  // twice.
  if (ending == Ending::kRelu6) ForEachVector(c, rows / 4, c_plane, columns, Limit6);
  if (ending == Ending::kHardSwish) ForEachVector(c, rows / 4, c_plane, columns, HardSwish);
}

}  // namespace vrk
