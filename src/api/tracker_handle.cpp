// Faces in videos: how a tracker is made, set and destroyed.
#include "api/tracker_handle.h"

#include "api/builtin_models.h"
#include "api/steps.h"
#include "base/android_log.h"
#include "face/align/operations.h"
#include "image/cimage/working_image.h"

TrackerHandle::TrackerHandle(uint32_t config)
    : HandleBase(kKind),
      config(config),
      use_106(config & CV_FACE_TRACK_106_POINTS ||
              (config & CV_FACE_TRACK_DENSE_POINTS && !(config & CV_FACE_TRACK_21_POINTS))),
      use_dense(use_106 && !(config & (CV_FACE_TRACK_106_POINTS | CV_FACE_TRACK_FAST))),
      fine_mouth(config & CV_FACE_TRACK_FINE_MOUTH && !(config & CV_FACE_TRACK_FAST)),
      fast_search(config & (CV_FACE_TRACK_FAST | CV_FACE_TRACK_FAST_SEARCH)),
      threshold_preset(PresetFromFlags(config)) {}

namespace {

constexpr const char* kFile = TrackerHandle::kLogFile;

struct FlagLine {
  uint32_t flag;
  const char* text;
};
constexpr FlagLine kLandmarkFlags[] = {  // the first one that is set counts
    {CV_FACE_TRACK_106_POINTS, "Run 106\n"},
    {CV_FACE_TRACK_21_POINTS, "Run 21\n"},
    {CV_FACE_TRACK_DENSE_POINTS, "Run 296\n"}};
constexpr FlagLine kPrecisionFlags[] = {{CV_FACE_TRACK_FINE_MOUTH, "Run high precision keypoints\n"},
                                        {CV_FACE_TRACK_FAST, "Run low precision keypoints\n"},
                                        {CV_FACE_TRACK_FAST_SEARCH, "Run middle precision keypoints\n"}};

// Logs the flags that the handle serves itself, and returns the others.
uint32_t TakeFlags(const base::ApiLog& log, const TrackerHandle& handle) {
  uint32_t others = handle.config;
  const auto take = [&](const FlagLine& row) {
    if (!(others & row.flag)) return false;
    log(0, "%s", row.text);
    others &= ~row.flag;
    return true;
  };
  for (const FlagLine& row : kLandmarkFlags)
    if (take(row)) break;
  for (const FlagLine& row : kPrecisionFlags) take(row);
  const bool middle = handle.config & CV_FACE_TRACK_FAST_SEARCH;
  log(1,
      "FACE_SDK resize config:%d align_106:%d, align:296:%d,align:282:%d align_lip:%d low_keypoints:%d "
      "middle_keypoints:%d\n",
      ResizeConfigFromFlags(handle.config), handle.use_106, handle.use_dense, handle.use_dense || handle.fine_mouth, 0,
      handle.fast_search && !middle, middle);
  return others;
}

int MakeDetector(const base::ApiLog& log, TrackerHandle& handle) {
  const PackageLines lines = {
      .load = {.before = "FACE_SDK before load detector model\n",
               .after = handle.fast_search ? "FACE_SDK load low precision detect model return:%d\n"
                                           : "FACE_SDK load embed detector model return %d\n"},
      .engine = {.before = "detect set vrk3 config in\n",
                 .after = "FACE_SDK set detect model config ret:%d\n",
                 .after_level = 3},
      .create = {.before = "FACE_SDK before create detector\n", .after = "FACE_SDK detector detector return %d\n"},
      .unload = "FACE_SDK cv_face_destroy_tracker unload detect model\n"};
  return MakeComponent(log, lines,
                       handle.fast_search ? protector::kFastDetectorPackage : kTrackerModels.detector.package,
                       cv_common_detection_vostrel_create, &handle.detector);
}

int MakeTracker(const base::ApiLog& log, uint32_t flags, TrackerHandle& handle) {
  LoggedPackage aligner(log, {.load = {.before = "FACE_SDK cv_face_create_tracker before load aligner model\n",
                                       .timer = "load_model",
                                       .after = handle.use_dense ? "FACE_SDK load 282 model return:%d\n" : nullptr},
                              .engine = {.before = "Set align vrk3 config in\n",
                                         .after = "FACE_SDK set algin model config return ret:%d\n"},
                              .unload = "FACE_SDK cv_face_destroy_tracker unload align model\n"});
  LoggedPackage matching(log, {.load = {.before = "FACE_SDK before load template track model\n",
                                        .after = "FACE_SDK load template track model return %d\n"},
                               .engine = {.after = "FACE_SDK set template track model return %d\n"},
                               .unload = "FACE_SDK cv_face_destroy_tracker unload template track model\n"});
  const protector::BuiltinPackage& landmarks =
      handle.use_dense ? protector::kAligner282Package : kTrackerModels.aligners[handle.use_106 ? 0 : 1].package;
  if (const int code = aligner.Open(landmarks)) return code;
  log(1, "FACE_SDK create track handle config:%d\n", flags);
  if (const int code = matching.Open(protector::kTemplatePackage)) return code;
  return Logged(log, {.after = "FACE_SDK cv_common_tracking_template_create return %d\n"}, [&] {
    return cv_common_tracking_template_facial_create(aligner.get(), matching.get(), handle.detector, flags,
                                                     &handle.tracker);
  });
}

// Hands a setting to the tracker. `in_force` may be null.
int Configure(const base::ApiLog& log, const StepLines& lines, const TrackerHandle& handle, int key, int value,
              int* in_force = nullptr) {
  return Logged(log, lines,
                [&] { return cv_common_tracking_template_facial_config(handle.tracker, key, value, in_force); });
}

int ConfigureNewTracker(const base::ApiLog& log, const TrackerHandle& handle) {
  int code = Configure(log, {.after = "FACE_SDK cv_common_tracking_template_facial_config return %d\n"}, handle,
                       kvsdk::kTopLayer, 1);
  if (!code && handle.threshold_preset) {
    int in_force = 0;
    code = Configure(log, {}, handle, kvsdk::kDetectorPreset, handle.threshold_preset, &in_force);
    log(1, "FACE_SDK cv_common_tracking_template_facial_config return %d %d\n", in_force, code);
  }
  if (code) return code;
  log(1, "FACE_SDK before cv_common_tracking_template_facial_config\n");
  code = Configure(log, {.after = "FACE_SDK set face limit result:%d\n"}, handle, kvsdk::kFaceLimit,
                   handle.detect_face_cnt_limit);
  if (code) return code;
  return Configure(log, {.after = "FACE_SDK set face detect interval result:%d\n"}, handle, kvsdk::kDetectInterval,
                   handle.detect_interval);
}

int MakePose(const base::ApiLog& log, TrackerHandle& handle) {
  return MakeComponent(log, PoseLines(nullptr, "FACE_SDK cv_face_destroy_tracker unload pose model\n"),
                       protector::kPosePackage, cv_face_calcpose_cnn_create, &handle.pose);
}

int MakeMouthAligner(const base::ApiLog& log, TrackerHandle& handle) {
  const int points = handle.tracker->GetPointsCount();
  log(1, "Get point count:%d\n", points);
  if (!handle.fine_mouth || points != 106) return CV_OK;
  const PackageLines lines = {
      .load = {.before = handle.fast_search ? "Load low 282pt model\n" : "Load defalut 282 model\n",
               .after = "Load 282 model return:%d\n",
               .before_level = 0},
      .engine = {.after = "FACE_SDK set 282 model config ret:%d\n", .after_level = 0},
      .create = {.timer = "cv_common_alignment_occlusion_create", .after = "Create mouth handle return:%d\n"},
      .unload = "FACE_SDK cv_face_destroy_tracker unload 282pt model\n"};
  return MakeComponent(log, lines, protector::kAligner282Package, cv_common_alignment_occlusion_create,
                       &handle.mouth_aligner);
}

}  // namespace

