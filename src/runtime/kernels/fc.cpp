/*
 * Multiplies each item of the input by a weight matrix, then adds the bias and applies the
 * activation. Init checks the weight count and reserves arena space, Prepare packs raw weights
 * into that space or takes packed ones as they are, and Execute runs the kernel once per item.
 * Packing and execution must agree on the input order: blocked items read in place count their
 * padding lanes as inputs, while all others are first brought into plain order.
 */
#include "runtime/kernels/fc.h"

#include <algorithm>

#include "kernels/asm/armv8_kernels.h"
#include "kernels/core_type.h"
#include "kernels/panels.h"
#include "runtime/kernels/layout.h"

namespace vrk {

uint64_t FcWeightSize(int64_t outputs, int64_t inputs) {
  return 4 * base::RoundUp<int64_t>(outputs, 4) * base::RoundUp<int64_t>(inputs, 4);
}

void FcPackWeightsC4(int outputs, int c, int h, int w, const float* raw, float* packed) {
  const int64_t pixels = int64_t{h} * w, inputs = c * pixels;
  const auto weight = [&](int64_t output, int64_t input) {
    // With 6 channels of 10 pixels, input 45 is lane 1 of vector 11, so channel 5 at pixel 1, raw
    // offset 51; input 47 falls on channel 7, which is padding and weighs 0.
    const int64_t channel = input / 4 / pixels * 4 + input % 4;
    return channel < c ? raw[output * inputs + channel * pixels + input / 4 % pixels] : 0.0f;
  };
  kernels::PackFullyConnected(outputs, base::RoundUp(c, 4) * pixels, weight, packed);
}

void FcPackWeightsFlat(int outputs, int c, int h, int w, const float* raw, float* packed) {
  const int64_t inputs = int64_t{c} * h * w;
  const auto weight = [&](int64_t output, int64_t input) {
    return input < inputs ? raw[output * inputs + input] : 0.0f;
  };
  kernels::PackFullyConnected(outputs, base::RoundUp<int64_t>(inputs, 4), weight, packed);
}

int64_t FcKernel::PaddedInputs() {
  const auto [n, c, h, w] = Input().dims;
  // An item of 5 x 1 x 3 counts 24 inputs in place, but 16 in plain order.
  return InPlace() ? Input().PaddedChannels() * h * w : base::RoundUp<int64_t>(c * h * w, 4);
}

int FcKernel::Init(const uint32_t* words, uint32_t bytes) {
  if (int status = ReadParams(words, bytes, &params_)) return status;
  // Optional words that are missing keep their zeros, which means no activation.
  std::memcpy(&end_, words + sizeof(params_) / 4, std::min<size_t>(bytes / 4 * 4 - sizeof(params_), sizeof(end_)));
  const bool plain = Input().IsPlain();
  if (params_.outputs < 1 || params_.outputs > kMaxExtent || end_.activation > kPrelu) return kInvalidData;
  if (plain ? end_.activation != kNone : params_.axis < 1 || params_.axis > 3) return kInvalidData;

  const uint64_t outputs = params_.outputs, size = FcWeightSize(outputs, PaddedInputs());
  const bool pack = params_.raw || plain;
  stored_ = runtime().GetConstantFloatEx(params_.weights, pack);
  // Raw weights hold no padding: 10 outputs of 6 plain inputs need 60 floats raw but 96 packed.
  if (stored_.count < (pack ? outputs * (Input().Elements() / Input().dims[0]) : size / 4)) return kInvalidData;
  // Must be the size and alignment that Prepare asks for later.
  if (pack) runtime().ReserveArena(size, 128);
  if (params_.has_bias) bias_ = runtime().GetConstantFloat(params_.bias);
  if (end_.activation == kPrelu) slopes_ = runtime().GetConstantFloat(end_.slopes);
  for (const auto& [needed, view] : {std::pair(params_.has_bias != 0, &bias_), {end_.activation == kPrelu, &slopes_}})
    if (needed && view->count < outputs) return kInvalidData;
  return kOk;
}

int FcKernel::Reshape() {
  Dims dims{Input().dims[0], 1, 1, 1};
  dims[Input().IsPlain() ? 1 : params_.axis] = params_.outputs;
  return Output().SetDims(dims);
}

int FcKernel::Prepare() {
  weights_ = stored_.data;
  if (!params_.raw && !Input().IsPlain()) return kOk;
  float* packed = static_cast<float*>(runtime().AllocateFromArena(FcWeightSize(params_.outputs, PaddedInputs()), 128));
  if (!packed) return kNoMemory;
  const auto [n, c, h, w] = Input().dims;
  (InPlace() ? FcPackWeightsC4 : FcPackWeightsFlat)(params_.outputs, c, h, w, stored_.data, packed);
  weights_ = packed;
  return kOk;
}

int FcKernel::Execute() {
  const auto kernel = kernels::DetectCoreType() ? fc_kernel_in_order : fc_kernel_armv8;
  const int64_t outputs = PaddedOutputs(), inputs = PaddedInputs();
  const auto [n, c, h, w] = Input().dims;
  float *sums = Scratch(), *flat = sums + outputs;
  std::fill_n(flat + inputs - 4, 4, 0.0f);  // those behind the last input stay 0
  for (int64_t item = 0; item < n; ++item) {
    const float* in = Input().Data() + item * Input().PaddedElements() / n;
    if (!InPlace()) {
      if (Input().IsPlain())
        std::copy_n(in, c * h * w, flat);
      else
        Nc4hw4ToNchw(in, 1, c, h, w, flat);
      in = flat;
    }
    std::fill_n(sums, outputs, 0.0f);
    kernel(outputs, inputs, in, weights_, sums);
    Finish(sums, Output().Data() + item * Output().PaddedElements() / n);
  }
  return kOk;
}

void FcKernel::Finish(const float* sums, float* out) {
  // Outputs along an axis of pixels stand in the first lane of their block.
  const int64_t step = Output().IsPlain() || params_.axis == 1 ? 1 : 4;
  // Runs over the real outputs, so the sums of padding rows are dropped.
  for (int64_t i = 0; i < params_.outputs; ++i) {
    float value = sums[i];
    if (bias_.data) value += bias_.data[i];
    // A leaky slope of 0 gives a plain ReLU; with a slope of 0.5, a sum of -3 and a bias of 1
    // become -1.
    if (end_.activation != kNone && !(value > 0)) value *= end_.activation == kPrelu ? slopes_.data[i] : end_.slope;
    out[step * i] = value;
  }
}

}  // namespace vrk
