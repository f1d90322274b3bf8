// The one backend: layers that compute through the operator library, on the threads of one context.
#pragma once

#include "network/vrkwrapper/net_model.h"

namespace qmt::vrkwrapper {

class X86ARMModel final : public NetModelImpl {
 public:
  // Takes an unknown element type as FLOAT32, every layout as plain, and at least one thread.
  explicit X86ARMModel(const NetModelOptions& given);
  ~X86ARMModel() override;

  static const char* GetBackendName() { return "x86_arm"; }

  std::unique_ptr<Memory> CreateMemory(int) const override { return std::make_unique<CPUMemory>(); }
  std::unique_ptr<Layer> CreateLayer(const std::string& type, uint64_t backend) const override;
  std::unique_ptr<LayerParameter> CreateLayerParameter(const std::string& type, uint64_t backend) const override;

  // The "quantize_param" entries of a layer go to its bottoms and tops, in the order of each side.
  void ConfigureLayerFromText(LayerParameter* parameter, const PrototxtNode& layer) const override;
  void ConfigureLayerFromCaffe(LayerParameter* parameter, const caffe::LayerParameter& layer) const override;

  // The bytes 7 9 0 16, then the algorithm of each "Convolution" layer.
  std::string BuildAlgorithmString() const override;
  void PrepareLayers() override;

 private:
  std::vector<LayerParameter*> LayersOfType(std::string_view type) const;
  void ParseAlgorithmString();

  oplib::OpContext* op_context_ = nullptr;
};

std::unique_ptr<NetModelImpl> CreateX86ARMModel(const NetModelOptions& options);

}  // namespace qmt::vrkwrapper
