// Faces in still images: the detector family.
#include <algorithm>

#include "api/builtin_models.h"
#include "api/face_record.h"
#include "api/guard.h"
#include "face/align/operations.h"
#include "face/detect/entry.h"
#include "face/pose/pose.h"
#include "image/cimage/working_image.h"
#include "sdk_model/open_package.h"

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

int MakeDetector(const base::ApiLog& log, const char* path, DetectorHandle& handle) {
  if (path) {
    Package package;
    log(1, "FACE_SDK cv_face_create_detector before load detector model:%s\n", path);
    int code = package.Open(path);
    log(1, "FACE_SDK cv_face_create_detector load detector model return %d\n", code);
    if (!code) code = cv_common_detection_vostrel_create(package.get(), &handle.detector);
    return code;
  }
  if (handle.fast) log(1, "enable_low_keypoints\n");
  const protector::BuiltinPackage& package =
      handle.fast ? protector::kFastDetectorPackage : kDetectorModels.detector.package;
  const int code = MakeBuiltin(package, cv_common_detection_vostrel_create, &handle.detector);
  log(code ? 3 : 1, "FACE_SDK cv_face_create_detector create detector return %d\n", code);
  if (!code && handle.threshold_preset) {
    log(1, "cv_common_detection_vostrel_set_threshold: %d\n", handle.threshold_preset);
    cv_common_detection_vostrel_set_threshold(handle.detector, handle.threshold_preset);
  }
  return code;
}

int MakeAligners(const base::ApiLog& log, DetectorHandle& handle) {
  if (handle.use_dense) {
    const int code =
        MakeBuiltin(protector::kAligner282Package, cv_common_alignment_occlusion_create, &handle.dense_aligner);
    if (code) return log(3, "FACE_SDK cv_face_create_detector load align_282 fail, result:%d\n", code), code;
  }
  const BuiltinModel& model = kDetectorModels.aligners[handle.use_106 || handle.use_dense ? 0 : 1];
  const int code = MakeBuiltin(model.package, cv_common_alignment_occlusion_create, &handle.aligner);
  if (code) log(3, "FACE_SDK cv_face_create_detector load align fail, result:%d\n", code);
  return code;
}

// The faces that the detector finds in one orientation of the image.
struct Detections {
  int orientation = CV_ORIENTATION_0;
  WorkingImage turned;
  std::unique_ptr<cv_detection_result_t[]> faces;
  int count = 0;
  float score = 0;  // the best one
};

// Tries the allowed orientations. The best one stays, with its turned image.
int DetectInOrientations(const DetectorHandle& handle, const cv_image_t& image, int allowed, Detections* best) {
  const base::ApiLog log(kFile, "processOrientation");
  for (int quarter = 0; quarter < 4; ++quarter) {
    Detections found;
    found.orientation = 1 << quarter;
    if (!(allowed & found.orientation)) continue;
    int code = found.turned.Wrap(image);
    if (!code) code = found.turned.Turn(quarter);
    if (quarter) log(1, "FACE_SDK cv_face_detect processOrientation rotate degree:%d return:%d\n", 90 * quarter, code);
    if (code) return code;
    cv_detection_result_t* faces = nullptr;
    code = cv_common_detection_vostrel_detect(handle.detector, &found.turned.get(), &faces, &found.count);
    found.faces.reset(faces);
    log(1, "FACE_SDK cv_face_detect processOrientation detect out return:%d\n", code);
    if (code) return code;
    for (int i = 0; i < found.count; ++i) found.score = std::max(found.score, faces[i].score);
    if (found.score > best->score) *best = std::move(found);
  }
  return CV_OK;
}

// One more pass over the faces, from the landmarks of the pass before.
int Realign(kvsdk::AlignerBase* aligner, const cv_image_t& image, LandmarksArray& landmarks, int count) {
  cv_face_landmarks_t* next = nullptr;
  const int code = cv_common_alignment_align_by_pose(aligner, &image, landmarks.get(), count, &next);
  if (!code) landmarks = LandmarksArray(next, {count});
  return code;
}

