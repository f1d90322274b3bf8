// The flat functions, and the tracker that they lead to by landmarks alone, in a small world.
#include "face/track/operations.h"

#include <gmock/gmock.h>

#include "face/track/sampling.h"
#include "face/track/small_world.h"
#include "face/track/tracker_based_aligner.h"
#include "face/track/tracker_facial.h"
#include "sdk_model/open_package.h"

using namespace world;
using kvsdk::landmarks_result;

namespace {

// The landmarks of a person are the corners of the face and the person's pixel.
class Aligner : public kvsdk::AlignerBase {
 public:
  void AlignBatch(const cv_image_t* image, const std::vector<cv_rect_t>& rects, landmarks_result** results,
                  int) override {
    for (size_t i = 0; i < rects.size(); ++i)
      Fit(*image, (rects[i].left + rects[i].right) / 2, (rects[i].top + rects[i].bottom) / 2, *results[i]);
  }
  void Align(const cv_image_t* image, landmarks_result** results, int count) override {
    for (int i = 0; i < count; ++i)
      Fit(*image, static_cast<int>(results[i]->points[4].x), static_cast<int>(results[i]->points[4].y), *results[i]);
  }
  void AlignRotatedRects(const cv_image_t*, const std::vector<cv_rect_t>&, const std::vector<float>&,
                         landmarks_result**) override {}
  int GetPointsCount() override { return 5; }
  Points GetMeanPose() override { return {}; }
  std::vector<int> GetAuxiliaryList() override { return hint; }

  std::vector<int> hint;

 private:
  // The person who is at most 4 pixels away.
  static void Fit(const cv_image_t& image, int x, int y, landmarks_result& result) {
    result.score = 0;
    for (const auto& [number, at] : PeopleIn(image)) {
      if (std::abs(at.x - x) > 4 || std::abs(at.y - y) > 4) continue;
      result.score = 1;
      result.points.clear();
      for (auto [dx, dy] : {std::pair{-4, -4}, {4, -4}, {-4, 4}, {4, 4}, {0, 0}})
        result.points.push_back({static_cast<float>(at.x + dx), static_cast<float>(at.y + dy), 1});
      result.affine_matrix = {1, 0, static_cast<float>(-at.x), 0, 1, static_cast<float>(-at.y), 0, 0, 1};
      result.affine_matrix.resize(36);  // as AlignerDeep does
    }
  }
};

struct AlignerFactory : kvsdk::TrackerBaseFactory<landmarks_result> {
  kvsdk::TrackerBasedAligner* made = nullptr;

  std::unique_ptr<kvsdk::TrackerBase<landmarks_result>> Create() override {
    auto tracker = std::make_unique<kvsdk::TrackerBasedAligner>(std::make_shared<Aligner>());
    made = tracker.get();
    return tracker;
  }
};

struct Compact {
  Detector detector;
  AlignerFactory factory;
  std::unique_ptr<kvsdk::TrackerAbstract<landmarks_result>> tracker =
      kvsdk::CreateTracker(factory, &detector, nullptr, 0);

  Compact() { tracker->SetFaceLimit(9); }
};

}  // namespace

TEST(TrackerBasedAligner, FindsFacesInEveryTurn) {
  for (int quarter_turns = 0; quarter_turns < 4; ++quarter_turns)
    for (const cv_rect_t& region : {cv_rect_t{}, cv_rect_t{10, 20, 90, 60}}) {
      Compact world;
      const auto& targets = world.tracker->Track(Frame({{1, {40, 30}}}).image, {quarter_turns, 0, region});
      ASSERT_EQ(targets.size(), 1u) << quarter_turns;
      const auto& [detection, result, id] = targets[0];
      EXPECT_EQ(result.points[4].x, 40) << quarter_turns;
      EXPECT_EQ(result.points[4].y, 30) << quarter_turns;
      const float* m = result.affine_matrix.data();  // the person is the origin of the crop
      EXPECT_NEAR(m[0] * 40 + m[1] * 30 + m[2], 0, 1e-4) << quarter_turns;
      EXPECT_NEAR(m[3] * 40 + m[4] * 30 + m[5], 0, 1e-4) << quarter_turns;
      EXPECT_NEAR((detection.rect.left + detection.rect.right) / 2, 40, 1) << quarter_turns;
      EXPECT_NEAR((detection.rect.top + detection.rect.bottom) / 2, 30, 1) << quarter_turns;
    }
}

