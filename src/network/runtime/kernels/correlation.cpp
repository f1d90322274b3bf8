/*
 * Slides templates over feature maps, and compares two maps under sideways shifts.
 * Correlation2dKernel::Reshape states the first task as a convolution whose weights are the
 * template; Execute then runs it channel by channel, folded if there are at most two channels, and
 * sums the results into groups where needed, or else packs the template for the general
 * convolution. ScratchSize has to follow the same branches as Execute, which lays out its buffers
 * one after the other. Correlation1d stands apart: Valid and Shape set the limits that its loops
 * count on, and it averages products or absolute differences over a square window for each shift.
 */
#include "network/runtime/kernels/correlation.h"

#include <arm_neon.h>

#include <algorithm>
#include <cmath>

#include "network/runtime/kernels/convolution/depthwise.h"
#include "network/runtime/kernels/convolution/gemm_conv.h"
#include "network/runtime/kernels/layout.h"

namespace vrk {
namespace {

// Output channel j becomes the sum of as many channels in a row as there are more of them.
void SumChannels(const float* in, int64_t channels, int64_t pixels, int64_t out_channels, float* out) {
  // The sums build up in place, so the output must start at zero; this clears the padding lanes
  // too.
  std::fill_n(out, base::RoundUp<int64_t>(out_channels, 4) * pixels, 0.f);
  for (int64_t c = 0; c < channels; ++c) {
    // Six channels into two outputs: channels 0 to 2 go to output 0, and 3 to 5 to output 1.
    const int64_t j = c * out_channels / channels;
    const float* from = in + c / 4 * 4 * pixels + c % 4;
    float* to = out + j / 4 * 4 * pixels + j % 4;
    for (int64_t p = 0; p < pixels; ++p) to[4 * p] += from[4 * p];
  }
}

// With one or two channels half of the lanes would multiply padding. Folded, they compute the lower rows of the result
// while the others compute the upper rows: the same sums in half the time.
class FoldedCorrelation {
 public:
  static bool Fits(const ConvShape& s) { return s.c <= 2; }

  // With a map of 10 rows and 8 output rows, lower_ is 4 and the folded map has 6 rows for 4
  // output rows. Lanes 2 and 3 see the map from row 4 on.
  explicit FoldedCorrelation(const ConvShape& s) : folded_(s), lower_(s.out_h / 2) {
    folded_.h -= lower_;
    folded_.out_h -= lower_;
  }

  // The map and the template, folded; then what the convolution needs.
  uint64_t ScratchSize() const { return 16 * (folded_.Pixels() + folded_.Taps()) + DepthwiseScratchSize(folded_); }

  int Forward(const ConvData& d) const {
    float* const map = d.scratch;
    float* const pattern = map + 4 * folded_.Pixels();
    JoinHalves(d.in, d.in + int64_t{4} * lower_ * folded_.w, folded_.Pixels(), map);
    JoinHalves(d.weights, d.weights, folded_.Taps(), pattern);
    // The bias isn't folded: lanes 2 and 3 take their own values from it. That works because
    // Execute passes four zeros.
    const int status = DepthwiseForward(folded_, {map, pattern, d.bias, pattern + int64_t{4} * folded_.Taps(), d.out});
    // The lower rows move to their place. Of an odd number, the middle one was computed twice.
    const int64_t moved = int64_t{lower_} * folded_.out_w;
    // For 7 output rows, lower_ is 3 and four rows are computed; folded rows 1 to 3 become rows 4
    // to 6. Writing starts just past the folded result, so no source is overwritten before it is
    // read.
    for (int64_t p = folded_.OutPixels() - moved; p < folded_.OutPixels(); ++p)
      vst1q_f32(d.out + 4 * (p + moved), vcombine_f32(vld1_f32(d.out + 4 * p + 2), vdup_n_f32(0)));
    return status;
  }

 private:
  // Each pixel gets the first two lanes of one pixel from either side.
  static void JoinHalves(const float* low, const float* high, int64_t pixels, float* out) {
    for (int64_t i = 0; i < 4 * pixels; i += 4) vst1q_f32(out + i, vcombine_f32(vld1_f32(low + i), vld1_f32(high + i)));
  }

