// The portable engine: the kernels of vrkcv/. An operation runs on it only when the context says so.
#include <algorithm>
#include <cstring>
#include <type_traits>

#include "base/half.h"
#include "image/sdk_cv/engine.h"
#include "image/sdk_cv/planes.h"
#include "image/sdk_cv/runs.h"
#include "image/vrkcv/colour.h"
#include "image/vrkcv/filters.h"

namespace sdk_cv {
namespace {

namespace arm = vrk::cv::arm;
using u8 = unsigned char;

// Turns a raw colour kernel into a function of two images, so that a row of kCvt can name it. The
// kernel is a template argument, which leaves nothing to carry at run time. Strides are in bytes,
// which for u8 are also elements. The size is taken from the input alone, so both sides must have
// equal rows and columns.
template <void (*kKernel)(int height, int width, int in_stride, const u8* in, int out_stride, u8* out)>
int Convert(const IMat& in, IMat& out) {
  // A kernel sees one image. The number of images comes from the input, so the output must hold at
  // least as many.
  for (int i = 0; i < in.Number(); ++i) {
    kKernel(in.Rows(), in.Cols(), in.Steps()[1], in.Data(i), out.Steps()[1], out.Data(i));
  }
  return 0;
}

// Converts an image as one run of numbers, without regard to rows or channels. The count is the
// bytes from image to image over the input element: 2 rows of 3 pixels with 3 floats are 72 bytes,
// so 18 values, which fill 36 bytes of halves.
template <class In, class Out, void (*kConvert)(const In* in, Out* out, uint64_t count)>
int ConvertType(const IMat& in, IMat& out) {
  // Padding at the end of a row would be counted and converted like values, and all later rows
  // would land at the wrong place in the output.
  base::Check(in.Contiguous(), "in.Contiguous()");
  base::Check(out.Contiguous(), "out.Contiguous()");
  for (int i = 0; i < in.Number(); ++i) kConvert(in.Data<In>(i), out.Data<Out>(i), in.Steps()[0] / sizeof(In));
  return 0;
}

// Calls a kernel of the usual shape: size, stride and data of the input, the same of the output,
// then its own arguments. type_identity_t keeps the extra arguments out of the deduction, so their
// types come from the kernel's signature and the values given are converted to them.
template <class T, class... Args>
int Call(void (*kernel)(int, int, int, const T*, int, int, int, T*, Args...), const Plane& from, const Plane& to,
         std::type_identity_t<Args>... args) {
  // As() turns the byte step into elements: a row of 640 pixels with 3 floats has 7680 bytes and a
  // stride of 1920. The width stays in pixels, because the kernel knows the channels from its
  // template arguments.
  const auto in = from.As<const T>();
  const auto out = to.As<T>();
  kernel(in.height, in.width, static_cast<int>(in.stride), in.data, out.height, out.width, static_cast<int>(out.stride),
         out.data, args...);
  // 0 lets ForPlanes go on to the next plane; another value would end the loop.
  return 0;
}

// Chroma planes get their size by integer division, so an odd size would lose a row or column: 5
// luma rows leave 2 chroma rows. Other layouts may have odd sizes.
void CheckSubsampled(const IMat& in, const IMat& out) {
  if (InfoOf(in.Format()).layout == PixelLayout::kSubsampled) CheckEvenSizes(in, out);
}

// Scales plane by plane. No factor is passed on: the kernel has the sizes of both planes to work
// with, so NV12 from 640x480 to 320x240 takes its chroma from 320x240 pairs to 160x120.
int Resize(const IMat& in, IMat& out, InterpType interp) {
  CheckSubsampled(in, out);
  // The choice below asks only for INTERP_AREA and takes linear otherwise, so without this check
  // an unknown method would run as linear.
  base::Check(interp == INTERP_BILINEAR || interp == INTERP_AREA, "!\"unregistered interpolation method\"");
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    // WithType and not WithColourType, since the chroma of NV12 and NV21 has two channels, which
    // WithColourType would treat as four.
    return WithType(from, [&]<class T, int C>() {
      return Call(interp == INTERP_AREA ? arm::ResizeArea<T, C> : arm::ResizeLinear<T, C>, from, to);
    });
  });
}

