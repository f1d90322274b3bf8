// The blocks behind tensors and workspaces.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "base/memory.h"

namespace qmt::vrkwrapper {

class Memory {
 public:
  virtual ~Memory() = default;

  // Null and 0 without a block.
  virtual void* GetData() const = 0;
  virtual uint64_t GetCapacity() const = 0;

  // Keeps a block of more than `bytes`; any other is replaced by one of zeros. Throws insufficient_memory, and then
  // there is no block.
  virtual void Allocate(uint64_t bytes) = 0;
  virtual void Release() = 0;

  // The tensors that share a memory each ask for their size, then it is allocated once, for the largest so far.
  void Request(uint64_t bytes) { requested_ = std::max(requested_, bytes); }
  void ForgetRequests() { requested_ = 0; }
  uint64_t requested() const { return requested_; }
  void AllocateRequested() { Allocate(requested_); }

  // The tensors that share a memory count what is written into it.
  uint64_t CountWrite() { return ++writes_; }
  uint64_t writes() const { return writes_; }

  // At the start of the block. More bytes than its capacity throw check_error.
  virtual void CopyFrom(const void* source, uint64_t bytes) = 0;
  virtual void CopyTo(void* destination, uint64_t bytes) const = 0;
  virtual void Zero(uint64_t bytes) = 0;

  // Room in which data are staged on their way to the block (mode 0) or from it (1).
  virtual void* AcquireHostBuffer(uint64_t bytes, int /*mode*/) { return ::operator new(bytes); }
  virtual void ReleaseHostBuffer(void* buffer) { ::operator delete(buffer); }

 private:
  uint64_t requested_ = 0, writes_ = 0;
};

// On the heap, aligned to 64 bytes.
class CPUMemory final : public Memory {
 public:
  void* GetData() const override { return data_.get(); }
  uint64_t GetCapacity() const override { return capacity_; }
  void Allocate(uint64_t bytes) override;
  void Release() override;
  void CopyFrom(const void* source, uint64_t bytes) override;
  void CopyTo(void* destination, uint64_t bytes) const override;
  void Zero(uint64_t bytes) override;

 private:
  uint8_t* FirstBytes(uint64_t bytes) const;

  base::FreePtr<uint8_t> data_;
  uint64_t capacity_ = 0;
};

// Logs that so many bytes cannot be had, and throws insufficient_memory.
[[noreturn]] void FailAllocation(uint64_t bytes);

}  // namespace qmt::vrkwrapper
