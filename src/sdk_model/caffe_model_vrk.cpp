/*
 * Runs Caffe networks from a package: a description and its weights are parsed into model_, and
 * net_ is the executable instance built from it. The model stays once loaded, while the net may be
 * dropped and is made again by GetNet when next needed. What has to outlive a net is therefore
 * kept beside it: shapes_ has the last accepted input shapes and kept_ the blobs whose values must
 * survive a run. Errors of the engine are turned into false, a status or std::bad_alloc, depending
 * on whether the system or the request was at fault.
 */
#include "sdk_model/caffe_model_vrk.h"

#include <google/protobuf/io/coded_stream.h>

#include <algorithm>
#include <new>

#include "base/numeric.h"
#include "network/kernels/limits.h"
#include "network/vrkwrapper/errors.h"
#include "network/vrkwrapper/messages.h"
#include "sdk_model/package.h"
#include "sdk_model/weight_image.h"

namespace protector {
namespace {

namespace engine = qmt::vrkwrapper;
using kvsdk::core::CV_Common_DEV_Exception;
using kvsdk::core::CV_Common_Exception;

constexpr int kAlgorithmTextCapacity = 65536;

// A message ends at a zero byte too, so a file may carry padding.
bool Parse(ByteView file, caffe::NetParameter* message) {
  google::protobuf::io::CodedInputStream in(file.data(), static_cast<int>(file.size()));
  // Allows messages of up to 1 GiB; the next limit makes the parse fail when messages are nested
  // deeper than 64 levels.
  in.SetTotalBytesLimit(1 << 30);
  in.SetRecursionLimit(64);
  return message->ParseFromCodedStream(&in);
}

// Asks the caller's callback for the text stored under this key. The callback returns the length,
// so the text needs no closing zero. A result of 0, a negative one or one above the capacity
// counts as no text: 65536 is still taken, 65537 is not.
std::string CachedAlgorithms(const cv_model_net_option_t& option, const std::string& key) {
  if (!option.load_algorithm) return {};
  std::string text(kAlgorithmTextCapacity, '\0');
  const int size = option.load_algorithm(option.context, key.c_str(), text.data(), kAlgorithmTextCapacity);
  return size > 0 && size <= kAlgorithmTextCapacity ? text.substr(0, size) : "";
}

// A block within the engine's limit was refused by the system. A larger one is the fault of the package or the input.
void ThrowIfOutOfMemory(uint64_t missing_bytes) {
  // Returns for 0 and for sizes above the limit, so each caller goes on to report an ordinary
  // failure.
  if (missing_bytes > 0 && missing_bytes <= kernels::kMaxBlockBytes) throw std::bad_alloc();
}

std::unique_ptr<engine::NetModel> LoadModel(ByteView description, ByteView values, const cv_model_net_option_t& option,
                                            const std::string& key) {
  google::protobuf::Arena arena;  // on the heap, a parse that runs out of memory loses what it was adding
  auto& network = *google::protobuf::Arena::CreateMessage<caffe::NetParameter>(&arena);
  auto& weights = *google::protobuf::Arena::CreateMessage<caffe::NetParameter>(&arena);
  if (!Parse(description, &network)) return nullptr;
  // Weights come in two forms. An image is read into the description itself, so network is later
  // passed as both arguments; otherwise they are a message of their own.
  const bool is_image = IsWeightImage(values);
  if (is_image)
    ReadWeightImage(values, &network);
  else if (!Parse(values, &weights))
    return nullptr;

  // The backend takes a type or a thread count of 0 as FLOAT32 and 1.
  auto model = std::make_unique<engine::NetModel>(engine::NetModelOptions{
      .element_type = option.element_type, .thread_count = base::Saturate<int32_t>(option.thread_count)});
  // Mode and cached algorithms are set before InitFromCaffe, so that they are in place when the
  // model is built. Mode 0 leaves the engine's own choice.
  if (option.conv_algorithm_mode) model->SetConvAlgorithmMode(option.conv_algorithm_mode);
  model->SetAlgorithmString(CachedAlgorithms(option, key));
  try {
    return model->InitFromCaffe(network, is_image ? network : weights) ? std::move(model) : nullptr;
  } catch (const engine::insufficient_memory& error) {
    ThrowIfOutOfMemory(error.bytes());
    return nullptr;
  }
}

// Sets all inputs first and then plans once. After a false or an exception some inputs may already
// have their new shape, so the net must not be used further; both callers drop it.
bool Reshape(engine::Net& net, std::span<const ShadowBlob::shape_t> shapes) {
  try {
    for (size_t i = 0; i < shapes.size(); ++i) {
      const auto [n, c, h, w] = shapes[i];
      net.getInputTensors()[i]->reshape4D(w, h, c, n);
    }
  } catch (const engine::check_error&) {
    return false;
  }
  if (net.reshape()) return true;
  ThrowIfOutOfMemory(net.missingBytes());
  return false;
}

// Every type other than uint8 and float16 is reported as float.
sdk_cv::ElementType ElementTypeOf(const engine::Tensor& tensor) {
  if (tensor.elem_type == oplib::kUint8) return sdk_cv::ELEMENT_TYPE_UINT8;
  return tensor.elem_type == oplib::kFloat16 ? sdk_cv::ELEMENT_TYPE_FLOAT16 : sdk_cv::ELEMENT_TYPE_FLOAT;
}

}  // namespace

bool CaffeModelVRK::Init(TarModelResource& resource, const std::string& name, cv_model_net_config_t config) {
  name_ = name;
  const kv_model::ModelFile* entry = resource.FindEntry(name, false);
  // An object takes one model only: once model_ is set, a further Init is refused.
  if (model_ || !entry || entry->file().empty()) return false;
  // The entry names a folder: "face" leads to "face/rel.prototxt.bin" and "face/model.bin".
  const ByteView* description = resource.FindFile(entry->file(0) + "/rel.prototxt.bin");
  const ByteView* weights = resource.FindFile(entry->file(0) + "/model.bin");
  if (!description || !weights) return false;

  // Without options all fields are zero, so there are no callbacks and the backend uses its
  // defaults.
  const cv_model_net_option_t option = config.option ? *config.option : cv_model_net_option_t{};
  const std::string key = package_name + "_" + name;
  model_ = LoadModel(*description, *weights, option, key);
  if (!model_) return false;

  const kv_model::CaffeParam& listed = entry->caffe_param();
  outputs_.assign(listed.output_name().begin(), listed.output_name().end());
  kept_.insert(listed.keep_blob().begin(), listed.keep_blob().end());
  // A non-empty kept_ turns on memory reuse in MakeNet. The outputs must then be kept too, or a
  // later layer could overwrite them before they are read.
  if (!kept_.empty()) kept_.insert(outputs_.begin(), outputs_.end());
  for (const std::string& blob : kept_) model_->AddBlobName(blob);
  if (!MakeNet() || net_->getInputTensors().empty() || net_->getOutputTensors().empty()) return false;

  if (outputs_.empty())
    for (const engine::NamedTensor* output : net_->getOutputTensors()) outputs_.push_back(output->name);
  // Names listed by the package may not exist in the net, which is found out here and not at the
  // first read.
  if (!std::ranges::all_of(outputs_, [&](const std::string& output) { return net_->getTensorByName(output); }))
    return false;

  // Stored under the key that CachedAlgorithms reads, and only after a net could be built. The
  // text is local, so the callback has to copy what it wants to keep.
  if (option.store_algorithm) {
    const std::string text = model_->GetAlgorithmString();
    option.store_algorithm(option.context, key.c_str(), text.data(), static_cast<int>(text.size()));
  }
  return true;
}

// The first net has the declared shapes, a later one those of the last run.
bool CaffeModelVRK::MakeNet() {
  auto net = std::make_unique<Net>();
  // With no kept blobs there is no reuse, and each blob has its memory to itself. Reuse and the
  // kept names are set before init.
  net->setMemoryReuse(!kept_.empty());
  for (const std::string& blob : kept_) net->keepBlob(blob);
  if (!net->init(*model_)) return false;
  if (shapes_.empty())
    for (engine::NamedTensor* input : net->getInputTensors()) shapes_.push_back(Describe(input).shape);
  if (!Reshape(*net, shapes_)) return false;
  // Assigned last, so a net that failed on the way never becomes the current one.
  net_ = std::move(net);
  return true;
}

// Makes the net on demand, for example after SetInputShapes has dropped one. The reference is
// valid only until the net is released or replaced.
CaffeModelVRK::Net& CaffeModelVRK::GetNet() {
  if (!net_ && !MakeNet()) throw CV_Common_DEV_Exception("init new error", -1);
  return *net_;
}

std::vector<std::string> CaffeModelVRK::GetLayerNames() {
  std::vector<std::string> names;
  for (size_t i = 0; i < model_->GetLayerCount(); ++i) names.push_back(model_->GetLayerParameter(i)->name());
  return names;
}

void CaffeModelVRK::SetBlobReadWrite(const std::string& name) {
  // Without reuse there is nothing to protect. A name that is already kept leaves the net alone,
  // since insert then reports false.
  if (!kept_.empty() && kept_.insert(name).second) ReleaseNet();  // the next net plans its memory anew
}

// After a run, the top of a DetectionOutput layer has the number of objects as its channels; its count stays.
NetworkModel::TensorInfo CaffeModelVRK::Describe(engine::NamedTensor* tensor) {
  const int n = tensor->batch(), h = tensor->height(), w = tensor->width();
  const int c = tensor->count > 0 ? tensor->count / (n * tensor->plane_size()) : tensor->channels();
  return {.name = tensor->name, .shape = {n, c, h, w}, .element_type = ElementTypeOf(*tensor), .own = tensor};
}

NetworkModel::TensorInfo CaffeModelVRK::Input(size_t index) {
  TensorInfo input = Describe(GetNet().getInputTensors()[index]);
  // A layer may have changed the tensor's own shape during a run; shapes_ still has the one that
  // was asked for.
  input.shape = shapes_[index];
  return input;
}

std::optional<NetworkModel::TensorInfo> CaffeModelVRK::Find(const std::string& name) {
  engine::NamedTensor* tensor = GetNet().getTensorByName(name);
  if (!tensor) return {};
  TensorInfo info = Describe(tensor);
  // With memory reuse, a blob that is not kept may have been overwritten by a later layer.
  info.lost = !kept_.empty() && !tensor->holdsItsValues();
  return info;
}

// A net that refuses the shapes is dropped: its blobs hold nothing any more.
bool CaffeModelVRK::SetInputShapes(std::span<const shape_t> shapes) {
  GetNet();
  if (std::ranges::equal(shapes, shapes_)) return true;
  // Taking the net out of the member drops it on every way out but success, also when Reshape
  // throws std::bad_alloc. shapes_ is changed only after success, so the next GetNet builds a net
  // with the last shapes that worked.
  std::unique_ptr<Net> net = std::move(net_);
  if (!Reshape(*net, shapes)) return false;
  std::ranges::copy(shapes, shapes_.begin());
  net_ = std::move(net);
  return true;
}

bool CaffeModelVRK::Write(const TensorInfo& info, sdk_cv::ElementType type, const void* data) {
  auto* tensor = static_cast<engine::NamedTensor*>(info.own);
  // A layer may have written something else over an input, also of another size.
  if (info.Elements() * sdk_cv::ElementSize(info.element_type) > tensor->memory()->GetCapacity()) return false;
  // Restores the wanted shape, which a layer may have changed. The check above comes first, so the
  // shape fits the memory: {1, 3, 2, 2} in floats needs 48 bytes.
  const auto [n, c, h, w] = info.shape;
  tensor->reshape4D(w, h, c, n);
  if (type == sdk_cv::ELEMENT_TYPE_FLOAT)
    tensor->setFloatMemoryData(static_cast<const float*>(data));
  else
    tensor->setMemoryData(data);
  return true;
}

// Mirrors Write: floats go through a call of their own, other types through the untyped one. The
// caller provides room for all elements.
void CaffeModelVRK::Read(const TensorInfo& info, sdk_cv::ElementType type, void* data) {
  const auto* tensor = static_cast<const engine::NamedTensor*>(info.own);
  if (type == sdk_cv::ELEMENT_TYPE_FLOAT)
    tensor->getFloatMemoryData(static_cast<float*>(data));
  else
    tensor->getMemoryData(data);
}

int CaffeModelVRK::Execute(const Names& starts, const Names& ends) {
  Net& net = GetNet();
  // Only the first name of each list counts, and an empty one leaves that end open. With both open
  // the whole net runs.
  const std::string start = starts.empty() ? "" : starts[0], end = ends.empty() ? "" : ends[0];
  // An unknown start is reported before any layer has run.
  if (!start.empty() && !net.getLayerByName(start)) return oplib::kKeyNotFound;
  try {
    if (start.empty() && end.empty())
      net.forward();
    else
      net.forwardFromTo(start, end);
    return oplib::kSuccess;
  } catch (const engine::check_error& error) {
    return error.status();
  } catch (const engine::insufficient_memory& error) {
    // Throws std::bad_alloc from within the handler if the system refused the block; a request
    // beyond the engine's limit comes back as a status.
    ThrowIfOutOfMemory(error.bytes());
    return oplib::kAllocationFailed;
  }
}

void CaffeModelVRK::FailInput() const { throw CV_Common_DEV_Exception("set input fails", -4); }

// An unknown name is an error here, whereas CaffeModelHardCode returns an empty blob.
ShadowBlob CaffeModelVRK::UnknownBlob() const {
  throw CV_Common_Exception("GetBlobByName: getTensorByName failed", -4);
}

}  // namespace protector