cv_result_t cv_face_create_tracker(cv_handle_t* handle, const char* /*model_path*/, uint32_t config) {
  return Guard(
      [&]() -> cv_result_t {
        const base::ApiLog log(kFile, "cv_face_create_tracker");
        if (!handle) return CV_E_INVALID_ARGUMENT;
        const lockHelper lock(face_sdk_mutex);
        base::AndroidLogPrint(base::kAndroidInfo, base::kLogTag, "FACE_SDK cv face version:%s\n",
                              cv_face_get_version());
        log(1, "FACE_SDK cv_face_create_tracker in >>>>>>>>>>>>>>>>>>>>\n");
        HandlePtr<TrackerHandle, cv_face_destroy_tracker> made(new (std::nothrow) TrackerHandle(config));
        if (!made) return CV_E_OUT_OF_MEMORY;
        const uint32_t flags = TakeFlags(log, *made);
        if (const int code = MakeDetector(log, *made)) return code;
        if (const int code = MakeTracker(log, flags, *made)) return code;
        if (const int code = ConfigureNewTracker(log, *made)) return code;
        if (const int code = MakePose(log, *made)) return code;
        if (const int code = MakeMouthAligner(log, *made)) return code;
        *handle = static_cast<HandleBase*>(made.release());
        log(1, "FACE_SDK cv_face_create_tracker out return %d %p\n", CV_OK, *handle);
        return CV_OK;
      },
      CV_E_MODEL_FAILED);
}

void cv_face_destroy_tracker(cv_handle_t handle) {
  Guard([&] {
    const base::ApiLog log(kFile, "cv_face_destroy_tracker");
    log(1, "FACE_SDK cv_face_destroy_tracker in >>>>>>>>>>>>>>>>>>>>:%p\n", handle);
    DestroyHandle<TrackerHandle>(handle, [&](auto& tracker) {
      // The tracker goes first: it uses the detector.
      DestroyComponent<kvsdk::FrameTracker>(log, "FACE_SDK cv_face_destroy_tracker destroy tracker\n",
                                            cv_common_tracking_compact_destroy, tracker.tracker);
      DestroyComponent(log, "FACE_SDK cv_face_destroy_tracker destroy detector\n", cv_common_detection_vostrel_destroy,
                       tracker.detector);
      DestroyComponent(log, "FACE_SDK cv_face_destroy_tracker destroy pose\n", cv_face_calcpose_destroy, tracker.pose);
      DestroyComponent(log, "FACE_SDK cv_face_destroy_tracker destroy 282align\n", cv_common_alignment_deep_destroy,
                       tracker.mouth_aligner);
    });
  });
}

