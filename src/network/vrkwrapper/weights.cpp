// Weights find their layers by name. Only their number is compared, not their shapes.
#include <span>

#include "base/half.h"
#include "network/kernels/limits.h"
#include "network/vrkwrapper/errors.h"
#include "network/vrkwrapper/messages.h"
#include "network/vrkwrapper/net_model.h"

namespace qmt::vrkwrapper {
namespace {

// The values of one layer, in the pieces in which they lie.
using Pieces = std::vector<std::span<const float>>;
using PiecesByLayer = std::map<std::string_view, Pieces>;

size_t Count(const Pieces& pieces) {
  size_t count = 0;
  for (std::span<const float> piece : pieces) count += piece.size();
  return count;
}

void HandOver(const Pieces& pieces, uint32_t element_type, LayerParameter* layer) {
  std::vector<float> joined;
  if (pieces.size() > 1) {
    joined.reserve(Count(pieces));
    for (std::span<const float> piece : pieces) joined.insert(joined.end(), piece.begin(), piece.end());
  }
  const std::span<const float> values = pieces.size() > 1 ? joined : pieces[0];

  if (element_type == oplib::kFloat32) {
    layer->SetWeights(values.data());
  } else if (element_type == oplib::kFloat16) {
    std::vector<uint16_t> halves(values.size());
    convert_fp32_to_fp16(values.data(), halves.data(), values.size());
    layer->SetWeights(halves.data());
  } else if (auto* takes_floats = dynamic_cast<HexagonParameter*>(layer)) {
    takes_floats->SetWeights(values.data());
  }
}

// No layer gets its weights before all have been found. Layers of one name each take a copy of the same values, so a
// small file can ask for any amount.
bool Bind(const PiecesByLayer& source, const NetModelImpl& model, const char* unit) {
  uint64_t bytes = 0;
  for (const auto& layer : model.layers) {
    const size_t needed = layer->GetWeightCount();
    if (needed == 0) continue;
    const auto found = source.find(layer->name());
    if (found == source.end())
      return Reject(unit, "Model not found, but required: %zu %s", needed, layer->name().c_str());
    if (const size_t given = Count(found->second); given != needed)
      return Reject(unit, "Model given: %zu, but required: %zu %s", given, needed, layer->name().c_str());
    bytes += needed * sizeof(float);
  }
  if (bytes > kernels::kMaxBlockBytes) FailAllocation(bytes);
  const uint32_t type = model.options.element_type;
  if (type != oplib::kFloat32 && type != oplib::kFloat16 && type != oplib::kUint8) return false;
  for (const auto& layer : model.layers)
    if (layer->GetWeightCount() > 0) HandOver(source.at(layer->name()), type, layer.get());
  return true;
}

}  // namespace

// Of several layers with one name, a FLOAT32 model takes the first; the others take the last that has values.
bool NetModelImpl::LoadWeightsFromCaffe(const caffe::NetParameter& weights) {
  const bool floats = options.element_type == oplib::kFloat32;
  PiecesByLayer source;
  for (const caffe::LayerParameter& layer : weights.layer()) {
    Pieces pieces;
    for (const caffe::BlobProto& blob : layer.blobs()) pieces.emplace_back(blob.data().data(), blob.data().size());
    if (floats ? !source.contains(layer.name()) : Count(pieces) > 0) source[layer.name()] = std::move(pieces);
  }
  return Bind(source, *this, floats ? kMessageModelUnit : kModelUnit);
}

bool NetModelImpl::LoadWeightsFromMap(const WeightsMap& weights) {
  PiecesByLayer source;
  for (const auto& [name, values] : weights) source[name] = {values};
  return Bind(source, *this, kModelUnit);
}

}  // namespace qmt::vrkwrapper
