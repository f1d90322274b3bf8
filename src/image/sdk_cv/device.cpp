/*
 * Gives images their CPU memory, copies and access checks, and keeps the registry that makes a
 * context for a device. The first call of Instance registers the CPU creator, so Create can serve
 * DEV_CPU at once. The contexts hold no buffers themselves: Allocate hands each block out together
 * with its owner.
 */
#include "image/sdk_cv/device.h"

#include <cstdio>
#include <cstring>
#include <new>

#include "base/check.h"
#include "base/memory.h"
#include "image/sdk_cv/runs.h"

namespace sdk_cv {
namespace {

// Keeps no state, since CPU work is done when a call returns. It only asserts that nobody claims
// device-side or asynchronous access.
class SyncObjectCPU : public SyncObject {
 public:
  void SyncWrite(const AbstractDeviceContext&, bool write_from_deviceside, bool write_asyncly) override {
    base::Assert(!write_from_deviceside, "!write_from_deviceside");
    base::Assert(!write_asyncly, "!write_asyncly");
  }
  void Sync(const AbstractDeviceContext&, bool access_from_deviceside) override {
    base::Assert(!access_from_deviceside, "!access_from_deviceside");
  }
};

}  // namespace

void DeviceContextCPU::Allocate(Buffer& buffer, size_t bytes) const {
  void* block = base::AlignedMalloc16(bytes);
  if (!block) throw std::bad_alloc();
  // The deleter travels with the owner, so the block is freed with its last reference. The
  // assignment also drops the reference that `buffer` held before.
  buffer = {block, std::shared_ptr<void>(block, base::AlignedFree16)};
}

std::shared_ptr<SyncObject> DeviceContextCPU::CreateSyncObject(const std::vector<Buffer>&) const {
  return std::make_shared<SyncObjectCPU>();
}

void DeviceContextCPU::Copy(const IMat& src, IMat& dst, bool* pending) const {
  // Equal steps alone are not enough: a region shares its rows with a larger image, and copying
  // Steps()[0] bytes would overwrite the neighbouring pixels. Other cases copy run by run.
  const bool whole = src.Steps() == dst.Steps() && !src.GetRep()->region_ && !dst.GetRep()->region_;
  const size_t size = ElementSize(src.ElemType());
  if (whole) {
    for (int i = 0; i < src.Number(); ++i) std::memmove(dst.Data(i), src.Data(i), src.Steps()[0]);
  } else {
    ForRuns<uint8_t, uint8_t>(
        src, dst, [&](const uint8_t* from, uint8_t* to, size_t count) { std::memmove(to, from, count * size); });
  }
  if (pending) *pending = false;
}

DeviceFactory& DeviceFactory::Instance() {
  // Never deleted, so it can still be used while static objects are destroyed.
  static auto& factory = *new DeviceFactory;
  return factory;
}

DeviceFactory::DeviceFactory() {
  registerDeviceCreator(
      DEV_CPU, [] { return new DeviceContextCPU; }, "DeviceContextCPU", 10);
}

void DeviceFactory::registerDeviceCreator(IMatDevice device, const Creator& creator, const std::string& name,
                                          int priority) {
  // try_emplace leaves a present entry untouched, so the first creator is taken at any priority.
  // The CPU has 10, so a later creator needs at least 11.
  const auto [entry, added] = entries_.try_emplace(device, Entry{priority, name, creator});
  if (added) return;
  if (priority <= entry->second.priority) {
    std::fprintf(stderr, "registerDeviceCreator failed : %s %s\n", DeviceName(device).c_str(), name.c_str());
    base::Assert(false, "0");
  }
  entry->second = {priority, name, creator};
}

std::unique_ptr<AbstractDeviceContext> DeviceFactory::Create(IMatDevice device) const {
  const auto entry = entries_.find(device);
  if (entry == entries_.end()) {
    std::fprintf(stderr, "device not found : %s\n", DeviceName(device).c_str());
    base::Assert(false, "0");
  }
  return std::unique_ptr<AbstractDeviceContext>(entry->second.creator());
}

std::string DeviceFactory::DeviceName(IMatDevice device) {
  constexpr const char* kNames[] = {"DEV_CPU",  "DEV_CUDA",   "DEV_OCL", "DEV_HEXAGON",
                                    "DEV_CEVA", "DEV_CVFLOW", "DEV_NNIE"};
  // The names must stay in the order of the enum, as the offset from DEV_CPU picks them.
  return device >= DEV_CPU && device <= DEV_NNIE ? kNames[device - DEV_CPU] : "DEV_UNKNOW";
}

}  // namespace sdk_cv
