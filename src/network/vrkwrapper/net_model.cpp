#include "network/vrkwrapper/net_model.h"

#include "network/oplib/status.h"
#include "network/vrkwrapper/errors.h"
#include "network/vrkwrapper/registry.h"

namespace qmt::vrkwrapper {
namespace {

constexpr char kUnit[] = "vrkwrapper_m/src/vrkwrapper/netmodel";

// A layer may name more tops than its type shapes and writes. Their reader would get what the run before has left.
void RequireShapedBottoms(const LayerParameter& layer) {
  for (const BlobDesc* bottom : layer.bottoms()) {
    if (bottom->ndims > 0) continue;
    LogError(kModelUnit, "Bottom blob %s of layer %s has no shape.", bottom->name.c_str(), layer.name().c_str());
    Fail(oplib::kInvalidArguments, kModelUnit);
  }
}

}  // namespace

void NetModelImpl::Release() {
  layers.clear();
  inputs.clear();
  outputs.clear();
  blobs.clear();
}

template <class Build, class LoadWeights>
bool NetModelImpl::Initialise(Build build, LoadWeights load_weights) {
  if (state_ != State::kNew) return false;
  state_ = State::kIncomplete;
  if (!build()) return false;
  ApplyInputShapes();
  SetupLayers();
  if (!load_weights()) return false;
  PrepareLayers();
  Finalize();
  state_ = State::kInitialised;
  return true;
}

bool NetModelImpl::InitFromCaffe(const caffe::NetParameter& network, const caffe::NetParameter& weights) {
  return Initialise([&] { return BuildFromCaffe(network); }, [&] { return LoadWeightsFromCaffe(weights); });
}

bool NetModelImpl::InitFromText(const PrototxtNode& network, const WeightsMap& weights) {
  return Initialise([&] { return BuildFromText(network); }, [&] { return LoadWeightsFromMap(weights); });
}

bool NetModelImpl::InitFromStreams(InputStream* text, InputStream* weights) {
  PrototxtBlock root;
  if (!PrototxtReader::Parse(&root, text)) return false;
  WeightsMap values;
  BinaryWeightsReader::Read(*weights, values);  // what it fails to read, the binding reports as missing
  return InitFromText(PrototxtNode(&root), values);
}

void NetModelImpl::ApplyInputShapes() {
  for (size_t i = 0; i < inputs.size(); ++i) {
    if (input_shapes_by_name.contains(inputs[i]->name))
      inputs[i]->reshapeDims(input_shapes_by_name.at(inputs[i]->name).data());
    else if (input_shapes_by_index.contains(i))
      inputs[i]->reshapeDims(input_shapes_by_index.at(i).data());
  }
}

// A view in place gives an input other dims. Nets have to start from the declared ones, as these layers did.
void NetModelImpl::SetupLayers() {
  std::vector<TensorDesc> declared;
  for (const BlobDesc* input : inputs) declared.push_back(*input);
  for (const auto& layer : layers) {
    RequireShapedBottoms(*layer);
    layer->Setup();
  }
  for (size_t i = 0; i < inputs.size(); ++i) inputs[i]->copyShapeFrom(declared[i]);
}

void NetModelImpl::PrepareLayers() {
  for (const auto& layer : layers) layer->Prepare();
}

void NetModelImpl::Finalize() {
  std::map<std::string, BlobDesc*> unread;
  for (const auto& layer : layers) {
    for (const BlobDesc* bottom : layer->bottoms()) unread.erase(bottom->name);
    for (BlobDesc* top : layer->tops()) unread[top->name] = top;
  }
  for (const auto& [name, blob] : unread) outputs.push_back(blob);
}

NetModel::NetModel(const NetModelOptions& options) : impl_(BackendRegistry::Instance().Create(options)) {
  if (!impl_) LogError(kUnit, "UNREGISTERED backend: %s", DeviceTypeName(options.device));
}

void NetModel::AddBlobName(const std::string& name) {
  if (impl_) impl_->blob_names.insert(name);
}

void NetModel::SetBackendOption(uint32_t value) {
  if (impl_) impl_->options.backend_option = value;
}

void NetModel::SetConvAlgorithmMode(uint32_t mode) {
  if (impl_) impl_->conv_algorithm_mode = mode;
}

void NetModel::SetConvAlgorithm(int32_t algorithm) {
  if (impl_) impl_->conv_algorithm = algorithm;
}

void NetModel::SetAlgorithmString(const std::string& text) {
  if (impl_) impl_->algorithm_string = text;
}

void NetModel::SetReleaseRawWeights(uint32_t flag) {
  if (impl_) impl_->release_raw_weights = flag;
}

void NetModel::SetInputShape(uint64_t index, uint64_t width, uint64_t height, uint64_t channels, uint64_t batch) {
  if (impl_) impl_->input_shapes_by_index[index] = {width, height, channels, batch};
}

void NetModel::SetInputShape(const std::string& name, uint64_t width, uint64_t height, uint64_t channels,
                             uint64_t batch) {
  if (impl_) impl_->input_shapes_by_name[name] = {width, height, channels, batch};
}

bool NetModel::InitFromCaffe(const caffe::NetParameter& network, const caffe::NetParameter& weights) {
  return impl_ && impl_->InitFromCaffe(network, weights);
}

bool NetModel::InitFromText(const PrototxtNode& network, const WeightsMap& weights) {
  return impl_ && impl_->InitFromText(network, weights);
}

bool NetModel::InitFromStreams(InputStream* text, InputStream* weights) {
  return impl_ && impl_->InitFromStreams(text, weights);
}

BlobDesc* NetModel::FindBlob(const std::string& name) const {
  if (!impl_) return nullptr;
  for (const auto& blob : impl_->blobs)
    if (blob->name == name) return blob.get();
  return nullptr;
}

LayerParameter* NetModel::FindLayerParameter(const std::string& name) const {
  if (!impl_) return nullptr;
  for (const auto& layer : impl_->layers)
    if (layer->name() == name) return layer.get();
  return nullptr;
}

LayerParameter* NetModel::GetLayerParameter(size_t index) const {
  return index < GetLayerCount() ? impl_->layers[index].get() : nullptr;
}

}  // namespace qmt::vrkwrapper
