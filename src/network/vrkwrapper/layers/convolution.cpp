// Convolution with zeros or a mirror around the planes, and its transpose.
#include "network/oplib/conv/convolution.h"

#include <algorithm>

#include "network/oplib/matrix.h"
#include "network/oplib/quantise.h"
#include "network/vrkwrapper/layers/filter.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;
using Algorithm = VRKARMConvolutionForwardAlgo_t;

// Of algorithms that cost the same, the earlier one is taken.
constexpr Algorithm kMeasuredOrder[] = {ConvAlgoGemm,       ConvAlgoDirect,     ConvAlgoPackedGemm,
                                        ConvAlgoWinogradF2, ConvAlgoWinogradF4, ConvAlgoWinogradF6};
// Preferred walks this list and takes the first algorithm that applies, so here the position alone
// decides and no cost is compared. Plain ConvAlgoGemm comes last, as the fallback after the
// packed, direct and Winograd ones.
constexpr Algorithm kPreferenceOrder[] = {ConvAlgoPackedGemm, ConvAlgoDirect,     ConvAlgoWinogradF2,
                                          ConvAlgoWinogradF4, ConvAlgoWinogradF6, ConvAlgoGemm};

// Values of Packing::algorithm_mode. Any other means the order of preference.
constexpr uint32_t kByOneRun = 2, kByWarmRun = 4, kByMemory = 8;

// cost(algorithm) is empty for one that does not apply.
int32_t Cheapest(auto cost) {
  // This stays the result when every cost is empty, so callers must be ready for kNoAlgorithm.
  int32_t best = kNoAlgorithm;
  std::optional<double> least;
  for (Algorithm algorithm : kMeasuredOrder) {
    const std::optional<double> own = cost(algorithm);
    // The strict comparison is what keeps the earlier of two equals. With costs of empty, 8, 8 and
    // 6 the second is taken first, the third does not replace it, and the fourth does.
    if (own && (!least || *own < *least)) {
      best = algorithm;
      least = own;
    }
  }
  return best;
}

// Turns a lack of memory into a plain answer, so that an algorithm with too large a buffer drops
// out of a comparison instead of ending the load. Other exceptions still pass through.
bool TryToAllocate(uint64_t bytes, CPUMemory& memory) {
  try {
    memory.Allocate(bytes);
    return true;
  } catch (const insufficient_memory&) {
    return false;
  }
}

// The third dimension counts the channels. Without groups the answer is 0 rather than a division
// by zero, and 64 channels in 4 groups give 16.
uint64_t ChannelsOfGroup(const Operand& in, uint64_t groups) { return groups == 0 ? 0 : in.dims[2] / groups; }

