/*
 * Filters views with separable kernels, and with a median that has its own loop. The Gaussian, box
 * and Sobel filters build taps and pass them through convolveSeparable to Convolve, which does the
 * work with float or wrapping integer sums. Byte images take Gaussian and Sobel taps as
 * fixed-point integers and box taps as floats. Filters of several channels split a pixel into
 * planes, blur those one by one and put them back.
 */
#include "image/sdk_framework/filter.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "base/android_log.h"
#include "base/api_log.h"
#include "base/check.h"
#include "base/numeric.h"
#include "image/imgcore/blur.h"
#include "image/imgcore/instances.h"
#include "image/imgcore/numeric.h"

namespace imgbase {
namespace {

float AddTap(float tap, float value, float sum) { return std::fma(tap, value, sum); }
// Unsigned sums may wrap without undefined behaviour, and negative taps still work: -256 * 10 is
// stored as 2^32 - 2560 and reads as -2560 once it is cast back to signed.
uint32_t AddTap(int32_t tap, uint32_t value, uint32_t sum) { return sum + static_cast<uint32_t>(tap) * value; }

template <class Sum, class T, class Tap, class Store>
void Convolve(const CImageRef<T>& src, CImageRef<T>& dst, const Tap* kx, const Tap* ky, int ksize, Store store) {
  base::Check(src.Width() <= dst.Width() && src.Height() <= dst.Height(),
              "src.Width() <= dst.Width() && src.Height() <= dst.Height()");
  base::Check(ksize < CONV2D_MAX_SIZE, "ksize < CONV2D_MAX_SIZE");
  const int width = src.Width(), height = src.Height(), before = std::max(ksize, 0) / 2;
  if (width < 1 || height < 1) return;
  // The second pass reads up to index width + ksize - 2, so the line has one element to spare. The
  // max keeps the size valid for kernels without taps.
  std::vector<Sum> line(width + std::max(ksize, 1)), sums(width);  // the columns of a row, with room at both ends
  for (int y = 0; y < height; ++y) {
    const auto column = line.begin() + before;
    std::fill(line.begin(), line.end(), Sum{});
    for (int k = 0; k < ksize; ++k) {
      // Clamping the row number repeats the outermost rows. The kernel is not mirrored: ky[0]
      // belongs to the topmost row, and an even size reaches one row further up than down.
      const T* row = src.Row(std::clamp(y - before + k, 0, height - 1));
      for (int x = 0; x < width; ++x) column[x] = AddTap(ky[k], static_cast<Sum>(row[x]), column[x]);
    }
    // Repeats the outermost columns, after the vertical pass so that one value per side is enough.
    std::fill(line.begin(), column, column[0]);
    std::fill(column + width, line.end(), column[width - 1]);
    std::fill(sums.begin(), sums.end(), Sum{});
    for (int k = 0; k < ksize; ++k)
      for (int x = 0; x < width; ++x) sums[x] = AddTap(kx[k], line[x + k], sums[x]);
    // Row y is written after all its source rows were read, which is what lets dst be src.
    std::transform(sums.begin(), sums.end(), dst.Row(y), store);
  }
}

std::vector<int32_t> FixedPoint(const std::vector<float>& taps) {
  std::vector<int32_t> fixed;
  // Taps are rounded one by one, so their sum can differ slightly from 256.
  for (float tap : taps) fixed.push_back(base::Saturate<int32_t>(tap * 256 + 0.5f));
  return fixed;
}

std::vector<float> Gaussian(int width, float sigma) {
  // Stops a huge width before memory is taken for it. A width of 256 passes here but is refused by
  // Convolve.
  base::Check(width <= CONV2D_MAX_SIZE, "width <= CONV2D_MAX_SIZE");
  std::vector<float> taps(std::max(width, 0));
  makeGaussianKernel(taps.data(), width, sigma);
  return taps;
}

// Each of the first `blurred` bytes of a pixel by itself; the others are copied.
template <class P>
void BlurChannels(const CImageRef<P>& src, CImageRef<P>& dst, int width, float sigma, size_t blurred) {
  OwnedImage<uint8_t> channel(src.Width(), src.Height());
  for (size_t c = 0; c < sizeof(P); ++c) {
    channel.CopyChannelFrom(src, static_cast<int>(c), 0);
    // Works in place, so the rows above are blurred already when a row reads them. A separate
    // output plane would change the result.
    if (c < blurred) gaussianBlurImage(channel, channel, width, sigma);
    dst.CopyChannelFrom(channel, 0, static_cast<int>(c));
  }
}

// All sums wrap. The element after the kernel stays 0.
std::vector<uint32_t> SobelKernel(int order, int ksize) {
  const int n = ksize == 1 ? 3 : ksize;
  std::vector<uint32_t> kernel(n + 1);
  // The identity: with size 1, the direction without a derivative is left as it is.
  if (ksize == 1 && order == 0) return {0, 1, 0, 0};
  kernel[0] = 1;
  const int differences = n == 3 ? std::min(order, 2) : order;
  // Each pass convolves with (1, 1). Going down from the end keeps kernel[i - 1] unchanged until
  // it has been used.
  for (int pass = differences; pass < n - 1; ++pass)
    for (int i = n - 1; i > 0; --i) kernel[i] += kernel[i - 1];
  // Each pass convolves with (-1, 1). For order 1 and size 3, the smoothing gives 1 1 0 and this
  // turns it into -1 0 1; order 2 gives 1 -2 1.
  for (int pass = 0; pass < differences; ++pass) {
    for (int i = n - 1; i > 0; --i) kernel[i] = kernel[i - 1] - kernel[i];
    kernel[0] = -kernel[0];
  }
  return kernel;
}

}  // namespace

void convolveSeparable(const CImageRef<float>& src, CImageRef<float>& dst, const float* kx, const float* ky,
                       int ksize) {
  Convolve<float>(src, dst, kx, ky, ksize, [](float sum) { return sum; });
}
void convolveSeparable(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst, const int32_t* kx, const int32_t* ky,
                       int ksize) {
  Convolve<uint32_t>(src, dst, kx, ky, ksize,
                     [](uint32_t sum) { return imgcore::ClampToByte(static_cast<int32_t>(sum) >> 16); });
}
void convolveSeparable(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst, const float* kx, const float* ky,
                       int ksize) {
  Convolve<float>(src, dst, kx, ky, ksize,
                  [](float sum) { return static_cast<uint8_t>(base::Saturate<uint32_t>(sum)); });
}

void makeGaussianKernel(float* out, int n, float sigma) {
  if (n < 1) return;
  // Any sigma up to 1e-6, also a negative one, is replaced: n = 5 gives (2 - 1) * 0.3 + 0.8 = 1.1.
  if (sigma <= 1e-6f) sigma = ((n - 1) * 0.5f - 1) * 0.3f + 0.8f;
  const std::vector<float> taps = imgcore::GetGaussianKernel(n, sigma);
  std::copy(taps.begin(), taps.end(), out);
}

void gaussianBlurImage(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst, int width, float sigma) {
  const std::vector<int32_t> taps = FixedPoint(Gaussian(width, sigma));
  convolveSeparable(src, dst, taps.data(), taps.data(), width);
}
void gaussianBlurImageFloat(const CImageRef<float>& src, CImageRef<float>& dst, int width, float sigma) {
  const std::vector<float> taps = Gaussian(width, sigma);
  convolveSeparable(src, dst, taps.data(), taps.data(), width);
}
template <class P>
void gaussianBlurImageRGB(const CRGBImageRef<P>& src, CRGBImageRef<P>& dst, int width, float sigma) {
  BlurChannels<P>(src, dst, width, sigma, 3);
}
// The header only declares the template, so a further pixel type needs a line here.
INSTANTIATE(gaussianBlurImageRGB<Pixel_BGR_888>)
INSTANTIATE(gaussianBlurImageRGB<Pixel_RGB_888>)
void gaussianBlurImageRGBA(const CRGBAImageRef<Pixel_BGRA_8888>& src, CRGBAImageRef<Pixel_BGRA_8888>& dst, int width,
                           bool fourth, float sigma) {
  BlurChannels<Pixel_BGRA_8888>(src, dst, width, sigma, fourth ? 4 : 3);
}

void boxBlurImage(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst, int width) {
  // The clamp bounds the allocation before Convolve refuses the width. For width 0 the quotient is
  // infinite, but no tap holds it.
  const std::vector<float> taps(std::clamp(width, 0, CONV2D_MAX_SIZE), static_cast<float>(1.0 / width));
  convolveSeparable(src, dst, taps.data(), taps.data(), width);
}

void getSobelKernels(int dx, int dy, int ksize, bool normalize, float* kx, float* ky) {
  if (ksize % 2 == 0 || ksize > 31)
    base::AndroidLog(base::kAndroidInfo, base::kLogTag, "The kernel size must be odd and not larger than 31");
  // The sum is taken in 64 bits, as two large orders could overflow an int.
  base::Check(dx >= 0 && dy >= 0 && int64_t{dx} + dy > 0, "dx >= 0 && dy >= 0 && dx + dy > 0");
  if (ksize < 1 || ksize >= CONV2D_MAX_SIZE) return;
  for (const auto& [order, out] : {std::pair{dx, kx}, std::pair{dy, ky}}) {
    const std::vector<uint32_t> kernel = SobelKernel(order, ksize);
    const int smoothings = static_cast<int>(kernel.size()) - 2 - order;
    // A smoothing pass doubles the sum of the taps. Order 1 with size 5 has 6 - 2 - 1 = 3 of them,
    // so the scale is 1/8.
    const double scale = normalize ? std::ldexp(1.0, -smoothings) : 1;
    float* to = out;
    for (uint32_t tap : kernel) *to++ = static_cast<float>(static_cast<int32_t>(tap) * scale);
  }
}

void sobelImage(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst, int dx, int dy, int ksize) {
  base::Check(dx <= CONV2D_MAX_SIZE && dy <= CONV2D_MAX_SIZE, "dx <= CONV2D_MAX_SIZE && dy <= CONV2D_MAX_SIZE");
  std::vector<float> kx(CONV2D_MAX_SIZE), ky(CONV2D_MAX_SIZE);
  getSobelKernels(dx, dy, ksize, false, kx.data(), ky.data());
  // getSobelKernels returns quietly for these sizes, so the test is repeated and dst stays
  // untouched.
  if (ksize < 1 || ksize >= CONV2D_MAX_SIZE) return;
  // The temporary vectors live until the call returns, so their pointers stay valid.
  convolveSeparable(src, dst, FixedPoint(kx).data(), FixedPoint(ky).data(), ksize == 1 ? 3 : ksize);
}

void medianBlurImage(const CImageRef<uint8_t>& src, CImageRef<uint8_t>& dst, int m) {
  base::Check(m > 0 && m % 2 != 0, "m % 2 != 0");
  base::Check(src.Width() <= dst.Width() && src.Height() <= dst.Height(),
              "src.Width() <= dst.Width() && src.Height() <= dst.Height()");
  std::vector<uint8_t> window(size_t(m) * m);
  // An odd m gives an odd number of values and thus a single middle one: index 4 of 9 for m = 3.
  const auto middle = window.begin() + window.size() / 2;
  for (int y = 0; y < src.Height(); ++y)
    for (int x = 0; x < src.Width(); ++x) {
      // The window is refilled for every pixel, because nth_element leaves it reordered.
      auto to = window.begin();
      for (int i = 0; i < m; ++i) {
        const uint8_t* row = src.Row(std::clamp(y - m / 2 + i, 0, src.Height() - 1));
        for (int j = 0; j < m; ++j) *to++ = row[std::clamp(x - m / 2 + j, 0, src.Width() - 1)];
      }
      std::nth_element(window.begin(), middle, window.end());
      dst.Row(y)[x] = *middle;
    }
}

}  // namespace imgbase
