/*
 * Tests three kinds of correlation: patches of two maps compared over a square of displacements,
 * the same along rows only, and images filtered with weights given as a second input. Shapes and
 * settings come first. The later tests recompute each output element with plain loops and compare.
 * They keep the order a caller needs: fix the output shape, ask for the workspace size, allocate
 * it, run forward. Maps supplies the reference for the first two kinds.
 */
#include "network/oplib/correlation.h"

#include "network/fmath/fmath.h"
#include "network/oplib/forward.h"

namespace oplib {
namespace {

TEST(Correlations, Shapes) {
  const TensorDesc input = Desc({64, 48, 3, 2});
  // Shapes read width, height, channels, images. After padding, a side loses max_displacement +
  // kernel_size / 2 at both ends, and dividing by stride_1 rounds up: 64 - 2 * 5 = 54 gives 8 at
  // stride 7. The channels are the square of 2 * (max_displacement / stride_2) + 1, so 20 / 2
  // gives 21 * 21 = 441. A displacement of 24 uses up the height of 48.
  const std::pair<CorrelationDesc, Shape> kSquare[] = {
      {{.pad = 20, .stride_2 = 2, .max_displacement = 20}, {64, 48, 441, 2}},
      {{.kernel_size = 3, .stride_1 = 7, .stride_2 = 3, .max_displacement = 4}, {8, 6, 9, 2}},
      {{.kernel_size = 0, .max_displacement = 0}, {64, 48, 1, 2}},
      {{.kernel_size = 2}, kRefused},
      {{.stride_1 = 0}, kRefused},
      {{.stride_2 = 0}, kRefused},
      {{.max_displacement = 24}, kRefused},
      {{.pad = UINT64_MAX}, kRefused},
      {{.pad = INT32_MAX, .max_displacement = INT32_MAX}, kRefused},
  };
  for (const auto& [desc, shape] : kSquare) EXPECT_EQ(Infer(correlation_infer_shape, &desc, &input), shape);

  // Displacements shorten the width alone: 64 - 2 * (4 + 1) = 54 gives 11 at stride 5, while the
  // height of 48 gives 10. A single direction leaves 4 + 1 = 5 channels instead of 9, yet the
  // width still shrinks at both ends.
  const std::pair<Correlation1DDesc, Shape> kRow[] = {
      {{.pad = 40, .kernel_size = 1, .max_displacement = 40}, {64, 48, 81, 2}},
      {{.kernel_size = 3, .stride_1 = 5, .max_displacement = 4, .single_direction = 1}, {11, 10, 5, 2}},
      {{.kernel_size = 1, .max_displacement = 32}, kRefused},
      {{.kernel_size = 1, .stride_2 = 0}, kRefused},
  };
  for (const auto& [desc, shape] : kRow) EXPECT_EQ(Infer(correlation1d_infer_shape, &desc, &input), shape);

  // Without padding the size is 64 - 5 + 1 by 48 - 3 + 1, with 6 / 3 * 3 channels. Refused are 4
  // filter channels, no multiple of the input's 3, and three filter sets for two images.
  const std::tuple<Shape, int, Shape> kFiltered[] = {
      {{5, 3, 6, 1}, 3, {60, 46, 6, 2}}, {{5, 3, 4, 1}, 1, kRefused},  {{5, 3, 3, 3}, 1, kRefused},
      {{5, 3, 3, 0}, 1, kRefused},       {{66, 3, 3, 1}, 1, kRefused}, {{5, 3, 3, 1}, -1, kRefused},
  };
  for (const auto& [filters, groups, shape] : kFiltered) {
    const auto rule = [&, filters = Desc(filters), groups = groups](uint64_t* ndims, uint64_t* dims) {
      return correlation2d_infer_shape(&input, &filters, ndims, dims, groups);
    };
    EXPECT_EQ(Infer(rule), shape);
  }
  // An output of 0 channels is what zero groups would yield, so matching shapes alone must not let
  // it pass.
  EXPECT_EQ(correlation2d_check(&input, Described({5, 3, 3, 1}), Described({60, 46, 0, 2}), 0), kInvalidArguments);
}

TEST(Correlations, Checks) {
  const TensorDesc map = Desc({8, 8, 3, 1}), bytes = Desc({8, 8, 3, 1}, kUint8);
  const CorrelationDesc square;
  EXPECT_EQ(correlation_check(&square, &map, &map), kSuccess);
  EXPECT_EQ(correlation_check(&square, &bytes, &bytes), kInvalidArguments);
  // A pad_shift may not exceed pad in size: -2 is refused with a pad of 1, while -1 passes in a
  // later test. INT32_MIN has no positive counterpart in 32 bits, so negating it to get its size
  // would overflow.
  const Correlation1DDesc kBad[] = {
      {.kernel_size = 2},
      {.kernel_size = 1, .max_displacement = 0},
      {.kernel_size = 1, .single_direction = 2},
      {.kernel_size = 1, .correlation_type = 2},
      {.pad = 1, .kernel_size = 1, .pad_shift = -2},
      {.pad = 1, .kernel_size = 1, .pad_shift = INT32_MIN},
  };
  for (const auto& desc : kBad) EXPECT_EQ(correlation1d_check(&desc, &map, &map), kInvalidArguments);
}

// The maps of one comparison, with zeros all around.
struct Maps {
  // Different seeds keep the two maps apart, so that mixing them up shows in the results.
  explicit Maps(const Shape& shape) : first(shape, 1), second(shape, 2) {}

