// The stages behind the proposals.
#include <gmock/gmock.h>

#include <cmath>

#include "face/detect/fake_net.h"
#include "face/detect/vostrel.h"
#include "image/cimage/test_image.h"

using namespace kvsdk::detection;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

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
    params.detection_stds = {0.5f, 0.25f, 2, 4};
    params.det_thres = 0.5f;
    params.det_thres_low = 0.7f;
    params.det_thres_low2 = 0.3f;
    params.det_nms = 0.5f;
    params.det_external_nms = -1;
  }

  std::unique_ptr<FakeNet> Answering(FakeNet::Blobs outputs) {
    return std::make_unique<FakeNet>([this, outputs](FakeNet&, const FakeNet::Blobs& inputs) {
      seen = inputs;
      regions = Values(inputs.back());
      return outputs;
    });
  }
  std::vector<float> regions;
};

DetectionRecord Record(float left, float top, float right, float bottom, float score = 0) {
  return {{left, top, right, bottom}, score};
}

constexpr float kLn2 = 0.693147181f;

}  // namespace

TEST(SecondStage, BestClassOfEachProposal) {
  // Three proposals, classes background, 1 and 2. The second one moves half a width right and half a height up, and
  // becomes twice as wide and half as high. The third one grows over the whole image.
  Stages stages({0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0,           0,              //
                 0, 0, 0, 0, 9, 9, 9, 9, 1, -2, 0.5f * kLn2, -0.25f * kLn2,  //
                 0, 0, 0, 0, 0, 0, 9, 9, 0, 0,  0,           0},
                {0.9f, 0.6f, 0.6f, 0, 0.1f, 0.8f, 0, 0.55f, 0}, 3);
  const std::vector<DetectionRecord> proposals{Record(10, 12, 19, 19), Record(80, 60, 99, 79), Record(30, 30, 49, 39)};
  std::vector<DetectionRecord> faces = stages.RefineProposals(proposals, 0.5f);
  EXPECT_EQ(stages.seen.size(), 2u);
  EXPECT_THAT(stages.regions, ElementsAre(0, 5, 6, 9.5f, 9.5f, 0, 40, 30, 49.5f, 39.5f, 0, 15, 15, 24.5f, 19.5f));
  ASSERT_EQ(faces.size(), 2u) << "the last one covers another of its class";
  EXPECT_THAT(Edges(faces[0]), Pointwise(FloatNear(1e-4f), {80, 55, 100, 64}));  // limited to the image
  EXPECT_EQ(faces[0].score, 0.8f);
  EXPECT_EQ(faces[0].label, 2);
  EXPECT_EQ(faces[0].orientation, 1);
  EXPECT_THAT(Edges(faces[1]), ElementsAre(10, 12, 19, 19));
  EXPECT_EQ(faces[1].score, 0.6f);
  EXPECT_EQ(faces[1].label, 1) << "the first of equal classes";
  stages.params.det_nms = 1;
  faces = stages.RefineProposals(proposals, 0.5f);
  ASSERT_EQ(faces.size(), 3u);
  EXPECT_THAT(Edges(faces[2]), ElementsAre(0, 0, 100, 80));
  stages.params.det_external_nms = 0.9f;  // for all classes: the last one covers both
  EXPECT_EQ(stages.RefineProposals(proposals, 0.5f).size(), 2u);
  stages.params.det_external_nms = -1;

  // A dark image has a threshold of its own, and so has a darker one.
  stages.params.det_thres = 0.6f;
  for (const auto& [mode, count] : {std::pair{0u, 2u}, {1u, 1u}, {2u, 3u}}) {
    stages.equalize_mode = mode;
    EXPECT_EQ(stages.RefineProposals(proposals, 0.5f).size(), count) << mode;
  }

  // The other road: proposals in the network input.
  std::vector<DetectionRecord> in_input{Record(5, 6, 9, 9), Record(40, 30, 49, 39), Record(1, 1, 9, 9)};
  faces = stages.RunSecondStage(in_input, 0.5f);
  ASSERT_EQ(faces.size(), 2u) << "dark images have no threshold of their own here";
  EXPECT_THAT(stages.regions, ElementsAre(0, 5, 6, 9, 9, 0, 40, 30, 49, 39, 0, 1, 1, 9, 9));
  EXPECT_THAT(Edges(faces[0]), Pointwise(FloatNear(1e-4f), {80, 55, 100, 63}));
  EXPECT_THAT(Edges(faces[1]), ElementsAre(10, 12, 18, 18));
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
  // Classes 0 and 1, then the background. Each has four deltas, and from value 8 on each has two keypoints.
  constexpr int kRow = 16;
  std::vector<float> deltas(3 * kRow);
  deltas[0] = 1;  // class 0 lies half a width to the right
  const float keypoints[] = {1, 1, 0.2f, 9};
  std::copy_n(keypoints, 4, &deltas[12]);
  deltas[kRow + 12] = -1;
  Stages stages(deltas, {0.6f, 0.7f, 1, 0.1f, 0.65f, 1, 0.1f, 0.55f, 1}, 3);
  stages.params.velquorn2 = stages.params.with_keypoint = true;
  stages.params.kp_nums = 2;
  const std::vector<DetectionRecord> proposals{Record(5, 5, 14, 24), Record(30, 20, 39, 24), Record(5, 5, 14, 9)};
  std::vector<DetectionRecord> faces = stages.RefineProposals(proposals, 0.5f);
  EXPECT_THAT(stages.regions, ElementsAre(0, 5, 5, 14, 24, 0, 30, 20, 39, 24, 0, 5, 5, 14, 9));
  const struct {
    std::vector<float> edges, keypoints;
    float score;
    int label;
  } expected[] = {{{10, 10, 28, 48}, {29, 39, 27, 80}, 0.7f, 2},
                  {{60, 40, 78, 48}, {59, 44, 69, 44}, 0.65f, 2},
                  {{20, 10, 38, 48}, {19, 29, 19, 29}, 0.6f, 1},
                  {{10, 10, 28, 18}, {19, 14, 19, 14}, 0.55f, 2}};  // a small part of the first
  ASSERT_EQ(faces.size(), 4u);
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(Edges(faces[i]), expected[i].edges);
    EXPECT_EQ(faces[i].keypoints, expected[i].keypoints);
    EXPECT_EQ(faces[i].score, expected[i].score);
    EXPECT_EQ(faces[i].label, expected[i].label);
    EXPECT_EQ(faces[i].orientation, expected[i].label + 1);
  }
  stages.params.det_external_nms = 0.27f;  // the classes suppress each other
  faces = stages.RefineProposals(proposals, 0.5f);
  ASSERT_EQ(faces.size(), 3u);
  EXPECT_EQ(faces[0].label, 2);
  EXPECT_EQ(faces[2].score, 0.55f);
  stages.params.with_keypoint = false;
  EXPECT_TRUE(stages.RefineProposals(proposals, 0.5f)[0].keypoints.empty());
}