// Landmarks and everything that follows from them, for faces whose rectangles are known.
int Align(const base::ApiLog& log, const DetectorHandle& handle, const cv_image_t& image, cv_face_result_t* faces,
          int count) {
  std::vector<cv_rect_t> rects(count);
  std::transform(faces, faces + count, rects.begin(), [](const cv_face_result_t& face) { return face.rect; });
  cv_face_landmarks_t* first = nullptr;
  if (const int code = cv_common_alignment_align_by_rect(handle.aligner, &image, rects.data(), count, 0, &first))
    return log(1, "FACE_SDK cv_face_detect align failed\n"), code;
  LandmarksArray landmarks(first, {count});
  if (const int code = Realign(handle.aligner, image, landmarks, count)) return code;
  if (const int code = Realign(handle.use_dense ? handle.dense_aligner : handle.aligner, image, landmarks, count))
    return code;

  for (int i = 0; i < count; ++i) {
    cv_face_result_t& face = faces[i];
    face.id = i;
    std::swap(face.landmarks, landmarks[i]);
    face.rect = RectFromLandmarks(face.landmarks);
    if (const cv_result_t code = MeasurePose(log, handle.pose, face))
      return log(1, "FACE_SDK cv_face_detect cv_face_get_face_pose failed\n"), code;
    if (!handle.use_106 && handle.use_21)
      AddLandmarkPoints(face);
    else if (!handle.use_106 && face.landmarks.count >= 282)
      AddDensePoints(face);
    else
      AddForeheadPoints(face);
  }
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
        const int code = base::Timed(log, "cv_face_calcpose_cnn_create", [&] {
          return MakeBuiltin(protector::kPosePackage, cv_face_calcpose_cnn_create, &made->pose);
        });
        if (code) return code;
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
      cv_common_detection_vostrel_destroy(detector->detector);
      cv_common_alignment_deep_destroy(detector->aligner);
      cv_common_alignment_deep_destroy(detector->dense_aligner);
      cv_face_calcpose_destroy(detector->pose);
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
    if (!code) code = frame.Resize(detector->resize);
    if (!code) code = frame.Convert(CV_PIX_FMT_BGR888);
    if (!code) code = DetectInOrientations(*detector, frame.get(), orientation, &best);
    if (code) {
      *p_faces_array = nullptr;
      *p_faces_count = 0;
      return code;
    }

    float threshold = 0;
    cv_face_detect_get_threshold(handle, &threshold);
    const auto kept = std::stable_partition(best.faces.get(), best.faces.get() + best.count,
                                            [&](const auto& face) { return face.score >= threshold; });
    const int count = static_cast<int>(kept - best.faces.get());
    log(1, "FACE_SDK cv_face_detect face count fc:%d pcount:%d\n", count, best.count);

    FaceArray faces;
    if (count > 0) {
      faces = NewFaces(count);
      for (int i = 0; i < count; ++i) {
        faces[i].rect = best.faces[i].rect;
        faces[i].score = best.faces[i].score;
      }
      const cv_image_t& working = best.turned.get();
      if (!detector->alignment_disabled)
        if (const int failed = Align(log, *detector, working, faces.get(), count)) return failed;
      ProcessResult(faces.get(), count, working.width, working.height, best.orientation, frame.scale());
    }
    *p_faces_array = faces.release();
    *p_faces_count = count;
    log(1, "FACE_SDK cv_face_detect --22-- return %d\n", CV_OK);
    return CV_OK;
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
    int code = CV_OK;
    if (detector->threshold > 0)
      *threshold = detector->threshold;
    else
      code = get_detector_threshold(detector->detector, threshold);
    base::ApiLog(kFile, "cv_face_detect_get_threshold")(
        1, "FACE_SDK cv_face_detect_get_threshold return %d, threshold %f\n", code, *threshold);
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
