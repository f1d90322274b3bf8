// The three attribute families on packages that only name a network which is compiled to code.
#include <gmock/gmock.h>

#include <cmath>

#include "api/attributes.h"
#include "face/attribute/attribute_package.h"
#include "network/compiled_nets/test_constants.h"

namespace {

using namespace qmt::compiled;
using Floats = std::vector<float>;

constexpr uint8_t kBlue = 250, kGreen = 100, kRed = 5;

AttributePackage Naming(const Family& family, const char* name) {
  AttributePackage package;
  package.meta.set_name(name);
  if (&family == &kMatrix) {
    package.Add("param", {MatrixParam(R"(,"final_height":64,"final_width":64)")});
    return package.Add("attribute", {}, kv_model::CAFFE);
  }
  if (&family == &kClassification) {
    package.Add("parameters", {FaceParameters(R"(,"is_RGB":true,"Resize":[128,128],"image_mean":[127.5,127.5,127.5],
                                                  "image_std":[79.6875,79.6875,79.6875])")});
    package.Add("attribute_param", {CategoriesText({{"Gender", 0, 1, {"Female", "Male"}}, {"Age", 2, 101}})});
    return package.Add("model", {}, kv_model::CAFFE);
  }
  package.Add("param", {EngineParam(R"(,"net_name":"net_001","final_size":128)")});
  package.Add("attribute_param", {CategoriesText({{"age", 0, 0}, {"gender", 1, 2, {"male", "female"}, "normalize"}})});
  return package.Add("net_001", {}, kv_model::CAFFE);
}

// What a family says of a face in a frame of one colour, with the package "Test".
Answer AskFamily(const Family& family) {
  Bytes pixels;
  for (int i = 0; i < 178 * 218; ++i) pixels.insert(pixels.end(), {kBlue, kGreen, kRed});
  const TestImage frame(CV_PIX_FMT_BGR888, 178, 218, pixels, 3 * 178);
  const AttributeHandle handle(family, PackageOnDisk(Naming(family, "Test").Tar()).path);
  EXPECT_EQ(handle.result, CV_OK);
  return handle.Ask(frame, UprightFace().record);
}

// The outputs, side by side, of the network itself for planes of these bytes.
Floats AskNetwork(const char* name, std::initializer_list<uint8_t> planes) {
  VRKNet net{};
  if (!qmt::VRKNetManager::instance().init(name, &net)) return {};
  void* data = nullptr;
  oplib::TensorDesc desc;
  net.getInput(net.context, 0, &data, &desc);
  auto* input = static_cast<float*>(data);
  for (const uint8_t byte : planes) input = std::fill_n(input, desc.count / 3, byte * 3.2f / 255 - 1.6f);
  EXPECT_EQ(net.forward(net.context), 0);
  Floats values;
  for (uint64_t i = 0; i < net.outputCount; ++i) {
    net.getOutput(net.context, i, &data, &desc);
    values.insert(values.end(), static_cast<float*>(data), static_cast<float*>(data) + desc.count);
  }
  qmt::VRKNetManager::instance().deinit(&net);
  return values;
}

}  // namespace

TEST(CompiledAttributes, Classification) {
  const Floats values = AskNetwork(TestNetwork<FaceAttributes175>::Register("Test_model"), {kRed, kGreen, kBlue});
  float age = 0;
  for (int years = 0; years < 100; ++years) age += years * values.at(2 + years);
  EXPECT_THAT(AskFamily(kClassification),
              testing::FieldsAre(CV_OK, values[1] >= 0.255f, testing::FloatNear(age, 1e-3)));
}

TEST(CompiledAttributes, Matrix) {
  const Floats values = AskNetwork(TestNetwork<MatrixAttributes>::Register("Test_attribute"), {kBlue, kGreen, kRed});
  ASSERT_GT(values.at(0), 0);  // else the ReLU hides what the network saw
  EXPECT_THAT(AskFamily(kMatrix),
              testing::FieldsAre(CV_OK, values[2] > values[1], testing::FloatNear(values[0], 1e-5)));
}

TEST(CompiledAttributes, AttributeDetector) {
  const Floats values = AskNetwork(TestNetwork<SmallAttributes>::Register("Test_net_001"), {kBlue, kGreen, kRed});
  const int percent_male = static_cast<int>(100 / (1 + std::exp(values.at(2) - values[1])) + 0.449);
  EXPECT_THAT(AskFamily(kAttributeDetector), testing::FieldsAre(CV_OK, percent_male, std::trunc(values[0] + 0.449)));
}

TEST(CompiledAttributes, AreRefusedWithoutConstants) {
  const struct {
    const Family& family;
    const char *package, *entry;
  } cases[] = {
      {kClassification, "M_FaceAttribute_RGB_1_7_5", "model"},
      {kClassification, "M_FaceAttribute_RGB_1_9_5", "model"},
      {kMatrix, "M_Attribute_AG_KRQ_1_1_0", "attribute"},
      {kAttributeDetector, "ResNet_50_2_2_0", "net_001"},
  };
  for (const auto& [family, package, entry] : cases) {
    const PackageOnDisk file(Naming(family, package).Tar());
    testing::internal::CaptureStderr();
    const AttributeHandle handle(family, file.path);
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::HasSubstr(std::string(package) + "_" + entry + ": no constants in this build\n"));
    EXPECT_EQ(handle.result, CV_E_MODEL_FAILED) << package;
    EXPECT_EQ(handle.handle, nullptr);
  }
}
