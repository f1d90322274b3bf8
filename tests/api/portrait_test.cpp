// The detector family on real networks and a real photo. The fast detector stands in for the main one, which has tests
// of its own: everything here runs under emulation.
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "api/known_face.h"
#include "api/segmenter.h"
#include "base/memory.h"

namespace {

// The photo is read on first use and then shared by the tests. Initialisation of a local static is
// thread-safe, which matters where two threads ask for it. The reference is not const because Map
// is not a const method.
Photo& Portrait() {
  static Photo photo = Photo::Read(CVFACE_PORTRAIT);
  return photo;
}

constexpr uint32_t kFast = CV_FACE_DETECT_FAST;

}  // namespace

TEST(Portrait, LooksTheSameInEveryFormat) {
  Detector detector(kFast);
  ASSERT_EQ(detector.result, CV_OK);
  // The photo as it was read, in RGB888, gives the landmarks that the other formats are compared
  // with.
  Faces first;
  ASSERT_EQ(first.Detect(detector.handle, Portrait().image), CV_OK);
  ASSERT_EQ(first.count, 1);
  for (cv_pixel_format format : {CV_PIX_FMT_GRAY8, CV_PIX_FMT_NV12, CV_PIX_FMT_NV21, CV_PIX_FMT_YUV420P,
                                 CV_PIX_FMT_BGRA8888, CV_PIX_FMT_BGR888, CV_PIX_FMT_RGBA8888}) {
    // The 64 extra bytes per row show that the stride is respected. YUV420P goes without them,
    // since the detector refuses padded planes in that format.
    const Photo photo = Portrait().As(format, format == CV_PIX_FMT_YUV420P ? 0 : 64);
    // Null data means that the conversion failed, which would otherwise look like an error of the
    // detector.
    ASSERT_NE(photo.image.data, nullptr) << format;
    Faces found;
    ASSERT_EQ(found.Detect(detector.handle, photo.image), CV_OK) << format;
    ASSERT_EQ(found.count, 1) << format;
    // Conversion loses some colour or all of it, so the points may move by up to 3 pixels but not
    // further.
    for (int i = 0; i < 106; ++i) {
      EXPECT_NEAR(found[0].landmarks.points[i].x, first[0].landmarks.points[i].x, 3) << format << " " << i;
      EXPECT_NEAR(found[0].landmarks.points[i].y, first[0].landmarks.points[i].y, 3) << format << " " << i;
    }
  }
}

// Two heads in a picture, one of them turned to the side, with every kind of landmarks.
TEST(Portrait, IsFoundInEverySizeAndTurn) {
  const struct {
    const char* name;
    uint32_t flags;
    // How many extra points a face gets depends on the flags: 21 or 285 where these are asked for,
    // otherwise 137, with or without the flag for 106 points.
    int more_points;
    int width, height;
    float degrees;     // by which the picture is turned
    // A mask with one bit for each orientation, so 15 allows all four and 1 | 4 allows two.
    int orientations;  // that may be tried
    // The angle of a face includes the turn of the picture: 90 + 15 is a head 15 degrees askew in
    // a picture that is turned by 90.
    std::vector<Placed> faces;
  } cases[] = {{"small", 0, 137, 160, 100, 0, 1, {{50, 48, 0.4f, 15}, {118, 52, 0.3f, -25, 0.6f}}},
               {"turned left",
                CV_FACE_DETECT_106_POINTS | CV_FACE_DETECT_RESIZE_320,
                137,
                400,
                640,
                90,
                15,
                {{200, 440, 1.6f, 90 + 15}, {210, 160, 1.1f, 90 - 25, 0.6f}}},
               {"upside down",
                CV_FACE_DETECT_21_POINTS | CV_FACE_DETECT_RESIZE_320,
                21,
                640,
                400,
                180,
                1 | 4,
                {{440, 200, 1.6f, 180 + 15}, {160, 190, 1.1f, 180 - 25, 0.5f}}},
               {"turned right",
                CV_FACE_DETECT_DENSE_POINTS | CV_FACE_DETECT_RESIZE_320,
                285,
                400,
                640,
                270,
                2 | 8,
                {{200, 200, 1.6f, 270 + 15}, {190, 480, 1.1f, 270 - 25, 0.5f}}},
               {"lying in 61 rows for 123",  // and 320 columns for 640
                CV_FACE_DETECT_RESIZE_320,
                137,
                640,
                123,
                90,
                2 | 8,
                {{200, 61, 0.95f, 90 + 5}, {480, 61, 0.9f, 90}}}};
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    Detector detector(kFast | row.flags);
    ASSERT_EQ(detector.result, CV_OK);
    Faces found;
    // The framed picture is a temporary that lives until the end of this statement, which is long
    // enough for the call. The result must not depend on its pixels afterwards.
    ASSERT_EQ(
        found.Detect(detector.handle, Frame(Portrait(), row.width, row.height, row.faces).image, row.orientations),
        CV_OK);
    ASSERT_EQ(found.count, 2);
    for (int i : {0, 1}) {
      SCOPED_TRACE(i);
      EXPECT_EQ(found[i].id, i);
      // The order of the results need not be that of the table, so each placed face is looked up
      // among them.
      const cv_face_result_t& face = Find(found, row.faces[i]);
      EXPECT_EQ(face.points_ext_count, row.more_points);
      ExpectFace(face, row.faces[i], row.degrees, row.width == 160 ? 1 : 4);
      // The pair to compare is points 16 and 17 in the set of 21, and points 104 and 105 in the
      // larger sets.
      const cv_point3_t* eyes = face.landmarks.extra->points + (row.more_points == 21 ? 16 : 104);
      // These points do not lie in the coordinates of the picture: there a head turned by 90 + 15
      // degrees would have its eyes far apart in y.
      EXPECT_NEAR(eyes[0].y, eyes[1].y, 3);  // at last the model saw the face upright
    }
  }
}

