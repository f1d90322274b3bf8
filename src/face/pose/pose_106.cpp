#include <algorithm>
#include <cmath>

#include "face/common/outputs.h"
#include "face/common/package.h"
#include "face/pose/pose.h"

namespace posesdk {

bool Pose_106::Init(protector::ModelLoader& package) {
  model_ = kvsdk::LoadNetwork(package, "pose");
  if (!model_ || model_->GetOutputDimension(0)[1] != 3) return false;
  using Points = std::vector<imgbase::Point_<float>>;
  static constexpr kvsdk::JsonField<Points> kFields[] = {
      {"mean_pose", [](const kvsdk::Json& value, Points& pose) { return kvsdk::ReadPoints(value, pose); }}};
  return kvsdk::ReadSettings<Points>(package, "mean_pose", kFields, mean_pose_) && mean_pose_.size() >= 2 &&
         model_->GetInputDimension(0)[1] == static_cast<int>(2 * mean_pose_.size());
}

cv_result_t Pose_106::GetPose(std::vector<imgbase::Point_<float>>& points, cv_pose_t& pose) {
  const size_t count = mean_pose_.size();
  if (points.size() != count) return kUnsupportedPointCount;

  float to_mean[9], from_mean[9];
  imgbase::findNonreflectiveSimilarity(points.data(), mean_pose_.data(), static_cast<int>(count), to_mean, from_mean);
  const float a = to_mean[0], b = to_mean[1], scale = std::sqrt(std::fma(a, a, b * b));
  if (!(scale > 0) || !std::isfinite(scale)) return CV_E_INVALID_ARGUMENT;

  std::vector<float> fitted;
  for (const auto [x, y] : points) {
    fitted.push_back(std::fma(y, b, x * a) + to_mean[2]);
    fitted.push_back(std::fma(x, -b, y * a) + to_mean[5]);
  }
  std::vector<protector::ShadowBlob> inputs;
  inputs.emplace_back(fitted.data(), protector::ShadowBlob::shape_t{1, static_cast<int>(fitted.size()), 1, 1});
  const std::vector<protector::ShadowBlob> outputs = model_->Run(inputs, false);
  if (outputs.empty() || outputs[0].count < 3) return CV_E_OPERATION_FAILED;
  const float* out = kvsdk::Floats(outputs[0], 3);

  const float turned = std::acos(std::clamp(a / scale, -1.f, 1.f));
  const float roll = b > 0 ? out[2] + turned : out[2] - turned;
  const auto degrees = [](float radians) { return -radians * 180 / 3.1415925f; };
  pose = {degrees(out[1]), degrees(out[0]), degrees(roll)};
  return CV_OK;
}

}  // namespace posesdk

int cv_face_calcpose_cnn_create(protector::ModelLoader* package, posesdk::PoseBase** estimator) {
  return kvsdk::CreateFromPackage<posesdk::Pose_106>(package, estimator);
}

cv_result_t cv_face_calcpose_get_pose(posesdk::PoseBase* estimator, const cv_point2_t* points, int count,
                                      cv_pose_t* pose) {
  if (!estimator) return CV_E_INVALID_HANDLE;
  if (!points || !pose || count < 0) return CV_E_INVALID_ARGUMENT;
  std::vector<imgbase::Point_<float>> list(count);
  std::transform(points, points + count, list.begin(), [](cv_point2_t point) {
    return imgbase::Point_<float>{point.x, point.y};
  });
  return estimator->GetPose(list, *pose);
}

void cv_face_calcpose_destroy(posesdk::PoseBase* estimator) { delete estimator; }
