/*
 * Scales the seconds in 64 bits, then adds the microseconds.
 */
#include "base/timer.h"

#include <sys/time.h>

int64_t TimerNowMicros() {
  timeval now;
  if (gettimeofday(&now, nullptr) == -1) return 0;
  return static_cast<int64_t>(now.tv_sec) * TimerTicksPerSecond() + now.tv_usec;
}
