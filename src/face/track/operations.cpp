/*
 * Turns C records into tracker targets and back, and runs one frame-level tracker per handle
 * behind flat functions. A call tests its arguments first, then works on the tracker, and a
 * tracking call ends by copying the followed faces into a new array that the caller gives back to
 * `Release`. Settings go through tables of rules: a key is looked up in the common table, then in
 * that of the tracker's kind, and overloads chosen by the tracker's type do the reading and
 * writing. The creation functions at the end wrap a factory and detectors into a tracker that the
 * caller owns.
 */
#include "face/track/operations.h"

#include <algorithm>
#include <climits>
#include <concepts>
#include <memory>
#include <span>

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
// False only for the plain landmark record. Together with `kHasLandmarks` this splits the three
// kinds: the facial one has both parts, the universal one only the state, the compact one only the
// landmarks.
template <class R>
constexpr bool kHasState = !std::same_as<R, landmarks_result>;

// The compact record calls its id `identity` and keeps it unsigned, the others have a signed `id`.
// The result is a reference, so `Fill` can write through it and `ToTarget` can read a const
// record.
template <class R>
auto& IdOf(auto& record) {
  if constexpr (kHasState<R>)
    return record.id;
  else
    return record.identity;
}

// Expects a zeroed record and gives it arrays of its own, which `Release` frees. Parts that a kind
// does not have are skipped at compile time.
template <class R, class Record>
void Fill(const TrackTarget<R>& target, Record& record) {
  record.detection = target.detection;
  IdOf<R>(record) = static_cast<int32_t>(target.id);
  if constexpr (kHasLandmarks<R>) ToRecord(target.result, kZeroMatrix, record.landmarks);
  if constexpr (kHasState<R>) {
    const track_state& state = StateOf(target.result);
    record.box = state.rect;
    record.score = state.score;
    record.state_value = state.angle;
    if constexpr (kHasLandmarks<R>) {
      // Allocated even for an empty feature, where the count is 0 but the pointer still has to be
      // freed. A universal record does not get here, so its `values` and `value_count` stay zero.
      record.values = new float[state.feature.size()];
      record.value_count = static_cast<int32_t>(state.feature.size());
      std::ranges::copy(state.feature, record.values);
    }
  }
}

// Must hold before `ToTarget` is called, which follows these pointers and counts without testing
// them.
template <class R, class Record>
bool IsComplete(const Record& record) {
  // An empty array may be null, a filled one may not, and a negative count fails: 0 with null
  // passes, 3 with null and -1 with any pointer do not.
  const auto holds = [](int count, const void* array) { return count == 0 || (count > 0 && array); };
  if constexpr (kHasLandmarks<R>) {
    const cv_face_extra_landmarks_t* extra = record.landmarks.extra;
    // `extra` has to be there even when it holds no points, because its other fields are read too.
    if (!IsReadable(record.landmarks) || !extra || !holds(extra->count, extra->points)) return false;
  }
  if constexpr (kHasState<R>)
    if (!holds(record.value_count, record.values)) return false;
  return true;
}

// Copies the arrays, so the result does not depend on the caller's memory afterwards.
// `point_values` is optional; when present it is read for as many entries as there are points.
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

// The way back from `Fill`, for a record that has passed `IsComplete`.
template <class R, class Record>
TrackTarget<R> ToTarget(const Record& record) {
  TrackTarget<R> target;
  target.detection = record.detection;
  // The step through int32_t matters for the unsigned `identity`: 0xFFFFFFFF becomes -1 and is
  // then widened to 64 one bits. Widened directly it would be 4294967295, another id.
  target.id = static_cast<uint64_t>(static_cast<int32_t>(IdOf<R>(record)));  // -1 becomes kNoId
  // Assigns only the landmark part of a facial result; its state is filled in below.
  if constexpr (kHasLandmarks<R>) static_cast<landmarks_result&>(target.result) = LandmarksOf(record.landmarks);
  if constexpr (kHasState<R>) {
    track_state& state = StateOf(target.result);
    state.rect = record.box;
    state.score = record.score;
    state.angle = record.state_value;
    state.feature.assign(record.values, record.values + record.value_count);
  } else {
    // Only the compact kind takes its input size and the eye and mouth scores from the extra
    // landmarks.
    const cv_face_extra_landmarks_t& extra = *record.landmarks.extra;
    target.result.input_size = extra.aux0;
    target.result.eye_scores[0] = extra.aux1;
    target.result.eye_scores[1] = extra.aux2;
    target.result.mouth_score = extra.aux3;
  }
  return target;
}

// ---- Settings ----

