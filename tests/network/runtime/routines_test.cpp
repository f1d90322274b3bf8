// Routines that no kernel type needs at the moment.
#include <gtest/gtest.h>

#include <cmath>

#include "network/kernels/kernel_call.h"
#include "network/kernels/panels.h"
#include "network/runtime/kernels/convolution/tile_gemm.h"
#include "network/runtime/kernels/layout.h"
#include "network/runtime/kernels/sgemm_nchw.h"

namespace vrk {
namespace {

TEST(Routines, PixelsOfAllChannelsAndBack) {
  const int n = 2, c = 6, pixels = 6;
  GuardedFloats blocked(n * 8 * pixels), interleaved(blocked.size()), back(blocked.size());
  Nc4hw4ToNhwc4(blocked.Fill(1u).data(), n, c, 2, 3, interleaved.data());
  for (int i = 0; i < n * 8 * pixels; ++i) {
    const int image = i / 8 / pixels, pixel = i / 8 % pixels, channel = i % 8;
    // The two padding lanes of the second block travel as well. Entry 13 is image 0, pixel 1,
    // channel 5, so it comes from block 1: (0 + 1) * 6 + 1 = 7, and 7 * 4 + 1 = 29.
    EXPECT_EQ(interleaved[i], blocked[((2 * image + channel / 4) * pixels + pixel) * 4 + channel % 4]);
  }
  Nhwc4ToNc4hw4(interleaved.data(), n, c, 2, 3, back.data());
  EXPECT_TRUE(back.SameBits(blocked));
}

TEST(Routines, ProductWithATransposedMatrix) {
  const int m = 9, n = 14, k = 70;
  // The size is divided by 4 because the buffer is counted in floats, not bytes.
  GuardedFloats a(k * m), b(k * n), c(m * n), expected(m * n), workspace(SgemmNchwWorkspaceSize(1, m, n, k) / 4);
  a.Fill(1u), b.Fill(2u), c.Fill(3u), expected.Fill(3u);
  SgemmNchwTN(m, n, k, a.data(), m, b.data(), n, workspace.data(), c.data(), n, 0.5f, 2);
  for (int i = 0; i < m * n; ++i) {
    float sum = 0;
    // One rounding for each step, taken in rising order, is part of what is compared: adding in
    // another order could change the last bits. For i = 20 this is row 1 of the transposed a and
    // column 6 of b.
    for (int step = 0; step < k; ++step) sum = std::fma(a[step * m + i / n], b[step * n + i % n], sum);
    expected[i] = std::fma(2.0f, expected[i], 0.5f * sum);
  }
  EXPECT_TRUE(c.SameBits(expected));
}

TEST(Routines, HardSwishBehindAProduct) {
  float a[16], in[12] = {-4, -3, 1, 10}, out[12], bias[4] = {};  // the unit matrix times three columns
  // With the unit matrix the product hands its input through, so `out` shows the hard swish alone:
  // 1 * (1 + 3) / 6 = 4 / 6, zero up to -3, and 10 unchanged.
  kernels::PackBands(
      0, 4, 4, [](int64_t row, int64_t step) { return row == step ? 1.f : 0.f; }, a);
  const TileGemm product{.a = a,
                         .rows = 4,
                         .block_rows = 4,
                         .depth = 4,
                         .b_plane = 3,
                         .c_plane = 3,
                         .bias = bias,
                         .ending = Ending::kHardSwish};
  product.Run(in, out, 3);
  const float expected[12] = {0, 0, 4 / 6.f, 10};
  for (int i = 0; i < 12; ++i) EXPECT_FLOAT_EQ(out[i], expected[i]);
}

}  // namespace
}  // namespace vrk
