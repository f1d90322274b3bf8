#include "api/face_record.h"

#include <algorithm>

#include "base/numeric.h"
#include "face/track/face_track_utils.h"

void ReleaseFaces(cv_face_result_t* faces, int count) {
  for (int i = 0; faces && i < count; ++i) ReleaseLandmarks(faces[i].landmarks);
  delete[] faces;
}

FaceArray NewFaces(int count) { return FaceArray(new cv_face_result_t[count](), {count}); }

cv_rect_t RectFromLandmarks(const cv_face_landmarks_t& landmarks) {
  const Point3f* points = landmarks.points;
  const auto whole = base::Saturate<int, float>;
  cv_rect_t box = {whole(points[0].x), whole(points[0].y), whole(points[0].x), whole(points[0].y)};
  for (int i = 1; i < landmarks.count; ++i) {
    if (landmarks.count > 106 && i >= 120 && i <= landmarks.count - 14) continue;
    const auto [x, y, z] = points[i];
    if (x < static_cast<float>(box.left)) box.left = whole(x);
    if (y < static_cast<float>(box.top)) box.top = whole(y);
    if (x > static_cast<float>(box.right)) box.right = whole(x);
    if (y > static_cast<float>(box.bottom)) box.bottom = whole(y);
  }
  return box;
}

cv_result_t MeasurePose(const base::ApiLog& log, posesdk::PoseBase* estimator, cv_face_result_t& face) {
  cv_point2_t points[106];
  const int count = std::min(face.landmarks.count, 106);
  for (int i = 0; i < count; ++i) points[i] = {face.landmarks.points[i].x, face.landmarks.points[i].y};
  const cv_result_t code = base::Timed(log, "cv_face_calcpose_get_pose",
                                       [&] { return cv_face_calcpose_get_pose(estimator, points, count, &face.pose); });
  log(1, "FACE_SDK cv_face_calcpose_get_pose return:%d point count:%d\n", code, face.landmarks.count);
  cv_face_eye_distance(points, count, &face.eye_dist);
  return code;
}

namespace {

void CopyPoints(cv_face_result_t& face, int count) {
  for (int i = 0; i < count; ++i) face.points_ext[i] = {face.landmarks.points[i].x, face.landmarks.points[i].y};
  face.points_ext_count = count;
}

}  // namespace

void AddLandmarkPoints(cv_face_result_t& face) {
  CopyPoints(face, std::min(face.landmarks.count, CV_FACE_MAX_EXTENDED_POINTS));
}

void AddForeheadPoints(cv_face_result_t& face) {
  CopyPoints(face, 106);
  if (face.landmarks.occlusion) std::copy_n(face.landmarks.occlusion, 106, face.points_ext_occlusion);
  Insert_Face_Head_Point(face, false);
}

void AddDensePoints(cv_face_result_t& face) {
  face.points_ext_count = 0;
  GenerateExtraFacePoints(face, face.landmarks.points);
  face.landmarks.count = 106;  // the arrays stay longer than that
}

void ProcessResult(cv_face_result_t* faces, int count, int width, int height, int orientation, float scale) {
  base::ApiLog("face_track_utils", "ProcessResult")(1, ":%p %d %d %d %d %f\n", static_cast<void*>(faces), count, width,
                                                    height, orientation, scale);
  const auto turn_rect = [&](const cv_rect_t& r) -> cv_rect_t {
    switch (orientation) {
      case CV_ORIENTATION_90:
        return {r.top, width - r.right, r.bottom, width - r.left};
      case CV_ORIENTATION_180:
        return {width - r.right, height - r.bottom, width - r.left, height - r.top};
      case CV_ORIENTATION_270:
        return {height - r.bottom, r.left, height - r.top, r.right};
      default:
        return r;
    }
  };
  const float right = static_cast<float>(width - 1), bottom = static_cast<float>(height - 1);
  const auto map_point = [&](auto& point) {
    const float x = point.x, y = point.y;
    switch (orientation) {
      case CV_ORIENTATION_90:
        point.x = y, point.y = right - x;
        break;
      case CV_ORIENTATION_180:
        point.x = right - x, point.y = bottom - y;
        break;
      case CV_ORIENTATION_270:
        point.x = bottom - y, point.y = x;
        break;
      default:
        break;
    }
    point.x /= scale;
    point.y /= scale;
  };
  // The way of a point into the working image, for the matrix that begins there.
  cv_point2_t origin{0, 0}, right_of_it{1, 0}, below_it{0, 1};
  for (cv_point2_t* point : {&origin, &right_of_it, &below_it}) map_point(*point);
  float to_working[9] = {right_of_it.x - origin.x,
                         below_it.x - origin.x,
                         origin.x,
                         right_of_it.y - origin.y,
                         below_it.y - origin.y,
                         origin.y,
                         0,
                         0,
                         1};
  imgbase::InvertMatrix3x3(to_working, to_working);
  const auto map_matrix = [&](float(&m)[9]) {
    float mapped[9];
    for (int i = 0; i < 9; ++i) {
      const float *row = m + i / 3 * 3, *column = to_working + i % 3;
      mapped[i] = row[0] * column[0] + row[1] * column[3] + row[2] * column[6];
    }
    std::copy_n(mapped, 9, m);
  };

  const auto unscale = [&](int value) { return base::RoundSaturate<int>(static_cast<float>(value) / scale); };
  for (cv_face_result_t* face = faces; face != faces + count; ++face) {
    const cv_rect_t rect = turn_rect(face->rect);
    face->rect = {unscale(rect.left), unscale(rect.top), unscale(rect.right), unscale(rect.bottom)};
    if (face->landmarks.points) std::for_each_n(face->landmarks.points, face->landmarks.count, map_point);
    if (face->landmarks.extra) map_matrix(face->landmarks.extra->affine_mat);
    std::for_each_n(face->points_ext, face->points_ext_count, map_point);
    face->eye_dist /= scale;
  }
}
