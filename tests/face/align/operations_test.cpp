/*
 * Drives the alignment functions from creation to release, mostly with a played network that
 * returns fixed points and records what it was fed. Recorded pixels show where each crop was
 * taken, and the returned points show that crop coordinates are mapped back into the image.
 * Results belong to the caller and are released after each call, and an aligner is destroyed at
 * the end of its use. The last two tests check how squares are derived from landmarks, without
 * running a network.
 */
#include "face/align/operations.h"

#include <gmock/gmock.h>

#include "face/attribute/attribute_package.h"
#include "face/played_package.h"

using kvsdk::AlignerBase;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace {

// Mean 0 and deviation 1 leave the pixel values as they are, so the network sees plain gray levels
// that can be compared with the image.
constexpr char kSettings[] = R"({"mean_pose":[[4,4],[12,12]],"normalize":"static","norm_mean":[0],"norm_std":[1]})";
// In pixels of the 16 x 16 crop, as x and y in turn, two points per face.
const std::vector<float> kPoints = {4, 4, 12, 4, 5, 6, 11, 7};  // for the first and the second face

// The callbacks capture this, so an object must stay where it was built for as long as its network
// may run.
struct TwoPoints {
  std::vector<float> corners;  // the upper left pixel of each crop
  FakeNet* net = nullptr;

  const std::unique_ptr<protector::ModelLoader> package = PlayedPackage("param", kSettings, "align", [this] {
    return net = new PlayedNet(1, 16, {4}, [this](FakeNet&, const FakeNet::Blobs& inputs) {
             const int faces = inputs[0].num();
             const auto* pixels = reinterpret_cast<const float*>(inputs[0].data.get());
             corners.clear();
             // The input has one plane of 16 x 16 floats per face, so this is the first pixel of
             // crop i.
             for (int i = 0; i < faces; ++i) corners.push_back(pixels[i * 16 * 16]);
             return FakeNet::Blobs{Blob({faces, 4, 1, 1}, {kPoints.begin(), kPoints.begin() + 4 * faces})};
           });
  });
};

std::vector<int> Edges(const cv_rect_t& rect) { return {rect.left, rect.top, rect.right, rect.bottom}; }

}  // namespace

