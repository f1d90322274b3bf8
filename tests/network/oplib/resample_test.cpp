/*
 * Checks operators that resize, warp or sample images. Most tests compute the source place of an
 * output pixel in double precision and read it with Between, which interpolates linearly and takes
 * pixels outside the plane as 0. Operators that repeat the border are matched by limiting the
 * place before Between is called. Forward warping pushes pixels to their targets instead, so it is
 * checked with worked numbers and whole steps. Undefined and huge places are planted among the
 * inputs, which must not disturb the other results.
 */
#include "network/oplib/resample.h"

#include "network/oplib/forward.h"

namespace oplib {
namespace {

using testing::ElementsAre;

double Tent(double distance) { return std::max(1 - std::abs(distance), 0.0); }

// The value between the pixels of a plane that is surrounded by zeros.
double Between(Tensor& image, int n, int c, double y, double x) {
  // At most two rows and two columns contribute: y = 1.25 takes rows 1 and 2 with weights 0.75 and
  // 0.25. A whole number takes a single row.
  double sum = 0;
  for (int row = std::floor(y); row < y + 1; ++row)
    for (int column = std::floor(x); column < x + 1; ++column)
      sum += Tent(y - row) * Tent(x - column) * image.OrZero(n, c, row, column);
  return sum;
}

TEST(Interp, FindsItsSize) {
  // Zooming keeps the corner pixels: (5 - 1) * 2 + 1 = 9 and (6 - 1) * 2 + 1 = 11. Shrinking
  // rounds down: (6 - 1) / 2 + 1 = 3. The factor must belong to the mode, so shrinking with only a
  // zoom factor is refused.
  const std::pair<InterpDesc, Shape> kCases[] = {
      {{.width = 7, .height = 2}, {7, 2, 3, 2}},
      {{.zoom_factor = 2, .mode = kInterpZoom}, {9, 11, 3, 2}},
      {{.shrink_factor = 2, .mode = kInterpShrink}, {3, 3, 3, 2}},
      {{.zoom_factor = 2, .mode = kInterpShrink}, kRefused},
      {{.zoom_factor = INT32_MAX, .mode = kInterpZoom}, kRefused},
      {{.width = 1u << 31, .height = 2}, kRefused},
      {{.width = 7, .height = 2, .mode = 3}, kRefused},
  };
  for (const auto& [desc, expected] : kCases)
    EXPECT_EQ(Infer(interp_infer_shape, &desc, Described({5, 6, 3, 2})), expected);
  InterpDesc desc;
  EXPECT_EQ(interp_set_param(&desc, kInterpZoom, 2, 0, 0, 0, -1, 0, true), kInvalidArguments);
  EXPECT_EQ(interp_set_param(&desc, kInterpFixedSize, 2, 2, 5, 0, 0, 0, true), kInvalidArguments);
  EXPECT_EQ(interp_check(Described({0, 6, 3, 2}), Described({5, 6, 3, 2})), kInvalidArguments);
}

TEST(Interp, MeetsAtCornersOrAtEdges) {
  // Larger, equal, smaller and a single pixel.
  constexpr std::pair<int, int> kSizes[] = {{23, 9}, {6, 4}, {3, 2}, {1, 1}};
  const OpContext context;
  Tensor in({6, 4, 2, 2}, 1);
  for (bool corners : {false, true})
    for (const auto& [width, height] : kSizes) {
      InterpDesc desc;
      interp_set_param(&desc, kInterpFixedSize, 0, 0, width, height, 0, 0, corners);
      Tensor out(Infer(interp_infer_shape, &desc, &in.desc));
      EXPECT_EQ(Size(interp_get_workspace_size, &context, &desc, &in.desc, &out.desc), 20 * width);
      Workspace workspace(20 * width);
      EXPECT_FORWARD(interp_forward(&context, &desc, &in.desc, in.data(), 0, workspace.data(), &out.desc, out.data()));
      // With corners, the first and last pixels of both sizes coincide; otherwise the outer edges
      // do. Going from 6 to 3, pixel 0 lies at 0 in the first case and at 0.5 * 2 - 0.5 = 0.5 in
      // the second. The limits repeat the border pixels when enlarging, and the max avoids 0 / 0
      // for a size of 1.
      const auto place = [&](int i, double from, double to) {
        return corners ? i * (from - 1) / std::max(to - 1, 1.0)
                       : std::clamp((i + 0.5) * from / to - 0.5, 0.0, from - 1);
      };
      const auto expected = [&](int n, int c, int y, int x) {
        return Between(in, n, c, place(y, 4, desc.height), place(x, 6, desc.width));
      };
      EXPECT_TRUE(Holds(out, expected, 1e-6)) << width << " " << corners;
    }
}

class NNUpsample : public WithThreads {};
INSTANTIATE_TEST_SUITE_P(Threads, NNUpsample, kThreadCounts);

TEST_P(NNUpsample, RepeatsEveryPixel) {
  Tensor in({9, 2, 2, 2}, 1);
  // Factor 0 gives an empty output that must still succeed; the division by factor below is then
  // not reached.
  for (int factor : {0, 1, 2, 5}) {
    Tensor out(Infer(nnupsample_infer_shape, &in.desc, factor));
    EXPECT_EQ(out.size(), in.size() * factor * factor);
    EXPECT_FORWARD(nnupsample_forward(context, nullptr, &in.desc, in.data(), factor, nullptr, &out.desc, out.data()));
    EXPECT_TRUE(Holds(out, [&](int n, int c, int y, int x) { return in.at(n, c, y / factor, x / factor); }));
  }
  EXPECT_EQ(Infer(nnupsample_infer_shape, &in.desc, 1 << 30), kRefused);
}

TEST(BackwardWarp, FetchesFromInsideAndRepeatsTheLastPixel) {
  Tensor image({5, 4, 3, 2}, 1), flow({5, 4, 2, 2}, 2), out({5, 4, 3, 2});
  // Multiples of 1/8 add to pixel positions without rounding, so the operator and the reference
  // agree on which places are inside.
  for (float& step : flow.values()) step = std::round(step * 16) / 8;
  flow[7] = NAN;
  flow[8] = 1e30;
  EXPECT_FORWARD(backwardwarp_forward(nullptr, &image.desc, image.data(), flow.data(), out.data()));
  const auto expected = [&](int n, int c, int row, int column) {
    const double x = column + flow.at(n, 0, row, column), y = row + flow.at(n, 1, row, column);
    // Places between the last pixel and the width count as inside and repeat that pixel: x = 4.5
    // reads column 4, x = 5 gives 0. Not-a-number fails the comparisons and gives 0 too.
    return x >= 0 && x < 5 && y >= 0 && y < 4 ? Between(image, n, c, std::min(y, 3.0), std::min(x, 4.0)) : 0;
  };
  EXPECT_TRUE(Holds(out, expected, 1e-6));
}

TEST(ForwardWarp, AveragesWhatArrivesUnlessOneImagePilesUp) {
  Tensor image0({4, 1, 1, 1}, {1, 2, 3, 4}), flow0({4, 1, 2, 1}, {0, -1, 0, NAN, 0, 0, 0, 0});
  Tensor image1({4, 1, 1, 1}, {10, 20, 30, 40}), flow1({4, 1, 2, 1}, {0, 0.25, -3, 1, 0, 0.5, 0, 0});
  Tensor out({4, 1, 1, 1}), weight({4, 1, 1, 1});
  // Twice the 16 bytes of the image.
  Workspace workspace(32);
  for (int turn = 0; turn < 2; ++turn) {  // either image may be the one that piles up
    Tensor *images[] = {&image0, &image1}, *flows[] = {&flow0, &flow1};
    EXPECT_FORWARD(forwardwarp_forward(nullptr, &out.desc, images[turn]->data(), flows[turn]->data(),
                                       images[1 - turn]->data(), flows[1 - turn]->data(), out.data(), weight.data(),
                                       workspace.data()));
    // Column 0 receives two pixels of image0, weight 2, so only the 10 of image1 counts. Column 2
    // receives 3 with weight 1 and 20 with weight 0.25, that is 8 / 1.25 = 6.4. Nothing arrives in
    // column 3, which becomes 0.
    EXPECT_THAT(out.vector(), ElementsAre(10, 20, 6.4f, 0));
    EXPECT_THAT(weight.vector(), ElementsAre(1, 0.75, 1.25, 0));
  }
}

TEST(ForwardWarp, AWholeStepMovesEveryPlane) {
  Tensor image({5, 4, 3, 2}, 1), flow({5, 4, 2, 2}), out({5, 4, 3, 2}), weight({5, 4, 3, 2});
  flow.Fill([](int i) { return i / 20 == 0 || i / 20 == 3; });  // the first image to the right, the second down
  Workspace workspace(2 * image.desc.byte_size);
  EXPECT_FORWARD(forwardwarp_forward(nullptr, &image.desc, image.data(), flow.data(), image.data(), flow.data(),
                                     out.data(), weight.data(), workspace.data()));
  // Both inputs are the same image with the same flow, so their average changes no value. The
  // column or row that was left behind is 0.
  EXPECT_TRUE(Holds(out, [&](int n, int c, int y, int x) { return image.OrZero(n, c, y - n, x - 1 + n); }));
}

TEST(BilinearSample, FadesToZeroBeyondTheImage) {
  Tensor image({5, 4, 3, 2}, 1), grid({5, 4, 2, 2}, 2), out(Infer(bilinearsample_infer_shape, &grid.desc, &image.desc));
  // Doubling spreads the places beyond -1 to 1, so that some samples fall outside the image.
  for (float& place : grid.values()) place *= 2;
  grid[0] = NAN;
  grid[1] = -1e30;
  EXPECT_EQ(bilinearsample_check(&grid.desc, &image.desc, &out.desc), kSuccess);
  EXPECT_EQ(bilinearsample_check(Described({4, 5, 2, 2}), &image.desc, &out.desc), kInvalidArguments);
  EXPECT_FORWARD(
      bilinearsample_forward(nullptr, &grid.desc, grid.data(), &image.desc, image.data(), &out.desc, out.data()));
  // The reference cannot work with the two odd places, so both become 9, which is row (9 + 1) *
  // 1.5 = 15, far outside, and therefore 0.
  grid[0] = grid[1] = 9;
  const auto expected = [&](int n, int c, int y, int x) {
    // The first plane of the grid holds the row and the second the column: 1 maps to row 3 of 4
    // and to column 4 of 5.
    return Between(image, n, c, (grid.at(n, 0, y, x) + 1) * 1.5, (grid.at(n, 1, y, x) + 1) * 2);
  };
  EXPECT_TRUE(Holds(out, expected, 1e-6));
}

// The value is the place, (0.9 * 3 - 1) / 2. With a fused product it would be the next float.
TEST(GridSample3D, RoundsThePlaceBeforeItShiftsIt) {
  // The volume is 0, 1, 0, so a place between its first two pixels reads back as its own number.
  Tensor volume({3, 1, 1, 1}, {0, 1, 0}), grid({3, 1, 1, 1}, {-0.1, 0, 0}), out({1, 1, 1, 1});
  EXPECT_FORWARD(
      gridsample3d_forward(nullptr, volume.data(), grid.data(), 0, false, 1, &volume.desc, &grid.desc, out.data()));
  EXPECT_EQ(out[0], 0.8499999f);
}

TEST(GridSample3D, SamplesWithEitherAlignmentAndPadding) {
  Tensor volume({5, 4, 3, 2}, 1), grid({3, 7, 4, 2}, 2), out({7, 4, 2, 2});
  for (float& place : grid.values()) place *= 1.5;
  grid[0] = 1e30;
  for (bool corners : {false, true})
    for (uint32_t padding : {0u, kPaddingBorder}) {
      EXPECT_FORWARD(gridsample3d_forward(nullptr, volume.data(), grid.data(), padding, corners, 2, &volume.desc,
                                          &grid.desc, out.data()));
      // The channel of the output is ignored, so both of its planes must hold the same values. The
      // channels of the volume serve as depth.
      const auto expected = [&](int n, int, int y, int x) {
        double at[3], sum = 0;
        for (int i = 0; i < 3; ++i) {
          // The limit of 9 stands for the huge place: it still lies behind the last pixel, and
          // border padding brings it back to that pixel.
          const double share = (std::min(grid.at(n, y, x, i), 9.0f) + 1) / 2, size = volume.desc.dims[i];
          at[i] = corners ? share * (size - 1) : share * size - 0.5;
          if (padding) at[i] = std::clamp(at[i], 0.0, size - 1);
        }
        // All three depths are visited, but Tent gives weight to no more than the two nearest.
        for (int z = 0; z < 3; ++z) sum += Tent(at[2] - z) * Between(volume, n, z, at[1], at[0]);
        return sum;
      };
      EXPECT_TRUE(Holds(out, expected, 1e-6)) << corners << " " << padding;
    }
}

}  // namespace
}  // namespace oplib
