// The landmarks of one face: as the aligners work with them, as C records, and what works on the records.
#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "cv_face.h"
#include "face/common/frame_part.h"

// The names of the C records inside the face components.
using Point3f = cv_point3_t;
using cv_landmark_result_t = cv_face_landmarks_t;
using cv_extra_landmarks_t = cv_face_extra_landmarks_t;

namespace kvsdk {

// The `aux` members are carried along with a caller's record; nothing here reads them.
struct landmarks_result {
  std::vector<Point3f> points;        // pixels of the image
  std::vector<uint8_t> occlusion;     // per point, 1 = visible; empty when the model does not tell
  std::vector<Point3f> extra_points;  // the same points in pixels of the crop
  std::vector<float> affine_matrix;   // 3 x 3, image to crop
  int32_t input_size = 112;           // side of the crop
  int32_t aux_i0 = 0;
  float aux_f0 = 0;
  float score = 0;
  std::vector<float> point_values;  // visibility score per point
  float aux_f1 = 0;
  int32_t aux_i1 = 0, aux_i2 = 0;
  float eye_scores[2] = {1, 1};
  float mouth_score = 0;
};

}  // namespace kvsdk

inline constexpr std::array<float, 9> kIdentityMatrix = {1, 0, 0, 0, 1, 0, 0, 0, 1};
inline constexpr std::array<float, 9> kZeroMatrix = {};

// Frees what a record owns and empties it. Null members are skipped.
void ReleaseLandmarks(cv_face_landmarks_t& record);
void ReleaseLandmarks(cv_face_landmarks_t* records, int count);  // each record, then the array

struct LandmarksDeleter {
  int count;
  void operator()(cv_face_landmarks_t* records) const { ReleaseLandmarks(records, count); }
};
using LandmarksArray = std::unique_ptr<cv_face_landmarks_t[], LandmarksDeleter>;

// A new record with arrays of its own. `matrix` stands where the result has none.
void ToRecord(const kvsdk::landmarks_result& result, const std::array<float, 9>& matrix, cv_face_landmarks_t& record);
// Null without results.
LandmarksArray ToRecords(const std::vector<kvsdk::landmarks_result>& results, const std::array<float, 9>& matrix);

// Whether the record can be read: no negative count, no count without its array.
bool IsReadable(const cv_face_landmarks_t& record);
// Points, visibility and matrix of a record that is readable. `matrix` stands for a missing extra record.
kvsdk::landmarks_result FromRecord(const cv_face_landmarks_t& record, const std::array<float, 9>& matrix);

// Fills an empty block with copies of everything that the source owns; a negative count counts as 0. The last word of
// the extra record is not copied.
void DeepCopyLandmarks(const cv_face_landmarks_t& source, cv_face_landmarks_t& destination);

// Moves a block of 106 points from a frame to an image of it; CV_E_INVALID_ARGUMENT for any other.
cv_result_t ScaleLandmark(cv_face_landmarks_t& block, const kvsdk::FramePart& part);

// What functions for some sets of landmarks answer to a set of another size.
inline constexpr cv_result_t kUnsupportedPointCount = static_cast<cv_result_t>(0x81a10001);

// Distance between the eye centres of a set of 21 or 106 points; CV_E_INVALID_ARGUMENT for another count or a null
// pointer.
cv_result_t cv_face_eye_distance(const cv_point2_t* points, int count, float* distance);

// Simple tests of a face; *flag becomes 1 or 0, and a null pointer gives CV_E_INVALID_ARGUMENT. Of 106 points: whether
// both eyes, or the lips, are open by at least `threshold` eye distances. Of a pose: whether no angle is beyond its
// limit.
cv_result_t cv_face_eyes_open(const cv_point2_t* points, int* flag, float threshold);
cv_result_t cv_face_mouth_open(const cv_point2_t* points, int* flag, float threshold);
cv_result_t cv_face_pose_frontal(const cv_pose_t* pose, int* flag, float max_yaw, float max_pitch, float max_roll);

// The square around a face, with a margin for sets of up to 21 points, which hold no contour. It is made of a box whose
// left and top side lie at most at `max_left` and `max_top`, the other two at least at 0, wherever the points are.
cv_rect_t SquareAround(std::span<const Point3f> points, float max_left, float max_top);

// The 21-point layout, taken from the 106 points: the point itself or the mean of two.
struct PointMix {
  int a, b;
};
extern const std::array<PointMix, 21> kPoints21From106;
void ConvertPoints106To21(const cv_point2_t* points_106, cv_point2_t* points_21);
