#include "network/vrkwrapper/tensor.h"

#include <algorithm>
#include <vector>

#include "base/half.h"
#include "base/numeric.h"
#include "network/kernels/limits.h"
#include "network/oplib/quantise.h"
#include "network/vrkwrapper/byte_layouts.h"
#include "network/vrkwrapper/errors.h"
#include "network/vrkwrapper/net.h"

namespace qmt::vrkwrapper {
namespace {

constexpr char kUnit[] = "vrkwrapper_m/src/vrkwrapper/tensor";

// An extent of 0 counts as 1 here: the strides of an empty tensor must not overflow either.
int Reshape(std::initializer_list<uint64_t> extents, TensorDesc* desc) {
  uint64_t count = 1;
  for (uint64_t extent : extents) {
    count = oplib::Bytes(count, std::max<uint64_t>(extent, 1));
    if (extent > kernels::kMaxExtent || count > kernels::kMaxElements) Fail(oplib::kInvalidArguments, kUnit);
  }
  return oplib::tensor_desc_set_nd(desc->elem_type, extents.size(), extents.begin(), desc);
}

bool IsOrder(uint32_t order) { return order == kPlainOrder || order == kBlockedOrder; }

uint64_t CountInOrder(const TensorDesc& desc, uint32_t order) {
  if (order != kBlockedOrder || desc.count == 0) return desc.count;
  return desc.batch() * base::RoundUp<int64_t>(desc.channels(), 4) * desc.plane_size();
}

// The 8-bit codes of a tensor, from one order into the other.
std::vector<uint8_t> Reordered(std::vector<uint8_t> codes, const TensorDesc& desc, uint32_t from, uint32_t to) {
  if (from == to || codes.empty()) return codes;
  std::vector<uint8_t> moved(CountInOrder(desc, to));
  const int n = desc.batch(), c = desc.channels(), h = desc.height(), w = desc.width();
  if (to == kBlockedOrder)
    NchwToNc4hw4U8(codes.data(), n, c, h, w, desc.quant.zero_point, moved.data());
  else
    Nc4hw4ToNchwU8(codes.data(), n, c, h, w, moved.data());
  return moved;
}

template <class Quantiser>
void SetFloats(const float* source, uint32_t order, Quantiser quantise, const TensorDesc& desc, Memory& block) {
  if (desc.elem_type == oplib::kFloat32) {
    block.CopyFrom(source, desc.byte_size);
  } else if (desc.elem_type == oplib::kFloat16) {
    std::vector<uint16_t> halves(desc.count);
    convert_fp32_to_fp16(source, halves.data(), desc.count);
    block.CopyFrom(halves.data(), desc.count * sizeof(uint16_t));
  } else if (desc.elem_type == oplib::kUint8 && IsOrder(order) && IsOrder(desc.layout)) {
    std::vector<uint8_t> codes(CountInOrder(desc, order));
    quantise(source, codes.size(), &desc.quant, codes.data());
    codes = Reordered(std::move(codes), desc, order, desc.layout);
    block.CopyFrom(codes.data(), codes.size());
  }
}

template <class Dequantiser>
void GetFloats(const TensorDesc& desc, const Memory& block, Dequantiser dequantise, uint32_t order,
               float* destination) {
  if (desc.elem_type == oplib::kFloat32) {
    block.CopyTo(destination, desc.byte_size);
  } else if (desc.elem_type == oplib::kFloat16) {
    std::vector<uint16_t> halves(desc.count);
    block.CopyTo(halves.data(), desc.count * sizeof(uint16_t));
    convert_fp16_to_fp32(halves.data(), destination, desc.count);
  } else if (desc.elem_type == oplib::kUint8) {
    if (!IsOrder(desc.layout)) return LogError(kUnit, "Unexpected data order format of tensor.");
    if (!IsOrder(order)) return LogError(kUnit, "Unexpected data format of destination.");
    std::vector<uint8_t> codes(CountInOrder(desc, desc.layout));
    block.CopyTo(codes.data(), codes.size());
    codes = Reordered(std::move(codes), desc, desc.layout, kPlainOrder);
    codes = Reordered(std::move(codes), desc, kPlainOrder, order);
    dequantise(codes.data(), codes.size(), &desc.quant, destination);
  }
}

// To the copies that name no order, every layout but the blocked one is plain.
TensorDesc WithKnownLayout(TensorDesc desc) {
  if (desc.layout != kBlockedOrder) desc.layout = kPlainOrder;
  return desc;
}

}  // namespace

int ShapedDesc::reshape1D(uint64_t d0) { return Reshape({d0}, this); }
int ShapedDesc::reshape2D(uint64_t d0, uint64_t d1) { return Reshape({d0, d1}, this); }
int ShapedDesc::reshape3D(uint64_t d0, uint64_t d1, uint64_t d2) { return Reshape({d0, d1, d2}, this); }
int ShapedDesc::reshape4D(uint64_t w, uint64_t h, uint64_t c, uint64_t n) { return Reshape({w, h, c, n}, this); }

ShapedDesc& ShapedDesc::copyShapeFrom(const TensorDesc& other) {
  const oplib::QuantParam own = quant;
  *desc() = other;
  quant = own;
  return *this;
}

void Tensor::setMemory(Memory* memory, uint32_t flags) {
  if (memory != memory_ && (flags_ & MT_Owned)) delete memory_;
  memory_ = memory;
  raw_data_ = nullptr;
  flags_ = flags;
}

void Tensor::setRawData(void* data) {
  setMemory(nullptr, (flags_ & MT_DeviceMask) | MT_RawPtr | MT_External);
  raw_data_ = data;
}

uint64_t Tensor::storedSize() const {
  if (layout != kBlockedOrder) return byte_size;
  return count == 0 ? 0 : CountInOrder(*this, layout) * (byte_size / count);
}

void Tensor::requireMemorySize() {
  if (!(flags_ & MT_RawPtr)) Block().Request(storedSize());
}

void Tensor::allocateMemory() {
  if (!(flags_ & MT_RawPtr)) Block().Allocate(storedSize());
}

Memory& Tensor::Block() const {
  if (!memory_) Fail(oplib::kInvalidArguments, kUnit);
  return *memory_;
}

Memory& Tensor::BlockToWrite() {
  Memory& block = Block();
  markWritten();
  return block;
}

// Whether a copy has nothing to do: it is not allowed, or the tensor is empty.
bool Tensor::Skips(const char* operation) const {
  if (!(flags_ & MT_RawPtr)) return byte_size == 0;
  LogInfo(kUnit, "%s is disabled when MT_RawPtr flag is set.", operation);
  return true;
}

void Tensor::setMemoryData(const void* source) {
  if (!Skips("Tensor::setMemoryData")) BlockToWrite().CopyFrom(source, storedSize());
}

void Tensor::getMemoryData(void* destination) const {
  if (!Skips("\"Tensor::getMemoryData\"")) Block().CopyTo(destination, storedSize());
}

void Tensor::zeroMemory() {
  if (!Skips("Tensor::zeroMemory")) BlockToWrite().Zero(byte_size);
}

void Tensor::setFloatMemoryData(const float* source) {
  if (!Skips("Tensor::setFloatMemoryData"))
    SetFloats(source, kPlainOrder, oplib::quantize_fp32_to_u8, WithKnownLayout(*this), BlockToWrite());
}

void Tensor::getFloatMemoryData(float* destination) const {
  if (!Skips("Tensor::getFloatMemoryData"))
    GetFloats(WithKnownLayout(*this), Block(), oplib::dequantize_u8_to_fp32, kPlainOrder, destination);
}

void Tensor::setFloatMemoryData(const float* source, uint32_t order) {
  if (!Skips("\"Tensor::setFloatMemoryData\""))
    SetFloats(source, order, oplib::quantize_fp32_to_u8_ref, *this, BlockToWrite());
}

void Tensor::getFloatMemoryData(float* destination, uint32_t order) const {
  if (!Skips("Tensor::getFloatMemoryData"))
    GetFloats(*this, Block(), oplib::dequantize_u8_to_fp32_ref, order, destination);
}

void NamedTensor::setRawPointer(void* data, int) {
  setRawData(data);
  if (!owner) return;
  for (Layer* layer : users) owner->recreateExecutors(layer);
}

}  // namespace qmt::vrkwrapper
