/*
 * Checks the bilinear, area and nearest resizes for bytes and floats, through raw pointers and
 * through image views. Small images are compared with values worked out by hand, larger random
 * ones with formulas over the input pixels. TestImage places a gap after each row, so a function
 * that mixes up width and stride reads or writes the wrong bytes. The last test looks at the index
 * and weight tables from which the area resize is computed when it enlarges.
 */
#include "image/sdk_framework/resize.h"

#include <gmock/gmock.h>

#include <vector>

#include "base/check.h"
#include "image/imgcore/test_image.h"

namespace {

using namespace imgbase;
using testing::ElementsAreArray;
using testing::FloatNear;
using testing::Pointwise;

// The order is input, its width and height, output, its width and height, then both strides in
// bytes.
template <class T>
using Resize = void (*)(const T*, int, int, T*, int, int, int, int);

template <class T>
struct ResizeCase {
  Resize<T> resize;
  int width, height;
  std::vector<T> in;
  int out_width, out_height;
  std::vector<T> out;
};

template <class T>
void ExpectResizes(std::initializer_list<ResizeCase<T>> cases) {
  for (const auto& row : cases) {
    TestImage<T> in(row.height, row.width, 1), out(row.out_height, row.out_width, 1);
    in.values = row.in;
    row.resize(in.data(), row.width, row.height, out.data(), row.out_width, row.out_height, row.width * sizeof(T),
               row.out_width * sizeof(T));
    EXPECT_THAT(out.values, ElementsAreArray(row.out)) << row.width << " to " << row.out_width;
    // Cases of one row go on and are run again as one column, with width and height exchanged; the
    // others end here.
    if (row.height > 1 || row.out_height > 1) continue;
    // Each row now holds one value, hence both strides are sizeof(T). Going down may round
    // differently, so a difference of 1 is allowed.
    row.resize(in.data(), 1, row.width, out.data(), 1, row.out_width, sizeof(T), sizeof(T));  // as a column
    EXPECT_THAT(out.values, Pointwise(FloatNear(1), row.out)) << "down, " << row.width << " to " << row.out_width;
  }
}

TEST(Resize, KnownImages) {
  constexpr Resize<uint8_t> linear = resizeImageBilinear_multichannel<uint8_t>;
  constexpr Resize<uint8_t> area = resizeImageArea_multichannel<uint8_t>;
  // Bilinear positions are (x + 0.5) * in / out - 0.5, held within the image: from 2 to 4 pixels
  // they are 0, 0.25, 0.75 and 1, which gives 0, 25, 75, 100. An area pixel from 3 to 2 covers one
  // and a half inputs: (30 + 60 / 2) / 1.5 = 40. Where one direction grows, neighbours are
  // weighted instead: 20 is a third of 0 and two thirds of 30, while the mean of 0, 30 and 200
  // would be 77.
  ExpectResizes<uint8_t>({
      {linear, 2, 1, {0, 100}, 4, 1, {0, 25, 75, 100}},
      {linear, 4, 1, {10, 20, 30, 40}, 2, 1, {15, 35}},
      {linear, 4, 1, {0, 64, 128, 255}, 7, 1, {0, 23, 59, 96, 137, 210, 255}},
      {linear, 2, 2, {0, 100, 200, 50}, 3, 3, {0, 50, 100, 100, 88, 75, 200, 125, 50}},
      {area, 4, 1, {10, 20, 30, 40}, 2, 1, {15, 35}},
      {area, 3, 1, {30, 60, 90}, 2, 1, {40, 80}},
      {area, 2, 1, {7, 9}, 4, 1, {7, 7, 9, 9}},
      {area, 4, 2, {1, 2, 3, 4, 2, 2, 3, 3}, 2, 1, {2, 3}},
      {area, 2, 2, {1, 2, 3, 4}, 2, 2, {1, 2, 3, 4}},
      {area, 2, 3, {0, 90, 30, 60, 200, 0}, 4, 1, {20, 20, 70, 70}},  // grows one way: no means
      {area, 3, 2, {0, 30, 200, 90, 60, 0}, 1, 4, {20, 20, 70, 70}},
      {resizeImageBilinearStrided<uint8_t>, 4, 1, {10, 20, 30, 40}, 2, 1, {15, 35}},
      {resizeImageAreaStrided<uint8_t>, 3, 1, {30, 60, 90}, 2, 1, {40, 80}},
  });
  ExpectResizes<float>({
      {resizeImageBilinear_multichannel<float>, 2, 1, {0, 1}, 4, 1, {0, 0.25f, 0.75f, 1}},
      {resizeImageArea_multichannel<float>, 4, 1, {1, 2, 3, 4}, 2, 1, {1.5f, 3.5f}},
      {resizeImageBilinearStrided<float>, 4, 1, {1, 2, 3, 4}, 2, 1, {1.5f, 3.5f}},
  });
}

TEST(Resize, RowsLieWhereTheStridesSay) {
  // Two channels in rows with a gap: the stride still tells the channels.
  TestImage<uint8_t> in(3, 10, 2, 3), out(3, 10, 2, 5), smaller(3, 5, 2, 1);
  in.FillRandomly();
  // The channels are stride / width rounded down: 23 / 10 and 25 / 10 both give 2.
  resizeImageBilinear_multichannel<uint8_t>(in.data(), 10, 3, out.data(), 10, 3, in.stride, out.stride);
  ExpectImage(out, [&](int x, int y, int c) { return in.At(x, y, c); });
  resizeImageArea_multichannel<uint8_t>(in.data(), 10, 3, smaller.data(), 5, 3, in.stride, smaller.stride);
  ExpectImage(smaller, [&](int x, int y, int c) { return (in.At(2 * x, y, c) + in.At(2 * x + 1, y, c) + 1) / 2; });
  // A stride of 30 for 10 pixels means three channels, which contradicts the two of the output.
  EXPECT_THROW(resizeImageArea_multichannel<uint8_t>(in.data(), 10, 3, smaller.data(), 5, 3, 30, smaller.stride),
               base::ImageError);
  resizeImageBilinear_multichannel<uint8_t>(in.data(), 0, 3, smaller.data(), 5, 3, 0, smaller.stride);  // does nothing

  TestImage<uint8_t> half(3, 5, 1, 1);
  // The strided functions take one channel whatever the stride, so only the first 10 bytes of each
  // row are read.
  resizeImageAreaStrided<uint8_t>(in.data(), 10, 3, half.data(), 5, 3, in.stride, half.stride);
  const auto mean = [&](int x, int y, int) {
    const uint8_t* pair = &in.values[y * in.stride + 2 * x];
    return (pair[0] + pair[1] + 1) / 2;
  };
  ExpectImage(half, mean);
  // At exactly half the width each position falls midway between two pixels, so the bilinear
  // result equals the mean.
  resizeImageBilinearStrided<uint8_t>(in.data(), 10, 3, half.data(), 5, 3, in.stride, half.stride);
  ExpectImage(half, mean);
}

// A sixth of the pixels: the bilinear resize looks at two of the six that an area resize averages.
template <class View>
void ExpectShrunkViews(void (*bilinear)(const View&, View&), void (*area)(const View&, View&)) {
  // The size of a pixel is its number of channels, as each takes one byte; sizeof does not
  // evaluate the empty view.
  constexpr int kChannels = sizeof(*View().data);
  TestImage<uint8_t> in(6, 10, kChannels, 3), out(2, 5, kChannels, 4);
  in.FillRandomly();
  const View src(in.data(), in.width, in.height, in.stride);
  View dst(out.data(), out.width, out.height, out.stride);
  const auto pair = [&](int x, int y, int c) { return in.At(2 * x, y, c) + in.At(2 * x + 1, y, c); };
  bilinear(src, dst);
  // Output row y is centred on (y + 0.5) * 3 - 0.5 = 3y + 1, exactly on an input row, so the rows
  // around it have no influence.
  ExpectImage(out, [&](int x, int y, int c) { return (pair(x, 3 * y + 1, c) + 1) / 2; });
  area(src, dst);
  ExpectImage(out, [&](int x, int y, int c) {
    return (pair(x, 3 * y, c) + pair(x, 3 * y + 1, c) + pair(x, 3 * y + 2, c) + 3) / 6;
  });
}

TEST(Resize, ShrinksEveryChannelOfAView) {
  ExpectShrunkViews<CImageRef<uint8_t>>(resizeImageBilinearGray, resizeImageAreaGray);
  ExpectShrunkViews<CRGBImageRef<Pixel_BGR_888>>(resizeImageBilinearRGB, resizeImageAreaRGB);
}

TEST(Resize, NearestCutsPositions) {
  TestImage<uint8_t> in(3, 10, 1, 2), out(2, 4, 1, 3);
  in.FillRandomly();
  CImageRef<uint8_t> dst(out.data(), 4, 2, out.stride);
  resizeImageNearestGray({in.data(), 10, 3, in.stride}, dst);
  // Positions are x * 10 / 4 = 0, 2.5, 5 and 7.5 with the fraction cut off. For the rows 1 * 3 / 2
  // gives 1, so row y comes from row y.
  const int columns[] = {0, 2, 5, 7};
  ExpectImage(out, [&](int x, int y, int) { return in.At(columns[x], y); });
}

TEST(Resize, AreaTables) {
  const std::vector<uint8_t> in = {0, 30, 60, 100, 130, 160};
  std::vector<uint8_t> out(15);
  std::vector<int> columns(5), rows(3);
  std::vector<short> column_weights(10), row_weights(6);
  int first = -1, single = 5;
  img_resize_area_impl_helper<uint8_t>(in.data(), out.data(), columns.data(), rows.data(), column_weights.data(),
                                       row_weights.data(), nullptr, nullptr, &first, &single, 2, 1, 3, 2, 5, 3, 1);
  // Output column 1 covers 0.6 to 1.2 of the input: 0.4 of pixel 0 and 0.2 of pixel 1, thus two
  // thirds and one third. Weights are in units of 1/2048, and each pair adds up to 2048.
  EXPECT_THAT(columns, ElementsAreArray({0, 0, 1, 1, 2}));
  EXPECT_THAT(column_weights, ElementsAreArray({2048, 0, 1365, 683, 2048, 0, 683, 1365, 2048, 0}));
  EXPECT_THAT(rows, ElementsAreArray({0, 0, 1}));
  EXPECT_THAT(row_weights, ElementsAreArray({2048, 0, 1024, 1024, 2048, 0}));
  EXPECT_EQ(first, 0);
  // From column 4 on only one input pixel is read, because its neighbour would lie past the end of
  // the row.
  EXPECT_EQ(single, 4);
  EXPECT_THAT(out, ElementsAreArray({0, 10, 30, 50, 60, 50, 60, 80, 100, 110, 100, 110, 130, 150, 160}));

  // Two channels of floats: a place and its weights for each value.
  const std::vector<float> pairs = {0, 5, 2, 9};
  std::vector<float> wide(6), across(12), down(2);
  columns.resize(6);
  img_resize_area_impl_helper<float>(pairs.data(), wide.data(), columns.data(), rows.data(), nullptr, nullptr,
                                     across.data(), down.data(), &first, &single, 2, 1, 2, 1, 3, 1, 2);
  // The places count values, not pixels: the last output pixel takes values 2 and 3, the two
  // channels of input pixel 1.
  EXPECT_THAT(columns, ElementsAreArray({0, 1, 0, 1, 2, 3}));
  EXPECT_THAT(across, testing::ElementsAre(1, 0, 1, 0, 0.5, 0.5, 0.5, 0.5, 1, 0, 1, 0));
  EXPECT_THAT(down, ElementsAreArray({1, 0}));
  // This limit counts pixels even with two channels.
  EXPECT_EQ(single, 2);
  EXPECT_THAT(wide, ElementsAreArray({0, 5, 1, 7, 2, 9}));
}

}  // namespace
