// Networks that are compiled to code. A package only names one: "PACKAGE_ENTRY" has to be known to qmt::VRKNetManager.
#pragma once

#include "base/visibility.h"
#include "network/compiled_nets/manager.h"
#include "sdk_model/network_model.h"

namespace protector {

// Takes planar floats only, and always runs as a whole. A blob that it does not know comes back empty.
class CaffeModelHardCode : public NetworkModel {
 public:
  CVFACE_EXPORT CaffeModelHardCode();
  CVFACE_EXPORT ~CaffeModelHardCode() override;
  CaffeModelHardCode(const CaffeModelHardCode&) = delete;  // the registry knows the handle by its address

  CVFACE_EXPORT bool Init(TarModelResource& resource, const std::string& name, cv_model_net_config_t config) override;
  CVFACE_EXPORT int GetInputNum() override;
  CVFACE_EXPORT void ReleaseNet() override;

  // These three are not possible.
  using NetworkModel::Run;
  CVFACE_EXPORT std::vector<ShadowBlob> Run(std::vector<ShadowBlob>& inputs, const Names& starts, const Names& ends,
                                            bool native) override;
  CVFACE_EXPORT void SetBlobReadWrite(const std::string& name) override;
  CVFACE_EXPORT void SetBlobByName(const std::string& name, ShadowBlob& blob) override;

 private:
  TensorInfo Input(size_t index) override;
  TensorInfo Output(size_t index) override;
  std::optional<TensorInfo> Find(const std::string& name) override;
  bool Takes(const ShadowBlob& blob) const override;
  bool SetInputShapes(std::span<const shape_t> shapes) override;
  bool Write(const TensorInfo& tensor, sdk_cv::ElementType type, const void* data) override;
  void Read(const TensorInfo& tensor, sdk_cv::ElementType type, void* data) override;
  int Execute(const Names& starts, const Names& ends) override;
  [[noreturn]] void FailInput() const override;
  ShadowBlob UnknownBlob() const override { return {}; }

  // get(data, descriptor) is one of the handle's getters.
  template <class Getter>
  static std::optional<TensorInfo> Describe(const std::string& name, Getter get);
  std::optional<TensorInfo> FindOutput(size_t index);
  void Release();

  VRKNet net_{};
  bool by_name_ = false;  // the outputs
};

}  // namespace protector