TEST(TrackerBasedAligner, HandsBackTheOrientationOfItsAligner) {
  const auto aligner = std::make_shared<Aligner>();
  aligner->hint = {2};
  kvsdk::TrackerBasedAligner tracker(aligner);
  const Frame frame({{1, {40, 30}}});
  cv_detection_result_t faces[] = {FaceOf(2, {10, 10}), FaceOf(1, {40, 30})};  // nobody is at the first
  ASSERT_EQ(tracker.AddTargets(&frame.image, faces, 2, -1, &frame.image, 0, 1, nullptr), 1);
  EXPECT_EQ(faces[0].orientation, -1);
  EXPECT_EQ(faces[1].orientation, 2);
  EXPECT_EQ(tracker.GetTargets()[0].detection.orientation, 2);
}

TEST(TrackerBasedAligner, FacesTakeTurns) {
  Compact world;
  People people = {{1, {10, 10}}, {2, {40, 10}}, {3, {70, 40}}};
  world.tracker->Track(Frame(people).image, {});
  const auto fitted = [&] {  // in the next frame, where everybody has moved
    for (auto& [number, at] : people) ++at.x;
    std::vector<uint64_t> ids;
    for (const auto& target : world.tracker->Track(Frame(people).image, {}))
      if (target.detection.just_fitted) ids.push_back(target.id);
    return ids;
  };
  using Ids = std::vector<uint64_t>;
  EXPECT_EQ(fitted(), (Ids{0, 1, 2}));
  world.factory.made->period = 3;
  for (const Ids& expected : {Ids{}, Ids{2}, Ids{1}, Ids{0}, Ids{2}}) EXPECT_EQ(fitted(), expected);
  world.factory.made->only = {0};
  EXPECT_EQ(fitted(), Ids{0});
  world.factory.made->period = 0;
  world.factory.made->except = {0};
  EXPECT_EQ(fitted(), (Ids{1, 2}));
  people.erase(2);
  EXPECT_EQ(fitted(), (Ids{0, 2}));
}

TEST(TrackerBasedAligner, TwoBoxesOnOneFaceBecomeOne) {
  for (int mode : {0, 1}) {
    Compact world;
    world.factory.made->SetDuplicateRemovalMode(mode);
    world.tracker->SetDetectCallback([](cv_detection_result_t* faces, int*, int, int) { faces[1] = faces[0]; });
    const Frame frame({{1, {30, 30}}, {2, {70, 40}}});
    EXPECT_EQ(world.tracker->Track(frame.image, {}).size(), 2u);
    EXPECT_EQ(world.tracker->Track(frame.image, {}).size(), 1u);
  }
}

