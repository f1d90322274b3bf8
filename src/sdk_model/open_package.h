// Model packages that are open while something is made of them.
#pragma once

#include <memory>

#include "sdk_model/builtin_packages.h"
#include "sdk_model/model_loader.h"

struct PackageCloser {
  void operator()(protector::ModelLoader* loader) const { cv_common_unload_model(loader); }
};

class Package {
 public:
  int Open(const char* path) {
    return Take([&](auto** loader) { return cv_common_load_model(path, loader); });
  }
  // Sets no engine.
  int Load(const protector::BuiltinPackage& package) {
    return Take([&](auto** loader) { return cv_common_load_model_from_buffer(package.begin, package.end, loader); });
  }
  // A built-in package runs on the compiled-graph runtime.
  int Open(const protector::BuiltinPackage& package) {
    const int code = Load(package);
    return code ? code : SetEngine(KV_COMPILED_GRAPH);
  }
  // For all networks of the package.
  int SetEngine(uint32_t engine) { return cv_common_set_model_config(loader_.get(), "", {engine, nullptr}); }

  protector::ModelLoader* get() const { return loader_.get(); }

 private:
  template <class Loading>
  int Take(Loading load) {
    protector::ModelLoader* loader = nullptr;
    const int code = load(&loader);
    loader_.reset(loader);
    return code;
  }

  std::unique_ptr<protector::ModelLoader, PackageCloser> loader_;
};
