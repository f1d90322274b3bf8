// The networks of our packages, inside the library and beside it, on a picture whose results are known.
//
// The known results were not taken from the library. Plain loops in double precision give them, over the text and the
// weights that the importer writes for each network: build/networks/parts/PACKAGE/NETWORK/net.txt and weights.bin. For
// another model, compute them like this, or with the tools that the model comes from.
#include "sdk_model/builtin_packages.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numeric>

#include "cv_face.h"
#include "sdk_model/open_package.h"
#include "sdk_model/packages.h"

using protector::CaffeModel;
using protector::ShadowBlob;

namespace {

// The caller has to test the result: EXPECT_EQ records a failure but does not stop. The unique_ptr
// frees the loader.
std::unique_ptr<protector::ModelLoader> OpenBuiltin(protector::BuiltinPackage package) {
  protector::ModelLoader* loader = nullptr;
  EXPECT_EQ(cv_common_load_model_from_buffer(package.begin, package.end, &loader), CV_OK);
  return std::unique_ptr<protector::ModelLoader>(loader);
}

std::unique_ptr<CaffeModel> LoadNetwork(protector::BuiltinPackage package, const char* name) {
  const auto loader = OpenBuiltin(package);
  // The loader is destroyed on return and the tests run the network after that, so a network must
  // not need its loader.
  return loader ? Load<CaffeModel>(*loader, name) : nullptr;
}

std::unique_ptr<CaffeModel> LoadNetwork(const std::string& file, const char* name) {
  Package package;
  EXPECT_EQ(package.Open((CVFACE_MODELS "/" + file).c_str()), CV_OK);
  return package.get() ? Load<CaffeModel>(*package.get(), name) : nullptr;
}

// Planes are counted on through the items, from `first_plane`. The first of three is the blue one.
ShadowBlob Picture(const ShadowBlob::shape_t& shape, float scale, float shift, int first_plane = 0) {
  const auto [items, channels, height, width] = shape;
  ShadowBlob blob(shape);
  auto* value = reinterpret_cast<float*>(blob.data.get());
  // Gives whole numbers from 0 to 63, times scale, plus shift. Plane 1, y = 2, x = 3 gives (21 +
  // 26 + 29 + 6) % 64 = 18, which with 1 / 32 and -1 becomes -0.4375. As c does not start again
  // with each item, the items of a batch differ. The known results hold for this very pattern.
  for (int c = first_plane; c < first_plane + items * channels; ++c)
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        *value++ = static_cast<float>((7 * x + 13 * y + 29 * c + x * y % 11) % 64) * scale + shift;
  return blob;
}

double Sum(const ShadowBlob& blob) {
  const protector::ShadowBlob_<float> values(blob);
  // The start value 0.0 makes the sum a double; in float, the rounding errors of a large output
  // would add up.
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
      {protector::kDetectorPackage, "parameters", "detect", {1, 3, 256, 512}, {1, 1, 68, 132}},
      {protector::kFastDetectorPackage, "parameters", "detect", {1, 3, 256, 384}, {1, 1, 68, 100}},
      {protector::kAligner106Package, "param", "align", {1, 3, 192, 192}, {1, 212, 1, 1}},
      {protector::kStillAligner106Package, "param", "align", {1, 3, 192, 192}, {1, 212, 1, 1}},
      {protector::kAligner21Package, "param", "align", {1, 3, 192, 192}, {1, 42, 1, 1}},
      {protector::kAligner282Package, "param", "align", {1, 3, 192, 192}, {1, 564, 1, 1}},
      {protector::kTemplatePackage, "param", "track", {1, 1, 127, 127}, {1, 2, 33, 33}},
      {protector::kPosePackage, "mean_pose", "pose", {1, 212, 1, 1}, {1, 3, 1, 1}},
      {protector::kIrisPackage, "param", "align", {2, 3, 48, 48}, {2, 10, 1, 1}},
  };
  for (const auto& row : cases) {
    const auto loader = OpenBuiltin(row.package);
    ASSERT_TRUE(loader);
    // Looks at the first character only. An empty entry gives end-of-file there and fails.
    const auto read = [](const std::string&, std::istream& in, void*) { return in.get() == '{'; };
    EXPECT_TRUE(ReadParameterEntry(*loader, row.settings, read, nullptr)) << loader->ModelName();
    const auto net = Load<CaffeModel>(*loader, row.network);
    ASSERT_TRUE(net) << loader->ModelName();
    // These are the shapes before any Run; only the first input and the first output are compared.
    EXPECT_EQ(net->GetInputDimension(0), row.input) << loader->ModelName();
    EXPECT_EQ(net->GetOutputDimension(0), row.output) << loader->ModelName();
  }
}

