// Devices: where the elements of an image live. The library has one, the CPU.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "image/sdk_cv/types.h"

namespace sdk_cv {

class AbstractDeviceContext;
class IMat;

using Buffer = std::pair<void*, std::shared_ptr<void>>;  // first byte, owner

// Orders the accesses to one image when a device works on it.
class SyncObject {
 public:
  virtual ~SyncObject() = default;
  // After the image was written, and before it is accessed.
  virtual void SyncWrite(const AbstractDeviceContext& context, bool write_from_deviceside, bool write_asyncly) = 0;
  virtual void Sync(const AbstractDeviceContext& context, bool access_from_deviceside) = 0;
  virtual bool IsDone(const AbstractDeviceContext&) { return true; }

  std::vector<std::shared_ptr<IMat>> dependencies_;  // what running work on the image still reads
};

class AbstractDeviceContext {
 public:
  explicit AbstractDeviceContext(IMatDevice device) : device_(device) {}
  virtual ~AbstractDeviceContext() = default;
  virtual void Allocate(Buffer& buffer, size_t bytes) const = 0;  // throws std::bad_alloc
  virtual void Synchronize() {}                                   // waits for all work on the device
  virtual std::shared_ptr<SyncObject> CreateSyncObject(const std::vector<Buffer>& buffers) const = 0;
  // Copies between images of equal dims and element type. *pending tells whether the copy still runs.
  virtual void Copy(const IMat& src, IMat& dst, bool* pending) const = 0;

  IMatDevice device_;
};

// Works on the calling thread; everything is done when a call returns.
class DeviceContextCPU : public AbstractDeviceContext {
 public:
  DeviceContextCPU() : AbstractDeviceContext(DEV_CPU) {}
  void Allocate(Buffer& buffer, size_t bytes) const override;  // 16-byte aligned, not cleared
  std::shared_ptr<SyncObject> CreateSyncObject(const std::vector<Buffer>& buffers) const override;
  void Copy(const IMat& src, IMat& dst, bool* pending) const override;
};

// Makes device contexts. The CPU is registered from the start.
class DeviceFactory {
 public:
  using Creator = std::function<AbstractDeviceContext*()>;

  static DeviceFactory& Instance();
  // Replaces an earlier creator of lower priority.
  void registerDeviceCreator(IMatDevice device, const Creator& creator, const std::string& name, int priority);
  std::unique_ptr<AbstractDeviceContext> Create(IMatDevice device) const;
  static std::string DeviceName(IMatDevice device);

 private:
  struct Entry {
    int priority;
    std::string name;
    Creator creator;
  };
  DeviceFactory();
  std::map<int, Entry> entries_;
};

}  // namespace sdk_cv
