// Follows faces by template matching alone, without landmarks: a second network judges and corrects every box.
#pragma once

#include <map>
#include <memory>

#include "face/pose/picture_refine.h"
#include "face/track/template_core.h"
#include "face/track/tracker_template.h"
#include "sdk_model/model_loader.h"

namespace kvsdk {

// Evens out the roll of one face over the last frames. A jump is followed at once.
class RollSmoother {
 public:
  // Degrees. Steps above `jump` are jumps.
  float Step(float roll, float jump);

 private:
  bool started_ = false;
  float sine_ = 0, cosine_ = 0;
  float last_roll_ = 360;  // as it came; 360: none yet
};

class TrackerTemplateUniversal final : public TrackerTemplateBase<track_state> {
 public:
  TrackerTemplateUniversal(std::unique_ptr<Pose> pose, std::unique_ptr<Refine> refine,
                           std::unique_ptr<TemplateCore> core);

  int AddTargets(const cv_image_t* image, cv_detection_result_t* detections, int count, int limit,
                 const cv_image_t* frame, int quarter_turns, const cv_rect_t* crop) override;
  void Track(const cv_image_t* frame) override;
  int GetPointsCount() override { return 0; }

 private:
  float SmoothRoll(uint64_t id, float roll);

  std::unique_ptr<Pose> pose_;
  std::unique_ptr<Refine> refine_;
  std::map<uint64_t, RollSmoother> smoothers_;  // by identity
};

// The packages are needed until the last call of Create.
struct TrackerTemplateUniversalFactory final : TrackerBaseFactory<track_state> {
  TrackerTemplateUniversalFactory(protector::ModelLoader* pose_model, protector::ModelLoader* refine_model,
                                  protector::ModelLoader* template_model)
      : pose_model(pose_model), refine_model(refine_model), template_model(template_model) {}

  std::unique_ptr<TrackerBase<track_state>> Create() override;

  protector::ModelLoader *pose_model, *refine_model, *template_model;
};

}  // namespace kvsdk