// The functions below return a code, and get only keys and values that a rule allows. A setter changes the value into
// the one in force.
struct Rule {
  // Both bounds are allowed values. `needs_thread` makes `Config` refuse the key for a tracker
  // that has no sampling strategy.
  int key;
  int least = INT_MIN, most = INT_MAX;
  bool needs_thread = false;
};

// -- Every kind of tracker

constexpr Rule kCommonRules[] = {{.key = kFaceLimit, .least = 0},
                                 {.key = kDetectInterval, .least = 0},
                                 {.key = kSampleRate, .least = 1, .needs_thread = true},
                                 {.key = kSlotMilliseconds, .least = 1, .needs_thread = true},
                                 {.key = kSlotPercentage, .least = 1, .most = 100, .needs_thread = true},
                                 {.key = kQueueCapacity, .least = 1, .needs_thread = true}};

// Without a detection thread `strategy` is null and both casts give null, so the branches that
// need one are passed over. The same happens to a key of the strategy that is not in use: a sample
// rate for a deadline tracker ends in CV_E_INVALID_HANDLE.
int SetCommon(FrameTracker& tracker, int key, int& value) {
  const SearchThreadSettings thread = tracker.GetThreadSettings();
  auto* fixed = dynamic_cast<FixedSampleRateStrategy*>(thread.strategy);
  auto* deadline = dynamic_cast<DetectionSlotDeadlineStrategy*>(thread.strategy);
  // The rule lets 0 through, but the tracker has the last word: one whose shortest interval is 1
  // refuses it here.
  if (key == kDetectInterval) return tracker.SetDetectInterval(value) ? CV_OK : CV_E_INVALID_ARGUMENT;
  // A limit of 0 is no error: it leaves the limit alone and `value` becomes the one in force.
  // Further down, slot milliseconds are stored times 1000, in 64 bits because 3000000 would
  // already overflow an int, and a percentage of 80 is stored as 0.8.
  if (key == kFaceLimit)
    value = tracker.SetFaceLimit(value);
  else if (key == kSampleRate && fixed)
    fixed->rate = value;
  else if (key == kSlotMilliseconds && deadline)
    deadline->slot_length = int64_t{value} * 1000;
  else if (key == kSlotPercentage && deadline)
    deadline->redundancy = value / 100.0;
  else if (key == kQueueCapacity && thread.queue_capacity)
    *thread.queue_capacity = value;
  else
    return CV_E_INVALID_HANDLE;
  return CV_OK;
}

// Turns the stored units back into those of the keys. `value` is left untouched when the tracker
// has no such setting.
int GetCommon(FrameTracker& tracker, int key, int& value) {
  const SearchThreadSettings thread = tracker.GetThreadSettings();
  const auto* fixed = dynamic_cast<FixedSampleRateStrategy*>(thread.strategy);
  const auto* deadline = dynamic_cast<DetectionSlotDeadlineStrategy*>(thread.strategy);
  if (key == kFaceLimit)
    value = tracker.GetFaceLimit();
  else if (key == kDetectInterval)
    value = tracker.GetDetectInterval();
  else if (key == kSampleRate && fixed)
    value = fixed->rate;
  else if (key == kSlotMilliseconds && deadline)
    value = static_cast<int>(deadline->slot_length / 1000);
  else if (key == kSlotPercentage && deadline)
    value = static_cast<int>(deadline->redundancy * 100);
  else if (key == kQueueCapacity && thread.queue_capacity)
    value = static_cast<int>(*thread.queue_capacity);
  else
    return CV_E_INVALID_HANDLE;
  return CV_OK;
}

// Changes all single-face trackers of a frame-level tracker, which are of class One.
template <class One, class R, class Change>
int ChangeEach(TrackerAbstract<R>& tracker, Change change) {
  // The class is tested once, on the caller's own tracker. The static_cast below relies on the
  // others being of the same class.
  if (!dynamic_cast<One*>(&tracker.GetTracker())) return CV_E_INVALID_HANDLE;
  // `change` is captured by value because a tracker used by another thread may be changed later,
  // when this call has returned.
  tracker.ChangeTrackers([change](TrackerBase<R>& one) { change(static_cast<One&>(one)); });
  return CV_OK;
}

// The key is the opposite of the stored switch: 1 means that roll estimation is off. Whatever
// number was set, only 0 or 1 is read.
template <class R>
int GetRollAsItIs(TrackerAbstract<R>& tracker, int& value) {
  auto* one = dynamic_cast<TrackerTemplateBase<R>*>(&tracker.GetTracker());
  if (!one) return CV_E_INVALID_HANDLE;
  value = !one->GetRollEstimation();
  return CV_OK;
}

