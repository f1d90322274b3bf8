// The tables of the internal engine, and what its functions have in common.
#pragma once

#include "base/check.h"
#include "sdk_cv/engine.h"

namespace sdk_cv {

inline void CheckContiguous(const IMat& in, const IMat& out) {
  base::Check(in.Contiguous() && out.Contiguous(), "in.Contiguous() && out.Contiguous()");
}

inline void CheckEvenSizes(const IMat& in, const IMat& out) {
  base::Check(in.Rows() % 2 == 0 && in.Cols() % 2 == 0 && out.Rows() % 2 == 0 && out.Cols() % 2 == 0,
              "in.Rows() % 2 == 0 && in.Cols() % 2 == 0 && out.Rows() % 2 == 0 && out.Cols() % 2 == 0");
}

// Each source file fills in its own operations.
void AddTensorOperations(ImageEngine& engine);
void AddColourOperations(ImageEngine& engine);

}  // namespace sdk_cv