TEST(AlignOperations, AlignTwoFaces) {
  AlignerBase* aligner = nullptr;
  const TwoPoints world;
  ASSERT_EQ(cv_common_alignment_occlusion_create(world.package.get(), &aligner), CV_OK);
  TestImage image(CV_PIX_FMT_NV21, 64, 64, Bytes(64 * 64 * 3 / 2, 128), 64);  // is converted for the aligner
  // Only the luma plane is painted; the chroma bytes after it stay at a neutral 128. Gray is x +
  // 2y, so a corner at (16, 16) reads 48, and the largest value, 189, still fits a byte.
  for (int i = 0; i < 64 * 64; ++i) image.bytes[i] = static_cast<uint8_t>(i % 64 + 2 * (i / 64));

  // The first box is as large as the crop, the second half as large. Upright, the second face's
  // point (5, 6) therefore lands at 32 + 2.5 = 34.5 and 24 + 3 = 27.
  const cv_rect_t rects[] = {{16, 16, 32, 32}, {32, 24, 40, 32}};
  const float degrees[] = {0, 90};
  Point3f first[] = {{20, 20, 0}, {28, 28, 0}}, second[] = {{34, 26, 0}, {38, 30, 0}};  // the mean pose
  cv_landmark_result_t previous[2] = {};
  previous[0].points = first;
  previous[1].points = second;
  previous[0].count = previous[1].count = 2;
  cv_extra_landmarks_t crop{};
  // The pose itself asks for a shift of 16. Keeping the old 15.9 puts the first point at 4 + 15.9
  // = 19.9 instead of 20, which tells reuse from a new estimate. The second face has no earlier
  // crop and gets a new one.
  std::ranges::copy(std::vector<float>{1, 0, -15.9f, 0, 1, -16, 0, 0, 1}, crop.affine_mat);  // still good enough
  previous[0].extra = &crop;
  cv_landmark_result_t* faces = nullptr;
  const struct {
    const char* name;
    std::function<int()> align;
    std::vector<float> corners, points;
  } cases[] = {
      {"upright",
       [&] { return cv_common_alignment_align_by_rect(aligner, &image, rects, 2, 0, &faces); },
       {16 + 2 * 16, 32 + 2 * 24},
       {20, 20, 28, 20, 34.5f, 27, 37.5f, 27.5f}},
      {"a quarter turn",
       [&] { return cv_common_alignment_align_by_rect(aligner, &image, rects, 2, 90, &faces); },
       {16 + 2 * 32, 32 + 2 * 32},
       {20, 28, 20, 20, 35, 29.5f, 35.5f, 26.5f}},
      {"by angle",
       [&] { return cv_common_alignment_align_by_rotated_rect(aligner, &image, rects, degrees, 2, &faces); },
       {16 + 2 * 16, 40 + 2 * 24},
       {20, 20, 28, 20, 37, 26.5f, 36.5f, 29.5f}},
      {"by pose",
       [&] { return cv_common_alignment_align_by_pose(aligner, &image, previous, 2, &faces); },
       {16 + 2 * 16, 32 + 2 * 24},
       {19.9f, 20, 27.9f, 20, 34.5f, 27, 37.5f, 27.5f}},
  };
  // Both turns are by 90 degrees but run in opposite directions: the orientation starts the second
  // crop at the lower left corner (32, 32), the angle at the upper right (40, 24).
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    ASSERT_EQ(row.align(), CV_OK);
    EXPECT_THAT(world.corners, Pointwise(FloatNear(1), row.corners));
    std::vector<float> points;
    for (int i : {0, 1}) {
      ASSERT_EQ(faces[i].count, 2);
      EXPECT_EQ(faces[i].occlusion, nullptr);
      for (const Point3f& point : std::span(faces[i].points, 2)) points.insert(points.end(), {point.x, point.y});
    }
    EXPECT_THAT(points, Pointwise(FloatNear(1e-3f), row.points));
    cv_common_alignment_deep_release_result(faces, 2);
    // Cleared so that the check after the refused calls below can prove that they left the pointer
    // alone.
    faces = nullptr;
  }

  EXPECT_EQ(cv_common_alignment_align_by_rect(nullptr, &image, rects, 1, 0, &faces), CV_E_INVALID_HANDLE);
  EXPECT_EQ(cv_common_alignment_align_by_rect(aligner, &image, rects, 0, 0, &faces), CV_E_INVALID_ARGUMENT);
  // One bad face is enough to have the whole call refused.
  previous[1].count = -1;
  EXPECT_EQ(cv_common_alignment_align_by_pose(aligner, &image, previous, 2, &faces), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(faces, nullptr);
  cv_common_alignment_release_net(aligner);
  // Releasing the network leaves the aligner itself alive, so it still has to be destroyed.
  EXPECT_EQ(world.net->releases, 1);
  cv_common_alignment_deep_destroy(aligner);
}

TEST(AlignOperations, CreateAndConfigure) {
  AlignerBase* aligner = nullptr;
  EXPECT_EQ(cv_common_alignment_occlusion_create(nullptr, &aligner), CV_E_INVALID_ARGUMENT);
  const auto broken = PlayedPackage("param", "no json", "align", [] { return nullptr; });
  EXPECT_EQ(cv_common_alignment_occlusion_create(broken.get(), &aligner), CV_E_MODEL_FAILED);

  // A path alone needs a package with its own network.
  AttributePackage package;
  package.Add("param", {R"({"mean_pose":[[1,2],[3,4]]})"})
      .Compiled("align",
                "input data 1 1 16 16\nfc points data out=4 w=rand:1:1 b=const:0\n"
                "output points\n");
  const PackageOnDisk file(package.Tar(), "aligner");
  int count = 0;
  for (const auto create :
       {cv_common_alignment_deep_create_from_path, cv_common_alignment_occlusion_create_from_path}) {
    EXPECT_EQ(create("/nowhere", &aligner), CV_E_MODEL_FAILED);
    ASSERT_EQ(create(file.path.c_str(), &aligner), CV_OK);
    EXPECT_EQ(cv_common_alignment_deep_get_points_cout(aligner, &count), CV_OK);
    EXPECT_EQ(count, 2);
    // Reset so that the second getter has to write the count itself.
    count = 0;
    EXPECT_EQ(cv_common_alignment_deep_get_points_count2(aligner, &count), CV_OK);
    EXPECT_EQ(count, 2);
    cv_landmark_result_t* pose = nullptr;
    ASSERT_EQ(cv_common_alignment_deep_get_mean_pose(aligner, &pose), CV_OK);
    EXPECT_EQ(pose->count, 2);
    EXPECT_EQ(pose->points[1].x, 3);
    EXPECT_EQ(pose->points[1].y, 4);
    cv_common_alignment_deep_release_result(pose, 1);
    // The plain aligner refuses to be configured and is destroyed here. The one from the second
    // round is kept for the settings below and destroyed at the end of the test.
    if (create == cv_common_alignment_deep_create_from_path) {
      EXPECT_EQ(cv_common_alignment_set_config(aligner, 1, 1, nullptr), CV_E_INVALID_HANDLE);
      cv_common_alignment_deep_destroy(aligner);
    }
  }

  // The order of the rows matters: a refused setting leaves value untouched, so the last three
  // rows still expect the 21 of the row before them. Accepted but unsuitable values are replaced,
  // such as 5000 by 20 for key 2.
  const struct {
    int key;
    unsigned value;
    int result;
    unsigned effective;
  } settings[] = {{1, 1, CV_OK, 1},
                  {1, 7, CV_OK, 0},
                  {2, 50, CV_OK, 50},
                  {2, 5000, CV_OK, 20},
                  {3, 21, CV_OK, 21},
                  {3, 1001, CV_E_INVALID_ARGUMENT, 21},
                  {16, 2, CV_E_INVALID_ARGUMENT, 21},
                  {7, 0, CV_E_INVALID_ARGUMENT, 21}};
  unsigned value = 0;
  for (const auto& row : settings) {
    EXPECT_EQ(cv_common_alignment_set_config(aligner, row.key, row.value, &value), row.result) << row.key;
    EXPECT_EQ(value, row.effective) << row.key;
  }
  // Key 3 replaces the count of 2 that came with the mean pose, and the refused 1001 has not
  // changed it.
  EXPECT_EQ(aligner->GetPointsCount(), 21);
  cv_common_alignment_deep_destroy(aligner);
}

