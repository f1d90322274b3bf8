// How a layer type complains. Each of its steps reports under a source path of its own, which the frame chooses.
#pragma once

#include "network/oplib/status.h"
#include "network/vrkwrapper/errors.h"

namespace qmt::vrkwrapper {

class Reporter {
 public:
  explicit Reporter(const char* unit) : unit_(unit) {}

  // For messages: LogError(io.unit(), ...).
  const char* unit() const { return unit_; }

  // All three log and throw check_error.
  void Check(int status, int line = __builtin_LINE()) const { vrkwrapper::Check(status, Unit(unit_, line)); }
  [[noreturn]] void Refuse(int line = __builtin_LINE()) const { Fail(oplib::kInvalidArguments, Unit(unit_, line)); }
  void Require(bool holds, int line = __builtin_LINE()) const {
    if (!holds) Refuse(line);
  }

 private:
  const char* unit_;
};

}  // namespace qmt::vrkwrapper
