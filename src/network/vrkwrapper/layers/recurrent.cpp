// Layers over sequences. N counts the steps, and C the streams that run side by side.
#include "network/oplib/recurrent.h"

#include "network/oplib/ctc.h"
#include "network/vrkwrapper/layers/frame.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;

// A second bottom holds markers, a third a static input.
template <class Cell>
struct Recurrent : Type {
  using Operator = Recurrence<Cell>;
  // The positions of the weights in the list that Weights returns. Shape and Run fetch them by
  // these numbers, so the order here and there must stay the same.
  enum { kRecurrentWeights, kBias, kInputWeights, kStaticWeights };
  uint32_t num_output = 0;

  void Read(const Settings& layer) override { layer.Block(FIELD(recurrent_param))(num_output, FIELD(num_output)); }

  std::vector<Weight> Weights(const Operands& io) const override {
    // The features of a step lie along the height of the bottom. If a cell had 4 gates, 100
    // outputs and 40 features would give recurrent weights of 100 by 400, a bias of 400 and input
    // weights of 40 by 400.
    const uint64_t gates = Cell::kGates * num_output, features = io.in(0).height();
    std::vector<Weight> weights = {{.dims = {num_output, gates}}, {.dims = {gates}}, {.dims = {features, gates}}};
    // The static input is weighted like the sequence, so it needs as many features for each
    // stream. Passing push_back an element of its own vector is allowed, even if the vector has to
    // grow.
    if (io.in_count() > 2) weights.push_back(weights[kInputWeights]);
    return weights;
  }

  // The check wants matrices, and a blob has four dimensions: any with the right number of values will do.
  static TensorDesc AsMatrix(const Operand& bottom, uint64_t columns, uint64_t rows) {
    TensorDesc view = bottom;
    // Markers of 1 x 1 x 8 x 20 for 8 streams and 20 steps hold 160 values and become 8 columns by
    // 20 rows. If the count differs, the view keeps the bottom's own dims and the operator's check
    // gets to see them.
    if (bottom.count == columns * rows) tensor_desc_init_2d(&view, bottom.elem_type, columns, rows);
    return view;
  }

  void Shape(Operands& io) const override {
    const Operand& input = io.in(0);
    const bool has_markers = io.in_count() > 1, has_static = io.in_count() > 2;
    // Markers have one value for each stream and step, while the static input has one set of
    // features for each stream and no steps.
    const TensorDesc markers = has_markers ? AsMatrix(io.in(1), input.channels(), input.batch()) : TensorDesc{};
    const TensorDesc static_input = has_static ? AsMatrix(io.in(2), input.height(), input.channels()) : TensorDesc{};
    io.Infer(Operator::InferShape, num_output, &input);
    // Operands that are not there go in as null, not as the empty descriptors above. The static
    // weights are asked for only with a third bottom, since without it the list ends before them
    // and the index would throw. Top 0 must have its shape by now.
    io.Check(Operator::Check(num_output, &input, has_markers ? &markers : nullptr, has_static ? &static_input : nullptr,
                             &io.out(0), &io.weight(kRecurrentWeights), &io.weight(kBias), &io.weight(kInputWeights),
                             has_static ? &io.weight(kStaticWeights) : nullptr));
  }

