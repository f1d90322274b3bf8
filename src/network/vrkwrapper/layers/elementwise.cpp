// Layers whose top depends only on the same place of their bottoms. All of them may run in place.
#include "network/oplib/elementwise.h"

#include <cmath>
#include <utility>

#include "network/vrkwrapper/layers/frame.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;

// An operator without settings.
template <UnaryCheck check, UnaryForward forward>
struct Unary : InPlaceType {
  // The operators are template arguments, so a type without settings is a mere alias. Abs and Clip
  // derive from this only to shape their top in their own way.
  void Prepare(Work& work) const override { work.Check(check(work.context(), &work.in(0), &work.out(0))); }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(forward(work.context(), &in, in.data, &out, out.data));
  }
};

// Copies the shape first, because abs_check looks at both operands. Since Shape also runs when the
// model is built, a bottom that the operator cannot take is refused there, before any net prepares
// it.
struct Abs : Unary<abs_check_forward, abs_forward> {
  void Shape(Operands& io) const override {
    io.out(0).copyShapeFrom(io.in(0));
    io.Check(abs_check(&io.in(0), &io.out(0)));
  }
};
LAYER_CLASSES(AbsBase, AbsParameterBase, AbsX86_ARM, AbsParameterX86_ARM, AbsExecutorX86_ARM);

// Always to 0 and 1.
struct Clip : Unary<clip_check_forward, clip_forward> {
  // The operator itself works out the top's shape here, and the check then sees the finished top.
  void Shape(Operands& io) const override {
    io.Infer(clip_infer_shape, &io.in(0));
    io.Check(clip_check(&io.in(0), &io.out(0)));
  }
};
LAYER_CLASSES(ClipBase, ClipParameterBase, ClipX86_ARM, ClipParameterX86_ARM, ClipExecutorX86_ARM);

using Sigmoid = Unary<sigmoid_check_forward, sigmoid_forward>;
LAYER_CLASSES(SigmoidBase, SigmoidParameterBase, SigmoidX86_ARM, SigmoidParameterX86_ARM, SigmoidExecutorX86_ARM);

using TanH = Unary<tanh_check_forward, tanh_forward>;
LAYER_CLASSES(TanHBase, TanHParameterBase, TanHX86_ARM, TanHParameterX86_ARM, TanHExecutorX86_ARM);

using HSwish = Unary<hswish_check_forward, hswish_forward>;
LAYER_CLASSES(HSwishBase, HSwishParameterBase, HSwishX86_ARM, HSwishParameterX86_ARM, HSwishExecutorX86_ARM);

// Has no operator behind it: the loop stands here. Each value is read before its own place is
// written, so bottom and top may share their data. A negative value gives NaN, as std::sqrt does.
struct Sqrt : InPlaceType {
  void Run(Work& work) const override {
    // The loop takes the data for floats whatever the element type says, and there is no Prepare
    // that could refuse another type earlier.
    work.RequireFloat();
    const Operand& in = work.in(0);
    std::transform(in.data, in.data + in.count, work.out(0).data, [](float x) { return std::sqrt(x); });
  }
};
LAYER_CLASSES(SqrtBase, SqrtParameterBase, SqrtX86_ARM, SqrtParameterX86_ARM, SqrtExecutorX86_ARM);

// Always to the base e.
struct Exp : InPlaceType {
  ExpDesc desc;

  // The settings go through locals into desc, so that exp_set_param can judge them together while
  // the layer is read. Afterwards desc is only read, because the nets of a model share it.
  void Read(const Settings& layer) override {
    float scale = 1, shift = 0;
    const auto read = layer.Block(FIELD(exp_param));
    read(scale, FIELD(scale));
    read(shift, FIELD(shift));
    layer.Check(exp_set_param(&desc, scale, shift));
  }

