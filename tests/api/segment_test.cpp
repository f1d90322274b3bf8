// Masks of mouths, from packages whose networks can be followed by hand.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "api/guard.h"
#include "api/segmenter.h"
#include "image/cimage/test_image.h"

namespace {

// The network returns the outline of the lips.
constexpr char kLips[] =
    "input data 1 1 32 32\ninput lips 1 1 32 32\nkernel VRK3.fp32.relu map lips\nkernel VRK3.fp32.relu rest data\n"
    "output map rest\n";

// A mouth of 16 pixels: with "crop_ratio" 2 the crop covers 32 x 32 pixels from (34, 24) on.
void OpenMouth(StageFace& face, float x = 50, float y = 40, float width = 16) {
  // Only the corners 84 and 90 and the lip middles 87 and 93 are set. The larger side of their box
  // decides the size of the square crop, here the width, as the mouth is only 8 pixels high.
  face.points[84] = {x - width / 2, y, 0};
  face.points[90] = {x + width / 2, y, 0};
  face.points[87] = {x, y - 4, 0};
  face.points[93] = {x, y + 4, 0};
}

// Black on the left of column 50, white from there on.
struct Frame : TestImage {
  // The buffer has half as many bytes again as the first plane needs, which gives NV21 room for
  // its chroma. These bytes keep the value 128, which is neutral, so the picture is grey in each
  // format.
  explicit Frame(cv_pixel_format format, int channels = 1)
      : TestImage(format, 100, 80, Bytes(size_t(channels) * 100 * 80 * 3 / 2, 128), 100 * channels) {
    // i / channels % 100 is the column: with three channels byte 149 belongs to column 49 and
    // becomes 0, byte 150 belongs to column 50 and becomes 255.
    for (int i = 0; i < 100 * 80 * channels; ++i) bytes[i] = i / channels % 100 < 50 ? 0 : 255;
  }
};

}  // namespace

TEST(Segmentation, PutsTheMaskWhereTheMouthIs) {
  Segmenter segmenter(kBrightMouth, R"({"crop_ratio": 2, "occ_threshold": [0.25, 0.75]})");
  ASSERT_EQ(segmenter.result, CV_OK);
  float thresholds[2] = {};
  EXPECT_EQ(cv_face_segment_get_mask_threshold(segmenter.handle, &thresholds[0], &thresholds[1]), CV_OK);
  EXPECT_EQ(thresholds[0], 0.25f);
  EXPECT_EQ(thresholds[1], 0.75f);
  StageFace face, wide;
  OpenMouth(face);
  // A mouth 24 pixels wide around (62, 45) gives a crop of 48 x 48 from (62 - 24, 45 - 24) = (38,
  // 21) on, so one call returns masks of two sizes.
  OpenMouth(wide, 62, 45, 24);
  const cv_face_result_t faces[] = {face.record, wide.record};
  for (Frame frame :
       {Frame(CV_PIX_FMT_GRAY8), Frame(CV_PIX_FMT_NV21), Frame(CV_PIX_FMT_BGR888, 3), Frame(CV_PIX_FMT_RGBA8888, 4)}) {
    SCOPED_TRACE(frame.pixel_format);
    // The call gets a pointer to the caller's header, and the pixel format in it must be the same
    // afterwards.
    const cv_image_t before = frame;
    Segments found(2);
    ASSERT_EQ(cv_face_segment_process(segmenter.handle, &frame, faces, 2, &found.segments), CV_OK);
    EXPECT_EQ(frame.pixel_format, before.pixel_format);
    for (int i : {0, 1}) {
      EXPECT_EQ(found[i].offset_x, i == 0 ? 34 : 38);
      EXPECT_EQ(found[i].offset_y, i == 0 ? 24 : 21);
      EXPECT_EQ(found[i].mouth_score, 0);
      EXPECT_EQ(found[i].mask_threshold[0], 0.25f);
      EXPECT_EQ(found[i].mask_threshold[1], 0.75f);
      const cv_image_t& mask = *found[i].mask;
      EXPECT_EQ(mask.pixel_format, uint32_t{CV_PIX_FMT_GRAY8});
      EXPECT_EQ(mask.width, i == 0 ? 32 : 48);
      EXPECT_EQ(mask.height, mask.width);
      EXPECT_EQ(mask.stride, mask.width);
    }
    // A quarter of the wide crop is black, so that the rest lies sqrt(1 / 3) deviations above the mean.
    EXPECT_EQ(found.At(1, 9, 20), 0);
    // 255 * sqrt(1 / 3) is 147.2.
    EXPECT_NEAR(found.At(1, 20, 20), 147, 1);
    // The white half is 127.5 above the mean, and the deviation is 127.5 * sqrt(256 / 255).
    for (int y : {0, 1, 17, 29}) {
      EXPECT_EQ(found.At(0, 0, y), 0);
      EXPECT_EQ(found.At(0, 14, y), 0);
      EXPECT_EQ(found.At(0, 15, y), 127);
      EXPECT_EQ(found.At(0, 16, y), 254);
      EXPECT_EQ(found.At(0, 29, y), 254);
      EXPECT_EQ(found.At(0, 30, y), 255);  // outside the map
    }
    // Row 30 is outside the map as well, so even the black side has the filling value 255 there.
    EXPECT_EQ(found.At(0, 0, 30), 255);
  }
}

