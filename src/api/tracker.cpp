// Faces in videos: the tracker family.
#include <algorithm>
#include <climits>
#include <cmath>
#include <map>
#include <span>
#include <utility>

#include "api/builtin_models.h"
#include "api/face_record.h"
#include "api/guard.h"
#include "face/align/operations.h"
#include "face/detect/boxes.h"
#include "face/pose/pose.h"
#include "face/track/operations.h"
#include "face/track/smoothing.h"
#include "image/cimage/working_image.h"
#include "sdk_model/open_package.h"

namespace {

constexpr char kFile[] = "face_track";
constexpr int kDefaultInterval = 20;

struct TrackerHandle : HandleBase {
  static constexpr HandleKind kKind = HandleKind::kTracker;

  explicit TrackerHandle(uint32_t config)
      : HandleBase(kKind),
        config(config),
        use_106(config & CV_FACE_TRACK_106_POINTS ||
                (config & CV_FACE_TRACK_DENSE_POINTS && !(config & CV_FACE_TRACK_21_POINTS))),
        use_dense(use_106 && !(config & (CV_FACE_TRACK_106_POINTS | CV_FACE_TRACK_FAST))),
        fine_mouth(config & CV_FACE_TRACK_FINE_MOUTH && !(config & CV_FACE_TRACK_FAST)),
        fast_search(config & (CV_FACE_TRACK_FAST | CV_FACE_TRACK_FAST_SEARCH)),
        threshold_preset(PresetFromFlags(config)) {}

  const uint32_t config;
  const bool use_106, use_dense;  // landmarks: 21; 106 with the forehead; 282 with the groups of extra points
  const bool fine_mouth;          // a second model for the points of the mouth
  const bool fast_search;
  const int threshold_preset;

  FaceDetector* detector = nullptr;
  FacialTracker* tracker = nullptr;
  posesdk::PoseBase* pose = nullptr;
  kvsdk::AlignerBase* mouth_aligner = nullptr;  // with fine_mouth and 106 points

  int detect_face_cnt_limit = INT_MAX;
  int detect_interval = kDefaultInterval;

