#include "sdk_model/caffe_model_vrk3.h"

#include <algorithm>
#include <utility>

#include "sdk_model/package.h"

namespace protector {

using kvsdk::core::CV_Common_Exception;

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

void CaffeModelVRK3::SetBlobReadWrite(const std::string& name) {
  if (runtime_.MarkReadWrite(name) != 0)
    throw CV_Common_Exception("CaffeModelVRK3::SetBlobReadWrite blob not found", -4);
}

NetworkModel::TensorInfo CaffeModelVRK3::Describe(vrk::TensorInfo tensor) {
  return {.name = std::move(tensor.name),
          .shape = tensor.dims,
          .element_type = static_cast<sdk_cv::ElementType>(tensor.element_type)};
}

NetworkModel::TensorInfo CaffeModelVRK3::Input(size_t index) {
  vrk::TensorInfo tensor{};
  runtime_.Input(index, &tensor);
  return Describe(std::move(tensor));
}

std::optional<NetworkModel::TensorInfo> CaffeModelVRK3::Find(const std::string& name) {
  vrk::TensorInfo tensor;
  if (runtime_.Find(name, &tensor) != 0) return {};
  return Describe(std::move(tensor));
}

bool CaffeModelVRK3::SetInputShapes(std::span<const shape_t> shapes) {
  return runtime_.SetInputShapes(shapes.data(), shapes.size()) == 0;
}

bool CaffeModelVRK3::Write(const TensorInfo& tensor, sdk_cv::ElementType type, const void* data) {
  return runtime_.CopyIn(tensor.name, type, data, tensor.Elements()) == 0;
}

void CaffeModelVRK3::Read(const TensorInfo& tensor, sdk_cv::ElementType type, void* data) {
  if (runtime_.CopyOut(tensor.name, type, data, tensor.Elements()) != 0)
    throw CV_Common_Exception("CaffeModelVRK3::GetOutput fail", -4);
}

int CaffeModelVRK3::Execute(const Names& starts, const Names& ends) {
  return starts.empty() || ends.empty() ? runtime_.Run() : runtime_.RunRange(starts, ends);
}

void CaffeModelVRK3::FailInput() const { throw CV_Common_Exception("CaffeModelVRK3::SetInput fail", -4); }

ShadowBlob CaffeModelVRK3::UnknownBlob() const {
  throw CV_Common_Exception("CaffeModelVRK3::GetBlobByName blob not found", -4);
}

}  // namespace protector
