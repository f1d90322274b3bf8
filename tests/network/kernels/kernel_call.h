// What the tests of the assembly kernels need: memory that ends where it must, and calls that watch the registers.
#pragma once

#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>

extern "C" bool CheckedCall(const void* function, const int64_t* arguments, float s0);

// Calls a kernel. False when it did not keep the registers that it must keep.
template <class... Arguments>
bool Call(const void* kernel, float s0, Arguments... arguments) {
  const int64_t words[16] = {(int64_t)arguments...};
  return CheckedCall(kernel, words, s0);
}

// Floats that end at a page without access. What stands before them is NaN and must stay so.
class GuardedFloats {
 public:
  explicit GuardedFloats(size_t count) : count_(count), bytes_((4 * count + 2 * kPage - 1) / kPage * kPage) {
    pages_ =
        static_cast<char*>(mmap(nullptr, bytes_ + kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    mprotect(pages_ + bytes_, kPage, PROT_NONE);
    std::memset(pages_, 0xff, bytes_);
  }
  ~GuardedFloats() { munmap(pages_, bytes_ + kPage); }
  GuardedFloats(const GuardedFloats&) = delete;
  GuardedFloats& operator=(const GuardedFloats&) = delete;

  float* data() { return reinterpret_cast<float*>(pages_ + bytes_) - count_; }
  size_t size() const { return count_; }
  float& operator[](size_t i) { return data()[i]; }
  std::span<float> values() { return {data(), count_}; }

  // Pseudo-random values in [-1, 1), a few of them tiny, so that another order of a sum shows.
  GuardedFloats& Fill(uint32_t seed) {
    for (float& value : values()) {
      seed = seed * 1664525 + 1013904223;
      value = (static_cast<int32_t>(seed) >> 8) * 0x1p-23f * (seed % 7 ? 1.0f : 1e-4f);
    }
    return *this;
  }
  GuardedFloats& Fill(auto value_of) {
    for (size_t i = 0; i < count_; ++i) (*this)[i] = value_of(i);
    return *this;
  }

  bool FrontIntact() const {
    return std::all_of(pages_, pages_ + bytes_ - 4 * count_, [](char c) { return c == '\xff'; });
  }
  bool SameBits(const GuardedFloats& other) const {
    return std::memcmp(pages_ + bytes_ - 4 * count_, other.pages_ + other.bytes_ - 4 * count_, 4 * count_) == 0;
  }

 private:
  static constexpr size_t kPage = 4096;
  size_t count_, bytes_;
  char* pages_;
};
