/*
 * Follows faces by template matching and has `refine_` check the boxes before they count. New
 * detections get a starting roll, are refined, and can become targets if their score reaches the
 * low threshold. In later frames Track finds the targets again, refines their boxes, drops weak
 * and doubled ones and renews the templates of those with a high score. The smoothers, one for
 * each identity, are fed by both paths and removed in Track once their target is gone.
 */
#include "face/track/tracker_universal.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "face/common/refusal.h"
#include "face/common/turned_box.h"

namespace kvsdk {

// ---- Roll ----

float RollSmoother::Step(float roll, float jump) {
  constexpr float kFresh = 0.17317073f;  // a low pass of 1 Hz at 30 frames a second
  const float sine = static_cast<float>(std::sin(Radians(roll))), cosine = static_cast<float>(std::cos(Radians(roll)));
  // Sine and cosine are blended instead of degrees, so that 359 and 1 meet near 0 and not at 180.
  const auto blend = [&](float& held, float value) { held = started_ ? held + kFresh * (value - held) : value; };
  blend(sine_, sine);
  blend(cosine_, cosine);
  started_ = true;
  // The shorter way round counts: from 170 to -170 is 20 degrees, not 340. After a jump the roll
  // is returned as it came and the next step starts the blend anew.
  const float apart = std::abs(roll - last_roll_);
  if (std::abs(last_roll_) <= 180 && std::min(apart, 360 - apart) > jump) started_ = false;
  last_roll_ = roll;
  return started_ ? static_cast<float>(std::atan2(sine_, cosine_) * 180 / std::numbers::pi) : roll;
}

float TrackerTemplateUniversal::SmoothRoll(uint64_t id, float roll) {
  return smoothers_[id].Step(roll, refine_->angle_step * 1.1f);
}

// ---- Tracker ----

TrackerTemplateUniversal::TrackerTemplateUniversal(std::unique_ptr<Pose> pose, std::unique_ptr<Refine> refine,
                                                   std::unique_ptr<TemplateCore> core)
    : TrackerTemplateBase(std::move(core), false), pose_(std::move(pose)), refine_(std::move(refine)) {}

int TrackerTemplateUniversal::AddTargets(const cv_image_t* image, cv_detection_result_t* detections, int count,
                                         int limit, const cv_image_t* frame, int quarter_turns, const cv_rect_t* crop) {
  auto [boxes, targets] = FindNewFaces(*image, detections, count, {*image, quarter_turns, *frame, crop});
  if (boxes.empty()) return 0;
  std::vector<float> angles(boxes.size(), static_cast<float>((360 - 90 * quarter_turns) % 360));
  if (GetRollEstimation()) RequireOk(pose_->GetRoll(frame, boxes, angles), "the roll is found");
  std::vector<refine_result> refined;
  RequireOk(refine_->GetRefine(frame, boxes, angles, &refined), "the faces are refined");

  for (size_t i = 0; i < boxes.size(); ++i) {
    boxes[i] = refined[i].oriented_rect;
    angles[i] = refined[i].roll;
    targets[i].detection.rect = refined[i].rect;
  }
  std::vector<track_state> states;
  // Started for the whole batch, so that states, refined faces and targets share their positions;
  // weak faces are left out below.
  core_->Init(frame, boxes, angles, states);
  int added = 0;
  for (size_t i = 0; i < targets.size(); ++i) {
    if (refined[i].score < refine_->low_threshold) continue;
    targets[i].result = std::move(states[i]);
    added += Append(std::move(targets[i]), limit);
  }
  for (const Target& target : targets_) SmoothRoll(target.id, target.result.angle);
  return added;
}

void TrackerTemplateUniversal::Track(const cv_image_t* frame) {
  const std::vector<track_state> states = FindAgain(frame);
  if (states.empty()) return;
  std::vector<cv_rect_t> boxes;
  std::vector<float> angles;
  for (const track_state& state : states) {
    boxes.push_back(state.rect);
    angles.push_back(state.angle);
  }
  std::vector<refine_result> refined;
  RequireOk(refine_->GetRefine(frame, boxes, angles, &refined), "the faces are refined");

  // A copy, so that the old list survives if making new templates throws.
  Targets targets = targets_, kept;
  std::vector<size_t> sharp;
  for (size_t i = 0; i < targets.size(); ++i) {
    Target& target = targets[i];
    track_state& state = target.result;
    const auto& [oriented_rect, rect, score, roll] = refined[i];
    // Box and roll stand still while they hardly move.
    if (!(Overlap(rect, target.detection.rect) > core_->iou_smooth_threshold)) {
      // Both boxes change together. Later frames are compared with the box adopted last, so a slow
      // drift adds up until it counts.
      state.rect = oriented_rect;
      target.detection.rect = rect;
    }
    if (score < refine_->low_threshold || IsAmong(kept, target.detection.rect)) continue;
    const bool turned = std::abs(angles[i] - roll) >= refine_->roll_smooth_threshold;
    state.angle = SmoothRoll(target.id, turned ? roll : angles[i]);
    state.score = score;
    // Taken before the push, the size is the position the target will have. Faces between the
    // thresholds stay, but their templates are not renewed.
    if (score > refine_->high_threshold) sharp.push_back(kept.size());
    kept.push_back(std::move(target));
  }
  Keep(frame, kept, sharp);
  // Done after Keep, when targets_ is the new list; without it the smoothers of lost faces would
  // pile up.
  std::erase_if(smoothers_, [&](const auto& smoother) {
    return std::ranges::none_of(targets_, [&](const Target& target) { return target.id == smoother.first; });
  });
}

std::unique_ptr<TrackerBase<track_state>> TrackerTemplateUniversalFactory::Create() {
  auto pose = std::make_unique<Pose>(*pose_model);
  auto refine = std::make_unique<Refine>(*refine_model);
  return std::make_unique<TrackerTemplateUniversal>(std::move(pose), std::move(refine),
                                                    std::make_unique<TemplateCore>(*template_model));
}

}  // namespace kvsdk
