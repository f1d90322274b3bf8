// Kernels that move elements and leave their values.
#pragma once

#include <algorithm>

#include "network/runtime/kernels/operator.h"

namespace vrk {

struct TransposeWords {
  std::array<uint32_t, 4> order;  // output axis i runs along input axis order[i]

  bool Valid() const { return std::ranges::is_permutation(order, std::array{0u, 1u, 2u, 3u}); }
  Dims Shape(const Dims& in) const { return {in[order[0]], in[order[1]], in[order[2]], in[order[3]]}; }
};
void TransposeNc4hw4(const TransposeWords&, const RuntimeTensor& in, const RuntimeTensor& out);
inline constexpr auto TransposePlain = TransposeNc4hw4;  // tensors know their layout

// The elements keep their order in N, C, H, W.
struct ReshapeWords {
  std::array<int32_t, 4> extents;  // 0: that of the input; one -1: what is left

  bool Valid() const { return std::ranges::min(extents) >= -1 && std::ranges::count(extents, -1) <= 1; }
  Dims Shape(const Dims& in) const;
};
void ReshapeNc4hw4(const ReshapeWords&, const RuntimeTensor& in, float* scratch, const RuntimeTensor& out);
inline uint64_t ReshapeScratchSize(const ReshapeWords&, const RuntimeTensor& in) { return 4 * in.Elements(); }

struct TileWords {
  uint32_t axis, repeats;

  bool Valid() const { return axis <= 2 && repeats >= 1 && repeats <= kMaxExtent; }
  Dims Shape(Dims in) const {
    in[axis] *= repeats;
    return in;
  }
};
void TileForward(const TileWords&, const RuntimeTensor& in, const RuntimeTensor& out);

// Squares of pixels become channels.
struct SubpixelDown {
  uint32_t side;

  bool Valid() const { return side >= 1 && side <= 1 << 12; }
  Dims Shape(const Dims& in) const {
    return in[2] % side || in[3] % side ? Dims{} : Dims{in[0], in[1] * side * side, in[2] / side, in[3] / side};
  }
};

// Channels become squares of pixels.
struct SubpixelUp {
  uint32_t side;

  bool Valid() const { return side >= 1 && side <= 1 << 12; }
  Dims Shape(const Dims& in) const {
    return in[1] % (side * side) ? Dims{} : Dims{in[0], in[1] / side / side, in[2] * side, in[3] * side};
  }
};

template <class Words>
void SubpixelForward(const Words&, const RuntimeTensor& in, const RuntimeTensor& out);
template <>
void SubpixelForward(const SubpixelDown&, const RuntimeTensor& in, const RuntimeTensor& out);
template <>
void SubpixelForward(const SubpixelUp&, const RuntimeTensor& in, const RuntimeTensor& out);

struct ReflectionPadWords {  // the edge itself is not repeated
  uint32_t pad_h, pad_w;

  bool Valid() const { return true; }
  Dims Shape(const Dims& in) const {
    return pad_h >= in[2] || pad_w >= in[3] ? Dims{} : Dims{in[0], in[1], in[2] + 2 * pad_h, in[3] + 2 * pad_w};
  }
};
void ReflectionPadNc4hw4(const ReflectionPadWords&, const RuntimeTensor& in, const RuntimeTensor& out);

// Left and right change places.
void MirrorNc4hw4(const NoWords&, const RuntimeTensor& in, const RuntimeTensor& out);
void MirrorNchw(const NoWords&, const RuntimeTensor& in, const RuntimeTensor& out);

struct NnUpsampleWords {
  uint32_t factor;

  bool Valid() const { return factor >= 1 && factor <= kMaxExtent; }
  Dims Shape(const Dims& in) const { return {in[0], in[1], in[2] * factor, in[3] * factor}; }
};
void NnUpsampleNc4hw4(const NnUpsampleWords&, const RuntimeTensor& in, const RuntimeTensor& out);

}  // namespace vrk
