// How an image operation calls an engine: it finds a function, brings the images to the device of its engine, and runs
// it there. operations.cpp begins with an example.
#pragma once

#include <cstdio>
#include <span>
#include <string>
#include <type_traits>

#include "base/check.h"
#include "image/sdk_cv/engine.h"
#include "image/sdk_cv/operations.h"

namespace sdk_cv {

// The table that an operation has in every engine, and the setting that binds the operation to one of them.
template <class Function>
struct Operation {
  const char* name;
  std::span<const Function> ImageEngine::*table;
  const ImageEngine* Context::*setting;
};
template <class Function>
Operation(const char*, std::span<const Function> ImageEngine::*, const ImageEngine* Context::*) -> Operation<Function>;

template <class Function>
const Function* FindIn(std::span<const Function> table, const typename Function::KeyType& key) {
  for (const Function& function : table) {
    for (const auto& served : function.keys) {
      if (served == key) return &function;
    }
  }
  return nullptr;
}

// A function for the key, its engine, and the device that the engine works on.
template <class Function>
struct Choice {
  const Function* function;
  const ImageEngine* engine;
  IMatDevice device;
};

// Takes the engine that the operation is bound to, else the first one of the context's list that works on `device` and
// has a function for the key.
template <class Function>
Choice<Function> FindEngineFunction(const Operation<Function>& operation, const typename Function::KeyType& key,
                                    IMatDevice device) {
  const Context& context = Context::Instance();
  const auto find = [&](const ImageEngine& engine) { return FindIn(engine.*operation.table, key); };
  if (!find(FastcvCpuEngine()) && !find(InternalCpuEngine()) && !find(VrkcvCpuEngine())) {
    std::fprintf(stderr, "key missing in %s map\n", operation.name);
    base::Check(false, "0");
  }
  if (const ImageEngine* engine = context.*operation.setting) {
    const auto* function = find(*engine);
    if (!function) {
      std::fprintf(stderr, "engine_%s set to %s in context, but missing in %s map\n", operation.name,
                   engine->name.c_str(), operation.name);
      base::Check(false, "0");
    }
    base::Check(device == DEV_DEFAULT || device == engine->support_devices[0], "device == engine->SupportDevices()[0]");
    return {function, engine, engine->support_devices[0]};
  }
  for (const ImageEngine* engine : context.engines) {
    if (device != DEV_DEFAULT && device != engine->support_devices[0]) continue;
    if (const auto* function = find(*engine)) return {function, engine, engine->support_devices[0]};
  }
  std::fprintf(stderr, "no appropriate engine found for %s\n", operation.name);
  base::FailCheck("0", base::Place::Here());
}

// The image itself when it is on the engine's device, else a copy there.
template <class Function>
IMat MoveTo(const Choice<Function>& choice, const IMat& m) {
  IMat moved = m.Device() == choice.device ? m : m.To(choice.device, StepMode::kDefault);
  moved.Sync(choice.engine->device_side);
  return moved;
}

template <class Input>
void KeepAlive(IMat& out, const Input& input) {
  if constexpr (std::is_same_v<Input, IMat>) out.AddDependency(input);
}

// Runs the function. `out` and images among the further arguments are on the engine's device.
template <class Function, class... Args>
void Run(const Choice<Function>& choice, const IMat& in, IMat& out, int* status, const Args&... args) {
  const auto& [function, engine, device] = choice;
  const IMat source = MoveTo(choice, in);
  out.Sync(engine->device_side);
  if (function->run(source, out, args...) != 0) {
    base::FailCheck(("!\"" + std::string(function->failure) + "\"").c_str(), base::Place::Here());
  }
  const bool goes_on = engine->asynchronous && status && *status != 0;
  if (goes_on) {
    if (&in != &out) KeepAlive(out, source);
    (KeepAlive(out, args), ...);
  } else {
    if (engine->asynchronous) Context::Instance().Device(device).Synchronize();
    if (status) *status = 0;
  }
  out.SyncWrite(engine->device_side, goes_on);
}

// Runs into an image that may be on another device.
template <class Function, class... Args>
void RunInto(const Choice<Function>& choice, const IMat& in, IMat& out, const Args&... args) {
  IMat target = out.Device() == choice.device ? out : out.CreateLike(choice.device, StepMode::kDefault);
  Run(choice, in, target, nullptr, args...);
  if (out.Device() != choice.device) target.CopyTo(out);
}

// Runs into a new image of `size` and `format`, or into a new tensor of `dims` and `type`.
template <class Function, class... Args>
IMat RunNew(const Choice<Function>& choice, const IMat& in, Size size, PixelFormat format, int* status,
            const Args&... args) {
  IMat out(choice.device, in.Number(), size.height, size.width, format, DefaultSteps(), in.Separate());
  Run(choice, in, out, status, args...);
  return out;
}

template <class Function, class... Args>
IMat RunNew(const Choice<Function>& choice, const IMat& in, const DimArray& dims, ElementType type, int* status,
            const Args&... args) {
  IMat out(choice.device, dims, type, DefaultSteps(), in.Separate());
  Run(choice, in, out, status, args...);
  return out;
}

// The result when there is nothing to do.
inline IMat Unchanged(const IMat& in, int* status) {
  if (status) *status = 2;
  return in;
}

}  // namespace sdk_cv