TEST(SecondStage, BrokenNetworks) {
  const std::vector<DetectionRecord> proposals{Record(10, 10, 19, 19), Record(80, 60, 99, 79)};
  Stages few_rows({0, 0, 0, 0, 0, 0, 0, 0}, {0, 1}, 1), few_columns({0, 0, 0, 0, 0, 0, 0, 0}, {0, 1, 0, 1}, 2),
      many_rows(std::vector<float>(32), {0, 1, 0, 1, 0, 1, 0, 1}, 4);
  EXPECT_THROW(few_rows.RefineProposals(proposals, 1), kvsdk::core::CV_Common_Exception);
  EXPECT_THROW(many_rows.RefineProposals(proposals, 1), kvsdk::core::CV_Common_Exception);
  EXPECT_THROW(few_columns.RefineProposals(proposals, 1), kvsdk::core::CV_Common_Exception);
  Stages silent({0}, {0}, 1);
  for (const FakeNet::Blobs& outputs : {FakeNet::Blobs{}, {Blob({2, 8, 1, 1})}}) {
    silent.det_net = silent.Answering(outputs);
    EXPECT_THROW(silent.RefineProposals(proposals, 1), kvsdk::core::CV_Common_Exception) << outputs.size();
  }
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
  // Background and face of each box. The first face moves half a width to the right, the second one half a height up.
  std::vector<float> deltas(6 * 8);
  deltas[4] = 0.5f;
  deltas[8 + 5] = -0.5f;
  stage2.net = stages.Answering(
      {Blob({6, 8, 1, 1}, deltas), Blob({6, 2, 1, 1}, {0, 0.7f, 0, 0.9f, 0, 0.5f, 0, 0.55f, 0, 0.8f, 0, 0.65f})});
  std::vector<uint8_t> pixels(100 * 80 * 3);  // blue is the column, green one more, red the row
  for (size_t i = 0; i < pixels.size(); ++i)
    pixels[i] = static_cast<uint8_t>(i % 3 == 2 ? i / 300 : i / 3 % 100 + i % 3);
  const TestImage image(CV_PIX_FMT_BGR888, 100, 80, pixels);
  const std::vector<DetectionRecord> proposals{Record(2.9f, 10, 50, 58), Record(52, 31, 100, 79), Record(-2, 7, 7, 30),
                                               Record(7, 7, 7, 30),      Record(60, 40, 101, 79), Record(80, 1, 88, 4),
                                               Record(90, 1, 99, 4),     Record(52, 7, 100, 55),  Record(1, 9, 21, 29)};
  const std::vector<DetectionRecord> faces = stages.RcnnDetect(proposals, image);
  EXPECT_THAT(stages.seen[0].shape, ElementsAre(6, 3, 48, 48));  // those that are not in the image are left out
  const auto seen = [&](int face, int channel, int x, int y) {
    return stages.regions[((face * 3 + channel) * 48 + y) * 48 + x];
  };
  EXPECT_EQ(seen(0, 0, 0, 0), 2 - 1);
  EXPECT_EQ(seen(0, 1, 5, 0), 2 + 5 + 1 - 2);
  EXPECT_EQ(seen(0, 2, 0, 7), 10 + 7 - 3);
  EXPECT_EQ(seen(1, 0, 5, 0), 52 + 5 - 1);
  EXPECT_EQ(seen(1, 2, 0, 7), 31 + 7 - 3);
  // Of the others two have too low a score, and one lies where the second face came to lie.
  ASSERT_EQ(faces.size(), 3u);
  EXPECT_EQ(faces[0].score, 0.9f);
  EXPECT_THAT(Edges(faces[0]), ElementsAre(52, 7, 100, 55));
  EXPECT_EQ(faces[1].score, 0.7f);
  EXPECT_THAT(Edges(faces[1]), Pointwise(FloatNear(1e-4f), {26.45f, 10.f, 73.55f, 58.f}));
  EXPECT_EQ(faces[2].score, 0.65f);

  const TestImage gray(CV_PIX_FMT_GRAY8, 100, 80, Bytes(100 * 80, 60));  // the same in all three channels
  std::swap(stage2.score_threshold, stage2.nms_threshold);               // the higher one counts
  EXPECT_EQ(stages.RcnnDetect(proposals, gray).size(), 3u);
  EXPECT_EQ(seen(5, 0, 9, 9), 60 - 1);
  EXPECT_EQ(seen(5, 2, 9, 9), 60 - 3);
  EXPECT_TRUE(stages.RcnnDetect({}, image).empty());
  stage2.net = stages.Answering({});
  EXPECT_THROW(stages.RcnnDetect(proposals, image), kvsdk::core::CV_Common_Exception);
}

