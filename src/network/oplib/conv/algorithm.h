// What the entry points ask of an algorithm, and the algorithms that there are.
#pragma once

#include <cstdint>

#include "network/oplib/context.h"

namespace oplib::conv {

// One group of one image. A depthwise algorithm gets all groups at once, as so many channels.
struct Conv {
  int64_t c, outputs;  // channels
  int64_t kernel_h, kernel_w, stride_h, stride_w, pad_h, pad_w, dilation_h, dilation_w;
  int64_t h, w, out_h, out_w;

  int64_t Taps() const { return kernel_h * kernel_w; }
  int64_t Pixels() const { return out_h * out_w; }
  // The input rows (columns) under so many rows (columns) of outputs.
  int64_t RowsUnder(int64_t rows) const { return (rows - 1) * stride_h + (kernel_h - 1) * dilation_h + 1; }
  int64_t ColumnsUnder(int64_t cols) const { return (cols - 1) * stride_w + (kernel_w - 1) * dilation_w + 1; }

  bool HasKernel(int64_t side) const { return kernel_h == side && kernel_w == side; }
  // A square filter without dilation, and the same stride both ways.
  bool Is(int64_t side, int64_t stride) const {
    return HasKernel(side) && stride_h == stride && stride_w == stride && dilation_h == 1 && dilation_w == 1;
  }
  bool IsPointwise(int64_t stride) const { return Is(1, stride) && pad_h == 0 && pad_w == 0; }
};

struct ConvData {
  const float *in, *weights, *bias;
  float *workspace, *out;
};

using ForwardFn = void(const OpContext& context, const Conv& conv, const ConvData& data);

// Sizes are bytes. Only `supported` and `packed_size` are asked about shapes that the algorithm does not take.
struct Algorithm {
  bool (*supported)(const Conv& conv);
  uint64_t (*workspace_size)(const Conv& conv, int threads);
  uint64_t (*packed_size)(const Conv& conv);
  void (*prepack)(const Conv& conv, int threads, const float* raw, float* packed);  // null: it reads the raw weights
  ForwardFn *forward, *forward_parallel;
  ForwardFn *reflected = nullptr, *reflected_parallel = nullptr;  // for 3 x 3 at stride 1, if it can mirror
};

extern const Algorithm kPlainGemm, kDirect, kDepthwise, kPackedGemm;
extern const Algorithm kWinogradF2x3, kWinogradF4x3, kWinogradF4x5, kWinogradF6x3;

// The forward for one thread is the parallel one in a context without pools.
template <ForwardFn* kParallel>
void OnCaller(const OpContext&, const Conv& conv, const ConvData& data) {
  kParallel(OpContext{}, conv, data);
}

}  // namespace oplib::conv
