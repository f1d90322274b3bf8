// Faces in still images: the detector family.
#include <algorithm>
#include <vector>

#include "api/builtin_models.h"
#include "api/face_record.h"
#include "api/guard.h"
#include "api/steps.h"
#include "face/align/operations.h"
#include "face/detect/entry.h"
#include "face/pose/pose.h"
#include "image/cimage/working_image.h"

namespace {

constexpr char kFile[] = "face_detect";

struct DetectorHandle : HandleBase {
  static constexpr HandleKind kKind = HandleKind::kDetector;

  explicit DetectorHandle(uint32_t config)
      : HandleBase(kKind),
        resize(ResizeConfigFromFlags(config)),
        use_21(config & CV_FACE_DETECT_21_POINTS),
        use_106(config & CV_FACE_DETECT_106_POINTS ||
                !(config & (CV_FACE_DETECT_21_POINTS | CV_FACE_DETECT_DENSE_POINTS))),
        use_dense(config & CV_FACE_DETECT_DENSE_POINTS),
        fast(config & CV_FACE_DETECT_FAST),
        threshold_preset(PresetFromFlags(config)) {}

  const unsigned resize;
  const bool use_21, use_106, use_dense;  // landmarks: 21; 106 with the forehead; 282 with the groups of extra points
  const bool fast;
  const int threshold_preset;
  bool alignment_disabled = false;
  float threshold = 0;  // 0: the detector's own

