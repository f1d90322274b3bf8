/*
 * Decides frame by frame whether the caller posts the present frame. OnPost with `search` starts
 * afresh: one strategy resets its counter and step, the other its slot and gap. ShouldSample then
 * adapts to the progress, if there is any, and hands a newly set gap to `thin_`, so that the
 * frames already waiting are thinned to the same measure.
 */
#include "face/track/sampling.h"

#include <algorithm>

#include "base/check.h"
#include "base/numeric.h"

namespace kvsdk {

void FixedSampleRateStrategy::OnPost(bool search, int64_t) {
  if (!search) return;
  counter_ = 0;
  step_ = rate;
  behind_ = kForever;
}

bool FixedSampleRateStrategy::ShouldSample(int64_t, const SearchProgress* progress) {
  if (progress) {
    // A thread that does not gain on the video would never reach its last frame, and its faces would never be seen. It
    // has to take longer steps.
    if (progress->behind >= behind_) {
      // With a rate of 2, being 9 frames behind twice in a row makes the step 4.
      step_ *= 2;
      thin_(step_);
    }
    behind_ = progress->behind;
  }
  ++counter_;
  return counter_ % step_ == 0;
}

void DetectionSlotDeadlineStrategy::OnPost(bool search, int64_t time) {
  last_post_time_ = time;
  if (!search) return;
  gap_ready_ = false;
  post_gap_ = 0;
  slot_end_ = time + slot_length;
}

bool DetectionSlotDeadlineStrategy::ShouldSample(int64_t now, const SearchProgress* progress) {
  if (now >= slot_end_) {
    base::Trace("A detect slot timed out\n");
    gap_ready_ = false;
    slot_end_ = now + slot_length;
  }
  if (progress && progress->faces > 0 && !gap_ready_) Plan(now, *progress);
  // kForever is tested first, as adding it to a time would overflow.
  return post_gap_ != kForever && last_post_time_ + post_gap_ <= now;
}

void DetectionSlotDeadlineStrategy::Plan(int64_t now, const SearchProgress& progress) {
  const int64_t cost = progress.face_cost < 0 ? 60000 : std::max<int64_t>(progress.face_cost, 1);
  const double frames = static_cast<double>(slot_end_ - now) * redundancy /
                        (static_cast<double>(progress.faces) * static_cast<double>(cost));
  // With 2 s left, 3 faces and no known cost, 1800000 / 180000 gives 10 frames, so 9 gaps.
  const int further = base::Saturate<int>(frames) - 1;
  const int64_t remaining = std::max<int64_t>(slot_end_ - progress.frame_time, 0);
  post_gap_ = further <= 0 ? kForever : remaining / further;
  thin_(post_gap_);
  gap_ready_ = true;
}

}  // namespace kvsdk
