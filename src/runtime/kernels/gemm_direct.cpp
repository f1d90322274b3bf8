#include "runtime/kernels/gemm_direct.h"

#include <algorithm>
#include <cmath>

#include "kernels/panels.h"

namespace vrk {
namespace {

// Rows and depth of one group's product.
int64_t Rows(const ConvShape& s) { return base::RoundUp(s.GroupOutputs(), 4); }
int64_t Depth(const ConvShape& s) { return base::RoundUp(s.GroupInputs(), 4); }

// The first band has 12 rows where that avoids a band of 4.
int64_t FirstBand(int64_t rows) { return rows > 4 && rows % 8 == 4 ? 12 : 0; }

template <Activation kActivation>
int Forward(const ConvShape& s, const ConvData& d) {
  const int64_t rows = Rows(s), depth = Depth(s), pixels = s.Pixels();
  for (int64_t image = 0; image < s.n; ++image)
    for (int64_t group = 0; group < s.group; ++group) {
      const float* in = d.in + (image * s.group + group) * depth * pixels;
      float* out = d.out + (image * s.group + group) * rows * pixels;
      const float* weights = d.weights + group * rows * depth;
      for (int64_t row = 0; row < rows;) {
        const int64_t band = row < FirstBand(rows) ? 12 : rows == 4 ? 4 : 8;
        for (int64_t r = 0; r < band; ++r)
          for (int64_t p = 0; p < pixels; ++p) {
            float sum = weights[r] * in[4 * p];
            for (int64_t k = 1; k < depth; ++k)
              sum = std::fma(weights[k * band + r], in[(k / 4 * pixels + p) * 4 + k % 4], sum);
            sum += d.bias[group * rows + row + r];
            if (kActivation != kNoActivation) sum = std::max(sum, 0.0f);
            if (kActivation == kRelu6) sum = std::min(sum, 6.0f);
            out[((row + r) / 4 * pixels + p) * 4 + r % 4] = sum;
          }
        weights += band * depth;
        row += band;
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
