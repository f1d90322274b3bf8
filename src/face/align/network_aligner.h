// The steps that the two aligners share: crops -> one network run -> landmarks -> back into the image.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "face/align/aligner.h"
#include "face/align/input_settings.h"
#include "sdk_model/model.h"
#include "sdk_model/model_loader.h"

namespace kvsdk {

class NetworkAligner : public AlignerBase {
 public:
  void AlignBatch(const cv_image_t* image, const std::vector<cv_rect_t>& rects, landmarks_result** results,
                  int rotation) override;
  void Align(const cv_image_t* image, landmarks_result** results, int count) override;
  void AlignRotatedRects(const cv_image_t* image, const std::vector<cv_rect_t>& rects,
                         const std::vector<float>& degrees, landmarks_result** results) override;
  int GetPointsCount() override { return points_count_; }
  Points GetMeanPose() override { return mean_pose_; }

 protected:
  using Transforms = std::vector<imgbase::CropTransformPair>;

  explicit NetworkAligner(const char* name) : name_(name) {}

  // Takes the network "align" out of the package. Throws CV_Common_Exception with code CV_E_MODEL_FAILED when it does
  // not serve.
  void LoadAlignNetwork(protector::ModelLoader& loader);

  // Runs the network on `count` crops and writes landmarks in pixels of the crops.
  virtual void Decode(float* input, int count, landmarks_result** faces) = 0;
  virtual void MapResultsToImage(const Transforms& transforms, landmarks_result** faces) = 0;
  // Where the crop of a known face lay in the frame before.
  virtual imgbase::CropTransformPair PreviousTransform(const landmarks_result&) const { return {}; }

  std::unique_ptr<protector::CaffeModel> network_;
  int points_count_ = -1;
  int channels_ = -1, height_ = -1, width_ = -1;  // of the network's input
  float crop_ratio_ = 0;
  Points mean_pose_;
  InputSettings input_;
  float transform_threshold_ = 0.02f;

 private:
  imgbase::Point_<float> MeanShift() const;  // from the middle of the crop to that of the mean pose

  void RequireReadable(const cv_image_t* image) const;
  // One network run over all crops of a readable image.
  void Run(const cv_image_t* image, const Transforms& crops, landmarks_result** results);

  const char* const name_;  // in the text of a refusal
};

// Carries points through a 3 x 3 matrix, z untouched.
void TransformPoints3(const float m[9], std::vector<Point3f>& points);

}  // namespace kvsdk
