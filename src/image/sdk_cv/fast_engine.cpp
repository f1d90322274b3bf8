// The fast engine: every function describes the images of a batch to an entry point of fastcv/, plane by plane.
#include "image/fastcv/colour.h"
#include "image/fastcv/geometry.h"
#include "image/imgcore/pixel.h"
#include "image/sdk_cv/engine.h"
#include "image/sdk_cv/planes.h"

namespace sdk_cv {
namespace {

namespace fc = QMT::fastcv;
using u8 = unsigned char;

// Passes on the plane's own data pointer, so whatever an entry point writes through a destination
// header lands in the image itself. The image has to stay alive during the call. The casts are
// needed because braces reject an implicit narrowing to size_t.
fc::Mat Header(const Plane& plane) {
  return {plane.rows,     plane.cols,
          plane.channels, static_cast<size_t>(plane.element_size),
          plane.data,     static_cast<size_t>(plane.step)};
}

// Calls run(i) for every image of the batch until one fails.
template <class Run>
int ForImages(const IMat& in, Run run) {
  int status = 0;
  // The status is tested before each image. If image 1 of four fails, image 0 stays written,
  // images 2 and 3 are not touched, and the status of image 1 is returned. An empty batch gives 0.
  for (int i = 0; i < in.Number() && status == 0; ++i) status = run(i);
  return status;
}

// The entry point is a template argument, so each conversion becomes a plain function of its own
// that fits the `run` pointer of the table. Channel counts and channel order are fixed by the row
// in kCvt and not looked at here.
template <fc::Status (*kEntry)(const fc::Mat& src, fc::Mat* dst)>
int Convert(const IMat& in, IMat& out) {
  // The kernels look for two chroma rows in each row step; a padded image gives each of them half a step.
  base::Check(in.Format() != PIX_FMT_YUV420P || in.Contiguous(), "in.Contiguous()");
  // Either side may be the planar one, so each is tested by its own format: for BGR24 to YUV420P
  // only this second check can fail.
  base::Check(out.Format() != PIX_FMT_YUV420P || out.Contiguous(), "out.Contiguous()");
  return ForImages(in, [&](int i) {
    // The entry point wants a pointer to the destination header, so the header needs a name. It is
    // made anew for each image, and a change to it would not reach `out`.
    fc::Mat dst = Header(WholeImage(out, i));
    return kEntry(Header(WholeImage(in, i)), &dst);
  });
}

// Describes the input as one interleaved image and the output as three planes. Nothing here
// reorders channels, so kCvt may pair only formats of the same order, such as BGR24 with BGRP24.
int Split(const IMat& in, IMat& out) {
  return ForImages(in, [&](int i) {
    const PlaneList planes = PlanesOf(out, i);
    // Planes 0 to 2 are read without a look at how many there are, so the output format must have
    // three.
    const fc::Mat headers[] = {Header(planes.planes[0]), Header(planes.planes[1]), Header(planes.planes[2])};
    return fc::SplitChannels<u8, 3>(Header(WholeImage(in, i)), headers);
  });
}

// The reverse of Split: the three planes are now the source and come first in the call. The same
// rule on channel order holds.
int Merge(const IMat& in, IMat& out) {
  return ForImages(in, [&](int i) {
    const PlaneList planes = PlanesOf(in, i);
    const fc::Mat headers[] = {Header(planes.planes[0]), Header(planes.planes[1]), Header(planes.planes[2])};
    return fc::MergeChannels<u8, 3>(headers, Header(WholeImage(out, i)));
  });
}

// Serves each row of kResize except RGB565. No scale is passed: it follows from the sizes in the
// two headers, so a chroma plane gets its scale from its own rows and columns.
int Resize(const IMat& in, IMat& out, InterpType interp) {
  const bool subsampled = InfoOf(in.Format()).layout == PixelLayout::kSubsampled;
  if (in.Format() == PIX_FMT_YUV420P) CheckContiguous(in, out);
  // Chroma planes have half the columns and rows of the image, so an odd size has no exact
  // counterpart: 5 columns would need two and a half chroma columns.
  if (subsampled) CheckEvenSizes(in, out);
  // Has to come before the planes are worked on, because the choice below takes whatever is not
  // INTERP_AREA as bilinear.
  base::Check(interp == INTERP_BILINEAR || interp == INTERP_AREA, "!\"unregistered interpolation method\"");
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    // The fastcv functions are templates, while the element type and channel count of a plane are
    // known only at run time; WithType turns them into T and C. Both are taken from the input
    // plane and used for the output too, so the two images must have the same format.
    return WithType(from, [&]<class T, int C>() {
      return interp == INTERP_AREA ? fc::ResizeArea<T, C, T, C, C>(Header(from), Header(to))
                                   : fc::ResizeLinear<T, C, T, C, C>(Header(from), Header(to));
    });
  });
}