// The size of the window is that of the output; the arguments give its corner alone. In chroma
// planes the corner is halved: left 10 becomes column 5, and so does left 11, the chroma sample
// which those two luma columns share.
int Crop(const IMat& in, IMat& out, int left, int top) {
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int k) {
    return WithType(
        from, [&]<class T, int C>() { return Call(arm::Crop<T, C>, from, to, InPlane(left, k), InPlane(top, k), 1); });
  });
}

// Chroma turns in the same way as luma, so the planes can be handled one by one. The output must
// already have its final shape: for 90 and 270 degrees rows and columns change places, so 640x480
// needs 480x640.
int Rotate(const IMat& in, IMat& out, int degree) {
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    return WithType(from, [&]<class T, int C>() { return Call(arm::RotateNx90degree<T, C>, from, to, degree); });
  });
}

// Works in place on the second image and ignores the first, which is there for the signature of
// the table. The pixels must therefore be in `image` before the call.
int Flip(const IMat&, IMat& image, bool horizontal) {
  return ForPlanes(image, image, [&](const Plane& plane, const Plane&, int) {
    return WithType(plane, [&]<class T, int C>() {
      const auto [height, width, stride, data] = plane.As<T>();
      // Source and target are the same memory with the same stride.
      arm::Flip<T, C>(height, width, static_cast<int>(stride), data, static_cast<int>(stride), data, horizontal);
      return 0;
    });
  });
}

// Border modes and the border types of the kernels have the same numbers.
vrk::cv::BorderType BorderTypeOf(BorderMode mode) {
  // Two steps: the first refuses BORDER_MAX and above, the second negative numbers and those
  // between 5 and BORDER_MAX other than BORDER_TRANSPARENT. After that the cast cannot produce a
  // number outside the accepted ones.
  base::Check(mode < BORDER_MAX, "border_mode < BORDER_MAX");
  base::Check((mode >= 0 && mode <= 5) || mode == BORDER_TRANSPARENT, "map::at");
  return static_cast<vrk::cv::BorderType>(mode);
}

// The callers test for INTERP_BILINEAR and otherwise use the nearest point, so this check keeps
// other methods from running as nearest point unnoticed.
void CheckPointOrLinear(InterpType interp) {
  base::Check(interp == INTERP_NEAREST_POINT || interp == INTERP_BILINEAR, "!\"unregistered interpolation method\"");
}

// The first component serves all channels.
template <class T>
T BorderValue(const Vec<double, 4>& value) {
  // For bytes the value wraps and is not clamped at the top: 256 gives 0, not 255. Floats keep
  // their value. Both branches are compiled for each T, hence the casts to T.
  return std::is_same_v<T, float> ? static_cast<T>(value[0]) : static_cast<T>(LowByte(value[0]));
}

// Serves both kinds of matrix. The matrix is applied to a plane as it is, without scaling for
// half-sized chroma, so the tables give this function single-plane formats only; NV12 and NV21 go
// through WarpPerspectiveNv.
template <bool kPerspective>
int Warp(const IMat& in, IMat& out, const Matx<float, 3, 3>& matrix, InterpType interp, BorderMode border_mode,
         const Vec<double, 4>& border_value) {
  // Border and interpolation are checked before the first plane, so a refused request leaves the
  // output untouched.
  const auto border = BorderTypeOf(border_mode);
  CheckPointOrLinear(interp);
  const bool linear = interp == INTERP_BILINEAR;
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    return WithColourType(from, [&]<class T, int C>() {
      auto kernel = linear ? arm::WarpAffineLinear<T, C> : arm::WarpAffineNearestPoint<T, C>;
      // The affine and perspective kernels have the same signature, so one pointer can hold
      // either. Being a plain `if`, this line is compiled for both values of kPerspective.
      if (kPerspective) kernel = linear ? arm::WarpPerspectiveLinear<T, C> : arm::WarpPerspectiveNearestPoint<T, C>;
      return Call(kernel, from, to, matrix[0].data(), border, BorderValue<T>(border_value));
    });
  });
}

