/*
 * Turns a compiled network's description and its half floats into the layers that its instances
 * share. Ready calls Build when nothing is cached; Build describes the layers, checks that the
 * size of the constants fits the descriptors exactly, and then reads the constants in one pass.
 * The descriptors come first because they say how many halves belong to each layer. A failed Build
 * leaves nothing cached, so the next call tries again.
 */
#include "network/compiled_nets/network.h"

#include <cstring>

#include "base/android_log.h"
#include "base/half.h"
#include "network/oplib/matrix.h"

namespace qmt::compiled {
namespace {

using namespace oplib;

// The descriptors of a layer. Those of constants that it does not have stay empty.
ReadyLayer Describe(const Layer& layer) {
  ReadyLayer ready{layer};
  const int kernel = layer.kernel, stride = layer.stride;
  switch (layer.op) {
    case Op::kConvolution:
      convolution_set_param_2d(&ready.convolution, kernel / 2, kernel / 2, stride, stride, 1, kUndilated);
      // A 3 by 3 filter from 3 to 16 channels has 3 * 3 * 3 * 16 = 432 weights; with 16 biases
      // that makes 448 halves, or 896 bytes in the library.
      tensor_desc_set_4d(kFloat32, kernel, kernel, layer.in_channels, layer.channels, &ready.weight_desc);
      tensor_desc_set_1d(kFloat32, layer.channels, &ready.bias_desc);
      break;
    case Op::kFull:
      tensor_desc_set_2d(kFloat32, layer.in_channels, layer.channels, &ready.weight_desc);
      tensor_desc_set_1d(kFloat32, layer.channels, &ready.bias_desc);
      break;
    case Op::kPrelu:
      tensor_desc_set_4d(kFloat32, 1, 1, layer.channels, 1, &ready.weight_desc);
      break;
    case Op::kMaxPool:
    case Op::kAveragePool:
      pooling_set_param_2d(&ready.pooling, layer.op == Op::kMaxPool ? kPoolingMax : kPoolingAverage, kernel, kernel, 0,
                           0, stride, stride, layer.round_up);
      break;
    default:
      break;
  }
  return ready;
}

// The layers with their descriptors, still without constants.
std::vector<ReadyLayer> setupConvDescs(const std::vector<Layer>& layers) {
  std::vector<ReadyLayer> described;
  for (const Layer& layer : layers) described.push_back(Describe(layer));
  return described;
}

std::vector<DigestText> DigestsOf(const std::vector<std::string>& names) {
  std::vector<DigestText> digests;
  for (const std::string& name : names) digests.push_back(DigestOf(name.c_str()));
  return digests;
}

uint64_t CountConstants(const std::vector<ReadyLayer>& layers) {
  uint64_t count = 0;
  for (const ReadyLayer& layer : layers) count += layer.weight_desc.count + layer.bias_desc.count;
  return count;
}

// The next halves as floats. False without memory.
bool Take(const uint16_t*& halves, const TensorDesc& desc, base::FreePtr<float>& floats) {
  // Nothing is read and the pointer stays null, so layers without weights or bias pass through
  // here too.
  if (desc.count == 0) return true;
  floats = AlignedAlloc64(desc.byte_size);
  if (!floats) return false;
  HalfArrayToFloat(halves, floats.get(), desc.count);
  // halves is the caller's own pointer; moving it on makes the next call start at the next
  // constants.
  halves += desc.count;
  return true;
}

// Packs into a second block, as the plain rows are still being read; the assignment then frees
// them.
bool PackRows(ReadyLayer& layer) {
  base::FreePtr<float> packed = AlignedAlloc64(fc_packed_weight_bytes(layer.channels, layer.in_channels));
  if (!packed) return false;
  fc_pack_weights(layer.channels, layer.in_channels, layer.weights.get(), packed.get());
  layer.weights = std::move(packed);
  return true;
}

// Gives each layer its floats. False without memory.
bool LoadConstants(const uint16_t* halves, std::vector<ReadyLayer>& layers) {
  for (ReadyLayer& layer : layers) {
    // Weights come before bias, as they lie in the library, and || keeps that order. Packing works
    // on the layer's own floats and does not move halves.
    if (!Take(halves, layer.weight_desc, layer.weights) || !Take(halves, layer.bias_desc, layer.bias)) return false;
    if (layer.op == Op::kFull && !PackRows(layer)) return false;
  }
  return true;
}

}  // namespace

base::FreePtr<float> AlignedAlloc64(uint64_t bytes) {
  void* block = nullptr;
  if (!base::AlignedMalloc64(&block, bytes)) base::PrintModelFailure("NOT-Enough memory.");
  if (block) std::memset(block, 0, bytes);
  return base::FreePtr<float>(static_cast<float*>(block));
}

DigestText DigestOf(const char* name) {
  DigestText text;
  BlobNameDigest(name, std::strlen(name), text.data());
  return text;
}

const ReadyNetwork* CompiledNetwork::Ready() {
  // release gives up ownership for good: the network stays at this address for as long as the
  // process runs.
  if (!ready_) ready_ = Build().release();
  return ready_;
}

std::unique_ptr<const ReadyNetwork> CompiledNetwork::Build() const {
  const Architecture plan = architecture_();
  ReadyNetwork network = {.side = plan.side,
                          .layers = setupConvDescs(plan.layers),
                          .outputs = plan.outputs,
                          .layer_names = DigestsOf(plan.layer_names),
                          .blob_names = DigestsOf(plan.blob_names)};
  // Take does not look for the end of the constants, so this comparison must come before loading.
  // It refuses too many bytes as well as too few.
  if (CountConstants(network.layers) * sizeof(uint16_t) != static_cast<uint64_t>(end_ - begin_)) {
    base::PrintModelFailure("%s: no constants in this build", name_);
    return nullptr;
  }
  if (!LoadConstants(reinterpret_cast<const uint16_t*>(begin_), network.layers)) return nullptr;
  return std::make_unique<const ReadyNetwork>(std::move(network));
}

}  // namespace qmt::compiled
