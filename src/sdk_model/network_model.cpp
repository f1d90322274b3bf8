#include "sdk_model/network_model.h"

#include <algorithm>
#include <utility>

#include "base/half.h"
#include "sdk_model/package.h"

namespace protector {
namespace {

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

bool IsReadable(const ShadowBlob& blob) {
  constexpr sdk_cv::ElementType kTypes[] = {sdk_cv::ELEMENT_TYPE_UINT8, sdk_cv::ELEMENT_TYPE_INT16,
                                            sdk_cv::ELEMENT_TYPE_FLOAT16, sdk_cv::ELEMENT_TYPE_FLOAT};
  return blob.data && std::ranges::min(blob.shape) >= 1 &&
         std::ranges::find(kTypes, blob.element_type) != std::end(kTypes) &&
         (blob.device == sdk_cv::DEV_DEFAULT || blob.device == sdk_cv::DEV_CPU) &&
         (blob.layout == sdk_cv::NCHW || blob.layout == sdk_cv::NHWC);
}

// One of several blobs that make up a batch.
bool Joins(const ShadowBlob& blob, const ShadowBlob& first) {
  return std::equal(blob.shape.begin() + 1, blob.shape.end(), first.shape.begin() + 1) &&
         blob.element_type == first.element_type && blob.layout == first.layout;
}

}  // namespace

// The inputs go by position; a network with a single input takes several blobs as one batch.
void NetworkModel::SetInputs(std::span<const ShadowBlob> inputs) {
  const auto count = static_cast<size_t>(GetInputNum());
  if (inputs.size() != count && count != 1) FailInput();
  const size_t batch = inputs.size() / count;

  std::vector<shape_t> shapes;
  for (size_t i = 0; i < inputs.size(); ++i) {
    if (!IsReadable(inputs[i]) || !Takes(inputs[i])) FailInput();
    if (i % batch == 0)
      shapes.push_back(inputs[i].shape);
    else if (!Joins(inputs[i], inputs[0]) || __builtin_add_overflow(shapes[0][0], inputs[i].num(), &shapes[0][0]))
      FailInput();
  }
  if (!SetInputShapes(shapes)) FailInput();
  for (size_t i = 0; i < count; ++i) WriteBatch(inputs.subspan(i * batch, batch), Input(i));
}

// Bytes go into an 8-bit tensor as they are; everything else goes in as floats.
void NetworkModel::WriteBatch(std::span<const ShadowBlob> blobs, const TensorInfo& tensor) {
  const bool bytes =
      tensor.element_type == sdk_cv::ELEMENT_TYPE_UINT8 && blobs[0].element_type == sdk_cv::ELEMENT_TYPE_UINT8;
  const auto type = bytes ? sdk_cv::ELEMENT_TYPE_UINT8 : sdk_cv::ELEMENT_TYPE_FLOAT;
  const uint8_t* data = blobs[0].data.get();
  if (blobs.size() > 1 || blobs[0].element_type != type || blobs[0].layout != sdk_cv::NCHW) {
    staging_.resize(tensor.Elements() * sdk_cv::ElementSize(type));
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
  if (!Write(tensor, type, data)) FailInput();
}

int NetworkModel::SetAndExecute(std::span<const ShadowBlob> inputs, const Names& starts, const Names& ends) {
  const auto pending = std::exchange(pending_, {});
  if (!inputs.empty()) SetInputs(inputs);
  for (const auto& [name, values] : pending) {
    const auto tensor = Find(name);
    if (!tensor || tensor->Elements() != values.size() || !Write(*tensor, sdk_cv::ELEMENT_TYPE_FLOAT, values.data()))
      FailInput();
  }
  failed_ = true;  // also when memory runs out
  const int status = Execute(starts, ends);
  failed_ = status != 0;
  if (failed_) LogFailure("run model", name_);
  return status;
}

std::vector<ShadowBlob> NetworkModel::RunRange(std::span<const ShadowBlob> inputs, const Names& starts,
                                               const Names& ends, bool native) {
  if (inputs.empty()) FailInput();
  if (SetAndExecute(inputs, starts, ends) != 0) return {};
  return GetOutput(native);
}

std::vector<ShadowBlob> NetworkModel::Run(std::vector<ShadowBlob>& inputs, const char* start, const char* end,
                                          bool native) {
  const auto names = [](const char* name) { return name && *name ? Names{name} : Names{}; };
  return RunRange(inputs, names(start), names(end), native);
}

std::vector<ShadowBlob> NetworkModel::Run(std::vector<ShadowBlob>& inputs, const Names& starts, const Names& ends,
                                          bool native) {
  if (starts.empty() || ends.empty()) return {};
  return RunRange(inputs, starts, ends, native);
}

int NetworkModel::RunOnly(std::vector<ShadowBlob>& inputs) { return SetAndExecute(inputs, {}, {}); }

ShadowBlob NetworkModel::Copy(const TensorInfo& tensor, bool native) {
  ShadowBlob blob(tensor.shape, native ? tensor.element_type : sdk_cv::ELEMENT_TYPE_FLOAT);
  blob.name = tensor.name;
  Read(tensor, blob.element_type, blob.data.get());
  return blob;
}

std::vector<ShadowBlob> NetworkModel::GetOutput(bool native) {
  std::vector<ShadowBlob> blobs;
  for (size_t i = 0; i < outputs_.size(); ++i) blobs.push_back(Copy(Output(i), native));
  return blobs;
}

int NetworkModel::GetOutputFeatureLength() {
  const auto [n, c, h, w] = GetOutputDimension(0);
  return c * h * w;
}

sdk_cv::ElementType NetworkModel::PreferredType() { return Input(0).element_type; }

void NetworkModel::SetBlobByName(const std::string& name, ShadowBlob& blob) {
  if (!IsReadable(blob)) FailInput();
  std::vector<float> values(blob.count);
  ToPlanarFloats(blob, values.data());
  pending_[name] = std::move(values);
}

ShadowBlob NetworkModel::GetBlobByName(const std::string& name, bool native) {
  const auto tensor = failed_ ? std::nullopt : Find(name);
  return tensor && !tensor->lost ? Copy(*tensor, native) : UnknownBlob();
}

NetworkModel::shape_t NetworkModel::GetInputDimension(int index) {
  return index >= 0 && index < GetInputNum() ? Input(static_cast<size_t>(index)).shape : shape_t{};
}

NetworkModel::shape_t NetworkModel::GetOutputDimension(int index) {
  return index >= 0 && index < GetOutputNum() ? Output(static_cast<size_t>(index)).shape : shape_t{};
}

}  // namespace protector
