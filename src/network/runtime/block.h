#pragma once

#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <new>

namespace vrk {

// Zeroed memory, aligned to 128 bytes. Pages that nobody writes take no memory. Large blocks are mapped, so that they
// go back to the system at once when they are freed.
class Block {
 public:
  Block() = default;
  explicit Block(uint64_t bytes) : size_(bytes) {
    const uint64_t whole = bytes + 128;
    if (whole >= kLeastMapped) {
      void* pages = mmap(nullptr, whole, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
      if (pages != MAP_FAILED) memory_ = std::unique_ptr<char, Free>(static_cast<char*>(pages), Free{whole});
    } else {
      memory_.reset(static_cast<char*>(std::calloc(whole, 1)));
    }
    if (!memory_) throw std::bad_alloc();
  }

  explicit operator bool() const { return memory_ != nullptr; }
  char* data() const { return memory_.get() + (-reinterpret_cast<uintptr_t>(memory_.get()) & 127); }
  uint64_t size() const { return size_; }

 private:
#ifdef __SANITIZE_ADDRESS__
  static constexpr uint64_t kLeastMapped = ~0ull;  // the sanitizer watches the edges of heap memory only
#else
  static constexpr uint64_t kLeastMapped = 1 << 15;
#endif
  struct Free {
    uint64_t mapped;  // bytes, or 0 for heap memory
    void operator()(char* memory) const { mapped ? (void)munmap(memory, mapped) : std::free(memory); }
  };

  std::unique_ptr<char, Free> memory_;
  uint64_t size_ = 0;
};

}  // namespace vrk
