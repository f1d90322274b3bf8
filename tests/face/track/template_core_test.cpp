#include "face/track/template_core.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numeric>

#include "face/track/follower_world.h"
#include "image/cimage/test_image.h"

using namespace kvsdk;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace {

using Blobs = FakeNet::Blobs;

struct GrayImage : TestImage {
  GrayImage(int width, int height) : TestImage(CV_PIX_FMT_GRAY8, width, height, Bytes(size_t(width) * height), width) {}
};

// An answer with one foreground score that stands out: that of cell `index`.
Blobs OneCell(int faces, int cells, std::function<int(int face)> index, const Blobs& before = {}) {
  std::vector<float> scores(2 * cells * faces);
  for (int i = 0; i < faces; ++i) scores[(2 * i + 1) * cells + index(i)] = 4;
  Blobs blobs = before;
  blobs.push_back(Blob({faces, 2 * cells, 1, 1}, scores));
  blobs.push_back(Blob({faces, 4 * cells, 1, 1}));
  return blobs;
}

}  // namespace

TEST(TemplateCore, SettingsThatCannotWorkAreRefused) {
  const struct {
    const char* more;
    int code;
  } cases[] = {
      {"", CV_OK},
      {R"(,"total_stride":0)", CV_E_MODEL_FAILED},
      {R"(,"total_stride":7)", CV_E_MODEL_FAILED},
      {R"(,"score_size":1)", CV_E_MODEL_FAILED},
      {R"(,"score_size":256)", CV_E_MODEL_FAILED},
      {R"(,"ratios":[1,0])", CV_E_MODEL_FAILED},
      {R"(,"context_amount":-0.1)", CV_E_MODEL_FAILED},
      {R"(,"interpolate":"cubic")", CV_E_MODEL_FAILED},
      {R"(,"interpolate":3)", CV_OK},
      {R"(,"roll_from":5)", CV_E_MODEL_FAILED},
      {R"(,"lr":null)", CV_E_MODEL_FAILED},
      {R"(,"has_rotate":true)", CV_E_MODEL_FAILED},  // needs a threshold
      {R"(,"has_rotate":true,"rotate_cls_threshold":0.5)", CV_OK},
      {R"(,"ratios":[])", CV_OK},
  };
  for (const auto& row : cases)
    EXPECT_EQ(CodeOf([&] { PlayedCore(row.more, 127, 255, nullptr); }), row.code) << row.more;
}

TEST(TemplateCore, AnchorsHaveTheShapesOfTheRatios) {
  const auto core = PlayedCore(R"(,"ratios":[0.33,0.5,1,2,3],"score_size":17,"lr":1)", 127, 255, nullptr);
  ASSERT_EQ(core->AnchorCount(), 1445u);
  const int sizes[][2] = {{112, 32}, {88, 40}, {64, 64}, {48, 96}, {40, 120}};
  std::vector<float> scores(2 * 1445), deltas(4 * 1445);
  for (int i = 0; i < 5; ++i) {
    scores.assign(2 * 1445, 0);
    scores[1445 + 289 * i] = 50;  // the upper left cell, so surely that the box takes its size
    deltas[289 * i] = 0.5f;
    deltas[1445 + 289 * i] = -0.25f;
    const cv_rect_t rect = core->DecodeScoreMap(scores.data(), deltas.data(), {1000, 1000, 64, 64}, 1).rect;
    const auto [width, height] = sizes[i];
    const int x = 936 + width / 2, y = 936 - height / 4;
    EXPECT_THAT(Edges(rect), ElementsAre(x - width / 2, y - height / 2, x + width / 2, y + height / 2));
  }
}

