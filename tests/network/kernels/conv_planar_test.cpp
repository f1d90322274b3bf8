/*
 * Compares each planar convolution kernel bit for bit with a plain sum. The table gives the shape
 * and output layout of a kernel, and Check builds inputs of just the needed size, computes the
 * expected sums and calls the kernel. Input channels lie one after another as whole planes, while
 * the outputs of a pixel lie together.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/kernel_call.h"

namespace {

struct Kernel {
  const char* name;
  const void* function;
  int filter, stride, outputs;
  int rows, cols;  // of a pass
  // Output pixels lie in blocks of 2 x 2 rather than row by row.
  bool grouped;
};

// clang-format off
#define KERNEL(name, ...) {#name, reinterpret_cast<const void*>(conv_kernel_armv8_##name), __VA_ARGS__}
const Kernel kKernels[] = {
    KERNEL(flt3x3_out16, 3, 1, 16, 3, 2, false),
    KERNEL(flt3x3_out12, 3, 1, 12, 3, 2, false),
    KERNEL(flt3x3_out8, 3, 1, 8, 3, 2, false),
    KERNEL(flt3x3_out4, 3, 1, 4, 3, 6, false),
    KERNEL(stride2_flt3x3_out16, 3, 2, 16, 2, 2, true),
    KERNEL(stride2_flt3x3_out12, 3, 2, 12, 2, 3, false),
    KERNEL(stride2_flt3x3_out8, 3, 2, 8, 2, 2, true),
    KERNEL(stride2_flt3x3_out4, 3, 2, 4, 4, 3, false),
    KERNEL(flt5x5_out16, 5, 1, 16, 2, 3, false),
    KERNEL(flt5x5_out12, 5, 1, 12, 2, 4, false),
    KERNEL(flt5x5_out8, 5, 1, 8, 3, 4, false),
    KERNEL(flt5x5_out4, 5, 1, 4, 4, 4, false),
    KERNEL(stride2_flt5x5_out16, 5, 2, 16, 2, 2, true),
    KERNEL(stride2_flt5x5_out8, 5, 2, 8, 2, 2, true),
    KERNEL(stride2_flt5x5_out4, 5, 2, 4, 2, 2, true),
};
#undef KERNEL
// clang-format on

void Check(const Kernel& k, int rows, int cols, int channels) {
  const int in_rows = (rows - 1) * k.stride + k.filter, in_cols = (cols - 1) * k.stride + k.filter;
  // All kernels but those for 3 x 3 with stride 1 get one more readable float behind the input.
  const int taps = k.filter * k.filter, spare = k.filter == 3 && k.stride == 1 ? 0 : 1;
  GuardedFloats in(channels * in_rows * in_cols + spare), weights(channels * taps * k.outputs);
  GuardedFloats sums(rows * cols * k.outputs), expected(sums.size());
  // Both output arrays get the same seed because the kernels add to what the output already holds.
  in.Fill(1u), weights.Fill(2u), sums.Fill(3u), expected.Fill(3u);

  for (int i = 0; i < rows * cols * k.outputs; ++i) {
    const int output = i % k.outputs, x = i / k.outputs % cols, y = i / k.outputs / cols;
    // With 6 columns, the pixel at x = 3, y = 1 is number 4 + 2 + 1 = 7 when grouped and 6 + 3 = 9
    // otherwise.
    const int pixel = k.grouped ? y / 2 * 2 * cols + x / 2 * 4 + y % 2 * 2 + x % 2 : y * cols + x;
    // The order of the chain, channel by channel and then tap by tap, decides the rounding and so
    // belongs to what is tested.
    float& sum = expected[pixel * k.outputs + output];
    for (int c = 0; c < channels; ++c)
      for (int tap = 0; tap < taps; ++tap)
        sum =
            std::fma(weights[(c * taps + tap) * k.outputs + output],
                     in[(c * in_rows + y * k.stride + tap / k.filter) * in_cols + x * k.stride + tap % k.filter], sum);
  }

  const bool kept = Call(k.function, 0, in.data(), rows, cols, channels, weights.data(), sums.data());
  EXPECT_TRUE(kept && sums.SameBits(expected) && sums.FrontIntact())
      << k.name << ": " << rows << " x " << cols << ", " << channels << " channels";
}

TEST(PlanarConv, EqualsThePlainSum) {
  for (const Kernel& k : kKernels)
    for (int rows : {k.rows, 2 * k.rows})
      for (int cols : {k.cols, 3 * k.cols})
        for (int channels : {1, 3}) Check(k, rows, cols, channels);
}

}  // namespace
