// The frame-level trackers in a small world.
#include <gmock/gmock.h>

#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <thread>

#include "base/errors.h"
#include "base/logged.h"
#include "face/track/small_world.h"

using namespace world;
using namespace std::chrono_literals;
using Result = kvsdk::landmarks_result;
using Tracker = std::unique_ptr<kvsdk::TrackerAbstract<Result>>;

namespace {

// kDeadline includes the two-thread bit, so both constants ask for a detection thread. Flags of 0
// leave the search inside Track itself, which is why the tests with 0 can count searches frame by
// frame.
constexpr uint32_t kTwoThreads = CV_FACE_TRACK_TWO_THREADS, kDeadline = kTwoThreads | CV_FACE_TRACK_DEADLINE;

// Person -> id.
std::map<int, uint64_t> Ids(const kvsdk::TrackerBase<Result>::Targets& targets) {
  // A later target with the same label overwrites an earlier one, so the size of the map counts
  // different persons and not targets.
  std::map<int, uint64_t> ids;
  for (const auto& target : targets) ids[target.detection.label] = target.id;
  return ids;
}

std::map<int, uint64_t> Track(Tracker& tracker, const People& people, const kvsdk::track_param& param = {}) {
  // The Frame is a temporary that ends with this statement. The ids are therefore copied into a
  // map first, and a tracker must not need these pixels afterwards.
  return Ids(tracker->Track(Frame(people).image, param));
}

// Shows the same frame until as many faces are followed. A detection thread gets time for its work.
std::map<int, uint64_t> TrackUntil(Tracker& tracker, const People& people, size_t count) {
  std::map<int, uint64_t> ids;
  // The assignment sits in the condition, so a count that is right at the first try costs one
  // frame and no sleep. At worst 5000 frames are shown with 5000 sleeps, at least five seconds.
  for (int frame = 0; frame < 5000 && (ids = Track(tracker, people)).size() != count; ++frame)
    std::this_thread::sleep_for(1ms);
  // After the last try the map comes back as it is, with the wrong size. Callers have to check the
  // size before they use at().
  return ids;
}

// A door that the detection thread cannot pass while it is closed.
class Door {
 public:
  void Pass() {
    std::unique_lock lock(mutex_);
    // The visitor is counted under the lock before it waits, so AwaitVisitor cannot miss it. The
    // count never goes down: once somebody has come, AwaitVisitor returns at once, even if the
    // visitor has long passed.
    ++waiting_;
    changed_.notify_all();
    // The condition is tested before waiting and after every wake-up. A door that is already open
    // thus holds nobody up, and nothing closes it again.
    changed_.wait(lock, [&] { return open_; });
  }
  void Open() {
    const std::lock_guard lock(mutex_);
    open_ = true;
    changed_.notify_all();
  }
  void AwaitVisitor() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return waiting_ > 0; });
  }

 private:
  // Guards open_ and waiting_. Both sides wait on the one condition variable below, hence
  // notify_all: waking a single waiter could pick the wrong side.
  std::mutex mutex_;
  std::condition_variable changed_;
  bool open_ = false;
  int waiting_ = 0;
};

}  // namespace

class EveryTracker : public testing::TestWithParam<uint32_t> {};
// Each TEST_P runs three times: with the search inside Track, with a detection thread, and with a
// detection thread that has a deadline.
INSTANTIATE_TEST_SUITE_P(Flags, EveryTracker, testing::Values(0u, kTwoThreads, kDeadline));

TEST_P(EveryTracker, KeepsIdentities) {
  Detector detector;
  Factory<Result> factory;
  Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, GetParam());
  // Without this the limit is one face, and the second person would never be followed.
  tracker->SetFaceLimit(9);
  People people = {{1, {20, 20}}, {2, {70, 40}}};
  const auto first = TrackUntil(tracker, people, 2);
  ASSERT_EQ(first.size(), 2u);
  EXPECT_NE(first.at(1), first.at(2));
  for (int step = 0; step < 30; ++step) {
    // The two walk past each other: after 25 of the 30 steps both are at x = 45, with 20 rows
    // between them. Ids that were given by column alone would be swapped here.
    ++people[1].x, --people[2].x;
    EXPECT_EQ(Track(tracker, people), first) << step;
  }
  people.erase(1);
  EXPECT_EQ(Track(tracker, people), (std::map<int, uint64_t>{{2, first.at(2)}}));  // at once
  people[3] = {80, 10};
  const auto last = TrackUntil(tracker, people, 2);
  ASSERT_EQ(last.size(), 2u);
  EXPECT_EQ(last.at(2), first.at(2));
  // The id of a face that has gone is not given to the next newcomer.
  EXPECT_NE(last.at(3), first.at(1));
  tracker->Reset();
  // After a reset nobody is followed. The request brings the search forward instead of leaving it
  // to the interval.
  tracker->RequestDetect();
  const auto again = TrackUntil(tracker, people, 2);
  ASSERT_EQ(again.size(), 2u);
  // Reset drops the faces but not the count of ids, so both persons get ids above the newest one
  // given before it.
  for (const auto& [person, id] : again) EXPECT_GT(id, last.at(3)) << person;
}

