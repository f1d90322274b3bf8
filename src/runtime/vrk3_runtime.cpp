/*
 * Public face of the runtime: checks arguments, forwards to the RuntimeImp it owns and turns
 * failures into status codes with a log line. A network must be loaded before tensors can be
 * found, shaped, copied or run; until then these calls fail and the counts are 0. The options are
 * different: they go to settings of the whole process and need no network.
 */
#include "runtime/vrk3_runtime.h"

#include <fcntl.h>
#include <strings.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>

#include "base/vrk_log.h"
#include "kernels/core_type.h"
#include "runtime/kernels/copy.h"
#include "runtime/runtime_imp.h"

namespace vrk {
namespace {

// Shared by all runtimes in the process, hence atomic.
std::atomic<int64_t> thread_count{1};

// sysconf gives -1 on failure, which the maximum turns into 1.
int64_t OnlineProcessors() { return std::max(1L, sysconf(_SC_NPROCESSORS_ONLN)); }

// Runs an operation of a loaded network. A failure writes one line with its cause.
template <class Body>
int Report(const char* operation, RuntimeImp* imp, Body body) {
  // These two values stand if imp is null, so callers may pass an empty pointer and still get a
  // logged error.
  int status = kInvalidData;
  const char* cause = "no network is loaded";
  if (imp) {
    try {
      status = body();
      // Points into a string of imp, so it must be used before imp goes away. LoadMemory keeps a
      // failed network alive until Report has returned.
      cause = imp->cause().c_str();
    } catch (const std::bad_alloc&) {
      status = kNoMemory;
      cause = "no memory";
    }
  }
  if (status != kOk) VRK_LOG(kLogError, "[VRK3Runtime]", "%s failed: %s (%d)", operation, cause, status);
  return status;
}

int Describe(const RuntimeTensor& tensor, TensorInfo* info) {
  if (!info) return kInvalidData;
  std::ranges::copy(tensor.dims, info->dims.begin());
  info->name = tensor.name;
  info->element_type = static_cast<int>(tensor.element);
  info->elements = tensor.Elements();
  return kOk;
}

// With kept set, a tensor that exists but was not marked to be kept counts as not found. The
// pointer leads into the list of imp and ends with it.
RuntimeTensor* FindTensor(RuntimeImp* imp, const std::string& name, bool kept) {
  if (!imp) return nullptr;
  const auto found = std::ranges::find(imp->tensors(), name, &RuntimeTensor::name);
  return found != imp->tensors().end() && (found->keep || !kept) ? &*found : nullptr;
}

bool IsElement(int type) {
  return type == static_cast<int>(Element::kFloat) || type == static_cast<int>(Element::kCode);
}

}  // namespace

VRK3Runtime::VRK3Runtime() = default;
VRK3Runtime::~VRK3Runtime() = default;

int VRK3Runtime::SetOption(uint32_t id, int64_t value) {
  switch (id) {
    case kOptionCoreType:
      // The public values 0 to 2 become -1 to 1 for the kernels; GetOption adds the 1 again.
      if (value < 0 || value > 2) return kInvalidData;
      kernels::SetCoreType(static_cast<int>(value) - 1);
      return kOk;
    case kOptionCpuModel:
      return kInvalidData;
    case kOptionThreads:
      if (value < 0) return kInvalidData;
      // 0 asks for all processors, and larger requests are cut to their number: 16 on a machine
      // with 8 gives 8.
      thread_count = value == 0 ? OnlineProcessors() : std::min(value, OnlineProcessors());
      return kOk;
    default:
      return kRejectedValue;
  }
}

int VRK3Runtime::SetOptionText(uint32_t id, const char* text) {
  if (id > kOptionThreads) return kRejectedValue;
  if (id != kOptionCpuModel || !text) return kInvalidData;
  // The result of the search becomes 1 or 0, so any other text selects core type 0 and still
  // succeeds.
  kernels::SetCoreType(strcasestr(text, "cortex-a53") != nullptr);
  return kOk;
}

int VRK3Runtime::GetOption(uint32_t id, int64_t* value) {
  if (id > kOptionThreads) return kRejectedValue;
  if (id == kOptionCpuModel || !value) return kInvalidData;
  *value = id == kOptionThreads ? thread_count.load() : kernels::DetectCoreType() + 1;
  return kOk;
}

int VRK3Runtime::LoadFile(const char* path) {
  // The old network goes first, so after a failed load none is left.
  imp_.reset();
  const int file = path ? open(path, O_RDONLY | O_CLOEXEC) : -1;
  struct stat stat {};
  void* bytes = MAP_FAILED;
  if (file >= 0 && fstat(file, &stat) == 0 && S_ISREG(stat.st_mode) && stat.st_size > 0)
    bytes = mmap(nullptr, stat.st_size, PROT_READ, MAP_PRIVATE, file, 0);
  // The mapping outlives the descriptor, so the file can be closed at once on every path.
  if (file >= 0) close(file);
  if (bytes == MAP_FAILED) {
    VRK_LOG(kLogError, "[VRK3Runtime]", "load failed: cannot read %s", path ? path : "(null)");
    return kInvalidData;
  }
  const int status = LoadMemory(bytes, stat.st_size);
  // The bytes vanish here, so nothing that the network keeps may point into them.
  munmap(bytes, stat.st_size);
  return status;
}

int VRK3Runtime::LoadMemory(const void* data, size_t size) {
  imp_.reset();
  std::unique_ptr<RuntimeImp> loaded(data ? new (std::nothrow) RuntimeImp : nullptr);
  const int status = Report("load", loaded.get(), [&] { return loaded->Load(data, size); });
  // Only a complete network is taken over; otherwise loaded frees it on return.
  if (status == kOk) imp_ = std::move(loaded);
  return status;
}

size_t VRK3Runtime::InputCount() const { return imp_ ? imp_->inputs().size() : 0; }
size_t VRK3Runtime::OutputCount() const { return imp_ ? imp_->outputs().size() : 0; }

int VRK3Runtime::Input(size_t i, TensorInfo* info) const {
  return i < InputCount() ? Describe(imp_->tensors()[imp_->inputs()[i]], info) : kInvalidData;
}

int VRK3Runtime::Output(size_t i, TensorInfo* info) const {
  return i < OutputCount() ? Describe(imp_->tensors()[imp_->outputs()[i]], info) : kInvalidData;
}

int VRK3Runtime::Find(const std::string& name, TensorInfo* info) const {
  const RuntimeTensor* tensor = FindTensor(imp_.get(), name, true);
  return tensor ? Describe(*tensor, info) : kInvalidData;
}

int VRK3Runtime::MarkReadWrite(const std::string& name) {
  // Unlike Find and the copies, this must also see tensors that are not kept yet.
  RuntimeTensor* tensor = FindTensor(imp_.get(), name, false);
  if (!tensor) return kInvalidData;
  return Report("marking a tensor", imp_.get(), [&] { return imp_->Keep(*tensor); });
}

int VRK3Runtime::SetInputShapes(const std::array<int, 4>* dims, size_t count) {
  return Report("setting the input shapes", imp_.get(), [&] {
    std::vector<Dims> shapes;
    // Null dims gives an empty list, and no more than 257 shapes are copied, however large count
    // is.
    for (size_t i = 0; dims && i < std::min<size_t>(count, 257); ++i)
      std::ranges::copy(dims[i], shapes.emplace_back().begin());
    return imp_->SetInputShapes(shapes);
  });
}

int VRK3Runtime::CopyIn(const std::string& name, int element_type, const void* data, size_t elements) {
  const RuntimeTensor* tensor = FindTensor(imp_.get(), name, true);
  if (!tensor || !data || !IsElement(element_type) || elements != size_t(tensor->Elements())) return kInvalidData;
  // Plan runs before the data is touched. The tensor pointer was taken earlier and is used
  // afterwards, so Plan must not move the list of tensors.
  const int status = Report("a copy", imp_.get(), [&] { return imp_->Plan(); });
  return status == kOk ? CopyToTensor(data, static_cast<Element>(element_type), *tensor) : status;
}

int VRK3Runtime::CopyOut(const std::string& name, int element_type, void* data, size_t elements) {
  const RuntimeTensor* tensor = FindTensor(imp_.get(), name, true);
  if (!tensor || !data || !IsElement(element_type) || elements != size_t(tensor->Elements())) return kInvalidData;
  const int status = Report("a copy", imp_.get(), [&] { return imp_->Plan(); });
  return status == kOk ? CopyFromTensor(*tensor, static_cast<Element>(element_type), data) : status;
}

int VRK3Runtime::Run() {
  return Report("run", imp_.get(), [&] { return imp_->Run(); });
}

int VRK3Runtime::RunRange(const std::vector<std::string>& starts, const std::vector<std::string>& ends) {
  return Report("run of a range", imp_.get(), [&] { return imp_->RunRange(starts, ends); });
}

void VRK3Runtime::ReleaseMemory() {
  if (imp_) imp_->ReleaseMemory();
}

}  // namespace vrk