// Through BGR24.
int ResizeRgb565(const IMat& in, IMat& out, InterpType interp) {
  using imgcore::BigEndianRgb565;
  // The bytes of an RGB565 pixel can't be interpolated one by one, since the green bits are spread
  // over both. So the pixels are unpacked to three bytes first. This image has the size of the
  // input, the next one that of the output.
  IMat colours(DEV_CPU, in.Number(), in.Rows(), in.Cols(), PIX_FMT_BGR24);
  IMat resized(DEV_CPU, in.Number(), out.Rows(), out.Cols(), PIX_FMT_BGR24);
  // A failed stage returns its status at once, so the next stage does not read an image that was
  // only partly written.
  if (const int status = Convert<fc::RGB5652BGRImage<u8, 2, u8, 3>>(in, colours)) return status;
  if (const int status = Resize(colours, resized, interp)) return status;
  for (int i = 0; i < in.Number(); ++i) {
    // Packs one image of the batch per turn. Steps()[1] is the distance between rows; it is taken
    // from each image separately, as the two may be padded differently.
    imgcore::ConvertRows<imgcore::Bgr, BigEndianRgb565>(out.Rows(), out.Cols(), resized.Steps()[1], resized.Data(i),
                                                        out.Steps()[1], out.Data(i));
  }
  return 0;
}

int Crop(const IMat& in, IMat& out, int left, int top) {
  if (in.Format() == PIX_FMT_YUV420P) CheckContiguous(in, out);
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int k) {
    // `left` and `top` count pixels of the whole image, so the point is worked out for each plane
    // k. In a 4:2:0 format the luma point (10, 6) belongs to the chroma sample (5, 3). The size of
    // the cut is not passed: it is that of the output plane.
    const int point[] = {InPlane(left, k), InPlane(top, k)};
    return WithType(
        from, [&]<class T, int C>() { return fc::ImageCrop<T, C, T, C, C>(Header(from), point, T{1}, Header(to)); });
  });
}

// The output comes with its size already set, and nothing here exchanges rows and columns: for a
// quarter turn, an input of 640 columns and 480 rows needs an output of 480 columns and 640 rows.
int Rotate(const IMat& in, IMat& out, int degree) {
  if (InfoOf(in.Format()).layout == PixelLayout::kSubsampled) {
    // Stricter than Resize and Crop, which ask this of YUV420P alone: here it holds for every
    // subsampled format.
    CheckContiguous(in, out);
    CheckEvenSizes(in, out);
  }
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    return WithType(from, [&]<class T, int C>() {
      // The entry point takes the angle as a float; whole degrees such as 90 or 270 are exact in
      // it.
      return fc::RotateNx90degree<T, C, C, C>(Header(from), Header(to), static_cast<float>(degree));
    });
  });
}

// The code of an interpolation for the warps, which refuse area sampling.
int WarpCode(InterpType interp) {
  base::Check(interp == INTERP_BILINEAR || interp == INTERP_AREA, "!\"unsupported interpolation method\"");
  // The check leaves two values, so 3 is given for INTERP_AREA and nothing else.
  return interp == INTERP_BILINEAR ? 1 : 3;
}

int WarpAffine(const IMat& in, IMat& out, const Matx<float, 3, 3>& matrix, InterpType interp, BorderMode border_mode,
               const Vec<double, 4>&) {
  // The opposite of WarpPerspectiveNv, which accepts BORDER_REPLICATE alone. Another mode fails
  // before a pixel is written.
  base::Check(border_mode == BORDER_CONSTANT, "border_mode == BORDER_CONSTANT");
  // Each plane gets the same unscaled matrix. That suits the formats in kWarpAffine, which have no
  // subsampled chroma; a plane of half size would need a matrix adapted to it.
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    return WithColourType(from, [&]<class T, int C>() {
      return fc::WarpAffine<T, C, C, C>(Header(from), matrix[0].data(), WarpCode(interp), Header(to), 0);
    });
  });
}

