/*
 * Checks how faces found in a picture are turned, cut out and boxed anew, with played networks
 * that give fixed answers. The first test covers the roll correction alone, the next two the crops
 * and the way boxes and angles are carried back to the picture, and the last runs both networks in
 * a row through the C interface. As the answers are fixed, the expected numbers can be worked out
 * by hand from rects, margins and angles.
 */
#include "face/pose/picture_refine.h"

#include <gmock/gmock.h>

#include "base/logged.h"
#include "face/played_package.h"
#include "image/cimage/test_image.h"

namespace {

using Blobs = FakeNet::Blobs;

// The lambdas capture by value, so the network keeps its own copies of outputs and answer after
// Package has returned. It gives the same answer whatever picture it is shown.
std::unique_ptr<protector::ModelLoader> Package(const char* net, const std::string& settings, std::vector<int> outputs,
                                                Blobs answer) {
  return PlayedPackage("param", settings, net,
                       [=] { return new PlayedNet(1, 40, outputs, [=](FakeNet&, const Blobs&) { return answer; }); });
}

std::vector<int> Sides(const cv_rect_t& rect) { return {rect.left, rect.top, rect.right, rect.bottom}; }

constexpr char kPose[] = R"({"rotate_cls_threshold": 0.5, "expand_ratio": 0.5})";

const TestImage kPicture(CV_PIX_FMT_GRAY8, 200, 200, Bytes(200 * 200, 1), 200);

}  // namespace

