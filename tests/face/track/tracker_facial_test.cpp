#include "face/track/tracker_facial.h"

#include <gmock/gmock.h>

#include <cmath>

#include "base/allocations.h"
#include "base/logged.h"
#include "face/track/follower_world.h"

using namespace kvsdk;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Puts four landmarks into the corners of each box, turned about its centre. Scores go by the left edge of the box.
class FakeAligner : public AlignerBase {
 public:
  void AlignBatch(const cv_image_t*, const std::vector<cv_rect_t>&, landmarks_result**, int) override {}
  void Align(const cv_image_t*, landmarks_result**, int) override {}
  void AlignRotatedRects(const cv_image_t*, const std::vector<cv_rect_t>& rects, const std::vector<float>& degrees,
                         landmarks_result** results) override {
    boxes = rects;
    angles = degrees;
    if (fails) throw core::CV_Common_Exception(CV_E_OPERATION_FAILED);
    for (size_t i = 0; i < rects.size(); ++i) {
      CentredBox box(rects[i]);
      box.width *= share;
      box.height *= share;
      const auto radians = static_cast<float>(Radians(turn));
      const float c = std::cos(radians) * box.width / 2, s = std::sin(radians) * box.height / 2;
      results[i]->points = {{box.x - c + s, box.y - s - c, 0},
                            {box.x + c + s, box.y + s - c, 0},
                            {box.x + c - s, box.y + s + c, 0},
                            {box.x - c - s, box.y - s + c, 0}};
      results[i]->score = score ? score(rects[i]) : 0.6f;
    }
  }
  int GetPointsCount() override { return points_count; }
  Points GetMeanPose() override { return {{0, 0}, {100, 0}, {100, 100}, {0, 100}}; }
  float GetAlignThreshold() override { return 0.5f; }
  float GetQualityThreshold() override { return 0.9f; }

  std::vector<cv_rect_t> boxes;
  std::vector<float> angles;
  std::function<float(const cv_rect_t&)> score;
  float turn = 0;   // degrees
  float share = 1;  // of the box that the landmarks fill
  bool fails = false;
  int points_count = 4;
};

struct World : FollowerWorld<TrackerTemplateFacial> {
  explicit World(bool steady = false) {
    auto played = std::make_unique<FakeAligner>();
    aligner = played.get();
    auto core = MakeCore();
    core->use_bilateral_smooth = steady;
    tracker = std::make_unique<TrackerTemplateFacial>(std::move(played), std::move(core));
  }
  FakeAligner* aligner;
};

}  // namespace

TEST(TemplateTracker, FaceIsMeasuredByItsLandmarks) {
  const AlignerBase::Points mean = {{0, 0}, {100, 0}, {100, 200}, {0, 200}};
  for (float degrees : {0.f, 30.f, 90.f, 180.f, -120.f}) {
    std::vector<Point3f> landmarks;  // half as large, turned clockwise on the screen about (300, 200)
    const float angle = degrees * 3.14159265f / 180, c = std::cos(angle) / 2, s = std::sin(angle) / 2;
    for (const auto& [x, y] : mean)
      landmarks.push_back({300 + c * (x - 50) - s * (y - 100), 200 + s * (x - 50) + c * (y - 100), 0});
    const RotatedFaceRect face = GetRotatedFaceRect(mean, landmarks);
    EXPECT_NEAR(std::remainder(face.roll - degrees, 360), 0, 0.01) << degrees;
    const std::vector<int> box = Edges(face.box), expected = {275, 150, 325, 250};
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(box[i], expected[i], 1) << degrees;
    EXPECT_NEAR(face.rect.right - face.rect.left, 100 * std::abs(c) + 200 * std::abs(s), 1) << degrees;

    landmarks.pop_back();  // three corners tell the same box
    const std::vector<int> again = Edges(GetRotatedFaceRect({mean.begin(), mean.end() - 1}, landmarks).box);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(again[i], expected[i], 1) << degrees;
  }
}

TEST(TrackerTemplateFacial, TakesUpNewFaces) {
  World world;
  world.aligner->score = [](const cv_rect_t& box) { return box.left == 300 ? 0.4f : 0.5f; };
  // The second is no face, the last one lies on the first when it comes again.
  ASSERT_EQ(world.Add({{100, 100, 120, 120}, {300, 100, 320, 120}, {200, 100, 220, 120}}), 2);
  EXPECT_THAT(world.Ids(), ElementsAre(0, 1));
  EXPECT_THAT(world.Face(1), ElementsAre(200, 100, 220, 120));
  EXPECT_EQ(world.tracker->GetTargets()[1].detection.label, 2);
  EXPECT_EQ(world.Add({{105, 100, 125, 120}}), 0);
  EXPECT_EQ(world.Add({{400, 100, 420, 120}}, 2), 0);
  EXPECT_EQ(world.Add({{500, 100, 520, 120}, {400, 100, 420, 120}}, 3), 1);
  EXPECT_THAT(world.Ids(), ElementsAre(0, 1, 2));

  world.tracker->Reset();
  EXPECT_EQ(world.Add({{100, 100, 120, 120}}), 1);
  EXPECT_THAT(world.Ids(), ElementsAre(3));
}

