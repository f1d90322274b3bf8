// What only the detector without CV_FACE_DETECT_FAST can show. Each of its runs takes seconds under emulation.
#include <gtest/gtest.h>

#include "api/video.h"

TEST(MainDetector, FindsTheKnownFace) {
  Photo portrait = Photo::Read(CVFACE_PORTRAIT);
  Detector detector(0);
  ASSERT_EQ(detector.result, CV_OK);
  Faces found;
  ASSERT_EQ(found.Detect(detector.handle, portrait.image), CV_OK);
  ASSERT_EQ(found.count, 1);
  const cv_face_result_t& face = found[0];
  EXPECT_NEAR(face.score, 0.96, 0.02);
  ExpectRect(face.rect, {178, 86, 272, 176}, 1.5);
  const struct {
    int index;
    float x, y;
  } points[] = {{16, 220.6f, 176.4f}, {46, 223.8f, 126.1f}, {104, 203.4f, 101.1f}, {105, 247.1f, 103.3f}};
  ASSERT_EQ(face.landmarks.count, 106);
  for (const auto& point : points) {  // with a crop fitted to all points, chin and nose would lie a pixel lower
    EXPECT_NEAR(face.landmarks.points[point.index].x, point.x, 0.5) << point.index;
    EXPECT_NEAR(face.landmarks.points[point.index].y, point.y, 0.5) << point.index;
  }
  for (int i = 0; i < 106; ++i) EXPECT_TRUE(face.landmarks.occlusion[i]) << i;
  EXPECT_NEAR(face.pose.yaw, 0, 2);
  EXPECT_NEAR(face.pose.pitch, -2, 2);
  EXPECT_NEAR(face.pose.roll, -2, 2);
  EXPECT_EQ(face.points_ext_count, 137);

  EXPECT_EQ(cv_face_detect_disable_alignment(detector.handle, 1), CV_OK);
  Faces plain;
  ASSERT_EQ(plain.Detect(detector.handle, portrait.image), CV_OK);
  ASSERT_EQ(plain.count, 1);
  ExpectRect(plain[0].rect, {179, 88, 273, 177}, 2);
  EXPECT_EQ(plain[0].landmarks.count, 0);
}

TEST(MainDetector, FindsFacesFarAndNear) {
  constexpr float kFaceWidth = 94;  // in the portrait
  const struct {
    int width, height;
    Placed face;
  } cases[] = {{1280, 720, {900, 250, 26 / kFaceWidth}}, {480, 640, {235, 320, 480 / kFaceWidth}}};
  Photo portrait = Photo::Read(CVFACE_PORTRAIT);
  Detector detector(0);
  for (const auto& [width, height, face] : cases) {
    Faces found;
    ASSERT_EQ(found.Detect(detector.handle, Frame(portrait, width, height, {face}).image), CV_OK) << width;
    ASSERT_EQ(found.count, 1) << width;
    const cv_point3_t& nose = found[0].landmarks.points[46];
    EXPECT_LT(std::hypot(nose.x - face.x, nose.y - face.y) / face.scale, 5) << width;
    EXPECT_NEAR(static_cast<float>(found[0].rect.right - found[0].rect.left) / face.scale, kFaceWidth, 8) << width;
  }
}

// A face that only the main detector finds, and only in a frame of full size.
TEST(MainDetector, LooksAtTheSizeThatIsAskedFor) {
  Photo portrait = Photo::Read(CVFACE_PORTRAIT);
  const Photo photo = Frame(portrait, 1280, 720, {{900, 250, 0.4f}});
  const cv_image_t& image = photo.image;
  Faces found;
  EXPECT_EQ(found.Detect(Detector(CV_FACE_DETECT_RESIZE_320).handle, image), CV_OK);
  EXPECT_EQ(found.count, 0);
  for (const uint32_t flags : {0, int{CV_FACE_TRACK_RESIZE_320}}) {
    cv_handle_t tracker = nullptr;
    ASSERT_EQ(cv_face_create_tracker(&tracker, nullptr, flags), CV_OK);
    cv_face_result_t* faces = nullptr;
    int count = -1;
    EXPECT_EQ(cv_face_track(tracker, image.data, CV_PIX_FMT_RGB888, image.width, image.height, image.stride,
                            CV_ORIENTATION_0, &faces, &count),
              CV_OK);
    EXPECT_EQ(count, flags ? 0 : 1);
    cv_face_release_tracker_result(faces, count);
    cv_face_destroy_tracker(tracker);
  }
}

// Four faces, one surer than the other.
TEST(MainDetector, StrictFlagsAskForSurerFaces) {
  Photo portrait = Photo::Read(CVFACE_PORTRAIT);
  const std::vector<Placed> faces = {{80, 55, 0.5f},
                                     {240, 55, 0.5f, 66},
                                     {80, 150, 0.5f, 49},
                                     {240, 150, 0.5f, 0, 0.69f}},
                            fast = {
                                {80, 55, 0.5f}, {240, 55, 0.5f, 75}, {80, 150, 0.5f, 60}, {240, 150, 0.5f, 0, 0.67f}};
  const struct {
    uint32_t flags;
    int count, count_fast;
  } cases[] = {
      {0, 4, 4}, {CV_FACE_DETECT_STRICT_1, 3, 4}, {CV_FACE_DETECT_STRICT_2, 2, 3}, {CV_FACE_DETECT_STRICT_3, 1, 2}};
  for (const auto& row : cases)
    for (const bool is_fast : {false, true}) {
      SCOPED_TRACE(testing::Message() << std::hex << row.flags << is_fast);
      Detector detector(row.flags | CV_FACE_DETECT_RESIZE_320 | (is_fast ? CV_FACE_DETECT_FAST : 0));
      EXPECT_EQ(cv_face_detect_disable_alignment(detector.handle, 1), CV_OK);
      Faces found;
      ASSERT_EQ(found.Detect(detector.handle, Frame(portrait, 320, 200, is_fast ? fast : faces).image), CV_OK);
      EXPECT_EQ(found.count, is_fast ? row.count_fast : row.count);
    }
}
