// The frame-level trackers as flat functions over C records: one set for the three kinds of results, each under the
// names of its kind. Result arrays go back through the release function of the same kind. A missing handle gives -2,
// any other missing argument -1. What a network or an image gets wrong while running is thrown.
#pragma once

#include "face/track/frame_tracker.h"
#include "sdk_model/model_loader.h"

using FacialTracker = kvsdk::TrackerAbstract<kvsdk::template_facial_result>;

struct cv_tracking_template_target_t {
  cv_detection_result_t detection;
  int32_t id;
  cv_rect_t box;  // where the template matching sees the face; its sides are turned by `angle` degrees
  float score;
  float angle;
  int32_t value_count;
  float* values;  // the face as the template matching knows it
  cv_face_landmarks_t landmarks;
};

// From two opened packages, which are not needed afterwards, and a detector, which is. `flags` are those of
// cv_face_create_tracker.
int cv_common_tracking_template_facial_create(protector::ModelLoader* aligner_model,
                                              protector::ModelLoader* template_model, FaceDetector* detector,
                                              uint32_t flags, FacialTracker** out);
void cv_common_tracking_template_destroy(kvsdk::FrameTracker* tracker);

// Moves the faces to this frame, and looks for new ones in `region` (null: everywhere) when they are due. Returns what
// ended the search for faces, else 0.
int cv_common_tracking_template_track(FacialTracker* tracker, const cv_image_t* image, int quarter_turns,
                                      const cv_rect_t* region, cv_tracking_template_target_t** out, int* count);
void cv_common_tracking_template_release_result(cv_tracking_template_target_t* targets, int count);

// Forgets the faces of any tracker.
void cv_common_tracking_compact_reset(kvsdk::FrameTracker* tracker, int detect_next);

// Changes a setting. `in_force` may be null. Returns -1 for another key or value, -2 when the tracker has no such
// thing.
//   1 face limit, 2 frames between searches
//   with a detection thread: 3 rate of the fixed strategy; 4 milliseconds and 5 percentage of the deadline strategy;
//   6 frames that may wait; 15 preset of the detector
//   of the aligner: 8 how far a crop may move (thousandths), 9 run to the top layer, 16 run in stages
int cv_common_tracking_template_facial_config(FacialTracker* tracker, int key, int value, int* in_force);
