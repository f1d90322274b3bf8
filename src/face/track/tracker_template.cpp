/*
 * Carries a box found in a turned, scaled and cropped picture back to the frame: the edges are
 * turned first, then divided by the scale, then moved by the corner of the crop.
 */
#include "face/track/tracker_template.h"

#include "base/numeric.h"

namespace kvsdk {

cv_rect_t MapDetectionBox(const cv_rect_t& box, int width, int height, int quarter_turns, float scale,
                          const cv_rect_t* crop) {
  const int64_t w = width, h = height;
  const auto [left, top, right, bottom] = box;
  // In a picture 100 wide, {10, 20, 30, 50} becomes {20, 70, 50, 90} after one turn. 64 bits keep
  // the subtractions from overflowing.
  const struct {
    int64_t left, top, right, bottom;
  } turned[4] = {{left, top, right, bottom},
                 {top, w - right, bottom, w - left},
                 {w - right, h - bottom, w - left, h - top},
                 {h - bottom, left, h - top, right}};
  const auto map = [&](int64_t edge, int origin) {
    return base::Saturate<int>(int64_t{base::RoundSaturate<int>(static_cast<float>(edge) / scale)} + origin);
  };
  const auto& edges = turned[quarter_turns & 3];
  const int x = crop ? crop->left : 0, y = crop ? crop->top : 0;
  return {map(edges.left, x), map(edges.top, y), map(edges.right, x), map(edges.bottom, y)};
}

}  // namespace kvsdk
