// For test programs that link cvface_allocations: their allocations are counted, and can fail.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

struct Allocations {
  std::atomic<long> left = -1;           // so many more succeed; below 0: all
  std::atomic<bool> fails_once = false;  // when none is left, or from then on
  std::atomic<size_t> limit = SIZE_MAX;  // a larger one always fails
  std::atomic<long> living = 0;
  std::atomic<size_t> largest = 0;
};
extern Allocations allocations;