TEST(BuiltinPackages, DetectorNetwork) {
  const auto net = LoadNetwork(protector::kFastDetectorPackage, "detect");
  ASSERT_TRUE(net);
  // Half the height and width that the table above expects of this network after loading, so Run
  // has to work at another size.
  std::vector<ShadowBlob> inputs = {Picture({1, 3, 128, 192}, 1 / 32.f, -1)};
  const auto outputs = net->Run(inputs, false);
  ASSERT_EQ(outputs.size(), 4u);
  const double sums[] = {7.523, 16106, 3.605, 3123};
  // A ratio, because the sums differ so much in size: 0.001 allows 16 at 16106 but 0.0036 at
  // 3.605. A sum does not show values that have changed places, so two single values follow.
  for (int i = 0; i < 4; ++i) EXPECT_NEAR(Sum(outputs[i]) / sums[i], 1, 0.001) << outputs[i].name;
  const protector::ShadowBlob_<float> box(outputs[1]);
  EXPECT_NEAR(box[0], -3.611, 0.01);
  EXPECT_NEAR(box[1], -3.415, 0.01);
}

TEST(BuiltinPackages, AlignerNetwork) {
  const auto net = LoadNetwork(protector::kAligner106Package, "align");
  ASSERT_TRUE(net);
  std::vector<ShadowBlob> inputs = {Picture({1, 3, 192, 192}, 1 / 64.f, 0)};
  const auto outputs = net->Run(inputs, false);
  ASSERT_EQ(outputs.size(), 3u);
  const protector::ShadowBlob_<float> points(outputs[0]), score(outputs[1]), visible(outputs[2]);
  EXPECT_NEAR(Sum(points), 19967, 2);
  const struct {
    int index;
    float x, y;
  } landmarks[] = {{0, 32.65f, 72.44f}, {16, 91.32f, 158.07f}, {46, 90.64f, 93.62f}, {104, 61.15f, 72.75f}};
  for (const auto& [index, x, y] : landmarks) {
    // The points are stored as pairs of x and y: landmark 16 is at 32 and 33.
    EXPECT_NEAR(points[2 * index], x, 0.02) << index;
    EXPECT_NEAR(points[2 * index + 1], y, 0.02) << index;
  }
  // The tolerance is absolute, so it has to be small beside the score itself: 2e-7 is about 0.16
  // percent of it.
  EXPECT_NEAR(score[0], 0.0001245, 2e-7);
  EXPECT_NEAR(visible[1], 3.232, 0.003);
}

TEST(BuiltinPackages, TemplateNetworkFindsThePartAgain) {
  const auto net = LoadNetwork(protector::kTemplatePackage, "track");
  ASSERT_TRUE(net);
  constexpr int kColumn = 5, kRow = -3;  // steps of 4 pixels from the middle
  ShadowBlob instance({1, 1, 255, 255}), exemplar({1, 1, 127, 127});
  // Views of the two blobs: writing to picture and part fills the instance and the exemplar that
  // Run gets.
  const protector::ShadowBlob_<float> picture(instance), part(exemplar);
  uint32_t random = 1;
  for (uint32_t i = 0; i < picture.count; ++i)
    picture[i] = static_cast<float>((random = random * 1664525 + 1013904223) >> 24);
  // Cuts the part out away from the middle. The margin is (255 - 127) / 2 = 64, so the part starts
  // at row 64 - 12 = 52 and column 64 + 20 = 84. Steps of 4 from the middle can go up to 16 either
  // way before the part leaves the picture.
  for (int y = 0; y < 127; ++y)
    for (int x = 0; x < 127; ++x) part[y * 127 + x] = picture[(y + 64 + 4 * kRow) * 255 + x + 64 + 4 * kColumn];
  std::vector<ShadowBlob> inputs = {exemplar, instance};
  const auto outputs = net->Run(inputs, false);
  ASSERT_EQ(outputs.size(), 2u);
  ASSERT_EQ(outputs[0].shape, (ShadowBlob::shape_t{1, 2, 33, 33}));
  // Skips the first of the two planes; the scores looked at are in the second.
  const float* scores = protector::ShadowBlob_<float>(outputs[0]).values() + 33 * 33;
  const auto* best = std::max_element(scores, scores + 33 * 33);
  // Of the places 0 to 32 the middle is 16, so the best score belongs at row 13 and column 21: 13
  // * 33 + 21 = 450.
  EXPECT_EQ(best - scores, (16 + kRow) * 33 + 16 + kColumn);
  EXPECT_NEAR(*best, 7.8, 0.02);
}

