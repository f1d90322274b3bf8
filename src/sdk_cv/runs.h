// Element-wise work on two records of equal dims, each with steps of its own.
#pragma once

#include <cstddef>

#include "sdk_cv/imat.h"

namespace sdk_cv {

// Calls run(from, to, count) for all elements in their order, in pieces that lie without gaps on both sides.
template <class In, class Out, class Run>
void ForRuns(const IMat& in, const IMat& out, Run run) {
  const DimArray &steps = in.Steps(), &out_steps = out.Steps();
  const DimArray dense = in.DenseSteps(), out_dense = out.DenseSteps();
  size_t outer = steps.size();  // the dimensions before this one are walked
  size_t count = 1;
  while (outer > 1 && steps[outer - 1] == dense[outer - 1] && out_steps[outer - 1] == out_dense[outer - 1]) {
    count *= in.Dim(--outer);
  }
  const auto walk = [&](const auto& self, size_t dim, const uint8_t* from, uint8_t* to) -> void {
    if (dim == outer) return run(reinterpret_cast<const In*>(from), reinterpret_cast<Out*>(to), count);
    for (int i = 0; i < in.Dim(dim); ++i) {
      self(self, dim + 1, from + ptrdiff_t{i} * steps[dim], to + ptrdiff_t{i} * out_steps[dim]);
    }
  };
  for (int i = 0; i < in.Number(); ++i) walk(walk, 1, in.Data(i), out.Data(i));
}

}  // namespace sdk_cv
