/*
 * Reorders tensors between plain, blocked and pixel-first layouts, and converts floats to 8-bit
 * codes and back. The blocked forms pad channels to 4 for floats and to 8 for codes, so the
 * pointer on the padded side advances by whole blocks while the plain side advances by real
 * channels only. The functions keep no state.
 */
#include "network/runtime/kernels/layout.h"

#include <arm_neon.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/numeric.h"
#include "network/kernels/quantise.h"
#include "network/kernels/transpose.h"

namespace vrk {

void NchwToNc4hw4(const float* in, int n, int c, int h, int w, float* out) {
  const int64_t plane = int64_t{h} * w;
  for (int image = 0; image < n; ++image)
    for (int first = 0; first < c; first += 4, out += 4 * plane) {
      // With c = 6 the second block takes only 2 planes from the input but still fills 4 lanes of
      // output, so the two pointers advance by different amounts.
      const int lanes = std::min(c - first, 4);
      kernels::JoinPlanes(in, lanes, plane, plane, out);
      in += lanes * plane;
    }
}

void Nc4hw4ToNchw(const float* in, int n, int c, int h, int w, float* out) {
  const int64_t plane = int64_t{h} * w;
  for (int image = 0; image < n; ++image)
    for (int first = 0; first < c; first += 4, in += 4 * plane) {
      const int lanes = std::min(c - first, 4);
      // Padding lanes are dropped, so the planes of the next image follow directly.
      kernels::SplitPlanes(in, lanes, plane, plane, out);
      out += lanes * plane;
    }
}

void Nc4hw4ToNhwc4(const float* in, int n, int c, int h, int w, float* out) {
  const int64_t plane = int64_t{h} * w, blocks = (c + 3) / 4;
  for (int image = 0; image < n; ++image, out += plane * blocks * 4)
    for (int64_t block = 0; block < blocks; ++block)
      for (int64_t p = 0; p < plane; ++p, in += 4) vst1q_f32(out + (p * blocks + block) * 4, vld1q_f32(in));
}

void Nhwc4ToNc4hw4(const float* in, int n, int c, int h, int w, float* out) {
  const int64_t plane = int64_t{h} * w, blocks = (c + 3) / 4;
  for (int image = 0; image < n; ++image, in += plane * blocks * 4)
    for (int64_t block = 0; block < blocks; ++block)
      for (int64_t p = 0; p < plane; ++p, out += 4) vst1q_f32(out, vld1q_f32(in + (p * blocks + block) * 4));
}

void QuantizeNchw(const float* in, int n, int c, int h, int w, uint32_t, int bits, uint8_t* out, float scale,
                  float minimum) {
  kernels::Quantise(in, int64_t{n} * c * h * w, 16, bits, scale, minimum, out, 1);
}

void QuantizeNchwToNc8hw8(const float* in, int n, int c, int h, int w, uint32_t zero_point, int bits, uint8_t* out,
                          float scale, float minimum) {
  const int64_t plane = int64_t{h} * w, padded = base::RoundUp(c, 8);
  for (int image = 0; image < n; ++image, out += padded * plane) {
    // Each channel is written with a stride of 8 bytes: channel 10 goes to lane 2 of block 1.
    for (int channel = 0; channel < c; ++channel, in += plane)
      kernels::Quantise(in, plane, 4, bits, scale, minimum, out + channel / 8 * plane * 8 + channel % 8, 8);
    // Only the last block can have free lanes: with c = 10 these are lanes 2 to 7, 6 bytes in each
    // pixel. When c is a multiple of 8 there is no such block, and the write would land behind the
    // image.
    if (c % 8)
      for (int64_t p = 0; p < plane; ++p)
        std::memset(out + (c / 8 * plane + p) * 8 + c % 8, static_cast<int>(zero_point), 8 - c % 8);
  }
}

void DequantizeNc8hw8ToNchw(const uint8_t* in, int n, int c, int h, int w, uint32_t, float* out, float scale,
                            float minimum) {
  const int64_t plane = int64_t{h} * w, padded = base::RoundUp(c, 8);
  for (int image = 0; image < n; ++image, in += padded * plane)
    for (int channel = 0; channel < c; ++channel)
      for (int64_t p = 0; p < plane; ++p)
        *out++ = std::fma(in[(channel / 8 * plane + p) * 8 + channel % 8], scale, minimum);
}

}  // namespace vrk
