// Layers that bring values to a common scale. All of them may run in place.
#include <algorithm>
#include <cmath>

#include "network/oplib/elementwise.h"
#include "network/oplib/statistics.h"
#include "network/vrkwrapper/layers/frame.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;

// Dim 2 is the channels. The shape depends on nothing else, so a change of batch or image size
// leaves the weights valid. With `values` = 2 the weight holds two numbers for each channel.
Weight PerChannel(const Operands& io, uint64_t values = 1) { return {.dims = {1, 1, values * io.in(0).dims[2], 1}}; }

// Weights: scales, shifts, means, variances. The last two count only with `moving_average`.
struct BN : InPlaceType {
  BNDesc desc;

  void Read(const Settings& layer) override {
    bool moving_average = false;
    float var_eps = 1e-10f, decay = 0.05f;
    const auto read = layer.Block(FIELD(bn_param));
    read(moving_average, FIELD(moving_average));
    read(var_eps, FIELD(var_eps));
    read(decay, FIELD(decay));
    // A half float cannot hold the default: its smallest positive value is about 6e-8, so 1e-10
    // would become zero and no longer guard the division. A larger value from the description
    // stays, for instance 0.01.
    if (layer.parameter().bottom(0)->elem_type == kFloat16) var_eps = std::max(var_eps, 0.001f);
    layer.Check(bn_set_param(&desc, moving_average, false, var_eps, decay));
  }

  // For 16 channels these are 16 scales, 16 shifts, and 32 values for means and variances
  // together. The third weight is declared whatever `moving_average` says, so the layout of the
  // model's values does not depend on it.
  std::vector<Weight> Weights(const Operands& io) const override {
    return {PerChannel(io), PerChannel(io), PerChannel(io, 2)};
  }

  // The library reports two sizes. That of the statistics is dropped, because Run passes weight 2
  // for them. Shape calls this for its check alone, Prepare for the result.
  uint64_t WorkspaceBytes(const Operands& io) const {
    uint64_t statistics = 0, workspace = 0;
    io.Check(bn_get_workspace_size(io.context(), &desc, &io.in(0), &io.weight(0), &io.weight(1), &io.out(0),
                                   &statistics, &workspace));
    return workspace;
  }

  void Shape(Operands& io) const override {
    io.out(0).copyShapeFrom(io.in(0));
    // The rest looks at the weights and is done once, on building. Later calls only carry the new
    // shape to the top.
    if (!io.building()) return;
    io.Check(bn_check(&desc, &io.in(0), &io.weight(0), &io.weight(1), &io.out(0)));
    WorkspaceBytes(io);  // refuses all but floats
  }

  void Prepare(Work& work) const override { work.workspace_bytes = WorkspaceBytes(work); }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &scales = work.weight(0), &shifts = work.weight(1), &out = work.out(0);
    // Weight 2 goes in as bare data without a description, so the operator relies on the size that
    // Weights declared.
    work.Check(bn_forward(work.context(), &desc, &in, in.data, &scales, scales.data, &shifts, shifts.data, &out,
                          out.data, work.weight(2).data, work.workspace()));
  }
};
LAYER_CLASSES(BNBase, BNParameterBase, BNX86_ARM, BNParameterX86_ARM, BNExecutorX86_ARM);

// Weights: sums of means, sums of variances, and the number that divides both.
struct BatchNorm : InPlaceType {
  // Filled by Read and shared unchanged by the check, the workspace query and the run.
  BatchNormDesc desc;

  void Read(const Settings& layer) override {
    bool use_global_stats = true;  // although the schema says false
    float eps = 1e-5f, moving_average_fraction = 0.999f;
    const auto read = layer.Block(FIELD(batch_norm_param));
    read(use_global_stats, FIELD(use_global_stats));
    read(eps, FIELD(eps));
    read(moving_average_fraction, FIELD(moving_average_fraction));
    layer.Check(batchnorm_set_param(&desc, use_global_stats, eps, moving_average_fraction));
  }

  // A stored sum of 6 with a divisor of 4 stands for a mean of 1.5. The divisor is a weight of its
  // own with a single value, valid for all channels.
  std::vector<Weight> Weights(const Operands& io) const override {
    const uint64_t channels = io.in(0).channels();
    return {{.dims = {channels}}, {.dims = {channels}}, {.dims = {1}}};
  }