TEST(TrackerOperations, FacesGoOutAndComeBack) {
  Compact world;
  auto* tracker = world.tracker.get();
  const Frame frame({{1, {20, 20}}, {2, {60, 40}}});
  cv_compact_target_t* faces = nullptr;
  int count = 0;
  ASSERT_EQ(cv_common_tracking_compact_track(tracker, &frame.image, 0, nullptr, &faces, &count), 0);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(faces[1].identity, 1u);
  EXPECT_EQ(faces[1].landmarks.count, 5);

  // Nothing changes when one record is broken.
  const float* x = &tracker->GetTargets()[0].result.points[0].x;
  cv_face_extra_landmarks_t* extra = std::exchange(faces[1].landmarks.extra, nullptr);
  EXPECT_EQ(cv_common_tracking_compact_set_targets(tracker, 0, faces, 2), -1);
  faces[1].landmarks.extra = extra;
  EXPECT_EQ(cv_common_tracking_compact_set_targets(tracker, 0, faces, -1), -1);
  EXPECT_EQ(&tracker->GetTargets()[0].result.points[0].x, x);

  const landmarks_result before = tracker->GetTargets()[1].result;
  EXPECT_EQ(cv_common_tracking_compact_set_targets(tracker, 0, faces + 1, 1), 0);
  ASSERT_EQ(tracker->GetTargets().size(), 1u);
  const auto& [detection, result, id] = tracker->GetTargets()[0];
  EXPECT_EQ(id, 1u);
  EXPECT_EQ(result.points[4].x, before.points[4].x);
  EXPECT_EQ(result.points[4].z, before.points[4].z);
  EXPECT_THAT(result.affine_matrix, testing::ElementsAreArray(before.affine_matrix.data(), 9));
  EXPECT_EQ(result.score, before.score);

  cv_compact_target_t* next = nullptr;
  int next_count = 2;
  ASSERT_EQ(
      cv_common_tracking_compact_track_with_targets(tracker, &frame.image, 0, nullptr, &faces, &next, &next_count), 0);
  EXPECT_EQ(next_count, 2);
  cv_common_tracking_compact_release_result(next, next_count);
  const int first = 0;
  EXPECT_EQ(cv_common_tracking_compact_remove_targets(tracker, 0, &first, 1), 0);
  EXPECT_EQ(tracker->GetTargets().size(), 1u);
  EXPECT_EQ(cv_common_tracking_compact_set_targets(tracker, 0, nullptr, 5), 0);
  EXPECT_TRUE(tracker->GetTargets().empty());
  cv_common_tracking_compact_release_result(faces, count);
}

namespace {

// Looks like a tracker with a detection thread, and notes what is asked of it.
template <class R>
struct Listener : kvsdk::TrackerAbstract<R> {
  Listener() : kvsdk::TrackerAbstract<R>(Factory<R>().Create(), 1, 1) {}
  const typename Listener::Targets& Track(const cv_image_t&, const kvsdk::track_param&) override {
    return this->GetTargets();
  }
  void RequestDetect() override { asked = true; }
  void ChangeSearch(std::function<void(kvsdk::FaceSearch&)>) override {}
  kvsdk::SearchThreadSettings GetThreadSettings() override { return {.strategy = &strategy}; }

  kvsdk::FixedSampleRateStrategy strategy{nullptr};
  bool asked = false;
};

template <class R>
bool GivenFacesAskForASearch() {
  Listener<R> tracker;
  typename kvsdk::TrackerOperations<R>::Record *none = nullptr, *out = nullptr;
  int count = 0;
  const Frame frame(People{});
  EXPECT_EQ(kvsdk::TrackerOperations<R>::TrackWithTargets(&tracker, &frame.image, 0, nullptr, &none, &out, &count), 0);
  return tracker.asked;
}

}  // namespace

TEST(TrackerOperations, OnlyTrackersThatGoByLooksSearchAfterGivenFaces) {
  EXPECT_TRUE(GivenFacesAskForASearch<kvsdk::template_facial_result>());
  EXPECT_FALSE(GivenFacesAskForASearch<landmarks_result>());
}

namespace {

struct SettingCase {
  uint32_t flags;
  int key, value, code;
  int in_force, read;  // after success
};

template <class R>
kvsdk::TrackerBaseFactory<R>& BaseOf(kvsdk::TrackerBaseFactory<R>& factory) {
  return factory;
}

template <class Operations>
void CheckSettings(auto&& factory, const std::vector<SettingCase>& cases) {
  for (const auto& [flags, key, value, code, in_force, read] : cases) {
    Detector detector;
    const auto tracker = kvsdk::CreateTracker(BaseOf(factory), &detector, nullptr, flags);
    int taken = -7, answer = -7;
    EXPECT_EQ(Operations::Config(tracker.get(), key, value, &taken), code) << key << " " << value;
    if (code) {
      EXPECT_EQ(taken, -7) << key;
      continue;
    }
    EXPECT_EQ(taken, in_force) << key << " " << value;
    const int readable = Operations::GetConfig(tracker.get(), key, &answer);
    if (read >= 0)
      EXPECT_EQ(answer, read) << key << " " << value;
    else
      EXPECT_EQ(readable, read) << key;
  }
}

constexpr uint32_t kRate = CV_FACE_TRACK_TWO_THREADS, kDeadline = kRate | CV_FACE_TRACK_DEADLINE;

}  // namespace