TEST(TrackerTemplateFacial, ReplacesATargetInAPartOfAFace) {
  const cv_rect_t part = {100, 100, 120, 120}, whole = {90, 95, 130, 135}, other = {400, 100, 420, 120};
  World world;
  ASSERT_EQ(world.Add({part, other}), 2);
  EXPECT_EQ(world.Add({whole, part}), 0);  // a small face before a large one
  world.aligner->score = [](const cv_rect_t& box) { return box.left == 90 ? 0.4f : 1.f; };
  EXPECT_EQ(world.Add({whole}), 0);  // no face
  EXPECT_THAT(world.Face(0), ElementsAre(100, 100, 120, 120));
  world.aligner->score = nullptr;
  EXPECT_EQ(world.Add({{300, 100, 320, 120}, whole}, 2), 1);  // also at the limit
  EXPECT_THAT(world.Ids(), ElementsAre(0, 1));
  EXPECT_THAT(world.Face(0), ElementsAre(90, 95, 130, 135));
  // Landmarks can cover less than the box that was found. If it is much less, they are fitted anew to see.
  for (const auto& [share, fits] : {std::pair{0.75f, 0u}, {0.5f, 1u}}) {
    world.aligner->share = share;
    world.tracker->Reset();
    EXPECT_EQ(world.Add({whole}), 1);
    world.aligner->boxes.clear();
    EXPECT_EQ(world.Add({whole}), 0);
    EXPECT_EQ(world.aligner->boxes.size(), fits);
  }
}

TEST(TrackerTemplateFacial, FindsTargetsAgainThatHaveJumped) {
  World world;
  ASSERT_EQ(world.Add({{400, 100, 420, 120}, {100, 100, 120, 120}, {200, 104, 220, 124}, {206, 118, 226, 138}}), 4);
  EXPECT_EQ(world.Add({{108, 100, 128, 120}, {210, 110, 230, 130}}), 0);
  world.likeness = -1;
  world.tracker->Track(&world.frame);
  EXPECT_TRUE(world.tracker->IsInDoubt());
  EXPECT_EQ(world.Add({{108, 100, 128, 120}, {210, 110, 230, 130}}), 2);
  EXPECT_THAT(world.Ids(), ElementsAre(0, 1, 3));
  EXPECT_THAT(world.Face(1), ElementsAre(108, 100, 128, 120));

  // It can go back to one face only.
  world.tracker->GetTargets()[1].in_doubt = true;
  EXPECT_EQ(world.Add({{100, 100, 120, 120}, {116, 100, 136, 120}}), 2);
  EXPECT_THAT(world.Ids(), ElementsAre(0, 1, 3, 4));
  EXPECT_THAT(world.Face(1), ElementsAre(100, 100, 120, 120));

  // It has to leave a face that another target follows.
  world.tracker->GetTargets()[3].in_doubt = true;
  EXPECT_EQ(world.Add({{104, 100, 124, 120}}), 1);
  EXPECT_THAT(world.Ids(), ElementsAre(0, 1, 3));
}

TEST(TrackerTemplateFacial, GivesAFaceThatWasFoundTooLateANewId) {
  for (const bool lost : {false, true}) {
    World world, search;
    ASSERT_EQ(world.Add({{100, 100, 120, 120}}), 1);
    world.tracker->GetTargets()[0].in_doubt = true;
    TrackerTemplateFacial::Targets known = world.tracker->GetTargets();
    search.tracker->SetTargets(known);
    ASSERT_EQ(search.Add({{108, 100, 128, 120}}, 1), 1);
    search.tracker->KeepFound({0});
    if (lost) world.tracker->RemoveTargets({0});
    world.tracker->MergeTargets(search.tracker->GetTargets(), 1);
    EXPECT_THAT(world.Ids(), ElementsAre(lost ? 1 : 0));
    EXPECT_THAT(world.Face(0), ElementsAre(108, 100, 128, 120));
  }
}

