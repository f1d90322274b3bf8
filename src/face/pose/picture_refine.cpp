#include "face/pose/picture_refine.h"

#include <algorithm>
#include <cmath>

#include "base/errors.h"
#include "face/align/crop.h"
#include "face/common/outputs.h"
#include "face/common/package.h"
#include "face/common/refusal.h"
#include "face/common/turned_box.h"

namespace kvsdk {

// ---- The network ----

PatchNetwork::PatchNetwork(protector::ModelLoader& package, const char* name) : network_(LoadNetwork(package, name)) {
  if (!network_) throw core::CV_Common_Exception(CV_E_MODEL_FAILED);
  const auto shape = network_->GetInputDimension(0);
  const int channels = shape[1], height = shape[2], width = shape[3];
  Require(channels == 1 || channels == 3,
          "!\"fast_align_getZscore_rarc_deep only can process 1 or 3 channels model input!\"");
  Require(width == height && width > 0, "input_w == input_h");
}

PatchNetwork::Blobs PatchNetwork::Run(const cv_image_t* image, const std::vector<cv_rect_t>& rects,
                                      const std::vector<float>& degrees, float ratio, Crops* crops) const {
  Require(rects.size() == degrees.size(), "rects.size() == degrees.size()", CV_E_INVALID_ARGUMENT);
  auto shape = network_->GetInputDimension(0);
  shape[0] = static_cast<int>(rects.size());
  crops->clear();
  for (size_t i = 0; i < rects.size(); ++i) crops->push_back(TurnedSquareAround(rects[i], ratio, degrees[i], shape[3]));
  const std::unique_ptr<float[]> patches = CutPatches(image, *crops, shape, {});
  Blobs inputs;
  inputs.emplace_back(patches.get(), shape);
  return network_->Run(inputs, false);
}

// ---- Roll ----

Pose::Pose(protector::ModelLoader& package) : network_(package, "pose") {
  static constexpr JsonField<Pose> kFields[] = {
      {"rotate_cls_threshold", Required<&Pose::rotate_cls_threshold>},
      {"expand_ratio", Required<&Pose::expand_ratio>},
  };
  if (!ReadSettings<Pose>(package, "param", kFields, *this)) throw core::CV_Common_Exception(CV_E_MODEL_FAILED);
}

int Pose::GetRoll(const cv_image_t* image, const std::vector<cv_rect_t>& rects, std::vector<float>& degrees) const {
  if (rects.empty()) return CV_E_INVALID_ARGUMENT;
  if (const int code = CheckImage("GetRoll", image)) return code;
  PatchNetwork::Crops crops;
  const PatchNetwork::Blobs outputs = network_.Run(image, rects, degrees, expand_ratio, &crops);
  const int count = static_cast<int>(rects.size());
  Require(outputs.size() == 1, "output_blobs.size() == 1", CV_E_OPERATION_FAILED);
  Require(outputs[0].num() == count, "output_blobs[0].num() == target_count", CV_E_OPERATION_FAILED);
  const FaceOutput scores(outputs[0], count, 1);
  for (size_t i = 0; i < degrees.size(); ++i)
    CorrectRoll(scores[static_cast<int>(i)], rotate_cls_threshold, &degrees[i]);
  return CV_OK;
}

// ---- Refine ----

Refine::Refine(protector::ModelLoader& package) : network_(package, "refine") {
  // These are looked at only for a network that tells the angle.
  static constexpr JsonField<Refine> kFields[] = {
      {"has_rotate", IfSameKind<&Refine::has_rotate>},
      {"rotate_type",
       [](const Json& value, Refine& refine) {
         if (refine.has_rotate) refine.rotate_type = value.Text();
         return !refine.has_rotate || refine.rotate_type == "cls" || refine.rotate_type == "reg";
       }},
      {"rotate_cls_threshold",
       [](const Json& value, Refine& refine) {
         return refine.rotate_type != "cls" || Required<&Refine::rotate_cls_threshold>(value, refine);
       }},
      {"angle_range",
       [](const Json& value, Refine& refine) {
         return !refine.has_rotate || Required<&Refine::angle_range>(value, refine);
       }},
      {"roll_smooth_threshold",
       [](const Json& value, Refine& refine) {
         return !refine.has_rotate || Required<&Refine::roll_smooth_threshold>(value, refine);
       }},
      {"expand_ratio", Required<&Refine::expand_ratio>},
      {"low_threshold", Required<&Refine::low_threshold>},
      {"high_threshold", Required<&Refine::high_threshold>},
  };
  if (!ReadSettings<Refine>(package, "param", kFields, *this)) throw core::CV_Common_Exception(CV_E_MODEL_FAILED);
  if (rotate_type != "cls") return;
  class_count_ = network_.ClassCount(2);
  if (class_count_ < 1) throw core::CV_Common_Exception("rotation without classes", CV_E_MODEL_FAILED);
  angle_step = 2 * angle_range / static_cast<float>(class_count_);
}

int Refine::GetRefine(const cv_image_t* image, const std::vector<cv_rect_t>& rects, const std::vector<float>& angles,
                      std::vector<refine_result>* results) const {
  if (rects.empty()) return CV_E_INVALID_ARGUMENT;
  if (const int code = CheckImage("GetRefine", image)) return code;
  PatchNetwork::Crops crops;
  const PatchNetwork::Blobs outputs = network_.Run(image, rects, angles, expand_ratio, &crops);
  const int count = static_cast<int>(rects.size());
  Require(outputs.size() == (has_rotate ? 3u : 2u), "output_blobs.size() == blob_count", CV_E_OPERATION_FAILED);
  Require(outputs[0].num() == count, "output_blobs[0].num() == target_count", CV_E_OPERATION_FAILED);
  const FaceOutput boxes(outputs[0], count, 4), scores(outputs[1], count, 1);
  const auto correction = [&](int i) -> float {
    if (!has_rotate) return 0;
    const std::span<const float> values = FaceOutput(outputs[2], count, std::max(class_count_, 1))[i];
    if (rotate_type == "reg") return values[0];
    const auto [best, probability] = BestClass(values);
    return probability > rotate_cls_threshold ? static_cast<float>(best - class_count_ / 2) * angle_step : 0;
  };

  std::vector<refine_result> refined(count);
  for (int i = 0; i < count; ++i) {
    const float *box = boxes[i].data(), *m = crops[i].image_to_crop;
    std::vector<imgbase::Point_<float>> centre = {{(box[0] + box[2]) / 2, (box[1] + box[3]) / 2}};
    imgbase::TransformPoints(crops[i].crop_to_image, centre, centre);
    const float scale = std::sqrt(m[0] * m[0] + m[1] * m[1]);
    const CentredBox face(centre[0].x, centre[0].y, (box[2] - box[0]) / scale, (box[3] - box[1]) / scale);
    float roll = has_rotate ? angles[i] + correction(i) : 0;
    if (roll >= 180)
      roll -= 360;
    else if (roll < -180)
      roll += 360;
    refined[i] = {face.ToRect(), face.UprightExtent(std::atan2(m[1], m[0])).ToRect(), scores[i][0], roll};
  }
  *results = std::move(refined);
  return CV_OK;
}

// ---- Both ----

int PictureRefine::Run(const cv_image_t* image, int orientation_steps, const cv_detection_result_t* faces, int count,
                       std::vector<refine_result>* results) const {
  std::vector<cv_rect_t> rects(count);
  std::transform(faces, faces + count, rects.begin(), [](const cv_detection_result_t& face) { return face.rect; });
  const int64_t turned = orientation_steps ? 360 - int64_t{90} * orientation_steps : 0;
  std::vector<float> angles(count, static_cast<float>(turned));
  if (const int code = pose_.GetRoll(image, rects, angles)) return code;
  if (const int code = refine_.GetRefine(image, rects, angles, results)) return code;
  std::erase_if(*results, [&](const refine_result& face) { return !(face.score >= refine_.low_threshold); });
  return CV_OK;
}

}  // namespace kvsdk