// The network picks one of four turns, which is added to the roll: 350 + 90 = 440 comes back as
// 80, while 0 - 90 stays -90. The scores are first weighed against one another: four ones make
// 0.25 each, below the threshold of 0.5, so 33 stays although each raw score is above it.
TEST(Roll, IsCorrectedWhereTheNetworkIsSure) {
  const struct {
    float before;
    std::vector<float> scores;  // of -180, -90, 0 and 90 degrees
    float after;
  } cases[] = {
      {350, {0, 0, 0, 9}, 80},   {0, {0, 9, 0, 0}, -90}, {270, {9, 0, 0, 0}, 90},     {33, {0, 0, 9, 0}, 33},
      {33, {0, 0, 0, 200}, 123}, {33, {1, 1, 1, 1}, 33}, {33, {0, -200, -200, 0}, 33}};  // exactly at the threshold
  // In the last row two scores share the weight, 0.5 each, and 33 stays: the share must exceed the
  // threshold, not just reach it. The exponential of 200 does not fit a float, yet that score has
  // to count as sure.
  for (const auto& row : cases) {
    // The package is gone at the end of this statement, so Pose has to take all it needs while it
    // is built.
    const kvsdk::Pose pose(*Package("pose", kPose, {4}, {Blob({1, 4, 1, 1}, row.scores)}));
    std::vector<float> degrees = {row.before};
    ASSERT_EQ(pose.GetRoll(&kPicture, {{50, 50, 90, 110}}, degrees), CV_OK);
    EXPECT_NEAR(degrees[0], row.after, 1e-3);
  }

  // This network answers without a single blob. The wrong pixel format is reported by a return
  // code, the missing output by an exception, and neither may touch degrees.
  const kvsdk::Pose pose(*Package("pose", kPose, {4}, {}));
  std::vector<float> degrees = {7};
  cv_image_t other = kPicture;
  other.pixel_format = CV_PIX_FMT_NV21;
  EXPECT_EQ(pose.GetRoll(&other, {{50, 50, 90, 110}}, degrees), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_THROW(pose.GetRoll(&kPicture, {{50, 50, 90, 110}}, degrees), kvsdk::core::CV_Common_Exception);
  EXPECT_EQ(degrees[0], 7);
  EXPECT_THAT(LoggedBy([&] {
                pose.GetRoll(&other, {{50, 50, 90, 110}}, degrees);
              }),
              testing::HasSubstr("GetRoll only can process GRAY8, RGB888, RGBA8888, BGR888, BGRA8888 format image!"));
  EXPECT_THAT(LoggedBy([&] {
                pose.GetRoll(&kPicture, {{50, 50, 90, 110}}, degrees);
              }),
              testing::HasSubstr("output_blobs.size() == 1"));
  degrees.clear();
  EXPECT_EQ(pose.GetRoll(&kPicture, {}, degrees), CV_E_INVALID_ARGUMENT);
}

// The left halves of two faces are bright, and the second is turned: there the lower half of the crop shows them.
TEST(PictureRefine, SeesEachFaceWithItsMargin) {
  TestImage picture(CV_PIX_FMT_GRAY8, 200, 200, Bytes(200 * 200), 200);
  const std::vector<cv_rect_t> rects = {{20, 20, 60, 60}, {100, 90, 180, 170}};
  for (const auto& [left, top, right, bottom] : rects)
    for (int y = top; y < bottom; ++y) std::fill_n(&picture.bytes[y * 200 + left], (right - left) / 2, 200);
  // Holds what the network that ran last was shown. The lambdas of the networks refer to it, so it
  // is declared before them.
  std::vector<float> seen;
  const auto package = [&](const char* net, const std::string& settings, const Blobs& answer) {
    return PlayedPackage("param", settings, net, [&seen, answer] {
      return new PlayedNet(1, 40, {4, 1}, [&seen, answer](FakeNet&, const Blobs& inputs) {
        const auto* values = reinterpret_cast<const float*>(inputs[0].data.get());
        seen.assign(values, values + inputs[0].count);
        return answer;
      });
    });
  };
  // The centre of a crop is at 20. One pixel just inside the bright half (half - 1) and one beyond
  // it (half + 2) pin down the scale; the gap between them leaves room for blur at the edge.
  const auto expect_half = [&](int half) {  // of a face, in pixels of the crop
    const auto is_bright = [&](int face, int x, int y) { return seen[(face * 40 + y) * 40 + x] > 0; };
    for (const auto& [away, bright] : {std::pair{-2, false}, {2, true}, {half - 1, true}, {half + 2, false}}) {
      EXPECT_EQ(is_bright(0, 20 - away, 20), bright) << away;
      EXPECT_EQ(is_bright(1, 20, 20 + away), bright) << away;
    }
  };
  // Equal scores leave the first face at 0, and the 9 turns the second from 90 to 180. The crops
  // are cut with the angles passed in, before this correction.
  const kvsdk::Pose pose(*package("pose", kPose, {Blob({2, 4, 1, 1}, {0, 0, 0, 0, 0, 0, 0, 9})}));
  std::vector<float> degrees = {0, 90};
  ASSERT_EQ(pose.GetRoll(&picture, rects, degrees), CV_OK);
  EXPECT_EQ(degrees, (std::vector<float>{0, 180}));
  // Margins of 0.5 on both sides make 80 pixels of the first face's 40, so 2 go to a pixel of the
  // crop and the 20 bright ones fill 10. The second face has 4 to a pixel, and its 40 fill 10 as
  // well.
  expect_half(10);

  const kvsdk::Refine refine(*package("refine", R"({"expand_ratio":0.125,"low_threshold":0.5,"high_threshold":0.9})",
                                      {Blob({2, 4, 1, 1}), Blob({2, 1, 1, 1})}));
  std::vector<kvsdk::refine_result> results;
  ASSERT_EQ(refine.GetRefine(&picture, rects, {0, 90}, &results), CV_OK);
  // Margins of 0.125 make 50 pixels of 40, which is 1.25 to a pixel of the crop: 20 / 1.25 = 16.
  expect_half(16);
}

TEST(PictureRefine, CorrectsEachFaceInItsOwnCrop) {
  // With margins of half their sides, faces of 40 and 80 pixels: 2 and 4 to a pixel of the crop.
  const std::vector<cv_rect_t> rects = {{20, 20, 60, 60}, {100, 90, 180, 170}};
  const kvsdk::Refine refine(*Package("refine",
                                      R"({"expand_ratio":0.5,"low_threshold":0.5,"high_threshold":0.9,"has_rotate":true,
                                          "rotate_type":"reg","angle_range":30,"roll_smooth_threshold":1})",
                                      {4, 1, 1},
                                      {Blob({2, 4, 1, 1}, {14, 10, 34, 20, 10, 21, 20, 29}),
                                       Blob({2, 1, 1, 1}, {0.25f, 0.75f}), Blob({2, 1, 1, 1}, {-185, 100})}));
  std::vector<kvsdk::refine_result> results;
  ASSERT_EQ(refine.GetRefine(&kPicture, rects, {0, 90}, &results), CV_OK);
  // The crop of the first face starts at (0, 0), so its box is just doubled: 14, 10, 34, 20 become
  // 28, 20, 68, 40.
  EXPECT_EQ(Sides(results[0].oriented_rect), (std::vector{28, 20, 68, 40}));
  EXPECT_EQ(Sides(results[0].rect), (std::vector{28, 20, 68, 40}));
  // The box is centred at (15, 25), which is (-5, 5) from the centre of the crop, or (-20, 20) in
  // pixels of the picture. The turn by 90 degrees makes that (-20, -20) from (140, 130), so the
  // new centre is (120, 110). The oriented rect keeps the box's 40 x 32; the upright one swaps the
  // sides.
  EXPECT_EQ(Sides(results[1].oriented_rect), (std::vector{100, 94, 140, 126}));
  EXPECT_EQ(Sides(results[1].rect), (std::vector{104, 90, 136, 130}));
  // GetRefine returns both faces in their order, even the first with its 0.25: low_threshold drops
  // nothing at this level.
  EXPECT_EQ(results[1].score, 0.75f);
  // Rolls are wrapped into half a turn either way: 0 - 185 becomes 175, and 90 + 100 becomes -170.
  EXPECT_EQ(results[0].roll, 175);
  EXPECT_EQ(results[1].roll, -170);
}

