/* The public header compiles as C, and the records have the layout that applications were built against. */
#include "cv_face.h"

#include <assert.h>
#include <stddef.h>

static_assert(sizeof(cv_image_t) == 56, "cv_image_t");
static_assert(offsetof(cv_image_t, width) == 12, "width");
static_assert(offsetof(cv_image_t, height) == 16, "height");
static_assert(offsetof(cv_image_t, stride) == 20, "stride");
static_assert(offsetof(cv_image_t, device) == 40, "device");
static_assert(offsetof(cv_image_t, count) == 44, "count");
static_assert(offsetof(cv_image_t, image_pointers) == 48, "image_pointers");

static_assert(sizeof(cv_face_result_t) == 4712, "cv_face_result_t");
static_assert(offsetof(cv_face_result_t, score) == 16, "score");
static_assert(offsetof(cv_face_result_t, pose) == 20, "pose");
static_assert(offsetof(cv_face_result_t, eye_dist) == 32, "eye_dist");
static_assert(offsetof(cv_face_result_t, id) == 36, "id");
static_assert(offsetof(cv_face_result_t, landmarks) == 40, "landmarks");
static_assert(offsetof(cv_face_result_t, points_ext) == 96, "points_ext");
static_assert(offsetof(cv_face_result_t, points_ext_count) == 4192, "points_ext_count");
static_assert(offsetof(cv_face_result_t, points_ext_occlusion) == 4196, "points_ext_occlusion");

static_assert(sizeof(cv_face_landmarks_t) == 56, "cv_face_landmarks_t");
static_assert(offsetof(cv_face_landmarks_t, count) == 16, "count");
static_assert(offsetof(cv_face_landmarks_t, point_score) == 24, "point_score");
static_assert(offsetof(cv_face_landmarks_t, extra) == 32, "extra");
static_assert(offsetof(cv_face_landmarks_t, point_values) == 40, "point_values");
static_assert(offsetof(cv_face_landmarks_t, aux2) == 48, "aux2");

static_assert(sizeof(cv_face_extra_landmarks_t) == 72, "cv_face_extra_landmarks_t");
static_assert(offsetof(cv_face_extra_landmarks_t, points) == 40, "points");
static_assert(offsetof(cv_face_extra_landmarks_t, count) == 48, "count");
static_assert(offsetof(cv_face_extra_landmarks_t, aux3) == 64, "aux3");

static_assert(sizeof(cv_rect_t) == 16, "cv_rect_t");
static_assert(sizeof(cv_pose_t) == 12, "cv_pose_t");
static_assert(sizeof(cv_face_attribute_classify_t) == 16, "cv_face_attribute_classify_t");
static_assert(sizeof(cv_face_matrix_attribute_t) == 16, "cv_face_matrix_attribute_t");

static_assert(sizeof(cv_face_segment_t) == 32, "cv_face_segment_t");
static_assert(offsetof(cv_face_segment_t, mouth_score) == 8, "mouth_score");
static_assert(offsetof(cv_face_segment_t, mask_threshold) == 12, "mask_threshold");
static_assert(offsetof(cv_face_segment_t, offset_x) == 20, "offset_x");
static_assert(offsetof(cv_face_segment_t, offset_y) == 24, "offset_y");

/* The bits of the four groups, as C lays them out. */
uint32_t RaceWord(cv_face_attribute_classify_t record) {
  union {
    cv_face_attribute_classify_t record;
    uint32_t words[4];
  } both;
  both.record = record;
  return both.words[3];
}
