// Batched matrix products. A matrix is a tensor (batch, rows, 1, columns).
#pragma once

#include "network/runtime/kernels/operator.h"

namespace vrk {

struct MatmulWords {
  uint32_t mode;  // 1 A * B, 2 A * Bt, 3 At * B, 4 At * Bt

  bool ATurned() const { return mode > 2; }
  bool BTurned() const { return mode % 2 == 0; }
  bool Valid() const { return mode >= 1 && mode <= 4; }
  Dims Shape(const Dims& a, const Dims& b) const;
};
void MatmulForward(const MatmulWords&, const RuntimeTensor& a, const RuntimeTensor& b, float* scratch,
                   const RuntimeTensor& out);
uint64_t MatmulScratchSize(const MatmulWords&, const RuntimeTensor& a, const RuntimeTensor& b);

}  // namespace vrk