  FaceDetector* detector = nullptr;
  kvsdk::AlignerBase* aligner = nullptr;        // 106 or 21 points
  kvsdk::AlignerBase* dense_aligner = nullptr;  // 282 points, with use_dense
  posesdk::PoseBase* pose = nullptr;
};

// ---- Creation ----

constexpr PackageLines kCallersDetectorLines = {
    .load = {.after = "FACE_SDK cv_face_create_detector load detector model return %d\n"},
    .create = {.before = "FACE_SDK cv_face_create_detector before create detector\n",
               .after = "FACE_SDK cv_face_create_detector create detect modelor %d\n"},
    .unload = "FACE_SDK cv_face_destroy_detector unload detector model\n"};
constexpr PackageLines kDetectorLines = {
    .engine = {.after = "VRK3 CHANGE FACE_SDK detect cv_common_set_model_config ret:%d\n", .after_level = 3},
    .create = {.before = kCallersDetectorLines.create.before,
               .after = "FACE_SDK cv_face_create_detector create detector return %d\n",
               .after_level = 3},
    .unload = kCallersDetectorLines.unload};
constexpr PackageLines kAlignerLines = {
    .load = {.after = "FACE_SDK cv_face_create_detector load embed align model return:%d\n"},
    .engine = {.after = "FACE_SDK set align vrk3 config ret:%d\n", .after_level = 3},
    .unload = "FACE_SDK cv_face_destroy_detector unload aligner model\n"};
constexpr PackageLines kDenseAlignerLines = {
    .load = {.after = "FACE_SDK cv_face_create_detector load embed align 282 model return:%d\n"},
    .engine = {.after = "FACE_SDK set align_282 vrk3 config ret:%d\n", .after_level = 3},
    .unload = "FACE_SDK cv_face_destroy_detector unload aligner 282 model\n"};
constexpr PackageLines kPoseLines =
    PoseLines("FACE_SDK load pose model return:%d\n", "FACE_SDK cv_face_destroy_detector unload pose model\n");

int MakeDetector(const base::ApiLog& log, const char* path, DetectorHandle& handle) {
  if (path) {
    log(1, "FACE_SDK cv_face_create_detector before load detector model:%s\n", path);
    return MakeComponent(log, kCallersDetectorLines, path, cv_common_detection_vostrel_create, &handle.detector);
  }
  if (handle.fast) log(1, "enable_low_keypoints\n");
  const protector::BuiltinPackage& package =
      handle.fast ? protector::kFastDetectorPackage : kDetectorModels.detector.package;
  const int code = MakeComponent(log, kDetectorLines, package, cv_common_detection_vostrel_create, &handle.detector);
  if (!code && handle.threshold_preset) {
    log(1, "cv_common_detection_vostrel_set_threshold: %d\n", handle.threshold_preset);
    cv_common_detection_vostrel_set_threshold(handle.detector, handle.threshold_preset);
  }
  return code;
}

int MakeAligners(const base::ApiLog& log, DetectorHandle& handle) {
  const BuiltinModel& model = kDetectorModels.aligners[handle.use_106 || handle.use_dense ? 0 : 1];
  log(1, "FACE_SDK cv_face_create_detector load align model aligner_name:%s model_start:%p model_end:%p\n", model.kind,
      static_cast<const void*>(model.package.begin), static_cast<const void*>(model.package.end));
  if (handle.use_dense) {
    const int code = MakeComponent(log, kDenseAlignerLines, protector::kAligner282Package,
                                   cv_common_alignment_occlusion_create, &handle.dense_aligner);
    if (code) {
      log(3, "FACE_SDK cv_face_create_detector load align_282 fail, result:%d\n", code);
      return code;
    }
  }
  const int code =
      MakeComponent(log, kAlignerLines, model.package, cv_common_alignment_occlusion_create, &handle.aligner);
  if (code) log(3, "FACE_SDK cv_face_create_detector load align fail, result:%d\n", code);
  return code;
}

// ---- Detection ----
// Some log texts hold an ideographic space, U+3000.

// Brings the caller's frame to the handle's size and to BGR.
int Prepare(const base::ApiLog& log, const DetectorHandle& handle, WorkingImage& frame) {
  const int code = frame.Resize(handle.resize);
  if (code || frame.is_copy())
    log(1, "FACE_SDK cv_face_detect should resize image %d,%d　return:%d\n", frame.get().width, frame.get().height,
        code);
  if (code) return code;
  log(1, "FACE_SDK cv_face_detect get gray image\n");
  if (frame.get().pixel_format == CV_PIX_FMT_BGR888) {
    log(1, "FACE_SDK cv_face_detect image data is bgr format\n");
    return CV_OK;
  }
  return Logged(log, {.after = "FACE_SDK cv_face_detect image data should covert to gray return:%d\n"},
                [&] { return frame.Convert(CV_PIX_FMT_BGR888); });
}

// The faces that the detector finds in one orientation of the image.
struct Detections {
  int orientation = CV_ORIENTATION_0;
  WorkingImage turned;
  std::unique_ptr<cv_detection_result_t[]> faces;
  int count = 0;
  float score = 0;  // the best one
};

int DetectTurned(const base::ApiLog& log, const DetectorHandle& handle, const cv_image_t& image, int quarter_turns,
                 Detections* found) {
  found->orientation = 1 << quarter_turns;
  if (const int code = found->turned.Wrap(image)) {
    log(1, "FACE_SDK cv_face_detect processOrientation image_src is null\n");
    return code;
  }
  if (quarter_turns) {
    log(1, "FACE_SDK cv_face_detect processOrientation rotate\n");
    const int code = found->turned.Turn(quarter_turns);
    log(1, "FACE_SDK cv_face_detect processOrientation rotate degree:%d return:%d\n", 90 * quarter_turns, code);
    if (code) {
      log(1, "FACE_SDK cv_face_detect processOrientation !image_tmp\n");
      return code;
    }
  }
  cv_detection_result_t* faces = nullptr;
  const int code = cv_common_detection_vostrel_detect(handle.detector, &found->turned.get(), &faces, &found->count);
  found->faces.reset(faces);
  log(1, "FACE_SDK cv_face_detect processOrientation detect out return:%d\n", code);
  if (code == CV_E_INVALID_HANDLE) log(1, "FACE_SDK cv_face_detect processOrientation !inst->detector\n");
  for (int i = 0; i < found->count; ++i) found->score = std::max(found->score, faces[i].score);
  return code;
}

// Tries the allowed orientations. The best one stays, with its turned image.
int DetectInOrientations(const base::ApiLog& log, const DetectorHandle& handle, const cv_image_t& image, int allowed,
                         Detections* best) {
  log(1, "FACE_SDK cv_face_detect get orientation image-\n");
  log(1, "FACE_SDK cv_face_detect quenlix or gray orientation:%d\n", allowed);
  const base::ApiLog turn_log = log.In("processOrientation");
  for (int quarter_turns = 0; quarter_turns < 4; ++quarter_turns) {
    if (!(allowed >> quarter_turns & 1)) continue;
    Detections found;
    if (const int code = DetectTurned(turn_log, handle, image, quarter_turns, &found)) return code;
    if (found.score > best->score) {
      turn_log(1, "FACE_SDK cv_face_detect processOrientation isBetterOrientation\n");
      *best = std::move(found);
    }
    turn_log(1, "FACE_SDK cv_face_detect processOrientation out return:%d\n", CV_OK);
  }
  log(1, "FACE_SDK processOrientation in %d\n", 975);
  if (best->orientation != CV_ORIENTATION_0) {
    log(1, "FACE_SDK cv_detect should rotate image direction,max score orientation %d\n", best->orientation);
    log(1, "FACE_SDK cv_detect should rotate image direction return %d\n", CV_OK);
  }
  log(1, "FACE_SDK processOrientation out %d\n", 1001);
  return CV_OK;
}

// The detections whose score reaches the threshold: the caller's, else the detector's own.
std::vector<cv_detection_result_t> KeepSureOnes(const base::ApiLog& log, const DetectorHandle& handle,
                                                const Detections& found) {
  log(1, "FACE_SDK cv_face_detect before get_detector_threshold\n");
  float threshold = 0;
  const int code = get_detector_threshold(handle.detector, &threshold);
  log(1, "FACE_SDK cv_face_detect get_detector_threshold return %d threshold %.2f\n", code, threshold);
  if (handle.threshold > 0) threshold = handle.threshold;
  std::vector<cv_detection_result_t> kept;
  for (int i = 0; i < found.count; ++i) {
    if (!(found.faces[i].score >= threshold)) continue;
    log(1, "FACE_SDK cv_face_detect index:%d score:%f\n", i, found.faces[i].score);
    kept.push_back(found.faces[i]);
  }
  log(1, "FACE_SDK cv_face_detect inst->skip_threshold:%f default_threshold:%f\n", handle.threshold, threshold);
  return kept;
}

// One more pass over the faces, from the landmarks of the pass before.
int Realign(const base::ApiLog& log, int pass, kvsdk::AlignerBase* aligner, const cv_image_t& image,
            LandmarksArray& landmarks, int count) {
  cv_face_landmarks_t* next = nullptr;
  const int code = cv_common_alignment_align_by_pose(aligner, &image, landmarks.get(), count, &next);
  log(1, "FACE_SDK cv_face_detect cv_common_alignment_deep_align_by_pose_%d return:%d\n", pass, code);
  if (!code) landmarks = LandmarksArray(next, {count});
  return code;
}

void LogRect(const base::ApiLog& log, const char* which, const cv_rect_t& rect) {
  log(1, "FACE_SDK cv_face_detect %s rect info %d %d %d %d \n", which, rect.left, rect.top, rect.right, rect.bottom);
}

// Everything that follows from the landmarks of a face. 21 points hold no contour and give no pose.
int Complete(const base::ApiLog& log, const DetectorHandle& handle, bool has_contour, cv_face_result_t& face) {
  const cv_face_landmarks_t& landmarks = face.landmarks;
  if (landmarks.count < 21) return CV_E_OPERATION_FAILED;  // a model for something else
  log(1, "FACE_SDK cv_face_detect face point[10] x:%f y:%f\n", landmarks.points[10].x, landmarks.points[10].y);
  LogRect(log, "before rectify", face.rect);
  face.rect = has_contour ? RectFromLandmarks(landmarks) : SquareFromLandmarks(landmarks);
  LogRect(log, "after rectify", face.rect);

  log(1, "FACE_SDK cv_face_detect cv_face_get_face_pose in\n");
  if (const cv_result_t code = MeasurePose(log, handle.pose, face); code && has_contour) {
    log(1, "FACE_SDK cv_face_detect cv_face_get_face_pose failed\n");
    return code;
  }
  ExtraPoints wanted = ExtraPoints::kForehead;
  if (!handle.use_106) wanted = handle.use_21 ? ExtraPoints::kLandmarks : ExtraPoints::kDense;
  if (wanted == ExtraPoints::kDense) log(1, "FACE_SDK calc extra align landmark point 296pt\n");
  AddExtraPoints(log, wanted, face);
  return CV_OK;
}

// Landmarks in three passes, for faces whose rectangles are known.
int Align(const base::ApiLog& log, const DetectorHandle& handle, const cv_image_t& image, cv_face_result_t* faces,
          int count) {
  std::vector<cv_rect_t> rects(count);
  std::transform(faces, faces + count, rects.begin(), [](const cv_face_result_t& face) { return face.rect; });
  cv_face_landmarks_t* first = nullptr;
  if (const int code = cv_common_alignment_align_by_rect(handle.aligner, &image, rects.data(), count, 0, &first)) {
    log(1, "FACE_SDK cv_face_detect align failed\n");
    return code;
  }
  LandmarksArray landmarks(first, {count});
  int points = 0;
  if (const int code = cv_common_alignment_deep_get_points_cout(handle.aligner, &points)) {
    log(1, "FACE_SDK cv_face_detect cv_common_alignment_deep_get_points_cout failed\n");
    return code;
  }
  for (int i = 0; i < count; ++i)
    log(1, "FACE_SDK cv_face_detect face info index:%d top:%d left:%d bottom:%d right:%d score:%f\n", i, rects[i].top,
        rects[i].left, rects[i].bottom, rects[i].right, faces[i].score);

  kvsdk::AlignerBase* last_aligner = handle.use_dense ? handle.dense_aligner : handle.aligner;
  if (const int code = Realign(log, 1, handle.aligner, image, landmarks, count)) return code;
  if (const int code = Realign(log, 2, last_aligner, image, landmarks, count)) return code;
  for (int i = 0; i < count; ++i) {
    faces[i].id = i;
    std::swap(faces[i].landmarks, landmarks[i]);
    if (const int code = Complete(log, handle, points >= 106, faces[i])) return code;
  }
  return CV_OK;
}

// Makes the caller's records of the detections. Writes nothing after a failure.
int Report(const base::ApiLog& log, const DetectorHandle& handle, const Detections& found, const cv_image_t& given,
           cv_face_result_t** p_faces_array, int* p_faces_count) {
  const std::vector<cv_detection_result_t> kept = KeepSureOnes(log, handle, found);
  const int count = static_cast<int>(kept.size());
  FaceArray faces;
  if (count > 0) {
    faces = NewFaces(count);
    for (int i = 0; i < count; ++i) {
      faces[i].rect = kept[i].rect;
      faces[i].score = kept[i].score;
    }
    const cv_image_t& working = found.turned.get();
    if (!handle.alignment_disabled) {
      log(1, "FACE_SDK cv_face_detect face count fc:%d pcount:%d\n", count, found.count);
      if (const int code = Align(log, handle, working, faces.get(), count)) return code;
    }
    ProcessResult(faces.get(), count, working, found.orientation, given);
  }
  for (int i = 0; i < count && !handle.alignment_disabled; ++i) {
    LogRect(log, "output", faces[i].rect);
    const Point3f& point = faces[i].landmarks.points[10];
    log(1, "FACE_SDK cv_face_detect output point[10] x:%f y:%f　\n", point.x, point.y);
  }
  *p_faces_array = faces.release();
  *p_faces_count = count;
  return CV_OK;
}

}  // namespace

