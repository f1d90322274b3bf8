// The log of the C interface: levels 0 (details), 1 (entries, exits, rejected arguments), 2 and 3 (failures).
#pragma once

namespace base {

inline constexpr char kLogTag[] = "imagefw_android";

// Lines below the minimum are dropped: 3 from load on, 0 while everything is logged.
void SetApiLogEverything(bool everything);

// Writes "[function:file(line)] message", cut at 1023 characters. Only the part of `file` after its last slash is
// used.
__attribute__((format(printf, 5, 6))) void WriteApiLog(int level, const char* file, const char* function, int line,
                                                       const char* format, ...);

}  // namespace base
