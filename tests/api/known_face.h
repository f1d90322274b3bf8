// What is known of the face of the portrait, and whether a record of it tells the same.
#pragma once

#include <span>

#include "api/video.h"

// Measured in the portrait.
struct Mark {
  int index;
  float x, y;
};
// Corners of the mouth, tip of the nose, pupils, chin.
inline constexpr Mark kMarks21[] = {
    {19, 203, 140.5f}, {20, 244.5f, 141.5f}, {18, 223.6f, 126.5f}, {16, 203.3f, 101.2f}, {17, 247.1f, 103.3f}};
inline constexpr Mark kMarks106[] = {{84, 203, 140.5f},     {90, 244.5f, 141.5f},  {46, 223.6f, 126.5f},
                                     {104, 203.3f, 101.2f}, {105, 247.1f, 103.3f}, {16, 221, 177}};
// The same, the outer ends of the brows, the centres of the irises and the middle of the forehead's arc.
inline constexpr Mark kMarks285[] = {{185, 203, 140.5f},    {203, 244.5f, 141.5f}, {111, 223.6f, 126.5f},
                                     {183, 203.3f, 101.2f}, {184, 247.1f, 103.3f}, {18, 221, 177},
                                     {68, 190, 91},         {88, 264, 95.5f},      {264, 203.3f, 101.2f},
                                     {284, 247.1f, 103.3f}, {52, 225, 42}};

// How far points lie from where they belong, in pixels of the portrait.
template <class Point>
float Error(const Point* points, std::span<const Mark> marks, const Placed& placed) {
  float largest = 0;
  for (const Mark& mark : marks) {
    const auto [x, y] = placed.ToFrame(mark.x, mark.y);
    largest = std::max(largest, std::hypot(points[mark.index].x - x, points[mark.index].y - y) / placed.scale);
  }
  return largest;
}
inline float Error(const cv_face_result_t& face, const Placed& placed) {
  const cv_face_landmarks_t& landmarks = face.landmarks;
  return landmarks.count == 21 ? Error(landmarks.points, kMarks21, placed) : Error(landmarks.points, kMarks106, placed);
}

// Which face is the one that was placed there.
inline const cv_face_result_t& Find(const Faces& found, const Placed& placed) {
  return *std::min_element(found.faces, found.faces + found.count,
                           [&](const auto& a, const auto& b) { return Error(a, placed) < Error(b, placed); });
}

// All fields but score and id. `upright`: the angle from which roll is measured. `pixel`: of the picture that was
// searched.
inline void ExpectFace(const cv_face_result_t& face, const Placed& placed, float upright = 0, float pixel = 1) {
  const cv_face_landmarks_t& landmarks = face.landmarks;
  const cv_point3_t* points = landmarks.points;
  const int count = landmarks.count, more = face.points_ext_count;
  const bool few = count == 21, turned = placed.hidden > 0;
  ASSERT_EQ(count, more == 21 ? 21 : 106);
  const float tolerance = turned ? 9 : 5;  // of a picture that is no real turned head
  EXPECT_LT(Error(face, placed), tolerance);

  float left = points->x, top = points->y, right = left, bottom = top;
  for (const cv_point3_t& point : std::span(points, count)) {
    left = std::min(left, point.x), right = std::max(right, point.x);
    top = std::min(top, point.y), bottom = std::max(bottom, point.y);
  }
  if (few) {  // half as much again, and a square
    const float x = (left + right) / 2, y = (top + bottom) / 2, reach = 0.75f * std::max(right - left, bottom - top);
    left = x - reach, right = x + reach, top = y - reach, bottom = y + reach;
  }
  ExpectRect(face.rect, {left, top, right, bottom}, few ? 2 * pixel : pixel);

  const cv_point3_t* eyes = points + (few ? 16 : 104);
  EXPECT_NEAR(face.eye_dist, std::hypot(eyes[0].x - eyes[1].x, eyes[0].y - eyes[1].y), 0.1);
  const float yaw = std::atan(placed.hidden / 1.4f) * 180 / std::numbers::pi_v<float>;
  EXPECT_NEAR(face.pose.yaw, few ? 0 : yaw, few ? 0 : 6);
  EXPECT_NEAR(face.pose.pitch, few ? 0 : -1, few ? 0 : 5);
  EXPECT_NEAR(std::remainder(face.pose.roll - (few ? 0 : placed.degrees - upright - 2), 360), 0, few ? 0 : 4);

  const cv_face_extra_landmarks_t& crop = *landmarks.extra;
  const float* m = crop.affine_mat;
  ASSERT_GE(crop.count, count);
  for (int i = 0; i < count; ++i) {
    EXPECT_NEAR(m[0] * points[i].x + m[1] * points[i].y + m[2], crop.points[i].x, 4) << i;
    EXPECT_NEAR(m[3] * points[i].x + m[4] * points[i].y + m[5], crop.points[i].y, 4) << i;
  }
  EXPECT_EQ(crop.aux0, 192);

  // A turned head hides an end of its contour.
  const int hidden = turned && !few ? 28 : -1;
  for (int i = 0; i < count; ++i) {
    EXPECT_EQ(landmarks.occlusion[i] != 0, landmarks.point_values[i] >= 0.5f) << i;
    if (i >= 20 && i <= 32 && i != hidden) continue;  // the border is not known
    EXPECT_EQ(landmarks.occlusion[i] != 0, i != hidden) << i;
  }
  const uint8_t* visible = face.points_ext_occlusion;
  if (more == 285) {
    EXPECT_LT(Error(face.points_ext, kMarks285, placed), tolerance);
    EXPECT_EQ(visible[32] != 0, !turned);
    for (int i = 0; i < more; i += i == 20 ? 17 : 1) EXPECT_EQ(visible[i] != 0, i < 37 || i > 67) << i;
    return;
  }
  for (int i = 0; i < count; ++i) {
    EXPECT_EQ(face.points_ext[i].x, points[i].x) << i;
    EXPECT_EQ(face.points_ext[i].y, points[i].y) << i;
    EXPECT_EQ(visible[i], few ? 0 : landmarks.occlusion[i]) << i;
  }
  if (few) return;
  constexpr Mark kForehead[] = {{121, 225, 42}};
  EXPECT_LT(Error(face.points_ext, kForehead, placed), tolerance);
  EXPECT_EQ(std::count(visible + 106, visible + 137, 0), 31);
}
