// The log of the C interface: levels 0 (details), 1 (entries, exits, rejected arguments), 2 and 3 (failures).
#pragma once

#include "base/timer.h"

namespace base {

// Lines below the minimum are dropped: 3 from load on, 0 while everything is logged.
void SetApiLogEverything(bool everything);

// Writes "[function:file(line)] message", cut at 1023 characters. Only the part of `file` after its last slash is
// used.
__attribute__((format(printf, 5, 6))) void WriteApiLog(int level, const char* file, const char* function, int line,
                                                       const char* format, ...);

// The lines of one function: log(1, "format", values...). The line number is that of the call, or given: {1, 360}.
class ApiLog {
 public:
  struct Level {
    int level, line;
    constexpr Level(int level, int line = __builtin_LINE()) : level(level), line(line) {}
  };

  constexpr ApiLog(const char* file, const char* function) : file_(file), function_(function) {}
  __attribute__((format(printf, 3, 4))) void operator()(Level level, const char* format, ...) const;
  // The lines of another function of the same file.
  constexpr ApiLog In(const char* function) const { return {file_, function}; }

 private:
  const char* file_;
  const char* function_;
};

// Logs "NAME time cost: MILLISECONDS" at the end of its scope.
class ElapsedTimer {
 public:
  ElapsedTimer(const ApiLog& log, const char* name) : log_(log), name_(name) {}
  ~ElapsedTimer() { log_(0, "%s time cost: %.3lf\n", name_, static_cast<double>(TimerNowMicros() - start_) / 1000); }

 private:
  const ApiLog log_;
  const char* const name_;
  const int64_t start_ = TimerNowMicros();
};

template <class Step>
auto Timed(const ApiLog& log, const char* name, Step step) {
  const ElapsedTimer timer(log, name);
  return step();
}

}  // namespace base
