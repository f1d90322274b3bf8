// How operators spread their work over a context. Everything has run when a function returns, and nothing was
// allocated. With one thread, or one item, the body runs on the caller as worker 0.
#pragma once

#include <algorithm>
#include <cstdint>

#include "network/oplib/context.h"

namespace oplib {

enum class Pool {
  kStatic,   // item i goes to worker i % thread_count
  kDynamic,  // the workers take the items in order as they get free
};

// What an operator adds to the size of its workspace when there are several threads. Callers count on these sizes;
// the bytes themselves stay unused.
inline uint64_t ThreadReserve(const OpContext& context, uint64_t bytes_per_thread) {
  return context.thread_count > 1 ? context.thread_count * bytes_per_thread : 0;
}

void RunItems(const OpContext& context, Pool pool, int64_t items, void (*run)(void* body, int64_t item, int worker),
              void* body);

// body(item, worker)
template <class Body>
void ForItems(const OpContext& context, Pool pool, int64_t items, Body body) {
  const auto run = [](void* called, int64_t item, int worker) { (*static_cast<Body*>(called))(item, worker); };
  RunItems(context, pool, items, run, &body);
}

// body(begin, end, worker) for one range of the units per worker, the first ranges a unit longer. Empty ranges are
// left out.
template <class Body>
void ForRanges(const OpContext& context, int64_t units, Body body) {
  const int64_t threads = context.thread_count, length = units / threads, longer = units % threads;
  ForItems(context, Pool::kStatic, std::min(threads, units), [&](int64_t range, int worker) {
    const int64_t begin = range * length + std::min(range, longer);
    body(begin, begin + length + (range < longer), worker);
  });
}

}  // namespace oplib
