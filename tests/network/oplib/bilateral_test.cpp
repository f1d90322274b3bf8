/*
 * Tests two operators that map each pixel through coefficients interpolated from a coarse grid.
 * Mapped computes an output value by visiting the whole grid and weighting each cell with three
 * calls of Share, for column, row and depth. The tests differ in how they give the depth: it comes
 * from the guide alone, or from the guide with a centre and a scale for each cell. The remaining
 * test covers operands that have to be refused.
 */
#include "network/oplib/bilateral.h"

#include "network/oplib/forward.h"

namespace oplib {
namespace {

// A cell covers 2.25 x 2.5 pixels, so most pixels fall between the centres of cells.
constexpr int kWidth = 9, kHeight = 5, kGridWidth = 4, kGridHeight = 2, kDepth = 3;

// The share of a cell in a place: the outer cells also take what lies beyond them.
double Share(int cell, int cells, double place) {
  // Centres lie at halves. Place 1.25 becomes 0.75, which gives cell 0 a share of 0.25 and cell 1
  // a share of 0.75. Place 3.8 of 4 cells is clamped from 3.3 to 3, so cell 3 gets it all. The
  // shares of a place add up to 1.
  return std::max(1 - std::abs(std::clamp(place - 0.5, 0.0, cells - 1.0) - cell), 0.0);
}

// An output value from the definition. depth_in(row, column) is the depth of the pixel in a cell.
template <class DepthIn>
double Mapped(Tensor& grid, Tensor& image, int n, int c, int y, int x, DepthIn depth_in) {
  const int channels = image.desc.channels();
  double sum = 0;
  ForElements(grid.desc, [&](int m, int plane, int row, int column) {
    // The depths of one coefficient are adjacent planes. The coefficients run over the output
    // channels first: with 3 channels, k = 10 belongs to output 1, and as 10 / 3 = 3 is no image
    // channel, it is the offset and is multiplied by 1.
    const int k = plane / kDepth;
    if (m != n || k % channels != c) return;
    sum += Share(column, kGridWidth, (x + 0.5) * kGridWidth / kWidth) *
           Share(row, kGridHeight, (y + 0.5) * kGridHeight / kHeight) *
           Share(plane % kDepth, kDepth, depth_in(row, column)) * grid.at(n, plane, row, column) *
           (k / channels < channels ? image.at(n, k / channels, y, x) : 1);
  });
  return sum;
}

TEST(BilateralSliceApply, MapsEveryImageOfABatch) {
  const OpContext context;
  Tensor guide({kWidth, kHeight, 1, 2}, 1);
  for (float& value : guide.values()) value += 0.5;
  for (int channels : {1, 3})
    for (bool offset : {false, true}) {
      // 1, 2, 9 or 12 coefficients, each with kDepth planes in the grid.
      const int count = channels * (channels + offset);
      Tensor image({kWidth, kHeight, channels, 2}, 2), grid({kGridWidth, kGridHeight, count * kDepth, 2}, 3);
      BilateralSliceApplyDesc desc;
      // The count passed here includes the offsets even when offset is false and the grid has
      // none.
      bilateralsliceapply_set_param(&desc, &image.desc, channels * (channels + 1), offset);
      Tensor out(Infer(bilateralsliceapply_infer_shape, &desc, &guide.desc, &image.desc));
      EXPECT_EQ(bilateralsliceapply_check(&desc, &guide.desc, &grid.desc, &image.desc, &out.desc), kSuccess);
      const int64_t size =
          Size(bilateralsliceapply_get_workspace_size, &context, &desc, &guide.desc, &grid.desc, &image.desc);
      EXPECT_EQ(size, 180 * count + 944);
      Workspace workspace(size);
      EXPECT_FORWARD(bilateralsliceapply_forward(&context, &guide.desc, guide.data(), &grid.desc, grid.data(),
                                                 &image.desc, image.data(), &desc, workspace.data(), &out.desc,
                                                 out.data()));
      const auto expected = [&](int n, int c, int y, int x) {
        // The guide is scaled to cells: a value of 0.5 gives 1.5, the centre of the middle one of
        // three.
        return Mapped(grid, image, n, c, y, x, [&](int, int) { return kDepth * guide.at(n, 0, y, x); });
      };
      EXPECT_TRUE(Holds(out, expected, 1e-4)) << channels << " " << offset;
    }
}

TEST(BilateralSliceApply, RefusesOperandsThatItWouldReadPast) {
  const BilateralSliceApplyDesc desc = {.coef_channels = 12, .has_offset = true}, none = {.coef_channels = 0};
  const Described guide({9, 5, 1, 2}), grid({4, 2, 36, 2}), image({9, 5, 3, 2});
  // In turn: one image too few, 35 planes where 12 * 3 are needed, no planes, and no columns.
  for (const Shape& other : {Shape{4, 2, 36, 1}, Shape{4, 2, 35, 2}, Shape{4, 2, 0, 2}, Shape{0, 2, 36, 2}})
    EXPECT_EQ(bilateralsliceapply_check(&desc, guide, Described(other), image, image), kInvalidArguments);
  EXPECT_EQ(bilateralsliceapply_check(&desc, guide, grid, Described({9, 5, 3, 1}), image), kInvalidArguments);
  EXPECT_EQ(bilateralsliceapply_check(&desc, Described({9, 5, 0, 2}), grid, image, image), kInvalidArguments);
  EXPECT_EQ(bilateralsliceapply_check(&none, guide, grid, image, image), kInvalidArguments);
  EXPECT_EQ(bilateralsliceapply_check_coef(&desc, guide, grid,
                                           Described(Infer(bilateralsliceapply_infer_shape_coef, &desc, guide))),
            kSuccess);

  // Two channels without an offset need 2 * 2 = 4 coefficients, so the numbers agree, but forward
  // does not take this shape. It has to say so before it touches a buffer, as they are all null.
  const BilateralSliceApplyDesc two = {.coef_channels = 4};
  testing::internal::CaptureStdout();
  EXPECT_EQ(bilateralsliceapply_forward(nullptr, guide, nullptr, grid, nullptr, Described({9, 5, 2, 2}), nullptr, &two,
                                        nullptr, nullptr, nullptr),
            kInvalidArguments);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "error: Not support has_offset = 0 coe = 4 img channels = 2 now\n");
}

TEST(AdaptiveBilateralSliceApply, EachCellHasItsOwnRange) {
  const ABSADesc desc = {kDepth};
  const Shape cells = {kGridWidth, kGridHeight, 1, 2};
  Tensor grid({kGridWidth, kGridHeight, 6 * kDepth, 2}, 1), guide({kWidth, kHeight, 1, 2}, 2), centres(cells, 3),
      scales(cells, 4);
  Tensor image({kWidth, kHeight, 2, 2}, 5), out(Infer(absa_infer_shape, &desc, &image.desc));
  // A guide far beyond the range must end in the last depth cell, as the clamp in Share has it.
  guide[3] = 1e6;
  EXPECT_FORWARD(absa_forward(nullptr, &desc, &grid.desc, &image.desc, grid.data(), guide.data(), centres.data(),
                              scales.data(), image.data(), &out.desc, out.data()));
  const auto expected = [&](int n, int c, int y, int x) {
    // The depth now depends on the cell, so the shares over depth are worked out anew for each row
    // and column. The lower bound of 0.001 keeps a tiny or negative scale from dividing by zero or
    // turning the order of depths round.
    return Mapped(grid, image, n, c, y, x, [&](int row, int column) {
      return (guide.at(n, 0, y, x) - centres.at(n, 0, row, column)) / std::max(scales.at(n, 0, row, column), 0.001f);
    });
  };
  EXPECT_TRUE(Holds(out, expected, 1e-4));
}

}  // namespace
}  // namespace oplib
