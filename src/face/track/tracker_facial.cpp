/*
 * Matching says roughly where a face is, landmarks are fitted in that crop, and their geometry
 * becomes the state that the next matching starts from. Boxes, angles, states and targets run in
 * parallel by index, so faces that fail are skipped and not erased until the end. Track fits a
 * copy of the targets and hands over the survivors last, so a fit that throws leaves the held ones
 * alone.
 */
#include "face/track/tracker_facial.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

#include "base/errors.h"
#include "face/align/aligner_occlusion.h"
#include "face/common/turned_box.h"

namespace kvsdk {
namespace {

// Needs at least one point, as the extremes of an empty range are undefined.
cv_rect_t BoxAround(const AlignerBase::Points& points) {
  const auto [left, right] = std::ranges::minmax(points, {}, &imgbase::Point_<float>::x);
  const auto [top, bottom] = std::ranges::minmax(points, {}, &imgbase::Point_<float>::y);
  return {RoundPixel(left.x), RoundPixel(top.y), RoundPixel(right.x), RoundPixel(bottom.y)};
}

}  // namespace

RotatedFaceRect GetRotatedFaceRect(const AlignerBase::Points& mean_pose, const std::vector<Point3f>& landmarks) {
  AlignerBase::Points points;
  // Reads as many landmarks as the mean pose has points, which IsFace ensures beforehand; further
  // landmarks are left out.
  for (size_t i = 0; i < mean_pose.size(); ++i) points.push_back({landmarks[i].x, landmarks[i].y});
  float fit[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
  imgbase::findAffineTransform(points, mean_pose, fit);
  RotatedFaceRect face;
  // Scale cancels out: a first row of 0.5, 0.5 gives 45 degrees, and so does 2, 2.
  face.roll = static_cast<float>(std::atan2(fit[1], fit[0]) * 180 / std::numbers::pi);
  face.rect = BoxAround(points);

  // The box that the landmarks fill when the face is turned upright.
  const CentredBox upright(face.rect);
  const float centre[2] = {upright.x, upright.y};
  float turn[9], turn_back[9];
  imgbase::MakeRotationMatrices(centre, turn, turn_back, static_cast<float>(Radians(face.roll)), 1);
  imgbase::TransformPoints(turn, points, points);
  CentredBox box(BoxAround(points));
  // The box found after turning is seldom centred on the pivot. Its centre is turned back into the
  // image, while its width and height stay those of the upright face.
  AlignerBase::Points middle = {{box.x, box.y}};
  imgbase::TransformPoints(turn_back, middle, middle);
  box.x = middle[0].x;
  box.y = middle[0].y;
  face.box = box.ToRect();
  return face;
}

TrackerTemplateFacial::TrackerTemplateFacial(std::unique_ptr<AlignerBase> aligner, std::unique_ptr<TemplateCore> core)
    : TrackerTemplateBase(std::move(core), true), aligner_(std::move(aligner)), mean_pose_(aligner_->GetMeanPose()) {
  // The comparison works across signs, so a negative point count is refused instead of turning
  // into a huge number.
  if (mean_pose_.empty() || std::cmp_greater(mean_pose_.size(), aligner_->GetPointsCount()))
    throw core::CV_Common_Exception("points_array.size() >= meanpose.size()", CV_E_MODEL_FAILED);
}

void TrackerTemplateFacial::Align(const cv_image_t* frame, const std::vector<cv_rect_t>& boxes,
                                  const std::vector<float>& angles, Targets& targets) {
  std::vector<landmarks_result*> results;
  for (Target& target : targets) results.push_back(&target.result);
  aligner_->AlignRotatedRects(frame, boxes, angles, results.data());
}

// The point count matters as much as the score, since GetRotatedFaceRect indexes the landmarks by
// the size of the mean pose.
bool TrackerTemplateFacial::IsFace(const Target& target) const {
  return target.result.score >= aligner_->GetAlignThreshold() && target.result.points.size() >= mean_pose_.size();
}

int TrackerTemplateFacial::AddTargets(const cv_image_t* image, cv_detection_result_t* detections, int count, int limit,
                                      const cv_image_t* frame, int quarter_turns, const cv_rect_t* crop) {
  auto [boxes, targets] = FindNewFaces(*image, detections, count, {*image, quarter_turns, *frame, crop});
  if (boxes.empty()) return 0;

  // The angle undoes the turn of the detector's image: one quarter turn gives 270 degrees, none
  // gives 360, a full circle.
  std::vector<float> angles(boxes.size(), static_cast<float>(360 - 90 * quarter_turns));
  if (GetRollEstimation()) core_->EstimateRoll(frame, boxes, angles);
  std::vector<track_state> states;
  core_->Init(frame, boxes, angles, states);
  // Matching in the very frame the look was taken from lets the network adjust the detector's box
  // before landmarks are fitted in it.
  core_->Track(frame, states);
  for (size_t i = 0; i < boxes.size(); ++i) boxes[i] = states[i].rect;
  Align(frame, boxes, angles, targets);

  // From here on the landmarks say where the faces are.
  for (size_t i = 0; i < targets.size(); ++i) {
    if (!IsFace(targets[i])) continue;
    const RotatedFaceRect face = GetRotatedFaceRect(mean_pose_, targets[i].result.points);
    boxes[i] = face.box;
    angles[i] = face.roll;
    targets[i].detection.rect = face.rect;
  }
  // Takes the look again from the boxes the landmarks gave. The states already exist, so they keep
  // the score from the matching above.
  core_->Init(frame, boxes, angles, states);
  int added = 0;
  for (size_t i = 0; i < targets.size(); ++i) {
    if (!IsFace(targets[i])) continue;
    template_facial_result& face = targets[i].result;
    face.state = std::move(states[i]);
    // These two are what Track compares the next match with to decide whether the crop may stay.
    face.fitted_box = boxes[i];
    face.fitted_bound = targets[i].detection.rect;
    added += Append(std::move(targets[i]), limit);
  }
  return added;
}

void TrackerTemplateFacial::Track(const cv_image_t* frame) {
  const std::vector<track_state> states = FindAgain(frame);
  if (states.empty()) return;

  // A face that hardly moves keeps its crop, so that its landmarks stand still.
  Targets targets = targets_, kept;
  std::vector<cv_rect_t> boxes;
  std::vector<float> angles;
  for (size_t i = 0; i < targets.size(); ++i) {
    template_facial_result& face = targets[i].result;
    // The comparison is with the match at the last change of crop, not with the previous frame, so
    // slow drift adds up until the crop follows. With bilateral smoothing it follows in every
    // frame.
    if (core_->use_bilateral_smooth ||
        !(Overlap(states[i].bound_rect, face.fitted_bound) > core_->iou_smooth_threshold)) {
      face.fitted_box = states[i].rect;
      face.fitted_bound = states[i].bound_rect;
    }
    boxes.push_back(face.fitted_box);
    // The angle is always the current one, even when the box is held.
    angles.push_back(states[i].angle);
  }
  Align(frame, boxes, angles, targets);

  // Of two targets that have come to lie on one face, the one stays that the face looks more like.
  std::vector<RotatedFaceRect> faces(targets.size());
  std::vector<size_t> ranked, owners, sharp;
  for (size_t i = 0; i < targets.size(); ++i) {
    if (!IsFace(targets[i])) continue;
    faces[i] = GetRotatedFaceRect(mean_pose_, targets[i].result.points);
    ranked.push_back(i);
  }
  // Ranks by the score of the matching, not of the landmarks; equal scores keep the order of the
  // list.
  std::ranges::stable_sort(ranked, std::greater(), [&](size_t i) { return states[i].score; });
  for (size_t i : ranked)
    if (std::ranges::none_of(owners, [&](size_t j) { return IsSameFace(faces[i].rect, faces[j].rect); }))
      owners.push_back(i);
  // Puts the survivors back in list order: scores 0.7, 0.9 and 0.8 rank as 1, 2, 0, and if 2 lies
  // on 1, the owners 1, 0 become 0, 1.
  std::ranges::sort(owners);

  for (size_t i : owners) {
    Target& target = targets[i];
    const RotatedFaceRect& face = faces[i];
    target.detection.rect = face.rect;
    track_state& state = target.result.state;
    // Small differences keep the angle of the crop, so the state does not tremble with the
    // landmarks: with a threshold of 10, a crop at 30 stays at 30 for a roll of 34 and goes to 42
    // for one of 42.
    const bool turned = std::abs(angles[i] - face.roll) >= aligner_->GetRollSmoothThreshold();
    state.rect = face.box;
    state.angle = turned ? face.roll : angles[i];
    state.score = states[i].score;
    // Notes the place in the new list, so it has to come before the target is added.
    if (target.result.score > aligner_->GetQualityThreshold()) sharp.push_back(kept.size());
    kept.push_back(std::move(target));
  }
  Keep(frame, kept, sharp);
}

std::unique_ptr<TrackerBase<template_facial_result>> TrackerTemplateFacialFactory::Create() {
  // Both package pointers are dereferenced at each call and must not be null.
  auto aligner = std::make_unique<AlignerOcclusion>(*aligner_model, aligner_flags);
  return std::make_unique<TrackerTemplateFacial>(std::move(aligner), std::make_unique<TemplateCore>(*template_model));
}

}  // namespace kvsdk