  void Prepare(Work& work) const override { work.Check(exp_check_forward(work.context(), &desc, &work.in(0))); }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(exp_forward(work.context(), &desc, &in, in.data, &out, out.data));
  }
};
LAYER_CLASSES(EXPBase, EXPParameterBase, EXPX86_ARM, EXPParameterX86_ARM, EXPExecutorX86_ARM);

struct Log : InPlaceType {
  LogDesc desc;

  void Read(const Settings& layer) override {
    // The -1 is Caffe's mark for the natural base e, not a base to compute with.
    float base = -1, scale = 1, shift = 0;
    const auto read = layer.Block(FIELD(log_param));
    read(base, FIELD(base));
    read(scale, FIELD(scale));
    read(shift, FIELD(shift));
    layer.Check(log_set_param(&desc, base, scale, shift));
  }

  // The check needs desc, which Read has filled by now, and a top that already has its shape.
  void Shape(Operands& io) const override {
    io.out(0).copyShapeFrom(io.in(0));
    io.Check(log_check(&desc, &io.in(0), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    work.Check(log_check_forward(work.context(), &desc, &work.in(0), &work.out(0)));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(log_forward(work.context(), &desc, &in, in.data, &out, out.data));
  }
};
LAYER_CLASSES(LogBase, LogParameterBase, LogX86_ARM, LogParameterX86_ARM, LogExecutorX86_ARM);

struct Power : InPlaceType {
  PowerDesc desc;

  void Read(const Settings& layer) override {
    // With these start values Caffe's formula, (shift + scale * x) ^ power, gives x back
    // unchanged.
    float power = 1, scale = 1, shift = 0;
    const auto read = layer.Block(FIELD(power_param));
    read(power, FIELD(power));
    read(scale, FIELD(scale));
    read(shift, FIELD(shift));
    layer.Check(power_set_param(&desc, power, scale, shift));
  }

  void Prepare(Work& work) const override {
    work.Check(power_check_forward(work.context(), &desc, &work.in(0), &work.out(0)));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(power_forward(work.context(), &desc, &kOne, &in, in.data, &kZero, &out, out.data));
  }
};
LAYER_CLASSES(PowerBase, PowerParameterBase, PowerX86_ARM, PowerParameterX86_ARM, PowerExecutorX86_ARM);

// The slope for negative values is a setting here, not a weight.
struct Rectifier : InPlaceType {
  // Runs hand the address of this member to the operator, as the data that slope_desc describes.
  // It must therefore stay in the object and not change after Read.
  float slope = 0;
  TensorDesc slope_desc;

  void ReadSlope(const auto& read) {
    read(slope, FIELD(negative_slope));
    // ReLU::Run chooses its mode by comparing with exactly 0, so a slope too small to matter must
    // become 0. For example, 1e-35 ends as 0 and takes the plain mode, while 0.1 stays and takes
    // the leaky one.
    if (std::abs(slope) < 1e-30) slope = 0;
    // The operators take the slope as a tensor, so the single float is described as one of 1 x 1 x
    // 1 x 1.
    tensor_desc_set_4d(kFloat32, 1, 1, 1, 1, &slope_desc);
  }
};

struct ReLU : Rectifier {
  void Read(const Settings& layer) override { ReadSlope(layer.Block(FIELD(relu_param))); }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    const ReluMode mode = slope == 0 ? kReluPlain : kReluLeaky;
    work.Check(relu_forward(work.context(), mode, &in, in.data, &slope_desc, &slope, &out, out.data));
  }
};
LAYER_CLASSES(ReLUBase, ReLUParameterBase, ReLUX86_ARM, ReLUParameterX86_ARM, ReLUExecutorX86_ARM);

struct ReLU6 : Rectifier {
  void Read(const Settings& layer) override { ReadSlope(layer.Block(FIELD(relu6_param))); }

  // Unlike ReLU there is no mode to choose: the slope goes along even when it is 0.
  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(relu6_forward(work.context(), &in, in.data, &slope_desc, &slope, &out, out.data));
  }
};
LAYER_CLASSES(ReLU6Base, ReLU6ParameterBase, ReLU6X86_ARM, ReLU6ParameterX86_ARM, ReLU6ExecutorX86_ARM);

