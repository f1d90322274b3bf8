// The stages behind the proposals.
#include <gmock/gmock.h>

#include <cmath>

#include "face/detect/fake_net.h"
#include "face/detect/vostrel.h"
#include "image/cimage/test_image.h"

using namespace kvsdk::detection;
using testing::ElementsAre;

namespace {

std::vector<float> Edges(const Box& box) { return {box.left, box.top, box.right, box.bottom}; }

// A detector whose second-stage network answers with these rows and keeps its inputs.
struct Stages : VostrelCore {
  FakeNet::Blobs seen;

  Stages(const std::vector<float>& deltas, const std::vector<float>& scores, int rows) {
    image_width = 100;
    image_height = 80;
    rpn_net = std::make_unique<FakeNet>();
    static_cast<FakeNet&>(*rpn_net).named["features"] = Blob({1, 8, 2, 2});
    det_net = Answering({Blob({rows, static_cast<int>(deltas.size()) / rows, 1, 1}, deltas),
                         Blob({rows, static_cast<int>(scores.size()) / rows, 1, 1}, scores)});
    params.rpn_only = false;
    params.shared_rpn_layer = {"features"};
    params.detection_stds = {1, 1, 1, 1};
    params.det_thres = 0.5f;
    params.det_thres_low2 = 0.3f;
    params.det_nms = 0.5f;
    params.det_external_nms = -1;
  }

  std::unique_ptr<FakeNet> Answering(FakeNet::Blobs outputs) {
    return std::make_unique<FakeNet>([this, outputs](FakeNet&, const FakeNet::Blobs& inputs) {
      seen = inputs;
      const auto* values = reinterpret_cast<const float*>(inputs.back().data.get());
      regions.assign(values, values + inputs.back().count);
      return outputs;
    });
  }
  std::vector<float> regions;
};

DetectionRecord Record(float left, float top, float right, float bottom, float score = 0) {
  return {{left, top, right, bottom}, score};
}

}  // namespace

TEST(SecondStage, BestClassOfEachProposal) {
  // Two proposals, classes background, 1 and 2. The second one's best class moves it half a width to the right.
  Stages stages({0, 0, 0, 0, 0, 0, 0, 0, 0,    0, 0, 0,  //
                 0, 0, 0, 0, 9, 9, 9, 9, 0.5f, 0, 0, 0},
                {0.9f, 0.6f, 0.6f, 0, 0.1f, 0.8f}, 2);
  const std::vector<DetectionRecord> proposals{Record(10, 10, 19, 19), Record(80, 60, 99, 79)};
  std::vector<DetectionRecord> faces = stages.RefineProposals(proposals, 0.5f);
  EXPECT_EQ(stages.seen.size(), 2u);
  EXPECT_THAT(stages.regions, ElementsAre(0, 5, 5, 9.5f, 9.5f, 0, 40, 30, 49.5f, 39.5f));
  ASSERT_EQ(faces.size(), 2u);
  EXPECT_THAT(Edges(faces[0]), ElementsAre(90, 60, 100, 79));  // limited to the image
  EXPECT_EQ(faces[0].label, 2);
  EXPECT_EQ(faces[0].orientation, 1);
  EXPECT_EQ(faces[1].label, 1) << "the first of equal classes";

  stages.params.det_thres = 0.7f;
  EXPECT_EQ(stages.RefineProposals(proposals, 0.5f).size(), 1u);
  stages.equalize_mode = 2;
  EXPECT_EQ(stages.RefineProposals(proposals, 0.5f).size(), 2u);

  // The other road: proposals in the network input.
  stages.params.det_thres = 0.6f;
  std::vector<DetectionRecord> in_input{Record(5, 5, 9, 9), Record(40, 30, 49, 39)};
  faces = stages.RunSecondStage(in_input, 0.5f);
  ASSERT_EQ(faces.size(), 2u);
  EXPECT_THAT(stages.regions, ElementsAre(0, 5, 5, 9, 9, 0, 40, 30, 49, 39));
  EXPECT_THAT(Edges(faces[1]), ElementsAre(10, 10, 18, 18));
  in_input.clear();
  EXPECT_TRUE(stages.RunSecondStage(in_input, 1).empty());
}

TEST(SecondStage, RewritesProposalsThatItDoesNotKeep) {
  Stages stages(std::vector<float>(16), {0, 0.25f, 0, NAN}, 2);
  std::vector<DetectionRecord> proposals(2, Record(5, 5, 9, 9, 1));
  EXPECT_TRUE(stages.RunSecondStage(proposals, 0.5f).empty());
  const auto found = [](const DetectionRecord& face) { return std::tuple(face.score, face.label, face.orientation); };
  EXPECT_THAT(Edges(proposals[0]), ElementsAre(10, 10, 18, 18));
  EXPECT_EQ(found(proposals[0]), std::tuple(0.25f, 1, 0));
  EXPECT_THAT(Edges(proposals[1]), ElementsAre(5, 5, 9, 9));  // no class wins
  EXPECT_EQ(found(proposals[1]), std::tuple(-1.f, -1, -2));
}