  int frame_counter = 0;                // within the interval, for the log alone
  int last_width = 0, last_height = 0;  // 0: no frame yet
  std::map<int, cv_rect_t> last_rects;  // by id
  bool reset_pending = false;           // the first mouth after a reset is taken as it comes
};

int MakeTracker(const base::ApiLog& log, TrackerHandle& handle) {
  int code = MakeBuiltin(handle.fast_search ? protector::kFastDetectorPackage : kTrackerModels.detector.package,
                         cv_common_detection_vostrel_create, &handle.detector);
  log(1, "FACE_SDK detector detector return %d\n", code);
  if (code) return code;

  Package aligner, matching;
  code = aligner.Open(handle.use_dense ? protector::kAligner282Package
                                       : kTrackerModels.aligners[handle.use_106 ? 0 : 1].package);
  if (!code) code = matching.Open(protector::kTemplatePackage);
  if (!code)
    code = cv_common_tracking_template_facial_create(aligner.get(), matching.get(), handle.detector, handle.config,
                                                     &handle.tracker);
  log(1, "FACE_SDK cv_common_tracking_template_create return %d\n", code);
  if (code) return code;

  const std::pair<int, int> settings[] = {{kvsdk::kTopLayer, 1},
                                          {kvsdk::kFaceLimit, handle.detect_face_cnt_limit},
                                          {kvsdk::kDetectInterval, handle.detect_interval},
                                          {kvsdk::kDetectorPreset, handle.threshold_preset}};
  for (const auto& [key, value] : std::span(settings, handle.threshold_preset ? 4 : 3))
    if ((code = cv_common_tracking_template_facial_config(handle.tracker, key, value, nullptr))) return code;
  return CV_OK;
}

// Square around the face. It stays where it was in the frame before when it has hardly moved.
cv_rect_t SteadyRect(TrackerHandle& handle, int id, const cv_rect_t& rect) {
  using kvsdk::detection::ToBox;
  cv_rect_t& last = handle.last_rects.emplace(id, rect).first->second;
  if (Overlap(ToBox(rect), ToBox(last), kvsdk::detection::Measure::kUnion) < 0.98f) last = rect;
  return last;
}

template <int kPoints>
adpFilter::LandmarkFrame<kPoints> PointsOf(const cv_face_landmarks_t& landmarks) {
  adpFilter::LandmarkFrame<kPoints> points;
  for (int i = 0; i < kPoints; ++i) points[2 * i] = landmarks.points[i].x, points[2 * i + 1] = landmarks.points[i].y;
  return points;
}

template <size_t kValues>
void SetPoints(const std::array<float, kValues>& points, cv_face_landmarks_t& landmarks) {
  for (size_t i = 0; i < kValues / 2; ++i)
    landmarks.points[i].x = points[2 * i], landmarks.points[i].y = points[2 * i + 1];
}

// The history of landmarks is one for all faces and handles.
adpFilter::LandmarkFilter<106> filter_106;
adpFilter::LandmarkFilter<282> filter_282;

void Smooth(cv_face_landmarks_t& landmarks) {
  if (landmarks.count >= 282)
    SetPoints(SmoothLandmarksWithIris(filter_282, PointsOf<282>(landmarks)), landmarks);
  else if (landmarks.count >= 106)
    SetPoints(SmoothLandmarks(filter_106, PointsOf<106>(landmarks)), landmarks);
}

// Everything that follows from the landmarks of a face. False when they lie far outside of the frame.
bool Complete(const base::ApiLog& log, TrackerHandle& handle, const cv_image_t& frame, cv_face_result_t& face) {
  cv_face_landmarks_t& landmarks = face.landmarks;
  const int count = landmarks.count;
  Smooth(landmarks);

  constexpr float kAnywhere = 2147483648.0f;
  const cv_rect_t square = SquareAround(std::span(landmarks.points, std::min(count, 106)), kAnywhere, kAnywhere);
  const int64_t far = int64_t{5} * std::max(frame.width, frame.height);
  for (const int64_t side : {square.left, square.top, square.right, square.bottom})
    if (std::abs(side) > far) return false;
  face.rect = count < 106 ? SteadyRect(handle, face.id, square) : RectFromLandmarks(landmarks);

  MeasurePose(log, handle.pose, face);  // 21 points have none
  if (handle.use_dense && count >= 282)
    AddDensePoints(face);
  else if (handle.use_106 && count >= 106)
    AddForeheadPoints(face);
  else
    AddLandmarkPoints(face);
  return true;
}

// Takes the points of the mouth from the finer model, unless they lie far from where they were.
void RefineMouth(const cv_face_landmarks_t& fine, bool at_once, cv_face_result_t& face) {
  constexpr int kFirst = 84, kEnd = 104;
  if (fine.count < kEnd || face.landmarks.count != 106) return;
  const float size = adpFilter::EyeMouthDistance(PointsOf<106>(face.landmarks));
  Point3f* points = face.landmarks.points;
  float moved = 0;
  for (int i = kFirst; i < kEnd; ++i)
    moved += std::hypot(fine.points[i].x - points[i].x, fine.points[i].y - points[i].y) / size;
  if (moved / (kEnd - kFirst) >= 0.15f && !at_once) return;
  for (int i = kFirst; i < kEnd; ++i) {
    points[i].x = face.points_ext[i].x = fine.points[i].x;
    points[i].y = face.points_ext[i].y = fine.points[i].y;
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
    RefineMouth(fine[i], std::exchange(handle.reset_pending, false), faces[i]);
  }
  return CV_OK;
}

struct TargetsDeleter {
  int count;
  void operator()(cv_tracking_template_target_t* targets) const {
    cv_common_tracking_template_release_result(targets, count);
  }
};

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

cv_result_t cv_face_create_tracker(cv_handle_t* handle, const char* /*model_path*/, uint32_t config) {
  return Guard(
      [&]() -> cv_result_t {
        const base::ApiLog log(kFile, "cv_face_create_tracker");
        if (!handle) return CV_E_INVALID_ARGUMENT;
        const lockHelper lock(face_sdk_mutex);
        log(1, "FACE_SDK cv_face_create_tracker in >>>>>>>>>>>>>>>>>>>>\n");
        HandlePtr<TrackerHandle, cv_face_destroy_tracker> made(new (std::nothrow) TrackerHandle(config));
        if (!made) return CV_E_OUT_OF_MEMORY;
        log(1, "FACE_SDK resize config:%d align_106:%d, align:296:%d,align:282:%d fast search:%d\n",
            ResizeConfigFromFlags(config), made->use_106, made->use_dense, made->fine_mouth, made->fast_search);
        if (const int code = MakeTracker(log, *made)) return code;
        if (const int code = MakeBuiltin(protector::kPosePackage, cv_face_calcpose_cnn_create, &made->pose))
          return code;
        if (made->fine_mouth && made->tracker->GetPointsCount() == 106) {
          const int code =
              MakeBuiltin(protector::kAligner282Package, cv_common_alignment_occlusion_create, &made->mouth_aligner);
          log(1, "Create mouth handle return:%d\n", code);
          if (code) return code;
        }
        *handle = static_cast<HandleBase*>(made.release());
        log(1, "FACE_SDK cv_face_create_tracker out return %d %p\n", CV_OK, *handle);
        return CV_OK;
      },
      CV_E_MODEL_FAILED);
}

void cv_face_destroy_tracker(cv_handle_t handle) {
  Guard([&] {
    base::ApiLog(kFile, "cv_face_destroy_tracker")(1, "FACE_SDK cv_face_destroy_tracker in >>>>>>>>>>>>>>>>>>>>:%p\n",
                                                   handle);
    auto* tracker = FromHandle<TrackerHandle>(handle);
    if (!tracker) return;
    {
      const lockHelper lock(tracker->mutex);
      cv_common_tracking_compact_destroy(tracker->tracker);  // it uses the detector
      cv_common_detection_vostrel_destroy(tracker->detector);
      cv_face_calcpose_destroy(tracker->pose);
      cv_common_alignment_deep_destroy(tracker->mouth_aligner);
    }
    delete tracker;
  });
}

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
    WorkingImage frame;
    int code = frame.Wrap(image, pixel_format, image_width, image_height, image_stride);
    if (!code) code = frame.Convert(CV_PIX_FMT_BGR888);
    if (code) return code;
    const int quarter_turns = QuarterTurns(orientation);
    if (quarter_turns < 0) return refuse("orientation", CV_E_INVALID_ARGUMENT);

