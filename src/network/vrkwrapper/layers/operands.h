// What a layer type sees of its bottoms, tops and weights: copies of their descriptors. Views in place and proposal
// layers change the dims of a blob behind the back of its other layers; with a copy, none of those runs past its
// memory.
#pragma once

#include <algorithm>
#include <memory>
#include <span>
#include <vector>

#include "network/vrkwrapper/layer.h"
#include "network/vrkwrapper/layers/reporter.h"

namespace qmt::vrkwrapper {

struct Operand : ShapedDesc {
  float* data = nullptr;  // floats only if elem_type says so

  template <class Element>
  Element* As() const {
    return reinterpret_cast<Element*>(data);
  }
  void Clear() const { std::fill_n(As<char>(), byte_size, 0); }
};

// A tensor seen around some adjoining dims: `outer` blocks, in each `extent` places that lie `inner` elements apart.
struct DimSpan {
  int64_t inner = 1, extent = 1, outer = 1;
};
DimSpan SpanOf(const TensorDesc& tensor, int begin_dim, int end_dim);

// A matrix with a row for each image.
TensorDesc AsRows(const TensorDesc& tensor);

// The bottoms or the tops of a layer, also as the two arrays that operators with any number of operands take.
struct OperandList {
  std::vector<Operand> items;
  std::vector<const TensorDesc*> descs;
  std::vector<float*> data;
};

// While a layer is shaped. Only its weights can have data.
class Operands : public Reporter {
 public:
  Operands() = default;
  Operands(const Operands&) = delete;

  // An index beyond the list throws check_error.
  const Operand& in(size_t index) const { return ins_.items[Checked(index, in_count())]; }
  const Operand& out(size_t index) const { return outs_.items[Checked(index, out_count())]; }
  Operand& out(size_t index) { return outs_.items[Checked(index, out_count())]; }
  const Operand& weight(size_t index) const { return weights_[Checked(index, weights_.size())]; }

  size_t in_count() const { return ins_.items.size(); }
  size_t out_count() const { return outs_.items.size(); }
  const OperandList& ins() const { return ins_; }
  const OperandList& outs() const { return outs_; }

  const LayerParameter& parameter() const { return *parameter_; }
  oplib::OpContext* context() const { return parameter_->context(); }
  // True while the model is built, false at the reshapes of its nets.
  bool building() const { return building_; }

  // Gives top 0 the shape that the rule of an operator finds: rule(arguments..., &ndims, dims).
  void Infer(auto rule, auto... arguments) {
    uint64_t ndims = 4, dims[oplib::kMaxDims] = {1, 1, 1, 1};
    Check(rule(arguments..., &ndims, dims));
    out(0).reshapeDims(dims);
  }

  // For a type with loops of its own; operators test this themselves. All operands of a layer have one element type.
  void RequireFloat(int line = __builtin_LINE()) const {
    if (out(0).elem_type != oplib::kFloat32) Check(oplib::kNotSupported, line);
  }

 private:
  friend class ShapeParameter;
  friend class ShapeLayer;

  size_t Checked(size_t index, size_t count) const {
    if (index >= count) Check(oplib::kIndexOutOfBound);
    return index;
  }

  const LayerParameter* parameter_ = nullptr;
  bool building_ = false;
  OperandList ins_, outs_;
  std::span<const Operand> weights_;
};

// While a layer of a net is prepared or run. All operands have their data.
class Work : public Operands {
 public:
  explicit Work(Layer& layer) : layer_(layer) {}

  // Prepare says how many bytes Run needs. All layers of a net share them.
  uint64_t workspace_bytes = 0;
  template <class Item = void>
  Item* workspace() const {
    return static_cast<Item*>(layer_.workspace());
  }

  // And how many it needs for itself, from run to run.
  uint64_t private_bytes = 0;
  float* private_floats() const { return static_cast<float*>(private_memory_.GetData()); }

  // What this net keeps for the layer from Prepare to Run, and from run to run: one small object of any class, made at
  // its first use.
  template <class State>
  State& state() {
    if (!state_) state_ = std::make_unique<Kept<State>>();
    return dynamic_cast<Kept<State>&>(*state_).state;
  }

  // Until a run has succeeded since the layer was reshaped or one of its blobs moved.
  bool first_run() const { return first_run_; }

  // The blob itself, for a type whose run tells how much of a top it has filled.
  Tensor& top_blob(size_t index) const { return *layer_.out(index); }

 private:
  friend class CpuLayer;

  struct AnyState {
    virtual ~AnyState() = default;
  };
  template <class State>
  struct Kept final : AnyState {
    State state{};
  };

  Layer& layer_;
  CPUMemory private_memory_;
  std::unique_ptr<AnyState> state_;
  bool first_run_ = true;
};

// Alpha and beta for the operators that can blend their result into the output.
inline constexpr float kOne = 1, kZero = 0;

}  // namespace qmt::vrkwrapper
