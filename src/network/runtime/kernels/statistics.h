// Kernels that reduce axes of a tensor, or scale it by what they reduce to. Blocked tensors, unless said otherwise.
#pragma once

#include "network/runtime/kernels/operator.h"

namespace vrk {

// The reduced axes keep an extent of 1.
using Axes = std::array<bool, 4>;
inline Dims Reduced(Dims dims, const Axes& axes) {
  for (int axis = 0; axis < 4; ++axis)
    if (axes[axis]) dims[axis] = 1;
  return dims;
}
// Bytes of values of that shape.
inline uint64_t StatisticsSize(const Dims& dims, const Axes& axes) {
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
void MeanForward(const MeanWords&, const RuntimeTensor& in, const RuntimeTensor& out);
// Of a sample: divided by one less than the count. The scratch holds the means.
void VarianceForward(const MeanWords&, const RuntimeTensor& in, float* means, const RuntimeTensor& out);
inline uint64_t MeanScratchSize(const MeanWords& words, const RuntimeTensor& in) {
  return StatisticsSize(in.dims, words.Flagged());
}

// Everything from an axis on: 1 sum, 2 of absolute values, 3 of squares, 4 mean, 5 product, 6 maximum, 7 minimum.
struct ReductionWords {
  uint32_t operation;
  int32_t first_axis;  // a negative one counts from the end
  uint32_t unread[2];

  Axes Flagged() const;
  bool Valid() const { return operation >= 1 && operation <= 7; }
  Dims Shape(const Dims& in) const;
};
void ReductionForward(const ReductionWords&, const RuntimeTensor& in, const RuntimeTensor& out);

// Each channel, or each group of channels, to mean 0 and variance 1, then scaled and shifted by channel.
struct Affine {
  ConstantView scale, bias;  // both or none
};
void InstanceNormForward(const RuntimeTensor& in, const Affine&, float epsilon, float* scratch,
                         const RuntimeTensor& out);
void GroupNormForward(const RuntimeTensor& in, int64_t groups, const Affine&, float epsilon, float* scratch,
                      const RuntimeTensor& out);

class MomentNormKernel : public RuntimeKernel {
 public:
  uint64_t ScratchSize() override { return 2 * StatisticsSize(Input().dims, {false, false, true, true}); }

 protected:
  int ReadAffine(const uint32_t* constants);

  float epsilon_ = 0;
  Affine affine_;
};
class InstanceNormKernel final : public MomentNormKernel {  // words: scale, bias, unread, epsilon, affine
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  int Execute() override;
};
class GroupNormKernel final : public MomentNormKernel {  // words: scale, bias, epsilon, two unread, groups
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  int Execute() override;

 private:
  int64_t groups_ = 1;
};

struct NormalizeWords {
  uint32_t norm;  // 1 sum of absolute values, 2 Euclidean length
  float scale;
  uint32_t along_axis;  // instead of the channels of each pixel (1) or the whole image (2)
  uint32_t axis;

  Axes Flagged() const;
  bool Valid() const { return axis <= 3; }
  Dims Shape(const Dims& in) const { return in; }
};
int NormalizeForward(const NormalizeWords&, const RuntimeTensor& in, float* lengths, const RuntimeTensor& out);
inline uint64_t NormalizeScratchSize(const NormalizeWords& words, const RuntimeTensor& in) {
  return StatisticsSize(in.dims, words.Flagged());
}
struct NormalizeKernel final : Operator<NormalizeForward, NormalizeScratchSize> {
  NormalizeKernel() : Operator(2) {}  // the words for an axis may be missing
};

struct SoftmaxWords {
  uint32_t axis;  // 0 stands for the whole image, as 1 does in plain tensors, which know no other

  bool Valid() const { return axis <= 3; }
  Dims Shape(const Dims& in) const { return in; }
};
void SoftmaxNc4hw4(const SoftmaxWords&, const RuntimeTensor& in, float* scratch, const RuntimeTensor& out);
void SoftmaxPlain(const SoftmaxWords&, const RuntimeTensor& in, float* scratch, const RuntimeTensor& out);
uint64_t SoftmaxScratchSize(const SoftmaxWords&, const RuntimeTensor& in);
struct SoftmaxKernel final : Operator<SoftmaxNc4hw4, SoftmaxScratchSize, SoftmaxPlain> {
  int Init(const uint32_t* stored, uint32_t bytes) override {
    if (int status = Operator::Init(stored, bytes)) return status;
    return Input().IsPlain() && words().axis != 1 ? kInvalidData : kOk;
  }
};

// Of each image the `kept` largest values become their softmax, all others 0. Plain tensors.
struct TopKWords {
  uint32_t axis, kept;

  bool Valid() const { return axis == 1 && kept >= 1; }
  Dims Shape(const Dims& in) const { return kept > in[1] * in[2] * in[3] ? Dims{} : in; }
};
void TopKSoftmax(const TopKWords&, const RuntimeTensor& in, float* scratch, const RuntimeTensor& out);
uint64_t TopKScratchSize(const TopKWords&, const RuntimeTensor& in);

}  // namespace vrk
