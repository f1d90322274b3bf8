/*
 * Checks blurs, median, Sobel and separable convolution on small images. Short rows have results
 * worked out by hand; random images are compared with a plain double sum, or with the gray blur
 * applied to one channel at a time. The kernel builders are tested on their own, and the last test
 * fixes which sizes and arguments throw. Pixels beyond the border repeat the nearest edge pixel,
 * which the expected values rely on.
 */
#include "image/sdk_framework/filter.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "image/imgcore/test_image.h"

namespace {

using namespace imgbase;
using testing::ElementsAre;
using testing::ElementsAreArray;
using Bytes = std::vector<uint8_t>;

// The view points into the image, which must outlive it. Its stride counts bytes and that of
// TestImage counts elements; for uint8_t the two agree, while ExpectConvolution has to multiply by
// sizeof(T).
CImageRef<uint8_t> GrayView(TestImage<uint8_t>& image) {
  return {image.data(), image.width, image.height, image.stride};
}

using Filter = std::function<void(const CImageRef<uint8_t>&, CImageRef<uint8_t>&)>;

// The width must divide the number of values, as the height is their quotient. `values` is a copy
// because the view needs a mutable pointer.
Bytes Apply(const Filter& filter, Bytes values, int width) {
  Bytes out(values.size());
  const int height = static_cast<int>(values.size()) / width;
  CImageRef<uint8_t> src(values.data(), width, height), dst(out.data(), width, height);
  filter(src, dst);
  return out;
}

// Each row also as a column.
TEST(Filter, KnownRows) {
  const struct {
    Filter filter;
    // In a single row the window sees the same row above and below, so only neighbours along the
    // row matter. The box of 3 gives (10 + 10 + 20) / 3 = 13 at the left and (30 + 40 + 40) / 3 =
    // 36 at the right, both cut off.
    Bytes in, out;
  } cases[] = {
      {[](auto& src, auto& dst) { boxBlurImage(src, dst, 3); }, {10, 20, 30, 40}, {13, 20, 30, 36}},
      {[](auto& src, auto& dst) { boxBlurImage(src, dst, 5); }, {11, 20, 30, 40, 53}, {16, 22, 30, 39, 45}},
      {[](auto& src, auto& dst) { medianBlurImage(src, dst, 3); }, {9, 1, 5, 7, 0}, {9, 5, 5, 5, 0}},
      {[](auto& src, auto& dst) { gaussianBlurImage(src, dst, 5, 0); }, {50, 50, 50}, {50, 50, 50}},
      {[](auto& src, auto& dst) { gaussianBlurImage(src, dst, 3, 0.5f); }, {0, 0, 100, 0, 0}, {0, 10, 78, 10, 0}},
      {[](auto& src, auto& dst) { gaussianBlurImage(src, dst, -1, 0); }, {50, 50, 50}, {0, 0, 0}},  // no taps
  };
  for (const auto& [filter, in, out] : cases) {
    EXPECT_EQ(Apply(filter, in, static_cast<int>(in.size())), out);
    EXPECT_EQ(Apply(filter, in, 1), out);
  }
}

TEST(Filter, FindsEdges) {
  const Bytes steps = {0, 0, 20, 20, 0}, nothing(5);
  const struct {
    int dx, dy, size;
    Bytes across, down;
  } cases[] = {
      {1, 0, 3, {0, 80, 80, 0, 0}, nothing},
      {0, 1, 3, nothing, {0, 80, 80, 0, 0}},
      {1, 0, 1, {0, 20, 20, 0, 0}, nothing},
      {1, 0, 0, nothing, nothing},
  };
  // At size 3 the smoothing weights 1, 2, 1 multiply the difference of the two neighbours by 4:
  // the second value gives 4 * (20 - 0) = 80. The falling edge gives -80, which is limited to 0.
  // Size 1 does not smooth, hence 20.
  for (const auto& [dx, dy, size, across, down] : cases) {
    const Filter sobel = [&](auto& src, auto& dst) { sobelImage(src, dst, dx, dy, size); };
    EXPECT_EQ(Apply(sobel, steps, 5), across) << dx << dy << size;
    EXPECT_EQ(Apply(sobel, steps, 1), down) << dx << dy << size;
  }
}

TEST(Filter, MedianOfAWindow) {
  // The top left window repeats the edges to 9, 9, 1, 9, 9, 1, 2, 2, 7, whose median is 7.
  EXPECT_THAT(Apply([](auto& src, auto& dst) { medianBlurImage(src, dst, 3); }, {9, 1, 8, 2, 7, 3, 6, 4, 5}, 3),
              ElementsAre(7, 7, 7, 6, 5, 5, 6, 5, 5));
}

// Each column with ky, each row with kx: two kernels without symmetry, whose sums are exact.
template <class T, class Tap>
void ExpectConvolution(Tap one) {
  // `one` is the tap that stands for 1: 256 for integer taps, 1.f for float. The unequal outer
  // taps would show a mirrored kernel or swapped kx and ky.
  const Tap kx[] = {one / 4, one / 8, one / 2}, ky[] = {one / 2, 0, one / 4};
  TestImage<T> in(5, 7, 1, 3), out(5, 7, 1, 2);
  in.FillRandomly();
  const CImageRef<T> src(in.data(), in.width, in.height, in.stride * sizeof(T));
  CImageRef<T> dst(out.data(), out.width, out.height, out.stride * sizeof(T));
  convolveSeparable(src, dst, kx, ky, 3);
  ExpectImage(out, [&](int x, int y, int) {
    double sum = 0;
    for (int row = 0; row < 3; ++row)
      for (int column = 0; column < 3; ++column)
        sum += static_cast<double>(ky[row]) * kx[column] *
               in.At(std::clamp(x + column - 1, 0, in.width - 1), std::clamp(y + row - 1, 0, in.height - 1));
    // Both passes scale by `one`, so it is divided out twice.
    return sum / one / one;
  });
}

TEST(Filter, ConvolvesColumnsAndRows) {
  ExpectConvolution<uint8_t>(256);
  ExpectConvolution<uint8_t>(1.f);
  ExpectConvolution<float>(1.f);
}

// Channels of their own content, of which the first `blurred` come as if each was a gray image.
template <class View>
void ExpectBlurredChannels(int blurred, void (*blur)(const View&, View&)) {
  // The operand of sizeof is not evaluated, so the empty view is never read; the size of a pixel
  // is its number of byte channels.
  constexpr int kChannels = sizeof(*View().data);
  TestImage<uint8_t> in(6, 9, kChannels, 3), out(6, 9, kChannels, 2), plane(6, 9);
  in.FillRandomly();
  View dst(out.data(), 9, 6, out.stride);
  blur(View(in.data(), 9, 6, in.stride), dst);
  EXPECT_TRUE(out.GapsAreWhole());
  for (int c = 0; c < kChannels; ++c) {
    // The plane starts as the input channel. Past `blurred` it stays so, which means that the
    // filter has to copy that channel unchanged.
    plane.Fill([&](int x, int y, int) { return in.At(x, y, c); });
    auto view = GrayView(plane);
    if (c < blurred) gaussianBlurImage(view, view, 3, 1);  // in place: the rows above are blurred already
    ExpectImage(plane, [&](int x, int y, int) { return out.At(x, y, c); });
  }
}

TEST(Filter, BlursEveryChannelAlike) {
  using Bgr = CRGBImageRef<Pixel_BGR_888>;
  using Bgra = CRGBAImageRef<Pixel_BGRA_8888>;
  ExpectBlurredChannels<Bgr>(3, [](const Bgr& src, Bgr& dst) { gaussianBlurImageRGB(src, dst, 3, 1); });
  // With false the alpha channel is copied, with true it is blurred like the colours.
  ExpectBlurredChannels<Bgra>(3, [](const Bgra& src, Bgra& dst) { gaussianBlurImageRGBA(src, dst, 3, false, 1); });
  ExpectBlurredChannels<Bgra>(4, [](const Bgra& src, Bgra& dst) { gaussianBlurImageRGBA(src, dst, 3, true, 1); });
}

TEST(Filter, FloatBlurIsTheWeightedMean) {
  std::vector<float> values = {1, 2, 4, 8, 16, 32}, out(6), taps(3);
  makeGaussianKernel(taps.data(), 3, 0);
  // A sigma of 0 is replaced by one that follows from the size; this tap fits 0.8, as 1 / (1 + 2 *
  // exp(-1 / 1.28)) = 0.522.
  EXPECT_NEAR(taps[1], 0.522011, 1e-5);
  makeGaussianKernel(taps.data(), 3, 0.5f);
  EXPECT_NEAR(taps[1], 0.786986, 1e-5);
  const CImageRef<float> src(values.data(), 3, 2);
  CImageRef<float> dst(out.data(), 3, 2);
  gaussianBlurImageFloat(src, dst, 3, 0.5f);
  const double side = taps[0], middle = taps[1];
  // For the upper middle pixel the row above repeats the first row, which therefore weighs side +
  // middle, and the second row weighs side.
  EXPECT_NEAR(out[1], (side + middle) * (side + 2 * middle + 4 * side) + side * (8 * side + 16 * middle + 32 * side),
              1e-5);
}

TEST(Filter, SobelKernels) {
  const struct {
    int dx, dy, size;
    bool normalize;
    // The last 0 lies beyond the kernel and must stay 0. Size 1 still writes three taps to each
    // buffer, so both need room for at least three.
    std::vector<float> kx, ky;
  } cases[] = {
      {1, 0, 3, false, {-1, 0, 1, 0}, {1, 2, 1, 0}},
      {1, 0, 5, false, {-1, -2, 0, 2, 1, 0}, {1, 4, 6, 4, 1, 0}},
      {0, 2, 3, true, {0.25f, 0.5f, 0.25f, 0}, {1, -2, 1, 0}},
      {0, 1, 1, false, {0, 1, 0, 0}, {-1, 0, 1, 0}},
  };
  for (const auto& [dx, dy, size, normalize, kx, ky] : cases) {
    std::vector<float> x(kx.size()), y(ky.size());
    getSobelKernels(dx, dy, size, normalize, x.data(), y.data());
    EXPECT_EQ(x, kx) << dx << dy << size;
    EXPECT_EQ(y, ky) << dx << dy << size;
  }
}

TEST(Filter, RefusesWhatItCannotDo) {
  TestImage<uint8_t> image(4, 4), narrow(4, 3);
  auto view = GrayView(image), small = GrayView(narrow);
  EXPECT_THROW(gaussianBlurImage(view, small, 3, 0), base::ImageError);
  // 256 is even and 257 is odd but too large; 255, at the end, has to pass without throwing.
  EXPECT_THROW(gaussianBlurImage(view, view, 256, 0), base::ImageError);
  EXPECT_THROW(gaussianBlurImage(view, view, 257, 0), base::ImageError);
  EXPECT_THROW(medianBlurImage(view, view, 2), base::ImageError);
  EXPECT_THROW(sobelImage(view, view, 0, 0, 3), base::ImageError);
  gaussianBlurImage(view, view, 255, 0);
}

}  // namespace
