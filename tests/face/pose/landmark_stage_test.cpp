#include <gmock/gmock.h>

#include <cmath>

#include "base/logged.h"
#include "face/played_package.h"
#include "face/pose/iris_stage.h"
#include "face/pose/mouth_stage.h"
#include "image/cimage/test_image.h"

namespace {

using Blobs = FakeNet::Blobs;

std::unique_ptr<protector::ModelLoader> Package(const char* net, const std::string& settings, int channels,
                                                std::function<Blobs(FakeNet&, const Blobs&)> run) {
  return PlayedPackage("param", settings, net, [=] { return new PlayedNet(channels, 10, {4}, run); });
}

// A gray ramp to the right: the value of a pixel is its column.
struct Ramp : TestImage {
  Ramp() : TestImage(CV_PIX_FMT_GRAY8, 200, 100, Bytes(200 * 100), 200) {
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>(i % 200);
  }
};

struct Face {
  Face() : points(106) {
    extra.points = points.data();
    extra.count = 106;
    for (int i : {0, 4, 8}) extra.affine_mat[i] = 1;
  }
  // A mouth 20 pixels wide.
  void MoveMouth(float x, float y) {
    points[84] = {x - 10, y, 0};
    points[90] = {x + 10, y, 0};
    points[87].y = points[93].y = y;
  }
  std::vector<cv_point3_t> points;
  cv_extra_landmarks_t extra{};
};

}  // namespace

TEST(IrisStage, BendsScoresAtTheThreshold) {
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
      return Blobs{Blob({2, 4, 1, 1}), Blob({2, static_cast<int>(row.scores.size()) / 2, 1, 1}, row.scores)};
    });
    ASSERT_EQ(cv_common_alignment_landmark_iris_create(package.get(), &stage), 0);
    const std::unique_ptr<kvsdk::AlignmentLandmarkBase> owner(stage);
    Ramp frame;
    Face face;
    face.points[74] = face.points[77] = {50, 50, 0};
    cv_landmark_result_t result{};
    ASSERT_EQ(cv_common_alignment_iris_align(stage, &frame, &face.extra, 0, &result), 0);
    EXPECT_EQ(result.count, 4);
    EXPECT_NEAR(result.point_score, row.left, 1e-6) << row.settings;
    EXPECT_NEAR(result.aux1, row.right, 1e-6) << row.settings;
    ReleaseLandmarks(result);
  }
}

TEST(IrisStage, SaysWhyItRefusesAnImage) {
  kvsdk::AlignmentLandmarkIris stage;
  ASSERT_TRUE(stage.Init(*Package("align", "{}", 1, nullptr)));
  const TestImage frame(CV_PIX_FMT_NV21, 2, 2, Bytes(6));
  Face face;
  cv_landmark_result_t result{};
  EXPECT_THAT(LoggedBy([&] { EXPECT_EQ(cv_common_alignment_iris_align(&stage, &frame, &face.extra, 0, &result), -6); }),
              testing::HasSubstr(
                  "AlignmentLandmarkBase only can process GRAY8, RGB888, RGBA8888, BGR888, BGRA8888 format image!"));
}

TEST(IrisStage, KeepsAFlag) {
  kvsdk::AlignmentLandmarkIris stage;
  EXPECT_EQ(cv_common_alignment_landmark_iris_set_flag(nullptr, 7), -2);
  EXPECT_EQ(cv_common_alignment_landmark_iris_set_flag(&stage, 7), 0);
  EXPECT_EQ(stage.input_flag, 7u);
}

TEST(LandmarkStage, RefusesSettingsThatDoNotFit) {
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
    return Blobs{Blob({1, 4, 1, 1}, {0, 0, 5, 5})};
  });
  kvsdk::AlignmentLandmarkMouth stage;
  ASSERT_TRUE(stage.Init(*package));
  Ramp frame;
  Face face;
  const struct {
    float x;
    int key;
    float left;  // edge of the crop of 30 pixels
  } steps[] = {{100, 7, 85}, {100.2f, 7, 85}, {104, 7, 89}, {104, 8, 89}, {104.2f, -1, 89.2f}, {104.2f, 7, 89}};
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
  EXPECT_FALSE(stage.Align(&frame, &face.extra, 7, &result));
}

TEST(MouthMask, ComesAsAMapOrInTheImage) {
  bool works = true;
  const auto package = Package("segmentation", R"({"crop_ratio": 1})", 1, [&](FakeNet&, const Blobs&) {
    return works ? Blobs{Blob({1, 2, 10, 10}, std::vector<float>(100, 0.5f))} : Blobs{};
  });
  kvsdk::AlignmentLandmarkMouthMask* stage = nullptr;
  ASSERT_EQ(cv_common_alignment_mouth_mask_create(package.get(), &stage), 0);
  const std::unique_ptr<kvsdk::AlignmentLandmarkMouthMask> owner(stage);
  Ramp frame;
  Face face;
  face.MoveMouth(100, 50);
  cv_image_t mask{};
  float corner[2];
  ASSERT_TRUE(stage->GetMask(&frame, &face.extra, -1, &mask, corner));
  const std::unique_ptr<uint8_t[]> bytes(static_cast<uint8_t*>(mask.data));
  EXPECT_EQ(corner[0], 90);
  EXPECT_EQ(corner[1], 40);
  ASSERT_EQ(mask.width, 20);
  ASSERT_EQ(mask.height, 20);
  EXPECT_EQ(bytes[0], 127);
  EXPECT_EQ(bytes[17 * 20 + 17], 127);
  EXPECT_EQ(bytes[18], 0);  // outside the map

  std::vector<float> room(100);  // pixels that the caller brings along are used
  cv_image_t map{};
  map.data = room.data();
  float there[9], back[9];
  ASSERT_TRUE(stage->GetMaskAffineMat(&frame, &face.extra, -1, &map, there, back));
  EXPECT_EQ(room[99], 0.5f);
  EXPECT_EQ(map.width, 0);
  EXPECT_EQ(there[0], 0.5f);
  EXPECT_EQ(back[2], 90);

  works = false;
  cv_image_t nothing{};
  EXPECT_EQ(cv_common_alignment_get_mask_affine_mat(stage, &frame, &face.extra, 0, &nothing, there, back), -4);
  EXPECT_FALSE(stage->GetMask(&frame, &face.extra, 0, &nothing, corner));
  EXPECT_EQ(nothing.data, nullptr);
}