TEST_P(EveryTracker, FollowsNoMoreThanTheLimit) {
  Detector detector;
  Factory<Result> factory;
  Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, GetParam());
  tracker->SetFaceLimit(2);
  People people = {{3, {20, 20}}};
  ASSERT_EQ(TrackUntil(tracker, people, 1).size(), 1u);
  people[1] = {70, 40};
  people[2] = {40, 50};
  tracker->RequestDetect();
  ASSERT_EQ(TrackUntil(tracker, people, 2).size(), 2u);
  // One place was free for two newcomers. Person 1 got it with id 1, person 3 kept id 0, and
  // person 2 stays out.
  EXPECT_EQ(Track(tracker, people), (std::map<int, uint64_t>{{1, 1}, {3, 0}}));
  // One that has jumped is searched for once.
  tracker->GetTracker().GetTargets()[0].in_doubt = true;
  tracker->RequestDetect();
  Track(tracker, people);
  // With a detection thread the answer may still be on its way after this single frame, yet the
  // mark must be gone already. Otherwise the same doubt would ask for search after search.
  EXPECT_FALSE(tracker->GetTracker().IsInDoubt());
}

TEST(TrackerSimple, SearchesAtIntervals) {
  int searches = 0;
  Detector detector;
  detector.before = [&] { ++searches; };
  Factory<Result> factory;
  Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, 0);
  // Frames are numbered from 1 in each call, but the tracker keeps its state between calls. The
  // expected numbers below therefore depend on the order of the calls.
  const auto frames_with_search = [&](const People& people, int frames) {
    std::vector<int> found;
    for (int frame = 1; frame <= frames; ++frame) {
      searches = 0;
      Track(tracker, people);
      if (searches) found.push_back(frame);
    }
    return found;
  };
  // The interval is 20 frames as long as none is set. The call ends four frames after the search
  // in frame 41, which matters for the next one.
  EXPECT_EQ(frames_with_search({}, 45), (std::vector{1, 21, 41}));
  EXPECT_FALSE(tracker->SetDetectInterval(0));
  EXPECT_TRUE(tracker->SetDetectInterval(3));
  EXPECT_EQ(frames_with_search({}, 4), std::vector{2});  // the sixth after the last one
  tracker->RequestDetect();
  // A request makes the next frame a search, and the interval of 3 counts on from there.
  EXPECT_EQ(frames_with_search({}, 7), (std::vector{1, 4, 7}));
  tracker->RequestDetect();
  EXPECT_EQ(frames_with_search({{1, {9, 9}}}, 9), std::vector{1});  // the limit is one face
  tracker->GetTracker().GetTargets()[0].in_doubt = true;
  // The last search was eight frames ago, so an interval counted from it would end in frame 1.
  // Frame 3 shows that counting starts when there is something to search for. Frames 6 and 9 stay
  // quiet because one search settles the doubt.
  EXPECT_EQ(frames_with_search({{1, {9, 9}}}, 9), std::vector{3});
  // The return value is the limit in force and not the number asked for: 0 gives 1.
  EXPECT_EQ(tracker->SetFaceLimit(0), 1);
  EXPECT_EQ(tracker->SetFaceLimit(2), 2);
  // One of two places is free, so a search is due again. It finds the second person in frame 3,
  // and with both places taken no other follows.
  EXPECT_EQ(frames_with_search({{1, {9, 9}}, {2, {30, 9}}}, 9), std::vector{3});
}

