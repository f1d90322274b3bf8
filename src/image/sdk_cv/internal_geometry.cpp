// The internal engine: geometry and blur.
#include <cstring>
#include <type_traits>
#include <vector>

#include "image/imgcore/transfer.h"
#include "image/sdk_cv/internal_engine.h"
#include "image/sdk_cv/planes.h"
#include "image/sdk_framework/filter.h"
#include "image/sdk_framework/geometry.h"
#include "image/sdk_framework/resize.h"
#include "image/sdk_framework/warp.h"

namespace sdk_cv {
namespace {

// Pixels are moved as groups of 1 to 4 bytes, so that the rows of a caller may begin anywhere.
template <class Run>
void ForPixelSize(const Plane& plane, Run run) {
  // The pixel size becomes a template argument, so each size gets its own compiled code. A plane
  // with 3 channels of 1 byte takes case 3, one with 1 channel of 4 bytes takes case 4. Other
  // sizes run nothing, so a format belongs in kMovable only if the pixels of its planes fit into 4
  // bytes.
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

// The early return lets other layouts through with odd sizes or padded rows; the demands below
// hold for 4:2:0 images alone.
void CheckSubsampled(const IMat& in, const IMat& out) {
  if (InfoOf(in.Format()).layout != PixelLayout::kSubsampled) return;
  CheckEvenSizes(in, out);
  CheckContiguous(in, out);
}

// The size of the window is the size of the output. No bounds are tested here, so the caller must
// make sure that the window lies inside the input.
int Crop(const IMat& in, IMat& out, int left, int top) {
  CheckSubsampled(in, out);
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int k) {
    // InPlane turns the offset in the image into one in plane k, since a chroma plane of a 4:2:0
    // format is smaller than the image. The type ptrdiff_t keeps the products with the row steps
    // from being computed in int.
    const ptrdiff_t pixel = from.channels * from.element_size, x = InPlane(left, k), y = InPlane(top, k);
    for (ptrdiff_t row = 0; row < to.rows; ++row) {
      // With pixels of 3 bytes, left 2 and top 1, output row 0 starts one input step plus 6 bytes
      // into the plane.
      std::memcpy(to.data + row * to.step, from.data + (y + row) * from.step + x * pixel, to.cols * pixel);
    }
    return 0;
  });
}

// For 90 and 270 degrees the output must arrive with rows and columns swapped. Each pixel moves as
// one unit, so its channels keep their order.
int Rotate(const IMat& in, IMat& out, int degree) {
  CheckSubsampled(in, out);
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    ForPixelSize(from, [&]<int C>() { imgcore::Rotate<C>(from.As<const uint8_t>(), to.As<uint8_t>(), degree); });
    return 0;
  });
}

// Works in place: the unnamed input is not read, and the planes of the image serve as source and
// target at once.
int Flip(const IMat&, IMat& image, bool horizontal) {
  base::Check(InfoOf(image.Format()).layout != PixelLayout::kSubsampled || image.Cols() % 2 == 0,
              "in.Rows() % 2 == 0 && in.Cols() % 2 == 0");
  base::Check(image.Contiguous(), "in.Contiguous()");
  return ForPlanes(image, image, [&](const Plane& plane, const Plane&, int) {
    ForPixelSize(plane, [&]<int C>() {
      // Exactly one of the two flags is true, so a call flips along one axis and never along both.
      imgcore::Flip<C>(plane.As<const uint8_t>(), plane.As<uint8_t>(), horizontal, !horizontal);
    });
    return 0;
  });
}

int Resize(const IMat& in, IMat& out, InterpType interp) {
  if (InfoOf(in.Format()).layout == PixelLayout::kSubsampled) {
    CheckContiguous(in, out);
    CheckEvenSizes(in, out);
  }
  // Two kernels exist, so another interpolation type must stop here; the choice below would
  // otherwise treat it as bilinear.
  base::Check(interp == INTERP_BILINEAR || interp == INTERP_AREA, "!\"unregistered interpolation method\"");
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    const auto resize = [&]<class T>(T) {
      const auto kernel =
          interp == INTERP_AREA ? imgbase::img_resize_area_impl<T> : imgbase::img_resize_bilinear_impl<T>;
      kernel(from.As<const T>(), to.As<T>(), from.channels);
    };
    // The value passed serves only to pick T. Elements of 4 bytes count as float and others as
    // bytes, which is why the 2-byte PIX_FMT_GRAY16 has a function of its own in kResize.
    from.element_size == 4 ? resize(float{}) : resize(uint8_t{});
    return 0;
  });
}

