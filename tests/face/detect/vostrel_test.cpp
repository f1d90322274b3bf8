/*
 * Checks a face detector on small painted pictures, with fake networks whose answers can be worked
 * out by hand. MeanDetector builds a detector whose proposal network scores the brightness of each
 * cell, and the tests then change its parameters or swap in the fixed answers of Finding and
 * Answering. A picture goes through Detect or FindFaces, which prepare it, run the networks and
 * bring the boxes back to the scale of the picture. Rects and Fields turn the results into plain
 * numbers to compare. The arrays that Detect and HandOut give out belong to the caller.
 */
#include "face/detect/vostrel.h"

#include <gmock/gmock.h>

#include <cmath>

#include "face/detect/clahe.h"
#include "face/detect/fake_net.h"
#include "image/cimage/test_image.h"

using namespace kvsdk::detection;
using testing::ElementsAre;

namespace {

constexpr int kStride = 16;

// A one-layer network: the mean of each cell of 16 x 16 values is its score, and no box moves.
FakeNet::Blobs MeanOfCells(FakeNet& net, const FakeNet::Blobs& inputs) {
  // Only the first plane of the first input is read. That is enough because Fill gives the
  // channels of a pixel the same value.
  const auto [n, c, h, w] = inputs.at(0).shape;
  const auto* values = reinterpret_cast<const float*>(inputs[0].data.get());
  // Rows and columns that fill no whole cell are dropped: an input of 76 x 50 has 4 columns and 3
  // rows. The loops below stop at the same limit, or their index would leave the row or the
  // vector.
  const int rows = h / kStride, columns = w / kStride;
  std::vector<float> scores(rows * columns);
  for (int y = 0; y < rows * kStride; ++y)
    for (int x = 0; x < columns * kStride; ++x)
      scores[y / kStride * columns + x / kStride] += values[y * w + x] / (kStride * kStride);
  net.named = {{"score", Blob({1, 1, rows, columns}, scores)}, {"box", Blob({1, 4, rows, columns})}};
  return {net.named["score"], net.named["box"]};
}

// A network that always finds the same: these scores on its first level, nothing on the second. Only decoders for one
// level look at the outputs.
std::unique_ptr<FakeNet> Finding(const protector::ShadowBlob& scores,
                                 const FakeNet::Blobs& outputs = {Blob({1, 1, 1, 1})}) {
  auto net = std::make_unique<FakeNet>(outputs);
  // The second level has as many score channels as the first, so both agree on the number of
  // classes. Its single cell scores nothing.
  net->named = {{"score", scores},
                {"box", Blob({1, 4, scores.shape[2], scores.shape[3]})},
                {"none", Blob({1, scores.shape[1], 1, 1})},
                {"nowhere", Blob({1, 4, 1, 1})}};
  return net;
}

// One that answers with these rows for two faces.
std::unique_ptr<FakeNet> Answering(const std::vector<float>& first, const std::vector<float>& second) {
  const auto rows = [](const std::vector<float>& values) {
    // Half of the values belong to each face: 24 values become 12 per face. An empty list gives
    // rows of length 0, for a network whose second output is not wanted.
    return Blob({2, static_cast<int>(values.size()) / 2, 1, 1}, values);
  };
  return std::make_unique<FakeNet>(FakeNet::Blobs{rows(first), rows(second)});
}

using Detector = DetectorVostrel<cv_detection_result_t>;

// Its second level sees nothing.
std::unique_ptr<Detector> MeanDetector() {
  auto detector = std::make_unique<Detector>();
  detector->rpn_net = std::make_unique<FakeNet>([](FakeNet& net, const FakeNet::Blobs& inputs) {
    FakeNet::Blobs outputs = MeanOfCells(net, inputs);
    // MeanOfCells replaces the whole map on each run, so the second level has to be added after
    // it.
    net.named["none"] = Blob({1, 1, 1, 1});
    net.named["nowhere"] = Blob({1, 4, 1, 1});
    return outputs;
  });
  VostrelParameters& params = detector->params;
  // White becomes 1 and a value of 200 becomes 0.78, so the mean of a cell can be compared with
  // the thresholds below.
  params.image_std = {255, 255, 255};
  params.resize_type = "none";
  params.scale = {{}};
  params.all_in_one = true;
  params.rpn_output_name = {{"score", "box"}, {"none", "nowhere"}};
  params.rpn_output_num = 2;
  params.stride_x = params.stride_y = {kStride, kStride};
  // Edges count from 1 and include the last pixel. The cell in column 2 and row 1 moves its anchor
  // by 32 and 16, which gives 33 17 48 32.
  params.anchors = {{{1, 1, 16, 16}}, {{1, 1, 16, 16}}};
  params.rpn_pre_topk = params.rpn_aft_topk = 100;
  // The two lower thresholds are for dark images; DarkImagesHaveTheirThresholds shows when each
  // one counts.
  params.rpn_thres = 0.5f;
  params.rpn_thres_low = 0.25f;
  params.rpn_thres_low2 = 0.1f;
  params.thresh_presets = {0.5f, 0.6f, 0.7f, 0.8f, 0.9f};
  params.rpn_nms = 0.5f;
  return detector;
}

struct Picture : TestImage {
  Picture(int format, int width, int height, int gap = 0)
      : TestImage(format, width, height, Bytes((width * (format == CV_PIX_FMT_BGR888 ? 3 : 1) + gap) * height),
                  width * (format == CV_PIX_FMT_BGR888 ? 3 : 1) + gap) {}

