// Kernels that move elements and leave their values.
#pragma once

#include <algorithm>

#include "runtime/kernels/operator.h"

namespace vrk {

struct Transpose {
  std::array<uint32_t, 4> order;  // output axis i runs along input axis order[i]

  bool Valid() const { return std::ranges::is_permutation(order, std::array{0u, 1u, 2u, 3u}); }
  Dims Shape(const Dims& in) const { return {in[order[0]], in[order[1]], in[order[2]], in[order[3]]}; }
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};

// The elements keep their order in N, C, H, W.
struct Reshape {
  std::array<int32_t, 4> extents;  // 0: that of the input; one -1: what is left

  bool Valid() const { return std::ranges::min(extents) >= -1 && std::ranges::count(extents, -1) <= 1; }
  Dims Shape(const Dims& in) const;
  uint64_t Scratch(const Dims& in) const { return sizeof(float) * in[0] * in[1] * in[2] * in[3]; }
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};

struct Tile {
  uint32_t axis, repeats;

  bool Valid() const { return axis <= 2 && repeats >= 1 && repeats <= kMaxExtent; }
  Dims Shape(Dims in) const { return in[axis] *= repeats, in; }
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};

// Squares of pixels become channels.
struct SubpixelDown {
  uint32_t side;

  bool Valid() const { return side >= 1 && side <= 1 << 12; }
  Dims Shape(const Dims& in) const {
    return in[2] % side || in[3] % side ? Dims{} : Dims{in[0], in[1] * side * side, in[2] / side, in[3] / side};
  }
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};

// Channels become squares of pixels.
struct SubpixelUp {
  uint32_t side;

  bool Valid() const { return side >= 1 && side <= 1 << 12; }
  Dims Shape(const Dims& in) const {
    return in[1] % (side * side) ? Dims{} : Dims{in[0], in[1] / side / side, in[2] * side, in[3] * side};
  }
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};

struct ReflectionPad {  // the edge itself is not repeated
  uint32_t pad_h, pad_w;

  Dims Shape(const Dims& in) const {
    return pad_h >= in[2] || pad_w >= in[3] ? Dims{} : Dims{in[0], in[1], in[2] + 2 * pad_h, in[3] + 2 * pad_w};
  }
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};

struct Mirror {  // left and right change places
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};

struct NnUpsample {
  uint32_t factor;

  bool Valid() const { return factor >= 1 && factor <= kMaxExtent; }
  Dims Shape(const Dims& in) const { return {in[0], in[1], in[2] * factor, in[3] * factor}; }
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};

}  // namespace vrk
