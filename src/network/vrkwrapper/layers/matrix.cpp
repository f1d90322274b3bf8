// Products: of a bottom with weights, and of two bottoms.
#include "network/oplib/matrix.h"

#include "network/vrkwrapper/layers/filter.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;

// Each image is one row, whatever its shape. `axis` only says along which axis of the top the outputs lie.
struct InnerProduct : PackedFilterType {
  // The default 1 lays the outputs along the channels. Axis 0 is the batch, which is why Read
  // refuses it.
  int32_t axis = 1;

  Traits traits() const override { return {.stem = "fc"}; }

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(inner_product_param));
    ReadFilter(read);
    read(axis, FIELD(axis));
    if (axis < 1 || axis > 3) {
      LogError(layer.unit(), "Invalid axis number: %d", axis);
      layer.Refuse();
    }
  }

  // Dims run from the innermost, so the values for one output lie side by side. An image of 128
  // values and 10 outputs need 128 * 10 = 1280 weights and 10 biases. The bias is declared even
  // without `bias_term`, because Run reads weight 1 in either case.
  std::vector<Weight> Weights(const Operands& io) const override {
    return {{.dims = Dims(io.in(0).image_size(), num_output)}, {.dims = Dims(num_output, 1), .stored = bias_term}};
  }

  // With 2 images and 10 outputs, axis 1 gives the dims {1, 1, 10, 2} and axis 3 gives {10, 1, 1,
  // 2}. Axis 0 would overwrite the batch in dims[3], so this relies on the range that Read
  // enforces.
  void Shape(Operands& io) const override {
    uint64_t dims[4] = {1, 1, 1, io.in(0).dims[3]};
    dims[DimOfAxis(axis)] = num_output;
    io.out(0).reshapeDims(dims);
  }

  // The library names the size first. If it fails or names zero bytes, the method returns false
  // before anything is allocated, and that is no error. Once there is a buffer, a failure to pack
  // goes through Check instead.
  bool Pack(const Operands& io, Packing&) override {
    const Operand& weights = io.weight(0);
    uint64_t bytes = 0;
    if (fc_get_packed_weight_size(io.context(), &weights, &bytes) != kSuccess || bytes == 0) return false;
    packed.Allocate(bytes);
    io.Check(fc_prepack_weights(io.context(), &weights, weights.data, static_cast<float*>(packed.GetData())));
    return true;
  }

  // The bottom and the top seen as rows. Prepare stores them in the state of the work, so that Run
  // uses the very descriptions for which the workspace was measured. They hold no data, which Run
  // takes from the operands.
  struct Matrices {
    TensorDesc in, out;
  };

  void Prepare(Work& work) const override {
    const TensorDesc in = AsRows(work.in(0)), out = AsRows(work.out(0));
    work.state<Matrices>() = {.in = in, .out = out};
    work.Check(fc_check_forward(&in, &work.weight(0), &out));
    work.Check(fc_get_workspace_size(work.context(), &in, &work.weight(0), &out, &work.workspace_bytes));
  }

  // The operator receives the weights twice, plain and packed, so the plain values must outlive
  // the packing.
  void Run(Work& work) const override {
    const auto& [in, out] = work.state<Matrices>();
    const Operand& weights = work.weight(0);
    work.Check(fc_forward(work.context(), &kOne, &in, work.in(0).data, &weights, weights.data,
                          static_cast<const float*>(packed.GetData()), work.weight(1).data, &kZero, &out,
                          work.out(0).data, work.workspace()));
  }
};
LAYER_CLASSES(FCBase, FCParameterBase, FCX86_ARM, FCParameterX86_ARM, FCExecutorX86_ARM);

