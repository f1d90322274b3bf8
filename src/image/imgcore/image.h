// An image, or a plane of one, as the image algorithms see it. Those of pixel.h and yuv420.h take pointers and strides.
#pragma once

#include <cstddef>
#include <type_traits>

namespace imgcore {

// The stride counts values of T from one row to the next. How many channels lie interleaved in a row is a matter of the
// algorithm. Nothing between the rows is read or written.
template <class T>
struct Image {
  int height, width;
  ptrdiff_t stride;
  T* data;

  T* Row(ptrdiff_t y) const { return data + y * stride; }
  bool Empty() const { return height < 1 || width < 1; }
  operator Image<const T>() const requires(!std::is_const_v<T>) { return {height, width, stride, data}; }
};

}  // namespace imgcore
