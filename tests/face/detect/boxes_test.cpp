#include "face/detect/boxes.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace kvsdk::detection;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace {

std::vector<float> Edges(const Box& box) { return {box.left, box.top, box.right, box.bottom}; }

}  // namespace

TEST(Boxes, Stage2Deltas) {
  // Half a width to the right, a quarter of a height up, twice as wide, half as high.
  const float kLn2 = std::log(2.0f);
  const float deltas[] = {1, 3, 0.125f * kLn2, -0.25f * kLn2};
  const float means[] = {9, 0.25f, 9, -1, 9, 0.5f * kLn2, 9, 0.25f * kLn2};
  const float stds[] = {9, 0.25f, 9, 0.25f, 9, 4, 9, 5};
  const Box moved = DecodeStage2Box({10, 20, 50, 80}, deltas, means, stds);
  EXPECT_THAT(Edges(moved), Pointwise(FloatNear(1e-4f), {10, 20, 90, 50}));
}

TEST(Boxes, StayInTheImage) {
  for (const auto& [box, limited] : {std::pair{Box{-5, -7, 101, 81}, Box{1, 1, 100, 80}},
                                     {Box{101, 81, 120, 90}, Box{100, 80, 100, 80}},
                                     {Box{-9, -8, -5, -7}, Box{1, 1, 1, 1}}})
    EXPECT_EQ(Edges(MapToImage(box, {100, 80, 100, 80})), Edges(limited));
}

TEST(Boxes, Overlap) {
  const Box ten{0, 0, 9, 9};
  const struct {
    Box other;
    float smaller, of_union, of_edges;
  } cases[] = {{{0, 0, 9, 9}, 1, 1, 1},
               {{5, 0, 14, 9}, 0.5, 50.f / 150, 36.f / 126},
               {{2, 2, 5, 5}, 1, 0.16f, 9.f / 81},
               {{10, 0, 19, 9}, 0, 0, 0},
               {{9, 9, 18, 18}, 0.01f, 1.f / 199, 0}};
  for (const auto& row : cases) {
    EXPECT_FLOAT_EQ(Overlap(ten, row.other, Measure::kSmaller), row.smaller);
    EXPECT_FLOAT_EQ(Overlap(ten, row.other, Measure::kUnion), row.of_union);
    EXPECT_FLOAT_EQ(Overlap(row.other, ten, Measure::kUnionOfEdges), row.of_edges);
  }
}

TEST(Boxes, Suppression) {
  const auto kept = [](std::vector<DetectionRecord> records, Measure measure, float threshold) {
    return NmsSuppressRecords(records, measure, threshold).size();
  };
  const DetectionRecord best{{0, 0, 9, 9}, 0.9f}, beside{{5, 0, 14, 9}, 0.8f}, away{{50, 50, 59, 59}, 0.7f};
  EXPECT_EQ(kept({best, beside}, Measure::kUnion, 0.3f), 1u);
  EXPECT_EQ(kept({best, beside}, Measure::kUnion, 0.34f), 2u);
  EXPECT_EQ(kept({best, beside}, Measure::kSmaller, 0.49f), 1u);
  EXPECT_EQ(kept({best, beside}, Measure::kSmaller, 0.5f), 2u);

  DetectionRecord other_label = best, flat{{5, 5, 4, 4}, 0.1f}, broken{{NAN, NAN, NAN, NAN}, 0.1f};
  other_label.label = 3;
  EXPECT_EQ(kept({best, other_label, away, flat, flat, broken, broken}, Measure::kUnion, -1), 7u);
  // The third overlaps only the second, which the first has suppressed.
  const DetectionRecord third{{10, 0, 19, 9}, 0.7f};
  EXPECT_THAT(NmsSuppressRecords({best, beside, third}, Measure::kUnion, 0.3f), ElementsAre(0, 2));
}