TEST(Segmentation, ShowsTheNetworkTheLips) {
  Segmenter segmenter(kLips, R"({"use_mask": true, "crop_ratio": 2, "occ_threshold": "none"})");
  ASSERT_EQ(segmenter.result, CV_OK);
  float thresholds[2] = {};
  EXPECT_EQ(cv_face_segment_get_mask_threshold(segmenter.handle, &thresholds[0], &thresholds[1]), CV_OK);
  // A threshold that is not a pair of numbers is no error: both values fall back to 0.5.
  EXPECT_EQ(thresholds[0], 0.5f);
  EXPECT_EQ(thresholds[1], 0.5f);

  const Frame frame(CV_PIX_FMT_GRAY8);
  // Lists of 106 and of 282 points number the lips differently, but the same outline has to come
  // out of both.
  for (int count : {106, 282}) {
    SCOPED_TRACE(count);
    StageFace face(count);
    OpenMouth(face);
    // Lips 8 pixels high with a gap of 8 between them; corners at the sides of the mouth.
    const auto arc = [&](int first, int last, float from, float to, float y) {
      // Spreads the points from first to last evenly along row y. If last is the smaller number
      // the list is walked backwards: arc(103, 101, 42, 58, 44) puts 103 at x = 42, 102 at 50 and
      // 101 at 58.
      const int n = std::abs(last - first), step = first < last ? 1 : -1;
      for (int i = 0; i <= n; ++i) face.points[first + i * step] = {from + (to - from) * float(i) / float(n), y, 0};
    };
    if (count == 106) {
      // The four rows are the upper and lower edge of the upper lip, 28 and 36, and those of the
      // lower lip, 44 and 52. The corners 84 and 90 stay at y = 40, where OpenMouth put them.
      arc(85, 89, 42, 58, 28);
      arc(96, 100, 42, 58, 36);
      arc(103, 101, 42, 58, 44);
      arc(91, 95, 58, 42, 52);
      face.points[87].y = 28;  // also a corner of the box around the mouth, 24 pixels high
      face.points[93].y = 52;
    } else {
      arc(107, 121, 42, 58, 28);
      arc(123, 139, 42, 58, 36);
      arc(140, 154, 42, 58, 44);
      arc(169, 155, 42, 58, 52);
      // In the dense list the corners of the lips are points of their own, 106 and 122.
      face.points[106] = {42, 40, 0};
      face.points[122] = {58, 40, 0};
      // The box around the mouth comes from points 84, 87, 90 and 93 in this list too, so it has
      // to be made 24 pixels high here as well.
      face.points[87].y = 28;
      face.points[93].y = 52;
    }
    Segments found(1);
    ASSERT_EQ(cv_face_segment_process(segmenter.handle, &frame, &face.record, 1, &found.segments), CV_OK);
    // The crop covers 48 pixels from (26, 16) on.
    ASSERT_EQ(found[0].mask->width, 48);
    EXPECT_EQ(found[0].offset_x, 26);
    // Mask pixel (24, 16) is picture pixel (50, 32), in the middle of the upper lip. In the same
    // way the next ones are (50, 48) in the lower lip, (50, 40) in the gap, (50, 19) above the
    // mouth and (29, 32) to the left of it.
    EXPECT_EQ(found.At(0, 24, 16), 255);  // upper lip
    EXPECT_EQ(found.At(0, 24, 32), 255);  // lower lip
    EXPECT_EQ(found.At(0, 24, 24), 0);    // between them
    EXPECT_EQ(found.At(0, 24, 3), 0);
    EXPECT_EQ(found.At(0, 3, 16), 0);
  }
}

