#include "face/pose/pose.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "face/common/landmarks.h"
#include "face/common/outputs.h"
#include "face/common/package.h"

namespace posesdk {
namespace {

// Turns and scales the points onto the mean face, as x0, y0, x1 ... Returns by how many radians they were turned;
// nothing when they do not tell.
std::optional<float> FitOnto(std::span<const imgbase::Point_<float>> mean,
                             const std::vector<imgbase::Point_<float>>& points, std::vector<float>* fitted) {
  const auto is_first = [&](const auto& point) { return point.x == points[0].x && point.y == points[0].y; };
  if (std::all_of(points.begin(), points.end(), is_first)) return {};
  float to_mean[9], from_mean[9];
  imgbase::findNonreflectiveSimilarity(points.data(), mean.data(), static_cast<int>(points.size()), to_mean, from_mean);
  const float a = to_mean[0], b = to_mean[1], scale = std::sqrt(std::fma(a, a, b * b));
  if (!(scale > 0) || !std::isfinite(scale)) return {};
  for (const auto [x, y] : points) {
    fitted->push_back(std::fma(y, b, x * a) + to_mean[2]);
    fitted->push_back(std::fma(x, -b, y * a) + to_mean[5]);
  }
  const float angle = std::acos(std::clamp(a / scale, -1.f, 1.f));
  return b > 0 ? angle : -angle;
}

}  // namespace

bool Pose_106::Init(protector::ModelLoader& package) {
  model_ = kvsdk::LoadNetwork(package, "pose");
  if (!model_ || !kvsdk::Holds(model_->GetOutputDimension(0)[1] == 3, "output_size[1] == 3")) return false;
  using Points = std::vector<imgbase::Point_<float>>;
  static constexpr kvsdk::JsonField<Points> kFields[] = {{"mean_pose", kvsdk::ReadMeanPose}};
  if (!kvsdk::ReadSettings<Points>(package, "mean_pose", kFields, mean_pose_)) return false;
  const int inputs = model_->GetInputDimension(0)[1];
  return kvsdk::Holds(mean_pose_.size() >= 2, "mean_pose.size() >= 2") &&
         kvsdk::Holds(inputs == static_cast<int>(2 * mean_pose_.size()), "input_size[1] == input_buf.size()");
}

cv_result_t Pose_106::GetPose(std::vector<imgbase::Point_<float>>& points, cv_pose_t& pose) {
  if (points.size() != mean_pose_.size()) return kUnsupportedPointCount;
  std::vector<float> fitted;
  const std::optional<float> turned = FitOnto(mean_pose_, points, &fitted);
  if (!turned) return CV_E_INVALID_ARGUMENT;

  std::vector<protector::ShadowBlob> inputs;
  inputs.emplace_back(fitted.data(), 1, static_cast<int>(fitted.size()), 1, 1);
  const std::vector<protector::ShadowBlob> outputs = kvsdk::RequireOutputs(model_->Run(inputs, false));
  const float* out = kvsdk::Floats(outputs[0], 3);
  const auto degrees = [](float radians) { return -radians * 180 / 3.1415925f; };
  pose = {degrees(out[1]), degrees(out[0]), degrees(out[2] + *turned)};
  return CV_OK;
}

bool Pose_21::Init(protector::ModelLoader& package) {
  model_ = kvsdk::LoadNetwork(package, "headpose");
  if (!model_) return false;
  const auto [n, c, h, w] = model_->GetInputDimension(0);
  return int64_t{n} * c * h * w == 42;
}

cv_result_t Pose_21::GetPose(std::vector<imgbase::Point_<float>>& points, cv_pose_t& pose) {
  static constexpr imgbase::Point_<float> kMeanFace[] = {
      {13.7033f, 16.671f},  {30.4758f, 12.5936f}, {49.4828f, 17.0663f}, {77.3963f, 16.2806f}, {96.0747f, 11.1543f},
      {113.412f, 14.3097f}, {22.765f, 29.7737f},  {47.6365f, 30.3461f}, {80.6844f, 29.6988f}, {105.275f, 28.1353f},
      {48.1454f, 65.2725f}, {64.8271f, 73.7766f}, {81.1373f, 64.8805f}, {64.7944f, 84.6744f}, {65.2175f, 92.9841f},
      {65.4613f, 104.054f}, {34.9618f, 28.0176f}, {92.3712f, 26.8753f}, {63.75f, 63.75f},     {36.5422f, 92.8654f},
      {87.956f, 91.9989f}};
  if (points.size() == 106) {
    std::transform(kPoints21From106.begin(), kPoints21From106.end(), points.begin(), [&](PointMix mix) {
      const auto &a = points[mix.a], &b = points[mix.b];  // behind the places that are written
      return imgbase::Point_<float>{(a.x + b.x) / 2, (a.y + b.y) / 2};
    });
    points.resize(21);
  }
  if (points.size() != 21) return kUnsupportedPointCount;
  std::vector<float> fitted;
  const std::optional<float> turned = FitOnto(kMeanFace, points, &fitted);
  if (!turned) return CV_E_INVALID_ARGUMENT;

  for (float& value : fitted) value = (value - 64) / 128;
  std::vector<protector::ShadowBlob> inputs;
  inputs.emplace_back(fitted.data(), model_->GetInputDimension(0));
  kvsdk::RequireOutputs(model_->Run(inputs, false));
  const protector::ShadowBlob angles = model_->GetBlobByName("ip3", false);
  const float* out = kvsdk::Floats(angles, 2);
  const auto degrees = [](float radians) { return radians * 180 / 3.14159f; };
  pose = {degrees(out[0]), degrees(out[1]), degrees(-*turned)};
  return CV_OK;
}

}  // namespace posesdk

int cv_face_calcpose_cnn_create(protector::ModelLoader* package, posesdk::PoseBase** estimator) {
  return kvsdk::CreateFromPackage<posesdk::Pose_106>(package, estimator);
}

int cv_face_calcpose_ann_create(protector::ModelLoader* package, posesdk::PoseBase** estimator) {
  return kvsdk::CreateFromPackage<posesdk::Pose_21>(package, estimator);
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