TEST(TemplateCore, ScoreMapGivesTheLikeliestPlace) {
  std::vector<float> scores(18), deltas(36);
  scores[9 + 5] = 4;
  const auto decode = [&](const char* influence, const std::string& penalty = "0.1") {
    const std::string more = R"(,"penalty_k":)" + penalty + R"(,"lr":0.3,"window_influence":)";
    return PlayedCore(more + influence, 127, 255, nullptr)
        ->DecodeScoreMap(scores.data(), deltas.data(), {200, 150, 64, 64}, 0.5f);
  };
  const auto by_score = decode("0");
  EXPECT_THAT(Edges(by_score.rect), ElementsAre(175, 109, 257, 191));
  EXPECT_NEAR(by_score.score, 0.982, 1e-3);
  const auto by_place = decode("0.9");  // the middle counts more than the score
  EXPECT_THAT(Edges(by_place.rect), ElementsAre(164, 114, 236, 186));
  EXPECT_NEAR(by_place.score, 0.5, 1e-3);

  deltas[5] = 0.125f;  // in widths and heights of the anchor, at half the scale of the image
  deltas[9 + 5] = -0.25f;
  EXPECT_THAT(Edges(decode("0").rect), ElementsAre(175 + 16, 109 - 32, 257 + 16, 191 - 32));

  // A later place wins with a lower score: for its better size, or for a worse one where the penalty is a reward.
  scores[9 + 7] = 3;
  deltas[2 * 9 + 7] = deltas[3 * 9 + 7] = -0.7f;
  EXPECT_NEAR(decode("0").score, 0.953, 1e-3);
  scores[9 + 8] = 1;
  deltas[2 * 9 + 8] = 1;
  EXPECT_NEAR(decode("0", "-1").score, 0.731, 1e-3);

  // A place loses by its shape, which is four times as wide as the face's.
  scores.assign(18, 0);
  std::fill(deltas.begin(), deltas.end(), 0.f);
  scores[9 + 5] = 4;
  deltas[2 * 9 + 5] = 0.7f;
  deltas[3 * 9 + 5] = -0.7f;
  scores[9 + 7] = 2;
  EXPECT_NEAR(decode("0").score, 0.881, 1e-3);

  // The middle wins by its place alone, though a place before it has the better score.
  scores.assign(18, 0);
  scores[9] = 4;
  scores[9 + 4] = 0.3f;
  EXPECT_NEAR(decode("0.3").score, 0.574, 1e-3);

  scores.assign(18, NAN);
  EXPECT_THAT(Edges(decode("0").rect), ElementsAre(168, 118, 232, 182));
}

TEST(TemplateCore, SubWindows) {
  GrayImage columns(256, 256);
  for (size_t i = 0; i < columns.bytes.size(); ++i) columns.bytes[i] = static_cast<uint8_t>(i % 256);
  const auto core = PlayedCore("", 127, 255, nullptr);
  std::vector<float> planes(2 * 127 * 127);
  core->GetSubWindow(&columns, {{100, 100, 127, 0}, {100, 100, 127, 90}}, 127, planes.data());
  for (int y : {0, 60, 126})
    for (int x = 0; x < 127; ++x) {
      ASSERT_EQ(planes[y * 127 + x], 37 + x);
      ASSERT_NEAR(planes[127 * 127 + x * 127 + y], 163 - x, 1);  // the columns of the image go upwards
    }
  // Between a dark and a bright column.
  for (size_t i = 0; i < columns.bytes.size(); ++i) columns.bytes[i] = i % 2 ? 200 : 0;
  for (const std::string interpolate : {"bilinear", "nearest"}) {
    const auto mixing = PlayedCore(R"(,"interpolate":")" + interpolate + '"', 127, 255, nullptr);
    mixing->GetSubWindow(&columns, {{100.5f, 100, 127, 0}}, 127, planes.data());
    EXPECT_EQ(planes[0] == 100, interpolate == "bilinear");
  }
  columns.pixel_format = CV_PIX_FMT_NV21;
  const auto cut = [&] { core->GetSubWindow(&columns, {{100, 100, 127, 0}}, 127, planes.data()); };
  EXPECT_EQ(CodeOf(cut), CV_E_INVALID_PIXEL_FORMAT);
}