// The algorithm is chosen once, for the shapes that the model declares.
template <auto get_workspace_size, auto forward>
struct PaddedConvolution : PackedFilterType {
  ConvolutionDesc desc;
  Pair kernel;
  int32_t algorithm = kNoAlgorithm;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(convolution_param));
    ReadFilter(read);
    kernel = read.SidesOf(FIELD(kernel_size), FIELD(kernel_h), FIELD(kernel_w)).SharedFirst();
    const Pair stride = read.SidesOf(FIELD(stride), FIELD(stride_h), FIELD(stride_w)).EachIfHeight({.absent = 1});
    const Pair pad = read.SidesOf(FIELD(pad), FIELD(pad_h), FIELD(pad_w)).EachIfHeight();
    const Pair hole =
        read.SidesOf(FIELD(hole), FIELD(hole_h), FIELD(hole_w)).EachIfHeight({.absent = 1, .missing_half = 1});
    int32_t group = 1;
    read(group, FIELD(group));

    // A mismatch is only logged, and reading goes on. With 0 groups the remainder is not computed
    // at all, and every count of outputs except 0 is reported. The wider type keeps the remainder
    // defined for the least 32-bit value and a group of -1.
    if ((group == 0 ? num_output : int64_t{num_output} % group) != 0)
      LogError(layer.unit(),
               layer.is_text() ? "Number of output should be divisible by group. %d %d"
                               : "The output number: %d must be an integral multiple of group: %d.",
               num_output, group);
    // One axis with a hole is enough for the dilated call: a hole of 1 by 2 goes there, while 1 by
    // 1 takes the plain one.
    if (hole.h == 1 && hole.w == 1)
      layer.Check(convolution_set_param_2d(&desc, pad.h, pad.w, stride.h, stride.w, group, kUndilated));
    else
      layer.Check(
          convolution_set_param_2d_dilated(&desc, pad.h, pad.w, stride.h, stride.w, hole.h, hole.w, group, kDilated));
  }

  // The filter runs over width, height, channels of one group and outputs. A 3 by 3 kernel with 64
  // input channels, 2 groups and 128 outputs has the dimensions 3, 3, 32 and 128. The bias is
  // listed even if the model stores none, because Forward reads weight 1 in either case.
  std::vector<Weight> Weights(const Operands& io) const override {
    return {{.dims = Dims(kernel.w, kernel.h, ChannelsOfGroup(io.in(0), desc.groups), num_output)},
            {.dims = Dims(num_output), .stored = bias_term}};
  }

  // The top has to be inferred first, since the check takes it as an argument.
  void Shape(Operands& io) const override {
    io.Infer(convolution_infer_shape, &desc, &io.in(0), &io.weight(0));
    io.Check(convolution_check(&desc, &io.in(0), &io.weight(0), &io.out(0)));
  }

  // The operator gets the address of `candidate`, which is this method's own copy, so nothing that
  // it writes there can reach the caller's choice.
  OpStatus QueryWorkspace(const Operands& io, Algorithm candidate, uint64_t* bytes) const {
    return get_workspace_size(io.context(), &io.in(0), &io.weight(0), &io.out(0), &desc, &candidate, bytes);
  }

  // Shared by the timed trials and by Run, so both take the same path through the operator.
  // `filter` is the trial's own buffer in the first case and the member `packed` in the second.
  OpStatus Forward(const Operands& io, Algorithm candidate, const float* in, void* workspace, const CPUMemory& filter,
                   float* out) const {
    const Operand &weights = io.weight(0), &bias = io.weight(1);
    return forward(io.context(), &io.in(0), in, &weights, weights.data, &bias, bias.data, &desc, candidate, workspace,
                   filter.GetData(), &io.out(0), out);
  }

  struct Needs {
    uint64_t workspace = 0, packed = 0;
  };

  // Empty for an algorithm that does not apply.
  std::optional<Needs> NeedsOf(const Operands& io, Algorithm candidate) const {
    Needs bytes;
    // The query for the workspace doubles as the test of whether an algorithm applies, so any
    // status but success means that it does not.
    if (QueryWorkspace(io, candidate, &bytes.workspace) != kSuccess) return {};
    // The count starts at 0, and 0 is a valid answer: it stands for an algorithm without a packed
    // filter, not for one that is ruled out.
    convolution_get_packed_weight_size(io.context(), &desc, &io.weight(0), candidate, &bytes.packed);
    return bytes;
  }

  // Runs nothing and only asks for sizes. `otherwise` is what the caller wants back when no
  // algorithm applies: Choose hands in the model's own request, Fastest hands in kNoAlgorithm.
  int32_t Preferred(const Operands& io, int32_t otherwise) const {
    for (Algorithm candidate : kPreferenceOrder)
      if (NeedsOf(io, candidate)) return candidate;
    return otherwise;
  }

  // Compares the sum of both buffers, so 2 MB of workspace with 1 MB of packed filter beats 1 MB
  // with 3 MB. The double holds such sums exactly up to 2^53 bytes.
  int32_t Smallest(const Operands& io) const {
    return Cheapest([&](Algorithm candidate) -> std::optional<double> {
      const std::optional<Needs> bytes = NeedsOf(io, candidate);
      if (!bytes) return {};
      return bytes->workspace + bytes->packed;
    });
  }

  // Of a run on zeros. `blobs` has room for the bottom and the top.
  std::optional<double> Seconds(const Operands& io, Algorithm candidate, bool warm_up, const CPUMemory& blobs) const {
    const std::optional<Needs> bytes = NeedsOf(io, candidate);
    CPUMemory workspace, filter;
    // An algorithm whose buffers cannot be had counts as one that does not apply, and the others
    // are still timed.
    if (!bytes || !TryToAllocate(bytes->workspace, workspace) || !TryToAllocate(bytes->packed, filter)) return {};
    // Both blobs share one block, the top directly behind the bottom: after a bottom of 1000
    // floats the top begins at float 1000.
    float *in = static_cast<float*>(blobs.GetData()), *out = in + io.in(0).count;
    // The extra run stands before the clock is read, so what only a first run costs, such as
    // touching fresh memory, stays out of the measured time.
    if (warm_up) Forward(io, candidate, in, workspace.GetData(), filter, out);
    const double start = get_time_seconds();
    Forward(io, candidate, in, workspace.GetData(), filter, out);
    return get_time_seconds() - start;
  }

  // The block for bottom and top is allocated once and lent to every trial, while workspace and
  // filter belong to a single trial. If even this block cannot be had, nothing is timed and the
  // order of preference decides.
  int32_t Fastest(const Operands& io, bool warm_up) const {
    CPUMemory blobs;
    if (const size_t bytes = io.in(0).byte_size + io.out(0).byte_size; !TryToAllocate(bytes, blobs)) {
      LogError(io.unit(), "uniARMMalloc failed. %zu", bytes);
      return Preferred(io, kNoAlgorithm);
    }
    return Cheapest([&](Algorithm candidate) { return Seconds(io, candidate, warm_up, blobs); });
  }

  int32_t Choose(const Operands& io, const Packing& packing) const {
    // A request from the model wins whenever it applies, whatever the mode says. The modes below
    // matter only after it has been turned down.
    if (NeedsOf(io, packing.algorithm)) return packing.algorithm;
    if (packing.algorithm_mode == kByOneRun) return Fastest(io, false);
    if (packing.algorithm_mode == kByWarmRun) return Fastest(io, true);
    if (packing.algorithm_mode == kByMemory) return Smallest(io);
    // If nothing applies, the request comes back unchanged although it does not apply either. Pack
    // then finds no needs for it and packs nothing, and the query in Prepare yields the status
    // that Run reports.
    return Preferred(io, packing.algorithm);
  }

  bool Pack(const Operands& io, Packing& packing) override {
    algorithm = Choose(io, packing);
    // The choice is also handed back through `packing`, so the caller sees what was taken and not
    // only what was asked for.
    packing.algorithm = algorithm;
    const std::optional<Needs> bytes = NeedsOf(io, algorithm);
    // False tells that there is no packed filter. `algorithm` is already set by then, so Run still
    // works with an algorithm that needs none.
    if (!bytes || bytes->packed == 0) return false;
    // Unlike in the trials, a failed allocation is not caught here.
    packed.Allocate(bytes->packed);
    const Operand& weights = io.weight(0);
    io.Check(
        convolution_prepack_weights(io.context(), &desc, &weights, algorithm, weights.data, nullptr, packed.GetData()));
    return true;
  }

  std::string AlgorithmName() const override { return std::to_string(algorithm); }

  // Without an algorithm for these shapes the net still takes them; only its run fails.
  void Prepare(Work& work) const override {
    work.state<OpStatus>() = QueryWorkspace(work, algorithm, &work.workspace_bytes);
  }

  void Run(Work& work) const override {
    // The status left by Prepare has to be checked before Forward, or an algorithm that was turned
    // down for these shapes would be run.
    work.Check(work.state<OpStatus>());
    work.Check(Forward(work, algorithm, work.in(0).data, work.workspace(), packed, work.out(0).data));
  }
};