    if (tracker->last_width && (tracker->last_width != image_width || tracker->last_height != image_height)) {
      log(1, "FACE_SDK cv_face_track diff size run reset\n");
      cv_common_tracking_compact_reset(tracker->tracker, 1);
    }
    tracker->last_width = image_width;
    tracker->last_height = image_height;

    log(1, "FACE_SDK cv_face_track before cv_common_tracking_template_track frame:%d\n",
        tracker->frame_counter % tracker->detect_interval);
    tracker->frame_counter = (tracker->frame_counter + 1) % tracker->detect_interval;
    cv_tracking_template_target_t* targets = nullptr;
    int count = 0;
    code = base::Timed(log, "cv_common_tracking_template_facial_track", [&] {
      return cv_common_tracking_template_track(tracker->tracker, &frame.get(), quarter_turns, nullptr, &targets,
                                               &count);
    });
    const std::unique_ptr<cv_tracking_template_target_t[], TargetsDeleter> owner(targets, {count});
    log(1, "FACE_SDK cv_face_track cv_common_tracking_template_track return %d face count:%d\n", code, count);
    if (code) return code;

    std::erase_if(tracker->last_rects, [&](const auto& last) {
      return std::none_of(targets, targets + count, [&](const auto& target) { return target.id == last.first; });
    });
    if (count == 0) return CV_OK;

    FaceArray faces = NewFaces(count);
    for (int i = 0; i < count; ++i) {
      cv_face_result_t& face = faces[i];
      face.id = targets[i].id;
      face.score = targets[i].detection.score;
      std::swap(face.landmarks, targets[i].landmarks);
      if (Complete(log, *tracker, frame.get(), face)) continue;
      log(3, "faces_array_copy_error[%d]\n", i);
      cv_common_tracking_compact_reset(tracker->tracker, 1);
      return CV_OK;
    }
    if (tracker->mouth_aligner)
      if (const int failed = RefineMouths(log, *tracker, frame.get(), faces.get(), count)) return failed;
    // The frame was neither turned nor scaled: only the log shows this step.
    ProcessResult(faces.get(), count, frame.get().width, frame.get().height, CV_ORIENTATION_0, 1);
    *p_faces_array = faces.release();
    *p_faces_count = count;
    log(1, "FACE_SDK cv_face_track out return %d\n", CV_OK);
    return CV_OK;
  });
}

