// Batched matrix products. A matrix is a tensor (batch, rows, 1, columns).
#pragma once

#include "runtime/kernel.h"

namespace vrk {

class MatmulKernel final : public RuntimeKernel {  // word: 1 A * B, 2 A * Bt, 3 At * B, 4 At * Bt
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  uint64_t ScratchSize() override;
  int Execute() override;

 private:
  bool a_transposed_ = false, b_transposed_ = false;
  int64_t rows_ = 0, columns_ = 0, depth_ = 0;
};

}  // namespace vrk
