#include "sdk_model/caffe_model_vrk3.h"

#include <algorithm>
#include <utility>

#include "base/half.h"
#include "sdk_model/package.h"

namespace protector {
namespace {

[[noreturn]] void FailInput() { throw kvsdk::core::CV_Common_Exception("CaffeModelVRK3::SetInput fail", -4); }

bool Empty(std::span<const ShadowBlob> inputs) {
  return std::ranges::any_of(inputs, [](const ShadowBlob& blob) { return blob.num() == 0; });
}

template <class In, class Out>
void ToPlanar(const In* in, const ShadowBlob& blob, Out* out) {
  const auto [n, c, h, w] = blob.shape;
  const size_t pixels = static_cast<size_t>(h) * w;
  const size_t step = blob.layout == sdk_cv::NHWC ? c : 1, plane = blob.layout == sdk_cv::NHWC ? 1 : pixels;
  for (int image = 0; image < n; ++image, in += c * pixels)
    for (int channel = 0; channel < c; ++channel)
      for (size_t i = 0; i < pixels; ++i) *out++ = static_cast<Out>(in[channel * plane + i * step]);
}

void ToPlanarFloats(const ShadowBlob& blob, float* out) {
  const void* data = blob.data.get();
  switch (blob.element_type) {
    case sdk_cv::ELEMENT_TYPE_UINT8:
      return ToPlanar(static_cast<const uint8_t*>(data), blob, out);
    case sdk_cv::ELEMENT_TYPE_INT16:
      return ToPlanar(static_cast<const int16_t*>(data), blob, out);
    case sdk_cv::ELEMENT_TYPE_FLOAT16: {
      std::vector<float> floats(blob.count);
      HalfArrayToFloat(static_cast<const uint16_t*>(data), floats.data(), blob.count);
      return ToPlanar(floats.data(), blob, out);
    }
    default:
      return ToPlanar(static_cast<const float*>(data), blob, out);
  }
}

void CheckInput(const ShadowBlob& blob) {
  constexpr sdk_cv::ElementType kTypes[] = {sdk_cv::ELEMENT_TYPE_UINT8, sdk_cv::ELEMENT_TYPE_INT16,
                                            sdk_cv::ELEMENT_TYPE_FLOAT16, sdk_cv::ELEMENT_TYPE_FLOAT};
  if (!blob.data || std::ranges::any_of(blob.shape, [](int dim) { return dim < 1; }) ||
      std::ranges::find(kTypes, blob.element_type) == std::end(kTypes) ||
      (blob.device != sdk_cv::DEV_DEFAULT && blob.device != sdk_cv::DEV_CPU) ||
      (blob.layout != sdk_cv::NCHW && blob.layout != sdk_cv::NHWC))
    FailInput();
}

// One of several blobs that make up a batch.
bool Joins(const ShadowBlob& blob, const ShadowBlob& first) {
  return std::equal(blob.shape.begin() + 1, blob.shape.end(), first.shape.begin() + 1) &&
         blob.element_type == first.element_type && blob.layout == first.layout;
}

}  // namespace

bool CaffeModelVRK3::Init(TarModelResource& resource, const std::string& name, cv_model_net_config_t) {
  name_ = name;
  const kv_model::ModelFile* entry = resource.FindEntry(name, false);
  const ByteView* network = entry && entry->file_size() ? resource.FindFile(entry->file(0) + "/model.vncr") : nullptr;
  if (!network || runtime_.LoadMemory(network->data(), network->size()) != 0) return false;
  vrk::TensorInfo tensor;
  const auto& wanted = entry->caffe_param().output_name();
  outputs_.assign(wanted.begin(), wanted.end());
  if (outputs_.empty())
    for (size_t i = 0; runtime_.Output(i, &tensor) == 0; ++i) outputs_.push_back(tensor.name);
  return std::ranges::all_of(outputs_, [&](const auto& output) { return runtime_.Find(output, &tensor) == 0; });
}

// The inputs go by position; a network with a single input takes several blobs as one batch.
void CaffeModelVRK3::SetInputs(std::span<const ShadowBlob> inputs) {
  const size_t count = runtime_.InputCount();
  if (inputs.size() != count && count != 1) FailInput();
  const size_t batch = inputs.size() / count;

  std::vector<shape_t> shapes;
  for (size_t i = 0; i < inputs.size(); ++i) {
    CheckInput(inputs[i]);
    if (i % batch == 0)
      shapes.push_back(inputs[i].shape);
    else if (!Joins(inputs[i], inputs[0]) || __builtin_add_overflow(shapes[0][0], inputs[i].num(), &shapes[0][0]))
      FailInput();
  }
  if (runtime_.SetInputShapes(shapes.data(), shapes.size()) != 0) FailInput();

  for (size_t i = 0; i < count; ++i) {
    const auto blobs = inputs.subspan(i * batch, batch);
    vrk::TensorInfo tensor;
    runtime_.Input(i, &tensor);
    // Bytes go into an 8-bit tensor as they are; everything else goes in as floats.
    const bool bytes =
        tensor.element_type == sdk_cv::ELEMENT_TYPE_UINT8 && blobs[0].element_type == sdk_cv::ELEMENT_TYPE_UINT8;
    const auto type = bytes ? sdk_cv::ELEMENT_TYPE_UINT8 : sdk_cv::ELEMENT_TYPE_FLOAT;
    const uint8_t* data = blobs[0].data.get();
    if (batch > 1 || blobs[0].element_type != type || blobs[0].layout != sdk_cv::NCHW) {
      staging_.resize(tensor.elements * sdk_cv::ElementSize(type));
      uint8_t* out = staging_.data();
      for (const ShadowBlob& blob : blobs) {
        if (bytes)
          ToPlanar(blob.data.get(), blob, out);
        else
          ToPlanarFloats(blob, reinterpret_cast<float*>(out));
        out += size_t{blob.count} * sdk_cv::ElementSize(type);
      }
      data = staging_.data();
    }
    if (runtime_.CopyIn(tensor.name, type, data, tensor.elements) != 0) FailInput();
  }
}

int CaffeModelVRK3::Execute(std::span<const ShadowBlob> inputs, const Names& starts, const Names& ends) {
  const auto pending = std::exchange(pending_, {});
  if (!inputs.empty()) SetInputs(inputs);
  for (const auto& [name, values] : pending)
    if (runtime_.CopyIn(name, sdk_cv::ELEMENT_TYPE_FLOAT, values.data(), values.size()) != 0) FailInput();
  const int status = starts.empty() || ends.empty() ? runtime_.Run() : runtime_.RunRange(starts, ends);
  failed_ = status != 0;
  if (failed_) LogFailure("run model", name_);
  return status;
}

std::vector<ShadowBlob> CaffeModelVRK3::RunRange(std::span<const ShadowBlob> inputs, const Names& starts,
                                                 const Names& ends, bool native) {
  if (inputs.empty()) FailInput();
  if (Empty(inputs) || Execute(inputs, starts, ends) != 0) return {};
  return GetOutput(native);
}

std::vector<ShadowBlob> CaffeModelVRK3::Run(std::vector<ShadowBlob>& inputs, const char* start, const char* end,
                                            bool native) {
  const auto names = [](const char* name) { return name && *name ? Names{name} : Names{}; };
  return RunRange(inputs, names(start), names(end), native);
}

std::vector<ShadowBlob> CaffeModelVRK3::Run(std::vector<ShadowBlob>& inputs, const Names& starts, const Names& ends,
                                            bool native) {
  if (starts.empty() || ends.empty()) return {};
  return RunRange(inputs, starts, ends, native);
}

int CaffeModelVRK3::RunOnly(std::vector<ShadowBlob>& inputs) { return Empty(inputs) ? 0 : Execute(inputs, {}, {}); }

ShadowBlob CaffeModelVRK3::Copy(const vrk::TensorInfo& tensor, bool native) {
  const auto type = native ? static_cast<sdk_cv::ElementType>(tensor.element_type) : sdk_cv::ELEMENT_TYPE_FLOAT;
  ShadowBlob blob(tensor.dims, type);
  blob.name = tensor.name;
  if (runtime_.CopyOut(tensor.name, type, blob.data.get(), tensor.elements) != 0)
    throw kvsdk::core::CV_Common_Exception("CaffeModelVRK3::GetOutput fail", -4);
  return blob;
}

std::vector<ShadowBlob> CaffeModelVRK3::GetOutput(bool native) {
  std::vector<ShadowBlob> blobs;
  for (const std::string& name : outputs_) {
    vrk::TensorInfo tensor;
    runtime_.Find(name, &tensor);
    blobs.push_back(Copy(tensor, native));
  }
  return blobs;
}

int CaffeModelVRK3::GetOutputFeatureLength() {
  const auto [n, c, h, w] = GetOutputDimension(0);
  return c * h * w;
}

sdk_cv::ElementType CaffeModelVRK3::PreferredType() {
  vrk::TensorInfo tensor{};
  runtime_.Input(0, &tensor);
  return static_cast<sdk_cv::ElementType>(tensor.element_type);
}

void CaffeModelVRK3::SetBlobReadWrite(const std::string& name) {
  if (runtime_.MarkReadWrite(name) != 0)
    throw kvsdk::core::CV_Common_Exception("CaffeModelVRK3::SetBlobReadWrite blob not found", -4);
}

void CaffeModelVRK3::SetBlobByName(const std::string& name, ShadowBlob& blob) {
  CheckInput(blob);
  std::vector<float> values(blob.count);
  ToPlanarFloats(blob, values.data());
  pending_[name] = std::move(values);
}

ShadowBlob CaffeModelVRK3::GetBlobByName(const std::string& name, bool native) {
  vrk::TensorInfo tensor;
  if (failed_ || runtime_.Find(name, &tensor) != 0)
    throw kvsdk::core::CV_Common_Exception("CaffeModelVRK3::GetBlobByName blob not found", -4);
  return Copy(tensor, native);
}

CaffeModelVRK3::shape_t CaffeModelVRK3::GetInputDimension(int index) {
  vrk::TensorInfo tensor;
  return index >= 0 && runtime_.Input(static_cast<size_t>(index), &tensor) == 0 ? tensor.dims : shape_t{};
}

CaffeModelVRK3::shape_t CaffeModelVRK3::GetOutputDimension(int index) {
  vrk::TensorInfo tensor;
  const bool known = index >= 0 && static_cast<size_t>(index) < outputs_.size();
  return known && runtime_.Find(outputs_[static_cast<size_t>(index)], &tensor) == 0 ? tensor.dims : shape_t{};
}

}  // namespace protector