// Warps bytes and writes them as floats.
int WarpPerspectiveToFloat(const IMat& in, IMat& out, const Matx<float, 3, 3>& matrix, InterpType interp,
                           BorderMode border_mode, const Vec<double, 4>& border_value) {
  // The kernels write the element type they read, so the change to floats needs a second pass over
  // a temporary image of the output's size.
  IMat bytes(DEV_CPU, out.Number(), out.Rows(), out.Cols(), PIX_FMT_GRAY8);
  std::memset(bytes.Data(), 0, bytes.ByteSize());  // a transparent border becomes 0
  // The border value goes through bytes too: 300 arrives in the output as 44.0 and -1 as 0.0. The
  // status can be dropped because Warp answers 0 or throws.
  Warp<true>(in, bytes, matrix, interp, border_mode, border_value);
  // Values are copied without scaling: a byte of 200 becomes 200.0, not a fraction of 1.
  ForRuns<u8, float>(bytes, out, [](const u8* from, float* to, size_t count) { std::copy_n(from, count, to); });
  return 0;
}

using NvWarp = decltype(arm::WarpPerspectiveLinear_NV12<u8>);
// Luma and chroma go to the kernel in one call with one matrix, unlike in the functions built on
// ForPlanes. NV12 and NV21 differ only in the kernels given. The border value has no name because
// these kernels take a border type but no value.
template <NvWarp* kNearest, NvWarp* kLinear>
int WarpPerspectiveNv(const IMat& in, IMat& out, const Matx<float, 3, 3>& matrix, InterpType interp,
                      BorderMode border_mode, const Vec<double, 4>&) {
  const auto border = BorderTypeOf(border_mode);
  // Both sides need whole chroma pairs, as PlanesOf halves the rows and columns.
  CheckEvenSizes(in, out);
  CheckPointOrLinear(interp);
  for (int i = 0; i < in.Number(); ++i) {
    // One step serves both planes: 640 luma bytes and 320 chroma pairs of two bytes fill rows of
    // equal length.
    const int step = in.Steps()[1], out_step = out.Steps()[1];
    const PlaneList from = PlanesOf(in, i), to = PlanesOf(out, i);
    (interp == INTERP_BILINEAR ? kLinear : kNearest)(
        in.Rows(), in.Cols(), step, from.planes[0].data, step, from.planes[1].data, out.Rows(), out.Cols(), out_step,
        to.planes[0].data, out_step, to.planes[1].data, matrix[0].data(), border);
  }
  return 0;
}

// Looks up a source position for each output pixel. The same two maps serve all images of the
// batch, and they must hold floats for the whole output plane.
int Remap(const IMat& in, IMat& out, const IMat& map1, const IMat& map2, InterpType interp, BorderMode border_mode,
          const Vec<double, 4>& border_value) {
  const auto border = BorderTypeOf(border_mode);
  CheckPointOrLinear(interp);
  // This concerns the maps, not the images: the kernel gets their bare pointers without a stride,
  // so padded rows would shift the positions from the second row on.
  CheckContiguous(map1, map2);
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    return WithColourType(from, [&]<class T, int C>() {
      // The type is written out because RemapLinear also has a form that takes the channels at run
      // time, used in RemapTensor; assigning to a declared pointer picks the form meant here.
      void (*kernel)(int, int, int, const T*, int, int, int, T*, const float*, const float*, vrk::cv::BorderType, T) =
          arm::RemapNearestPoint<T, C>;
      if (interp == INTERP_BILINEAR) kernel = arm::RemapLinear<T, C>;
      return Call(kernel, from, to, map1.Data<float>(), map2.Data<float>(), border, BorderValue<T>(border_value));
    });
  });
}