cv_result_t cv_face_create_detector(cv_handle_t* handle, const char* model_path, uint32_t config) {
  return Guard(
      [&]() -> cv_result_t {
        const base::ApiLog log(kFile, "cv_face_create_detector");
        log(1, "FACE_SDK cv_face_create_detector in >>>>>>>>>>>>>>>>>>>>:%s\n", cv_face_get_version());
        if (!handle) return CV_E_INVALID_ARGUMENT;
        HandlePtr<DetectorHandle, cv_face_destroy_detector> made(new (std::nothrow) DetectorHandle(config));
        if (!made) return CV_E_OUT_OF_MEMORY;
        log(1, "FACE_SDK cv_face_create_detector info resize:%d 21:%d 106:%d 296:%d\n", made->resize, made->use_21,
            made->use_106, made->use_dense);
        if (const int code = MakeDetector(log, model_path, *made)) return code;
        if (const int code = MakeAligners(log, *made)) return code;
        if (const int code =
                MakeComponent(log, kPoseLines, protector::kPosePackage, cv_face_calcpose_cnn_create, &made->pose))
          return code;
        *handle = static_cast<HandleBase*>(made.release());
        log(1, "FACE_SDK cv_face_create_detector out return %d\n", CV_OK);
        return CV_OK;
      },
      CV_E_MODEL_FAILED);
}

