// The classifier of the classification family: one network on a window of the face image. Its package has the network
// "model" and the settings "attribute_param" and "parameters".
#pragma once

#include <memory>
#include <vector>

#include "face/attribute/attribute_base.h"

namespace kvsdk {

class AttributeFace : public AttributeBase {
 public:
  cv_result_t Init(protector::ModelLoader& loader) override;

  // Writes two lines about its window to standard error.
  cv_result_t Detect(const cv_image_t* image, AttributeValues& results) override;
  cv_result_t DetectByLandmarks(const cv_image_t* frame, const cv_face_landmarks_t& landmarks,
                                AttributeValues& results);
  cv_result_t DetectBatch(const cv_image_t*, std::vector<AttributeValues>&) override { return CV_E_INVALID_ARGUMENT; }

  const std::vector<AttributeCategory>& Categories() const override { return table_.categories; }

 private:
  bool ReadAttributeParam(const Json& json);
  bool ReadParameters(const Json& json);
  bool ParametersFit() const;

  cv_rect_t Window(const cv_image_t& image) const;
  protector::ShadowBlob InputOf(const cv_image_t& cut) const;
  bool IsOneAnswer(const protector::ShadowBlob& output) const;

  std::unique_ptr<protector::CaffeModel> model_;
  size_t answer_length_ = 0;  // values that the network gives at its own size
  posesdk::AttributeTable table_;

  std::vector<int32_t> crop_size_;  // width and height of the window
  int32_t crop_y_offset_ = 0;       // of its centre, downwards from the centre of the image
  std::vector<int32_t> resize_;     // width and height of the network's input
  int32_t channel_ = 0;
  cv_pixel_format input_format_ = CV_PIX_FMT_GRAY8;
  // For RGB and gray input: bytes as they are, or floats with a mean and a divisor for each channel.
  bool is_int8_ = false;
  std::vector<float> image_mean_, image_std_;
};

}  // namespace kvsdk
