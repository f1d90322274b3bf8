// The 4-D tensor that models take and return.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "base/check.h"
#include "image/sdk_cv/types.h"

namespace sdk_cv {
class IMat;
}

namespace protector {

// Both modes mean the same: the network's input takes the shape of the blob.
enum BLOB_RESHAPE_MODE : uint32_t { BLOB_RESHAPE_INPUT = 0, BLOB_RESHAPE_ALWAYS = 1 };

// Copies share the data.
struct ShadowBlob {
  using shape_t = std::array<int, 4>;  // N, C, H, W, whatever the layout
  using BLOB_RESHAPE_MODE = protector::BLOB_RESHAPE_MODE;

  shape_t shape{};
  uint32_t count = 0;  // elements
  BLOB_RESHAPE_MODE reshape_mode = BLOB_RESHAPE_INPUT;
  std::shared_ptr<uint8_t> data;
  std::string name;
  sdk_cv::DataLayout layout = sdk_cv::NCHW;
  sdk_cv::IMatDevice device = sdk_cv::DEV_CPU;
  sdk_cv::ElementType element_type = sdk_cv::ELEMENT_TYPE_FLOAT;
  uint32_t owns = 0;

  ShadowBlob() = default;
  // New storage, 64-byte aligned and filled with zeros, which lives as long as the last copy.
  explicit ShadowBlob(const shape_t& shape, sdk_cv::ElementType type = sdk_cv::ELEMENT_TYPE_FLOAT,
                      BLOB_RESHAPE_MODE mode = BLOB_RESHAPE_INPUT, sdk_cv::DataLayout layout = sdk_cv::NCHW);
  // Views of the caller's memory.
  ShadowBlob(void* data, const shape_t& shape, sdk_cv::ElementType type = sdk_cv::ELEMENT_TYPE_FLOAT,
             BLOB_RESHAPE_MODE mode = BLOB_RESHAPE_INPUT, sdk_cv::IMatDevice device = sdk_cv::DEV_CPU,
             sdk_cv::DataLayout layout = sdk_cv::NCHW);
  ShadowBlob(void* data, int n, int c, int h, int w, sdk_cv::ElementType type = sdk_cv::ELEMENT_TYPE_FLOAT,
             BLOB_RESHAPE_MODE mode = BLOB_RESHAPE_INPUT, sdk_cv::IMatDevice device = sdk_cv::DEV_CPU,
             sdk_cv::DataLayout layout = sdk_cv::NCHW)
      : ShadowBlob(data, shape_t{n, c, h, w}, type, mode, device, layout) {}
  // A view of a matrix with four dims in one piece. The layout can follow from its pixel format.
  static constexpr auto LAYOUT_OF_FORMAT = static_cast<sdk_cv::DataLayout>(-1);
  explicit ShadowBlob(sdk_cv::IMat& mat, BLOB_RESHAPE_MODE mode = BLOB_RESHAPE_INPUT,
                      sdk_cv::DataLayout layout = LAYOUT_OF_FORMAT);

  int num() const { return shape[0]; }
  sdk_cv::ElementType data_type() const { return element_type; }
};

template <class T>
struct blob_elem_trait;
template <>
struct blob_elem_trait<float> {
  static constexpr auto type_enum = sdk_cv::ELEMENT_TYPE_FLOAT;
};

// A blob whose elements are known to be of type T.
template <class T>
struct ShadowBlob_ : ShadowBlob {
  explicit ShadowBlob_(const ShadowBlob& rhs) : ShadowBlob(rhs) {
    base::Assert(rhs.data_type() == blob_elem_trait<T>::type_enum,
                 "rhs.data_type() == blob_elem_trait<_Tp>::type_enum");
  }

  T* values() const { return reinterpret_cast<T*>(data.get()); }
  T& operator[](size_t i) const { return values()[i]; }
};

}  // namespace protector