void cv_face_destroy_detector(cv_handle_t handle) {
  Guard([&] {
    auto* detector = FromHandle<DetectorHandle>(handle);
    if (!detector) return;
    const base::ApiLog log(kFile, "cv_face_destroy_detector");
    {
      const lockHelper lock(detector->mutex);
      DestroyComponent(log, "FACE_SDK cv_face_destroy_detector destroy detector\n", cv_common_detection_vostrel_destroy,
                       detector->detector);
      DestroyComponent(log, "FACE_SDK cv_face_destroy_detector destroy aligner\n", cv_common_alignment_deep_destroy,
                       detector->aligner);
      DestroyComponent(log, "FACE_SDK cv_face_destroy_detector destroy pose\n", cv_face_calcpose_destroy,
                       detector->pose);
      cv_common_alignment_deep_destroy(detector->dense_aligner);
    }
    delete detector;
    log(1, "FACE_SDK cv_face_destroy_detector out\n");
  });
}

cv_result_t cv_face_detect(cv_handle_t handle, const void* image, cv_pixel_format pixel_format, int width, int height,
                           int stride, int orientation, cv_face_result_t** p_faces_array, int* p_faces_count) {
  return Guard([&]() -> cv_result_t {
    const base::ApiLog log(kFile, "cv_face_detect");
    const auto refuse = [&](const char* what, cv_result_t code) {
      log(1, "FACE_SDK cv_face_detect invalid param %s\n", what);
      return code;
    };
    auto* detector = FromHandle<DetectorHandle>(handle);
    if (!detector) return refuse("detector handle", CV_E_INVALID_HANDLE);
    if (!image) return refuse("image", CV_E_INVALID_ARGUMENT);
    if (!p_faces_array) return refuse("p_faces_array", CV_E_INVALID_ARGUMENT);
    if (!p_faces_count) return refuse("p_faces_count", CV_E_INVALID_ARGUMENT);
    if (height <= 0 || stride <= 0 || width <= 0) {
      log(1, "FACE_SDK cv_face_detect image size invalid width:%d height:%d stride:%dt\n", width, height, stride);
      return CV_E_INVALID_ARGUMENT;
    }
    log(1, "FACE_SDK cv_face_detect input info w:%d h:%d s:%d p:%d o:%d\n", width, height, stride, pixel_format,
        orientation);

    WorkingImage frame;
    Detections best;
    int code = frame.Wrap(image, pixel_format, width, height, stride);
    if (!code) code = Prepare(log, *detector, frame);
    if (!code) code = DetectInOrientations(log, *detector, frame.get(), orientation, &best);
    if (!code) {
      code = Report(log, *detector, best, frame.given(), p_faces_array, p_faces_count);
    } else {
      *p_faces_array = nullptr;
      *p_faces_count = 0;
    }
    log(1, "release_detector_result　\n");
    if (pixel_format != CV_PIX_FMT_BGR888 && frame.is_copy()) log(1, "cv_image_release image_bgr data　\n");
    log(1, "FACE_SDK cv_face_detect --22-- return %d\n", code);
    return code;
  });
}

