#include "face/common/outputs.h"

#include <algorithm>
#include <cmath>

#include "base/errors.h"
#include "cv_face.h"

namespace kvsdk {

std::vector<protector::ShadowBlob> RequireOutputs(std::vector<protector::ShadowBlob> outputs) {
  if (outputs.empty()) throw core::CV_Common_Exception(CV_E_OPERATION_FAILED);  // the network has logged it
  return outputs;
}

float* Floats(const protector::ShadowBlob& blob, size_t count) {
  if (!blob.data || blob.element_type != sdk_cv::ELEMENT_TYPE_FLOAT || blob.count < count)
    throw core::CV_Common_Exception("network output \"" + blob.name + "\" is missing or too small",
                                    CV_E_OPERATION_FAILED);
  return reinterpret_cast<float*>(blob.data.get());
}

ClassProbability BestClass(std::span<const float> scores) {
  if (scores.empty()) return {0, 0};
  const auto best = std::max_element(scores.begin(), scores.end());
  float sum = 0;
  for (float score : scores) sum += std::exp(score - *best);
  return {static_cast<int>(best - scores.begin()), 1 / sum};
}

void CorrectRoll(std::span<const float> scores, float threshold, float* degrees) {
  const auto [index, probability] = BestClass(scores);
  if (!(probability > threshold)) return;
  *degrees += static_cast<float>(index) * 360 / static_cast<float>(scores.size()) - 180;
  if (*degrees > 360) *degrees -= 360;
}

float RemapScoreAtThreshold(float score, float threshold) {
  constexpr float kTarget = 0.8f;
  if (threshold == kTarget) return score;
  if (score < threshold) return kTarget * score / threshold;
  return kTarget + (1 - kTarget) * (score - threshold) / (1 - threshold);
}

}  // namespace kvsdk