  void Shape(Operands& io) const override {
    io.out(0).copyShapeFrom(io.in(0));
    // The weights are checked against the bottom on building only. Prepare hands the library the
    // full set of shapes again when it asks for the workspace.
    if (io.building())
      io.Check(batchnorm_check(&desc, &io.in(0), &io.weight(0), &io.weight(1), &io.weight(2), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    work.Check(batchnorm_get_workspace_size(work.context(), &desc, &work.in(0), &work.weight(0), &work.weight(1),
                                            &work.weight(2), &work.out(0), &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &means = work.weight(0), &variances = work.weight(1), &out = work.out(0);
    float divisor = *work.weight(2).data;  // a copy: the operator writes it, and other nets read the model's
    // The description of weight 2 goes in together with the address of the copy, not with the
    // model's data.
    work.Check(batchnorm_forward(work.context(), &desc, &kOne, &in, in.data, &means, means.data, &variances,
                                 variances.data, &work.weight(2), &divisor, &kZero, &out, out.data, work.workspace()));
  }
};
LAYER_CLASSES(BatchNormBase, BatchNormParameterBase, BatchNormX86_ARM, BatchNormParameterX86_ARM,
              BatchNormExecutorX86_ARM);

// Weights: scales, shifts, means, variances. `frozen` and `momentum` matter only to training.
struct ZXYBN : InPlaceType {
  // Added to the variance before the root, so that a channel with variance zero does not divide by
  // zero.
  float eps = 1e-5f;

  void Read(const Settings& layer) override { layer.Block(FIELD(zxybn_param))(eps, FIELD(eps)); }

  // One weight with four rows of C values, one row for each kind. Kind k of channel c lies at k *
  // C + c: with 16 channels, the variance of channel 3 is at 3 * 16 + 3 = 51.
  std::vector<Weight> Weights(const Operands& io) const override { return {{.dims = {1, io.in(0).dims[2], 1, 4}}}; }

  // Each of the four steps is rounded.
  void Run(Work& work) const override {
    work.RequireFloat();
    const Operand &in = work.in(0), &out = work.out(0);
    const int64_t channels = in.channels(), size = in.plane_size();
    for (int64_t plane = 0; plane < in.plane_count(); ++plane) {
      // Planes are counted through the whole batch, and the remainder finds the channel: with 16
      // channels, plane 18 is channel 2 of the second image. The pointer then stands on that
      // channel's scale, and its other values follow at distances of C.
      const float* weights = work.weight(0).data + plane % channels;
      const float scale = weights[0], shift = weights[channels], mean = weights[2 * channels];
      // One over the deviation, computed once for the plane. With variance 4 it is 0.5 (leaving
      // eps aside), and a value of 5 with mean 1, scale 3 and shift 1 becomes (5 - 1) * 0.5 * 3 +
      // 1 = 7.
      const float factor = std::pow(weights[3 * channels] + eps, -0.5f);
      // A value is read and written at the same index, so the layer may run in place. Merging
      // factor and scale beforehand would save a step but change the rounding of the results.
      for (int64_t i = plane * size; i < (plane + 1) * size; ++i)
        out.data[i] = (in.data[i] - mean) * factor * scale + shift;
    }
  }
};
LAYER_CLASSES(ZXYBNBase, ZXYBNParameterBase, ZXYBNX86_ARM, ZXYBNParameterX86_ARM, ZXYBNExecutorX86_ARM);

// The mean of terms, summed in blocks of eight: add(sum, value) takes a value into the sum of its block.
float MeanOfBlocks(std::span<const float> values, auto add) {
  // An empty span skips the loop and gives 0, without a division by its size.
  float mean = 0;
  for (size_t begin = 0; begin < values.size(); begin += 8) {
    float sum = 0;
    for (size_t i = begin; i < std::min(begin + 8, values.size()); ++i) sum = add(sum, values[i]);
    // Divided by the number of all values, not by that of the block, so a short last block needs
    // no special case: ten values make blocks of 8 and 2, both divided by 10. The block size
    // affects how results are rounded, so another one would change their last digits.
    mean += sum / static_cast<float>(values.size());
  }
  return mean;
}

// Both passes over the plane are finished before the first value is written, so `out` may be the
// plane itself. The values 1 and 3 have mean 2 and variance 1; with scale 2 and bias 5 they become
// 3 and 7, leaving eps aside.
void InstanceNormPlane(std::span<const float> plane, float eps, float scale, float bias, float* out) {
  const float mean = MeanOfBlocks(plane, [](float sum, float x) { return sum + x; });
  // Needs the finished mean, hence the second pass. The squares are divided by the number of
  // values, not by one less.
  const float variance = MeanOfBlocks(plane, [=](float sum, float x) { return std::fma(x - mean, x - mean, sum); });
  // Variance and eps are added as floats and widened afterwards. Because the deviation is a
  // double, the division and the bias are computed as doubles, and the result is rounded to a
  // float at the end.
  const double deviation = std::sqrt(double{variance + eps});
  for (float x : plane) *out++ = static_cast<float>((x - mean) * scale / deviation + bias);
}

// Each plane by its own mean and variance. Weights, when `affine`: scales, biases.
struct InstanceNorm : InPlaceType {
  // Serves to compare the description with the bottom. When it is absent, nothing is compared.
  std::optional<int32_t> num_features;
  float eps = 1e-5f;
  bool affine = false;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(instance_norm_param));
    read(num_features, FIELD(num_features));
    read(eps, FIELD(eps));
    read(affine, FIELD(affine));
  }

  // Two equal shapes or none at all. Without `affine` there are no weights, so Run must not touch
  // them then.
  std::vector<Weight> Weights(const Operands& io) const override { return std::vector(affine ? 2 : 0, PerChannel(io)); }

  void Shape(Operands& io) const override {
    if (io.building() && num_features && *num_features != io.in(0).channels())
      LogError(io.unit(), "num_features must be equal to C in NCHW, but it is: %d", *num_features);
    io.out(0).copyShapeFrom(io.in(0));
  }

  void Run(Work& work) const override {
    work.RequireFloat();
    const Operand &in = work.in(0), &out = work.out(0);
    const size_t size = in.plane_size();
    for (int64_t plane = 0; plane < in.plane_count(); ++plane) {
      const int64_t channel = plane % in.channels();
      // Scale 1 and bias 0 leave the normalised values as they are, so one loop serves both cases.
      const float scale = affine ? work.weight(0).data[channel] : 1, bias = affine ? work.weight(1).data[channel] : 0;
      InstanceNormPlane({in.data + plane * size, size}, eps, scale, bias, out.data + plane * size);
    }
  }
};
LAYER_CLASSES(InstanceNormBase, InstanceNormParameterBase, InstanceNormX86_ARM, InstanceNormParameterX86_ARM,
              InstanceNormExecutorX86_ARM);

struct LRN : InPlaceType {
  using Message = caffe::LRNParameter;
  // A single name suffices, because Read gives WITHIN_CHANNEL as the value for a name that is not
  // listed.
  static constexpr Named kRegions[] = {{"ACROSS_CHANNELS", Message::ACROSS_CHANNELS}};
  LRNDesc desc;

  void Read(const Settings& layer) override {
    int32_t region = Message::ACROSS_CHANNELS, local_size = 5;
    float alpha = 1, beta = 0.75f, k = 1;
    const auto read = layer.Block(FIELD(lrn_param));
    read(region, FIELD(norm_region), kRegions, Message::WITHIN_CHANNEL);
    read(local_size, FIELD(local_size));
    read(alpha, FIELD(alpha));
    read(beta, FIELD(beta));
    read(k, FIELD(k));
    // Whatever is not ACROSS_CHANNELS counts as within the channel, also when it came as a number.
    const LRNRegion around = region == Message::ACROSS_CHANNELS ? kLRNAcrossChannels : kLRNWithinChannel;
    layer.Check(lrn_set_param(&desc, around, local_size, alpha, beta, k));
  }

  void Shape(Operands& io) const override {
    io.out(0).copyShapeFrom(io.in(0));
    io.Check(lrn_check(&desc, &io.in(0), &io.out(0)));
  }

  // The operator has two workspaces of floats. Neither outlives a run, so both lie in that of the net.
  void Prepare(Work& work) const override {
    uint64_t first = 0, second = 0;
    work.Check(lrn_get_workspace_size(work.context(), &desc, &work.in(0), &work.out(0), &first, &second));
    // The offset at which the second workspace begins. With 4096 and 1024 bytes the net provides
    // 5120, and the second starts at byte 4096. Run adds the offset to a char pointer, because it
    // counts bytes.
    work.state<uint64_t>() = first;
    work.workspace_bytes = first + second;
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(lrn_forward(work.context(), &desc, &kOne, &in, in.data, &kZero, &out, out.data, work.workspace(),
                           work.workspace<char>() + work.state<uint64_t>()));
  }
};
LAYER_CLASSES(LRNBase, LRNParameterBase, LRNX86_ARM, LRNParameterX86_ARM, LRNExecutorX86_ARM);

// Scales the values by their L1 or L2 norm. The operator does the whole computation, and the layer
// translates the settings.
struct Normalize : InPlaceType {
  using Message = caffe::NormalizeParameter;
  static constexpr Named kNorms[] = {{"L1", Message::L1}, {"L2", Message::L2}};
  NormalizeDesc desc;

  void Read(const Settings& layer) override {
    int32_t norm = Message::L2;
    float coeff = 0;
    const auto read = layer.Block(FIELD(normalize_param));
    read(norm, FIELD(mode), kNorms);
    read(coeff, FIELD(coeff));
    if (norm == kUnknownName) LogError(layer.unit(), "Pool mode IS NOT SUPPORTED");
    layer.Check(normalize_set_param(&desc, norm == Message::L1 ? kNormalizeL1 : kNormalizeL2, coeff));
  }

  void Shape(Operands& io) const override { io.Infer(normalize_infer_shape, &desc, &io.in(0)); }

  void Prepare(Work& work) const override {
    // Shape makes no check of its own after the inference, so bottom and top are checked here,
    // before the first run. There is no workspace to ask for.
    work.Check(normalize_check_forward(work.context(), &desc, &work.in(0), &work.out(0)));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(normalize_forward(work.context(), &desc, &in, in.data, &out, out.data));
  }
};
LAYER_CLASSES(NormalizeBase, NormalizeParameterBase, NormalizeX86_ARM, NormalizeParameterX86_ARM,
              NormalizeExecutorX86_ARM);

// Over the runs of a net. The average has memory of its own, because that of the top serves other blobs between runs.
struct MovingAvg : InPlaceType {
  MovingAvgDesc desc;

  void Read(const Settings& layer) override {
    float decay = 1;  // although the schema says 0
    layer.Block(FIELD(movingavg_param))(decay, FIELD(decay));
    layer.Check(movingavg_set_param(&desc, decay));
  }

  void Shape(Operands& io) const override {
    io.Infer(movingavg_infer_shape, &desc, &io.in(0));
    io.Check(movingavg_check(&desc, &io.in(0), &io.out(0)));
  }

  // As large as the top, which the copy at the end of Run relies on.
  void Prepare(Work& work) const override { work.private_bytes = work.out(0).byte_size; }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    float* average = work.private_floats();
    // The operator updates the average in the private memory, where it finds the result of the run
    // before. `first_run` tells it that there is none yet. Results thus depend on the order of the
    // runs.
    work.Check(movingavg_forward(work.context(), &in, in.data, &desc, work.first_run(), &out, average));
    // The top receives a copy, so layers that later change the top in place do not disturb the
    // average.
    std::copy_n(average, out.count, out.data);
  }
};
LAYER_CLASSES(MovingAvgBase, MovingAvgParameterBase, MovingAvgX86_ARM, MovingAvgParameterX86_ARM,
              MovingAvgExecutorX86_ARM);

struct Softmax : InPlaceType {
  int64_t axis = 1;

