// Kernels that are a record of parameter words, a few rules and one routine.
#pragma once

#include <type_traits>
#include <utility>

#include "network/runtime/kernel.h"

namespace vrk {

struct NoWords {};

// The record that a routine takes, and the number of its input tensors.
template <class Result, class Words, class... More>
Words WordsOf(Result (*)(const Words&, More...));
template <class Result, class Words, class... More>
constexpr size_t InputsOf(Result (*)(const Words&, More...)) {
  return (std::is_same_v<More, const RuntimeTensor&> + ...) - 1;  // the last tensor is the output
}

// The routine is
//   void or int Forward(const Words&, in..., [float* scratch,] out)     tensors: const RuntimeTensor&
// `Words` holds one 32-bit field per parameter word and has, where it differs from the base class,
//   static constexpr uint32_t kOptional                    words at the end that may be missing: they are 0 then
//   bool Valid() const, or Valid(in)                       the parameter values
//   Dims Shape(dims of in...) const                        an extent of 0: the inputs do not fit
// A routine that wants scratch comes with the function that tells how much
//   uint64_t ScratchSize(const Words&, in...)
// Plain tensors can have a routine of their own.
template <auto kForward, auto kScratchSize = nullptr, auto kPlain = kForward>
class Operator final : public RuntimeKernel {
  using Words = decltype(WordsOf(kForward));
  static constexpr bool kScratch = !std::is_null_pointer_v<decltype(kScratchSize)>;

  template <class F>
  auto WithInputs(F f) {
    return [&]<size_t... I>(std::index_sequence<I...>) { return f(std::as_const(Input(I))...); }
    (std::make_index_sequence<InputsOf(kForward)>());
  }

 public:
  int Init(const uint32_t* words, uint32_t bytes) override {
    uint32_t optional = 0;
    if constexpr (requires { Words::kOptional; }) optional = Words::kOptional;
    if constexpr (!std::is_empty_v<Words>)
      if (int status = ReadParams(words, bytes, &words_, optional)) return status;
    bool valid = true;
    if constexpr (requires { words_.Valid(); }) valid = words_.Valid();
    if constexpr (requires { words_.Valid(Input()); }) valid = words_.Valid(Input());
    return valid ? kOk : kInvalidData;
  }

  int Reshape() override {
    if constexpr (requires { &Words::Shape; })
      return WithInputs([&](auto&... in) { return Output().SetDims(words_.Shape(in.dims...)); });
    else
      return RuntimeKernel::Reshape();
  }

  uint64_t ScratchSize() override {
    if constexpr (kScratch)
      return WithInputs([&](auto&... in) { return kScratchSize(words_, in...); });
    else
      return 0;
  }

  int Execute() override {
    const auto forward = Output().IsPlain() ? kPlain : kForward;
    const auto run = [&](auto&... in) {
      if constexpr (kScratch)
        return forward(words_, in..., Scratch(), std::as_const(Output()));
      else
        return forward(words_, in..., std::as_const(Output()));
    };
    if constexpr (std::is_void_v<decltype(WithInputs(run))>)
      return WithInputs(run), int{kOk};
    else
      return WithInputs(run);
  }

 private:
  Words words_{};
};

template <auto kBlocked, auto kPlain>
using EitherLayout = Operator<kBlocked, nullptr, kPlain>;

}  // namespace vrk