int WarpPerspective(const IMat& in, IMat& out, const Matx<float, 3, 3>& matrix, InterpType interp,
                    BorderMode border_mode, const Vec<double, 4>& border_value) {
  const bool constant = border_mode == BORDER_CONSTANT;
  base::Check(constant || border_mode == BORDER_REPLICATE, "border_mode == BORDER_REPLICATE");
  float border[4];
  for (int c = 0; c < 4; ++c) {
    // The type of the output decides, not that of the input: from GRAY8 to GRAYF32 the border is
    // written as floats, so 0.5 must stay 0.5. All four values are filled, as the format may have
    // up to four channels.
    border[c] = out.ElemType() == ELEMENT_TYPE_FLOAT ? static_cast<float>(border_value[c]) : LowByte(border_value[c]);
  }
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    // Takes the entry point as an argument so that both calls below share one argument list,
    // though their template arguments differ.
    const auto warp = [&](auto entry) {
      // A null border stands for replication, the one other mode that passed the check. `border`
      // lives on the stack of this function, which is long enough because the call is finished
      // before it returns.
      return entry(Header(from), matrix[0].data(), WarpCode(interp), Header(to), constant ? border : nullptr);
    };
    // Sizes differ only for the GRAY8 to GRAYF32 row of kWarpPerspective, one byte against four,
    // so the types can be written out. The line below uses one T for both sides and would take the
    // float output for bytes.
    if (from.element_size != to.element_size) return warp(fc::WarpPespective<u8, float, 1, 1, 1>);
    return WithColourType(from, [&]<class T, int C>() { return warp(fc::WarpPespective<T, T, C, C, C>); });
  });
}

// Luma and chroma go to the entry point together, with one matrix for both, unlike
// WarpPerspective, which makes a call per plane. NV12 and NV21 each bring their own entry point
// because the order of their chroma bytes differs.
template <fc::Status (*kEntry)(const fc::Mat& src, const float* matrix, const fc::Mat& dst)>
int WarpPerspectiveNv(const IMat& in, IMat& out, const Matx<float, 3, 3>& matrix, InterpType, BorderMode border_mode,
                      const Vec<double, 4>&) {
  base::Check(border_mode == BORDER_REPLICATE, "border_mode == BORDER_REPLICATE");
  // A header has a single data pointer and a single step, so it can't express a gap between luma
  // and chroma. Both images must therefore be without padding.
  CheckContiguous(in, out);
  CheckEvenSizes(in, out);
  return ForImages(
      in, [&](int i) { return kEntry(Header(WholeImage(in, i)), matrix[0].data(), Header(WholeImage(out, i))); });
}

int GaussianBlur(const IMat& in, IMat& out, int ksize, float sigma, BorderMode) {
  // Asked of every format, also of those with a single plane, so a padded image or a region has to
  // be copied to a compact one before the blur.
  CheckContiguous(in, out);
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    return WithColourType(
        from, [&]<class T, int C>() { return fc::GaussianBlur<T, C, C, C>(Header(from), Header(to), ksize, sigma); });
  });
}

// FindIn goes through the rows from the top and takes the first one that lists the format. Rows
// with the same function differ only in the text that the log gets on failure. A new format needs
// its key here as well as support in the function: PIX_FMT_RGB565 has its own row because Resize
// can't treat it as plain channels.
constexpr EngineFunction<PixelFormat, InterpType> kResize[] = {
    {{PIX_FMT_GRAY8}, Resize, "fastcv Resize linear failed for PIX_FMT_GRAY8"},
    {{PIX_FMT_BGR24, PIX_FMT_RGB24}, Resize, "fastcv Resize linear failed for PIX_FMT_BGR24/RGB24"},
    {{PIX_FMT_BGRF, PIX_FMT_RGBF}, Resize, "fastcv Resize linear failed for PIX_FMT_BGRF/RGBF"},
    {{PIX_FMT_ARGB, PIX_FMT_RGBA, PIX_FMT_ABGR, PIX_FMT_BGRA}, Resize, "Resize fail with PIX_FMT_ARGB/RGBA/ABGR/BGRA"},
    {{PIX_FMT_NV12, PIX_FMT_NV21}, Resize, "Resize fail with PIX_FMT_NV12 or NV21"},
    {{PIX_FMT_YUV420P}, Resize, "Resize fail with PIX_FMT_YUV420P"},
    {{PIX_FMT_GRAYF32}, Resize, "Resize fail with PIX_FMT_GRAYF32"},
    {{PIX_FMT_RGB565}, ResizeRgb565, "FastcvResizeRGB565 Resize fail with PIX_FMT_BGR24"},
};

