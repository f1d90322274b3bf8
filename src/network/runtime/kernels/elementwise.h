// Operations element by element, on blocked tensors of N, C, H, W.
#pragma once

#include <algorithm>
#include <bit>

#include "network/runtime/kernel.h"

namespace vrk {

// `more`, if given, is added to the input first.
void ReluNc4hw4(const float* in, int n, int c, int h, int w, float* out, const float* more = nullptr);
void PreluSharedNc4hw4(const float* in, int n, int c, int h, int w, float* out, float slope,
                       const float* more = nullptr);
void PreluChannelNc4hw4(const float* in, const float* slopes, int n, int c, int h, int w, float* out,
                        const float* more = nullptr);
void Relu6Nc4hw4(const float* in, int n, int c, int h, int w, float* out, float slope);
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
inline constexpr auto MulForward = MulNc4hw4, SubForward = SubNc4hw4;

// A plain tensor is handed over as four channels of one row: the memory of tensors reaches past their last vector.
inline constexpr auto PowerFlat = PowerNc4hw4;
inline constexpr auto Relu6Flat = Relu6Nc4hw4;

// A kernel around one of the routines above; the floats behind `out` are its parameter words.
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

// relu, prelu_shared (one slope) and prelu_std (one for each channel), of one tensor or of the sum of two.
enum class Unit { kRelu, kSharedSlope, kSlopes };

template <Unit kUnit>
class UnitKernel final : public RuntimeKernel {
 public:
  int Init(const uint32_t* words, uint32_t bytes) override {
    if (kUnit != Unit::kRelu && bytes < 4) return kInvalidData;
    if (kUnit == Unit::kSharedSlope) slope_ = std::bit_cast<float>(words[0]);
    if (kUnit == Unit::kSlopes) slopes_ = runtime().GetConstantFloat(words[0]);
    return kUnit != Unit::kSlopes || slopes_.count >= Input().dims[1] ? kOk : kInvalidData;
  }
  int Execute() override {
    ExecuteOnSum(Input().Data(), nullptr);
    return kOk;
  }
  void ExecuteOnSum(const float* a, const float* b) override {
    const auto [n, c, h, w] = Input().dims;
    if (kUnit == Unit::kRelu) ReluNc4hw4(a, n, c, h, w, Output().Data(), b);
    if (kUnit == Unit::kSharedSlope) PreluSharedNc4hw4(a, n, c, h, w, Output().Data(), slope_, b);
    if (kUnit == Unit::kSlopes) PreluChannelNc4hw4(a, slopes_.data, n, c, h, w, Output().Data(), b);
  }
  std::optional<Rectifier> AsRectifier() const override {
    if (kUnit == Unit::kSharedSlope) return {};
    return Rectifier{.relu = kUnit == Unit::kRelu, .slopes = slopes_.data};
  }

 private:
  float slope_ = 0;
  ConstantView slopes_;
};

}  // namespace vrk
