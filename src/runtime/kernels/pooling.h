// The largest or mean value of windows, on blocked tensors.
#pragma once

#include <algorithm>

#include "runtime/kernels/operator.h"

namespace vrk {

struct PoolWords {
  int32_t window_h, window_w, pad_h, pad_w, stride_h, stride_w;
  uint32_t ceil, global;  // set when 1

  bool Valid() const {
    return std::min({window_h, window_w, stride_h, stride_w}) >= 1 && std::min(pad_h, pad_w) >= 0 && pad_h < window_h &&
           pad_w < window_w;
  }
  Dims Shape(const Dims& in) const;
};

// A mean leaves padding out or counts it as zeros. Of a plane that gives a single value and has no padding, the
// Dispatch routines take everything, whatever the window.
void PoolMaxDispatch(const PoolWords& words, const RuntimeTensor& in, const RuntimeTensor& out);
void PoolMeanExcludeDispatch(const PoolWords& words, const RuntimeTensor& in, const RuntimeTensor& out);
void PoolMeanIncludeDispatch(const PoolWords& words, const RuntimeTensor& in, const RuntimeTensor& out);
void PoolMaxF3(const PoolWords& words, const RuntimeTensor& in, const RuntimeTensor& out);
void PoolMeanExcludeF3(const PoolWords& words, const RuntimeTensor& in, const RuntimeTensor& out);

// With a side, the kernel type takes only square windows of this side and stride.
template <auto kForward, int kSide = 0, int kStride = 0>
struct Pooling : PoolWords {
  bool Valid() const {
    return PoolWords::Valid() && (!kSide || (window_h == kSide && window_w == kSide && stride_h == kStride &&
                                             stride_w == kStride && global != 1));
  }
  void Run(const RuntimeTensor& in, float*, const RuntimeTensor& out) const { kForward(*this, in, out); }
};

}  // namespace vrk
