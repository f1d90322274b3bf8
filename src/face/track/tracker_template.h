// What the two trackers share that follow faces by template matching.
#pragma once

#include <utility>
#include <vector>

#include "face/track/tracker_base.h"

namespace kvsdk {

// A detection's box in the frame. `width` and `height` are those of the image that the detector saw.
cv_rect_t MapDetectionBox(const cv_rect_t& box, int width, int height, int quarter_turns, float scale,
                          const cv_rect_t* crop);

template <class R>
class TrackerTemplateBase : public TrackerBase<R> {
 public:
  // Whether the roll of new faces is estimated, or taken from the orientation of the image.
  bool GetRollEstimation() const { return roll_estimation_; }
  void SetRollEstimation(bool on) { roll_estimation_ = on; }

 protected:
  explicit TrackerTemplateBase(bool roll_estimation) : roll_estimation_(roll_estimation) {}

  // The detections that lie on no followed face, with their boxes in the frame.
  struct NewFaces {
    std::vector<cv_rect_t> boxes;
    typename TrackerBase<R>::Targets targets;
  };
  NewFaces FindNewFaces(const cv_image_t& image, const cv_detection_result_t* detections, int count, int quarter_turns,
                        float scale, const cv_rect_t* crop) {
    this->NoteImageSize(image);
    NewFaces faces;
    for (int i = 0; i < count; ++i) {
      const cv_rect_t box = MapDetectionBox(detections[i].rect, image.width, image.height, quarter_turns, scale, crop);
      if (this->IsFollowed(box, this->targets_.size())) continue;
      faces.boxes.push_back(box);
      faces.targets.emplace_back().detection = detections[i];
    }
    return faces;
  }

 private:
  bool roll_estimation_;
};

}  // namespace kvsdk
