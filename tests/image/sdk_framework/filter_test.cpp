#include "image/sdk_framework/filter.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "image/imgcore/test_image.h"

namespace {

using namespace imgbase;
using testing::ElementsAre;
using testing::ElementsAreArray;
using Bytes = std::vector<uint8_t>;

CImageRef<uint8_t> View(TestImage<uint8_t>& image) { return {image.data(), image.width, image.height, image.stride}; }

Bytes Row(Bytes values, void (*filter)(const CImageRef<uint8_t>&, CImageRef<uint8_t>&)) {
  Bytes out(values.size());
  CImageRef<uint8_t> src(values.data(), static_cast<int>(values.size()), 1), dst(out.data(), src.Width(), 1);
  filter(src, dst);
  return out;
}

TEST(Filter, KnownRows) {
  EXPECT_THAT(Row({10, 20, 30, 40}, [](auto& src, auto& dst) { boxBlurImage(src, dst, 3); }),
              ElementsAre(13, 20, 30, 36));
  EXPECT_THAT(Row({9, 1, 5, 7, 0}, [](auto& src, auto& dst) { medianBlurImage(src, dst, 3); }),
              ElementsAre(9, 5, 5, 5, 0));
  EXPECT_THAT(Row({0, 0, 20, 20, 0}, [](auto& src, auto& dst) { sobelImage(src, dst, 1, 0, 3); }),
              ElementsAre(0, 80, 80, 0, 0));
  EXPECT_THAT(Row({0, 0, 20, 20, 0}, [](auto& src, auto& dst) { sobelImage(src, dst, 1, 0, 1); }),
              ElementsAre(0, 20, 20, 0, 0));
  EXPECT_THAT(Row({0, 0, 20, 20, 0}, [](auto& src, auto& dst) { sobelImage(src, dst, 1, 0, 0); }),
              ElementsAre(0, 0, 0, 0, 0));
  EXPECT_THAT(Row({50, 50, 50}, [](auto& src, auto& dst) { gaussianBlurImage(src, dst, 5, 0); }),
              ElementsAre(50, 50, 50));
  EXPECT_THAT(Row({50, 50, 50}, [](auto& src, auto& dst) { gaussianBlurImage(src, dst, -1, 0); }),
              ElementsAre(0, 0, 0));  // no taps
}

TEST(Filter, BlursEveryChannelAlike) {
  TestImage<uint8_t> in(6, 9, 4, 3), out(6, 9, 4, 2), plane(6, 9), blurred(6, 9);
  in.FillRandomly();
  CRGBAImageRef<Pixel_BGRA_8888> src(in.data(), 9, 6, in.stride), dst(out.data(), 9, 6, out.stride);
  gaussianBlurImageRGBA(src, dst, 3, false, 1);
  for (int c = 0; c < 3; ++c) {
    plane.Fill([&](int x, int y, int) { return in.At(x, y, c); });
    auto view = View(plane);
    gaussianBlurImage(view, view, 3, 1);  // in place: the rows above are blurred already
    for (int y = 0; y < 6; ++y)
      for (int x = 0; x < 9; ++x) ASSERT_EQ(out.At(x, y, c), plane.At(x, y)) << x << "," << y;
  }
  EXPECT_EQ(out.At(4, 4, 3), in.At(4, 4, 3));
  EXPECT_TRUE(out.GapsAreWhole());
}

TEST(Filter, FloatBlurIsTheWeightedMean) {
  std::vector<float> values = {1, 2, 4, 8, 16, 32}, out(6), taps(3);
  makeGaussianKernel(taps.data(), 3, 0);
  EXPECT_NEAR(taps[1], 0.522011, 1e-5);
  const CImageRef<float> src(values.data(), 3, 2);
  CImageRef<float> dst(out.data(), 3, 2);
  gaussianBlurImageFloat(src, dst, 3, 0);
  const double side = taps[0], middle = taps[1];
  EXPECT_NEAR(out[1], (side + middle) * (side + 2 * middle + 4 * side) + side * (8 * side + 16 * middle + 32 * side),
              1e-5);
}

TEST(Filter, SobelKernels) {
  const struct {
    int dx, dy, size;
    bool normalize;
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
  auto view = View(image), small = View(narrow);
  EXPECT_THROW(gaussianBlurImage(view, small, 3, 0), base::ImageError);
  EXPECT_THROW(gaussianBlurImage(view, view, 256, 0), base::ImageError);
  EXPECT_THROW(gaussianBlurImage(view, view, 257, 0), base::ImageError);
  EXPECT_THROW(medianBlurImage(view, view, 2), base::ImageError);
  EXPECT_THROW(sobelImage(view, view, 0, 0, 3), base::ImageError);
  gaussianBlurImage(view, view, 255, 0);
}

}  // namespace