// Tensors of floats: images, rows, columns, channels.
int RemapTensor(const IMat& in, IMat& out, const IMat& map1, const IMat& map2, InterpType interp,
                BorderMode border_mode, const Vec<double, 4>& border_value) {
  // Serves tensors, which have no pixel format to derive planes from. The channels are a run-time
  // argument, so their number is not bound to the 1, 3 or 4 of the image kernels.
  const auto border = BorderTypeOf(border_mode);
  base::Check(interp == INTERP_BILINEAR, "!\"Only inter_type == INTERP_BILINEAR is supported currently.\"");
  // The order matters: the number of dimensions is tested before Dim(3) is read.
  base::Check(in.ElemType() == ELEMENT_TYPE_FLOAT && out.ElemType() == ELEMENT_TYPE_FLOAT && in.Dims().size() == 4 &&
                  out.Dims().size() == 4 && in.Dim(3) == out.Dim(3),
              "float tensors of equal channels");
  CheckContiguous(map1, map2);
  for (int i = 0; i < in.Number(); ++i) {
    // Steps are bytes and the kernel counts floats, hence the 4: 100 columns of 5 channels without
    // padding take 2000 bytes, a stride of 500.
    arm::RemapLinear<float>(in.Dim(3), in.Dim(1), in.Dim(2), in.Steps()[1] / 4, in.Data<float>(i), out.Dim(1),
                            out.Dim(2), out.Steps()[1] / 4, out.Data<float>(i), map1.Data<float>(), map2.Data<float>(),
                            border, BorderValue<float>(border_value));
  }
  return 0;
}

// Input and output must have the same size, as the kernel takes one height and width for both. Its
// arguments are in another order than Call expects, so the planes are taken apart by hand.
int GaussianBlur(const IMat& in, IMat& out, int ksize, float sigma, BorderMode border_mode) {
  const auto border = BorderTypeOf(border_mode);
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    return WithColourType(from, [&]<class T, int C>() {
      const auto [height, width, stride, data] = from.As<const T>();
      const auto blurred = to.As<T>();
      arm::GaussianBlur<T, C>(height, width, static_cast<int>(stride), data, ksize, sigma,
                              static_cast<int>(blurred.stride), blurred.data, border);
      return 0;
    });
  });
}

// `measure` fills in the mean and the deviation of every channel.
template <class Measure>
int SubtractAndDivide(const IMat& in, IMat& out, const char* only_interleaved, Measure measure) {
  // Planar images are refused, and so is RGB565: its pixels appear as two separate bytes, which
  // are not channels that could have a mean.
  base::Check(InfoOf(in.Format()).layout == PixelLayout::kInterleaved && in.Format() != PIX_FMT_RGB565,
              only_interleaved);
  return ForPlanes(in, out, [&](const Plane& from, const Plane& to, int) {
    return WithColourType(from, [&]<class T, int C>() {
      const auto image = from.As<const T>();
      // The result is written as floats whatever the input is, so the output needs float elements
      // and as many channels: 1920 bytes of a BGR24 row become 7680.
      const auto result = to.As<float>();
      // Four is the largest channel count WithColourType passes on; with fewer channels the rest
      // stays unset.
      float mean[4], deviation[4];
      // C has to be named because it cannot be deduced from the arguments. The call is made per
      // image, before its output is written, so images of a batch are measured separately.
      measure.template operator()<C>(image, mean, deviation);
      arm::SubDiv<T, C>(image.height, image.width, static_cast<int>(image.stride), image.data,
                        static_cast<int>(result.stride), result.data, mean, deviation, true);
      return 0;
    });
  });
}

// The measure here just copies the given numbers, cut down to float. They follow the order in
// memory: mean[0] belongs to blue in BGR24 and to red in RGB24. With mean 50 and std 25 a value of
// 100 becomes 2.
int Normalize(const IMat& in, IMat& out, const Vec<double, 4>& mean, const Vec<double, 4>& std) {
  return SubtractAndDivide(in, out, "!\"normalizing planar-format image is not implemented by ENGINE_VRKCV\"",
                           [&]<int C>(const auto&, float* m, float* s) {
                             for (int c = 0; c < C; ++c) {
                               m[c] = static_cast<float>(mean[c]);
                               s[c] = static_cast<float>(std[c]);
                             }
                           });
}

