// The internal engine: crop, rotation and flip.
#include <cstring>

#include "imgcore/transfer.h"
#include "sdk_cv/internal_engine.h"
#include "sdk_cv/planes.h"

namespace sdk_cv {
namespace {

// Pixels are moved as groups of 1 to 4 bytes, so that the rows of a caller may begin anywhere.
template <class Run>
void ForPixelSize(const Plane& plane, Run run) {
  // The bytes of a pixel become a compile-time constant for the kernels. One channel of 4 bytes
  // and four channels of 1 byte both end in run<4>, since moving a pixel never looks at its
  // values. A product outside 1 to 4 calls nothing, so a format added to kMovable has to stay
  // within that range.
  switch (plane.channels * plane.element_size) {
    case 1:
      return run.template operator()<1>();
    case 2:
      return run.template operator()<2>();
    case 3:
      return run.template operator()<3>();
    case 4:
      return run.template operator()<4>();
  }
}

// Only a view on the caller's memory. The columns count pixels while the element type is a byte;
// the template argument C of the kernel tells how many bytes each pixel has.
imgcore::Image<uint8_t> View(const Plane& plane) { return {plane.rows, plane.cols, plane.step, plane.data}; }
imgcore::Image<const uint8_t> ConstView(const Plane& plane) { return {plane.rows, plane.cols, plane.step, plane.data}; }

void CheckSubsampled(const IMat& in, const IMat& out) {
  if (InfoOf(in.Format()).layout != PixelLayout::kSubsampled) return;
  CheckEvenSizes(in, out);
  CheckContiguous(in, out);
}

int Crop(const IMat& in, IMat& out, int left, int top) {
  CheckSubsampled(in, out);
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int k) {
    // Planes after the first have half the resolution, so their offsets are halved: left 10 and
    // top 6 start at column 5 and row 3 there. ptrdiff_t keeps the products with the step out of
    // int arithmetic.
    const ptrdiff_t pixel = from.channels * from.element_size, x = k == 0 ? left : left / 2, y = k == 0 ? top : top / 2;
    for (ptrdiff_t row = 0; row < to.rows; ++row) {
      // The size of the window is that of out; the caller has to choose left and top so that it
      // lies inside in.
      std::memcpy(to.data + row * to.step, from.data + (y + row) * from.step + x * pixel, to.cols * pixel);
    }
    return 0;
  });
}

int Rotate(const IMat& in, IMat& out, int degree) {
  CheckSubsampled(in, out);
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    ForPixelSize(from, [&]<int C>() { imgcore::Rotate<C>(ConstView(from), View(to), degree); });
    return 0;
  });
}

// Works in place: the first argument is ignored, so image must already hold the pixels.
int Flip(const IMat&, IMat& image, bool horizontal) {
  base::Check(InfoOf(image.Format()).layout != PixelLayout::kSubsampled || image.Cols() % 2 == 0,
              "in.Rows() % 2 == 0 && in.Cols() % 2 == 0");
  base::Check(image.Contiguous(), "in.Contiguous()");
  return ForPlanes(image, image, [&](const Plane& plane, const Plane&, int) {
    // The two flags are opposites, so exactly one axis is mirrored per call.
    ForPixelSize(plane, [&]<int C>() { imgcore::Flip<C>(ConstView(plane), View(plane), horizontal, !horizontal); });
    return 0;
  });
}

// All formats of whole pixels up to four bytes, and the 4:2:0 formats.
constexpr std::initializer_list<PixelFormat> kMovable = {
    PIX_FMT_GRAY8, PIX_FMT_GRAY16, PIX_FMT_GRAYF32, PIX_FMT_BGR24,   PIX_FMT_RGB24, PIX_FMT_ARGB, PIX_FMT_RGBA,
    PIX_FMT_ABGR,  PIX_FMT_BGRA,   PIX_FMT_RGB565,  PIX_FMT_YUV420P, PIX_FMT_NV12,  PIX_FMT_NV21};
constexpr EngineFunction<PixelFormat, int, int> kCrop[] = {{kMovable, Crop}};
constexpr EngineFunction<PixelFormat, int> kRotate[] = {{kMovable, Rotate}};
constexpr EngineFunction<PixelFormat, bool> kFlip[] = {{kMovable, Flip}};

}  // namespace

void AddGeometryOperations(ImageEngine& engine) {
  engine.crop = kCrop;
  engine.rotate = kRotate;
  engine.flip = kFlip;
}

}  // namespace sdk_cv
