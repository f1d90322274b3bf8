/*
 * Builds the context that all operations share, with fastcv_cpu searched before internal_cpu, and
 * looks up its device contexts.
 */
#include "image/sdk_cv/engine.h"

#include "base/check.h"

namespace sdk_cv {

Context& Context::Instance() {
  static auto& context = *new Context;
  return context;
}

Context::Context() : engines{&FastcvCpuEngine(), &InternalCpuEngine()} {
  devices[DEV_CPU] = DeviceFactory::Instance().Create(DEV_CPU);
}

AbstractDeviceContext& Context::Device(IMatDevice device) const {
  // The constructor fills only DEV_CPU; an empty slot fails like a bad index.
  base::Check(device >= 0 && static_cast<size_t>(device) < devices.size() && devices[device], "devices[DeviceType]");
  return *devices[device];
}

}  // namespace sdk_cv
