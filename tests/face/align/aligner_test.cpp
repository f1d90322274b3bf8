#include <gmock/gmock.h>

#include "base/logged.h"
#include "face/align/aligner_deep.h"
#include "face/align/aligner_occlusion.h"
#include "face/played_package.h"
#include "image/cimage/test_image.h"

using namespace kvsdk;
using testing::ElementsAre;

namespace {

constexpr int kSide = 16;
constexpr char kMeanPose[] = R"("mean_pose":[[4,4],[12,4],[8,12]])";
const std::vector<float> kMean = {4, 4, 12, 4, 8, 12};

// Every face gets the mean pose, shifted down by its number, and the inputs are kept.
struct World {
  std::vector<float> input;
  bool fail = false;

  std::unique_ptr<protector::ModelLoader> Package(const std::string& more, int channels = 3) {
    return PlayedPackage("param", "{" + std::string(kMeanPose) + more + "}", "align", [this, channels] {
      return new PlayedNet(channels, kSide, {6, 1, 6}, [this](FakeNet&, const FakeNet::Blobs& inputs) {
        const auto* values = reinterpret_cast<const float*>(inputs[0].data.get());
        input.assign(values, values + inputs[0].count);
        return fail ? FakeNet::Blobs{} : Answer(inputs[0].num());
      });
    });
  }

  static FakeNet::Blobs Answer(int faces) {
    std::vector<float> points, scores, visible;
    for (int i = 0; i < faces; ++i) {
      for (int k = 0; k < 6; ++k) points.push_back(kMean[k] + (k % 2 ? static_cast<float>(i) : 0));
      scores.push_back(0.5f + 0.25f * static_cast<float>(i));
      for (float value : {2.f, 2.f, 3.f, 1.f, 0.f, 200.f}) visible.push_back(value);
    }
    return {Blob({faces, 6, 1, 1}, points), Blob({faces, 1, 1, 1}, scores), Blob({faces, 6, 1, 1}, visible)};
  }
};

struct Frame : TestImage {
  Frame(cv_pixel_format format, const Bytes& pixel)
      : TestImage(format, 64, 64, Bytes(64 * 64 * pixel.size()), 64 * static_cast<int>(pixel.size())) {
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = pixel[i % pixel.size()];
  }
};

constexpr char kHeads[] = R"(,"has_score":true,"has_occlusion":true,"crop_ratio":0.25)";

}  // namespace

TEST(AlignerOcclusion, FacesByRectangle) {
  World world;
  AlignerOcclusion aligner(*world.Package(kHeads), 0);
  Frame frame(CV_PIX_FMT_BGR888, {1, 2, 3});
  landmarks_result faces[2];
  landmarks_result* pointers[] = {&faces[0], &faces[1]};
  // 32 x 20 pixels become a square of 32 and with the margin one of 48: three pixels to one of the crop.
  aligner.AlignBatch(&frame, {{10, 20, 42, 40}, {10, 20, 42, 40}}, pointers, 0);
  EXPECT_NEAR(faces[0].points[0].x, 10 - 8 + 3 * 4, 1e-3);
  EXPECT_NEAR(faces[0].points[0].y, 14 - 8 + 3 * 4, 1e-3);
  EXPECT_NEAR(faces[1].points[2].y, 14 - 8 + 3 * 13, 1e-3);  // the second face has its own numbers
  EXPECT_EQ(faces[0].extra_points[0].x, 4);
  EXPECT_EQ(faces[1].score, 0.75f);
  EXPECT_THAT(faces[1].occlusion, ElementsAre(1, 0, 1));
  EXPECT_NEAR(faces[1].point_values[1], 0.1192f, 1e-4);
  EXPECT_EQ(faces[1].point_values[2], 1);
  EXPECT_EQ(faces[0].input_size, kSide);

  // The same square turned about its centre.
  aligner.AlignRotatedRects(&frame, {{10, 20, 42, 40}}, {90}, pointers);
  EXPECT_NEAR(faces[0].points[0].x, 26 - 3 * (4 - 8), 1e-3);
  EXPECT_NEAR(faces[0].points[0].y, 30 + 3 * (4 - 8), 1e-3);

  // The middle of the box goes where the mean pose has its middle.
  AlignerOcclusion lower(*world.Package(std::string(kHeads) + R"(,"mean_pose":[[4,6],[12,6],[8,14]])"), 0);
  lower.AlignRotatedRects(&frame, {{10, 20, 42, 40}}, {0}, pointers);
  EXPECT_NEAR(faces[0].points[0].x, 26 + 3 * (4 - 8), 1e-3);
  EXPECT_NEAR(faces[0].points[0].y, 30 + 3 * (4 - 10), 1e-3);
}

