// Aligned memory. Blocks of each pair go back through the function of the same pair.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>

namespace base {

// Null when there is no memory. AlignedFree16 ignores null.
void* AlignedMalloc16(size_t size);
void AlignedFree16(void* block);

// Size 0 stores null and succeeds.
bool AlignedMalloc64(void** out, size_t size);
bool FreeChecked(void* block);

// Size first, then alignment; released with free().
void* AlignedMalloc(size_t size, size_t alignment);

struct FreeDeleter {
  void operator()(void* block) const { std::free(block); }
};
template <class T>
using FreePtr = std::unique_ptr<T[], FreeDeleter>;

// The record and the stub that complete the math library's memory module.
struct IndexRecord {
  int32_t value;
  int32_t is_set;
};
int SetIndexRecord(int value, IndexRecord* record);
int ReturnSuccess();

}  // namespace base