void cv_face_release_detector_result(cv_face_result_t* faces, int count) {
  if (!faces) return;
  base::ApiLog(kFile, "cv_face_release_detector_result")(1, "FACE_SDK cv_face_release_detector_result　in\n");
  ReleaseFaces(faces, count);
}

cv_result_t cv_face_detect_get_threshold(cv_handle_t handle, float* threshold) {
  return Guard([&]() -> cv_result_t {
    const auto* detector = FromHandle<DetectorHandle>(handle);
    if (!detector) return CV_E_INVALID_HANDLE;
    if (!threshold) return CV_E_INVALID_ARGUMENT;
    const base::ApiLog log(kFile, "cv_face_detect_get_threshold");
    if (detector->threshold > 0) {
      *threshold = detector->threshold;
      log(1, "FACE_SDK cv_face_detect_get_threshold return %d,threshold %f\n", CV_OK, *threshold);
      return CV_OK;
    }
    log(1, "FACE_SDK cv_face_detect_get_threshold before get_detector_threshold\n");
    const int code = get_detector_threshold(detector->detector, threshold);
    log(1, "FACE_SDK cv_face_detect_get_threshold return %d, threshold %f\n", code, *threshold);
    return code;
  });
}

cv_result_t cv_face_detect_set_threshold(cv_handle_t handle, float threshold) {
  if (!(threshold > 0)) return CV_E_INVALID_ARGUMENT;
  auto* detector = FromHandle<DetectorHandle>(handle);
  if (!detector) return CV_E_INVALID_HANDLE;
  detector->threshold = threshold;
  base::ApiLog(kFile, "cv_face_detect_set_threshold")(1, "FACE_SDK cv_face_detect_set_threshold threshold %f\n",
                                                      threshold);
  return CV_OK;
}

