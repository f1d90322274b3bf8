// Small packages for tests.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <string_view>

#include "sdk_model/model_loader.h"
#include "sdk_model/package.h"

inline protector::Bytes ToBytes(std::string_view text) { return {text.begin(), text.end()}; }

inline protector::Bytes ToBytes(const kv_model::ModelMeta& meta) { return ToBytes(meta.SerializeAsString()); }

inline kv_model::ModelFile* AddEntry(kv_model::ModelMeta* meta, const char* name, kv_model::ModelType type,
                                     std::initializer_list<const char*> files) {
  kv_model::ModelFile* entry = meta->add_model_file();
  entry->set_name(name);
  entry->set_type(type);
  for (const char* file : files) entry->add_file(file);
  return entry;
}

// Null when the package does not open.
inline std::unique_ptr<protector::ModelLoader> Open(const protector::Bytes& package, int* code = nullptr) {
  protector::ModelLoader* loader = nullptr;
  const int result = cv_common_load_model_from_buffer(package.data(), package.data() + package.size(), &loader);
  if (code) *code = result;
  return std::unique_ptr<protector::ModelLoader>(loader);
}

template <class M>
std::unique_ptr<M> Load(protector::ModelLoader& loader, const char* name) {
  std::unique_ptr<protector::Model> model(loader.LoadByName(name));
  auto* wanted = dynamic_cast<M*>(model.get());
  if (wanted) model.release();
  return std::unique_ptr<M>(wanted);
}

// A package as a file, for the functions that take a path.
struct PackageOnDisk {
  explicit PackageOnDisk(const protector::Bytes& package, const std::string& name = "package")
      : path(std::filesystem::temp_directory_path().string() + "/" + std::to_string(getpid()) + name) {
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(package.data()), package.size());
  }
  PackageOnDisk(const PackageOnDisk&) = delete;
  ~PackageOnDisk() { std::filesystem::remove(path); }

  const std::string path;
};
