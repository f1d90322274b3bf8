// The attribute classifiers as C functions, with their values as C records. They take no lock. A null classifier gives
// CV_E_INVALID_HANDLE, any other null pointer CV_E_INVALID_ARGUMENT.
#pragma once

#include <memory>

#include "cv_face.h"
#include "face/attribute/attribute_base.h"
#include "face/attribute/attribute_face.h"

// Names are cut to 31 characters.
struct cv_attribute_label_t {
  char label[32];
  float score;
};

struct cv_attribute_category_t {
  char category[32];
  int32_t label_index;  // the first label with the largest score
  int32_t label_count;
  cv_attribute_label_t* labels;  // a label that the classifier has no value for is all zeros
};

// The categories of one image.
struct cv_attribute_result_t {
  cv_attribute_category_t* categories;
  int32_t category_count;
};

// CV_E_MODEL_FAILED when the package does not serve. The forms with a path choose no engine, so the package has to
// bring its networks.
cv_result_t cv_face_attribute_create(protector::ModelLoader* loader, kvsdk::AttributeFace** out);
cv_result_t cv_face_attribute_create_from_path(const char* path, kvsdk::AttributeFace** out);
cv_result_t cv_face_attribute_trevask_create(protector::ModelLoader* loader, kvsdk::AttributeBase** out);
cv_result_t cv_face_attribute_trevask_create_from_path(const char* path, kvsdk::AttributeBase** out);
void cv_face_attribute_destroy(kvsdk::AttributeBase* classifier);

// On face images of any format, through DetectBatch: a result for each image of the batch, or that of the first.
cv_result_t cv_face_attribute_detect_batch(kvsdk::AttributeBase* classifier, const cv_image_t* images,
                                           cv_attribute_result_t** results);
cv_result_t cv_face_attribute_detect_single(kvsdk::AttributeBase* classifier, const cv_image_t* image,
                                            cv_attribute_category_t** categories, int* count);

// On one face image as it is, through Detect; on a face of a frame.
cv_result_t cv_face_attribute_detect_image(kvsdk::AttributeBase* classifier, const cv_image_t* image,
                                           cv_attribute_category_t** categories, int* count);
cv_result_t cv_face_attribute_detect_with_landmarks(kvsdk::AttributeFace* classifier, const cv_image_t* frame,
                                                    const cv_face_landmarks_t* landmarks,
                                                    cv_attribute_category_t** categories, int* count);

// Null is ignored.
void cv_face_attribute_release_categories(cv_attribute_category_t* categories, int count);
void cv_face_attribute_release_results(cv_attribute_result_t* results, int count);

struct CategoriesDeleter {
  int count;
  void operator()(cv_attribute_category_t* categories) const {
    cv_face_attribute_release_categories(categories, count);
  }
};
using CategoryArray = std::unique_ptr<cv_attribute_category_t[], CategoriesDeleter>;
