#include "sdk_model/caffe_model_vrk3.h"

#include <algorithm>
#include <utility>

#include "network/runtime/tensor.h"
#include "sdk_model/package.h"

namespace protector {

using kvsdk::core::CV_Common_Exception;

// Memory that runs out inside the runtime ends a call as it does anywhere else.
static bool Succeeded(int status) {
  if (status == vrk::kNoMemory) throw std::bad_alloc();
  return status == vrk::kOk;
}

bool CaffeModelVRK3::Init(TarModelResource& resource, const std::string& name, cv_model_net_config_t) {
  name_ = name;
  const kv_model::ModelFile* entry = resource.FindEntry(name, false);
  const ByteView* network = entry && entry->file_size() ? resource.FindFile(entry->file(0) + "/model.vncr") : nullptr;
  if (!network || !Succeeded(runtime_.LoadMemory(network->data(), network->size()))) return false;
  vrk::TensorInfo tensor;
  const auto& wanted = entry->caffe_param().output_name();
  outputs_.assign(wanted.begin(), wanted.end());
  if (outputs_.empty())
    for (size_t i = 0; Succeeded(runtime_.Output(i, &tensor)); ++i) outputs_.push_back(tensor.name);
  return std::ranges::all_of(outputs_, [&](const auto& output) { return Succeeded(runtime_.Find(output, &tensor)); });
}

void CaffeModelVRK3::SetBlobReadWrite(const std::string& name) {
  if (!Succeeded(runtime_.MarkReadWrite(name)))
    throw CV_Common_Exception("CaffeModelVRK3::SetBlobReadWrite blob not found", -4);
}

NetworkModel::TensorInfo CaffeModelVRK3::Describe(vrk::TensorInfo tensor) {
  return {.name = std::move(tensor.name),
          .shape = tensor.dims,
          .element_type = static_cast<sdk_cv::ElementType>(tensor.element_type)};
}

NetworkModel::TensorInfo CaffeModelVRK3::Input(size_t index) {
  vrk::TensorInfo tensor{};
  Succeeded(runtime_.Input(index, &tensor));
  return Describe(std::move(tensor));
}

std::optional<NetworkModel::TensorInfo> CaffeModelVRK3::Find(const std::string& name) {
  vrk::TensorInfo tensor;
  if (!Succeeded(runtime_.Find(name, &tensor))) return {};
  return Describe(std::move(tensor));
}

bool CaffeModelVRK3::SetInputShapes(std::span<const shape_t> shapes) {
  return Succeeded(runtime_.SetInputShapes(shapes.data(), shapes.size()));
}

bool CaffeModelVRK3::Write(const TensorInfo& tensor, sdk_cv::ElementType type, const void* data) {
  return Succeeded(runtime_.CopyIn(tensor.name, type, data, tensor.Elements()));
}

void CaffeModelVRK3::Read(const TensorInfo& tensor, sdk_cv::ElementType type, void* data) {
  if (!Succeeded(runtime_.CopyOut(tensor.name, type, data, tensor.Elements())))
    throw CV_Common_Exception("CaffeModelVRK3::GetOutput fail", -4);
}

int CaffeModelVRK3::Execute(const Names& starts, const Names& ends) {
  const int status = starts.empty() || ends.empty() ? runtime_.Run() : runtime_.RunRange(starts, ends);
  Succeeded(status);  // throws when memory ran out
  return status;
}

void CaffeModelVRK3::FailInput() const { throw CV_Common_Exception("CaffeModelVRK3::SetInput fail", -4); }

ShadowBlob CaffeModelVRK3::UnknownBlob() const {
  throw CV_Common_Exception("CaffeModelVRK3::GetBlobByName blob not found", -4);
}

}  // namespace protector
