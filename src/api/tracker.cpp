// Faces in videos: what a tracker does with a frame.
#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "api/face_record.h"
#include "api/tracker_handle.h"
#include "base/android_log.h"
#include "face/align/operations.h"
#include "face/detect/boxes.h"
#include "face/track/smoothing.h"
#include "image/cimage/working_image.h"

namespace {

constexpr const char* kFile = TrackerHandle::kLogFile;

// The rectangle stays where it was in the frame before when it has hardly moved.
cv_rect_t SteadyRect(const base::ApiLog& log, TrackerHandle& handle, int id, const cv_rect_t& rect) {
  using kvsdk::detection::ToBox;
  const auto [entry, is_new] = handle.last_rects.emplace(id, rect);
  cv_rect_t& last = entry->second;
  if (!is_new && Overlap(ToBox(rect), ToBox(last), kvsdk::detection::Measure::kUnion) >= 0.98f)
    log(1, "Use last rect id:%d %d\n", id, static_cast<int>(std::distance(handle.last_rects.begin(), entry)));
  else
    last = rect;
  return last;
}

bool LiesFarOutside(const cv_rect_t& rect, const cv_image_t& frame) {
  const int64_t far = int64_t{5} * std::max(frame.width, frame.height);
  for (const int64_t side : {rect.left, rect.top, rect.right, rect.bottom})
    if (std::abs(side) > far) return true;
  return false;
}

template <int kPoints>
adpFilter::LandmarkFrame<kPoints> PointsOf(const cv_face_landmarks_t& landmarks) {
  adpFilter::LandmarkFrame<kPoints> points;
  for (int i = 0; i < kPoints; ++i) {
    points[2 * i] = landmarks.points[i].x;
    points[2 * i + 1] = landmarks.points[i].y;
  }
  return points;
}

template <size_t kValues>
void SetPoints(const std::array<float, kValues>& points, cv_face_landmarks_t& landmarks) {
  for (size_t i = 0; i < kValues / 2; ++i) {
    landmarks.points[i].x = points[2 * i];
    landmarks.points[i].y = points[2 * i + 1];
  }
}

// The history of landmarks is one for all faces and handles.
adpFilter::LandmarkFilter<106>& filter_106 = *new adpFilter::LandmarkFilter<106>;
adpFilter::LandmarkFilter<282>& filter_282 = *new adpFilter::LandmarkFilter<282>;

void Smooth(cv_face_landmarks_t& landmarks) {
  if (landmarks.count >= 282)
    SetPoints(SmoothLandmarksWithIris(filter_282, PointsOf<282>(landmarks)), landmarks);
  else if (landmarks.count >= 106)
    SetPoints(SmoothLandmarks(filter_106, PointsOf<106>(landmarks)), landmarks);
}

ExtraPoints WantedPoints(const TrackerHandle& handle) {
  if (handle.use_dense) return ExtraPoints::kDense;
  return handle.use_106 ? ExtraPoints::kForehead : ExtraPoints::kLandmarks;
}

// Makes face i of a target, whose landmarks it takes away. False when they lie far outside of the frame.
bool Complete(const base::ApiLog& log, TrackerHandle& handle, const cv_image_t& frame, int i,
              cv_tracking_template_target_t& target, cv_face_result_t& face) {
  face.id = target.id;
  face.score = target.detection.score;
  std::swap(face.landmarks, target.landmarks);
  cv_face_landmarks_t& landmarks = face.landmarks;
  log(1, "Run smooth algo\n");
  Smooth(landmarks);
  log(1, "FACE_SDK face index:%d score:%f point score:%f\n", i, face.score, landmarks.point_score);
  if (landmarks.count > 11)
    for (const int k : {10, 11})
      log(1, "FACE_SDK face %d: point:%d--(%f, %f)\n", i, k, landmarks.points[k].x, landmarks.points[k].y);
  log(1, "FACE_SDK face[%d] orientation:%d\n", i, target.detection.orientation);

  cv_rect_t& rect = face.rect;
  rect = SteadyRect(log, handle, face.id, SquareFromLandmarks(landmarks));
  if (LiesFarOutside(rect, frame)) {
    base::AndroidLogPrint(base::kAndroidInfo, base::kLogTag, "faces_array_copy_error[%d].rect:[%d, %d]~[%d, %d]\n", i,
                          rect.left, rect.top, rect.right, rect.bottom);
    return false;
  }
  if (landmarks.count >= 106) rect = RectFromLandmarks(landmarks);

  MeasurePose(log, handle.pose, face);  // 21 points have none
  log(1, "face[%d]:%f %f %f %f\n", i, face.pose.yaw, face.pose.pitch, face.pose.roll, face.eye_dist);
  base::Timed(log, "detect_forehead", [&] { AddExtraPoints(log, WantedPoints(handle), face); });
  log(1, "faces_array[%d].rect:[%d, %d]~[%d, %d]\n", i, rect.left, rect.top, rect.right, rect.bottom);
  log(1, "face_id(%d), addr %p\n", target.id, static_cast<void*>(&target));
  return true;
}

// Takes the points of the mouth from the finer model, unless they lie far from where they were.
void RefineMouth(const base::ApiLog& log, const cv_face_landmarks_t& fine, bool at_once, cv_face_result_t& face) {
  constexpr int kFirst = 84, kEnd = 104;
  if (fine.count < kEnd || face.landmarks.count != 106) return;
  const float size = adpFilter::EyeMouthDistance(PointsOf<106>(face.landmarks));
  Point3f* points = face.landmarks.points;
  float moved = 0;
  for (int i = kFirst; i < kEnd; ++i)
    moved += std::hypot(fine.points[i].x - points[i].x, fine.points[i].y - points[i].y) / size;
  if (moved / (kEnd - kFirst) >= 0.15f && !at_once) return;
  log(1, "reset return react landmarks\n");
  for (int i = kFirst; i < kEnd; ++i) {
    const float x = fine.points[i].x, y = fine.points[i].y;
    points[i].x = x;
    points[i].y = y;
    face.points_ext[i] = {x, y};
  }
}

int RefineMouths(const base::ApiLog& log, TrackerHandle& handle, const cv_image_t& frame, cv_face_result_t* faces,
                 int count) {
  log(1, "FACE_SDK calc extra align landmark point\n");
  std::vector<cv_face_landmarks_t> coarse;
  for (int i = 0; i < count; ++i) coarse.push_back(faces[i].landmarks);  // refers to the arrays of the face
  cv_face_landmarks_t* fine = nullptr;
  const int code = base::Timed(log, "cv_common_alignment_align_by_pose", [&] {
    return cv_common_alignment_align_by_pose(handle.mouth_aligner, &frame, coarse.data(), count, &fine);
  });
  log(1, "cv_common_alignment_align_by_pose return:%d\n", code);
  if (code) return code;
  const LandmarksArray owner(fine, {count});
  for (int i = 0; i < count; ++i) {
    Smooth(fine[i]);
    RefineMouth(log, fine[i], std::exchange(handle.reset_pending, false), faces[i]);
  }
  return CV_OK;
}

// Makes the caller's records of one or more targets. Writes nothing after a failure, or when a face lies far outside.
int Report(const base::ApiLog& log, TrackerHandle& handle, const cv_image_t& frame,
           cv_tracking_template_target_t* targets, int count, cv_face_result_t** p_faces_array, int* p_faces_count) {
  FaceArray faces = NewFaces(count);
  for (int i = 0; i < count; ++i) {
    if (Complete(log, handle, frame, i, targets[i], faces[i])) continue;
    cv_common_tracking_compact_reset(handle.tracker, 1);
    return CV_OK;
  }
  if (handle.use_dense) {
    log(1, "FACE_SDK calc extra align landmark point 296pt\n");
    log(1, "enable_align_296\n");
  }
  if (handle.mouth_aligner)
    if (const int code = RefineMouths(log, handle, frame, faces.get(), count)) return code;
  // The frame was neither turned nor scaled: only the log shows this step.
  ProcessResult(faces.get(), count, frame, CV_ORIENTATION_0, frame);
  for (int i = 0; i < count; ++i) faces[i].landmarks.point_score *= 10;  // the scale that the classification reads
  *p_faces_array = faces.release();
  *p_faces_count = count;
  return CV_OK;
}

struct TargetsDeleter {
  int count;
  void operator()(cv_tracking_template_target_t* targets) const {
    cv_common_tracking_template_release_result(targets, count);
  }
};

// Follows the faces into a BGR frame.
int Follow(const base::ApiLog& log, TrackerHandle& handle, const cv_image_t& frame, int quarter_turns,
           cv_face_result_t** p_faces_array, int* p_faces_count) {
  if (handle.last_width && (handle.last_width != frame.width || handle.last_height != frame.height)) {
    log(1, "FACE_SDK cv_face_track diff size run reset\n");
    cv_common_tracking_compact_reset(handle.tracker, 1);
  }
  handle.last_width = frame.width;
  handle.last_height = frame.height;

  log(1, "FACE_SDK cv_face_track before cv_common_tracking_template_track frame:%d\n", handle.frame_counter);
  handle.frame_counter = (handle.frame_counter + 1) % handle.detect_interval;
  cv_tracking_template_target_t* targets = nullptr;
  int count = 0;
  const int code = base::Timed(log, "cv_common_tracking_template_facial_track", [&] {
    return cv_common_tracking_template_track(handle.tracker, &frame, quarter_turns, nullptr, &targets, &count);
  });
  const std::unique_ptr<cv_tracking_template_target_t[], TargetsDeleter> owner(targets, {count});
  log(1, "FACE_SDK cv_face_track cv_common_tracking_template_track return %d face count:%d\n", code, count);
  if (code) return code;
  log(1, "after compact_tracking, useful_face_list:%p face count:%d\n", static_cast<void*>(targets), count);

  const auto is_gone = [&](const auto& last) {
    return std::ranges::count(targets, targets + count, last.first, &cv_tracking_template_target_t::id) == 0;
  };
  std::erase_if(handle.last_rects, is_gone);
  if (count > 0)
    if (const int failed = Report(log, handle, frame, targets, count, p_faces_array, p_faces_count)) return failed;
  log(1, "FACE_SDK cv_face_track p_faces_array addr: %p face count:%d\n", static_cast<void*>(p_faces_array),
      *p_faces_count);
  log(1, "FACE_SDK cv_face_track face_list addr: %p\n", static_cast<void*>(targets));
  log(1, "FACE_SDK cv_face_track out return %d\n", CV_OK);
  return CV_OK;
}

int ConvertToBgr(const base::ApiLog& log, WorkingImage& frame) {
  const base::ElapsedTimer timer(log, "image_process");
  if (frame.get().pixel_format != CV_PIX_FMT_BGR888) log(1, "FACE_SDK face track should covert image\n");
  return frame.Convert(CV_PIX_FMT_BGR888);
}

int QuarterTurns(int orientation) {
  switch (orientation) {
    case CV_ORIENTATION_0:
    case 15:  // any
      return 0;
    case CV_ORIENTATION_90:
      return 1;
    case CV_ORIENTATION_180:
      return 2;
    case CV_ORIENTATION_270:
      return 3;
    default:
      return -1;
  }
}

}  // namespace

