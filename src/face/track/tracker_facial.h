// Follows faces by template matching and fits their landmarks anew in every frame. The landmarks tell where the face
// is, how it is turned and whether it is still there.
#pragma once

#include <memory>
#include <vector>

#include "face/align/aligner.h"
#include "face/track/template_core.h"
#include "face/track/tracker_template.h"
#include "sdk_model/model_loader.h"

namespace kvsdk {

// Where a face lies by its landmarks.
struct RotatedFaceRect {
  cv_rect_t box;   // around the face, turned by `roll` about its centre
  cv_rect_t rect;  // the upright box around the landmarks
  float roll;      // degrees
};
// The roll is that of the affine fit onto the mean pose, which has no more points than the landmarks.
RotatedFaceRect GetRotatedFaceRect(const AlignerBase::Points& mean_pose, const std::vector<Point3f>& landmarks);

class TrackerTemplateFacial final : public TrackerTemplateBase<template_facial_result> {
 public:
  // Throws CV_Common_Exception with code CV_E_MODEL_FAILED for an aligner without a mean pose that its landmarks can be
  // fitted to.
  TrackerTemplateFacial(std::unique_ptr<AlignerBase> aligner, std::unique_ptr<TemplateCore> core);

  int AddTargets(const cv_image_t* image, cv_detection_result_t* detections, int count, int limit,
                 const cv_image_t* frame, int quarter_turns, const cv_rect_t* crop) override;
  void Track(const cv_image_t* frame) override;
  int GetPointsCount() override { return aligner_->GetPointsCount(); }

  AlignerBase* GetAligner() override { return aligner_.get(); }

 private:
  void Align(const cv_image_t* frame, const std::vector<cv_rect_t>& boxes, const std::vector<float>& angles,
             Targets& targets);
  bool IsFace(const Target& target) const;  // by the landmarks fitted last

  std::unique_ptr<AlignerBase> aligner_;
  AlignerBase::Points mean_pose_;
};

// The packages are needed until the last call of Create.
struct TrackerTemplateFacialFactory final : TrackerBaseFactory<template_facial_result> {
  TrackerTemplateFacialFactory(protector::ModelLoader* aligner_model, protector::ModelLoader* template_model,
                               int aligner_flags)
      : aligner_model(aligner_model), template_model(template_model), aligner_flags(aligner_flags) {}

  std::unique_ptr<TrackerBase<template_facial_result>> Create() override;

  protector::ModelLoader *aligner_model, *template_model;
  int aligner_flags;  // of AlignerOcclusion
};

}  // namespace kvsdk
