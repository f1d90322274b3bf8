// Boxes of the detector stages: decoding, overlap and suppression.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "base/numeric.h"
#include "cv_face.h"

namespace kvsdk::detection {

// Edges are pixels that belong to the box: it is right - left + 1 wide.
struct Box {
  float left = 0, top = 0, right = 0, bottom = 0;
};

struct DetectionRecord : Box {
  float score = 0;
  int32_t label = 0;       // NmsSuppressRecords compares only records of one label
  float aux_value = -1;    // best score of a second classification
  int32_t aux_index = -1;  // its class
  int32_t orientation = -1;
  std::vector<float> keypoints{};  // x, y of each
};

// Whole pixels, truncated toward zero.
inline cv_rect_t ToRect(const Box& box) {
  return {base::Saturate<int>(box.left), base::Saturate<int>(box.top), base::Saturate<int>(box.right),
          base::Saturate<int>(box.bottom)};
}

inline Box ToBox(const cv_rect_t& rect) {
  const auto f = [](int32_t edge) { return static_cast<float>(edge); };
  return {f(rect.left), f(rect.top), f(rect.right), f(rect.bottom)};
}

// Moves a box by the four numbers of a network: its centre by d[0] widths and d[1] heights, its sides by exp(d[2]) and
// exp(d[3]).
Box DecodeDelta(const Box& box, const float* d);

// The same for the box-refinement network, whose boxes are right - left wide and whose numbers are normalised. Of means
// and stds the entries 1, 3, 5 and 7 count.
Box DecodeStage2Box(const Box& box, const float* d, const float* means, const float* stds);

Box Clamp(const Box& box, float low, float width, float height);

struct BoxSizes {
  float image_width, image_height;
  float input_width, input_height;  // the image as the network sees it
};

// From the network input into the image. Pixels count from 1, and the last ones fall on each other.
Box MapToImage(const Box& box, const BoxSizes& sizes);

enum class Measure {
  kUnion,         // intersection over union
  kSmaller,       // intersection over the smaller box
  kUnionOfEdges,  // the same for boxes that are right - left wide
  kSmallerOfEdges,
};
float Overlap(const Box& a, const Box& b, Measure measure);

// Positions 0 to count - 1, best first, that no survivor before them suppresses.
template <class Suppresses>
std::vector<int> Survivors(int count, Suppresses suppresses) {
  std::vector<int> kept;
  for (int i = 0; i < count; ++i)
    if (std::none_of(kept.begin(), kept.end(), [&](int better) { return suppresses(better, i); })) kept.push_back(i);
  return kept;
}

// The survivors among ranked records: one goes when it overlaps a better one of its label by more than the threshold.
std::vector<int> NmsSuppressRecords(const std::vector<DetectionRecord>& records, Measure measure, float threshold);

std::vector<DetectionRecord> Pick(const std::vector<DetectionRecord>& records, const std::vector<int>& positions);

}  // namespace kvsdk::detection
