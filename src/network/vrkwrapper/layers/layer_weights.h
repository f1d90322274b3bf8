// The weights of a layer. They belong to its model.
#pragma once

#include <deque>
#include <vector>

#include "network/vrkwrapper/layers/operands.h"

namespace qmt::vrkwrapper {

// What a layer type asks for.
struct Weight {
  std::vector<uint64_t> dims;  // one to four, innermost first
  bool stored = true;          // or else the model brings no values for it, and it holds zeros
};

// For extents of any integer type. A negative one becomes huge, and is refused as such.
std::vector<uint64_t> Dims(auto... extents) { return {static_cast<uint64_t>(extents)...}; }

class LayerWeights {
 public:
  // Always up to date. A weight without memory has no data.
  const std::vector<Operand>& operands() const { return operands_; }
  uint64_t StoredCount() const;
  bool HaveTheCountsOf(const std::vector<Weight>& wanted) const;

  // Takes no memory yet: a description that only claims large weights fails before it has cost any.
  void Declare(const std::vector<Weight>& wanted, const LayerParameter& owner);
  // Zeros for each weight that has no memory.
  void Allocate();
  void Release(size_t index);

  // The values of all stored weights, back to back and of the model's element type.
  void Fill(const void* values);
  // In an 8-bit model: one weight from floats, or as 32-bit integers in place of its bytes.
  void FillQuantised(size_t index, const oplib::QuantParam& quant, const float* values);
  void FillWithIntegers(size_t index, const int32_t* values);

 private:
  struct Entry {
    Tensor tensor;
    bool stored = true;
  };

  void UpdateOperands();

  std::deque<Entry> entries_;
  std::vector<Operand> operands_;  // of the entries
};

}  // namespace qmt::vrkwrapper
