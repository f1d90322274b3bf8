// Which classes stand behind a layer type, and which model behind a device. Both registries are filled when they are
// first used. They take no lock: whoever registers more does so before other threads load networks.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace qmt::vrkwrapper {

class Layer;
class LayerParameter;
class NetModelImpl;
struct NetModelOptions;

using LayerCreator = std::unique_ptr<Layer> (*)();
using ParameterCreator = std::unique_ptr<LayerParameter> (*)();

// A row in the table of a family of layers.
struct LayerRow {
  const char* type;
  LayerCreator layer;
  ParameterCreator parameter;
};

// The rows of all families. Defined in layers/.
std::vector<LayerRow> AllLayerRows();

class LayerRegistry {
 public:
  static constexpr uint64_t kAnyBackend = UINT64_MAX;

  static LayerRegistry& Instance();

  // False when the type is there for that backend; it then stays as it is.
  bool Register(const std::string& type, LayerCreator layer, ParameterCreator parameter, uint64_t backend);

  // False or null for an unknown type. For a backend that the type lacks, its greatest one serves.
  bool Create(const std::string& type, std::unique_ptr<Layer>* layer, std::unique_ptr<LayerParameter>* parameter,
              uint64_t backend) const;
  std::unique_ptr<Layer> CreateLayer(const std::string& type, uint64_t backend) const;
  std::unique_ptr<LayerParameter> CreateLayerParameter(const std::string& type, uint64_t backend) const;

 private:
  struct Entry {
    LayerCreator layer;
    ParameterCreator parameter;
  };

  LayerRegistry();

  std::map<std::string, std::map<uint64_t, Entry>> types_;
};

using BackendCreator = std::unique_ptr<NetModelImpl> (*)(const NetModelOptions& options);

class BackendRegistry {
 public:
  static BackendRegistry& Instance();

  // Replaces an earlier creator.
  void Register(uint32_t device, BackendCreator creator) { creators_[device] = creator; }
  // Null for a device without a backend.
  std::unique_ptr<NetModelImpl> Create(const NetModelOptions& options) const;

 private:
  BackendRegistry();

  std::map<uint32_t, BackendCreator> creators_;
};

}  // namespace qmt::vrkwrapper
