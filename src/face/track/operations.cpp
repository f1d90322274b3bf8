#include "face/track/operations.h"

#include <algorithm>
#include <climits>
#include <concepts>
#include <memory>

#include "base/errors.h"
#include "face/align/aligner_occlusion.h"
#include "face/track/sampling.h"
#include "face/track/tracker_based_aligner.h"
#include "face/track/tracker_facial.h"
#include "face/track/tracker_universal.h"
#include "sdk_model/open_package.h"

namespace kvsdk {
namespace {

// ---- Records ----

template <class R>
constexpr bool kHasLandmarks = std::derived_from<R, landmarks_result>;
template <class R>
constexpr bool kHasState = !std::same_as<R, landmarks_result>;

auto& IdOf(auto& record) {
  if constexpr (requires { record.identity; })
    return record.identity;
  else
    return record.id;
}

template <class R, class Record>
void Fill(const TrackTarget<R>& target, Record& record) {
  record.detection = target.detection;
  IdOf(record) = static_cast<int32_t>(target.id);
  if constexpr (kHasLandmarks<R>) ToRecord(target.result, kZeroMatrix, record.landmarks);
  if constexpr (kHasState<R>) {
    const track_state& state = StateOf(target.result);
    record.box = state.rect;
    record.score = state.score;
    record.state_value = state.angle;
    if constexpr (kHasLandmarks<R>) {
      record.values = new float[state.feature.size()];
      record.value_count = static_cast<int32_t>(state.feature.size());
      std::ranges::copy(state.feature, record.values);
    }
  }
}

template <class Record>
bool IsComplete(const Record& record) {
  const auto holds = [](int count, const void* array) { return count == 0 || (count > 0 && array); };
  if constexpr (requires { record.landmarks; }) {
    const cv_face_extra_landmarks_t* extra = record.landmarks.extra;
    if (!IsReadable(record.landmarks) || !extra || !holds(extra->count, extra->points)) return false;
  }
  if constexpr (requires { record.values; })
    if (!holds(record.value_count, record.values)) return false;
  return true;
}

landmarks_result LandmarksOf(const cv_face_landmarks_t& record) {
  landmarks_result result = FromRecord(record, kZeroMatrix);
  result.points.assign(record.points, record.points + record.count);
  result.extra_points.assign(record.extra->points, record.extra->points + record.extra->count);
  if (record.point_values) result.point_values.assign(record.point_values, record.point_values + record.count);
  result.aux_i0 = record.aux0;
  result.score = record.point_score;
  result.aux_f0 = record.aux1;
  result.aux_i1 = record.aux2;
  result.aux_i2 = record.aux3;
  return result;
}

template <class R, class Record>
TrackTarget<R> ToTarget(const Record& record) {
  TrackTarget<R> target;
  target.detection = record.detection;
  target.id = static_cast<uint64_t>(static_cast<int32_t>(IdOf(record)));  // -1 becomes kNoId
  if constexpr (kHasLandmarks<R>) static_cast<landmarks_result&>(target.result) = LandmarksOf(record.landmarks);
  if constexpr (kHasState<R>) {
    track_state& state = StateOf(target.result);
    state.rect = record.box;
    state.score = record.score;
    state.angle = record.state_value;
    state.feature.assign(record.values, record.values + record.value_count);
  } else {
    const cv_face_extra_landmarks_t& extra = *record.landmarks.extra;
    target.result.input_size = extra.aux0;
    target.result.eye_scores[0] = extra.aux1;
    target.result.eye_scores[1] = extra.aux2;
    target.result.mouth_score = extra.aux3;
  }
  return target;
}

// ---- Settings ----

// The functions return a code. `set` changes the value into the one in force.
template <class Tracker>
struct Setting {
  int key, least, most;
  bool needs_thread;
  int (*set)(Tracker& tracker, int& value);
  int (*get)(Tracker& tracker, int& value);
};

template <class Strategy, class Use>
int WithStrategy(FrameTracker& tracker, Use use) {
  auto* strategy = dynamic_cast<Strategy*>(tracker.GetThreadSettings().strategy);
  return strategy ? use(*strategy), CV_OK : CV_E_INVALID_HANDLE;
}
constexpr auto WithRate = [](FrameTracker& tracker, auto use) {
  return WithStrategy<FixedSampleRateStrategy>(tracker, use);
};
constexpr auto WithDeadline = [](FrameTracker& tracker, auto use) {
  return WithStrategy<DetectionSlotDeadlineStrategy>(tracker, use);
};

constexpr Setting<FrameTracker> kCommonSettings[] = {
    {kFaceLimit, 0, INT_MAX, false, [](auto& tracker, int& value) { return value = tracker.SetFaceLimit(value), 0; },
     [](auto& tracker, int& value) { return value = tracker.GetFaceLimit(), 0; }},
    {kDetectInterval, 0, INT_MAX, false,
     [](auto& tracker, int& value) -> int { return tracker.SetDetectInterval(value) ? CV_OK : CV_E_INVALID_ARGUMENT; },
     [](auto& tracker, int& value) { return value = tracker.GetDetectInterval(), 0; }},
    {kSampleRate, 1, INT_MAX, true,
     [](auto& tracker, int& value) { return WithRate(tracker, [&](auto& fixed) { fixed.rate = value; }); },
     [](auto& tracker, int& value) { return WithRate(tracker, [&](auto& fixed) { value = fixed.rate; }); }},
    {kSlotMilliseconds, 1, INT_MAX, true,
     [](auto& tracker, int& value) {
       return WithDeadline(tracker, [&](auto& deadline) { deadline.slot_length = int64_t{value} * 1000; });
     },
     [](auto& tracker, int& value) {
       return WithDeadline(tracker, [&](auto& deadline) { value = static_cast<int>(deadline.slot_length / 1000); });
     }},
    {kSlotPercentage, 1, 100, true,
     [](auto& tracker, int& value) {
       return WithDeadline(tracker, [&](auto& deadline) { deadline.redundancy = value / 100.0; });
     },
     [](auto& tracker, int& value) {
       return WithDeadline(tracker, [&](auto& deadline) { value = static_cast<int>(deadline.redundancy * 100); });
     }},
    {kQueueCapacity, 1, INT_MAX, true,
     [](auto& tracker, int& value) { return *tracker.GetThreadSettings().queue_capacity = value, 0; },
     [](auto& tracker, int& value) {
       return value = static_cast<int>(*tracker.GetThreadSettings().queue_capacity), 0;
     }},
};

// Changes all single-face trackers of a frame-level tracker, which are of class One.
template <class One, class R, class Change>
int ChangeEach(TrackerAbstract<R>& tracker, Change change) {
  if (!dynamic_cast<One*>(&tracker.GetTracker())) return CV_E_INVALID_HANDLE;
  tracker.ChangeTrackers([change](TrackerBase<R>& one) { change(static_cast<One&>(one)); });
  return CV_OK;
}

template <class R>
int GetRollAsItIs(TrackerAbstract<R>& tracker, int& value) {
  auto* one = dynamic_cast<TrackerTemplateBase<R>*>(&tracker.GetTracker());
  return one ? value = !one->GetRollEstimation(), CV_OK : CV_E_INVALID_HANDLE;
}

AlignerOcclusion* AlignerOf(TrackerBase<template_facial_result>& one) {
  return dynamic_cast<AlignerOcclusion*>(one.GetAligner());
}
template <AlignerOcclusion::Key kKey>
int SetAligner(FacialTracker& tracker, int& value) {
  if (!AlignerOf(tracker.GetTracker())) return CV_E_INVALID_HANDLE;
  tracker.ChangeTrackers([value](auto& one) { AlignerOf(one)->SetConfig(kKey, value, nullptr); });
  return CV_OK;
}
template <AlignerOcclusion::Key kKey>
int GetAligner(FacialTracker& tracker, int& value) {
  AlignerOcclusion* aligner = AlignerOf(tracker.GetTracker());
  return aligner ? value = aligner->GetConfig(kKey), CV_OK : CV_E_INVALID_HANDLE;
}

constexpr Setting<FacialTracker> kFacialSettings[] = {
    {kCropThreshold, 1, 999, false, SetAligner<AlignerOcclusion::kCropThreshold>,
     GetAligner<AlignerOcclusion::kCropThreshold>},
    {kTopLayer, INT_MIN, INT_MAX, false,
     [](auto& tracker, int& value) {
       return value = value == 1, SetAligner<AlignerOcclusion::kTopLayer>(tracker, value);
     },
     GetAligner<AlignerOcclusion::kTopLayer>},
    {kDetectorPreset, INT_MIN, INT_MAX, false,
     [](auto& tracker, int& value) -> int {
       if (!tracker.GetThreadSettings().strategy) return CV_E_INVALID_HANDLE;
       return tracker.SelectDetectorPreset(value), CV_OK;
     },
     GetRollAsItIs},
    {kStagedRun, 0, 1, false, SetAligner<AlignerOcclusion::kStagedRun>, GetAligner<AlignerOcclusion::kStagedRun>},
};

constexpr Setting<UniversalTracker> kUniversalSettings[] = {
    {kRollAsItIs, INT_MIN, INT_MAX, false,
     [](auto& tracker, int& value) {
       return ChangeEach<TrackerTemplateBase<track_state>>(tracker,
                                                           [value](auto& one) { one.SetRollEstimation(value == 0); });
     },
     GetRollAsItIs},
};

using CompactTracker = TrackerAbstract<landmarks_result>;
int CannotBeRead(CompactTracker&, int&) { return CV_E_INVALID_ARGUMENT; }
constexpr Setting<CompactTracker> kCompactSettings[] = {
    {kLowestScore, 0, 10000, false,
     [](auto& tracker, int& value) {
       const float score = static_cast<float>(value / 1000.0);
       return tracker.ChangeTrackers([score](auto& one) { one.SetAlignThreshold(score); }), 0;
     },
     [](auto& tracker, int& value) {
       return value = static_cast<int>(tracker.GetTracker().GetAlignThreshold() * 1000.0), 0;
     }},
    {kPeriod, 0, INT_MAX, false,
     [](auto& tracker, int& value) {
       return ChangeEach<TrackerBasedAligner>(tracker, [value](auto& one) { one.period = value ? value : one.period; });
     },
     CannotBeRead},
    {kFitOnly, 0, INT_MAX, false,
     [](auto& tracker, int& value) {
       return ChangeEach<TrackerBasedAligner>(tracker, [value](auto& one) { one.only.insert(value); });
     },
     CannotBeRead},
    {kFitExcept, 0, INT_MAX, false,
     [](auto& tracker, int& value) {
       return ChangeEach<TrackerBasedAligner>(tracker, [value](auto& one) { one.except.insert(value); });
     },
     CannotBeRead},
    {kDuplicateRemoval, 0, 1, false,
     [](auto& tracker, int& value) {
       return tracker.ChangeTrackers([value](auto& one) { one.SetDuplicateRemovalMode(value); }), 0;
     },
     [](auto& tracker, int& value) { return value = tracker.GetTracker().GetDuplicateRemovalMode(), 0; }},
};

const auto& SettingsOf(const FacialTracker&) { return kFacialSettings; }
const auto& SettingsOf(const UniversalTracker&) { return kUniversalSettings; }
const auto& SettingsOf(const CompactTracker&) { return kCompactSettings; }

// Finds the setting and gives it, with the tracker as it wants it, to `use`.
template <class Tracker, class Use>
int WithSetting(Tracker& tracker, int key, Use use) {
  const auto serve = [&](const auto& setting, auto& as) -> int {
    return setting.needs_thread && !tracker.GetThreadSettings().strategy ? CV_E_INVALID_HANDLE : use(setting, as);
  };
  for (const auto& setting : kCommonSettings)
    if (setting.key == key) return serve(setting, static_cast<FrameTracker&>(tracker));
  for (const auto& setting : SettingsOf(tracker))
    if (setting.key == key) return serve(setting, tracker);
  return CV_E_INVALID_ARGUMENT;
}

}  // namespace

// ---- Operations ----

template <class R>
int TrackerOperations<R>::Track(Tracker* tracker, const cv_image_t* image, int quarter_turns, const cv_rect_t* region,
                                Record** out, int* count) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  if (!image || !out || !count) return CV_E_INVALID_ARGUMENT;
  const auto& targets = tracker->Track(*image, {quarter_turns, 0, region ? *region : cv_rect_t{}});
  const int number = static_cast<int>(targets.size());
  const auto release = [number](Record* records) { Release(records, number); };
  std::unique_ptr<Record[], decltype(release)> records(number ? new Record[number]() : nullptr, release);
  for (int i = 0; i < number; ++i) Fill(targets[i], records[i]);
  *out = records.release();
  *count = number;
  return tracker->GetError();
}

