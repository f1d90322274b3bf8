// The library's own networks, with their real weights, on the layer engine.
#include <gtest/gtest.h>

#include <cmath>

#include "api/own_networks.h"
#include "api/photo.h"
#include "base/allocations.h"
#include "network/runtime/vrk3_runtime.h"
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

TEST(LayerEngine, GivesTheLandmarksOfTheRuntime) { ExpectTheRuntimesNumbers(OwnNetwork("aligner_106/align"), 192, 192); }

TEST(LayerEngine, GivesTheBoxesOfTheRuntime) { ExpectTheRuntimesNumbers(OwnNetwork("fast_detector/detect"), 64, 128); }

TEST(LayerEngine, APackageNamedByItsPathFindsTheFace) {
  // Loading times the algorithms at the declared size; the portrait then brings another one.
  OwnNetwork network("fast_detector/detect");
  network.description.set_input_dim(2, 64);
  network.description.set_input_dim(3, 128);
  const std::string message = network.description.SerializeAsString();
  const PackageOnDisk file(
      LayerPackage{message, message, network.outputs, network.outputs, ReadPart("fast_detector/parameters.json")}.Pack());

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

}  // namespace
