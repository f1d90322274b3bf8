/*
 * Wraps raw pointers, sizes and strides in Image views and passes them to the imgcore templates,
 * choosing the rounding, border rule and coordinate mapping for each operation. The kernels report
 * no errors, so sizes and pointers must be tested before the call. Strides count elements, not
 * bytes or pixels. The YUV kernels split a frame into luma and chroma and run the one-plane
 * operations on each part. Histogram equalisation is worked out here in full. The kernels share no
 * mutable state.
 */
#include "image/fastcv/geometry.h"

#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "image/imgcore/blur.h"
#include "image/imgcore/instances.h"
#include "image/imgcore/resize.h"
#include "image/imgcore/store.h"
#include "image/imgcore/transfer.h"
#include "image/imgcore/warp.h"
#include "image/imgcore/yuv420.h"

namespace QMT::fastcv {

using imgcore::Border;
using imgcore::Image;

namespace {

// Float output keeps computed values as they are, and other types have them rounded. The choice
// follows the output type, so bytes warped into floats keep their fractions.
template <class T>
using StoreOf = std::conditional_t<std::is_same_v<T, float>, imgcore::AsIs, imgcore::Rounded>;

// Positions far outside are brought near, and undefined ones to 0.
struct NearPerspective {
  // Borrowed from the caller, so the matrix must outlive the warp.
  const float* m;
  float width, height;

