/*
 * Computes fully connected layers, where each output is a weighted sum of all inputs of an item,
 * plus an optional bias and activation. Init checks the words and fills `layer_`, Prepare repacks
 * raw weights into the arena and redirects `layer_.weights` to them, and Execute picks an instance
 * of Forward. Prepare must therefore come before Execute when weights are raw. Padding, packing,
 * scratch and arena sizes all rest on the same rounding to multiples of 4 and have to change
 * together.
 */
#include "network/runtime/kernels/fc.h"

#include <algorithm>

#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/core_type.h"
#include "network/kernels/panels.h"
#include "network/runtime/kernels/layout.h"

namespace vrk {
namespace {

// The inputs of an item, as the weights count them. `flat`: in plain order.
int64_t PaddedInputs(const RuntimeTensor& in, bool flat) {
  // With c = 5, h = 1, w = 3, plain order pads the 15 values to 16, while blocked order pads the
  // channels to 8 and counts 24.
  const auto [n, c, h, w] = in.dims;
  return flat ? base::RoundUp<int64_t>(c * h * w, 4) : in.PaddedChannels() * h * w;
}

// The values are those of the activation word and also the columns of `kForward` in Execute, so
// their order is fixed.
enum FcActivation : uint32_t { kNone, kLeaky, kPrelu };

template <bool kFlat, FcActivation kActivation>
void Forward(const FcLayer& layer, const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) {
  const auto kernel = kernels::DetectCoreType() ? fc_kernel_in_order : fc_kernel_armv8;
  const int64_t outputs = base::RoundUp<int64_t>(layer.outputs, 4), inputs = PaddedInputs(in, kFlat);
  // Outputs along an axis of pixels stand in the first lane of their block.
  const int64_t step = out.IsPlain() || layer.axis == 1 ? 1 : 4;
  const auto [n, c, h, w] = in.dims;
  float *const sums = scratch, *const flat = sums + outputs;
  // Rounding adds at most three inputs, so they lie within the last four. Each item overwrites
  // only real inputs, so clearing once serves the whole batch.
  std::fill_n(flat + inputs - 4, 4, 0.0f);  // those behind the last input stay 0
  for (int64_t item = 0; item < n; ++item) {
    const float* from = in.Data() + item * in.PaddedElements() / n;
    float* const to = out.Data() + item * out.PaddedElements() / n;
    if (kFlat) {
      if (in.IsPlain())
        std::copy_n(from, c * h * w, flat);
      else
        Nc4hw4ToNchw(from, 1, c, h, w, flat);
      from = flat;
    }
    // One buffer serves all items, so the sums of the previous item must go first.
    std::fill_n(sums, outputs, 0.0f);
    kernel(outputs, inputs, from, layer.weights, sums);
    for (int64_t i = 0; i < layer.outputs; ++i) {
      float value = sums[i];
      if (layer.bias) value += layer.bias[i];
      // The activation follows the bias: a sum of -3 with bias 1 and slope 0.5 gives -1. The
      // negated test also sends NaN through the product, which keeps it NaN.
      if (kActivation != kNone && !(value > 0)) value *= kActivation == kPrelu ? layer.slopes[i] : layer.slope;
      to[step * i] = value;
    }
  }
}
constexpr auto FcC4Forward = Forward<false, kNone>, FcC4ForwardLeakyRelu = Forward<false, kLeaky>,
               FcC4ForwardPrelu = Forward<false, kPrelu>, FcFlatForward = Forward<true, kNone>,
               FcFlatForwardLeakyRelu = Forward<true, kLeaky>, FcFlatForwardPrelu = Forward<true, kPrelu>;
constexpr auto FcForward = FcFlatForward;  // plain items

}  // namespace

uint64_t FcWeightSize(int64_t outputs, int64_t inputs) {
  // Bytes of 4 per float: 10 outputs and 6 inputs take 4 * 12 * 8 = 384.
  return 4 * base::RoundUp<int64_t>(outputs, 4) * base::RoundUp<int64_t>(inputs, 4);
}

void FcPackWeightsC4(int outputs, int c, int h, int w, const float* raw, float* packed) {
  const int64_t pixels = int64_t{h} * w, inputs = c * pixels;
  const auto weight = [&](int64_t output, int64_t input) {
    // Finds the channel of a position in a blocked item. With c = 6 and 2 pixels, input 13 is
    // vector 3, lane 1: block 1, hence channel 5, at pixel 1, so raw weight 11 of the row. Input
    // 14 would be channel 6, which is padding and gets weight 0.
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

int FcKernel::Init(const uint32_t* words, uint32_t bytes) {
  if (int status = ReadParams(words, bytes, &words_, 3)) return status;
  const auto& w = words_;
  const bool plain = Input().IsPlain(), pack = Packs();
  if (w.outputs < 1 || w.outputs > kMaxExtent || w.activation > kPrelu) return kInvalidData;
  // The slope of kLeaky is word 7, the slopes of kPrelu are word 8.
  if (w.activation != kNone && bytes / 4 < 7 + w.activation) return kInvalidData;
  // Execute has only the routine without activation for plain inputs. For blocked ones, axis 0 is
  // excluded because it holds the items.
  if (plain ? w.activation != kNone : w.axis < 1 || w.axis > 3) return kInvalidData;

  const uint64_t outputs = w.outputs, size = FcWeightSize(outputs, PaddedInputs(Input(), Flat()));
  stored_ = runtime().GetConstantFloatEx(w.weights, pack);
  // Raw weights come without padding, packed ones must already fill the rounded size.
  if (stored_.count < (pack ? outputs * (Input().Elements() / Input().dims[0]) : size / 4)) return kInvalidData;
  // Prepare allocates exactly this size and alignment later, so both calls must agree.
  if (pack) runtime().ReserveArena(size, 128);
  if (w.has_bias) bias_ = runtime().GetConstantFloat(w.bias);
  if (w.activation == kPrelu) slopes_ = runtime().GetConstantFloat(w.slopes);
  if ((w.has_bias && bias_.count < outputs) || (w.activation == kPrelu && slopes_.count < outputs)) return kInvalidData;
  layer_ = {w.outputs, plain ? 1 : w.axis, stored_.data, bias_.data, w.slope, slopes_.data};
  return kOk;
}

int FcKernel::Reshape() {
  Dims dims{Input().dims[0], 1, 1, 1};
  dims[layer_.axis] = layer_.outputs;
  return Output().SetDims(dims);
}

uint64_t FcKernel::ScratchSize() {
  // Matches the split in Forward: the sums, then the flattened item. The second part is needed
  // even when items are read in place, because Forward clears its end in either case.
  return 4 * (base::RoundUp<int64_t>(layer_.outputs, 4) + PaddedInputs(Input(), Flat()));
}

int FcKernel::Prepare() {
  if (!Packs()) return kOk;
  const uint64_t size = FcWeightSize(layer_.outputs, PaddedInputs(Input(), Flat()));
  float* packed = static_cast<float*>(runtime().AllocateFromArena(size, 128));
  if (!packed) return kNoMemory;
  const auto [n, c, h, w] = Input().dims;
  (Flat() ? FcPackWeightsFlat : FcPackWeightsC4)(words_.outputs, c, h, w, stored_.data, packed);
  layer_.weights = packed;
  return kOk;
}

int FcKernel::Execute() {
  constexpr decltype(FcForward) kForward[][3] = {{FcC4Forward, FcC4ForwardLeakyRelu, FcC4ForwardPrelu},
                                                 {FcFlatForward, FcFlatForwardLeakyRelu, FcFlatForwardPrelu}};
  // Init has limited the activation to kPrelu, so the column stays within the table.
  const auto forward = Input().IsPlain() ? FcForward : kForward[flatten_][words_.activation];
  forward(layer_, Input(), Scratch(), Output());
  return kOk;
}

}  // namespace vrk
