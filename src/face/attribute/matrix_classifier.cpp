/*
 * Classifies all faces of a frame in one network run. Creation loads the network and reads from
 * the package the window and the categories that have labels. Classification cuts a window out of
 * each face, writes the cuts one after another into a single input, runs the network and then
 * fetches its outputs by name. The table kLabelled ties the two halves together: it selects the
 * categories to load and names the field that each one fills. The outputs are read from the model
 * after the run, so no other run may come between.
 */
#include "face/attribute/matrix_classifier.h"

#include <algorithm>
#include <cstdlib>
#include <span>

#include "base/numeric.h"
#include "face/attribute/face_image.h"
#include "face/common/outputs.h"
#include "face/common/package.h"

namespace {

using Classifier = MatrixAttributeClassifier;
using Face = cv_matrix_attribute_face_t;
using kvsdk::Json;

constexpr kvsdk::JsonField<Classifier> kGeometry[] = {
    {"crop_height", kvsdk::Always<&Classifier::crop_height>},
    {"crop_width", kvsdk::Always<&Classifier::crop_width>},
    {"final_height", kvsdk::Always<&Classifier::final_height>},
    {"final_width", kvsdk::Always<&Classifier::final_width>},
    {"crop_center_y_offset", kvsdk::Always<&Classifier::crop_center_y_offset>},
};

// A package may also name the action units "au1", "au2" and "au4"; the record has no place for them.
const std::pair<const char*, int32_t Face::*> kLabelled[] = {{"gender", &Face::gender}, {"au3", &Face::au3}};

// Fills label_maps and categories together; decoding relies on that when it looks up the labels of
// a listed category.
void MatrixAttributeAddLabels(Classifier& classifier, const std::string& category, const Json& table) {
  std::map<int32_t, std::string> labels;
  for (const auto& [index, text] : table.Members())
    labels.emplace(base::Saturate<int32_t>(std::strtoll(index.c_str(), nullptr, 10)), text.Text());
  classifier.labels.label_maps.emplace(category, std::move(labels));
  classifier.categories.push_back(category);
}

// False when the package names no category at all. One that names only categories without a field
// passes, and the faces then keep their default values.
bool MatrixAttributeParseParam(Classifier& classifier, const Json& json) {
  kvsdk::ReadFields<Classifier>(json, kGeometry, classifier);
  const Json categories = json["categories"];
  classifier.categories.clear();
  for (const auto& [name, field] : kLabelled)
    if (categories[name].IsObject()) MatrixAttributeAddLabels(classifier, name, categories[name]);
  classifier.labels.age_enabled = categories["age"].Bool();
  return !categories.Members().empty();
}

// The parameters are read only once the network has loaded; either failure makes creation refuse
// the package.
bool MatrixAttributeInit(Classifier& classifier, protector::ModelLoader& loader) {
  classifier.model = kvsdk::LoadNetwork(loader, "attribute");
  const auto parse = [&](const Json& json) { return MatrixAttributeParseParam(classifier, json); };
  return classifier.model && kvsdk::ReadJsonEntry(loader, "param", parse);
}

// The window lies around the middle of the face image, moved down by the offset, and is not
// clipped here. With the default sizes and a face image of 200 by 200 the centre is at 100, 115,
// and the window runs from 28 to 172 across and from 43 to 187 down. The half width is a whole
// number, so an odd crop_width loses a pixel, whereas the half height keeps its fraction.
cv_rect_t Window(const Classifier& classifier, const cv_image_t& face) {
  const float x = 0.5f * static_cast<float>(face.width);
  const auto y = static_cast<float>(0.5 * face.height + classifier.crop_center_y_offset);
  const auto half_width = static_cast<float>(classifier.crop_width / 2);
  const double half_height = 0.5 * classifier.crop_height;
  using base::Saturate;
  return {Saturate<int>(x - half_width), Saturate<int>(y - half_height), Saturate<int>(x + half_width),
          Saturate<int>(y + half_height)};
}

int MatrixAttributePrepareFaces(const Classifier& classifier, const cv_image_t& frame,
                                std::span<const cv_face_landmarks_t> faces, std::vector<WorkingImage>* cuts) {
  for (const cv_face_landmarks_t& landmarks : faces) {
    ImagePtr face;
    if (const int code = kvsdk::CutFace(frame, landmarks, kvsdk::kGrayBorder, &face)) return code;
    // Anything but BGR is reduced to grey, which decides between three planes and one in the
    // input.
    const cv_pixel_format format = face->pixel_format == CV_PIX_FMT_BGR888 ? CV_PIX_FMT_BGR888 : CV_PIX_FMT_GRAY8;
    // The cut is appended before it is filled, so after a failure the last element may be
    // unfinished; the caller then drops the whole list.
    if (const int code = kvsdk::CutWindow(*face, Window(classifier, *face), format, classifier.final_width,
                                          classifier.final_height, &cuts->emplace_back()))
      return code;
  }
  return CV_OK;
}

// Needs at least one cut, which the check of face_count ensures. The first cut stands for all of
// them when the input is shaped.
bool MatrixAttributeRun(Classifier& classifier, const std::vector<WorkingImage>& cuts) {
  const cv_image_t& first = cuts[0].get();
  const protector::ShadowBlob input({static_cast<int>(cuts.size()), kvsdk::PlanesOf(first), first.height, first.width},
                                    sdk_cv::ELEMENT_TYPE_FLOAT, protector::BLOB_RESHAPE_ALWAYS);
  float* planes = kvsdk::Floats(input, input.count);
  for (const WorkingImage& cut : cuts) {
    kvsdk::NormalizeToPlanarScaled(cut.get(), planes);
    // Each face takes an equal share of the input. Two BGR faces at the default size make 2 * 3 *
    // 64 * 64 = 24576 values, so the second starts at 12288.
    planes += input.count / cuts.size();
  }
  std::vector inputs{input};
  // A run that yields no outputs counts as failed.
  return !classifier.model->Run(inputs, false).empty();
}

// Empty when the network has none of this name. Some kinds of network say so by an exception.
protector::ShadowBlob OutputNamed(protector::CaffeModel& model, const std::string& name) {
  try {
    return model.GetBlobByName(name, false);
  } catch (const kvsdk::core::CV_Common_Exception&) {
    return {};
  }
}

void MatrixAttributeDecode(Classifier& classifier, std::span<Face> faces) {
  const int count = static_cast<int>(faces.size());
  for (const auto& [name, field] : kLabelled) {
    // Also keeps the lookup with at() below from throwing for a category the package does not
    // name.
    if (std::ranges::count(classifier.categories, name) == 0) continue;
    // The output for "gender" is called "gender_probability".
    const protector::ShadowBlob blob = OutputNamed(*classifier.model, std::string(name) + "_probability");
    const size_t labels = classifier.labels.label_maps.at(name).size();
    // Three faces and two labels need exactly six scores. An output that is missing or has another
    // size is skipped, and the field keeps its default without an error.
    if (blob.count == 0 || blob.num() != count || blob.count != labels * faces.size()) continue;
    const kvsdk::FaceOutput scores(blob, count, labels);
    // What is stored is the index of the best score; the label texts are not consulted.
    for (int i = 0; i < count; ++i) faces[i].*field = kvsdk::BestClass(scores[i]).index;
  }
  if (!classifier.labels.age_enabled) return;
  const protector::ShadowBlob blob = OutputNamed(*classifier.model, "age_classifier");
  // There must be exactly one age per face. A missing output has the count 0 and is turned away
  // here too, as there is at least one face.
  if (blob.count != faces.size()) return;
  const float* ages = kvsdk::Floats(blob, faces.size());
  for (int i = 0; i < count; ++i) faces[i].age = ages[i];
}

}  // namespace