cv_result_t cv_face_detect_disable_alignment(cv_handle_t handle, int disable) {
  auto* detector = FromHandle<DetectorHandle>(handle);
  if (!detector) return CV_E_INVALID_HANDLE;
  detector->alignment_disabled = disable != 0;
  base::ApiLog(kFile, "cv_face_detect_disable_alignment")(1, "FACE_SDK cv_face_detect_disable_alignment: %d\n",
                                                          detector->alignment_disabled);
  return CV_OK;
}

// Kept for applications that link to it: no call has ever succeeded.
cv_result_t cv_face_rect_align21p(cv_handle_t handle, const void* image, cv_pixel_format pixel_format, int width,
                                  int height, int /*stride*/, cv_rect_t /*rect*/, void* result) {
  return Guard([&]() -> cv_result_t {
    if (!FromHandle<DetectorHandle>(handle)) return CV_E_INVALID_HANDLE;
    if (!image || !result) return CV_E_INVALID_ARGUMENT;
    FrameCopy working;
    const int code = AllocateImage(width, height, pixel_format, &working);
    return code ? code : CV_E_INVALID_ARGUMENT;
  });
}

// The same: it has no model to ask.
cv_result_t cv_face_get_face_pose(const cv_point2_t*, int, cv_pose_t*) {
  base::ApiLog("calc_pose", "cv_face_create_calc_pose")(3, "CalcPose model_path = %p\n", nullptr);
  return CV_E_MODEL_MISSING;
}
