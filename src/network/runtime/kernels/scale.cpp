#include "network/runtime/kernels/scale.h"

#include <arm_neon.h>

#include <algorithm>

#include "network/runtime/kernels/layout.h"

namespace vrk {
namespace {

// One value for each channel of a block, 0 for those past the last.
float32x4_t Gather(const float* values, int64_t step, int64_t channels) {
  float four[4] = {};
  for (int64_t lane = 0; lane < std::min<int64_t>(channels, 4); ++lane) four[lane] = values[lane * step];
  return vld1q_f32(four);
}

}  // namespace

void ScaleForward(const RuntimeTensor& in, uint32_t axis, uint32_t axes, const float* scales, const float* biases,
                  const RuntimeTensor& out) {
  Dims steps{};  // in the arrays, from one position of an axis to the next
  int64_t step = 1;
  for (int64_t i = int64_t{axis} + axes - 1; i >= axis; --i) {  // there may be none
    steps[i] = step;
    step *= in.dims[i];
  }
  const auto [n, c, h, w] = in.dims;
  const float* from = in.Data();
  float* to = out.Data();
  for (int64_t image = 0; image < n; ++image)
    for (int64_t first = 0; first < c; first += 4)
      for (int64_t y = 0; y < h; ++y) {
        float32x4_t scale = vdupq_n_f32(0), bias = scale;
        for (int64_t x = 0; x < w; ++x, from += 4, to += 4) {
          if (x == 0 || steps[3]) {
            const int64_t i = image * steps[0] + first * steps[1] + y * steps[2] + x * steps[3];
            scale = Gather(scales + i, steps[1], c - first);
            if (biases) bias = Gather(biases + i, steps[1], c - first);
          }
          const float32x4_t v = vld1q_f32(from);
          vst1q_f32(to, biases ? vfmaq_f32(bias, v, scale) : vmulq_f32(v, scale));
        }
      }
}

int ScaleKernel::Init(const uint32_t* words, uint32_t bytes) {
  if (int status = ReadParams(words, bytes, &words_)) return status;
  if (words_.axis > 3 || words_.axes > 4 - words_.axis) return kInvalidData;
  if (words_.axis == 1 && words_.axes == 0) words_.axes = 1;  // channels always have values of their own
  if (InputCount() == 1) {
    scale_ = runtime().GetConstantFloat(words_.scale);
    if (!scale_.data) return kInvalidData;
  }
  if (words_.has_bias) {
    bias_ = runtime().GetConstantFloat(words_.bias);
    if (!bias_.data) return kInvalidData;
  }
  return kOk;
}

int ScaleKernel::Reshape() {
  int64_t positions = 1;
  for (uint32_t axis = words_.axis; axis < words_.axis + words_.axes; ++axis) positions *= Input().dims[axis];
  const int64_t scales = InputCount() == 2 ? Input(1).Elements() : scale_.count;
  if (scales != positions || (words_.has_bias && bias_.count != positions)) return kBadShape;
  return RuntimeKernel::Reshape();
}

int ScaleKernel::Execute() {
  const float* scales = scale_.data;
  if (InputCount() == 2) {
    const auto [n, c, h, w] = Input(1).dims;
    Nc4hw4ToNchw(Input(1).Data(), n, c, h, w, Scratch());
    scales = Scratch();
  }
  ScaleForward(Input(), words_.axis, words_.axes, scales, bias_.data, Output());
  return kOk;
}

}  // namespace vrk