// The measure reads the image itself, so two images of a batch can get different means. T is
// deduced without its const from Image<const T>.
int ZscoreNormalize(const IMat& in, IMat& out) {
  return SubtractAndDivide(in, out, "!\"zscore-normalizing planar-format image is not implemented by ENGINE_VRKCV\"",
                           []<int C, class T>(const imgcore::Image<const T>& image, float* m, float* s) {
                             arm::MeanStdDev<T, C>(image.height, image.width, static_cast<int>(image.stride),
                                                   image.data, m, s, 0, nullptr, true);
                           });
}

// Channel c goes to plane c, so the order of the colours is kept and one function serves both BGR
// and RGB.
template <class T>
int Split(const IMat& in, IMat& out) {
  for (int i = 0; i < in.Number(); ++i) {
    const PlaneList planes = PlanesOf(out, i);
    T* to[3];
    for (int c = 0; c < 3; ++c) to[c] = reinterpret_cast<T*>(planes.planes[c].data);
    // In a planar image Steps()[1] leads from plane to plane and Steps()[2] from row to row; in
    // the interleaved input the row step is Steps()[1]. The kernel wants both in elements.
    arm::Split3Channels<T>(in.Rows(), in.Cols(), in.Steps()[1] / int{sizeof(T)}, in.Data<T>(i),
                           out.Steps()[2] / int{sizeof(T)}, to[0], to[1], to[2]);
  }
  return 0;
}

// The reverse of Split, so the steps change sides: Steps()[2] for the planes read, Steps()[1] for
// the interleaved rows written.
template <class T>
int Merge(const IMat& in, IMat& out) {
  for (int i = 0; i < in.Number(); ++i) {
    const PlaneList planes = PlanesOf(in, i);
    const T* from[3];
    for (int c = 0; c < 3; ++c) from[c] = reinterpret_cast<const T*>(planes.planes[c].data);
    arm::Merge3Channels<T>(in.Rows(), in.Cols(), in.Steps()[2] / int{sizeof(T)}, from[0], from[1], from[2],
                           out.Steps()[1] / int{sizeof(T)}, out.Data<T>(i));
  }
  return 0;
}

// Formats whose planes can be resized, turned and flipped without knowing what the channels mean.
// RGB565 is not among them: its two bytes would be handled as separate values, and interpolation
// would mix parts of colours.
constexpr std::initializer_list<PixelFormat> kMovable = {PIX_FMT_GRAY8, PIX_FMT_BGR24,   PIX_FMT_RGB24,  PIX_FMT_ARGB,
                                                         PIX_FMT_RGBA,  PIX_FMT_ABGR,    PIX_FMT_BGRA,   PIX_FMT_NV12,
                                                         PIX_FMT_NV21,  PIX_FMT_YUV420P, PIX_FMT_GRAYF32};
// A table row pairs the formats served with a function. The template arguments after the key are
// the parameters that follow the two images.
constexpr EngineFunction<PixelFormat, InterpType> kResize[] = {{kMovable, Resize}};
constexpr EngineFunction<PixelFormat, int> kRotate[] = {{kMovable, Rotate}};
constexpr EngineFunction<PixelFormat, bool> kFlip[] = {{kMovable, Flip}};
// Has its own list, which is narrower than kMovable: ARGB and RGBA are not in it, so using
// kMovable here would change what the engine accepts.
constexpr EngineFunction<PixelFormat, int, int> kCrop[] = {
    {{PIX_FMT_GRAY8, PIX_FMT_BGR24, PIX_FMT_RGB24, PIX_FMT_ABGR, PIX_FMT_BGRA, PIX_FMT_NV12, PIX_FMT_NV21,
      PIX_FMT_YUV420P, PIX_FMT_GRAYF32},
     Crop}};

// Keyed by input and output format, as a warp may change the format. Here both are equal.
constexpr WarpFunction kWarpAffine[] = {
    {{Same(PIX_FMT_GRAY8), Same(PIX_FMT_BGR24), Same(PIX_FMT_RGB24), Same(PIX_FMT_ARGB), Same(PIX_FMT_RGBA),
      Same(PIX_FMT_ABGR), Same(PIX_FMT_BGRA), Same(PIX_FMT_GRAYF32)},
     Warp<false>}};
