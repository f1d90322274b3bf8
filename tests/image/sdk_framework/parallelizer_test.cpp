/*
 * Checks that a pool of threads runs a posted batch completely, in which order it takes the
 * indices, and what its destructor leaves undone. Post fills the job slot and the counters and
 * wakes the workers, and Wait sleeps until remaining drops to zero. The slot holds one batch, so a
 * batch has to be waited for before the next is posted.
 */
#include "image/sdk_framework/parallelizer.h"

#include <gmock/gmock.h>

#include <string>

#include "base/android_log.h"

namespace {

void Post(Parallelizer& pool, uint32_t count, void (*fn)(int, void*), void* arg) {
  pool.job = {.fn = fn, .arg = arg, .valid = true};
  {
    // Both mutexes are taken at once, which cannot deadlock whatever the order elsewhere; Wait
    // reads remaining under done_mutex.
    const std::scoped_lock lock(pool.done_mutex, pool.job_mutex);
    pool.remaining = pool.pending = count;
  }
  pool.job_condition.notify_all();
}

void Wait(Parallelizer& pool) {
  std::unique_lock lock(pool.done_mutex);
  pool.done_condition.wait(lock, [&] { return pool.remaining == 0; });
}

// Takes the place of the log, and counts its lines by a word.
class ParallelizerTest : public testing::Test {
 protected:
  ParallelizerTest() {
    base::SetAndroidLogListener([this](int, const char*, const char* text) {
      const std::scoped_lock lock(mutex_);
      lines_.push_back(text);
    });
  }
  // The listener holds this object, so it must be removed before the object goes.
  ~ParallelizerTest() override { base::SetAndroidLogListener(nullptr); }

  long Lines(const char* word) {
    const std::scoped_lock lock(mutex_);
    return std::ranges::count_if(lines_, [&](const std::string& line) { return line.find(word) != line.npos; });
  }

 private:
  std::mutex mutex_;
  std::vector<std::string> lines_;
};

}  // namespace

TEST_F(ParallelizerTest, RunsEveryIndexOnce) {
  {
    // The pool is limited to 16 threads. Its scope ends before the lines are counted, since the
    // last ones come from its shutdown.
    Parallelizer pool(40);
    std::vector<int> runs(100);
    for (int batch = 0; batch < 3; ++batch) {
      Post(
          pool, runs.size(), [](int index, void* counts) { ++static_cast<int*>(counts)[index]; }, runs.data());
      Wait(pool);
    }
    EXPECT_THAT(runs, testing::Each(3));
  }
  EXPECT_EQ(Lines(" start\n"), 16);
  EXPECT_EQ(Lines(" done\n"), 16);
}

TEST_F(ParallelizerTest, TakesIndicesFromTheTop) {
  // With a single worker the order is predictable.
  Parallelizer pool(1);
  std::vector<int> order;
  Post(
      pool, 3, [](int index, void* list) { static_cast<std::vector<int>*>(list)->push_back(index); }, &order);
  Wait(pool);
  EXPECT_THAT(order, testing::ElementsAre(2, 1, 0));
}

TEST_F(ParallelizerTest, StopsWithoutRunningTheRest) {
  struct Calls {
    std::atomic<int> begun = 0, ended = 0;
  } calls;
  const auto slow = [](int, void* arg) {
    ++static_cast<Calls*>(arg)->begun;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    ++static_cast<Calls*>(arg)->ended;
  };
  {
    Parallelizer pool(2);
    // Wait for a first call, or the pool might be gone before anything ran and the counts would
    // agree at zero.
    Post(pool, 1000, slow, &calls);
    while (calls.begun == 0) std::this_thread::yield();
  }
  // The destructor lets begun calls finish and drops the rest.
  EXPECT_EQ(calls.ended, calls.begun);
  EXPECT_LT(calls.begun, 1000);
}
