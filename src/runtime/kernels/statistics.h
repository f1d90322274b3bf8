// Kernels that reduce axes of a tensor, or scale it by what they reduce to. Blocked tensors, unless said otherwise.
#pragma once

#include "runtime/kernels/operator.h"

namespace vrk {

// The reduced axes keep an extent of 1.
using Axes = std::array<bool, 4>;
inline Dims Reduced(Dims dims, const Axes& axes) {
  for (int axis = 0; axis < 4; ++axis)
    if (axes[axis]) dims[axis] = 1;
  return dims;
}
// Scratch for values of that shape.
inline uint64_t StatisticsScratchSize(const Dims& dims, const Axes& axes) {
  const auto [n, c, h, w] = Reduced(dims, axes);
  return 16 * n * ((c + 3) / 4) * h * w;
}

struct MeanWords {
  uint32_t unread;
  std::array<uint32_t, 4> flags;  // axes to reduce: not 0. They stand side by side.

  Axes Flagged() const { return {flags[0] != 0, flags[1] != 0, flags[2] != 0, flags[3] != 0}; }
  bool Valid() const;
  Dims Shape(const Dims& in) const { return Reduced(in, Flagged()); }
};
struct Mean : MeanWords {
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};
struct Variance : MeanWords {  // of a sample: divided by one less than the count
  uint64_t Scratch(const Dims& in) const { return StatisticsScratchSize(in, Flagged()); }
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};

// Everything from an axis on: 1 sum, 2 of absolute values, 3 of squares, 4 mean, 5 product, 6 maximum, 7 minimum.
struct Reduction {
  uint32_t operation;
  int32_t first_axis;  // a negative one counts from the end
  uint32_t unread[2];

  Axes Flagged() const;
  bool Valid() const { return operation >= 1 && operation <= 7; }
  Dims Shape(const Dims& in) const;
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};

// Each channel, or each group of channels, to mean 0 and variance 1, then scaled and shifted by channel.
class MomentNormKernel : public RuntimeKernel {
 public:
  uint64_t ScratchSize() override { return 2 * StatisticsScratchSize(Input().dims, {false, false, true, true}); }
  int Execute() override;

 protected:
  int Set(int64_t groups, float epsilon, const uint32_t* constants);  // constants: scale and bias, or null

 private:
  int64_t groups_ = 1;
  float epsilon_ = 0;
  ConstantView scale_, bias_;
};
class InstanceNormKernel final : public MomentNormKernel {  // words: scale, bias, unread, epsilon, affine
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
};
class GroupNormKernel final : public MomentNormKernel {  // words: scale, bias, epsilon, two unread, groups
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
};

// Words: 1 (sum of absolute values) or 2 (Euclidean length), scale [, along one axis, axis].
class NormalizeKernel final : public RuntimeKernel {
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  uint64_t ScratchSize() override { return StatisticsScratchSize(Input().dims, Flagged()); }
  int Execute() override;

 private:
  Axes Flagged() const;

  uint32_t norm_ = 0, along_axis_ = 0, axis_ = 0;
  float scale_ = 1;
};

// Blocked: along an axis; axis 0 stands for the whole image. Plain: the whole image, and only axis 1 is allowed.
class SoftmaxKernel final : public RuntimeKernel {
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  uint64_t ScratchSize() override { return Input().IsPlain() ? 0 : 2 * StatisticsScratchSize(Input().dims, Flagged()); }
  int Execute() override;

 private:
  Axes Flagged() const { return {false, axis_ <= 1, axis_ == 0 || axis_ == 2, axis_ == 0 || axis_ == 3}; }

  uint32_t axis_ = 1;
};

// Of each image the `kept` largest values become their softmax, all others 0. Plain tensors.
struct TopKSoftmax {
  uint32_t axis, kept;

  bool Valid() const { return axis == 1 && kept >= 1; }
  Dims Shape(const Dims& in) const { return kept > in[1] * in[2] * in[3] ? Dims{} : in; }
  void Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const;
};

}  // namespace vrk