// BGRF, RGBF and RGB565 can be resized but are not listed here, so a crop of them finds nothing in
// this engine and the search goes on to the next one.
constexpr EngineFunction<PixelFormat, int, int> kCrop[] = {
    {{PIX_FMT_GRAY8}, Crop, "Crop fail with PIX_FMT_GRAY8"},
    {{PIX_FMT_BGR24, PIX_FMT_RGB24}, Crop, "Crop fail with PIX_FMT_BGR24/RGB24"},
    {{PIX_FMT_ARGB, PIX_FMT_RGBA, PIX_FMT_ABGR, PIX_FMT_BGRA}, Crop, "Crop fail with PIX_FMT_ARGB/ABGR/RGBA/BGRA"},
    {{PIX_FMT_NV12, PIX_FMT_NV21}, Crop, "Crop fail with PIX_FMT_NV12/21"},
    {{PIX_FMT_YUV420P}, Crop, "Crop fail with PIX_FMT_YUV420P"},
    {{PIX_FMT_GRAYF32}, Crop, "Crop fail with PIX_FMT_GRAYF32"},
};

// Serves the same formats as kCrop. NV12 and NV21 have separate rows just for their messages.
constexpr EngineFunction<PixelFormat, int> kRotate[] = {
    {{PIX_FMT_GRAY8}, Rotate, "Rotate fail with PIX_FMT_GRAY8"},
    {{PIX_FMT_BGR24, PIX_FMT_RGB24}, Rotate, "Rotate fail with PIX_FMT_BGR24/RGB24"},
    {{PIX_FMT_ARGB, PIX_FMT_RGBA, PIX_FMT_ABGR, PIX_FMT_BGRA}, Rotate, "Rotate fail with PIX_FMT_ARGB/ABGR/RGBA/BGRA"},
    {{PIX_FMT_NV12}, Rotate, "Rotate fail with PIX_FMT_NV12"},
    {{PIX_FMT_NV21}, Rotate, "Rotate fail with PIX_FMT_NV21"},
    {{PIX_FMT_YUV420P}, Rotate, "Rotate fail with PIX_FMT_YUV420P"},
    {{PIX_FMT_GRAYF32}, Rotate, "Rotate fail with PIX_FMT_GRAYF32"},
};

// Has a name because both warp tables use it. The elements of a constexpr list at namespace scope
// live as long as the program, so the rows that copy the list may go on referring to them.
constexpr std::initializer_list<FormatPair> k4ByteFormats = {Same(PIX_FMT_BGRA), Same(PIX_FMT_ABGR), Same(PIX_FMT_RGBA),
                                                             Same(PIX_FMT_ARGB)};
// Keys are pairs of input and output format. Here both are equal in every row, so an affine warp
// can't convert on the way.
constexpr WarpFunction kWarpAffine[] = {
    {{Same(PIX_FMT_GRAY8)}, WarpAffine, "warp affine failed for gray"},
    {{Same(PIX_FMT_BGR24), Same(PIX_FMT_RGB24)}, WarpAffine, "warp affine failed for bgr/rgb"},
    {k4ByteFormats, WarpAffine, "warp affine failed for bgra/rgba/abgr/argb"},
    {{Same(PIX_FMT_GRAYF32)}, WarpAffine, "warp affine failed for PIX_FMT_GRAYF32"},
};