TEST(TrackerTemplateFacial, StillFacesKeepTheirCropAndMovingOnesAreFollowed) {
  World world;
  ASSERT_EQ(world.Add({{100, 100, 120, 120}, {125, 100, 145, 120}}), 2);
  world.cells = 0.4f;
  world.tracker->Track(&world.frame);
  EXPECT_THAT(world.Face(0), ElementsAre(100, 100, 120, 120));
  world.cells = 5;
  world.tracker->Track(&world.frame);  // the first goes to where the second was
  EXPECT_THAT(world.Face(0), ElementsAre(114, 100, 134, 120));
  ASSERT_THAT(world.Ids(), ElementsAre(0, 1));
  EXPECT_THAT(world.Face(1), ElementsAre(139, 100, 159, 120));
  world.alike = 1;
  world.tracker->Track(&world.frame);
  EXPECT_THAT(world.Face(0), ElementsAre(128, 100, 148, 120));
  EXPECT_NEAR(world.tracker->GetTargets()[1].result.state.score, 1 / (1 + std::exp(-9)), 1e-5);
  world.cells = 0.4f;
  world.tracker->Track(&world.frame);
  EXPECT_THAT(world.Face(0), ElementsAre(128, 100, 148, 120));
}

TEST(TrackerTemplateFacial, FollowsBoxesThatAreSteadiedAlready) {
  World world(true);
  ASSERT_EQ(world.Add({{100, 100, 300, 300}}), 1);
  world.cells = 0.41f;  // 11 pixels, of which about half remain
  world.tracker->Track(&world.frame);
  EXPECT_THAT(world.Face(0), ElementsAre(106, 100, 306, 300));
}

TEST(TrackerTemplateFacial, FindsNewFacesInTheFrame) {
  World world;
  const cv_image_t seen = world.frame;  // as large as the region, which was enlarged to twice its size, and then turned
  cv_detection_result_t detection{};
  detection.rect = {10, 20, 110, 120};
  const cv_rect_t region = {100, 50, 340, 370};
  world.cells = 1;  // a face of 50 pixels goes by 101 / 15, in its own direction
  ASSERT_EQ(world.tracker->AddTargets(&seen, &detection, 1, 1, &world.frame, 1, &region), 1);
  EXPECT_THAT(world.aligner->angles, ElementsAre(270));
  EXPECT_THAT(Edges(world.aligner->boxes[0]), ElementsAre(110, 308, 160, 358));
}

TEST(TrackerTemplateFacial, NewFacesAreFittedAtTheirRoll) {
  World world;
  world.lying = 1;
  ASSERT_EQ(world.Add({{100, 100, 120, 120}, {200, 100, 220, 120}}), 2);
  EXPECT_THAT(world.aligner->angles, ElementsAre(360, 90));
  world.tracker->SetRollEstimation(false);
  ASSERT_EQ(world.Add({{300, 100, 320, 120}, {400, 100, 420, 120}}), 2);
  EXPECT_THAT(world.aligner->angles, ElementsAre(360, 360));
}

TEST(TrackerTemplateFacial, LandmarksTellTheRollAndGoodOnesRenewTheLooks) {
  World world;
  ASSERT_EQ(world.Add({{100, 100, 120, 120}, {200, 100, 220, 120}}), 2);
  const auto& targets = world.tracker->GetTargets();
  for (const auto& target : targets) EXPECT_THAT(target.result.state.feature, ElementsAre(100));
  std::fill(world.pixels.begin(), world.pixels.end(), 150);
  world.aligner->score = [](const cv_rect_t& box) { return box.left < 150 ? 0.9f : 0.95f; };
  for (const auto& [turn, roll] : {std::pair{30.f, 30.f}, {30.4f, 30.f}, {31.f, 31.f}}) {  // it may tremble by 0.5
    world.aligner->turn = turn;
    world.tracker->Track(&world.frame);
    ASSERT_EQ(targets.size(), 2u);
    for (const auto& target : targets) EXPECT_NEAR(target.result.state.angle, roll, 1e-3);
  }
  EXPECT_THAT(targets[0].result.state.feature, ElementsAre(100));
  EXPECT_THAT(targets[1].result.state.feature, ElementsAre(150));
}

TEST(TrackerTemplateFacial, FacesGoAtOnceWhenTheyAreGone) {
  World world;
  ASSERT_EQ(world.Add({{100, 100, 120, 120}, {200, 100, 220, 120}, {300, 100, 320, 120}}), 3);
  world.aligner->score = [](const cv_rect_t& box) { return box.left == 200 ? 0.4f : 1.f; };
  world.tracker->Track(&world.frame);
  EXPECT_THAT(world.Ids(), ElementsAre(0, 2));
  // Two targets on one face: the one stays that it is more like.
  world.alike = 1;
  world.tracker->GetTargets()[1].result.state.rect = {105, 100, 125, 120};
  world.tracker->Track(&world.frame);
  EXPECT_THAT(world.Ids(), ElementsAre(2));
}

