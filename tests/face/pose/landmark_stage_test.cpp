/*
 * Checks the stages that refine the irises and the mouth of a face, and the one that makes a mask
 * of the mouth. Package wraps a played network and its JSON settings into a model package; a stage
 * takes these in Init or in its create function. On each call the stage cuts a crop out of the
 * frame around the given landmarks, shows it to the network and brings the answer back to the
 * image. Ramp and Slopes have colours that follow from the position, so the pixels the network
 * sees tell where the crop lies.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "base/logged.h"
#include "face/played_package.h"
#include "face/pose/iris_stage.h"
#include "face/pose/mouth_stage.h"
#include "face/slopes.h"

namespace {

using Blobs = FakeNet::Blobs;

// The outputs are declared with four values per face, which is two points. A null `run` will do
// for tests that never get as far as running the network. Callbacks that capture by reference need
// their variables to outlive the stage.
std::unique_ptr<protector::ModelLoader> Package(const char* net, const std::string& settings, int channels,
                                                std::function<Blobs(FakeNet&, const Blobs&)> run, int side = 10,
                                                int height = 0) {
  return PlayedPackage("param", settings, net, [=] { return new PlayedNet(channels, side, {4}, run, height); });
}

// A gray ramp to the right: the value of a pixel is its column.
struct Ramp : TestImage {
  // The largest column is 199, so a byte holds each value without wrapping.
  Ramp() : TestImage(CV_PIX_FMT_GRAY8, 200, 100, Bytes(200 * 100), 200) {
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>(i % 200);
  }
};

// The extra landmarks point into the vector of this object and own nothing. Copying a Face or
// resizing its points leaves that pointer behind, so it has to be set again. The matrix starts as
// the identity: points are given in pixels of the image.
struct Face {
  Face() : points(106) {
    extra.points = points.data();
    extra.count = 106;
    for (int i : {0, 4, 8}) extra.affine_mat[i] = 1;
  }
  // A mouth 20 pixels wide.
  void MoveMouth(float x, float y) {
    // The lips get the same height, so the mouth is 0 high and its width of 20 alone sets the size
    // of the crop.
    points[84] = {x - 10, y, 0};
    points[90] = {x + 10, y, 0};
    points[87].y = points[93].y = y;
  }
  std::vector<cv_point3_t> points;
  cv_extra_landmarks_t extra{};
};

}  // namespace

TEST(IrisStage, BendsScoresAtTheThreshold) {
  // The expected values agree with a line that is bent at the threshold, where it reaches 0.8. For
  // a threshold of 0.5, 0.25 becomes 0.25 / 0.5 * 0.8 = 0.4, and 0.75 becomes 0.8 + 0.25 / 0.5 *
  // 0.2 = 0.9. Without a threshold, or with 1, scores stay as they are.
  const struct {
    const char* settings;
    std::vector<float> scores;  // two values for each eye
    float left, right;
  } cases[] = {{"{}", {0.25f, 0, 0.9f, 0}, 0.25f, 0.9f},
               {R"({"iris_thr_": 0.5})", {0.25f, 0, 0.75f, 0}, 0.4f, 0.9f},
               {R"({"iris_thr_": 1})", {0.25f, 0, 0.9f, 0}, 0.25f, 0.9f},
               {"{}", {0.25f, 0.5f}, 0, 0}};  // too short
  for (const auto& row : cases) {
    kvsdk::AlignmentLandmarkBase* stage = nullptr;
    const auto package = Package("align", row.settings, 1, [&](FakeNet&, const Blobs& inputs) {
      EXPECT_EQ(inputs[0].shape, (protector::ShadowBlob::shape_t{2, 1, 10, 10}));
      // The four numbers of a row are two per eye, and the first of them is the score. The last
      // row leaves one per eye, which gives scores of 0 but no error.
      return Blobs{Blob({2, 4, 1, 1}), Blob({2, static_cast<int>(row.scores.size()) / 2, 1, 1}, row.scores)};
    });
    ASSERT_EQ(cv_common_alignment_landmark_iris_create(package.get(), &stage), CV_OK);
    const std::unique_ptr<kvsdk::AlignmentLandmarkBase> owner(stage);
    Ramp frame;
    Face face;
    face.points[74] = face.points[77] = {50, 50, 0};
    cv_landmark_result_t result{};
    ASSERT_EQ(cv_common_alignment_iris_align(stage, &frame, &face.extra, 0, &result), CV_OK);
    EXPECT_EQ(result.count, 4);
    EXPECT_NEAR(result.point_score, row.left, 1e-6) << row.settings;
    EXPECT_NEAR(result.aux1, row.right, 1e-6) << row.settings;
    ReleaseLandmarks(result);
  }
}

TEST(IrisStage, SeesEachEyeInASquareOfItsOwn) {
  Face face;
  auto& points = face.points;
  // The left eye is wider than its brow is high: its square has 30 units from (35, 25) on. The right one lies under a
  // high brow: 60 units from (70, 20) on, and it is seen in a mirror.
  points[74] = {50, 40, 0};
  points[77] = {100, 50, 0};
  points[55].x = 60;
  points[58].x = 80;
  points[35].y = 30;
  points[40].y = -10;
  // A unit is half a pixel, with an offset: the left square begins at (35 + 20) / 2 = 27.5 and (25
  // + 10) / 2 = 17.5, and its 30 units are 15 pixels, or 1.5 for each of the 10 pixels of the
  // crop. The right one spans 45 to 75 and is walked from 75 in steps of -3 because of the mirror.
  const float to_units[] = {2, 0, -20, 0, 2, -10, 0, 0, 1};  // from the image
  std::ranges::copy(to_units, face.extra.affine_mat);
  const struct {
    float left, top, right, down;  // of the square, and from pixel to pixel of the crop
  } squares[] = {{27.5f, 17.5f, 1.5f, 1.5f}, {75, 15, -3, 3}};

  std::vector<float> seen;
  constexpr char kSettings[] = R"({"normalize":"static","norm_mean":[10,20,30],"norm_std":[1,2,4]})";
  const auto package = Package("align", kSettings, 3, [&](FakeNet&, const Blobs& inputs) {
    seen = Values(inputs[0]);
    // Two points for each eye, in pixels of its crop. They are whole numbers so that the test can
    // look up the very pixel they name.
    return Blobs{Blob({2, 4, 1, 1}, {2, 3, 7, 5, 1, 4, 6, 2})};
  });
  kvsdk::AlignmentLandmarkIris stage;
  ASSERT_TRUE(stage.Init(*package));
  const Slopes frame;
  cv_landmark_result_t result{};
  ASSERT_EQ(cv_common_alignment_iris_align(&stage, &frame, &face.extra, 0, &result), CV_OK);
  ASSERT_EQ(result.count, 4);
  const float expected[][2] = {{2, 3}, {7, 5}, {1, 4}, {6, 2}};
  for (int i = 0; i < 4; ++i) {
    const auto& [left, top, right, down] = squares[i / 2];
    const auto& [u, v] = expected[i];
    const float x = left + right * u, y = top + down * v;
    EXPECT_NEAR(result.points[i].x, x, 1e-3) << i;
    EXPECT_NEAR(result.points[i].y, y, 1e-3) << i;
    for (int plane : {0, 1, 2}) {
      // The input holds two eyes of three planes with 100 values each, row by row.
      const float value = seen[(i / 2 * 3 + plane) * 100 + static_cast<int>(10 * v + u)];
      // Undoes the normalization: the deviations 1, 2, 4 are 1 << plane and the means 10, 20, 30
      // are 10 * (plane + 1). The tolerance of 1 leaves room for rounding.
      EXPECT_NEAR(value * (1 << plane) + 10 * static_cast<float>(plane + 1), Slopes::Colour(plane, x, y), 1) << i;
    }
  }
  const float before = result.points[0].x;
  ReleaseLandmarks(result);
  points[74].x += 0.1f;  // the crops follow every move
  ASSERT_EQ(cv_common_alignment_iris_align(&stage, &frame, &face.extra, 0, &result), CV_OK);
  EXPECT_NE(result.points[0].x, before);
  ReleaseLandmarks(result);
}

TEST(IrisStage, NetworksOfBytesGetAnInputForEachEye) {
  Face face;
  face.points[55].x = 60;
  face.points[58].x = 140;
  face.points[74] = {70, 50, 0};  // squares of 20 pixels
  face.points[77] = {130, 50, 0};
  face.points[35].y = face.points[40].y = 50;
  const auto package = Package("align", R"({"is_int8":true})", 1, [](auto&, const auto& inputs) {
    EXPECT_EQ(inputs.size(), 2u);
    // Pixels of the crop are 2 wide in the image. The left square starts at 60, so pixel 5 shows
    // column 60 + 10 = 70; the mirrored right one starts at 140 and shows 140 - 10 = 130.
    EXPECT_EQ(inputs[0].data.get()[5], 70);
    EXPECT_EQ(inputs[1].data.get()[5], 130);
    // The answer has no scores at all, and the call must still succeed.
    return Blobs{Blob({2, 4, 1, 1})};
  });
  kvsdk::AlignmentLandmarkIris stage;
  ASSERT_TRUE(stage.Init(*package));
  const Ramp frame;
  cv_landmark_result_t result{};
  EXPECT_EQ(cv_common_alignment_iris_align(&stage, &frame, &face.extra, 0, &result), CV_OK);
  ReleaseLandmarks(result);
}

TEST(IrisStage, SaysWhyItRefusesAnImage) {
  kvsdk::AlignmentLandmarkIris stage;
  // The network has nothing to run: the format of the image has to be refused before it is asked.
  ASSERT_TRUE(stage.Init(*Package("align", "{}", 1, nullptr)));
  const TestImage frame(CV_PIX_FMT_NV21, 2, 2, Bytes(6));
  Face face;
  cv_landmark_result_t result{};
  EXPECT_THAT(LoggedBy([&] {
                EXPECT_EQ(cv_common_alignment_iris_align(&stage, &frame, &face.extra, 0, &result),
                          CV_E_INVALID_PIXEL_FORMAT);
              }),
              testing::HasSubstr(
                  "AlignmentLandmarkBase only can process GRAY8, RGB888, RGBA8888, BGR888, BGRA8888 format image!"));
}

TEST(IrisStage, KeepsAFlag) {
  kvsdk::AlignmentLandmarkIris stage;
  EXPECT_EQ(cv_common_alignment_landmark_iris_set_flag(nullptr, 7), CV_E_INVALID_HANDLE);
  EXPECT_EQ(cv_common_alignment_landmark_iris_set_flag(&stage, 7), CV_OK);
  EXPECT_EQ(stage.input_flag, 7u);
}

TEST(LandmarkStage, RefusesSettingsThatDoNotFit) {
  // The logged texts are pieces of the conditions that the stage checks, so rewording such a
  // condition breaks this test. An empty text fits any log. Text that is not JSON counts as
  // settings without entries, and the list of means must be as long as the network has channels.
  const struct {
    const char* settings;
    int channels;
    bool serves;
    const char* logged = "";
  } cases[] = {{"{}", 1, true},
               {"{}", 2, false, "WarpPerspective_Align only can process 1 or 3 channels"},
               {"no settings", 1, true},
               {R"({"interpolate": "nearest", "normalize": "standard"})", 3, true},
               {R"({"interpolate": "cubic"})", 1, false, R"(json["interpolate"].string_value()=="bilinear"||)"},
               {R"({"normalize": "other"})", 1, false, R"(=="standard"|| json["normalize"])"},
               {R"({"normalize": "static", "norm_mean": [1], "norm_std": [1]})", 1, true},
               {R"({"normalize": "static", "norm_mean": [1, 2, 3], "norm_std": [1, 2, 3]})", 1, false,
                "model_channels_==norm_mean.size()"},
               {R"({"normalize": "static"})", 1, false, R"(!json["norm_std"].is_null())"},
               {R"({"is_int8": true})", 1, true},
               {R"({"is_int16": true})", 3, false}};
  for (const auto& row : cases) {
    kvsdk::AlignmentLandmarkMouth stage;
    bool serves = false;
    const std::string log =
        LoggedBy([&] { serves = stage.Init(*Package("align", row.settings, row.channels, nullptr)); });
    EXPECT_EQ(serves, row.serves) << row.settings << row.channels;
    EXPECT_THAT(log, testing::HasSubstr(row.logged));
  }
}

TEST(MouthStage, KeepsItsCropWhileTheMouthHardlyMoves) {
  float first = 0;
  const auto package = Package("align", R"({"is_int16": true})", 1, [&](FakeNet&, const Blobs& inputs) {
    EXPECT_EQ(inputs[0].element_type, sdk_cv::ELEMENT_TYPE_INT16);
    first = reinterpret_cast<const int16_t*>(inputs[0].data.get())[0];
    // Two points of the crop, its corner and its middle. With a scale of 30 / 10 = 3 the second
    // lies 15 pixels further on.
    return Blobs{Blob({1, 4, 1, 1}, {0, 0, 5, 5})};
  });
  kvsdk::AlignmentLandmarkMouth stage;
  ASSERT_TRUE(stage.Init(*package));
  Ramp frame;
  Face face;
  // Each key keeps a crop of its own. Key 7 is cut at 100 and still used at 100.2, although key 8
  // was served in between; a move of 1.5 cuts it anew. Key -1 neither uses nor replaces a kept
  // crop: it gives 89.2 for 104.2, while key 7 stays at the 89 it had from 104.
  const struct {
    float x;
    int key;
    float left;  // edge of the crop of 30 pixels
  } steps[] = {{100, 7, 85}, {150, 8, 135}, {100.2f, 7, 85},     {101.5f, 7, 86.5f},
               {104, 7, 89}, {104, 8, 89},  {104.2f, -1, 89.2f}, {104.2f, 7, 89}};
  for (const auto& step : steps) {
    face.MoveMouth(step.x, 50);
    cv_landmark_result_t result{};
    ASSERT_TRUE(stage.Align(&frame, &face.extra, step.key, &result));
    ASSERT_EQ(result.count, 2);
    EXPECT_NEAR(result.points[0].x, step.left, 1e-3) << step.x;
    EXPECT_NEAR(result.points[1].x, step.left + 15, 1e-3);
    EXPECT_NEAR(result.points[1].y, 50, 1e-3);
    EXPECT_NEAR(first, step.left, 1.01);
    ReleaseLandmarks(result);
  }
  cv_landmark_result_t result{};
  stage.SetRegionParameters(21, 1.5f);
  // With these region parameters the stage has to refuse by returning false, not by an exception.
  EXPECT_FALSE(stage.Align(&frame, &face.extra, 7, &result));
}

TEST(MouthStage, NetworksOfBytesSeeThePixels) {
  const auto package =
      Package("align", R"({"is_int8":true,"normalize":"standard"})", 1, [&](auto&, const auto& inputs) {
        EXPECT_EQ(inputs[0].element_type, sdk_cv::ELEMENT_TYPE_UINT8);
        // Networks of bytes get the plain pixel even though the settings ask for normalization:
        // the crop starts at 85, so pixel 5 shows column 85 + 5 * 3 = 100.
        EXPECT_NEAR(inputs[0].data.get()[5], 100, 1);
        return Blobs{Blob({1, 4, 1, 1})};
      });
  kvsdk::AlignmentLandmarkMouth stage;
  ASSERT_TRUE(stage.Init(*package));
  const Ramp frame;
  Face face;
  face.MoveMouth(100, 50);
  cv_landmark_result_t result{};
  EXPECT_TRUE(stage.Align(&frame, &face.extra, -1, &result));
  ReleaseLandmarks(result);
}

TEST(MouthStage, CutsOutTheMouthByItsLongerSide) {
  Face face;
  // The corners of the mouth lie at a height of 7 on purpose: the expected middle comes from the
  // lips alone, points 87 and 93.
  face.points[84] = {30, 7, 0};
  face.points[90] = {50, 7, 0};
  const auto package = Package("align", "{}", 1, [&](FakeNet&, const Blobs&) {
    // Opposite corners of the crop; 10 is the edge behind its last pixel.
    return Blobs{Blob({1, 4, 1, 1}, {0, 0, 10, 10})};
  });
  kvsdk::AlignmentLandmarkMouth stage;
  ASSERT_TRUE(stage.Init(*package));
  const Ramp frame;
  // The mouth is 20 wide. With lips 30 apart the height decides and the crop is 1.5 * 30 = 45
  // pixels; with lips 10 apart the width decides and it is 30.
  for (const auto& [lower_lip, size] : {std::pair{60.f, 30.f}, {40.f, 20.f}}) {
    face.points[87].y = 30;
    face.points[93].y = lower_lip;
    cv_landmark_result_t result{};
    ASSERT_TRUE(stage.Align(&frame, &face.extra, -1, &result));
    const float middle = (30 + lower_lip) / 2, half = 1.5f * size / 2;
    EXPECT_NEAR(result.points[0].x, 40 - half, 1e-3);
    EXPECT_NEAR(result.points[0].y, middle - half, 1e-3);
    EXPECT_NEAR(result.points[1].x, 40 + half, 1e-3);
    EXPECT_NEAR(result.points[1].y, middle + half, 1e-3);
    ReleaseLandmarks(result);
  }
}

TEST(MouthMask, ShowsTheNetworkWhereTheLipsAre) {
  std::vector<float> lips;
  const auto package = Package(
      "segmentation", R"({"crop_ratio":1,"use_mask":true,"occ_threshold":[0.25,0.75]})", 1,
      [&](FakeNet&, const Blobs& inputs) {
        EXPECT_EQ(inputs.size(), 2u);
        lips = Values(inputs[1]);
        return Blobs{Blob({1, 1, 40, 40})};
      },
      40);
  kvsdk::AlignmentLandmarkMouthMask stage;
  ASSERT_TRUE(stage.Init(*package));
  float first = 0, second = 0;
  EXPECT_EQ(cv_common_alignment_get_mask_threshold(&stage, &first, &second), CV_OK);
  EXPECT_EQ(first, 0.25f);
  EXPECT_EQ(second, 0.75f);

  // The lips reach from (30, 35) to (70, 65) and are open in the middle.
  Face face;
  auto& points = face.points;
  points.resize(282);
  // Resizing may move the points, so the pointer has to be taken again.
  face.extra.points = points.data();
  // Spreads the points from `first` to `last`, both included, evenly along a level line. It counts
  // down when `first` is larger, since the lower lip is numbered from right to left.
  const auto line = [&](int first, int last, float left, float right, float y) {
    const int step = first < last ? 1 : -1;
    for (int i = first; i != last + step; i += step) {
      const float share = static_cast<float>(i - first) / static_cast<float>(last - first);
      points[i] = {left + share * (right - left), y, 0};
    }
  };
  // The outer edge of the upper and the lower lip, and the inner ones; then the same in the dense points.
  line(84, 90, 30, 70, 35);
  line(95, 91, 35, 65, 65);
  line(96, 100, 40, 60, 45);
  line(103, 101, 45, 55, 55);
  line(106, 122, 30, 70, 35);
  line(123, 139, 40, 60, 45);
  line(140, 154, 41, 59, 55);
  line(155, 169, 31, 69, 65);
  // Pulls the corners of the mouth to middle height, so that each outline closes at its ends. This
  // must follow the lines, which would overwrite it.
  points[84].y = points[90].y = points[96].y = points[100].y = 50;
  points[106].y = points[122].y = points[123].y = points[139].y = 50;
  for (cv_point3_t& point : points) point = {2 * point.x, 2 * point.y, 0};  // in a crop of twice the size
  face.extra.affine_mat[0] = face.extra.affine_mat[4] = 2;
  const Ramp frame;
  // The second round uses the dense points as well; both sets outline the same mouth and must give
  // the same mask.
  for (int count : {106, 282}) {
    face.extra.count = count;
    cv_image_t map{};
    float there[9], back[9];
    ASSERT_TRUE(stage.GetMaskAffineMat(&frame, &face.extra, -1, &map, there, back));
    // Without pixels from the caller the stage allocates them, and the caller has to free them.
    const std::unique_ptr<float[]> owner(static_cast<float*>(map.data));
    const struct {
      int x, y;
      // The places are on the upper and lower lip, in the opening, between the outer and inner
      // corners at both ends, and outside the mouth.
      float lip;
    } places[] = {{50, 40, 1}, {50, 60, 1}, {50, 50, 0}, {34, 50, 1}, {66, 50, 1}, {31, 33, 0}, {50, 67, 0}};
    for (const auto& [x, y, lip] : places)
      EXPECT_EQ(lips[(y - 30) * 40 + x - 30], lip) << count << " " << x << " " << y;
  }
}

TEST(MouthMask, LiesInAnUprightBox) {
  // A map of 10 x 20 pixels, a quarter turn to the left: its corner lies at (30, 50).
  const float to_map[] = {0, -1, 50, 1, 0, -30, 0, 0, 1}, to_image[] = {0, 1, 30, -1, 0, 50, 0, 0, 1};
  const std::optional<kvsdk::MapBox> box = kvsdk::LocateMap(10, 20, to_map, to_image);
  ASSERT_TRUE(box);
  // A point (u, v) of the map lies at (v + 30, 50 - u) in the image, so the map covers 30 to 50
  // across and 40 to 50 down.
  EXPECT_THAT((std::vector{box->left, box->top, box->width, box->height}), testing::ElementsAre(30, 40, 20, 10));
  // The matrix counts from the corner of the box, not of the image: from (30, 40) on, u = 50 - (40
  // + y) = 10 - y and v = x.
  EXPECT_THAT(box->to_map, testing::ElementsAre(0, -1, 10, 1, 0, 0, 0, 0, 1));
}

TEST(MouthMask, ComesAsAMapOrInTheImage) {
  std::vector<float> probabilities;  // for two columns or rows of the image one of the map, and a byte for each
  // The extra half keeps a value clear of the step between two bytes, so that value i becomes byte
  // i when it is cut to a whole number.
  for (int i = 0; i < 100; ++i) probabilities.push_back((static_cast<float>(i) + 0.5f) / 255);
  // The callback refers to this variable, so assigning a new answer below changes what the same
  // stage sees. The blob has two planes, and the first is the one that comes back.
  Blobs answer = {Blob({1, 2, 5, 20}, probabilities)};
  const auto package = Package(
      "segmentation", R"({"crop_ratio": 2})", 1, [&](FakeNet&, const Blobs&) { return answer; }, 20, 5);
  kvsdk::AlignmentLandmarkMouthMask* stage = nullptr;
  ASSERT_EQ(cv_common_alignment_mouth_mask_create(package.get(), &stage), CV_OK);
  const std::unique_ptr<kvsdk::AlignmentLandmarkMouthMask> owner(stage);
  Ramp frame;
  Face face;
  face.MoveMouth(100, 50);
  cv_image_t mask{};
  float corner[2];
  ASSERT_TRUE(stage->GetMask(&frame, &face.extra, -1, &mask, corner));
  const std::unique_ptr<uint8_t[]> bytes(static_cast<uint8_t*>(mask.data));
  // The mouth is 20 wide and the ratio 2, so the crop is 40 wide and begins at 100 - 20 = 80 and
  // 50 - 20 = 30. The network is only 5 rows high, and at 2 pixels each they cover the top 10
  // rows.
  EXPECT_EQ(corner[0], 80);
  EXPECT_EQ(corner[1], 30);
  ASSERT_EQ(mask.width, 40);
  ASSERT_EQ(mask.height, 10);
  EXPECT_EQ(bytes[0], 0);
  EXPECT_EQ(bytes[2 * 3], 3);
  // Row 6 and column 8 of the image are row 3 and column 4 of the map, which hold value 3 * 20 + 4
  // = 64.
  EXPECT_EQ(bytes[2 * 3 * 40 + 2 * 4], 64);
  EXPECT_EQ(bytes[6 * 40 + 38], 0);  // outside the map

  std::vector<float> room(100);  // pixels that the caller brings along are used
  cv_image_t map{};
  map.data = room.data();
  float there[9], back[9];
  ASSERT_TRUE(stage->GetMaskAffineMat(&frame, &face.extra, -1, &map, there, back));
  EXPECT_EQ(room, probabilities);
  // Only the pixels are written when the caller brings them; the width is not filled in.
  EXPECT_EQ(map.width, 0);
  // The first matrix leads from the image to the map, half a step for each pixel; the second leads
  // back and carries the corner at 80.
  EXPECT_EQ(there[0], 0.5f);
  EXPECT_EQ(back[2], 80);

  cv_image_t nothing{};
  // The map must be 5 high and 20 wide like the input. One of another height, of another width or
  // with the sides swapped is refused with false, while an answer without outputs throws. Neither
  // way leaves pixels to free.
  for (const std::array<int, 4>& other : {std::array{1, 1, 10, 20}, {1, 2, 5, 10}, {1, 1, 20, 5}}) {
    answer = {Blob(other)};
    EXPECT_FALSE(stage->GetMaskAffineMat(&frame, &face.extra, 0, &nothing, there, back)) << other[2];
  }
  answer = {};
  EXPECT_EQ(CodeOf([&] { stage->GetMaskAffineMat(&frame, &face.extra, 0, &nothing, there, back); }),
            CV_E_OPERATION_FAILED);
  EXPECT_EQ(CodeOf([&] { stage->GetMask(&frame, &face.extra, 0, &nothing, corner); }), CV_E_OPERATION_FAILED);
  EXPECT_EQ(nothing.data, nullptr);
}