// GRAY8 to GRAYF32 is the only pair with two different formats, and the reason for the comparison
// of element sizes in WarpPerspective.
constexpr WarpFunction kWarpPerspective[] = {
    {{Same(PIX_FMT_GRAY8)}, WarpPerspective, "warp perspective failed for gray"},
    {{Same(PIX_FMT_BGR24), Same(PIX_FMT_RGB24)}, WarpPerspective, "warp perspective failed for bgr/rgb"},
    {k4ByteFormats, WarpPerspective, "warp perspective failed for bgra/rgba/abgr/argb"},
    {{Same(PIX_FMT_GRAYF32)}, WarpPerspective, "warp perspective failed for PIX_FMT_GRAYF32"},
    {{{PIX_FMT_GRAY8, PIX_FMT_GRAYF32}}, WarpPerspective, "warp perspective failed for gray8 -> float"},
    {{Same(PIX_FMT_NV12)}, WarpPerspectiveNv<fc::WarpPespective_NV12>, "warp perspective failed for PIX_FMT_NV12"},
    {{Same(PIX_FMT_NV21)}, WarpPerspectiveNv<fc::WarpPespective_NV21>, "warp perspective failed for PIX_FMT_NV21"},
};

// Lists no subsampled format, so the same kernel size and sigma suit each plane that GaussianBlur
// meets.
constexpr EngineFunction<PixelFormat, int, float, BorderMode> kGaussianBlur[] = {
    {{PIX_FMT_GRAY8}, GaussianBlur, "gaussian blur failed for PIX_FMT_GRAY8"},
    {{PIX_FMT_BGR24, PIX_FMT_RGB24}, GaussianBlur, "gaussian blur failed for PIX_FMT_BGR24/RGB24"},
    {{PIX_FMT_ARGB, PIX_FMT_RGBA, PIX_FMT_ABGR, PIX_FMT_BGRA},
     GaussianBlur,
     "gaussian blur failed for PIX_FMT_ARGB/RGBA/ABGR/BGRA"},
    {{PIX_FMT_BGRF, PIX_FMT_RGBF}, GaussianBlur, "gaussian blur failed for PIX_FMT_BGRF/RGBF"},
};

