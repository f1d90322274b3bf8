/*
 * Runs networks that are compiled into the program through the CaffeModel interface. Each test
 * first registers a network under a name, then opens a package that holds only meta.conf, whose
 * own name leads to the registered one. The first test puts one network through good and bad
 * inputs in turn, so the order of its calls matters: after a failed run the results of the run
 * before must be gone. The second checks which outputs can be asked for and that an unknown
 * network does not load.
 */
#include "sdk_model/caffe_model_hardcode.h"

#include <gmock/gmock.h>

#include "base/allocations.h"
#include "network/compiled_nets/test_constants.h"
#include "sdk_model/packages.h"

using protector::CaffeModel;
using protector::ShadowBlob;
using shape_t = ShadowBlob::shape_t;

namespace {

// A package that only names its network, PACKAGE_net.
std::unique_ptr<CaffeModel> LoadCompiled(const char* package, const char* entry_name = "net",
                                         std::initializer_list<const char*> outputs = {}) {
  kv_model::ModelMeta meta;
  meta.set_name(package);
  auto* entry = AddEntry(&meta, entry_name, kv_model::CAFFE, {});
  for (const char* output : outputs) entry->mutable_caffe_param()->add_output_name(output);
  const auto loader = Open(protector::WriteTar({{"meta.conf", ToBytes(meta)}}));
  loader->SetNetConfig("", {KV_HARDCODE, nullptr});
  return Load<CaffeModel>(*loader, entry_name);
}

}  // namespace

TEST(CaffeModelHardCode, RunsBatchesAndHandsOutNothingAfterAFailure) {
  TestNetwork<qmt::compiled::MatrixAttributes>::Register("Matrix_net");
  const auto net = LoadCompiled("Matrix");
  ASSERT_TRUE(net);
  EXPECT_EQ(net->GetInputDimension(0), (shape_t{1, 3, 64, 64}));
  std::vector<float> image = TestInput(64);
  // Both items use the same memory. Run joins the two blobs into one batch, as the output shape 2,
  // 2, 1, 1 shows.
  std::vector<ShadowBlob> two(2, {image.data(), 1, 3, 64, 64}), too_small = {{image.data(), 1, 3, 48, 48}};

  EXPECT_TRUE(net->Run(too_small, false).empty());
  EXPECT_EQ(net->GetBlobByName("age_classifier", false).count, 0);
  const auto outputs = net->Run(two, false);
  ASSERT_EQ(outputs.size(), 2);
  EXPECT_EQ(outputs[1].shape, (shape_t{2, 2, 1, 1}));
  // Index 2 is the first value of the second item.
  EXPECT_NEAR(protector::ShadowBlob_<float>(outputs[1])[2], 0.53281, 1e-4);
  EXPECT_NEAR(protector::ShadowBlob_<float>(net->GetBlobByName("age_classifier", false))[1], 0.75536, 1e-4);
  EXPECT_EQ(net->GetBlobByName("nothing", false).shape, shape_t{});

  std::vector<float> images(3 * image.size());
  std::vector<ShadowBlob> three = {{images.data(), 3, 3, 64, 64}};
  // One byte less than the three images take at 4 bytes a float, so a single allocation for the
  // whole batch fails. The limit has to be lifted again before the next run.
  allocations.limit = 4 * images.size() - 1;
  EXPECT_THROW(net->Run(three, false), std::bad_alloc);
  allocations.limit = SIZE_MAX;
  EXPECT_EQ(net->GetBlobByName("age_classifier", false).count, 0);
  EXPECT_EQ(net->Run(three, false).size(), 2);  // memory is asked for again

  std::vector<ShadowBlob> narrow = {{image.data(), 1, 3, 64, 50}};
  EXPECT_EQ(net->Run(narrow, false).size(), 2);
  EXPECT_EQ(net->GetInputDimension(0), (shape_t{1, 3, 64, 50}));

  std::vector<ShadowBlob> bytes = {{image.data(), 1, 3, 64, 64, sdk_cv::ELEMENT_TYPE_UINT8}};
  EXPECT_THROW(net->Run(bytes, false), kvsdk::core::CV_Common_Exception);
  EXPECT_THROW(net->SetBlobReadWrite("data"), kvsdk::core::unimplement);
}

TEST(CaffeModelHardCode, LoadsOnlyWhatIsThere) {
  TestNetwork<qmt::compiled::SmallAttributes>::Register("Small_net");
  const auto by_layer = LoadCompiled("Small", "net", {"layer22", "layer1"});
  ASSERT_TRUE(by_layer);
  // The outputs keep the order asked for: layer22 is 0 and layer1 is 1.
  EXPECT_EQ(by_layer->GetOutputFeatureLength(), 128);
  EXPECT_EQ(by_layer->GetOutputDimension(1), (shape_t{1, 16, 64, 64}));
  EXPECT_FALSE(LoadCompiled("Small", "net", {"data"}));  // a blob, but no layer
  EXPECT_FALSE(LoadCompiled("Unknown"));
}