int cv_common_picture_refine_create(protector::ModelLoader* pose_package, protector::ModelLoader* refine_package,
                                    kvsdk::PictureRefine** refiner) {
  if (!pose_package || !refine_package || !refiner) return CV_E_INVALID_ARGUMENT;
  try {
    *refiner = new kvsdk::PictureRefine(*pose_package, *refine_package);
    return CV_OK;
  } catch (const kvsdk::core::CV_Common_Exception&) {
    return kvsdk::core::ResultOfException(CV_E_OPERATION_FAILED);
  }
}

int cv_common_picture_refine_process(kvsdk::PictureRefine* refiner, const cv_image_t* image, int orientation_steps,
                                     const cv_detection_result_t* faces, int count, kvsdk::refine_result** results,
                                     int* result_count) {
  if (!refiner) return CV_E_INVALID_HANDLE;
  if (!image || !faces || !results || !result_count || count < 1) return CV_E_INVALID_ARGUMENT;
  std::vector<kvsdk::refine_result> kept;
  if (const int code = refiner->Run(image, orientation_steps, faces, count, &kept)) return code;
  *results = kept.empty() ? nullptr : new kvsdk::refine_result[kept.size()];
  std::copy(kept.begin(), kept.end(), *results);
  *result_count = static_cast<int>(kept.size());
  return CV_OK;
}

void cv_common_picture_refine_destroy(kvsdk::PictureRefine* refiner) { delete refiner; }