// Samples at exact multiples of the scale, without a shift of half a pixel.
int ResizeGray16(const IMat& in, IMat& out, InterpType interp) {
  CheckContiguous(in, out);
  base::Check(interp == INTERP_BILINEAR, "!\"unregistered interpolation method\"");
  // Top left, bottom left and top right corner. Three pairs of points that are not on one line fix
  // an affine transform exactly.
  const auto corners = [](const IMat& m) {
    const auto rows = static_cast<float>(m.Rows()), cols = static_cast<float>(m.Cols());
    return std::vector<imgbase::Point_<float>>{{0, 0}, {0, rows}, {cols, 0}};
  };
  float matrix[9];
  // The transform leads from output to input, because the warp looks up a source position for each
  // output pixel. Shrinking 100 columns to 50 gives the factor 2, so output column 10 reads input
  // column 20, where the half pixel rule would read 20.5. A failure to solve is reported as status
  // 1.
  if (!imgbase::findAffineTransform(corners(out), corners(in), matrix)) return 1;
  constexpr uint16_t kOutside = 32767;
  for (int i = 0; i < in.Number(); ++i) {
    auto view = ViewOf<uint16_t>(out, i);
    imgbase::WarpPerspectiveBilinear<uint16_t>(ViewOf<uint16_t>(in, i), view, matrix, imgbase::kWarpConstant,
                                               &kOutside);
  }
  return 0;
}

// The constant border is the fallback for modes not named here; it takes the outside value that
// the caller of the warp supplies.
imgbase::WarpBorder WarpBorderOf(BorderMode mode) {
  if (mode == BORDER_REPLICATE) return imgbase::kWarpReplicate;
  return mode == BORDER_TRANSPARENT ? imgbase::kWarpZero : imgbase::kWarpConstant;
}

// Serves the affine and the perspective table alike, as both pass a full 3x3 matrix. Out differs
// from In when bytes are warped straight into floats.
template <class In, class Out = In>
int Warp(const IMat& in, IMat& out, const Matx<float, 3, 3>& matrix, InterpType interp, BorderMode border_mode,
         const Vec<double, 4>& border_value) {
  base::Check(interp == INTERP_BILINEAR, "type == INTERP_BILINEAR");
  CheckContiguous(in, out);
  const imgbase::WarpBorder border = WarpBorderOf(border_mode);
  Out outside;
  // A float output takes the first border value with its fraction. Other pixels are put together
  // byte by byte, so a Bgr takes entries 0 to 2. Since border_value has four entries, Out may not
  // be larger than 4 bytes.
  if constexpr (std::is_same_v<Out, float>) {
    outside = static_cast<float>(border_value[0]);
  } else {
    uint8_t bytes[sizeof(Out)];
    for (size_t c = 0; c < sizeof(Out); ++c) bytes[c] = LowByte(border_value[c]);
    std::memcpy(&outside, bytes, sizeof(Out));
  }
  for (int i = 0; i < in.Number(); ++i) {
    auto view = ViewOf<Out>(out, i);
    // The pointer to the first row stands for all nine values, so the rows of the matrix must lie
    // back to back.
    imgbase::WarpPerspectiveBilinear<In, Out>(ViewOf<In>(in, i), view, matrix[0].data(), border, &outside);
  }
  return 0;
}

// The blur function is a template argument, so that each instance is a plain function with the
// signature of the table. The border mode is not used, as CheckBlurBorder in operations.cpp admits
// a single one.
template <class Pixel, void (*kBlur)(const imgbase::ImageRefOf<Pixel>&, imgbase::ImageRefOf<Pixel>&, int, float)>
int GaussianBlur(const IMat& in, IMat& out, int ksize, float sigma, BorderMode) {
  CheckContiguous(in, out);
  for (int i = 0; i < in.Number(); ++i) {
    auto view = ViewOf<Pixel>(out, i);
    kBlur(ViewOf<Pixel>(in, i), view, ksize, sigma);
  }
  return 0;
}