TEST(AlignerOcclusion, StillFaceKeepsItsCrop) {
  World world;
  AlignerOcclusion aligner(*world.Package(kHeads), 0);
  Frame frame(CV_PIX_FMT_GRAY8, {100});
  landmarks_result face;
  landmarks_result* pointer = &face;
  const auto align_at = [&](float x) {
    face.points = {{x, 20, 0}, {x + 16, 20, 0}, {x + 8, 36, 0}};  // twice the mean pose
    aligner.Align(&frame, &pointer, 1);
    return face.affine_matrix;
  };
  const std::vector<float> first = align_at(20);
  EXPECT_NEAR(face.points[1].x, 36, 1e-3);
  EXPECT_NEAR(first[0], 0.5f, 1e-4);
  EXPECT_EQ(align_at(20.2f), first);
  EXPECT_NE(align_at(23), first);

  face.affine_matrix.assign(9, 0);  // a record that never had a crop
  EXPECT_NEAR(align_at(20)[0], 0.5f, 1e-4);
}

TEST(AlignerOcclusion, EveryPixelFormatGivesTheSamePlanes) {
  const struct {
    cv_pixel_format format;
    std::vector<uint8_t> pixel;
  } cases[] = {{CV_PIX_FMT_BGR888, {10, 20, 30}},
               {CV_PIX_FMT_RGB888, {30, 20, 10}},
               {CV_PIX_FMT_BGRA8888, {10, 20, 30, 99}},
               {CV_PIX_FMT_RGBA8888, {30, 20, 10, 99}}};
  landmarks_result face;
  landmarks_result* pointer = &face;
  for (const auto& [format, pixel] : cases) {
    World world;
    constexpr char kStatic[] = R"(,"normalize":"static","norm_mean":[10,10,10],"norm_std":[1,2,2])";
    AlignerOcclusion aligner(*world.Package(std::string(kHeads) + kStatic), 0);
    Frame frame(format, pixel);
    aligner.AlignBatch(&frame, {{20, 20, 40, 40}}, &pointer, 0);
    ASSERT_EQ(world.input.size(), 3u * kSide * kSide);
    for (int plane : {0, 1, 2}) EXPECT_EQ(world.input[plane * kSide * kSide + 5], 5 * plane) << format;
  }
  World world;
  AlignerOcclusion gray(*world.Package(std::string(kHeads) + R"(,"normalize":"standard")", 1), 0);
  Frame frame(CV_PIX_FMT_BGR888, {51, 51, 51});
  gray.AlignBatch(&frame, {{20, 20, 40, 40}}, &pointer, 0);
  EXPECT_NEAR(world.input[0], -0.3f, 1e-6);
}

TEST(AlignerOcclusion, RefusesWhatDoesNotFit) {
  World world;
  using testing::HasSubstr;
  const struct {
    const char *settings, *condition;
  } packages[] = {
      {R"(,"interpolate":"cubic")", R"(json["interpolate"].string_value()=="bilinear")"},
      {R"(,"align_from":"a")", "align_from.empty() == align_to.empty()"},
      {R"(,"normalize":"static")", R"(!json["norm_mean"].is_null())"},
      {R"(,"normalize":"static","norm_mean":[1,2],"norm_std":[1,2])", "input_channel==norm_mean.size()"},
      {R"(,"mean_pose":null)", R"(!json["mean_pose"].is_null())"},
      {R"(,"mean_pose":[[1]])", "point.size() >= 2"},
      {R"(,"has_roi":true)", "roi_param_dim[1] == 5"},
  };
  for (const auto& row : packages) {
    const auto construct = [&] { AlignerOcclusion aligner(*world.Package(row.settings), 0); };
    EXPECT_EQ(CodeOf(construct), -8) << row.settings;
    EXPECT_THAT(LoggedBy(construct), HasSubstr(row.condition));
  }
  EXPECT_EQ(CodeOf([&] { AlignerOcclusion aligner(*world.Package("", 2), 0); }), -8);
  EXPECT_EQ(CodeOf([&] { AlignerOcclusion aligner(*world.Package(R"(,"normalize":1)"), 0); }), 0);

  AlignerOcclusion aligner(*world.Package(kHeads), 0);
  landmarks_result face;
  landmarks_result* pointer = &face;
  const auto align = [&](cv_pixel_format format, int stride, int rotation) {
    Frame frame(format, {1, 2, 3});
    frame.stride = stride;
    return CodeOf([&] { aligner.AlignBatch(&frame, {{20, 20, 40, 40}}, &pointer, rotation); });
  };
  EXPECT_EQ(align(CV_PIX_FMT_NV21, 64, 0), -6);
  EXPECT_EQ(align(CV_PIX_FMT_BGR888, 100, 0), -1);
  EXPECT_EQ(align(CV_PIX_FMT_BGR888, 192, 45), -1);
  EXPECT_THAT(LoggedBy([&] { align(CV_PIX_FMT_NV21, 64, 0); }),
              HasSubstr("AlignerOcclusion only can process GRAY8, RGB888, RGBA8888, BGR888, BGRA8888 format image!"));
  EXPECT_THAT(LoggedBy([&] { align(CV_PIX_FMT_BGR888, 100, 0); }), HasSubstr("t >= bytes_per_pixel * _w"));

  // The landmarks survive, so that the next frame can start from them.
  face.points = {{20, 20, 0}, {36, 20, 0}, {28, 36, 0}};
  Frame chroma(CV_PIX_FMT_NV21, {1});
  EXPECT_EQ(CodeOf([&] { aligner.Align(&chroma, &pointer, 1); }), -6);
  ASSERT_EQ(face.points.size(), 3u);
  EXPECT_EQ(face.points[1].x, 36);

  // A network with an output more than the settings say, and one that fails.
  AlignerOcclusion mismatched(*world.Package(R"(,"has_score":true)"), 0);
  Frame frame(CV_PIX_FMT_GRAY8, {1});
  EXPECT_EQ(CodeOf([&] { mismatched.AlignBatch(&frame, {{20, 20, 40, 40}}, &pointer, 0); }), -4);
  world.fail = true;
  aligner.AlignBatch(&frame, {{20, 20, 40, 40}}, &pointer, 0);
  EXPECT_EQ(face.score, 0);
  EXPECT_EQ(face.points.size(), 3u);
}

