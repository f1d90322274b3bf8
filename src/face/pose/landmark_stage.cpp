#include "face/pose/landmark_stage.h"

#include <algorithm>
#include <cmath>

#include "base/android_log.h"
#include "face/align/crop.h"
#include "face/common/outputs.h"
#include "face/common/package.h"

namespace kvsdk {

using imgbase::CropTransformPair;

bool AlignmentLandmarkBase::LoadNetwork(protector::ModelLoader& package, const char* name) {
  network_ = kvsdk::LoadNetwork(package, name);
  if (!network_) {
    base::PrintModelFailure("load net failed");
    return false;
  }
  shape_ = network_->GetInputDimension(0);
  const int items = shape_[0], channels = shape_[1], height = shape_[2], width = shape_[3];
  return Holds(channels == 1 || channels == 3,
               "!\"WarpPerspective_Align only can process 1 or 3 channels model input!\"") &&
         items > 0 && height > 0 && width > 0;
}

bool AlignmentLandmarkBase::Init(protector::ModelLoader& package) {
  if (!LoadNetwork(package, "align")) return false;
  static constexpr JsonField<AlignmentLandmarkBase> kFields[] = {
      {"is_int16", IfSameKind<&AlignmentLandmarkBase::is_int16>},
      {"is_int8", IfSameKind<&AlignmentLandmarkBase::is_int8>},
  };
  // Without settings the standard ones hold.
  ReadSettings<AlignmentLandmarkBase>(package, "param", kFields, *this);
  ReadSettings<InputSettings>(package, "param", kInputFields, input_);
  const int channels = shape_[1];
  if (!input_.Serves(channels, "model_channels_==norm_mean.size()&&model_channels_==norm_std.size()")) return false;
  if (!is_int8 && !is_int16) return true;
  input_ = {.normalize = InputSettings::kNone};
  return channels == 1;
}

bool AlignmentLandmarkBase::PlaceCrops(const cv_extra_landmarks_t* face, int key, Crops* crops) {
  constexpr int kFacePoints = 106;
  if (!face || !face->points || face->count < kFacePoints) return false;
  Points points(kFacePoints);
  std::transform(face->points, face->points + kFacePoints, points.begin(), [](const Point3f& point) {
    return imgbase::Point_<float>{point.x, point.y};
  });

  crops->resize(shape_[0]);
  for (int item = 0; item < shape_[0]; ++item) {
    const std::optional<PartRegion> region = GetPartRegion(item, points);
    if (!region) return false;
    const float width = static_cast<float>(shape_[3]), scale = width / region->side;
    float matrix[9];
    std::copy_n(face->affine_mat, 9, matrix);
    matrix[2] -= region->centre.x - region->side / 2;
    matrix[5] -= region->centre.y - region->side / 2;
    for (int i = 0; i < 6; ++i) matrix[i] *= scale;
    if (region->mirrored) {
      for (int i = 0; i < 3; ++i) matrix[i] = -matrix[i];
      matrix[2] += width;
    }
    CropTransformPair& crop = (*crops)[item];
    crop = CropTransform(matrix);
    if (!IsFinite(crop)) return false;
    if (region->steady && key >= 0) StabilizeItemRegion(item, key, *region, &crop);
  }
  return true;
}

void AlignmentLandmarkBase::StabilizeItemRegion(int item, int key, const PartRegion& region, CropTransformPair* crop) {
  constexpr float kStill = 0.1f;  // of the distance between the two points
  const auto [x, y] = region.centre;
  Points now = {{x - region.side / 2, y - region.side / 2}, {x, y}};
  imgbase::TransformPoints(crop->crop_to_image, now, now);

  const auto [found, is_new] = held_.try_emplace({item, key}, Held{now, *crop});
  if (is_new) return;
  Held& held = found->second;
  const Points& was = held.corner_and_centre;
  const auto distance = [](imgbase::Point_<float> a, imgbase::Point_<float> b) {
    return std::hypot(a.x - b.x, a.y - b.y);
  };
  const float moved = distance(now[0], was[0]) + distance(now[1], was[1]);
  if (static_cast<float>(moved / (distance(was[0], was[1]) + 0.1)) <= kStill)
    *crop = held.crop;
  else
    held = {now, *crop};
}

AlignmentLandmarkBase::Blobs AlignmentLandmarkBase::WarpNormalizeRun(const cv_image_t* image, const Crops& crops,
                                                                     std::vector<float>* mask) const {
  const int items = shape_[0], channels = shape_[1], height = shape_[2], width = shape_[3];
  const size_t size = size_t(channels) * height * width;
  std::vector<float> input(items * size);
  RequireOk(CutPatches(image, crops, shape_, input_, input.data()), "the image can be read");

  Blobs inputs;
  if (is_int8 || is_int16) {
    for (int item = 0; item < items; ++item)
      inputs.push_back(ToIntegers(&input[item * size], {1, channels, height, width},
                                  is_int16 ? sdk_cv::ELEMENT_TYPE_INT16 : sdk_cv::ELEMENT_TYPE_UINT8));
  } else {
    inputs.emplace_back(input.data(), shape_);
  }
  if (mask) inputs.emplace_back(mask->data(), items, 1, height, width);
  return RequireOutputs(network_->Run(inputs, false));
}

landmark_stage_result AlignmentLandmarkBase::DecodePoints(const Crops& crops, const Blobs& outputs) const {
  landmark_stage_result result;
  const int items = shape_[0];
  if (outputs[0].num() != items) return result;
  const FaceOutput values(outputs[0], items, 0);
  for (int item = 0; item < items; ++item) {
    Points points(values[item].size() / 2);
    for (size_t i = 0; i < points.size(); ++i) points[i] = {values[item][2 * i], values[item][2 * i + 1]};
    imgbase::TransformPoints(crops[item].crop_to_image, points, points);
    result.points.insert(result.points.end(), points.begin(), points.end());
  }
  return result;
}

bool AlignmentLandmarkBase::Align(const cv_image_t* image, const cv_extra_landmarks_t* face, int key,
                                  cv_landmark_result_t* result) {
  Crops crops;
  if (!PlaceCrops(face, key, &crops)) return false;
  const auto [points, scores] = DecodeOutput(crops, WarpNormalizeRun(image, crops));
  result->points = points.empty() ? nullptr : new Point3f[points.size()];
  std::transform(points.begin(), points.end(), result->points, [](const auto& point) {
    return Point3f{point.x, point.y, 0};
  });
  result->count = static_cast<int32_t>(points.size());
  result->occlusion = nullptr;
  result->extra = nullptr;
  result->point_values = nullptr;
  result->point_score = scores.size() > 0 ? scores[0] : 0;
  result->aux1 = scores.size() > 1 ? scores[1] : 0;
  return true;
}

}  // namespace kvsdk