TEST(Segmentation, RefusesWhatItCannotCutOut) {
  Segmenter segmenter(kBrightMouth, R"({"crop_ratio": 2})");
  ASSERT_EQ(segmenter.result, CV_OK);
  Frame frame(CV_PIX_FMT_GRAY8);
  StageFace good, no_mouth, short_list(105), dense_list(200), turned;
  // no_mouth is left out on purpose: all its points stay at (50, 40), so its mouth has no size.
  for (StageFace* face : {&good, &short_list, &dense_list, &turned}) OpenMouth(*face);
  std::fill_n(turned.extra.affine_mat, 9, 0.f);  // a record that never had a crop
  StageFace nowhere;
  OpenMouth(nowhere, std::numeric_limits<float>::quiet_NaN());
  StageFace endless;
  OpenMouth(endless);
  // The mouth now reaches from x = 42 to 20000. This is refused as a bad argument, unlike a
  // position that is not a number, which makes the operation fail.
  endless.points[90].x = 20000;
  cv_face_result_t bare{};

  // Only the header is copied and changed. The pixels are still those of frame, which stays good
  // for the other cases.
  const auto with = [&](auto change) {
    cv_image_t image = frame;
    change(image);
    return image;
  };
  const cv_image_t unknown = with([](auto&image) { image.pixel_format = 99; }),
                   narrow = with([](auto&image) { image.stride = 99; }),
                   empty = with([](auto&image) { image.height = 0; }),
                   missing = with([](auto&image) { image.data = nullptr; }),
                   far = with([](auto&image) { image.device = CV_DEVICE_CUDA; });
  // Each row spoils one thing and leaves the rest good, so the result can be put down to that one
  // check. A stride of 99, for example, is one byte short for 100 grey pixels.
  const struct {
    const char* name;
    const cv_image_t* image;
    const cv_face_result_t* face;
    int count;
    cv_result_t result;
  } cases[] = {
      {"no image", nullptr, &good.record, 1, CV_E_INVALID_ARGUMENT},
      {"no face", &frame, nullptr, 1, CV_E_INVALID_ARGUMENT},
      {"no count", &frame, &good.record, 0, CV_E_INVALID_ARGUMENT},
      {"format", &unknown, &good.record, 1, CV_E_INVALID_PIXEL_FORMAT},
      {"short rows", &narrow, &good.record, 1, CV_E_INVALID_ARGUMENT},
      {"no rows", &empty, &good.record, 1, CV_E_INVALID_ARGUMENT},
      {"no pixels", &missing, &good.record, 1, CV_E_INVALID_ARGUMENT},
      {"device", &far, &good.record, 1, CV_E_INVALID_ARGUMENT},
      {"no extra record", &frame, &bare, 1, CV_E_INVALID_ARGUMENT},
      {"105 points", &frame, &short_list.record, 1, CV_E_INVALID_ARGUMENT},
      {"200 points", &frame, &dense_list.record, 1, CV_E_INVALID_ARGUMENT},
      {"closed in one point", &frame, &no_mouth.record, 1, CV_E_OPERATION_FAILED},
      {"no crop", &frame, &turned.record, 1, CV_E_OPERATION_FAILED},
      {"no position", &frame, &nowhere.record, 1, CV_E_OPERATION_FAILED},
      {"no end", &frame, &endless.record, 1, CV_E_INVALID_ARGUMENT},
  };
  cv_face_segment_t marker{}, *segments = &marker;
  for (const auto& row : cases) {
    // A good face before, so that there is a result that could come back.
    Segments before(1);
    EXPECT_EQ(cv_face_segment_process(segmenter.handle, &frame, &good.record, 1, &before.segments), CV_OK);
    EXPECT_EQ(cv_face_segment_process(segmenter.handle, row.image, row.face, row.count, &segments), row.result)
        << row.name;
    // After a failure the output pointer must be the one the caller passed in, neither null nor an
    // earlier result.
    EXPECT_EQ(segments, &marker) << row.name;
  }
  const cv_face_result_t both[] = {good.record, bare};
  // One bad face makes the whole call fail; the mask of the good one before it is not handed out.
  EXPECT_EQ(cv_face_segment_process(segmenter.handle, &frame, both, 2, &segments), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(segments, &marker);

  // A handle of another kind has to be told apart from a segmenter. It lives on the stack, so the
  // destroy call below must leave it alone.
  HandleBase tracker(HandleKind::kTracker);
  float threshold = 7;
  for (cv_handle_t handle : {cv_handle_t{}, cv_handle_t{&tracker}}) {
    EXPECT_EQ(cv_face_segment_process(handle, &frame, &good.record, 1, &segments), CV_E_INVALID_ARGUMENT);
    EXPECT_EQ(cv_face_segment_get_mask_threshold(handle, &threshold, &threshold), CV_E_INVALID_HANDLE);
    cv_face_destroy_segment(handle);
  }
  EXPECT_EQ(cv_face_segment_process(segmenter.handle, &frame, &good.record, 1, nullptr), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_face_segment_get_mask_threshold(segmenter.handle, &threshold, nullptr), CV_E_INVALID_ARGUMENT);
  // The getter must not write the first value when the pointer for the second is null, nor write
  // anything for a wrong handle.
  EXPECT_EQ(threshold, 7);
  cv_face_segment_release(nullptr, 1);
  // With a count of 0 the marker, which was never allocated, must not be freed.
  cv_face_segment_release(&marker, 0);
}

TEST(Segmentation, RefusesPackagesThatDoNotServe) {
  int marker = 0;
  cv_handle_t handle = &marker;
  EXPECT_EQ(cv_face_segment_create_handle(nullptr, "/nowhere"), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_face_segment_create_handle(&handle, nullptr), CV_E_INVALID_ARGUMENT);
  EXPECT_LT(cv_face_segment_create_handle(&handle, "/nowhere"), 0);
  EXPECT_LT(cv_face_segment_create_handle(&handle, __FILE__), 0);
  // None of the failed calls may have written to the handle.
  EXPECT_EQ(handle, &marker);
  // The input shape has to start with 1 1: a batch of 2 and an input of two channels are both
  // refused, though the networks themselves compile.
  const char *batch = "input data 2 1 8 8\nkernel VRK3.fp32.relu map data\noutput map\n",
             *pairs = "input data 1 2 8 8\nkernel VRK3.fp32.relu map data\noutput map\n";
  // The network is good here, and the settings are not JSON.
  EXPECT_EQ(Segmenter(kBrightMouth, "no settings").result, CV_E_MODEL_FAILED);
  EXPECT_EQ(Segmenter(batch, "{}").result, CV_E_MODEL_FAILED);
  EXPECT_EQ(Segmenter(pairs, "{}").result, CV_E_MODEL_FAILED);
}