// Each image is a matrix of C rows and H columns. The mode says which of the two is transposed.
struct MatMul : Type {
  using Message = caffe::MatMulParameter;
  // For a text that gives the mode by name. Read tries the number first and comes here when that
  // finds nothing.
  static constexpr Named kModes[] = {
      {"NN", Message::NN}, {"NT", Message::NT}, {"TN", Message::TN}, {"TT", Message::TT}};
  int32_t mode = Message::NN;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(matmul_param));
    if (!read(mode, FIELD(mode))) read(mode, FIELD(mode), kModes);  // a text has the number or the name
  }

  // The check needs the shape that Infer has just given the top, so the order matters. In mode NN,
  // a bottom of 3 rows and 5 columns times one of 5 rows and 7 columns gives 3 rows and 7 columns.
  // In NT the second would have 7 rows and 5 columns.
  void Shape(Operands& io) const override {
    io.Infer(matmul_infer_shape, mode, &io.in(0), &io.in(1));
    io.Check(matmul_check(mode, &io.in(0), &io.in(1), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    work.Check(
        matmul_get_workspace_size(work.context(), mode, &work.in(0), &work.in(1), &work.out(0), &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const Operand &a = work.in(0), &b = work.in(1), &out = work.out(0);
    work.Check(matmul_forward(work.context(), mode, &a, a.data, &b, b.data, work.workspace<float>(), &out, out.data));
  }
};
LAYER_CLASSES(MatMulBase, MatMulParameterBase, MatMulX86_ARM, MatMulParameterX86_ARM, MatMulExecutorX86_ARM);

// MatMul with nothing transposed, for batches of the same size.
struct BGemm : Type {
  // The operator gets the number of bottoms along with their descriptions, and judges both.
  void Shape(Operands& io) const override {
    io.Infer(bgemm_infer_shape, io.in_count(), io.ins().descs.data());
    io.Check(bgemm_check(io.in_count(), io.ins().descs.data(), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    work.Check(bgemm_get_workspace_size(work.context(), work.in_count(), work.ins().descs.data(), &work.out(0),
                                        &work.workspace_bytes));
  }

  // Descriptions and data are parallel arrays: entry i of both belongs to bottom i, and the count
  // holds for both.
  void Run(Work& work) const override {
    const Operand& out = work.out(0);
    work.Check(bgemm_forward(work.context(), work.in_count(), work.ins().descs.data(), work.ins().data.data(),
                             work.workspace<float>(), &out, out.data));
  }
};
LAYER_CLASSES(BGemmBase, BGemmParameterBase, BGemmX86_ARM, BGemmParameterX86_ARM, BGemmExecutorX86_ARM);

// Every pixel has a filter of its own, which the second bottom brings.
struct Localconvolution : Type {
  // Set in Read. The later steps are const and pass it on unchanged, so shape, workspace and run
  // agree on the same settings.
  LocalConvolutionDesc desc;

  void Read(const Settings& layer) override {
    uint64_t kernel_size = 0, stride_1 = 1, stride_2 = 1, pad = 0;
    // A description that is silent about the bias means none in a text, but one in any other form.
    bool bias = !layer.is_text();
    const auto read = layer.Block(FIELD(convolution_param));
    read(kernel_size, FIELD(kernel_size));
    read(pad, FIELD(pad));
    // Both strides are read from the field `stride`, under a key for each. One that is not given
    // stays 1.
    read(stride_1, FIELD_WITH_KEY(stride, "stride_1"));
    read(stride_2, FIELD_WITH_KEY(stride, "stride_2"));
    read(bias, FIELD_WITH_KEY(bias_term, "bias"));
    layer.Check(localconvolution_set_param(&desc, bias, kernel_size, stride_1, stride_2, pad));
  }

  // The filters take part in the inference but not in the check. Prepare hands them to the library
  // again when it asks for the workspace.
  void Shape(Operands& io) const override {
    io.Infer(localconvolution_infer_shape, &desc, &io.in(0), &io.in(1));
    io.Check(localconvolution_check(&desc, &io.in(0), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    work.Check(localconvolution_get_workspace_size(work.context(), &desc, &work.in(0), &work.in(1), &work.out(0),
                                                   &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &filters = work.in(1), &out = work.out(0);
    work.Check(localconvolution_forward(work.context(), &desc, &in, in.data, &filters, filters.data,
                                        work.workspace<float>(), &out, out.data));
  }
};
LAYER_CLASSES(LocalConvolutionBase, LocalConvolutionParameterBase, LocalConvolutionX86_ARM,
              LocalConvolutionParameterX86_ARM, LocalConvolutionExecutorX86_ARM);

}  // namespace

// A row ties a type name to the struct that implements it. The names are data: "Localconvolution"
// has a small c, unlike the classes declared for it.
LayerRows MatrixLayers() {
  return {
      Row<InnerProduct>("InnerProduct"),
      Row<MatMul>("MatMul"),
      Row<BGemm>("BGemm"),
      Row<Localconvolution>("Localconvolution"),
  };
}

}  // namespace qmt::vrkwrapper
