#include "face/detect/merge.h"

#include <gmock/gmock.h>

#include <memory>
#include <vector>

#include "image/cimage/test_image.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Scene {
  explicit Scene(int format = CV_PIX_FMT_GRAY8, int channels = 1, int width = 640, int height = 480)
      : channels(channels), image(format, width, height, Bytes(width * height * channels, 100)) {}

  int channels;
  TestImage image;

  void Fill(const cv_rect_t& rect, uint8_t value) {
    for (int y = rect.top; y <= rect.bottom; ++y)
      std::fill_n(&image.bytes[(y * image.width + rect.left) * channels], (rect.right - rect.left + 1) * channels,
                  value);
  }
  // Positions of the faces that stay.
  std::vector<int> Merge(const std::vector<cv_rect_t>& faces, const std::vector<cv_rect_t>& regions) {
    std::vector<cv_detection_result_t> first(faces.size()), second(regions.size());
    for (size_t i = 0; i < faces.size(); ++i) first[i].rect = faces[i], first[i].label = static_cast<int>(i);
    for (size_t i = 0; i < regions.size(); ++i) second[i].rect = regions[i];
    cv_detection_result_t* out = nullptr;
    int count = -1, kind = -5;
    EXPECT_EQ(kvsdk::MergeDetections(first.data(), static_cast<int>(first.size()), second.data(),
                                     static_cast<int>(second.size()), &image, &out, &count, &kind),
              0);
    const std::unique_ptr<cv_detection_result_t[]> owner(out);
    EXPECT_EQ(kind, count ? 1 : 0);
    std::vector<int> kept;
    for (int i = 0; i < count; ++i) kept.push_back(out[i].label);
    return kept;
  }
};

constexpr cv_rect_t kRegion{100, 100, 499, 449};

}  // namespace

TEST(MergeDetections, RegionsJudgeFaces) {
  const cv_rect_t outside{10, 10, 60, 60}, inside{200, 200, 259, 259}, small{10, 100, 40, 120};
  EXPECT_THAT(Scene().Merge({outside, inside, small}, {kRegion}), ElementsAre(0));
  EXPECT_THAT(Scene().Merge({inside}, {kRegion}), IsEmpty());
  // A region judges what lies in it to 95 of 100 parts: of these faces 4 and 6 columns of 100 stick out.
  EXPECT_THAT(Scene().Merge({{96, 200, 195, 299}, {94, 200, 193, 299}}, {kRegion}), ElementsAre(1));
  EXPECT_THAT(Scene().Merge({inside}, {kRegion, {0, 0, 50, 50}}), ElementsAre(0)) << "the last region decides";
}

// Below 0.06 of the shorter side of the image, measured along it.
TEST(MergeDetections, SmallFaces) {
  const cv_rect_t flat{10, 10, 70, 30}, narrow{10, 10, 30, 70}, enough{10, 10, 45, 45};
  EXPECT_THAT(Scene().Merge({flat, narrow, enough}, {kRegion}), ElementsAre(1, 2));
  EXPECT_THAT(Scene(CV_PIX_FMT_GRAY8, 1, 480, 640).Merge({flat, narrow, enough}, {kRegion}), ElementsAre(0, 2));
}

TEST(MergeDetections, TwoFacesInARegion) {
  const cv_rect_t left{200, 200, 259, 259}, right{300, 180, 379, 259}, low{120, 380, 179, 439};
  for (const auto& [format, channels] :
       {std::pair{CV_PIX_FMT_GRAY8, 1}, {CV_PIX_FMT_BGR888, 3}, {CV_PIX_FMT_BGRA8888, 4}})
    for (int darker : {0, 1}) {
      Scene scene(format, channels);
      scene.Fill(darker == 0 ? right : left, 60);
      EXPECT_THAT(scene.Merge({right, left}, {kRegion}), ElementsAre(darker)) << channels;
    }
  EXPECT_THAT(Scene().Merge({left, right}, {kRegion}), IsEmpty()) << "much alike";
  EXPECT_THAT(Scene().Merge({low, right}, {kRegion}), ElementsAre(0)) << "the lower one";
  // The centres lie at these parts of the region. One difference is enough: of how central they are, of the distance
  // to the next edge.
  const auto at = [](float x, float y) {
    const int left = 100 + static_cast<int>(399 * x) - 25, top = 100 + static_cast<int>(349 * y) - 25;
    return cv_rect_t{left, top, left + 50, top + 50};
  };
  EXPECT_THAT(Scene().Merge({at(0.3f, 0.3f), at(0.45f, 0.45f)}, {kRegion}), ElementsAre(1));
  EXPECT_THAT(Scene().Merge({at(0.32f, 0.32f), at(0.5f, 0.08f)}, {kRegion}), ElementsAre(0));
  EXPECT_THAT(Scene().Merge({at(0.5f, 0.45f), at(0.5f, 0.2f)}, {kRegion}), ElementsAre(0));
  EXPECT_THAT(Scene().Merge({left, right}, {kRegion, {195, 100, 600, 359}}), ElementsAre(1))
      << "near the second's edge";
  // One outside stays, and the worse one when an earlier region does not hold it.
  EXPECT_THAT(Scene().Merge({{10, 10, 60, 60}, right, low}, {kRegion}), ElementsAre(0, 2));
  EXPECT_THAT(Scene().Merge({right, low}, {{0, 0, 50, 50}, kRegion}), ElementsAre(0, 1));
  Scene colour;
  colour.image.pixel_format = CV_PIX_FMT_RGB565;
  cv_detection_result_t faces[2]{}, region{};
  faces[0].rect = left, faces[1].rect = right, region.rect = kRegion;
  int count;
  cv_detection_result_t* out;
  EXPECT_EQ(kvsdk::MergeDetections(faces, 2, &region, 1, &colour.image, &out, &count, &count), CV_E_INVALID_ARGUMENT);
}

TEST(MergeDetections, ManyFacesInARegion) {
  const auto face = [](int x, int y, int side) { return cv_rect_t{x, y, x + side, y + side}; };
  EXPECT_THAT(Scene().Merge({face(110, 110, 30), face(150, 110, 30), face(200, 110, 120)}, {kRegion}), ElementsAre(2));
  EXPECT_THAT(Scene().Merge({face(110, 110, 50), face(170, 110, 50), face(230, 110, 50)}, {kRegion}), IsEmpty());
  EXPECT_THAT(Scene().Merge(
                  {face(110, 110, 50), face(170, 150, 50), face(230, 390, 50), face(290, 150, 50), face(350, 150, 50)},
                  {kRegion}),
              ElementsAre(2));
  // Another one lies as far above.
  EXPECT_THAT(
      Scene().Merge({face(110, 110, 50), face(170, 245, 50), face(230, 380, 50), face(290, 245, 50)}, {kRegion}),
      IsEmpty());
}

TEST(MergeDetections, WithoutWork) {
  Scene scene;
  cv_detection_result_t face{}, *out = nullptr;
  int count = -1, kind = 0;
  EXPECT_EQ(kvsdk::MergeDetections(&face, 1, nullptr, 0, &scene.image, &out, &count, &kind), 0);
  EXPECT_EQ(out, &face);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(kind, -1);
  EXPECT_EQ(kvsdk::MergeDetections(nullptr, 0, &face, 1, nullptr, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(kvsdk::MergeDetections(&face, 1, &face, 1, nullptr, &out, &count, &kind), CV_E_INVALID_ARGUMENT);
}
