// The packages that come with the library, on a real face: a woman who smiles.
#include <gmock/gmock.h>

#include <map>

#include "api/attributes.h"
#include "api/photo.h"
#include "api/video.h"

namespace {

struct Shipped : AttributeHandle {
  explicit Shipped(const Family& family)
      : AttributeHandle(family, CVFACE_MODELS "/" + std::string(family.name) + ".kv") {
    EXPECT_EQ(result, CV_OK);
  }
};

struct Tracker {
  Tracker() { EXPECT_EQ(cv_face_create_tracker(&handle, nullptr, CV_FACE_TRACK_106_POINTS), CV_OK); }
  ~Tracker() { cv_face_destroy_tracker(handle); }

  cv_result_t Track(const cv_image_t& image, Faces* faces) {
    return cv_face_track(handle, image.data, static_cast<cv_pixel_format>(image.pixel_format), image.width,
                         image.height, image.stride, CV_ORIENTATION_0, &faces->faces, &faces->count);
  }

  cv_handle_t handle = nullptr;
};

}  // namespace

TEST(AttributePortrait, IsReadAlikeByAllFamilies) {
  const Photo head = Photo::Read(CVFACE_PORTRAIT).Map(200, 200, {1, 0, 124, 0, 1, 24});
  const Photo bgr = head.As(CV_PIX_FMT_BGR888), nv21 = head.As(CV_PIX_FMT_NV21);
  const Shipped detector(kAttributeDetector), classification(kClassification), matrix(kMatrix);
  for (const bool tracked : {false, true}) {
    Faces faces;
    ASSERT_EQ(tracked ? Tracker().Track(bgr.image, &faces) : faces.Detect(Detector(0).handle, bgr.image), CV_OK);
    ASSERT_EQ(faces.count, 1);
    EXPECT_NEAR(faces[0].landmarks.point_score / (tracked ? 10 : 1), 1, 0.09);
    for (const Photo* photo : {&bgr, &nv21}) {
      SCOPED_TRACE(testing::Message() << "tracked " << tracked << ", format " << photo->image.pixel_format);
      Entries entries;
      ASSERT_EQ(entries.Detect(detector.handle, photo->image, faces.faces), CV_OK);
      EXPECT_NEAR(entries.features[0], 30, 3);
      EXPECT_NEAR(entries.features[1], 12, 5);
      EXPECT_GE(entries.features[5], 99);
      EXPECT_EQ(std::ranges::count(entries.features, -1), 29);
      EXPECT_EQ(entries.emotions[1], entries.features[5]);
      EXPECT_EQ(std::ranges::count(entries.emotions, 0), 6);
      EXPECT_EQ(std::ranges::count(entries.emotions, -1), 25);

      cv_face_attribute_classify_t record = {5, 5, 5, 1, 2, 3, 4, 0};
      ASSERT_EQ(Classify(classification.handle, photo->image, faces.faces, 1, &record), CV_OK);
      EXPECT_EQ(record.gender, 0);
      EXPECT_NEAR(record.gender_score, 0.09, 0.04);
      EXPECT_NEAR(record.age, 30.2, 3);
      EXPECT_EQ(record.brown, 4u);

      const Answer answer = matrix.Ask(photo->image, faces[0]);
      EXPECT_EQ(answer.gender, 0);
      EXPECT_NEAR(answer.age, record.age, 0.01);
    }
  }
}

// A face without an id shows the score of its frame alone; a followed one has the mean of its own frames.
TEST(AttributePortrait, EachFollowedFaceHasAHistoryOfItsOwn) {
  Photo portrait = Photo::Read(CVFACE_PORTRAIT);
  const Shipped classification(kClassification), single(kClassification);
  Tracker tracker;
  std::map<int, float> sums;
  for (int frame = 1; frame <= 2; ++frame) {
    const Photo photo =
        Frame(portrait, 320, 160, {{70.f + 3 * frame, 80, 0.8f}, {240, 80, 0.6f, 4.f * frame}}, 6 * frame, frame);
    Faces faces;
    ASSERT_EQ(tracker.Track(photo.image, &faces), CV_OK);
    ASSERT_EQ(faces.count, 2);
    cv_face_attribute_classify_t steady[2], alone[2];
    ASSERT_EQ(Classify(classification.handle, photo.image, faces.faces, 2, steady), CV_OK);
    cv_face_result_t nameless[] = {faces[0], faces[1]};
    nameless[0].id = nameless[1].id = -1;
    ASSERT_EQ(Classify(single.handle, photo.image, nameless, 2, alone), CV_OK);
    EXPECT_GT(std::abs(alone[0].gender_score - alone[1].gender_score), 1e-3);
    for (int i = 0; i < 2; ++i) {
      sums[faces[i].id] += alone[i].gender_score;
      EXPECT_EQ(steady[i].gender, 0);
      EXPECT_NEAR(steady[i].gender_score, sums[faces[i].id] / frame, 1e-6);
    }
  }
}
