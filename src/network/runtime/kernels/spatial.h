// Kernels whose places in an image are data: flow fields, windows, weights for every pixel, points.
#pragma once

#include "network/runtime/kernels/operator.h"

namespace vrk {

// Each pixel of the image taken from where the flow (x, y) of the pixel points to, between the pixels there. Beyond the
// image all is 0.
struct WarpWords {
  bool Valid() const { return true; }
  Dims Shape(const Dims& image, const Dims& flow) const {
    const bool fits =
        (flow[0] == image[0] || flow[0] == 1) && flow[1] == 2 && flow[2] == image[2] && flow[3] == image[3];
    return fits ? image : Dims{};
  }
};
void WarpForward(const WarpWords&, const RuntimeTensor& image, const RuntimeTensor& flow, const RuntimeTensor& out);

// Square windows around centres (N, up to 4, K, 2), whose channel 0 holds row and column. Those of an image follow each
// other in the batch. What lies beyond the image is 0 with `clip` and refused without.
struct WindowGatherWords {
  uint32_t side, clip;

  bool Valid() const { return side >= 1 && side <= kMaxExtent; }
  Dims Shape(const Dims& image, const Dims& centres) const;
};
int WindowGatherNc4hw4(const WindowGatherWords&, const RuntimeTensor& image, const RuntimeTensor& centres,
                       const RuntimeTensor& out);

// The windows back into their places in a copy of the base; later ones on top.
struct WindowScatterWords {
  uint32_t side;

  bool Valid() const { return side >= 1 && side <= kMaxExtent; }
  Dims Shape(const Dims& base, const Dims& windows, const Dims& centres) const;
};
int WindowScatterNc4hw4(const WindowScatterWords&, const RuntimeTensor& base, const RuntimeTensor& windows,
                        const RuntimeTensor& centres, const RuntimeTensor& out);

// A convolution with filters of its own at every pixel, the same for all channels. The weights have a channel for each
// tap, and one for the bias.
struct LocalConvWords {
  uint32_t side, pad, unread, has_bias;

  bool Valid() const { return side >= 1 && side <= 1 << 12 && pad <= 1 << 12 && 2 * pad >= side - 1; }
  Dims Shape(const Dims& image, const Dims& weights) const;
};
void LocalConvForward(const LocalConvWords&, const RuntimeTensor& image, const RuntimeTensor& weights,
                      const RuntimeTensor& out);

// 1 at the pixels nearest to the points (x, y pairs in the channels), 0 elsewhere.
struct DrawHeatmapWords {
  uint32_t height, width;

  bool Valid() const { return true; }
  Dims Shape(const Dims& points) const {
    return points[2] * points[3] == 1 ? Dims{points[0], 1, height, width} : Dims{};
  }
};
void DrawHeatmapNc4hw4(const DrawHeatmapWords&, const RuntimeTensor& points, const RuntimeTensor& out);
inline constexpr auto DrawHeatmapNchw = DrawHeatmapNc4hw4;  // tensors know their layout

// Points (x, y pairs in the channels) between boxes (x0, y0, x1, y1), one for each image, and a frame of fixed extents.
struct PointFrame {
  uint32_t height, width;

  bool Valid() const { return true; }
  Dims Shape(const Dims& points, const Dims& boxes) const {
    const bool fits = points[1] % 2 == 0 && points[2] * points[3] == 1 && boxes == Dims{points[0], 4, 1, 1};
    return fits ? points : Dims{};
  }
};
// From the box to the frame, and back.
void MainTransformForward(const PointFrame&, const RuntimeTensor& points, const RuntimeTensor& boxes,
                          const RuntimeTensor& out);
void RoiTransformForward(const PointFrame&, const RuntimeTensor& points, const RuntimeTensor& boxes,
                         const RuntimeTensor& out);

}  // namespace vrk
