// From a description, as a message or as a text, to the blobs and layers of a model.
#include "network/vrkwrapper/errors.h"
#include "network/vrkwrapper/messages.h"
#include "network/vrkwrapper/net_model.h"

namespace qmt::vrkwrapper {

// Collects a graph. The model sees nothing of it before Commit. No step logs: the two forms word their failures apart.
class GraphBuilder {
 public:
  explicit GraphBuilder(NetModelImpl* model) : model_(model) {}

  // False when a blob of that name exists.
  bool AddInput(const std::string& name, const NetModelImpl::Dims& nchw) {
    if (by_name_.contains(name)) return false;
    inputs_.push_back(Blob(name));
    // reshape4D takes the width first: {1, 3, 224, 200} is passed as 200, 224, 3, 1.
    inputs_.back()->reshape4D(nchw[3], nchw[2], nchw[1], nchw[0]);
    return true;
  }

  // Null for an unknown type.
  LayerParameter* BeginLayer(const std::string& type, const std::string& name) {
    std::unique_ptr<LayerParameter> layer = model_->CreateLayerParameter(type, 0);
    if (!layer) return nullptr;
    // createMemory and initWeightTensor go through the owner, so it must be set before any step of
    // the layer runs.
    layer->owner_ = model_;
    layer->type_ = type;
    layer->name_ = name;
    layers_.push_back(std::move(layer));
    // Stays valid while more layers are added, since the vector moves only the owning pointers.
    return layers_.back().get();
  }

  // False when nothing before has made that blob.
  bool AddBottom(const std::string& name) {
    // Layers must therefore be listed after those that they read from, which leaves the model's
    // layers in an order in which they can run.
    if (!by_name_.contains(name)) return false;
    layers_.back()->bottoms_.push_back(Blob(name));
    return true;
  }

  // Unlike an input, a top may repeat a known name. It then shares that blob, which is how a layer
  // works in place on its bottom.
  void AddTop(const std::string& name) { layers_.back()->tops_.push_back(Blob(name)); }

  // Called once, at the end. The plain pointers in the inputs and layers stay good because the
  // blobs themselves do not move.
  void Commit() {
    model_->blobs = std::move(blobs_);
    model_->inputs = std::move(inputs_);
    model_->layers = std::move(layers_);
  }

 private:
  BlobDesc* Blob(const std::string& name) {
    if (by_name_.contains(name)) return by_name_.at(name);
    blobs_.push_back(std::make_unique<BlobDesc>());
    BlobDesc* blob = blobs_.back().get();
    blob->name = name;
    // Read when the blob is created, so the model's options must be final before building starts.
    blob->elem_type = model_->options.element_type;
    blob->layout = model_->options.data_layout;
    by_name_[name] = blob;
    return blob;
  }

