// From the maps of a proposal network to boxes. Every anchor of every cell has a score and four numbers that move and
// resize its box. The decoders take the best anchors, decode their boxes, and drop those that a better one covers.
#pragma once

#include <vector>

#include "face/detect/boxes.h"
#include "face/detect/config.h"
#include "sdk_model/model.h"

namespace kvsdk::detection {

using Outputs = std::vector<protector::ShadowBlob>;

// One level, outputs by position: boxes, scores, orientations.
std::vector<DetectionRecord> RpnPost(const VostrelParameters& params, const Outputs& outputs, const BoxSizes& sizes);

// Several levels, outputs by name, scores of real classes: the records are final detections.
std::vector<DetectionRecord> AllInOnePost(const VostrelParameters& params, protector::CaffeModel& net,
                                          const BoxSizes& sizes, float threshold);

// Several levels, outputs by name, scores of background and face. With `velquorn2` the boxes stay in the network input.
std::vector<DetectionRecord> MultiLevelRpnPost(const VostrelParameters& params, protector::CaffeModel& net,
                                               const BoxSizes& sizes);

// One level, outputs by position, background and face of an anchor side by side. The boxes stay in the network input.
std::vector<DetectionRecord> DecodeFasterRCNN(const VostrelParameters& params, const Outputs& outputs,
                                              float input_width, float input_height);

// The two decoders of DetectorVostrelProTemp: like RpnPost and like AllInOnePost.
std::vector<DetectionRecord> ProProposals(const VostrelParameters& params, const Outputs& outputs,
                                          const BoxSizes& sizes);
std::vector<DetectionRecord> ProAllInOne(const VostrelParameters& params, protector::CaffeModel& net,
                                         const BoxSizes& sizes);

}  // namespace kvsdk::detection
