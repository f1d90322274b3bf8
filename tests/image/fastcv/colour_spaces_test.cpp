/*
 * Pins the YCrCb, HSV and Lab conversions to fixed pixel values for bytes and floats, and the
 * tables for Lab to points of their curves. GroupedAndSingle repeats one pixel nine times and
 * hands back the first and the last result, so a difference between grouped and leftover pixels
 * shows. Bytes must match exactly, listed floats within a tolerance. The fourth-channel test
 * compares runs with three and four channels instead of using listed values.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "image/fastcv/entry.h"
#include "image/fastcv/lab_tables.h"

namespace QMT::fastcv {
namespace {

using colour_check::Kernel;
using colour_check::Noise;
using u8 = unsigned char;

template <class T>
using Pixel = std::vector<T>;

// Nine equal pixels: the first eight fill a group, the ninth stands alone.
template <class T>
std::pair<Pixel<T>, Pixel<T>> GroupedAndSingle(Kernel<T> run, const Pixel<T>& pixel, int channels) {
  // channels counts those of the output; the input's follow from the length of pixel, so a
  // conversion from 4 to 3 takes four values and channels = 3.
  std::vector<T> in, out(9 * channels);
  for (int x = 0; x < 9; ++x) in.insert(in.end(), pixel.begin(), pixel.end());
  // Strides count elements, not bytes: for floats of three channels both are 27.
  run(1, 9, in.size(), in.data(), out.size(), out.data());
  return {Pixel<T>(out.begin(), out.begin() + channels), Pixel<T>(out.end() - channels, out.end())};
}

// An empty single means that the lone pixel must equal the grouped one; it is filled where
// rounding differs. The saturation of {145, 88, 240} is 152 * 255 / 240 = 161.5, which the group
// gives as 161 and the lone pixel as 162.
struct ByteCase {
  Kernel<u8> run;
  Pixel<u8> in, grouped, single;
};

TEST(ColourSpaces, ConvertsBytes) {
  const auto to_ycc = Entry<u8, BGR2YCrCbImage<u8, 3, u8, 3>>, from_ycc = Entry<u8, YCrCb2BGRImage<u8, 3, u8, 3>>;
  const auto to_hsv = Entry<u8, BGR2HSVImage<u8, 3, u8, 3>>, from_hsv = Entry<u8, HSV2BGRImage<u8, 3, u8, 3>>;
  const auto to_lab = Entry<u8, BGR2LABImage<u8, 3, u8, 3>>, from_lab = Entry<u8, LAB2BGRImage<u8, 3, u8, 3>>;
  // Byte hues are half degrees: {200, 100, 50} lies at 220 degrees and gives 110. Lab stores L
  // times 2.55 and shifts a and b by 128, so red with L = 53.24, a = 80.09 and b = 67.20 becomes
  // {136, 208, 195}. YCrCb puts Cr before Cb.
  const ByteCase kCases[] = {
      {to_ycc, {0, 0, 0}, {0, 128, 128}, {}},
      {to_ycc, {0, 0, 255}, {76, 255, 85}, {}},
      {to_ycc, {255, 0, 0}, {29, 107, 255}, {}},
      {to_ycc, {0, 255, 0}, {150, 21, 43}, {}},
      {to_ycc, {10, 20, 30}, {22, 134, 121}, {}},
      {from_ycc, {128, 127, 128}, {128, 129, 127}, {}},
      {from_ycc, {128, 128, 127}, {126, 128, 128}, {}},
      {from_ycc, {0, 255, 255}, {225, 0, 178}, {}},
      {from_ycc, {255, 0, 0}, {28, 255, 75}, {}},
      {to_hsv, {0, 0, 0}, {0, 0, 0}, {}},
      {to_hsv, {0, 0, 255}, {0, 255, 255}, {}},
      {to_hsv, {0, 255, 0}, {60, 255, 255}, {}},
      {to_hsv, {255, 0, 0}, {120, 255, 255}, {}},
      {to_hsv, {0, 255, 255}, {30, 255, 255}, {}},
      {to_hsv, {255, 0, 255}, {150, 255, 255}, {}},
      {to_hsv, {200, 100, 50}, {110, 191, 200}, {}},
      {to_hsv, {12, 11, 71}, {180, 215, 71}, {}},
      {to_hsv, {145, 88, 240}, {169, 161, 240}, {169, 162, 240}},
      {from_hsv, {30, 255, 255}, {0, 255, 255}, {}},
      {from_hsv, {200, 255, 255}, {0, 0, 255}, {}},
      {from_hsv, {90, 128, 200}, {200, 200, 100}, {}},
      {from_hsv, {31, 255, 255}, {0, 255, 246}, {0, 255, 247}},
      {to_lab, {0, 0, 0}, {0, 128, 128}, {}},
      {to_lab, {128, 128, 128}, {137, 128, 128}, {}},
      {to_lab, {0, 0, 255}, {136, 208, 195}, {}},
      {to_lab, {255, 0, 0}, {82, 207, 20}, {}},
      {to_lab, {0, 255, 0}, {224, 42, 211}, {}},
      {from_lab, {0, 128, 128}, {0, 0, 0}, {}},
      {from_lab, {128, 128, 128}, {119, 119, 119}, {}},
      {from_lab, {5, 128, 128}, {7, 7, 7}, {}},
      {from_lab, {255, 255, 255}, {0, 70, 255}, {}},
      {from_lab, {0, 0, 0}, {194, 64, 0}, {}},
      {from_lab, {203, 158, 38}, {255, 189, 107}, {255, 189, 106}},
      {from_lab, {8, 206, 28}, {158, 0, 0}, {157, 0, 0}},
  };
  for (const auto& [run, in, grouped, single] : kCases) {
    const auto out = GroupedAndSingle(run, in, 3);
    const auto text = testing::PrintToString(in);
    EXPECT_EQ(out.first, grouped) << text;
    EXPECT_EQ(out.second, single.empty() ? grouped : single) << text;
  }
  // A hue of 359 degrees halves to 179.5, which comes out as 0 in a group and as 180 alone; both
  // stand for red.
  EXPECT_EQ(GroupedAndSingle(to_hsv, {12, 10, 130}, 3).first[0], 0);
  EXPECT_EQ(GroupedAndSingle(to_hsv, {12, 10, 130}, 3).second[0], 180);
}

TEST(ColourSpaces, ConvertsFloats) {
  const auto to_ycc = Entry<float, BGR2YCrCbImage<float, 3, float, 3>>,
             from_ycc = Entry<float, YCrCb2BGRImage<float, 3, float, 3>>;
  const auto to_hsv = Entry<float, BGR2HSVImage<float, 3, float, 3>>,
             from_hsv = Entry<float, HSV2BGRImage<float, 3, float, 3>>;
  const auto to_lab = Entry<float, BGR2LABImage<float, 3, float, 3>>,
             from_lab = Entry<float, LAB2BGRImage<float, 3, float, 3>>;
  // Hue is in degrees here and nothing is cut to a range: {2, 4, 8} keeps its value of 8, and a
  // hue of 400 runs 40 / 60 past the full circle and gives a blue of -0.667.
  const struct {
    Kernel<float> run;
    Pixel<float> in, out;
  } kCases[] = {
      {to_ycc, {1, 1, 1}, {1, 0.5, 0.5}},
      {to_ycc, {0, 0, 2}, {0.598, 1.499626, 0.162728}},
      {from_ycc, {0.5, 1, 0}, {-0.3865, 0.315, 1.2015}},
      {to_hsv, {0.25, 0.5, 1}, {20, 0.75, 1}},
      {to_hsv, {2, 4, 8}, {20, 0.75, 8}},
      {to_hsv, {1, 0, 1}, {300, 1, 1}},
      {from_hsv, {30, 0.5, 0.8}, {0.4, 0.6, 0.8}},
      {from_hsv, {90, 0.5, 0.8}, {0.4, 0.8, 0.6}},
      {from_hsv, {150, 0.5, 0.8}, {0.6, 0.8, 0.4}},
      {from_hsv, {210, 0.5, 0.8}, {0.8, 0.6, 0.4}},
      {from_hsv, {270, 0.5, 0.8}, {0.8, 0.4, 0.6}},
      {from_hsv, {330, 0.5, 0.8}, {0.6, 0.4, 0.8}},
      {from_hsv, {60, 1, 1}, {0, 1, 1}},
      {from_hsv, {180, 1, 1}, {1, 1, 0}},
      {from_hsv, {-30, 1, 1}, {0, -0.5, 1}},
      {from_hsv, {400, 1, 1}, {-0.6666667, 0, 1}},
      {to_lab, {0, 0, 0}, {0, 0, 0}},
      {to_lab, {0, 0, 1}, {53.2406, 80.0942, 67.2015}},
      {to_lab, {1, 0, 0}, {32.2957, 79.1870, -107.8618}},
      {to_lab, {1, 1, 1}, {100, 0, 0}},
      {from_lab, {0, 0, 0}, {0, 0, 0}},
      {from_lab, {100, 0, 0}, {1, 1, 1}},
  };
  for (const auto& [run, in, out] : kCases) {
    const auto found = GroupedAndSingle(run, in, 3);
    for (int c = 0; c < 3; ++c) {
      // The allowance grows with the expected value, about 2e-4 for -107.8618; conversions to Lab
      // get 1e-4 more, as their expected figures have at most four decimals.
      const float tolerance = std::max(1.0f, std::abs(out[c])) * 2e-6f + (run == to_lab ? 1e-4f : 0);
      EXPECT_NEAR(found.first[c], out[c], tolerance) << testing::PrintToString(in) << ", channel " << c;
      EXPECT_NEAR(found.second[c], out[c], tolerance) << testing::PrintToString(in) << ", channel " << c;
    }
  }
}

// A fourth channel is skipped on the way in and opaque on the way out.
template <class T>
void ExpectFourthChannelApart() {
  const struct {
    Kernel<T> with_three, with_four;
  } kFrom[] = {{Entry<T, BGR2YCrCbImage<T, 3, T, 3>>, Entry<T, BGR2YCrCbImage<T, 4, T, 3>>},
               {Entry<T, BGR2HSVImage<T, 3, T, 3>>, Entry<T, BGR2HSVImage<T, 4, T, 3>>},
               {Entry<T, BGR2LABImage<T, 3, T, 3>>, Entry<T, BGR2LABImage<T, 4, T, 3>>}},
    kTo[] = {{Entry<T, YCrCb2BGRImage<T, 3, T, 3>>, Entry<T, YCrCb2BGRImage<T, 3, T, 4>>},
             {Entry<T, HSV2BGRImage<T, 3, T, 3>>, Entry<T, HSV2BGRImage<T, 3, T, 4>>},
             {Entry<T, LAB2BGRImage<T, 3, T, 3>>, Entry<T, LAB2BGRImage<T, 3, T, 4>>}};
  const auto colour = Noise<T>(3);
  // The 7 would show in the results if the fourth value were mixed in, since they must equal the
  // three-channel ones exactly.
  const Pixel<T> with_alpha = {colour[0], colour[1], colour[2], 7};
  for (const auto& [three, four] : kFrom) {
    EXPECT_EQ(GroupedAndSingle(three, colour, 3), GroupedAndSingle(four, with_alpha, 3));
  }
  for (const auto& [three, four] : kTo) {
    auto expected = GroupedAndSingle(three, colour, 3);
    const T opaque = sizeof(T) == 1 ? 255 : 1;
    expected.first.push_back(opaque);
    expected.second.push_back(opaque);
    EXPECT_EQ(GroupedAndSingle(four, colour, 4), expected);
  }
}

TEST(ColourSpaces, KeepsTheFourthChannelApart) {
  ExpectFourthChannelApart<u8>();
  ExpectFourthChannelApart<float>();
}

TEST(LabTables, HoldTheirCurves) {
  // The first table maps bytes to linear light, scaled so that 255 gives 2040, and the second
  // takes such values to cube roots with 32768 for 1. Index 0 gives 4520, 16 / 116 of 32768,
  // because small inputs follow a straight line; the curves take over between 10 and 11 and
  // between 18 and 19.
  const struct {
    int index, value;
  } kLinear[] = {{0, 0}, {1, 1}, {10, 6}, {11, 7}, {12, 8}, {50, 65}, {128, 440}, {200, 1178}, {255, 2040}},
    kRoots[] = {{0, 4520},    {1, 4645},     {18, 6771},    {19, 6894},   {100, 11992},
                {324, 17745}, {1000, 25837}, {2040, 32768}, {3071, 37555}};
  for (const auto& [index, value] : kLinear) EXPECT_EQ(srgbToLinearU16()[index], value) << index;
  for (const auto& [index, value] : kRoots) EXPECT_EQ(labCubeRootU16()[index], value) << index;

  for (const Spline* spline : {&srgbToLinearSpline(), &linearToSrgbSpline()}) {
    EXPECT_EQ(spline->front().a, 0);
    EXPECT_EQ(spline->front().c, 0);
    EXPECT_EQ(spline->back().c, 0);
    EXPECT_EQ(spline->back().d, 0);
    EXPECT_EQ(Evaluate(*spline, 1), 1);
  }
  EXPECT_EQ(Evaluate(srgbToLinearSpline(), 0.5f), 0.21404114f);
  EXPECT_EQ(Evaluate(linearToSrgbSpline(), 0.5f), 0.73535699f);
  // Beyond 0 and 1 the curve goes on as a straight line: 0.01 past white adds 0.01 * 2.275, and
  // -0.01 / 12.92 is -0.000774.
  EXPECT_NEAR(Evaluate(srgbToLinearSpline(), 1.01f), 1.0227, 1e-4);
  EXPECT_NEAR(Evaluate(srgbToLinearSpline(), -0.01f), -0.000774, 1e-6);
}

}  // namespace
}  // namespace QMT::fastcv
