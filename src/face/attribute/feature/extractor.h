// The feature engine as C functions that hand out feature records. They take no lock. A null handle gives
// CV_E_INVALID_HANDLE, any other null pointer CV_E_INVALID_ARGUMENT.
#pragma once

#include <memory>

#include "face/attribute/feature/engine.h"
#include "face/attribute/feature/record.h"

// With a package, *slot takes the new handle (CV_E_MODEL_FAILED when the package does not serve). Without, *out takes
// one that is made from the package of the handle *slot (CV_E_OPERATION_FAILED when that is closed). A missing pointer
// gives CV_E_OPERATION_FAILED here.
cv_result_t cv_common_feature_extractor_create(protector::ModelLoader* model, verif_engine::Engine** slot,
                                               verif_engine::Engine** out);
cv_result_t cv_common_feature_extractor_create_from_model(protector::ModelLoader* model, verif_engine::Engine** out);
cv_result_t cv_common_feature_extractor_create_from_file(const char* path, verif_engine::Engine** out);
cv_result_t cv_common_feature_extractor_create_from_handle(verif_engine::Engine* handle, verif_engine::Engine** out);
void cv_common_feature_extractor_destroy(verif_engine::Engine* handle);

struct FeatureExtractorDeleter {
  void operator()(verif_engine::Engine* handle) const { cv_common_feature_extractor_destroy(handle); }
};
using FeatureExtractorPtr = std::unique_ptr<verif_engine::Engine, FeatureExtractorDeleter>;

// A record for each face image of a batch: plain, or normalised and permuted. CV_E_OPERATION_FAILED when the images do
// not fit the package, and when a feature cannot be normalised; in that second case the array is the caller's all the
// same.
cv_result_t cv_common_feature_extractor_extract(verif_engine::Engine* handle, const cv_image_t* images, int permute,
                                                cv_feature_header_t*** records);
// The same for one image. After a failure there is no record.
cv_result_t cv_common_feature_extractor_extract_single(verif_engine::Engine* handle, const cv_image_t* image,
                                                       int permute, cv_feature_header_t** record);
// A record for each face of a frame; as many landmarks of each count as the first face has. Once the arguments have
// passed, the array is the caller's: after a failure it is null from the failing face on.
cv_result_t cv_common_feature_extractor_extract_by_landmarks(verif_engine::Engine* handle, const cv_image_t* frame,
                                                             const cv_face_landmarks_t* faces, int face_count,
                                                             int permute, cv_feature_header_t*** records);

cv_result_t cv_common_feature_extractor_get_feature_length(const verif_engine::Engine* handle, int* length);
cv_result_t cv_common_feature_extractor_get_version(const verif_engine::Engine* handle, uint32_t* version);

// Gives the working memory of the networks back until the next extraction.
void cv_common_feature_extractor_release_net(verif_engine::Engine* handle);