  NetModelImpl* model_;
  // Borrowed from blobs_, which owns them.
  std::map<std::string, BlobDesc*> by_name_;
  std::vector<std::unique_ptr<BlobDesc>> blobs_;
  std::vector<BlobDesc*> inputs_;
  std::vector<std::unique_ptr<LayerParameter>> layers_;
};

namespace {

// The tops of such a layer are inputs of the network.
bool IsDataLayer(std::string_view type) { return type == "MemoryData" || type == "Data"; }

// Extents come either flat, four for each name, or as one shape for each name.
bool AddInputs(const caffe::NetParameter& network, GraphBuilder& graph) {
  const int names = network.input_size(), dims = network.input_dim_size(), shapes = network.input_shape_size();
  if (dims > 0 && shapes > 0)
    return Reject(kMessageModelUnit, "You cannot specify \"input_dim\" and \"input_shape\" at one time.");
  // Widened so that four times a large count cannot overflow.
  if (dims > 0 && dims != int64_t{4} * names)
    return Reject(kMessageModelUnit, "input_size: %d, input_dim_size: %d", names, dims);
  if (shapes > 0 && shapes != names) return Reject(kMessageModelUnit, "input size and input shape do not equal.");
  // Names without any extents make no inputs. A layer that reads such a name fails later, unless a
  // data layer has made it.
  if (dims == 0 && shapes == 0) return true;

  for (int i = 0; i < names; ++i) {
    // A short shape fills the leading axes and leaves 1 in the rest: {8, 3} becomes {8, 3, 1, 1}.
    NetModelImpl::Dims nchw = {1, 1, 1, 1};
    if (dims > 0) {
      // Input 1 takes the flat extents 4 to 7.
      std::copy_n(network.input_dim().begin() + 4 * i, 4, nchw.begin());
    } else {
      const auto& given = network.input_shape(i).dim();
      // The upper bound also protects the copy below, which has room for four values.
      if (given.empty() || given.size() > 4)
        return Reject(kMessageModelUnit, "Invalid dim size: %d of shape.", given.size());
      std::copy(given.begin(), given.end(), nchw.begin());
    }
    if (!graph.AddInput(network.input(i), nchw))
      return Reject(kMessageModelUnit, "Duplicate input specified: %s", network.input(i).c_str());
  }
  return true;
}

// Makes no layer parameter. Each top becomes an input, and all tops of one layer get the same
// shape.
bool AddDataLayer(const caffe::LayerParameter& layer, GraphBuilder& graph) {
  const caffe::MemoryDataParameter& data = layer.memory_data_param();
  for (const std::string& top : layer.top())
    if (!graph.AddInput(top, {data.batch_size(), data.channels(), data.height(), data.width()}))
      return Reject(kMessageModelUnit, "Duplicated input specified: %s.", top.c_str());
  return true;
}

bool AddLayer(const caffe::LayerParameter& layer, const NetModelImpl& model, GraphBuilder& graph) {
  if (IsDataLayer(layer.type())) return AddDataLayer(layer, graph);
  LayerParameter* parameter = graph.BeginLayer(layer.type(), layer.name());
  if (!parameter)
    return Reject(kMessageModelUnit, "layer type is not registered, which type and name are %s, %s",
                  layer.type().c_str(), layer.name().c_str());
  for (const std::string& bottom : layer.bottom())
    if (!graph.AddBottom(bottom)) return Reject(kMessageModelUnit, "Inexistent bottom blob: %s", bottom.c_str());
  // After the bottoms, or a layer could pass the check above by naming its own output.
  for (const std::string& top : layer.top()) graph.AddTop(top);

  // Deals entries out to the bottoms and tops, so both lists must be complete by now.
  model.ConfigureLayerFromCaffe(parameter, layer);
  parameter->Init();
  parameter->ReadFromCaffe(layer);
  return true;
}

// The names under a key. Where one is missing or no text, the one before it stands in.
std::vector<std::string> Names(const PrototxtNode& node, const char* key, size_t count) {
  std::vector<std::string> names;
  // Declared outside the loop to carry the previous name over: "a", a missing one, "c" gives "a",
  // "a", "c". If the first is missing, it is empty.
  std::string name;
  for (size_t i = 0; i < count; ++i) {
    node.getStringAt(key, i, &name);
    names.push_back(name);
  }
  return names;
}
std::vector<std::string> Names(const PrototxtNode& node, const char* key) { return Names(node, key, node.count(key)); }

bool AddInput(const std::string& name, const NetModelImpl::Dims& nchw, GraphBuilder& graph) {
  if (!graph.AddInput(name, nchw)) return Reject(kModelUnit, "Duplicate input specified: %s", name.c_str());
  return true;
}

bool AddInputs(const PrototxtNode& network, GraphBuilder& graph) {
  const size_t names = network.count("input"), dims = network.count("input_dim"), shapes = network.count("input_shape");
  if (dims > 0 && shapes > 0)
    return Reject(kModelUnit, "You cannot specify \"input_dim\" and \"input_shape\" at one time.");
  // Stricter than the message form, where names may stand without extents. A network with neither
  // names nor extents passes, 0 against 0, and gets its inputs from data layers.
  if (shapes == 0 && dims != 4 * names) return Reject(kModelUnit, "input_size: %zu, input_dim_size: %zu", names, dims);

  // With shapes, their number decides how many inputs there are. Two shapes and one name repeat
  // the name, and the second input is then refused as a duplicate.
  const std::vector<std::string> inputs = Names(network, "input", shapes > 0 ? shapes : names);
  for (size_t i = 0; i < inputs.size(); ++i) {
    NetModelImpl::Dims nchw;
    for (size_t axis = 0; axis < 4; ++axis) {
      // In the flat form, axis 2 of input 1 is extent 4 * 1 + 2 = 6. A missing extent counts as 1
      // in both forms.
      const auto given = shapes > 0 ? network.child("input_shape", i).find<int32_t>("dim", axis)
                                    : network.find<int32_t>("input_dim", 4 * i + axis);
      nchw[axis] = given.value_or(1);
    }
    if (!AddInput(inputs[i], nchw, graph)) return false;
  }
  return true;
}

bool AddDataLayer(const PrototxtNode& layer, GraphBuilder& graph) {
  // An absent extent is 1, so a data layer without parameters gives inputs of a single element.
  const auto extent = [&](const char* key) { return layer.child("memory_data_param").find<uint64_t>(key).value_or(1); };
  for (const std::string& top : Names(layer, "top"))
    if (!AddInput(top, {extent("batch_size"), extent("channels"), extent("height"), extent("width")}, graph))
      return false;
  return true;
}

bool AddLayer(const PrototxtNode& layer, const NetModelImpl& model, GraphBuilder& graph) {
  const char *type = layer.getText("type"), *name = layer.getText("name");
  if (type && name && IsDataLayer(type)) return AddDataLayer(layer, graph);
  // The test must precede the call, which makes strings of both texts; a null pointer cannot
  // become one. A layer lacking either text is thus reported like an unknown type.
  LayerParameter* parameter = type && name ? graph.BeginLayer(type, name) : nullptr;
  if (!parameter) return Reject(kModelUnit, "layer type is not registered: %s %s", type ? type : "", name ? name : "");
  for (const std::string& bottom : Names(layer, "bottom"))
    if (!graph.AddBottom(bottom))
      return Reject(kModelUnit, "A bottom blob must be an output of another layer or input of net.");
  for (const std::string& top : Names(layer, "top")) graph.AddTop(top);

  model.ConfigureLayerFromText(parameter, layer);
  parameter->Init();
  parameter->ReadFromText(layer);
  return true;
}

}  // namespace

bool NetModelImpl::BuildFromCaffe(const caffe::NetParameter& network) {
  // A failure below returns before Commit; the graph then frees what it collected, and the model
  // keeps the blobs and layers it had.
  GraphBuilder graph(this);
  if (!AddInputs(network, graph)) return false;
  for (const caffe::LayerParameter& layer : network.layer())
    if (!AddLayer(layer, *this, graph)) return false;
  graph.Commit();
  return true;
}

bool NetModelImpl::BuildFromText(const PrototxtNode& network) {
  GraphBuilder graph(this);
  // A network without layers fails here without a log line, whereas AddInputs logs its own
  // failures.
  if (!network.has("layer") || !AddInputs(network, graph)) return false;
  for (size_t i = 0; i < network.count("layer"); ++i) {
    PrototxtNode layer;
    if (!network.getChildAt("layer", i, &layer)) return Reject(kModelUnit, "layer is not a map type");
    if (!AddLayer(layer, *this, graph)) return false;
  }
  graph.Commit();
  return true;
}

}  // namespace qmt::vrkwrapper
