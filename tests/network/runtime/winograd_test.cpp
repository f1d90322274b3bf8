// Winograd convolutions on whole numbers, where every type gives the same results, and on blocks of any size.
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "network/runtime/kernels/convolution/convolution.h"
#include "network/runtime/kernels/layout.h"

namespace vrk {
namespace {

struct Type {
  const char* name;
  const ConvMember& member;
  // At stride 1 a tile yields tile - filter + 1 output rows, for b2f3 4 - 3 + 1 = 2. At stride 2
  // it is (7 - 5) / 2 + 1 = 2.
  int filter, stride, tile;  // input rows and columns of a tile
};
const Type kTypes[] = {
    {"b2f3", kConvWinogradB2F3, 3, 1, 4},     {"b4f3", kConvWinogradB4F3, 3, 1, 6},
    {"b6f3", kConvWinogradB6F3, 3, 1, 8},     {"b7f3", kConvWinogradB7F3, 3, 1, 9},
    {"b2f5s2", kConvWinogradB2F5S2, 5, 2, 7}, {"b2f5", kConvWinogradB2F5, 5, 1, 6},
    {"b4f5", kConvWinogradB4F5, 5, 1, 8},     {"b3f2", kConvWinogradB3F2, 2, 1, 4},
};

// 5 to 13 channels on 30 x 53 pixels: N, C, H, W.
std::vector<float> Convolve(const Type& type, int border, int limit) {
  ConvShape s;
  s.kernel_h = s.kernel_w = type.filter, s.stride_h = s.stride_w = type.stride, s.pad_h = s.pad_w = type.filter / 2;
  s.c = 5, s.outputs = 13, s.h = 30, s.w = 53, s.border = border;
  // The division rounds down: filter 5 at stride 2 gives (30 + 4 - 5) / 2 + 1 = 15 rows. Filter 2
  // with padding 1 gives 31, one more than the input.
  s.out_h = (s.h + 2 * s.pad_h - type.filter) / type.stride + 1;
  s.out_w = (s.w + 2 * s.pad_w - type.filter) / type.stride + 1;
  s.tuning[0] = s.tuning[1] = limit, s.tuning[2] = 4, s.tuning[3] = 8;
  EXPECT_TRUE(type.member.fits(s));

  // The blocked layout holds channels in fours, so 5 inputs need room for 8 and 13 outputs room
  // for 16. The bias is filled up to 16 with zeros.
  std::vector<float> plain(s.c * s.Pixels()), in(8 * s.Pixels()), raw(s.outputs * s.c * s.Taps()), bias(16);
  // Inputs run from -5 to 5 and weights from -3 to 3, all whole, so the exact results are whole
  // too and rounding can remove the small errors of the transforms.
  for (size_t i = 0; i < plain.size(); ++i) plain[i] = static_cast<float>(i * 7 % 11) - 5;
  for (size_t i = 0; i < raw.size(); ++i) raw[i] = static_cast<float>(i * 5 % 7) - 3;
  for (int i = 0; i < s.outputs; ++i) bias[i] = static_cast<float>(i);
  NchwToNc4hw4(plain.data(), 1, s.c, s.h, s.w, in.data());
  std::vector<float> packed(type.member.weight_bytes(s) / 4), scratch(type.member.scratch_bytes(s) / 4);
  std::vector<float> blocked(16 * s.OutPixels()), out(s.outputs * s.OutPixels());
  type.member.pack(s, raw.data(), packed.data());
  const ConvData data{in.data(), packed.data(), bias.data(), scratch.data(), blocked.data()};
  EXPECT_EQ(type.member.run[border][kNoActivation](s, data), kOk);
  Nc4hw4ToNchw(blocked.data(), 1, s.outputs, s.out_h, s.out_w, out.data());
  return out;
}

TEST(Winograd, WholeNumbers) {
  struct {
    int filter, stride, border;
    double first, last, sum, weighted;
  } const wanted[] = {{3, 1, kZeroBorder, -64, 54, 124019, 744517},
                      {3, 1, kMirroredBorder, -44, -1, 124084, 745162},
                      {5, 2, kZeroBorder, -85, -86, 31538, 193404}};
  for (const Type& type : kTypes)
    for (const auto& [filter, stride, border, first, last, sum, weighted] : wanted) {
      if (type.filter != filter || type.stride != stride) continue;
      const std::vector<float> out = Convolve(type, border, 20);
      double found = 0, found_weighted = 0;
      // Rounds before adding, so that errors do not pile up. The second sum weights each value by
      // its position modulo 13, so that it can show exchanged values, which a plain sum misses.
      for (size_t i = 0; i < out.size(); ++i)
        found += std::round(out[i]), found_weighted += i % 13 * std::round(out[i]);
      EXPECT_EQ(std::round(out.front()), first) << type.name;
      EXPECT_EQ(std::round(out.back()), last) << type.name;
      EXPECT_EQ(found, sum) << type.name;
      EXPECT_EQ(found_weighted, weighted) << type.name;
    }
}

TEST(Winograd, BlocksChangeNothing) {
  for (const Type& type : kTypes) {
    // Compared without rounding, so the floats themselves have to be equal. The limits are one
    // tile, one more than a tile, and 100, which is beyond both sides of the 30 x 53 image.
    const std::vector<float> one_tile = Convolve(type, kZeroBorder, type.tile);
    EXPECT_EQ(Convolve(type, kZeroBorder, type.tile + 1), one_tile) << type.name;
    EXPECT_EQ(Convolve(type, kZeroBorder, 100), one_tile) << type.name;
  }
}

}  // namespace
}  // namespace vrk
