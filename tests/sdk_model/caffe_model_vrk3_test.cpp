/*
 * Compiles short network texts, packs each into an in-memory archive and runs it through the model
 * loader and the CaffeModel interface. The tests then check how inputs of various types, layouts
 * and shapes are taken, how outputs are ordered, and how ranges of stages run. Each test loads its
 * own networks, but one network keeps its blobs and settings between calls, so the order of calls
 * inside a test matters.
 */
#include "sdk_model/caffe_model_vrk3.h"

#include <gmock/gmock.h>

#include "cv_face.h"
#include "network/runtime/compiler/compiler.h"
#include "sdk_model/packages.h"

using protector::CaffeModel;
using protector::ShadowBlob;
using testing::ElementsAre;

namespace {

// A package with one network, "net". Null when it does not load.
std::unique_ptr<CaffeModel> LoadNetwork(const char* text, std::initializer_list<const char*> outputs = {},
                                        uint32_t engine = 0) {
  std::string error;
  // A mistake in the text shows up at the check of `error` with the compiler's message, not just
  // as a null network.
  const auto bytes = vrk::CompileNetwork(text, {}, false, &error);
  EXPECT_EQ(error, "");
  kv_model::ModelMeta meta;
  auto* entry = AddEntry(&meta, "net", kv_model::CAFFE, {"folder"});
  // With no names here the list stays empty, and the outputs keep the order of the network's own
  // `output` line.
  for (const char* output : outputs) entry->mutable_caffe_param()->add_output_name(output);
  const auto loader = Open(protector::WriteTar({{"meta.conf", ToBytes(meta)}, {"folder/model.vncr", bytes}}));
  EXPECT_EQ(cv_common_set_model_config(loader.get(), "", {engine, nullptr}), CV_OK);
  return Load<CaffeModel>(*loader, "net");
}

// Copies the values out while the float view is still alive, so the result outlives both the view
// and the blob.
std::vector<float> Values(const ShadowBlob& blob) {
  const protector::ShadowBlob_<float> floats(blob);
  return {floats.values(), floats.values() + blob.count};
}

// Applying relu twice changes nothing more, so `a` and `b` hold equal values: {-1, 2, -3, 4} gives
// {0, 2, 0, 4} for both. `b` is listed first although it is computed last, which lets a test tell
// the listed order from the order of running.
constexpr const char* kChain =
    "input data 1 2 1 2\n"
    "kernel VRK3.fp32.relu a data\n"
    "kernel VRK3.fp32.relu b a\n"
    "output b a\n";

}  // namespace

TEST(CaffeModelVRK3, TakesEveryKindOfInput) {
  const auto net = LoadNetwork(kChain, {"b"});
  ASSERT_TRUE(net);
  EXPECT_EQ(net->GetInputNum(), 1);
  EXPECT_EQ(net->GetOutputFeatureLength(), 4);
  // There is one input, so index 1 is out of range and yields an empty shape instead of an
  // exception.
  EXPECT_EQ(net->GetInputDimension(1), ShadowBlob::shape_t{});

  float floats[] = {-1, 2, -3, 4};
  // The first four values serve the single runs, the last four the second blob of the batch below.
  int16_t shorts[] = {-1, 2, -3, 4, 5, 6, 7, -8};
  // These are -1, 2, -3 and 4 as half floats.
  uint16_t halves[] = {0xBC00, 0x4000, 0xC200, 0x4400};
  // Two images of two pixels with two channels each. The pixels (0, 7) and (2, 4) become the
  // planes {0, 2} and {7, 4}, and the second image likewise becomes {5, 8} and {6, 9}.
  uint8_t interleaved[] = {0, 7, 2, 4, 5, 6, 8, 9};
  const struct {
    ShadowBlob blob;
    std::vector<float> output;
  } cases[] = {
      {{floats, 1, 2, 1, 2}, {0, 2, 0, 4}},
      {{shorts, 1, 2, 1, 2, sdk_cv::ELEMENT_TYPE_INT16}, {0, 2, 0, 4}},
      {{halves, 1, 2, 1, 2, sdk_cv::ELEMENT_TYPE_FLOAT16}, {0, 2, 0, 4}},
      {{interleaved, 2, 2, 1, 2, sdk_cv::ELEMENT_TYPE_UINT8, {}, sdk_cv::DEV_CPU, sdk_cv::NHWC},
       {0, 2, 7, 4, 5, 8, 6, 9}},
  };
  // One network takes all the cases in turn, so the element type, the layout and the batch size
  // change between runs.
  for (const auto& row : cases) {
    std::vector<ShadowBlob> inputs = {row.blob};
    const auto outputs = net->Run(inputs, false);
    ASSERT_EQ(outputs.size(), 1u);
    EXPECT_EQ(outputs[0].shape, row.blob.shape);
    EXPECT_EQ(Values(outputs[0]), row.output) << row.blob.element_type;
  }

  // A released network can run again without being loaded anew.
  net->ReleaseNet();
  // Two blobs for a network with one input are stacked along the first dimension: twice 1x2x1x2
  // becomes 2x2x1x2.
  std::vector<ShadowBlob> batch = {{shorts, 1, 2, 1, 2, sdk_cv::ELEMENT_TYPE_INT16},
                                   {shorts + 4, 1, 2, 1, 2, sdk_cv::ELEMENT_TYPE_INT16}};
  const auto outputs = net->Run(batch, false);
  ASSERT_EQ(outputs.size(), 1u);
  EXPECT_EQ(outputs[0].shape, (ShadowBlob::shape_t{2, 2, 1, 2}));
  EXPECT_THAT(Values(outputs[0]), ElementsAre(0, 2, 0, 4, 5, 6, 7, 0));
  EXPECT_EQ(net->GetOutputDimension(0)[0], 2);
  // Now the two blobs differ in layout, and such a batch is refused.
  batch[1].layout = sdk_cv::NHWC;
  EXPECT_THROW(net->Run(batch, false), kvsdk::core::CV_Common_Exception);
}

