/*
 * Checks how planes are gathered into pixels of four lanes, split again and padded, against values
 * that AtOr looks up one by one. A joined window feeds the split, and the three padders share one
 * reference.
 */
#include "network/oplib/planes.h"

#include "network/oplib/operands.h"

namespace oplib {
namespace {

float AtOr(Tensor& planes, int64_t c, int64_t y, int64_t x, float border) {
  return y < 0 || y >= planes.desc.height() || x < 0 || x >= planes.desc.width() ? border : planes.at(0, c, y, x);
}

TEST(Planes, WindowsAreJoinedAndSplit) {
  const struct {
    int64_t y, x, rows, cols;
  } kWindows[] = {{0, 0, 5, 9}, {-2, -1, 9, 13}, {1, 2, 3, 5}, {-1, 9, 3, 2}, {-4, -4, 2, 20}};
  for (int count = 1; count <= 4; ++count) {
    Tensor planes({9, 5, count, 1}, 1);
    for (const auto& window : kWindows) {
      Tensor pixels({4, window.cols, window.rows, 1});
      JoinWindow(planes.data(), count, 5, 9, window.y, window.x, window.rows, window.cols, -7, pixels.data());
      // Lanes from count upward are 0 inside the planes but hold the border -7 outside them. For
      // those lanes, lane % count picks a plane merely to learn whether the place is outside.
      EXPECT_TRUE(Holds(pixels, [&](int, int r, int c, int lane) {
        const float value = AtOr(planes, lane % count, window.y + r, window.x + c, -7);
        return lane < count || value == -7 ? value : 0;
      }));
      // The narrower width leaves out the last column while the rows of pixels stay window.cols
      // apart, which tells the stride from the width.
      for (int64_t width : {window.cols, window.cols - 1}) {
        Tensor back({width, window.rows, count, 1});
        SplitWindow(pixels.data(), window.cols, count, window.rows, width, back.data());
        EXPECT_TRUE(Holds(back, [&](int, int lane, int r, int c) { return pixels.at(0, r, c, lane); }));
      }
    }
  }
}

TEST(Planes, EachPadderHasItsOrderOfBorders) {
  Tensor in({5, 3, 4, 1}, 1), first({5, 6, 4, 1}), second({5, 6, 4, 1}), third({5, 6, 4, 1});
  // Left 1, right -1, top 2, bottom 1: a height of 3 becomes 6, and the negative border drops the
  // last column. The two calls below take the bottom before the top.
  zero_pad_planes(in.data(), 3, 5, 4, 1, -1, 2, 1, first.data());
  pad_planes_zero(in.data(), 3, 5, 4, 1, -1, 1, 2, second.data());
  pad_planes_zero_parallel(*Context(3), in.data(), 3, 5, 4, 1, -1, 1, 2, third.data());
  EXPECT_TRUE(Holds(first, [&](int, int c, int y, int x) { return AtOr(in, c, y - 2, x - 1, 0); }));
  EXPECT_TRUE(first.SameBits(second) && first.SameBits(third));
}

}  // namespace
}  // namespace oplib