// Then the next frame is searched. But while a face is followed, only every third frame is lost to a search.
TEST_P(EveryTracker, ReportsFacesBetweenSearchesThatFail) {
  bool fails = true;
  Detector detector;
  // Without a thread the detector throws within Track. With one, Track fails earlier, when it has
  // to copy the frame below, and `fails` has no effect.
  if (!GetParam())
    detector.before = [&] {
      if (fails) throw std::bad_alloc();
    };
  Factory<Result> factory;
  Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, GetParam());
  tracker->SetDetectInterval(3);
  const People people = {{1, {20, 20}}};
  Frame frame(people);
  frame.image.pixel_format = CV_PIX_FMT_PIX64;  // cannot be copied for the detection thread
  const auto frames_that_fail = [&](int frames) {
    std::vector<int> failed;
    // The try block is the whole body of the loop, so a frame that throws is noted and the next
    // one is still shown. The size is checked only in frames that do not throw.
    for (int i = 1; i <= frames; ++i) try {
        EXPECT_EQ(tracker->Track(frame.image, {}).size(), 1u);
      } catch (...) {
        failed.push_back(i);
      }
    return failed;
  };
  // Nobody is followed yet, so a failed search is tried again in the very next frame and all three
  // are lost.
  EXPECT_EQ(frames_that_fail(3), (std::vector{1, 2, 3}));
  fails = false;
  // TrackUntil makes frames of its own in the usual pixel format. The search works here in every
  // variant, though frame.image still cannot be copied.
  ASSERT_EQ(TrackUntil(tracker, people, 1).size(), 1u);
  for (int i = 0; i < 3; ++i) Track(tracker, people);
  fails = true;
  // With one face and a limit of two there is always a reason to search, so the failures go on. In
  // frames 2, 3, 5 and 6 the face must still be reported.
  tracker->SetFaceLimit(2);
  tracker->RequestDetect();
  EXPECT_EQ(frames_that_fail(7), (std::vector{1, 4, 7}));
}

TEST_P(EveryTracker, PreparesTheFrameForTheDetector) {
  // Each row expects the size of the picture that the detector gets, after cropping, scaling and
  // turning. The crop stays in pixels of the unturned frame, and all zeros mean the whole frame.
  // In the last row a region of 320 by 200 is turned to 200 by 320 and then enlarged to 300 by
  // 480. In "own size" the size in the parameters wins over the one in the flags, and "one row"
  // shows that a height of 0.75 still gives one row.
  const struct {
    const char* name;
    kvsdk::track_param param;
    uint32_t flags;
    int width, height;  // of the frame
    Added expected;
  } cases[] = {
      {"as it is", {}, 0x01, 640, 480, {640, 480, 0, {}}},
      {"more than the frame", {0, 0, {-10, -10, 650, 490}}, 0, 640, 480, {640, 480, 0, {}}},
      {"region", {0, 0, {100, 50, 300, 250}}, 0, 640, 480, {200, 200, 0, {100, 50, 300, 250}}},
      {"over the upper left edge", {0, 0, {-5, -9, 40, 20}}, 0, 640, 480, {40, 20, 0, {0, 0, 40, 20}}},
      {"over the lower right edge", {0, 0, {600, 450, 700, 500}}, 0, 640, 480, {40, 30, 0, {600, 450, 640, 480}}},
      {"half", {}, 0x0A, 1280, 720, {640, 360, 0, {}}},
      {"half of a tall one", {}, 0x08, 720, 1280, {360, 640, 0, {}}},
      {"one row", {}, 0x02, 1280, 3, {320, 1, 0, {}}},
      {"own size", {0, 0x08, {}}, 0x02, 1280, 720, {640, 360, 0, {}}},
      {"turned", {1, 0, {}}, 0, 640, 480, {480, 640, 1, {}}},
      {"upside down", {2, 0, {}}, 0, 640, 480, {640, 480, 2, {}}},
      {"all of it", {3, 0, {0, 0, 320, 200}}, 0x04, 640, 480, {300, 480, 3, {0, 0, 320, 200}}},
  };
  for (const auto& [name, param, flags, width, height, expected] : cases) {
    Detector detector;
    Factory<Result> factory;
    // The flags of the row are joined with those of the variant, so each size is also tried with a
    // detection thread.
    Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, flags | GetParam());
    Frame frame({}, width, height);
    std::fill(frame.pixels.begin(), frame.pixels.end(), 7);  // the last pixel counts
    for (int i = 0; i < 5000 && tracker->Track(frame.image, param).empty(); ++i) std::this_thread::sleep_for(1ms);
    const Added& added = factory.made.back()->added;
    EXPECT_EQ(added.width, expected.width) << name;
    EXPECT_EQ(added.height, expected.height) << name;
    EXPECT_EQ(added.quarter_turns, expected.quarter_turns) << name;
    // Compares the four edges at once, which works because the rectangle consists of nothing else.
    EXPECT_EQ(std::memcmp(&added.crop, &expected.crop, sizeof(cv_rect_t)), 0) << name;
  }
}

