// Reading what a network answered.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "sdk_model/shadow_blob.h"

namespace kvsdk {

// What a network run has answered. None is a failed run, which ends the call: CV_Common_Exception with code
// CV_E_OPERATION_FAILED.
std::vector<protector::ShadowBlob> RequireOutputs(std::vector<protector::ShadowBlob> outputs);

// The values of a blob that must hold at least `count` floats. Ask for all that will be read. A shorter one is an error
// of the package: CV_Common_Exception with code CV_E_OPERATION_FAILED.
float* Floats(const protector::ShadowBlob& blob, size_t count);

// The answers for a batch: each face has its equal share of the values, at least `needed`.
class FaceOutput {
 public:
  FaceOutput(const protector::ShadowBlob& blob, int faces, size_t needed)
      : values_(Floats(blob, needed * faces)), size_(blob.count / faces) {}

  std::span<const float> operator[](int face) const { return {values_ + face * size_, size_}; }

 private:
  const float* values_;
  size_t size_;
};

struct ClassProbability {
  int index;  // the first of the largest scores; 0 without scores
  float probability;
};

// The likeliest class by scores as they come out of the last layer.
ClassProbability BestClass(std::span<const float> scores);

// Adds the angle that the likeliest class stands for when it is likelier than the threshold. The classes divide the
// full circle from -180 degrees on.
void CorrectRoll(std::span<const float> scores, float threshold, float* degrees);

// A score, bent so that the threshold of its model becomes 0.8, whichever model it is.
float RemapScoreAtThreshold(float score, float threshold);

}  // namespace kvsdk
