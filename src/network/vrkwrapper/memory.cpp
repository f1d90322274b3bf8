/*
 * Owns one heap block and its capacity. Copies and zeroing pass through a single bounds check, so
 * a block must be allocated before any bytes are moved.
 */
#include "network/vrkwrapper/memory.h"

#include "network/kernels/limits.h"
#include "network/oplib/status.h"
#include "network/vrkwrapper/errors.h"

namespace qmt::vrkwrapper {
namespace {

constexpr char kUnit[] = "vrkwrapper_m/src/vrkwrapper/x86_arm/cpumemory";

}  // namespace

void FailAllocation(uint64_t bytes) {
  LogError(kUnit, "Allocate memory failed %zu.", bytes);
  throw insufficient_memory(bytes);
}

void CPUMemory::Allocate(uint64_t bytes) {
  if (capacity_ > bytes) return;
  // The old block goes first, so the two never exist together, and a failure leaves capacity 0.
  Release();
  void* block = nullptr;
  if (bytes > kernels::kMaxBlockBytes || !base::AlignedMalloc64(&block, bytes)) FailAllocation(bytes);
  data_.reset(static_cast<uint8_t*>(block));
  // Must precede Zero, whose bounds check would otherwise still see the capacity of 0 that Release
  // left.
  capacity_ = bytes;
  Zero(bytes);
}

void CPUMemory::Release() {
  data_.reset();
  capacity_ = 0;
}

uint8_t* CPUMemory::FirstBytes(uint64_t bytes) const {
  if (bytes > capacity_) Fail(oplib::kInvalidArguments, kUnit);
  return data_.get();
}

void CPUMemory::CopyFrom(const void* source, uint64_t bytes) {
  std::copy_n(static_cast<const uint8_t*>(source), bytes, FirstBytes(bytes));
}

void CPUMemory::CopyTo(void* destination, uint64_t bytes) const {
  std::copy_n(FirstBytes(bytes), bytes, static_cast<uint8_t*>(destination));
}

void CPUMemory::Zero(uint64_t bytes) { std::fill_n(FirstBytes(bytes), bytes, 0); }

}  // namespace qmt::vrkwrapper
