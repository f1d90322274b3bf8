// Reading what a network answered.
#pragma once

#include <cstddef>
#include <span>

#include "sdk_model/shadow_blob.h"

namespace kvsdk {

// The values of a blob that must hold at least `count` floats. Ask for all that will be read. A shorter one is an error
// of the package: CV_Common_Exception with code -4.
float* Floats(const protector::ShadowBlob& blob, size_t count);

struct ClassProbability {
  int index;  // the first of the largest scores; 0 without scores
  float probability;
};

// The likeliest class by scores as they come out of the last layer.
ClassProbability BestClass(std::span<const float> scores);

}  // namespace kvsdk
