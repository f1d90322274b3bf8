// The detector family on real networks and a real photo. The fast detector stands in for the main one, which has tests
// of its own: everything here runs under emulation.
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "api/photo.h"
#include "api/segmenter.h"

namespace {

Photo& Portrait() {
  static Photo photo = Photo::Read(CVFACE_PORTRAIT);
  return photo;
}

constexpr uint32_t kFast = CV_FACE_DETECT_FAST;

}  // namespace

TEST(Portrait, LooksTheSameInEveryFormat) {
  Detector detector(kFast);
  ASSERT_EQ(detector.result, CV_OK);
  Faces first;
  ASSERT_EQ(first.Detect(detector.handle, Portrait().image), CV_OK);
  ASSERT_EQ(first.count, 1);
  for (cv_pixel_format format : {CV_PIX_FMT_GRAY8, CV_PIX_FMT_NV12, CV_PIX_FMT_NV21, CV_PIX_FMT_YUV420P,
                                 CV_PIX_FMT_BGRA8888, CV_PIX_FMT_BGR888, CV_PIX_FMT_RGBA8888}) {
    const Photo photo = Portrait().As(format, format == CV_PIX_FMT_YUV420P ? 0 : 64);
    ASSERT_NE(photo.image.data, nullptr) << format;
    Faces found;
    ASSERT_EQ(found.Detect(detector.handle, photo.image), CV_OK) << format;
    ASSERT_EQ(found.count, 1) << format;
    for (int i = 0; i < 106; ++i) {
      EXPECT_NEAR(found[0].landmarks.points[i].x, first[0].landmarks.points[i].x, 3) << format << " " << i;
      EXPECT_NEAR(found[0].landmarks.points[i].y, first[0].landmarks.points[i].y, 3) << format << " " << i;
    }
  }
}

TEST(Portrait, IsFoundInEverySizeAndTurn) {
  Detector detector(kFast);
  ASSERT_EQ(detector.result, CV_OK);
  const int side = Portrait().image.width, last = side - 1;
  const struct {
    const char* name;
    int side;
    std::array<int, 6> from;
    int divisor;
    int orientations;  // that may be tried
    float x, y;        // where the tip of the nose is to be found
  } cases[] = {{"quarter", side / 4, {4, 0, 2, 0, 4, 2}, 1, 1, 55.5f, 31.5f},
               {"twice", 2 * side, {1, 0, 0, 0, 1, 0}, 2, 1, 447, 255},
               {"turned left", side, {0, -1, last, 1, 0, 0}, 1, 15, 127.3f, last - 223.6f},
               {"upside down", side, {-1, 0, last, 0, -1, last}, 1, 1 | 4, last - 223.6f, last - 127.3f},
               {"turned right", side, {0, 1, 0, -1, 0, last}, 1, 2 | 8, last - 127.3f, 223.6f}};
  for (const auto& row : cases) {
    const Photo photo = Portrait().Map(row.side, row.side, row.from, row.divisor);
    Faces found;
    ASSERT_EQ(found.Detect(detector.handle, photo.image, row.orientations), CV_OK) << row.name;
    ASSERT_EQ(found.count, 1) << row.name;
    const float tolerance = 4 * static_cast<float>(row.side) / static_cast<float>(side) + 1;
    EXPECT_NEAR(found[0].landmarks.points[46].x, row.x, tolerance) << row.name;
    EXPECT_NEAR(found[0].landmarks.points[46].y, row.y, tolerance) << row.name;
  }
}

