/*
 * Splits the work on a stream of frames between the caller's thread and a detection thread. Track
 * moves the known faces along and puts frames into the queue through Post; Loop takes them out,
 * lets Handle search or follow, and leaves the outcome in a single slot, where a newer reply
 * replaces an unread one. TakeUp empties that slot and merges the found faces once they have
 * reached the frame posted last. Frame numbers tell replies of the current search from older ones.
 */
#include "face/track/tracker_two_thread.h"

#include <algorithm>
#include <system_error>

#include "base/errors.h"
#include "base/timer.h"
#include "image/cimage/image.h"

namespace kvsdk {
namespace {

int64_t FrameTime(const cv_image_t& frame) {
  return frame.time_stamp.seconds * 1000000 + frame.time_stamp.microseconds;
}

template <class R>
std::set<uint64_t> Ids(const std::vector<TrackTarget<R>>& targets) {
  std::set<uint64_t> ids;
  for (const auto& target : targets) ids.insert(target.id);
  return ids;
}

}  // namespace

template <class R>
TrackerTwoThread<R>::TrackerTwoThread(std::unique_ptr<TrackerBase<R>> tracker,
                                      std::unique_ptr<TrackerBase<R>> thread_tracker, FaceSearch search,
                                      bool by_deadline)
    : TrackerAbstract<R>(std::move(tracker), 0, 0),
      strategy_([&]() -> std::unique_ptr<TrackerSampleStrategy> {
        const auto thin = [this, place = by_deadline ? &Message::time : &Message::frame_id](int64_t gap) {
          queue_.Thin(gap, place);
        };
        if (by_deadline) return std::make_unique<DetectionSlotDeadlineStrategy>(thin);
        return std::make_unique<FixedSampleRateStrategy>(thin);
      }()),
      thread_tracker_(std::move(thread_tracker)),
      search_(std::move(search)) {
  try {
    thread_ = std::thread([this] { Loop(); });
  } catch (const std::system_error&) {
    throw core::CV_Common_Exception("no detection thread", CV_E_OUT_OF_MEMORY);
  }
}

template <class R>
TrackerTwoThread<R>::~TrackerTwoThread() {
  // Loop ends on an empty list from the queue, so the queue is closed first; the join must be over
  // before the members that Loop uses go away.
  queue_.Close();
  thread_.join();
}

template <class R>
auto TrackerTwoThread<R>::Track(const cv_image_t& frame, const track_param& param) -> const Targets& {
  const int state = state_;
  if (state == kFailed) return this->GetTargets();
  ++frame_count_;
  if (state == kSearching && !force_search_) {
    // Takes up first: faces merged here stand where they were in an earlier frame, and the next
    // line moves them on to this one.
    TakeUp(frame, param);
    tracker_->Track(&frame);
    return this->GetTargets();
  }
  // Follows first, because Post sends the targets along with this frame and the two have to match.
  tracker_->Track(&frame);
  // A search that was asked for takes the place of one on its way, which knows the faces of before.
  const bool due = force_search_ || frame_count_ - last_search_ >= this->detect_interval_;
  if ((this->WantsSearch() && due) || state == kSearching) {
    // A search that cannot begin ends the call. It is due again in the next frame, unless that has faces to report.
    if (tracker_->GetTargetCount() > 0) {
      last_search_ = frame_count_;
      force_search_ = false;
    }
    Post(true, frame, param);
  }
  force_search_ = false;
  return this->GetTargets();
}

// Looks how far the detection thread has come.
template <class R>
void TrackerTwoThread<R>::TakeUp(const cv_image_t& frame, const track_param& param) {
  std::unique_ptr<Reply> reply;
  {
    const std::lock_guard lock(reply_mutex_);
    reply.swap(reply_);
  }
  // A reply numbered below the last search comes from one that was replaced: after a forced search
  // in frame 50, a reply for frame 48 is dropped.
  if (!reply || reply->frame_id < last_search_) {  // no news of this search
    if (strategy_->ShouldSample(FrameTime(frame), nullptr)) Post(false, frame, param);
    return;
  }
  // Nothing was found, so there is nothing to follow through the waiting frames. A reply still on
  // its way is dropped later, as the next search has a higher number.
  if (reply->found.empty()) {
    queue_.Clear();
    EndSearch();
    return;
  }
  // Costs of -1 carry no measurement. The highest of the kept ones goes to the strategy, so a slow
  // frame counts until nine newer ones push it out.
  if (reply->face_cost >= 0) face_costs_.push_back(reply->face_cost);
  if (face_costs_.size() > 9) face_costs_.pop_front();
  if (reply->frame_id == last_post_) {
    tracker_->MergeTargets(reply->found, this->GetFaceLimit());
    EndSearch();
    return;
  }
  const SearchProgress progress = {
      reply->time, last_post_ - reply->frame_id, reply->found.size(),
      face_costs_.empty() ? -1 : *std::max_element(face_costs_.begin(), face_costs_.end())};
  if (strategy_->ShouldSample(FrameTime(frame), &progress)) Post(false, frame, param);
}

// A thread that has failed meanwhile stays failed.
template <class R>
void TrackerTwoThread<R>::EndSearch() {
  int searching = kSearching;
  state_.compare_exchange_strong(searching, kIdle);
}

template <class R>
std::shared_ptr<cv_image_t> TrackerTwoThread<R>::Share(const cv_image_t& frame) const {
  // With a releaser the frame is not copied: it has to stay valid until the last holder lets go,
  // which may happen on the detection thread.
  if (frame_releaser_) return {const_cast<cv_image_t*>(&frame), frame_releaser_};
  cv_image_t* copy = nullptr;
  int code =
      cv_image_allocate_one(frame.width, frame.height, 0, static_cast<cv_pixel_format>(frame.pixel_format), &copy);
  if (code) throw core::CV_Common_DEV_Exception("cv_image_allocate_ex allocate error", code);
  std::shared_ptr<cv_image_t> owner(copy, cv_image_release);
  code = cv_common_color_convert(&frame, copy);
  if (code) throw core::CV_Common_DEV_Exception("the frame cannot be copied", code);
  copy->time_stamp = frame.time_stamp;
  return owner;
}

template <class R>
void TrackerTwoThread<R>::Post(bool search, const cv_image_t& frame, const track_param& param) {
  const int64_t time = FrameTime(frame);
  // Copying the frame and the targets may throw; done first, it leaves the state and the queue as
  // they were.
  std::list<Message> message;
  message.push_back({Share(frame), param, search ? this->GetTargets() : Targets(), frame_count_, time, search});
  // From here on nothing can fail.
  if (search) {
    // The exchange fails only if the detection thread has failed since the load, as that is the
    // one state it sets.
    int state = state_;
    if (state == kFailed || !state_.compare_exchange_strong(state, kSearching)) return;
    last_search_ = frame_count_;
    tracker_->EndDoubt();
    queue_.Clear();
  }
  strategy_->OnPost(search, time);
  last_post_ = frame_count_;
  queue_.Push(std::move(message));
}

template <class R>
void TrackerTwoThread<R>::Loop() {
  try {
    while (true) {
      std::list<Message> message = queue_.Pop();
      if (message.empty()) return;
      std::vector<std::function<void()>> changes;
      {
        // The changes run between messages on this thread, which is why its tracker and search
        // need no lock. The mutex is free again while they run.
        const std::lock_guard lock(changes_mutex_);
        changes.swap(changes_);
      }
      for (const auto& change : changes) change();
      std::unique_ptr<Reply> reply = Handle(message.front());
      const std::lock_guard lock(reply_mutex_);
      reply.swap(reply_);
    }
  } catch (...) {
    // Stored first: whoever sees kFailed in the atomic state also sees this plain int.
    error_ = core::ResultOfException(CV_E_OPERATION_FAILED);
    state_ = kFailed;
  }
}

template <class R>
auto TrackerTwoThread<R>::Handle(Message& message) -> std::unique_ptr<Reply> {
  int64_t face_cost = -1;
  if (message.search) {
    const std::set<uint64_t> known = Ids(message.known);
    thread_tracker_->SetTargets(message.known);
    search_.Run(*message.frame, message.param, this->GetFaceLimit(), *thread_tracker_);
    thread_tracker_->KeepFound(known);
  } else {
    // Counted before tracking, which may drop faces. Three faces in 12000 microseconds cost 4000
    // each; when the clock has not moved, 1000 stand in for the elapsed time.
    const auto count = static_cast<int64_t>(thread_tracker_->GetTargetCount());
    const int64_t start = TimerNowMicros();
    thread_tracker_->Track(message.frame.get());
    const int64_t elapsed = TimerNowMicros() - start;
    if (count > 0) face_cost = (elapsed ? elapsed : 1000) / count;
  }
  return std::make_unique<Reply>(Reply{message.frame_id, message.time, face_cost, thread_tracker_->GetTargets()});
}

template <class R>
void TrackerTwoThread<R>::Defer(std::function<void()> change) {
  const std::lock_guard lock(changes_mutex_);
  changes_.push_back(std::move(change));
}

// The change runs later on the detection thread, so what it refers to must live until then; if it
// throws, the thread fails.
template <class R>
void TrackerTwoThread<R>::ChangeSearch(std::function<void(FaceSearch&)> change) {
  Defer([this, change = std::move(change)] { change(search_); });
}

template <class R>
void TrackerTwoThread<R>::ChangeTrackers(const std::function<void(TrackerBase<R>&)>& change) {
  change(*tracker_);
  // The capture copies the function, since the caller's may be gone by the time it runs.
  Defer([this, change] { change(*thread_tracker_); });
}

template <class R>
std::unique_ptr<TrackerAbstract<R>> CreateTracker(TrackerBaseFactory<R>& factory, FaceDetector* detector,
                                                  FaceDetector* second_detector, uint32_t flags) {
  FaceSearch search{detector, second_detector, SearchSizeFromFlags(flags)};
  std::unique_ptr<TrackerBase<R>> tracker = factory.Create();
  if (!(flags & CV_FACE_TRACK_TWO_THREADS))
    return std::make_unique<TrackerSimple<R>>(std::move(tracker), std::move(search));
  return std::make_unique<TrackerTwoThread<R>>(std::move(tracker), factory.Create(), std::move(search),
                                               flags & CV_FACE_TRACK_DEADLINE);
}

// The template bodies are in this file: a further result type needs its own line here to link.
template std::unique_ptr<TrackerAbstract<template_facial_result>> CreateTracker(
    TrackerBaseFactory<template_facial_result>&, FaceDetector*, FaceDetector*, uint32_t);
template std::unique_ptr<TrackerAbstract<track_state>> CreateTracker(TrackerBaseFactory<track_state>&, FaceDetector*,
                                                                     FaceDetector*, uint32_t);
template std::unique_ptr<TrackerAbstract<landmarks_result>> CreateTracker(TrackerBaseFactory<landmarks_result>&,
                                                                          FaceDetector*, FaceDetector*, uint32_t);

}  // namespace kvsdk
