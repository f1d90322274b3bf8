// The frame-level trackers as flat functions over C records: one set for the three kinds of results, with the names of
// each kind below. A missing handle gives CV_E_INVALID_HANDLE, any other missing argument CV_E_INVALID_ARGUMENT. What a
// network or an image gets wrong while running is thrown.
#pragma once

#include "face/track/frame_tracker.h"
#include "sdk_model/model_loader.h"

// A face followed by its looks.
struct cv_tracking_template_state_t {
  cv_detection_result_t detection;
  int32_t id;
  cv_rect_t box;  // where the matching sees the face; its sides are turned by `state_value` degrees
  float score;
  float state_value;
  int32_t value_count;
  float* values;  // always null
};

// By its looks and its landmarks.
struct cv_tracking_template_target_t {
  cv_detection_result_t detection;
  int32_t id;
  cv_rect_t box;
  float score;
  float state_value;
  int32_t value_count;
  float* values;  // the face as the matching knows it
  cv_face_landmarks_t landmarks;
};

// By its landmarks.
struct cv_compact_target_t {
  cv_detection_result_t detection;
  cv_face_landmarks_t landmarks;
  uint32_t identity;
};

namespace kvsdk {

inline cv_tracking_template_target_t RecordOf(const template_facial_result&);
inline cv_tracking_template_state_t RecordOf(const track_state&);
inline cv_compact_target_t RecordOf(const landmarks_result&);

enum TrackerKey {
  // Every kind of tracker.
  kFaceLimit = 1,
  kDetectInterval = 2,  // frames from one search to the next
  // With a detection thread.
  kSampleRate = 3,        // of the fixed strategy
  kSlotMilliseconds = 4,  // of the deadline strategy
  kSlotPercentage = 5,    // of its time that is planned
  kQueueCapacity = 6,     // frames that may wait
  // For faces followed by their looks and their landmarks.
  kCropThreshold = 8,    // how far a crop may move, in thousandths
  kTopLayer = 9,         // 1: the landmark network stops at its top layer
  kDetectorPreset = 15,  // only with a detection thread; reading it tells what kRollAsItIs means
  kStagedRun = 16,       // 1: the landmark network runs in stages
  // By their looks alone.
  kRollAsItIs = 15,  // 1: the roll of new faces is not estimated
  // By their landmarks alone.
  kLowestScore = 7,        // in thousandths
  kPeriod = 11,            // each face is fitted once in so many frames; 0 changes nothing
  kFitOnly = 12,           // an id: in the next frame only such faces are fitted
  kFitExcept = 13,         // an id: in the next frame this face is not fitted
  kDuplicateRemoval = 14,  // how duplicates are told, 0 or 1
};

template <class R>
struct TrackerOperations {
  using Tracker = TrackerAbstract<R>;
  using Record = decltype(RecordOf(R()));
  using Selector = void (*)(cv_detection_result_t* detections, int* count, int width, int height);

  // Moves the faces to this frame, and looks for new ones in `region` (null: everywhere) when they are due. Writes a
  // new array, null without faces. Returns what ended the search for faces for ever, else 0.
  static int Track(Tracker* tracker, const cv_image_t* image, int quarter_turns, const cv_rect_t* region, Record** out,
                   int* count);
  // The same from given faces, as many as *count says, or none when *given is null. Without `given`: from the
  // tracker's own.
  static int TrackWithTargets(Tracker* tracker, const cv_image_t* image, int quarter_turns, const cv_rect_t* region,
                              const Record* const* given, Record** out, int* count);
  static void Release(Record* records, int count);

  // Replaces the faces. CV_E_INVALID_ARGUMENT for a record that does not hold what it says; nothing has changed then.
  static int SetTargets(Tracker* tracker, int detect_next, const Record* records, int count);
  static int RemoveTargets(Tracker* tracker, int detect_next, const int* ids, int count);
  // Null: all detections count.
  static int SetSelector(Tracker* tracker, Selector selector);

  // Settings by TrackerKey; `in_force` may be null. CV_E_INVALID_ARGUMENT for another key or value, CV_E_INVALID_HANDLE
  // when the tracker has no such thing.
  static int Config(Tracker* tracker, int key, int value, int* in_force);
  static int GetConfig(Tracker* tracker, int key, int* value);
};

}  // namespace kvsdk

