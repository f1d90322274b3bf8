// Kernels that are a record of parameter words, a few rules and one call.
#pragma once

#include <type_traits>

#include "runtime/kernel.h"

namespace vrk {

// `Op` holds one 32-bit field per parameter word and has
//   void or int Run(in..., float* scratch, out) const     const RuntimeTensor&, as many inputs as it takes
// and where it differs from the base class
//   bool Valid() const                                     the parameter values
//   Dims Shape(dims...) const                              an extent of 0: the inputs do not fit
//   uint64_t Scratch(dims) const                           of input 0
template <class Op, size_t kInputs = 1>
class Operator final : public RuntimeKernel {
 public:
  int Init(const uint32_t* words, uint32_t bytes) override {
    if constexpr (!std::is_empty_v<Op>)
      if (int status = ReadParams(words, bytes, &op_)) return status;
    if constexpr (requires { op_.Valid(); })
      if (!op_.Valid()) return kInvalidData;
    return kOk;
  }

  int Reshape() override {
    if constexpr (requires { &Op::Shape; })
      return Output().SetDims([&]<size_t... I>(std::index_sequence<I...>) {
        return op_.Shape(Input(I).dims...);
      }(std::make_index_sequence<kInputs>()));
    else
      return RuntimeKernel::Reshape();
  }

  uint64_t ScratchSize() override {
    if constexpr (requires { &Op::Scratch; })
      return op_.Scratch(Input().dims);
    else
      return 0;
  }

  int Execute() override {
    return [&]<size_t... I>(std::index_sequence<I...>) {
      const auto run = [&] { return op_.Run(std::as_const(Input(I))..., Scratch(), std::as_const(Output())); };
      if constexpr (std::is_void_v<decltype(run())>)
        return run(), int{kOk};
      else
        return run();
    }
    (std::make_index_sequence<kInputs>());
  }

 private:
  Op op_{};
};

}  // namespace vrk