  // The border test comes before normalising, so padding stays 0 and is not shifted by a mean.
  // Normalising works across the channels of one pixel, with the variance taken as the mean square
  // less the squared mean.
  static double Pixel(Tensor& map, bool normalised, int64_t n, int64_t c, int64_t y, int64_t x) {
    if (y < 0 || y >= map.desc.height() || x < 0 || x >= map.desc.width()) return 0;
    if (!normalised) return map.at(n, c, y, x);
    double mean = 0, square = 0;
    for (int64_t i = 0; i < map.desc.channels(); ++i) {
      mean += map.at(n, i, y, x) / map.desc.channels();
      square += std::pow(map.at(n, i, y, x), 2) / map.desc.channels();
    }
    return (map.at(n, c, y, x) - mean) / std::sqrt(square - mean * mean);
  }

  // The patch of the first map at (top, left) against the one that lies (dy, dx) further in the second.
  double Compare(const auto& desc, bool normalised, int64_t n, int64_t top, int64_t left, int64_t dy, int64_t dx) {
    const int64_t side = desc.kernel_size, channels = first.desc.channels();
    double sum = 0;
    ForElements(Desc({side, side, channels, 1}), [&](int64_t, int64_t c, int64_t y, int64_t x) {
      const double a = Pixel(first, normalised, n, c, top + y, left + x);
      const double b = Pixel(second, normalised, n, c, top + y + dy, left + x + dx);
      sum += desc.correlation_type == kCorrelationMultiply ? a * b : std::abs(a - b);
    });
    return sum / (side * side * channels);
  }

