/*
 * Checks the Winograd transforms on a single tile: the filter and the input are transformed,
 * multiplied point by point and transformed back, and the result is compared with the filter slid
 * over the tile directly. The two sides round differently, so they agree within an error and not
 * in their bits.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "network/kernels/winograd/tile.h"
#include "network/kernels/winograd/weights.h"

namespace kernels::winograd {
namespace {

// One tile of four channels against the sum over the filter.
template <class F, Sums kSums, bool kBiasFirst>
void CheckTile(float error) {
  // F::n has to be at least (F::m - 1) * F::step + F::r, or the plain sum below would read beyond
  // the tile.
  float tile[F::n][F::n][4], filter[F::r][F::r], weights[F::n][F::n];
  for (int i = 0; i < F::n * F::n * 4; ++i) tile[i / 4 / F::n][i / 4 % F::n][i % 4] = std::sin(i * i + 1.0f);
  for (int i = 0; i < F::r * F::r; ++i) filter[i / F::r][i % F::r] = std::cos(i * i + 1.0f);
  TransformFilter<F>(filter[0], weights);

  float32x4_t products[F::n][F::n];
  float out[F::m][F::m][4];
  TransformInput<F, kSums, 1>(
      1,
      [&](int j, float32x4_t(&column)[F::n]) {
        for (int i = 0; i < F::n; ++i) column[i] = vld1q_f32(tile[i][j]);
      },
      [&](int, int i, int j, float32x4_t x) { products[i][j] = vmulq_n_f32(x, weights[i][j]); });
  TransformOutput<F, kSums, kBiasFirst>(
      [&](int j, float32x4_t(&column)[F::n]) {
        for (int i = 0; i < F::n; ++i) column[i] = products[i][j];
      },
      vdupq_n_f32(3), [&](int i, int j, float32x4_t x) { vst1q_f32(out[i][j], x); });
  for (int i = 0; i < F::m * F::m * 4; ++i) {
    const int y = i / 4 / F::m, x = i / 4 % F::m;
    // The sum starts from the 3 that TransformOutput gets as its bias, and is kept in double so
    // that its own rounding hardly counts.
    double sum = 3;
    for (int k = 0; k < F::r * F::r; ++k)
      sum += double{filter[k / F::r][k % F::r]} * tile[y * F::step + k / F::r][x * F::step + k % F::r][i % 4];
    EXPECT_NEAR(out[y][x][i % 4], sum, error) << F::m << " x " << F::m << ", filter " << F::r << ": " << y << " " << x;
  }
}

// Each tile runs with two of the four pairings: sums in order with the bias first, and paired sums
// with the bias last.
template <class... F>
void CheckTiles(float error) {
  (CheckTile<F, Sums::kInOrder, true>(error), ...);
  (CheckTile<F, Sums::kPaired, false>(error), ...);
}

TEST(Winograd, TileEqualsThePlainSum) {
  CheckTiles<F2x3, F4x3, F6x3, F4x5, B4F5, B2F5, B2F5S2, B3F2>(5e-5f);
  CheckTiles<B7F3>(1e-3f);
}

}  // namespace
}  // namespace kernels::winograd
