/*
 * Runs networks that exist as compiled code, through the function pointers that the manager puts
 * into net_. Init binds the handle, plans its memory and makes sure that every output can be
 * found. For a run, the shapes are set first, then the inputs are written, the whole net is
 * executed and the results are read. Tensors pass between these steps as TensorInfo records, whose
 * own pointer is the handle's data pointer.
 */
#include "sdk_model/caffe_model_hardcode.h"

#include <new>

#include "base/numeric.h"
#include "network/oplib/status.h"
#include "sdk_model/package.h"

namespace protector {

using kvsdk::core::CV_Common_Exception;
using oplib::TensorDesc;

// The shape is ordered n, c, h, w, while the descriptor is set from the width outwards: {1, 3,
// 224, 112} is passed as 112, 224, 3, 1.
static TensorDesc DescOf(const ShadowBlob::shape_t& shape) {
  TensorDesc desc;
  oplib::tensor_desc_set_4d(oplib::kFloat32, shape[3], shape[2], shape[1], shape[0], &desc);
  return desc;
}

CaffeModelHardCode::CaffeModelHardCode() = default;
CaffeModelHardCode::~CaffeModelHardCode() { Release(); }

// Clearing the handle makes a second call harmless, as the context is then null. Init relies on
// this for a first load as well as for a repeated one.
void CaffeModelHardCode::Release() {
  if (net_.context) qmt::VRKNetManager::instance().deinit(&net_);
  net_ = {};
}

bool CaffeModelHardCode::Init(TarModelResource& resource, const std::string& name, cv_model_net_config_t) {
  Release();
  name_ = name;
  const kv_model::ModelFile* entry = resource.FindEntry(name, false);
  // The manager knows a net by package and name together, joined with an underscore.
  if (!entry || !qmt::VRKNetManager::instance().init(package_name + "_" + name, &net_)) return false;
  net_.plan(net_.context);
  // The package can name layers. Otherwise the outputs go by position and have no names.
  const auto& wanted = entry->caffe_param().output_name();
  // Without listed names and with outputCount 2, outputs_ becomes two empty strings, and by_name_
  // makes FindOutput use the position.
  outputs_.assign(wanted.begin(), wanted.end());
  by_name_ = !outputs_.empty();
  if (!by_name_) outputs_.resize(net_.outputCount);
  // A name that the net does not know fails the load here instead of a later run. The handle then
  // stays until the next Init or the destructor.
  for (size_t i = 0; i < outputs_.size(); ++i)
    if (!FindOutput(i)) return false;
  return true;
}

int CaffeModelHardCode::GetInputNum() { return static_cast<int>(net_.inputCount); }
void CaffeModelHardCode::ReleaseNet() {}

std::vector<ShadowBlob> CaffeModelHardCode::Run(std::vector<ShadowBlob>&, const Names&, const Names&, bool) {
  base::Assert(false, "!\"Run with multiple starts and ends unimplemented\"");
  return {};
}
void CaffeModelHardCode::SetBlobReadWrite(const std::string& name) { CaffeModel::SetBlobReadWrite(name); }
void CaffeModelHardCode::SetBlobByName(const std::string& name, ShadowBlob& blob) {
  CaffeModel::SetBlobByName(name, blob);
}

// Shared by all getters; any status but success gives an empty result. The dims are stored from
// the width outwards, so they are reversed: {112, 224, 3, 1} becomes the shape {1, 3, 224, 112}. A
// dimension too large for int is clamped.
template <class Getter>
std::optional<NetworkModel::TensorInfo> CaffeModelHardCode::Describe(const std::string& name, Getter get) {
  TensorInfo tensor{.name = name};
  TensorDesc desc;
  if (get(&tensor.own, &desc) != oplib::kSuccess) return {};
  for (int axis = 0; axis < 4; ++axis) tensor.shape[axis] = base::Saturate<int>(desc.dims[3 - axis]);
  return tensor;
}

// An index that the handle refuses ends in std::bad_optional_access from value().
NetworkModel::TensorInfo CaffeModelHardCode::Input(size_t index) {
  return Describe("", [&](void** data, TensorDesc* desc) { return net_.getInput(net_.context, index, data, desc); })
      .value();
}

std::optional<NetworkModel::TensorInfo> CaffeModelHardCode::FindOutput(size_t index) {
  return Describe(outputs_[index], [&](void** data, TensorDesc* desc) {
    return by_name_ ? net_.getTensorByName(net_.context, outputs_[index].c_str(), 0, data, desc)
                    : net_.getOutput(net_.context, index, data, desc);
  });
}

NetworkModel::TensorInfo CaffeModelHardCode::Output(size_t index) { return FindOutput(index).value_or(TensorInfo{}); }

std::optional<NetworkModel::TensorInfo> CaffeModelHardCode::Find(const std::string& name) {
  return Describe(
      name, [&](void** data, TensorDesc* desc) { return net_.getBlobByName(net_.context, name.c_str(), data, desc); });
}

bool CaffeModelHardCode::Takes(const ShadowBlob& blob) const {
  return blob.element_type == sdk_cv::ELEMENT_TYPE_FLOAT && blob.layout == sdk_cv::NCHW;
}

// Whether a size suits the network is told by the run. After a failed one, memory may be there now.
bool CaffeModelHardCode::SetInputShapes(std::span<const shape_t> shapes) {
  for (size_t i = 0; i < shapes.size(); ++i) {
    // An unchanged shape needs no new plan, except after a failed run, when planning is tried
    // again.
    if (shapes[i] == Input(i).shape && !LastRunFailed()) continue;
    const auto [n, c, h, w] = shapes[i];
    net_.setInputShape(net_.context, i, w, h, c, n);
    net_.plan(net_.context);
  }
  return true;
}

// A tensor without memory means that the plan has failed, and so will the run.
bool CaffeModelHardCode::Write(const TensorInfo& tensor, sdk_cv::ElementType, const void* data) {
  const TensorDesc desc = DescOf(tensor.shape);
  if (tensor.own) net_.copyIn(net_.context, tensor.own, data, &desc);
  return true;
}

void CaffeModelHardCode::Read(const TensorInfo& tensor, sdk_cv::ElementType, void* data) {
  if (!tensor.own) throw CV_Common_Exception("CaffeModelHardCode::GetOutput fail", -4);
  const TensorDesc desc = DescOf(tensor.shape);
  net_.copyOut(net_.context, tensor.own, data, &desc);
}

// The names are ignored, since the net runs as a whole. Only a failed allocation is thrown; other
// codes go back to the caller.
int CaffeModelHardCode::Execute(const Names&, const Names&) {
  const int status = static_cast<int>(net_.forward(net_.context));
  if (status == oplib::kAllocationFailed) throw std::bad_alloc();
  return status;
}

void CaffeModelHardCode::FailInput() const { throw CV_Common_Exception("CaffeModelHardCode::SetInput fail", -4); }

}  // namespace protector
