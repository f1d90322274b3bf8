// A layer type is one struct with what is particular to it. The frame makes the engine's classes of it.
//
//   struct Tile : Type {
//     TileDesc desc;
//
//     void Read(const Settings& layer) override { ... }
//     void Shape(Operands& io) const override { io.Infer(tile_infer_shape, &desc, &io.in(0)); }
//     void Run(Work& work) const override { work.Check(tile_forward(...)); }
//   };
//
// What these three get stands in settings.h and operands.h.
// The struct gets a row in the table at the end of its family's file, and a case in tests/network/vrkwrapper/layers/.
//
// A description is a stranger's file. A type checks its own settings and how its bottoms fit each other; the frame
// refuses for all of them:
//   - a missing bottom or top, and operands of different element types;
//   - a top that has the data of a bottom, unless the type may run in place;
//   - bottoms that want other weights than the model was loaded with;
//   - a blob to which a later layer gives another size;
//   - an empty bottom. But a layer whose tops are all empty is neither prepared nor run.
//
// A run that succeeds allocates nothing, except in:
//   - DetectionOutput, and CTC with the prefix search: their operators keep lists whose lengths depend on the values;
//   - the layers behind a proposal layer, when the number of proposals has changed. They are shaped and prepared again
//     within the run: Weights and Shape may make lists, and the workspace and private memories may grow.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "network/vrkwrapper/layers/families.h"
#include "network/vrkwrapper/layers/layer_weights.h"
#include "network/vrkwrapper/layers/operands.h"
#include "network/vrkwrapper/layers/settings.h"

namespace qmt::vrkwrapper {

struct Traits {
  bool in_place = false;          // a top may have the data of a bottom
  bool view = false;              // new tops share the memory of the first bottom
  bool empty_bottoms = false;     // are welcome
  bool keeps_entry_list = false;  // of LayerParameter::SetEntryList
  // For the source paths in messages.
  const char* stem = nullptr;      // unless it is the name of the type in lower case
  const char* cpu_file = nullptr;  // unless it is the stem and "_x86_arm"
};

// The nets of a model share this object, also across threads: only Read and Pack may change it. What depends on the
// shapes of a net belongs into Work::state.
struct Type {
  virtual ~Type() = default;
  virtual Traits traits() const { return {}; }

  virtual void Read(const Settings&) {}

  // When the model is built, and again at every reshape: first the weights that these bottoms need, in the order of
  // their values, then the tops.
  virtual std::vector<Weight> Weights(const Operands&) const { return {}; }
  virtual void Shape(Operands& io) const { io.out(0).copyShapeFrom(io.in(0)); }

  // SetWeights calls this in an 8-bit model, with floats; loading does not. True when the type has filled its weights.
  virtual bool Quantise(const float*, LayerWeights&, const Operands&) const { return false; }

  // Once, when the weights are there. True when the runs no longer need the first of them.
  virtual bool Pack(const Operands&, Packing&) { return false; }
  virtual uint64_t PackedBytes() const { return 0; }
  virtual std::string AlgorithmName() const { return "none"; }

  // After every reshape: the operator's check, the workspace, the state.
  virtual void Prepare(Work&) const {}
  // Writes all of every top. It takes its memory from the workspace; the head of this file has the two exceptions.
  virtual void Run(Work&) const = 0;
};

struct InPlaceType : Type {
  Traits traits() const override { return {.in_place = true}; }
};

// The same three classes serve all types. frame.cpp has them, and tells who owns what.
class CpuParameter;
class CpuLayer;
class CpuExecutor;

std::unique_ptr<Layer> CreateCpuLayer();
std::unique_ptr<LayerParameter> CreateCpuParameter(std::unique_ptr<Type> type);

template <class T>
constexpr LayerRow Row(const char* name) {
  return {.type = name, .layer = CreateCpuLayer, .parameter = [] { return CreateCpuParameter(std::make_unique<T>()); }};
}

// The names under which the classes of a type are known. They stand in full beside its struct, for a search to find.
#define LAYER_CLASSES(Shape, Parameter, Cpu, CpuParam, Exec) \
  using Shape = CpuLayer;                                    \
  using Parameter = CpuParameter;                            \
  using Cpu = CpuLayer;                                      \
  using CpuParam = CpuParameter;                             \
  using Exec = CpuExecutor

}  // namespace qmt::vrkwrapper
