// Operations element by element, on blocked tensors of N, C, H, W.
#pragma once

#include <algorithm>
#include <bit>

#include "runtime/kernel.h"

namespace vrk {

void ReluNc4hw4(const float* in, int n, int c, int h, int w, float* out);
void Relu6Nc4hw4(const float* in, int n, int c, int h, int w, float* out, float slope);
void PreluSharedNc4hw4(const float* in, int n, int c, int h, int w, float* out, float slope);
void PreluChannelNc4hw4(const float* in, const float* slopes, int n, int c, int h, int w, float* out);
void SigmoidNc4hw4(const float* in, int n, int c, int h, int w, float* out);
void SigmoidNchw(const float* in, int n, int c, int h, int w, float* out);
void TanhNc4hw4(const float* in, int n, int c, int h, int w, float* out);
void SqrtNc4hw4(const float* in, int n, int c, int h, int w, float* out);
void ScalesForward(const float* in, int n, int c, int h, int w, float* out, float scale, float bias);
// (scale * x + shift) ^ exponent
void PowerNc4hw4(const float* in, int n, int c, int h, int w, float* out, float exponent, float scale, float shift);
// The logarithm of scale * x + shift; a base of 0 or below stands for e.
void LogNc4hw4(const float* in, int n, int c, int h, int w, float* out, float base, float scale, float shift);

// Tensors of equal extents, or one of them is 1 and serves for all positions of the other.
void AddNc4hw4(const float* a, const Dims& a_dims, const float* b, const Dims& b_dims, float* out);
void SubNc4hw4(const float* a, const Dims& a_dims, const float* b, const Dims& b_dims, float* out);
void MulNc4hw4(const float* a, const Dims& a_dims, const float* b, const Dims& b_dims, float* out);

// A kernel around one of the routines above; the floats behind `out` are its parameter words. A plain tensor is handed
// over as four channels of one row: the memory of tensors reaches past their last vector.
template <class... Floats>
using ElementRoutine = void (*)(const float* in, int n, int c, int h, int w, float* out, Floats...);

template <auto kBlocked, auto kPlain = kBlocked, int kOptionalWords = 0>
class ElementKernel final : public RuntimeKernel {
  template <class... Floats>
  static std::array<float, sizeof...(Floats)> FloatsOf(ElementRoutine<Floats...>);

 public:
  int Init(const uint32_t* words, uint32_t bytes) override {
    if (bytes / 4 + kOptionalWords < floats_.size()) return kInvalidData;
    for (size_t i = 0; i < std::min<size_t>(bytes / 4, floats_.size()); ++i)
      floats_[i] = std::bit_cast<float>(words[i]);
    return kOk;
  }
  int Execute() override {
    const auto run = [&](auto routine, int n, int c, int h, int w) {
      std::apply([&](auto... floats) { routine(Input().Data(), n, c, h, w, Output().Data(), floats...); }, floats_);
    };
    const auto [n, c, h, w] = Input().dims;
    if (Input().IsPlain())
      run(kPlain, 1, 4, 1, (Input().Elements() + 3) / 4);
    else
      run(kBlocked, n, c, h, w);
    return kOk;
  }

 private:
  decltype(FloatsOf(kBlocked)) floats_{};
};

template <auto kForward>
class PairKernel final : public RuntimeKernel {
 public:
  int Reshape() override {
    Dims dims;
    for (int axis = 0; axis < 4; ++axis) {
      const int64_t a = Input(0).dims[axis], b = Input(1).dims[axis];
      dims[axis] = a == b || b == 1 ? a : a == 1 ? b : 0;
    }
    return Output().SetDims(dims);
  }
  int Execute() override {
    kForward(Input(0).Data(), Input(0).dims, Input(1).Data(), Input(1).dims, Output().Data());
    return kOk;
  }
};

// One slope for each channel.
class PreluKernel final : public RuntimeKernel {
 public:
  int Init(const uint32_t* words, uint32_t bytes) override {
    if (bytes < 4) return kInvalidData;
    slopes_ = runtime().GetConstantFloat(words[0]);
    return slopes_.count >= Input().dims[1] ? kOk : kInvalidData;
  }
  int Execute() override {
    const auto [n, c, h, w] = Input().dims;
    PreluChannelNc4hw4(Input().Data(), slopes_.data, n, c, h, w, Output().Data());
    return kOk;
  }

 private:
  ConstantView slopes_;
};

}  // namespace vrk
