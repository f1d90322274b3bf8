#include "network/vrkwrapper/layers/frame.h"

#include <algorithm>

namespace qmt::vrkwrapper {
namespace {

std::string LowerCase(std::string text) {
  for (char& letter : text)
    if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
  return text;
}

uint64_t Product(std::span<const uint64_t> dims) {
  uint64_t product = 1;
  for (uint64_t extent : dims) product = oplib::Bytes(product, extent);
  return product;
}

void ShapeWeight(const std::vector<uint64_t>& dims, Tensor& weight) {
  if (dims.size() == 1) weight.reshape1D(dims[0]);
  if (dims.size() == 2) weight.reshape2D(dims[0], dims[1]);
  if (dims.size() == 3) weight.reshape3D(dims[0], dims[1], dims[2]);
  if (dims.size() == 4) weight.reshapeDims(dims.data());
}

template <class Blob>
void CopyDescriptors(const std::vector<Blob*>& blobs, OperandList& list) {
  list.items.resize(blobs.size());
  list.descs.resize(blobs.size());
  list.data.resize(blobs.size());
  for (size_t i = 0; i < blobs.size(); ++i) {
    list.items[i] = {*blobs[i]};
    list.descs[i] = &list.items[i];
  }
}

void CopyDataPointers(const std::vector<Tensor*>& blobs, OperandList& list) {
  for (size_t i = 0; i < blobs.size(); ++i)
    list.items[i].data = list.data[i] = static_cast<float*>(blobs[i]->getDataPtr());
}

// Memories are made for the sizes that the blobs have after the last layer was shaped.
bool HaveKeptTheirSizes(const std::vector<Tensor*>& blobs, const OperandList& copies) {
  return std::ranges::equal(blobs, copies.items, {}, &Tensor::byte_size, &Operand::byte_size);
}

bool IsEmpty(const Operand& operand) { return operand.count == 0; }

}  // namespace

void ShapeParameter::Init() {
  const std::string root = "vrkwrapper_m/src/vrkwrapper/";
  const std::string stem = traits_.stem ? traits_.stem : LowerCase(type());
  const std::string cpu_file = traits_.cpu_file ? traits_.cpu_file : stem + "_x86_arm";
  units_ = {.parameter = root + "parameters/" + stem + "_base_param",
            .shape = root + "layers/" + stem + "_base",
            .cpu_parameter = root + "x86_arm/parameters/" + cpu_file + "_param",
            .cpu_layer = root + "x86_arm/layers/" + cpu_file};
}

void ShapeParameter::Read(const caffe::LayerParameter* message, PrototxtNode text) {
  Settings settings(*this, message, text);
  settings.set_unit(units_.parameter.c_str());
  type_->Read(settings);
}

template <class Blob>
void ShapeParameter::TakeOperands(const std::vector<Blob*>& bottoms, const std::vector<Blob*>& tops,
                                  Operands& io) const {
  io.parameter_ = this;
  CopyDescriptors(bottoms, io.ins_);
  CopyDescriptors(tops, io.outs_);
  for (const Operand& in : io.ins_.items) io.Require(in.count == Product(in.dims));  // not so in a list of detections
}

template <class Blob>
void ShapeParameter::ShapeTops(const std::vector<Blob*>& bottoms, const std::vector<Blob*>& tops, Operands& io) const {
  io.weights_ = weight_operands_;
  type_->Shape(io);

  for (const OperandList* list : {&io.ins_, &io.outs_})
    for (const Operand& operand : list->items)
      if (operand.elem_type != io.out(0).elem_type) io.Check(oplib::kNotSupported);
  for (size_t i = 0; i < tops.size(); ++i) {
    io.Require(traits_.in_place || std::ranges::find(bottoms, tops[i]) == bottoms.end());
    *tops[i]->desc() = io.out(i);
  }
}

void ShapeParameter::Setup() {
  operands_.building_ = true;
  operands_.set_unit(units_.parameter.c_str());
  TakeOperands(bottoms(), tops(), operands_);

  weight_shapes_ = type_->Weights(operands_);
  weights_.clear();
  for (const Weight& shape : weight_shapes_) {
    initWeightTensor(&weights_.emplace_back());
    ShapeWeight(shape.dims, weights_.back());
  }
  DescribeWeights();
  ShapeTops(bottoms(), tops(), operands_);
  // A bias of zeros beside an empty filter would cost memory that the file does not pay for, and could never run.
  for (const Tensor& weight : weights_) operands_.Require(weight.count <= GetWeightCount());
}

uint64_t ShapeParameter::GetWeightCount() const {
  uint64_t count = 0;
  for (size_t i = 0; i < weights_.size(); ++i)
    if (weight_shapes_[i].stored) count += weights_[i].count;
  return count;
}

void ShapeParameter::SetWeights(const void* values) {
  const bool bytes = !weights_.empty() && weights_[0].elem_type == oplib::kUint8;
  AllocateWeights();
  if (!bytes || !type_->Quantise(static_cast<const float*>(values), weights_, operands_)) {
    const char* next = static_cast<const char*>(values);
    for (size_t i = 0; i < weights_.size(); ++i) {
      if (!weight_shapes_[i].stored) continue;
      weights_[i].setMemoryData(next);
      next += weights_[i].byte_size;
    }
  }
  DescribeWeights();
}

// Not in Setup: a description that only claims large weights fails before it has cost their memory.
void ShapeParameter::AllocateWeights() {
  for (Tensor& weight : weights_)
    if (!weight.getDataPtr()) weight.allocateMemory();
}

void ShapeParameter::DescribeWeights() {
  weight_operands_.resize(weights_.size());
  for (size_t i = 0; i < weights_.size(); ++i)
    weight_operands_[i] = {weights_[i], static_cast<float*>(weights_[i].getDataPtr())};
}

void ShapeParameter::SetEntryList(const std::vector<uint64_t>& entries) {
  if (traits_.keeps_entry_list) entries_ = entries;
}

void CpuParameter::Prepare() {
  AllocateWeights();
  DescribeWeights();
  operands_.set_unit(units_.cpu_parameter.c_str());
  if (type_->Pack(operands_, packing) && packing.release_raw_weights) {
    weights_[0].memory()->Release();
    DescribeWeights();
  }
}

void ShapeLayer::BindMemory() {
  if (!parameter().traits_.view) return;
  for (Tensor* top : outs())
    if (!top->memory()) top->shareMemoryOf(*in(0));
}

void ShapeLayer::Reshape() {
  const ShapeParameter& model = parameter();
  work_.set_unit(model.units_.shape.c_str());
  model.TakeOperands(ins(), outs(), work_);
  const std::vector<Weight> wanted = model.type_->Weights(work_);
  model.ShapeTops(ins(), outs(), work_);  // first, because the type can tell better what is wrong
  const auto count = [](const Weight& weight) { return Product(weight.dims); };
  work_.Require(std::ranges::equal(wanted, model.weight_shapes_, {}, count, count));
}

// Different blobs can have the same data: through a view, or through a caller's pointer.
void ShapeLayer::FetchData() {
  CopyDataPointers(ins(), work_.ins_);
  CopyDataPointers(outs(), work_.outs_);
  if (parameter().traits_.in_place) return;
  for (const Operand& top : work_.outs_.items)
    for (const Operand& bottom : work_.ins_.items) work_.Require(top.data != bottom.data || IsEmpty(top));
}

void CpuLayer::ComputeWorkspaceSize() {
  const ShapeParameter& model = parameter();
  work_.set_unit(model.units_.cpu_layer.c_str());
  work_.Require(HaveKeptTheirSizes(ins(), work_.ins()) && HaveKeptTheirSizes(outs(), work_.outs()));
  work_.workspace_bytes = work_.private_bytes = 0;
  idle_ = std::ranges::all_of(work_.outs().items, IsEmpty);
  if (!idle_) {
    work_.Require(model.traits_.empty_bottoms || std::ranges::none_of(work_.ins().items, IsEmpty));
    FetchData();
    model.type_->Prepare(work_);
  }
  workspace_size_ = work_.workspace_bytes;
  private_size_ = work_.private_bytes;
}

Executor* CpuLayer::CreateExecutor(Executor* previous) {
  if (private_size_ > work_.private_memory_.GetCapacity()) work_.private_memory_.Allocate(private_size_);
  work_.first_run_ = true;
  return previous ? previous : new CpuExecutor(*this);
}

void CpuLayer::Run() {
  if (idle_) return;
  FetchData();
  parameter().type_->Run(work_);
  work_.first_run_ = false;
}

std::unique_ptr<Layer> CreateCpuLayer() { return std::make_unique<CpuLayer>(); }

std::unique_ptr<LayerParameter> CreateCpuParameter(std::unique_ptr<Type> type) {
  return std::make_unique<CpuParameter>(std::move(type));
}

}  // namespace qmt::vrkwrapper