TEST(SecondStage, EveryClassWithKeypoints) {
  // One proposal, classes 0 and 1, then the background. Keypoints of class c start at value 8 + 4 c.
  std::vector<float> deltas(16);
  deltas[12] = 0.5f;  // class 1: x of the first keypoint
  deltas[15] = 9;     // y of the second one, far below
  Stages stages(deltas, {0.6f, 0.7f, 1}, 1);
  stages.params.velquorn2 = stages.params.with_keypoint = true;
  stages.params.kp_nums = 2;
  std::vector<DetectionRecord> faces = stages.RefineProposals({Record(5, 5, 14, 14)}, 0.5f);
  ASSERT_EQ(faces.size(), 2u);
  EXPECT_THAT(Edges(faces[0]), ElementsAre(10, 10, 28, 28));
  EXPECT_EQ(faces[0].label, 2);
  EXPECT_EQ(faces[0].orientation, 3);
  EXPECT_THAT(faces[0].keypoints, ElementsAre(29, 19, 19, 80));
  stages.params.det_external_nms = 0.5f;
  faces = stages.RefineProposals({Record(5, 5, 14, 14)}, 0.5f);
  ASSERT_EQ(faces.size(), 1u);
  EXPECT_EQ(faces[0].label, 2);
}

TEST(SecondStage, BrokenNetworks) {
  const std::vector<DetectionRecord> proposals{Record(10, 10, 19, 19), Record(80, 60, 99, 79)};
  Stages few_rows({0, 0, 0, 0, 0, 0, 0, 0}, {0, 1}, 1), few_columns({0, 0, 0, 0, 0, 0, 0, 0}, {0, 1, 0, 1}, 2);
  EXPECT_THROW(few_rows.RefineProposals(proposals, 1), kvsdk::core::CV_Common_Exception);
  EXPECT_THROW(few_columns.RefineProposals(proposals, 1), kvsdk::core::CV_Common_Exception);
  Stages silent({0}, {0}, 1);
  silent.det_net = silent.Answering({});
  EXPECT_TRUE(silent.RefineProposals(proposals, 1).empty());
  silent.det_net = silent.Answering({Blob({2, 8, 1, 1})});
  EXPECT_THROW(silent.RefineProposals(proposals, 1), kvsdk::core::CV_Common_Exception);
  // No class wins, whatever the threshold.
  Stages nothing({0, 0, 0, 0, 0, 0, 0, 0}, {0, NAN}, 1);
  nothing.params.det_thres = -5;
  EXPECT_TRUE(nothing.RefineProposals({proposals[0]}, 1).empty());
}

TEST(BoxRefinement, CropsScoresAndMoves) {
  Stages stages({0}, {0}, 1);
  stages.stage2 = std::make_unique<VostrelStage2Parameters>();
  VostrelStage2Parameters& stage2 = *stages.stage2;
  stage2.image_means = {1, 2, 3};
  stage2.box_stds.fill(1);
  stage2.score_threshold = 0.5f;
  stage2.nms_threshold = 0.6f;
  stage2.overlap_threshold = 0.5f;
  stage2.net = stages.Answering({Blob({3, 8, 1, 1}, {0, 0, 0, 0, 0.5f, 0, 0, 0,  //
                                                     0, 0, 0, 0, 0,    0, 0, 0,  //
                                                     0, 0, 0, 0, 0,    0, 0, 0}),
                                 Blob({3, 2, 1, 1}, {0, 0.7f, 0, 0.9f, 0, 0.5f})});
  std::vector<uint8_t> pixels(100 * 80 * 3);  // blue is the column, green one more, red the row
  for (size_t i = 0; i < pixels.size(); ++i)
    pixels[i] = static_cast<uint8_t>(i % 3 == 2 ? i / 300 : i / 3 % 100 + i % 3);
  const TestImage image(CV_PIX_FMT_BGR888, 100, 80, pixels);
  const std::vector<DetectionRecord> faces =
      stages.RcnnDetect({Record(2.9f, 10, 50, 58), Record(52, 31, 100, 79), Record(1, 1, 49, 49), Record(7, 7, 7, 30),
                         Record(60, 40, 101, 79)},
                        image);
  EXPECT_THAT(stages.seen[0].shape, ElementsAre(3, 3, 48, 48));  // the empty box and the one outside are left out
  EXPECT_EQ(stages.regions[0], 2 - 1);
  EXPECT_EQ(stages.regions[48 * 48 + 5], 2 + 5 + 1 - 2);
  EXPECT_EQ(stages.regions[2 * 48 * 48 + 7 * 48], 10 + 7 - 3);
  ASSERT_EQ(faces.size(), 2u);
  EXPECT_EQ(faces[0].score, 0.9f);
  EXPECT_THAT(Edges(faces[1]),
              ElementsAre(testing::FloatEq(2.9f + 47.1f / 2), 10, testing::FloatEq(50 + 47.1f / 2), 58));
  EXPECT_TRUE(stages.RcnnDetect({}, image).empty());
}

TEST(Filter, DoubtfulFacesAreLookedAtAgain) {
  Stages stages({0}, {0}, 1);
  stages.params.filter_lower_thres = 0.5f;
  stages.params.det_thres_high = 0.75f;
  stages.params.filter_thres = 0.6f;
  stages.filter_net = stages.Answering({Blob({2, 2, 1, 1}, {0, 0.5f, 0, 0.25f})});
  const TestImage image(CV_PIX_FMT_GRAY8, 100, 80, Bytes(100 * 80, 200));
  // The second box grows to 48 x 48; the empty one has no place in the batch.
  const std::vector<DetectionRecord> faces =
      stages.Filter({Record(0, 0, 9, 9, 0.8f), Record(20, 20, 52, 52, 0.75f), Record(-20, 0, -9, 9, 0.7f),
                     Record(20, 20, 52, 52, 0.6f), Record(0, 0, 9, 9, 0.5f), Record(0, 0, 9, 9, NAN)},
                    image);
  EXPECT_THAT(stages.seen[0].shape, ElementsAre(2, 1, 48, 48));
  EXPECT_EQ(stages.regions[0], 72);
  ASSERT_EQ(faces.size(), 2u);
  EXPECT_EQ(faces[0].score, 0.8f);
  EXPECT_EQ(faces[1].score, 0.625f);
}