// A fifth to over a third of the face is out of the picture.
TEST(Portrait, IsFoundBehindEachBorder) {
  Detector detector(kFast);
  // The faces are cut by the left, right, top and bottom border in turn. The centre itself stays
  // inside, for example 11 pixels from the left or 320 - 307 = 13 from the right.
  for (const Placed& face : {Placed{11, 120, 1}, {307, 120, 1}, {160, 22, 1}, {160, 210, 1}}) {
    SCOPED_TRACE(testing::Message() << face.x << " " << face.y);
    Faces found;
    ASSERT_EQ(found.Detect(detector.handle, Frame(Portrait(), 320, 240, {face}).image), CV_OK);
    ASSERT_EQ(found.count, 1);
    EXPECT_LT(Error(found[0], face), 8);
  }
}

TEST(Portrait, HasTheKnownIrisesAndLips) {
  Detector detector(kFast);
  Faces found;
  ASSERT_EQ(found.Detect(detector.handle, Portrait().image), CV_OK);
  ASSERT_EQ(found.count, 1);

  // The iris functions take no handle from this call, so they share state within the process:
  // create comes before process, and destroy after it.
  ASSERT_EQ(kv_iris_create_handle(), CV_OK);
  float* output = nullptr;
  EXPECT_EQ(kv_iris_process(nullptr, &Portrait().image, &output, found.faces, 1), CV_OK);
  kv_iris_destroy();
  // The output is still read after the destroy call above. It belongs to the caller, and FreePtr
  // frees it at the end of the test.
  const base::FreePtr<float> irises(output);
  ASSERT_TRUE(irises);
  // The output has three floats per point and five points per eye, with the centres at 0 and 5.
  // Points 1 and 6 lie on the side of the nose: 207.2 is right of the centre at 203.2, and 242.5
  // is left of the one at 246.1.
  const struct {
    int index;
    float x, y;
  } points[] = {{0, 203.2f, 101.0f}, {1, 207.2f, 100.8f}, {5, 246.1f, 103.1f}, {6, 242.5f, 102.5f}};
  for (const auto& [index, x, y] : points) {
    EXPECT_NEAR(irises[3 * index], x, 1) << index;
    EXPECT_NEAR(irises[3 * index + 1], y, 1) << index;
  }
  for (int centre : {0, 5}) {  // the rest of the rim: above, away from the nose, below
    // Distance of a rim point from the centre of its eye, along x for axis 0 and along y for axis
    // 1.
    const auto offset = [&](int point, int axis) {
      return irises[3 * (centre + point) + axis] - irises[3 * centre + axis];
    };
    EXPECT_NEAR(offset(2, 1), -4, 1) << centre;
    // Away from the nose is to the left for the first eye and to the right for the second, hence
    // the change of sign.
    EXPECT_NEAR(offset(3, 0), centre == 0 ? -4 : 4, 1) << centre;
    EXPECT_NEAR(offset(4, 1), 4, 1) << centre;
  }

  const Segmenter segmenter(CVFACE_MODELS "/mouth_mask.kv");
  ASSERT_EQ(segmenter.result, CV_OK);
  Segments segments(1);
  ASSERT_EQ(cv_face_segment_process(segmenter.handle, &Portrait().image, found.faces, 1, &segments.segments), CV_OK);
  // The offsets give the place of the mask in the photo, so adding them to a mask position leads
  // back to photo coordinates.
  const int left = static_cast<int>(segments[0].offset_x), top = static_cast<int>(segments[0].offset_y);
  const int width = segments[0].mask->width, height = segments[0].mask->height;
  EXPECT_NEAR(left, 188, 2);
  EXPECT_NEAR(top, 112, 2);
  EXPECT_NEAR(width, 70, 4);
  EXPECT_NEAR(height, 71, 4);
  double lip_pixels = 0, sum_x = 0, sum_y = 0;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      // Low values mark the lips. The threshold is a fraction and the mask has 8 bits, so a
      // threshold of 0.5 would count the values 0 to 127.
      if (segments.At(0, x, y) >= segments[0].mask_threshold[0] * 255) continue;
      ++lip_pixels;
      sum_x += left + x;
      sum_y += top + y;
    }
  // The number of lip pixels may differ by about a tenth, while their centre of gravity has to be
  // right to within one pixel.
  EXPECT_NEAR(lip_pixels, 327, 33);
  EXPECT_NEAR(sum_x / lip_pixels, 223.8, 1);
  EXPECT_NEAR(sum_y / lip_pixels, 147.4, 1);
  // Photo coordinates become mask coordinates when the offset is taken away: with the mask at
  // (188, 112), photo pixel (223, 153) is mask pixel (35, 41).
  EXPECT_LT(segments.At(0, 223 - left, 153 - top), 30);   // the lower lip
  EXPECT_GT(segments.At(0, 223 - left, 146 - top), 240);  // the teeth
  // The corners of the mask lie outside the lips and must be high like the teeth.
  for (int y : {0, height - 1})
    for (int x : {0, width - 1}) EXPECT_GT(segments.At(0, x, y), 240);
}

