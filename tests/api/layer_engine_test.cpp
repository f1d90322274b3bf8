// The library's own networks, with their real weights, on the layer engine.
#include <gtest/gtest.h>

#include <cmath>

#include "api/own_networks.h"
#include "api/photo.h"
#include "base/allocations.h"
#include "network/runtime/vrk3_runtime.h"
#include "network/vrkwrapper/chance.h"
#include "sdk_model/layer_package.h"

namespace {

using namespace qmt::vrkwrapper;

// The portrait around the face, as planes of values from -1 to 1.
Floats Planes(int height, int width) {
  Photo photo = Photo::Read(CVFACE_PORTRAIT);
  Floats planes;
  for (int channel = 2; channel >= 0; --channel)
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        planes.push_back(photo.At(128 + x * 192 / height, 32 + y * 192 / height)[channel] / 127.5f - 1);
  return planes;
}

void ExpectTheRuntimesNumbers(const OwnNetwork& network, int height, int width) {
  const Floats input = Planes(height, width);
  std::string error;
  const std::vector<uint8_t> container = vrk::CompileNetwork(network.text, network.weights, false, &error);
  const std::array<int, 4> shape = {1, 3, height, width};
  vrk::VRK3Runtime runtime;
  ASSERT_EQ(runtime.LoadMemory(container.data(), container.size()), 0) << error;
  ASSERT_EQ(runtime.SetInputShapes(&shape, 1), 0);
  ASSERT_EQ(runtime.CopyIn("data", sdk_cv::ELEMENT_TYPE_FLOAT, input.data(), input.size()), 0);
  ASSERT_EQ(runtime.Run(), 0);

  NetModel model({});
  model.SetConvAlgorithmMode(1);
  model.SetInputShape(0, width, height, 3, 1);
  ASSERT_TRUE(model.InitFromCaffe(network.description, network.description));
  Net net;
  ASSERT_TRUE(net.init(model) && net.reshape());
  net.getInputTensors()[0]->setFloatMemoryData(input.data());
  allocations.largest = 0;
  net.forward();
  EXPECT_EQ(allocations.largest, 0u) << "a run allocates nothing";

  ASSERT_EQ(net.getOutputTensors().size(), network.outputs.size());
  for (const NamedTensor* output : net.getOutputTensors()) {
    const Floats values = ValuesOf(*output);
    Floats expected(values.size());
    ASSERT_EQ(runtime.CopyOut(output->name, sdk_cv::ELEMENT_TYPE_FLOAT, expected.data(), expected.size()), 0);
    for (size_t i = 0; i < values.size(); ++i)
      ASSERT_NEAR(values[i], expected[i], 1e-3f * std::max(1.f, std::abs(expected[i]))) << output->name << " " << i;
  }
}

TEST(LayerEngine, GivesTheLandmarksOfTheRuntime) {
  ExpectTheRuntimesNumbers(OwnNetwork("aligner_106/align"), 192, 192);
}

TEST(LayerEngine, GivesTheBoxesOfTheRuntime) { ExpectTheRuntimesNumbers(OwnNetwork("fast_detector/detect"), 64, 128); }

TEST(LayerEngine, APackageNamedByItsPathFindsTheFace) {
  // Loading times the algorithms at the declared size; the portrait then brings another one.
  OwnNetwork network("fast_detector/detect");
  network.description.set_input_dim(2, 64);
  network.description.set_input_dim(3, 128);
  const std::string message = network.description.SerializeAsString();
  const PackageOnDisk file(
      LayerPackage{message, message, network.outputs, network.outputs, ReadPart("fast_detector/parameters.json")}
          .Pack());

  const Photo portrait = Photo::Read(CVFACE_PORTRAIT);
  const Detector detectors[] = {Detector(0, file.path.c_str()), Detector(CV_FACE_DETECT_FAST)};
  Faces found[2];
  for (int i : {0, 1}) {
    ASSERT_EQ(detectors[i].result, CV_OK);
    ASSERT_EQ(cv_face_detect_disable_alignment(detectors[i].handle, 1), CV_OK);
    ASSERT_EQ(found[i].Detect(detectors[i].handle, portrait.image), CV_OK);
    ASSERT_EQ(found[i].count, 1);
  }
  EXPECT_NEAR(found[0][0].score, found[1][0].score, 0.01);
  for (const auto side : {&cv_rect_t::left, &cv_rect_t::top, &cv_rect_t::right, &cv_rect_t::bottom})
    EXPECT_NEAR(found[0][0].rect.*side, found[1][0].rect.*side, 1);
}

// A detector that sees 64 x 64 pixels, and scores their cells of 16 x 16 so low that it finds nothing.
LayerPackage SmallDetector() {
  const caffe::NetParameter network = MessageOf(Input("data", {1, 3, 64, 64}) + R"(
      layer { type: Pooling name: p bottom: data top: cells pooling_param { kernel_size: 16 stride: 16 } }
      layer { type: Convolution name: c bottom: cells top: all
              convolution_param { num_output: 5 kernel_size: 3 pad: 1 } }
      layer { type: Slice name: s bottom: all top: raw top: box slice_param { axis: 1 slice_point: 1 } }
      layer { type: Sigmoid name: g bottom: raw top: score })");
  const std::string image = "KVWI" + Words({1, 4, 0, 2}) + Words({2, 5, 27, 1, 270}) + std::string(272, '\0') +
                            Words({1, 5, 0, 20}) + Words<float>({-5, 0, 0, 0, 0}) + Words({0, 0});
  return {network.SerializeAsString(), image, {"score", "box"}, {"score"}, R"({
      "inputimage_format": "bgr", "resize_type": "fix_range", "scale": [[64, 64]], "size_divisor": 16,
      "image_mean": [0, 0, 0], "image_std": [1, 1, 1], "all_in_one": true, "ignore_orientation": true,
      "rpn_output_name": [["score", "box"], ["score", "box"]], "stride": [[16, 16], [16, 16]],
      "anchors": [[0, 0, 15, 15], [0, 0, 31, 31]],
      "rpn": {"rpn_mod": "detect", "rpn_pre_topk": 3, "rpn_aft_topk": 1, "rpn_nms": 0.3, "rpn_thres": 0.5}})"};
}

cv_result_t DetectWith(const LayerPackage& package) {
  const PackageOnDisk file(package.Pack());
  const Detector detector(0, file.path.c_str());
  if (detector.result != CV_OK) return detector.result;
  cv_face_detect_disable_alignment(detector.handle, 1);
  return Faces().Detect(detector.handle, Photo(64, 64, CV_PIX_FMT_BGR888).image);
}

TEST(LayerEngine, ADamagedPackageEndsInACode) {
  const LayerPackage whole = SmallDetector();
  ASSERT_EQ(DetectWith(whole), CV_OK);
  Chance chance;
  int refused = 0;
  for (int round = 0; round < 120; ++round) {
    LayerPackage package = whole;
    chance.Damage(round % 4 ? package.description : package.weights);
    const EngineLog quiet;
    const cv_result_t result = DetectWith(package);
    EXPECT_LE(result, CV_OK);
    refused += result != CV_OK;
  }
  EXPECT_GT(refused, 60);
}

}  // namespace
