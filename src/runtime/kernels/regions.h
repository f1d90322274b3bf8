// A fixed grid of bins out of each region of an image. Inputs: the image and the regions, each with the index of its
// image and its corners x1, y1, x2, y2 in pixels of the network's input. Output: one image of bins for each region.
#pragma once

#include <cmath>

#include "runtime/kernels/operator.h"

namespace vrk {

struct RoiGrid {
  uint32_t height, width;
  float spatial_scale;  // from the network's input to the image

  Dims Shape(const Dims& image, const Dims& regions) const { return GridOf(image, regions, 5); }

 protected:
  Dims GridOf(const Dims& image, const Dims& regions, int64_t record) const {
    const bool fits = regions[1] >= record && regions[2] * regions[3] == 1;
    return fits ? Dims{regions[0], image[1], height, width} : Dims{};
  }
};

struct RoiAlign : RoiGrid {  // the largest value in a bin, also between pixels on its edges
  int Run(const RuntimeTensor& image, const RuntimeTensor& regions, float* scratch, const RuntimeTensor& out) const;
};

struct RoiPooling : RoiGrid {  // the largest pixel of a bin on whole pixels
  int Run(const RuntimeTensor& image, const RuntimeTensor& regions, float* scratch, const RuntimeTensor& out) const;
};

struct RoiAlignPooling : RoiGrid {  // the largest of samples x samples places inside a bin
  uint32_t samples;

  bool Valid() const { return samples <= 4096; }
  int Run(const RuntimeTensor& image, const RuntimeTensor& regions, float* scratch, const RuntimeTensor& out) const;
};

// The mean of samples x samples places in a bin; 0 for about one a pixel. Blocked or plain. Regions without an index
// stand in the order of the images.
struct RoiAlignPoolingPod : RoiGrid {
  int32_t samples;

  bool Valid() const { return samples <= 4096; }
  Dims Shape(const Dims& image, const Dims& regions) const { return GridOf(image, regions, 4); }
  int Run(const RuntimeTensor& image, const RuntimeTensor& regions, float* scratch, const RuntimeTensor& out) const;
};

// Each bin is the mean over its pixels of an input channel of its own.
struct PsRoiPooling {
  uint32_t channels, side;
  float spatial_scale, region_scale;

  bool Valid() const { return channels >= 1 && channels <= kMaxExtent && side >= 1 && side <= 1 << 12; }
  Dims Shape(const Dims& image, const Dims& regions) const {
    const bool fits = regions[1] >= 5 && image[1] == int64_t{channels} * side * side;
    return fits ? Dims{regions[0], channels, side, side} : Dims{};
  }
  int Run(const RuntimeTensor& image, const RuntimeTensor& regions, float* scratch, const RuntimeTensor& out) const;
};

// Keeps the peaks of each channel: positive values that are the largest within a radius. All passes but the last clear
// only what surrounds the peaks, so that the next one can find smaller ones.
struct ProbNms {
  uint32_t passes, radius;

  bool Valid() const { return passes >= 1; }
  uint64_t Scratch(const Dims& in) const { return sizeof(float) * in[2] * in[3] * (3 + 2 * in[1]); }
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};

}  // namespace vrk