template <class R>
int TrackerOperations<R>::TrackWithTargets(Tracker* tracker, const cv_image_t* image, int quarter_turns,
                                           const cv_rect_t* region, const Record* const* given, Record** out,
                                           int* count) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  if (!image || !out || !count) return CV_E_INVALID_ARGUMENT;
  // A search that is on its way knows other faces.
  const bool search = tracker->GetThreadSettings().strategy;
  if (given)
    if (const int code = SetTargets(tracker, search, *given, *count)) return code;
  return Track(tracker, image, quarter_turns, region, out, count);
}

template <class R>
void TrackerOperations<R>::Release(Record* records, int count) {
  for (int i = 0; records && i < count; ++i) {
    if constexpr (kHasLandmarks<R>) ReleaseLandmarks(records[i].landmarks);
    if constexpr (kHasState<R>) delete[] records[i].values;
  }
  delete[] records;
}

template <class R>
int TrackerOperations<R>::SetTargets(Tracker* tracker, int detect_next, const Record* records, int count) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  if (!records) count = 0;
  if (count < 0 || !std::all_of(records, records + count, IsComplete<Record>)) return CV_E_INVALID_ARGUMENT;
  typename Tracker::Targets targets;
  for (int i = 0; i < count; ++i) targets.push_back(ToTarget<R>(records[i]));
  tracker->SetTargets(targets);
  if (detect_next) tracker->RequestDetect();
  return CV_OK;
}

