// Layers that compare two bottoms.
#include "network/oplib/correlation.h"

#include "network/oplib/stereo.h"
#include "network/vrkwrapper/layers/frame.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;

// For the operators that take two maps of one shape.
template <class Desc, auto infer_shape, auto get_workspace_size, auto forward>
struct Comparison : Type {
  // Filled by the Read of the derived type. The methods here only pass it on, so a new comparison
  // needs a Read and the three operators.
  Desc desc;

  void Shape(Operands& io) const override {
    // The operators below get the descriptor of the first bottom alone, and Run adds only the data
    // pointer of the second. A second map of another shape would be read with the wrong extents,
    // so it is refused here.
    io.Require(SameDims(&io.in(0), &io.in(1)));
    io.Infer(infer_shape, &desc, &io.in(0));
  }

  void Prepare(Work& work) const override {
    // The size found here is used twice: for the workspace itself, and as an argument of the
    // operator in Run.
    work.Check(get_workspace_size(work.context(), &work.in(0), &work.out(0), &desc, &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    work.Check(forward(work.context(), &kOne, &work.in(0), work.in(0).data, work.in(1).data, &desc,
                       work.workspace_bytes, work.workspace(), &kZero, &work.out(0), work.out(0).data));
  }
};

// The settings that Correlation and Correlation1D share.
void ReadPatches(const auto& read, auto& desc) {
  static constexpr Named kTypes[] = {{"MULTIPLY", kCorrelationMultiply}};
  int32_t type = kCorrelationMultiply;
  // These two are set to 0 in case the model leaves them out. The pad and the strides keep the
  // values that the descriptor starts with.
  desc.kernel_size = 0;
  desc.max_displacement = 0;
  read(desc.pad, FIELD(pad));
  read(desc.kernel_size, FIELD(kernel_size));
  read(desc.stride_1, FIELD(stride_1));
  read(desc.stride_2, FIELD(stride_2));
  read(desc.max_displacement, FIELD(max_displacement));
  // Read through a local of 32 bits, which is then stored in the descriptor. If the setting is
  // absent, the local still holds kCorrelationMultiply.
  read(type, FIELD(correlation_type), kTypes, kCorrelationAbsDiff);
  desc.correlation_type = type;
}

struct Correlation
    : Comparison<CorrelationDesc, correlation_infer_shape, correlation_get_workspace_size, correlation_forward> {
  void Read(const Settings& layer) override { ReadPatches(layer.Block(FIELD(correlation_param)), desc); }
};
LAYER_CLASSES(CorrelationBase, CorrelationParameterBase, CorrelationX86_ARM, CorrelationParameterX86_ARM,
              CorrelationExecutorX86_ARM);

struct Correlation1D : Comparison<Correlation1DDesc, correlation1d_infer_shape, correlation1d_get_workspace_size,
                                  correlation1d_forward> {
  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(correlation_param));
    // The shared settings and the three that follow come from the same block, correlation_param.
    ReadPatches(read, desc);
    read(desc.single_direction, FIELD(single_direction));
    read(desc.pad_shift, FIELD(pad_shift));
    read(desc.mvn, FIELD(mvn));
  }

  void Shape(Operands& io) const override {
    // The base has to go first: it refuses unequal bottoms and shapes the top, which the check
    // then takes.
    Comparison::Shape(io);
    io.Check(correlation1d_check(&desc, &io.in(0), &io.out(0)));
  }
};
LAYER_CLASSES(Correlation1DBase, Correlation1DParameterBase, Correlation1DX86_ARM, Correlation1DParameterX86_ARM,
              Correlation1DExecutorX86_ARM);

struct BTCostVolume
    : Comparison<BTCostVolumeDesc, btcostvolume_infer_shape, btcostvolume_get_workspace_size, btcostvolume_forward> {
  void Read(const Settings& layer) override {
    static constexpr Named kDomains[] = {{"SOBEL_ONLY", kSobelOnly}, {"IMAGE_ONLY", kImageOnly}};
    // These are the values for settings that a model omits. They are gathered in locals because
    // the descriptor is filled in one go by btcostvolume_set_param, whose status decides whether
    // the layer is accepted.
    int32_t min_disparity = 0, disparity_num = 64, step_w = 1, step_h = 1, unit_step_w = 0, domain = kSobelAndImage;
    const auto read = layer.Block(FIELD(btcostvolume_param));
    read(min_disparity, FIELD(min_disparity));
    read(disparity_num, FIELD(disparity_num));
    read(step_w, FIELD(step_w));
    read(step_h, FIELD(step_h));
    // In a model in text form this setting is not looked up, so it stays 0 even if it is written
    // there.
    if (!layer.is_text()) read(unit_step_w, FIELD(unit_step_w));
    read(domain, FIELD(cost_domain_type), kDomains, kSobelAndImage);
    layer.Check(btcostvolume_set_param(&desc, min_disparity, disparity_num, step_w, step_h, unit_step_w, domain));
  }

  void Shape(Operands& io) const override {
    // Equal bottoms and a shaped top are needed before the operator's own check.
    Comparison::Shape(io);
    io.Check(btcostvolume_check(&desc, &io.in(0), &io.out(0)));
  }
};
LAYER_CLASSES(BTCostVolumeBase, BTCostVolumeParameterBase, BTCostVolumeX86_ARM, BTCostVolumeParameterX86_ARM,
              BTCostVolumeExecutorX86_ARM);

// The first bottom holds the filters, the second is searched with them.
struct Correlation2d : Type {
  int32_t groups = 0;

  void Read(const Settings& layer) override {
    // The value for a missing setting depends on the form of the model: 0 in text, 1 otherwise. It
    // goes to the operators as it is, with no replacement of 0 here.
    groups = layer.is_text() ? 0 : 1;
    layer.Block(FIELD(correlation2d_param))(groups, FIELD(groups));
  }

  void Shape(Operands& io) const override {
    const Operand &filters = io.in(0), &search = io.in(1);
    uint64_t dims[4];
    // The inferred extents land in a local array and reach the top only through the reshape, which
    // must precede the check of the top.
    io.Check(correlation2d_infer_shape(&search, &filters, nullptr, dims, groups));
    io.out(0).reshapeDims(dims);
    io.Check(correlation2d_check(&search, &filters, &io.out(0), groups));
  }

  void Prepare(Work& work) const override {
    const Operand &filters = work.in(0), &search = work.in(1);
    work.Check(correlation2d_get_workspace_size(work.context(), &search, &filters, &work.out(0), &work.workspace_bytes,
                                                groups));
  }

  void Run(Work& work) const override {
    const Operand &filters = work.in(0), &search = work.in(1);
    work.Check(correlation2d_forward(work.context(), &search, search.data, &filters, filters.data, work.workspace(),
                                     &work.out(0), work.out(0).data, groups));
  }
};
LAYER_CLASSES(Correlation2dBase, Correlation2dParameterBase, Correlation2dX86_ARM, Correlation2dParameterX86_ARM,
              Correlation2dExecutorX86_ARM);

}  // namespace

// Each string is the layer name under which the type beside it is registered.
LayerRows CorrelationLayers() {
  return {
      Row<Correlation>("Correlation"),
      Row<Correlation1D>("Correlation1D"),
      Row<Correlation2d>("Correlation2d"),
      Row<BTCostVolume>("BTCostVolume"),
  };
}

}  // namespace qmt::vrkwrapper
