// The record behind a tracker handle.
#pragma once

#include <climits>
#include <map>

#include "api/guard.h"
#include "face/align/aligner.h"
#include "face/pose/pose.h"
#include "face/track/operations.h"

struct TrackerHandle : HandleBase {
  static constexpr HandleKind kKind = HandleKind::kTracker;
  static constexpr char kLogFile[] = "face_track";
  static constexpr int kDefaultInterval = 20;

  explicit TrackerHandle(uint32_t config);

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
  int align_threshold = 10;  // has no effect

  int frame_counter = 0;                // within the interval, for the log alone
  int last_width = 0, last_height = 0;  // 0: no frame yet
  std::map<int, cv_rect_t> last_rects;  // by id
  bool reset_pending = false;           // the first mouth after a reset is taken as it comes
};
