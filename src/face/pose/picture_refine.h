// Corrects faces that were found in a picture: how far they are turned, where exactly they are, and how sure that is.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "cv_face.h"
#include "face/detect/detector.h"
#include "image/sdk_framework/geometry.h"
#include "sdk_model/model.h"
#include "sdk_model/model_loader.h"

namespace kvsdk {

// A network over squares around faces, each turned by its angle.
class PatchNetwork {
 public:
  using Blobs = std::vector<protector::ShadowBlob>;
  using Crops = std::vector<imgbase::CropTransformPair>;

  // Throws CV_Common_Exception with code CV_E_MODEL_FAILED when the package has no network of this name that takes
  // squares.
  PatchNetwork(protector::ModelLoader& package, const char* name);

  // All faces in one run: at least one, in an image that CheckImage has passed.
  Blobs Run(const cv_image_t* image, const std::vector<cv_rect_t>& rects, const std::vector<float>& degrees,
            float ratio, Crops* crops) const;

  int ClassCount(int output) const { return network_->GetOutputDimension(output)[1]; }

 private:
  std::unique_ptr<protector::CaffeModel> network_;
};

// How far faces are turned.
class Pose {
 public:
  // Throws CV_Common_Exception with code CV_E_MODEL_FAILED when the package does not serve.
  explicit Pose(protector::ModelLoader& package);

  // Corrects the angles where the network is sure of another one. After any result but 0, and after an exception for a
  // failed network, they are as before. Without faces CV_E_INVALID_ARGUMENT.
  int GetRoll(const cv_image_t* image, const std::vector<cv_rect_t>& rects, std::vector<float>& degrees) const;

 private:
  // Settings of the package, under their names there.
  float rotate_cls_threshold = 0, expand_ratio = 0;

  PatchNetwork network_;
};

struct refine_result {
  cv_rect_t oriented_rect;  // before it is turned about its centre
  cv_rect_t rect;           // upright, about as large
  float score;
  float roll;  // degrees, -180 to 180
};

class Refine {
 public:
  // Throws CV_Common_Exception with code CV_E_MODEL_FAILED when the package does not serve.
  explicit Refine(protector::ModelLoader& package);

  // One result per face. Codes and exceptions as those of Pose::GetRoll.
  int GetRefine(const cv_image_t* image, const std::vector<cv_rect_t>& rects, const std::vector<float>& angles,
                std::vector<refine_result>* results) const;

  // Settings of the package, under their names there.
  bool has_rotate = false;
  std::string rotate_type;  // "cls", "reg"
  float rotate_cls_threshold = 0, angle_range = 0, roll_smooth_threshold = 0;
  float expand_ratio = 0, low_threshold = 0, high_threshold = 0;

  float angle_step = 0;  // from class to class; 0 without classes

 private:
  PatchNetwork network_;
  int class_count_ = 0;
};

class PictureRefine {
 public:
  PictureRefine(protector::ModelLoader& pose_package, protector::ModelLoader& refine_package)
      : pose_(pose_package), refine_(refine_package) {}

  // The faces whose new score suffices, in order. `orientation_steps` quarter turns brought the picture into the
  // position in which they were found.
  int Run(const cv_image_t* image, int orientation_steps, const cv_detection_result_t* faces, int count,
          std::vector<refine_result>* results) const;

 private:
  Pose pose_;
  Refine refine_;
};

}  // namespace kvsdk

// As flat functions. The results are a new array, which the caller frees with delete[]; null when no face is left.
int cv_common_picture_refine_create(protector::ModelLoader* pose_package, protector::ModelLoader* refine_package,
                                    kvsdk::PictureRefine** refiner);
int cv_common_picture_refine_process(kvsdk::PictureRefine* refiner, const cv_image_t* image, int orientation_steps,
                                     const cv_detection_result_t* faces, int count, kvsdk::refine_result** results,
                                     int* result_count);
void cv_common_picture_refine_destroy(kvsdk::PictureRefine* refiner);