struct Convolution : PaddedConvolution<convolution_get_workspace_size, convolution_forward> {
  Traits traits() const override { return {.cpu_file = "arm/convolution_arm"}; }
};
LAYER_CLASSES(ConvolutionBase, ConvolutionParameterBase, ConvolutionARM, ConvolutionParameterARM, ConvExecutorARM);

// The settings of a model do not reach it: it times its algorithms at every load.
struct ReflectionPadConvolution : PaddedConvolution<reflec_convolution_get_workspace_size, reflec_convolution_forward> {
  Traits traits() const override { return {.stem = "convolution", .cpu_file = "arm/reflec_convolution_arm"}; }

  void Shape(Operands& io) const override {
    // A mirror that does not repeat the edge has one pixel less to offer than the side is long.
    // With a side of 4, a pad of 3 passes and a pad of 4 is refused, before the operator infers
    // anything from it.
    io.Require(desc.pad[0] < io.in(0).dims[0] && desc.pad[1] < io.in(0).dims[1]);
    PaddedConvolution::Shape(io);
  }
};
LAYER_CLASSES(ConvolutionBase, ConvolutionParameterBase, ReflecConvolutionARM, ReflecConvolutionParameterARM,
              ReflecConvExecutorARM);

// Keeps no algorithm of its own: the operator picks one in Prepare, and it travels to Run in the
// state of the work.
struct Deconvolution : Type {
  ConvolutionDesc desc;
  Pair kernel, out_pad;
  int32_t num_output = 0;
  bool bias_term = true;
  std::string top_data_type;

