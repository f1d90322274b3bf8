// Networks that run on the compiled-graph runtime.
#pragma once

#include "network/runtime/vrk3_runtime.h"
#include "sdk_model/network_model.h"

namespace protector {

class CaffeModelVRK3 : public NetworkModel {
 public:
  bool Init(TarModelResource& resource, const std::string& name, cv_model_net_config_t config) override;
  int GetInputNum() override { return static_cast<int>(runtime_.InputCount()); }
  void SetBlobReadWrite(const std::string& name) override;
  void ReleaseNet() override { runtime_.ReleaseMemory(); }

 private:
  TensorInfo Input(size_t index) override;
  std::optional<TensorInfo> Find(const std::string& name) override;
  bool SetInputShapes(std::span<const shape_t> shapes) override;
  bool Write(const TensorInfo& tensor, sdk_cv::ElementType type, const void* data) override;
  void Read(const TensorInfo& tensor, sdk_cv::ElementType type, void* data) override;
  int Execute(const Names& starts, const Names& ends) override;
  [[noreturn]] void FailInput() const override;
  ShadowBlob UnknownBlob() const override;

  static TensorInfo Describe(vrk::TensorInfo tensor);

  vrk::VRK3Runtime runtime_;
};

}  // namespace protector