TEST(Portrait, HasItsMouthCutOut) {
  // The detector works on a copy that is smaller and stands upright; the mask lies in the photo all the same.
  const int last = Portrait().image.width - 1;
  // Pixel (x, y) comes from (last - y, x), so the upper right corner of the photo arrives at (0,
  // 0): a quarter turn anticlockwise. The result is a square as wide as the photo, which therefore
  // needs at least that many rows.
  const Photo photo = Portrait().Map(last + 1, last + 1, {0, -1, last, 1, 0, 0});
  Detector detector(kFast | CV_FACE_DETECT_RESIZE_320);
  Faces found;
  // Both quarter turns are allowed, so the detector has to find out by itself which of them is
  // right.
  ASSERT_EQ(found.Detect(detector.handle, photo.image, CV_ORIENTATION_90 | CV_ORIENTATION_270), CV_OK);
  ASSERT_EQ(found.count, 1);
  const Segmenter segmenter(kBrightMouth, "{}");
  Segments segments(1);
  ASSERT_EQ(cv_face_segment_process(segmenter.handle, &photo.image, found.faces, 1, &segments.segments), CV_OK);
  const cv_point3_t* points = found[0].landmarks.points;  // the face lies on its side
  const cv_face_segment_t& mouth = segments[0];
  // Points 87 and 93 are the middles of the two lips, and 84 and 90 the corners of the mouth. As
  // the face lies on its side, the lips are apart in x and the corners in y, so each pair gives
  // one coordinate of the centre.
  EXPECT_NEAR(mouth.offset_x + float(mouth.mask->width) / 2, (points[87].x + points[93].x) / 2, 3);
  EXPECT_NEAR(mouth.offset_y + float(mouth.mask->height) / 2, (points[84].y + points[90].y) / 2, 3);
  // Without a "crop_ratio" in the settings the crop is 1.5 times as large as the mouth is wide,
  // and here that width runs along y.
  EXPECT_NEAR(mouth.mask->height, 1.5 * std::abs(points[84].y - points[90].y), 8);
}

