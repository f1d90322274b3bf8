// The tracker family on real networks. The frames show the face of the portrait, and the fast search looks for it:
// everything here runs under emulation.
#include <gtest/gtest.h>

#include "api/known_face.h"

namespace {

// Read at the first call and shared by the tests after that. The reference is not const because
// Frame takes the portrait that way.
Photo& Portrait() {
  static Photo photo = Photo::Read(CVFACE_PORTRAIT);
  return photo;
}

// Owns one tracker handle for the length of a test. `result` holds the code of the latest call,
// first that of the creation and then that of each Follow, so a test must read it before it
// follows the next frame.
struct Tracker {
  explicit Tracker(uint32_t flags) {
    // The fast search is added to whatever the test asks for, so a test cannot leave it out by
    // accident.
    result = cv_face_create_tracker(&handle, nullptr, flags | CV_FACE_TRACK_FAST_SEARCH);
  }
  // A copy would destroy the same handle a second time.
  Tracker(const Tracker&) = delete;
  ~Tracker() { cv_face_destroy_tracker(handle); }

  // Returns the faces and leaves the error code in `result`. A test that does not look there
  // notices a failed call only by the missing faces.
  Faces Follow(const cv_image_t& frame, int orientation = CV_ORIENTATION_0) {
    Faces found;
    result = cv_face_track(handle, frame.data, static_cast<cv_pixel_format>(frame.pixel_format), frame.width,
                           frame.height, frame.stride, orientation, &found.faces, &found.count);
    return found;
  }
  // Draws a frame of 320 by 200 and follows it upright. The drawn photo is a temporary that lives
  // until the inner Follow has returned, so its pixels outlast the call.
  Faces Follow(const std::vector<Placed>& faces, int noise = 0, unsigned seed = 0) {
    return Follow(Frame(Portrait(), 320, 200, faces, noise, seed).image);
  }

  // Null until the creation succeeds, so after a failed one the destructor hands over null, which
  // the library has to bear.
  cv_handle_t handle = nullptr;
  cv_result_t result;
};

}  // namespace

// One face that drifts, grows and turns, then walks out of the picture; later somebody else comes in.
TEST(Tracker, FollowsAFaceUntilItLeaves) {
  Tracker tracker(CV_FACE_TRACK_106_POINTS);
  ASSERT_EQ(tracker.result, CV_OK);
  int interval = 0;
  // The setter reports the value in force through its last argument.
  EXPECT_EQ(cv_face_track_set_detect_interval(tracker.handle, 4, &interval), CV_OK);
  EXPECT_EQ(interval, 4);
  Placed face{60, 70, 0.5f};
  int id = -1;
  for (int frame = 0; frame < 12; ++frame) {
    const Faces found = tracker.Follow({face});
    ASSERT_EQ(found.count, 1) << frame;
    if (frame == 0) id = found[0].id;
    EXPECT_EQ(found[0].id, id) << frame;
    EXPECT_LT(Error(found[0], face), 5) << frame;
    // Moved after the checks, so that Follow and Error see the same place. The turn reaches 24
    // degrees after six frames and then goes back by 6 a frame to -12; after twelve frames the
    // nose is at (228, 106) and the scale is 0.86.
    face = {face.x + 14, face.y + 3, face.scale + 0.03f, face.degrees + (frame < 6 ? 4 : -6)};
  }
  int frames_after = 0;
  // The nose goes on from x = 228 by 25 a frame and is past the edge at 328, 353 and 378.
  // `frames_after` counts the frames in which a face is still reported out there; the third one
  // ends the loop and fails the test.
  for (int frame = 0; frame < 12 && frames_after < 3; ++frame, face.x += 25) {
    if (tracker.Follow({face}).count == 0) break;
    frames_after += face.x > 320;
  }
  EXPECT_LT(frames_after, 3);
  Faces next;
  // With an interval of 4 the next search may be some frames away, so the newcomer gets four
  // tries.
  for (int frame = 0; frame < 4 && next.count < 1; ++frame) next = tracker.Follow({{80, 100, 0.6f}});
  ASSERT_EQ(next.count, 1);
  // Ids grow, and the one of the lost face is not given out again.
  EXPECT_GT(next[0].id, id);
  // The vector is spelled out because a bare {} would fit the other overload too.
  EXPECT_EQ(tracker.Follow(std::vector<Placed>()).count, 0);  // gone from one frame to the next
}

