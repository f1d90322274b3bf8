// The tracker family on real networks. The frames show the face of the portrait, and the fast search looks for it:
// everything here runs under emulation.
#include <gtest/gtest.h>

#include "api/video.h"

namespace {

Photo& Portrait() {
  static Photo photo = Photo::Read(CVFACE_PORTRAIT);
  return photo;
}

struct Face {
  int id;
  cv_rect_t rect;
  std::vector<cv_point3_t> points;
  int more_points;
  float point_score;
};

struct Tracker {
  explicit Tracker(uint32_t flags) {
    result = cv_face_create_tracker(&handle, nullptr, flags | CV_FACE_TRACK_FAST_SEARCH);
  }
  Tracker(const Tracker&) = delete;
  ~Tracker() { cv_face_destroy_tracker(handle); }

  std::vector<Face> Follow(const cv_image_t& frame, int orientation = CV_ORIENTATION_0) {
    cv_face_result_t* faces = nullptr;
    int count = -1;
    result = cv_face_track(handle, frame.data, static_cast<cv_pixel_format>(frame.pixel_format), frame.width,
                           frame.height, frame.stride, orientation, &faces, &count);
    std::vector<Face> found;
    for (int i = 0; i < count; ++i) {
      const cv_face_landmarks_t& landmarks = faces[i].landmarks;
      found.push_back({faces[i].id,
                       faces[i].rect,
                       {landmarks.points, landmarks.points + landmarks.count},
                       faces[i].points_ext_count,
                       landmarks.point_score});
    }
    cv_face_release_tracker_result(faces, count);
    return found;
  }
  std::vector<Face> Follow(const std::vector<Placed>& faces, int noise = 0, unsigned seed = 0) {
    return Follow(Frame(Portrait(), 320, 200, faces, noise, seed).image);
  }

  cv_handle_t handle = nullptr;
  cv_result_t result;
};

// Tip of the nose and pupils.
struct Mark {
  int index_106, index_21;
  float x, y;
};
constexpr Mark kMarks[] = {{46, 18, 223.6f, 127.3f}, {104, 16, 203.3f, 100.9f}, {105, 17, 247.2f, 103.4f}};

// How far the landmarks lie from where they belong, in pixels of the portrait.
float Error(const Face& face, const Placed& placed) {
  float largest = 0;
  for (const Mark& mark : kMarks) {
    const auto [x, y] = placed.ToFrame(mark.x, mark.y);
    const cv_point3_t& point = face.points.at(face.points.size() == 21 ? mark.index_21 : mark.index_106);
    largest = std::max(largest, std::hypot(point.x - x, point.y - y) / placed.scale);
  }
  return largest;
}

}  // namespace

// One face that drifts, grows and turns, then walks out of the picture; later somebody else comes in.
TEST(Tracker, FollowsAFaceUntilItLeaves) {
  Tracker tracker(CV_FACE_TRACK_106_POINTS);
  ASSERT_EQ(tracker.result, CV_OK);
  int interval = 0;
  EXPECT_EQ(cv_face_track_set_detect_interval(tracker.handle, 4, &interval), CV_OK);
  EXPECT_EQ(interval, 4);
  Placed face{60, 70, 0.5f};
  int id = -1;
  for (int frame = 0; frame < 12; ++frame) {
    const std::vector<Face> found = tracker.Follow({face});
    ASSERT_EQ(found.size(), 1u) << frame;
    if (frame == 0) id = found[0].id;
    EXPECT_EQ(found[0].id, id) << frame;
    EXPECT_LT(Error(found[0], face), 5) << frame;
    face = {face.x + 14, face.y + 3, face.scale + 0.03f, face.degrees + (frame < 6 ? 4 : -6)};
  }
  int frames_after = 0;
  for (int frame = 0; frame < 12 && frames_after < 3; ++frame, face.x += 25) {
    if (tracker.Follow({face}).empty()) break;
    frames_after += face.x > 320;
  }
  EXPECT_LT(frames_after, 3);
  std::vector<Face> next;
  for (int frame = 0; frame < 4 && next.empty(); ++frame) next = tracker.Follow({{80, 100, 0.6f}});
  ASSERT_EQ(next.size(), 1u);
  EXPECT_GT(next[0].id, id);
  EXPECT_TRUE(tracker.Follow(std::vector<Placed>()).empty());  // gone from one frame to the next
}

