// The frame-level tracker that never waits: a thread of its own looks for new faces.
#pragma once

#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "face/track/frame_tracker.h"
#include "face/track/message_queue.h"
#include "face/track/sampling.h"

namespace kvsdk {

// The caller's thread follows the known faces. Copies of some frames go to the detection thread. It searches one, and
// follows what it finds through later ones until it reaches the last that it got; then the caller's side takes over.
template <class R>
class TrackerTwoThread final : public TrackerAbstract<R> {
 public:
  using Targets = typename TrackerAbstract<R>::Targets;

  // Throws CV_Common_Exception with code CV_E_OUT_OF_MEMORY when no thread can be started.
  TrackerTwoThread(std::unique_ptr<TrackerBase<R>> tracker, std::unique_ptr<TrackerBase<R>> thread_tracker,
                   FaceSearch search, bool by_deadline);
  ~TrackerTwoThread() override;

  // After a failure of the detection thread it returns the faces as they were.
  const Targets& Track(const cv_image_t& frame, const track_param& param) override;
  void RequestDetect() override { force_search_ = true; }
  int GetError() const override { return state_ == kFailed ? error_ : 0; }
  void ChangeSearch(std::function<void(FaceSearch&)> change) override;
  void ChangeTrackers(const std::function<void(TrackerBase<R>&)>& change) override;
  SearchThreadSettings GetThreadSettings() override { return {&queue_.capacity, strategy_.get(), &frame_releaser_}; }

 private:
  using TrackerAbstract<R>::tracker_;

  enum State { kSearching, kIdle, kFailed };

  struct Message {
    std::shared_ptr<cv_image_t> frame;
    track_param param;
    Targets known;  // in a search: the faces that are followed already
    int64_t frame_id;
    int64_t time;
    bool search;
  };

  struct Reply {
    int64_t frame_id;
    int64_t time;
    int64_t face_cost;  // microseconds for each face; -1 after a search
    Targets found;
  };

  // On the caller's thread.
  void Post(bool search, const cv_image_t& frame, const track_param& param);
  std::shared_ptr<cv_image_t> Share(const cv_image_t& frame) const;
  void TakeUp(const cv_image_t& frame, const track_param& param);
  void EndSearch();

  // On the detection thread.
  void Loop();
  std::unique_ptr<Reply> Handle(Message& message);
  void Defer(std::function<void()> change);

  TrackerMessageQueue<Message> queue_;
  const std::unique_ptr<TrackerSampleStrategy> strategy_;
  std::function<void(cv_image_t*)> frame_releaser_;

  std::atomic<int> state_ = kIdle;
  int error_ = 0;  // written before the state becomes kFailed

  bool force_search_ = true;
  int64_t frame_count_ = 0, last_post_ = 0, last_search_ = 0;
  std::deque<int64_t> face_costs_;  // the last nine

  std::mutex reply_mutex_;
  std::unique_ptr<Reply> reply_;  // the latest

  // Of the detection thread.
  const std::unique_ptr<TrackerBase<R>> thread_tracker_;
  FaceSearch search_;
  std::mutex changes_mutex_;
  std::vector<std::function<void()>> changes_;  // before its next message

  std::thread thread_;
};

}  // namespace kvsdk