// Noise grows until the landmarks are only half as sure as they can be. The face outlasts that frame.
TEST(Tracker, AWeakFrameEndsNoTrack) {
  const std::vector<Placed> faces = {{150, 100, 0.8f}};
  for (uint32_t flags : {CV_FACE_TRACK_21_POINTS, CV_FACE_TRACK_106_POINTS, CV_FACE_TRACK_DENSE_POINTS}) {
    SCOPED_TRACE(flags);
    Tracker tracker(flags);
    Faces found = tracker.Follow(faces);
    ASSERT_EQ(found.count, 1);
    const int id = found[0].id;
    // Taken from a frame without noise, as the measure for half as sure.
    const float clear_score = found[0].landmarks.point_score;
    // Noise starts at 92 and rises by 2. The frame that brings the score down to half must itself
    // still show the face, as the count is checked before the loop looks at the score again. A
    // lost face ends the loop through the assertion.
    for (int noise = 92; found[0].landmarks.point_score > clear_score / 2; noise += 2) {
      found = tracker.Follow(faces, noise);
      ASSERT_EQ(found.count, 1) << noise;
    }
    found = tracker.Follow(faces);
    ASSERT_EQ(found.count, 1);
    // A track that had ended and begun again would carry a higher id.
    EXPECT_EQ(found[0].id, id);
  }
}

// When the camera has jumped, all landmarks lie in mouth and chin, where they would stay.
TEST(Tracker, LeavesAPartOfAFaceForTheWhole) {
  constexpr uint32_t kFew = CV_FACE_TRACK_21_POINTS, kMany = CV_FACE_TRACK_106_POINTS;
  // The head comes nearer by a factor of 1.55 and its nose moves up by 30 pixels. What was the
  // nose before now lies 30 / 0.9 = 33 portrait pixels below the new one.
  const Placed far = {159, 98, 0.58f}, near = {173, 68, 0.9f};
  for (uint32_t flags : {kFew, kMany, kMany | CV_FACE_TRACK_TWO_THREADS}) {
    SCOPED_TRACE(flags);
    Tracker tracker(flags);
    // With room for one face, the whole face cannot appear as a second one beside the misplaced
    // track.
    cv_face_track_set_detect_face_cnt_limit(tracker.handle, 1, nullptr);
    cv_face_track_set_detect_interval(tracker.handle, 3, nullptr);
    Faces found;
    // With two threads the first face may take many calls to appear, hence the generous bound.
    for (int frame = 0; frame < 3000 && found.count < 1; ++frame) found = tracker.Follow({far});
    // One more frame at the old place, so that the jump meets a track that has been followed
    // before.
    tracker.Follow({far});
    found = tracker.Follow({near});
    ASSERT_EQ(found.count, 1);
    // Makes sure that the landmarks really are in the wrong place. Without this the recovery below
    // could pass with nothing to recover from.
    EXPECT_GT(Error(found[0], near), 20);
    const int id = found[0].id;
    // Ends as soon as the landmarks fit, or when the face is lost; the assertion behind it tells
    // the two apart.
    for (int frame = 0; frame < 200 && found.count == 1 && Error(found[0], near) > 5; ++frame)
      found = tracker.Follow({near});
    ASSERT_EQ(found.count, 1);
    EXPECT_LT(Error(found[0], near), 5);
    // The track has moved to the whole face and was not replaced by a new one.
    EXPECT_EQ(found[0].id, id);
  }
}