// Noise grows until the landmarks are only half as sure as they can be. The face outlasts that frame.
TEST(Tracker, AWeakFrameEndsNoTrack) {
  const std::vector<Placed> faces = {{150, 100, 0.8f}};
  for (uint32_t flags : {CV_FACE_TRACK_21_POINTS, CV_FACE_TRACK_106_POINTS, CV_FACE_TRACK_DENSE_POINTS}) {
    SCOPED_TRACE(flags);
    Tracker tracker(flags);
    std::vector<Face> found = tracker.Follow(faces);
    ASSERT_EQ(found.size(), 1u);
    const Face clear = found[0];
    for (int noise = 92; found[0].point_score > clear.point_score / 2; noise += 4) {
      found = tracker.Follow(faces, noise);
      ASSERT_EQ(found.size(), 1u) << noise;
    }
    found = tracker.Follow(faces);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].id, clear.id);
  }
}

TEST(Tracker, TwoFacesPassEachOther) {
  Tracker tracker(CV_FACE_TRACK_106_POINTS);
  std::vector<Placed> faces = {{100, 50, 0.5f}, {220, 150, 0.5f}};
  int ids[2] = {-1, -1};
  for (int frame = 0; frame < 8; ++frame) {
    const std::vector<Face> found = tracker.Follow(faces);
    ASSERT_EQ(found.size(), 2u) << frame;
    for (const Face& face : found) {
      const int who = Error(face, faces[0]) < Error(face, faces[1]) ? 0 : 1;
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
  struct Movement {
    float face = 0, mouth = 0;
    void Add(const cv_point3_t* a, const cv_point3_t* b) {
      for (int i = 0; i < 106; ++i) (i >= 84 && i < 104 ? mouth : face) += std::hypot(a[i].x - b[i].x, a[i].y - b[i].y);
    }
  } fitted, followed;
  std::vector<cv_point3_t> last_fit, last;
  for (int frame = 0; frame < 8; ++frame) {
    const Photo photo = Frame(Portrait(), 320, 200, faces, kNoise, frame);
    const std::vector<Face> found = tracker.Follow(photo.image);
    ASSERT_EQ(found.size(), 1u);
    if (frame >= 4) {  // it has settled
      Faces fresh;
      ASSERT_EQ(fresh.Detect(detector.handle, photo.image), CV_OK);
      ASSERT_EQ(fresh.count, 1);
      const cv_point3_t* points = fresh[0].landmarks.points;
      if (frame > 4) fitted.Add(points, last_fit.data()), followed.Add(found[0].points.data(), last.data());
      last_fit.assign(points, points + 106);
    }
    last = found[0].points;
  }
  EXPECT_LT(followed.face, 0.75 * fitted.face) << fitted.face;
  EXPECT_LT(followed.mouth, 0.75 * fitted.mouth) << fitted.mouth;
}

TEST(Tracker, EveryKindOfLandmarks) {
  const struct {
    const char* name;
    uint32_t flags;
    size_t points;
    int more_points;
  } cases[] = {{"default", 0, 21, 21},
               {"21", CV_FACE_TRACK_21_POINTS | CV_FACE_TRACK_DENSE_POINTS, 21, 21},
               {"106", CV_FACE_TRACK_106_POINTS, 106, 137},
               {"mouth", CV_FACE_TRACK_106_POINTS | CV_FACE_TRACK_FINE_MOUTH, 106, 137},
               {"dense", CV_FACE_TRACK_DENSE_POINTS, 106, 285},
               {"fast", CV_FACE_TRACK_DENSE_POINTS | CV_FACE_TRACK_FAST, 106, 137}};
  const Placed face{150, 100, 0.8f};
  const cv_rect_t expected = {112, 66, 190, 142};
  for (const auto& [name, flags, points, more_points] : cases) {
    Tracker tracker(flags);
    ASSERT_EQ(tracker.result, CV_OK) << name;
    tracker.Follow({face});
    const std::vector<Face> found = tracker.Follow({face});
    ASSERT_EQ(found.size(), 1u) << name;
    EXPECT_EQ(found[0].points.size(), points) << name;
    EXPECT_EQ(found[0].more_points, more_points) << name;
    EXPECT_LT(Error(found[0], face), 5) << name;
    EXPECT_NEAR(found[0].rect.left, expected.left, 12) << name;
    EXPECT_NEAR(found[0].rect.bottom, expected.bottom, 12) << name;
  }
}

TEST(Tracker, EveryTurnAndFormat) {
  constexpr int kWidth = 320, kHeight = 200;
  const Placed face{150, 100, 0.8f};
  Photo upright = Frame(Portrait(), kWidth, kHeight, {face});
  const struct {
    int orientation;
    cv_pixel_format format;
    int width, height;
    std::array<int, 6> from;
    float x, y;  // of the nose
  } cases[] = {{CV_ORIENTATION_0, CV_PIX_FMT_NV21, kWidth, kHeight, {1, 0, 0, 0, 1, 0}, 150, 100},
               {CV_ORIENTATION_90, CV_PIX_FMT_BGRA8888, kHeight, kWidth, {0, -1, 319, 1, 0, 0}, 100, 319 - 150},
               {CV_ORIENTATION_180, CV_PIX_FMT_GRAY8, kWidth, kHeight, {-1, 0, 319, 0, -1, 199}, 319 - 150, 199 - 100},
               {CV_ORIENTATION_270, CV_PIX_FMT_BGR888, kHeight, kWidth, {0, 1, 0, -1, 0, 199}, 199 - 100, 150}};
  Tracker tracker(CV_FACE_TRACK_106_POINTS);  // a frame of another size starts afresh
  for (const auto& [orientation, format, width, height, from, x, y] : cases) {
    const Photo frame = upright.Map(width, height, from).As(format, 64);
    std::vector<Face> found;
    cv_face_reset_tracker(tracker.handle);
    for (int i = 0; i < 2; ++i) found = tracker.Follow(frame.image, orientation);
    ASSERT_EQ(found.size(), 1u) << orientation;
    EXPECT_NEAR(found[0].points[46].x, x, 4) << orientation;
    EXPECT_NEAR(found[0].points[46].y, y, 4) << orientation;
  }
}

TEST(Tracker, TwoThreadsSeeTheSameFaces) {
  const std::vector<Placed> faces = {{90, 100, 0.6f}, {220, 100, 0.6f}};
  for (uint32_t flags :
       {CV_FACE_TRACK_TWO_THREADS | CV_FACE_TRACK_STRICT_2, CV_FACE_TRACK_TWO_THREADS | CV_FACE_TRACK_DEADLINE}) {
    Tracker tracker(CV_FACE_TRACK_106_POINTS | flags);
    ASSERT_EQ(tracker.result, CV_OK);
    std::vector<Face> found;
    for (int frame = 0; frame < 3000 && found.size() < 2; ++frame) {
      found = tracker.Follow(faces);
      ASSERT_EQ(tracker.result, CV_OK);
    }
    ASSERT_EQ(found.size(), 2u);
    for (int i : {0, 1}) EXPECT_LT(std::min(Error(found[i], faces[0]), Error(found[i], faces[1])), 5);
    const std::vector<Face> next = tracker.Follow(faces);
    ASSERT_EQ(next.size(), 2u);
    for (int i : {0, 1}) EXPECT_EQ(next[i].id, found[i].id);
  }
}

TEST(Tracker, RefusesBadArguments) {
  EXPECT_EQ(cv_face_create_tracker(nullptr, nullptr, 0), -1);
  cv_handle_t untouched = &untouched;
  EXPECT_EQ(cv_face_create_tracker(&untouched, "/nowhere", CV_FACE_TRACK_STRICT_2), -2);  // on one thread
  EXPECT_EQ(untouched, &untouched);

  Tracker tracker(0);
  ASSERT_EQ(tracker.result, CV_OK);
  const cv_image_t& good = Portrait().image;
  cv_face_result_t marker{}, *faces = &marker;
  int count = 7;
  const struct {
    const char* name;
    cv_pixel_format format;
    int width, height, stride, orientation;
    cv_result_t result;
  } cases[] = {{"no height", CV_PIX_FMT_RGB888, 8, 0, 24, 1, -1},
               {"no stride", CV_PIX_FMT_RGB888, 8, 8, 0, 1, -1},
               {"short rows", CV_PIX_FMT_RGB888, 512, 8, 1535, 1, -1},
               {"odd rows", CV_PIX_FMT_NV21, 512, 511, 512, 1, -8},
               {"format", static_cast<cv_pixel_format>(15), 8, 8, 8, 1, -6},
               {"padded planes", CV_PIX_FMT_YUV420P, 8, 8, 12, 1, -4},
               {"two orientations", CV_PIX_FMT_RGB888, 8, 8, 24, 3, -1},
               {"no orientation", CV_PIX_FMT_RGB888, 8, 8, 24, 0, -1}};
  for (const auto& row : cases) {
    EXPECT_EQ(cv_face_track(tracker.handle, good.data, row.format, row.width, row.height, row.stride, row.orientation,
                            &faces, &count),
              row.result)
        << row.name;
    EXPECT_EQ(count, 0) << row.name;
  }
  Detector detector(CV_FACE_DETECT_FAST);
  for (cv_handle_t handle : {cv_handle_t{}, detector.handle}) {
    int value = 5;
    EXPECT_EQ(cv_face_track(handle, good.data, CV_PIX_FMT_RGB888, 8, 8, 24, 1, &faces, &count), -2);
    EXPECT_EQ(cv_face_track_set_detect_face_cnt_limit(handle, 0, &value), -2);
    EXPECT_EQ(cv_face_track_set_detect_interval(handle, 5, &value), -2);
    EXPECT_EQ(cv_face_track_set_alignment_threshold(handle, 5, &value), -2);
    EXPECT_EQ(cv_face_track_set_tracking_config(handle, 5, 1), 0);
    cv_face_reset_tracker(handle);
    cv_face_destroy_tracker(handle);
  }
  EXPECT_EQ(cv_face_track(tracker.handle, nullptr, CV_PIX_FMT_RGB888, 8, 8, 24, 1, &faces, &count), -1);
  EXPECT_EQ(cv_face_track(tracker.handle, good.data, CV_PIX_FMT_RGB888, 8, 8, 24, 1, nullptr, &count), -1);
  EXPECT_EQ(cv_face_track(tracker.handle, good.data, CV_PIX_FMT_RGB888, 8, 8, 24, 1, &faces, nullptr), -1);
  cv_face_release_tracker_result(nullptr, 3);
  cv_face_release_tracker_result(&marker, 0);

  int value = 0;
  EXPECT_EQ(cv_face_track_set_alignment_threshold(tracker.handle, 5, nullptr), -1);
  EXPECT_EQ(cv_face_track_set_detect_interval(tracker.handle, -3, &value), 0);
  EXPECT_EQ(value, 20);
  EXPECT_EQ(cv_face_track_set_detect_face_cnt_limit(tracker.handle, 0, &value), 0);
  EXPECT_EQ(value, 0);
  EXPECT_EQ(cv_face_track(tracker.handle, good.data, CV_PIX_FMT_RGB888, 0, 8, 24, 3, &faces, &count), 0);
  EXPECT_EQ(faces, nullptr);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(cv_face_track_set_detect_face_cnt_limit(tracker.handle, -5, &value), 0);
  EXPECT_EQ(value, INT32_MAX);
}
