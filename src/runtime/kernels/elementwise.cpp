/*
 * Sets negative values to zero, four floats at a time, padding lanes of the last channel block
 * included.
 */
#include "runtime/kernels/elementwise.h"

#include <arm_neon.h>

namespace vrk {

void ReluNc4hw4(const float* in, int n, int c, int h, int w, float* out) {
  const int64_t vectors = int64_t{n} * ((c + 3) / 4) * h * w;
  for (int64_t i = 0; i < vectors; ++i) vst1q_f32(out + 4 * i, vmaxq_f32(vld1q_f32(in + 4 * i), vdupq_n_f32(0)));
}

}  // namespace vrk
