// The aligners as flat functions over C records. Result arrays go back through the release function; it is the same for
// all aligners. A missing handle gives CV_E_INVALID_HANDLE, any other missing argument CV_E_INVALID_ARGUMENT, a refused
// image its code.
#pragma once

#include "cv_face.h"
#include "face/align/aligner.h"
#include "face/common/landmarks.h"
#include "image/cimage/image.h"
#include "sdk_model/model_loader.h"

// From an opened package, which is not needed afterwards, or from a file.
int cv_common_alignment_deep_create(protector::ModelLoader* loader, kvsdk::AlignerBase** aligner);
int cv_common_alignment_deep_create_from_path(const char* path, kvsdk::AlignerBase** aligner);
int cv_common_alignment_occlusion_create(protector::ModelLoader* loader, kvsdk::AlignerBase** aligner);
int cv_common_alignment_occlusion_create_from_path(const char* path, kvsdk::AlignerBase** aligner);
void cv_common_alignment_deep_destroy(kvsdk::AlignerBase* aligner);

// Only for an aligner of the second kind.
int cv_common_alignment_set_config(kvsdk::AlignerBase* aligner, int key, unsigned value, unsigned* effective);
void cv_common_alignment_release_net(kvsdk::AlignerBase* aligner);

int cv_common_alignment_deep_get_points_cout(kvsdk::AlignerBase* aligner, int* count);
int cv_common_alignment_deep_get_points_count2(kvsdk::AlignerBase* aligner, int* count);
int cv_common_alignment_deep_get_mean_pose(kvsdk::AlignerBase* aligner, cv_landmark_result_t** out);

int cv_common_alignment_align_by_rect(kvsdk::AlignerBase* aligner, const cv_image_t* image, const cv_rect_t* rects,
                                      int count, int rotate_degrees, cv_landmark_result_t** out);
int cv_common_alignment_align_by_rotated_rect(kvsdk::AlignerBase* aligner, const cv_image_t* image,
                                              const cv_rect_t* rects, const float* degrees, int count,
                                              cv_landmark_result_t** out);
int cv_common_alignment_align_by_pose(kvsdk::AlignerBase* aligner, const cv_image_t* image,
                                      const cv_landmark_result_t* previous, int count, cv_landmark_result_t** out);
inline constexpr auto cv_common_alignment_deep_align_by_pose = cv_common_alignment_align_by_pose;
void cv_common_alignment_deep_release_result(cv_landmark_result_t* records, int count);

// Square around a face by its eyes and mouth; points as x, y. Sets of 5 (eyes, nose, mouth corners), 21 or 106 points.
int cv_face_rect_from_landmarks(const cv_point2_t* points, int count, cv_rect_t* rect);

// The image itself when the aligner reads its format, else a copy in the aligner's first format.
class AlignerImage {
 public:
  int Prepare(kvsdk::AlignerBase& aligner, const cv_image_t* image);
  const cv_image_t* get() const { return image_; }

 private:
  const cv_image_t* image_ = nullptr;
  ImagePtr copy_;
};
