// The flat functions, and the tracker that they lead to by landmarks alone, in a small world.
#include "face/track/operations.h"

#include <gmock/gmock.h>

#include <cstring>

#include "face/attribute/attribute_package.h"
#include "face/track/sampling.h"
#include "face/track/small_world.h"
#include "face/track/tracker_based_aligner.h"
#include "face/track/tracker_facial.h"
#include "face/track/tracker_universal.h"
#include "sdk_model/open_package.h"

using namespace world;
using kvsdk::landmarks_result;

namespace {

// The landmarks of a person are the corners of the face and the person's pixel.
class Aligner : public kvsdk::AlignerBase {
 public:
  // Looks for a person around the middle of each box. `results` must hold one entry for each box,
  // in the same order.
  void AlignBatch(const cv_image_t* image, const std::vector<cv_rect_t>& rects, landmarks_result** results,
                  int rotation) override {
    turned = rotation;
    for (size_t i = 0; i < rects.size(); ++i)
      Fit(*image, (rects[i].left + rects[i].right) / 2, (rects[i].top + rects[i].bottom) / 2, *results[i]);
  }
  // Starts from the fifth landmark of the previous frame, the person's own pixel. Each result must
  // therefore have been fitted before, or points[4] does not exist.
  void Align(const cv_image_t* image, landmarks_result** results, int count) override {
    for (int i = 0; i < count; ++i)
      Fit(*image, static_cast<int>(results[i]->points[4].x), static_cast<int>(results[i]->points[4].y), *results[i]);
  }
  void AlignRotatedRects(const cv_image_t*, const std::vector<cv_rect_t>&, const std::vector<float>&,
                         landmarks_result**) override {}
  // Four corners and the person's pixel, as Fit writes them.
  int GetPointsCount() override { return 5; }
  Points GetMeanPose() override { return {}; }
  std::vector<int> GetAuxiliaryList() override { return hint; }

  std::vector<int> hint;
  int turned = -1;  // the last faces