// The first row borrows the keys of kWarpAffine, so a format added there is accepted here as well
// and must suit Warp<true>.
constexpr WarpFunction kWarpPerspective[] = {
    {kWarpAffine[0].keys, Warp<true>},
    {{{PIX_FMT_GRAY8, PIX_FMT_GRAYF32}}, WarpPerspectiveToFloat},
    {{Same(PIX_FMT_NV12)},
     WarpPerspectiveNv<arm::WarpPerspectiveNearestPoint_NV12<u8>, arm::WarpPerspectiveLinear_NV12<u8>>},
    {{Same(PIX_FMT_NV21)},
     WarpPerspectiveNv<arm::WarpPerspectiveNearestPoint_NV21<u8>, arm::WarpPerspectiveLinear_NV21<u8>>},
};

// No 4:2:0 formats: GaussianBlur uses WithColourType, which has no case for chroma pairs.
constexpr EngineFunction<PixelFormat, int, float, BorderMode> kGaussianBlur[] = {
    {{PIX_FMT_GRAY8, PIX_FMT_BGR24, PIX_FMT_RGB24, PIX_FMT_ARGB, PIX_FMT_RGBA, PIX_FMT_ABGR, PIX_FMT_BGRA, PIX_FMT_BGRF,
      PIX_FMT_RGBF},
     GaussianBlur}};
// PIX_FMT_NONE is the key of plain tensors and leads to RemapTensor.
constexpr EngineFunction<PixelFormat, const IMat&, const IMat&, InterpType, BorderMode, const Vec<double, 4>&>
    kRemap[] = {
        {{PIX_FMT_NONE}, RemapTensor},
        {{PIX_FMT_GRAY8, PIX_FMT_BGR24, PIX_FMT_RGB24, PIX_FMT_ARGB, PIX_FMT_RGBA, PIX_FMT_ABGR, PIX_FMT_BGRA}, Remap}};
// Keyed by element type, so the table cannot tell layouts apart; SubtractAndDivide therefore
// checks the layout itself.
constexpr EngineFunction<ElementType, const Vec<double, 4>&, const Vec<double, 4>&> kNormalize[] = {
    {{ELEMENT_TYPE_UINT8, ELEMENT_TYPE_FLOAT}, Normalize}};
constexpr EngineFunction<ElementType> kZscoreNormalize[] = {
    {{ELEMENT_TYPE_UINT8, ELEMENT_TYPE_FLOAT}, ZscoreNormalize}};

