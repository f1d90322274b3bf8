// What the engines share: conditions on both images, and the planes of an image in memory.
#pragma once

#include <concepts>

#include "base/check.h"
#include "base/numeric.h"
#include "image/imgcore/image.h"
#include "image/sdk_cv/formats.h"
#include "image/sdk_cv/imat.h"

namespace sdk_cv {

inline void CheckContiguous(const IMat& in, const IMat& out) {
  base::Check(in.Contiguous() && out.Contiguous(), "in.Contiguous() && out.Contiguous()");
}

inline void CheckEvenSizes(const IMat& in, const IMat& out) {
  base::Check(in.Rows() % 2 == 0 && in.Cols() % 2 == 0 && out.Rows() % 2 == 0 && out.Cols() % 2 == 0,
              "in.Rows() % 2 == 0 && in.Cols() % 2 == 0 && out.Rows() % 2 == 0 && out.Cols() % 2 == 0");
}

// Of a number cut to an integer: 300 gives 44, negative numbers give 0.
inline uint8_t LowByte(std::floating_point auto value) { return static_cast<uint8_t>(base::Saturate<uint32_t>(value)); }

struct Plane {
  int rows, cols;
  int channels;      // interleaved values per pixel
  int element_size;  // bytes of a value; 16-bit pixels count as two bytes
  uint8_t* data;
  ptrdiff_t step;  // bytes from row to row

  template <class T>
  imgcore::Image<T> As() const {
    return {rows, cols, step / static_cast<ptrdiff_t>(sizeof(T)), reinterpret_cast<T*>(data)};
  }
};

// Image i as one plane; a 4:2:0 image as its luma rows followed by the chroma rows.
inline Plane WholeImage(const IMat& m, int i) {
  const int size = ElementSize(m.ElemType());
  const bool pairs = size == 2;
  return {m.Dim(1), m.Dim(2), m.Dim(3) * (pairs ? 2 : 1), pairs ? 1 : size, m.Data(i), m.Steps()[1]};
}

// A column or row of the image in plane `index`: chroma has half the size.
constexpr int InPlane(int position, int index) { return index == 0 ? position : position / 2; }

struct PlaneList {
  Plane planes[3];
  int count;
};

// The planes of image i: one of an interleaved image, three of a planar one, luma and chroma of a 4:2:0 image.
inline PlaneList PlanesOf(const IMat& m, int i) {
  const PixelLayout layout = InfoOf(m.Format()).layout;
  const int size = ElementSize(m.ElemType());
  uint8_t* data = m.Data(i);
  const ptrdiff_t step = m.Steps()[1];
  if (layout == PixelLayout::kPlanar) {
    const auto plane = [&](int k) { return Plane{m.Rows(), m.Cols(), 1, size, data + k * step, m.Steps()[2]}; };
    return {{plane(0), plane(1), plane(2)}, 3};
  }
  if (layout != PixelLayout::kSubsampled) return {{WholeImage(m, i)}, 1};
  const int rows = m.Rows() / 2, cols = m.Cols() / 2;
  const Plane luma{m.Rows(), m.Cols(), 1, 1, data, step};
  uint8_t* chroma = data + m.Rows() * step;
  if (m.Format() != PIX_FMT_YUV420P) return {{luma, {rows, cols, 2, 1, chroma, step}}, 2};
  return {{luma, {rows, cols, 1, 1, chroma, step / 2}, {rows, cols, 1, 1, chroma + rows * (step / 2), step / 2}}, 3};
}

// Calls run(input plane, output plane, index of the plane) for all planes of all images, until one answers with a
// status other than 0.
template <class Run>
int ForPlanes(const IMat& in, const IMat& out, Run run) {
  int status = 0;
  for (int i = 0; i < in.Number(); ++i) {
    const PlaneList from = PlanesOf(in, i), to = PlanesOf(out, i);
    for (int k = 0; k < from.count && status == 0; ++k) status = run(from.planes[k], to.planes[k], k);
  }
  return status;
}

// Call run<T, C>() with the element type and the channels of a plane; the first one knows no pairs.
template <class Run>
auto WithColourType(const Plane& plane, Run run) {
  if (plane.element_size == 4) {
    return plane.channels == 1 ? run.template operator()<float, 1>() : run.template operator()<float, 3>();
  }
  switch (plane.channels) {
    case 1:
      return run.template operator()<uint8_t, 1>();
    case 3:
      return run.template operator()<uint8_t, 3>();
    default:
      return run.template operator()<uint8_t, 4>();
  }
}

template <class Run>
auto WithType(const Plane& plane, Run run) {
  return plane.channels == 2 ? run.template operator()<uint8_t, 2>() : WithColourType(plane, run);
}

}  // namespace sdk_cv
