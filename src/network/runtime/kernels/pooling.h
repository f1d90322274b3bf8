// The largest or mean value of windows, on blocked tensors.
#pragma once

#include <algorithm>

#include "network/runtime/kernels/operator.h"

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

// For the types of a fixed window.
template <int kStride>
struct PoolF3Words : PoolWords {
  bool Valid() const {
    return PoolWords::Valid() && window_h == 3 && window_w == 3 && stride_h == kStride && stride_w == kStride &&
           global != 1;
  }
};

// A mean leaves padding out or counts it as zeros.
void PoolMaxDispatch(const PoolWords&, const RuntimeTensor& in, const RuntimeTensor& out);
void PoolMeanExcludeDispatch(const PoolWords&, const RuntimeTensor& in, const RuntimeTensor& out);
void PoolMeanIncludeDispatch(const PoolWords&, const RuntimeTensor& in, const RuntimeTensor& out);
void PoolMaxF3S1(const PoolF3Words<1>&, const RuntimeTensor& in, const RuntimeTensor& out);
void PoolMaxF3S2(const PoolF3Words<2>&, const RuntimeTensor& in, const RuntimeTensor& out);
void PoolMeanExcludeF3S1(const PoolF3Words<1>&, const RuntimeTensor& in, const RuntimeTensor& out);

}  // namespace vrk
