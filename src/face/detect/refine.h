// The second-stage network: it looks at the features of the proposal network inside each proposal.
#pragma once

#include <vector>

#include "face/detect/boxes.h"
#include "face/detect/config.h"

namespace kvsdk::detection {

struct SecondStage {
  protector::CaffeModel& rpn_net;  // has just run
  protector::CaffeModel& det_net;
  float to_input;   // network pixels per pixel of the proposals
  float per_image;  // pixels of the proposals per image pixel
  float image_width, image_height;
  float threshold;
  bool every_class = false;  // a face for every class above the threshold, not only for the best
  bool native = false;       // blobs travel in the network's own element type
};

// The faces that the network confirms, in pixels of the image, best first, without those that a better one of the same
// class covers.
std::vector<DetectionRecord> RunDetNet(const VostrelParameters& params, const std::vector<DetectionRecord>& proposals,
                                       const SecondStage& stage);

}  // namespace kvsdk::detection