struct PReLU : InPlaceType {
  bool channel_shared = false;

  void Read(const Settings& layer) override { layer.Block(FIELD(prelu_param))(channel_shared, FIELD(channel_shared)); }

  // A bottom with 64 channels in dims[2] needs 64 slopes, or just one when they are shared. A net
  // whose bottom has another number of channels is thus refused at its reshape, unless the slope
  // is shared.
  std::vector<Weight> Weights(const Operands& io) const override {
    return {{.dims = {1, 1, channel_shared ? 1 : io.in(0).dims[2], 1}}};
  }

  // The weights are declared before this is called, so weight(0) already has its dims, though
  // perhaps no data yet.
  void Shape(Operands& io) const override {
    io.out(0).copyShapeFrom(io.in(0));
    io.Check(prelu_check(&io.in(0), &io.weight(0), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    work.Check(prelu_check_forward(work.context(), &work.in(0), &work.weight(0), &work.out(0)));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &slopes = work.weight(0), &out = work.out(0);
    // Uses the same operator as ReLU, but the slopes come from the weight. One shared slope is the
    // same case as a leaky ReLU.
    const ReluMode mode = channel_shared ? kReluLeaky : kReluPerChannel;
    work.Check(relu_forward(work.context(), mode, &in, in.data, &slopes, slopes.data, &out, out.data));
  }
};
LAYER_CLASSES(PReLUBase, PReLUParameterBase, PReLUX86_ARM, PReLUParameterX86_ARM, PReLUExecutorX86_ARM);

// a * x + y, with one a for each plane.
struct Axpy : InPlaceType {
  void Shape(Operands& io) const override {
    const Operand &a = io.in(0), &x = io.in(1), &y = io.in(2);
    // Each plane of x takes one value of a, whatever the dims of a are: if x has 2 items of 32
    // planes each, a must hold 64 values.
    io.Require(SameDims(&x, &y) && std::cmp_equal(a.count, x.plane_count()));
    // The default Shape would copy the first bottom, which here is the small list of factors.
    io.out(0).copyShapeFrom(x);
  }

  void Run(Work& work) const override {
    const Operand &a = work.in(0), &x = work.in(1), &y = work.in(2), &out = work.out(0);
    work.Check(axpy_forward(work.context(), &a, a.data, &x, x.data, &y, y.data, &out, out.data));
  }
};
LAYER_CLASSES(AxpyBase, AxpyParameterBase, AxpyX86_ARM, AxpyParameterX86_ARM, AxpyExecutorX86_ARM);

// Joins its bottoms place by place as a sum, product or maximum. Read fixes the mode and the
// coefficients, and Prepare asks for the workspace that Run then uses.
struct Eltwise : Type {
  using Message = caffe::EltwiseParameter;
  static constexpr Named kOperations[] = {{"PROD", Message::PROD}, {"SUM", Message::SUM}, {"MAX", Message::MAX}};

  EltwiseMode mode = kEltwiseSum;
  std::vector<float> coefficients;  // one for each bottom

  // InPlaceType sets only in_place, so this type gives its own traits to have its entry list kept
  // as well.
  Traits traits() const override { return {.in_place = true, .keeps_entry_list = true}; }

  void Read(const Settings& layer) override {
    const size_t bottoms = layer.parameter().bottoms().size();
    const auto read = layer.Block(FIELD(eltwise_param));
    int32_t operation = Message::SUM;
    read(operation, FIELD(operation), kOperations);

    // Only a sum reads coeff. For the other operations the list is still empty when it reaches the
    // resize below.
    if (operation == Message::MAX) {
      mode = kEltwiseMax;
    } else if (operation == Message::PROD) {
      mode = kEltwiseProduct;
    } else if (operation != Message::SUM) {
      if (layer.is_text())
        LogError(layer.unit(), "Unsupported eltwise operation mode.");
      else
        LogError(layer.unit(), "Eltwise operation mode: %d is not suppored.", operation);
    } else if (read(coefficients, FIELD(coeff), 1) && coefficients.size() != bottoms) {
      LogError(layer.unit(), "Eltwise layer takes one coefficient per bottom.");
    }
    // Run passes the bare array with the number of bottoms, so there must be an element for each.
    // Three bottoms without coeff get 1, 1, 1.
    coefficients.resize(bottoms, 1);
  }

  void Shape(Operands& io) const override {
    // Only the counts must agree, not the dims: 8 x 8 fits beside 64 x 1, and the top takes the
    // dims of the first bottom.
    for (const Operand& in : io.ins().items) io.Require(in.count == io.in(0).count);
    io.out(0).copyShapeFrom(io.in(0));
  }

  void Prepare(Work& work) const override {
    // The address of the first bottom stands for the whole array of them, so the operands must lie
    // side by side in memory.
    work.Check(eltwise_get_workspace_size(work.context(), mode, work.in_count(), &work.in(0), &work.out(0),
                                          &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const Operand& out = work.out(0);
    work.Check(eltwise_forward(work.context(), mode, work.in_count(), coefficients.data(), &kOne, &work.in(0),
                               work.ins().data.data(), &kZero, &out, out.data, work.workspace()));
  }
};
LAYER_CLASSES(EltwiseBase, EltwiseParameterBase, EltwiseX86_ARM, EltwiseParameterX86_ARM, EltwiseExecutorX86_ARM);

// A factor, and perhaps a bias, for each place along some adjoining axes. The factors are weights or a second bottom.
struct Scale : InPlaceType {
  int32_t axis = 1, num_axes = 1;
  bool bias_term = false;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(scale_param));
    read(axis, FIELD(axis));
    read(num_axes, FIELD(num_axes));
    read(bias_term, FIELD(bias_term));

    const size_t bottoms = layer.parameter().bottoms().size();
    if (bottoms != 1 && bottoms != 2)
      LogError(layer.unit(), "The number of inputs of Scale must be 1 or 2, but it is: %zu", bottoms);
    if (!IsAxis(RaisedAxis(axis))) {
      LogError(layer.unit(), "axis out of bound(-4, 3), it is %d", axis);
      layer.Refuse();
    }
    // From here on axis is between 0 and 3, which the arithmetic with 4 - axis relies on. For
    // example, -3 becomes 1.
    axis = RaisedAxis(axis);
    // A negative number means all axes from axis to the last: 3 of them when axis is 1. A 0 stays,
    // and Weights then asks for a single factor.
    if (num_axes < 0) num_axes = 4 - axis;
    layer.Require(num_axes <= 4 - axis);
  }

  // Axes count from the outermost and dims from the innermost, hence the subtraction. Axis 1 with
  // one axis gives the bounds 2 and 3, which is the channel dim alone.
  DimSpan SpanOver(int axes, const Operands& io) const { return SpanOf(io.in(0), 4 - axis - axes, 4 - axis); }

  // A second bottom may also fit another number of axes than the settings say.
  DimSpan ScaledSpan(const Operands& io) const {
    if (io.in_count() > 2) {
      LogError(io.unit(), "Scale input size error: %zu", io.in_count());
      io.Refuse();
    }
    DimSpan span = SpanOver(num_axes, io);
    const int64_t factors = Factors(io).count;
    // The span from the settings goes first. Take a bottom of 2 x 3 x 4 x 5, axis 1 and num_axes
    // 1: the extent is 3. If the second bottom has 12 values, one axis fails again, and two axes
    // give 3 * 4 = 12 and end the search.
    if (io.in_count() == 2)
      for (int axes = 1; axes <= 4 - axis && span.extent != factors; ++axes) span = SpanOver(axes, io);
    if (span.extent != factors) {
      LogError(io.unit(), "Scale dimensions mismatch %zu", static_cast<size_t>(span.extent));
      io.Refuse();
    }
    return span;
  }

  const Operand& Factors(const Operands& io) const { return io.in_count() == 1 ? io.weight(0) : io.in(1); }
  // With a second bottom the factors are no weight, so the bias moves up to index 0. Call this
  // only when bias_term is set.
  const Operand& Bias(const Operands& io) const { return io.weight(io.in_count() == 1 ? 1 : 0); }

  std::vector<Weight> Weights(const Operands& io) const override {
    Weight blob = {.dims = {1, 1, 1, 1}};
    for (int i = 0; i < num_axes; ++i) blob.dims[DimOfAxis(i)] = io.in(0).dims[DimOfAxis(axis + i)];
    // Factors and bias have the same dims. One bottom with a bias makes two weights, and two
    // bottoms without a bias make none.
    return std::vector((io.in_count() == 1 ? 1 : 0) + (bias_term ? 1 : 0), blob);
  }

  void Shape(Operands& io) const override {
    io.out(0).copyShapeFrom(io.in(0));
    // While the model is built only the shape is passed on. Whether the factors fit is tested when
    // a net is shaped.
    if (io.building()) return;
    const DimSpan span = ScaledSpan(io);
    // The bias is sized by the settings, but the span may have grown to fit the second bottom. A
    // bias of 3 values cannot serve a span of 12.
    io.Require(!bias_term || std::cmp_greater_equal(Bias(io).count, span.extent));
  }

  // The span depends on this net's shapes, so it goes into the net's state and not into this
  // shared object.
  void Prepare(Work& work) const override { work.state<DimSpan>() = ScaledSpan(work); }

  // The factors are fetched anew at every run, since a second bottom can bring other values each
  // time.
  void Run(Work& work) const override {
    const DimSpan& span = work.state<DimSpan>();
    const Operand& in = work.in(0);
    work.Check(scale_forward(work.context(), span.outer, span.extent, span.inner, bias_term, &in, in.data,
                             Factors(work).data, bias_term ? Bias(work).data : nullptr, work.out(0).data));
  }
};
LAYER_CLASSES(ScaleBase, ScaleParameterBase, ScaleX86_ARM, ScaleParameterX86_ARM, ScaleExecutorX86_ARM);
using ScaleExecutorX86_ARMBias = CpuExecutor;

// alpha * x + beta.
struct Scales : InPlaceType {
  // With these start values the top equals the bottom.
  float alpha = 1, beta = 0;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(scales_param));
    read(alpha, FIELD(alpha));
    read(beta, FIELD(beta));
  }

  void Prepare(Work& work) const override {
    work.Check(scales_get_workspace_size(work.context(), &work.in(0), &work.out(0), &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(scales_forward(work.context(), &alpha, &in, in.data, &beta, &out, out.data));
  }
};
LAYER_CLASSES(ScalesBase, ScalesParameterBase, ScalesX86_ARM, ScalesParameterX86_ARM, ScalesExecutorX86_ARM);

}  // namespace

// AllLayerRows takes the types of this family from here, so a struct without a row does not reach
// it. The string is the type name that the row carries.
LayerRows ElementwiseLayers() {
  return {
      Row<Abs>("Abs"),       Row<Clip>("Clip"),       Row<Sigmoid>("Sigmoid"), Row<TanH>("TanH"),
      Row<HSwish>("HSwish"), Row<Sqrt>("Sqrt"),       Row<Exp>("Exp"),         Row<Log>("Log"),
      Row<Power>("Power"),   Row<ReLU>("ReLU"),       Row<ReLU6>("ReLU6"),     Row<PReLU>("PReLU"),
      Row<Axpy>("Axpy"),     Row<Eltwise>("Eltwise"), Row<Scale>("Scale"),     Row<Scales>("Scales"),
  };
}

}  // namespace qmt::vrkwrapper