TEST(PictureRefine, KeepsTheFacesThatScoreWell) {
  // Two faces of 40 pixels, cut without a margin at their own scale. The network moves the boxes by 4 and halves them;
  // the faces lie on their sides, 90 degrees to the left.
  const auto pose = Package("pose", R"({"rotate_cls_threshold": 0.5, "expand_ratio": 0})", {4},
                            {Blob({3, 4, 1, 1}, {0, 9, 0, 0, 0, 9, 0, 0, 0, 9, 0, 0})});
  const auto refine = [](const char* rotation, Blobs outputs) {
    return Package("refine",
                   std::string(R"({"expand_ratio": 0, "low_threshold": 0.5, "high_threshold": 0.9)") + rotation + "}",
                   {4, 1, 10}, outputs);
  };
  const Blobs boxes = {Blob({3, 4, 1, 1}, {14, 10, 34, 20, 14, 10, 34, 20, 14, 10, 34, 20}),
                       Blob({3, 1, 1, 1}, {0.5f, 0.4f, 0.8f})};
  std::vector<float> classes(30);
  // Each face has a row of ten classes. With an angle_range of 30 they lie 6 degrees apart from
  // -30 on, so class 9 is -30 + 9 * 6 = 24.
  classes[0] = classes[10] = classes[29] = 9;  // -30, -30 and 24 degrees
  Blobs turned = boxes;
  turned.push_back(Blob({3, 10, 1, 1}, classes));

  cv_detection_result_t faces[3] = {};
  for (int i = 0; i < 3; ++i) faces[i].rect = {20 + 50 * i, 60, 60 + 50 * i, 100};
  const struct {
    const char* rotation;
    Blobs outputs;
    int steps;
    cv_rect_t oriented, upright;
    float first_roll, second_roll;
  } cases[] = {
      {"", boxes, 0, {25, 71, 45, 81}, {30, 66, 40, 86}, 0, 0},
      // 180 degrees: what lies 4 to the right and 5 above the centre of the crop lies on the other side of the picture.
      {R"(, "has_rotate": true, "rotate_type": "cls", "rotate_cls_threshold": 0.5, "angle_range": 30,
          "roll_smooth_threshold": 1)",
       turned,
       1,
       {26, 80, 46, 90},
       {26, 80, 46, 90},
       150,
       -156},
  };
  // With 0 steps the faces are turned by -90 once: the centre of the box, (4, -5) from that of the
  // crop, lands (-5, -4) from (40, 80). One step more makes it -180 and (-4, 5). The classes add
  // to that: -180 - 30 wraps to 150, and -180 + 24 to -156.
  for (const auto& row : cases) {
    SCOPED_TRACE(row.rotation);
    kvsdk::PictureRefine* refiner = nullptr;
    ASSERT_EQ(cv_common_picture_refine_create(pose.get(), refine(row.rotation, row.outputs).get(), &refiner), CV_OK);
    kvsdk::refine_result* results = nullptr;
    int count = 0;
    ASSERT_EQ(cv_common_picture_refine_process(refiner, &kPicture, row.steps, faces, 3, &results, &count), CV_OK);
    // The caller has to free the array; the owner does so even if an ASSERT below leaves the test.
    const std::unique_ptr<kvsdk::refine_result[]> owner(results);
    // The face with 0.4 is dropped, while 0.5, exactly at low_threshold, is enough. So results[1]
    // belongs to the third face.
    ASSERT_EQ(count, 2);
    EXPECT_EQ(Sides(results[0].oriented_rect), Sides(row.oriented));
    EXPECT_EQ(Sides(results[0].rect), Sides(row.upright));
    EXPECT_EQ(results[0].score, 0.5f);
    EXPECT_EQ(results[1].score, 0.8f);
    // Without has_rotate the roll is reported as 0, although the crop was cut at -90.
    EXPECT_NEAR(results[0].roll, row.first_roll, 1e-3);
    EXPECT_NEAR(results[1].roll, row.second_roll, 1e-3);
    EXPECT_EQ(cv_common_picture_refine_process(refiner, &kPicture, 0, faces, 0, &results, &count),
              CV_E_INVALID_ARGUMENT);
    cv_common_picture_refine_destroy(refiner);
  }

  kvsdk::PictureRefine* refiner = nullptr;
  // Packages that do not fit are refused at creation, not at the first picture: one of the wrong
  // kind, one that lacks the settings of its rotation, and one with no classes to spread the
  // angles over.
  EXPECT_EQ(cv_common_picture_refine_create(pose.get(), pose.get(), &refiner), CV_E_MODEL_FAILED);
  EXPECT_EQ(cv_common_picture_refine_create(pose.get(), refine(R"(, "has_rotate": true)", turned).get(), &refiner),
            CV_E_MODEL_FAILED);
  const auto no_classes = Package("refine",
                                  R"({"expand_ratio":0,"low_threshold":0,"high_threshold":0,"has_rotate":true,
                                      "rotate_type":"cls","rotate_cls_threshold":0,"angle_range":30,
                                      "roll_smooth_threshold":1})",
                                  {4, 1, 0}, {});
  EXPECT_EQ(LoggedBy([&] {
              EXPECT_EQ(cv_common_picture_refine_create(pose.get(), no_classes.get(), &refiner), CV_E_MODEL_FAILED);
            }),
            "rotation without classes");
  EXPECT_EQ(cv_common_picture_refine_create(nullptr, pose.get(), &refiner), CV_E_INVALID_ARGUMENT);
  // The null handle is reported ahead of the null result pointers.
  EXPECT_EQ(cv_common_picture_refine_process(nullptr, &kPicture, 0, faces, 3, nullptr, nullptr), CV_E_INVALID_HANDLE);
}
