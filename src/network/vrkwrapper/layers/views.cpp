// Layers that compute nothing: other shapes and names for the data of a bottom, and a blob of stored values.
#include <algorithm>
#include <cstring>

#include "network/oplib/layout.h"
#include "network/vrkwrapper/layers/frame.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;

struct View : Type {
  Traits traits() const override { return {.in_place = true, .view = true}; }

  void Prepare(Work& work) const override {
    for (const Operand& top : work.outs().items) work.Require(top.count <= work.in(0).count);
  }

  // A top has data of its own when it is kept, lies in a caller's memory, was there before this layer, or would change
  // with the bottom when a later layer works in place.
  void Run(Work& work) const override {
    for (const Operand& top : work.outs().items)
      if (top.data != work.in(0).data && top.count > 0) std::memmove(top.data, work.in(0).data, top.byte_size);
  }
};

struct Reshape : View {
  std::vector<int32_t> shape;  // 0 keeps an extent, -1 stands for what is left
  int32_t axis = 0, num_axes = -1;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(reshape_param));
    read.Block(FIELD(shape))(shape, FIELD(dim));
    read(axis, FIELD(axis));
    read(num_axes, FIELD(num_axes));
    axis = RaisedAxis(axis);
  }

  void Shape(Operands& io) const override {
    io.Infer(reshape_infer_shape, axis, num_axes, shape.size(), shape.data(), &io.in(0));
  }
};
LAYER_CLASSES(ReshapeBase, ReshapeParameterBase, ReshapeX86_ARM, ReshapeParameterX86_ARM, ReshapeExecutorX86_ARM);

// Axes `first` to `last` become one. The others keep their order, and extents of 1 fill up behind them.
void inferFlattenShape(int first, int last, const TensorDesc& in, uint64_t (&dims)[4]) {
  std::ranges::fill(dims, 1);
  for (int axis = 0; axis < 4; ++axis) {
    const int merged = std::clamp(axis, first, last) - first;  // axes before this one that have gone
    dims[DimOfAxis(axis - merged)] *= in.dims[DimOfAxis(axis)];
  }
}

struct Flatten : View {
  int32_t axis = 1, end_axis = -1;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(flatten_param));
    read(axis, FIELD(axis));
    read(end_axis, FIELD(end_axis));
    axis = RaisedAxis(axis);
    end_axis = RaisedAxis(end_axis);
    layer.Require(IsAxis(axis) && IsAxis(end_axis) && axis <= end_axis);
  }

  void Shape(Operands& io) const override {
    uint64_t dims[4];
    inferFlattenShape(axis, end_axis, io.in(0), dims);
    io.out(0).reshapeDims(dims);
  }
};
LAYER_CLASSES(FlattenBase, FlattenParameterBase, FlattenX86_ARM, FlattenParameterX86_ARM, FlattenExecutorX86_ARM);

struct Split : View {
  void Shape(Operands& io) const override {
    for (size_t i = 0; i < io.out_count(); ++i) io.out(i).copyShapeFrom(io.in(0));
  }
};
LAYER_CLASSES(SplitBase, SplitParameterBase, SplitX86_ARM, SplitParameterX86_ARM, SplitExecutorX86_ARM);

// Its ratio matters only to training.
struct Dropout : View {};
LAYER_CLASSES(DropoutBase, DropoutParameterBase, DropoutX86_ARM, DropoutParameterX86_ARM, DropoutExecutorX86_ARM);

// The top is the layer's weights: a matrix of m x n, or channels of height x width.
struct Parameter : Type {
  static constexpr int32_t kNotGiven = -1;
  std::vector<uint64_t> dims;  // none when the settings give no form, or both

  void Read(const Settings& layer) override {
    int32_t batch = 1, m = kNotGiven, n = kNotGiven, channel = kNotGiven, height = kNotGiven, width = kNotGiven;
    const auto read = layer.Block(FIELD(parameter_param));
    read(batch, FIELD(batch));
    read(m, FIELD(m));
    read(n, FIELD(n));
    read(channel, FIELD(channel));
    read(height, FIELD(height));
    read(width, FIELD(width));

    const bool is_matrix = m != kNotGiven && n != kNotGiven;
    const bool is_image = channel != kNotGiven && height != kNotGiven && width != kNotGiven;
    if (is_matrix == is_image) return;
    dims = is_matrix ? Dims(1, n, m, batch) : Dims(width, height, channel, batch);
  }

  std::vector<Weight> Weights(const Operands&) const override {
    if (dims.empty()) return {};
    return {{.dims = dims}};
  }

  void Shape(Operands& io) const override {
    if (dims.empty())
      LogError(io.unit(),
               "Parameter: the parameter_param should be [m, n] or [channel, height, width], and batch is optional.");
    else
      io.out(0).reshapeDims(dims.data());
  }

  void Run(Work& work) const override {
    if (work.out(0).elem_type != kFloat16) work.RequireFloat();
    std::memcpy(work.out(0).data, work.weight(0).data, work.out(0).byte_size);
  }
};
LAYER_CLASSES(ParameterBase, ParameterParameterBase, ParameterX86_ARM, ParameterParameterX86_ARM,
              ParameterExecutorX86_ARM);

}  // namespace

LayerRows ViewLayers() {
  return {
      Row<Reshape>("Reshape"), Row<Flatten>("Flatten"),     Row<Split>("Split"),
      Row<Dropout>("Dropout"), Row<Parameter>("Parameter"),
  };
}

}  // namespace qmt::vrkwrapper
