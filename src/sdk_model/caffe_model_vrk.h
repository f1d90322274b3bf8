// Networks that run on the layer engine: a description "rel.prototxt.bin" and its weights "model.bin".
#pragma once

#include <memory>
#include <set>

#include "network/vrkwrapper/net.h"
#include "sdk_model/network_model.h"

namespace protector {

class CaffeModelVRK : public NetworkModel {
 public:
  bool Init(TarModelResource& resource, const std::string& name, cv_model_net_config_t config) override;
  int GetInputNum() override { return static_cast<int>(shapes_.size()); }
  std::vector<std::string> GetLayerNames() override;
  void SetBlobReadWrite(const std::string& name) override;
  void ReleaseNet() override { net_.reset(); }

 private:
  using Net = qmt::vrkwrapper::Net;

  TensorInfo Input(size_t index) override;
  std::optional<TensorInfo> Find(const std::string& name) override;
  bool SetInputShapes(std::span<const shape_t> shapes) override;
  bool Write(const TensorInfo& tensor, sdk_cv::ElementType type, const void* data) override;
  void Read(const TensorInfo& tensor, sdk_cv::ElementType type, void* data) override;
  int Execute(const Names& starts, const Names& ends) override;
  [[noreturn]] void FailInput() const override;
  ShadowBlob UnknownBlob() const override;

  static TensorInfo Describe(qmt::vrkwrapper::NamedTensor* tensor);
  bool MakeNet();
  Net& GetNet();

  std::unique_ptr<qmt::vrkwrapper::NetModel> model_;
  std::unique_ptr<Net> net_;  // null, or shaped for shapes_
  // Of the inputs, as they were set: a layer that writes over an input gives its tensor other dims.
  std::vector<shape_t> shapes_;
  std::set<std::string> kept_;  // empty: no memory is reused, and every blob can be read after a run
};

}  // namespace protector
