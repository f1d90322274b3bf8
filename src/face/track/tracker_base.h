// Trackers that follow single faces from frame to frame: what all of them offer. They never look for new faces; those
// come in as detections.
#pragma once

#include <cstdio>
#include <memory>

#include "base/check.h"
#include "face/align/aligner.h"
#include "face/track/target_list.h"
#include "face/track/track_state.h"

namespace kvsdk {

// Used by one thread at a time.
template <class R>
class TrackerBase : public TargetList<R> {
 public:
  // Takes up the detections that lie on no followed face, in their order, while there are fewer targets than `limit`
  // (a negative one is none), or in the place of misplaced targets. Returns how many were taken.
  //   image          what the detector saw: `crop` of the frame (null: all of it), resized, then turned
  //   detections     one that is taken up can get the orientation that its landmarks tell
  //   quarter_turns  0 to 3
  virtual int AddTargets(const cv_image_t* image, cv_detection_result_t* detections, int count, int limit,
                         const cv_image_t* frame, int quarter_turns, const cv_rect_t* crop) = 0;

  // Moves every target to this frame and drops those that it has lost. After an error the targets are where they were.
  virtual void Track(const cv_image_t* frame) = 0;

  // Forgets the targets. Their ids are not given again.
  virtual void Reset() {
    this->targets_.clear();
    image_width_ = image_height_ = 0;
  }

  // What fits the landmarks, for its settings; null where nothing does.
  virtual AlignerBase* GetAligner() { return nullptr; }

  // Settings of single trackers; the others ignore them.
  virtual float GetAlignThreshold() { return 0; }
  virtual void SetAlignThreshold(float) {}
  int GetDuplicateRemovalMode() const { return duplicate_removal_mode_; }
  void SetDuplicateRemovalMode(int mode) { duplicate_removal_mode_ = mode; }

 protected:
  // Logs when detections come from images of another size than before.
  void NoteImageSize(const cv_image_t& image);

 private:
  int image_width_ = 0, image_height_ = 0;  // 0: none seen
  int duplicate_removal_mode_ = 0;
};

// Builds a tracker with networks of its own at every call. Throws CV_Common_Exception when a package does not serve.
template <class R>
class TrackerBaseFactory {
 public:
  virtual ~TrackerBaseFactory() = default;
  virtual std::unique_ptr<TrackerBase<R>> Create() = 0;
};

template <class R>
void TrackerBase<R>::NoteImageSize(const cv_image_t& image) {
  if (image_width_ && (image_width_ != image.width || image_height_ != image.height)) {
    char text[96];
    std::snprintf(text, sizeof text, "track image size is not the same %dx%d vs %dx%d\n", image_width_, image_height_,
                  image.width, image.height);
    base::Trace(text);
  }
  image_width_ = image.width;
  image_height_ = image.height;
}

}  // namespace kvsdk
