/*
 * Slides each template over its search maps and writes how strongly they agree at each place, by
 * treating the template as the weights of a convolution without bias. Reshape fills shape_, from
 * which both the scratch size and the choice of path follow, so it has to run before ScratchSize
 * and Execute. With one group per channel the depthwise routine reads the template as it lies, and
 * its channels may be summed into groups afterwards; otherwise the template is repacked for the
 * general convolution.
 */
#include "runtime/kernels/correlation.h"

#include <algorithm>

#include "runtime/kernels/depthwise.h"
#include "runtime/kernels/gemm_conv.h"
#include "runtime/kernels/layout.h"

namespace vrk {
namespace {

// Output channel j becomes the sum of as many channels in a row as there are more of them.
void SumChannels(const float* in, int64_t channels, int64_t pixels, int64_t out_channels, float* out) {
  std::fill_n(out, base::RoundUp<int64_t>(out_channels, 4) * pixels, 0.f);
  for (int64_t c = 0; c < channels; ++c) {
    // With 8 channels and 2 outputs, channels 0 to 3 go to output 0 and 4 to 7 to output 1.
    const int64_t j = c * out_channels / channels;
    const float* from = in + c / 4 * 4 * pixels + c % 4;
    float* to = out + j / 4 * 4 * pixels + j % 4;
    for (int64_t p = 0; p < pixels; ++p) to[4 * p] += from[4 * p];
  }
}

}  // namespace

int Correlation2dKernel::Init(const uint32_t* words, uint32_t bytes) {
  if (bytes < 4 || words[0] > kMaxExtent) return kInvalidData;
  groups_ = std::max(words[0], 1u);
  return kOk;
}

int Correlation2dKernel::Reshape() {
  const auto [templates, template_channels, h, w] = Input(0).dims;
  const auto [maps, channels, map_h, map_w] = Input(1).dims;
  if (maps % templates || channels % groups_ || template_channels % channels || h > map_h || w > map_w)
    return kBadShape;
  // A template of 512 channels on a map of 256 holds two filters for each group.
  const int64_t outputs = template_channels / channels * groups_;
  if (int status = Output().SetDims(maps, outputs, map_h - h + 1, map_w - w + 1)) return status;
  ConvShape& s = shape_;
  s.c = channels, s.h = map_h, s.w = map_w;
  s.kernel_h = h, s.kernel_w = w;
  s.out_h = Output().dims[2], s.out_w = Output().dims[3];
  // As many filters as channels: each channel by itself, in the layout that the template has already.
  const bool per_channel = template_channels == channels;
  s.outputs = per_channel ? channels : outputs;
  s.group = per_channel ? channels : groups_;
  std::ranges::copy(GemmConvTuning(s), s.tuning);
  return kOk;
}

// Scratch: zeros for the bias; per channel the unsummed result, otherwise the template as plain and as packed weights;
// what the convolution needs.
uint64_t Correlation2dKernel::ScratchSize() {
  const ConvShape& s = shape_;
  // Here in bytes, whereas Execute counts the same areas in floats.
  const uint64_t bias = 4 * base::RoundUp<uint64_t>(s.outputs, 4);
  if (PerChannel()) return bias + Sums() * bias * s.OutPixels() + DepthwiseScratchSize(s);
  return bias + 4 * PlainTemplate() + GemmConvPackedWeightSize(s) + GemmConvScratchSize(s);
}

int64_t Correlation2dKernel::PlainTemplate() const {
  return base::RoundUp<int64_t>(int64_t{shape_.outputs} * shape_.GroupInputs() * shape_.Taps(), 4);
}

int Correlation2dKernel::Execute() {
  const ConvShape& s = shape_;
  const int64_t maps = Input(1).dims[0], maps_each = maps / Input(0).dims[0],
                bias = base::RoundUp<int64_t>(s.outputs, 4);
  const int64_t template_floats = Input(0).PaddedElements() / Input(0).dims[0];
  const int64_t in_floats = Input(1).PaddedElements() / maps, out_floats = Output().PaddedElements() / maps;
  float* const after_bias = Scratch() + bias;
  std::fill_n(Scratch(), bias, 0.f);
  for (int64_t i = 0; i < maps; ++i) {
    // With 6 maps and 2 templates, maps 0 to 2 use the first and 3 to 5 the second.
    const float* pattern = Input(0).Data() + i / maps_each * template_floats;
    ConvData d{Input(1).Data() + i * in_floats, pattern, Scratch(), after_bias, Output().Data() + i * out_floats};
    if (PerChannel()) {
      float* const out = d.out;
      // The unsummed channels go to scratch, and the routine's own scratch moves behind them so
      // that the two do not overlap.
      if (Sums()) d.out = after_bias, d.scratch = after_bias + bias * s.OutPixels();
      if (int status = DepthwiseForward(s, d)) return status;
      if (Sums()) SumChannels(d.out, s.c, s.OutPixels(), groups_, out);
      continue;
    }
    float* const packed = after_bias + PlainTemplate();
    // Packing happens once per template; the packed weights must outlast its other maps, which is
    // why d.scratch starts behind them.
    if (i % maps_each == 0) {
      Nc4hw4ToNchw(pattern, 1, Input(0).dims[1], s.kernel_h, s.kernel_w, after_bias);
      GemmConvPackWeights(s, after_bias, packed);
    }
    d.weights = packed;
    d.scratch = packed + GemmConvPackedWeightSize(s) / 4;
    if (int status = GemmConvForward(s, d)) return status;
  }
  return kOk;
}

}  // namespace vrk
