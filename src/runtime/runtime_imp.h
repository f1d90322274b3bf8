// What a loaded network consists of, and the services that its kernels use.
#pragma once

#include <cstdint>

#include "runtime/tensor.h"

namespace vrk {

// Floats of a constant. Behind the last one at least 16 zeros can be read.
struct ConstantView {
  const float* data = nullptr;
  uint32_t count = 0;
};

class RuntimeImp {
 public:
  // Constants, decoded when first asked for. Null and 0 for an index or contents that are no good. With no_reference
  // the floats live only until every kernel is prepared.
  ConstantView GetConstantFloat(uint32_t index) { return GetConstantFloatEx(index, 0); }
  ConstantView GetConstantFloatEx(uint32_t index, int no_reference);

  // The weight arena. Init reserves exactly what Prepare then takes: the same sizes and alignments in the same order.
  // Alignments are powers of two up to 128. Null when the arena is used up.
  void ReserveArena(uint64_t size, uint64_t alignment);
  void* AllocateFromArena(uint64_t size, uint64_t alignment);
  // Fills with zeros up to the next multiple of the alignment.
  void* CopyToArena(const void* source, uint64_t size, uint64_t alignment);

  float* scratch() const { return scratch_; }

 private:
  float* scratch_ = nullptr;
};

}  // namespace vrk
