// An aligner whose network tells landmarks and, with a second output, a score per face.
#pragma once

#include "face/align/network_aligner.h"

namespace kvsdk {

class AlignerDeep final : public NetworkAligner {
 public:
  // Throws CV_Common_Exception with code CV_E_MODEL_FAILED when the package does not serve.
  explicit AlignerDeep(protector::ModelLoader& loader);

  float GetAlignThreshold() override { return align_threshold; }
  float GetQualityThreshold() override { return quality_threshold; }

 private:
  void Decode(float* input, int count, landmarks_result** faces) override;
  void MapResultsToImage(const Transforms& transforms, landmarks_result** faces) override;

  float align_threshold = 0.01f, quality_threshold = 9.5f;
};

}  // namespace kvsdk
