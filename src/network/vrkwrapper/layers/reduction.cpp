// Layers that make few values of many.
#include <algorithm>
#include <cmath>
#include <utility>

#include "base/heap.h"
#include "network/oplib/statistics.h"
#include "network/vrkwrapper/layers/frame.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;

// Both sum `count` values that lie `step` apart, in their order.
float MeanReduce(const float* values, int64_t count, int64_t step) {
  float sum = 0;
  for (int64_t i = 0; i < count; ++i) sum += values[i * step];
  return sum / static_cast<float>(count);
}

float VarianceReduce(const float* values, int64_t count, int64_t step) {
  const float mean = MeanReduce(values, count, step);
  float sum = 0;
  for (int64_t i = 0; i < count; ++i) sum = std::fma(values[i * step] - mean, values[i * step] - mean, sum);
  return sum / static_cast<float>(count - 1);
}

// One number over some adjoining axes, which keep the extent 1.
template <float reduce(const float* values, int64_t count, int64_t step)>
struct Moment : Type {
  bool listed[4] = {};  // by dim
  bool keepdim = true;

  void ReadAxes(const auto& read, const Settings& layer) {
    std::vector<int32_t> axes;
    read(axes, FIELD(dim));
    read(keepdim, FIELD(keepdim));
    for (int32_t axis : axes) {
      layer.Require(IsAxis(axis));
      listed[DimOfAxis(axis)] = true;
    }
  }

  // The innermost run of listed dims.
  DimSpan ReducedSpan(const Operand& in) const {
    const bool* begin = std::ranges::find(listed, true);
    return SpanOf(in, begin - listed, std::find(begin, std::end(listed), false) - listed);
  }

  void Shape(Operands& io) const override {
    if (!keepdim) LogError(io.unit(), "%s only support keepdim = true", io.parameter().type().c_str());
    uint64_t dims[4];
    for (int dim = 0; dim < 4; ++dim) dims[dim] = listed[dim] ? 1 : io.in(0).dims[dim];
    io.out(0).reshapeDims(dims);
    const DimSpan span = ReducedSpan(io.in(0));
    io.Require(std::cmp_equal(span.inner * span.outer, io.out(0).count));  // or a listed axis lies apart
  }

  void Run(Work& work) const override {
    work.RequireFloat();
    const auto [inner, extent, outer] = ReducedSpan(work.in(0));
    const float* in = work.in(0).data;
    float* out = work.out(0).data;
    for (int64_t block = 0; block < outer; ++block, in += extent * inner)
      for (int64_t i = 0; i < inner; ++i) *out++ = reduce(in + i, extent, inner);
  }
};

struct Mean : Moment<MeanReduce> {
  void Read(const Settings& layer) override { ReadAxes(layer.Block(FIELD(mean_param)), layer); }
};
LAYER_CLASSES(MeanBase, MeanParameterBase, MeanX86_ARM, MeanParameterX86_ARM, MeanExecutorX86_ARM);

struct Variance : Moment<VarianceReduce> {
  void Read(const Settings& layer) override { ReadAxes(layer.Block(FIELD(variance_param)), layer); }
};
LAYER_CLASSES(VarianceBase, VarianceParameterBase, VarianceX86_ARM, VarianceParameterX86_ARM, VarianceExecutorX86_ARM);

// Of each image.
struct GetSum : Type {
  void Shape(Operands& io) const override { io.out(0).reshape4D(1, 1, 1, io.in(0).batch()); }

  void Run(Work& work) const override {
    const TensorDesc rows = AsRows(work.in(0)), sums = AsRows(work.out(0));
    work.Check(getsum_forward(work.context(), &kOne, &rows, work.in(0).data, &kZero, &sums, work.out(0).data));
  }
};
LAYER_CLASSES(GetSumBase, GetSumParameterBase, GetSumX86_ARM, GetSumParameterX86_ARM, GetSumExecutorX86_ARM);

// Loads and has a shape, but refuses to run: it is not known which reduction its only mode stands for.
struct Reduce : Type {
  int64_t dim = 0;
  int32_t mode = 0;

  void Read(const Settings& layer) override {
    int32_t axis = layer.is_text() ? 0 : 1;
    const auto read = layer.Block(FIELD(reduce_param));
    read(axis, FIELD(axis));
    read(mode, FIELD(mode));
    dim = DimOfAxis(layer.is_text() ? axis : RaisedAxis(axis));
    if (!IsAxis(dim))
      LogError(layer.unit(), "Reduce: Invalid reduce axis %d. Layer info: %s %s", static_cast<int>(dim),
               layer.parameter().type().c_str(), layer.parameter().name().c_str());
  }

  void Shape(Operands& io) const override {
    io.Infer(reduce_infer_shape, dim, &io.in(0));
    io.Check(reduce_check(dim, mode, &io.in(0), &io.out(0)));
  }

