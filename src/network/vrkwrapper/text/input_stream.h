// Where a text description or a stream of weights comes from.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace qmt::vrkwrapper {

class InputStream {
 public:
  static constexpr int kEnd = -1;

  virtual ~InputStream() = default;

  // The number of bytes read.
  virtual size_t Read(void* buffer, size_t size) = 0;
  // 0 to 255, or kEnd.
  virtual int GetChar() = 0;
  virtual uint64_t Tell() const = 0;
  virtual bool Eof() const = 0;
  // Origin 0 is the start of the stream. Returns the position reached.
  virtual uint64_t Seek(uint64_t offset, int origin) = 0;
};

// Over bytes that outlive it.
class MemoryInputStream final : public InputStream {
 public:
  explicit MemoryInputStream(std::string_view bytes) : bytes_(bytes) {}

  size_t Read(void* buffer, size_t size) override {
    size = std::min(size, bytes_.size() - position_);
    std::copy_n(bytes_.data() + position_, size, static_cast<char*>(buffer));
    position_ += size;
    return size;
  }
  int GetChar() override { return Eof() ? kEnd : static_cast<uint8_t>(bytes_[position_++]); }
  uint64_t Tell() const override { return position_; }
  bool Eof() const override { return position_ == bytes_.size(); }
  uint64_t Seek(uint64_t offset, int origin) override {
    if (origin == 0) position_ = std::min<uint64_t>(offset, bytes_.size());
    return position_;
  }

 private:
  std::string_view bytes_;
  size_t position_ = 0;
};

}  // namespace qmt::vrkwrapper
