#include "face/common/outputs.h"

#include <algorithm>
#include <cmath>

#include "base/errors.h"

namespace kvsdk {

float* Floats(const protector::ShadowBlob& blob, size_t count) {
  if (!blob.data || blob.element_type != sdk_cv::ELEMENT_TYPE_FLOAT || blob.count < count)
    throw core::CV_Common_Exception("network output \"" + blob.name + "\" is missing or too small", -4);
  return reinterpret_cast<float*>(blob.data.get());
}

ClassProbability BestClass(std::span<const float> scores) {
  if (scores.empty()) return {0, 0};
  const auto best = std::max_element(scores.begin(), scores.end());
  float sum = 0;
  for (float score : scores) sum += std::exp(score - *best);
  return {static_cast<int>(best - scores.begin()), 1 / sum};
}

}  // namespace kvsdk