  void Read(const Settings& layer) override {
    layer.Block(FIELD(softmax_param))(axis, FIELD(axis));
    // Must come before the range check, which is made on the result.
    axis = RaisedAxis(axis);
    layer.Require(IsAxis(axis));
  }

  // The operator works across channels, so it sees the axis in their place.
  TensorDesc ViewOf(const Operand& in) const {
    // Dims inside the axis are folded into the height, those outside it into the batch. For 5 by 4
    // pixels, 3 channels and 2 images, axis 1 gives a view of width 1, height 20, 3 channels and
    // batch 2. Axis 3 gives height 1, 5 channels and batch 24. Both count 120 values.
    const DimSpan span = SpanOf(in, DimOfAxis(axis), DimOfAxis(axis) + 1);
    TensorDesc view = in;
    tensor_desc_set_4d(in.elem_type, 1, span.inner, span.extent, span.outer, &view);
    return view;
  }

  void Shape(Operands& io) const override {
    io.out(0).copyShapeFrom(io.in(0));
    const TensorDesc view = ViewOf(io.in(0));
    // The view stands for both bottom and top, since they have the same shape.
    io.Check(softmax_check(kSoftmaxShifted, kSoftmaxPerPixel, &view, &view));
  }

  void Prepare(Work& work) const override {
    const TensorDesc view = ViewOf(work.in(0));
    // Kept for Run, so that it works with the view for which the workspace was measured.
    work.state<TensorDesc>() = view;
    work.Check(softmax_get_workspace_size(work.context(), kSoftmaxShifted, kSoftmaxPerPixel, &view, &view,
                                          &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const TensorDesc& view = work.state<TensorDesc>();
    // The data stays where it is and is merely described differently. This needs values without
    // gaps, in the order of the dims.
    work.Check(softmax_forward(work.context(), kSoftmaxShifted, kSoftmaxPerPixel, &kOne, &view, work.in(0).data, &kZero,
                               &view, work.out(0).data, work.workspace()));
  }
};
LAYER_CLASSES(SoftmaxBase, SoftmaxParameterBase, SoftmaxX86_ARM, SoftmaxParameterX86_ARM, SoftmaxExecutorX86_ARM);

}  // namespace

// The names are what binds a struct to a layer type. "BN", "BatchNorm" and "ZXYBN" are separate
// types with different weights, and cannot stand in for one another.
LayerRows NormalisationLayers() {
  return {
      Row<BN>("BN"),   Row<BatchNorm>("BatchNorm"), Row<ZXYBN>("ZXYBN"),         Row<InstanceNorm>("InstanceNorm"),
      Row<LRN>("LRN"), Row<Normalize>("Normalize"), Row<MovingAvg>("MovingAvg"), Row<Softmax>("Softmax"),
  };
}

}  // namespace qmt::vrkwrapper
