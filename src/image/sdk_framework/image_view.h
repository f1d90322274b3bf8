// Typed views of image memory: a caller's frame, a plane of it, or a buffer of their own.
#pragma once

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

#include "base/check.h"
#include "base/memory.h"

namespace imgbase {

// Named by the order of their bytes in memory.
struct Pixel_RGB_888 {
  uint8_t r, g, b;
};
struct Pixel_BGR_888 {
  uint8_t b, g, r;
};
struct Pixel_RGBA_8888 {
  uint8_t r, g, b, a;
};
struct Pixel_BGRA_8888 {
  uint8_t b, g, r, a;
};
struct Pixel_ARGB_8888 {
  uint8_t a, r, g, b;
};

// `data` is null in an empty view. A buffer that the view has allocated goes back through Release(), not through the
// destructor; a copy of the view only refers to it. OwnedImage below releases by itself.
template <class T>
class CImageRef {
 public:
  CImageRef() = default;
  // Stride 0 means rows without gaps. With `allocate` the view makes its own buffer, and stays empty when there is no
  // memory.
  CImageRef(void* pixels, int32_t width, int32_t height, int32_t stride = 0, bool allocate = false)
      : data(static_cast<T*>(pixels)), _w(width), _h(height) {
    const int64_t row = int64_t{width} * bytes_per_pixel;
    base::Check(stride ? std::abs(int64_t{stride}) >= row : row <= INT32_MAX, "t >= bytes_per_pixel * _w");
    _stride = stride ? stride : static_cast<int32_t>(row);
    if (!allocate) return;
    base::Assert(data == nullptr, "data == 0");
    Allocate();
  }
  CImageRef(const CImageRef& other)
      : data(other.data), _w(other._w), _h(other._h), _stride(other._stride), bytes_per_pixel(other.bytes_per_pixel) {}
  CImageRef& operator=(const CImageRef&) = delete;

  virtual void CopyFrom(const CImageRef& srcImg) {
    CheckSameSize(srcImg);
    if (data == srcImg.data) return;
    for (int r = 0; r < _h; ++r) std::memcpy(Row(r), srcImg.Row(r), size_t(_w) * sizeof(T));
  }

  // False when the view has a buffer already, and when there is no memory.
  virtual bool Allocate() {
    const int64_t size = int64_t{_h} * _stride;
    if (data || size < 0) return false;
    void* r = base::AlignedMalloc16(static_cast<size_t>(size));
    base::Assert((reinterpret_cast<uintptr_t>(r) & 0xF) == 0, "((unsigned long)r & 0xFUL) == 0");
    if (!r) {
      char text[64];
      std::snprintf(text, sizeof text, "allocate failed %p\n", static_cast<void*>(this));
      base::Trace(text);
      return false;
    }
    data = static_cast<T*>(r);
    _owns = true;
    return true;
  }

  virtual void Release() {
    if (_owns) base::AlignedFree16(data);
    data = nullptr;
    _owns = false;
  }

  virtual ~CImageRef() = default;

  int32_t Width() const { return _w; }
  int32_t Height() const { return _h; }
  bool IsNull() const { return data == nullptr; }

  T* Row(int r) { return const_cast<T*>(std::as_const(*this).Row(r)); }
  const T* Row(int r) const {
    base::Assert(r < _h && r >= 0, "r < height && r>=0");
    return reinterpret_cast<const T*>(reinterpret_cast<const uint8_t*>(data) + ptrdiff_t{r} * _stride);
  }

  // Columns left to right - 1 of rows top to bottom - 1, into the upper left corner of dstImg.
  void CopyRegionTo(CImageRef& dstImg, int left, int top, int right, int bottom) const {
    base::Check(!dstImg.IsNull(), "!dstImg.IsNull()");
    base::Check(!this->IsNull(), "!this->IsNull()");
    base::Check(int64_t{bottom} - top <= dstImg.Height(), "bottom - top <= dstImg.Height()");
    base::Check(int64_t{right} - left <= dstImg.Width(), "right - left <= dstImg.Width()");
    base::Check(left >= 0 && top >= 0 && right <= _w && bottom <= _h, "the region lies inside the image");
    for (int r = top; r < bottom && left < right; ++r)
      std::memcpy(dstImg.Row(r - top), Row(r) + left, size_t(right - left) * sizeof(T));
  }

  // Byte srcChannel of each source pixel goes to byte dstChannel of the pixel here.
  template <class S>
  void CopyChannelFrom(const CImageRef<S>& srcImg, int srcChannel, int dstChannel) {
    CheckSameSize(srcImg);
    for (int r = 0; r < _h; ++r) {
      const uint8_t* from = reinterpret_cast<const uint8_t*>(srcImg.Row(r)) + srcChannel;
      uint8_t* to = reinterpret_cast<uint8_t*>(Row(r)) + dstChannel;
      for (ptrdiff_t x = 0; x < _w; ++x) to[x * sizeof(T)] = from[x * sizeof(S)];
    }
  }

  T* data = nullptr;
  int32_t _w = 0, _h = 0;
  int32_t _stride = 0;  // in bytes; negative where a caller's image stands upside down
  int32_t bytes_per_pixel = sizeof(T);
  bool _owns = false;

 private:
  template <class S>
  void CheckSameSize(const CImageRef<S>& srcImg) const {
    base::Check(srcImg.Width() == Width(), "srcImg.Width()==Width()");
    base::Check(srcImg.Height() == Height(), "srcImg.Height()==Height()");
  }
};

// These mark colour images of three and four channels.
template <class P>
class CRGBImageRef : public CImageRef<P> {
  using CImageRef<P>::CImageRef;
};
template <class P>
class CRGBAImageRef : public CImageRef<P> {
  using CImageRef<P>::CImageRef;
};

// The view class of a pixel type.
template <class T>
using ImageRefOf = std::conditional_t<std::is_arithmetic_v<T>, CImageRef<T>,
                                      std::conditional_t<sizeof(T) == 3, CRGBImageRef<T>, CRGBAImageRef<T>>>;

// An image with a packed buffer of its own, for as long as it lives. Throws std::bad_alloc. The pixels are not cleared.
template <class T>
class OwnedImage : public ImageRefOf<T> {
 public:
  OwnedImage(int32_t width, int32_t height) : ImageRefOf<T>(nullptr, width, height, 0, true) {
    if (this->IsNull()) throw std::bad_alloc();
  }
  OwnedImage(const OwnedImage&) = delete;
  ~OwnedImage() override { this->Release(); }
};

}  // namespace imgbase
