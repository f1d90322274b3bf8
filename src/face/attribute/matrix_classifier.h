// The classifier of the matrix family: all faces of a frame in one run of the network "attribute", whose outputs are
// read by name. The entry "param" of its package says where the window lies and which outputs there are.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "cv_face.h"
#include "sdk_model/model_loader.h"

// A value stays as it is here when the package has no output that fits.
struct cv_matrix_attribute_face_t {
  int32_t gender = 2;  // the likeliest label
  int32_t au3 = -1;    // the same of the third action unit
  float age = -1;
};

struct cv_matrix_attribute_result_t {
  cv_matrix_attribute_face_t* faces;
  int32_t count;
};

struct MatrixAttributeLabels {
  bool age_enabled = false;
  std::map<std::string, std::map<int32_t, std::string>> label_maps;  // by category, then by index
};

// One call at a time.
struct MatrixAttributeClassifier {
  std::unique_ptr<protector::CaffeModel> model;
  int32_t crop_height = 144, crop_width = 144;  // of the window in the face image
  int32_t final_height = 64, final_width = 64;  // of the network's input
  int32_t crop_center_y_offset = 15;            // of the window, downwards from the centre of the face image
  MatrixAttributeLabels labels;
  std::vector<std::string> categories;  // those with labels
};

// A null classifier gives CV_E_INVALID_HANDLE, any other null pointer CV_E_INVALID_ARGUMENT, a package that does not
// serve CV_E_MODEL_FAILED.
cv_result_t cv_matrix_face_attribute_create(protector::ModelLoader* model, MatrixAttributeClassifier** classifier);
void cv_matrix_face_attribute_destroy(MatrixAttributeClassifier* classifier);

// A BGR888 frame reaches the network as three planes, a GRAY8 or RGBA8888 frame as one. CV_E_OPERATION_FAILED when the
// run fails.
cv_result_t cv_matrix_face_attribute_classify(MatrixAttributeClassifier* classifier, const cv_image_t* image,
                                              const cv_face_landmarks_t* landmarks, int face_count,
                                              cv_matrix_attribute_result_t** result);
void cv_matrix_face_attribute_release_result(cv_matrix_attribute_result_t* result);  // null is ignored
