// Follows faces by their landmarks alone: each frame starts from the landmarks of the one before.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <vector>

#include "face/align/aligner.h"
#include "face/track/tracker_base.h"

namespace kvsdk {

// In the detection of a target, `orientation` tells the quarter turns of the face.
class TrackerBasedAligner final : public TrackerBase<landmarks_result> {
 public:
  explicit TrackerBasedAligner(std::shared_ptr<AlignerBase> aligner);

  int AddTargets(const cv_image_t* image, cv_detection_result_t* detections, int count, int limit,
                 const cv_image_t* frame, int quarter_turns, const cv_rect_t* crop) override;
  void Track(const cv_image_t* frame) override;
  int GetPointsCount() override { return aligner_->GetPointsCount(); }

  AlignerBase* GetAligner() override { return aligner_.get(); }
  float GetAlignThreshold() override { return threshold_; }
  void SetAlignThreshold(float score) override { threshold_ = score; }

  int period = 0;              // each face is fitted once in so many frames; 0: in every one
  std::set<int> only, except;  // ids whose landmarks may or may not be fitted in the next frame

 protected:
  bool IsSameFace(const cv_rect_t& a, const cv_rect_t& b) const override;

 private:
  std::vector<landmarks_result*> ChooseFaces();
  cv_rect_t BoxOf(const Target& target, const cv_image_t& image) const;

  const std::shared_ptr<AlignerBase> aligner_;
  float threshold_;
  std::map<uint64_t, int> counters_;  // frames since a face was fitted
};

}  // namespace kvsdk
