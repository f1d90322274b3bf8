#include "face/pose/iris_stage.h"

#include <algorithm>
#include <cmath>

#include "face/common/outputs.h"
#include "face/common/package.h"

namespace kvsdk {

bool AlignmentLandmarkIris::Init(protector::ModelLoader& package) {
  if (!AlignmentLandmarkBase::Init(package)) return false;
  shape_[0] = 2;  // eyes
  static constexpr JsonField<AlignmentLandmarkIris> kFields[] = {
      {"iris_thr_", [](const Json& value, AlignmentLandmarkIris& iris) {
         const float threshold = static_cast<float>(value.Number());
         if (threshold > 0 && threshold < 1) iris.threshold_ = threshold;
         return true;
       }}};
  return ReadSettings<AlignmentLandmarkIris>(package, "param", kFields, *this);
}

std::optional<AlignmentLandmarkBase::PartRegion> AlignmentLandmarkIris::GetPartRegion(int item,
                                                                                      const Points& face) const {
  // For each eye: its centre, its corner at the nose, the same of the other eye, a point of the brow above.
  constexpr int kPoints[2][4] = {{74, 55, 58, 35}, {77, 58, 55, 40}};
  const auto& [middle, near, far, above] = kPoints[item];
  const imgbase::Point_<float> centre = face[middle];
  const float inner = 0.75f * face[near].x + 0.25f * face[far].x;
  const float side = std::max(2 * std::abs(inner - centre.x), centre.y - face[above].y);
  return PartRegion{.centre = centre, .side = side, .mirrored = item == 1};
}

landmark_stage_result AlignmentLandmarkIris::DecodeOutput(const Crops& crops, const Blobs& outputs) const {
  landmark_stage_result result = DecodePoints(crops, outputs);
  if (outputs.size() != 2 || outputs[1].count < 3) return result;
  const float* scores = Floats(outputs[1], 3);  // two values per eye, of which the first counts
  for (int eye : {0, 1}) result.scores.push_back(RemapScoreAtThreshold(scores[2 * eye], threshold_));
  return result;
}

}  // namespace kvsdk

int cv_common_alignment_landmark_iris_create(protector::ModelLoader* loader, kvsdk::AlignmentLandmarkBase** stage) {
  return kvsdk::CreateFromPackage<kvsdk::AlignmentLandmarkIris>(loader, stage);
}

int cv_common_alignment_landmark_iris_set_flag(kvsdk::AlignmentLandmarkBase* stage, unsigned value) {
  if (!stage) return CV_E_INVALID_HANDLE;
  stage->input_flag = value;
  return CV_OK;
}

int cv_common_alignment_iris_align(kvsdk::AlignmentLandmarkBase* stage, const cv_image_t* image,
                                   const cv_extra_landmarks_t* landmarks, int key, cv_landmark_result_t* result) {
  if (!stage) return CV_E_INVALID_HANDLE;
  if (!landmarks || !landmarks->points || landmarks->count < 106 || !result) return CV_E_INVALID_ARGUMENT;
  if (const int code = stage->CheckImage(image)) return code;
  return stage->Align(image, landmarks, key, result) && result->count ? CV_OK : CV_E_OPERATION_FAILED;
}