TEST(Filter, DoubtfulFacesAreLookedAtAgain) {
  Stages stages({0}, {0}, 1);
  VostrelParameters& params = stages.params;
  params.filter_lower_thres = 0.5f;
  params.det_thres_high = 0.75f;
  params.filter_thres = 0.6f;
  params.filter_thres_low = 0.55f;
  params.filter_thres_low2 = 0.625f;
  stages.filter_net = stages.Answering({Blob({2, 3, 1, 1}, {0, 0.5f, 9, 0, 0.25f, 9})});
  Bytes gray(100 * 80), colour;  // the level is the column and the row
  for (int i = 0; i < 100 * 80; ++i) {
    gray[i] = static_cast<uint8_t>(i % 100 + i / 100);
    colour.insert(colour.end(), 3, gray[i]);
  }
  // The second box grows to 48 x 48 from 12, 14 on; the fourth one to 48 x 30, where the image ends. The empty one has
  // no place in the batch.
  const std::vector<DetectionRecord> records{Record(0, 0, 9, 9, 0.8f),    Record(21, 23, 53, 55, 0.75f),
                                             Record(-20, 0, -9, 9, 0.7f), Record(40, 54, 72, 78, 0.6f),
                                             Record(0, 0, 9, 9, 0.5f),    Record(0, 0, 9, 9, NAN)};
  for (const TestImage& image :
       {TestImage(CV_PIX_FMT_GRAY8, 100, 80, gray), TestImage(CV_PIX_FMT_BGR888, 100, 80, colour)}) {
    const std::vector<DetectionRecord> faces = stages.Filter(records, image);
    EXPECT_THAT(stages.seen[0].shape, ElementsAre(2, 1, 48, 48));
    const auto seen = [&](int face, int x, int y) { return stages.regions[(face * 48 + y) * 48 + x] + 128; };
    EXPECT_EQ(seen(0, 0, 0), 12 + 14);
    EXPECT_EQ(seen(0, 5, 47), 17 + 61);
    EXPECT_EQ(seen(1, 0, 0), 32 + 48);
    EXPECT_EQ(seen(1, 5, 47), 37 + 77);
    ASSERT_EQ(faces.size(), 2u);
    EXPECT_EQ(faces[0].score, 0.8f);
    EXPECT_EQ(faces[1].score, 0.625f);
    EXPECT_THAT(Edges(faces[1]), ElementsAre(21, 23, 53, 55));
  }

  const TestImage image(CV_PIX_FMT_GRAY8, 100, 80, gray);
  for (const auto& [mode, count] : {std::pair{1u, 3u}, {2u, 1u}}) {
    stages.equalize_mode = mode;
    EXPECT_EQ(stages.Filter(records, image).size(), count) << mode;
  }
  // Boxes are equalised unless the whole image was. Then the last dark one tells how dark the image is.
  params.equalize_hist = true;
  params.equalize_threshold = 100;
  EXPECT_EQ(stages.Filter(records, image).size(), 1u);
  params.equalize_hist_global = false;
  EXPECT_EQ(stages.Filter(records, image).size(), 3u);
  EXPECT_EQ(*std::max_element(stages.regions.begin(), stages.regions.end()), 127);

  stages.filter_net = stages.Answering({});
  EXPECT_THROW(stages.Filter(records, image), kvsdk::core::CV_Common_Exception);
}
