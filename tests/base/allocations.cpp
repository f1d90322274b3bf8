/*
 * Decides which allocations of a test program succeed and counts the blocks still held. The
 * wrappers ask MayTake, which works on the shared `allocations`, before they go to the real
 * function. operator new and delete use malloc and free and so obey the same rules.
 */
#include "base/allocations.h"

#include <sys/mman.h>

#include <cstdlib>
#include <new>

// Ready before any constructor runs, since those may allocate.
constinit Allocations allocations;

namespace {

bool MayTake(size_t size) {
  if (size > allocations.largest) allocations.largest = size;
  if (size > allocations.limit) return false;
  if (allocations.left < 0) return true;
  if (allocations.left > 0) {
    --allocations.left;
    return true;
  }
  // With `fails_once`, -1 lets the later calls through again; otherwise zero stays.
  if (allocations.fails_once) allocations.left = -1;
  return false;
}
void* Count(void* block) {
  allocations.living += block != nullptr;
  return block;
}

}  // namespace

// The linker leads all calls of these functions here (--wrap).
extern "C" {
void* __real_malloc(size_t);
void* __real_calloc(size_t, size_t);
void* __real_memalign(size_t, size_t);
void __real_free(void*);
void* __real_mmap(void*, size_t, int, int, int, off_t);

void* __wrap_malloc(size_t size) { return MayTake(size) ? Count(__real_malloc(size)) : nullptr; }
void* __wrap_calloc(size_t count, size_t size) {
  return MayTake(count * size) ? Count(__real_calloc(count, size)) : nullptr;
}
void* __wrap_memalign(size_t step, size_t size) { return MayTake(size) ? Count(__real_memalign(step, size)) : nullptr; }
void* __wrap_mmap(void* at, size_t size, int access, int flags, int file, off_t offset) {
  // Not counted in `living`, because munmap is not wrapped.
  return MayTake(size) ? __real_mmap(at, size, access, flags, file, offset) : MAP_FAILED;
}
void __wrap_free(void* block) {
  allocations.living -= block != nullptr;
  __real_free(block);
}
}

void* operator new(size_t size) {
  // malloc(0) may return null, which would look like a failure.
  if (void* block = std::malloc(size ? size : 1)) return block;
  throw std::bad_alloc();
}
void* operator new(size_t size, const std::nothrow_t&) noexcept { return std::malloc(size ? size : 1); }
void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, size_t) noexcept { std::free(block); }
