#pragma once

#include <cstdint>
#include <cstdlib>
#include <new>

#include "base/memory.h"

namespace vrk {

// Zeroed memory, aligned to 128 bytes. Pages that nobody writes take no memory.
class Block {
 public:
  Block() = default;
  explicit Block(uint64_t bytes) : memory_(static_cast<char*>(std::calloc(bytes + 128, 1))), size_(bytes) {
    if (!memory_) throw std::bad_alloc();
  }

  explicit operator bool() const { return memory_ != nullptr; }
  char* data() const { return memory_.get() + (-reinterpret_cast<uintptr_t>(memory_.get()) & 127); }
  uint64_t size() const { return size_; }

 private:
  base::FreePtr<char> memory_;
  uint64_t size_ = 0;
};

}  // namespace vrk