  Tensor first, second;
};

TEST(Correlation, ComparesPatchesOnAGrid) {
  const CorrelationDesc kCases[] = {
      {.pad = 1},
      {.pad = 3, .kernel_size = 3, .stride_1 = 2, .stride_2 = 2, .max_displacement = 3},
      {.pad = 1, .kernel_size = 3, .max_displacement = 2, .correlation_type = kCorrelationAbsDiff},
  };
  const OpContext context;
  Maps maps({10, 7, 5, 2});
  for (const auto& desc : kCases) {
    const TensorDesc* input = &maps.first.desc;
    const Shape shape = Infer(correlation_infer_shape, &desc, input);
    // The same seed gives both tensors equal contents, so old keeps what forward overwrites in out
    // and the beta term needs.
    Tensor out(shape, 3), old(shape, 3);
    uint64_t bytes = 0;
    ASSERT_EQ(correlation_get_workspace_size(&context, input, &out.desc, &desc, &bytes), kSuccess);
    // Counted in floats of 4 bytes: one output image and a padded copy of one image from each map.
    // A pad of 1 makes the copies 2 * 5 * 12 * 9 = 1080 floats.
    EXPECT_EQ(bytes, 4 * (out.desc.image_size() + 2 * 5 * (10 + 2 * desc.pad) * (7 + 2 * desc.pad)));
    Workspace workspace(bytes);
    const float alpha = 2, beta = 0.5;
    EXPECT_FORWARD(correlation_forward(&context, &alpha, input, maps.first.data(), maps.second.data(), &desc, bytes,
                                       workspace.data(), &beta, &out.desc, out.data()));
    const int64_t radius = desc.max_displacement / desc.stride_2, side = 2 * radius + 1;
    // The first centre lies max_displacement + kernel_size / 2 into the padded map. Going back to
    // the patch corner cancels the half kernel, and subtracting pad returns to map coordinates.
    const int64_t origin = desc.max_displacement - desc.pad;
    // Channels run through the displacements row by row. With side 3 and stride_2 of 2, channel 5
    // is row 1, column 2, hence dy = 0 and dx = 2.
    const auto expected = [&](int64_t n, int64_t d, int64_t y, int64_t x) {
      return alpha * maps.Compare(desc, false, n, origin + y * desc.stride_1, origin + x * desc.stride_1,
                                  (d / side - radius) * desc.stride_2, (d % side - radius) * desc.stride_2) +
             beta * old.at(n, d, y, x);
    };
    EXPECT_TRUE(Holds(out, expected, 1e-6));
  }
}

TEST(Correlation1D, ComparesPatchesAlongRows) {
  // The last two numbers are written out by hand, as a reference independent of the library. In
  // the first case they are 3 - 2 = 1 and -(3 / 2) * 2 = -2, so its channels stand for shifts of
  // -2, 0 and 2.
  const struct {
    Correlation1DDesc desc;
    int64_t left, first_shift;  // of the first patch, and of its partner in channel 0
  } kCases[] = {
      {{.pad = 2, .kernel_size = 3, .stride_1 = 2, .stride_2 = 2, .max_displacement = 3}, 1, -2},
      {{.pad = 2, .kernel_size = 3, .max_displacement = 2, .pad_shift = 2, .single_direction = 1}, 2, 0},
      {{.pad = 1, .kernel_size = 1, .pad_shift = -1, .single_direction = -1, .mvn = true, .correlation_type = 1},
       -1,
       -1},
      // Through the matrix product.
      {{.pad = 3, .kernel_size = 1, .max_displacement = 3}, 0, -3},
      {{.pad = 3, .kernel_size = 1, .max_displacement = 3, .pad_shift = 2, .single_direction = 1, .mvn = true}, 0, -1},
  };
  Maps maps({10, 5, 6, 2});
  const TensorDesc* input = &maps.first.desc;
  for (const int threads : {1, 3})
    for (const auto& c : kCases) {
      const Context context(threads);
      Tensor out(Infer(correlation1d_infer_shape, &c.desc, input));
      ASSERT_EQ(correlation1d_check(&c.desc, input, &out.desc), kSuccess);
      uint64_t bytes = 0;
      ASSERT_EQ(correlation1d_get_workspace_size(context, input, &out.desc, &c.desc, &bytes), kSuccess);
      // Rows are padded by half a kernel at each end, which for an odd kernel makes 5 +
      // kernel_size - 1 of them.
      const uint64_t padded = 6 * (10 + 2 * c.desc.pad) * (4 + c.desc.kernel_size);
      // This part is in bytes already and is needed once per thread, so it stays outside the
      // factor of 4 below.
      const uint64_t for_thread =
          400 + QMT::fmath::armGemmNTGetSize<float>(1, 10, 10, 6, 6, 6, 10) + 88 * (threads > 1);
      EXPECT_EQ(bytes, 4 * (out.desc.image_size() + 4 * padded) + threads * for_thread);
      Workspace workspace(bytes);
      EXPECT_FORWARD(correlation1d_forward(context, &kOne, input, maps.first.data(), maps.second.data(), &c.desc, bytes,
                                           workspace.data(), &kZero, &out.desc, out.data()));
      const auto expected = [&](int64_t n, int64_t d, int64_t y, int64_t x) {
        return maps.Compare(c.desc, c.desc.mvn, n, y * c.desc.stride_1 - c.desc.kernel_size / 2,
                            c.left + x * c.desc.stride_1, 0, c.first_shift + d * c.desc.stride_2);
      };
      // The index of the case; it works only because c is a reference into kCases.
      EXPECT_TRUE(Holds(out, expected, 1e-6)) << &c - kCases;
    }
}

TEST(Correlation2d, FiltersEachImageWithItsOwnFilters) {
  const OpContext context;
  // Four images meet two filter sets, so images 0 and 1 use the first set and images 2 and 3 the
  // second.
  Tensor search({6, 5, 4, 4}, 1), filters({3, 2, 8, 2}, 2);
  for (const int groups : {1, 2, 3, 5}) {  // with 3 a channel is left over, with 5 a group has none
    Tensor out({4, 4, 2 * groups, 4});
    ASSERT_EQ(correlation2d_check(&search.desc, &filters.desc, &out.desc, groups), kSuccess);
    uint64_t bytes = 0;
    ASSERT_EQ(correlation2d_get_workspace_size(&context, &search.desc, &filters.desc, &out.desc, &bytes, groups),
              kSuccess);
    Workspace workspace(bytes);
    EXPECT_FORWARD(correlation2d_forward(&context, &search.desc, search.data(), &filters.desc, filters.data(),
                                         workspace.data(), &out.desc, out.data(), groups));
    // Rounding down gives 1 for three groups, leaving search channel 3 unread, and 0 for five,
    // where the sum is empty and the output must be 0.
    const int64_t share = 4 / groups;
    // Each group yields two outputs. With two groups, output 3 applies filter channels 6 and 7 to
    // search channels 2 and 3. The filter is not mirrored and the sum is not averaged.
    const auto expected = [&](int64_t n, int64_t m, int64_t y, int64_t x) {
      double sum = 0;
      ForElements(Desc({3, 2, share, 1}), [&](int64_t, int64_t c, int64_t i, int64_t j) {
        sum += filters.at(n / 2, m * share + c, i, j) * search.at(n, m / 2 * share + c, y + i, x + j);
      });
      return sum;
    };
    EXPECT_TRUE(Holds(out, expected, 1e-6)) << groups;
  }
}

}  // namespace
}  // namespace oplib
