#include "face/attribute/feature/extractor.h"

#include <utility>
#include <vector>

#include "face/attribute/face_image.h"
#include "face/attribute/feature/similarity.h"
#include "face/common/package.h"

using verif_engine::Engine;

namespace {

// Null when the package does not serve.
Engine* NewEngine(protector::ModelLoader* model) {
  FeatureExtractorPtr engine(new Engine);
  if (!engine->Init(model, 1)) return nullptr;
  engine->model = model;
  return engine.release();
}

bool HasImages(const cv_image_t* images) { return images && images->data && images->count >= 0; }

cv_result_t ExtractFeatures(Engine& engine, const cv_image_t* images, bool permute, cv_feature_header_t*** out) {
  const int count = CountOf(images);
  std::vector<Engine::patch2d> patches;
  std::vector<std::vector<float>> features;
  if (const int code = engine.CropPatches(images, patches))
    return code == CV_E_OUT_OF_MEMORY ? code : CV_E_OPERATION_FAILED;
  if (!engine.RunNets(patches, count, features)) return CV_E_OPERATION_FAILED;

  FeatureArray records(new cv_feature_header_t* [count](), { count });
  for (int i = 0; i < count; ++i) {
    std::vector<float> projected;
    if (!engine.ApplyPca(features[i], projected)) return CV_E_OPERATION_FAILED;
    records[i] = NewFeature(engine.version, projected).release();
  }
  *out = records.release();
  for (int i = 0; permute && i < count; ++i) {
    if (const int code = cv_common_feature_normalize((*out)[i])) return code;
    cv_common_feature_permute((*out)[i]);
  }
  return CV_OK;
}

}  // namespace

cv_result_t cv_common_feature_extractor_create(protector::ModelLoader* model, Engine** slot, Engine** out) {
  if (!slot || (!model && !out)) return CV_E_OPERATION_FAILED;
  Engine* engine = NewEngine(model ? model : (*slot)->model);
  if (!engine) return model ? CV_E_MODEL_FAILED : CV_E_OPERATION_FAILED;
  *(model ? slot : out) = engine;
  return CV_OK;
}

cv_result_t cv_common_feature_extractor_create_from_model(protector::ModelLoader* model, Engine** out) {
  if (!model || !out) return CV_E_INVALID_ARGUMENT;
  *out = nullptr;
  return cv_common_feature_extractor_create(model, out, nullptr);
}

cv_result_t cv_common_feature_extractor_create_from_file(const char* path, Engine** out) {
  if (const int code = kvsdk::CreateFromFile(path, cv_common_feature_extractor_create_from_model, out)) return code;
  (*out)->model = nullptr;
  return CV_OK;
}

cv_result_t cv_common_feature_extractor_create_from_handle(Engine* handle, Engine** out) {
  if (!handle) return CV_E_INVALID_HANDLE;
  if (!out) return CV_E_INVALID_ARGUMENT;
  return cv_common_feature_extractor_create(nullptr, &handle, out);
}

void cv_common_feature_extractor_destroy(Engine* handle) {
  if (!handle) return;
  handle->ReleaseModels();
  handle->Destroy();
  delete handle;
}

cv_result_t cv_common_feature_extractor_extract(Engine* handle, const cv_image_t* images, int permute,
                                                cv_feature_header_t*** records) {
  if (!handle) return CV_E_INVALID_HANDLE;
  if (!HasImages(images) || !records) return CV_E_INVALID_ARGUMENT;
  return ExtractFeatures(*handle, images, permute, records);
}

cv_result_t cv_common_feature_extractor_extract_single(Engine* handle, const cv_image_t* image, int permute,
                                                       cv_feature_header_t** record) {
  if (!handle) return CV_E_INVALID_HANDLE;
  if (!HasImages(image) || image->count > 1 || !record) return CV_E_INVALID_ARGUMENT;
  *record = nullptr;
  cv_feature_header_t** records = nullptr;
  const cv_result_t code = ExtractFeatures(*handle, image, permute, &records);
  if (code == CV_OK) *record = std::exchange(records[0], nullptr);
  cv_common_release_array_list(records, 1);
  return code;
}

cv_result_t cv_common_feature_extractor_extract_by_landmarks(Engine* handle, const cv_image_t* frame,
                                                             const cv_face_landmarks_t* faces, int face_count,
                                                             int permute, cv_feature_header_t*** records) {
  if (!handle) return CV_E_INVALID_HANDLE;
  if (!HasImages(frame) || !faces || face_count < 1 || !records) return CV_E_INVALID_ARGUMENT;
  *records = new cv_feature_header_t*[face_count]();
  for (int i = 0; i < face_count; ++i) {
    cv_face_landmarks_t landmarks = faces[i];
    if (landmarks.count < faces[0].count) return CV_E_INVALID_ARGUMENT;
    landmarks.count = faces[0].count;
    ImagePtr face;
    if (const int code = kvsdk::CutFace(*frame, landmarks, kvsdk::kGrayBorder, &face)) return code;
    if (const int code = cv_common_feature_extractor_extract_single(handle, face.get(), permute, *records + i))
      return code;
  }
  return CV_OK;
}

cv_result_t cv_common_feature_extractor_get_feature_length(const Engine* handle, int* length) {
  if (!handle) return CV_E_INVALID_HANDLE;
  if (!length) return CV_E_INVALID_ARGUMENT;
  if (!handle->inited) return CV_E_OPERATION_FAILED;
  *length = static_cast<int>(handle->pca ? handle->GetPcaFeatureLength() : handle->GetNetFeatureLength());
  return CV_OK;
}

cv_result_t cv_common_feature_extractor_get_version(const Engine* handle, uint32_t* version) {
  if (!handle) return CV_E_INVALID_HANDLE;
  if (!version) return CV_E_INVALID_ARGUMENT;
  *version = handle->version;
  return CV_OK;
}

void cv_common_feature_extractor_release_net(Engine* handle) {
  if (handle) handle->ReleaseNets();
}
