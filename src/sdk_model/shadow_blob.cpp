#include "sdk_model/shadow_blob.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "base/errors.h"
#include "base/memory.h"
#include "image/sdk_cv/formats.h"
#include "image/sdk_cv/imat.h"
#include "network/kernels/limits.h"

namespace protector {
namespace {

uint32_t CountElements(const ShadowBlob::shape_t& shape) {
  uint64_t count = std::ranges::count(shape, 0) ? 0 : 1;
  for (int dim : shape) {
    if (dim >= 0) count *= static_cast<uint64_t>(dim);
    if (dim < 0 || count > kernels::kMaxElements) throw kvsdk::core::CV_Common_Exception("invalid blob shape", -1);
  }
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

ShadowBlob::ShadowBlob(sdk_cv::IMat& mat, BLOB_RESHAPE_MODE mode, sdk_cv::DataLayout wanted) {
  base::Assert(mat.Dims().size() == 4 && mat.Contiguous() && !mat.Separate(),
               "mat.Dims().size() == 4 && mat.Contiguous() && !mat.Separate()");
  const auto pixels = sdk_cv::InfoOf(mat.Format()).layout;
  const bool planar = pixels == sdk_cv::PixelLayout::kNone || pixels == sdk_cv::PixelLayout::kPlanar;
  const bool channels_last = wanted == LAYOUT_OF_FORMAT ? !planar : wanted != sdk_cv::NCHW;
  const auto& d = mat.Dims();
  const shape_t dims = channels_last ? shape_t{d[0], d[3], d[1], d[2]} : shape_t{d[0], d[1], d[2], d[3]};
  // A single channel lies the same way in both layouts.
  const auto own = channels_last && dims[1] > 1 ? sdk_cv::NHWC : sdk_cv::NCHW;
  *this = ShadowBlob(mat.Data(), dims, mat.ElemType(), mode, mat.Device(), wanted == LAYOUT_OF_FORMAT ? own : wanted);
}

}  // namespace protector