  // Takes pixels counted from 0, with right and bottom left out, unlike the boxes of the detector:
  // filling from 32 to 48 is found as 33 to 48.
  void Fill(int left, int top, int right, int bottom, uint8_t value) {
    const int channels = pixel_format == CV_PIX_FMT_BGR888 ? 3 : 1;
    for (int y = top; y < bottom; ++y)
      std::fill_n(&bytes[y * stride + left * channels], (right - left) * channels, value);
  }
};

std::vector<float> Fields(const cv_detection_result_t& face) {
  // Whole numbers become floats so that one vector can hold them beside the scores. INT32_MAX is
  // rounded on the way, so an expected value needs the same cast.
  const auto f = [](int value) { return static_cast<float>(value); };
  return {f(face.rect.left), f(face.rect.top),    f(face.rect.right), f(face.rect.bottom), face.score,
          f(face.label),     f(face.orientation), face.aux_value,     f(face.aux_index)};
}

std::vector<std::vector<int>> Rects(Detector& detector, const cv_image_t& image) {
  cv_detection_result_t* faces = nullptr;
  int count = -1;
  detector.Detect(&image, &faces, &count);
  // Takes over the array, which is null when there are no faces.
  const std::unique_ptr<cv_detection_result_t[]> owner(faces);
  std::vector<std::vector<int>> rects;
  for (int i = 0; i < count; ++i)
    rects.push_back({faces[i].rect.left, faces[i].rect.top, faces[i].rect.right, faces[i].rect.bottom});
  return rects;
}

}  // namespace

TEST(DetectorVostrel, FindsWhatTheNetworkSees) {
  const auto detector = MeanDetector();
  for (int gap : {0, 64}) {  // padded rows change nothing
    Picture picture(CV_PIX_FMT_BGR888, 96, 64, gap);
    picture.Fill(32, 16, 48, 32, 255);
    picture.Fill(64, 48, 80, 64, 200);
    // The better score comes first: 1 for the white patch, 0.78 for the one of 200.
    EXPECT_THAT(Rects(*detector, picture), ElementsAre(ElementsAre(33, 17, 48, 32), ElementsAre(65, 49, 80, 64)))
        << gap;
  }
  Picture picture(CV_PIX_FMT_BGR888, 96, 64);
  picture.Fill(32, 16, 48, 32, 255);
  detector->params.inputimage_format = CV_PIX_FMT_GRAY8;  // converted
  EXPECT_EQ(Rects(*detector, picture).size(), 1u);

  // 4:2:0 pictures have even sides: this one is drawn as 76 x 50.
  picture.Fill(20, 20, 40, 40, 255);
  detector->params.inputimage_format = CV_PIX_FMT_NV21;
  detector->params.resize_type = "fix_range";
  // The short side limits the scale: 51 / 64 makes 76.5 x 51, cut to even sides. The patch from 20
  // to 40 then nearly fills the cell from 16 to 32, while the older patch covers too little of its
  // cells to reach 0.5.
  detector->params.scale = {{51, 77}};
  EXPECT_THAT(Rects(*detector, picture), ElementsAre(ElementsAre(21, 21, 40, 40)));

  picture.Fill(0, 0, 96, 64, 0);
  const cv_image_t image = picture;
  // Neither start value is a possible answer, so the test sees that Detect writes both even when
  // it finds nothing.
  auto* faces = reinterpret_cast<cv_detection_result_t*>(1);
  int count = -1;
  detector->Detect(&image, &faces, &count);
  EXPECT_EQ(faces, nullptr);
  EXPECT_EQ(count, 0);
}

