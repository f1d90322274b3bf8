// The largest value or the average of windows, and the way back.
#include "network/oplib/pooling.h"

#include <algorithm>

#include "network/kernels/window.h"
#include "network/vrkwrapper/layers/frame.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;

// A second top gets the place of each maximum in its plane, as a 32-bit integer.
struct Pooling : Type {
  using Message = caffe::PoolingParameter;
  static constexpr Named kMethods[] = {{"MAX", Message::MAX},
                                       {"AVE", Message::AVE},
                                       {"AVE_COUNT_INCLUDE_PADDING", Message::AVE_COUNT_INCLUDE_PADDING},
                                       {"AVE_COUNT_EXCLUDE_PADDING", Message::AVE_COUNT_EXCLUDE_PADDING}};

  PoolingMode mode = kPoolingMax;
  Pair window, stride, pad;
  bool global_pooling = false, ceil_mode = true;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(pooling_param));
    window = read.SidesOf(FIELD(kernel_size), FIELD(kernel_h), FIELD(kernel_w)).EachIfEither();
    stride = ReadStrides(read);
    pad = read.SidesOf(FIELD(pad), FIELD(pad_h), FIELD(pad_w)).EachIfEither();
    read(global_pooling, FIELD(global_pooling));
    read(ceil_mode, FIELD(ceil_mode));
    if (global_pooling && (pad.h != 0 || pad.w != 0 || stride.h != 1 || stride.w != 1))
      LogError(layer.unit(), "With Global_pooling: true; only pad = 0 and stride = 1\n");

    // MAX stands unless the read gives something else, and `mode` starts at the matching
    // kPoolingMax, so the chain below has nothing to set for it.
    int32_t method = Message::MAX;
    read(method, FIELD(pool), kMethods);
    // Plain AVE means the same as AVE_COUNT_EXCLUDE_PADDING here. PoolingSpecific below maps its
    // AVE to the padded average instead.
    if (method == Message::AVE || method == Message::AVE_COUNT_EXCLUDE_PADDING)
      mode = kPoolingAverage;
    else if (method == Message::AVE_COUNT_INCLUDE_PADDING)
      mode = kPoolingPaddedAverage;
    else if (method == kUnknownName)
      LogError(layer.unit(), "Pool mode IS NOT SUPPORTED. mode: %d\n", mode);
    else if (method != Message::MAX)
      LogError(layer.unit(), "Pool mode IS NOT SUPPORTED");
  }

  // Builds the operator's description from the settings and the current bottom. Shape and Prepare
  // each call it afresh, because the window of a global pooling follows the bottom's size.
  PoolingDesc Describe(const Operands& io) const {
    PoolingDesc desc;
    // Under global pooling the window that was read is ignored. A bottom 7 high and 5 wide gets a
    // window of 7 by 5, which with pad 0 and stride 1 leaves one value for each plane.
    const int64_t window_h = global_pooling ? io.in(0).height() : window.h;
    const int64_t window_w = global_pooling ? io.in(0).width() : window.w;
    io.Check(pooling_set_param_2d(&desc, mode, window_h, window_w, pad.h, pad.w, stride.h, stride.w, ceil_mode));
    return desc;
  }

  void Shape(Operands& io) const override {
    const PoolingDesc desc = Describe(io);
    // This must come first: the second top copies the dims found here, and the check below reads
    // them from top 0.
    io.Infer(pooling_infer_shape, &desc, &io.in(0));
    if (io.out_count() == 2) io.out(1).reshapeDims(io.out(0).dims);
    io.Check(pooling_check(&desc, &io.in(0), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    const PoolingDesc desc = Describe(work);
    // Kept so that Run need not build it again. Run has to ask for this same type, since the state
    // holds one object and a cast to another type throws.
    work.state<PoolingDesc>() = desc;
    // The same case as the last branch of Run, the only one there that passes the workspace on.
    // Change the two conditions together.
    if (mode == kPoolingMax && work.out_count() != 2)
      work.Check(pooling_get_workspace_size(work.context(), &desc, &work.in(0), &work.out(0), &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const PoolingDesc& desc = work.state<PoolingDesc>();
    const Operand &in = work.in(0), &out = work.out(0);
    if (mode != kPoolingMax) {
      work.Check(pooling_forward_average(work.context(), &desc, &in, in.data, &out, out.data));
      // An average has no places to report, so the second top is zeroed rather than left with old
      // memory.
      if (work.out_count() == 2) work.out(1).Clear();
    } else if (work.out_count() == 2) {
      // The top's memory is typed as float but filled with 32-bit integers. Unpooling reads its
      // second bottom back in the same way.
      uint32_t* places = work.out(1).As<uint32_t>();
      work.Check(pooling_forward_max_with_index(work.context(), &desc, &in, in.data, &out, out.data, places));
    } else {
      work.Check(pooling_forward_max(work.context(), &desc, &in, in.data, &out, out.data, work.workspace()));
    }
  }
};
LAYER_CLASSES(PoolingBase, PoolingParameterBase, PoolingX86_ARM, PoolingParameterX86_ARM, PoolingExecutorX86_ARM);
using PoolingExecutorX86_ARM_max = CpuExecutor;
using PoolingExecutorX86_ARM_max_index = CpuExecutor;

// To a given size, whatever the size of the bottom.
struct PoolingSpecific : Type {
  using Message = caffe::PoolingSpecificParameter;
  static constexpr Named kMethods[] = {{"MAX", Message::MAX}, {"AVE", Message::AVE}};

  PoolingMode mode = kPoolingMax;
  int32_t spe_w = 0, spe_h = 0;

  void Read(const Settings& layer) override {
    int32_t method = Message::MAX;
    const auto read = layer.Block(FIELD(poolingspecific_param));
    read(method, FIELD(pool), kMethods);
    read(spe_w, FIELD(spe_w));
    read(spe_h, FIELD(spe_h));
    // This is the mode that Pooling uses for AVE_COUNT_INCLUDE_PADDING. With other methods the
    // mode stays at the maximum.
    if (method == Message::AVE) mode = kPoolingPaddedAverage;
    if (method == kUnknownName) LogError(layer.unit(), "Pool mode IS NOT SUPPORTED. mode: %d", mode);
  }

  // The bottom's descriptor goes in along with the wanted size, so a description is good only for
  // the bottom shape it was made from.
  PoolingSpecificDesc Describe(const Operands& io) const {
    PoolingSpecificDesc desc;
    io.Check(poolingspecific_set_param(&desc, &io.in(0), mode, spe_w, spe_h));
    return desc;
  }

  void Shape(Operands& io) const override {
    const PoolingSpecificDesc desc = Describe(io);
    io.Infer(poolingspecific_infer_shape, &desc, &io.in(0));
    io.Check(poolingspecific_check(&desc, &io.in(0), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    const PoolingSpecificDesc desc = Describe(work);
    // Replaces what an earlier Prepare left, so that Run works with the description of the present
    // shape. Without this line, state() would give Run a default-made one.
    work.state<PoolingSpecificDesc>() = desc;
    work.Check(
        poolingspecific_get_workspace_size(work.context(), &desc, &work.in(0), &work.out(0), &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(
        poolingspecific_forward(work.context(), &work.state<PoolingSpecificDesc>(), &in, in.data, &out, out.data));
  }
};
LAYER_CLASSES(PoolingSpecificBase, PoolingSpecificParameterBase, PoolingSpecificX86_ARM,
              PoolingSpecificParameterX86_ARM, PoolingSpecificExecutorX86_ARM);

// Each value goes back to the window that it was pooled from. A second bottom is the second top of that Pooling; a
// third one only gives its width and height.
struct Unpooling : Type {
  using Message = caffe::UnpoolingParameter;
  static constexpr Named kMethods[] = {{"MAX", Message::MAX}, {"AVE", Message::AVE}};

  int32_t method = Message::MAX;  // the third one spreads the whole value, not a share of it
  Pair window, stride, pad;
  Pair size;  // of the top, unless a half is negative

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(unpooling_param));
    read(method, FIELD(unpool), kMethods, Message::METHOD_2);
    window = read.SidesOf(FIELD(kernel_size), FIELD(kernel_h), FIELD(kernel_w)).EachIfBoth();
    stride = read.SidesOf(FIELD(stride), FIELD(stride_h), FIELD(stride_w)).EachIfBoth({.absent = 1});
    pad = read.SidesOf(FIELD(pad), FIELD(pad_h), FIELD(pad_w)).EachIfBoth();
    Sides sizes = read.SidesOf(FIELD(unpool_size), FIELD(unpool_h), FIELD(unpool_w));
    if (layer.is_text()) sizes.shared.reset();  // a text has no such key
    // An absent half becomes -1 because Shape takes a negative half as the sign to work the size
    // out. A 0 would instead be taken as a given size and fail the requirement there.
    size = sizes.EachIfBoth({.absent = -1});
  }

  // The size of the top comes from the third bottom if there is one, else from the settings if
  // both halves are given, else from the windows.
  void Shape(Operands& io) const override {
    const Operand& in = io.in(0);
    int64_t height = size.h, width = size.w;
    if (io.in_count() >= 3) {
      height = io.in(2).height();
      width = io.in(2).width();
    } else if (height < 0 || width < 0) {
      // Undoes the size rule of pooling: 4 rows with stride 2, window 3 and pad 1 give 3 * 2 + 3 -
      // 2 = 7. One negative half is enough to have both worked out, so a lone given half is
      // dropped.
      height = (in.height() - 1) * stride.h + window.h - int64_t{2} * pad.h;
      width = (in.width() - 1) * stride.w + window.w - int64_t{2} * pad.w;
    }
    // A large pad can push the worked-out size below 1: one row with window 1 and pad 1 gives -1.
    // The counts must match because Run walks values and places with one index.
    io.Require(height >= 1 && width >= 1 && (io.in_count() == 1 || io.in(1).count == in.count));
    io.out(0).reshape4D(width, height, in.channels(), in.batch());
  }

  void Run(Work& work) const override {
    work.RequireFloat();
    const Operand &in = work.in(0), &out = work.out(0);
    const uint32_t* places = work.in_count() > 1 ? work.in(1).As<uint32_t>() : nullptr;
    // Needed by both ways of writing: the maximum sets only some places and the rest must read 0,
    // while Spread adds to what is already there.
    out.Clear();
    // Runs on through all planes of the bottom, whereas a place or a window start counts from the
    // beginning of its own plane in the top.
    int64_t at = 0;
    // Top and bottom have the same channels and batch, so each step to the next top plane matches
    // one full pass over a bottom plane.
    for (float* plane = out.data; plane != out.data + out.count; plane += out.plane_size())
      for (int64_t y = 0; y < in.height(); ++y)
        for (int64_t x = 0; x < in.width(); ++x, ++at) {
          // Places matter only to MAX. There a place beyond the top's plane is skipped, and when
          // two values share a place the later one overwrites the earlier.
          if (method != Message::MAX)
            Spread(in.data[at], y, x, out, plane);
          else if (!places)
            plane[WindowStart(y, x, out)] = in.data[at];
          else if (places[at] < out.plane_size())
            plane[places[at]] = in.data[at];
        }
  }

  // The nearest place inside the plane.
  int64_t WindowStart(int64_t y, int64_t x, const Operand& out) const {
    // With stride 2 and pad 1, row 0 would start at -1 and is moved to 0, while row 2 starts at 3.
    // The clamp needs an upper bound of at least 0, which Shape ensures by requiring sides of at
    // least 1.
    const int64_t row = std::clamp<int64_t>(y * stride.h - pad.h, 0, out.height() - 1);
    return row * out.width() + std::clamp<int64_t>(x * stride.w - pad.w, 0, out.width() - 1);
  }

  // Adds one value to the whole of its window, so places under overlapping windows collect a sum.
  void Spread(float value, int64_t y, int64_t x, const Operand& out, float* plane) const {
    const kernels::PoolRange rows(window.h, stride.h, pad.h, y, out.height());
    const kernels::PoolRange columns(window.w, stride.w, pad.w, x, out.width());
    // A window with nothing inside the plane adds nothing, and the division is not reached.
    if (rows.Length() <= 0 || columns.Length() <= 0) return;
    // The divisor is the product of the padded lengths, not of the part that gets written. If both
    // are 2, a value of 8 adds 2 to each place; the third method would add 8.
    if (method == Message::AVE) value /= static_cast<float>(rows.padded * columns.padded);
    for (int64_t row = rows.begin; row < rows.end; ++row)
      for (int64_t column = columns.begin; column < columns.end; ++column) plane[row * out.width() + column] += value;
  }
};
LAYER_CLASSES(UnpoolingBase, UnpoolingParameterBase, UnpoolingX86_ARM, UnpoolingParameterX86_ARM,
              UnpoolingExecutorX86_ARM);

}  // namespace

// The types above sit in an unnamed namespace, so other files cannot name them; this table hands
// them out by layer name.
LayerRows PoolingLayers() {
  return {
      Row<Pooling>("Pooling"),
      Row<PoolingSpecific>("PoolingSpecific"),
      Row<Unpooling>("Unpooling"),
  };
}

}  // namespace qmt::vrkwrapper
