// Sequences that share the streams of a time-major tensor, as Reverse and CTC are given them.
#pragma once

#include <cstdint>

#include "base/numeric.h"

namespace oplib {

// The indicator holds a value for each step and stream, at [step * streams + stream]. A segment of L steps is -L and
// then L - 1 times 1; a 0 in the place of a segment ends its stream.
//
// Calls visit(stream, first step, length), stream after stream. Stops with false at a segment that has another length
// than it announces.
template <class Visit>
bool ForEachSegment(const float* indicator, int64_t steps, int64_t streams, Visit visit) {
  for (int64_t stream = 0; stream < streams; ++stream) {
    const auto at = [&](int64_t step) { return indicator[step * streams + stream]; };
    for (int64_t first = 0, end = 0; first < steps && at(first) != 0; first = end) {
      end = first + 1;
      while (end < steps && at(end) == 1) ++end;
      if (end - first != base::Saturate<int64_t>(-at(first))) return false;
      visit(stream, first, end - first);
    }
  }
  return true;
}

}  // namespace oplib
