// What every face detector offers, and the records that it answers with.
#pragma once

#include <cstdint>
#include <vector>

#include "cv_face.h"

namespace protector {
class ModelLoader;
}

struct cv_detection_result_t {
  cv_rect_t rect;
  float score;
  int32_t label;
  int32_t orientation;  // class of the model; -1 when it has none
  float aux_value;      // best score of a second classification and its class; -1 without one
  int32_t aux_index;
  int32_t unused;
  int32_t just_fitted;  // from a TrackerBasedAligner: 1 when the landmarks were fitted in its last call
};
static_assert(sizeof(cv_detection_result_t) == 44);

namespace kvsdk {

struct DetectionResult {
  cv_rect_t rect;
  float score;
  int32_t label;
  float aux_value;
  int32_t aux_index;
  int32_t orientation;
  int32_t unused[3];
  std::vector<cv_point3_t> points;  // keypoints; z is -1
  int32_t point_count;
};

// Used by one thread at a time.
template <class T>
class DetectorBase {
 public:
  virtual ~DetectorBase() = default;

  // Reads the package, which is not needed afterwards. False when it does not serve this detector.
  virtual bool Init(protector::ModelLoader& loader) = 0;
  // Another name of Init. A detector that does not have it only answers true.
  virtual bool Load(protector::ModelLoader& loader) = 0;

  // Writes an array of records, which the caller frees with delete[], and their number; null and 0 without a face.
  // Throws when the image cannot be prepared or a network fails, and writes neither.
  virtual void Detect(const cv_image_t* image, T** results, int* count) = 0;

  virtual float GetThreshold() { return threshold; }
  virtual void SetThreshold(float value) { threshold = value; }
  virtual void SelectThresholdPreset(int) {}

 protected:
  float threshold = 0;
};

}  // namespace kvsdk
