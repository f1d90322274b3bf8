// The second-stage network: it looks at the features of the proposal network inside each proposal.
#pragma once

#include <vector>

#include "face/detect/vostrel.h"

namespace kvsdk::detection {

struct SecondStage {
  float threshold;
  float to_input = 1;        // network pixels per pixel of the proposals
  float per_image = 1;       // pixels of the proposals per image pixel
  bool every_class = false;  // a face for every class above the threshold, not only for the best
  bool native = false;       // blobs travel in the network's own element type
};

// The faces that the network confirms, in pixels of the image, best first, without those that a better one of the same
// class covers. The proposal network has just run. Without `every_class` each proposal is rewritten with its best
// class, also below the threshold; where no class wins it keeps its box and gets score and label -1.
std::vector<DetectionRecord> RunDetNet(const VostrelModel& model, std::vector<DetectionRecord>& proposals,
                                       const SecondStage& stage);

}  // namespace kvsdk::detection
