// Networks that run on the compiled-graph runtime. Blobs go in by position, outputs come back as copies.
#pragma once

#include <map>
#include <span>

#include "network/runtime/vrk3_runtime.h"
#include "sdk_model/model.h"

namespace protector {

class CaffeModelVRK3 : public CaffeModel {
 public:
  bool Init(TarModelResource& resource, const std::string& name, cv_model_net_config_t config) override;

  using CaffeModel::Run;
  std::vector<ShadowBlob> Run(std::vector<ShadowBlob>& inputs, const char* start, const char* end,
                              bool native) override;
  std::vector<ShadowBlob> Run(std::vector<ShadowBlob>& inputs, const std::vector<std::string>& starts,
                              const std::vector<std::string>& ends, bool native) override;
  int RunOnly(std::vector<ShadowBlob>& inputs) override;

  int GetInputNum() override { return static_cast<int>(runtime_.InputCount()); }
  int GetOutputNum() override { return static_cast<int>(outputs_.size()); }
  std::vector<ShadowBlob> GetOutput(bool native) override;
  int GetOutputFeatureLength() override;
  sdk_cv::ElementType PreferredType() override;
  std::vector<std::string> GetLayerNames() override { return {}; }

  void SetBlobReadWrite(const std::string& name) override;
  void SetBlobByName(const std::string& name, ShadowBlob& blob) override;
  ShadowBlob GetBlobByName(const std::string& name, bool native) override;

  shape_t GetInputDimension(int index) override;
  shape_t GetOutputDimension(int index) override;

  void ReleaseNet() override { runtime_.ReleaseMemory(); }

 private:
  using Names = std::vector<std::string>;

  void SetInputs(std::span<const ShadowBlob> inputs);
  int Execute(std::span<const ShadowBlob> inputs, const Names& starts, const Names& ends);
  std::vector<ShadowBlob> RunRange(std::span<const ShadowBlob> inputs, const Names& starts, const Names& ends,
                                   bool native);
  ShadowBlob Copy(const vrk::TensorInfo& tensor, bool native);

  vrk::VRK3Runtime runtime_;
  std::string name_;
  Names outputs_;
  std::map<std::string, std::vector<float>> pending_;  // blobs set by name, for the next run
  std::vector<uint8_t> staging_;
  bool failed_ = false;  // the last run did: its blobs hold older values
};

}  // namespace protector