using Bgr = imgbase::Pixel_BGR_888;  // stands for every order of three or four channels
using Bgra = imgbase::Pixel_BGRA_8888;

// Gives the four-channel blur the signature that kBlur needs, with its extra flag fixed to true.
void BlurFourBytes(const imgbase::ImageRefOf<Bgra>& src, imgbase::ImageRefOf<Bgra>& dst, int ksize, float sigma) {
  imgbase::gaussianBlurImageRGBA(src, dst, ksize, true, sigma);
}

// All formats of whole pixels up to four bytes, and the 4:2:0 formats.
constexpr std::initializer_list<PixelFormat> kMovable = {
    PIX_FMT_GRAY8, PIX_FMT_GRAY16, PIX_FMT_GRAYF32, PIX_FMT_BGR24,   PIX_FMT_RGB24, PIX_FMT_ARGB, PIX_FMT_RGBA,
    PIX_FMT_ABGR,  PIX_FMT_BGRA,   PIX_FMT_RGB565,  PIX_FMT_YUV420P, PIX_FMT_NV12,  PIX_FMT_NV21};
// The types after PixelFormat are the arguments that follow the two images, here left and top.
constexpr EngineFunction<PixelFormat, int, int> kCrop[] = {{kMovable, Crop}};
constexpr EngineFunction<PixelFormat, int> kRotate[] = {{kMovable, Rotate}};
constexpr EngineFunction<PixelFormat, bool> kFlip[] = {{kMovable, Flip}};
constexpr EngineFunction<PixelFormat, InterpType> kResize[] = {
    {{PIX_FMT_GRAY8, PIX_FMT_BGR24, PIX_FMT_RGB24, PIX_FMT_ARGB, PIX_FMT_ABGR, PIX_FMT_RGBA, PIX_FMT_BGRA, PIX_FMT_BGRF,
      PIX_FMT_RGBF, PIX_FMT_GRAYF32, PIX_FMT_NV12, PIX_FMT_NV21, PIX_FMT_YUV420P},
     Resize},
    {{PIX_FMT_GRAY16}, ResizeGray16},
};
constexpr EngineFunction<PixelFormat, int, float, BorderMode> kGaussianBlur[] = {
    {{PIX_FMT_GRAY8}, GaussianBlur<uint8_t, imgbase::gaussianBlurImage>},
    {{PIX_FMT_GRAYF32}, GaussianBlur<float, imgbase::gaussianBlurImageFloat>},
    {{PIX_FMT_BGR24, PIX_FMT_RGB24}, GaussianBlur<Bgr, imgbase::gaussianBlurImageRGB<Bgr>>},
    {{PIX_FMT_ARGB, PIX_FMT_RGBA, PIX_FMT_ABGR, PIX_FMT_BGRA}, GaussianBlur<Bgra, BlurFourBytes>},
};
// Keys are pairs of input and output format. The last entry converts gray bytes to floats during
// the warp, which saves a second pass.
constexpr WarpFunction kWarp[] = {
    {{Same(PIX_FMT_GRAY8)}, Warp<uint8_t>},
    {{Same(PIX_FMT_BGR24), Same(PIX_FMT_RGB24)}, Warp<Bgr>},
    {{Same(PIX_FMT_BGRA), Same(PIX_FMT_RGBA)}, Warp<Bgra>},
    {{{PIX_FMT_GRAY8, PIX_FMT_GRAYF32}}, Warp<uint8_t, float>},
};

}  // namespace

void AddGeometryOperations(ImageEngine& engine) {
  engine.crop = kCrop;
  engine.rotate = kRotate;
  engine.flip = kFlip;
  engine.resize = kResize;
  engine.warp_affine = kWarp;
  engine.warp_perspective = kWarp;
  engine.gaussian_blur = kGaussianBlur;
}

}  // namespace sdk_cv
