// Who owns what:
//
//   the model  its blobs, as shapes without data, and for each layer
//              a CpuParameter: the Type with its settings, the LayerWeights, BlobCopies of the declared shapes
//   each net   its blobs, as tensors, and for each layer
//              a CpuLayer: BlobCopies of this net's shapes, and what the type keeps between runs
//
// A type works on the copies, not on the blobs. Shaping copies the descriptors in, lets the type shape the copies of
// the tops, and hands those to the blobs, for the next layers to copy. From then until it is shaped again the layer
// goes by its copies, whatever becomes of the dims of the blobs; from these it fetches only the data, before every run.
#include "network/vrkwrapper/layers/frame.h"

#include <algorithm>

namespace qmt::vrkwrapper {
namespace {

std::string LowerCase(std::string text) {
  for (char& letter : text)
    if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
  return text;
}

// The source paths under which the steps of a layer report.
struct Units {
  std::string parameter, cpu_parameter;  // in the model: until it has its weights, and while it packs them
  std::string shape, cpu_layer;          // in a net: while it is shaped, and from then on
};

Units UnitsOf(const std::string& type_name, const Traits& traits) {
  const std::string root = "vrkwrapper_m/src/vrkwrapper/";
  const std::string stem = traits.stem ? traits.stem : LowerCase(type_name);
  const std::string cpu_file = traits.cpu_file ? traits.cpu_file : stem + "_x86_arm";
  return {.parameter = root + "parameters/" + stem + "_base_param",
          .cpu_parameter = root + "x86_arm/parameters/" + cpu_file + "_param",
          .shape = root + "layers/" + stem + "_base",
          .cpu_layer = root + "x86_arm/layers/" + cpu_file};
}

bool IsEmpty(const Operand& operand) { return operand.count == 0; }

// The dims of a list of detections can promise more than it holds.
void RequireWholeBottoms(const Operands& io) {
  for (const Operand& bottom : io.ins().items) io.Require(bottom.count == CountOf(bottom.dims));
}

void RequireOneElementType(const Operands& io) {
  for (const OperandList* list : {&io.ins(), &io.outs()})
    for (const Operand& operand : list->items)
      if (operand.elem_type != io.out(0).elem_type) io.Check(oplib::kNotSupported);
}

// Different blobs can have the same data: through a view, or through a caller's pointer.
void RequireSeparateData(const Work& work) {
  for (const Operand& top : work.outs().items)
    for (const Operand& bottom : work.ins().items) work.Require(top.data != bottom.data || IsEmpty(top));
}

}  // namespace

// The model's side of a layer. Its steps stand in the order in which they are called.
class CpuParameter final : public LayerParameter {
 public:
  explicit CpuParameter(std::unique_ptr<Type> type) : layer_type_(std::move(type)), traits_(layer_type_->traits()) {}

  void Init() override { units_ = UnitsOf(type(), traits_); }

  void ReadFromCaffe(const caffe::LayerParameter& layer) override {
    layer_type_->Read(Settings(units_.parameter.c_str(), *this, &layer, PrototxtNode()));
  }
  void ReadFromText(const PrototxtNode& layer) override {
    layer_type_->Read(Settings(units_.parameter.c_str(), *this, nullptr, layer));
  }

  void Setup() override {
    declared_.TakeShapesFrom(bottoms(), tops());
    Operands io = DeclaredOperands(units_.parameter);
    RequireWholeBottoms(io);
    weights_.Declare(layer_type_->Weights(io), *this);
    layer_type_->Shape(io);
    RequireOneElementType(io);
    io.Require(traits_.in_place || std::ranges::find_first_of(tops(), bottoms()) == tops().end());
    declared_.GiveShapesTo(tops());
    // A bias of zeros beside an empty filter would cost memory that the file does not pay for, and could never run.
    for (const Operand& weight : weights_.operands()) io.Require(weight.count <= weights_.StoredCount());
  }

  uint64_t GetWeightCount() const override { return weights_.StoredCount(); }

  void SetWeights(const void* values) override {
    weights_.Allocate();
    const Operands io = DeclaredOperands(units_.parameter);
    const bool are_bytes = !weights_.operands().empty() && io.weight(0).elem_type == oplib::kUint8;
    const bool quantised = are_bytes && layer_type_->Quantise(static_cast<const float*>(values), weights_, io);
    if (!quantised) weights_.Fill(values);
  }

