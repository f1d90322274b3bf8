#include "face/track/operations.h"

#include <climits>
#include <memory>

#include "base/errors.h"
#include "face/align/aligner_occlusion.h"
#include "face/align/operations.h"
#include "face/track/sampling.h"
#include "face/track/tracker_facial.h"

using kvsdk::FrameTracker;

namespace {

template <class Make>
int Create(Make make) {
  try {
    make();
    return CV_OK;
  } catch (const kvsdk::core::CV_Common_Exception& error) {
    return error.code;
  }
}

// ---- Records ----

void Release(cv_tracking_template_target_t& record) {
  ReleaseLandmarks(record.landmarks);
  delete[] record.values;
}

void Fill(const kvsdk::TrackTarget<kvsdk::template_facial_result>& target, cv_tracking_template_target_t& record) {
  const kvsdk::track_state& state = target.result.state;
  record.box = state.rect;
  record.score = state.score;
  record.angle = state.angle;
  record.values = new float[state.feature.size()];
  record.value_count = static_cast<int32_t>(state.feature.size());
  std::copy(state.feature.begin(), state.feature.end(), record.values);
  ToRecord(target.result, kZeroMatrix, record.landmarks);
}

template <class Record>
void ReleaseRecords(Record* records, int count) {
  for (int i = 0; records && i < count; ++i) Release(records[i]);
  delete[] records;
}

template <class Record, class R>
Record* ToRecords(const std::vector<kvsdk::TrackTarget<R>>& targets) {
  if (targets.empty()) return nullptr;
  const auto release = [count = static_cast<int>(targets.size())](Record* records) { ReleaseRecords(records, count); };
  std::unique_ptr<Record[], decltype(release)> records(new Record[targets.size()](), release);
  for (size_t i = 0; i < targets.size(); ++i) {
    records[i].detection = targets[i].detection;
    records[i].id = static_cast<int32_t>(targets[i].id);
    Fill(targets[i], records[i]);
  }
  return records.release();
}

// ---- Settings ----

// Functions return a code; `value` becomes the one in force.
template <class Tracker>
struct Setting {
  int key, least, most;
  bool needs_thread;
  int (*set)(Tracker& tracker, int& value);
};

template <class Strategy, class Change>
int ChangeStrategy(FrameTracker& tracker, Change change) {
  auto* strategy = dynamic_cast<Strategy*>(tracker.GetThreadSettings().strategy);
  if (!strategy) return CV_E_INVALID_HANDLE;
  change(*strategy);
  return CV_OK;
}

constexpr Setting<FrameTracker> kCommonSettings[] = {
    {1, 0, INT_MAX, false, [](FrameTracker& tracker, int& value) { return value = tracker.SetFaceLimit(value), 0; }},
    {2, 0, INT_MAX, false,
     [](FrameTracker& tracker, int& value) { return tracker.SetDetectInterval(value) ? 0 : CV_E_INVALID_ARGUMENT; }},
    {3, 1, INT_MAX, true,
     [](FrameTracker& tracker, int& value) {
       return ChangeStrategy<kvsdk::FixedSampleRateStrategy>(tracker, [&](auto& fixed) { fixed.rate = value; });
     }},
    {4, 1, INT_MAX, true,
     [](FrameTracker& tracker, int& value) {
       return ChangeStrategy<kvsdk::DetectionSlotDeadlineStrategy>(
           tracker, [&](auto& deadline) { deadline.slot_length = int64_t{value} * 1000; });
     }},
    {5, 1, 100, true,
     [](FrameTracker& tracker, int& value) {
       return ChangeStrategy<kvsdk::DetectionSlotDeadlineStrategy>(
           tracker, [&](auto& deadline) { deadline.redundancy = value / 100.0; });
     }},
    {6, 1, INT_MAX, true,
     [](FrameTracker& tracker, int& value) { return *tracker.GetThreadSettings().queue_capacity = value, 0; }},
};

template <int kAlignerKey>
int SetAligner(FacialTracker& tracker, int& value) {
  if (!dynamic_cast<kvsdk::AlignerOcclusion*>(tracker.GetTracker().GetAligner())) return CV_E_INVALID_HANDLE;
  tracker.ChangeTrackers(
      [value](auto& one) { cv_common_alignment_set_config(one.GetAligner(), kAlignerKey, value, nullptr); });
  return CV_OK;
}

constexpr Setting<FacialTracker> kFacialSettings[] = {
    {8, 1, 999, false, SetAligner<2>},
    {9, INT_MIN, INT_MAX, false,
     [](FacialTracker& tracker, int& value) { return value = value == 1, SetAligner<1>(tracker, value); }},
    {15, INT_MIN, INT_MAX, true,
     [](FacialTracker& tracker, int& value) { return tracker.SelectDetectorPreset(value), 0; }},
    {16, 0, 1, false, SetAligner<16>},
};

// False when the table does not hold the key.
template <class Tracker, size_t kCount>
bool Set(const Setting<Tracker> (&settings)[kCount], Tracker& tracker, int key, int* value, int* code) {
  for (const Setting<Tracker>& setting : settings) {
    if (setting.key != key) continue;
    if (setting.needs_thread && !tracker.GetThreadSettings().strategy)
      *code = CV_E_INVALID_HANDLE;
    else if (*value < setting.least || *value > setting.most)
      *code = CV_E_INVALID_ARGUMENT;
    else
      *code = setting.set(tracker, *value);
    return true;
  }
  return false;
}

}  // namespace

int cv_common_tracking_template_facial_create(protector::ModelLoader* aligner_model,
                                              protector::ModelLoader* template_model, FaceDetector* detector,
                                              uint32_t flags, FacialTracker** out) {
  if (!aligner_model || !template_model || !detector || !out) return CV_E_INVALID_ARGUMENT;
  return Create([&] {
    kvsdk::TrackerTemplateFacialFactory factory(aligner_model, template_model, 0);
    *out = kvsdk::CreateTracker(factory, detector, nullptr, flags).release();
  });
}

void cv_common_tracking_template_destroy(FrameTracker* tracker) { delete tracker; }

int cv_common_tracking_template_track(FacialTracker* tracker, const cv_image_t* image, int quarter_turns,
                                      const cv_rect_t* region, cv_tracking_template_target_t** out, int* count) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  if (!image || !out || !count) return CV_E_INVALID_ARGUMENT;
  const auto& targets = tracker->Track(*image, {quarter_turns, 0, region ? *region : cv_rect_t{}});
  *out = ToRecords<cv_tracking_template_target_t>(targets);
  *count = static_cast<int>(targets.size());
  return tracker->GetError();
}

void cv_common_tracking_template_release_result(cv_tracking_template_target_t* targets, int count) {
  ReleaseRecords(targets, count);
}

void cv_common_tracking_compact_reset(FrameTracker* tracker, int detect_next) {
  if (!tracker) return;
  tracker->Reset();
  if (detect_next) tracker->RequestDetect();
}

int cv_common_tracking_template_facial_config(FacialTracker* tracker, int key, int value, int* in_force) {
  if (!tracker) return CV_E_INVALID_HANDLE;
  int code = CV_E_INVALID_ARGUMENT;
  if (!Set<FrameTracker>(kCommonSettings, *tracker, key, &value, &code))
    Set(kFacialSettings, *tracker, key, &value, &code);
  if (!code && in_force) *in_force = value;
  return code;
}
