/*
 * Fits the general model to the CPU. The constructor settles the options and creates one operator
 * context, which every layer parameter made here then borrows. While a graph is built,
 * quantisation entries are dealt out to the blobs of each layer; before the layers are prepared,
 * each convolution is told its algorithm, from the algorithm text if that fits the model and from
 * the common setting otherwise.
 */
#include "network/vrkwrapper/cpu_model.h"

#include <span>

#include "network/vrkwrapper/errors.h"
#include "network/vrkwrapper/messages.h"
#include "network/vrkwrapper/quantisation.h"
#include "network/vrkwrapper/registry.h"

namespace qmt::vrkwrapper {
namespace {

constexpr char kUnit[] = "vrkwrapper_m/src/vrkwrapper/x86_arm/cpumodel";

// The head of an algorithm text. Its third byte is not looked at.
constexpr uint8_t kMajor = 7, kMinor = 9, kMagic = 0x10;
constexpr size_t kHeadSize = 4;

// False makes the caller fall back to the common algorithm for all convolutions; it does not stop
// the model. A text shorter than the head, such as an empty one, is turned down without a log
// line, since having no text is an ordinary case.
bool IsAlgorithmText(std::span<const uint8_t> text, size_t convolutions) {
  if (text.size() < kHeadSize) return false;
  if (text[0] != kMajor || text[1] != kMinor)
    return Reject(kUnit, "Invalid version: %d, %d <> %d, %d", text[0], text[1], kMajor, kMinor);
  if (text[3] != kMagic) return Reject(kUnit, "Invalid magic number of algorithm string: 0x%x vs 0x10", text[3]);
  // One byte for each convolution follows the head, so three convolutions need exactly 7 bytes.
  // The logged size includes the head.
  if (text.size() - kHeadSize != convolutions)
    return Reject(kUnit, "Invalid length of algorithm string: %zu, the number of convolutions: %zu", text.size(),
                  convolutions);
  return true;
}

// The blobs of a layer that no quantisation entry has taken yet.
class OpenBlobs {
 public:
  // The spans look into the layer's own lists, so all bottoms and tops must be attached before
  // this is made, and none added while it lives.
  explicit OpenBlobs(const LayerParameter& layer) : bottoms_(layer.bottoms()), tops_(layer.tops()) {}

  // Null for another side than these two, or when it has no blob left.
  BlobDesc* Take(std::string_view side) {
    if (side != "bottom" && side != "top") return nullptr;
    // A reference, so that the subspan below moves the member on. Entries "top", "bottom", "top"
    // thus get tops 0, bottom 0 and top 1.
    std::span<BlobDesc* const>& open = side == "top" ? tops_ : bottoms_;
    if (open.empty()) return nullptr;
    BlobDesc* blob = open.front();
    open = open.subspan(1);
    return blob;
  }

 private:
  std::span<BlobDesc*const> bottoms_, tops_;
};

}  // namespace

X86ARMModel::X86ARMModel(const NetModelOptions& given) : NetModelImpl(given) {
  if (given.element_type != oplib::kFloat16 && given.element_type != oplib::kUint8)
    options.element_type = oplib::kFloat32;
  options.data_layout = kPlainOrder;
  options.thread_count = std::max(given.thread_count, 1);
  Check(oplib::op_context_create(&op_context_, options.thread_count), kUnit);
}

X86ARMModel::~X86ARMModel() {
  // Layer parameters hold the context as a plain pointer, so they are released before it is
  // destroyed.
  Release();
  oplib::op_context_destroy(op_context_);
}

std::unique_ptr<Layer> X86ARMModel::CreateLayer(const std::string& type, uint64_t backend) const {
  return LayerRegistry::Instance().CreateLayer(type, backend);
}

std::unique_ptr<LayerParameter> X86ARMModel::CreateLayerParameter(const std::string& type, uint64_t backend) const {
  std::unique_ptr<LayerParameter> parameter = LayerRegistry::Instance().CreateLayerParameter(type, backend);
  // Set here, before the graph builder calls Init, so that every later step of the parameter can
  // use the context.
  if (parameter) parameter->context_ = op_context_;
  return parameter;
}

void X86ARMModel::ConfigureLayerFromText(LayerParameter* parameter, const PrototxtNode& layer) const {
  OpenBlobs open(*parameter);
  for (size_t i = 0; i < layer.count("quantize_param"); ++i) {
    PrototxtNode entry;
    // Ends the dealing for this layer but does not fail the build: entries already applied stay,
    // later ones are dropped. An entry without a type, or one too many for its side, is merely
    // skipped.
    if (!layer.getChildAt("quantize_param", i, &entry)) return LogError(kUnit, "layer is not a map type");
    if (BlobDesc* blob = open.Take(entry.find<std::string>("type").value_or(""))) SetBlobQuantisation(entry, blob);
  }
}

void X86ARMModel::ConfigureLayerFromCaffe(LayerParameter* parameter, const caffe::LayerParameter& layer) const {
  OpenBlobs open(*parameter);
  for (const caffe::QuantizeParameter& entry : layer.quantize_param())
    if (BlobDesc* blob = open.Take(entry.type())) SetBlobQuantisation(entry, blob);
}

// In model order, which ties byte 4 + i of an algorithm text to convolution i both when it is
// written and when it is read. The pointers stay owned by the model.
std::vector<LayerParameter*> X86ARMModel::LayersOfType(std::string_view type) const {
  std::vector<LayerParameter*> found;
  for (const auto& layer : layers)
    if (layer->type() == type) found.push_back(layer.get());
  return found;
}

std::string X86ARMModel::BuildAlgorithmString() const {
  std::string text = {kMajor, kMinor, 0, kMagic};
  for (const LayerParameter* layer : LayersOfType("Convolution")) text += static_cast<char>(layer->packing.algorithm);
  return text;
}

void X86ARMModel::ParseAlgorithmString() {
  for (LayerParameter* layer : LayersOfType("InnerProduct")) layer->packing.release_raw_weights = release_raw_weights;

  const std::vector<LayerParameter*> convolutions = LayersOfType("Convolution");
  // Copied to unsigned bytes because char may be signed: byte 200 must become algorithm 200, not
  // -56.
  const std::vector<uint8_t> text(algorithm_string.begin(), algorithm_string.end());
  const bool has_text = IsAlgorithmText(text, convolutions.size());
  for (size_t i = 0; i < convolutions.size(); ++i)
    convolutions[i]->packing = {.algorithm = has_text ? text[kHeadSize + i] : conv_algorithm,
                                .algorithm_mode = conv_algorithm_mode,
                                .release_raw_weights = release_raw_weights};
}

void X86ARMModel::PrepareLayers() {
  // Has to come first, because layers read their packing in Prepare.
  ParseAlgorithmString();
  NetModelImpl::PrepareLayers();
}

std::unique_ptr<NetModelImpl> CreateX86ARMModel(const NetModelOptions& options) {
  return std::make_unique<X86ARMModel>(options);
}

}  // namespace qmt::vrkwrapper