TEST(AlignerOcclusion, ForcedPointCountReadsEachFaceFromItsOwnStart) {
  for (int count : {2, 5}) {
    World world;
    const std::string forced = R"(,"force_point_count":)" + std::to_string(count);
    AlignerOcclusion aligner(*world.Package(kHeads + forced), 0);
    EXPECT_EQ(aligner.GetPointsCount(), count);
    Frame frame(CV_PIX_FMT_GRAY8, {1});
    landmarks_result faces[2];
    landmarks_result* pointers[] = {&faces[0], &faces[1]};
    aligner.AlignBatch(&frame, {{20, 20, 36, 36}, {20, 20, 36, 36}}, pointers, 0);
    EXPECT_EQ(faces[1].extra_points[1].x, 12);
    EXPECT_EQ(faces[1].extra_points[1].y, 5);
    EXPECT_EQ(faces[1].occlusion.size(), static_cast<size_t>(count));
  }
}

TEST(AlignerOcclusion, SecondStageRefinesThePoints) {
  struct StagedNet : PlayedNet {
    using FakeNet::Run;
    using PlayedNet::PlayedNet;
    Blobs Run(Blobs& inputs, const std::vector<std::string>& from, const std::vector<std::string>& to, bool) override {
      EXPECT_THAT(from, ElementsAre("first"));
      EXPECT_THAT(to, ElementsAre("second"));
      return FakeNet::Run(inputs, nullptr, nullptr, false);
    }
  };
  const std::string settings = "{" + std::string(kMeanPose) + R"(,"align_from":"first","align_to":"second"})";
  const auto package = PlayedPackage("param", settings, "align", [] {
    return new StagedNet(1, kSide, {6}, [](FakeNet& net, const FakeNet::Blobs&) {
      net.named["second"] = Blob({1, 6, 1, 1}, {5, 4, 12, 4, 8, 12});
      return FakeNet::Blobs{Blob({1, 6, 1, 1}, kMean)};
    });
  });
  AlignerOcclusion aligner(*package, 0);
  Frame frame(CV_PIX_FMT_GRAY8, {100});
  landmarks_result face;
  landmarks_result* pointer = &face;
  // The extra points are those of the first stage when the network runs as a whole.
  for (const auto& [staged, extra] : {std::pair{0u, 4.f}, {1u, 5.f}}) {
    aligner.SetConfig(AlignerOcclusion::kStagedRun, staged, nullptr);
    aligner.AlignBatch(&frame, {{16, 16, 32, 32}}, &pointer, 0);
    EXPECT_NEAR(face.points[0].x, 16 + 5, 1e-3) << staged;
    EXPECT_EQ(face.extra_points[0].x, extra) << staged;
  }
}

TEST(AlignerDeep, ScoresAndMatrices) {
  int outputs = 2;
  const auto package = PlayedPackage("param", "{" + std::string(kMeanPose) + "}", "align", [&] {
    return new PlayedNet(1, kSide, {6, 1}, [&](FakeNet&, const FakeNet::Blobs& inputs) {
      FakeNet::Blobs answer = World::Answer(inputs[0].num());
      answer.resize(outputs);
      return answer;
    });
  });
  AlignerDeep aligner(*package);
  EXPECT_EQ(aligner.GetAlignThreshold(), 0.01f);
  EXPECT_THAT(aligner.GetSupportedFormats(), ElementsAre(CV_PIX_FMT_GRAY8));
  Frame frame(CV_PIX_FMT_GRAY8, {100});
  landmarks_result face;
  landmarks_result* pointer = &face;
  aligner.AlignBatch(&frame, {{16, 16, 32, 32}}, &pointer, 0);
  EXPECT_EQ(face.score, 0.5f);
  EXPECT_NEAR(face.points[0].x, 20, 1e-4);
  EXPECT_EQ(face.affine_matrix.size(), 36u);
  outputs = 1;
  aligner.AlignBatch(&frame, {{16, 16, 32, 32}}, &pointer, 0);
  EXPECT_EQ(face.score, 1);
  outputs = 3;
  EXPECT_EQ(CodeOf([&] { aligner.AlignBatch(&frame, {{16, 16, 32, 32}}, &pointer, 0); }), -4);
}
