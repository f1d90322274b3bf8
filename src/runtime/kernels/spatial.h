// Kernels whose places in an image are data: flow fields, windows, weights for every pixel, points.
#pragma once

#include "runtime/kernels/operator.h"

namespace vrk {

// Each pixel of the image taken from where the flow (x, y) of the pixel points to, between the pixels there. Beyond the
// image all is 0.
struct Warp {
  Dims Shape(const Dims& image, const Dims& flow) const {
    const bool fits =
        (flow[0] == image[0] || flow[0] == 1) && flow[1] == 2 && flow[2] == image[2] && flow[3] == image[3];
    return fits ? image : Dims{};
  }
  void Run(const RuntimeTensor& image, const RuntimeTensor& flow, float* scratch, const RuntimeTensor& out) const;
};

// Square windows around centres (N, up to 4, K, 2), whose channel 0 holds row and column. Those of an image follow each
// other in the batch. What lies beyond the image is 0 with `clip` and refused without.
struct WindowGather {
  uint32_t side, clip;

  bool Valid() const { return side >= 1 && side <= kMaxExtent; }
  Dims Shape(const Dims& image, const Dims& centres) const;
  int Run(const RuntimeTensor& image, const RuntimeTensor& centres, float* scratch, const RuntimeTensor& out) const;
};

// The windows back into their places in a copy of the base; later ones on top.
struct WindowScatter {
  uint32_t side;

  bool Valid() const { return side >= 1 && side <= kMaxExtent; }
  Dims Shape(const Dims& base, const Dims& windows, const Dims& centres) const;
  int Run(const RuntimeTensor& base, const RuntimeTensor& windows, const RuntimeTensor& centres, float* scratch,
          const RuntimeTensor& out) const;
};

// A convolution with filters of its own at every pixel, the same for all channels. The weights have a channel for each
// tap, and one for the bias.
struct LocalConvolution {
  uint32_t side, pad, unread, has_bias;

  bool Valid() const { return side >= 1 && side <= 1 << 12 && pad <= 1 << 12 && 2 * pad >= side - 1; }
  Dims Shape(const Dims& image, const Dims& weights) const;
  void Run(const RuntimeTensor& image, const RuntimeTensor& weights, float* scratch, const RuntimeTensor& out) const;
};

// 1 at the pixels nearest to the points (x, y pairs in the channels), 0 elsewhere.
struct DrawHeatmap {
  uint32_t height, width;

  Dims Shape(const Dims& points) const { return {points[0], points[2] * points[3] == 1, height, width}; }
  void Run(const RuntimeTensor& points, float* scratch, const RuntimeTensor& out) const;
};

// Points (x, y pairs in the channels) between boxes (x0, y0, x1, y1), one for each image, and a frame of fixed extents.
struct PointFrame {
  uint32_t height, width;

  Dims Shape(const Dims& points, const Dims& boxes) const {
    const bool fits = points[1] % 2 == 0 && points[2] * points[3] == 1 && boxes == Dims{points[0], 4, 1, 1};
    return fits ? points : Dims{};
  }
};
struct MainTransform : PointFrame {  // from the box to the frame
  void Run(const RuntimeTensor& points, const RuntimeTensor& boxes, float* scratch, const RuntimeTensor& out) const;
};
struct RoiTransform : PointFrame {  // from the frame to the box
  void Run(const RuntimeTensor& points, const RuntimeTensor& boxes, float* scratch, const RuntimeTensor& out) const;
};

}  // namespace vrk