  void Prepare() override {
    weights_.Allocate();  // for a layer that was given no values
    const bool packed = layer_type_->Pack(DeclaredOperands(units_.cpu_parameter), packing);
    if (packed && packing.release_raw_weights) weights_.Release(0);
  }

  uint64_t GetPackedWeightSize() const override { return layer_type_->PackedBytes(); }
  std::string GetAlgorithmName() const override { return layer_type_->AlgorithmName(); }
  std::vector<uint64_t> GetEntryList() const override { return entries_; }
  void SetEntryList(const std::vector<uint64_t>& entries) override {
    if (traits_.keeps_entry_list) entries_ = entries;
  }

  // What the nets read.
  const Type& layer_type() const { return *layer_type_; }
  const Traits& traits() const { return traits_; }
  const Units& units() const { return units_; }
  const LayerWeights& weights() const { return weights_; }

 private:
  Operands DeclaredOperands(const std::string& unit) {
    return Operands(unit.c_str(), Stage::kModel, *this, declared_, weights_.operands());
  }

  const std::unique_ptr<Type> layer_type_;
  const Traits traits_;
  Units units_;
  BlobCopies declared_;
  LayerWeights weights_;
  std::vector<uint64_t> entries_;
};

// A net's side of a layer. Its steps stand in the order in which they are called.
class CpuLayer final : public Layer {
 public:
  void BindMemory() override {
    if (!model().traits().view) return;
    for (Tensor* top : outs())
      if (!top->memory()) top->shareMemoryOf(*in(0));
  }

  void Reshape() override {
    copies_.TakeShapesFrom(ins(), outs());
    Operands io = OwnOperands(model().units().shape);
    RequireWholeBottoms(io);
    const std::vector<Weight> wanted = model().layer_type().Weights(io);
    model().layer_type().Shape(io);
    RequireOneElementType(io);
    copies_.GiveShapesTo(outs());
    io.Require(model().weights().HaveTheCountsOf(wanted));  // last, because the type can tell better what is wrong
  }

  void ComputeWorkspaceSize() override {
    Work work = OwnWork();
    // Memories are made for the sizes that the blobs have after the last layer was shaped.
    work.Require(copies_.HaveTheSizesOf(ins(), outs()));
    work.workspace_bytes = 0;
    work.private_bytes = 0;
    idle_ = std::ranges::all_of(work.outs().items, IsEmpty);
    if (idle_) return;
    work.Require(model().traits().empty_bottoms || std::ranges::none_of(work.ins().items, IsEmpty));
    FetchData(work);
    model().layer_type().Prepare(work);
  }

  Executor* CreateExecutor(Executor* previous) override;

  void Run() {
    if (idle_) return;
    Work work = OwnWork();
    FetchData(work);
    MarkTops();  // also when the run fails
    model().layer_type().Run(work);
    kept_.first_run = false;
  }

 private:
  const CpuParameter& model() const { return static_cast<const CpuParameter&>(param()); }

  Operands OwnOperands(const std::string& unit) {
    return Operands(unit.c_str(), Stage::kNet, param(), copies_, model().weights().operands());
  }
  Work OwnWork() { return Work(OwnOperands(model().units().cpu_layer), *this, kept_, workspace_size_, private_size_); }

  void FetchData(const Work& work) {
    copies_.TakeDataFrom(ins(), outs());
    if (!model().traits().in_place) RequireSeparateData(work);
  }

  void MarkTops() {
    const bool views = model().traits().view;
    for (Tensor* top : outs()) {
      if (views && top->memory() == in(0)->memory())
        top->markViewOf(*in(0));
      else
        top->markWritten();
    }
  }

  BlobCopies copies_;
  KeptForRuns kept_;
  bool idle_ = true;  // all tops are empty
};

class CpuExecutor final : public Executor {
 public:
  explicit CpuExecutor(CpuLayer& layer) : layer_(layer) {}
  void Run() override { layer_.Run(); }

 private:
  CpuLayer& layer_;
};

Executor* CpuLayer::CreateExecutor(Executor* previous) {
  if (private_size_ > kept_.private_memory.GetCapacity()) kept_.private_memory.Allocate(private_size_);
  kept_.first_run = true;
  return previous ? previous : new CpuExecutor(*this);
}

std::unique_ptr<Layer> CreateCpuLayer() { return std::make_unique<CpuLayer>(); }

std::unique_ptr<LayerParameter> CreateCpuParameter(std::unique_ptr<Type> type) {
  return std::make_unique<CpuParameter>(std::move(type));
}

}  // namespace qmt::vrkwrapper
