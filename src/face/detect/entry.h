// The detectors as the C interface uses them: plain functions with result codes. A missing detector gives -2, another
// missing pointer -1, a package that cannot be used -8. What a network or a package gets wrong while running is thrown.
#pragma once

#include "face/detect/detector.h"

using FaceDetector = kvsdk::DetectorBase<cv_detection_result_t>;

// The package may be closed afterwards. Mode 1 makes the detector for pairs of classes.
int cv_common_detection_vostrel_create(protector::ModelLoader* loader, FaceDetector** detector);
int cv_common_detection_vostrel_create_with_mode(protector::ModelLoader* loader, int mode, FaceDetector** detector);
int cv_common_detection_vostrel_create_from_file(const char* model_path, FaceDetector** detector);
int cv_common_detection_vostrel_pro_create(protector::ModelLoader* loader, FaceDetector** detector);
void cv_common_detection_vostrel_destroy(FaceDetector* detector);

// An array of faces, or null and 0; also when the image could not be prepared.
int cv_common_detection_vostrel_detect(FaceDetector* detector, const cv_image_t* image, cv_detection_result_t** results,
                                       int* count);
int cv_common_detection_vostrel_pro_detect(FaceDetector* detector, const cv_image_t* image,
                                           cv_detection_result_t** results, int* count);
void cv_common_detection_release_result(cv_detection_result_t* results, int count);

// The faces of the first detector, judged by those of the second.
int cv_common_detection_vostrel_detect_merged(FaceDetector* first, FaceDetector* second, const cv_image_t* image,
                                              cv_detection_result_t** results, int* count);
int cv_common_detection_merge(cv_detection_result_t* first, int first_count, const cv_detection_result_t* second,
                              int second_count, const cv_image_t* image, cv_detection_result_t** results, int* count,
                              int* handed);

int get_detector_threshold(FaceDetector* detector, float* threshold);
void cv_common_detection_vostrel_set_threshold(FaceDetector* detector, int index);  // a preset of the package, 0 to 4
void cv_common_detection_vostrel_release_nets(FaceDetector* detector);
void cv_common_detection_vostrel_set_resize_nearest(FaceDetector* detector, int on);

// 1 for older families; for this one 1, and 2 more with a second stage, 4 more with orientations.
int cv_common_detection_get_model_family(protector::ModelLoader* loader, int* family);