TEST(Tracker, TwoFacesPassEachOther) {
  Tracker tracker(CV_FACE_TRACK_106_POINTS);
  // The noses are 100 pixels apart in height and move 12 pixels a frame towards each other, so
  // both stand at x = 160 in frame 5 and have changed sides by the last one.
  std::vector<Placed> faces = {{100, 50, 0.5f}, {220, 150, 0.5f}};
  int ids[2] = {-1, -1};
  for (int frame = 0; frame < 8; ++frame) {
    const Faces found = tracker.Follow(faces);
    ASSERT_EQ(found.count, 2) << frame;
    for (int who : {0, 1}) {
      // Looked up by where the face was drawn, so the test does not depend on the order of the
      // results.
      const cv_face_result_t& face = Find(found, faces[who]);
      if (frame == 0) ids[who] = face.id;
      EXPECT_EQ(face.id, ids[who]) << frame;
      EXPECT_LT(Error(face, faces[who]), 5) << frame;
    }
    faces[0].x += 12, faces[1].x -= 12;
  }
  EXPECT_NE(ids[0], ids[1]);
}

// Two frames differ only by noise. Fitted anew in each of them, the landmarks tremble; followed, they stand still, also
// those of the mouth, which come from a model of their own.
TEST(Tracker, AStillFaceStandsStill) {
  constexpr int kNoise = 12;
  const std::vector<Placed> faces = {{150, 100, 0.8f}};
  Detector detector(CV_FACE_DETECT_FAST);
  Tracker tracker(CV_FACE_TRACK_106_POINTS | CV_FACE_TRACK_FINE_MOUTH);
  // Sums the way the landmarks travel from one frame to the next, with the 20 points of the mouth
  // (84 to 103) apart from the other 86.
  struct Movement {
    float face = 0, mouth = 0;
    void Add(const cv_point3_t* a, const cv_point3_t* b) {
      for (int i = 0; i < 106; ++i) (i >= 84 && i < 104 ? mouth : face) += std::hypot(a[i].x - b[i].x, a[i].y - b[i].y);
    }
  } fitted, followed;
  std::vector<cv_point3_t> last_fit, last;
  for (int frame = 0; frame < 8; ++frame) {
    // The frame number is the seed, so the noise differs from frame to frame while the face stays
    // put.
    const Photo photo = Frame(Portrait(), 320, 200, faces, kNoise, frame);
    const Faces found = tracker.Follow(photo.image);
    ASSERT_EQ(found.count, 1);
    if (frame >= 4) {  // it has settled
      // Fitted to the same photo the tracker has just seen, so both sums come from the same noise.
      Faces fresh;
      ASSERT_EQ(fresh.Detect(detector.handle, photo.image), CV_OK);
      ASSERT_EQ(fresh.count, 1);
      const cv_point3_t* points = fresh[0].landmarks.points;
      // In frame 4 `last_fit` is still empty, so the comparison starts with frame 5 and both sums
      // cover the same three steps.
      if (frame > 4) fitted.Add(points, last_fit.data()), followed.Add(found[0].landmarks.points, last.data());
      last_fit.assign(points, points + 106);
    }
    last.assign(found[0].landmarks.points, found[0].landmarks.points + 106);
  }
  // Following must take away at least a quarter of the trembling. The fitted sum is printed for
  // comparison when it does not.
  EXPECT_LT(followed.face, 0.75 * fitted.face) << fitted.face;
  EXPECT_LT(followed.mouth, 0.75 * fitted.mouth) << fitted.mouth;
}