void cv_face_reset_tracker(cv_handle_t handle) {
  Guard([&] {
    const base::ApiLog log(kFile, "cv_face_reset_tracker");
    log(1, "FACE_SDK cv_face_reset_tracker in >>>>>>>>>>>>>>>>>>>>:%p\n", handle);
    auto* tracker = FromHandle<TrackerHandle>(handle);
    if (!tracker) return;
    tracker->last_width = 0;
    tracker->last_height = 0;
    cv_common_tracking_compact_reset(tracker->tracker, 1);
    tracker->frame_counter = 0;
    tracker->reset_pending = true;
    tracker->last_rects.clear();
    log(1, "FACE_SDK cv_face_reset_tracker out\n");
  });
}

cv_result_t cv_face_track_set_detect_face_cnt_limit(cv_handle_t handle, int limit, int* val) {
  return Guard([&]() -> cv_result_t {
    const base::ApiLog log(kFile, "cv_face_track_set_detect_face_cnt_limit");
    log(1, "FACE_SDK cv_face_track_set_detect_face_cnt_limit in >>>>>>>>>>>>>>>>>>>>:%p %d\n", handle, limit);
    auto* tracker = FromHandle<TrackerHandle>(handle);
    if (!tracker) return CV_E_INVALID_HANDLE;
    tracker->detect_face_cnt_limit = limit < 0 ? INT_MAX : limit;
    if (limit == 0) {  // followed faces stay
      log(2, "FACE_SDK cv_face_track_set_detect_face_cnt_limit detect_face_cnt_limit = 0 return\n");
      if (val) *val = 0;
      return CV_OK;
    }
    log(1, "FACE_SDK cv_face_track_set_detect_face_cnt_limit value:%d\n", limit);
    constexpr StepLines kLines = {
        .after =
            "FACE_SDK cv_face_track_set_detect_face_cnt_limit cv_common_tracking_template_facial_config return %d\n"};
    const int code = Configure(log, kLines, *tracker, kvsdk::kFaceLimit, tracker->detect_face_cnt_limit, val);
    cv_common_tracking_compact_reset(tracker->tracker, 1);
    return code;
  });
}

cv_result_t cv_face_track_set_detect_interval(cv_handle_t handle, int interval, int* val) {
  return Guard([&]() -> cv_result_t {
    const base::ApiLog log(kFile, "cv_face_track_set_detect_interval");
    log(1, "FACE_SDK cv_face_track_set_detect_interval in:%p interval:%d>>>>>>>>>>>>>>>>>>>>\n", handle, interval);
    auto* tracker = FromHandle<TrackerHandle>(handle);
    if (!tracker) return CV_E_INVALID_HANDLE;
    tracker->detect_interval = interval > 0 ? interval : TrackerHandle::kDefaultInterval;
    tracker->frame_counter = 0;
    log(1, "FACE_SDK cv_face_track_set_detect_interval value:%d\n", interval);
    constexpr StepLines kLines = {
        .after = "FACE_SDK cv_face_track_set_detect_interval cv_common_tracking_template_facial_config return %d\n"};
    return Configure(log, kLines, *tracker, kvsdk::kDetectInterval, tracker->detect_interval, val);
  });
}

// Kept for applications that link to it: the trackers of this interface refuse the setting.
cv_result_t cv_face_track_set_alignment_threshold(cv_handle_t handle, int threshold, int* val) {
  return Guard([&]() -> cv_result_t {
    const base::ApiLog log(kFile, "cv_face_track_set_alignment_threshold");
    log(1, "FACE_SDK cv_face_track_set_alignment_threshold in:%p ,align_threshold:%d >>>>>>>>>>>>>>>>>>>>\n", handle,
        threshold);
    auto* tracker = FromHandle<TrackerHandle>(handle);
    if (!tracker) return CV_E_INVALID_HANDLE;
    tracker->align_threshold = threshold;
    constexpr StepLines kLines = {
        .before = "FACE_SDK cv_face_track_set_alignment_threshold before cv_common_tracking_compact_config\n",
        .after =
            "FACE_SDK cv_face_track_set_alignment_threshold cv_common_tracking_template_facial_config return %d\n"};
    return Configure(log, kLines, *tracker, kvsdk::kLowestScore, tracker->align_threshold, val);
  });
}

// The same: it sets nothing.
cv_result_t cv_face_track_set_tracking_config(cv_handle_t handle, int value, float ratio) {
  base::ApiLog(kFile, "cv_face_track_set_tracking_config")(1, "cv_face_tracking_compact_config in:%p--%d--%f\n", handle,
                                                           value, static_cast<double>(ratio));
  return CV_OK;
}
