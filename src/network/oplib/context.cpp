/*
 * Keeps two kinds of thread pools on a common base, which owns the threads, the mutex and the
 * count of pending work, and pairs one of each in a context. With the static pool the caller adds
 * tasks, starts the batch and waits before adding again; the dynamic pool hands out tasks as soon
 * as they are added. CreatePool and DestroyPool carry the life of both, so that a caller gets a
 * pool with all its threads or none.
 */
#include "network/oplib/context.h"

#include <sched.h>

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <exception>
#include <mutex>
#include <new>
#include <thread>
#include <vector>

namespace oplib {
namespace {

struct Task {
  TaskFunction function;
  void* argument;
};

// Threads that sleep until there is work, and a count of the work that is not done yet.
class Workers {
 public:
  int size() const { return static_cast<int>(threads_.size()); }

  template <class Loop>
  void Start(int count, Loop loop) {
    threads_.reserve(count);
    for (int worker = 0; worker < count; ++worker) threads_.emplace_back(loop, worker);
  }

  void Stop() {
    {
      // Set under the mutex, so that a worker between its test and its sleep cannot miss the
      // wake-up.
      std::lock_guard lock(mutex_);
      stopping_ = true;
    }
    wake_.notify_all();
    for (std::thread& thread : threads_) thread.join();
  }

  void WaitUntilDone() {
    std::unique_lock lock(mutex_);
    done_.wait(lock, [&] { return pending_ == 0; });
  }

 protected:
  std::mutex mutex_;
  std::condition_variable wake_, done_;
  // In the static pool the workers that have not finished the batch, in the dynamic pool the tasks
  // queued or running.
  int pending_ = 0;
  bool stopping_ = false;

 private:
  std::vector<std::thread> threads_;
};

template <class Pool>
void DestroyPool(Pool* pool) {
  // The threads must have ended before the derived pool, whose lists they use, is destroyed.
  if (pool) pool->Stop();
  delete pool;
}

template <class Pool>
Pool* CreatePool(int thread_count, const char* failure_text) {
  thread_count = std::clamp(thread_count, 1, kMaxThreads);
  Pool* pool = nullptr;
  try {
    pool = new Pool(thread_count);
    pool->Start(thread_count, [pool](int worker) { pool->Work(worker); });
    return pool;
  } catch (const std::exception&) {  // no memory, or no more threads
    std::fputs(failure_text, stderr);
    // Some threads may run already; they are stopped and joined here.
    DestroyPool(pool);
    return nullptr;
  }
}

}  // namespace

class StaticPool : public Workers {
 public:
  explicit StaticPool(int thread_count) : tasks_(thread_count) {
    for (std::vector<Task>& list : tasks_) list.reserve(1);
  }

  // Between two batches the workers do not look at their lists.
  void Add(Task task) {
    // With six tasks on four workers, worker 0 gets tasks 0 and 4, and worker 1 gets 1 and 5.
    tasks_[next_].push_back(task);
    next_ = (next_ + 1) % size();
  }

  void Run() {
    next_ = 0;
    {
      std::lock_guard lock(mutex_);
      // Every worker reports back, also one without tasks, so this counts workers. Starting a new
      // batch before the last has ended would spoil the count.
      pending_ = size();
      ++batch_;
    }
    wake_.notify_all();
  }

  void Work(int worker) {
    std::vector<Task>& tasks = tasks_[worker];
    std::unique_lock lock(mutex_);
    for (uint64_t finished = 0;; ++finished) {
      wake_.wait(lock, [&] { return batch_ > finished || stopping_; });
      // No new batch means that stopping_ ended the wait. A batch that was started before Stop is
      // still carried out.
      if (batch_ == finished) return;
      lock.unlock();
      while (!tasks.empty()) {
        tasks.back().function(tasks.back().argument, worker);
        tasks.pop_back();
      }
      lock.lock();
      --pending_;
      if (pending_ == 0) done_.notify_one();
    }
  }

  std::mutex caller_mutex;

