/*
 * Runs numbered items through a function pointer, on the caller when one thread or one item is all
 * there is, and otherwise as one task per thread on one of the context's two pools, holding their
 * mutex until the tasks are done.
 */
#include "network/oplib/parallel.h"

#include <atomic>

namespace oplib {
namespace {

struct Job {
  void (*run)(void* body, int64_t item, int worker);
  void* body;
  int64_t items;
  int threads;
  std::atomic<int64_t> next = 0;
};

void RunOwnItems(void* argument, int worker) {
  const Job& job = *static_cast<Job*>(argument);
  for (int64_t item = worker; item < job.items; item += job.threads) job.run(job.body, item, worker);
}

void RunNextItems(void* argument, int worker) {
  Job& job = *static_cast<Job*>(argument);
  while (true) {
    // Relaxed order is enough, as the counter hands out each number once and publishes no other
    // data.
    const int64_t item = job.next.fetch_add(1, std::memory_order_relaxed);
    if (item >= job.items) return;
    job.run(job.body, item, worker);
  }
}

}  // namespace

void RunItems(const OpContext& context, Pool pool, int64_t items, void (*run)(void* body, int64_t item, int worker),
              void* body) {
  const int threads = static_cast<int>(std::min<int64_t>(context.thread_count, items));
  // Can live on the stack, because both branches wait for their tasks before returning.
  Job job{.run = run, .body = body, .items = items, .threads = threads};
  if (threads <= 1) return RunOwnItems(&job, 0);
  const std::lock_guard turn(PoolsMutex(context));  // the nets of one model share its context
  if (pool == Pool::kStatic) {
    for (int i = 0; i < threads; ++i) smtl_add_task(context.stp, RunOwnItems, &job);
    smtl_run_tasks(context.stp);
    smtl_wait_tasks(context.stp);
  } else {
    for (int i = 0; i < threads; ++i) dmtl_add_task(context.dtp, RunNextItems, &job);
    dmtl_wait_tasks(context.dtp);
  }
}

}  // namespace oplib