// Two heads that move, one of them turned to the side.
TEST(Tracker, EveryKindOfLandmarks) {
  // `more_points` is the expected points_ext_count. No flag means the same as 21 points, 21 wins
  // over dense when both are set, and the fast flag brings dense down from 285 to 137. The row
  // "106" must come before "mouth", which is compared with its result.
  const struct {
    const char* name;
    uint32_t flags;
    int more_points;
  } cases[] = {{"default", 0, 21},
               {"21", CV_FACE_TRACK_21_POINTS | CV_FACE_TRACK_DENSE_POINTS, 21},
               {"106", CV_FACE_TRACK_106_POINTS, 137},
               {"mouth", CV_FACE_TRACK_106_POINTS | CV_FACE_TRACK_FINE_MOUTH, 137},
               {"dense", CV_FACE_TRACK_DENSE_POINTS, 285},
               {"fast", CV_FACE_TRACK_DENSE_POINTS | CV_FACE_TRACK_FAST, 137}};
  // From the first frame to the second each head moves by a few pixels and turns by 2 degrees,
  // little enough to be followed.
  const std::vector<Placed> frames[] = {{{92, 100, 0.8f, 15}, {238, 105, 0.6f, -25, 0.5f}},
                                        {{95, 101, 0.8f, 17}, {235, 104, 0.6f, -27, 0.5f}}};
  Detector detector(CV_FACE_DETECT_FAST);
  Faces detected;
  ASSERT_EQ(detected.Detect(detector.handle, Frame(Portrait(), 320, 200, frames[0]).image), CV_OK);
  ASSERT_EQ(detected.count, 2);
  Faces coarse;  // without a model for the mouth
  for (const auto& [name, flags, more_points] : cases) {
    SCOPED_TRACE(name);
    Tracker tracker(flags);
    ASSERT_EQ(tracker.result, CV_OK);
    const Faces before = tracker.Follow(frames[0]);
    Faces found = tracker.Follow(frames[1]);
    ASSERT_EQ(before.count, 2);
    ASSERT_EQ(found.count, 2);
    for (int who : {0, 1}) {
      SCOPED_TRACE(who);
      const cv_face_result_t& face = Find(found, frames[1][who]);
      EXPECT_EQ(face.id, Find(before, frames[0][who]).id);
      // Compared with a detection in the first frame, not the second: a followed face keeps the
      // score of the search that found it.
      EXPECT_EQ(face.score, Find(detected, frames[0][who]).score);
      EXPECT_EQ(face.points_ext_count, more_points);
      EXPECT_NEAR(face.landmarks.point_score, 10, 1);
      ExpectFace(face, frames[1][who]);
      if (!(flags & CV_FACE_TRACK_FINE_MOUTH)) continue;
      const cv_face_landmarks_t& other = Find(coarse, frames[1][who]).landmarks;
      // The mouth model must change x for each of the points 84 to 103 and leave the others
      // exactly as the run without it had them.
      for (int i = 0; i < 106; ++i) EXPECT_EQ(face.landmarks.points[i].x != other.points[i].x, i >= 84 && i < 104) << i;
    }
    EXPECT_NE(found[0].id, found[1].id);
    // Kept for the "mouth" row. The move comes last because `face` refers into `found` until here.
    if (flags == CV_FACE_TRACK_106_POINTS) coarse = std::move(found);
  }
}

// The face creeps on by a pixel a frame. Its rectangle follows in steps of two percent.
TEST(Tracker, ARectangleDoesNotTremble) {
  Tracker tracker(CV_FACE_TRACK_21_POINTS);
  // At this scale the face is about 152 pixels wide, so two percent are about 3 pixels and nine
  // pixels of way take a few steps.
  Placed face = {150, 100, 1.6f};
  // The track starts on a frame without noise, before anything is recorded.
  tracker.Follow({face});
  std::vector<int> lefts;
  for (int frame = 0; frame < 10; ++frame, ++face.x) {
    const Faces found = tracker.Follow({face}, 10, frame);
    ASSERT_EQ(found.count, 1);
    lefts.push_back(found[0].rect.left);
  }
  // Ten frames hold nine steps of a pixel. The tolerance of 3 leaves room for one step of the
  // rectangle that is still to come.
  EXPECT_NEAR(lefts.back() - lefts.front(), 9, 3);
  // Only neighbouring repeats are dropped, so a rectangle that jumps to and fro keeps its returns
  // in the list and fails the count.
  lefts.erase(std::unique(lefts.begin(), lefts.end()), lefts.end());
  EXPECT_LE(lefts.size(), 6u);
}

