#include "sdk_model/shadow_blob.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "base/errors.h"
#include "base/memory.h"

namespace protector {
namespace {

constexpr uint64_t kMaxElements = uint64_t{1} << 28;  // what the engines take

uint32_t CountElements(const ShadowBlob::shape_t& shape) {
  uint64_t count = std::ranges::count(shape, 0) ? 0 : 1;
  for (int dim : shape)
    if (dim < 0 || (count *= static_cast<uint64_t>(dim)) > kMaxElements)
      throw kvsdk::core::CV_Common_Exception("invalid blob shape", -1);
  return static_cast<uint32_t>(count);
}

}  // namespace

ShadowBlob::ShadowBlob(void* data, const shape_t& shape, sdk_cv::ElementType type, BLOB_RESHAPE_MODE mode,
                       sdk_cv::IMatDevice device, sdk_cv::DataLayout layout)
    : shape(shape),
      count(CountElements(shape)),
      reshape_mode(mode),
      data(std::shared_ptr<uint8_t>(), static_cast<uint8_t*>(data)),
      layout(layout),
      device(device),
      element_type(type) {}

ShadowBlob::ShadowBlob(const shape_t& shape, sdk_cv::ElementType type, BLOB_RESHAPE_MODE mode,
                       sdk_cv::DataLayout layout)
    : ShadowBlob(nullptr, shape, type, mode, sdk_cv::DEV_CPU, layout) {
  const size_t bytes = std::max<size_t>(size_t{count} * sdk_cv::ElementSize(type), 1);
  void* block = base::AlignedMalloc(bytes, 64);
  if (!block) throw std::bad_alloc();
  std::memset(block, 0, bytes);
  data.reset(static_cast<uint8_t*>(block), base::FreeDeleter());
  owns = 1;
}

}  // namespace protector
