// What a loaded network consists of, and the services that its kernels use.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "network/runtime/block.h"
#include "network/runtime/constants.h"
#include "network/runtime/tensor.h"

namespace vrk {

class RuntimeKernel;
struct KernelRow;
struct KernelEntry;
struct Lifetime;

class RuntimeImp {
 public:
  RuntimeImp();
  ~RuntimeImp();

  // Services for kernels.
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
  // Init announces weights that Prepare will pack elsewhere. They count against the same limit.
  void CountHeapWeights(uint64_t size) { heap_weights_ += size; }

  float* scratch() const { return reinterpret_cast<float*>(scratch_.data()); }

  // Building a network, by the loader and by the compiler: tensors and constants first, then the kernels that use them,
  // each with its Init and Reshape. When a status is not 0, cause() says why.
  void AddConstant(const StoredConstant& constant) { constants_.Add(constant); }
  RuntimeTensor& AddTensor(RuntimeTensor tensor) { return tensors_.emplace_back(std::move(tensor)); }
  int AddKernel(const KernelEntry& entry);
  int Load(const void* container, uint64_t size);
  const std::string& cause() const { return cause_; }

  // A loaded network.
  std::deque<RuntimeTensor>& tensors() { return tensors_; }
  const std::vector<uint32_t>& inputs() const { return inputs_; }
  const std::vector<uint32_t>& outputs() const { return outputs_; }
  int SetInputShapes(std::span<const Dims> shapes);
  int Keep(RuntimeTensor& tensor);
  int Run();
  int RunRange(std::span<const std::string> starts, std::span<const std::string> ends);
  // Places all activations, if that has not been done since the last release. Copies need it.
  int Plan() { return planned_ ? 0 : PlanAgain(); }
  void ReleaseMemory();

 private:
  // When a layer's work is done: at its own turn, unless it works together with neighbours, which spares passes over
  // memory.
  //
  //   layer   0 conv    1 conv    2 add          3 relu      4 conv    5 concat
  //           x -> a    a -> b    a + b -> sum   sum -> r    a -> c    r, c -> y
  //   step    0         3         3              3           4         5
  //
  // Layers 1 to 3 are a chain: at the turn of its last one the product computes relu(a + b) at once, so b and the sum
  // need no memory. A chain may lack the product or the activation. Step 5 has nothing left to do when r and c can be
  // computed into their places in y. They cannot when y is kept, as outputs are.
  static constexpr uint32_t kNoLayer = ~0u;
  struct Work {
    uint32_t step = kNoLayer;                          // the layer at whose turn the work is done
    uint32_t addition = kNoLayer, product = kNoLayer;  // of the chain that ends with this layer
    bool in_place = false;                             // a concatenation that has nothing to do
  };
  struct WorkSharing;

  struct Layer {
    const KernelRow* row;
    std::unique_ptr<RuntimeKernel> kernel;
    std::vector<uint32_t> inputs, outputs;
    bool selected = false;  // for a run of a part
    Work work = {};
  };

  int Fail(int status, std::string cause);
  int Fail(int status, const Layer& layer);
  int Prepare();
  std::vector<Work> ShareOutWork() const;
  std::vector<Lifetime> Lifetimes(const std::vector<Work>& work) const;
  int PlanAgain();
  int Reshape(const std::vector<Dims>& old);
  int Execute(size_t i);
  void ExecuteChain(size_t last);
  Layer* FindLayer(const std::string& output);

  Constants constants_;
  Block arena_;
  uint64_t arena_planned_ = 0, arena_used_ = 0, heap_weights_ = 0;

  std::deque<RuntimeTensor> tensors_;  // their addresses stay
  std::vector<Layer> layers_;
  std::vector<uint32_t> inputs_, outputs_;
  std::vector<bool> marks_;  // of tensors, while a range is looked for

  Block activations_, scratch_;
  bool planned_ = false;
  std::string cause_;
};

}  // namespace vrk
