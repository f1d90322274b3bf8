#include "runtime/kernels/gemm_direct.h"

#include <arm_neon.h>

#include <limits>

#include "kernels/asm/armv8_kernels.h"
#include "kernels/panels.h"

namespace vrk {
namespace {

// Rows and depth of one group's product.
int64_t Rows(const ConvShape& s) { return base::RoundUp(s.GroupOutputs(), 4); }
int64_t Depth(const ConvShape& s) { return base::RoundUp(s.GroupInputs(), 4); }

// The first band has 12 rows where that avoids a band of 4.
int64_t FirstBand(int64_t rows) { return rows > 4 && rows % 8 == 4 ? 12 : 0; }

// The kernels add the bias and cut off below; ReLU6 also cuts off above.
template <Activation kActivation>
int Forward(const ConvShape& s, const ConvData& d) {
  const int64_t rows = Rows(s), depth = Depth(s), pixels = s.Pixels(), first = FirstBand(rows);
  const float lowest = kActivation == kNoActivation ? -std::numeric_limits<float>::infinity() : 0.0f;
  const float* in = d.in;
  float* out = d.out;
  for (int64_t image = 0; image < s.n; ++image) {
    const float *weights = d.weights, *bias = d.bias;
    for (int group = 0; group < s.group; ++group) {
      if (first) sgemm_direct_m12_bias(weights, in, out, first, pixels, depth, bias, pixels, pixels, lowest);
      const auto rest = rows == 4 ? sgemm_direct_m4_bias : sgemm_direct_m8_bias;
      if (rows > first)
        rest(weights + first * depth, in, out + first * pixels, rows - first, pixels, depth, bias + first, pixels,
             pixels, lowest);
      if (kActivation == kRelu6)
        for (float *end = out + rows * pixels, *at = out; at < end; at += 4)
          vst1q_f32(at, vminq_f32(vld1q_f32(at), vdupq_n_f32(6)));
      in += depth * pixels, out += rows * pixels, weights += rows * depth, bias += rows;
    }
  }
  return kOk;
}

}  // namespace

bool GemmDirectFits(const ConvShape& s) {
  return s.Taps() == 1 && s.stride_h == 1 && s.stride_w == 1 && s.pad_h == 0 && s.pad_w == 0 &&
         (s.group == 1 || (s.GroupInputs() % 4 == 0 && s.GroupOutputs() % 4 == 0));
}

uint64_t GemmDirectWeightSize(const ConvShape& s) { return 4 * s.group * Rows(s) * Depth(s); }

void GemmDirectPackWeights(const ConvShape& s, const float* raw, float* packed) {
  const int64_t inputs = s.GroupInputs(), outputs = s.GroupOutputs(), first = FirstBand(Rows(s));
  for (int group = 0; group < s.group; ++group, raw += inputs * outputs) {
    const auto weight = [&](int64_t row, int64_t k) { return k < inputs ? raw[row * inputs + k] : 0.0f; };
    if (first) packed = kernels::PackBand(0, outputs, 12, Depth(s), weight, packed);
    packed = kernels::PackBands(first, outputs, Depth(s), weight, packed);
  }
}

int GemmDirectForward(const ConvShape& s, const ConvData& d) { return Forward<kNoActivation>(s, d); }
int GemmDirectForwardRelu(const ConvShape& s, const ConvData& d) { return Forward<kRelu>(s, d); }
int GemmDirectForwardRelu6(const ConvShape& s, const ConvData& d) { return Forward<kRelu6>(s, d); }

}  // namespace vrk
