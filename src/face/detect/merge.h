// Two detectors on one image: the second one's boxes are regions that judge the first one's faces.
#pragma once

#include "face/detect/detector.h"

namespace kvsdk {

// Faces outside the last region stay. Inside, the number of faces, their brightness and their place decide. Then faces
// that are small for the image go.
//   first empty    0, nothing is written
//   second empty   0, *out is `first` itself, *out_kind -1
//   otherwise      0, *out is a new array and *out_kind 1, or null and 0 when no face stays
//   bad arguments  -1, nothing is written
int MergeDetections(cv_detection_result_t* first, int first_count, const cv_detection_result_t* second,
                    int second_count, const cv_image_t* image, cv_detection_result_t** out, int* out_count,
                    int* out_kind);

}  // namespace kvsdk
