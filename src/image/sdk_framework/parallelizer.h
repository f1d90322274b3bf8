// A fixed pool of worker threads that run one function for each index of a batch.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

// To post a batch of n: set `job`, then `remaining` and `pending` to n, each under its mutex; wake all that wait for
// `job_condition`, and wait for `done_condition` until nothing remains. Indices are taken from n - 1 down.
class Parallelizer {
 public:
  static constexpr int kMaxThreads = 16;

  struct Job {
    void (*fn)(int index, void* arg) = nullptr;
    void* arg = nullptr;
    bool valid = false;
  };

  explicit Parallelizer(int requested);
  ~Parallelizer();  // waits for the calls that have begun; the other indices are never run

  const int threads;
  Job job;

  std::mutex job_mutex;
  std::condition_variable job_condition;
  uint32_t pending = 0;  // not yet taken by a worker

  std::mutex done_mutex;
  std::condition_variable done_condition;
  uint32_t remaining = 0;  // not yet finished

 private:
  void Worker(int id);
  bool TakeIndex(int* index);  // waits for one; false when the pool stops

  std::atomic<bool> stop_ = false;
  std::vector<std::thread> workers_;  // those that could be started
};