template <class R>
int TrackerOperations<R>::RemoveTargets(Tracker* tracker, int detect_next, const int* ids, int count) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  if (count < 0 || (count > 0 && !ids)) return CV_E_INVALID_ARGUMENT;
  tracker->RemoveTargets(std::set<uint64_t>(ids, ids + count));
  if (detect_next) tracker->RequestDetect();
  return CV_OK;
}

template <class R>
int TrackerOperations<R>::SetSelector(Tracker* tracker, Selector selector) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  tracker->SetDetectCallback(selector);
  return CV_OK;
}

template <class R>
int TrackerOperations<R>::Config(Tracker* tracker, int key, int value, int* in_force) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  const int code = WithSetting(*tracker, key, [&](const auto& setting, auto& as) -> int {
    return value < setting.least || value > setting.most ? CV_E_INVALID_ARGUMENT : setting.set(as, value);
  });
  if (!code && in_force) *in_force = value;
  return code;
}

template <class R>
int TrackerOperations<R>::GetConfig(Tracker* tracker, int key, int* value) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  if (!value) return CV_E_INVALID_ARGUMENT;
  return WithSetting(*tracker, key, [&](const auto& setting, auto& as) { return setting.get(as, *value); });
}

template struct TrackerOperations<template_facial_result>;
template struct TrackerOperations<track_state>;
template struct TrackerOperations<landmarks_result>;

}  // namespace kvsdk