// -- By looks and landmarks

constexpr Rule kFacialRules[] = {{.key = kCropThreshold, .least = 1, .most = 999},
                                 {.key = kTopLayer},
                                 {.key = kDetectorPreset},
                                 {.key = kStagedRun, .least = 0, .most = 1}};
// The tracker serves only to pick the overload. A new kind needs its own `OwnRules`, `SetOwn` and
// `GetOwn` for `Config` and `GetConfig` to compile.
std::span<const Rule> OwnRules(const FacialTracker&) { return kFacialRules; }

// Null when the aligner is of another class; callers then report CV_E_INVALID_HANDLE.
AlignerOcclusion* AlignerOf(TrackerBase<template_facial_result>& one) {
  return dynamic_cast<AlignerOcclusion*>(one.GetAligner());
}

// Whatever is not one of the first two keys counts as the staged run, so the callers must deal
// with `kDetectorPreset` beforehand.
AlignerOcclusion::Key AlignerKey(int key) {
  if (key == kCropThreshold) return AlignerOcclusion::kCropThreshold;
  return key == kTopLayer ? AlignerOcclusion::kTopLayer : AlignerOcclusion::kStagedRun;
}

int SetOwn(FacialTracker& tracker, int key, int& value) {
  if (key == kDetectorPreset) {
    // The preset belongs to the detector, not to the aligner, so it is settled before the aligner
    // is looked at.
    if (!tracker.GetThreadSettings().strategy) return CV_E_INVALID_HANDLE;
    tracker.SelectDetectorPreset(value);
    return CV_OK;
  }
  // Tested here so that the change below can use each tracker's aligner without a test.
  if (!AlignerOf(tracker.GetTracker())) return CV_E_INVALID_HANDLE;
  // Changes the caller's variable as well: for a 7, `Config` reports 0 as the value in force.
  if (key == kTopLayer && value != 1) value = 0;
  tracker.ChangeTrackers([key, value](auto& one) { AlignerOf(one)->SetConfig(AlignerKey(key), value, nullptr); });
  return CV_OK;
}

int GetOwn(FacialTracker& tracker, int key, int& value) {
  // `kRollAsItIs` and `kDetectorPreset` are both 15. The facial table admits the number as the
  // preset, but reading it answers with the roll setting.
  if (key == kRollAsItIs) return GetRollAsItIs(tracker, value);
  const AlignerOcclusion* aligner = AlignerOf(tracker.GetTracker());
  if (!aligner) return CV_E_INVALID_HANDLE;
  value = aligner->GetConfig(AlignerKey(key));
  return CV_OK;
}

// -- By looks alone

constexpr Rule kUniversalRules[] = {{.key = kRollAsItIs}};
std::span<const Rule> OwnRules(const UniversalTracker&) { return kUniversalRules; }

// The table holds a single key, so there is nothing to tell apart. Any value but 0 switches the
// estimation off.
int SetOwn(UniversalTracker& tracker, int /*key*/, int& value) {
  return ChangeEach<TrackerTemplateBase<track_state>>(tracker,
                                                      [value](auto& one) { one.SetRollEstimation(value == 0); });
}

int GetOwn(UniversalTracker& tracker, int /*key*/, int& value) { return GetRollAsItIs(tracker, value); }

// -- By landmarks alone

using CompactTracker = TrackerAbstract<landmarks_result>;
constexpr Rule kCompactRules[] = {{.key = kLowestScore, .least = 0, .most = 10000},
                                  {.key = kPeriod, .least = 0},
                                  {.key = kFitOnly, .least = 0},
                                  {.key = kFitExcept, .least = 0},
                                  {.key = kDuplicateRemoval, .least = 0, .most = 1}};
std::span<const Rule> OwnRules(const CompactTracker&) { return kCompactRules; }

// The first two settings exist in every single-face tracker of this kind, the rest only in
// `TrackerBasedAligner`.
int SetOwn(CompactTracker& tracker, int key, int& value) {
  if (key == kLowestScore) {
    // 650 becomes 0.65; the highest value allowed, 10000, becomes 10.
    tracker.ChangeTrackers([value](auto& one) { one.SetAlignThreshold(static_cast<float>(value / 1000.0)); });
    return CV_OK;
  }
  if (key == kDuplicateRemoval) {
    tracker.ChangeTrackers([value](auto& one) { one.SetDuplicateRemovalMode(value); });
    return CV_OK;
  }
  // Each call adds one id, so several faces are named by several calls. A period of 0 is accepted
  // and changes nothing.
  return ChangeEach<TrackerBasedAligner>(tracker, [key, value](TrackerBasedAligner& one) {
    if (key == kPeriod && value) one.period = value;
    if (key == kFitOnly) one.only.insert(value);
    if (key == kFitExcept) one.except.insert(value);
  });
}