TEST(BuiltinPackages, IrisNetwork) {
  const auto net = LoadNetwork(protector::kIrisPackage, "align");
  ASSERT_TRUE(net);
  std::vector<ShadowBlob> inputs = {Picture({2, 3, 48, 48}, 1 / 64.f, 0)};
  const auto outputs = net->Run(inputs, false);
  ASSERT_EQ(outputs.size(), 1u);
  const protector::ShadowBlob_<float> points(outputs[0]);
  EXPECT_NEAR(Sum(points), 568.42, 0.1);
  // Each item has 10 values, so 10 and 11 are the first two of the second item.
  const std::pair<int, double> known[] = {{0, 34.36}, {1, 27.07}, {2, 37.72}, {3, 26.30}, {10, 26.39}, {11, 25.79}};
  for (const auto& [index, value] : known) EXPECT_NEAR(points[index], value, 0.02) << index;
}

TEST(PackageFiles, MouthNetwork) {
  const auto net = LoadNetwork("mouth_mask.kv", "segmentation");
  ASSERT_TRUE(net);
  std::vector<ShadowBlob> inputs = {Picture({1, 1, 64, 64}, 1 / 16.f, -2), Picture({1, 1, 64, 64}, 1 / 64.f, 0, 1)};
  const auto outputs = net->Run(inputs, false);
  ASSERT_EQ(outputs.size(), 1u);
  EXPECT_NEAR(Sum(outputs[0]), 4039.2, 0.5);
  const float* mask = protector::ShadowBlob_<float>(outputs[0]).values();
  const float* smallest = std::min_element(mask, mask + 64 * 64);
  // Row 18, column 34. The place is checked too, as a transposed mask would have the same sum and
  // the same smallest value.
  EXPECT_EQ(smallest - mask, 18 * 64 + 34);
  EXPECT_NEAR(*smallest, 0.8009, 0.002);
}

TEST(PackageFiles, AttributeNetworks) {
  const struct {
    const char *file, *network;
    int faces;
    std::vector<float> values;  // of all outputs: ages and probabilities
  } cases[] = {
      {"attribute_detector.kv",
       "attributes",
       1,
       {61.745, 0.8575, 0.1425, 0.3389, 0.1476, 0.1869, 0.1546, 0.0209, 0.0123, 0.1389}},
      {"attribute_classify.kv", "model", 1, {0.3268, 0.6732, 0, 61.745}},
      {"attribute_matrix.kv", "attribute", 2, {0.1425, 0.8575, 0.2212, 0.7788, 61.745, 55.708}},
  };
  for (const auto& row : cases) {
    const auto net = LoadNetwork(row.file, row.network);
    ASSERT_TRUE(net) << row.file;
    std::vector<ShadowBlob> inputs = {Picture({row.faces, 3, 112, 112}, 0.05f, -1.6f)};
    std::vector<float> values;
    // Puts the outputs one after the other, in the order Run gives them. For attribute_matrix.kv,
    // with two faces, these are two probabilities for each face and then the two ages.
    for (const ShadowBlob& output : net->Run(inputs, false))
      std::copy_n(protector::ShadowBlob_<float>(output).values(), output.count, std::back_inserter(values));
    ASSERT_EQ(values.size(), row.values.size()) << row.file;
    // Values above 1 are the ages, which get the wider tolerance.
    for (size_t i = 0; i < values.size(); ++i)
      EXPECT_NEAR(values[i], row.values[i], row.values[i] > 1 ? 0.02 : 0.002) << row.file << " " << i;
  }
}