 private:
  // The nearest person, who is at most 4 pixels away.
  static void Fit(const cv_image_t& image, int x, int y, landmarks_result& result) {
    // The score stays 0 when nobody is near enough. The points and the matrix then keep their old
    // values, so the score alone tells that the face is lost.
    result.score = 0;
    int nearest = 4;
    for (const auto& [number, at] : PeopleIn(image)) {
      const int away = std::max(std::abs(at.x - x), std::abs(at.y - y));
      // Distance is the larger of the two offsets, so 4 is still near enough and 5 is not. Of two
      // persons at the same distance the later one wins, because only greater distances are
      // skipped.
      if (away > nearest) continue;
      nearest = away;
      result.score = 1;
      result.points.clear();
      // The centre comes last and so has index 4, on which Align and the tests rely.
      for (auto [dx, dy] : {std::pair{-4, -4}, {4, -4}, {-4, 4}, {4, 4}, {0, 0}})
        result.points.push_back({static_cast<float>(at.x + dx), static_cast<float>(at.y + dy), 1});
      // A 3 by 3 matrix in rows that moves the person to the origin. For a person at (40, 30) the
      // first row gives 40 - 40 = 0 and the second 30 - 30 = 0.
      result.affine_matrix = {1, 0, static_cast<float>(-at.x), 0, 1, static_cast<float>(-at.y), 0, 0, 1};
      result.affine_matrix.resize(36);  // as AlignerDeep does
    }
  }
};

struct AlignerFactory : kvsdk::TrackerBaseFactory<landmarks_result> {
  // Points to the tracker made last without owning it, and is valid only as long as that tracker
  // lives.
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
  // Declared after the detector and the factory, which its initializer uses, and so destroyed
  // before them. Flags of 0 keep everything in the calling thread, so a face is there after a
  // single Track.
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
      const auto& detection = targets[0].detection;
      const auto& result = targets[0].result;
      // The landmarks are those of the unturned, uncropped frame, whatever the detector and the
      // aligner were shown.
      EXPECT_EQ(result.points[4].x, 40) << quarter_turns;
      EXPECT_EQ(result.points[4].y, 30) << quarter_turns;
      const float* m = result.affine_matrix.data();  // the person is the origin of the crop
      // The matrix takes points of the whole frame too: its first two rows must send (40, 30) to
      // (0, 0), so the turn and the crop have to be worked into it.
      EXPECT_NEAR(m[0] * 40 + m[1] * 30 + m[2], 0, 1e-4) << quarter_turns;
      EXPECT_NEAR(m[3] * 40 + m[4] * 30 + m[5], 0, 1e-4) << quarter_turns;
      // The edges are whole numbers and the halving drops a remainder, hence a tolerance of one
      // pixel.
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
  faces[1].orientation = 3;
  // Two faces go in and one is taken. The aligner finds nobody within 4 pixels of (10, 10), so the
  // first gets a score of 0.
  ASSERT_EQ(tracker.AddTargets(&frame.image, faces, 2, -1, &frame.image, 0, nullptr), 1);
  // Three quarter turns reach the aligner as degrees: 3 * 90 = 270.
  EXPECT_EQ(aligner->turned, 270);
  // The caller's own array is written to: -1 marks the face that was not taken, and the other gets
  // the aligner's 2 in place of its 3.
  EXPECT_EQ(faces[0].orientation, -1);
  EXPECT_EQ(faces[1].orientation, 2);
  EXPECT_EQ(tracker.GetTargets()[0].detection.orientation, 2);
}

TEST(TrackerBasedAligner, FacesTakeTurns) {
  Compact world;
  People people = {{1, {10, 10}}, {2, {40, 10}}, {3, {70, 40}}};
  world.tracker->Track(Frame(people).image, {});
  // Every call shows one new frame, so each expectation below also moves the turns on by one. The
  // order of the lines in this test matters.
  const auto fitted = [&] {  // in the next frame, where everybody has moved
    for (auto& [number, at] : people) ++at.x;
    std::vector<uint64_t> ids;
    for (const auto& target : world.tracker->Track(Frame(people).image, {}))
      if (target.detection.just_fitted) ids.push_back(target.id);
    return ids;
  };
  using Ids = std::vector<uint64_t>;
  // As long as no period is set, every face is fitted in every frame.
  EXPECT_EQ(fitted(), (Ids{0, 1, 2}));
  const auto set = [&](int key, int value) {
    EXPECT_EQ(cv_common_tracking_compact_config(world.tracker.get(), key, value, nullptr), CV_OK);
  };
  set(kvsdk::kPeriod, 3);
  // All were fitted in the frame before, so the first one has nobody due. Then one face has its
  // turn in each frame, from the last to the first, and id 2 is due again after three.
  for (const Ids& expected : {Ids{}, Ids{2}, Ids{1}, Ids{0}, Ids{2}}) EXPECT_EQ(fitted(), expected);
  set(kvsdk::kFitOnly, 0);
  set(kvsdk::kFitOnly, 1);
  // The two calls add up to a list of ids. Both faces are fitted in the same frame although the
  // period is still 3, so the list goes before the turns.
  EXPECT_EQ(fitted(), (Ids{0, 1}));
  world.factory.made->period = 0;
  set(kvsdk::kFitExcept, 0);
  set(kvsdk::kFitExcept, 2);
  // Everybody but 0 and 2 is left, which is id 1.
  EXPECT_EQ(fitted(), Ids{1});
  set(kvsdk::kFitExcept, 0);
  // Id 2 is fitted again though it was excluded one frame ago: a list serves for a single frame
  // and is then forgotten.
  EXPECT_EQ(fitted(), (Ids{1, 2}));
  people.erase(2);
  // Person 2 had id 1. The other two keep their ids, and no list is in force any more.
  EXPECT_EQ(fitted(), (Ids{0, 2}));
  people.erase(3);
  EXPECT_EQ(fitted(), Ids{0});
  set(kvsdk::kPeriod, 3);
  EXPECT_EQ(fitted(), Ids{0});  // it is always its turn
}

TEST(TrackerBasedAligner, TwoBoxesOnOneFaceBecomeOne) {
  for (int mode : {0, 1}) {
    Compact world;
    world.factory.made->SetDuplicateRemovalMode(mode);
    // The second box is made a copy of the first, so both new faces lie on person 1 and nobody is
    // found at person 2.
    world.tracker->SetDetectCallback([](cv_detection_result_t* faces, int*, int, int) { faces[1] = faces[0]; });
    const Frame frame({{1, {30, 30}}, {2, {70, 40}}});
    EXPECT_EQ(world.tracker->Track(frame.image, {}).size(), 2u);
    // Both are still reported in the frame that finds them. Duplicates are removed in the next
    // frame, in either mode.
    EXPECT_EQ(world.tracker->Track(frame.image, {}).size(), 1u);
  }
  // Boxes of 12 pixels with 8 in common: two thirds of each, or half of both.
  for (const auto& [mode, faces] : {std::pair{0, 1u}, {1, 2u}}) {
    Compact world;
    EXPECT_EQ(cv_common_tracking_compact_config(world.tracker.get(), kvsdk::kDuplicateRemoval, mode, nullptr), CV_OK);
    const Frame frame({{1, {30, 30}}, {2, {34, 30}}});
    EXPECT_EQ(world.tracker->Track(frame.image, {}).size(), 2u);
    EXPECT_EQ(world.tracker->Track(frame.image, {}).size(), faces) << mode;
  }
}

TEST(TrackerOperations, FacesGoOutAndComeBack) {
  Compact world;
  auto* tracker = world.tracker.get();
  const Frame frame({{1, {20, 20}}, {2, {60, 40}}});
  cv_compact_target_t* faces = nullptr;
  int count = 0;
  ASSERT_EQ(cv_common_tracking_compact_track(tracker, &frame.image, 0, nullptr, &faces, &count), CV_OK);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(faces[1].identity, 1u);
  EXPECT_EQ(faces[1].landmarks.count, 5);

  // Nothing changes when one record is broken.
  const float* x = &tracker->GetTargets()[0].result.points[0].x;
  // Breaks the second record while the first stays whole, so all records have to be checked before
  // any is used. The pointer is put back afterwards, as the record is needed again and has to be
  // released.
  cv_face_extra_landmarks_t* extra = std::exchange(faces[1].landmarks.extra, nullptr);
  EXPECT_EQ(cv_common_tracking_compact_set_targets(tracker, 0, faces, 2), CV_E_INVALID_ARGUMENT);
  faces[1].landmarks.extra = extra;
  EXPECT_EQ(cv_common_tracking_compact_set_targets(tracker, 0, faces, -1), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(&tracker->GetTargets()[0].result.points[0].x, x);

  // A copy, because the next call replaces the targets that a reference would point into.
  const landmarks_result before = tracker->GetTargets()[1].result;
  EXPECT_EQ(cv_common_tracking_compact_set_targets(tracker, 0, faces + 1, 1), CV_OK);
  ASSERT_EQ(tracker->GetTargets().size(), 1u);
  const auto& result = tracker->GetTargets()[0].result;
  EXPECT_EQ(tracker->GetTargets()[0].id, 1u);
  EXPECT_EQ(result.points[4].x, before.points[4].x);
  EXPECT_EQ(result.points[4].z, before.points[4].z);
  // Only the first nine numbers make up the matrix. The aligner's list has 36, and the rest is not
  // carried by a record.
  EXPECT_THAT(result.affine_matrix, testing::ElementsAreArray(before.affine_matrix.data(), 9));
  EXPECT_EQ(result.score, before.score);

  cv_compact_target_t* next = nullptr;
  // Goes in as the number of records in `faces` and comes back as the number in `next`.
  int next_count = 2;
  ASSERT_EQ(
      cv_common_tracking_compact_track_with_targets(tracker, &frame.image, 0, nullptr, &faces, &next, &next_count),
      CV_OK);
  // The tracker held one face before this call. Two come back because the records replace its
  // faces before the frame is tracked.
  EXPECT_EQ(next_count, 2);
  cv_common_tracking_compact_release_result(next, next_count);
  const int first = 0;
  // Takes ids and not positions: the face with id 0 goes and the one with id 1 stays.
  EXPECT_EQ(cv_common_tracking_compact_remove_targets(tracker, 0, &first, 1), CV_OK);
  EXPECT_EQ(tracker->GetTargets().size(), 1u);
  // No records at all means no faces, whatever the count says. This is not an error, unlike a
  // broken record above.
  EXPECT_EQ(cv_common_tracking_compact_set_targets(tracker, 0, nullptr, 5), CV_OK);
  EXPECT_TRUE(tracker->GetTargets().empty());
  // The first array is still the caller's, and `count` has kept its size. Each array is released
  // on its own.
  cv_common_tracking_compact_release_result(faces, count);
}

namespace {

// Looks like a tracker with a detection thread, keeps its faces as they are, and notes what is asked of it.
template <class R>
struct Listener : kvsdk::TrackerAbstract<R> {
  Listener() : kvsdk::TrackerAbstract<R>(Factory<R>().Create(), 1, 1) {}
  const typename Listener::Targets& Track(const cv_image_t&, const kvsdk::track_param& param) override {
    seen = param;
    return this->GetTargets();
  }
  void RequestDetect() override { asked = true; }
  // A fixed error, so the tests can see that the flat functions pass it on and still fill in their
  // results.
  int GetError() const override { return CV_E_OUT_OF_MEMORY; }
  // Runs the change at once in the calling thread, so a test can look at `search` right after the
  // call.
  void ChangeSearch(std::function<void(kvsdk::FaceSearch&)> change) override { change(search); }
  kvsdk::SearchThreadSettings GetThreadSettings() override {
    // The strategy and the releaser are members of this object, so the settings are valid only as
    // long as it lives.
    return {.strategy = &strategy, .frame_releaser = &releaser};
  }

  Detector detector;
  kvsdk::FaceSearch search{&detector};
  kvsdk::FixedSampleRateStrategy strategy{nullptr};
  std::function<void(cv_image_t*)> releaser;
  kvsdk::track_param seen;
  bool asked = false;
};

// Every number of a target that a record of its kind holds.
template <class R>
void ForEachNumber(kvsdk::TrackTarget<R>& target, auto apply) {
  // Calls `apply` for each argument from left to right. FilledTarget writes and Numbers reads in
  // this same order, so equal lists mean equal fields.
  const auto each = [&](auto&... numbers) { (apply(numbers), ...); };
  // for_each works on a copy of `apply`. The callers' lambdas capture by reference, so their
  // counter or list still moves on; one with state of its own would lose it here.
  const auto each_of = [&](auto&... lists) { (std::for_each(lists.begin(), lists.end(), apply), ...); };
  const auto each_edge = [&](cv_rect_t& rect) { each(rect.left, rect.top, rect.right, rect.bottom); };
  cv_detection_result_t& face = target.detection;
  each_edge(face.rect);
  each(face.score, face.label, face.orientation, face.aux_value, face.aux_index, face.unused, face.just_fitted);
  each(target.id);
  // Also true for landmarks_result itself, so that type passes through this block and through the
  // next one.
  if constexpr (std::derived_from<R, landmarks_result>) {
    landmarks_result& result = target.result;
    for (auto* points : {&result.points, &result.extra_points})
      for (cv_point3_t& point : *points) each(point.x, point.y, point.z);
    each_of(result.occlusion, result.affine_matrix, result.point_values);
    each(result.aux_i0, result.aux_f0, result.score, result.aux_i1, result.aux_i2);
  }
  // Only the plain landmarks have these four numbers in their record. The other two kinds carry
  // the state of the template matching instead.
  if constexpr (std::same_as<R, landmarks_result>) {
    landmarks_result& result = target.result;
    each(result.input_size, result.eye_scores[0], result.eye_scores[1], result.mouth_score);
  } else {
    kvsdk::track_state& state = kvsdk::StateOf(target.result);
    each_edge(state.rect);
    each(state.score, state.angle);
    each_of(state.feature);
  }
}

// They are one after the other from `first` on.
template <class R>
kvsdk::TrackTarget<R> FilledTarget(int first) {
  kvsdk::TrackTarget<R> target;
  if constexpr (std::derived_from<R, landmarks_result>) {
    // The lists need their sizes before the filling, since ForEachNumber visits only elements that
    // exist. An empty list would drop out of the comparison unnoticed.
    target.result.points.resize(2);
    target.result.extra_points.resize(1);
    target.result.occlusion.resize(2);
    target.result.affine_matrix.resize(9);
    target.result.point_values.resize(2);
  }
  if constexpr (std::same_as<R, kvsdk::template_facial_result>) target.result.state.feature.resize(3);
  // Each number is cast to the type of its field. The edges come first, so a target filled from
  // 150 has left 150, top 151, right 152 and bottom 153.
  ForEachNumber(target, [&](auto& number) { number = static_cast<std::decay_t<decltype(number)>>(first++); });
  return target;
}

template <class R>
std::vector<double> Numbers(kvsdk::TrackTarget<R> target) {
  std::vector<double> numbers;
  // The target was taken by value because ForEachNumber wants one that it may change. As doubles,
  // all the fields fit into one list.
  ForEachNumber(target, [&](auto number) { numbers.push_back(static_cast<double>(number)); });
  return numbers;
}

template <class R>
struct FlatFunctions : testing::Test {};
using Results = testing::Types<kvsdk::template_facial_result, kvsdk::track_state, landmarks_result>;
TYPED_TEST_SUITE(FlatFunctions, Results);

}  // namespace

TYPED_TEST(FlatFunctions, FacesComeBackAsTheyWentOut) {
  using Operations = kvsdk::TrackerOperations<TypeParam>;
  Listener<TypeParam> tracker;
  // A target has at most 48 numbers, so the two ranges do not overlap, and a field taken from the
  // wrong face or the wrong place shows up.
  typename Listener<TypeParam>::Targets given = {FilledTarget<TypeParam>(1), FilledTarget<TypeParam>(150)};
  const std::vector<double> first = Numbers(given[0]), second = Numbers(given[1]);
  tracker.SetTargets(given);
  const Frame frame(People{});
  const cv_rect_t region = {1, 2, 3, 4};
  typename Operations::Record *faces = nullptr, *again = nullptr;
  int count = 0;
  // The code is the tracker's GetError, and the faces are delivered all the same.
  EXPECT_EQ(Operations::Track(&tracker, &frame.image, 3, &region, &faces, &count), CV_E_OUT_OF_MEMORY);
  EXPECT_EQ(tracker.seen.orientation, 3);
  EXPECT_EQ(std::memcmp(&tracker.seen.roi, &region, sizeof region), 0);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(faces[1].detection.rect.bottom, 153);
  // Decided at compile time: only kinds whose record has a `box` are checked here, as the others
  // have no such fields.
  if constexpr (requires { faces->box; }) {
    const kvsdk::track_state& state = kvsdk::StateOf(tracker.GetTargets()[1].result);
    EXPECT_EQ(faces[1].id, static_cast<int>(tracker.GetTargets()[1].id));
    EXPECT_EQ(faces[1].box.right, state.rect.right);
    EXPECT_EQ(faces[1].score, state.score);
    EXPECT_EQ(faces[1].state_value, state.angle);
  }

  // The 0 asks for no search. The faces have to be gone first, so whatever the tracker holds after
  // the next call came from the records.
  cv_common_tracking_compact_reset(&tracker, 0);
  EXPECT_TRUE(tracker.GetTargets().empty());
  EXPECT_EQ(Operations::TrackWithTargets(&tracker, &frame.image, 0, nullptr, &faces, &again, &count),
            CV_E_OUT_OF_MEMORY);
  EXPECT_EQ(tracker.asked, (!std::same_as<TypeParam, landmarks_result>)) << "trackers that go by looks search again";
  ASSERT_EQ(tracker.GetTargets().size(), 2u);
  // Compares every number that went out and came back, in the order of ForEachNumber.
  EXPECT_EQ(Numbers(tracker.GetTargets()[0]), first);
  EXPECT_EQ(Numbers(tracker.GetTargets()[1]), second);
  // `count` now belongs to `again`, so the size of the first array is written out.
  Operations::Release(faces, 2);
  Operations::Release(again, count);
}

TYPED_TEST(FlatFunctions, SettingsReachTheSearch) {
  using Operations = kvsdk::TrackerOperations<TypeParam>;
  Listener<TypeParam> tracker;
  // The lambda captures nothing and so converts to a plain function pointer, which the flat
  // function takes. The 7 shows that this very function was stored.
  EXPECT_EQ(Operations::SetSelector(&tracker, [](cv_detection_result_t*, int* count, int, int) { *count = 7; }), CV_OK);
  int count = 0;
  // An assertion, because calling an empty std::function would throw.
  ASSERT_TRUE(tracker.search.callback);
  tracker.search.callback(nullptr, &count, 0, 0);
  EXPECT_EQ(count, 7);
  // Null takes the selector away, while the callback for frames further down refuses it.
  EXPECT_EQ(Operations::SetSelector(&tracker, nullptr), CV_OK);
  EXPECT_FALSE(tracker.search.callback);

  EXPECT_EQ(cv_common_tracking_compact_set_callback(&tracker, [](cv_image_t* frame) { frame->width = 5; }), CV_OK);
  cv_image_t frame{};
  ASSERT_TRUE(tracker.releaser);
  tracker.releaser(&frame);
  EXPECT_EQ(frame.width, 5);
  EXPECT_EQ(cv_common_tracking_compact_set_callback(&tracker, nullptr), CV_E_INVALID_ARGUMENT);
  if constexpr (std::same_as<TypeParam, kvsdk::template_facial_result>) {
    EXPECT_EQ(Operations::Config(&tracker, kvsdk::kDetectorPreset, 3, nullptr), CV_OK);
    // The value goes through ChangeSearch to the detector itself, beyond the tracker.
    EXPECT_EQ(tracker.detector.preset, 3);
  }
  for (const bool search : {false, true}) {
    tracker.asked = false;
    // The second argument alone decides whether a reset also asks for a new search.
    cv_common_tracking_compact_reset(&tracker, search);
    EXPECT_EQ(tracker.asked, search);
  }
}

namespace {

struct SettingCase {
  uint32_t flags;
  int key, value, code;
  // `in_force` is what setting the value reports, and `read` what a later query gives. The two can
  // differ. A negative `read` is the code that the query returns instead of a value.
  int in_force = 0, read = 0;  // after success; a setting that cannot be read gives a code
};

// A network as text: its input is 8 by 8 values, and its output is their mean.
constexpr char kMeanValue[] = "input data 1 1 8 8\npool values data mean global\noutput values\n";

AttributePackage PosePackage() {
  const std::string settings = R"({"rotate_cls_threshold":0.5,"expand_ratio":0})";
  return AttributePackage().Add("param", {settings}).Compiled("pose", kMeanValue);
}
AttributePackage RefinePackage() {
  const std::string settings = R"({"expand_ratio":0,"low_threshold":0.5,"high_threshold":0.9})";
  return AttributePackage().Add("param", {settings}).Compiled("refine", kMeanValue);
}

// R is deduced from the base class of the factory that comes in, so CheckSettings need not know
// the type of the results.
template <class R>
kvsdk::TrackerBaseFactory<R>& BaseOf(kvsdk::TrackerBaseFactory<R>& factory) {
  return factory;
}

template <class Operations>
void CheckSettings(auto&& factory, const std::vector<SettingCase>& cases) {
  for (const auto& [flags, key, value, code, in_force, read] : cases) {
    // Every row gets a detector and a tracker of its own, so no setting carries over to the next
    // row.
    Detector detector;
    const auto tracker = kvsdk::CreateTracker(BaseOf(factory), &detector, nullptr, flags);
    // No row expects -7 as a value, so it shows whether the call wrote anything. A setting that is
    // refused must leave it alone.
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

// A thread without a deadline is steered by a sample rate, and one with a deadline by time slots.
// The rows below expect an invalid handle when a setting is sent to the other kind.
constexpr uint32_t kRate = CV_FACE_TRACK_TWO_THREADS, kDeadline = kRate | CV_FACE_TRACK_DEADLINE;

}  // namespace

TEST(TrackerOperations, Settings) {
  // A value may be adjusted: a face limit of 0 becomes 1. A detect interval of 0 is refused
  // without a thread and accepted with one. A slot percentage of 29 is reported as 29 but reads
  // back as 28. The settings for fitting can be made but not read, so their last column is a code.
  CheckSettings<CompactOperations>(AlignerFactory(),
                                   {
                                       {0, kvsdk::kFaceLimit, 0, CV_OK, 1, 1},
                                       {0, kvsdk::kFaceLimit, 3, CV_OK, 3, 3},
                                       {0, kvsdk::kFaceLimit, -1, CV_E_INVALID_ARGUMENT},
                                       {0, kvsdk::kDetectInterval, 0, CV_E_INVALID_ARGUMENT},
                                       {0, kvsdk::kDetectInterval, 5, CV_OK, 5, 5},
                                       {kRate, kvsdk::kDetectInterval, 0, CV_OK, 0, 0},
                                       {0, kvsdk::kSampleRate, 0, CV_E_INVALID_HANDLE},
                                       {kRate, kvsdk::kSampleRate, 0, CV_E_INVALID_ARGUMENT},
                                       {kRate, kvsdk::kSampleRate, 4, CV_OK, 4, 4},
                                       {kDeadline, kvsdk::kSampleRate, 4, CV_E_INVALID_HANDLE},
                                       {kRate, kvsdk::kSlotMilliseconds, 4, CV_E_INVALID_HANDLE},
                                       {kDeadline, kvsdk::kSlotMilliseconds, 1500, CV_OK, 1500, 1500},
                                       {kDeadline, kvsdk::kSlotPercentage, 90, CV_OK, 90, 90},
                                       {kDeadline, kvsdk::kSlotPercentage, 29, CV_OK, 29, 28},
                                       {kDeadline, kvsdk::kSlotPercentage, 101, CV_E_INVALID_ARGUMENT},
                                       {kRate, kvsdk::kQueueCapacity, 0, CV_E_INVALID_ARGUMENT},
                                       {kRate, kvsdk::kQueueCapacity, 7, CV_OK, 7, 7},
                                       {0, kvsdk::kLowestScore, 10001, CV_E_INVALID_ARGUMENT},
                                       {kRate, kvsdk::kLowestScore, 250, CV_OK, 250, 250},
                                       {0, kvsdk::kPeriod, 0, CV_OK, 0, CV_E_INVALID_ARGUMENT},
                                       {kRate, kvsdk::kFitOnly, 5, CV_OK, 5, CV_E_INVALID_ARGUMENT},
                                       {0, kvsdk::kFitExcept, -1, CV_E_INVALID_ARGUMENT},
                                       {0, kvsdk::kDuplicateRemoval, 1, CV_OK, 1, 1},
                                       {0, kvsdk::kDuplicateRemoval, 2, CV_E_INVALID_ARGUMENT},
                                       {0, 0, 1, CV_E_INVALID_ARGUMENT},
                                       {0, 17, 1, CV_E_INVALID_ARGUMENT},
                                   });
  // Without an aligner there is nothing to set.
  CheckSettings<FacialOperations>(
      Factory<kvsdk::template_facial_result>(),
      {{0, kvsdk::kCropThreshold, 5, CV_E_INVALID_HANDLE}, {0, kvsdk::kDetectorPreset, 2, CV_E_INVALID_HANDLE}});
  // The two codes tell different things apart: the first key belongs to this kind of tracker but
  // finds nothing here to act on, while the second is no key of this kind at all.
  CheckSettings<UniversalOperations>(
      Factory<kvsdk::track_state>(),
      {{0, kvsdk::kRollAsItIs, 1, CV_E_INVALID_HANDLE}, {0, kvsdk::kCropThreshold, 5, CV_E_INVALID_ARGUMENT}});
  // The factories below get bare pointers, so the packages are opened first and stay open until
  // the end of the test.
  const auto pose = PosePackage().Open(), refine = RefinePackage().Open();
  Package aligner, matching;
  ASSERT_EQ(aligner.Open(protector::kAligner21Package), CV_OK);
  ASSERT_EQ(matching.Open(protector::kTemplatePackage), CV_OK);
  kvsdk::TrackerTemplateFacialFactory facial(aligner.get(), matching.get(), 0);
  // A threshold of 251 reads back as 250, and a top layer of 5 leaves 0 in force. The preset of 3
  // is taken but cannot be read back: a query of that key gives another value, here 0.
  CheckSettings<FacialOperations>(facial, {
                                              {0, kvsdk::kCropThreshold, 251, CV_OK, 251, 250},
                                              {0, kvsdk::kCropThreshold, 1000, CV_E_INVALID_ARGUMENT},
                                              {kRate, kvsdk::kTopLayer, 5, CV_OK, 0, 0},
                                              {0, kvsdk::kTopLayer, 1, CV_OK, 1, 1},
                                              {0, kvsdk::kStagedRun, 2, CV_E_INVALID_ARGUMENT},
                                              {0, kvsdk::kStagedRun, 1, CV_OK, 1, 1},
                                              {kRate, kvsdk::kDetectorPreset, 3, CV_OK, 3, 0},
                                              {0, kvsdk::kLowestScore, 1, CV_E_INVALID_ARGUMENT},
                                          });
  CheckSettings<UniversalOperations>(
      kvsdk::TrackerTemplateUniversalFactory(pose.get(), refine.get(), matching.get()),
      {{0, kvsdk::kRollAsItIs, 1, CV_OK, 1, 1}, {kRate, kvsdk::kRollAsItIs, 0, CV_OK, 0, 0}});
  for (const int stops : {0, 1}) {
    // The last argument is the top layer that a new tracker starts with, as the query shows before
    // anything has been set.
    kvsdk::TrackerTemplateFacialFactory factory(aligner.get(), matching.get(), stops);
    Detector none;
    int answer = -7;
    // The tracker lives only for this statement, which is enough since the answer is a plain
    // number.
    FacialOperations::GetConfig(kvsdk::CreateTracker(BaseOf(factory), &none, nullptr, 0).get(), kvsdk::kTopLayer,
                                &answer);
    EXPECT_EQ(answer, stops);
  }
  // What kDetectorPreset reads is no matter of the thread that setting it needs.
  Detector detector;
  int roll_as_it_is = -7;
  const auto tracker = kvsdk::CreateTracker(BaseOf(facial), &detector, nullptr, 0);
  EXPECT_EQ(FacialOperations::GetConfig(tracker.get(), kvsdk::kDetectorPreset, &roll_as_it_is), CV_OK);
  EXPECT_EQ(roll_as_it_is, 0);
}

TEST(TrackerOperations, PackagesMakeATrackerWhenTheyServe) {
  const auto pose = PosePackage().Open(), refine = RefinePackage().Open();
  Package matching, aligner;
  ASSERT_EQ(matching.Open(protector::kTemplatePackage), CV_OK);
  ASSERT_EQ(aligner.Open(protector::kAligner21Package), CV_OK);
  Detector detector;
  FacialTracker* facial = nullptr;
  const auto create_facial = cv_common_tracking_template_facial_create;
  // The matching package stands in for the aligner and is refused as a model. The pointer must
  // still be null afterwards, so nobody gets half a tracker.
  EXPECT_EQ(create_facial(matching.get(), matching.get(), &detector, 0, &facial), CV_E_MODEL_FAILED);
  EXPECT_EQ(facial, nullptr);
  ASSERT_EQ(create_facial(aligner.get(), matching.get(), &detector, kRate, &facial), CV_OK);
  EXPECT_EQ(facial->GetPointsCount(), 21);
  // Only a tracker with a detection thread has a strategy, so this shows that the flags got
  // through.
  EXPECT_TRUE(facial->GetThreadSettings().strategy);
  cv_common_tracking_compact_destroy(facial);

  Detector second;
  bool asked = false;
  second.before = [&] { asked = true; };
  ASSERT_EQ(
      cv_common_tracking_template_liveness_facial_create(aligner.get(), matching.get(), &detector, &second, 0, &facial),
      CV_OK);
  facial->Track(Frame({{1, {20, 20}}}).image, {});
  // The flags are 0, so the second detector is asked within this one Track, and a plain bool will
  // do.
  EXPECT_TRUE(asked);
  cv_common_tracking_compact_destroy(facial);

  UniversalTracker* universal = nullptr;
  const auto create = cv_common_tracking_template_universal_create;
  EXPECT_EQ(create(matching.get(), refine.get(), matching.get(), &detector, 0, &universal), CV_E_MODEL_FAILED);
  // Here the packages are right and the detector is missing, which gives another code than a
  // package that does not serve.
  EXPECT_EQ(create(pose.get(), refine.get(), matching.get(), nullptr, 0, &universal), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(universal, nullptr);
  ASSERT_EQ(create(pose.get(), refine.get(), matching.get(), &detector, kRate, &universal), CV_OK);
  EXPECT_TRUE(universal->GetThreadSettings().strategy);
  cv_common_tracking_compact_destroy(universal);

  // By paths the packages run on engines of their own.
  const std::string models = CVFACE_MODELS;
  const std::string matching_path = models + "/template.kv", aligner_path = models + "/aligner_21.kv";
  ASSERT_EQ(cv_common_tracking_template_facial_create_from_path(aligner_path.c_str(), matching_path.c_str(), &detector,
                                                                0, &facial),
            CV_OK);
  cv_common_tracking_compact_destroy(facial);
  // The packages are written to files, as this function takes only paths. The named objects stay
  // until the tracker has been made from them.
  const PackageOnDisk pose_file(PosePackage().Tar(), "pose"), refine_file(RefinePackage().Tar(), "refine");
  ASSERT_EQ(cv_common_tracking_template_universal_create_from_path(pose_file.path.c_str(), refine_file.path.c_str(),
                                                                   matching_path.c_str(), &detector, 0, &universal),
            CV_OK);
  cv_common_tracking_compact_destroy(universal);
}
