// Element-wise work on two records of equal dims, each with steps of its own.
#pragma once

#include <cstddef>

#include "image/sdk_cv/imat.h"

namespace sdk_cv {

// Calls run(from, to, count) for all elements in their order, in pieces that lie without gaps on both sides.
template <class In, class Out, class Run>
void ForRuns(const IMat& in, const IMat& out, Run run) {
  const DimArray &steps = in.Steps(), &out_steps = out.Steps();
  const DimArray dense = in.DenseSteps(), out_dense = out.DenseSteps();
  size_t outer = steps.size();  // the dimensions before this one are walked
  size_t count = 1;
  while (outer > 1 && steps[outer - 1] == dense[outer - 1] && out_steps[outer - 1] == out_dense[outer - 1]) {
    --outer;
    count *= in.Dim(outer);
  }
  size_t runs = 1;
  for (size_t dim = 1; dim < outer; ++dim) runs *= in.Dim(dim);
  for (int i = 0; i < in.Number(); ++i) {
    for (size_t k = 0; k < runs; ++k) {
      const uint8_t* from = in.Data(i);
      uint8_t* to = out.Data(i);
      size_t rest = k;
      for (size_t dim = outer - 1; dim > 0; --dim) {
        const ptrdiff_t index = rest % in.Dim(dim);
        rest /= in.Dim(dim);
        from += index * steps[dim];
        to += index * out_steps[dim];
      }
      run(reinterpret_cast<const In*>(from), reinterpret_cast<Out*>(to), count);
    }
  }
}

}  // namespace sdk_cv
