// Head pose from landmarks.
#pragma once

#include <memory>
#include <vector>

#include "cv_face.h"
#include "image/sdk_framework/geometry.h"
#include "sdk_model/model.h"
#include "sdk_model/model_loader.h"

namespace posesdk {

class PoseBase {
 public:
  virtual ~PoseBase() = default;
  // False when the package does not serve.
  virtual bool Init(protector::ModelLoader& package) = 0;
  // Any code but 0 says that the points do not tell the pose. Throws when the network fails. The pose stays then.
  virtual cv_result_t GetPose(std::vector<imgbase::Point_<float>>& points, cv_pose_t& pose) = 0;
};

// Fits the face onto a mean face; a network then tells the angles from how the points differ.
class Pose_106 final : public PoseBase {
 public:
  bool Init(protector::ModelLoader& package) override;
  cv_result_t GetPose(std::vector<imgbase::Point_<float>>& points, cv_pose_t& pose) override;

 private:
  std::unique_ptr<protector::CaffeModel> model_;
  std::vector<imgbase::Point_<float>> mean_pose_;
};

// The same with 21 points. Takes 106 as well, and leaves the 21 that it has made of them. Roll is that of the fit
// alone.
class Pose_21 final : public PoseBase {
 public:
  bool Init(protector::ModelLoader& package) override;
  cv_result_t GetPose(std::vector<imgbase::Point_<float>>& points, cv_pose_t& pose) override;

 private:
  std::unique_ptr<protector::CaffeModel> model_;
};

}  // namespace posesdk

// The estimators as flat functions: the first kind is that of the detector and tracker handles.
int cv_face_calcpose_cnn_create(protector::ModelLoader* package, posesdk::PoseBase** estimator);
int cv_face_calcpose_ann_create(protector::ModelLoader* package, posesdk::PoseBase** estimator);
cv_result_t cv_face_calcpose_get_pose(posesdk::PoseBase* estimator, const cv_point2_t* points, int count,
                                      cv_pose_t* pose);
void cv_face_calcpose_destroy(posesdk::PoseBase* estimator);
