// The constant half of a network: its blobs as the description gives them, and settings and weights of each layer.
// Any number of nets (net.h) run on one model, which has to outlive them.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "network/vrkwrapper/layer.h"
#include "network/vrkwrapper/text/binary_weights.h"
#include "network/vrkwrapper/text/prototxt.h"

namespace caffe {
class NetParameter;
}

namespace qmt::vrkwrapper {

constexpr uint32_t kCpuDevice = 1;
constexpr uint32_t kCudaDevice = 4;

// What a memory is asked for.
constexpr int kBlobMemory = 0;
constexpr int kWeightMemory = 1;

// The paths in the log lines of an initialisation: from a text or a map, and from messages.
inline constexpr char kModelUnit[] = "vrkwrapper_m/src/vrkwrapper/netmodelimpl";
inline constexpr char kMessageModelUnit[] = "vrkwrapper_m/src/vrkwrapper/netmodelimpl.pb";

struct NetModelOptions {
  uint32_t element_type = oplib::kFloat32;  // of blobs and weights
  uint32_t device = kCpuDevice;
  int32_t thread_count = 1;
  uint32_t backend_option = 0;
  uint32_t data_layout = kPlainOrder;
};

// What all backends share. Each initialisation builds the graph, shapes it, binds the weights and prepares the layers.
class NetModelImpl {
 public:
  using Dims = std::array<uint64_t, 4>;

  explicit NetModelImpl(const NetModelOptions& given) : options(given) {}
  virtual ~NetModelImpl() = default;

  virtual void Release();
  virtual std::unique_ptr<Memory> CreateMemory(int kind) const = 0;
  // Null for an unknown type.
  virtual std::unique_ptr<Layer> CreateLayer(const std::string& type, uint64_t backend) const = 0;
  virtual std::unique_ptr<LayerParameter> CreateLayerParameter(const std::string& type, uint64_t backend) const = 0;
  virtual std::string BuildAlgorithmString() const { return {}; }
  virtual void FinishForward() const {}
  virtual void ConfigureLayerFromText(LayerParameter*, const PrototxtNode&) const {}
  virtual void ConfigureLayerFromCaffe(LayerParameter*, const caffe::LayerParameter&) const {}
  virtual void ApplyInputShapes();
  virtual void SetupLayers();
  virtual void PrepareLayers();

  bool InitFromCaffe(const caffe::NetParameter& network, const caffe::NetParameter& weights);
  bool InitFromText(const PrototxtNode& network, const WeightsMap& weights);
  bool InitFromStreams(InputStream* text, InputStream* weights);
  bool initialised() const { return state_ == State::kInitialised; }

  std::vector<std::unique_ptr<BlobDesc>> blobs;
  std::vector<BlobDesc*> inputs;   // as declared, then the tops of data layers
  std::vector<BlobDesc*> outputs;  // the tops that no later layer reads, by name
  std::vector<std::unique_ptr<LayerParameter>> layers;

  std::map<std::string, Dims> input_shapes_by_name;
  std::map<uint64_t, Dims> input_shapes_by_index;
  std::set<std::string> blob_names;
  NetModelOptions options;
  std::string algorithm_string;
  uint32_t conv_algorithm_mode = 2;
  int32_t conv_algorithm = kNoAlgorithm;
  uint32_t release_raw_weights = 1;

 private:
  enum class State { kNew, kIncomplete, kInitialised };

  template <class Build, class LoadWeights>
  bool Initialise(Build build, LoadWeights load_weights);
  void Finalize();

  // graph_builder.cpp
  bool BuildFromCaffe(const caffe::NetParameter& network);
  bool BuildFromText(const PrototxtNode& network);
  // weights.cpp
  bool LoadWeightsFromCaffe(const caffe::NetParameter& weights);
  bool LoadWeightsFromMap(const WeightsMap& weights);

  State state_ = State::kNew;
};

// The handle on a backend's model. For a device without a backend it logs, and then finds and builds nothing.
class NetModel {
 public:
  explicit NetModel(const NetModelOptions& options);

  void swap(NetModel& other) { impl_.swap(other.impl_); }

  // Settings; they count only before the initialisation. The first two are only kept: nothing reads them.
  void AddBlobName(const std::string& name);
  void SetBackendOption(uint32_t value);
  // How a Convolution chooses its algorithm. 2 (the default): by the time of one run; 4: the same after a warm-up; 8:
  // by memory; any other: the first that applies, which gives the same bits at every load. A ReflectionPadConvolution
  // always goes by 4.
  void SetConvAlgorithmMode(uint32_t mode);
  void SetConvAlgorithm(int32_t algorithm);
  // What GetAlgorithmString gave for this network before. It saves the timing.
  void SetAlgorithmString(const std::string& text);
  void SetReleaseRawWeights(uint32_t flag);
  // In place of the declared shape. The name wins over the position.
  void SetInputShape(uint64_t index, uint64_t width, uint64_t height, uint64_t channels, uint64_t batch);
  void SetInputShape(const std::string& name, uint64_t width, uint64_t height, uint64_t channels, uint64_t batch);

  // One of them, once. What is wrong with the names, the graph or the number of weights is logged and gives false; a
  // text that breaks the syntax or has no layers only gives false. An impossible shape, a bottom without one, and what
  // a layer refuses arrive as check_error, too little memory as insufficient_memory or std::bad_alloc. Nothing refers
  // to the arguments afterwards.
  bool InitFromCaffe(const caffe::NetParameter& network, const caffe::NetParameter& weights);
  bool InitFromText(const PrototxtNode& network, const WeightsMap& weights);
  bool InitFromStreams(InputStream* text, InputStream* weights);

  // Null when there is none.
  BlobDesc* FindBlob(const std::string& name) const;
  LayerParameter* FindLayerParameter(const std::string& name) const;
  LayerParameter* GetLayerParameter(size_t index) const;
  size_t GetLayerCount() const { return impl_ ? impl_->layers.size() : 0; }
  std::string GetAlgorithmString() const { return impl_ ? impl_->BuildAlgorithmString() : ""; }
  const NetModelImpl* impl() const { return impl_.get(); }

 private:
  std::unique_ptr<NetModelImpl> impl_;
};

}  // namespace qmt::vrkwrapper