TEST(Tracker, EveryTurnAndFormat) {
  constexpr int kAny = 15;  // taken as upright
  const struct {
    int orientation;
    cv_pixel_format format;
    int width, height;
    // The angles contain the turn of the frame: 100 and 78 degrees at a quarter turn are heads
    // tilted by 10 and -12.
    std::vector<Placed> faces;
  } cases[] = {{kAny, CV_PIX_FMT_NV21, 320, 200, {{90, 100, 0.8f, 10}, {230, 90, 0.6f, -15}}},
               {CV_ORIENTATION_90, CV_PIX_FMT_BGRA8888, 200, 320, {{100, 230, 0.8f, 100}, {90, 90, 0.6f, 78}}},
               {CV_ORIENTATION_180, CV_PIX_FMT_GRAY8, 320, 200, {{230, 100, 0.8f, 190}, {90, 110, 0.6f, 165}}},
               {CV_ORIENTATION_270, CV_PIX_FMT_BGR888, 200, 320, {{100, 90, 0.8f, 280}, {110, 230, 0.6f, 255}}}};
  // One tracker for all rows. The frame size changes from row to row, and with it the tracks must
  // end.
  Tracker tracker(CV_FACE_TRACK_106_POINTS);
  int next_id = 0;
  for (const auto& [orientation, format, width, height, faces] : cases) {
    SCOPED_TRACE(orientation);
    const Photo frame = Frame(Portrait(), width, height, faces).As(format, 64);
    // The first round has to find the faces, the second follows them in the same frame.
    for (int i = 0; i < 2; ++i) {
      const Faces found = tracker.Follow(frame.image, orientation);
      ASSERT_EQ(found.count, 2);
      for (int who : {0, 1}) ExpectFace(Find(found, faces[who]), faces[who]);
      for (int who : {0, 1}) EXPECT_GE(found[who].id, next_id);  // a frame of another size starts afresh
      // Raised after the second round only. After the first one it would refuse the ids that the
      // second rightly keeps.
      if (i == 1) next_id = std::max(found[0].id, found[1].id) + 1;
    }
  }
}

TEST(Tracker, SettingsHoldFromTheNextFrame) {
  const std::vector<Placed> two = {{90, 100, 0.6f}, {230, 100, 0.5f}};
  Tracker tracker(CV_FACE_TRACK_106_POINTS);
  int last_id = -1;
  // Follows the two faces once and expects tracks that all began in this frame, that is, with ids
  // above any seen before.
  const auto expect_new = [&](const char* what, int count, int width = 320, int height = 200) {
    const Faces found = tracker.Follow(Frame(Portrait(), width, height, two).image);
    EXPECT_EQ(found.count, count) << what;
    // Collected apart from `last_id`, which must stay as it is until every face of the frame is
    // checked, since the ids may come in any order.
    int highest = last_id;
    for (int i = 0; i < found.count; ++i) {
      EXPECT_GT(found[i].id, last_id) << what;
      highest = std::max(highest, found[i].id);
    }
    last_id = highest;
  };
  int value = 0;
  expect_new("no limit", 2);
  // A change of the limit also ends the running tracks: the one face that is left comes with a new
  // id, and so do both when the limit rises again.
  EXPECT_EQ(cv_face_track_set_detect_face_cnt_limit(tracker.handle, 1, &value), CV_OK);
  EXPECT_EQ(value, 1);
  expect_new("limit", 1);
  EXPECT_EQ(cv_face_track_set_detect_face_cnt_limit(tracker.handle, 2, &value), CV_OK);
  EXPECT_EQ(value, 2);
  expect_new("higher limit", 2);
  cv_face_reset_tracker(tracker.handle);
  expect_new("reset", 2);
  expect_new("width", 2, 310);
  expect_new("height", 2, 310, 190);

  // The reset makes the next frame number 0. The second face joins in frame 1 but is not searched
  // for until frame `interval`, so with 4 the frames 1 to 3 show one face and the loop stops at 4.
  for (const int interval : {4, 2}) {
    EXPECT_EQ(cv_face_track_set_detect_interval(tracker.handle, interval, &value), CV_OK);
    EXPECT_EQ(value, interval);
    cv_face_reset_tracker(tracker.handle);
    EXPECT_EQ(tracker.Follow({two[0]}).count, 1);
    int frame = 1;
    while (frame < 10 && tracker.Follow(two).count == 1) ++frame;
    EXPECT_EQ(frame, interval);
  }
}

