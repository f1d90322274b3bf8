/*
 * Blurs, measures, normalizes, merges and splits images given as raw pointers with strides.
 * Blurring and the channel kernels wrap their arguments in Image views and leave the pixel work to
 * imgcore, while statistics and normalization loop over the rows here. The kernels share no state
 * and can be called in any order. The macros at the end instantiate the templates, which callers
 * can link to only for those types and channel counts.
 */
#include "image/vrkcv/filters.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <type_traits>
#include <vector>

#include "image/imgcore/blur.h"
#include "image/imgcore/instances.h"
#include "image/imgcore/transfer.h"

namespace vrk::cv::arm {

using imgcore::Image;
using imgcore::Mirror;

// Byte images with a small kernel and the 101 reflection take a single sweep; the remaining
// supported cases go through the general Blur.
template <class T, int C>
void GaussianBlur(int height, int width, int inWidthStride, const T* inData, int kernelSize, float sigma,
                  int outWidthStride, T* outData, BorderType borderType) {
  const std::vector<float> taps = imgcore::GetGaussianKernel(kernelSize, sigma);
  const Image<const T> in{height, width, inWidthStride, inData};
  const Image<T> out{height, width, outWidthStride, outData};
  if (out.Empty()) return;
  if constexpr (sizeof(T) == 1) {
    const bool small = kernelSize == 3 || kernelSize == 5 || kernelSize == 7;
    // Reflection 101 mirrors about the edge pixel without repeating it, so a kernel of 7 reaches
    // from row 0 to row 3 and needs at least 4 rows and 4 columns. Smaller images fall through to
    // the general path.
    if (borderType == BORDER_TYPE_REFLECT_101 && small && std::min(height, width) > kernelSize / 2) {
      if (inData != outData) return imgcore::BlurInOneSweep(in, out, C, taps);
      // In place, the sweep gets a tightly packed copy as its source, so rows already written
      // cannot feed later ones. Only equal pointers are noticed, not buffers that partly overlap.
      // The size_t comes first so that the product is not computed in int.
      std::vector<T> copy(size_t(height) * width * C);
      const Image<T> source{height, width, ptrdiff_t{C} * width, copy.data()};
      imgcore::CopyRows<C>(in, source);
      return imgcore::BlurInOneSweep(source, out, C, taps);
    }
  }
  if (borderType == BORDER_TYPE_REPLICATE) imgcore::Blur(in, out, C, taps, Mirror::kReplicate);
  if (borderType == BORDER_TYPE_REFLECT) imgcore::Blur(in, out, C, taps, Mirror::kReflect);
  if (borderType == BORDER_TYPE_REFLECT_101) imgcore::Blur(in, out, C, taps, Mirror::kReflect101);
}

template <class T, int C>
void MeanStdDev(int height, int width, int inWidthStride, const T* inData, float* mean, float* stddev,
                int maskWidthStride, const unsigned char* mask, bool perChannel) {
  using Sum = std::conditional_t<std::is_same_v<T, float>, double, int64_t>;
  // Byte sums are exact integers: a square is at most 65025, so 64 bits last for about 1.4e14
  // values. Floats are summed in double to limit rounding.
  Sum sums[C] = {}, squares[C] = {};
  int64_t pixels = 0;
  for (ptrdiff_t y = 0; y < height; ++y) {
    const T* pixel = inData + y * inWidthStride;
    for (ptrdiff_t x = 0; x < width; ++x, pixel += C) {
      if (mask && !mask[y * maskWidthStride + x]) continue;
      ++pixels;
      for (int c = 0; c < C; ++c) {
        const Sum value = pixel[c];
        sums[c] += value;
        squares[c] += value * value;
      }
    }
  }
  // Uses the mean of the squares less the square of the mean, divided by the full count: 1 and 3
  // give 10 / 2 - 4 = 1. Rounding can push a tiny variance below 0, hence the test before the
  // root. With no pixel counted the mean is NaN and the deviation 0.
  const auto store = [&](Sum sum, Sum square, double count, int to) {
    const double average = sum / count, variance = square / count - average * average;
    mean[to] = static_cast<float>(average);
    stddev[to] = variance > 0 ? static_cast<float>(std::sqrt(variance)) : 0;
  };
  if (perChannel) {
    for (int c = 0; c < C; ++c) store(sums[c], squares[c], static_cast<double>(pixels), c);
  } else {
    // Pooled statistics count C values per pixel and write only element 0 of each result.
    store(std::accumulate(sums, sums + C, Sum{}), std::accumulate(squares, squares + C, Sum{}),
          static_cast<double>(pixels) * C, 0);
  }
}

template <class T, int C>
void SubDiv(int height, int width, int inWidthStride, const T* inData, int outWidthStride, float* outData,
            const float* mean, const float* stddev, bool perChannel) {
  constexpr double kEpsilon = 1e-6;  // floats by channel go without
  // A single channel takes the path of one pair for all, epsilon included, even for floats.
  perChannel &= C > 1;
  float means[C], factors[C];
  bool unchanged = true;
  for (int c = 0; c < C; ++c) {
    const int from = perChannel ? c : 0;
    means[c] = mean[from];
    // The epsilon keeps a zero deviation finite, with a factor of about 1e6; floats by channel get
    // infinity there.
    factors[c] =
        perChannel && std::is_same_v<T, float> ? 1 / stddev[from] : static_cast<float>(1 / (stddev[from] + kEpsilon));
    // Mean 0 and deviation 1 throughout mean a plain conversion to float, which avoids the factor
    // 0.999999 that the epsilon would bring.
    unchanged &= means[c] == 0 && stddev[from] == 1;
  }
  // The last two pixels of a row of bytes are divided in double precision.
  const ptrdiff_t values = ptrdiff_t{C} * width;
  // The minimum covers rows narrower than two pixels: one pixel of 3 channels gives 3 instead of
  // 6, so the first loop is skipped and the index never starts below 0. Both bounds are multiples
  // of C, which is why i % C is the channel further down.
  const ptrdiff_t divided = perChannel && sizeof(T) == 1 ? std::min<ptrdiff_t>(2 * C, values) : 0;
  for (ptrdiff_t y = 0; y < height; ++y) {
    const T* in = inData + y * inWidthStride;
    float* out = outData + y * outWidthStride;
    if (unchanged) {
      for (ptrdiff_t i = 0; i < values; ++i) out[i] = in[i];
      continue;
    }
    ptrdiff_t i = 0;
    for (; i < values - divided; i += C)
      for (int c = 0; c < C; ++c) out[i + c] = (in[i + c] - means[c]) * factors[c];
    for (; i < values; ++i) {
      const int c = i % C;
      out[i] = static_cast<float>((in[i] - means[c]) / (stddev[c] + kEpsilon));
    }
  }
}

template <class T>
void Merge3Channels(int height, int width, int inWidthStride, const T* inData0, const T* inData1, const T* inData2,
                    int outWidthStride, T* outData) {
  const T* const planes[] = {inData0, inData1, inData2};
  imgcore::Merge<3>(planes, inWidthStride, Image<T>{height, width, outWidthStride, outData});
}
template <class T>
void Merge4Channels(int height, int width, int inWidthStride, const T* inData0, const T* inData1, const T* inData2,
                    const T* inData3, int outWidthStride, T* outData) {
  const T* const planes[] = {inData0, inData1, inData2, inData3};
  imgcore::Merge<4>(planes, inWidthStride, Image<T>{height, width, outWidthStride, outData});
}
template <class T>
void Split3Channels(int height, int width, int inWidthStride, const T* inData, int outWidthStride, T* outData0,
                    T* outData1, T* outData2) {
  T* const planes[] = {outData0, outData1, outData2};
  imgcore::Split<3>(Image<const T>{height, width, inWidthStride, inData}, outWidthStride, planes);
}
template <class T>
void Split4Channels(int height, int width, int inWidthStride, const T* inData, int outWidthStride, T* outData0,
                    T* outData1, T* outData2, T* outData3) {
  T* const planes[] = {outData0, outData1, outData2, outData3};
  imgcore::Split<4>(Image<const T>{height, width, inWidthStride, inData}, outWidthStride, planes);
}

#define INTERLEAVED(T, C)         \
  INSTANTIATE(GaussianBlur<T, C>) \
  INSTANTIATE(MeanStdDev<T, C>)   \
  INSTANTIATE(SubDiv<T, C>)
FOR_GRAY_AND_COLOUR_PIXELS(INTERLEAVED)

#define ELEMENTS(T)              \
  INSTANTIATE(Merge3Channels<T>) \
  INSTANTIATE(Merge4Channels<T>) \
  INSTANTIATE(Split3Channels<T>) \
  INSTANTIATE(Split4Channels<T>)
ELEMENTS(uint8_t)
ELEMENTS(float)

}  // namespace vrk::cv::arm
