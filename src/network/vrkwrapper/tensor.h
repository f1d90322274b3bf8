// The arrays of the layer engine: blobs, weights and what layers keep for themselves. Dims stand innermost first:
// width, height, channels, batch.
#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>

#include "network/oplib/tensor_desc.h"
#include "network/vrkwrapper/memory.h"

namespace qmt::vrkwrapper {

class Layer;
class Net;

using oplib::TensorDesc;

// Values of TensorDesc::layout, and the orders of a caller's buffer.
constexpr uint32_t kPlainOrder = 0;
constexpr uint32_t kBlockedOrder = oplib::kChannelsInFours;

// What a shape rule works on, in a model as in a net.
struct ShapedDesc : TensorDesc {
  ShapedDesc() : TensorDesc{} {}
  explicit ShapedDesc(const TensorDesc& from) : TensorDesc(from) {}

  TensorDesc* desc() { return this; }
  const TensorDesc* desc() const { return this; }

  // Element type, layout and quantisation stay. A shape beyond kernels/limits.h throws check_error; a negative extent
  // arrives here as a huge one.
  int reshape1D(uint64_t d0);
  int reshape2D(uint64_t d0, uint64_t d1);
  int reshape3D(uint64_t d0, uint64_t d1, uint64_t d2);
  int reshape4D(uint64_t w, uint64_t h, uint64_t c, uint64_t n);
  int reshapeDims(const uint64_t four[4]) { return reshape4D(four[0], four[1], four[2], four[3]); }

  // Everything but the quantisation.
  ShapedDesc& copyShapeFrom(const TensorDesc& other);
};

// A blob as the model knows it: without data.
struct BlobDesc : ShapedDesc {
  std::string name;
};

// The flag word of a tensor.
enum MemoryFlags : uint32_t {
  MT_DeviceMask = 0xFF,
  MT_External = 0x100,  // always with MT_RawPtr
  MT_Planned = 0x200,   // the memory is the net's, and may serve other blobs too
  MT_Owned = 0x400,     // the tensor deletes its memory
  MT_RawPtr = 0x1000,   // no memory: the data are a caller's
};

class Tensor : public ShapedDesc {
 public:
  Tensor() = default;
  explicit Tensor(const TensorDesc& from) : ShapedDesc(from) {}
  Tensor(const Tensor&) = delete;
  Tensor& operator=(const Tensor&) = delete;
  ~Tensor() { setMemory(nullptr, 0); }

  Memory* memory() const { return memory_; }
  uint32_t flags() const { return flags_; }
  void setMemory(Memory* memory, uint32_t flags);
  void ownMemory(std::unique_ptr<Memory> memory) { setMemory(memory.release(), MT_Owned); }
  void shareMemoryOf(const Tensor& other) { setMemory(other.memory_, other.flags_ & ~MT_Owned); }

  void* getDataPtr() const { return memory_ ? memory_->GetData() : raw_data_; }

  // Whoever writes through the data pointer says so. A view holds its values as long as the tensor that it shows.
  void markWritten() { written_ = memory_ ? memory_->CountWrite() : 0; }
  void markViewOf(const Tensor& other) { written_ = other.written_; }
  // False once another tensor was written into the same memory.
  bool holdsItsValues() const { return !memory_ || count == 0 || written_ == memory_->writes(); }

  // With the lanes that fill the last block of a blocked tensor.
  uint64_t storedSize() const;
  // Both pass a caller's data by.
  void requireMemorySize();
  void allocateMemory();

  // The copies throw check_error when the memory is smaller than the tensor. Under MT_RawPtr they only log.
  void setMemoryData(const void* source);
  void getMemoryData(void* destination) const;
  void zeroMemory();

  // From and to floats, for FLOAT32, FLOAT16 and UINT8; tensors of other types copy nothing. The order is that of the
  // caller's buffer; it matters only to 8-bit tensors, all others take the buffer to be in their own order.
  void setFloatMemoryData(const float* source);
  void getFloatMemoryData(float* destination) const;
  void setFloatMemoryData(const float* source, uint32_t order);
  void getFloatMemoryData(float* destination, uint32_t order) const;

 protected:
  void setRawData(void* data);

 private:
  Memory& Block() const;
  Memory& BlockToWrite();
  bool Skips(const char* operation) const;

  Memory* memory_ = nullptr;
  void* raw_data_ = nullptr;
  uint64_t written_ = 0;  // the last of the memory's writes that was for this tensor
  uint32_t flags_ = 0;
};

// A blob of a net.
class NamedTensor : public Tensor {
 public:
  NamedTensor() = default;
  NamedTensor(const TensorDesc& from, const std::string& blob_name) : Tensor(from), name(blob_name) {}

  // From now on the blob lies in the caller's memory, which has to hold it and to outlive the runs.
  void setRawPointer(void* data, int bytes);

  std::string name;
  Net* owner = nullptr;
  std::set<Layer*> users;  // as a bottom or as a top
};

}  // namespace qmt::vrkwrapper
