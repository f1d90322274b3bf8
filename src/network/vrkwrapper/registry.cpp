#include "network/vrkwrapper/registry.h"

#include "network/vrkwrapper/cpu_model.h"

namespace qmt::vrkwrapper {

LayerRegistry::LayerRegistry() {
  for (const LayerRow& row : AllLayerRows()) Register(row.type, row.layer, row.parameter, 0);
}

LayerRegistry& LayerRegistry::Instance() {
  static auto& registry = *new LayerRegistry;
  return registry;
}

bool LayerRegistry::Register(const std::string& type, LayerCreator layer, ParameterCreator parameter,
                             uint64_t backend) {
  return types_[type].try_emplace(backend, Entry{layer, parameter}).second;
}

bool LayerRegistry::Create(const std::string& type, std::unique_ptr<Layer>* layer,
                           std::unique_ptr<LayerParameter>* parameter, uint64_t backend) const {
  const auto found = types_.find(type);
  if (found == types_.end() || found->second.empty()) return false;
  const std::map<uint64_t, Entry>& backends = found->second;
  const Entry& entry = backends.contains(backend) ? backends.at(backend) : backends.rbegin()->second;
  if (layer) *layer = entry.layer();
  if (parameter) *parameter = entry.parameter();
  return true;
}

std::unique_ptr<Layer> LayerRegistry::CreateLayer(const std::string& type, uint64_t backend) const {
  std::unique_ptr<Layer> layer;
  Create(type, &layer, nullptr, backend);
  return layer;
}

std::unique_ptr<LayerParameter> LayerRegistry::CreateLayerParameter(const std::string& type, uint64_t backend) const {
  std::unique_ptr<LayerParameter> parameter;
  Create(type, nullptr, &parameter, backend);
  return parameter;
}

BackendRegistry::BackendRegistry() { Register(kCpuDevice, CreateX86ARMModel); }

BackendRegistry& BackendRegistry::Instance() {
  static auto& registry = *new BackendRegistry;
  return registry;
}

std::unique_ptr<NetModelImpl> BackendRegistry::Create(const NetModelOptions& options) const {
  const auto found = creators_.find(options.device);
  return found == creators_.end() ? nullptr : found->second(options);
}

}  // namespace qmt::vrkwrapper