// Every stage moves both faces and scores them anew. The network sees the picture smaller: one of its pixels is two
// across and three down.
TEST(DetectorVostrel, EveryStageHasItsSay) {
  const auto detector = MeanDetector();
  VostrelParameters& params = detector->params;
  params.resize_type = "fix_size";
  // The picture is 161 x 121 and the input 81 x 41, so the steps between the outermost pixels are
  // 160 / 80 = 2 and 120 / 40 = 3. An edge e comes back as (e - 1) * 2 + 1 across and (e - 1) * 3
  // + 1 down.
  params.scale = {{41, 81}};
  params.rpn_output_name = {{"score", "box", "mood"}, {"none", "nowhere", "no mood"}};
  params.stride_x = {20, 1};
  params.stride_y = {10, 1};
  params.anchors[0] = {{1, 1, 10.5f, 14}};
  std::vector<float> scores(12), moods(24);  // the faces lie in the first and in the last cell
  scores[0] = 0.9f;
  // Index 11 is row 2, column 3, so the anchor moves by 60 and 20 to 61 21 70.5 34, and in the
  // picture to 121 61 140 100.
  scores[11] = 0.85f;
  // The moods are two planes of 12 cells. Index 12 is the second plane of the first cell, index 11
  // the first plane of the last cell; the better plane ends up in aux_index and its value in
  // aux_value.
  moods[12] = 0.4f;
  moods[11] = 0.6f;
  auto proposals = Finding(Blob({1, 1, 3, 4}, scores));  // 1 1 20 40 and 121 61 140 100
  proposals->named["mood"] = Blob({1, 2, 3, 4}, moods);
  proposals->named["no mood"] = Blob({1, 2, 1, 1});
  detector->rpn_net = std::move(proposals);

  params.rpn_only = false;
  params.det_thres = 0.5f;
  params.det_nms = 0.5f;
  params.det_external_nms = -1;
  params.detection_stds = {1, 1, 1, 1};
  // Each face has four box values for each of three classes, and only those of its best class
  // count. The first face is class 1 and moves right by half its width of 20; the second is class
  // 2 and moves up by a quarter of its height of 40.
  detector->det_net = Answering({0, 0, 0, 0, 0.5f, 0, 0, 0, 0, 0,      0, 0,  //
                                 0, 0, 0, 0, 0,    0, 0, 0, 0, -0.25f, 0, 0},
                                {0, 0.8f, 0, 0, 0, 0.75f});  // 11 1 30 40 and 121 51 140 90
  detector->stage2 = std::make_unique<VostrelStage2Parameters>();
  detector->stage2->box_stds.fill(1);
  // This stage measures a side without its last pixel. The first face moves down by 40 - 1 = 39,
  // to 40 and 79, and the second left by 20 - 1 = 19, to 102 and 121.
  detector->stage2->net = Answering({0, 0, 0, 0, 0, 1, 0, 0,  //
                                     0, 0, 0, 0, -1, 0, 0, 0},
                                    {0, 0.7f, 0, 0.65f});
  params.filter = true;
  params.filter_lower_thres = 0.5f;
  params.det_thres_high = 1;
  // The final scores come from here: 0.25 becomes 0.625 and 0.875 becomes 0.9375, which is 0.5 + s
  // / 2, between the lower limit of 0.5 and the upper one of 1. The faces keep their order
  // although the second now scores higher.
  detector->filter_net = Answering({0, 0.25f, 0, 0.875f}, {});

  const Picture picture(CV_PIX_FMT_BGR888, 161, 121);
  cv_detection_result_t* faces = nullptr;
  int count = 0;
  detector->Detect(&picture, &faces, &count);
  const std::unique_ptr<cv_detection_result_t[]> owner(faces);
  ASSERT_EQ(count, 2);
  const std::vector<float>& regions = static_cast<FakeNet&>(*detector->det_net).seen;
  // The height's ratio, 41 / 121, is expected for this horizontal edge too, which gives 47.4; the
  // width's ratio would give 70.4.
  EXPECT_FLOAT_EQ(regions.at(8), 140 * 41 / 121.f) << "the right edge of the second face in the input";
  EXPECT_THAT(Fields(faces[0]), ElementsAre(11, 40, 30, 79, 0.625f, 1, 0, 0.4f, 1));
  EXPECT_THAT(Fields(faces[1]), ElementsAre(102, 51, 121, 90, 0.9375f, 2, 1, 0.6f, 0));

  detector->ReleaseNetworks();
  for (const auto* net : {&detector->rpn_net, &detector->det_net, &detector->filter_net})
    EXPECT_EQ(static_cast<FakeNet&>(**net).releases, 1);
}