TEST(TrackerTemplateFacial, ErrorsLeaveTheTargetsWhereTheyWere) {
  World world;
  ASSERT_EQ(world.Add({{100, 100, 120, 120}}), 1);
  world.cells = 5;
  world.aligner->fails = true;
  EXPECT_THROW(world.tracker->Track(&world.frame), core::CV_Common_Exception);
  EXPECT_THROW(world.Add({{300, 100, 320, 120}}), core::CV_Common_Exception);
  world.frame.pixel_format = CV_PIX_FMT_NV21;
  EXPECT_EQ(CodeOf([&] { world.tracker->Track(&world.frame); }), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(CodeOf([&] { world.Add({{300, 100, 320, 120}}); }), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_THAT(world.Face(0), ElementsAre(100, 100, 120, 120));
  EXPECT_THAT(Edges(world.tracker->GetTargets()[0].result.state.rect), ElementsAre(100, 100, 120, 120));
  EXPECT_THAT(world.Ids(), ElementsAre(0));
}

TEST(TrackerTemplateFacial, MovesOrTellsWhereverMemoryRunsOut) {
  World world;
  ASSERT_EQ(world.Add({{100, 100, 120, 120}}), 1);
  world.cells = 5;
  allocations.fails_once = true;
  for (const bool add : {false, true})
    for (long succeeding = 0, left = -1; left < 0; ++succeeding) {
      const int place = world.Face(0)[0];
      int code = CV_OK, added = 0;
      allocations.left = succeeding;
      try {
        if (add)
          added = world.Add({{400, 100, 420, 120}});
        else
          world.tracker->Track(&world.frame);
      } catch (...) {
        code = core::ResultOfException(CV_OK);
      }
      left = allocations.left.exchange(-1);
      ASSERT_EQ(world.Face(0)[0], place + (add || code ? 0 : 14)) << succeeding;
      ASSERT_EQ(added, add && !code) << succeeding;
      ASSERT_TRUE(code == CV_OK || code == CV_E_OUT_OF_MEMORY) << succeeding;
    }
  allocations.fails_once = false;
}

TEST(TrackerTemplateFacial, RefusesAnAlignerThatDoesNotFit) {
  auto aligner = std::make_unique<FakeAligner>();
  aligner->points_count = 3;
  EXPECT_THROW(TrackerTemplateFacial(std::move(aligner), PlayedCore("", 15, 31, nullptr)), core::CV_Common_Exception);
}

TEST(TrackerBase, NotesDetectionsFromImagesOfAnotherSize) {
  World world;
  const auto add_from = [&](int width) {
    cv_image_t image = world.frame;
    image.width = width;
    return LoggedBy([&] { world.tracker->AddTargets(&image, nullptr, 0, 1, &world.frame, 0, nullptr); });
  };
  EXPECT_EQ(add_from(320), "");
  EXPECT_THAT(add_from(160), testing::HasSubstr("track image size is not the same 320x480 vs 160x480"));
  world.tracker->Reset();
  EXPECT_EQ(add_from(320), "");
}

TEST(TrackerBase, TakesOverTargetsAndKeepsIdsUnique) {
  World world;
  ASSERT_EQ(world.Add({{100, 100, 120, 120}}), 1);
  auto& tracker = *world.tracker;
  const auto target = [](uint64_t id, int left) {
    TrackerTemplateFacial::Target target;
    target.id = id;
    target.detection.rect = {left, 100, left + 20, 120};
    return target;
  };
  // On the held face; new; new although it lies on the one before.
  TrackerTemplateFacial::Targets incoming = {target(7, 104), target(5, 200), target(9, 202)};
  tracker.MergeTargets(incoming, -1);
  EXPECT_THAT(world.Ids(), ElementsAre(0, 5, 9));
  incoming = {target(10, 214), target(11, 104), target(12, 300), target(13, 400)};
  incoming[0].replaces = {5, 9};
  for (int i : {1, 2, 3}) incoming[i].replaces = {6};  // it has gone meanwhile: on a held face; new; one too many
  tracker.MergeTargets(incoming, 3);
  EXPECT_THAT(world.Ids(), ElementsAre(0, 9, 12));  // the nearer one's
  EXPECT_THAT(world.Face(1), ElementsAre(214, 100, 234, 120));
  incoming = {target(5, 200)};
  tracker.MergeTargets(incoming, 4);
  tracker.RemoveTargets({5, 77});
  EXPECT_THAT(world.Ids(), ElementsAre(0, 9, 12));
  EXPECT_EQ(world.Add({{400, 100, 420, 120}}), 1);
  EXPECT_THAT(world.Ids(), ElementsAre(0, 9, 12, 13));
  TrackerTemplateFacial::Targets others = {target(2, 100)};
  tracker.SetTargets(others);
  EXPECT_EQ(others.size(), 4u);
  EXPECT_EQ(world.Add({{300, 100, 320, 120}}), 1);
  EXPECT_THAT(world.Ids(), ElementsAre(2, 14));
}