using FacialTracker = kvsdk::TrackerAbstract<kvsdk::template_facial_result>;
using UniversalTracker = kvsdk::TrackerAbstract<kvsdk::track_state>;

// From opened packages, which are not needed afterwards, and a detector, which is. `flags` are those of
// cv_face_create_tracker. The boxes of a second detector judge the faces of the first.
int cv_common_tracking_template_facial_create(protector::ModelLoader* aligner_model,
                                              protector::ModelLoader* template_model, FaceDetector* detector,
                                              uint32_t flags, FacialTracker** out);
int cv_common_tracking_template_liveness_facial_create(protector::ModelLoader* aligner_model,
                                                       protector::ModelLoader* template_model, FaceDetector* detector,
                                                       FaceDetector* second_detector, uint32_t flags,
                                                       FacialTracker** out);
int cv_common_tracking_template_facial_create_from_path(const char* aligner_path, const char* template_path,
                                                        FaceDetector* detector, uint32_t flags, FacialTracker** out);
int cv_common_tracking_template_universal_create(protector::ModelLoader* pose_model,
                                                 protector::ModelLoader* refine_model,
                                                 protector::ModelLoader* template_model, FaceDetector* detector,
                                                 uint32_t flags, UniversalTracker** out);
int cv_common_tracking_template_universal_create_from_path(const char* pose_path, const char* refine_path,
                                                           const char* template_path, FaceDetector* detector,
                                                           uint32_t flags, UniversalTracker** out);

// Of any kind.
void cv_common_tracking_compact_destroy(kvsdk::FrameTracker* tracker);
void cv_common_tracking_compact_reset(kvsdk::FrameTracker* tracker, int detect_next);  // forgets the faces
// Frames are then no longer copied for the detection thread; each is handed to `release` when it is done with.
// CV_E_INVALID_HANDLE for a tracker without such a thread.
int cv_common_tracking_compact_set_callback(kvsdk::FrameTracker* tracker, void (*release)(cv_image_t* frame));

using FacialOperations = kvsdk::TrackerOperations<kvsdk::template_facial_result>;
inline constexpr auto cv_common_tracking_template_track = FacialOperations::Track;
inline constexpr auto cv_common_tracking_template_track_with_targets = FacialOperations::TrackWithTargets;
inline constexpr auto cv_common_tracking_template_release_result = FacialOperations::Release;
inline constexpr auto cv_common_tracking_template_remove_targets = FacialOperations::RemoveTargets;
inline constexpr auto cv_common_tracking_template_set_select_callback = FacialOperations::SetSelector;
inline constexpr auto cv_common_tracking_template_facial_config = FacialOperations::Config;
inline constexpr auto cv_common_tracking_template_facial_get_config = FacialOperations::GetConfig;

using UniversalOperations = kvsdk::TrackerOperations<kvsdk::track_state>;
inline constexpr auto cv_common_tracking_template_universal_track = UniversalOperations::Track;
inline constexpr auto cv_common_tracking_template_universal_release_result = UniversalOperations::Release;
inline constexpr auto cv_common_tracking_template_universal_config = UniversalOperations::Config;
inline constexpr auto cv_common_tracking_template_universal_get_config = UniversalOperations::GetConfig;

using CompactOperations = kvsdk::TrackerOperations<kvsdk::landmarks_result>;
inline constexpr auto cv_common_tracking_compact_track = CompactOperations::Track;
inline constexpr auto cv_common_tracking_compact_track_with_targets = CompactOperations::TrackWithTargets;
inline constexpr auto cv_common_tracking_compact_release_result = CompactOperations::Release;
inline constexpr auto cv_common_tracking_compact_set_targets = CompactOperations::SetTargets;
inline constexpr auto cv_common_tracking_compact_remove_targets = CompactOperations::RemoveTargets;
inline constexpr auto cv_common_tracking_compact_set_selector = CompactOperations::SetSelector;
inline constexpr auto cv_common_tracking_compact_config = CompactOperations::Config;
inline constexpr auto cv_common_tracking_compact_get_config = CompactOperations::GetConfig;
