// An opened model package: settings, read with ReadParameterEntry, and models, made by LoadByName.
#pragma once

#include <functional>
#include <istream>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "sdk_model/model.h"

namespace protector {

// Used by one thread at a time. The models that it made outlive it.
class ModelLoader {
 public:
  ModelLoader();
  ~ModelLoader();

  // 0, -3 without memory, -8 for anything else. The bytes are needed only during the call.
  int LoadFile(const char* path);
  int LoadBuffer(const void* begin, const void* end);

  // For the models made from now on. An empty name means all; -1 when the package has no such model.
  int SetNetConfig(const std::string& name, const cv_model_net_config_t& config);

  // A new model of the caller's own. Null when there is none of this name, or when it cannot be made. Lets
  // std::bad_alloc pass.
  Model* LoadByName(const std::string& name);

  uint32_t MajorVersion() const;
  uint32_t MinorVersion() const;
  std::vector<std::string> NamesOfType(int type) const;  // 1 custom, 2 network, 3 PCA, 4 SVM, 5 normalisation
  const std::string& ModelName() const;

  TarModelResource& resource() { return *resource_; }

 private:
  struct NetConfig {
    uint32_t engine = 0;
    std::optional<cv_model_net_option_t> option;
  };

  std::unique_ptr<TarModelResource> resource_;
  std::map<std::string, NetConfig> configs_;
};

// The network kinds by engine.
class ModelKindRegistry {
 public:
  static ModelKindRegistry& Instance();

  void Register(int key, std::function<CaffeModel*()> creator);  // replaces an earlier one
  CaffeModel* Create(int key);                                   // null for an unknown key

 private:
  ModelKindRegistry();

  std::mutex mutex_;
  std::map<int, std::function<CaffeModel*()>> creators_;
};

}  // namespace protector

// Hands the files of a settings entry to the reader, in order. False when the entry or a file is missing, or when the
// reader says so.
using ParameterReader = bool (*)(const std::string& file_name, std::istream& in, void* context);
bool ReadParameterEntry(protector::ModelLoader& loader, const std::string& name, ParameterReader reader, void* context);
inline bool ReadParameterEntry(protector::ModelLoader* loader, const std::string& name, ParameterReader reader,
                               void* context) {
  return loader && ReadParameterEntry(*loader, name, reader, context);
}

// The same for the C interface. Codes are those of ModelLoader, and -1 for a missing argument.
int cv_common_load_model(const char* path, protector::ModelLoader** out);
int cv_common_load_model_from_buffer(const void* begin, const void* end, protector::ModelLoader** out);
int cv_common_set_model_config(protector::ModelLoader* loader, const char* name, cv_model_net_config_t config);
void cv_common_unload_model(protector::ModelLoader* loader);
void cv_common_model_get_name(protector::ModelLoader* loader, char* name);  // at most 256 bytes with the zero
