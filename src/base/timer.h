#pragma once

#include <cstdint>

// Wall-clock time in microseconds; 0 when the clock cannot be read.
int64_t TimerNowMicros();
constexpr int64_t TimerTicksPerSecond() { return 1000000; }