// Keys are (from, to). Pairs share a kernel where just the position of channels counts: RGB24 to
// RGBA uses BGR2BGRA, since three channels keep their order and a fourth is added. This does not
// hold where colours are weighted, as for grey or YUV, so a kernel must not be reused there with
// red and blue exchanged. The numbers after u8 are values per pixel, with 1 for 4:2:0 and 2 for
// RGB565.
constexpr EngineFunction<FormatPair> kCvt[] = {
    {{{PIX_FMT_GRAY8, PIX_FMT_BGR24}, {PIX_FMT_GRAY8, PIX_FMT_RGB24}}, Convert<arm::GRAY2BGR<u8, 1, 3>>},
    {{{PIX_FMT_GRAY8, PIX_FMT_BGRA}}, Convert<arm::GRAY2BGRA<u8, 1, 4>>},
    {{{PIX_FMT_GRAY8, PIX_FMT_RGBA}}, Convert<arm::GRAY2RGBA<u8, 1, 4>>},
    {{{PIX_FMT_BGR24, PIX_FMT_GRAY8}}, Convert<arm::BGR2GRAY<u8, 3, 1>>},
    {{{PIX_FMT_BGRA, PIX_FMT_GRAY8}}, Convert<arm::BGRA2GRAY<u8, 4, 1>>},
    {{{PIX_FMT_BGR24, PIX_FMT_RGB24}}, Convert<arm::BGR2RGB<u8, 3, 3>>},
    {{{PIX_FMT_RGB24, PIX_FMT_BGR24}}, Convert<arm::RGB2BGR<u8, 3, 3>>},
    {{{PIX_FMT_BGR24, PIX_FMT_RGBA}}, Convert<arm::BGR2RGBA<u8, 3, 4>>},
    {{{PIX_FMT_RGB24, PIX_FMT_BGRA}}, Convert<arm::RGB2BGRA<u8, 3, 4>>},
    {{{PIX_FMT_BGRA, PIX_FMT_RGB24}}, Convert<arm::BGRA2RGB<u8, 4, 3>>},
    {{{PIX_FMT_RGBA, PIX_FMT_BGR24}}, Convert<arm::RGBA2BGR<u8, 4, 3>>},
    {{{PIX_FMT_BGRA, PIX_FMT_RGBA}}, Convert<arm::BGRA2RGBA<u8, 4, 4>>},
    {{{PIX_FMT_RGBA, PIX_FMT_BGRA}}, Convert<arm::RGBA2BGRA<u8, 4, 4>>},
    {{{PIX_FMT_BGR24, PIX_FMT_NV12}}, Convert<arm::BGR2NV12<u8, 3, 1>>},
    {{{PIX_FMT_BGRA, PIX_FMT_NV12}}, Convert<arm::BGRA2NV12<u8, 4, 1>>},
    {{{PIX_FMT_BGR24, PIX_FMT_NV21}}, Convert<arm::BGR2NV21<u8, 3, 1>>},
    {{{PIX_FMT_BGRA, PIX_FMT_NV21}}, Convert<arm::BGRA2NV21<u8, 4, 1>>},
    {{{PIX_FMT_BGR24, PIX_FMT_YUV420P}}, Convert<arm::BGR2I420<u8, 3, 1>>},
    {{{PIX_FMT_BGRA, PIX_FMT_YUV420P}}, Convert<arm::BGRA2I420<u8, 4, 1>>},
    {{{PIX_FMT_BGR24, PIX_FMT_BGRA}}, Convert<arm::BGR2BGRA<u8, 3, 4>>},
    {{{PIX_FMT_RGB24, PIX_FMT_RGBA}}, Convert<arm::BGR2BGRA<u8, 3, 4>>},
    {{{PIX_FMT_RGB24, PIX_FMT_NV12}}, Convert<arm::RGB2NV12<u8, 3, 1>>},
    {{{PIX_FMT_RGBA, PIX_FMT_NV12}}, Convert<arm::RGBA2NV12<u8, 4, 1>>},
    {{{PIX_FMT_RGB24, PIX_FMT_NV21}}, Convert<arm::RGB2NV21<u8, 3, 1>>},
    {{{PIX_FMT_RGBA, PIX_FMT_NV21}}, Convert<arm::RGBA2NV21<u8, 4, 1>>},
    {{{PIX_FMT_RGB24, PIX_FMT_YUV420P}}, Convert<arm::RGB2I420<u8, 3, 1>>},
    {{{PIX_FMT_RGBA, PIX_FMT_YUV420P}}, Convert<arm::RGBA2I420<u8, 4, 1>>},
    {{{PIX_FMT_BGRA, PIX_FMT_BGR24}}, Convert<arm::BGRA2BGR<u8, 4, 3>>},
    {{{PIX_FMT_RGBA, PIX_FMT_RGB24}}, Convert<arm::BGRA2BGR<u8, 4, 3>>},
    {{{PIX_FMT_NV12, PIX_FMT_BGR24}}, Convert<arm::NV122BGR<u8, 1, 3>>},
    {{{PIX_FMT_NV12, PIX_FMT_BGRA}}, Convert<arm::NV122BGRA<u8, 1, 4>>},
    {{{PIX_FMT_NV12, PIX_FMT_RGB24}}, Convert<arm::NV122RGB<u8, 1, 3>>},
    {{{PIX_FMT_NV12, PIX_FMT_RGBA}}, Convert<arm::NV122RGBA<u8, 1, 4>>},
    {{{PIX_FMT_NV21, PIX_FMT_BGR24}}, Convert<arm::NV212BGR<u8, 1, 3>>},
    {{{PIX_FMT_NV21, PIX_FMT_BGRA}}, Convert<arm::NV212BGRA<u8, 1, 4>>},
    {{{PIX_FMT_NV21, PIX_FMT_RGB24}}, Convert<arm::NV212RGB<u8, 1, 3>>},
    {{{PIX_FMT_NV21, PIX_FMT_RGBA}}, Convert<arm::NV212RGBA<u8, 1, 4>>},
    {{{PIX_FMT_YUV420P, PIX_FMT_BGR24}}, Convert<arm::I4202BGR<u8, 1, 3>>},
    {{{PIX_FMT_YUV420P, PIX_FMT_BGRA}}, Convert<arm::I4202BGRA<u8, 1, 4>>},
    {{{PIX_FMT_YUV420P, PIX_FMT_RGB24}}, Convert<arm::I4202RGB<u8, 1, 3>>},
    {{{PIX_FMT_YUV420P, PIX_FMT_RGBA}}, Convert<arm::I4202RGBA<u8, 1, 4>>},
    {{{PIX_FMT_BGR24, PIX_FMT_ABGR}, {PIX_FMT_RGB24, PIX_FMT_ARGB}}, Convert<arm::BGR2ABGR<u8, 3, 4>>},
    {{{PIX_FMT_ABGR, PIX_FMT_BGR24}, {PIX_FMT_ARGB, PIX_FMT_RGB24}}, Convert<arm::ABGR2BGR<u8, 4, 3>>},
    {{{PIX_FMT_RGB565, PIX_FMT_BGR24}}, Convert<arm::RGB5652BGR<u8, 2, 3>>},
    {{{PIX_FMT_RGB565, PIX_FMT_GRAY8}}, Convert<arm::RGB5652GRAY<u8, 2, 1>>},
    {{{PIX_FMT_ABGR, PIX_FMT_GRAY8}}, Convert<arm::ABGR2GRAY<u8, 4, 1>>},
    {{{PIX_FMT_GRAY8, PIX_FMT_ABGR}}, Convert<arm::GRAY2ABGR<u8, 1, 4>>},
    {{{PIX_FMT_BGR24, PIX_FMT_BGRP24}, {PIX_FMT_RGB24, PIX_FMT_RGBP24}}, Split<u8>},
    {{{PIX_FMT_BGRP24, PIX_FMT_BGR24}, {PIX_FMT_RGBP24, PIX_FMT_RGB24}}, Merge<u8>},
    {{{PIX_FMT_BGRF, PIX_FMT_BGRPF}, {PIX_FMT_RGBF, PIX_FMT_RGBPF}}, Split<float>},
    {{{PIX_FMT_BGRPF, PIX_FMT_BGRF}, {PIX_FMT_RGBPF, PIX_FMT_RGBF}}, Merge<float>},
};