  void Read(const Settings& layer) override {
    layer(top_data_type, FIELD(top_data_type));
    const auto read = layer.Block(FIELD(convolution_param));
    kernel = read.SidesOf(FIELD(kernel_size), FIELD(kernel_h), FIELD(kernel_w)).EachIfEither();
    out_pad = read.SidesOf(FIELD(out_pad), FIELD(out_pad_h), FIELD(out_pad_w)).EachIfEither();
    const Pair pad = read.SidesOf(FIELD(pad), FIELD(pad_h), FIELD(pad_w)).EachIfEither();
    const Pair stride = ReadStrides(read);
    uint64_t group = 1;
    read(group, FIELD(group));
    read(num_output, FIELD(num_output));
    read(bias_term, FIELD(bias_term));
    layer.Check(convolution_set_param_2d(&desc, pad.h, pad.w, stride.h, stride.w, group, kUndilated));
  }

  std::vector<Weight> Weights(const Operands& io) const override {
    // The last two dimensions are swapped against the convolution: outputs come third and the
    // input channels of a group fourth. A 4 by 4 kernel from 64 channels to 32 outputs has the
    // dimensions 4, 4, 32 and 64.
    return {{.dims = Dims(kernel.w, kernel.h, num_output, ChannelsOfGroup(io.in(0), desc.groups))},
            {.dims = Dims(num_output), .stored = bias_term}};
  }

  void Shape(Operands& io) const override {
    // Any other name leaves the element type of the top as it was. The type is set before the
    // check below, which takes the top.
    if (top_data_type == "UINT8") io.out(0).elem_type = kUint8;
    io.Infer(deconvolution_infer_shape, &desc, &io.in(0), &io.weight(0), out_pad.h, out_pad.w);
    io.Check(deconvolution_check(&desc, &io.in(0), &io.weight(0), &io.out(0)));
  }

  // There is never a packed filter here, so the packing request is ignored. Groups are only
  // logged, and the load goes on.
  bool Pack(const Operands& io, Packing&) override {
    if (desc.groups != 1) LogError(io.unit(), "group is not supported for x86 & arm.");
    return false;
  }

  void Prepare(Work& work) const override {
    // No algorithm is asked for, and the operator writes its pick to the state and the size to the
    // work. Run depends on both, so Prepare has to come first.
    work.Check(deconvolution_get_workspace_size(work.context(), &work.in(0), &work.weight(0), &work.out(0), &desc,
                                                kNoAlgorithm, &work.state<Algorithm>(), &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &weights = work.weight(0), &bias = work.weight(1), &out = work.out(0);
    work.Check(deconvolution_forward(work.context(), &kOne, &in, in.data, &weights, weights.data, &bias, bias.data,
                                     &desc, bias_term, work.state<Algorithm>(), work.workspace(), &kZero, &out,
                                     out.data));
  }
};
LAYER_CLASSES(DeconvolutionBase, DeconvolutionParameterBase, DeconvolutionX86_ARM, DeconvolutionParameterX86_ARM,
              DeconvolutionExecutorX86_ARM);

}  // namespace

// The types above sit in an unnamed namespace, so the rest of the program reaches them through
// these rows, by the layer names given as strings.
LayerRows ConvolutionLayers() {
  return {
      Row<Convolution>("Convolution"),
      Row<ReflectionPadConvolution>("ReflectionPadConvolution"),
      Row<Deconvolution>("Deconvolution"),
  };
}

}  // namespace qmt::vrkwrapper
