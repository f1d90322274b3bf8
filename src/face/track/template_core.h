// Finds known faces again: a network compares how a face looked (the exemplar) with the surroundings of its last place
// (the instance) and answers with a map of scores.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "cv_face.h"
#include "face/common/turned_box.h"
#include "face/track/track_state.h"
#include "sdk_model/model.h"
#include "sdk_model/model_loader.h"

namespace kvsdk {

// Used by one thread at a time. An image that cannot be read and a network that does not fit or fails throw
// CV_Common_Exception; states and angles stay as they were.
class TemplateCore {
 public:
  // Throws CV_Common_Exception with code CV_E_MODEL_FAILED when the package does not serve.
  explicit TemplateCore(protector::ModelLoader& package);

  // Takes the look of each box, turned by its angle in degrees. States that are there already keep what does not come
  // from the box; new ones are added, surplus ones go.
  void Init(const cv_image_t* image, const std::vector<cv_rect_t>& boxes, const std::vector<float>& angles,
            std::vector<track_state>& states);

  // Moves every state to where its face is now. None is dropped, whatever its score.
  void Track(const cv_image_t* image, std::vector<track_state>& states);

  // Corrects the angles where the network is sure of another one.
  void EstimateRoll(const cv_image_t* image, const std::vector<cv_rect_t>& boxes, std::vector<float>& angles);

  // Squares of an image, turned by `angle` degrees, as gray planes of 0 to 255. Outside of the image lies mid-gray.
  struct Region {
    float x, y;
    int side;
    float angle;
  };
  void GetSubWindow(const cv_image_t* image, const std::vector<Region>& regions, int out_size, float* out) const;

  // The best place in the network's answer for one face. `scale` pixels of the search region are one of the image.
  struct Match {
    cv_rect_t rect;  // before the region is turned back
    float score;
  };
  Match DecodeScoreMap(const float* scores, const float* deltas, const CentredBox& face, float scale) const;

  size_t AnchorCount() const { return anchor_sizes_.size() * score_size * score_size; }

  // Settings of the package, under their names there.
  float iou_smooth_threshold = 0;
  bool use_bilateral_smooth = false;

 private:
  struct Settings;  // reads the JSON entry
  struct Size {
    float width, height;
  };
  using Names = std::vector<std::string>;
  enum Input { kExemplar, kInstance };

  void MakeAnchors();
  Region ExemplarRegion(const cv_rect_t& box, float angle) const;

  void Move(track_state& state, const Match& match) const;

  template <class Before, class After>
  void Run(const cv_image_t* image, const std::vector<Region>& regions, Input input, const Names& from, const Names& to,
           Before before, After after);

  bool has_rotate = true;
  float rotate_cls_threshold = 0;
  int total_stride = 0;
  float context_amount = 0;
  std::vector<float> ratios;
  int score_size = 0;
  float penalty_k = 0, window_influence = 0, lr = 0;
  int interpolate = 0;
  Names roll_from, roll_to, init_from, init_to, track_from, track_to;
  std::string shared_tensor;
  bool batch_mode = false;

  std::unique_ptr<protector::CaffeModel> track_net_;
  int sizes_[2];                                  // sides of the two inputs
  protector::CaffeModel::shape_t feature_shape_;  // of one face
  std::vector<Size> anchor_sizes_;                // by ratio
  std::vector<float> window_;                     // favours the middle of a row or column
};

}  // namespace kvsdk
