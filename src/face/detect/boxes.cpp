/*
 * Turns the raw numbers of a network into boxes and thins out those that overlap. Both decoders go
 * through DecodeBox, which treats the two axes alike with DecodeSpan, and MapToImage ends in Clamp
 * so that its edges lie within the image. NmsSuppressRecords expects records ranked best first and
 * answers with positions in that ranking, which Pick turns into records.
 */
#include "face/detect/boxes.h"

#include <cmath>

namespace kvsdk::detection {
namespace {

// One side of a box: `extra` is 1 where both edges belong to it.
struct Span {
  float low, high;
};
// The edges lie `extra` less than the size apart, so it is added for scaling and taken off again
// for the edges. With extra 1, the span 10 to 19 has size 10 and centre 14.5; shift 0.1 and growth
// 0 give 11 to 20.
Span DecodeSpan(Span span, float shift, float growth, float extra) {
  const float size = span.high - span.low + extra;
  const float centre = static_cast<float>(span.low + 0.5 * (size - extra));
  const float moved = std::fma(shift, size, centre);
  const float grown = static_cast<float>(std::exp(static_cast<double>(growth)) * size) - extra;
  return {static_cast<float>(moved - 0.5 * grown), static_cast<float>(moved + 0.5 * grown)};
}

Box DecodeBox(const Box& box, float dx, float dy, float dw, float dh, float extra) {
  const Span x = DecodeSpan({box.left, box.right}, dx, dw, extra);
  const Span y = DecodeSpan({box.top, box.bottom}, dy, dh, extra);
  return {x.low, y.low, x.high, y.high};
}

float ClampEdge(float edge, float low, float high) {
  if (edge < low) return low;
  return edge > high ? high : edge;
}

}  // namespace

Box DecodeDelta(const Box& box, const float* d) { return DecodeBox(box, d[0], d[1], d[2], d[3], 1); }

Box DecodeStage2Box(const Box& box, const float* d, const float* means, const float* stds) {
  const auto denormalised = [&](int i) { return std::fma(d[i], stds[2 * i + 1], means[2 * i + 1]); };
  return DecodeBox(box, denormalised(0), denormalised(1), denormalised(2), denormalised(3), 0);
}

Box Clamp(const Box& box, float low, float width, float height) {
  return {ClampEdge(box.left, low, width), ClampEdge(box.top, low, height), ClampEdge(box.right, low, width),
          ClampEdge(box.bottom, low, height)};
}

Box MapToImage(const Box& box, const BoxSizes& sizes) {
  // Pixel 1 stays pixel 1, and the last stays the last: from an input 101 wide to an image 201
  // wide the scale is 2, and 51 becomes 101. Input sides must be above 1.
  const float sx = (sizes.image_width - 1) / (sizes.input_width - 1);
  const float sy = (sizes.image_height - 1) / (sizes.input_height - 1);
  return Clamp({std::fma(box.left - 1, sx, 1.0f), std::fma(box.top - 1, sy, 1.0f), std::fma(box.right - 1, sx, 1.0f),
                std::fma(box.bottom - 1, sy, 1.0f)},
               1, sizes.image_width, sizes.image_height);
}

float Overlap(const Box& a, const Box& b, Measure measure) {
  const float extra = measure == Measure::kUnionOfEdges || measure == Measure::kSmallerOfEdges ? 0 : 1;
  const auto area = [&](const Box& box) { return (box.right - box.left + extra) * (box.bottom - box.top + extra); };
  const float width = std::min(a.right, b.right) - std::max(a.left, b.left) + extra;
  const float height = std::min(a.bottom, b.bottom) - std::max(a.top, b.top) + extra;
  // Boxes apart on both axes have two negative sides, whose product would pass for an overlap.
  const float common = width > 0 && height > 0 ? width * height : 0;
  // The larger of the two ratios is the one over the smaller area.
  return measure == Measure::kSmaller || measure == Measure::kSmallerOfEdges
             ? std::max(common / area(a), common / area(b))
             : common / (area(a) + area(b) - common);
}

std::vector<int> NmsSuppressRecords(const std::vector<DetectionRecord>& records, Measure measure, float threshold) {
  const float limit = std::max(threshold, 0.0f);  // boxes apart from each other stay even when it is negative
  return Survivors(static_cast<int>(records.size()), [&](int better, int i) {
    // An overlap of exactly `limit` suppresses nothing.
    return records[better].label == records[i].label && Overlap(records[better], records[i], measure) > limit;
  });
}

std::vector<DetectionRecord> Pick(const std::vector<DetectionRecord>& records, const std::vector<int>& positions) {
  std::vector<DetectionRecord> picked;
  for (int position : positions) picked.push_back(records[position]);
  return picked;
}

}  // namespace kvsdk::detection
