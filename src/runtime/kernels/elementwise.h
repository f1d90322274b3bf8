// Operations element by element.
#pragma once

#include "runtime/kernel.h"

namespace vrk {

// Blocked tensors of N, C, H, W.
void ReluNc4hw4(const float* in, int n, int c, int h, int w, float* out);

template <auto kForward>
class ElementKernel final : public RuntimeKernel {
 public:
  int Execute() override {
    const auto [n, c, h, w] = Input().dims;
    kForward(Input().Data(), n, c, h, w, Output().Data());
    return kOk;
  }
};

}  // namespace vrk