int GetOwn(CompactTracker& tracker, int key, int& value) {
  if (key == kLowestScore)
    value = static_cast<int>(tracker.GetTracker().GetAlignThreshold() * 1000.0);
  else if (key == kDuplicateRemoval)
    value = tracker.GetTracker().GetDuplicateRemovalMode();
  else
    return CV_E_INVALID_ARGUMENT;  // the others cannot be read
  return CV_OK;
}

// Null for an unknown key. The pointer leads into a constant table and outlives the span.
const Rule* FindRule(std::span<const Rule> rules, int key) {
  const auto rule = std::ranges::find(rules, key, &Rule::key);
  return rule == rules.end() ? nullptr : &*rule;
}

}  // namespace

// ---- Operations ----

template <class R>
int TrackerOperations<R>::Track(Tracker* tracker, const cv_image_t* image, int quarter_turns, const cv_rect_t* region,
                                Record** out, int* count) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  if (!image || !out || !count) return CV_E_INVALID_ARGUMENT;
  // A null region becomes the zero rectangle, which stands for everywhere. The list still belongs
  // to the tracker and is copied below before anything can change it.
  const auto& targets = tracker->Track(*image, {quarter_turns, 0, region ? *region : cv_rect_t{}});
  const int number = static_cast<int>(targets.size());
  const auto release = [number](Record* records) { Release(records, number); };
  // The records start zeroed and are held with `Release` as deleter. If filling one of them
  // throws, the arrays made so far are freed, the records not yet reached hold null pointers, and
  // the caller's `out` and `count` have not been written.
  std::unique_ptr<Record[], decltype(release)> records(number ? new Record[number]() : nullptr, release);
  for (int i = 0; i < number; ++i) Fill(targets[i], records[i]);
  *out = records.release();
  *count = number;
  // An error here does not take the faces back: `out` and `count` are set and the array still has
  // to be released.
  return tracker->GetError();
}

template <class R>
int TrackerOperations<R>::TrackWithTargets(Tracker* tracker, const cv_image_t* image, int quarter_turns,
                                           const cv_rect_t* region, const Record* const* given, Record** out,
                                           int* count) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  if (!image || !out || !count) return CV_E_INVALID_ARGUMENT;
  // Trackers that go by looks replace a search on its way, which knows other faces.
  const bool search = kHasState<R> && tracker->GetThreadSettings().strategy;
  // `count` goes in as the number of given faces and comes out as the number followed. A null
  // `given` keeps the tracker's own faces, whereas a null `*given` empties the list.
  if (given)
    if (const int code = SetTargets(tracker, search, *given, *count)) return code;
  return Track(tracker, image, quarter_turns, region, out, count);
}

// `count` must be the number that came with the array: a smaller one leaks the arrays inside the
// remaining records, a larger one reads past the end. Null records are ignored.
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
  // Null records mean an empty list, whatever the count says, even a negative one.
  if (!records) count = 0;
  // Every record is tested before the first is converted, so one bad record leaves the tracker as
  // it was.
  if (count < 0 || !std::all_of(records, records + count, IsComplete<R, Record>)) return CV_E_INVALID_ARGUMENT;
  typename Tracker::Targets targets;
  for (int i = 0; i < count; ++i) targets.push_back(ToTarget<R>(records[i]));
  // The lists are exchanged: `targets` now holds the former faces, which go away on return.
  tracker->SetTargets(targets);
  if (detect_next) tracker->RequestDetect();
  return CV_OK;
}

template <class R>
int TrackerOperations<R>::RemoveTargets(Tracker* tracker, int detect_next, const int* ids, int count) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  if (count < 0 || (count > 0 && !ids)) return CV_E_INVALID_ARGUMENT;
  // Negative ids are widened to 64 bits as in `ToTarget`, so -1 matches a face that was set with
  // -1. Repeated ids count once.
  tracker->RemoveTargets(std::set<uint64_t>(ids, ids + count));
  if (detect_next) tracker->RequestDetect();
  return CV_OK;
}

template <class R>
int TrackerOperations<R>::SetSelector(Tracker* tracker, Selector selector) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  // A null function pointer makes an empty callback, which is how a selector is taken away.
  tracker->SetDetectCallback(selector);
  return CV_OK;
}

