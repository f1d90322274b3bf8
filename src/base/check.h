// Failed conditions of the image code. An assertion guards against mistakes of our own code and ends the process; a
// check guards against what an image, a list or a request can break and throws. Both write the same log line.
#pragma once

#include <stdexcept>

namespace base {

class ImageError : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

// Where a condition stands in the source.
struct Place {
  const char* file;
  int line;
  static constexpr Place Here(const char* file = __builtin_FILE(), int line = __builtin_LINE()) { return {file, line}; }
};

// "WARNING [file:line]: Assert failed: condition"
void LogFailedCheck(const char* condition, Place at);
[[noreturn]] void FailAssertion(const char* condition, Place at);
[[noreturn]] void FailCheck(const char* condition, Place at);

inline void Assert(bool holds, const char* condition, Place at = Place::Here()) {
  if (!holds) [[unlikely]]
    FailAssertion(condition, at);
}

inline void Check(bool holds, const char* condition, Place at = Place::Here()) {
  if (!holds) [[unlikely]]
    FailCheck(condition, at);
}

// "TRACE [file:line]: text"; the work goes on.
void Trace(const char* text, Place at = Place::Here());

}  // namespace base
