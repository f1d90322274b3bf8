/*
 * Turns calls on a VRK3Runtime into calls on the RuntimeImp in imp_, which a successful load fills
 * and the next load discards. Report and ReportOn turn a missing network or exhausted memory into
 * a status code and log the cause. Tensors are found by name; copies accept only those with the
 * keep flag and have memory planned before data moves. Options bypass imp_, so they can be set
 * before a load.
 */
#include "network/runtime/vrk3_runtime.h"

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
#include "network/kernels/core_type.h"
#include "network/runtime/kernels/copy.h"
#include "network/runtime/runtime_imp.h"

namespace vrk {
namespace {

std::atomic<int64_t> thread_count{1};  // remembered only: networks run on the calling thread

// sysconf gives -1 when it cannot tell, which counts as one processor.
int64_t OnlineProcessors() { return std::max(1L, sysconf(_SC_NPROCESSORS_ONLN)); }

// A failure writes one line with its cause.
template <class Body>
int Report(const std::unique_ptr<RuntimeImp>& network, const char* operation, Body body) {
  // These values stand when body throws bad_alloc, since neither assignment below is then reached.
  int status = kNoMemory;
  const char* cause = "no memory";
  try {
    status = body();
    // The network is looked at after body has run: LoadMemory passes an empty pointer by reference
    // and fills it inside body.
    cause = network ? network->cause().c_str() : "no network is loaded";
  } catch (const std::bad_alloc&) {
  }
  if (status != kOk) VRK_LOG(kLogError, "[VRK3Runtime]", "%s failed: %s (%d)", operation, cause, status);
  return status;
}

// The same for what needs a loaded network.
template <class Body>
int ReportOn(const std::unique_ptr<RuntimeImp>& network, const char* operation, Body body) {
  return Report(network, operation, [&] { return network ? body(*network) : int{kInvalidData}; });
}

int Describe(const RuntimeTensor* tensor, TensorInfo* info) {
  if (!tensor || !info) return kInvalidData;
  try {
    // The only step that can allocate goes first, so on kNoMemory the other fields are still
    // unwritten.
    info->name = tensor->name;
  } catch (const std::bad_alloc&) {
    return kNoMemory;
  }
  std::ranges::copy(tensor->dims, info->dims.begin());
  info->element_type = static_cast<int>(tensor->element);
  info->elements = tensor->Elements();
  return kOk;
}

// The first tensor of that name decides. With kept set, one without the keep flag gives null.
RuntimeTensor* FindTensor(RuntimeImp* imp, const std::string& name, bool kept) {
  if (!imp) return nullptr;
  const auto found = std::ranges::find(imp->tensors(), name, &RuntimeTensor::name);
  return found != imp->tensors().end() && (found->keep || !kept) ? &*found : nullptr;
}

template <class Body>
int Copy(const std::unique_ptr<RuntimeImp>& network, const std::string& name, int element_type, const void* data,
         size_t elements, Body copy) {
  const RuntimeTensor* tensor = FindTensor(network.get(), name, true);
  const bool floats = element_type == static_cast<int>(Element::kFloat);
  if (!floats && element_type != static_cast<int>(Element::kCode)) return kInvalidData;
  // Counts values without channel padding, not bytes: dims 1, 3, 2, 2 need 12 elements, though a
  // kBlocked tensor holds 16.
  if (!tensor || !data || elements != static_cast<size_t>(tensor->Elements())) return kInvalidData;
  const int status = ReportOn(network, "a copy", [](RuntimeImp& network) { return network.Plan(); });
  return status == kOk ? copy(*tensor, floats ? Element::kFloat : Element::kCode) : status;
}

}  // namespace

// Defined where RuntimeImp is a complete type, because deleting through imp_ needs that.
VRK3Runtime::VRK3Runtime() = default;
VRK3Runtime::~VRK3Runtime() = default;

int VRK3Runtime::SetOption(uint32_t id, int64_t value) {
  switch (id) {
    case kOptionCoreType:
      if (value < 0 || value > 2) return kInvalidData;
      // Values 0 to 2 become -1 to 1; GetOption adds the 1 back to what it reports.
      kernels::SetCoreForm(static_cast<kernels::CoreForm>(value - 1));
      return kOk;
    case kOptionCpuModel:
      return kInvalidData;
    case kOptionThreads:
      if (value < 0) return kInvalidData;
      // With 8 processors online, both 0 and 12 store 8.
      thread_count = value == 0 ? OnlineProcessors() : std::min(value, OnlineProcessors());
      return kOk;
    default:
      return kRejectedValue;
  }
}

// Only the CPU model is given as text. Other known options yield kInvalidData, unknown ones
// kRejectedValue.
int VRK3Runtime::SetOptionText(uint32_t id, const char* text) {
  if (id > kOptionThreads) return kRejectedValue;
  if (id != kOptionCpuModel || !text) return kInvalidData;
  // Case is ignored, and any text without this name selects kOutOfOrder.
  kernels::SetCoreForm(strcasestr(text, "cortex-a53") ? kernels::kCortexA53 : kernels::kOutOfOrder);
  return kOk;
}

int VRK3Runtime::GetOption(uint32_t id, int64_t* value) {
  if (id > kOptionThreads) return kRejectedValue;
  if (id == kOptionCpuModel || !value) return kInvalidData;
  *value = id == kOptionThreads ? thread_count.load() : kernels::DetectCoreType() + 1;
  return kOk;
}

int VRK3Runtime::LoadFile(const char* path) {
  // Dropped before the file is even opened, so a failed load leaves no network.
  imp_.reset();
  const int file = path ? open(path, O_RDONLY | O_CLOEXEC) : -1;
  struct stat stat {};
  void* bytes = MAP_FAILED;
  // mmap refuses a length of 0, hence the size check.
  if (file >= 0 && fstat(file, &stat) == 0 && S_ISREG(stat.st_mode) && stat.st_size > 0)
    bytes = mmap(nullptr, stat.st_size, PROT_READ, MAP_PRIVATE, file, 0);
  // The mapping outlives its descriptor.
  if (file >= 0) close(file);
  if (bytes == MAP_FAILED) {
    VRK_LOG(kLogError, "[VRK3Runtime]", "load failed: cannot read %s", path ? path : "(null)");
    return kInvalidData;
  }
  const int status = LoadMemory(bytes, stat.st_size);
  // The bytes vanish here, so the loaded network must not keep pointers into them.
  munmap(bytes, stat.st_size);
  return status;
}

int VRK3Runtime::LoadMemory(const void* data, size_t size) {
  imp_.reset();
  const int status = Report(imp_, "load", [&] {
    // The braces make both returns an int, as the lambda's deduced return type requires.
    if (!data) return int{kInvalidData};
    imp_ = std::make_unique<RuntimeImp>();
    return imp_->Load(data, size);
  });
  // Only after Report, which logs a cause string owned by the network. This also discards a partly
  // loaded one.
  if (status != kOk) imp_.reset();
  return status;
}

size_t VRK3Runtime::InputCount() const { return imp_ ? imp_->inputs().size() : 0; }
size_t VRK3Runtime::OutputCount() const { return imp_ ? imp_->outputs().size() : 0; }

int VRK3Runtime::Input(size_t i, TensorInfo* info) const {
  // Without a network the count is 0, so the test on i also keeps imp_ from being dereferenced.
  return Describe(i < InputCount() ? &imp_->tensors()[imp_->inputs()[i]] : nullptr, info);
}

int VRK3Runtime::Output(size_t i, TensorInfo* info) const {
  return Describe(i < OutputCount() ? &imp_->tensors()[imp_->outputs()[i]] : nullptr, info);
}

int VRK3Runtime::Find(const std::string& name, TensorInfo* info) const {
  return Describe(FindTensor(imp_.get(), name, true), info);
}

int VRK3Runtime::MarkReadWrite(const std::string& name) {
  // Searches all tensors, since the one to be marked need not have the keep flag yet.
  RuntimeTensor* tensor = FindTensor(imp_.get(), name, false);
  if (!tensor) return kInvalidData;
  return ReportOn(imp_, "marking a tensor", [&](RuntimeImp& network) { return network.Keep(*tensor); });
}

int VRK3Runtime::SetInputShapes(const std::array<int, 4>* dims, size_t count) {
  return ReportOn(imp_, "setting the input shapes", [&](RuntimeImp& network) {
    std::vector<Dims> shapes;
    // With 2 inputs and a count of 1000, only 3 entries are read. Null dims give an empty list.
    for (size_t i = 0; dims && i < std::min(count, network.inputs().size() + 1); ++i)  // one too many is refused
      std::ranges::copy(dims[i], shapes.emplace_back().begin());
    return network.SetInputShapes(shapes);
  });
}

int VRK3Runtime::CopyIn(const std::string& name, int element_type, const void* data, size_t elements) {
  return Copy(imp_, name, element_type, data, elements,
              [&](const RuntimeTensor& tensor, Element element) { return CopyToTensor(data, element, tensor); });
}

int VRK3Runtime::CopyOut(const std::string& name, int element_type, void* data, size_t elements) {
  return Copy(imp_, name, element_type, data, elements,
              [&](const RuntimeTensor& tensor, Element element) { return CopyFromTensor(tensor, element, data); });
}

int VRK3Runtime::Run() {
  return ReportOn(imp_, "run", [&](RuntimeImp& network) { return network.Run(); });
}

int VRK3Runtime::RunRange(const std::vector<std::string>& starts, const std::vector<std::string>& ends) {
  return ReportOn(imp_, "run of a range", [&](RuntimeImp& network) { return network.RunRange(starts, ends); });
}

// The network stays loaded, and the next copy plans its memory again.
void VRK3Runtime::ReleaseMemory() {
  if (imp_) imp_->ReleaseMemory();
}

}  // namespace vrk
