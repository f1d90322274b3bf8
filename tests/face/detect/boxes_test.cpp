#include "face/detect/boxes.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace kvsdk::detection;
using testing::ElementsAre;

namespace {

std::vector<float> Edges(const Box& box) { return {box.left, box.top, box.right, box.bottom}; }

}  // namespace

TEST(Boxes, Stage2Deltas) {
  std::vector<float> means(8), stds(8, 1.0f);
  const Box box{10, 20, 50, 80};
  const float cases[][8] = {
      {0, 0, 0, 0, 10, 20, 50, 80}, {0.25, 0, 0, 0, 20, 20, 60, 80}, {0, 0.5, 0, 0, 10, 50, 50, 110}};
  for (const auto& row : cases)
    EXPECT_EQ(Edges(DecodeStage2Box(box, row, means.data(), stds.data())), std::vector<float>(row + 4, row + 8));
  const float right[] = {1, 0, 0, 0}, none[4]{};
  stds[1] = 0.1f;
  EXPECT_THAT(Edges(DecodeStage2Box(box, right, means.data(), stds.data())), ElementsAre(14, 20, 54, 80));
  means = {9, 0.5, 9, 0, 9, 0, 9, 0};
  EXPECT_THAT(Edges(DecodeStage2Box(box, none, means.data(), stds.data())), ElementsAre(30, 20, 70, 80));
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
