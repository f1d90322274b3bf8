/*
 * Checks the blur, statistics, normalisation and channel kernels against values worked out by hand
 * and against plain reference formulas. Blur tests go through Blurred, which supplies a padded
 * output and checks its padding, while most of the others call their kernels directly. Small fixed
 * cases pin down rounding; the sweeps then take random images through several element types and
 * channel counts. Strides count elements, not bytes, and the sweeps give input and output
 * different ones, so a kernel that mixes them up fails.
 */
#include "image/vrkcv/filters.h"

#include <gmock/gmock.h>

#include <array>
#include <cmath>
#include <new>
#include <vector>

#include "image/imgcore/blur_check.h"

namespace {

using namespace vrk::cv;
using namespace vrk::cv::arm;
using testing::ElementsAre;
using testing::ElementsAreArray;
using u8 = uint8_t;

// The output rows end in 2 spare elements, and GapsAreWhole fails the calling test if the kernel
// writes into them. A kernel that writes nothing leaves the fill of a new TestImage, which shows
// up below as 77.
template <class T, int C = 1>
TestImage<T> Blurred(const TestImage<T>& in, int size, float sigma, BorderType type = BORDER_TYPE_REFLECT_101) {
  TestImage<T> out(in.height, in.width, C, 2);
  GaussianBlur<T, C>(in.height, in.width, in.stride, in.data(), size, sigma, out.stride, out.data(), type);
  EXPECT_TRUE(out.GapsAreWhole());
  return out;
}

TEST(PortableBlur, UniformImagesShowWhereBlocksEnd) {
  const struct {
    int size;
    float sigma;
    BorderType type;
    int darkened;  // columns from the left that become 254
    int height = 9;
  } cases[] = {
      {3, 1, BORDER_TYPE_REFLECT_101, 8},    {3, 0, BORDER_TYPE_REFLECT_101, 0}, {9, 1, BORDER_TYPE_REFLECT_101, 0},
      {3, 1, BORDER_TYPE_REPLICATE, 0},      {7, 1, BORDER_TYPE_REFLECT, 0},     {5, 1, BORDER_TYPE_REFLECT_101, 18, 3},
      {5, 1, BORDER_TYPE_REFLECT_101, 0, 2},  // too low for blocks
  };
  // Uniform white would ideally stay 255, so a 254 marks a column whose arithmetic lost a little.
  // In the first case columns 0 to 7 of 20 lose a step and 8 to 19 do not; five taps over 3 rows
  // lose it up to column 17, over 2 rows nowhere.
  for (const auto& row : cases) {
    SCOPED_TRACE(testing::Message() << "size " << row.size << ", border " << row.type << ", height " << row.height);
    TestImage<u8> white(row.height, 20);
    white.Fill([](int, int, int) { return 255; });
    ExpectImage(Blurred(white, row.size, row.sigma, row.type),
                [&](int x, int, int) { return x < row.darkened ? 254 : 255; });
  }
}

TEST(PortableBlur, SpotsSpread) {
  TestImage<u8> in(5, 16);
  in.Fill([](int x, int y, int) { return y == 2 && x % 8 == 4 ? 255 : 0; });
  const struct {
    BorderType type;
    int middle, edge, corner;
  } cases[] = {{BORDER_TYPE_REPLICATE, 64, 32, 16}, {BORDER_TYPE_REFLECT_101, 63, 31, 15}};
  // The taps 1/4, 1/2, 1/4 in both directions give 255 / 4 = 63.75 in the middle, 255 / 8 = 31.875
  // beside it and 255 / 16 = 15.94 diagonally. Replicate rounds these, reflect 101 cuts them. The
  // spots are too far from the edges for the border itself to matter.
  for (const auto& row : cases)
    for (int x : {4, 12}) {
      const TestImage<u8> out = Blurred(in, 3, 0, row.type);
      EXPECT_EQ(out.At(x, 2), row.middle);
      EXPECT_EQ(out.At(x - 1, 2), row.edge);
      EXPECT_EQ(out.At(x + 1, 3), row.corner);
      EXPECT_EQ(out.At(x + 2, 3), 0);
    }
  // Outside the image: d c b | a, or c b a | a, or a a a | a.
  TestImage<u8> corner(5, 5);
  corner.Fill([](int x, int y, int) { return x + y == 0 ? 255 : 0; });
  // Size 9 without sigma means sigma 1.7, with a middle tap of about 0.236. Reflect 101 lays no
  // other tap on the lit corner, so the rows give 60 and the columns 60 * 0.236 = 14.
  EXPECT_EQ(Blurred(corner, 9, 0).At(0, 0), 14);
  EXPECT_EQ(Blurred(corner, 9, 0, BORDER_TYPE_REFLECT).At(0, 0), 48);
  // Replicate lays five taps on the corner, 0.618 in all. The rows give 158 after rounding and 158
  // * 0.618 = 97.7 becomes 98; without rounding in between it would be 97.4.
  EXPECT_EQ(Blurred(corner, 9, 0, BORDER_TYPE_REPLICATE).At(0, 0), 98);
  EXPECT_EQ(Blurred(corner, 3, 0, BORDER_TYPE_CONSTANT).At(0, 0), 77);  // nothing is written
}

template <class T, int C>
void SweepBlurs() {
  TestImage<T> in(12, 37, C, 1);
  in.FillRandomly();
  const struct {
    BorderType type;
    int (*inside)(int, int);
  } borders[] = {{BORDER_TYPE_REPLICATE, blur_check::Replicate},
                 {BORDER_TYPE_REFLECT, blur_check::Reflect},
                 {BORDER_TYPE_REFLECT_101, blur_check::Reflect101}};
  for (const auto& [type, inside] : borders)
    for (int size : {3, 5, 6, 7, 9}) {
      SCOPED_TRACE(testing::Message() << C << " channels, size " << size << ", border " << type);
      // Bytes are rounded or cut, after the rows and after the columns.
      blur_check::ExpectBlurred(in, Blurred<T, C>(in, size, 1.2f, type), size, 1.2, inside,
                                sizeof(T) == 1 ? 1.5 : 0.001);
    }
}

TEST(PortableBlur, FollowsItsDefinition) {
  SweepBlurs<u8, 1>();
  SweepBlurs<u8, 3>();
  SweepBlurs<u8, 4>();
  SweepBlurs<float, 1>();
  SweepBlurs<float, 3>();
}

TEST(PortableBlur, KernelsHaveTapsOfTheirOwnWithoutSigma) {
  const std::vector<std::vector<float>> cases = {
      {0.25f, 0.5f, 0.25f},
      {0.0625f, 0.25f, 0.375f, 0.25f, 0.0625f},
      {0.03125f, 0.109375f, 0.21875f, 0.28125f, 0.21875f, 0.109375f, 0.03125f}};
  TestImage<float> line(1, 15);
  // A single 1 turns the output into the kernel itself: five taps appear from x = 5 to x = 9. They
  // sum to exactly 1, so blurring down the only row changes nothing and the floats can be compared
  // exactly.
  line.Fill([](int x, int, int) { return x == 7; });
  for (const auto& taps : cases) {
    const int size = static_cast<int>(taps.size());
    const TestImage<float> out = Blurred(line, size, 0);
    EXPECT_EQ(std::vector<float>(&out.At(7 - size / 2, 0), &out.At(7 - size / 2, 0) + size), taps);
  }
  blur_check::ExpectBlurred(line, Blurred(line, 9, 0), 9, 1.7, blur_check::Reflect101, 1e-6);
}

TEST(PortableBlur, ChannelsStayApart) {
  TestImage<u8> in(6, 13, 3), plane(6, 13);
  in.FillRandomly();
  for (int size : {3, 5, 7, 4}) {
    const TestImage<u8> out = Blurred<u8, 3>(in, size, 0);
    for (int c = 0; c < 3; ++c) {
      plane.Fill([&](int x, int y, int) { return in.At(x, y, c); });
      const TestImage<u8> alone = Blurred(plane, size, 0);
      for (int y = 0; y < 6; ++y)
        for (int x = 0; x < 13; ++x) ASSERT_NEAR(out.At(x, y, c), alone.At(x, y), 1) << size << " " << x << "," << y;
    }
    // Source and destination are one buffer here, so the kernel must not read pixels that it has
    // already replaced.
    TestImage<u8> same = in;
    GaussianBlur<u8, 3>(6, 13, same.stride, same.data(), size, 0, same.stride, same.data(), BORDER_TYPE_REFLECT_101);
    ExpectImage(same, [&](int x, int y, int c) { return out.At(x, y, c); });
  }
  TestImage<float> spot(5, 5);
  spot.Fill([](int x, int y, int) { return x == 2 && y == 2; });
  const TestImage<float> out = Blurred(spot, 3, 0, BORDER_TYPE_REFLECT);
  EXPECT_EQ(out.At(2, 2), 0.25f);
  EXPECT_EQ(out.At(1, 2), 0.125f);
  EXPECT_EQ(out.At(1, 1), 0.0625f);
  EXPECT_THROW(Blurred(spot, -1, 0), std::bad_alloc);
}

TEST(PortableStatistics, AreExact) {
  TestImage<u8> constant(720, 1280);
  constant.Fill([](int, int, int) { return 100; });
  float mean[4], deviation[4];
  // The squares of 921600 pixels of 100 sum to 9216000000, more than 32 bits can hold, so a total
  // that is too narrow would show.
  MeanStdDev<u8, 1>(720, 1280, 1280, constant.data(), mean, deviation, 0, nullptr, true);
  EXPECT_EQ(mean[0], 100);
  EXPECT_EQ(deviation[0], 0);

  // 999 lies between the rows.
  const std::vector<float> values = {0, 10, 50, 2, 10, 60, 999, 4, 10, 70, 6, 10, 80};
  // The mask has a stride of 3, so 99 is padding. Any nonzero byte selects: pixels (0, 0) and (1,
  // 1) count, and channel 0 is {0, 6} with mean 3 and deviation 3.
  const std::vector<u8> mask = {1, 0, 99, 0, 255}, nothing(5);
  const struct {
    const u8* mask;
    bool per_channel;
    std::vector<float> mean, deviation;
  } cases[] = {
      {nullptr, true, {3, 10, 65}, {2.236068f, 0, 11.18034f}},
      {nullptr, false, {26, -1, -1}, {28.495614f, -1, -1}},
      {mask.data(), true, {3, 10, 65}, {3, 0, 15}},
      {mask.data(), false, {26, -1, -1}, {29.097537f, -1, -1}},
  };
  // Without per_channel all values form one population, 312 / 12 = 26, and only the first entry is
  // written: the -1 must survive in the others. Deviations divide by the full count: channel 0
  // holds 0, 2, 4, 6, hence sqrt(20 / 4) = 2.236.
  for (const auto& row : cases) {
    std::vector<float> means(3, -1), deviations(3, -1);
    MeanStdDev<float, 3>(2, 2, 7, values.data(), means.data(), deviations.data(), 3, row.mask, row.per_channel);
    EXPECT_THAT(means, testing::Pointwise(testing::FloatEq(), row.mean));
    EXPECT_THAT(deviations, testing::Pointwise(testing::FloatEq(), row.deviation));
  }
  MeanStdDev<float, 3>(2, 2, 7, values.data(), mean, deviation, 3, nothing.data(), true);
  EXPECT_TRUE(std::isnan(mean[0]));
  EXPECT_EQ(deviation[0], 0);
}

TEST(PortableNormalisation, SubtractsAndDivides) {
  const std::vector<u8> in = {1, 2, 3, 3, 4, 5, 200, 0, 7};
  std::vector<float> out(9);
  const float means[] = {1, 2, 3}, deviations[] = {0, 2, 4}, zeros[] = {0, 0, 0}, ones[] = {1, 1, 1};
  SubDiv<u8, 3>(1, 3, 9, in.data(), 9, out.data(), zeros, ones, true);
  // Mean 0 and deviation 1 must return the bytes themselves; with the millionth added, 200 would
  // become about 199.9998.
  EXPECT_THAT(out, ElementsAreArray(in));
  // Without per_channel the first mean and deviation serve all channels, so out[2] is (3 - 1) /
  // 0.000001.
  SubDiv<u8, 3>(1, 3, 9, in.data(), 9, out.data(), means, deviations, false);
  EXPECT_EQ(out[2], 2000000);  // a deviation of 0 counts as a millionth
  SubDiv<u8, 3>(1, 3, 9, in.data(), 9, out.data(), means, deviations, true);
  EXPECT_EQ(out[4], static_cast<float>(2 / (2 + 1e-6)));
  const std::vector<float> floats(in.begin(), in.end());
  SubDiv<float, 3>(1, 3, 9, floats.data(), 9, out.data(), means, deviations, true);
  EXPECT_EQ(out[4], 1);
  EXPECT_EQ(out[3], INFINITY);  // floats do without the millionth
}

template <class T, int C>
void SweepNormalisations() {
  using Channels = std::array<float, 4>;
  TestImage<T> in(3, 11, C, 2);
  in.FillRandomly();
  for (const Channels& means : {Channels{100, 20, 3, 50}, Channels{}})
    for (const Channels& deviations : {Channels{2, 0.5f, 30, 7}, Channels{1, 1, 1, 1}})
      for (bool per_channel : {false, true}) {
        TestImage<float> out(3, 11, C, 1);
        SubDiv<T, C>(3, 11, in.stride, in.data(), out.stride, out.data(), means.data(), deviations.data(), per_channel);
        ExpectStored(out, 0, [&](int x, int y, int c) {
          const int from = per_channel ? c : 0;
          return (in.At(x, y, c) - means[from]) / deviations[from];
        });
      }
}

TEST(PortableNormalisation, CountsEachChannelByItself) {
  SweepNormalisations<u8, 1>();
  SweepNormalisations<u8, 3>();
  SweepNormalisations<u8, 4>();
  SweepNormalisations<float, 3>();
}

template <class T>
void SplitAndMerge() {
  TestImage<T> in(3, 21, 4, 1), planes(12, 21, 1, 2), out(3, 21, 4, 3);
  in.FillRandomly();
  // The planes lie below one another in one image, 3 rows each, so a single ExpectImage covers
  // them: row 7 is row 1 of channel 2.
  T* p[] = {&planes.At(0, 0), &planes.At(0, 3), &planes.At(0, 6), &planes.At(0, 9)};
  Split4Channels<T>(3, 21, in.stride, in.data(), planes.stride, p[0], p[1], p[2], p[3]);
  ExpectImage(planes, [&](int x, int y, int) { return in.At(x, y % 3, y / 3); });
  Merge4Channels<T>(3, 21, planes.stride, p[0], p[1], p[2], p[3], out.stride, out.data());
  ExpectImage(out, [&](int x, int y, int c) { return in.At(x, y, c); });

  TestImage<T> three(3, 21, 3, 4), apart(9, 21, 1, 5);
  // Planes go in as 3, 0, 2, so the kernel has to follow its pointers and not the order in memory.
  Merge3Channels<T>(3, 21, planes.stride, p[3], p[0], p[2], three.stride, three.data());
  ExpectImage(three, [&](int x, int y, int c) { return in.At(x, y, c == 0 ? 3 : c == 1 ? 0 : 2); });
  Split3Channels<T>(3, 21, three.stride, three.data(), apart.stride, &apart.At(0, 0), &apart.At(0, 3), &apart.At(0, 6));
  ExpectImage(apart, [&](int x, int y, int) { return three.At(x, y % 3, y / 3); });
}

TEST(PortableChannels, SplitAndMerge) {
  SplitAndMerge<u8>();
  SplitAndMerge<float>();
}

}  // namespace
