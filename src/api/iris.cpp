// Irises of faces that were found before.
#include "api/iris.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <new>
#include <vector>

#include "api/guard.h"
#include "base/memory.h"
#include "face/pose/iris_stage.h"
#include "sdk_model/open_package.h"

namespace {

constexpr char kFile[] = "irit_detect";  // so spelled in the log

// Members are destroyed in reverse order, so the stage goes before the package it was created
// from. Keep the package first.
struct Iris {
  Package package;
  std::unique_ptr<kvsdk::AlignmentLandmarkBase> stage;
};

// Guards the pointer below and the model behind it. Both are allocated once and not destroyed at
// exit, so a late call still finds them.
std::mutex& iris_mutex = *new std::mutex;
std::unique_ptr<Iris>& iris = *new std::unique_ptr<Iris>;

// The points of one face as x, y, 0. Null when it cannot be served.
base::FreePtr<float> FindIrises(const base::ApiLog& log, const cv_image_t* image, const cv_face_result_t& face,
                                int index) {
  // The record itself lives on the stack. The owner frees only what the aligner attached to it, on
  // each way out, exceptions included.
  cv_face_landmarks_t block{};
  const std::unique_ptr<cv_face_landmarks_t, void (*)(cv_face_landmarks_t*)> owner(
      &block, [](cv_face_landmarks_t* record) { ReleaseLandmarks(*record); });
  const int code = cv_common_alignment_iris_align(iris->stage.get(), image, face.landmarks.extra, index, &block);
  if (code) {
    log({3, 88}, "cv_common_alignment_iris_align fail!! error code is %d\n", code);
    return nullptr;
  }
  log({1, 98}, "iris_landmark points_count is %d\n", block.count);
  if (block.count != 10) return nullptr;  // a model for something else
  // The memory is zeroed and only x and y are written, so each third value stays 0: point 2 fills
  // floats 6 and 7, and float 8 is left alone.
  base::FreePtr<float> points(static_cast<float*>(std::calloc(3 * size_t(block.count), sizeof(float))));
  if (!points) throw std::bad_alloc();
  for (int i = 0; i < block.count; ++i) {
    points[3 * i] = block.points[i].x;
    points[3 * i + 1] = block.points[i].y;
  }
  return points;
}

}  // namespace

cv_result_t CreateIris(const protector::BuiltinPackage& source) {
  const base::ApiLog log(kFile, "kv_iris_create_handle");
  auto made = std::make_unique<Iris>();
  if (const int code = made->package.Open(source)) {
    log({3, 36}, "model load fail!!\n");
    return code;
  }
  log({1, 40}, "model load successfully!!\n");
  kvsdk::AlignmentLandmarkBase* stage = nullptr;
  if (const int code = cv_common_alignment_landmark_iris_create(made->package.get(), &stage)) {
    log({1, 46}, "create iris alignment handle fail!!\n");
    return code;
  }
  made->stage.reset(stage);
  log({1, 50}, "create iris alignment handle successfully!!\n");
  log({1, 53}, "location ptr_iris %p\n", static_cast<void*>(made.get()));
  log({1, 57}, "location iris_handle %p\n", static_cast<void*>(stage));
  // Loading is done before the lock is taken, so faces can still be processed with the former
  // model meanwhile. The assignment destroys that model under the lock, when no call can be using
  // it.
  const std::lock_guard lock(iris_mutex);
  iris = std::move(made);
  return CV_OK;
}

cv_result_t kv_iris_create_handle(void) {
  return Guard([] { return CreateIris(protector::kIrisPackage); }, CV_E_MODEL_FAILED);
}

// The handle is ignored, because the model belongs to the process. A face that cannot be served
// gets a null output, and the call still returns CV_OK.
cv_result_t kv_iris_process(cv_handle_t, const cv_image_t* image, float** outputs, const cv_face_result_t* faces,
                            int count) {
  return Guard([&]() -> cv_result_t {
    if (count < 1) return CV_OK;
    if (!outputs || !faces) return CV_E_INVALID_ARGUMENT;
    // Cleared before the model is looked up, so that after a later failure the caller finds null
    // entries and not stale pointers.
    std::fill_n(outputs, count, nullptr);
    const std::lock_guard lock(iris_mutex);
    if (!iris) return CV_E_INVALID_HANDLE;
    const base::ApiLog log(kFile, "kv_iris_process");
    std::vector<base::FreePtr<float>> found(count);
    for (int i = 0; i < count; ++i) found[i] = FindIrises(log, image, faces[i], i);
    // Ownership passes to the caller only when all faces are done. If one of them throws, the
    // vector frees the earlier results and the outputs stay null.
    for (int i = 0; i < count; ++i) outputs[i] = found[i].release();
    return CV_OK;
  });
}

void kv_iris_destroy(void) {
  Guard([] {
    const std::lock_guard lock(iris_mutex);
    iris.reset();
  });
}
