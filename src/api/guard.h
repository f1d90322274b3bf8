// The door of the C interface: one guard around whatever can throw, handles that know their kind, the locks.
#pragma once

#include <memory>
#include <mutex>
#include <type_traits>

#include "base/api_log.h"
#include "base/errors.h"
#include "cv_face.h"

// Runs the body of an exported function. Nothing that is thrown inside gets out; `unknown` is the code for what has
// none of its own: CV_E_MODEL_FAILED in create functions.
template <class Body>
std::invoke_result_t<Body> Guard(Body body, cv_result_t unknown = CV_E_OPERATION_FAILED) noexcept {
  using Result = std::invoke_result_t<Body>;
  const auto answer = [](cv_result_t code) {
    if constexpr (!std::is_void_v<Result>) return Result{code};
  };
  try {
    return body();
  } catch (...) {
    return answer(kvsdk::core::ResultOfException(unknown));
  }
}

// Every handle record derives from this and names its kind: static constexpr HandleKind kKind.
enum class HandleKind : uint32_t { kDetector = 1, kTracker, kSegmentation, kAttributes, kClassification, kMatrix };

struct HandleBase {
  explicit HandleBase(HandleKind kind) : kind(kind) {}

  const HandleKind kind;
  std::mutex mutex;
};

inline bool IsOfKind(cv_handle_t handle, HandleKind kind) {
  return handle && static_cast<HandleBase*>(handle)->kind == kind;
}

// Null for a null handle and for one of another kind.
template <class Handle>
Handle* FromHandle(cv_handle_t handle) {
  return IsOfKind(handle, Handle::kKind) ? static_cast<Handle*>(static_cast<HandleBase*>(handle)) : nullptr;
}

// Owns a handle record while it is being made.
template <class Handle, void (*kDestroy)(cv_handle_t)>
struct HandleDestroyer {
  void operator()(Handle* handle) const { kDestroy(static_cast<HandleBase*>(handle)); }
};
template <class Handle, void (*kDestroy)(cv_handle_t)>
using HandlePtr = std::unique_ptr<Handle, HandleDestroyer<Handle, kDestroy>>;

// Held by the create functions of tracker, segmentation and attributes, while a mouth is cut out, and while the
// attribute detector or the classification works.
extern std::mutex& face_sdk_mutex;

class lockHelper {
 public:
  explicit lockHelper(std::mutex& mutex) : mutex_(mutex) {
    mutex_.lock();
    Log("lockHelper")({1, 8}, "FACE_SDK handle locked >>>>>>>>>>>>>>>>>>>>\n");
  }
  ~lockHelper() {
    mutex_.unlock();
    Log("~lockHelper")({1, 9}, "FACE_SDK handle unlock >>>>>>>>>>>>>>>>>>>>\n");
  }
  lockHelper(const lockHelper&) = delete;

 private:
  static base::ApiLog Log(const char* function) { return {"face_lock_helper", function}; }

  std::mutex& mutex_;
};

// The end of a destroy function: `release` runs under the record's mutex, then the record is freed. A null handle and
// one of another kind are ignored.
template <class Handle, class Release>
void DestroyHandle(cv_handle_t handle, Release release) {
  const std::unique_ptr<Handle> record(FromHandle<Handle>(handle));
  if (!record) return;
  const lockHelper lock(record->mutex);
  release(*record);
}
