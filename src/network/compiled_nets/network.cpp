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

// The next halves as floats. False without memory.
bool Take(const uint16_t*& halves, const TensorDesc& desc, base::FreePtr<float>& floats) {
  if (desc.count == 0) return true;
  floats = AlignedAlloc64(desc.byte_size);
  if (!floats) return false;
  HalfArrayToFloat(halves, floats.get(), desc.count);
  halves += desc.count;
  return true;
}

bool PackRows(ReadyLayer& layer) {
  base::FreePtr<float> packed = AlignedAlloc64(fc_packed_weight_bytes(layer.channels, layer.in_channels));
  if (!packed) return false;
  fc_pack_weights(layer.channels, layer.in_channels, layer.weights.get(), packed.get());
  layer.weights = std::move(packed);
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

std::shared_ptr<const ReadyNetwork> CompiledNetwork::Ready() {
  if (!ready_) ready_ = setupConvDescs();
  return ready_;
}

std::shared_ptr<const ReadyNetwork> CompiledNetwork::setupConvDescs() const {
  const Architecture plan = architecture_();
  auto made = std::make_shared<ReadyNetwork>();
  made->side = plan.side;
  made->outputs = plan.outputs;
  for (const std::string& layer : plan.layer_names) made->layer_names.push_back(DigestOf(layer.c_str()));
  for (const std::string& blob : plan.blob_names) made->blob_names.push_back(DigestOf(blob.c_str()));

  uint64_t count = 0;
  for (const Layer& layer : plan.layers) {
    const ReadyLayer& described = made->layers.emplace_back(Describe(layer));
    count += described.weight_desc.count + described.bias_desc.count;
  }
  if (count * sizeof(uint16_t) != static_cast<uint64_t>(end_ - begin_)) {
    base::PrintModelFailure("%s: no constants in this build", name_);
    return nullptr;
  }
  const auto* halves = reinterpret_cast<const uint16_t*>(begin_);
  for (ReadyLayer& layer : made->layers) {
    if (!Take(halves, layer.weight_desc, layer.weights) || !Take(halves, layer.bias_desc, layer.bias)) return nullptr;
    if (layer.op == Op::kFull && !PackRows(layer)) return nullptr;
  }
  return made;
}

}  // namespace qmt::compiled
