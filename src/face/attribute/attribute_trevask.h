// The classifier of the attribute detector: the categories are cut out of the feature that the feature engine makes of
// a face. Its package has what that engine needs, "attribute_param", and for a category "attractive" the tables
// "attribute_remap_param".
#pragma once

#include <vector>

#include "face/attribute/attribute_base.h"
#include "face/attribute/feature/extractor.h"

namespace posesdk {

class AttributeTrevask : public kvsdk::AttributeBase {
 public:
  cv_result_t Init(protector::ModelLoader& loader) override;

  // CV_E_MODEL_FAILED when the feature is too short for the categories. Of a batch, Detect answers for the first image.
  cv_result_t Detect(const cv_image_t* image, kvsdk::AttributeValues& results) override;
  cv_result_t DetectBatch(const cv_image_t* images, std::vector<kvsdk::AttributeValues>& results) override;

  const std::vector<AttributeCategory>& Categories() const override { return table_.categories; }

 private:
  bool ReadAttributeParam(const kvsdk::Json& json);
  bool ReadBeautyTables(protector::ModelLoader& loader);

  FeatureExtractorPtr extractor_handle_;
  AttributeTable table_;
  int64_t required_feature_length_ = 0;  // the span of all slices, counted from index 100 at the latest
};

}  // namespace posesdk
