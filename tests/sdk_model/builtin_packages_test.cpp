// The networks inside the library, on a picture whose results are known.
#include "sdk_model/builtin_packages.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numeric>

#include "sdk_model/packages.h"

using protector::CaffeModel;
using protector::ShadowBlob;

namespace {

std::unique_ptr<protector::ModelLoader> OpenBuiltin(protector::BuiltinPackage package) {
  protector::ModelLoader* loader = nullptr;
  EXPECT_EQ(cv_common_load_model_from_buffer(package.begin, package.end, &loader), 0);
  return std::unique_ptr<protector::ModelLoader>(loader);
}

std::unique_ptr<CaffeModel> LoadNetwork(protector::BuiltinPackage package, const char* name) {
  const auto loader = OpenBuiltin(package);
  return loader ? Load<CaffeModel>(*loader, name) : nullptr;
}

// Three planes, blue first.
ShadowBlob Picture(int height, int width, float scale, float shift) {
  ShadowBlob blob({1, 3, height, width});
  auto* value = reinterpret_cast<float*>(blob.data.get());
  for (int c = 0; c < 3; ++c)
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        *value++ = static_cast<float>((7 * x + 13 * y + 29 * c + x * y % 11) % 64) * scale + shift;
  return blob;
}

double Sum(const ShadowBlob& blob) {
  const protector::ShadowBlob_<float> values(blob);
  return std::accumulate(values.values(), values.values() + blob.count, 0.0);
}

}  // namespace

TEST(BuiltinPackages, HoldSettingsAndANetwork) {
  using Shape = ShadowBlob::shape_t;
  const struct {
    protector::BuiltinPackage package;
    const char *settings, *network;
    Shape input, output;
  } cases[] = {
      {protector::kDetectorPackage, "parameters", "detect", {1, 3, 256, 384}, {1, 1, 64, 96}},
      {protector::kFastDetectorPackage, "parameters", "detect", {1, 3, 256, 384}, {1, 1, 64, 96}},
      {protector::kAligner106Package, "param", "align", {1, 3, 192, 192}, {1, 212, 1, 1}},
      {protector::kAligner21Package, "param", "align", {1, 3, 192, 192}, {1, 42, 1, 1}},
      {protector::kAligner282Package, "param", "align", {1, 3, 192, 192}, {1, 564, 1, 1}},
      {protector::kTemplatePackage, "param", "track", {1, 1, 127, 127}, {1, 2, 33, 33}},
      {protector::kPosePackage, "mean_pose", "pose", {1, 212, 1, 1}, {1, 3, 1, 1}},
  };
  for (const auto& row : cases) {
    const auto loader = OpenBuiltin(row.package);
    ASSERT_TRUE(loader);
    const auto read = [](const std::string&, std::istream& in, void*) { return in.get() == '{'; };
    EXPECT_TRUE(ReadParameterEntry(*loader, row.settings, read, nullptr)) << loader->ModelName();
    const auto net = Load<CaffeModel>(*loader, row.network);
    ASSERT_TRUE(net) << loader->ModelName();
    EXPECT_EQ(net->GetInputDimension(0), row.input) << loader->ModelName();
    EXPECT_EQ(net->GetOutputDimension(0), row.output) << loader->ModelName();
  }
}

TEST(BuiltinPackages, DetectorNetwork) {
  const auto net = LoadNetwork(protector::kFastDetectorPackage, "detect");
  ASSERT_TRUE(net);
  std::vector<ShadowBlob> inputs = {Picture(128, 192, 1 / 32.f, -1)};
  const auto outputs = net->Run(inputs, false);
  ASSERT_EQ(outputs.size(), 4u);
  const double sums[] = {4.127, 14545, 0.9644, 2622};
  for (int i = 0; i < 4; ++i) EXPECT_NEAR(Sum(outputs[i]) / sums[i], 1, 0.001) << outputs[i].name;
  const protector::ShadowBlob_<float> box(outputs[1]);
  EXPECT_NEAR(box[0], -3.705, 0.01);
  EXPECT_NEAR(box[1], -3.439, 0.01);
}

TEST(BuiltinPackages, AlignerNetwork) {
  const auto net = LoadNetwork(protector::kAligner106Package, "align");
  ASSERT_TRUE(net);
  std::vector<ShadowBlob> inputs = {Picture(192, 192, 1 / 64.f, 0)};
  const auto outputs = net->Run(inputs, false);
  ASSERT_EQ(outputs.size(), 3u);
  const protector::ShadowBlob_<float> points(outputs[0]), score(outputs[1]), visible(outputs[2]);
  EXPECT_NEAR(Sum(points), 19967, 2);
  const struct {
    int index;
    float x, y;
  } landmarks[] = {{0, 32.65f, 72.44f}, {16, 91.32f, 158.07f}, {46, 90.64f, 93.62f}, {104, 61.15f, 72.75f}};
  for (const auto& [index, x, y] : landmarks) {
    EXPECT_NEAR(points[2 * index], x, 0.02) << index;
    EXPECT_NEAR(points[2 * index + 1], y, 0.02) << index;
  }
  EXPECT_NEAR(score[0], 0.0001245, 2e-7);
  EXPECT_NEAR(visible[1], 3.232, 0.003);
}

TEST(BuiltinPackages, TemplateNetworkFindsThePartAgain) {
  const auto net = LoadNetwork(protector::kTemplatePackage, "track");
  ASSERT_TRUE(net);
  constexpr int kColumn = 5, kRow = -3;  // steps of 4 pixels from the middle
  ShadowBlob instance({1, 1, 255, 255}), exemplar({1, 1, 127, 127});
  const protector::ShadowBlob_<float> picture(instance), part(exemplar);
  uint32_t random = 1;
  for (uint32_t i = 0; i < picture.count; ++i)
    picture[i] = static_cast<float>((random = random * 1664525 + 1013904223) >> 24);
  for (int y = 0; y < 127; ++y)
    for (int x = 0; x < 127; ++x) part[y * 127 + x] = picture[(y + 64 + 4 * kRow) * 255 + x + 64 + 4 * kColumn];
  std::vector<ShadowBlob> inputs = {exemplar, instance};
  const auto outputs = net->Run(inputs, false);
  ASSERT_EQ(outputs.size(), 2u);
  ASSERT_EQ(outputs[0].shape, (ShadowBlob::shape_t{1, 2, 33, 33}));
  const float* scores = protector::ShadowBlob_<float>(outputs[0]).values() + 33 * 33;
  const auto* best = std::max_element(scores, scores + 33 * 33);
  EXPECT_EQ(best - scores, (16 + kRow) * 33 + 16 + kColumn);
  EXPECT_NEAR(*best, 7.8, 0.02);
}
