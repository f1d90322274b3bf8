// The threads that operators may use. Operators reach them through parallel.h.
#pragma once

#include <cstdint>
#include <mutex>

#include "network/oplib/status.h"

namespace oplib {

class StaticPool;
class DynamicPool;

// A default-constructed context has one thread, the caller's, and needs no destroying.
struct OpContext {
  uint32_t thread_count = 1;
  StaticPool* stp = nullptr;  // both have thread_count workers, and are null for one thread
  DynamicPool* dtp = nullptr;
};

constexpr int kMaxThreads = 128;

// A count above kMaxThreads is taken as that. kAllocationFailed also when threads cannot be started.
OpStatus op_context_create(OpContext** out, int thread_count);
OpStatus op_context_destroy(OpContext* context);

// For a context with pools. They serve one caller at a time: the one that holds this.
std::mutex& PoolsMutex(const OpContext& context);

// A pool that cannot start comes back as null. It has room for one task per worker; adding more allocates.
using TaskFunction = void (*)(void* argument, int worker);

// The static pool deals the tasks of a batch to its workers in turn. Each runs its own, the last one first.
void smtl_init(StaticPool** out, int thread_count);
void smtl_destroy(StaticPool* pool);
int smtl_get_num_threads(const StaticPool* pool);
void smtl_add_task(StaticPool* pool, TaskFunction function, void* argument);
void smtl_run_tasks(StaticPool* pool);
void smtl_wait_tasks(StaticPool* pool);

// The dynamic pool has one queue, from which idle workers take the oldest task. It empties the queue before it ends.
void dmtl_init(DynamicPool** out, int thread_count);
void dmtl_destroy(DynamicPool* pool);
int dmtl_get_num_threads(const DynamicPool* pool);
void dmtl_add_task(DynamicPool* pool, TaskFunction function, void* argument);
void dmtl_wait_tasks(DynamicPool* pool);

// Binds the calling thread to these processors. 0, or -1 after a warning.
int set_cpu_affinity(const int* cpu_ids, int count);

}  // namespace oplib
