// Constant data of networks: weights, biases, slopes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "network/runtime/block.h"

namespace vrk {

// Expands an encoded entry of `count` words into `elements` floats; an entry of just as many words is plain floats.
// False, with the condition that failed, when the entry is damaged. Throws std::bad_alloc.
bool TryConstantDecode(const uint32_t* words, uint32_t count, uint32_t elements, float* destination,
                       const char** condition);

// Floats of a constant. Behind the last one at least 16 zeros can be read.
struct ConstantView {
  const float* data = nullptr;
  uint32_t count = 0;
};

enum class Encoding : uint32_t { kFloats, kHalves, kEncoded };

struct StoredConstant {
  const void* bytes;  // of any alignment; needed until the constants are closed
  uint32_t size;
  uint32_t elements;
  Encoding encoding;
};

class Constants {
 public:
  void Add(const StoredConstant& stored) { entries_.push_back({stored, {}, false}); }

  // Decodes at the first request. Null and 0 for an unknown index or a damaged entry; `refusal` says what is damaged.
  ConstantView Get(uint64_t index, bool lasting, std::string* refusal);

  // Frees what has no lasting user and forgets the stored bytes.
  void Close();

 private:
  struct Entry {
    StoredConstant stored;
    Block floats;
    bool lasting;
  };
  std::vector<Entry> entries_;
};

}  // namespace vrk
