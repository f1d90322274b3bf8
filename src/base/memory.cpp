#include "base/memory.h"

#include <malloc.h>

#include <cstring>

#include "base/numeric.h"

namespace base {

void* AlignedMalloc16(size_t size) {
  if (size > SIZE_MAX - 16) return nullptr;
  auto* raw = static_cast<uint8_t*>(std::malloc(size + 16));
  if (!raw) return nullptr;
  const size_t shift = 16 - reinterpret_cast<uintptr_t>(raw) % 16;  // 1 to 16: the byte before the block keeps it
  raw[shift - 1] = static_cast<uint8_t>(shift);
  return raw + shift;
}

void AlignedFree16(void* block) {
  if (!block) return;
  auto* bytes = static_cast<uint8_t*>(block);
  std::free(bytes - bytes[-1]);
}

bool AlignedMalloc64(void** out, size_t size) {
  *out = nullptr;
  if (size == 0) return true;
  if (size > SIZE_MAX - 63) return false;
  *out = AlignedMalloc(RoundUp<size_t>(size, 64), 64);
  return *out != nullptr;
}

bool FreeChecked(void* block) {
  std::free(block);
  return true;
}

void* AlignedMalloc(size_t size, size_t alignment) { return memalign(alignment, size); }

int SetIndexRecord(int value, IndexRecord* record) {
  if (value < 0 || !record) return 0;
  *record = {value, 1};
  return 1;
}

int ReturnSuccess() { return 1; }

}  // namespace base