  ConvShape folded_;
  int32_t lower_;  // the row at which lanes 2 and 3 begin
};

// Every pixel of one image to mean 0 and mean square 1 over its channels.
void NormalisePixels(const float* in, int64_t channels, int64_t pixels, float* out) {
  const auto at = [&](auto* image, int64_t p, int64_t c) { return image + c / 4 * 4 * pixels + 4 * p + c % 4; };
  // Padding lanes must be zero, since Correlation1d adds up all four lanes of a block.
  std::fill_n(out, base::RoundUp<int64_t>(channels, 4) * pixels, 0.f);
  for (int64_t p = 0; p < pixels; ++p) {
    float sum = 0, squares = 0;
    for (int64_t c = 0; c < channels; ++c) sum += *at(in, p, c);
    for (int64_t c = 0; c < channels; ++c) {
      const float v = *at(in, p, c) - sum / static_cast<float>(channels);
      *at(out, p, c) = v;
      squares = std::fma(v, v, squares);
    }
    // The small term keeps 0 / 0 away: with a single channel each deviation is 0, and stays 0.
    // Channels 1 and 3 have mean 2 and length 1, and become -1 and 1.
    const float length = std::sqrt(squares / static_cast<float>(channels)) + 1e-9f;
    for (int64_t c = 0; c < channels; ++c) *at(out, p, c) /= length;
  }
}

}  // namespace

int Correlation2dKernel::Init(const uint32_t* words, uint32_t bytes) {
  if (bytes < 4 || words[0] > kMaxExtent) return kInvalidData;
  // Zero groups count as one, as Reshape divides by the number.
  groups_ = std::max(words[0], 1u);
  return kOk;
}

int Correlation2dKernel::Reshape() {
  const auto [templates, template_channels, h, w] = Input(0).dims;
  const auto [maps, channels, map_h, map_w] = Input(1).dims;
  if (maps % templates || channels % groups_ || template_channels % channels || h > map_h || w > map_w)
    return kBadShape;
  // This makes the weights use up the template exactly: 8 template channels over 4 map channels in
  // 2 groups give 4 outputs with 2 inputs each.
  const int64_t outputs = template_channels / channels * groups_;
  if (int status = Output().SetDims(maps, outputs, map_h - h + 1, map_w - w + 1)) return status;
  ConvShape& s = shape_;
  s.c = channels;
  s.h = map_h;
  s.w = map_w;
  s.kernel_h = h;
  s.kernel_w = w;
  s.out_h = Output().dims[2];
  s.out_w = Output().dims[3];
  // As many filters as channels: each channel by itself, in the layout that the template has already.
  const bool per_channel = template_channels == channels;
  // Here the convolution's outputs differ from the tensor's: it makes one for each channel, and
  // SumChannels later reduces them to groups_.
  s.outputs = per_channel ? channels : outputs;
  s.group = per_channel ? channels : groups_;
  std::ranges::copy(GemmConvTuning(s), s.tuning);
  return kOk;
}

// Scratch: zeros for the bias; per channel the unsummed result, otherwise the template as plain and as packed weights;
// what the convolution needs.
uint64_t Correlation2dKernel::ScratchSize() {
  const ConvShape& s = shape_;
  const uint64_t bias = 4 * base::RoundUp<uint64_t>(s.outputs, 4);
  if (PerChannel())
    return bias + Sums() * bias * s.OutPixels() +
           (FoldedCorrelation::Fits(s) ? FoldedCorrelation(s).ScratchSize() : DepthwiseScratchSize(s));
  return bias + 4 * PlainTemplate() + GemmConvPackedWeightSize(s) + GemmConvScratchSize(s);
}

// Counted in floats. Execute also uses it as the offset of the packed weights, so both must change
// together.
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
    // Maps share templates in runs: with 6 maps and 2 templates, maps 0 to 2 use the first and 3
    // to 5 the second.
    const float* pattern = Input(0).Data() + i / maps_each * template_floats;
    ConvData d{Input(1).Data() + i * in_floats, pattern, Scratch(), after_bias, Output().Data() + i * out_floats};
    if (PerChannel()) {
      float* const out = d.out;
      // The unsummed channels can't go to the output, which has room for groups_ channels only, so
      // they take the scratch behind the bias and the convolution's own scratch moves up.
      if (Sums()) {
        d.out = after_bias;
        d.scratch = after_bias + bias * s.OutPixels();
      }
      if (int status = FoldedCorrelation::Fits(s) ? FoldedCorrelation(s).Forward(d) : DepthwiseForward(s, d))
        return status;
      if (Sums()) SumChannels(d.out, s.c, s.OutPixels(), groups_, out);
      continue;
    }
    float* const packed = after_bias + PlainTemplate();
    // The packed weights stay in scratch for all maps of a template, so nothing may write over
    // them in between.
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

bool Correlation1dWords::Valid() const {
  // An odd side gives the window a middle pixel, and the bound of 1 << 15 keeps the sums in Shape
  // small. Shape divides by step and stride, so they must be at least 1.
  const auto [least, most] = std::minmax({side, stride, step, reach});
  return least >= 1 && std::max(most, pad) < 1 << 15 && side % 2 == 1 && pad >= 0 && std::abs(int64_t{shift}) <= pad &&
         std::abs(int64_t{direction}) <= 1 && distance <= 1;
}

Dims Correlation1dWords::Shape(const Dims& a, const Dims& b) const {
  // Leaves out columns where a shifted window would leave the padded map. For width 100, pad 0,
  // reach 8 and side 3 there remain 100 - 2 * 9 = 82, or 41 at stride 2. Rows have no such margin.
  const int64_t steps = reach / step, columns = a[3] + 2 * pad - 2 * (reach + side / 2);
  if (a != b || columns < 1) return {};
  return {a[0], (direction ? 1 : 2) * steps + 1, (a[2] + stride - 1) / stride, (columns + stride - 1) / stride};
}

uint64_t Correlation1dScratchSize(const Correlation1dWords& words, const RuntimeTensor& a, const RuntimeTensor&) {
  return words.normalise ? 2 * a.PaddedBytes() / a.dims[0] : 0;
}

void Correlation1d(const Correlation1dWords& words, const RuntimeTensor& a, const RuntimeTensor& b, float* scratch,
                   const RuntimeTensor& out) {
  const auto [pad, side, stride, step, reach, direction, shift, normalise, distance] = words;
  const auto [n, c, h, w] = a.dims;
  const int64_t pixels = h * w, image = a.PaddedChannels() * pixels;
  // The full window counts even at the border, where pixels outside enter as zeros.
  const float divisor = static_cast<float>(int64_t{side} * side * c);
  for (int64_t i = 0; i < n; ++i) {
    const float *first = a.Data() + i * image, *second = b.Data() + i * image;
    if (normalise) {
      NormalisePixels(first, c, pixels, scratch);
      NormalisePixels(second, c, pixels, scratch + image);
      first = scratch;
      second = scratch + image;
    }
    const auto load = [&, h = h, w = w](const float* from, int64_t block, int64_t y, int64_t x) {
      const bool inside = y >= 0 && y < h && x >= 0 && x < w;
      return inside ? vld1q_f32(from + block * pixels + 4 * (y * w + x)) : vdupq_n_f32(0);
    };
    for (int64_t d = 0; d < out.dims[1]; ++d) {
      // With reach 8 and step 2, direction 0 runs from -8 to 8 in 9 shifts, 1 from 0 to 8, and -1
      // from -8 to 0.
      const int64_t moved = (d - (direction == 1 ? 0 : reach / step)) * step;
      for (int64_t y = 0; y < out.dims[2]; ++y)
        for (int64_t x = 0; x < out.dims[3]; ++x) {
          // Starting at reach leaves space for the largest shift to the left: with pad and shift 0
          // and reach 8, the first window begins at column 8, and moved by -8 at column 0.
          const int64_t top = y * stride - side / 2, left = x * stride + reach - pad + shift;
          float32x4_t sum = vdupq_n_f32(0);
          for (int64_t row = top; row < top + side; ++row)
            for (int64_t column = left; column < left + side; ++column)
              for (int64_t block = 0; block < c; block += 4) {
                const float32x4_t p = load(first, block, row, column), q = load(second, block, row, column + moved);
                sum = distance ? vaddq_f32(sum, vabdq_f32(p, q)) : vfmaq_f32(sum, p, q);
              }
          out.Data()[out.Offset(i, d, y, x)] = vaddvq_f32(sum) / divisor;
        }
    }
  }
}

}  // namespace vrk