TEST(TrackerOperations, Settings) {
  CheckSettings<CompactOperations>(AlignerFactory(), {
                                                         {0, 1, 0, 0, 1, 1},
                                                         {0, 1, 3, 0, 3, 3},
                                                         {0, 1, -1, -1, 0, 0},
                                                         {0, 2, 0, -1, 0, 0},
                                                         {0, 2, 5, 0, 5, 5},
                                                         {kRate, 2, 0, 0, 0, 0},
                                                         {0, 3, 0, -2, 0, 0},
                                                         {kRate, 3, 0, -1, 0, 0},
                                                         {kRate, 3, 4, 0, 4, 4},
                                                         {kDeadline, 3, 4, -2, 0, 0},
                                                         {kRate, 4, 4, -2, 0, 0},
                                                         {kDeadline, 4, 1500, 0, 1500, 1500},
                                                         {kDeadline, 5, 90, 0, 90, 90},
                                                         {kDeadline, 5, 29, 0, 29, 28},
                                                         {kDeadline, 5, 101, -1, 0, 0},
                                                         {kRate, 6, 0, -1, 0, 0},
                                                         {kRate, 6, 7, 0, 7, 7},
                                                         {0, 7, 10001, -1, 0, 0},
                                                         {kRate, 7, 250, 0, 250, 250},
                                                         {0, 11, 0, 0, 0, -1},
                                                         {kRate, 12, 5, 0, 5, -1},
                                                         {0, 13, -1, -1, 0, 0},
                                                         {0, 14, 1, 0, 1, 1},
                                                         {0, 14, 2, -1, 0, 0},
                                                         {0, 0, 1, -1, 0, 0},
                                                         {0, 17, 1, -1, 0, 0},
                                                     });
  // Without an aligner there is nothing to set.
  CheckSettings<FacialOperations>(Factory<kvsdk::template_facial_result>(),
                                  {{0, 8, 5, -2, 0, 0}, {0, 15, 2, -2, 0, 0}});
  CheckSettings<UniversalOperations>(Factory<kvsdk::track_state>(), {{0, 15, 1, -2, 0, 0}, {0, 8, 5, -1, 0, 0}});
  Package aligner, matching;
  ASSERT_EQ(aligner.Open(protector::kAligner21Package), 0);
  ASSERT_EQ(matching.Open(protector::kTemplatePackage), 0);
  kvsdk::TrackerTemplateFacialFactory facial(aligner.get(), matching.get(), 0);
  CheckSettings<FacialOperations>(facial, {
                                              {0, 8, 251, 0, 251, 250},
                                              {0, 8, 1000, -1, 0, 0},
                                              {kRate, 9, 5, 0, 0, 0},
                                              {0, 9, 1, 0, 1, 1},
                                              {0, 16, 2, -1, 0, 0},
                                              {0, 16, 1, 0, 1, 1},
                                              {kRate, 15, 3, 0, 3, 0},
                                              {0, 7, 1, -1, 0, 0},
                                          });
  // What 15 reads is no matter of the thread that setting it needs.
  Detector detector;
  int roll_as_it_is = -7;
  const auto tracker = kvsdk::CreateTracker(BaseOf(facial), &detector, nullptr, 0);
  EXPECT_EQ(FacialOperations::GetConfig(tracker.get(), 15, &roll_as_it_is), 0);
  EXPECT_EQ(roll_as_it_is, 0);
}

TEST(TrackerOperations, PackagesThatDoNotServeMakeNoTracker) {
  Package matching;
  ASSERT_EQ(matching.Open(protector::kTemplatePackage), 0);
  Detector detector;
  FacialTracker* facial = nullptr;
  EXPECT_EQ(cv_common_tracking_template_facial_create(matching.get(), matching.get(), &detector, 0, &facial), -8);
  EXPECT_EQ(facial, nullptr);
  UniversalTracker* universal = nullptr;
  const auto create = cv_common_tracking_template_universal_create;
  EXPECT_EQ(create(matching.get(), matching.get(), matching.get(), &detector, 0, &universal), -8);
  EXPECT_EQ(create(matching.get(), matching.get(), matching.get(), nullptr, 0, &universal), -1);
  EXPECT_EQ(universal, nullptr);
}
