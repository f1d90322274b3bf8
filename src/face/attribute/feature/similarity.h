// How alike two faces are: the dot product of their features. For normalised ones that is the cosine, from -1 to 1.
#pragma once

#include <span>

#include "face/attribute/feature/record.h"

namespace kvsdk {
namespace recognition {

class DistanceBase {
 public:
  virtual ~DistanceBase() = default;
};

}  // namespace recognition

class CosineDistance : public recognition::DistanceBase {
 public:
  static float Compare(std::span<const float> a, std::span<const float> b);  // of equal length
};

}  // namespace kvsdk

// Brings a plain record to the length 1. CV_E_OPERATION_FAILED, and no change, when it has no length that is positive
// and finite.
cv_result_t cv_common_feature_normalize(cv_feature_header_t* record);

// Of two records, plain or permuted, as they are. CV_E_INVALID_ARGUMENT unless they have the same model version and
// size.
cv_result_t cv_common_feature_compare(const cv_feature_header_t* a, const cv_feature_header_t* b, float* score);