TEST(TemplateCore, RollIsCorrectedWhereTheNetworkIsSure) {
  const struct {
    std::vector<float> scores;
    float angle, expected;
  } cases[] = {
      {{0, 0, 0, 9}, 350, 80},  {{9, 0, 0, 0}, 90, -90}, {{0, 0, 9, 0}, 33, 33},
      {{0, 0, 0, 9}, 270, 360}, {{5, 5, 0, 0}, 10, 10},  // half and half is not more than the threshold
      {{0, 0, 0, 200}, 0, 90},
  };
  GrayImage image(64, 64);
  for (const char* batch : {"true", "false"}) {
    size_t next = 0;
    const auto core = PlayedCore(R"(,"has_rotate":true,"rotate_cls_threshold":0.5,"batch_mode":)" + std::string(batch),
                                 15, 31, [&](int faces, const float*, const auto&) {
                                   std::vector<float> scores;
                                   for (int i = 0; i < faces; ++i, ++next)
                                     scores.insert(scores.end(), cases[next].scores.begin(), cases[next].scores.end());
                                   return Blobs{Blob({faces, 4, 1, 1}, scores)};
                                 });
    std::vector<float> angles, expected;
    for (const auto& row : cases) angles.push_back(row.angle), expected.push_back(row.expected);
    core->EstimateRoll(&image, std::vector<cv_rect_t>(angles.size(), {10, 10, 30, 30}), angles);
    EXPECT_EQ(angles, expected) << batch;
  }
  // With layers of its own for the roll, the network does not look for features.
  std::fill(image.bytes.begin(), image.bytes.end(), 50);
  for (const auto& [more, seen] : {std::pair{"", 50.f}, {R"(,"roll_from":"roll","roll_to":"classes")", 0.f}}) {
    const auto core = PlayedCore(R"(,"has_rotate":true,"rotate_cls_threshold":0.5)" + std::string(more), 15, 31,
                                 [&](int, const float* features, const auto&) {
                                   EXPECT_EQ(features[0], seen);
                                   return Blobs{Blob({1, 4, 1, 1})};
                                 });
    std::vector<float> angle = {7};
    core->EstimateRoll(&image, {{20, 20, 40, 40}}, angle);
  }
  std::vector<float> angles = {7};
  PlayedCore("", 15, 31, nullptr)->EstimateRoll(&image, {{10, 10, 30, 30}}, angles);
  EXPECT_THAT(angles, ElementsAre(7));
}

// The face with the brighter exemplar goes one cell to the right in its own direction, the other one down.
TEST(TemplateCore, FacesMoveTheirOwnWay) {
  GrayImage image(200, 100);
  for (int y = 0; y < 100; ++y)
    for (int x = 0; x < 200; ++x) image.bytes[y * 200 + x] = x < 100 ? 50 : 150;
  for (const char* more :
       {R"(,"batch_mode":true)", R"(,"batch_mode":false)", R"(,"has_rotate":true,"rotate_cls_threshold":0.5)"}) {
    int outputs = 2;
    const auto core = PlayedCore(more, 15, 31, [&](int faces, const float* features, const auto&) {
      const bool rotates = std::string(more).find("rotate") != std::string::npos;
      Blobs answer = OneCell(
          faces, 9, [&](int i) { return features[i] > 100 ? 5 : 7; },
          rotates ? Blobs{Blob({faces, 4, 1, 1})} : Blobs{});
      answer.resize(outputs + (rotates && outputs == 2));
      return answer;
    });
    std::vector<track_state> states;
    core->Init(&image, {}, {}, states);
    EXPECT_TRUE(states.empty());
    // With their surroundings the faces have 31 and 59 pixels, which the network sees as 15: a cell of 8 is 16.5
    // or 31.5 pixels wide.
    core->Init(&image, {{30, 40, 50, 50}, {130, 35, 170, 55}}, {-90, 90}, states);
    core->Track(&image, states);
    EXPECT_THAT(Edges(states[0].rect), ElementsAre(47, 40, 67, 50)) << more;  // turned: down is right
    EXPECT_THAT(Edges(states[0].bound_rect), ElementsAre(52, 35, 62, 55)) << more;
    EXPECT_THAT(Edges(states[1].rect), ElementsAre(130, 66, 170, 86)) << more;  // turned: right is down
    EXPECT_THAT(Edges(states[1].bound_rect), ElementsAre(140, 56, 160, 96)) << more;
    EXPECT_NEAR(states[1].score, 0.982, 1e-3);

    // An error changes nothing.
    const cv_rect_t before = states[0].rect;
    outputs = 1;
    EXPECT_EQ(CodeOf([&] { core->Track(&image, states); }), CV_E_OPERATION_FAILED) << more;
    outputs = 0;
    EXPECT_EQ(CodeOf([&] { core->Init(&image, {{0, 0, 9, 9}}, {0}, states); }), CV_E_OPERATION_FAILED) << more;
    image.pixel_format = CV_PIX_FMT_NV21;
    EXPECT_EQ(CodeOf([&] { core->Track(&image, states); }), CV_E_INVALID_PIXEL_FORMAT);
    image.pixel_format = CV_PIX_FMT_GRAY8;
    EXPECT_EQ(states.size(), 2u);
    EXPECT_EQ(Edges(states[0].rect), Edges(before));
  }
  const auto core =
      PlayedCore(R"(,"ratios":[])", 15, 31, [](int n, auto, auto&) { return OneCell(n, 9, [](int) { return 0; }); });
  std::vector<track_state> states(1);
  EXPECT_EQ(CodeOf([&] { core->Track(&image, states); }), CV_E_OPERATION_FAILED);
}

