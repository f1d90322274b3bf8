// How well one map fits onto the places of another.
#pragma once

#include "network/runtime/kernels/convolution/convolution.h"
#include "network/runtime/kernels/operator.h"

namespace vrk {

// Inputs: templates and search maps; each template serves as many maps in a row as there are more of them. A template
// is moved over its map like the filter of a convolution. Word: groups of channels, each with sums of its own; 0 is 1.
class Correlation2dKernel final : public RuntimeKernel {
 public:
  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  uint64_t ScratchSize() override;
  int Execute() override;

 private:
  bool PerChannel() const { return shape_.group == shape_.c && shape_.outputs == shape_.c; }
  bool Sums() const { return PerChannel() && groups_ != shape_.c; }
  int64_t PlainTemplate() const;

  int64_t groups_ = 1;
  ConvShape shape_;  // of one search map
};

// Two maps of the same extents, compared along their rows: channel d holds the mean product, or mean distance, of the
// patch around a pixel of the first map and its d-th partner in the second, counted from the left.
struct Correlation1dWords {
  int32_t pad, side, stride, step, reach;  // of the patches; `reach`: the largest displacement
  int32_t direction;                       // 0 both, 1 only to the right, -1 only to the left
  int32_t shift;                           // of both maps within their padding
  uint32_t normalise;                      // each pixel over its channels first
  uint32_t distance;                       // instead of the product

  bool Valid() const;
  Dims Shape(const Dims& a, const Dims& b) const;
};
void Correlation1d(const Correlation1dWords&, const RuntimeTensor& a, const RuntimeTensor& b, float* scratch,
                   const RuntimeTensor& out);
uint64_t Correlation1dScratchSize(const Correlation1dWords&, const RuntimeTensor& a, const RuntimeTensor& b);

}  // namespace vrk
