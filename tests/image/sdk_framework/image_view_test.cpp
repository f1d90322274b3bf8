/*
 * Checks how image views address, copy, own and refuse memory, and how a pixel operation treats
 * the gaps between rows. Views are laid over small arrays with strides that are wider than a row,
 * negative or too small, and the arrays are then compared byte by byte.
 */
#include "image/sdk_framework/image_view.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "image/sdk_framework/map_pixels.h"

using imgbase::CImageRef;

TEST(ImageView, KeepsToItsRows) {
  std::vector<uint8_t> wide = {1, 2, 3, 0, 4, 5, 6, 0}, narrow(6);
  CImageRef<uint8_t> from(wide.data(), 3, 2, 4), to(narrow.data(), 3, 2);
  to.CopyFrom(from);
  EXPECT_EQ(narrow, (std::vector<uint8_t>{1, 2, 3, 4, 5, 6}));

  // The view starts at the last stored row and steps backwards, so its row 1 is the first one in
  // memory.
  CImageRef<uint8_t> upside_down(wide.data() + 4, 3, 2, -4);
  to.CopyFrom(upside_down);
  EXPECT_EQ(narrow, (std::vector<uint8_t>{4, 5, 6, 1, 2, 3}));

  // The region is left, top, right, bottom with the ends excluded: columns 1 and 2 go to the top
  // left of the target, whose third column keeps 6 and 3.
  from.CopyRegionTo(to, 1, 0, 3, 2);
  EXPECT_EQ(narrow, (std::vector<uint8_t>{2, 3, 6, 5, 6, 3}));

  std::vector<uint8_t> colours(18);
  imgbase::CRGBImageRef<imgbase::Pixel_BGR_888> colour(colours.data(), 3, 2);
  colour.CopyChannelFrom(from, 0, 2);
  EXPECT_EQ(colour.Row(1)[2].r, 6);
  EXPECT_EQ(colour.Row(1)[2].g, 0);
}

TEST(ImageView, OwnsOnlyWhatItAllocates) {
  uint8_t pixels[6] = {};
  CImageRef<uint8_t> view(pixels, 3, 2);
  EXPECT_FALSE(view.Allocate());
  EXPECT_EQ(view.data, pixels);
  // Borrowed pixels are only let go here, since an array on the stack must not be freed.
  view.Release();
  EXPECT_TRUE(view.IsNull());
  ASSERT_TRUE(view.Allocate());
  EXPECT_EQ(reinterpret_cast<uintptr_t>(view.data) % 16, 0u);
  // A copy refers to the same pixels without owning them, so releasing it must leave them to the
  // first view.
  CImageRef<uint8_t> copy = view;
  copy.Release();
  view.Row(1)[2] = 1;  // still there
  view.Release();

  CImageRef<uint8_t> negative(nullptr, 3, -2);
  EXPECT_FALSE(negative.Allocate());
  imgbase::OwnedImage<imgbase::Pixel_RGBA_8888> owned(5, 2);
  EXPECT_EQ(owned._stride, 20);
}

TEST(ImageView, RefusesWhatDoesNotFit) {
  uint8_t pixels[6] = {};
  EXPECT_THROW(CImageRef<uint8_t>(pixels, 3, 2, 2), base::ImageError);
  // A row of 2^30 floats takes 2^32 bytes, more than a 32-bit stride can hold.
  EXPECT_THROW(CImageRef<float>(nullptr, 1 << 30, 1), base::ImageError);
  CImageRef<uint8_t> view(pixels, 3, 2), smaller(pixels, 2, 2);
  EXPECT_THROW(view.CopyFrom(smaller), base::ImageError);
  EXPECT_THROW(view.CopyRegionTo(smaller, 0, 0, 3, 2), base::ImageError);
  // The size would fit the target, but the region ends at column 4 of an image with 3.
  EXPECT_THROW(view.CopyRegionTo(smaller, 2, 0, 4, 2), base::ImageError);
  EXPECT_DEATH(view.Row(2), "r < height && r>=0");
}

// Small gaps are changed as well, since the image is taken as one array then.
TEST(MapPixels, ChangesEveryPixel) {
  constexpr int kWidth = 10, kHeight = 4;
  const uint8_t white = 255;
  // A stride of twice the width still counts as a small gap, one byte more does not: at 21 the
  // gaps must keep their values.
  for (int stride : {10, 20, 21}) {
    std::vector<uint8_t> bytes(kHeight * stride);
    std::iota(bytes.begin(), bytes.end(), 0);
    CImageRef<uint8_t> image(bytes.data(), kWidth, kHeight, stride);
    imgbase::subtractFromScalar(image, &white);
    for (int i = 0; i < kHeight * stride; ++i)
      EXPECT_EQ(bytes[i], i % stride < kWidth || stride <= 20 ? 255 - i : i) << stride;
  }
}