// What it sees of two faces in an image whose value is the column. The second face lies on its side.
TEST(TemplateCore, SeesFacesAtTheirAngles) {
  GrayImage image(200, 100);
  for (size_t i = 0; i < image.bytes.size(); ++i) image.bytes[i] = static_cast<uint8_t>(i % 200);
  std::vector<float> corners, right, below;  // of the exemplars; five pixels from the middle of the regions
  const auto core = PlayedCore(R"(,"has_rotate":true,"rotate_cls_threshold":0.5)", 15, 31,
                               [&](int faces, const float* features, const protector::ShadowBlob& regions) {
                                 corners.assign(features, features + faces);
                                 right.clear();
                                 below.clear();
                                 for (int i = 0; i < faces; ++i) {
                                   const float* middle = TemplateNet::Values(regions) + i * 31 * 31 + 15 * 31 + 15;
                                   right.push_back(middle[5]);
                                   below.push_back(middle[5 * 31]);
                                 }
                                 return OneCell(faces, 9, [](int) { return 4; }, {Blob({faces, 4, 1, 1})});
                               });
  const std::vector<cv_rect_t> boxes = {{30, 40, 50, 50}, {130, 35, 170, 55}};
  std::vector<float> angles = {0, 90};
  core->EstimateRoll(&image, boxes, angles);
  EXPECT_THAT(corners, Pointwise(FloatNear(1), {40 - 7 * 31 / 15.f, 150 + 7 * 59 / 15.f}));
  std::vector<track_state> states;
  core->Init(&image, boxes, angles, states);
  EXPECT_THAT(corners, Pointwise(FloatNear(1), {40 - 7 * 31 / 15.f, 150 + 7 * 59 / 15.f}));
  core->Track(&image, states);  // in regions of 65 and 123 pixels
  EXPECT_THAT(right, Pointwise(FloatNear(1), {40 + 5 * 65 / 31.f, 150.f}));
  EXPECT_THAT(below, Pointwise(FloatNear(1), {40.f, 150 - 5 * 123 / 31.f}));
}

TEST(TemplateCore, SteadiesBoxesWhenThePackageSaysSo) {
  GrayImage image(400, 400);
  for (const bool steady : {false, true}) {
    float shift = 0;  // in anchors of 8 cells, each of 401 / 15 pixels
    const auto core = PlayedCore(steady ? R"(,"use_bilateral_smooth":true)" : "", 15, 31, [&](int, auto, auto&) {
      Blobs answer = OneCell(1, 9, [](int) { return 4; });
      TemplateNet::Values(answer[1])[4] = shift;
      return answer;
    });
    std::vector<track_state> states;
    core->Init(&image, {{100, 100, 300, 300}}, {0}, states);
    core->Track(&image, states);
    EXPECT_EQ(states[0].rect.left, 100);
    shift = 0.025f;
    core->Track(&image, states);
    EXPECT_EQ(states[0].rect.left, steady ? 100 : 105);
  }
}

TEST(BoxFilter, HoldsAveragesOrFollows) {
  using Box = AdaptiveBilateralFilterRect::Box;
  const Box box = {10, 10, 110, 60};
  const auto second = [&](float shift, float threshold) {
    AdaptiveBilateralFilterRect filter;
    EXPECT_EQ(filter.Filter(box, threshold), box);
    return filter.Filter({10 + shift, 10, 110 + shift, 60}, threshold);
  };
  EXPECT_EQ(second(2, 0.9f), box);     // 98 of 102 columns in common
  EXPECT_EQ(second(20, 0.9f)[0], 30);  // 80 of 120
  EXPECT_EQ(second(200, -1), box);
  AdaptiveBilateralFilterRect filter;
  std::vector<float> lefts;
  for (const float left : {10.f, 30.f, 31.f, 32.f}) lefts.push_back(filter.Filter({left, 10, left + 100, 60}, 0.9f)[0]);
  EXPECT_THAT(lefts, ElementsAre(10, 30, 31, 31));  // it holds the last place

  // The diagonal is 111.8, sigma an eighth of it: the old value weighs 0.55509 exp(-4 / 195.3).
  EXPECT_NEAR(second(2, 0.97f)[0], 10 + 2 * 0.444909 / (0.444909 + 0.555091 * std::exp(-4 / 195.3)), 1e-3);
  EXPECT_EQ(second(2, 0.97f)[1], 10);
  // With 93 of 107 columns in common it goes 38 % of the way from the new place to the average.
  EXPECT_NEAR(second(7, 0.9f)[0], 15.679, 1e-3);
}
