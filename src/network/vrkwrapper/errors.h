// How the layer engine reports: its two exceptions, its log line, and the names that stand in messages.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/check.h"

namespace qmt::vrkwrapper {

// A status of the operator library other than 0. Neither exception derives from std::exception.
class check_error {
 public:
  explicit check_error(int status) : status_(status) {}
  int status() const { return status_; }
  const char* what() const;

 private:
  int32_t status_;
};

class insufficient_memory {
 public:
  explicit insufficient_memory(size_t bytes) : bytes_(bytes) {}
  uint64_t bytes() const { return bytes_; }

 private:
  uint64_t bytes_;
};

const char* getVersion();
const char* DeviceTypeName(int device);
const char* ElemTypeName(uint32_t type);

// Where a message comes from. A path that is passed for a Unit gets the line of that call.
struct Unit : base::Place {
  constexpr Unit(const char* path, int at = __builtin_LINE()) : Place{path, at} {}
};

// One line to a standard stream and one to the Android log.
__attribute__((format(printf, 2, 3))) void LogError(Unit unit, const char* format, ...);
__attribute__((format(printf, 2, 3))) void LogInfo(Unit unit, const char* format, ...);

// LogError for a step that answers false.
__attribute__((format(printf, 2, 3))) bool Reject(Unit unit, const char* format, ...);

// Logs "vrk check failed" and throws check_error.
[[noreturn]] void Fail(int status, Unit unit);

inline void Check(int status, Unit unit) {
  if (status != 0) [[unlikely]]
    Fail(status, unit);
}

}  // namespace qmt::vrkwrapper
