#include "face/track/tracker_universal.h"

#include <gmock/gmock.h>

#include "face/track/follower_world.h"

using namespace kvsdk;
using testing::ElementsAre;

namespace {

// The second network finds every face to fill its box, and answers with these scores and turns.
struct World : FollowerWorld<TrackerTemplateUniversal> {
  // With `classes`, turns are whole steps of 30 degrees.
  explicit World(bool classes = false) : classes(classes) {
    const auto pose = PlayedPackage("param", R"({"rotate_cls_threshold":0.5,"expand_ratio":0})", "pose", [] {
      return new PlayedNet(1, 40, {4}, [](FakeNet&, const FakeNet::Blobs& inputs) {
        const int faces = inputs[0].num();
        std::vector<float> scores;
        for (int i = 0; i < faces; ++i) scores.insert(scores.end(), {0, 0, 0, 9});  // 90 degrees more
        return FakeNet::Blobs{Blob({faces, 4, 1, 1}, scores)};
      });
    });
    auto roll = std::make_unique<Pose>(*pose);
    const auto refine = PlayedPackage("param",
                                      R"({"expand_ratio":0,"low_threshold":0.5,"high_threshold":0.9,"has_rotate":true,)"
                                      R"("rotate_cls_threshold":0.5,"angle_range":90,"roll_smooth_threshold":5,)"
                                      R"("rotate_type":")" +
                                          std::string(classes ? "cls" : "reg") + "\"}",
                                      "refine", [this] {
                                        return new PlayedNet(1, 40, {4, 1, 6}, [this](FakeNet&, const auto& inputs) {
                                          return Answer(inputs[0].num());
                                        });
                                      });
    tracker =
        std::make_unique<TrackerTemplateUniversal>(std::move(roll), std::make_unique<Refine>(*refine), MakeCore());
  }

  FakeNet::Blobs Answer(int faces) const {
    if (fails) return {};
    std::vector<float> boxes;
    for (int i = 0; i < faces; ++i) boxes.insert(boxes.end(), {right, 0, right + 40, height});
    std::vector<float> scored = scores, turned(faces, turn);
    scored.resize(faces, 0.8f);
    if (classes) {
      turned.assign(6 * faces, 0);
      for (int i = 0; i < faces; ++i) turned[6 * i + 3 + static_cast<int>(turn / 30)] = 9;
    }
    const int turns = static_cast<int>(turned.size()) / faces;
    return {Blob({faces, 4, 1, 1}, boxes), Blob({faces, 1, 1, 1}, scored), Blob({faces, turns, 1, 1}, turned)};
  }

  const bool classes;
  std::vector<float> scores;  // 0.8 for all further faces
  float turn = 0;
  float right = 0, height = 40;  // where the face lies in its box, and how high it is, in fortieths
  bool fails = false;
};

}  // namespace

TEST(TrackerTemplateUniversal, FollowsFacesThatScoreWell) {
  World world;
  world.scores = {0.5f, 0.4f};
  EXPECT_EQ(world.Add({{100, 100, 120, 120}, {200, 100, 220, 120}, {300, 100, 320, 120}}), 2);
  EXPECT_EQ(world.Add({{105, 100, 125, 120}, {400, 100, 420, 120}}, 2), 0);
  EXPECT_THAT(world.Ids(), ElementsAre(0, 1));

  world.cells = 5;
  world.scores = {0.95f};  // good enough for a new look
  world.tracker->Track(&world.frame);
  EXPECT_THAT(world.Face(0), ElementsAre(114, 100, 134, 120));
  EXPECT_THAT(world.Face(1), ElementsAre(314, 100, 334, 120));
  EXPECT_EQ(world.tracker->GetTargets()[0].result.score, 0);
  EXPECT_EQ(world.tracker->GetTargets()[1].result.score, 0.8f);

  world.fails = true;
  EXPECT_THROW(world.tracker->Track(&world.frame), core::CV_Common_Exception);
  EXPECT_THAT(world.Face(1), ElementsAre(314, 100, 334, 120));
  world.fails = false;
  world.scores = {0.4f};
  world.tracker->Track(&world.frame);
  EXPECT_THAT(world.Ids(), ElementsAre(1));
}

