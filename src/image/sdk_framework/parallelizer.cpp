/*
 * Keeps its workers asleep on job_condition until indices are pending or the pool stops. A worker
 * takes one index at a time, runs the job with no lock held, so that calls overlap, and then
 * counts it off; the last one wakes the poster. `job` must therefore stay unchanged until
 * `remaining` is 0.
 */
#include "image/sdk_framework/parallelizer.h"

#include <algorithm>
#include <cstdio>
#include <exception>

#include "base/check.h"

Parallelizer::Parallelizer(int requested) : threads(std::clamp(requested, 1, kMaxThreads)) {
  for (int id = 0; id < threads; ++id) {
    try {
      workers_.emplace_back(&Parallelizer::Worker, this, id);
    } catch (const std::exception&) {  // the others do its share
    }
  }
  base::Trace("Pool inited\n");
}

Parallelizer::~Parallelizer() {
  base::Trace("Killing\n");
  {
    // Set under the mutex, so that no worker misses the wake-up between its test and its sleep,
    // which would block join().
    const std::scoped_lock lock(job_mutex);
    stop_ = true;
  }
  job_condition.notify_all();
  for (std::thread& worker : workers_) worker.join();
  base::Trace("Pool Killed\n");
}

bool Parallelizer::TakeIndex(int* index) {
  std::unique_lock lock(job_mutex);
  job_condition.wait(lock, [&] { return stop_ || pending > 0; });
  if (stop_) return false;
  --pending;
  *index = static_cast<int>(pending);
  return true;
}

void Parallelizer::Worker(int id) {
  base::Assert(id < threads, "id < thiz->threads");
  char line[64];
  std::snprintf(line, sizeof line, "pid %d start\n\n", id);
  base::Trace(line);
  for (int index = 0; TakeIndex(&index);) {
    base::Assert(job.valid, "thiz->job.valid");
    std::snprintf(line, sizeof line, "%d HERE jobid %d\n\n", id, index);
    base::Trace(line);
    if (job.fn) job.fn(index, job.arg);
    const std::scoped_lock lock(done_mutex);
    --remaining;
    if (remaining == 0) done_condition.notify_one();
  }
  std::snprintf(line, sizeof line, "pid %d done\n", id);
  base::Trace(line);
}
