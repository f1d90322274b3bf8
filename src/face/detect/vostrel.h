// The face detector: a proposal network over the whole picture, then the optional stages that its package has.
#pragma once

#include <memory>
#include <vector>

#include "face/detect/boxes.h"
#include "face/detect/config.h"
#include "face/detect/detector.h"
#include "face/detect/input.h"
#include "sdk_model/model_loader.h"

namespace kvsdk::detection {

// Settings and networks that every detector of this family has.
struct VostrelModel {
  // False when something is missing.
  bool LoadNetworks(protector::ModelLoader& loader);
  // Gives the working memory of the networks back until the next image.
  void ReleaseNetworks();

  bool initialized = false;
  int image_width = 0, image_height = 0;  // of the current image
  VostrelParameters params;
  std::unique_ptr<protector::CaffeModel> rpn_net;
  std::unique_ptr<protector::CaffeModel> det_net;     // null with `rpn_only`
  std::unique_ptr<protector::CaffeModel> filter_net;  // null without "filter"
};

// Everything that does not depend on the form of the results.
struct VostrelCore : VostrelModel {
  // False, with nothing kept, when the package does not serve, or when one was opened before. *threshold becomes the
  // score that the last stage asks of a face in the darkest images.
  bool Open(protector::ModelLoader& loader, float* threshold);

  // Never writes into the image.
  std::vector<DetectionRecord> FindFaces(const cv_image_t& image);

  std::unique_ptr<VostrelStage2Parameters> stage2;  // null without its network

  // The stages behind the proposals. `factor` is the number of network pixels per image pixel.
  std::vector<DetectionRecord> RefineProposals(std::vector<DetectionRecord> proposals, float factor);
  std::vector<DetectionRecord> RunSecondStage(std::vector<DetectionRecord>& proposals, float factor);  // rewrites them
  std::vector<DetectionRecord> RcnnDetect(const std::vector<DetectionRecord>& proposals, const cv_image_t& image);
  std::vector<DetectionRecord> Filter(const std::vector<DetectionRecord>& records, const cv_image_t& image);

  // Spreads the gray levels of a dark image and notes how dark it was.
  void EqualizeIfDark(cv_image_t* image);

  // The current image: 0 bright, 1 dark, 2 darker than `equalize_threshold2`.
  uint32_t equalize_mode = 0;
  // The threshold that serves it.
  float Choose(float bright, float low, float low2) const {
    if (equalize_mode == 0) return bright;
    return equalize_mode == 1 ? low : low2;
  }

 private:
  bool LoadLaterStages(protector::ModelLoader& loader);
  float LastThreshold() const;
  std::vector<DetectionRecord> RunStages(const cv_image_t& working, const cv_image_t& picture, const ResizePlan& plan);
};

void ToResult(const DetectionRecord& record, cv_detection_result_t* result);
void ToResult(const DetectionRecord& record, DetectionResult* result);

// The records as an array for the receiver to free; null without one.
template <class T>
void HandOut(const std::vector<DetectionRecord>& records, T** results, int* count) {
  std::unique_ptr<T[]> array(records.empty() ? nullptr : new T[records.size()]());
  for (size_t i = 0; i < records.size(); ++i) ToResult(records[i], &array[i]);
  *results = array.release();
  *count = static_cast<int>(records.size());
}

template <class T>
class DetectorVostrel : public DetectorBase<T>, public VostrelCore {
 public:
  bool Init(protector::ModelLoader& loader) override { return Open(loader, &this->threshold); }
  bool Load(protector::ModelLoader& loader) override { return Init(loader); }

  void Detect(const cv_image_t* image, T** results, int* count) override { HandOut(FindFaces(*image), results, count); }

  // Sets the threshold of proposals in bright images. GetThreshold goes on to report the value of the package.
  void SetThreshold(float value) override { params.rpn_thres = value; }
  void SelectThresholdPreset(int index) override {
    if (index >= 0 && index < static_cast<int>(params.thresh_presets.size()))
      SetThreshold(params.thresh_presets[index]);
  }
};

}  // namespace kvsdk::detection
