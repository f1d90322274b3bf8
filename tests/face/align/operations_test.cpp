#include "face/align/operations.h"

#include <gmock/gmock.h>

#include "face/played_package.h"

using kvsdk::AlignerBase;

namespace {

std::unique_ptr<protector::ModelLoader> TwoPoints() {
  return PlayedPackage("param", R"({"mean_pose":[[4,4],[12,4]]})", "align", [] {
    return new PlayedNet(1, 16, {4}, [](FakeNet&, const FakeNet::Blobs& inputs) {
      return FakeNet::Blobs{Blob({inputs[0].num(), 4, 1, 1}, {4, 4, 12, 4})};
    });
  });
}

}  // namespace

TEST(AlignOperations, CreateAlignRelease) {
  AlignerBase* aligner = nullptr;
  EXPECT_EQ(cv_common_alignment_occlusion_create(nullptr, &aligner), -1);
  EXPECT_EQ(cv_common_alignment_occlusion_create(
                PlayedPackage("param", "no json", "align", [] { return nullptr; }).get(), &aligner),
            -8);
  ASSERT_EQ(cv_common_alignment_occlusion_create(TwoPoints().get(), &aligner), 0);

  std::vector<uint8_t> pixels(64 * 64 * 3 / 2, 9);
  cv_image_t image{};
  image.data = pixels.data();
  image.pixel_format = CV_PIX_FMT_NV21;  // is converted for the aligner
  image.width = image.height = image.stride = 64;
  const cv_rect_t rect = {16, 16, 32, 32};
  cv_landmark_result_t *first = nullptr, *second = nullptr, *none = nullptr;
  EXPECT_EQ(cv_common_alignment_align_by_rect(nullptr, &image, &rect, 1, 0, &first), -2);
  EXPECT_EQ(cv_common_alignment_align_by_rect(aligner, &image, &rect, 0, 0, &first), -1);
  ASSERT_EQ(cv_common_alignment_align_by_rect(aligner, &image, &rect, 1, 0, &first), 0);
  EXPECT_NEAR(first->points[1].x, 28, 1e-3);
  EXPECT_EQ(first->occlusion, nullptr);

  ASSERT_EQ(cv_common_alignment_align_by_pose(aligner, &image, first, 1, &second), 0);
  EXPECT_NEAR(second->points[1].x, 28, 1e-3);
  cv_landmark_result_t broken = *first;
  broken.count = -1;
  EXPECT_EQ(cv_common_alignment_align_by_pose(aligner, &image, &broken, 1, &none), -1);
  EXPECT_EQ(none, nullptr);
  cv_common_alignment_deep_release_result(first, 1);
  cv_common_alignment_deep_release_result(second, 1);

  const struct {
    int key;
    unsigned value;
    int result;
    unsigned effective;
  } settings[] = {{1, 1, 0, 1},   {1, 7, 0, 0},      {2, 50, 0, 50},  {2, 5000, 0, 20},
                  {3, 21, 0, 21}, {3, 1001, -1, 21}, {16, 2, -1, 21}, {7, 0, -1, 21}};
  unsigned value = 0;
  for (const auto& row : settings) {
    EXPECT_EQ(cv_common_alignment_set_config(aligner, row.key, row.value, &value), row.result) << row.key;
    EXPECT_EQ(value, row.effective) << row.key;
  }
  EXPECT_EQ(aligner->GetPointsCount(), 21);
  cv_common_alignment_deep_destroy(aligner);
}

TEST(AlignOperations, SquaresAroundFaces) {
  std::vector<Point3f> contour(106, Point3f{100, 120, 0}), few(21, Point3f{100, 120, 0});
  contour.back() = few.back() = {200, 180, 0};
  AlignerBase* aligner = nullptr;
  ASSERT_EQ(cv_common_alignment_deep_create(TwoPoints().get(), &aligner), 0);
  const std::vector<Point3f>* sets[] = {&contour, &few};
  cv_rect_t rects[2];
  cv_rect_t* const outs[] = {&rects[0], &rects[1]};
  aligner->GetFaceRects(sets, outs, 2, 640, 480);
  cv_common_alignment_deep_destroy(aligner);
  const auto list = [](const cv_rect_t& r) { return std::vector<int>{r.left, r.top, r.right, r.bottom}; };
  EXPECT_THAT(list(rects[0]), testing::ElementsAre(100, 100, 200, 200));
  EXPECT_THAT(list(rects[1]), testing::ElementsAre(75, 75, 225, 225));

  // Eyes and mouth lie as in the reference square of 40, at twice its size.
  const cv_point2_t face[] = {
      {21.303992f, 20.910064f}, {58.97335f, 20.160526f}, {0, 0}, {30, 60.648968f}, {51.689072f, 60.648968f}};
  cv_rect_t rect{};
  EXPECT_EQ(cv_face_rect_from_landmarks(face, 68, &rect), -2120155135);
  ASSERT_EQ(cv_face_rect_from_landmarks(face, 5, &rect), 0);
  EXPECT_NEAR(rect.left, 0, 1);
  EXPECT_NEAR(rect.bottom, 80, 1);
}