// Pairs share a row when the same movement of bytes serves them: RGB24 to BGR24 and BGR24 to RGB24
// both exchange the first and third channel. The numbers are the channels of source and
// destination, so RGBA to BGR24 takes BGR2RGBImage with 4 and 3. RGB565 counts as two channels of
// one byte, and the YUV formats as one.
constexpr EngineFunction<FormatPair> kCvt[] = {
    {{{PIX_FMT_GRAY8, PIX_FMT_RGB24}, {PIX_FMT_GRAY8, PIX_FMT_BGR24}},
     Convert<fc::GRAY2BGRImage<u8, 1, u8, 3>>,
     "cvt fail from gray to bgr or rgb"},
    {{{PIX_FMT_GRAY8, PIX_FMT_RGBA}, {PIX_FMT_GRAY8, PIX_FMT_BGRA}},
     Convert<fc::GRAY2BGRImage<u8, 1, u8, 4>>,
     "cvt fail from gray to bgra or rgba"},
    {{{PIX_FMT_BGR24, PIX_FMT_GRAY8}}, Convert<fc::BGR2GRAYImage<u8, 3, u8, 1>>, "cvt fail from bgr24 to gray"},
    {{{PIX_FMT_BGRA, PIX_FMT_GRAY8}}, Convert<fc::BGR2GRAYImage<u8, 4, u8, 1>>, "cvt fail from bgra to gray"},
    {{{PIX_FMT_RGB24, PIX_FMT_BGR24}, {PIX_FMT_BGR24, PIX_FMT_RGB24}},
     Convert<fc::BGR2RGBImage<u8, 3, u8, 3>>,
     "cvt fail bgr24 <-> rgb24"},
    {{{PIX_FMT_RGB24, PIX_FMT_BGRA}, {PIX_FMT_BGR24, PIX_FMT_RGBA}},
     Convert<fc::BGR2RGBImage<u8, 3, u8, 4>>,
     "cvt fail from bgr24 to rgba or rgb24 to bgra"},
    {{{PIX_FMT_RGBA, PIX_FMT_BGR24}, {PIX_FMT_BGRA, PIX_FMT_RGB24}},
     Convert<fc::BGR2RGBImage<u8, 4, u8, 3>>,
     "cvt fail from bgra to rgb24 or rgba to bgr24"},
    {{{PIX_FMT_RGBA, PIX_FMT_BGRA}, {PIX_FMT_BGRA, PIX_FMT_RGBA}},
     Convert<fc::BGR2RGBImage<u8, 4, u8, 4>>,
     "cvt fail from bgra to rgba or rgba to bgra"},
    {{{PIX_FMT_BGR24, PIX_FMT_NV12}}, Convert<fc::BGR2NV12Image<u8, 3, u8, 1>>, "cvt fail from bgr to nv12"},
    {{{PIX_FMT_BGRA, PIX_FMT_NV12}}, Convert<fc::BGR2NV12Image<u8, 4, u8, 1>>, "cvt fail from bgra to nv12"},
    {{{PIX_FMT_BGR24, PIX_FMT_NV21}}, Convert<fc::BGR2NV21Image<u8, 3, u8, 1>>, "cvt fail from bgr to nv21"},
    {{{PIX_FMT_BGRA, PIX_FMT_NV21}}, Convert<fc::BGR2NV21Image<u8, 4, u8, 1>>, "cvt fail from bgra to nv21"},
    {{{PIX_FMT_BGR24, PIX_FMT_YUV420P}}, Convert<fc::BGR2I420Image<u8, 3, u8, 1>>, "cvt fail from bgr to yuv420p"},
    {{{PIX_FMT_BGRA, PIX_FMT_YUV420P}}, Convert<fc::BGR2I420Image<u8, 4, u8, 1>>, "cvt fail from bgra to yuv420p"},
    {{{PIX_FMT_RGB24, PIX_FMT_RGBA}, {PIX_FMT_BGR24, PIX_FMT_BGRA}},
     Convert<fc::BGR2BGRAImage<u8, 3, u8, 4>>,
     "cvt fail from bgr to bgra or rgb to rgba"},
    {{{PIX_FMT_RGB24, PIX_FMT_NV12}}, Convert<fc::RGB2NV12Image<u8, 3, u8, 1>>, "cvt fail from rgb to nv12"},
    {{{PIX_FMT_RGBA, PIX_FMT_NV12}}, Convert<fc::RGB2NV12Image<u8, 4, u8, 1>>, "cvt fail from rgba to nv12"},
    {{{PIX_FMT_RGB24, PIX_FMT_NV21}}, Convert<fc::RGB2NV21Image<u8, 3, u8, 1>>, "cvt fail from rgb to nv21"},
    {{{PIX_FMT_RGBA, PIX_FMT_NV21}}, Convert<fc::RGB2NV21Image<u8, 4, u8, 1>>, "cvt fail from rgba to nv21"},
    {{{PIX_FMT_RGB24, PIX_FMT_YUV420P}}, Convert<fc::RGB2I420Image<u8, 3, u8, 1>>, "cvt fail from rgb to yuv420p"},
    {{{PIX_FMT_RGBA, PIX_FMT_YUV420P}}, Convert<fc::RGB2I420Image<u8, 4, u8, 1>>, "cvt fail from rgba to yuv420p"},
    {{{PIX_FMT_RGBA, PIX_FMT_RGB24}, {PIX_FMT_BGRA, PIX_FMT_BGR24}},
     Convert<fc::BGRA2BGRImage<u8, 4, u8, 3>>,
     "cvt fail from bgra to bgr or rgba to rgb"},
    {{{PIX_FMT_NV12, PIX_FMT_BGR24}}, Convert<fc::NV122BGRImage<u8, 1, u8, 3>>, "cvt fail from nv12 to bgr"},
    {{{PIX_FMT_NV12, PIX_FMT_BGRA}}, Convert<fc::NV122BGRImage<u8, 1, u8, 4>>, "cvt fail from nv12 to bgra"},
    {{{PIX_FMT_NV12, PIX_FMT_RGB24}}, Convert<fc::NV122RGBImage<u8, 1, u8, 3>>, "cvt fail from nv12 to rgb"},
    {{{PIX_FMT_NV12, PIX_FMT_RGBA}}, Convert<fc::NV122RGBImage<u8, 1, u8, 4>>, "cvt fail from nv12 to rgba"},
    {{{PIX_FMT_NV21, PIX_FMT_BGR24}}, Convert<fc::NV212BGRImage<u8, 1, u8, 3>>, "cvt fail from nv21 to bgr"},
    {{{PIX_FMT_NV21, PIX_FMT_BGRA}}, Convert<fc::NV212BGRImage<u8, 1, u8, 4>>, "cvt fail from nv21 to bgra"},
    {{{PIX_FMT_NV21, PIX_FMT_RGB24}}, Convert<fc::NV212RGBImage<u8, 1, u8, 3>>, "cvt fail from nv21 to rgb"},
    {{{PIX_FMT_NV21, PIX_FMT_RGBA}}, Convert<fc::NV212RGBImage<u8, 1, u8, 4>>, "cvt fail from nv21 to rgba"},
    {{{PIX_FMT_YUV420P, PIX_FMT_BGR24}}, Convert<fc::I4202BGRImage<u8, 1, u8, 3>>, "cvt fail from yuv420p to bgr"},
    {{{PIX_FMT_YUV420P, PIX_FMT_BGRA}}, Convert<fc::I4202BGRImage<u8, 1, u8, 4>>, "cvt fail from yuv420p to bgra"},
    {{{PIX_FMT_YUV420P, PIX_FMT_RGB24}}, Convert<fc::I4202RGBImage<u8, 1, u8, 3>>, "cvt fail from yuv420p to rgb"},
    {{{PIX_FMT_YUV420P, PIX_FMT_RGBA}}, Convert<fc::I4202RGBImage<u8, 1, u8, 4>>, "cvt fail from yuv420p to rgba"},
    {{{PIX_FMT_RGB24, PIX_FMT_ARGB}, {PIX_FMT_BGR24, PIX_FMT_ABGR}},
     Convert<fc::BGR2ABGRImage<u8, 3, u8, 4>>,
     "cvt fail from bgr24 to abgr or rgb24 to argb"},
    {{{PIX_FMT_ARGB, PIX_FMT_RGB24}, {PIX_FMT_ABGR, PIX_FMT_BGR24}},
     Convert<fc::BGR2ABGRImage<u8, 4, u8, 3>>,
     "cvt fail from abgr to bgr24  or argb to rgb24"},
    {{{PIX_FMT_RGB565, PIX_FMT_BGR24}}, Convert<fc::RGB5652BGRImage<u8, 2, u8, 3>>, "cvt fail from rgb565 to bgr"},
    {{{PIX_FMT_RGB565, PIX_FMT_GRAY8}}, Convert<fc::RGB5652GRAYImage<u8, 2, u8, 1>>, "cvt fail from rgb565 to gray8"},
    {{{PIX_FMT_ABGR, PIX_FMT_GRAY8}}, Convert<fc::ABGR2GRAYImage<u8, 4, u8, 1>>, "cvt fail from abgr to gray8"},
    {{{PIX_FMT_GRAY8, PIX_FMT_ABGR}}, Convert<fc::ABGR2GRAYImage<u8, 1, u8, 4>>, "cvt fail from gray8 to abgr"},
    {{{PIX_FMT_BGR24, PIX_FMT_BGRP24}}, Split, "cvt fail from bgr24 to bgrp24"},
    {{{PIX_FMT_RGB24, PIX_FMT_RGBP24}}, Split, "cvt fail from rgb24 to rgbp24"},
    {{{PIX_FMT_BGRP24, PIX_FMT_BGR24}}, Merge, "cvt fail from bgrp24 to bgr24"},
    {{{PIX_FMT_RGBP24, PIX_FMT_RGB24}}, Merge, "cvt fail from rgbp24 to rgb24"},
};

}  // namespace

// The engine is built once and never destroyed, so the pointers to it in Context and Choice stay
// valid. Tables that are not named, such as flip, normalize and remap, stay empty; a lookup there
// finds nothing and falls to another engine.
const ImageEngine& FastcvCpuEngine() {
  // DEV_CPU must stay first: operations compare the wanted device with that entry and move the
  // images there. `device_side` and `asynchronous` keep their default of false, so Run takes the
  // result as finished when a function returns.
  static const auto& engine = *new ImageEngine{.name = "fastcv_cpu",
                                               .support_devices = {DEV_CPU, DEV_CVFLOW, DEV_NNIE},
                                               .resize = kResize,
                                               .crop = kCrop,
                                               .rotate = kRotate,
                                               .cvt = kCvt,
                                               .warp_affine = kWarpAffine,
                                               .warp_perspective = kWarpPerspective,
                                               .gaussian_blur = kGaussianBlur};
  return engine;
}

}  // namespace sdk_cv