cv_result_t cv_matrix_face_attribute_create(protector::ModelLoader* model, MatrixAttributeClassifier** classifier) {
  if (!model || !classifier) return CV_E_INVALID_ARGUMENT;
  auto made = std::make_unique<Classifier>();
  // The unfinished classifier is freed on this path and the caller's pointer is not written.
  if (!MatrixAttributeInit(*made, *model)) return kvsdk::RefusePackage();
  *classifier = made.release();
  return CV_OK;
}

void cv_matrix_face_attribute_destroy(MatrixAttributeClassifier* classifier) { delete classifier; }

cv_result_t cv_matrix_face_attribute_classify(MatrixAttributeClassifier* classifier, const cv_image_t* image,
                                              const cv_face_landmarks_t* landmarks, int face_count,
                                              cv_matrix_attribute_result_t** result) {
  if (!classifier) return CV_E_INVALID_HANDLE;
  if (!result || !landmarks || !image || face_count < 1) return CV_E_INVALID_ARGUMENT;
  const auto count = static_cast<size_t>(face_count);
  std::vector<WorkingImage> cuts;
  if (const int code = MatrixAttributePrepareFaces(*classifier, *image, {landmarks, count}, &cuts)) return code;
  if (!MatrixAttributeRun(*classifier, cuts)) return CV_E_OPERATION_FAILED;
  // The elements start with the defaults of their type, which decoding overwrites only where an
  // output fits. The array stays with its unique_ptr until the result exists, so it is freed if
  // that allocation throws.
  auto faces = std::make_unique<Face[]>(count);
  MatrixAttributeDecode(*classifier, {faces.get(), count});
  *result = new cv_matrix_attribute_result_t{.faces = nullptr, .count = face_count};
  (*result)->faces = faces.release();
  return CV_OK;
}

// Frees the array of faces along with the result, so pointers into it end here as well.
void cv_matrix_face_attribute_release_result(cv_matrix_attribute_result_t* result) {
  if (result) delete[] result->faces;
  delete result;
}
