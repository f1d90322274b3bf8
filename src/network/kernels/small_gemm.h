// The choice among the small matrix products.
#pragma once

#include <cstdint>

#include "network/kernels/asm/armv8_kernels.h"

namespace kernels {

struct SmallGemm {
  SgemmSmallKernelFn* run;
  int64_t columns;  // the count to pass
};

// For C = A * B (first) or C += A * B with rows a multiple of 4 and any number of columns. The panels of B and C are 10
// columns wide, also the last one.
SmallGemm PickSmallGemm(int64_t rows, int64_t columns, bool first);

}  // namespace kernels