// The third face is too doubtful for the strict flag.
TEST(Tracker, TwoThreadsSeeTheSameFaces) {
  const std::vector<Placed> faces = {{80, 55, 0.5f}, {80, 150, 0.5f}, {240, 100, 0.5f, 0, 0.7f}};
  const struct {
    uint32_t flags;
    int count;
  } cases[] = {{CV_FACE_TRACK_STRICT_2, 2}, {CV_FACE_TRACK_DEADLINE, 3}};
  for (const auto& [flags, count] : cases) {
    Tracker tracker(CV_FACE_TRACK_106_POINTS | CV_FACE_TRACK_TWO_THREADS | flags);
    ASSERT_EQ(tracker.result, CV_OK);
    Faces found;
    // With two threads a call may return before the search is done, so the frames repeat until the
    // expected number is there. Meanwhile an incomplete answer is fine, an error is not.
    for (int frame = 0; frame < 3000 && found.count < count; ++frame) {
      found = tracker.Follow(faces);
      ASSERT_EQ(tracker.result, CV_OK);
    }
    const Faces next = tracker.Follow(faces);
    ASSERT_EQ(next.count, count);
    // Goes up to `count`, so the third face is not looked up where the strict flag drops it.
    for (int who = 0; who < count; ++who) {
      const cv_face_result_t& face = Find(next, faces[who]);
      EXPECT_LT(Error(face, faces[who]), 9);
      EXPECT_EQ(face.id, Find(found, faces[who]).id);
    }
  }
}