namespace {

template <class R>
int Create(kvsdk::TrackerBaseFactory<R>&& factory, FaceDetector* detector, FaceDetector* second_detector,
           uint32_t flags, kvsdk::TrackerAbstract<R>** out) {
  try {
    *out = kvsdk::CreateTracker(factory, detector, second_detector, flags).release();
    return CV_OK;
  } catch (const kvsdk::core::CV_Common_Exception& error) {
    return error.code;
  }
}

}  // namespace

int cv_common_tracking_template_facial_create(protector::ModelLoader* aligner_model,
                                              protector::ModelLoader* template_model, FaceDetector* detector,
                                              uint32_t flags, FacialTracker** out) {
  if (!aligner_model || !template_model || !detector || !out) return CV_E_INVALID_ARGUMENT;
  return Create(kvsdk::TrackerTemplateFacialFactory(aligner_model, template_model, 0), detector, nullptr, flags, out);
}

int cv_common_tracking_template_liveness_facial_create(protector::ModelLoader* aligner_model,
                                                       protector::ModelLoader* template_model, FaceDetector* detector,
                                                       FaceDetector* second_detector, uint32_t flags,
                                                       FacialTracker** out) {
  if (!aligner_model || !template_model || !detector || !second_detector || !out) return CV_E_INVALID_ARGUMENT;
  return Create(kvsdk::TrackerTemplateFacialFactory(aligner_model, template_model, 0), detector, second_detector, flags,
                out);
}

