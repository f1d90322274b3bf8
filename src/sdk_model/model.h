// What a model package yields: models, most of them networks.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/errors.h"
#include "sdk_model/shadow_blob.h"

// Settings for the layer engine. A field that is 0 takes the value in brackets.
struct cv_model_net_option_t {
  uint32_t thread_count;         // [1]
  uint32_t element_type;         // [101] 101 floats, 91 halves, 51 bytes
  uint32_t conv_algorithm_mode;  // [2]
  // Keeps the convolution algorithms that were measured, under the key "PACKAGE_NETWORK". `load` returns the length
  // of the stored text, 0 for none.
  int (*load_algorithm)(void* context, const char* key, void* buffer, int capacity);
  void (*store_algorithm)(void* context, const char* key, const void* data, int size);
  void* context;
};

// Engines of networks. ModelKindRegistry knows the kind of model for each.
enum : uint32_t { KV_LAYERS = 1, KV_HARDCODE = 8, KV_COMPILED_GRAPH = 1024 };

struct cv_model_net_config_t {
  uint32_t engine;  // 0: the package decides
  const cv_model_net_option_t* option;
};

namespace protector {

class TarModelResource;

class Model {
 public:
  virtual ~Model() = default;

  std::string package_name;
};

// A network. One call at a time; different networks are independent. A kind overrides what it can do.
class CaffeModel : public Model {
 public:
  using shape_t = ShadowBlob::shape_t;

  // The resource is there only during the call.
  virtual bool Init(TarModelResource&, const std::string& /*name*/, cv_model_net_config_t) { Missing("Init"); }

  // Runs the network, or the part between two layers, and returns a copy of all outputs: floats, or with `native` the
  // network's own element type. An empty list is a failed run.
  virtual std::vector<ShadowBlob> Run(std::vector<ShadowBlob>& /*inputs*/, const char* /*start*/, const char* /*end*/,
                                      bool /*native*/) {
    Missing("Run");
  }
  virtual std::vector<ShadowBlob> Run(std::vector<ShadowBlob>& /*inputs*/, const std::vector<std::string>& /*starts*/,
                                      const std::vector<std::string>& /*ends*/, bool /*native*/) {
    Missing("staged Run");
  }
  std::vector<ShadowBlob> Run(std::vector<ShadowBlob>& inputs, bool native) {
    return Run(inputs, nullptr, nullptr, native);
  }
  // Returns the engine's status. Without inputs it runs on what is there.
  virtual int RunOnly(std::vector<ShadowBlob>& /*inputs*/) { Missing("RunOnly"); }

  virtual int GetInputNum() { Missing("GetInputNum"); }
  virtual int GetOutputNum() { Missing("GetOutputNum"); }
  virtual std::vector<ShadowBlob> GetOutput(bool /*native*/) { Missing("GetOutput"); }
  virtual int GetOutputFeatureLength() { Missing("GetOutputFeatureLength"); }  // C x H x W of output 0
  virtual sdk_cv::ElementType PreferredType() { Missing("PreferredType"); }    // that of input 0
  virtual std::vector<std::string> GetLayerNames() { Missing("GetLayerNames"); }

  // A blob marked read-write keeps its values between runs.
  virtual void SetBlobReadWrite(const std::string& /*name*/) { Missing("SetBlobReadWrite"); }
  // The next run finds these values in the blob.
  virtual void SetBlobByName(const std::string& /*name*/, ShadowBlob& /*blob*/) { Missing("SetBlobByName"); }
  virtual ShadowBlob GetBlobByName(const std::string& /*name*/, bool /*native*/) { Missing("GetBlobByName"); }

  // N, C, H, W; zeros for a bad index.
  virtual shape_t GetInputDimension(int /*index*/) { Missing("GetInputDimension"); }
  virtual shape_t GetOutputDimension(int /*index*/) { Missing("GetOutputDimension"); }

  // Gives working memory back until the next run. Networks compiled to code keep theirs.
  virtual void ReleaseNet() { Missing("ReleaseNet"); }

 private:
  [[noreturn]] static void Missing(const char* operation) { throw kvsdk::core::unimplement(operation, -4); }
};

}  // namespace protector
