// A fixed grid of bins out of each region of an image. Inputs: the image and the regions, each with the index of its
// image and its corners x1, y1, x2, y2 in pixels of the network's input. Output: one image of bins for each region.
#pragma once

#include <cmath>

#include "network/runtime/kernels/operator.h"

namespace vrk {

struct RoiGrid {
  uint32_t height, width;
  float spatial_scale;  // from the network's input to the image

  bool Valid() const { return true; }
  Dims Shape(const Dims& image, const Dims& regions) const { return GridOf(image, regions, 5); }

 protected:
  Dims GridOf(const Dims& image, const Dims& regions, int64_t record) const {
    const bool fits = regions[1] >= record && regions[2] * regions[3] == 1;
    return fits ? Dims{regions[0], image[1], height, width} : Dims{};
  }
};

// The largest value in a bin, also between pixels on its edges.
int RoiAlignForward(const RoiGrid&, const RuntimeTensor& image, const RuntimeTensor& regions, const RuntimeTensor& out);
// The largest pixel of a bin on whole pixels.
int RoiPoolingForward(const RoiGrid&, const RuntimeTensor& image, const RuntimeTensor& regions,
                      const RuntimeTensor& out);

struct RoiAlignPoolingWords : RoiGrid {
  uint32_t samples;

  bool Valid() const { return samples <= 4096; }
};
// The largest of samples x samples places inside a bin.
int RoiAlignPoolingForward(const RoiAlignPoolingWords&, const RuntimeTensor& image, const RuntimeTensor& regions,
                           const RuntimeTensor& out);

// The mean of samples x samples places in a bin; 0 for about one a pixel. Blocked or plain. Regions without an index
// stand in the order of the images.
struct RoiAlignPodWords : RoiGrid {
  int32_t samples;

  bool Valid() const { return samples <= 4096; }
  Dims Shape(const Dims& image, const Dims& regions) const { return GridOf(image, regions, 4); }
};
int RoiAlignPodForwardNc4hw4(const RoiAlignPodWords&, const RuntimeTensor& image, const RuntimeTensor& regions,
                             const RuntimeTensor& out);
inline constexpr auto RoiAlignPodForwardNchw = RoiAlignPodForwardNc4hw4;  // tensors know their layout

// Each bin is the mean over its pixels of an input channel of its own.
struct PsRoiPoolingWords {
  uint32_t channels, side;
  float spatial_scale, region_scale;

  bool Valid() const { return channels >= 1 && channels <= kMaxExtent && side >= 1 && side <= 1 << 12; }
  Dims Shape(const Dims& image, const Dims& regions) const {
    const bool fits = regions[1] >= 5 && image[1] == int64_t{channels} * side * side;
    return fits ? Dims{regions[0], channels, side, side} : Dims{};
  }
};
int PsRoiPoolingForward(const PsRoiPoolingWords&, const RuntimeTensor& image, const RuntimeTensor& regions,
                        const RuntimeTensor& out);

// Keeps the peaks of each channel: positive values that are the largest within a radius. All passes but the last clear
// only what surrounds the peaks, so that the next one can find smaller ones.
struct ProbNmsWords {
  uint32_t passes, radius;

  bool Valid() const { return passes >= 1; }
  Dims Shape(const Dims& in) const { return in; }
};
void ProbNmsForward(const ProbNmsWords&, const RuntimeTensor& in, float* scratch, const RuntimeTensor& out);
inline uint64_t ProbNmsScratchSize(const ProbNmsWords&, const RuntimeTensor& in) {
  return 4 * in.dims[2] * in.dims[3] * (3 + 2 * in.dims[1]);
}

}  // namespace vrk