TEST(Detector, SeesNoFaceWhereThereIsNone) {
  Detector detector(kFast);
  Photo cat = Photo::Read(CVFACE_CAT);
  // A picture that could not be read must not pass for one without faces.
  ASSERT_GT(cat.image.width, 0);
  Faces found;
  EXPECT_EQ(found.Detect(detector.handle, cat.image), CV_OK);
  EXPECT_EQ(found.count, 0);
  // Without a face the array is null, not an empty allocation.
  EXPECT_EQ(found.faces, nullptr);
  Faces none;
  EXPECT_EQ(none.Detect(detector.handle, Portrait().image, 0), CV_OK);  // no orientation is allowed
  EXPECT_EQ(none.count, 0);
}

// Upright there is the best face, with two that stand askew; turned there is one that is nearly as good.
TEST(Detector, GoesByTheBestFaceOfAnOrientation) {
  const std::vector<Placed> faces = {{60, 100, 0.6f}, {160, 100, 0.6f, -80}, {260, 100, 0.6f, 90, 0.3f}};
  const Photo photo = Frame(Portrait(), 320, 200, faces);
  Detector detector(kFast);
  Faces found;
  ASSERT_EQ(found.Detect(detector.handle, photo.image, CV_ORIENTATION_0 | CV_ORIENTATION_90), CV_OK);
  // The exact number is left open, because of the faces that stand askew one may be missed. What
  // counts is that the upright face comes first.
  ASSERT_GE(found.count, 2);
  ExpectFace(found[0], faces[0]);
}

TEST(Detector, SettingsHoldFromTheNextCall) {
  const Photo photo = Frame(Portrait(), 320, 200,
                            {{80, 55, 0.5f}, {240, 55, 0.5f, 75}, {80, 150, 0.5f, 50}, {240, 150, 0.5f, 0, 0.7f}});
  Detector detector(kFast);
  float threshold = 0;
  EXPECT_EQ(cv_face_detect_get_threshold(detector.handle, &threshold), CV_OK);
  // A new detector starts with a threshold of 0.5.
  EXPECT_EQ(threshold, 0.5f);
  // Without alignment the detector returns rectangles and scores, but no landmarks.
  EXPECT_EQ(cv_face_detect_disable_alignment(detector.handle, 1), CV_OK);
  Faces all;
  ASSERT_EQ(all.Detect(detector.handle, photo.image), CV_OK);
  // All four faces have to pass the threshold of 0.5, since their scores serve as the reference
  // below.
  ASSERT_EQ(all.count, 4);

  EXPECT_EQ(cv_face_detect_set_threshold(detector.handle, 0), CV_E_INVALID_ARGUMENT);
  // The results are sorted by falling score, and a score equal to the threshold still passes. With
  // the third score as the limit, three faces stay and the fourth is dropped.
  EXPECT_EQ(cv_face_detect_set_threshold(detector.handle, all[2].score), CV_OK);
  EXPECT_EQ(cv_face_detect_get_threshold(detector.handle, &threshold), CV_OK);
  EXPECT_EQ(threshold, all[2].score);
  // The same handle is switched from rectangles alone back to landmarks, and the new threshold has
  // to outlast both changes.
  for (const bool rectangles_alone : {true, false}) {
    EXPECT_EQ(cv_face_detect_disable_alignment(detector.handle, rectangles_alone), CV_OK);
    Faces sure;
    ASSERT_EQ(sure.Detect(detector.handle, photo.image), CV_OK);
    ASSERT_EQ(sure.count, 3);
    for (int i = 0; i < 3; ++i) {
      // Alignment may move a rectangle, which is why its sides have a tolerance, but it must leave
      // the score exactly as it was.
      EXPECT_EQ(sure[i].score, all[i].score);
      EXPECT_EQ(sure[i].landmarks.count, rectangles_alone ? 0 : 106);
      EXPECT_NEAR(sure[i].rect.left, all[i].rect.left, 15);
      EXPECT_NEAR(sure[i].rect.top, all[i].rect.top, 15);
    }
  }
  EXPECT_EQ(cv_face_detect_set_threshold(detector.handle, 0.99f), CV_OK);
  Faces none;
  EXPECT_EQ(none.Detect(detector.handle, photo.image), CV_OK);
  EXPECT_EQ(none.count, 0);
  EXPECT_EQ(none.faces, nullptr);
}