TEST(Tracker, RefusesBadArguments) {
  EXPECT_EQ(cv_face_create_tracker(nullptr, nullptr, 0), CV_E_INVALID_ARGUMENT);
  // Its own address is a value no creation would write, so the comparison below shows that a
  // failed call leaves the handle alone.
  cv_handle_t untouched = &untouched;
  EXPECT_EQ(cv_face_create_tracker(&untouched, "/nowhere", CV_FACE_TRACK_STRICT_2),
            CV_E_INVALID_HANDLE);  // on one thread
  EXPECT_EQ(untouched, &untouched);

  Tracker tracker(0);
  ASSERT_EQ(tracker.result, CV_OK);
  const cv_image_t& good = Portrait().image;
  // Both start with values an empty answer does not have, so that a call which sets nothing is
  // noticed.
  cv_face_result_t marker{}, *faces = &marker;
  int count = 7;
  // Each row spoils one thing. 512 pixels of RGB need 1536 bytes, so a stride of 1535 is one
  // short; NV21 cannot have 511 rows; an orientation of 3 has two bits set and 0 has none. The
  // codes differ from row to row and are part of what callers rely on.
  const struct {
    const char* name;
    cv_pixel_format format;
    int width, height, stride, orientation;
    cv_result_t result;
  } cases[] = {{"no height", CV_PIX_FMT_RGB888, 8, 0, 24, 1, CV_E_INVALID_ARGUMENT},
               {"no stride", CV_PIX_FMT_RGB888, 8, 8, 0, 1, CV_E_INVALID_ARGUMENT},
               {"short rows", CV_PIX_FMT_RGB888, 512, 8, 1535, 1, CV_E_INVALID_ARGUMENT},
               {"odd rows", CV_PIX_FMT_NV21, 512, 511, 512, 1, CV_E_MODEL_FAILED},
               {"format", static_cast<cv_pixel_format>(15), 8, 8, 8, 1, CV_E_INVALID_PIXEL_FORMAT},
               {"padded planes", CV_PIX_FMT_YUV420P, 8, 8, 12, 1, CV_E_OPERATION_FAILED},
               {"two orientations", CV_PIX_FMT_RGB888, 8, 8, 24, 3, CV_E_INVALID_ARGUMENT},
               {"no orientation", CV_PIX_FMT_RGB888, 8, 8, 24, 0, CV_E_INVALID_ARGUMENT}};
  for (const auto& row : cases) {
    EXPECT_EQ(cv_face_track(tracker.handle, good.data, row.format, row.width, row.height, row.stride, row.orientation,
                            &faces, &count),
              row.result)
        << row.name;
    EXPECT_EQ(count, 0) << row.name;
  }
  Detector detector(CV_FACE_DETECT_FAST);
  // A null handle and the handle of a detector must both be recognised. set_tracking_config alone
  // reports success for them, and reset and destroy, which return nothing, have to come back
  // unharmed.
  for (cv_handle_t handle : {cv_handle_t{}, detector.handle}) {
    int value = 5;
    EXPECT_EQ(cv_face_track(handle, good.data, CV_PIX_FMT_RGB888, 8, 8, 24, 1, &faces, &count), CV_E_INVALID_HANDLE);
    EXPECT_EQ(cv_face_track_set_detect_face_cnt_limit(handle, 0, &value), CV_E_INVALID_HANDLE);
    EXPECT_EQ(cv_face_track_set_detect_interval(handle, 5, &value), CV_E_INVALID_HANDLE);
    EXPECT_EQ(cv_face_track_set_alignment_threshold(handle, 5, &value), CV_E_INVALID_HANDLE);
    EXPECT_EQ(cv_face_track_set_tracking_config(handle, 5, 1), CV_OK);
    cv_face_reset_tracker(handle);
    cv_face_destroy_tracker(handle);
  }
  EXPECT_EQ(cv_face_track(tracker.handle, nullptr, CV_PIX_FMT_RGB888, 8, 8, 24, 1, &faces, &count),
            CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_face_track(tracker.handle, good.data, CV_PIX_FMT_RGB888, 8, 8, 24, 1, nullptr, &count),
            CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_face_track(tracker.handle, good.data, CV_PIX_FMT_RGB888, 8, 8, 24, 1, &faces, nullptr),
            CV_E_INVALID_ARGUMENT);
  // Neither a null array with a count nor an array with a count of zero may be freed; the marker
  // lies on the stack.
  cv_face_release_tracker_result(nullptr, 3);
  cv_face_release_tracker_result(&marker, 0);

  int value = 0;
  // Unlike the setters of interval and limit, which accept null for the value, this one insists on
  // it.
  EXPECT_EQ(cv_face_track_set_alignment_threshold(tracker.handle, 5, nullptr), CV_E_INVALID_ARGUMENT);
  // A negative interval is replaced by 20, a limit of zero is kept.
  EXPECT_EQ(cv_face_track_set_detect_interval(tracker.handle, -3, &value), CV_OK);
  EXPECT_EQ(value, 20);
  EXPECT_EQ(cv_face_track_set_detect_face_cnt_limit(tracker.handle, 0, &value), CV_OK);
  EXPECT_EQ(value, 0);
  // While the limit is zero the call succeeds with no faces, although the orientation 3 was
  // refused above. The pointer must be cleared too.
  EXPECT_EQ(cv_face_track(tracker.handle, good.data, CV_PIX_FMT_RGB888, 0, 8, 24, 3, &faces, &count), CV_OK);
  EXPECT_EQ(faces, nullptr);
  EXPECT_EQ(count, 0);
  // A negative limit stands for no limit.
  EXPECT_EQ(cv_face_track_set_detect_face_cnt_limit(tracker.handle, -5, &value), CV_OK);
  EXPECT_EQ(value, INT32_MAX);
}
