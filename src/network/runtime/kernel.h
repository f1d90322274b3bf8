// The base class of all kernels, and what a kernel class needs from the runtime.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <optional>
#include <type_traits>
#include <vector>

#include "network/runtime/runtime_imp.h"
#include "network/runtime/tensor.h"

namespace vrk {

// What a product can do at its end, while its sums are still in registers: add a tensor of its own extents, then
// perhaps rectify.
struct Rectifier {
  bool relu = false;
  const float* slopes = nullptr;  // one for each channel
};
struct Addition {
  const float* addend;
  Rectifier then;
};

// Loading calls Init and Reshape for every kernel in order, so the input shapes are known in both; then Prepare in the
// same order. Reshape and ScratchSize come again when shapes change, Execute once per run. Every operation answers a
// Status.
class RuntimeKernel {
 public:
  virtual ~RuntimeKernel() = default;

  // Parameter words, floats stored as their bits. More words than a type needs are fine.
  virtual int Init([[maybe_unused]] const uint32_t* words, [[maybe_unused]] uint32_t bytes) { return kOk; }
  virtual int Reshape() { return Output().SetDims(Input().dims); }
  virtual uint64_t ScratchSize() { return 0; }
  virtual int Prepare() { return kOk; }
  // Whatever stands in the padding lanes of blocked outputs afterwards, the runtime sets to 0.
  virtual int Execute() = 0;

  // An addition, the product before it and the activation behind it spare passes over memory when they run as one. The
  // bits stay the same.
  // Activations: the output for a + b in the place of the input.
  virtual void ExecuteOnSum(const float* /*a*/, const float* /*b*/) {}
  virtual std::optional<Rectifier> AsRectifier() const { return {}; }
  // Products: the output, with the addition done, to another place.
  virtual bool CanAdd() const { return false; }
  virtual void ExecuteAndAdd(const Addition&, float* /*out*/) {}

 protected:
  RuntimeTensor& Input(size_t i = 0) { return *inputs_[i]; }
  RuntimeTensor& Output(size_t i = 0) { return *outputs_[i]; }
  size_t InputCount() const { return inputs_.size(); }
  size_t OutputCount() const { return outputs_.size(); }
  const std::vector<RuntimeTensor*>& Inputs() const { return inputs_; }
  const std::vector<RuntimeTensor*>& Outputs() const { return outputs_; }
  float* Scratch() { return runtime_->scratch(); }  // aligned to 128 bytes, as large as ScratchSize said
  RuntimeImp& runtime() { return *runtime_; }

 private:
  friend class RuntimeImp;
  std::vector<RuntimeTensor*> inputs_, outputs_;
  RuntimeImp* runtime_ = nullptr;
};

// Copies the parameter words into a record with one 32-bit field per word, in stored order. The last `optional` ones
// may be missing: their fields stay as they are.
template <class Params>
int ReadParams(const uint32_t* words, uint32_t bytes, Params* params, uint32_t optional = 0) {
  static_assert(std::is_trivially_copyable_v<Params> && sizeof(Params) % 4 == 0);
  if (bytes / 4 + optional < sizeof(Params) / 4) return kInvalidData;
  std::memcpy(static_cast<void*>(params), words, std::min<size_t>(bytes / 4 * 4, sizeof(Params)));
  return kOk;
}

enum class Layouts : uint8_t {  // floats, unless any
  kBlocked,
  kPlain,
  kAlike,           // all tensors blocked or all plain
  kPlainToBlocked,  // plain inputs, blocked outputs
  kBlockedToAny,    // blocked inputs, outputs of either layout
  kAny,             // every form of a tensor, also codes
};

// The extents of input 0 by which constants were sized or packed at load, so that they cannot change later.
enum class Fixed : uint8_t { kNothing, kChannels, kImage };

// How a layer can work together with its neighbours. RuntimeImp::Work draws it.
enum class Role : uint8_t {
  kAlone,
  kAddition,
  kActivation,  // has ExecuteOnSum
  kConcatenation,
};

struct KernelRow {
  const char* type;
  uint8_t min_inputs, max_inputs, outputs;  // kMany: any number from one on
  Layouts layouts;
  Fixed fixed;
  std::unique_ptr<RuntimeKernel> (*make)();
  Role role = Role::kAlone;
};

inline constexpr uint8_t kMany = 255;

template <class Kernel>
std::unique_ptr<RuntimeKernel> Make() {
  return std::make_unique<Kernel>();
}

}  // namespace vrk
