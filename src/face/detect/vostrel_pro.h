// A second detector of the family. Its images travel as sdk_cv::IMat.
#pragma once

#include "face/detect/vostrel.h"
#include "image/sdk_cv/imat.h"

namespace kvsdk {

template <class T>
class DetectorBaseProTemp : public DetectorBase<T> {
 public:
  bool Load(protector::ModelLoader&) override { return true; }
  virtual void DetectMat(const sdk_cv::IMat& image, T** results, int* count) = 0;
};

namespace detection {

// Its networks see BGR. `is_int8`, `input_tensor_type`, `size_divisor`, `image_scale_factor`, `is_resize_nearest` and
// the settings for dark images, for labels and for what follows the second stage do not apply.
class DetectorVostrelProTemp : public DetectorBaseProTemp<cv_detection_result_t>, public VostrelModel {
 public:
  bool Init(protector::ModelLoader& loader) override;
  void Detect(const cv_image_t* image, cv_detection_result_t** results, int* count) override;
  // One image. What cannot be prepared is thrown, and then neither *results nor *count is written.
  void DetectMat(const sdk_cv::IMat& image, cv_detection_result_t** results, int* count) override;
  void SetThreshold(float) override {}  // the thresholds are those of the package

 private:
  std::vector<DetectionRecord> FindFaces(const cv_image_t& image);

  // Kept from call to call: images of one size take no new memory.
  ImagePtr converted_image_cache_, resized_image_cache_;
  protector::ShadowBlob input_blob_cache_;
};

// For debugging: the elements of a matrix without gaps. Nothing happens when the file cannot be written.
void DumpMat(const sdk_cv::IMat& mat, const char* path);

}  // namespace detection
}  // namespace kvsdk
