// What the two trackers share that follow faces by template matching.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "face/common/frame_part.h"
#include "face/track/template_core.h"
#include "face/track/tracker_base.h"

namespace kvsdk {

// The track_state in a result.
template <class R>
auto& StateOf(R& result) {
  if constexpr (requires { result.state; })
    return result.state;
  else
    return result;
}

template <class R>
class TrackerTemplateBase : public TrackerBase<R> {
 public:
  using typename TrackerBase<R>::Target;
  using typename TrackerBase<R>::Targets;

  // Whether the roll of new faces is estimated, or taken from the orientation of the image.
  bool GetRollEstimation() const { return roll_estimation_; }
  void SetRollEstimation(bool on) { roll_estimation_ = on; }

 protected:
  TrackerTemplateBase(std::unique_ptr<TemplateCore> core, bool roll_estimation)
      : core_(std::move(core)), roll_estimation_(roll_estimation) {}

  // The detections that no target follows as it should, with their boxes in the frame.
  struct NewFaces {
    std::vector<cv_rect_t> boxes;
    Targets targets;
  };
  NewFaces FindNewFaces(const cv_image_t& image, const cv_detection_result_t* detections, int count,
                        const FramePart& part) {
    this->NoteImageSize(image);
    std::vector<cv_rect_t> found;
    for (int i = 0; i < count; ++i) found.push_back(part.BoxInFrame(detections[i].rect));
    NewFaces faces;
    for (int i = 0; i < count; ++i) {
      Target target;
      target.detection = detections[i];
      if (this->IsFollowed(found, found[i], target.replaces)) continue;
      faces.boxes.push_back(found[i]);
      faces.targets.push_back(std::move(target));
    }
    return faces;
  }

  // Where the targets are now by their looks.
  std::vector<track_state> FindAgain(const cv_image_t* frame) {
    std::vector<track_state> states;
    for (Target& target : this->targets_) states.push_back(StateOf(target.result));
    core_->Track(frame, states);
    for (size_t i = 0; i < states.size(); ++i) this->NoteLikeness(this->targets_[i], states[i].score);
    return states;
  }

  // Makes `kept` the list of targets. The ones at the positions `sharp` are good enough to show how they look now.
  void Keep(const cv_image_t* frame, Targets& kept, const std::vector<size_t>& sharp) {
    std::vector<cv_rect_t> boxes;
    std::vector<float> angles;
    for (size_t i : sharp) {
      boxes.push_back(StateOf(kept[i].result).rect);
      angles.push_back(StateOf(kept[i].result).angle);
    }
    std::vector<track_state> fresh;
    core_->Init(frame, boxes, angles, fresh);
    for (size_t i = 0; i < sharp.size(); ++i) StateOf(kept[sharp[i]].result) = std::move(fresh[i]);
    this->targets_.swap(kept);
  }

  const std::unique_ptr<TemplateCore> core_;

 private:
  bool roll_estimation_;
};

}  // namespace kvsdk