  void Prepare(Work& work) const override {
    // The size is asked for with null in place of markers and static input, even when the layer
    // has them.
    work.Check(
        Operator::WorkspaceSize(work.context(), &work.in(0), nullptr, nullptr, &work.out(0), &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    // Stands in for a missing bottom or weight: Forward then gets a valid descriptor with null
    // data, where Check got a null descriptor. It has to live until the call returns, as the
    // references below are bound to it.
    const Operand absent;
    const Operand& input = work.in(0);
    const Operand& markers = work.in_count() > 1 ? work.in(1) : absent;
    const Operand& static_input = work.in_count() > 2 ? work.in(2) : absent;
    const Operand& static_weights = work.in_count() > 2 ? work.weight(kStaticWeights) : absent;
    const Operand &recurrent_weights = work.weight(kRecurrentWeights), &bias = work.weight(kBias);
    const Operand& input_weights = work.weight(kInputWeights);
    work.Check(Operator::Forward(work.context(), &input, input.data, &markers, markers.data, &static_input,
                                 static_input.data, &recurrent_weights, recurrent_weights.data, &bias, bias.data,
                                 &input_weights, input_weights.data, &static_weights, static_weights.data, &work.out(0),
                                 work.out(0).data, work.workspace()));
  }
};

using Sllstm = Recurrent<LstmCell>;
LAYER_CLASSES(SllstmBase, SllstmParameterBase, SllstmX86_ARM, SllstmParameterX86_ARM, SllstmExecutorX86_ARM);

using Slgrnn = Recurrent<GatedCell>;
LAYER_CLASSES(SlgrnnBase, SlgrnnParameterBase, SlgrnnX86_ARM, SlgrnnParameterX86_ARM, SlgrnnExecutorX86_ARM);

// It loads and is shaped, but refuses to run: descriptions do not say in which order its gates stand. A second bottom
// is the first state, a second top the last.
struct GRU : Type {
  int32_t hidden_size = 0;
  bool bidirectional = false;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(gru_param));
    read(hidden_size, FIELD(hidden_size));
    read(bidirectional, FIELD(bidirectional));
  }

  // For each direction: the weights of the input and of the state, then their biases.
  std::vector<Weight> Weights(const Operands& io) const override {
    // Three gates share each matrix, and here a step's features are the whole plane, not just its
    // height. With 16 units and a plane of 40 values the weights are 40 by 48, 16 by 48, 48 and
    // 48.
    const uint64_t units = hidden_size, gates = Bytes(3, units), features = io.in(0).plane_size();
    std::vector<Weight> weights;
    // One direction gives weights 0 to 3 and a second one adds 4 to 7 in the same order, which the
    // numbering in Shape relies on.
    for (int direction = 0; direction < (bidirectional ? 2 : 1); ++direction)
      weights.insert(weights.end(),
                     {{.dims = {features, gates}}, {.dims = {units, gates}}, {.dims = {gates}}, {.dims = {gates}}});
    return weights;
  }

  void Shape(Operands& io) const override {
    const Operand* first_state = io.in_count() > 1 ? &io.in(1) : nullptr;
    Operand* last_state = io.out_count() > 1 ? &io.out(1) : nullptr;
    uint64_t dims[4], state[3];
    // Called directly, not through Infer, because it also finds the shape of the last state. That
    // shape is dropped when there is no second top.
    io.Check(gru_infer_shape(hidden_size, bidirectional, &io.in(0), first_state, nullptr, dims, nullptr, state));
    io.out(0).reshapeDims(dims);
    if (last_state) last_state->reshape3D(state[0], state[1], state[2]);
    // The reshapes of a net stop here with their tops shaped; operands and weights are checked
    // against each other only while the model is built.
    if (!io.building()) return;
    // With one direction the list ends at weight 3, so the others go in as null instead of being
    // fetched, which would throw.
    const auto weight = [&](size_t i) { return i < 4 || bidirectional ? &io.weight(i) : nullptr; };
    io.Check(gru_check(hidden_size, bidirectional, &io.in(0), first_state, &io.out(0), last_state, weight(0), weight(1),
                       weight(2), weight(3), weight(4), weight(5), weight(6), weight(7)));
  }

  void Run(Work& work) const override { work.Check(kNotImplemented); }
};
LAYER_CLASSES(GRUBase, GRUParameterBase, GRUX86_ARM, GRUParameterX86_ARM, GRUExecutorX86_ARM);

// The tops are labels, their frames and their scores. Of two bottoms the first is the indicator; otherwise every
// stream is one sequence. H counts the classes.
struct CTC : Type {
  int32_t mode = kCtcBestPath;
  float threshold = 0.7;

