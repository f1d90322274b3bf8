#include "face/common/landmarks.h"

#include <algorithm>
#include <cmath>

#include "base/api_log.h"
#include "base/check.h"
#include "base/numeric.h"

namespace {

constexpr char kSource[] = "face_utils";

template <class T>
T* CopyArray(const T* source, int count) {
  T* copy = new T[count];
  std::copy_n(source, count, copy);
  return copy;
}

template <class T>
T* CopyArray(const std::vector<T>& source) {
  return source.empty() ? nullptr : CopyArray(source.data(), static_cast<int>(source.size()));
}

// The record is released when filling it fails half-way.
template <class Fill>
void FillRecord(cv_face_landmarks_t& record, Fill fill) {
  record = {};
  try {
    fill();
  } catch (...) {
    ReleaseLandmarks(record);
    throw;
  }
}

double Distance(const cv_point2_t& a, const cv_point2_t& b) { return std::hypot(double{a.x - b.x}, double{a.y - b.y}); }

}  // namespace

void ReleaseLandmarks(cv_face_landmarks_t& record) {
  delete[] record.points;
  delete[] record.occlusion;
  delete[] record.point_values;
  if (record.extra) delete[] record.extra->points;
  delete record.extra;
  record = {};
}

void ReleaseLandmarks(cv_face_landmarks_t* records, int count) {
  for (int i = 0; records && i < count; ++i) ReleaseLandmarks(records[i]);
  delete[] records;
}

void ToRecord(const kvsdk::landmarks_result& result, const std::array<float, 9>& matrix, cv_face_landmarks_t& record) {
  const size_t count = result.points.size();
  FillRecord(record, [&] {
    record.count = static_cast<int32_t>(count);
    record.aux0 = result.aux_i0;
    record.point_score = result.score;
    record.aux1 = result.aux_f0;
    record.aux2 = result.aux_i1;
    record.aux3 = result.aux_i2;
    record.points = CopyArray(result.points);
    // A list per point holds one value per point, whatever the result brought along.
    if (!result.occlusion.empty()) {
      record.occlusion = new uint8_t[count]();
      std::copy_n(result.occlusion.data(), std::min(count, result.occlusion.size()), record.occlusion);
    }
    if (!result.point_values.empty()) {
      record.point_values = new float[count]();
      std::copy_n(result.point_values.data(), std::min(count, result.point_values.size()), record.point_values);
    }
    record.extra = new cv_face_extra_landmarks_t{};
    cv_face_extra_landmarks_t& extra = *record.extra;
    const bool own_matrix = result.affine_matrix.size() >= matrix.size();
    std::copy_n(own_matrix ? result.affine_matrix.data() : matrix.data(), matrix.size(), extra.affine_mat);
    extra.points = CopyArray(result.extra_points);
    extra.count = static_cast<int32_t>(result.extra_points.size());
    extra.aux0 = result.input_size;
    extra.aux1 = result.eye_scores[0];
    extra.aux2 = result.eye_scores[1];
    extra.aux3 = result.mouth_score;
  });
}

LandmarksArray ToRecords(const std::vector<kvsdk::landmarks_result>& results, const std::array<float, 9>& matrix) {
  const int count = static_cast<int>(results.size());
  LandmarksArray records(count ? new cv_face_landmarks_t[count]() : nullptr, {count});
  for (int i = 0; i < count; ++i) ToRecord(results[i], matrix, records[i]);
  return records;
}

bool IsReadable(const cv_face_landmarks_t& record) { return record.count == 0 || (record.count > 0 && record.points); }

kvsdk::landmarks_result FromRecord(const cv_face_landmarks_t& record, const std::array<float, 9>& matrix) {
  kvsdk::landmarks_result result;
  result.points.resize(record.count);
  for (int i = 0; i < record.count; ++i) result.points[i] = {record.points[i].x, record.points[i].y, 0};
  if (record.occlusion) result.occlusion.assign(record.occlusion, record.occlusion + record.count);
  const float* from = record.extra ? record.extra->affine_mat : matrix.data();
  result.affine_matrix.assign(from, from + matrix.size());
  return result;
}

void DeepCopyLandmarks(const cv_face_landmarks_t& source, cv_face_landmarks_t& destination) {
  const base::ApiLog log(kSource, "DeepCopyLandmarks");
  log({1, 291}, "DeepCopyLandmarks src:%p, dest:%p\n", static_cast<const void*>(&source),
      static_cast<void*>(&destination));
  const int count = std::max(source.count, 0);
  FillRecord(destination, [&] {
    destination.count = count;
    destination.aux0 = source.aux0;
    destination.point_score = source.point_score;
    destination.aux1 = source.aux1;
    destination.aux2 = source.aux2;
    destination.aux3 = source.aux3;
    if (count > 0 && source.points) destination.points = CopyArray(source.points, count);
    if (source.occlusion) destination.occlusion = CopyArray(source.occlusion, count);
    if (source.point_values) destination.point_values = CopyArray(source.point_values, count);
    if (!source.extra) return;
    destination.extra = new cv_face_extra_landmarks_t(*source.extra);
    cv_face_extra_landmarks_t& extra = *destination.extra;
    extra.points = nullptr;
    extra.aux3 = 0;
    if (extra.count > 0 && source.extra->points) extra.points = CopyArray(source.extra->points, extra.count);
  });
  log({1, 356}, "DeepCopyLandmarks out\n");
}

