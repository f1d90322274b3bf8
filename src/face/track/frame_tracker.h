// Trackers that turn the frames of a video into a list of followed faces with steady identities. They decide when new
// faces are looked for; the single-face tracker inside follows them.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <set>
#include <utility>

#include "face/track/face_search.h"

namespace kvsdk {

class TrackerSampleStrategy;

// What can be set of the way to a detection thread. Null in a tracker without one.
struct SearchThreadSettings {
  size_t* queue_capacity = nullptr;
  TrackerSampleStrategy* strategy = nullptr;
  // When set, frames are not copied: the thread refers to the caller's and hands each to this function when it is no
  // longer needed.
  std::function<void(cv_image_t*)>* frame_releaser = nullptr;
};

// What does not depend on the kind of results: every tracker handle is a pointer to this. Used by one thread at a time.
class FrameTracker {
 public:
  virtual ~FrameTracker() = default;

  virtual void Reset() = 0;                   // forgets the faces
  virtual void RequestDetect() = 0;           // the next frame is searched
  virtual int GetError() const { return 0; }  // what ended the search for faces for ever

  // Faces are looked for while fewer than this are followed, and once after one of them has jumped. A limit below 1
  // changes nothing. Returns the one in force.
  int SetFaceLimit(int limit) {
    if (limit >= 1) face_limit_ = limit;
    return face_limit_;
  }
  int GetFaceLimit() const { return face_limit_; }

  // Frames from one search to the next. False when it is too short for this tracker.
  bool SetDetectInterval(int frames) {
    if (frames < shortest_interval_) return false;
    detect_interval_ = frames;
    return true;
  }
  int GetDetectInterval() const { return detect_interval_; }

  virtual SearchThreadSettings GetThreadSettings() { return {}; }

 protected:
  FrameTracker(int detect_interval, int shortest_interval)
      : detect_interval_(detect_interval), shortest_interval_(shortest_interval) {}

  int detect_interval_;

 private:
  const int shortest_interval_;
  std::atomic<int> face_limit_ = 1;
};

template <class R>
class TrackerAbstract : public FrameTracker {
 public:
  using Targets = typename TrackerBase<R>::Targets;

  // Follows the faces into this frame. The list is valid until the next call that changes it.
  virtual const Targets& Track(const cv_image_t& frame, const track_param& param) = 0;

  const Targets& GetTargets() const { return tracker_->GetTargets(); }
  int GetPointsCount() const { return tracker_->GetPointsCount(); }
  void RemoveTargets(const std::set<uint64_t>& ids) { tracker_->RemoveTargets(ids); }
  void SetTargets(Targets& targets) { tracker_->SetTargets(targets); }  // exchanges the lists
  void Reset() override { tracker_->Reset(); }

  // Settings of the parts inside. What another thread is using changes before that thread's next work.
  virtual void ChangeSearch(std::function<void(FaceSearch&)> change) = 0;
  virtual void ChangeTrackers(const std::function<void(TrackerBase<R>&)>& change) { change(*tracker_); }
  TrackerBase<R>& GetTracker() const { return *tracker_; }  // the caller's own, to read settings from

  void SetDetectCallback(DetectCallback callback) {
    ChangeSearch([callback = std::move(callback)](FaceSearch& search) { search.callback = callback; });
  }
  void SetDetectThreshold(float threshold) {
    if (threshold >= 0 && threshold <= 1)
      ChangeSearch([threshold](FaceSearch& search) { search.detector->SetThreshold(threshold); });
  }
  void SelectDetectorPreset(int preset) {
    ChangeSearch([preset](FaceSearch& search) { search.detector->SelectThresholdPreset(preset); });
  }

 protected:
  TrackerAbstract(std::unique_ptr<TrackerBase<R>> tracker, int detect_interval, int shortest_interval)
      : FrameTracker(detect_interval, shortest_interval), tracker_(std::move(tracker)) {}

  // While there is room for more faces, or a followed one has jumped.
  bool WantsSearch() const {
    return tracker_->GetTargetCount() < static_cast<size_t>(GetFaceLimit()) || tracker_->IsInDoubt();
  }

  const std::unique_ptr<TrackerBase<R>> tracker_;
};

// Searches on the caller's thread: in the first frame and then once per interval, as long as a search is wanted.
template <class R>
class TrackerSimple final : public TrackerAbstract<R> {
 public:
  TrackerSimple(std::unique_ptr<TrackerBase<R>> tracker, FaceSearch search)
      : TrackerAbstract<R>(std::move(tracker), 20, 1), search_(std::move(search)) {}

  const typename TrackerAbstract<R>::Targets& Track(const cv_image_t& frame, const track_param& param) override {
    const bool wanted = this->WantsSearch(), search = wanted && frame_counter_ % this->detect_interval_ == 0;
    tracker_->Track(&frame);
    if (search) {
      // A search that fails ends the call. It is due again in the next frame, unless that has faces to report.
      if (tracker_->GetTargetCount() > 0) frame_counter_ = 1;
      search_.Run(frame, param, this->GetFaceLimit(), *tracker_);
      frame_counter_ = 1;
    } else if (wanted) {
      ++frame_counter_;
    }
    return this->GetTargets();
  }

  void RequestDetect() override { frame_counter_ = 0; }
  void ChangeSearch(std::function<void(FaceSearch&)> change) override { change(search_); }

 private:
  using TrackerAbstract<R>::tracker_;

  FaceSearch search_;
  int frame_counter_ = 0;  // frames since the last search, that one included; stands still while none is wanted
};

// Of the flags of cv_face_create_tracker those for sizes count, see SearchSizeFromFlags, CV_FACE_TRACK_TWO_THREADS and
// CV_FACE_TRACK_DEADLINE. The detectors are borrowed, the second may be null. Throws what the factory throws.
template <class R>
std::unique_ptr<TrackerAbstract<R>> CreateTracker(TrackerBaseFactory<R>& factory, FaceDetector* detector,
                                                  FaceDetector* second_detector, uint32_t flags);

}  // namespace kvsdk