  void Read(const Settings& layer) override {
    static constexpr Named kModes[] = {{"best_path", kCtcBestPath}, {"best_path_thres", kCtcBestPathThreshold}};
    const auto read = layer.Block(FIELD(ctc_param));
    read(mode, FIELD(type), kModes, kCtcPrefixSearch);
    read(threshold, FIELD(threshold));
  }

  // Also decides where the scores are: in bottom 1 after an indicator, otherwise in bottom 0.
  static bool HasIndicator(const Operands& io) { return io.in_count() == 2; }

  struct Views {
    // Without an indicator both references mean bottom 0, and the indicator view then describes
    // the matrix that WholeStreams writes. Scores of 50 steps, 2 streams and 30 classes give an
    // indicator of 2 by 50 and probabilities of 30 by 2 by 50.
    explicit Views(const Operands& io) {
      const Operand &first = io.in(0), &scores = io.in(HasIndicator(io) ? 1 : 0);
      tensor_desc_init_2d(&indicator, first.elem_type, first.channels(), first.batch());
      tensor_desc_init_3d(&probabilities, first.elem_type, scores.height(), scores.channels(), scores.batch());
    }
    TensorDesc indicator, probabilities;
  };

  void Shape(Operands& io) const override {
    const Views views(io);
    // All three tops get a place for each step of each stream. That is enough, as a CTC decoding
    // has no more labels than steps.
    for (size_t i = 0; i < 3; ++i) io.out(i).reshape2D(io.in(0).channels(), io.in(0).batch());
    io.Check(ctc_check(&views.indicator, &views.probabilities, &io.out(0)));
  }

  void Prepare(Work& work) const override {
    const Views views(work);
    work.Check(ctc_get_workspace_size(work.context(), &views.indicator, &views.probabilities, &work.out(0)));
    // Room for the indicator that WholeStreams makes up; 2 streams and 50 steps of 32-bit floats
    // take 400 bytes. A layer with an indicator of its own leaves the size alone.
    if (!HasIndicator(work)) work.workspace_bytes = views.indicator.byte_size;
  }

  // Makes an indicator that holds one sequence in each stream. It is written again at each run
  // because the layers of a net share the workspace, and another may have overwritten it.
  static const float* WholeStreams(const Work& work) {
    const int64_t streams = work.in(0).channels(), steps = work.in(0).batch();
    // The first step's row gets the negated number of steps, and fill_n returns the place just
    // after it, where the ones begin. For 2 streams and 4 steps the values are -4, -4 and then six
    // ones.
    float* const later_steps = std::fill_n(work.workspace<float>(), streams, -static_cast<float>(steps));
    std::fill_n(later_steps, (steps - 1) * streams, 1.f);
    return work.workspace<float>();
  }

  void Run(Work& work) const override {
    const Views views(work);
    // Places that the decoding does not fill then read 0, not the results of an earlier run.
    for (const Operand& top : work.outs().items) top.Clear();
    work.Check(ctc_forward(work.context(), mode, &views.indicator,
                           HasIndicator(work) ? work.in(0).data : WholeStreams(work), &views.probabilities,
                           work.in(HasIndicator(work) ? 1 : 0).data, &work.out(0), work.out(0).data, work.out(1).data,
                           work.out(2).data, threshold));
  }
};
LAYER_CLASSES(CTCBase, CTCParameterBase, CTCX86_ARM, CTCParameterX86_ARM, CTCExecutorX86_ARM);

}  // namespace

// SLLSTM and SLGRNN are one template with different cells, so a change to Recurrent reaches both.
LayerRows RecurrentLayers() {
  return {
      Row<Sllstm>("SLLSTM"),
      Row<Slgrnn>("SLGRNN"),
      Row<GRU>("GRU"),
      Row<CTC>("CTC"),
  };
}

}  // namespace qmt::vrkwrapper