  void Run(Work& work) const override { work.Check(kNotImplemented); }
};
LAYER_CLASSES(ReduceBase, ReduceParameterBase, ReduceX86_ARM, ReduceParameterX86_ARM, ReduceExecutorX86_ARM);

struct Candidate {
  float value;
  int32_t place;
};

bool IsLarger(const Candidate& a, const Candidate& b) { return a.value > b.value; }

// Brings the k largest to the front, in falling order.
void SelectLargest(std::span<Candidate> all, size_t k) {
  const std::span<Candidate> heap = all.first(k);
  for (size_t i = k / 2; i-- > 0;) base::SinkInHeap(heap, i, IsLarger);
  for (Candidate& candidate : all.subspan(k))
    if (IsLarger(candidate, heap[0])) base::SwapWithFront(heap, candidate, IsLarger);
  base::SortHeap(heap, IsLarger);
}

// The places of the largest values, along an axis or in each whole image. With `out_max_val` an axis gets the values
// instead, an image gets them behind the places.
struct ArgMax : Type {
  std::optional<int32_t> axis;
  uint64_t top_k = 1;
  bool out_max_val = false;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(argmax_param));
    read(axis, FIELD(axis));
    read(top_k, FIELD(top_k));
    read(out_max_val, FIELD(out_max_val));
    if (top_k == 0) LogError(layer.unit(), "top_k must not be less than 1, but which is: %zu", size_t{0});
    if (axis) axis = RaisedAxis(*axis);
    if (axis && !IsAxis(*axis)) {
      LogError(layer.unit(), "after canonical axis must be a value from [0, 4). But actually it is %d.", *axis);
      layer.Refuse();
    }
  }

  DimSpan ScannedSpan(const Operand& in) const {
    return axis ? SpanOf(in, DimOfAxis(*axis), DimOfAxis(*axis) + 1) : SpanOf(in, 0, 3);
  }

  void Shape(Operands& io) const override {
    const Operand& in = io.in(0);
    if (!io.building() && std::cmp_greater(top_k, ScannedSpan(in).extent)) {
      LogError(io.unit(),
               axis ? "top_k must be less than or equal to the dimension of the axis."
                    : "top_k must be less than or equal to the dimension of the flattened bottom blob per instance.");
      io.Refuse();
    }
    if (axis) {
      uint64_t dims[4] = {in.dims[0], in.dims[1], in.dims[2], in.dims[3]};
      dims[DimOfAxis(*axis)] = top_k;
      io.out(0).reshapeDims(dims);
    } else {
      io.out(0).reshape4D(1, top_k, out_max_val ? 2 : 1, in.batch());
    }
  }

  void Prepare(Work& work) const override {
    const Operand& in = work.in(0);
    if (in.elem_type == kUint8) {
      if (in.channels() > 255) LogError(work.unit(), "ArgMax uint8 not supports input_channel > 255.\n");
      if (out_max_val) LogError(work.unit(), "ArgMax not supports output max val now.\n");
    } else {
      if (in.elem_type == kFloat16) LogError(work.unit(), "ARM ArgMax not supports fp16 now.\n");
      work.RequireFloat();
    }
    work.workspace_bytes = ScannedSpan(in).extent * sizeof(Candidate);
  }

  template <class Element>
  void Scan(Work& work) const {
    const auto [inner, extent, outer] = ScannedSpan(work.in(0));
    const int64_t k = top_k, results = work.out(0).count / outer;
    const bool gives_places = !axis || !out_max_val;
    Candidate* candidates = work.workspace<Candidate>();
    for (int64_t block = 0; block < outer; ++block)
      for (int64_t i = 0; i < inner; ++i) {
        const Element* in = work.in(0).As<Element>() + block * extent * inner + i;
        for (int32_t place = 0; place < extent; ++place)
          candidates[place] = {.value = static_cast<float>(in[place * inner]), .place = place};
        SelectLargest({candidates, static_cast<size_t>(extent)}, top_k);

        Element* places = work.out(0).As<Element>() + block * results + i;
        Element* values = gives_places ? places + k : places;
        for (int64_t j = 0; j < k; ++j) {
          if (gives_places) places[j * inner] = static_cast<Element>(candidates[j].place);
          if (out_max_val) values[j * inner] = static_cast<Element>(candidates[j].value);
        }
      }
  }

  void Run(Work& work) const override {
    if (work.in(0).elem_type == kUint8)
      Scan<uint8_t>(work);
    else
      Scan<float>(work);
  }
};
LAYER_CLASSES(ArgMaxBase, ArgMaxParameterBase, ArgMaxX86_ARM, ArgMaxParameterX86_ARM, ArgMaxExecutorX86_ARM);

}  // namespace

LayerRows ReductionLayers() {
  return {
      Row<Mean>("Mean"), Row<Variance>("Variance"), Row<GetSum>("GetSum"), Row<Reduce>("Reduce"), Row<ArgMax>("ArgMax"),
  };
}

}  // namespace qmt::vrkwrapper
