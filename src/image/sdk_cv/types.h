// The vocabulary of the image operations. The values are part of the interface.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <initializer_list>
#include <iterator>

#include "base/check.h"

namespace sdk_cv {

// Names give the order of the bytes in memory.
enum PixelFormat : int {
  PIX_FMT_NONE,  // a plain tensor
  PIX_FMT_GRAY8,
  PIX_FMT_GRAY16,
  PIX_FMT_GRAYF32,
  PIX_FMT_BGR24,
  PIX_FMT_RGB24,
  PIX_FMT_ARGB,
  PIX_FMT_RGBA,
  PIX_FMT_ABGR,
  PIX_FMT_BGRA,
  PIX_FMT_RGB565,  // the engines differ in its layout: see imgcore/pixel.h
  PIX_FMT_BGRF,
  PIX_FMT_RGBF,
  PIX_FMT_BGRP24,  // three planes
  PIX_FMT_RGBP24,
  PIX_FMT_BGRPF,
  PIX_FMT_RGBPF,
  PIX_FMT_YUV420P,  // Y plane, then U, then V at half width and height
  PIX_FMT_NV12,     // Y plane, then pairs U V
  PIX_FMT_NV21,     // Y plane, then pairs V U
  PIX_FMT_YUYV,
  PIX_FMT_UYVY,
};

enum ElementType : int {
  ELEMENT_TYPE_NONE,
  ELEMENT_TYPE_UINT8,
  ELEMENT_TYPE_UINT16,
  ELEMENT_TYPE_UINT32,
  ELEMENT_TYPE_UINT64,
  ELEMENT_TYPE_INT8,
  ELEMENT_TYPE_INT16,
  ELEMENT_TYPE_INT32,
  ELEMENT_TYPE_INT64,
  ELEMENT_TYPE_FLOAT16,
  ELEMENT_TYPE_FLOAT,
  ELEMENT_TYPE_DOUBLE,
};

constexpr int ElementSize(ElementType type) {
  constexpr int kSizes[] = {0, 1, 2, 4, 8, 1, 2, 4, 8, 2, 4, 8};
  return kSizes[type];
}

// DEV_DEFAULT is a request: the device of the preferred engine. Only DEV_CPU has a context.
enum IMatDevice : int {
  DEV_NONE,
  DEV_DEFAULT,
  DEV_CPU,
  DEV_CUDA,
  DEV_OCL,
  DEV_HEXAGON,
  DEV_CEVA,
  DEV_CVFLOW,
  DEV_NNIE,
};

enum DataLayout : int { NCHW, NHWC };

enum InterpType : int {
  INTERP_BILINEAR,
  INTERP_AREA,
  INTERP_NEAREST_POINT,  // served by the portable engine alone
};

// 2, 3 and 5 are valid as well; only the portable kernels give them a meaning.
enum BorderMode : int {
  BORDER_CONSTANT = 0,
  BORDER_REPLICATE = 1,
  BORDER_REFLECT_101 = 4,
  BORDER_DEFAULT = BORDER_REFLECT_101,
  BORDER_TRANSPARENT = 16,
  BORDER_MAX = 17,
};

template <class T, int N>
using Vec = std::array<T, N>;
template <class T, int ROWS, int COLS>
using Matx = std::array<std::array<T, COLS>, ROWS>;

// Up to MAX_SIZE values, stored inline.
template <class T, size_t MAX_SIZE>
class LimitedArray {
 public:
  LimitedArray() = default;
  LimitedArray(std::initializer_list<T> values) : LimitedArray(values.begin(), values.end()) {}
  explicit LimitedArray(size_t count, T value = {}) : size_(count) {
    base::Assert(count <= MAX_SIZE, "count <= MAX_SIZE");
    std::fill(begin(), end(), value);
  }
  template <std::input_iterator Iterator>
  LimitedArray(Iterator first, Iterator last) {
    for (; first != last; ++first) {
      base::Assert(size_ < MAX_SIZE, "count < MAX_SIZE");
      values_[size_++] = *first;
    }
  }

  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  T* begin() { return values_; }
  T* end() { return values_ + size_; }
  const T* begin() const { return values_; }
  const T* end() const { return values_ + size_; }
  T& operator[](size_t i) { return values_[i]; }
  const T& operator[](size_t i) const { return values_[i]; }
  bool operator==(const LimitedArray& other) const { return std::equal(begin(), end(), other.begin(), other.end()); }

 private:
  T values_[MAX_SIZE]{};
  size_t size_ = 0;
};

using DimArray = LimitedArray<int, 8>;  // sizes or byte steps of the dimensions, outermost first

}  // namespace sdk_cv