 private:
  std::vector<std::vector<Task>> tasks_;  // by worker
  int next_ = 0;                          // the worker that gets the next task
  uint64_t batch_ = 0;                    // how many have been started
};

class DynamicPool : public Workers {
 public:
  explicit DynamicPool(int thread_count) { queue_.reserve(thread_count); }

  void Add(Task task) {
    {
      std::lock_guard lock(mutex_);
      queue_.push_back(task);
      ++pending_;
    }
    wake_.notify_one();
  }

  void Work(int worker) {
    std::unique_lock lock(mutex_);
    while (true) {
      wake_.wait(lock, [&] { return !queue_.empty() || stopping_; });
      if (queue_.empty()) return;
      // A copy, because Add may move the queue in memory while the task runs.
      const Task task = queue_[taken_];
      ++taken_;
      // Clearing once the last task is taken lets queue_.empty() mean that no work is left,
      // although taken tasks stay in the vector until then.
      if (taken_ == queue_.size()) {
        queue_.clear();
        taken_ = 0;
      }
      lock.unlock();
      task.function(task.argument, worker);
      lock.lock();
      --pending_;
      if (pending_ == 0) done_.notify_one();
    }
  }

 private:
  std::vector<Task> queue_;
  size_t taken_ = 0;  // from the front of the queue
};

std::mutex& PoolsMutex(const OpContext& context) { return context.stp->caller_mutex; }

void smtl_init(StaticPool** out, int thread_count) {
  *out = CreatePool<StaticPool>(thread_count, "ERROR: pthread_create failed.\n");
}
void smtl_destroy(StaticPool* pool) { DestroyPool(pool); }
int smtl_get_num_threads(const StaticPool* pool) { return pool->size(); }
void smtl_add_task(StaticPool* pool, TaskFunction function, void* argument) { pool->Add({function, argument}); }
void smtl_run_tasks(StaticPool* pool) { pool->Run(); }
void smtl_wait_tasks(StaticPool* pool) { pool->WaitUntilDone(); }

void dmtl_init(DynamicPool** out, int thread_count) {
  *out = CreatePool<DynamicPool>(thread_count, "Error: pthread api failed.\n");
}
void dmtl_destroy(DynamicPool* pool) { DestroyPool(pool); }
int dmtl_get_num_threads(const DynamicPool* pool) { return pool->size(); }
void dmtl_add_task(DynamicPool* pool, TaskFunction function, void* argument) { pool->Add({function, argument}); }
void dmtl_wait_tasks(DynamicPool* pool) { pool->WaitUntilDone(); }

OpStatus op_context_create(OpContext** out, int thread_count) {
  if (!out || thread_count < 1) return kInvalidArguments;
  OpContext* context = new (std::nothrow) OpContext;
  if (!context) return kAllocationFailed;
  if (thread_count > 1) {
    context->thread_count = std::min(thread_count, kMaxThreads);
    smtl_init(&context->stp, thread_count);
    if (context->stp) dmtl_init(&context->dtp, thread_count);
    // dtp is null also when the static pool failed, so one test covers both.
    if (!context->dtp) {
      op_context_destroy(context);
      return kAllocationFailed;
    }
  }
  *out = context;
  return kSuccess;
}

OpStatus op_context_destroy(OpContext* context) {
  if (!context) return kInvalidArguments;
  smtl_destroy(context->stp);
  dmtl_destroy(context->dtp);
  delete context;
  return kSuccess;
}

int set_cpu_affinity(const int* cpu_ids, int count) {
  cpu_set_t set;
  CPU_ZERO(&set);
  // Ids outside the set are skipped. Pool threads that already run keep their binding, as the 0
  // below stands for the calling thread alone.
  for (int i = 0; i < count; ++i)
    if (cpu_ids[i] >= 0 && cpu_ids[i] < CPU_SETSIZE) CPU_SET(cpu_ids[i], &set);
  const int result = sched_setaffinity(0, sizeof(set), &set);
  if (result != 0) std::puts("warning: could not set CPU affinity, continuing...");
  return result;
}

}  // namespace oplib