TEST(DetectorVostrel, SettingsChooseTheDecoder) {
  const struct {
    const char* what;
    void (*choose)(VostrelParameters&);
    std::vector<float> edges_and_score;
  } cases[] = {
      {"one level", [](VostrelParameters& params) { params.rpn_output_num = 1; }, {1, 1, 39, 32, 0.9f}},
      {"classes", [](VostrelParameters& params) { params.all_in_one = true; }, {1, 1, 39, 32, 0.8f}},
      {"background and face", [](VostrelParameters&) {}, {1, 1, 39, 32, 0.7f}},
      {"a second stage for every class",
       [](VostrelParameters& params) {
         params.velquorn2 = true;
         params.rpn_only = false;
       },
       {2, 2, 40, 32, 0.55f}},
      {"proposals that stay in the input",
       [](VostrelParameters& params) { params.pod_name = "faster_rcnn"; },
       {2, 2, 40, 32, 0.6f}},
  };
  for (const auto& [what, choose, edges_and_score] : cases) {
    const auto detector = MeanDetector();
    // The scores differ from place to place, so the score of the face tells which decoder ran: 0.9
    // stands only in the outputs, 0.8 and 0.7 in the named blob, 0.55 and 0.6 in the second
    // network.
    detector->rpn_net = Finding(Blob({1, 2, 1, 1}, {0.8f, 0.7f}), {Blob({1, 4, 1, 1}), Blob({1, 2, 1, 1}, {0, 0.9f})});
    detector->det_net =
        std::make_unique<FakeNet>(FakeNet::Blobs{Blob({1, 8, 1, 1}), Blob({1, 2, 1, 1}, {0.55f, 0.6f})});
    detector->params.resize_type = "fix_range";
    // The input is 32 x 16. The right edge 20 comes back as 19 * 63 / 31 + 1 = 39.6, cut to 39.
    // The last two cases instead multiply by 2, hence 2 2 40 32.
    detector->params.scale = {{16, 32}};  // half as large
    detector->params.anchors = {{{1, 1, 20, 16}}, {{1, 1, 20, 16}}};
    detector->params.all_in_one = false;
    choose(detector->params);
    const std::vector<DetectionRecord> faces = detector->FindFaces(Picture(CV_PIX_FMT_BGR888, 64, 32));
    ASSERT_EQ(faces.size(), 1u) << what;
    const cv_rect_t rect = ToRect(faces[0]);
    EXPECT_THAT(edges_and_score, ElementsAre(rect.left, rect.top, rect.right, rect.bottom, faces[0].score)) << what;
    detector->rpn_net = Finding(Blob({1, 2, 1, 1}), {});  // it fails
    EXPECT_THROW(detector->FindFaces(Picture(CV_PIX_FMT_BGR888, 64, 32)), kvsdk::core::CV_Common_Exception) << what;
  }
}

TEST(DetectorVostrel, ScalesAreTriedInTurn) {
  const auto detector = MeanDetector();
  detector->params.resize_type = "fill_bnd";
  // At 16 x 16 the white patch covers about 4 x 4 pixels of the only cell, a score near 0.06, so
  // the search goes on to the second size.
  detector->params.scale = {{16, 16}, {96, 64}, {48, 32}};
  detector->params.is_resize_nearest = true;
  Picture picture(CV_PIX_FMT_BGR888, 128, 64);
  picture.Fill(64, 32, 96, 64, 255);
  // Drawn as 64 x 32 on a canvas of 64 x 96: the cell (32, 16) of the network is a quarter of the image's height.
  const std::vector<std::vector<int>> rects = Rects(*detector, picture);
  ASSERT_EQ(rects.size(), 1u);
  EXPECT_THAT(rects[0], ElementsAre(65, 33, 95, 64));
  // The second size finds the face, so the third is not tried.
  EXPECT_EQ(static_cast<FakeNet&>(*detector->rpn_net).runs, 2);
}

