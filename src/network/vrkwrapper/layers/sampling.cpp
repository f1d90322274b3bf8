// Layers that read their bottom between its pixels.
#include "network/oplib/resample.h"
#include "network/vrkwrapper/layers/frame.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;

// Bilinear resizing. Of the ways to give the size, a later one wins: a zoom factor, a shrink factor, height and width,
// a second bottom.
struct Interp : Type {
  InterpDesc desc;

  void Read(const Settings& layer) override {
    std::optional<int32_t> zoom, shrink, height, width;
    int32_t pad_beg = 0, pad_end = 0;
    bool align_corners = true;
    const auto read = layer.Block(FIELD(interp_param));
    read(zoom, FIELD(zoom_factor));
    read(shrink, FIELD(shrink_factor));
    read(height, FIELD(height));
    read(width, FIELD(width));
    read(pad_beg, FIELD(pad_beg));
    read(pad_end, FIELD(pad_end));
    read(align_corners, FIELD(align_corners));

    const bool has_size = height && width, has_model = layer.parameter().bottoms().size() == 2;
    if (const int ways = zoom.has_value() + shrink.has_value() + has_size + has_model; ways != 1)
      LogError(layer.unit(), "Output dimension IS NOT SET. num_specs: %d.", ways);
    if (pad_beg != 0 || pad_end != 0) LogError(layer.unit(), "Only supports non-pos padding (cropping).");

    const InterpMode mode = has_size || has_model ? kInterpFixedSize : shrink ? kInterpShrink : kInterpZoom;
    layer.Check(interp_set_param(&desc, mode, zoom.value_or(0), shrink.value_or(0), has_size ? *width : 1,
                                 has_size ? *height : 1, pad_beg, pad_end, align_corners));
  }

  void Shape(Operands& io) const override {
    const Operand& in = io.in(0);
    if (io.in_count() == 2)
      io.out(0).reshape4D(io.in(1).width(), io.in(1).height(), in.channels(), in.batch());
    else
      io.Infer(interp_infer_shape, &desc, &in);
    io.Check(interp_check(&in, &io.out(0)));
  }

  void Prepare(Work& work) const override {
    work.Check(interp_get_workspace_size(work.context(), &desc, &work.in(0), &work.out(0), &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(
        interp_forward(work.context(), &desc, &in, in.data, work.workspace_bytes, work.workspace(), &out, out.data));
  }
};
LAYER_CLASSES(InterpBase, InterpParameterBase, InterpX86_ARM, InterpParameterX86_ARM, InterpExecutorX86_ARM);

}  // namespace

LayerRows SamplingLayers() {
  return {
      Row<Interp>("Interp"),
  };
}

}  // namespace qmt::vrkwrapper
