/*
 * Tests the steps of a box detector: laying out prior boxes, decoding offsets against them,
 * choosing the final detections, and turning heat maps into coordinates. Settings go into a
 * descriptor first, then shapes are inferred or checked, and only then does forward run. Expected
 * values come from formulas or records written out here. Much of the input sits exactly on a
 * limit, such as equal scores or an overlap equal to the threshold, because that is where a
 * changed comparison would show.
 */
#include "network/oplib/detection.h"

#include "network/oplib/operands.h"

namespace oplib {
namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;
using Floats = std::vector<float>;

const OpContext kContext;

// The fixed sizes 4 and 16 give two square priors per cell, one of side 4 and one of side sqrt(4 *
// 16) = 8. Ratios add to these two.
OpStatus SetPriors(PriorBoxDesc* desc, const Floats& ratios, const Floats& variances, bool flip, bool clip = false) {
  return priorbox_set_param(desc, ratios.data(), ratios.size(), variances.data(), variances.size(), flip, clip, 4, 16);
}

TEST(PriorBox, Settings) {
  // Flipping adds the inverse of each ratio, so one ratio gives 2 + 2 = 4 priors. Ratios must
  // differ from each other, from the built-in 1 and from flipped ones: 2 and 0.5 pass unflipped
  // but collide when flipped. Variances number none, one or four and may not be negative.
  const struct {
    Floats ratios, variances;
    bool flip;
    uint64_t priors;  // 0: refused
  } kCases[] = {
      {{}, {}, true, 2},
      {{2}, {0.3}, true, 4},
      {{2, 0.5}, {1, 2, 3, 4}, false, 4},
      {{2, 0.5}, {}, true, 0},
      {{3, 1}, {}, false, 0},
      {{2}, {0.1, 0.1, 0.1}, true, 0},
      {{2}, {1, 1, -1, 1}, true, 0},
      {{2, NAN, 2}, {}, false, 0},
  };
  for (const auto& [ratios, variances, flip, priors] : kCases) {
    PriorBoxDesc desc;
    EXPECT_EQ(SetPriors(&desc, ratios, variances, flip), priors ? kSuccess : kInvalidArguments);
    // A refused call must report 0 priors too.
    EXPECT_EQ(desc.priors_per_cell, priors);
    if (!priors) continue;

    // Reading the settings back from a copy tests both calls at once. The ratios must be those
    // given, without the built-in or flipped ones.
    PriorBoxDesc copy;
    ASSERT_EQ(priorbox_copy_param(&desc, &copy), kSuccess);
    float given[4], stored[4];
    uint64_t given_count = 0, stored_count = 0;
    bool flipped = false;
    ASSERT_EQ(
        priorbox_get_param(&copy, nullptr, nullptr, given, &given_count, stored, &stored_count, &flipped, nullptr), 0);
    EXPECT_EQ(Floats(given, given + given_count), ratios);
    // Without variances a single 0.1 is stored.
    EXPECT_EQ(Floats(stored, stored + stored_count), variances.empty() ? Floats{0.1} : variances);
    EXPECT_EQ(flipped, flip);
  }
}

TEST(PriorBox, CentresItsBoxesOnTheCells) {
  // Each feature cell covers 10 by 8 image pixels. The huge map would need 2^40 cells * 4 priors *
  // 4 coordinates = 2^44 values and is refused.
  const TensorDesc features = Desc({3, 2, 9, 1}), image = Desc({30, 16, 3, 1}), huge = Desc({1 << 20, 1 << 20, 1, 1});
  for (const bool clip : {false, true}) {
    PriorBoxDesc desc;
    ASSERT_EQ(SetPriors(&desc, {16}, {1, 2, 3, 4}, true, clip), kSuccess);
    uint64_t ndims = 0, dims[4];
    EXPECT_EQ(priorbox_infer_shape(&desc, &huge, &image, &ndims, dims), kInvalidArguments);
    ASSERT_EQ(priorbox_infer_shape(&desc, &features, &image, &ndims, dims), kSuccess);
    EXPECT_EQ(ndims, 3u);
    EXPECT_THAT(dims, ElementsAre(96, 2, 1, 1));

    Tensor out({96, 2, 1, 1});
    // 92 is one box short of 3 * 2 cells * 4 priors * 4 coordinates = 96.
    EXPECT_EQ(priorbox_check(&desc, &features, &image, Described({92, 2, 1, 1})), kInvalidArguments);
    ASSERT_EQ(priorbox_check(&desc, &features, &image, &out.desc), kSuccess);
    ASSERT_EQ(priorbox_forward(&kContext, &desc, &kOne, &features, &image, &kZero, &out.desc, out.data()), kSuccess);
    // Row 0 holds the corners and row 1 the variances, repeated for each box.
    EXPECT_TRUE(Holds(out, [&](int64_t, int64_t, int64_t row, int64_t i) -> double {
      if (row == 1) return 1 + i % 4;
      // The ratio of 16 stretches side 4 by sqrt(16) = 4 one way and shrinks it as much the other,
      // giving 16 by 1, and 1 by 16 when flipped.
      constexpr double kSizes[4][2] = {{4, 4}, {8, 8}, {16, 1}, {1, 16}};
      const double half = kSizes[i / 4 % 4][i % 2] / (i % 4 < 2 ? -2 : 2);
      // The integer divisions pick the cell: i / 16 % 3 is the column and i / 48 the row. For i =
      // 38 that is column 2, the box of side 8 and its right edge: (5 + 20 + 4) / 30.
      const double edge = i % 2 == 0 ? (5 + i / 16 % 3 * 10 + half) / 30 : (4 + i / 48 * 8 + half) / 16;
      return clip ? std::clamp(edge, 0., 1.) : edge;
    }));
  }
}

TEST(DetectionOutput, DecodesAgainstThePriors) {
  const float priors[] = {0.25, 0.5, 0.75, 0.75}, variances[] = {0.1, 0.2, 0.5, 0.25};
  const float offsets[] = {1, -2, 2 * std::log(2.f), 4 * std::log(3.f)};
  // It starts with three boxes and must end with one, so decoding sets the size itself.
  std::vector<DetectionBox> boxes(3);
  // The prior is 0.5 by 0.25 around (0.5, 0.625). The centre moves to 0.5 + 1 * 0.1 * 0.5 = 0.55
  // and 0.625 - 2 * 0.2 * 0.25 = 0.525. The variances turn the logarithms into factors of 2 and 3,
  // so the size is 1 by 0.75. The right edge of 1.05 is not cut at this stage.
  decode_bboxes_center_size(priors, variances, offsets, &boxes);
  ASSERT_EQ(boxes.size(), 1u);
  EXPECT_THAT((Floats{boxes[0].xmin, boxes[0].ymin, boxes[0].xmax, boxes[0].ymax}),
              Pointwise(FloatNear(1e-6), {0.05, 0.15, 1.05, 0.9}));
}

// Priors 0 and 1 overlap by a half, prior 2 lies apart and partly outside. In the second image it has moved up.
TEST(DetectionOutput, SuppressesCutsAndOrders) {
  Tensor priors({12, 2, 1, 1},
                {0, 0, 0.5, 0.5, 0, 0, 0.5, 0.25, 0.75, 0.75, 1.25, 1.25, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1});
  Tensor loc({12, 2, 1, 1});
  // Value 21 is the vertical offset of prior 2 in the second image. With a variance of 1 and a
  // height of 0.5 it lifts the box by 0.5, from 0.75 to 0.25.
  loc.Fill([](size_t i) { return i == 21 ? -1 : 0; });
  // Three classes for each of three priors. The 0.1 of prior 0 only equals the score threshold,
  // and the NAN compares as false; neither may be found.
  Tensor conf({9, 2, 1, 1}, {0.9, 0.5, 0.1, 0.9, 0.5, 0.6, 0.9, 0.7, 0.8, /**/ 0, 0, 0, 0, NAN, 0, 0, 0, 0.3});
  // A record is image, class, score and corners, cut to the range 0 to 1. Records are ordered by
  // image, then class, then falling score.
  const Floats kRecords[] = {
      {0, 1, 0.7, 0.75, 0.75, 1, 1}, {0, 1, 0.5, 0, 0, 0.5, 0.5},  {0, 1, 0.5, 0, 0, 0.5, 0.25},
      {0, 2, 0.8, 0.75, 0.75, 1, 1}, {0, 2, 0.6, 0, 0, 0.5, 0.25}, {1, 2, 0.3, 0.75, 0.25, 1, 0.75},
  };
  const struct {
    const char* name;
    int background = 0, top_k = -1, keep_top_k = -1, room = 8;
    float nms_threshold = 0.5;
    std::vector<int> found;
  } kCases[] = {
      {.name = "thresholds that are just met", .found = {0, 1, 2, 3, 4, 5}},
      {.name = "of equal scores the first stays", .nms_threshold = 0.49, .found = {0, 1, 3, 4, 5}},
      {.name = "the best of each class", .top_k = 1, .found = {0, 3, 5}},
      {.name = "the best of each image", .keep_top_k = 3, .found = {0, 3, 4, 5}},
      {.name = "too little room", .room = 2, .found = {0, 1, 2, 3, 4, 5}},
      {.name = "no background", .background = -1, .found = {}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    DetectionOutputDesc desc;
    ASSERT_EQ(detectionoutput_set_param(&desc, 3, c.background, c.top_k, c.keep_top_k, c.nms_threshold, 0.1), kSuccess);
    Tensor out({7, c.room, 1, 1});
    // The filler shows up writes beyond the last record.
    out.Fill([](size_t) { return -7; });
    ASSERT_EQ(detectionoutput_check_forward(&desc, &loc.desc, &conf.desc, &priors.desc, &out.desc), kSuccess);
    ASSERT_EQ(detectionoutput_forward(&kContext, &desc, &loc.desc, loc.data(), &conf.desc, conf.data(), &priors.desc,
                                      priors.data(), &out.desc, out.data()),
              kSuccess);
    // The count is of all detections, even when fewer fit: with room for 2 it still says 6, so it
    // must not be taken for the number of stored records.
    EXPECT_EQ(out.desc.dims[2], c.found.size());
    Floats expected;
    for (int record : c.found) expected.insert(expected.end(), kRecords[record].begin(), kRecords[record].end());
    // Pads with the filler, or cuts the 42 expected values to 14 where there is room for two
    // records.
    expected.resize(out.size(), -7);
    EXPECT_EQ(out.vector(), expected);
  }
}

TEST(DetectionOutput, RefusesWhatItWouldReadPast) {
  // With 2 priors, 2^63 classes make a product that wraps to 0 in 64 bits.
  const DetectionOutputDesc desc{3, 0, 0.5, 9, 9, 0.1}, no_threshold{3, 0, 0.5, 9, 9, 0},
      wrapping{1ul << 63, 0, 0.5, 9, 9, 0.1};
  const auto check = [](const DetectionOutputDesc& settings, Shape loc, Shape conf, Shape priors = {8, 2, 1, 1}) {
    return detectionoutput_check_forward(&settings, Described(loc), Described(conf), Described(priors),
                                         Described({7, 64, 1, 1}));
  };
  // Two priors need 2 * 4 offsets and 2 * 3 scores per image. Each later call departs from this
  // one in a single respect.
  EXPECT_EQ(check(desc, {8, 2, 1, 1}, {6, 2, 1, 1}), kSuccess);
  EXPECT_EQ(check(desc, {7, 2, 1, 1}, {6, 2, 1, 1}), kInvalidArguments);
  EXPECT_EQ(check(desc, {8, 2, 1, 1}, {5, 2, 1, 1}), kInvalidArguments);
  EXPECT_EQ(check(desc, {8, 2, 1, 1}, {6, 1, 1, 1}), kInvalidArguments);
  EXPECT_EQ(check(desc, {8, 2, 1, 1}, {6, 2, 1, 1}, {8, 1, 1, 1}), kInvalidArguments);
  EXPECT_EQ(check(no_threshold, {8, 2, 1, 1}, {6, 2, 1, 1}), kInvalidArguments);
  EXPECT_EQ(check(wrapping, {8, 2, 1, 1}, {6, 2, 1, 1}), kInvalidArguments);
}

TEST(HeatMap2Coord, FindsTheFirstMaximum) {
  // A maximum inside, two equal ones at the border, and none.
  Tensor maps({4, 3, 3, 1},
              {0, 0, 2, 0, 0, 1, 5,   3,    0,    0,    1,    0,    /**/ 0, 0,    0,    7,    0,    0,
               1, 2, 7, 0, 0, 0, NAN, -2e6, -2e6, -2e6, -2e6, -2e6, -2e6,   -2e6, -2e6, -2e6, -2e6, -2e6});
  uint64_t dims[4];
  ASSERT_EQ(heatmap2coord_infer_shape(&maps.desc, dims, nullptr), kSuccess);
  EXPECT_THAT(dims, ElementsAre(1, 1, 9, 1));
  EXPECT_EQ(heatmap2coord_check(maps.desc.dims, dims), kSuccess);
  // Read as input, this shape means nine maps, which need 27 values and not 9.
  EXPECT_EQ(heatmap2coord_check(dims, dims), kInvalidArguments);

  Tensor out({1, 1, 9, 1});
  HeatMap2CoordDesc desc;
  heatmap2coord_set_param(&desc, 12, 8, false);
  ASSERT_EQ(heatmap2coord_forward(&kContext, &maps.desc, maps.data(), &desc, &out.desc, out.data()), kSuccess);
  // Each map gives x, y and score. A cell is 8 / 4 = 2 wide and 12 / 3 = 4 high, and its centre
  // counts: the 5 at column 2, row 1 gives 2.5 * 2 = 5 and 1.5 * 4 = 6. Of the two 7s, the one in
  // the upper row wins. In the last map nothing exceeds -1e6, which stays as the score beside
  // scaled coordinates of -1e9.
  EXPECT_THAT(out.vector(), ElementsAre(5, 6, 5, 7, 2, 7, -2e9, testing::FloatEq(-4e9), -1e6));
  heatmap2coord_set_param(&desc, 12, 8, true);
  ASSERT_EQ(heatmap2coord_forward(&kContext, &maps.desc, maps.data(), &desc, &out.desc, out.data()), kSuccess);
  // The point moves a quarter cell towards the larger neighbour on each axis: 3 beats 1 on the
  // right, giving 2.75 * 2 = 5.5, and 2 beats 1 above, giving 1.25 * 4 = 5. The maximum at the
  // border stays put.
  EXPECT_THAT(out.vector(), ElementsAre(5.5, 5, 5, 7, 2, 7, -2e9, testing::FloatEq(-4e9), -1e6));
}

}  // namespace
}  // namespace oplib