cv_result_t cv_face_track(cv_handle_t handle, const void* image, cv_pixel_format pixel_format, int image_width,
                          int image_height, int image_stride, int orientation, cv_face_result_t** p_faces_array,
                          int* p_faces_count) {
  return Guard([&]() -> cv_result_t {
    const base::ApiLog log(kFile, "cv_face_track");
    log(1, "FACE_SDK cv_face_track in >>>>>>>>>>>>>>>>>>>>:%p\n", handle);
    const auto refuse = [&](const char* what, cv_result_t code) {
      log(3, "FACE_SDK cv_face_track invalid param %s\n", what);
      return code;
    };
    auto* tracker = FromHandle<TrackerHandle>(handle);
    if (!tracker) return refuse("handle", CV_E_INVALID_HANDLE);
    if (!image) return refuse("image", CV_E_INVALID_ARGUMENT);
    if (!p_faces_array) return refuse("p_faces_array", CV_E_INVALID_ARGUMENT);
    if (!p_faces_count) return refuse("p_faces_count", CV_E_INVALID_ARGUMENT);
    const lockHelper lock(tracker->mutex);
    *p_faces_count = 0;
    if (tracker->detect_face_cnt_limit == 0) {
      *p_faces_array = nullptr;
      log(3, "FACE_SDK cv_face_track detect_face_cnt_limit = 0, return\n");
      return CV_OK;
    }
    if (image_height <= 0 || image_stride <= 0 || image_width <= 0) {
      log(3, "FACE_SDK cv_face_track image size invalid width:%d height:%d stride:%dt\n", image_width, image_height,
          image_stride);
      return CV_E_INVALID_ARGUMENT;
    }
    log(1,
        "FACE_SDK cv_face_track pixel_format:%d,image_width:%d, image_height:%d,image_stride:%d,orientation:%d resize "
        "config:%d\n",
        pixel_format, image_width, image_height, image_stride, orientation, ResizeConfigFromFlags(tracker->config));
    WorkingImage frame;
    if (const int code = frame.Wrap(image, pixel_format, image_width, image_height, image_stride)) return code;
    if (const int code = ConvertToBgr(log, frame)) return code;
    const int quarter_turns = QuarterTurns(orientation);
    if (quarter_turns < 0) {
      log(1, "FACE_SDK cv_face_track invalid param orientation\n");
      return CV_E_INVALID_ARGUMENT;
    }
    return Follow(log, *tracker, frame.get(), quarter_turns, p_faces_array, p_faces_count);
  });
}

void cv_face_release_tracker_result(cv_face_result_t* faces, int count) {
  const base::ApiLog log(kFile, "cv_face_release_tracker_result");
  log(1, "FACE_SDK cv_face_release_tracker_result face array addr:%p %d\n", static_cast<void*>(faces), count);
  if (count >= 1) ReleaseFaces(faces, count);
  log(1, "FACE_SDK cv_face_release_tracker_result out\n");
}