  // Computes a run of count source positions, starting at x in output row y, and then limits them
  // in place.
  void operator()(int x, int y, int count, imgcore::Positions* positions) const {
    imgcore::Perspective{m}(x, y, count, positions);
    // NaN is the one value unequal to itself, and it must be replaced first because clamp would
    // return it unchanged. The limits keep later conversion to int in range, yet stay outside the
    // image. With a width of 640, -2 has neighbours -2 and -1, and 640 has 640 and 641, so a far
    // position still sees nothing but border.
    const auto limit = [](float value, float size) { return std::clamp(value == value ? value : 0, -2.f, size); };
    for (int i = 0; i < count; ++i) {
      positions->x[i] = limit(positions->x[i], width);
      positions->y[i] = limit(positions->y[i], height);
    }
  }
};

}  // namespace

template <class Tin, int Cin, class Tout, int Cout, int C>
void armImageCrop(int top, int left, int inStride, const Tin* in, int outHeight, int outWidth, int outStride, Tout* out,
                  float scale) {
  // left counts pixels and inStride counts elements, so only left is multiplied by C. With top 2,
  // left 5, a stride of 1920 and three channels, the offset is 3840 + 15 = 3855. ptrdiff_t keeps
  // the product out of int.
  const Tin* start = in + ptrdiff_t{top} * inStride + ptrdiff_t{C} * left;
  // The source view has the size of the crop but the stride of the full image, so cropping needs
  // no copy of its own.
  imgcore::ScaleRows<C>(Image<const Tin>{outHeight, outWidth, inStride, start},
                        Image<Tout>{outHeight, outWidth, outStride, out}, scale);
}

template <class Tin, int Cin, class Tout, int Cout, int C>
void armResizeLinear(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight, int outWidth, int outStride,
                     Tout* out) {
  imgcore::ResizeTwoTap<imgcore::Linear>(Image<const Tin>{inHeight, inWidth, inStride, in},
                                         Image<Tout>{outHeight, outWidth, outStride, out}, C);
}

template <class Tin, int Cin, class Tout, int Cout, int C>
void armResizeNearestPoint(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight, int outWidth,
                           int outStride, Tout* out) {
  imgcore::ResizeNearest<C>(Image<const Tin>{inHeight, inWidth, inStride, in},
                            Image<Tout>{outHeight, outWidth, outStride, out});
}

// Averages over an area are seldom whole numbers, hence the store rule that rounds for integer
// output.
template <class Tin, int Cin, class Tout, int Cout, int C>
void armResizeArea(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight, int outWidth, int outStride,
                   Tout* out) {
  imgcore::ResizeArea(Image<const Tin>{inHeight, inWidth, inStride, in},
                      Image<Tout>{outHeight, outWidth, outStride, out}, C, StoreOf<Tout>());
}

// The weights are built anew from kernelSize and sigma on each call. Neighbours beyond the edge
// come from mirrored pixels, so no border value is needed.
template <class T, int Cin, int Cout, int C>
void armGaussianBlur(int height, int width, int inStride, const T* in, int kernelSize, float sigma, int outStride,
                     T* out) {
  imgcore::Blur(Image<const T>{height, width, inStride, in}, Image<T>{height, width, outStride, out}, C,
                imgcore::GetGaussianKernel(kernelSize, sigma), imgcore::Mirror::kReflect101);
}

template <class T, int Cin, int Cout, int C>
void armRotateNx90degree(int inHeight, int inWidth, int inStride, const T* in, int outHeight, int outWidth,
                         int outStride, T* out, int degree) {
  imgcore::Rotate<C>(Image<const T>{inHeight, inWidth, inStride, in}, Image<T>{outHeight, outWidth, outStride, out},
                     degree);
}

// inHeight and outHeight count all rows of the frame, chroma included. A layout other than 0 or 1
// writes nothing.
template <class T>
void armRotateNx90degree_YUV420(int inHeight, int inWidth, int inStride, const T* in, int outHeight, int outWidth,
                                int outStride, T* out, int degree, int layout) {
  const Image<const T> luma{LumaRows(inHeight), inWidth, inStride, in};
  const Image<T> turned{LumaRows(outHeight), outWidth, outStride, out};
  const int height = luma.height / 2, width = inWidth / 2, turned_height = turned.height / 2,
            turned_width = outWidth / 2;
  // Leaves before chroma addresses are formed or buffers allocated for an empty frame.
  if (luma.Empty() || turned.Empty()) return;
  if (layout == 0) {
    imgcore::Rotate<1>(luma, turned, degree);
    // The chroma pairs start in the row right after the luma, which is one past the end of the
    // luma view but still inside the frame. Rotating with two channels moves each pair as a unit.
    imgcore::Rotate<2>(Image<const T>{height, width, inStride, luma.Row(luma.height)},
                       Image<T>{turned_height, turned_width, outStride, turned.Row(turned.height)}, degree);
  } else if (layout == 1) {
    // Each stride row holds two chroma rows side by side, but Rotate needs a view with one fixed
    // stride. Every plane is therefore gathered into a dense buffer, turned there and spread out
    // again.
    const auto from = imgcore::PlanesTwoToARow(luma.height, inWidth, inStride, in);
    const auto to = imgcore::PlanesTwoToARow(turned.height, outWidth, outStride, out);
    // Both buffers serve U first and then V, as the two planes have the same size.
    std::vector<T> plane(size_t(height) * width), result(size_t(turned_height) * turned_width);
    imgcore::Rotate<1>(luma, turned, degree);
    for (const auto& [u_or_v, out_plane] : {std::pair{from.u, to.u}, std::pair{from.v, to.v}}) {
      for (int y = 0; y < height; ++y) std::copy_n(u_or_v.Row(y), width, &plane[size_t(y) * width]);
      // The result buffer starts with the current output, because all of it is copied back below.
      // A pixel that Rotate did not write would thus keep its old value.
      for (int y = 0; y < turned_height; ++y)
        std::copy_n(out_plane.Row(y), turned_width, &result[size_t(y) * turned_width]);
      imgcore::Rotate<1>(Image<const T>{height, width, width, plane.data()},
                         Image<T>{turned_height, turned_width, turned_width, result.data()}, degree);
      for (int y = 0; y < turned_height; ++y)
        std::copy_n(&result[size_t(y) * turned_width], turned_width, out_plane.Row(y));
    }
  }
}

// One inStride applies to all C planes. Likewise, armSplitChannels writes all its planes with one
// outStride.
template <class T, int C>
void armMergeChannels(int height, int width, int inStride, const T* const* planes, int outStride, T* out) {
  imgcore::Merge<C>(planes, inStride, Image<T>{height, width, outStride, out});
}

template <class T, int C>
void armSplitChannels(int height, int width, int inStride, const T* in, int outStride, T* const* planes) {
  imgcore::Split<C>(Image<const T>{height, width, inStride, in}, outStride, planes);
}

template <class T, int Cin, int Cout, int C>
void armWarpAffineNearestPoint(int inHeight, int inWidth, int inStride, const T* in, int outHeight, int outWidth,
                               int outStride, T* out, const float* matrix) {
  // Zero in every channel, used for output pixels whose source position lies outside the image.
  constexpr T kOutside[C] = {};
  imgcore::WarpNearest<C>(Image<const T>{inHeight, inWidth, inStride, in},
                          Image<T>{outHeight, outWidth, outStride, out}, imgcore::Affine<imgcore::NearestSteps>{matrix},
                          Border::kConstant, kOutside);
}

template <class T, int Cin, int Cout, int C>
void armWarpAffineLinear(int inHeight, int inWidth, int inStride, const T* in, int outHeight, int outWidth,
                         int outStride, T* out, const float* matrix, int borderMode) {
  using Part = std::conditional_t<std::is_same_v<T, float>, float, int32_t>;
  using Blend = std::conditional_t<std::is_same_v<T, float>, imgcore::ShareBlend, imgcore::ByteShareBlend>;
  // The outside value has the type the blend works in, which is int32_t for byte pixels and float
  // for float pixels, not the stored type.
  constexpr Part kOutside[C] = {};
  // Border mode 5 selects the transparent border, and every other value falls back to constant
  // zeros.
  imgcore::WarpLinear<C, Part>(Image<const T>{inHeight, inWidth, inStride, in},
                               Image<T>{outHeight, outWidth, outStride, out},
                               imgcore::Affine<imgcore::LinearSteps>{matrix}, Blend(),
                               borderMode == 5 ? Border::kTransparent : Border::kConstant, kOutside);
}

template <class Tin, class Tout, int Cin, int Cout, int C>
void armWarpPespectiveNearestPoint(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight, int outWidth,
                                   int outStride, Tout* out, const float* matrix) {
  // The width comes before the height here, while Image takes the height first. Swapping them
  // would still compile and would limit x by the wrong side.
  const NearPerspective source{matrix, static_cast<float>(inWidth), static_cast<float>(inHeight)};
  // Positions are limited before they are rounded to whole pixels. Replicating the edge needs no
  // border colour, hence the null pointer.
  imgcore::WarpNearest<C, Tin, Tout>({inHeight, inWidth, inStride, in}, {outHeight, outWidth, outStride, out},
                                     imgcore::NearestTo<NearPerspective, imgcore::RoundToEven>{source, {}},
                                     Border::kReplicate, nullptr);
}

// Common body of the linear perspective warps. A null border repeats the edge pixels; otherwise
// border must supply one float per channel. Blending is done in float, and StoreOf decides whether
// the result is rounded.
template <class Tin, class Tout, int C>
void WarpPerspectiveOnto(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight, int outWidth,
                         int outStride, Tout* out, const float* matrix, const float* border) {
  const NearPerspective source{matrix, static_cast<float>(inWidth), static_cast<float>(inHeight)};
  imgcore::WarpLinear<C, float>(
      Image<const Tin>{inHeight, inWidth, inStride, in}, Image<Tout>{outHeight, outWidth, outStride, out},
      imgcore::Around<NearPerspective, imgcore::Floor>{source, {}}, imgcore::FusedBlend<StoreOf<Tout>>(),
      border ? Border::kConstant : Border::kReplicate, border);
}

template <class Tin, class Tout, int Cin, int Cout, int C>
void armWarpPespectiveLinear(int inHeight, int inWidth, int inStride, const Tin* in, int outHeight, int outWidth,
                             int outStride, Tout* out, const float* matrix) {
  WarpPerspectiveOnto<Tin, Tout, C>(inHeight, inWidth, inStride, in, outHeight, outWidth, outStride, out, matrix,
                                    nullptr);
}

template <class T>
void armWarpPespectiveLinear_NV12(int inHeight, int inWidth, int inStride, const T* in, int outHeight, int outWidth,
                                  int outStride, T* out, const float* matrix) {
  const int inLuma = LumaRows(inHeight), outLuma = LumaRows(outHeight);
  // Chroma pixel (x, y) belongs to luma pixel (2x, 2y), and the source position found there must
  // be halved. Putting 2x and 2y into the matrix and halving the numerators leaves m[0], m[1],
  // m[3] and m[4] unchanged, halves the shifts and doubles m[6] and m[7]. A luma shift of 8
  // becomes a chroma shift of 4.
  const float* m = matrix;
  // A chroma pixel lies at half the position of its first luma pixel.
  const float chroma[9] = {m[0], m[1], m[2] / 2, m[3], m[4], m[5] / 2, 2 * m[6], 2 * m[7], m[8]};
  WarpPerspectiveOnto<T, T, 1>(inLuma, inWidth, inStride, in, outLuma, outWidth, outStride, out, matrix, nullptr);
  // The pairs start after inLuma full strides: with 480 rows of stride 640, that is element
  // 307200. Half the width with two channels keeps the same stride.
  WarpPerspectiveOnto<T, T, 2>(inLuma / 2, inWidth / 2, inStride, in + ptrdiff_t{inLuma} * inStride, outLuma / 2,
                               outWidth / 2, outStride, out + ptrdiff_t{outLuma} * outStride, chroma, nullptr);
}

template <class T>
void armWarpPespectiveLinear_NV21(int inHeight, int inWidth, int inStride, const T* in, int outHeight, int outWidth,
                                  int outStride, T* out, const float* matrix) {
  // Both chroma channels are blended with the same weights, so swapping U and V changes nothing in
  // the work.
  armWarpPespectiveLinear_NV12(inHeight, inWidth, inStride, in, outHeight, outWidth, outStride, out, matrix);
}

// Counts the levels, builds a table that spreads them over 0 to 255, and maps each pixel through
// it.
void armEqualizeHist(int height, int width, int inStride, const uint8_t* in, int outStride, uint8_t* out) {
  // Needed for the search for the lowest level below: without any pixels all counts are zero, and
  // it would run past the end of the array.
  if (height < 1 || width < 1) return;
  const Image<const uint8_t> source{height, width, inStride, in};
  // Four counts side by side, so that equal neighbours do not wait for each other.
  std::array<std::array<uint32_t, 256>, 4> counts{};
  for (int y = 0; y < height; ++y) {
    const uint8_t* row = source.Row(y);
    int x = 0;
    // With a width of 10, this loop takes pixels 0 to 7 and the next one counts 8 and 9 into the
    // first table.
    for (; x + 4 <= width; x += 4)
      for (int i = 0; i < 4; ++i) ++counts[i][row[x + i]];
    for (; x < width; ++x) ++counts[0][row[x]];
  }
  std::array<int64_t, 256> count{};
  for (const auto& part : counts) std::transform(part.begin(), part.end(), count.begin(), count.begin(), std::plus<>());
  const int64_t pixels = int64_t{height} * width;
  size_t lowest = 0;
  while (count[lowest] == 0) ++lowest;

  std::array<uint8_t, 256> table{};
  // With a single level, the divisor below would be zero. Such an image keeps its level, so one
  // filled with 77 stays 77.
  if (count[lowest] == pixels) {
    table[lowest] = static_cast<uint8_t>(lowest);
  } else {
    // The lowest level is left out of the sum and maps to 0, the table's initial value. For pixels
    // 10, 10, 20 and 30 the scale is 255 / 2 = 127.5, so 20 becomes 128 and 30 becomes 255.
    const float scale = 255.0f / static_cast<float>(pixels - count[lowest]);
    int64_t sum = 0;
    for (size_t level = lowest + 1; level < table.size(); ++level) {
      sum += count[level];
      // The limit of 255 guards the cast: float rounding in the product must not carry the top
      // level past a byte.
      table[level] = static_cast<uint8_t>(std::min(255.0f, std::rint(static_cast<float>(sum) * scale)));
    }
  }
  // Writing starts after the whole table is built, so the output may be the input itself with the
  // same stride.
  for (int y = 0; y < height; ++y)
    std::transform(source.Row(y), source.Row(y) + width, out + ptrdiff_t{y} * outStride,
                   [&](uint8_t level) { return table[level]; });
}

// The entry points call these kernels with the same pixel types and channel counts, so a
// combination added there needs its kernels instantiated here as well, or linking fails.
#define INTERLEAVED(T, C)                           \
  INSTANTIATE(armImageCrop<T, C, T, C, C>)          \
  INSTANTIATE(armResizeLinear<T, C, T, C, C>)       \
  INSTANTIATE(armResizeNearestPoint<T, C, T, C, C>) \
  INSTANTIATE(armResizeArea<T, C, T, C, C>)         \
  INSTANTIATE(armRotateNx90degree<T, C, C, C>)
FOR_ALL_PIXELS(INTERLEAVED)

#define FILTERS_AND_WARPS(T, C)                      \
  INSTANTIATE(armGaussianBlur<T, C, C, C>)           \
  INSTANTIATE(armWarpAffineNearestPoint<T, C, C, C>) \
  INSTANTIATE(armWarpAffineLinear<T, C, C, C>)       \
  PERSPECTIVE_WARPS(T, T, C)
#define PERSPECTIVE_WARPS(Tin, Tout, C)                          \
  INSTANTIATE(armWarpPespectiveNearestPoint<Tin, Tout, C, C, C>) \
  INSTANTIATE(armWarpPespectiveLinear<Tin, Tout, C, C, C>)       \
  INSTANTIATE(WarpPerspectiveOnto<Tin, Tout, C>)
FOR_GRAY_AND_COLOUR_PIXELS(FILTERS_AND_WARPS)
PERSPECTIVE_WARPS(uint8_t, float, 1)

#define PLANES(T, C)                  \
  INSTANTIATE(armMergeChannels<T, C>) \
  INSTANTIATE(armSplitChannels<T, C>)
FOR_COLOUR_PIXELS(PLANES)

INSTANTIATE(armRotateNx90degree_YUV420<uint8_t>)
INSTANTIATE(armWarpPespectiveLinear_NV12<uint8_t>)
INSTANTIATE(armWarpPespectiveLinear_NV21<uint8_t>)

}  // namespace QMT::fastcv