TEST(TrackerSimple, TakesTheFirstSizeThatTheFlagsAskFor) {
  uint32_t flags = 0xFF;
  for (const int size : {0x80, 0x08, 0x02, 0x04, 0x10, 0x20, 0x40, 0}) {
    // Starting from all eight bits, each answer is taken away to uncover the next one. The seven
    // sizes add up to 0xFE, so at the end only 0x01 is left, and that asks for no size: the answer
    // is 0.
    EXPECT_EQ(kvsdk::SearchSizeFromFlags(flags), size);
    flags -= size;
  }
}

TEST(TrackerSimple, FacesCanBeChosen) {
  Detector detector, second;
  Factory<Result> factory;
  Tracker tracker = kvsdk::CreateTracker(factory, &detector, &second, 0);
  tracker->SetFaceLimit(9);
  const People people = {{1, {10, 10}}, {2, {50, 10}}, {3, {80, 40}}};
  EXPECT_TRUE(Track(tracker, {{1, {10, 10}}}).empty());  // it lies in a box of the second detector
  tracker->RequestDetect();
  // Person 3 is missing because its box is the last one of the second detector. Person 1 starts at
  // id 0, so being turned away before used up no id.
  EXPECT_EQ(Track(tracker, people), (std::map<int, uint64_t>{{1, 0}, {2, 1}}));  // the last box decides
  tracker = kvsdk::CreateTracker(factory, &detector, nullptr, 0);
  tracker->SetFaceLimit(9);
  // The callback may reorder the faces and shorten the list through the count. The last face is
  // moved to the front and kept alone, so person 3 gets id 0.
  tracker->SetDetectCallback([](cv_detection_result_t* faces, int* count, int width, int height) {
    EXPECT_EQ(width, 64);  // the frame is turned
    EXPECT_EQ(height, 96);
    std::swap(faces[0], faces[*count - 1]);
    *count = 1;
  });
  EXPECT_EQ(Track(tracker, people, {1, 0, {}}), (std::map<int, uint64_t>{{3, 0}}));
}

TEST(TrackerTwoThread, NeverWaits) {
  // Door, detector and factory are declared before the tracker and so outlive it. Its thread may
  // use them until the tracker is gone.
  Door door;
  Detector detector;
  detector.before = [&] { door.Pass(); };
  Factory<Result> factory;
  Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, kTwoThreads);
  EXPECT_TRUE(Track(tracker, {{1, {20, 20}}}).empty());
  door.AwaitVisitor();
  // The search goes on while all this happens.
  for (int frame = 0; frame < 100; ++frame) EXPECT_TRUE(Track(tracker, {{1, {20, 20}}}).empty());
  // The door opens only further down. If one of these calls waited for the running search, the
  // test would hang here.
  tracker->SetFaceLimit(9);
  tracker->SetDetectThreshold(0.7f);
  tracker->SetDetectCallback([](cv_detection_result_t*, int*, int, int) {});
  tracker->ChangeTrackers([](auto& one) { one.SetDuplicateRemovalMode(1); });
  // The tracker that Track uses changes at once. The one that the search is using and the
  // detector's threshold keep their old values until the search is over.
  EXPECT_EQ(tracker->GetTracker().GetDuplicateRemovalMode(), 1);
  EXPECT_EQ(factory.made[1]->GetDuplicateRemovalMode(), 0);  // in use
  EXPECT_EQ(detector.GetThreshold(), 0);
  door.Open();
  EXPECT_EQ(TrackUntil(tracker, {{1, {20, 20}}}, 1).size(), 1u);
  EXPECT_EQ(factory.made[1]->GetDuplicateRemovalMode(), 1);
  tracker.reset();
  // Read after the tracker has gone, when its thread no longer touches the detector.
  EXPECT_EQ(detector.GetThreshold(), 0.7f);
}

