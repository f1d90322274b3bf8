/*
 * Tests the thread pools behind an operator context: how many threads they get, which worker runs
 * which task, and that starting and stopping them leaves nothing behind. The static pool deals its
 * tasks out by number, so its tests can name the worker; for the dynamic pool only the order on a
 * single thread is fixed. The memory tests read and set the shared counters in allocations.
 */
#include "base/allocations.h"
#include "network/oplib/operands.h"
#include "network/oplib/parallel.h"

namespace oplib {
namespace {

using testing::ElementsAre;
using testing::Pair;

TEST(Context, HasPoolsFromTwoThreadsOn) {
  OpContext* context;
  EXPECT_EQ(op_context_create(&context, 0), kInvalidArguments);
  EXPECT_EQ(op_context_create(nullptr, 4), kInvalidArguments);
  EXPECT_EQ(op_context_destroy(nullptr), kInvalidArguments);
  // One thread needs no pools, and 1000 are cut to 128.
  const Context one(1), many(1000);
  EXPECT_TRUE(!(*one).stp && !(*one).dtp);
  EXPECT_EQ((*many).thread_count, 128u);
  EXPECT_EQ(smtl_get_num_threads((*many).stp), 128);
  EXPECT_EQ(dmtl_get_num_threads((*many).dtp), 128);
}

TEST(Context, EveryItemRunsOnceAndNothingIsAllocated) {
  const Context context(4);
  int faults = 0;
  // Reset after the pools exist, so that only the batches count.
  allocations.largest = 0;
  for (Pool pool : {Pool::kStatic, Pool::kDynamic})
    for (int batch = 0; batch < 2000; ++batch) {
      int runs[10] = {}, workers[10] = {};
      // ForItems has to return after its last item, because runs and workers are read at once and
      // go out of scope with the batch.
      ForItems(*context, pool, batch % 10, [&](int64_t item, int worker) {
        ++runs[item];
        workers[item] = worker;
      });
      // Slots from batch % 10 on must stay at 0, so an item run twice and one run without being
      // asked for both count.
      for (int item = 0; item < 10; ++item) faults += runs[item] != (item < batch % 10) || workers[item] > 3;
      for (int item = 0; item < batch % 10; ++item) faults += pool == Pool::kStatic && workers[item] != item % 4;
    }
  EXPECT_EQ(allocations.largest, 0u);
  EXPECT_EQ(faults, 0);
}

TEST(Context, TheFirstRangesAreLonger) {
  std::pair<int, int> ranges[4];
  // 10 = 4 * 2 + 2, so the first two ranges get one more. The temporary context lives until the
  // whole statement ends, and so outlasts the work.
  ForRanges(*Context(4), 10, [&](int begin, int end, int worker) { ranges[worker] = {begin, end}; });
  EXPECT_THAT(ranges, ElementsAre(Pair(0, 3), Pair(3, 6), Pair(6, 8), Pair(8, 10)));
}

// A task that writes its number into the list of the worker that runs it.
struct Noted {
  static void Run(void* task, int worker) {
    // Each worker appends to its own list, which is why no lock is needed.
    const Noted& self = *static_cast<Noted*>(task);
    self.lists[worker].push_back(self.number);
  }
  int number;
  std::vector<int>* lists;
};

TEST(Context, StaticTasksAreDealtInTurnAndRunBackwards) {
  std::vector<int> lists[3];
  Noted tasks[] = {{0, lists}, {1, lists}, {2, lists}, {3, lists}};
  StaticPool* pool;
  smtl_init(&pool, 3);
  // Four tasks go to workers 0, 1, 2 and 0, and worker 0 runs 3 before 0. The empty round must not
  // block the wait. Dealing then starts again at worker 0, which gives it the last 0.
  for (int count : {4, 0, 1}) {
    for (int i = 0; i < count; ++i) smtl_add_task(pool, Noted::Run, &tasks[i]);
    smtl_run_tasks(pool);
    smtl_wait_tasks(pool);
  }
  smtl_destroy(pool);
  EXPECT_THAT(lists, ElementsAre(ElementsAre(3, 0, 0), ElementsAre(1), ElementsAre(2)));
}

TEST(Context, DynamicTasksRunInOrderBeforeThePoolEnds) {
  std::vector<int> list;
  Noted tasks[] = {{0, &list}, {1, &list}, {2, &list}};
  DynamicPool* pool;
  dmtl_init(&pool, 1);
  for (Noted& task : tasks) dmtl_add_task(pool, Noted::Run, &task);
  // Nothing waits for the tasks before this, so destroying the pool has to finish them.
  dmtl_destroy(pool);
  EXPECT_THAT(list, ElementsAre(0, 1, 2));
}

// A thread that was left running would keep the block that it was started with.
TEST(Context, AFailedStartLeavesNothingBehind) {
  testing::internal::CaptureStderr();
  int failures = 0;
  // Each round lets one more allocation succeed, until the context can be built. failures grows
  // only after a failed round, so it ends as their number.
  for (OpStatus status = kAllocationFailed; status != kSuccess; failures += status != kSuccess) {
    const long living = allocations.living;
    OpContext* context = nullptr;
    allocations.left = failures;
    status = op_context_create(&context, 3);
    allocations.left = -1;
    EXPECT_EQ(status, context ? kSuccess : kAllocationFailed);
    // The context is null after a failure, and destroy only returns an error for that.
    op_context_destroy(context);
    EXPECT_EQ(allocations.living, living);
  }
  EXPECT_GT(failures, 6);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::StartsWith("ERROR: pthread_create failed.\n"));
}

TEST(Context, AnEmptySetOfProcessorsGivesAWarning) {
  const int ids[] = {-1, 2000};
  testing::internal::CaptureStdout();
  EXPECT_EQ(set_cpu_affinity(ids, 2), -1);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "warning: could not set CPU affinity, continuing...\n");
}

}  // namespace
}  // namespace oplib