TEST(CaffeModelVRK3, GoesBeforeTheNetworksCompiledToCode) {
  // Even when KV_HARDCODE is asked for, the network in the package's folder is the one that loads
  // and runs.
  const auto net = LoadNetwork(kChain, {}, KV_HARDCODE);
  ASSERT_TRUE(net);
  float values[] = {-1, 2, -3, 4};
  std::vector<ShadowBlob> inputs = {{values, 1, 2, 1, 2}};
  EXPECT_THAT(Values(net->Run(inputs, false).at(0)), ElementsAre(0, 2, 0, 4));
}

TEST(CaffeModelVRK3, TakesBytesAsTheCodesOfAnEightBitInput) {
  // A code c stands for 0.5 c - 1, so 0, 3 and 255 mean -1, 0.5 and 126.5, and relu turns the
  // first into 0. The `keep` line names the input, which is read back after the run.
  const auto net = LoadNetwork("input data 1 1 1 3 u8=0.5,-1,0\nkernel VRK3.fp32.relu a data\noutput a\nkeep data\n");
  ASSERT_TRUE(net);
  EXPECT_EQ(net->PreferredType(), sdk_cv::ELEMENT_TYPE_UINT8);
  uint8_t codes[] = {0, 3, 255};
  std::vector<ShadowBlob> inputs = {{codes, 1, 1, 1, 3, sdk_cv::ELEMENT_TYPE_UINT8}};
  EXPECT_THAT(Values(net->Run(inputs, true).at(0)), ElementsAre(0, 0.5, 126.5));
  // Asked for natively, the input comes back as the codes themselves, not as the values they stand
  // for.
  const ShadowBlob native = net->GetBlobByName("data", true);
  EXPECT_THAT(std::vector(native.data.get(), native.data.get() + 3), ElementsAre(0, 3, 255));
}

TEST(CaffeModelVRK3, RefusesOtherInputs) {
  const auto net = LoadNetwork(
      "input x 1 1 1 1\ninput y 1 1 1 2\nkernel VRK3.fp32.relu a x\n"
      "kernel VRK3.fp32.relu b y\noutput a b\n");
  ASSERT_TRUE(net);
  EXPECT_EQ(net->GetInputDimension(1), (ShadowBlob::shape_t{1, 1, 1, 2}));
  float value[4] = {1, 2, 3, 4};
  const ShadowBlob good(value, 1, 1, 1, 1);
  // `y` was declared as 1x1x1x2 but is given as 1x1x2x2, which is accepted: a shape may differ
  // from the declared one.
  std::vector<ShadowBlob> both = {good, {value, 1, 1, 2, 2}};
  EXPECT_THAT(Values(net->Run(both, false).at(1)), ElementsAre(1, 2, 3, 4));
  // In turn: a blob too few, one too many, no data, an empty batch, no channels, an element type
  // that is not taken, and memory of another device. They share one error code and message.
  const std::vector<ShadowBlob> cases[] = {
      {good},
      {good, good, good},
      {good, {nullptr, 1, 1, 1, 1}},
      {good, {value, 0, 1, 1, 1}},
      {good, {value, 1, 0, 1, 1}},
      {good, {value, 1, 1, 1, 1, sdk_cv::ELEMENT_TYPE_DOUBLE}},
      {good, {value, 1, 1, 1, 1, sdk_cv::ELEMENT_TYPE_FLOAT, {}, sdk_cv::DEV_CUDA}},
  };
  for (std::vector<ShadowBlob> inputs : cases) {
    try {
      net->Run(inputs, false);
      ADD_FAILURE() << &inputs - cases;
    } catch (const kvsdk::core::CV_Common_Exception& error) {
      EXPECT_EQ(error.code, CV_E_OPERATION_FAILED);
      EXPECT_STREQ(error.what(), "CaffeModelVRK3::SetInput fail");
    }
  }
}