TEST(Portrait, HasTheKnownIrisesAndLips) {
  Detector detector(kFast);
  Faces found;
  ASSERT_EQ(found.Detect(detector.handle, Portrait().image), CV_OK);
  ASSERT_EQ(found.count, 1);

  ASSERT_EQ(kv_iris_create_handle(), CV_OK);
  float* output = nullptr;
  EXPECT_EQ(kv_iris_process(nullptr, &Portrait().image, &output, found.faces, 1), CV_OK);
  kv_iris_destroy();
  const std::unique_ptr<float[]> irises(output);
  ASSERT_TRUE(irises);
  const struct {
    int index;
    float x, y;
  } points[] = {{0, 203.2f, 101.0f}, {1, 207.2f, 100.8f}, {5, 246.1f, 103.1f}, {6, 242.5f, 102.5f}};
  for (const auto& [index, x, y] : points) {
    EXPECT_NEAR(irises[3 * index], x, 1) << index;
    EXPECT_NEAR(irises[3 * index + 1], y, 1) << index;
  }
  for (int centre : {0, 5}) {  // the rest of the rim: above, away from the nose, below
    const auto offset = [&](int point, int axis) {
      return irises[3 * (centre + point) + axis] - irises[3 * centre + axis];
    };
    EXPECT_NEAR(offset(2, 1), -4, 1) << centre;
    EXPECT_NEAR(offset(3, 0), centre == 0 ? -4 : 4, 1) << centre;
    EXPECT_NEAR(offset(4, 1), 4, 1) << centre;
  }

  const Segmenter segmenter(CVFACE_MODELS "/mouth_mask.kv");
  ASSERT_EQ(segmenter.result, CV_OK);
  Segments segments(1);
  ASSERT_EQ(cv_face_segment_process(segmenter.handle, &Portrait().image, found.faces, 1, &segments.segments), CV_OK);
  const int left = static_cast<int>(segments[0].offset_x), top = static_cast<int>(segments[0].offset_y);
  const int width = segments[0].mask->width, height = segments[0].mask->height;
  EXPECT_NEAR(left, 188, 2);
  EXPECT_NEAR(top, 112, 2);
  EXPECT_NEAR(width, 70, 4);
  EXPECT_NEAR(height, 71, 4);
  double lip_pixels = 0, sum_x = 0, sum_y = 0;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      if (segments.At(0, x, y) >= segments[0].mask_threshold[0] * 255) continue;
      ++lip_pixels;
      sum_x += left + x;
      sum_y += top + y;
    }
  EXPECT_NEAR(lip_pixels, 327, 33);
  EXPECT_NEAR(sum_x / lip_pixels, 223.8, 1);
  EXPECT_NEAR(sum_y / lip_pixels, 147.4, 1);
  EXPECT_LT(segments.At(0, 223 - left, 153 - top), 30);   // the lower lip
  EXPECT_GT(segments.At(0, 223 - left, 146 - top), 240);  // the teeth
  for (int y : {0, height - 1})
    for (int x : {0, width - 1}) EXPECT_GT(segments.At(0, x, y), 240);
}

TEST(Portrait, HasItsMouthCutOut) {
  // The detector works on a copy that is smaller and stands upright; the mask lies in the photo all the same.
  const int last = Portrait().image.width - 1;
  const Photo photo = Portrait().Map(last + 1, last + 1, {0, -1, last, 1, 0, 0});
  Detector detector(kFast | CV_FACE_DETECT_RESIZE_320);
  Faces found;
  ASSERT_EQ(found.Detect(detector.handle, photo.image, CV_ORIENTATION_90 | CV_ORIENTATION_270), CV_OK);
  ASSERT_EQ(found.count, 1);
  const Segmenter segmenter(kBrightMouth, "{}");
  Segments segments(1);
  ASSERT_EQ(cv_face_segment_process(segmenter.handle, &photo.image, found.faces, 1, &segments.segments), CV_OK);
  const cv_point3_t* points = found[0].landmarks.points;  // the face lies on its side
  const cv_face_segment_t& mouth = segments[0];
  EXPECT_NEAR(mouth.offset_x + float(mouth.mask->width) / 2, (points[87].x + points[93].x) / 2, 3);
  EXPECT_NEAR(mouth.offset_y + float(mouth.mask->height) / 2, (points[84].y + points[90].y) / 2, 3);
  EXPECT_NEAR(mouth.mask->height, 1.5 * std::abs(points[84].y - points[90].y), 8);
}

TEST(Detector, SeesNoFaceWhereThereIsNone) {
  Detector detector(kFast);
  Photo cat = Photo::Read(CVFACE_CAT);
  ASSERT_GT(cat.image.width, 0);
  Faces found;
  EXPECT_EQ(found.Detect(detector.handle, cat.image), CV_OK);
  EXPECT_EQ(found.count, 0);
  EXPECT_EQ(found.faces, nullptr);
  Faces none;
  EXPECT_EQ(none.Detect(detector.handle, Portrait().image, 0), CV_OK);  // no orientation is allowed
  EXPECT_EQ(none.count, 0);
}

TEST(Detector, FewPointsHaveNoPose) {
  Detector full(kFast), few(kFast | CV_FACE_DETECT_21_POINTS);
  Faces reference, found;
  ASSERT_EQ(reference.Detect(full.handle, Portrait().image), CV_OK);
  ASSERT_EQ(found.Detect(few.handle, Portrait().image), CV_OK);
  ASSERT_EQ(found.count, 1);
  const cv_face_result_t& face = found[0];
  EXPECT_EQ(face.landmarks.count, 21);
  EXPECT_EQ(face.points_ext_count, 21);
  EXPECT_NEAR(face.eye_dist, reference[0].eye_dist, 3);
  for (const float angle : {face.pose.yaw, face.pose.pitch, face.pose.roll}) EXPECT_EQ(angle, 0);
  const auto [left, top, right, bottom] = reference[0].rect;
  ExpectRect(face.rect, {float(left), float(top), float(right), float(bottom)}, 25);
  EXPECT_GT(face.rect.right - face.rect.left, right - left);  // it takes in the contour, which has no points
}

