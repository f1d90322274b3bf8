// What goes to the detection thread, and what is left out.
#include "face/track/sampling.h"

#include <gtest/gtest.h>

#include "face/track/message_queue.h"

namespace {

struct Message {
  int64_t time;
  bool search;
};
using Queue = kvsdk::TrackerMessageQueue<Message>;

std::vector<int64_t> Drain(Queue& queue) {
  std::vector<int64_t> times;
  queue.Push({{-1, true}});
  for (Queue::One one = queue.Pop(); one.front().time >= 0; one = queue.Pop()) times.push_back(one.front().time);
  return times;
}

void Fill(Queue& queue, int first, int last, bool search = false) {
  for (int time = first; time <= last; ++time) queue.Push({{time, search}});
}

}  // namespace

TEST(MessageQueue, DropsFramesEvenlyWhenItIsFull) {
  const struct {
    int last;
    std::vector<int64_t> kept;
  } cases[] = {{3, {1, 2, 3}}, {4, {1, 3, 4}}, {5, {1, 3, 5}}, {6, {1, 5, 6}}};
  for (const auto& [last, kept] : cases) {
    Queue queue;
    queue.capacity = 3;
    Fill(queue, 1, last);
    queue.capacity = 20;
    EXPECT_EQ(Drain(queue), kept) << last;
  }
  Queue searches;
  searches.capacity = 3;
  Fill(searches, 1, 5, true);
  EXPECT_EQ(Drain(searches).size(), 5u);

  Queue popped;  // the frame under the cursor is taken
  popped.capacity = 3;
  Fill(popped, 1, 5);
  EXPECT_EQ(popped.Pop().front().time, 1);
  EXPECT_EQ(popped.Pop().front().time, 3);
  popped.Clear();
  Fill(popped, 1, 4);  // then the cursor stands on 3, which is taken too
  for (int time : {1, 3}) EXPECT_EQ(popped.Pop().front().time, time);
  Fill(popped, 5, 7);
  for (int time : {4, 6, 7}) EXPECT_EQ(popped.Pop().front().time, time);
  Fill(popped, 6, 8);
  popped.capacity = 20;
  EXPECT_EQ(Drain(popped), (std::vector<int64_t>{6, 7, 8}));
}

TEST(MessageQueue, CanBeThinned) {
  const struct {
    int64_t gap;
    std::vector<int64_t> kept;
  } cases[] = {{0, {0, 50, 100, 150, 200}}, {100, {0, 100, 200}}, {INT64_MAX, {200}}};
  for (const auto& [gap, kept] : cases) {
    Queue queue;
    for (int time = 0; time <= 200; time += 50) queue.Push({{time, false}});
    queue.Thin(gap, &Message::time);
    EXPECT_EQ(Drain(queue), kept) << gap;
  }
  Queue searches;
  for (int time : {0, 50, 100, 150}) searches.Push({{time, time == 50}});
  searches.Thin(INT64_MAX, &Message::time);
  EXPECT_EQ(Drain(searches), (std::vector<int64_t>{50, 150}));
}

TEST(FixedSampleRate, TakesEverySecondFrame) {
  std::vector<int64_t> gaps;
  kvsdk::FixedSampleRateStrategy strategy([&](int64_t gap) { gaps.push_back(gap); });
  for (int search = 0; search < 2; ++search) {
    strategy.OnPost(true, 0);
    for (bool sampled : {false, true, false}) EXPECT_EQ(strategy.ShouldSample(0, nullptr), sampled);
  }
  // As long as the thread gains on the video, all goes on; otherwise the steps get longer.
  const auto sampled = [&](std::vector<int64_t> replies) {
    int count = 0;
    for (int64_t behind : replies) {
      const kvsdk::SearchProgress progress = {0, behind, 1, 1000};
      count += strategy.ShouldSample(0, &progress);
    }
    return count;
  };
  strategy.rate = 3;
  strategy.OnPost(true, 0);
  for (bool taken : {false, false, true, false}) EXPECT_EQ(strategy.ShouldSample(0, nullptr), taken);
  strategy.rate = 2;
  strategy.OnPost(true, 0);
  EXPECT_EQ(sampled({9, 8, 7, 6}), 2);
  EXPECT_TRUE(gaps.empty());
  EXPECT_EQ(sampled({6, 5, 4, 3}), 1);
  EXPECT_EQ(gaps, std::vector<int64_t>{4});
}

TEST(DetectionSlotDeadline, PlansTheRestOfTheSlot) {
  constexpr int64_t kMs = 1000, kStart = 5000 * kMs;
  const struct {
    const char* name;
    int64_t now, frame;  // after the search began
    size_t faces;
    int64_t cost, gap;
  } cases[] = {
      {"two faces", 1000, 900, 2, 30 * kMs, 1100 * kMs / 14},  // 900 / 60 - 1 more frames in 1.1 seconds
      {"cost not known", 1000, 1000, 1, -1, 1000 * kMs / 14},
      {"no time for one more", 1900, 1000, 3, 30 * kMs, INT64_MAX},
      {"no faces", 1000, 1000, 0, 30 * kMs, -1},
  };
  for (const auto& [name, now, frame, faces, cost, gap] : cases) {
    int64_t thinned = -1;
    kvsdk::DetectionSlotDeadlineStrategy strategy([&](int64_t to) { thinned = to; });
    strategy.OnPost(true, kStart);
    for (int ms = 33; ms < 100; ms += 33) {  // every frame, until something is known
      EXPECT_TRUE(strategy.ShouldSample(kStart + ms * kMs, nullptr));
      strategy.OnPost(false, kStart + ms * kMs);
    }
    strategy.OnPost(false, kStart + now * kMs);
    const kvsdk::SearchProgress progress = {kStart + frame * kMs, 1, faces, cost};
    EXPECT_EQ(strategy.ShouldSample(kStart + now * kMs, &progress), gap < 0) << name;
    EXPECT_EQ(thinned, gap) << name;
    if (gap < 0) continue;
    EXPECT_FALSE(strategy.ShouldSample(kStart + (now + 60) * kMs, &progress)) << name;
    EXPECT_EQ(strategy.ShouldSample(kStart + (now + 90) * kMs, &progress), gap != INT64_MAX) << name;
    EXPECT_FALSE(strategy.ShouldSample(kStart + 1999 * kMs, nullptr) && gap == INT64_MAX) << name;
    strategy.OnPost(true, kStart + 1999 * kMs);  // a new search: every frame again
    EXPECT_TRUE(strategy.ShouldSample(kStart + 1999 * kMs, nullptr)) << name;
  }
}

TEST(DetectionSlotDeadline, ASlotThatTimesOutIsFollowedByANewOne) {
  constexpr int64_t kMs = 1000, kStart = 5000 * kMs;
  std::vector<int64_t> gaps;
  kvsdk::DetectionSlotDeadlineStrategy strategy([&](int64_t gap) { gaps.push_back(gap); });
  strategy.slot_length = 1000 * kMs;
  strategy.redundancy = 0.5;
  strategy.OnPost(true, kStart);
  // Two faces of 10 ms: with half of the time, a frame every 40 ms. One of them is the present frame.
  for (const int now : {200, 600, 999, 1000, 1500, 1999, 2100}) {
    const kvsdk::SearchProgress progress = {kStart + (now - 100) * kMs, 1, 2, 10 * kMs};
    strategy.ShouldSample(kStart + now * kMs, &progress);
  }
  EXPECT_EQ(gaps, (std::vector<int64_t>{900 * kMs / 19, 1100 * kMs / 24, 1100 * kMs / 24}));
}
