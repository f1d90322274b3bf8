// The aligner of the detector and the tracker. Beside landmarks its network can tell a face score, which points are
// visible, how open eyes and mouth are, and up to three regions of refined points.
#pragma once

#include <string>
#include <vector>

#include "face/align/network_aligner.h"

namespace kvsdk {

class AlignerOcclusion final : public NetworkAligner {
 public:
  // Throws CV_Common_Exception with code CV_E_MODEL_FAILED when the package does not serve.
  AlignerOcclusion(protector::ModelLoader& loader, int top_layer_switch);

  int GetPointsCount() override { return total_count_; }
  float GetAlignThreshold() override { return align_threshold; }
  float GetQualityThreshold() override { return quality_threshold; }
  float GetRollSmoothThreshold() override { return roll_smooth_threshold; }
  std::vector<int> GetSupportedFormats() override;

  void ReleaseNet() { network_->ReleaseNet(); }

  enum Key {
    kTopLayer = 1,       // 1: stop at the top layer
    kCropThreshold = 2,  // how far a crop may move, in thousandths
    kPointCount = 3,
    kStagedRun = 16,
  };
  // Returns CV_E_INVALID_ARGUMENT for another key or value, else CV_OK and the value in force.
  int SetConfig(int key, uint32_t value, uint32_t* effective);
  int GetConfig(Key key) const;  // not the number of points

 private:
  struct Settings;  // reads the JSON entry

  void Decode(float* input, int count, landmarks_result** faces) override;
  void MapResultsToImage(const Transforms& transforms, landmarks_result** faces) override;
  imgbase::CropTransformPair PreviousTransform(const landmarks_result& face) const override;

  std::vector<protector::ShadowBlob> RunNetwork(float* input, int count, bool to_top_layer,
                                                protector::ShadowBlob* first_points);
  // Whether the layers from `align_from` to `align_to` refine the points.
  bool HasSecondStage() const { return !is_int8 && !align_from.empty(); }
  bool StopsAtTopLayer() const { return top_layer_switch_ && !top_layer.empty(); }

  // Which output of the network tells what. The points are output 0; what the package lacks takes no place.
  int ScoreOutput() const { return 1; }
  int OcclusionOutput() const { return ScoreOutput() + has_score; }
  int EyesOutput() const { return OcclusionOutput() + has_occlusion; }
  int MouthOutput() const { return EyesOutput() + has_eye_score; }
  int BoxOutput(int region) const { return MouthOutput() + has_mouth_score + 2 * region; }  // its points come next
  int RegionCount() const { return has_roi ? 3 : 0; }
  int OutputCount() const { return BoxOutput(RegionCount()); }

  // Besides the points sets defaults for what can have an output of its own. `first_points`, of the first stage, may be
  // empty.
  void DecodePoints(const protector::ShadowBlob& output, const protector::ShadowBlob& first_points, size_t size,
                    int count, landmarks_result** faces) const;
  // A region is a part of the crop that the network has looked at closer. Its points lie in a square of roi_scale units
  // that stands for its box; the third region is seen mirrored.
  void DecodeRegions(const std::vector<protector::ShadowBlob>& outputs, int count, landmarks_result** faces) const;

  // Settings of the package, under their names there.
  bool is_int8 = false, is_int16 = false;  // the network takes whole numbers; for those of 16 bits both are set
  int force_point_count = 0;
  bool has_score = false, has_occlusion = false, has_eye_score = false, has_mouth_score = false;
  bool has_roi = false;
  float roi_scale = 48;
  std::string top_layer;
  std::vector<std::string> align_from, align_to;
  float align_threshold = 0.1f, quality_threshold = 9.5f, roll_smooth_threshold = 0.5f;
  float eye_threshold = 0.8f, mouth_threshold = 0.8f;

  int total_count_ = -1;  // with the points of the regions
  uint32_t top_layer_switch_;
  bool staged_run_ = false;
};

}  // namespace kvsdk