void cv_face_release_tracker_result(cv_face_result_t* faces, int count) {
  base::ApiLog(kFile, "cv_face_release_tracker_result")(
      1, "FACE_SDK cv_face_release_tracker_result face array addr:%p %d\n", static_cast<void*>(faces), count);
  if (count >= 1) ReleaseFaces(faces, count);
}

void cv_face_reset_tracker(cv_handle_t handle) {
  Guard([&] {
    base::ApiLog(kFile, "cv_face_reset_tracker")(1, "FACE_SDK cv_face_reset_tracker in >>>>>>>>>>>>>>>>>>>>:%p\n",
                                                 handle);
    auto* tracker = FromHandle<TrackerHandle>(handle);
    if (!tracker) return;
    tracker->last_width = tracker->last_height = 0;
    cv_common_tracking_compact_reset(tracker->tracker, 1);
    tracker->frame_counter = 0;
    tracker->reset_pending = true;
    tracker->last_rects.clear();
  });
}

namespace {

// Stores the value and hands it to the tracker under its key.
cv_result_t Set(const char* function, cv_handle_t handle, int given, int value, int TrackerHandle::*field, int key,
                int* val) {
  return Guard([&]() -> cv_result_t {
    const base::ApiLog log(kFile, function);
    log(1, "FACE_SDK %s in >>>>>>>>>>>>>>>>>>>>:%p %d\n", function, handle, given);
    auto* tracker = FromHandle<TrackerHandle>(handle);
    if (!tracker) return CV_E_INVALID_HANDLE;
    tracker->*field = value;
    const int code = cv_common_tracking_template_facial_config(tracker->tracker, key, value, val);
    log(1, "FACE_SDK %s cv_common_tracking_template_facial_config return %d\n", function, code);
    return code;
  });
}

}  // namespace

cv_result_t cv_face_track_set_detect_face_cnt_limit(cv_handle_t handle, int limit, int* val) {
  return Guard([&]() -> cv_result_t {
    auto* tracker = FromHandle<TrackerHandle>(handle);
    if (tracker && limit == 0) {  // followed faces stay
      tracker->detect_face_cnt_limit = 0;
      if (val) *val = 0;
      return CV_OK;
    }
    const cv_result_t code = Set("cv_face_track_set_detect_face_cnt_limit", handle, limit, limit < 0 ? INT_MAX : limit,
                                 &TrackerHandle::detect_face_cnt_limit, kvsdk::kFaceLimit, val);
    if (tracker) cv_common_tracking_compact_reset(tracker->tracker, 1);
    return code;
  });
}

cv_result_t cv_face_track_set_detect_interval(cv_handle_t handle, int interval, int* val) {
  return Set("cv_face_track_set_detect_interval", handle, interval, interval > 0 ? interval : kDefaultInterval,
             &TrackerHandle::detect_interval, kvsdk::kDetectInterval, val);
}

// Kept for applications that link to them: no tracker has such settings.
cv_result_t cv_face_track_set_alignment_threshold(cv_handle_t handle, int threshold, int* /*val*/) {
  base::ApiLog(kFile, "cv_face_track_set_alignment_threshold")(
      1, "FACE_SDK cv_face_track_set_alignment_threshold in:%p ,align_threshold:%d >>>>>>>>>>>>>>>>>>>>\n", handle,
      threshold);
  return FromHandle<TrackerHandle>(handle) ? CV_E_INVALID_ARGUMENT : CV_E_INVALID_HANDLE;
}

cv_result_t cv_face_track_set_tracking_config(cv_handle_t handle, int value, float ratio) {
  base::ApiLog(kFile, "cv_face_track_set_tracking_config")(1, "cv_face_tracking_compact_config in:%p--%d--%f\n", handle,
                                                           value, static_cast<double>(ratio));
  return CV_OK;
}
