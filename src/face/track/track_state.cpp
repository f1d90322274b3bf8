/*
 * Measures how much of their joint area the new box and the last two results share, then repeats
 * the last result, takes the new box, or blends it with a bilateral mean. Boxes as they came and
 * results are kept apart. The mean reads only the former, while the overlap is measured against
 * the latter.
 */
#include "face/track/track_state.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "face/track/smoothing.h"

namespace kvsdk {
namespace {

using Box = AdaptiveBilateralFilterRect::Box;

int64_t Area(const Box& box) { return base::Saturate<int64_t>((box[2] - box[0]) * (box[3] - box[1])); }

// What the boxes have in common, in whole pixels.
int64_t Common(std::initializer_list<const Box*> boxes) {
  Box inner = **boxes.begin();
  for (const Box* box : boxes) {
    for (int low : {0, 1}) inner[low] = std::max(inner[low], (*box)[low]);
    for (int high : {2, 3}) inner[high] = std::min(inner[high], (*box)[high]);
  }
  int64_t edges[4];
  std::transform(inner.begin(), inner.end(), edges, base::Saturate<int32_t, float>);
  const int64_t width = edges[2] - edges[0], height = edges[3] - edges[1];
  // Boxes that lie apart diagonally give two negative sides, whose product would pass for an area.
  return width > 0 && height > 0 ? width * height : 0;
}

}  // namespace

Box AdaptiveBilateralFilterRect::Filter(const Box& box, float threshold) {
  if (!started_) {
    history_.fill(box);
    recent_.fill(box);
    started_ = true;
  }
  std::rotate(history_.begin(), history_.begin() + 1, history_.end());
  std::rotate(recent_.begin(), recent_.begin() + 1, recent_.end());
  history_.back() = recent_.back() = box;

  const auto& [a, b, c] = recent_;
  const int64_t common = Common({&a, &b, &c});
  // The union by inclusion and exclusion: three equal boxes of 100 pixels give 300 - 300 + 100 =
  // 100, an overlap of 1.
  const int64_t all = Area(a) + Area(b) + Area(c) - Common({&a, &b}) - Common({&b, &c}) - Common({&a, &c}) + common;
  const float overlap = common ? static_cast<float>(common) / static_cast<float>(all) : 0;

  constexpr float kFree = 0.85f, kSteady = 0.9f;
  if (overlap > threshold) {
    recent_.back() = b;
  } else if (overlap >= kFree) {
    const float sigma = std::hypot(box[0] - box[2], box[1] - box[3]) * 0.125f;
    // An overlap of 0.875 gives a share of 0.5. At 0.85 the share is 0, so the result does not
    // jump where free following begins.
    const float share = std::min((overlap - kFree) / (kSteady - kFree), 1.f);
    Box mean;
    adpFilter::BilateralMean({history_[0], history_[1], history_[2], history_[3]}, sigma, mean);
    for (int i = 0; i < 4; ++i) recent_.back()[i] = share * mean[i] + (1 - share) * box[i];
  }
  return recent_.back();
}

}  // namespace kvsdk
