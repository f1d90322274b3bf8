// For tests that run forwards, in programs that link cvface_allocations.
#pragma once

#include "base/allocations.h"
#include "network/oplib/operands.h"

// The call succeeds and allocates nothing.
#define EXPECT_FORWARD(...)                     \
  do {                                          \
    allocations.largest = 0;                    \
    const int answer = __VA_ARGS__;             \
    const size_t taken = allocations.largest;   \
    EXPECT_EQ(answer, oplib::kSuccess);         \
    EXPECT_EQ(taken, 0u) << "it has allocated"; \
  } while (false)

namespace oplib {

// What a size query answers: the size, or the negative status.
template <class Query, class... Arguments>
int64_t Size(Query query, const Arguments&... arguments) {
  uint64_t size = 12345;
  const int status = query(arguments..., &size);
  return status ? -status : static_cast<int64_t>(size);
}

class WithThreads : public testing::TestWithParam<int> {
 protected:
  const int threads = GetParam();
  const Context context{threads};
};
inline const auto kThreadCounts = testing::Values(1, 3);

}  // namespace oplib