TEST(AlignOperations, SquaresAroundPoints) {
  std::vector<Point3f> wide(106, Point3f{100, 120, 0}), high(21, Point3f{100, 120, 0}), outside(106, {700, 500, 0});
  wide.back() = {200, 180, 0};
  high.back() = {160, 220, 0};
  AlignerBase* aligner = nullptr;
  ASSERT_EQ(cv_common_alignment_deep_create(TwoPoints().package.get(), &aligner), CV_OK);
  const std::vector<Point3f>* sets[] = {&wide, &high, &outside};
  cv_rect_t rects[3];
  cv_rect_t* const outs[] = {&rects[0], &rects[1], &rects[2]};
  aligner->GetFaceRects(sets, outs, 3, 640, 480);
  cv_common_alignment_deep_destroy(aligner);
  // The points span 100 x 60 around (150, 150), and the longer side gives the square.
  EXPECT_THAT(Edges(rects[0]), ElementsAre(100, 100, 200, 200));
  // With 21 points the square is half as large again: 60 x 100 around (130, 170) gives a side of
  // 150, so x runs from 55 to 205.
  EXPECT_THAT(Edges(rects[1]), ElementsAre(55, 95, 205, 245));
  // The numbers follow from a start held at the last pixel (639, 479): up to (700, 500) that is 61
  // x 21, and a square of 61 around (669.5, 489.5) begins at (639, 459).
  EXPECT_THAT(Edges(rects[2]), ElementsAre(639, 459, 700, 520));  // begins inside of the image
}

TEST(AlignOperations, SquareAroundEyesAndMouth) {
  // They lie as in the reference square of 40, at twice its size and from (100, 50) on.
  const cv_point2_t face[] = {
      {121.303992f, 70.910064f}, {158.97335f, 70.160526f}, {0, 0}, {130, 108.648968f}, {151.689072f, 112.648968f}};
  // The filler at 999 would pull the square far away if any index other than the intended ones
  // were read. The third point is (0, 0) in all sets and must not count either.
  std::vector<cv_point2_t> few(21, {999, 999}), many(106, {999, 999});
  std::copy_n(face, 5, &few[16]);
  for (int i = 0; const int at : {104, 105, 46, 84, 90}) many[at] = face[i++];
  const std::pair<const cv_point2_t*, int> sets[] = {{face, 5}, {few.data(), 21}, {many.data(), 106}};
  for (const auto& [points, count] : sets) {
    cv_rect_t rect{};
    ASSERT_EQ(cv_face_rect_from_landmarks(points, count, &rect), CV_OK);
    EXPECT_THAT(Edges(rect), Pointwise(FloatNear(1), std::vector{100, 50, 180, 130})) << count;
  }
  cv_rect_t rect{};
  // The array holds just five points, so the count has to be refused before any point beyond them
  // is read.
  EXPECT_EQ(cv_face_rect_from_landmarks(face, 68, &rect), kUnsupportedPointCount);
}
