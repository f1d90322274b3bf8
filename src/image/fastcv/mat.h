// What the fast image kernels and their entry points share: the image header and the status codes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>

#include "base/memory.h"

namespace QMT::fastcv {

using Status = int;
constexpr Status kOk = 0;
constexpr Status kNotImplemented = 2;
constexpr Status kNullPointer = 6;
constexpr Status kInvalidArgument = 7;
constexpr Status kNotInitialised = 14;

struct MatFields {
  int32_t channels = 1;
  uint64_t elemSize = 1;  // bytes of one value
  uint8_t* dataStart = nullptr;
  uint8_t* dataEnd = nullptr;
  bool ownsData = true;  // the block goes back through base::FreeChecked
  int32_t dims = 0;      // 2, or 0 for an empty header
  int32_t cols = 0;
  int32_t rows = 0;
  uint64_t step = 0;   // bytes from one row to the next
  uint64_t total = 0;  // pixels
  uint64_t byteSize = 0;
  uint8_t* data = nullptr;
};

// One image, or one plane of it. A header bound over memory only refers to it, and so does every copy of a header.
//
// One header describes a YUV 4:2:0 image as a one-channel image of luma height * 3 / 2 rows: the chroma rows follow the
// luma rows with the same step, those of I420 two to a row.
struct Mat : MatFields {
  Mat() = default;
  // Step 0 means packed. A step shorter than a row, and negative sizes, leave the header empty.
  Mat(int rows, int cols, int channels, size_t elemSize, void* data, size_t step = 0) {
    if (rows < 0 || cols < 0 || channels < 0) return;
    const size_t row = static_cast<size_t>(cols) * channels * elemSize;
    if (step == 0) step = row;
    if (step < row) return;
    auto* start = static_cast<uint8_t*>(data);
    const size_t size = step * rows;
    static_cast<MatFields&>(*this) = {channels, elemSize, start, start ? start + size : nullptr,   false, 2,
                                      cols,     rows,     step,  static_cast<size_t>(rows) * cols, size,  start};
  }
  Mat(const Mat& other) : MatFields(other) { ownsData = false; }
  Mat& operator=(const Mat& other) = delete;
  ~Mat() {
    if (ownsData && data && dataStart) base::FreeChecked(dataStart);
  }
};

constexpr bool SameSize(const Mat& a, const Mat& b) { return a.rows == b.rows && a.cols == b.cols; }

// The luma rows among the rows of a YUV 4:2:0 image.
constexpr int LumaRows(int rows) { return static_cast<int>(int64_t{rows} * 2 / 3); }

// Values of T from one row to the next, the unit in which kernels count.
template <class T>
constexpr uint64_t ElementStride(const Mat& image) {
  return image.step / sizeof(T);
}

// Whether a kernel can walk rows of `values` values: they fit the stride, and the stride fits an int.
template <class T>
constexpr bool HoldsRow(const Mat& image, int64_t values) {
  return ElementStride<T>(image) <= std::numeric_limits<int32_t>::max() &&
         static_cast<int64_t>(ElementStride<T>(image)) >= values;
}

}  // namespace QMT::fastcv