// The face has gone a long way when its search is over. Nobody finds it again who does not know the way.
TEST(TrackerTwoThread, FollowsTheFoundFaceThroughTheFramesOfTheSearch) {
  for (const uint32_t flags : {kTwoThreads, kDeadline}) {
    Door door;
    // A plain int although the detection thread writes it, because it is read only after
    // tracker.reset().
    int searches = 0;
    Detector detector;
    detector.before = [&] {
      ++searches;
      door.Pass();
    };
    Factory<Result> factory;
    factory.reach = 60;  // of the 80 pixels that it goes
    // One hook for each tracker in the order they are made: the first adds no delay, the second
    // slows down the one that the detection thread uses.
    factory.before = {[] {}, [] { std::this_thread::sleep_for(5ms); }};
    Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, flags);
    People people = {{1, {10, 20}}};
    for (; people[1].x < 90; ++people[1].x) {
      Frame frame(people);
      // The frames are 20 ms apart. From x = 10 to x = 89 that makes 1.58 seconds, less than the
      // two after which a search times out.
      frame.image.time_stamp = {1, 20000 * people[1].x};
      tracker->Track(frame.image, {});
    }
    door.AwaitVisitor();
    door.Open();
    EXPECT_EQ(TrackUntil(tracker, people, 1).size(), 1u);
    tracker.reset();
    // A second search would find the face at its last place without following it, so exactly one
    // proves that the way was followed.
    EXPECT_EQ(searches, 1);
  }
}

TEST(TrackerTwoThread, SearchesAtIntervals) {
  std::atomic<int> searches = 0;
  Detector detector;
  detector.before = [&] { ++searches; };
  Factory<Result> factory;
  Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, kTwoThreads);
  EXPECT_TRUE(tracker->SetDetectInterval(1000));
  for (int frame = 0; frame < 50; ++frame) {
    Track(tracker, {});
    std::this_thread::sleep_for(1ms);
  }
  tracker.reset();
  // Nobody is found, so only the interval holds back a second search. Zero is allowed, as the
  // thread may not get to the first one before the tracker ends.
  EXPECT_LE(searches, 1);
}

TEST(TrackerTwoThread, GivesASearchTwoSecondsByTheTimesOfTheFrames) {
  Door door;
  Detector detector;
  detector.before = [&] { door.Pass(); };
  Factory<Result> factory;
  Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, kDeadline);
  const auto track_at = [&](int seconds, int microseconds) {
    Frame frame(People{});
    frame.image.time_stamp = {seconds, microseconds};
    tracker->Track(frame.image, {});
  };
  track_at(5, 200);
  door.AwaitVisitor();
  // The search began at 5 s and 200 µs. This frame is 1.999999 seconds later and must log nothing;
  // the next is exactly two seconds later and must.
  EXPECT_EQ(LoggedBy([&] { track_at(7, 199); }), "");
  EXPECT_THAT(LoggedBy([&] { track_at(7, 200); }), testing::HasSubstr("A detect slot timed out"));
  // The thread still stands at the door, and the tracker cannot end before it has passed.
  door.Open();
}

TEST(TrackerTwoThread, IgnoresTheAnswerToASearchThatWasReplaced) {
  Door doors[2];
  std::atomic<int> searches = 0;
  Detector detector;
  detector.before = [&] {
    // Only the first two searches are held, each at its own door. Any other would run through and
    // show up in the count at the end.
    if (const int search = searches++; search < 2) doors[search].Pass();
  };
  Factory<Result> factory;
  Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, kTwoThreads);
  Track(tracker, {});
  doors[0].AwaitVisitor();
  const People people = {{1, {20, 20}}};
  tracker->RequestDetect();
  Track(tracker, people);
  doors[0].Open();
  doors[1].AwaitVisitor();  // the first answer is there: nobody was found
  // The answer "nobody" belongs to the replaced search. Taken for the answer to the second one, it
  // would end the wait too early and bring about a third search.
  Track(tracker, people);
  Track(tracker, people);
  doors[1].Open();
  EXPECT_EQ(TrackUntil(tracker, people, 1).size(), 1u);
  EXPECT_EQ(searches, 2);
}

