// What the attribute classifiers have in common.
#pragma once

#include <vector>

#include "cv_face.h"
#include "face/attribute/extractors.h"
#include "sdk_model/model_loader.h"

namespace kvsdk {

// For one face: a list of values for each category, in the order of Categories().
using AttributeValues = std::vector<std::vector<float>>;

// One call at a time. After a failure the results are as they were.
class AttributeBase {
 public:
  virtual ~AttributeBase() = default;

  virtual cv_result_t Init(protector::ModelLoader& loader) = 0;  // keeps nothing of the loader

  // The images show upright faces, as CutFace makes them.
  virtual cv_result_t Detect(const cv_image_t* image, AttributeValues& results) = 0;
  virtual cv_result_t DetectBatch(const cv_image_t* images, std::vector<AttributeValues>& results) = 0;

  virtual const std::vector<AttributeCategory>& Categories() const = 0;
};

}  // namespace kvsdk