TEST(DetectorVostrel, DarkImagesHaveTheirThresholds) {
  const auto detector = MeanDetector();
  // The thresholds 0.1, 0.25 and 0.5 let three, two and one of these scores pass, so the number of
  // faces shows which threshold was used.
  detector->rpn_net = Finding(Blob({1, 1, 1, 3}, {0.6f, 0.3f, 0.15f}));
  // Refers into the network set just above. Replacing rpn_net later in the test would leave it
  // dangling.
  const std::vector<float>& seen = static_cast<FakeNet&>(*detector->rpn_net).seen;
  VostrelParameters& params = detector->params;
  params.inputimage_format = CV_PIX_FMT_GRAY8;
  params.equalize_threshold = 40;
  params.equalize_threshold2 = 20;
  params.scale = {{64, 96}};
  const auto faces = [&](int brightness) {
    Picture picture(CV_PIX_FMT_GRAY8, 96, 64);
    picture.Fill(0, 48, 96, 64, static_cast<uint8_t>(4 * brightness));  // all light is in the last quarter
    const Bytes before = picture.bytes;
    const size_t count = Rects(*detector, picture).size();
    // Equalizing must work on a copy; the caller's pixels stay as they were.
    EXPECT_EQ(picture.bytes, before);
    return count;
  };
  const struct {
    bool histogram, whole_image;
    const char* resize_type;
  } cases[] = {{true, true, "fix_size"}, {true, false, "fix_size"}, {true, false, "none"}, {false, true, "none"}};
  for (const auto& [histogram, whole_image, resize_type] : cases) {
    params.resize_type = resize_type;
    params.equalize_hist = histogram;
    params.equalize_hist_global = whole_image;
    params.clahe = !histogram;
    // The values lie on both sides of the limits 20 and 40. The last one is dark again after a
    // bright image, which shows that the usual threshold does not stick.
    for (const auto& [brightness, count] : {std::pair{19, 3u}, {20, 2u}, {39, 2u}, {40, 1u}, {30, 2u}}) {
      EXPECT_EQ(faces(brightness), count) << histogram << whole_image << resize_type << brightness;
      if (histogram) {
        // A dark image is stretched until its brightest pixel is white. From 40 on it is left
        // alone, and the bright quarter keeps 4 * 40 = 160.
        EXPECT_FLOAT_EQ(*std::max_element(seen.begin(), seen.end()), brightness < 40 ? 1 : 160.f / 255);
      }
    }
  }

  // The threshold of bright images can be set. What the last image was does not matter.
  detector->SetThreshold(0.2f);
  EXPECT_EQ(faces(40), 2u);
  EXPECT_EQ(faces(30), 2u);
  detector->SetThreshold(0.75f);
  EXPECT_EQ(faces(40), 0u);
  EXPECT_EQ(faces(30), 2u);
  // What SetThreshold was given does not come back here.
  EXPECT_EQ(detector->GetThreshold(), 0);
  detector->SelectThresholdPreset(2);
  EXPECT_EQ(params.rpn_thres, 0.7f);
  // There are five presets, counted from 0; a number outside them changes nothing.
  detector->SelectThresholdPreset(5);
  detector->SelectThresholdPreset(-1);
  EXPECT_EQ(params.rpn_thres, 0.7f);
}

TEST(DetectorVostrel, PreparesThePicture) {
  const auto detector = MeanDetector();
  detector->rpn_net = Finding(Blob({1, 1, 1, 1}));
  const std::vector<float>& seen = static_cast<FakeNet&>(*detector->rpn_net).seen;
  VostrelParameters& params = detector->params;
  params.inputimage_format = CV_PIX_FMT_GRAY8;
  params.image_std[0] = 1;
  params.clahe = true;
  Picture picture(CV_PIX_FMT_GRAY8, 96, 64);
  // The largest value is 2 * 95 + 63 = 253, so the slope never wraps around in a byte.
  for (int i = 0; i < 96 * 64; ++i) picture.bytes[i] = static_cast<uint8_t>(2 * (i % 96) + i / 96);
  Bytes expected = picture.bytes;
  Clahe().Apply(expected.data(), 96, 64);
  Rects(*detector, picture);
  EXPECT_EQ(seen, std::vector<float>(expected.begin(), expected.end()));

  params.clahe = false;
  params.resize_type = "fix_size";
  params.scale = {{64, 48}};
  // The width is halved, and index 47 is the end of the first row. Its centre falls on column
  // 94.5, which blends to 189; the nearest pixel is taken from column 95, which holds 190.
  for (const auto& [nearest, last] : {std::pair{false, 189.f}, {true, 190.f}}) {
    params.is_resize_nearest = nearest;
    Rects(*detector, picture);
    EXPECT_EQ(seen.at(47), last) << nearest;
  }
}

