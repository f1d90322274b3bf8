// Kernels that are a record of parameter words, a few rules and one routine.
#pragma once

#include <concepts>
#include <type_traits>
#include <utility>

#include "network/runtime/kernel.h"

namespace vrk {

// Both rules have to be stated, so that a misspelt one does not pass for a missing one. Shape gets the extents of all
// inputs; an extent of 0 says that they do not fit together.
template <class Words>
concept OperatorWords = requires(const Words words) {
  { words.Valid() } -> std::same_as<bool>;
  &Words::Shape;
};

struct NoWords {
  bool Valid() const { return true; }
  Dims Shape(const Dims& in) const { return in; }
};

// The record that a routine takes, and the number of its input tensors.
template <class Result, class Words, class... More>
Words WordsOf(Result (*)(const Words&, More...));
template <class Result, class Words, class... More>
constexpr size_t InputsOf(Result (*)(const Words&, More...)) {
  return (std::is_same_v<More, const RuntimeTensor&> + ...) - 1;  // the last tensor is the output
}

// The routine is
//   void or int Forward(const Words&, in..., [float* scratch,] out)     tensors: const RuntimeTensor&
// `Words` holds one 32-bit field per parameter word.
// A routine that wants scratch comes with the function that tells how much
//   uint64_t ScratchSize(const Words&, in...)
// Plain tensors can have a routine of their own.
template <auto kForward, auto kScratchSize = nullptr, auto kPlain = kForward>
class Operator : public RuntimeKernel {
  using Words = decltype(WordsOf(kForward));
  static_assert(OperatorWords<Words>);
  static constexpr bool kScratch = !std::is_null_pointer_v<decltype(kScratchSize)>;

  template <class F>
  auto WithInputs(F f) {
    return [&]<size_t... I>(std::index_sequence<I...>) { return f(std::as_const(Input(I))...); }
    (std::make_index_sequence<InputsOf(kForward)>());
  }

 public:
  // So many words at the end may be missing: they are 0 then.
  explicit Operator(uint32_t optional_words = 0) : optional_words_(optional_words) {}

  int Init(const uint32_t* words, uint32_t bytes) override {
    if constexpr (!std::is_empty_v<Words>)
      if (int status = ReadParams(words, bytes, &words_, optional_words_)) return status;
    return words_.Valid() ? kOk : kInvalidData;
  }

  int Reshape() override {
    return WithInputs([&](auto&... in) { return Output().SetDims(words_.Shape(in.dims...)); });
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
    if constexpr (std::is_void_v<decltype(WithInputs(run))>) {
      WithInputs(run);
      return kOk;
    } else {
      return WithInputs(run);
    }
  }

 protected:
  const Words& words() const { return words_; }

 private:
  const uint32_t optional_words_;
  Words words_{};
};

template <auto kBlocked, auto kPlain>
using EitherLayout = Operator<kBlocked, nullptr, kPlain>;

}  // namespace vrk