TEST(TrackerTemplateUniversal, RollStandsStillWhileItHardlyChanges) {
  World world;
  ASSERT_EQ(world.Add({{100, 100, 120, 120}}), 1);
  world.tracker->SetRollEstimation(true);
  ASSERT_EQ(world.Add({{300, 100, 320, 120}}), 1);
  const auto angle = [&](int i) { return world.tracker->GetTargets()[i].result.angle; };
  EXPECT_EQ(angle(0), 0);
  EXPECT_EQ(angle(1), 90);
  for (const auto& [turn, expected] : {std::pair{4.f, 0.f}, {20.f, 20.f}, {-4.f, 20.f}}) {
    world.turn = turn;
    world.tracker->Track(&world.frame);
    EXPECT_NEAR(angle(0), expected, 1e-4) << turn;
  }
}

TEST(TrackerTemplateUniversal, FacesOfATurnedFrameAreTurned) {
  World world;
  cv_detection_result_t detection{};
  detection.rect = {100, 100, 120, 120};
  const cv_image_t& frame = world.frame;
  ASSERT_EQ(world.tracker->AddTargets(&frame, &detection, 1, 1, &frame, 1, nullptr), 1);
  EXPECT_EQ(world.tracker->GetTargets()[0].result.angle, -90);
}

TEST(TrackerTemplateUniversal, BoxesAreCorrected) {
  World world;
  ASSERT_EQ(world.Add({{100, 100, 120, 120}, {200, 100, 220, 120}}), 2);
  world.right = 2;
  world.tracker->Track(&world.frame);
  EXPECT_THAT(world.Face(0), ElementsAre(100, 100, 120, 120));  // it stands still while it hardly moves
  world.right = 8;
  world.tracker->Track(&world.frame);
  EXPECT_THAT(world.Face(0), ElementsAre(104, 100, 124, 120));

  world.tracker->GetTargets()[1].result.rect = {104, 100, 124, 120};  // two targets on one face
  world.right = 0;
  world.tracker->Track(&world.frame);
  EXPECT_THAT(world.Ids(), ElementsAre(0));
}

TEST(TrackerTemplateUniversal, FlatFacesThatLieOnTheirSideStandUpright) {
  World world;
  world.tracker->SetRollEstimation(true);
  world.height = 20;
  ASSERT_EQ(world.Add({{100, 100, 140, 140}}), 1);
  const auto size = [](const cv_rect_t& rect) { return std::pair(rect.right - rect.left, rect.bottom - rect.top); };
  for (const int height : {20, 10}) {
    const auto& target = world.tracker->GetTargets()[0];
    EXPECT_EQ(size(target.result.rect), std::pair(40, height));
    EXPECT_EQ(size(target.detection.rect), std::pair(height, 40));
    world.height = 10;
    world.tracker->Track(&world.frame);
  }
}

TEST(TrackerTemplateUniversal, RollIsSmoothed) {
  World world(true);
  ASSERT_EQ(world.Add({{100, 100, 120, 120}}), 1);
  world.turn = 30;
  world.tracker->Track(&world.frame);
  EXPECT_NEAR(world.tracker->GetTargets()[0].result.angle, 5.07, 0.01);
}

TEST(RollSmoother, EvensOutStepsButNotJumps) {
  const struct {
    float step;
    std::vector<float> rolls, expected;
  } cases[] = {{30, {0, 30, 30}, {0, 5.07f, 9.38f}},
               {10, {0, 30, 30}, {0, 30, 30}},
               {10, {120}, {120}},
               {10, {-120}, {-120}},
               {10, {180}, {180}},
               {30, {170, -175}, {170, 172.58f}}};  // 15 degrees apart
  for (const auto& [step, rolls, expected] : cases) {
    RollSmoother smoother;
    for (size_t i = 0; i < rolls.size(); ++i) EXPECT_NEAR(smoother.Step(rolls[i], step * 1.1f), expected[i], 0.01);
  }
}
