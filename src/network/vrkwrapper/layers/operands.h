// What a layer type sees of its bottoms, tops and weights.
#pragma once

#include <algorithm>
#include <any>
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

// The product of the dims. It does not overflow.
inline uint64_t CountOf(std::span<const uint64_t> dims) {
  uint64_t count = 1;
  for (uint64_t extent : dims) count = oplib::Bytes(count, extent);
  return count;
}

// A matrix with a row for each image.
TensorDesc AsRows(const TensorDesc& tensor);

// The bottoms or the tops of a layer, also as the two arrays that operators with any number of operands take.
struct OperandList {
  std::vector<Operand> items;
  std::vector<const TensorDesc*> descs;
  std::vector<float*> data;
};

// A layer's own descriptors of its blobs. Views in place and proposal layers change the dims of a blob behind the back
// of its other layers; with a copy, none of those runs past its memory.
struct BlobCopies {
  OperandList ins, outs;

  BlobCopies() = default;
  BlobCopies(const BlobCopies&) = delete;  // the lists point into themselves
  BlobCopies& operator=(const BlobCopies&) = delete;

  // Of a model's blobs or a net's, without data. The tops bring their element type, layout and quantisation.
  void TakeShapesFrom(const auto& bottoms, const auto& tops) {
    TakeShapes(bottoms, ins);
    TakeShapes(tops, outs);
  }
  void GiveShapesTo(const auto& tops) const {
    for (size_t i = 0; i < tops.size(); ++i) *tops[i]->desc() = outs.items[i];
  }

  bool HaveTheSizesOf(const std::vector<Tensor*>& bottoms, const std::vector<Tensor*>& tops) const;
  void TakeDataFrom(const std::vector<Tensor*>& bottoms, const std::vector<Tensor*>& tops);

 private:
  static void TakeShapes(const auto& blobs, OperandList& list) {
    list.items.resize(blobs.size());
    list.descs.resize(blobs.size());
    list.data.resize(blobs.size());
    for (size_t i = 0; i < blobs.size(); ++i) {
      list.items[i] = {*blobs[i]};
      list.descs[i] = &list.items[i];
    }
  }
};

enum class Stage { kModel, kNet };

// While a layer is shaped. Only its weights can have data. It owns nothing: the frame makes one for each step.
class Operands : public Reporter {
 public:
  Operands(const char* unit, Stage stage, const LayerParameter& parameter, BlobCopies& blobs,
           const std::vector<Operand>& weights)
      : Reporter(unit), stage_(stage), parameter_(parameter), blobs_(blobs), weights_(weights) {}

  // An index beyond the list throws check_error.
  const Operand& in(size_t index) const { return blobs_.ins.items[Checked(index, in_count())]; }
  const Operand& out(size_t index) const { return blobs_.outs.items[Checked(index, out_count())]; }
  Operand& out(size_t index) { return blobs_.outs.items[Checked(index, out_count())]; }
  const Operand& weight(size_t index) const { return weights_[Checked(index, weights_.size())]; }

  size_t in_count() const { return blobs_.ins.items.size(); }
  size_t out_count() const { return blobs_.outs.items.size(); }
  const OperandList& ins() const { return blobs_.ins; }
  const OperandList& outs() const { return blobs_.outs; }

  const LayerParameter& parameter() const { return parameter_; }
  oplib::OpContext* context() const { return parameter_.context(); }
  // True while the model is built, false at the reshapes of its nets.
  bool building() const { return stage_ == Stage::kModel; }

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
  size_t Checked(size_t index, size_t count) const {
    if (index >= count) Check(oplib::kIndexOutOfBound);
    return index;
  }

  Stage stage_;
  const LayerParameter& parameter_;
  BlobCopies& blobs_;
  const std::vector<Operand>& weights_;
};

// What a net keeps for a layer from Prepare to Run, and from run to run. A type reaches it through Work.
struct KeptForRuns {
  CPUMemory private_memory;
  std::any state;
  bool first_run = true;
};

// While a layer of a net is prepared or run. All operands have their data. It owns nothing either.
class Work : public Operands {
 public:
  Work(const Operands& operands, const Layer& layer, KeptForRuns& kept, uint64_t& workspace_size,
       uint64_t& private_size)
      : Operands(operands), workspace_bytes(workspace_size), private_bytes(private_size), layer_(layer), kept_(kept) {}

  // Prepare says how many bytes Run needs. All layers of a net share them.
  uint64_t& workspace_bytes;
  template <class Item = void>
  Item* workspace() const {
    return static_cast<Item*>(layer_.workspace());
  }

  // And how many it needs for itself, from run to run.
  uint64_t& private_bytes;
  float* private_floats() const { return static_cast<float*>(kept_.private_memory.GetData()); }

  // One small object of any class, made at its first use.
  template <class State>
  State& state() {
    if (!kept_.state.has_value()) kept_.state.emplace<State>();
    return std::any_cast<State&>(kept_.state);
  }

  // Until a run has succeeded since the layer was reshaped or one of its blobs moved.
  bool first_run() const { return kept_.first_run; }

  // The blob itself, for a type whose run tells how much of a top it has filled. The layer's copy stays as it is.
  Tensor& top_blob(size_t index) const { return *layer_.out(index); }

 private:
  const Layer& layer_;
  KeptForRuns& kept_;
};

// Alpha and beta for the operators that can blend their result into the output.
inline constexpr float kOne = 1, kZero = 0;

}  // namespace qmt::vrkwrapper
