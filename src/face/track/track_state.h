// What the template matching keeps of a followed face, and the landmarks that belong to it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "cv_face.h"
#include "face/common/landmarks.h"

namespace kvsdk {

// Steadies the box of one face: it stays where it was while the last boxes overlap strongly, follows at once when they
// overlap little, and is an average over the last four in between.
class AdaptiveBilateralFilterRect {
 public:
  using Box = std::array<float, 4>;  // left, top, right, bottom

  // A new box gives the steadied one. A box that overlaps the last two results by more than `threshold` changes
  // nothing.
  Box Filter(const Box& box, float threshold);

 private:
  bool started_ = false;
  std::array<Box, 4> history_;  // as they came, oldest first
  std::array<Box, 3> recent_;   // results, oldest first
};

struct track_state {
  cv_rect_t rect{};        // the face, whose sides are turned by `angle` about its centre
  cv_rect_t bound_rect{};  // the upright box around it
  float score = 0;
  float angle = 0;             // degrees
  std::vector<float> feature;  // the face as the network knows it
  std::shared_ptr<AdaptiveBilateralFilterRect> filter = std::make_shared<AdaptiveBilateralFilterRect>();
};

struct template_facial_result : landmarks_result {
  track_state state;
  // What the landmarks were fitted from when the face last moved: the crop, and where the matching saw the face then.
  cv_rect_t fitted_box{}, fitted_bound{};
};

}  // namespace kvsdk
