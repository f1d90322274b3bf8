// While the detection thread looks for new faces, the video goes on. It then follows what it has found through some of
// the later frames; a strategy chooses them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <limits>

namespace kvsdk {

// How far the detection thread has come with the faces of the present search. Times are in microseconds.
struct SearchProgress {
  int64_t frame_time;
  int64_t behind;  // frames from there to the last one posted
  size_t faces;
  int64_t face_cost;  // longest time that one face took in the last frames; -1 when none is known
};

// Works on the caller's thread. Thins the waiting frames through the function that it gets, whose gap counts in the
// strategy's own measure.
class TrackerSampleStrategy {
 public:
  using Thin = std::function<void(int64_t gap)>;

  explicit TrackerSampleStrategy(Thin thin) : thin_(std::move(thin)) {}
  virtual ~TrackerSampleStrategy() = default;

  virtual void OnPost(bool search, int64_t time) = 0;
  // Whether to post the frame of this time; asked once per frame. `progress` is null without news.
  virtual bool ShouldSample(int64_t now, const SearchProgress* progress) = 0;

 protected:
  static constexpr int64_t kForever = std::numeric_limits<int64_t>::max();

  const Thin thin_;
};

// Every `rate`-th frame, and fewer once the thread does not gain on the video. The gap is one of frames.
class FixedSampleRateStrategy final : public TrackerSampleStrategy {
 public:
  using TrackerSampleStrategy::TrackerSampleStrategy;
  void OnPost(bool search, int64_t time) override;
  bool ShouldSample(int64_t now, const SearchProgress* progress) override;

  int rate = 2;  // at least 1

 private:
  int64_t counter_ = 0, step_ = 2, behind_ = 0;
};

// As many frames as the thread can follow until a slot of time is over, evenly spaced. The gap is one of microseconds.
// The frames of cv_face_track have no times: all are taken until there is news of faces, then none.
class DetectionSlotDeadlineStrategy final : public TrackerSampleStrategy {
 public:
  using TrackerSampleStrategy::TrackerSampleStrategy;
  void OnPost(bool search, int64_t time) override;
  bool ShouldSample(int64_t now, const SearchProgress* progress) override;

  int64_t slot_length = 2000000;
  double redundancy = 0.9;  // share of the time that is planned, above 0 and at most 1

 private:
  void Plan(int64_t now, const SearchProgress& progress);

  int64_t last_post_time_ = 0, slot_end_ = 0;
  int64_t post_gap_ = 0;
  bool gap_ready_ = false;  // the gap was planned in this slot
};

}  // namespace kvsdk