// The face goes while a search is on its way that still knows it.
TEST(TrackerTwoThread, GivesAFaceThatComesBackANewId) {
  Door door;
  std::atomic<int> searches = 0;
  Detector detector;
  detector.before = [&] {
    // The first search passes freely and finds the face. The second one, which starts while the
    // face is followed, is held.
    if (searches++ == 1) door.Pass();
  };
  Factory<Result> factory;
  Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, kTwoThreads);
  const People people = {{1, {20, 20}}};
  ASSERT_EQ(TrackUntil(tracker, people, 1), (std::map<int, uint64_t>{{1, 0}}));
  // With one face and a limit of one no second search would start, and nobody would come to the
  // door.
  tracker->SetFaceLimit(2);
  Track(tracker, people);
  door.AwaitVisitor();
  EXPECT_TRUE(Track(tracker, {}).empty());
  door.Open();
  // The held search started from a picture in which the face had id 0. Its answer must not bring
  // that id back, since the face was lost in between.
  EXPECT_EQ(TrackUntil(tracker, people, 1), (std::map<int, uint64_t>{{1, 1}}));
}

// A thread that takes longer for a frame than the camera must not chase the video for ever.
TEST(TrackerTwoThread, HandsOverWhatASlowThreadFinds) {
  Detector detector;
  detector.before = [] { std::this_thread::sleep_for(20ms); };
  Factory<Result> factory;
  // About 20 frames pass while the detector works. At 10 ms each the thread needs 200 ms for them,
  // in which some 200 more arrive, so it can never catch up with the newest frame.
  factory.before = {[] {}, [] { std::this_thread::sleep_for(10ms); }};
  Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, kTwoThreads);
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(TrackUntil(tracker, {{1, {20, 20}}}, 1).size(), 1u);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
}

TEST(TrackerTwoThread, SurvivesADetectorThatFails) {
  const struct {
    std::function<void()> fail;
    int code;
  } cases[] = {{[] { throw std::bad_alloc(); }, CV_E_OUT_OF_MEMORY},
               {[] { throw std::runtime_error("broken"); }, CV_E_OPERATION_FAILED},
               {[] { throw kvsdk::core::CV_Common_Exception("broken", CV_E_MODEL_FAILED); }, CV_E_MODEL_FAILED}};
  for (int round = 0; round < 60; ++round) {
    // Rounds go by 3 through the errors and by 2 through the kinds of thread, so each of the six
    // pairs comes up ten times.
    const auto& row = cases[round % 3];
    std::atomic<bool> broken = false;
    Detector detector;
    detector.before = [&] {
      if (broken) row.fail();
    };
    Factory<Result> factory;
    Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, round % 2 ? kTwoThreads : kDeadline);
    const People people = {{1, {20, 20}}};
    const auto faces = TrackUntil(tracker, people, 1);
    ASSERT_EQ(faces.size(), 1u);
    EXPECT_EQ(tracker->GetError(), CV_OK);
    broken = true;
    tracker->SetFaceLimit(2);
    // The error arises in the detection thread and is seen some frames later, hence the loop.
    // Until then, and in the frame where it appears, Track must neither throw nor lose a face.
    for (int frame = 0; frame < 100000 && !tracker->GetError(); ++frame) {
      if (frame % 3 == 0) tracker->RequestDetect();
      EXPECT_EQ(Track(tracker, people), faces);
    }
    EXPECT_EQ(tracker->GetError(), row.code);
    // Nobody is in this frame, and yet the faces stay: after the error they are no longer updated.
    EXPECT_EQ(Track(tracker, {}), faces);  // as they were
  }
}

TEST(TrackerTwoThread, EndsAtAnyMoment) {
  for (int frames = 0; frames < 40; ++frames) {
    Detector detector;
    Factory<Result> factory;
    Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, frames % 2 ? kTwoThreads : kDeadline);
    tracker->SetFaceLimit(9);
    // There is nothing to compare. The tracker is destroyed after 0 to 39 frames, wherever its
    // thread is at that moment, and must neither hang nor crash.
    for (int frame = 0; frame < frames; ++frame) Track(tracker, {{1, {20 + frame, 20}}, {2, {20 + frame, 50}}});
  }
}

TEST(TrackerTwoThread, FramesCanBeShared) {
  std::mutex mutex;
  std::set<const cv_image_t*> released;
  Detector detector;
  Factory<Result> factory;
  Tracker tracker = kvsdk::CreateTracker(factory, &detector, nullptr, kTwoThreads);
  *tracker->GetThreadSettings().frame_releaser = [&](cv_image_t* frame) {
    const std::lock_guard lock(mutex);
    released.insert(frame);
  };
  // A named frame, since the tracker works on this very image instead of a copy. It has to live
  // until it is released, at the latest by tracker.reset().
  const Frame frame({{1, {20, 20}}});
  tracker->Track(frame.image, {});
  tracker.reset();
  EXPECT_EQ(released, std::set{&frame.image});
}
