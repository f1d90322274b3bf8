#include "network/runtime/kernels/layout.h"

#include <arm_neon.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/numeric.h"
#include "network/kernels/transpose.h"

namespace vrk {
namespace {

// One channel block: up to four planes on one side, pixels of four lanes on the other.
template <int kLanes>
void JoinPlanes(const float* planes, int64_t size, float* pixels) {
  int64_t i = 0;
  for (; i < size - 3; i += 4) {
    float32x4x4_t lanes{};
    for (int lane = 0; lane < kLanes; ++lane) lanes.val[lane] = vld1q_f32(planes + lane * size + i);
    kernels::StoreRows(kernels::Transpose(lanes), pixels + 4 * i, 4);
  }
  for (; i < size; ++i)
    for (int lane = 0; lane < 4; ++lane) pixels[4 * i + lane] = lane < kLanes ? planes[lane * size + i] : 0;
}

template <int kLanes>
void SplitPlanes(const float* pixels, int64_t size, float* planes) {
  int64_t i = 0;
  for (; i < size - 3; i += 4) {
    const float32x4x4_t lanes = vld4q_f32(pixels + 4 * i);
    for (int lane = 0; lane < kLanes; ++lane) vst1q_f32(planes + lane * size + i, lanes.val[lane]);
  }
  for (; i < size; ++i)
    for (int lane = 0; lane < kLanes; ++lane) planes[lane * size + i] = pixels[4 * i + lane];
}

using MovePlanes = void (*)(const float*, int64_t, float*);
constexpr MovePlanes kJoin[] = {nullptr, JoinPlanes<1>, JoinPlanes<2>, JoinPlanes<3>, JoinPlanes<4>};
constexpr MovePlanes kSplit[] = {nullptr, SplitPlanes<1>, SplitPlanes<2>, SplitPlanes<3>, SplitPlanes<4>};

// The vector form of quantising can differ from the single form in half-way cases. Which elements take which is fixed:
// whole groups the first, the rest the second.
void Quantise(const float* in, int64_t count, int group, int bits, float scale, float minimum, uint8_t* out,
              int64_t step) {
  const uint32_t most = (1u << std::min(bits, 8)) - 1;
  const float inverse = 1 / scale;
  int64_t i = 0;
  for (; i < count / group * group; ++i) {
    const float t = std::fma(in[i] - minimum, inverse, 0.5f);
    out[i * step] = static_cast<uint8_t>(std::min(base::Saturate<uint32_t>(t), most));
  }
  for (; i < count; ++i) {
    const float t = std::clamp((in[i] - minimum) * inverse, 0.f, static_cast<float>(most));
    out[i * step] = base::RoundSaturate<uint8_t>(t);
  }
}

}  // namespace

void NchwToNc4hw4(const float* in, int n, int c, int h, int w, float* out) {
  const int64_t plane = int64_t{h} * w;
  for (int image = 0; image < n; ++image)
    for (int first = 0; first < c; first += 4, out += 4 * plane) {
      const int lanes = std::min(c - first, 4);
      kJoin[lanes](in, plane, out);
      in += lanes * plane;
    }
}

void Nc4hw4ToNchw(const float* in, int n, int c, int h, int w, float* out) {
  const int64_t plane = int64_t{h} * w;
  for (int image = 0; image < n; ++image)
    for (int first = 0; first < c; first += 4, in += 4 * plane) {
      const int lanes = std::min(c - first, 4);
      kSplit[lanes](in, plane, out);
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
  Quantise(in, int64_t{n} * c * h * w, 16, bits, scale, minimum, out, 1);
}

void QuantizeNchwToNc8hw8(const float* in, int n, int c, int h, int w, uint32_t zero_point, int bits, uint8_t* out,
                          float scale, float minimum) {
  const int64_t plane = int64_t{h} * w, padded = base::RoundUp(c, 8);
  for (int image = 0; image < n; ++image, out += padded * plane) {
    for (int channel = 0; channel < c; ++channel, in += plane)
      Quantise(in, plane, 4, bits, scale, minimum, out + channel / 8 * plane * 8 + channel % 8, 8);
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