TEST(CaffeModelVRK3, OrdersOutputsAsThePackageSays) {
  // Reads the names without running the network, so the order is already settled by loading.
  const auto names = [](const std::unique_ptr<CaffeModel>& net) {
    std::vector<std::string> found;
    for (const ShadowBlob& blob : net->GetOutput(false)) found.push_back(blob.name);
    return found;
  };
  EXPECT_THAT(names(LoadNetwork(kChain)), ElementsAre("b", "a"));
  EXPECT_THAT(names(LoadNetwork(kChain, {"a", "b"})), ElementsAre("a", "b"));
  // An output that the network does not have makes loading fail.
  EXPECT_FALSE(LoadNetwork(kChain, {"nope"}));
}

TEST(CaffeModelVRK3, RunsSeveralStagesAtOnce) {
  // A `scales` stage multiplies by its first word and adds the second. For x = 1 this gives a = 2,
  // b = 4, c = 4, d = 8 and e = 6.
  const auto net = LoadNetwork(
      "input x 1 1 1 1\n"
      "kernel VRK3.fp32.scales a x words: f:1 f:1\nkernel VRK3.fp32.scales b a words: f:1 f:2\n"
      "kernel VRK3.fp32.scales c x words: f:1 f:3\nkernel VRK3.fp32.scales d c words: f:1 f:4\n"
      "kernel VRK3.fp32.scales e x words: f:1 f:5\noutput b d e\n");
  ASSERT_TRUE(net);
  float value = 1;
  std::vector<ShadowBlob> inputs = {{&value, 1, 1, 1, 1}};
  // The starts and ends pair up by position into the ranges a to b and c to d, both ends included.
  // `e` lies in neither, so it is still returned as an output but holds 0.
  const auto outputs = net->Run(inputs, {"a", "c"}, {"b", "d"}, false);
  ASSERT_EQ(outputs.size(), 3u);
  EXPECT_THAT(Values(outputs[0]), ElementsAre(4));
  EXPECT_THAT(Values(outputs[1]), ElementsAre(8));
  EXPECT_THAT(Values(outputs[2]), ElementsAre(0));
  EXPECT_THAT(Values(net->Run(inputs, "a", nullptr, false).at(2)), ElementsAre(6));  // without an end, all runs
}

TEST(CaffeModelVRK3, RunsStagesOnBlobsSetByName) {
  const auto net =
      LoadNetwork("input data 1 2 1 2\nkernel VRK3.fp32.relu a data\nkernel VRK3.fp32.relu b a\noutput b\n");
  ASSERT_TRUE(net);
  // `a` is neither an output nor a kept blob, so it can't be read until SetBlobReadWrite names it.
  EXPECT_THROW(net->GetBlobByName("a", false), kvsdk::core::CV_Common_Exception);
  net->SetBlobReadWrite("a");
  float data[] = {1, 1, 1, 1};
  int16_t values[] = {-5, 6, 7, -8};
  std::vector<ShadowBlob> inputs = {{data, 1, 2, 1, 2}};
  {
    ShadowBlob blob(values, 1, 2, 1, 2, sdk_cv::ELEMENT_TYPE_INT16);
    net->SetBlobByName("a", blob);
    std::fill(std::begin(values), std::end(values), 0);  // was copied at once
  }
  const std::vector<std::string> last = {"b"}, nowhere = {"nowhere"};
  // Just the stage `b` runs, on the values set for `a`; the ones in `data` have no effect.
  EXPECT_THAT(Values(net->Run(inputs, last, last, false).at(0)), ElementsAre(0, 6, 7, 0));
  EXPECT_THAT(Values(net->GetBlobByName("a", false)), ElementsAre(-5, 6, 7, -8));
  // The lists of starts and ends differ in length, which gives an empty result rather than an
  // exception.
  EXPECT_TRUE(net->Run(inputs, {}, last, false).empty());

  // After a failed run nobody gets old values for new ones.
  EXPECT_TRUE(net->Run(inputs, nowhere, last, false).empty());
  EXPECT_THROW(net->GetBlobByName("b", false), kvsdk::core::CV_Common_Exception);
  // A full run computes `a` again from `data`, replacing what was set by name, and makes `b`
  // readable again.
  EXPECT_EQ(net->RunOnly(inputs), CV_OK);
  EXPECT_THAT(Values(net->GetBlobByName("b", false)), ElementsAre(1, 1, 1, 1));

  ShadowBlob small(data, 1, 1, 1, 1);
  // One value does not fit `a`, which has four. Setting it is not refused; the next run throws and
  // drops it, so the run after that succeeds.
  net->SetBlobByName("a", small);
  EXPECT_THROW(net->Run(inputs, false), kvsdk::core::CV_Common_Exception);
  EXPECT_EQ(net->Run(inputs, false).size(), 1u);  // forgotten
}
