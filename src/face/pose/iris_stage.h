// The irises: points and a score for each eye.
#pragma once

#include "face/pose/landmark_stage.h"

namespace kvsdk {

class AlignmentLandmarkIris final : public AlignmentLandmarkBase {
 public:
  bool Init(protector::ModelLoader& package) override;

 protected:
  std::optional<PartRegion> GetPartRegion(int item, const Points& face) const override;
  landmark_stage_result DecodeOutput(const Crops& crops, const Blobs& outputs) const override;

 private:
  float threshold_ = 0.8f;  // the raw score that is reported as 0.8
};

}  // namespace kvsdk

// The stage as flat functions. A missing stage gives CV_E_INVALID_HANDLE, any other missing argument and fewer than 106
// points CV_E_INVALID_ARGUMENT, a refused image its code, and eyes that cannot be cut out CV_E_OPERATION_FAILED. A
// network that fails throws. The result goes back through ReleaseLandmarks.
int cv_common_alignment_landmark_iris_create(protector::ModelLoader* loader, kvsdk::AlignmentLandmarkBase** stage);
int cv_common_alignment_landmark_iris_set_flag(kvsdk::AlignmentLandmarkBase* stage, unsigned value);
int cv_common_alignment_iris_align(kvsdk::AlignmentLandmarkBase* stage, const cv_image_t* image,
                                   const cv_extra_landmarks_t* landmarks, int key, cv_landmark_result_t* result);