TEST(Detector, RefusesBadArguments) {
  Detector detector(kFast);
  // This address is no handle, only a value to recognise: a failed creation must leave the
  // caller's variable as it was.
  cv_handle_t untouched = &detector;
  EXPECT_EQ(cv_face_create_detector(nullptr, nullptr, 0), CV_E_INVALID_ARGUMENT);
  EXPECT_LT(cv_face_create_detector(&untouched, __FILE__, 0), 0);
  EXPECT_LT(cv_face_create_detector(&untouched, "/nowhere", 0), 0);
  EXPECT_EQ(untouched, &detector);

  const cv_image_t& good = Portrait().image;
  // The marker lies on the stack and must never be released. If it is still in faces after a call,
  // the output was not written.
  cv_face_result_t marker{}, *faces = nullptr;
  int count = 0;
  // A width or stride of 0 is refused before the outputs are touched, while the later checks find
  // them already reset to null and 0. In "short rows" 512 pixels of three bytes need 1536 bytes,
  // one more than the stride. In "odd rows" 511 rows cannot be halved for the chroma.
  const struct {
    const char* name;
    cv_pixel_format format;
    int width, height, stride;
    cv_result_t result;
    bool cleared;  // nothing is left that could be released a second time
  } cases[] = {{"no width", CV_PIX_FMT_RGB888, 0, 512, 1536, CV_E_INVALID_ARGUMENT, false},
               {"no stride", CV_PIX_FMT_RGB888, 512, 512, 0, CV_E_INVALID_ARGUMENT, false},
               {"short rows", CV_PIX_FMT_RGB888, 512, 8, 1535, CV_E_INVALID_ARGUMENT, true},
               {"odd rows", CV_PIX_FMT_NV21, 512, 511, 512, CV_E_MODEL_FAILED, true},
               {"format", static_cast<cv_pixel_format>(15), 8, 8, 8, CV_E_INVALID_PIXEL_FORMAT, true},
               {"format 11", CV_PIX_FMT_PIX64, 8, 8, 64, CV_E_INVALID_PIXEL_FORMAT, true},
               {"padded planes", CV_PIX_FMT_YUV420P, 8, 8, 12, CV_E_OPERATION_FAILED, true}};
  for (const auto& row : cases) {
    // Each case starts from the marker and 7 again, as the one before may have cleared them.
    faces = &marker;
    count = 7;
    EXPECT_EQ(
        cv_face_detect(detector.handle, good.data, row.format, row.width, row.height, row.stride, 1, &faces, &count),
        row.result)
        << row.name;
    EXPECT_EQ(faces, row.cleared ? nullptr : &marker) << row.name;
    EXPECT_EQ(count, row.cleared ? 0 : 7) << row.name;
  }
  EXPECT_EQ(cv_face_detect(nullptr, good.data, CV_PIX_FMT_RGB888, 8, 8, 24, 1, &faces, &count), CV_E_INVALID_HANDLE);
  EXPECT_EQ(cv_face_detect(detector.handle, nullptr, CV_PIX_FMT_RGB888, 8, 8, 24, 1, &faces, &count),
            CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_face_detect(detector.handle, good.data, CV_PIX_FMT_RGB888, 8, 8, 24, 1, nullptr, &count),
            CV_E_INVALID_ARGUMENT);
  // Null must be accepted here, even with a count of 3, because the destructors of Detector and
  // Faces pass it on after a failure.
  cv_face_destroy_detector(nullptr);
  cv_face_release_detector_result(nullptr, 3);
  EXPECT_EQ(cv_face_rect_align21p(detector.handle, good.data, CV_PIX_FMT_RGB888, 8, 8, 24, {}, &marker),
            CV_E_INVALID_ARGUMENT);
  // This function reports the missing model before it looks at its arguments, all of which are
  // empty here.
  EXPECT_EQ(cv_face_get_face_pose(nullptr, 0, nullptr), CV_E_MODEL_MISSING);
}

TEST(Detector, TwoThreadsFindWhatOneFinds) {
  // The rectangles start as zeros, and each thread writes only to its own element, so no lock is
  // needed. The vector must not grow while the threads hold references into it.
  std::vector<cv_rect_t> rects(2);
  std::vector<std::thread> threads;
  for (cv_rect_t& rect : rects)
    threads.emplace_back([&rect] {
      // Each thread has a detector of its own; only the photo is shared.
      Detector detector(kFast);
      Faces found;
      if (found.Detect(detector.handle, Portrait().image) == CV_OK && found.count == 1) rect = found[0].rect;
    });
  for (std::thread& thread : threads) thread.join();
  // A thread that failed leaves zeros. If both did, the comparison below would pass, so one
  // rectangle is checked first.
  EXPECT_GT(rects[0].right, 0);
  // The same input has to give the same bits, so there is no tolerance.
  EXPECT_EQ(std::memcmp(&rects[0], &rects[1], sizeof(cv_rect_t)), 0);
}