TEST(DetectorVostrel, BrokenImagesAndPackages) {
  const auto detector = MeanDetector();
  Picture picture(CV_PIX_FMT_BGR888, 96, 64);
  // Runs Detect on a changed copy of the image header and returns the code of its exception, or 0.
  // After a failure the caller's pointer and count must be as before.
  const auto code = [&](const std::function<void(cv_image_t&)>& change = [](auto&) {}) {
    cv_image_t image = picture;
    change(image);
    auto* const untouched = reinterpret_cast<cv_detection_result_t*>(1);
    cv_detection_result_t* faces = untouched;
    int count = 7;
    try {
      detector->Detect(&image, &faces, &count);
    } catch (const kvsdk::core::CV_Common_Exception& error) {
      EXPECT_TRUE(faces == untouched && count == 7);
      return error.code;
    }
    return 0;
  };
  EXPECT_EQ(code([](cv_image_t& image) { image.pixel_format = CV_PIX_FMT_PIX64; }), CV_E_INVALID_PIXEL_FORMAT);
  // A row of 96 pixels with three channels needs 288 bytes.
  EXPECT_EQ(code([](cv_image_t& image) { image.stride = 100; }), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(code([](cv_image_t& image) { image.device = CV_DEVICE_CUDA; }), CV_E_OPERATION_FAILED);

  detector->params.inputimage_format = CV_PIX_FMT_BGRA8888;
  EXPECT_EQ(code(), CV_E_OPERATION_FAILED);
  detector->params.inputimage_format = CV_PIX_FMT_BGR888;
  // MeanDetector names no sizes. Without resizing none are needed, but this way of resizing cannot
  // do without them.
  detector->params.resize_type = "fix_range";
  EXPECT_EQ(code(), CV_E_OPERATION_FAILED);
  detector->params.resize_type = "none";
  picture.Fill(0, 0, 96, 64, 255);
  detector->params.pod_name = "mask_rcnn";
  EXPECT_EQ(code(), 0);
  detector->params.pod_name = "faster_rcnn";
  EXPECT_EQ(code(), CV_E_OPERATION_FAILED) << "no scores of background and face";

  // A 4:2:0 picture has even sides, and is not drawn from the nearest pixels.
  detector->params.inputimage_format = CV_PIX_FMT_NV21;
  EXPECT_EQ(code([](cv_image_t& image) { image.width = 95; }), CV_E_MODEL_FAILED);
  detector->params.resize_type = "fix_size";
  detector->params.scale = {{32, 48}};
  detector->params.is_resize_nearest = true;
  EXPECT_EQ(code(), CV_E_OPERATION_FAILED);
}

TEST(DetectorVostrel, ResultRecords) {
  // The edges cover the cases of the conversion to int: fractions are cut towards 0, too large a
  // number stops at INT32_MAX, and NaN becomes 0.
  DetectionRecord record{{10.9f, -0.7f, 1e10f, NAN}, 0.5f, 3, 0.25f, 4, 5, {1, 2, 3, 4, 5}};
  cv_detection_result_t* plain;
  kvsdk::DetectionResult* full;
  int count;
  HandOut({DetectionRecord(), record}, &plain, &count);
  const std::unique_ptr<cv_detection_result_t[]> plain_owner(plain);
  ASSERT_EQ(count, 2);
  EXPECT_THAT(Fields(plain[1]), ElementsAre(10, 0, static_cast<float>(INT32_MAX), 0, 0.5f, 3, 5, 0.25f, 4));
  EXPECT_EQ(plain[1].just_fitted, 0);
  HandOut({DetectionRecord(), record}, &full, &count);
  const std::unique_ptr<kvsdk::DetectionResult[]> full_owner(full);
  EXPECT_EQ(full[1].aux_index, 4);
  // Five numbers make two points of x and y; the odd one at the end is dropped.
  ASSERT_EQ(full[1].point_count, 2);
  EXPECT_EQ(full[1].points[1].x, 3);
  EXPECT_EQ(full[1].points[1].y, 4);
  EXPECT_EQ(full[1].points[1].z, -1);
}
