/*
 * Allocates, frees and fills face records, and derives boxes, squares, pose and eye distance from
 * their landmarks. An array from NewFaces carries its count in the deleter, so ReleaseFaces can
 * free the landmarks of each record before the array itself. The measuring functions work on flat
 * copies of at most 106 points, while AddExtraPoints and ProcessResult change the record in place.
 * ProcessResult moves whatever points the record holds at that moment, so extra points must be
 * added before it to be carried along.
 */
#include "api/face_record.h"

#include <algorithm>
#include <bit>

#include "base/numeric.h"
#include "face/common/extra_points.h"
#include "face/common/frame_part.h"

void ReleaseFaces(cv_face_result_t* faces, int count) {
  // A null array skips the loop, and delete[] on null does nothing, so null is accepted with any
  // count.
  for (int i = 0; faces && i < count; ++i) ReleaseLandmarks(faces[i].landmarks);
  delete[] faces;
}

FaceArray NewFaces(int count) { return FaceArray(new cv_face_result_t[count](), {count}); }

cv_rect_t RectFromLandmarks(const cv_face_landmarks_t& landmarks) {
  const Point3f* points = landmarks.points;
  const auto whole = base::Saturate<int, float>;
  // The box starts as the first point alone, so there must be at least one landmark.
  cv_rect_t box = {whole(points[0].x), whole(points[0].y), whole(points[0].x), whole(points[0].y)};
  for (int i = 1; i < landmarks.count; ++i) {
    // With 282 landmarks this skips 120 to 268, and 269 to 281 count again.
    if (landmarks.count > 106 && i >= 120 && i <= landmarks.count - 14) continue;
    const auto [x, y, z] = points[i];
    if (x < static_cast<float>(box.left)) box.left = whole(x);
    if (y < static_cast<float>(box.top)) box.top = whole(y);
    if (x > static_cast<float>(box.right)) box.right = whole(x);
    if (y > static_cast<float>(box.bottom)) box.bottom = whole(y);
  }
  return box;
}

cv_rect_t SquareFromLandmarks(const cv_face_landmarks_t& landmarks) {
  constexpr float kAnywhere = 2147483648.0f;
  return SquareAround(std::span(landmarks.points, std::min(landmarks.count, 106)), kAnywhere, kAnywhere);
}

namespace {

// The first landmarks, and how many.
int FlatPoints(const cv_face_landmarks_t& landmarks, cv_point2_t (&points)[106]) {
  // The cap keeps the writes inside the array. Entries from the returned count on stay
  // uninitialised, so callers must pass that count along with the points.
  const int count = std::min(landmarks.count, 106);
  for (int i = 0; i < count; ++i) points[i] = {landmarks.points[i].x, landmarks.points[i].y};
  return count;
}

void CopyPoints(cv_face_result_t& face, int count) {
  for (int i = 0; i < count; ++i) face.points_ext[i] = {face.landmarks.points[i].x, face.landmarks.points[i].y};
  face.points_ext_count = count;
}

void AddForeheadPoints(const base::ApiLog& log, cv_face_result_t& face) {
  log(1, "FACE_SDK cale head point\n");
  CopyPoints(face, 106);
  if (face.landmarks.occlusion) std::copy_n(face.landmarks.occlusion, 106, face.points_ext_occlusion);
  Insert_Face_Head_Point(face, false);
}

void AddDensePoints(cv_face_result_t& face) {
  face.points_ext_count = 0;
  GenerateExtraFacePoints(face, face.landmarks.points);
  // Points are generated before the cut because they come from the dense set. A second kDense call
  // would find 106 and take the forehead branch.
  face.landmarks.count = 106;  // the arrays stay longer than that
}

}  // namespace

cv_result_t MeasurePose(const base::ApiLog& log, posesdk::PoseBase* estimator, cv_face_result_t& face) {
  cv_point2_t points[106];
  const int count = FlatPoints(face.landmarks, points);
  const cv_result_t code = base::Timed(log, "cv_face_calcpose_get_pose",
                                       [&] { return cv_face_calcpose_get_pose(estimator, points, count, &face.pose); });
  log(1, "FACE_SDK cv_face_calcpose_get_pose return:%d point count:%d\n", code, face.landmarks.count);
  // Measured even when the pose failed, since it needs only the points.
  cv_face_eye_distance(points, count, &face.eye_dist);
  return code;
}

void AddExtraPoints(const base::ApiLog& log, ExtraPoints wanted, cv_face_result_t& face) {
  const int count = face.landmarks.count;
  // For kDense, 282 landmarks give the dense groups, 106 to 281 the forehead arc, and 68 a plain
  // copy.
  if (wanted == ExtraPoints::kDense && count >= 282)
    AddDensePoints(face);
  else if (wanted != ExtraPoints::kLandmarks && count >= 106)
    AddForeheadPoints(log, face);
  else
    CopyPoints(face, std::min(count, CV_FACE_MAX_EXTENDED_POINTS));
}

void ProcessResult(cv_face_result_t* faces, int count, const cv_image_t& working, int orientation,
                   const cv_image_t& given) {
  // The orientation is a single set bit, and its position is the index: 1 gives 0, 2 gives 1, 4
  // gives 2, 8 gives 3.
  const kvsdk::FramePart part(working, std::countr_zero(static_cast<unsigned>(orientation)), given);
  base::ApiLog("face_track_utils", "ProcessResult")(1, ":%p %d %d %d %d %f\n", static_cast<void*>(faces), count,
                                                    working.width, working.height, orientation, part.scale());
  const auto move = [&](auto& point) { part.MoveToFrame(point); };
  for (cv_face_result_t* face = faces; face != faces + count; ++face) {
    face->rect = part.BoxInFrame(face->rect);
    std::for_each_n(face->points_ext, face->points_ext_count, move);
    const cv_face_landmarks_t& landmarks = face->landmarks;
    // The matrix has to follow the points, because later steps such as the iris search get it
    // together with the given image.
    if (landmarks.extra) part.MoveMatrix(landmarks.extra->affine_mat);
    if (!landmarks.points) continue;
    // The points are moved in place, so a second call on the same records would move them twice.
    std::for_each_n(landmarks.points, landmarks.count, move);
    cv_point2_t points[106];  // with a scale for each axis, the distance has to be measured again
    cv_face_eye_distance(points, FlatPoints(landmarks, points), &face->eye_dist);
  }
}