// The checks run from key to thread to range, so a thread setting on a tracker without one gives
// CV_E_INVALID_HANDLE even if its value is out of range too. Setters write to the local `value`:
// with a limit of 3, setting `kFaceLimit` to 0 succeeds and stores 3 in `in_force`.
template <class R>
int TrackerOperations<R>::Config(Tracker* tracker, int key, int value, int* in_force) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  const Rule* common = FindRule(kCommonRules, key);
  const Rule* rule = common ? common : FindRule(OwnRules(*tracker), key);
  if (!rule) return CV_E_INVALID_ARGUMENT;
  if (rule->needs_thread && !tracker->GetThreadSettings().strategy) return CV_E_INVALID_HANDLE;
  if (value < rule->least || value > rule->most) return CV_E_INVALID_ARGUMENT;
  const int code = common ? SetCommon(*tracker, key, value) : SetOwn(*tracker, key, value);
  if (!code && in_force) *in_force = value;
  return code;
}

template <class R>
int TrackerOperations<R>::GetConfig(Tracker* tracker, int key, int* value) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  if (!value) return CV_E_INVALID_ARGUMENT;
  // Needs no thread test of its own, since `GetCommon` finds the settings missing and returns the
  // code.
  if (FindRule(kCommonRules, key)) return GetCommon(*tracker, key, *value);
  return FindRule(OwnRules(*tracker), key) ? GetOwn(*tracker, key, *value) : CV_E_INVALID_ARGUMENT;
}

// The templates are defined only here, so the function constants in the header link against these
// three instances.
template struct TrackerOperations<template_facial_result>;
template struct TrackerOperations<track_state>;
template struct TrackerOperations<landmarks_result>;

}  // namespace kvsdk

namespace {

// On success the caller owns the tracker and ends it with `cv_common_tracking_compact_destroy`.
// `*out` is not written when creation throws.
template <class R>
int Create(kvsdk::TrackerBaseFactory<R>&& factory, FaceDetector* detector, FaceDetector* second_detector,
           uint32_t flags, kvsdk::TrackerAbstract<R>** out) {
  try {
    *out = kvsdk::CreateTracker(factory, detector, second_detector, flags).release();
    return CV_OK;
  } catch (const kvsdk::core::CV_Common_Exception&) {
    // Only the library's own exception becomes a code; others pass on to the caller.
    return kvsdk::core::ResultOfException(CV_E_OPERATION_FAILED);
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
  // The second detector is required here. `CreateTracker` would take a null one and build a
  // tracker that searches with the first alone.
  if (!aligner_model || !template_model || !detector || !second_detector || !out) return CV_E_INVALID_ARGUMENT;
  return Create(kvsdk::TrackerTemplateFacialFactory(aligner_model, template_model, 0), detector, second_detector, flags,
                out);
}

int cv_common_tracking_template_facial_create_from_path(const char* aligner_path, const char* template_path,
                                                        FaceDetector* detector, uint32_t flags, FacialTracker** out) {
  // Both packages stay open until the tracker is built. A path that fails is reported before a
  // missing detector, which is tested only in the call at the end.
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
  // Opened in the order pose, refine, template; the first failure gives the code and the rest are
  // not tried.
  Package pose, refine, matching;
  if (const int code = pose.Open(pose_path)) return code;
  if (const int code = refine.Open(refine_path)) return code;
  if (const int code = matching.Open(template_path)) return code;
  return cv_common_tracking_template_universal_create(pose.get(), refine.get(), matching.get(), detector, flags, out);
}

// Works for each kind through the virtual destructor, and null is harmless. The detectors were
// borrowed and stay with the caller.
void cv_common_tracking_compact_destroy(kvsdk::FrameTracker* tracker) { delete tracker; }

// Forgetting the faces does not by itself bring the next search forward: `TrackerSimple` keeps its
// frame counter through `Reset`. With `detect_next` the counter goes to 0 and the next frame is
// searched.
void cv_common_tracking_compact_reset(kvsdk::FrameTracker* tracker, int detect_next) {
  if (!tracker) return;
  tracker->Reset();
  if (detect_next) tracker->RequestDetect();
}

int cv_common_tracking_compact_set_callback(kvsdk::FrameTracker* tracker, void (*release)(cv_image_t* frame)) {
  // The pointer is null without a detection thread, and this is tested before `release`. As a null
  // `release` is refused, this function cannot bring the copying of frames back.
  if (!tracker || !tracker->GetThreadSettings().frame_releaser) return CV_E_INVALID_HANDLE;
  if (!release) return CV_E_INVALID_ARGUMENT;
  *tracker->GetThreadSettings().frame_releaser = release;
  return CV_OK;
}