// Halves travel as uint16_t bit patterns, not as numbers: 1.0 is 0x3C00.
constexpr EngineFunction<std::pair<ElementType, ElementType>> kCvtType[] = {
    {{{ELEMENT_TYPE_FLOAT, ELEMENT_TYPE_FLOAT16}}, ConvertType<float, uint16_t, FloatArrayToHalf>},
    {{{ELEMENT_TYPE_FLOAT16, ELEMENT_TYPE_FLOAT}}, ConvertType<uint16_t, float, HalfArrayToFloat>},
};

}  // namespace

// Built on the first call and never deleted, so the reference stays valid even while other static
// objects are destroyed at exit. The three devices share the same functions, which work through
// plain memory pointers. The designated members must stay in the order in which ImageEngine
// declares them.
const ImageEngine& VrkcvCpuEngine() {
  static const auto& engine = *new ImageEngine{.name = "dazaz_avi",
                                               .support_devices = {DEV_CPU, DEV_CVFLOW, DEV_NNIE},
                                               .resize = kResize,
                                               .crop = kCrop,
                                               .rotate = kRotate,
                                               .flip = kFlip,
                                               .cvt = kCvt,
                                               .warp_affine = kWarpAffine,
                                               .warp_perspective = kWarpPerspective,
                                               .cvt_type = kCvtType,
                                               .normalize = kNormalize,
                                               .zscore_normalize = kZscoreNormalize,
                                               .gaussian_blur = kGaussianBlur,
                                               .remap = kRemap};
  return engine;
}

}  // namespace sdk_cv
