// The three bases of every layer type. A model has a LayerParameter for each layer but the data layers; each of its
// nets has a Layer for it, and an Executor for that. layers/frame.h derives all three from one struct.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "network/oplib/context.h"
#include "network/vrkwrapper/tensor.h"

namespace caffe {
class LayerParameter;
}

namespace qmt::vrkwrapper {

class NetModelImpl;
class PrototxtNode;

constexpr int32_t kNoAlgorithm = -1;

// What the backend tells convolutions and inner products before their Prepare.
struct Packing {
  int32_t algorithm = kNoAlgorithm;  // the one to use if it applies; after Prepare, the one in use
  uint32_t algorithm_mode = 4;       // how to choose: see NetModel::SetConvAlgorithmMode
  uint32_t release_raw_weights = 1;  // once they are packed
};

// Settings and weights of a layer. Constant once its model is initialised.
class LayerParameter {
 public:
  virtual ~LayerParameter() = default;

  // The steps of a model's initialisation, in their order.
  virtual void Init() {}
  virtual void ReadFromCaffe(const caffe::LayerParameter&) {}
  virtual void ReadFromText(const PrototxtNode&) {}
  virtual void Setup() { top(0)->copyShapeFrom(*bottom(0)); }
  virtual uint64_t GetWeightCount() const { return 0; }
  virtual void SetWeights(const void* /*values*/) {}  // of the model's element type, valid during the call
  virtual void Prepare() {}

  virtual uint64_t GetPackedWeightSize() const { return 0; }
  virtual std::string GetAlgorithmName() const { return "none"; }
  virtual void SetEntryList(const std::vector<uint64_t>&) {}
  virtual std::vector<uint64_t> GetEntryList() const { return {}; }

  // For other backends; the CPU has no use for them.
  virtual void HookA() {}
  virtual void ResetFirstFlag() { first_flag_ = false; }
  virtual void HookB() {}
  virtual void HookC() {}
  virtual void ResetSecondFlag() { second_flag_ = false; }
  virtual void HookD() {}
  virtual void HookE() {}

  const std::string& name() const { return name_; }
  const std::string& type() const { return type_; }
  oplib::OpContext* context() const { return context_; }

  // An index beyond the list throws check_error.
  BlobDesc* bottom(size_t index) const;
  BlobDesc* top(size_t index) const;
  const std::vector<BlobDesc*>& bottoms() const { return bottoms_; }
  const std::vector<BlobDesc*>& tops() const { return tops_; }

  // An empty memory of the model's backend.
  std::unique_ptr<Memory> createMemory(int kind) const;
  // Gives the tensor the model's element type and layout, and an empty memory of its own.
  void initWeightTensor(Tensor* tensor) const;

  Packing packing;

 private:
  friend class GraphBuilder;
  friend class X86ARMModel;

  oplib::OpContext* context_ = nullptr;
  const NetModelImpl* owner_ = nullptr;
  std::vector<BlobDesc*> bottoms_, tops_;
  std::string name_, type_;
  bool first_flag_ = false, second_flag_ = false;
};

// A parameter that also has this base gets the weights of an 8-bit model, as floats. None has it.
class HexagonParameter {
 public:
  virtual ~HexagonParameter() = default;
  virtual void SetWeights(const float* values) = 0;
};

class Executor {
 public:
  virtual ~Executor() = default;
  // One run over what the tensors hold. A failure is thrown.
  virtual void Run() {}
};

class Layer {
 public:
  virtual ~Layer() = default;

  // Once, when the bottoms have their memories and new tops have none yet.
  virtual void BindMemory() {}

  // The steps of every reshape, in their order. Blobs have their data from the second on, the workspace is there for
  // the third.
  virtual void Reshape() { out(0)->copyShapeFrom(*in(0)); }
  virtual void ComputeWorkspaceSize() {}
  // Gives `previous` back or a new executor. The caller owns both.
  virtual Executor* CreateExecutor(Executor* previous) { return previous ? previous : new Executor; }

  virtual int Query() { return 0; }

  const LayerParameter& param() const { return *param_; }

  // An index beyond the list throws check_error.
  Tensor* in(size_t index) const;
  Tensor* out(size_t index) const;
  const std::vector<Tensor*>& ins() const { return ins_; }
  const std::vector<Tensor*>& outs() const { return outs_; }

  // One for all layers of a net. It may move between two runs.
  void* workspace() const { return (*workspace_)->GetData(); }

  // Null when no inner layer has that name.
  Layer* FindInnerLayer(const std::string& name) const;
  Executor* FindInnerExecutor(const std::string& name) const;

 protected:
  uint64_t workspace_size_ = 0;  // bytes, set by ComputeWorkspaceSize
  uint64_t private_size_ = 0;    // likewise: what CreateExecutor will take for this layer alone
  std::vector<Layer*> inner_layers_;
  std::vector<Executor*> inner_executors_;  // one for each inner layer

 private:
  friend class Net;

  std::vector<Tensor*> ins_, outs_;
  const LayerParameter* param_ = nullptr;
  const std::unique_ptr<Memory>* workspace_ = nullptr;  // the net's
};

}  // namespace qmt::vrkwrapper