cv_result_t ScaleLandmark(cv_face_landmarks_t& block, const kvsdk::FramePart& part) {
  const base::ApiLog log(kSource, "ScaleLandmark");
  log({1, 360}, "ScaleLandmark dest:%p scale:%f, %p, %d\n", static_cast<void*>(&block), part.scale(),
      static_cast<void*>(block.points), block.count);
  if (!block.points || block.count != 106) return CV_E_INVALID_ARGUMENT;
  log({1, 365}, "ScaleLandmark before dest point[10]:%f:%f\n", block.points[10].x, block.points[10].y);
  for (int i = 0; i < block.count; ++i) {
    Point3f& point = block.points[i];
    part.MoveToImage(point);
    point.z *= part.scale();
  }
  log({1, 372}, "ScaleLandmark after dest point[10]:%f:%f\n", block.points[10].x, block.points[10].y);
  return CV_OK;
}

cv_rect_t SquareAround(std::span<const Point3f> points, float max_left, float max_top) {
  float left = max_left, top = max_top, right = 0, bottom = 0;
  for (const Point3f& point : points) {
    left = std::min(left, point.x);
    right = std::max(right, point.x);
    top = std::min(top, point.y);
    bottom = std::max(bottom, point.y);
  }
  const float extra = (right - left - (bottom - top)) / 2;  // of the width over the height, on each side
  if (extra > 0) {
    top -= extra;
    bottom += extra;
  } else if (extra < 0) {
    left += extra;
    right -= extra;
  }
  if (points.size() <= 21) {
    const float margin_x = 0.25f * (right - left), margin_y = 0.25f * (bottom - top);
    left -= margin_x;
    right += margin_x;
    top -= margin_y;
    bottom += margin_y;
  }
  using base::Saturate;
  return {Saturate<int>(left), Saturate<int>(top), Saturate<int>(right), Saturate<int>(bottom)};
}

cv_result_t cv_face_eye_distance(const cv_point2_t* points, int count, float* distance) {
  if (!points || !distance || (count != 21 && count != 106)) return CV_E_INVALID_ARGUMENT;
  const cv_point2_t* eyes = points + (count == 106 ? 104 : 16);
  *distance = std::hypot(eyes[1].x - eyes[0].x, eyes[1].y - eyes[0].y);
  return CV_OK;
}

cv_result_t cv_face_eyes_open(const cv_point2_t* points, int* flag, float threshold) {
  float eye_distance = 0;
  if (!flag || cv_face_eye_distance(points, 106, &eye_distance)) return CV_E_INVALID_ARGUMENT;
  const auto is_open = [&](int upper_lid, int lower_lid) {
    return static_cast<float>(Distance(points[upper_lid], points[lower_lid]) / eye_distance) >= threshold;
  };
  *flag = is_open(75, 76) && is_open(72, 73);
  return CV_OK;
}

cv_result_t cv_face_mouth_open(const cv_point2_t* points, int* flag, float threshold) {
  float eye_distance = 0;
  if (!flag || cv_face_eye_distance(points, 106, &eye_distance)) return CV_E_INVALID_ARGUMENT;
  const auto gap = [&](int upper_lip, int lower_lip) {
    return static_cast<float>(Distance(points[upper_lip], points[lower_lip]));
  };
  *flag = (gap(97, 103) + gap(98, 102) + gap(99, 101)) / (3 * eye_distance) >= threshold;
  return CV_OK;
}

cv_result_t cv_face_pose_frontal(const cv_pose_t* pose, int* flag, float max_yaw, float max_pitch, float max_roll) {
  if (!pose || !flag) return CV_E_INVALID_ARGUMENT;
  *flag = std::abs(pose->yaw) <= max_yaw && std::abs(pose->pitch) <= max_pitch && std::abs(pose->roll) <= max_roll;
  return CV_OK;
}

const std::array<PointMix, 21> kPoints21From106 = {
    {{33, 33}, {35, 65}, {37, 67}, {38, 68},  {40, 70}, {42, 42},   {52, 52},   {55, 55}, {58, 58}, {61, 61}, {82, 82},
     {49, 49}, {83, 83}, {87, 87}, {98, 102}, {93, 93}, {104, 104}, {105, 105}, {46, 46}, {84, 84}, {90, 90}}};

void ConvertPoints106To21(const cv_point2_t* points_106, cv_point2_t* points_21) {
  base::Assert(points_106, "points_106");
  base::Assert(points_21, "points_21");
  for (const auto [a, b] : kPoints21From106) {
    const cv_point2_t &first = points_106[a], &second = points_106[b];
    *points_21++ = {(first.x + second.x) / 2, (first.y + second.y) / 2};
  }
}
