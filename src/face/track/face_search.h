// Looks for new faces in a frame and gives them to the tracker that follows them.
#pragma once

#include <functional>
#include <memory>

#include "face/detect/entry.h"
#include "face/track/tracker_base.h"
#include "image/cimage/working_image.h"

namespace kvsdk {

// How one frame is to be tracked.
struct track_param {
  int32_t orientation = 0;  // quarter turns that bring the frame upright
  int32_t resize_mode = 0;  // size for the detector, see SearchSizeFromFlags; 0: the tracker's own
  cv_rect_t roi{};          // where new faces are looked for; all zero: everywhere
};

// Chooses among the faces found in an image of this size: may reorder them and lower their number.
using DetectCallback = std::function<void(cv_detection_result_t* detections, int* count, int width, int height)>;

// The size for the detector that creation flags ask for: the first set bit in the order 0x80, 0x08, 0x02, 0x04, 0x10,
// 0x20, 0x40.
int SearchSizeFromFlags(uint32_t flags);

struct FaceSearch {
  // With a second detector, its boxes judge the faces of the first.
  FaceDetector* detector;
  FaceDetector* second_detector = nullptr;
  int resize_mode = 0;
  DetectCallback callback{};

  struct Result {
    WorkingImage image;  // what the detector saw
    cv_rect_t region{};  // of the frame, when `cropped`
    bool cropped = false;
    std::unique_ptr<cv_detection_result_t[]> faces;
    int count = 0;
  };
  // Throws when the frame cannot be prepared or a detector fails.
  Result Find(const cv_image_t& frame, const track_param& param) const;

  // Nothing while `tracker` follows `limit` faces and is sure of them.
  template <class R>
  void Run(const cv_image_t& frame, const track_param& param, int limit, TrackerBase<R>& tracker) const {
    if (tracker.GetTargetCount() >= static_cast<size_t>(limit) && !tracker.IsInDoubt()) return;
    const Result found = Find(frame, param);
    if (found.count > 0)
      tracker.AddTargets(&found.image.get(), found.faces.get(), found.count, limit, &frame, param.orientation,
                         found.cropped ? &found.region : nullptr);
    tracker.EndDoubt();
  }
};

}  // namespace kvsdk
