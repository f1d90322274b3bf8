/*
 * Cuts a window around the centre of a face image, scales it to the network's input size and turns
 * the first output of the network into values for each category. Init has to succeed first: it
 * loads the network, reads both settings entries and tests them together, so that the later steps
 * can index the lists without tests of their own. Detect then runs window, input, network and
 * table in that order. DetectByLandmarks puts one step in front, which cuts the face out of a
 * whole frame.
 */
#include "face/attribute/attribute_face.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "base/check.h"
#include "base/numeric.h"
#include "face/align/crop.h"
#include "face/attribute/face_image.h"
#include "face/common/outputs.h"
#include "face/common/package.h"
#include "face/common/refusal.h"

namespace kvsdk {
namespace {

bool HasList(const Json& json, const std::string& key) {
  return Holds(json[key].IsList(), ("json[\"" + key + "\"].is_array()").c_str());
}

template <class T>
void Append(const Json& list, std::vector<T>* values) {
  // Appends without clearing. If a first file gives crop_size 112, 112 and a second 96, 96, the
  // list has four values and indices 0 and 1 still hold 112.
  for (size_t i = 0; i < list.size(); ++i) Convert(list[i], &values->emplace_back());
}

}  // namespace

cv_result_t AttributeFace::Init(protector::ModelLoader& loader) {
  model_ = LoadNetwork(loader, "model");
  if (!model_) {
    base::Trace("Failed to load face attribute model.");
    return CV_E_MODEL_FAILED;
  }
  answer_length_ = static_cast<size_t>(model_->GetOutputFeatureLength());
  const bool read =
      ReadJsonEntry(loader, "attribute_param", [&](const Json& json) { return ReadAttributeParam(json); }) &&
      ReadJsonEntry(loader, "parameters", [&](const Json& json) { return ReadParameters(json); });
  // Examine also sets values_needed, the number of output values that Detect insists on.
  // ParametersFit comes last because it judges the settings that were read before.
  return read && table_.Examine() && ParametersFit() ? CV_OK : CV_E_MODEL_FAILED;
}

bool AttributeFace::ReadAttributeParam(const Json& json) {
  // With kAgeOnly only the calculator "age" is known; a category with another one, such as
  // "normalize", gets its slice of the output unchanged.
  table_.Read(json, posesdk::AttributeTable::kAgeOnly);
  return HasList(json, "category");
}

// Of an entry with several files, the lists of the first and the other values of the last one count.
bool AttributeFace::ReadParameters(const Json& json) {
  for (const char* key : {"image_mean", "image_std", "crop_size", "Resize", "LayerNames"})
    if (!HasList(json, key)) return false;
  Append(json["image_mean"], &image_mean_);
  Append(json["image_std"], &image_std_);
  Append(json["crop_size"], &crop_size_);
  Append(json["Resize"], &resize_);
  channel_ = json["channel"].Integer();
  // A missing "is_RGB", or one that is not a boolean, counts as true.
  const bool is_rgb = !json["is_RGB"].IsBool() || json["is_RGB"].Bool();
  const cv_pixel_format colour = is_rgb ? CV_PIX_FMT_RGB888 : CV_PIX_FMT_BGR888;
  // Every channel number other than 3 selects gray here; ParametersFit then lets only 1 and 3
  // pass.
  input_format_ = channel_ == 3 ? colour : CV_PIX_FMT_GRAY8;
  is_int8_ = json["is_int8"].Bool();
  crop_y_offset_ = json["crop_y_offset"].Integer();
  return true;
}

bool AttributeFace::ParametersFit() const {
  if (crop_size_.size() < 2 || resize_.size() < 2 || (channel_ != 1 && channel_ != 3)) return false;
  if (input_format_ == CV_PIX_FMT_BGR888 || is_int8_) return true;
  // Mean and divisor are needed for each channel, and a divisor of 0 is refused. The size tests
  // come first so that begin() + channel_ stays within the list.
  return std::ssize(image_mean_) >= channel_ && std::ssize(image_std_) >= channel_ &&
         std::count(image_std_.begin(), image_std_.begin() + channel_, 0.f) == 0;
}

cv_rect_t AttributeFace::Window(const cv_image_t& image) const {
  const float x = 0.5f * static_cast<float>(image.width);
  const float y = 0.5f * static_cast<float>(image.height) + static_cast<float>(crop_y_offset_);
  // An image of 200 x 240 with crop_size 112, 112 and an offset of 10 has its window centre at
  // 100, 130 and gives left 44, top 74, right 156, bottom 186. Halves are whole numbers, so an odd
  // size of 113 gives a window of 112.
  const int half_width = crop_size_[0] / 2, half_height = crop_size_[1] / 2;
  std::fprintf(stderr, "center:%f,%f\ncrop_size:%d,%d\n", x, y, half_width, half_height);
  const auto edge = [](float centre, int offset) { return base::Saturate<int>(centre + static_cast<float>(offset)); };
  return {edge(x, -half_width), edge(y, -half_height), edge(x, half_width), edge(y, half_height)};
}

protector::ShadowBlob AttributeFace::InputOf(const cv_image_t& cut) const {
  const protector::ShadowBlob input({1, channel_, cut.height, cut.width});
  float* planes = Floats(input, input.count);
  // BGR is tested first, so is_int8_ has no effect on it, and neither do the mean and divisor
  // lists.
  if (input_format_ == CV_PIX_FMT_BGR888) {
    NormalizeToPlanarScaled(cut, planes);
  } else if (is_int8_) {
    // The bytes first go into the float planes without scaling and are then converted into a
    // separate integer blob, which is returned in place of `input`.
    ToPlanar(cut, planes);
    return ToIntegers(planes, input.shape, sdk_cv::ELEMENT_TYPE_UINT8);
  } else {
    NormalizeToPlanarMeanStd(cut, image_mean_, image_std_, planes);
  }
  return input;
}

// With another "Resize" than its own size, a network can answer for every cell of a grid.
bool AttributeFace::IsOneAnswer(const protector::ShadowBlob& output) const {
  const auto [n, c, h, w] = output.shape;
  // With an answer length of 10, an output of 10 x 2 x 2 has 40 values and is refused. A shorter
  // output passes only when it has a single cell.
  return output.count == answer_length_ || (output.count < answer_length_ && h == 1 && w == 1);
}

cv_result_t AttributeFace::Detect(const cv_image_t* image, AttributeValues& results) {
  WorkingImage cut;
  if (const int code = CutWindow(*image, Window(*image), input_format_, resize_[0], resize_[1], &cut)) return code;
  std::vector inputs{InputOf(cut.get())};
  const std::vector<protector::ShadowBlob> outputs = model_->Run(inputs, false);
  // The length is tested before the table reads from the output, and `results` is assigned only
  // after that, so a failure leaves it alone.
  if (outputs.empty() || outputs[0].count < table_.values_needed || !IsOneAnswer(outputs[0]))
    return CV_E_OPERATION_FAILED;
  results = table_.Extract(Floats(outputs[0], table_.values_needed));
  return CV_OK;
}

cv_result_t AttributeFace::DetectByLandmarks(const cv_image_t* frame, const cv_face_landmarks_t& landmarks,
                                             AttributeValues& results) {
  ImagePtr face;
  if (const int code = CutFace(*frame, landmarks, kGrayBorder, &face)) return code;
  return Detect(face.get(), results);
}

}  // namespace kvsdk