int cv_common_tracking_template_facial_create_from_path(const char* aligner_path, const char* template_path,
                                                        FaceDetector* detector, uint32_t flags, FacialTracker** out) {
  Package aligner, matching;
  if (const int code = aligner.Open(aligner_path)) return code;
  if (const int code = matching.Open(template_path)) return code;
  return cv_common_tracking_template_facial_create(aligner.get(), matching.get(), detector, flags, out);
}

int cv_common_tracking_template_universal_create(protector::ModelLoader* pose_model,
                                                 protector::ModelLoader* refine_model,
                                                 protector::ModelLoader* template_model, FaceDetector* detector,
                                                 uint32_t flags, UniversalTracker** out) {
  if (!pose_model || !refine_model || !template_model || !detector || !out) return CV_E_INVALID_ARGUMENT;
  return Create(kvsdk::TrackerTemplateUniversalFactory(pose_model, refine_model, template_model), detector, nullptr,
                flags, out);
}

int cv_common_tracking_template_universal_create_from_path(const char* pose_path, const char* refine_path,
                                                           const char* template_path, FaceDetector* detector,
                                                           uint32_t flags, UniversalTracker** out) {
  Package pose, refine, matching;
  if (const int code = pose.Open(pose_path)) return code;
  if (const int code = refine.Open(refine_path)) return code;
  if (const int code = matching.Open(template_path)) return code;
  return cv_common_tracking_template_universal_create(pose.get(), refine.get(), matching.get(), detector, flags, out);
}

void cv_common_tracking_compact_destroy(kvsdk::FrameTracker* tracker) { delete tracker; }

void cv_common_tracking_compact_reset(kvsdk::FrameTracker* tracker, int detect_next) {
  if (!tracker) return;
  tracker->Reset();
  if (detect_next) tracker->RequestDetect();
}

int cv_common_tracking_compact_set_callback(kvsdk::FrameTracker* tracker, void (*release)(cv_image_t* frame)) {
  if (!tracker || !tracker->GetThreadSettings().frame_releaser) return CV_E_INVALID_HANDLE;
  if (!release) return CV_E_INVALID_ARGUMENT;
  *tracker->GetThreadSettings().frame_releaser = release;
  return CV_OK;
}
