// A network description as text:
//
//   input: "x"  input_shape { dim: 1 dim: 3 }   # a comment
//   layer { name: "twice" type: Power bottom: x top: y power_param { scale: 2 } }
//
// The reader knows no schema. It gives a tree of blocks in which every value stays a text until a getter asks for it.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "network/vrkwrapper/text/input_stream.h"

namespace qmt::vrkwrapper {

class PrototxtValue;

struct PrototxtBlock {
  // The values of a key stand in the order of the text.
  std::map<std::string, std::vector<PrototxtValue>, std::less<>> entries;
};

// A text, a block, or nothing.
class PrototxtValue {
 public:
  PrototxtValue() = default;
  explicit PrototxtValue(std::string text) : payload_(std::move(text)) {}
  explicit PrototxtValue(PrototxtBlock block) : payload_(std::move(block)) {}

  void clear() { payload_ = {}; }
  const std::string* text() const { return std::get_if<std::string>(&payload_); }
  const PrototxtBlock* block() const { return std::get_if<PrototxtBlock>(&payload_); }

  // False leaves *out as it was. A bool is "true" or "false". A number is what the text begins with, as the C library
  // reads it in the "C" locale; the 32-bit types keep the low bits. Defined for the ten types below.
  template <class T>
  bool as(T* out) const;
  bool asString(std::string* out) const { return as(out); }
  bool asBool(bool* out) const { return as(out); }
  bool asInt(int32_t* out) const { return as(out); }
  bool asUInt(uint32_t* out) const { return as(out); }
  bool asInt64(long* out) const { return as(out); }
  bool asUInt64(unsigned long* out) const { return as(out); }
  bool asLongLong(long long* out) const { return as(out); }
  bool asULongLong(unsigned long long* out) const { return as(out); }
  bool asFloat(float* out) const { return as(out); }
  bool asDouble(double* out) const { return as(out); }

 private:
  std::variant<std::monostate, std::string, PrototxtBlock> payload_;
};

// A handle on a block, valid as long as its tree. On the null handle every query fails. A getter that fails leaves *out
// as it was, so the caller stores its default first.
class PrototxtNode {
 public:
  using Key = const char*;

  PrototxtNode() = default;
  explicit PrototxtNode(const PrototxtBlock* block) : block_(block) {}

  bool has(Key key) const { return count(key) > 0; }
  size_t count(Key key) const;

  // Null when the first value is no text, or no block.
  const char* getText(Key key) const;
  PrototxtNode child(Key key, size_t i = 0) const { return PrototxtNode(At(key, i).block()); }
  bool getChild(Key key, PrototxtNode* out) const { return getChildAt(key, 0, out); }
  bool getChildAt(Key key, size_t i, PrototxtNode* out) const;

  template <class T>
  bool getAt(Key key, size_t i, T* out) const {
    return At(key, i).as(out);
  }
  template <class T>
  bool get(Key key, T* out) const {
    return getAt(key, 0, out);
  }
  template <class T>
  std::optional<T> find(Key key, size_t i = 0) const {
    T value{};
    return getAt(key, i, &value) ? std::optional(value) : std::nullopt;
  }

  bool getString(Key key, std::string* out) const { return get(key, out); }
  bool getBool(Key key, bool* out) const { return get(key, out); }
  bool getInt(Key key, int32_t* out) const { return get(key, out); }
  bool getUInt(Key key, uint32_t* out) const { return get(key, out); }
  bool getInt64(Key key, long* out) const { return get(key, out); }
  bool getUInt64(Key key, unsigned long* out) const { return get(key, out); }
  bool getLongLong(Key key, long long* out) const { return get(key, out); }
  bool getULongLong(Key key, unsigned long long* out) const { return get(key, out); }
  bool getFloat(Key key, float* out) const { return get(key, out); }
  bool getDouble(Key key, double* out) const { return get(key, out); }

  bool getStringAt(Key key, size_t i, std::string* out) const { return getAt(key, i, out); }
  bool getBoolAt(Key key, size_t i, bool* out) const { return getAt(key, i, out); }
  bool getIntAt(Key key, size_t i, int32_t* out) const { return getAt(key, i, out); }
  bool getUIntAt(Key key, size_t i, uint32_t* out) const { return getAt(key, i, out); }
  bool getInt64At(Key key, size_t i, long* out) const { return getAt(key, i, out); }
  bool getUInt64At(Key key, size_t i, unsigned long* out) const { return getAt(key, i, out); }
  bool getLongLongAt(Key key, size_t i, long long* out) const { return getAt(key, i, out); }
  bool getULongLongAt(Key key, size_t i, unsigned long long* out) const { return getAt(key, i, out); }
  bool getFloatAt(Key key, size_t i, float* out) const { return getAt(key, i, out); }
  bool getDoubleAt(Key key, size_t i, double* out) const { return getAt(key, i, out); }

 private:
  // An empty value where there is none.
  const PrototxtValue& At(Key key, size_t i) const;

  const PrototxtBlock* block_ = nullptr;
};

namespace PrototxtReader {

constexpr int kMaxDepth = 64;

// Appends the entries of the whole stream. False for a text that breaks the syntax or nests deeper than kMaxDepth.
bool Parse(PrototxtBlock* root, InputStream* in);

}  // namespace PrototxtReader
}  // namespace qmt::vrkwrapper