TEST(Detector, DensePointsAndLimits) {
  Detector detector(kFast | CV_FACE_DETECT_DENSE_POINTS);
  ASSERT_EQ(detector.result, CV_OK);
  Faces found;
  ASSERT_EQ(found.Detect(detector.handle, Portrait().image), CV_OK);
  ASSERT_EQ(found.count, 1);
  EXPECT_EQ(found[0].landmarks.count, 106);
  EXPECT_EQ(found[0].points_ext_count, 285);
  EXPECT_NEAR(found[0].points_ext[264].x, 203.3, 4);  // centre of the left iris
  EXPECT_NEAR(found[0].points_ext[264].y, 100.9, 4);

  float threshold = 0;
  EXPECT_EQ(cv_face_detect_get_threshold(detector.handle, &threshold), CV_OK);
  EXPECT_EQ(threshold, 0.5f);
  EXPECT_EQ(cv_face_detect_set_threshold(detector.handle, 0), -1);
  EXPECT_EQ(cv_face_detect_set_threshold(detector.handle, 0.99f), CV_OK);
  for (int rectangles_alone : {0, 1}) {
    EXPECT_EQ(cv_face_detect_disable_alignment(detector.handle, rectangles_alone), CV_OK);
    Faces strict;
    EXPECT_EQ(strict.Detect(detector.handle, Portrait().image), CV_OK);
    EXPECT_EQ(strict.count, 0);
    EXPECT_EQ(strict.faces, nullptr);
  }
}

TEST(Detector, RefusesBadArguments) {
  Detector detector(kFast);
  cv_handle_t untouched = &detector;
  EXPECT_EQ(cv_face_create_detector(nullptr, nullptr, 0), -1);
  EXPECT_LT(cv_face_create_detector(&untouched, __FILE__, 0), 0);
  EXPECT_LT(cv_face_create_detector(&untouched, "/nowhere", 0), 0);
  EXPECT_EQ(untouched, &detector);

  const cv_image_t& good = Portrait().image;
  cv_face_result_t marker{}, *faces = &marker;
  int count = 7;
  const struct {
    const char* name;
    cv_pixel_format format;
    int width, height, stride;
    cv_result_t result;
  } cases[] = {
      {"no width", CV_PIX_FMT_RGB888, 0, 512, 1536, -1},         {"no stride", CV_PIX_FMT_RGB888, 512, 512, 0, -1},
      {"short rows", CV_PIX_FMT_RGB888, 512, 8, 1535, -1},       {"odd rows", CV_PIX_FMT_NV21, 512, 511, 512, -8},
      {"format", static_cast<cv_pixel_format>(15), 8, 8, 8, -6}, {"format 11", CV_PIX_FMT_PIX64, 8, 8, 64, -6},
      {"padded planes", CV_PIX_FMT_YUV420P, 8, 8, 12, -4}};
  for (const auto& row : cases)
    EXPECT_EQ(
        cv_face_detect(detector.handle, good.data, row.format, row.width, row.height, row.stride, 1, &faces, &count),
        row.result)
        << row.name;
  EXPECT_EQ(cv_face_detect(nullptr, good.data, CV_PIX_FMT_RGB888, 8, 8, 24, 1, &faces, &count), -2);
  EXPECT_EQ(cv_face_detect(detector.handle, nullptr, CV_PIX_FMT_RGB888, 8, 8, 24, 1, &faces, &count), -1);
  EXPECT_EQ(cv_face_detect(detector.handle, good.data, CV_PIX_FMT_RGB888, 8, 8, 24, 1, nullptr, &count), -1);
  cv_face_destroy_detector(nullptr);
  cv_face_release_detector_result(nullptr, 3);
  EXPECT_EQ(cv_face_rect_align21p(detector.handle, good.data, CV_PIX_FMT_RGB888, 8, 8, 24, {}, &marker), -1);
  EXPECT_EQ(cv_face_get_face_pose(nullptr, 0, nullptr), -10);
}

TEST(Detector, TwoThreadsFindWhatOneFinds) {
  std::vector<cv_rect_t> rects(2);
  std::vector<std::thread> threads;
  for (cv_rect_t& rect : rects)
    threads.emplace_back([&rect] {
      Detector detector(kFast);
      Faces found;
      if (found.Detect(detector.handle, Portrait().image) == CV_OK && found.count == 1) rect = found[0].rect;
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_GT(rects[0].right, 0);
  EXPECT_EQ(std::memcmp(&rects[0], &rects[1], sizeof(cv_rect_t)), 0);
}
