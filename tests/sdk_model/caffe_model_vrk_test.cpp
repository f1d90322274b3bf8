/*
 * Builds Caffe networks as messages in memory, packs and loads them through LayerPackage, and runs
 * them on the layer engine. The tests cover changing shapes, reuse of memory between blobs,
 * partial runs, element types, the callbacks for convolution algorithms, and the binary image of
 * weights. Some tests make allocations fail through the counters in `allocations`; these are
 * shared by the whole program, so such a test puts them back before it ends.
 */
#include "sdk_model/caffe_model_vrk.h"

#include <gmock/gmock.h>

#include "base/allocations.h"
#include "network/vrkwrapper/engine_test.h"
#include "sdk_model/layer_package.h"
#include "sdk_model/weight_image.h"

namespace {

using namespace qmt::vrkwrapper;
using namespace std::string_literals;
using kvsdk::core::CV_Common_DEV_Exception;
using protector::CaffeModel;
using protector::ShadowBlob;
using testing::ElementsAre;

// One message holds both the layers and their blobs, so the same bytes serve as the description
// and as the weights.
LayerPackage PackageOf(const caffe::NetParameter& network) {
  return {network.SerializeAsString(), network.SerializeAsString()};
}

Floats Values(const ShadowBlob& blob) {
  const protector::ShadowBlob_<float> floats(blob);
  return {floats.values(), floats.values() + blob.count};
}

// On a row of floats.
std::vector<ShadowBlob> RunOn(CaffeModel& net, Floats row, const char* start = nullptr, const char* end = nullptr) {
  // Each value becomes a channel of its own, which is what gives every value its own slope in a
  // PReLU. The blob points into `row`, a copy that lives until the run is over.
  std::vector<ShadowBlob> inputs = {{row.data(), 1, static_cast<int>(row.size()), 1, 1}};
  return net.Run(inputs, start, end, false);
}

// Gives the message and the code joined by a space, or an empty string when nothing is thrown. An
// exception of another type passes through and fails the test.
template <class Call>
std::string Thrown(Call call) {
  try {
    call();
    return "";
  } catch (const CV_Common_DEV_Exception& error) {
    return error.what() + (" " + std::to_string(error.code));
  }
}

// twice = 2 x; more = twice + 10; prob = more + 10; bbox = max(x, 0).
caffe::NetParameter Chain() {
  caffe::NetParameter network;
  AddInput(network, "x", {1, 2});
  // A Power layer gives (shift + scale * x) ^ power, with 0, 1 and 1 as defaults, so setting one
  // parameter is enough for each step. For x = -1 the chain yields twice = -2, more = 8 and prob =
  // 18.
  AddLayer(network, "Power", "twice", {"x"}).mutable_power_param()->set_scale(2);
  AddLayer(network, "Power", "more", {"twice"}).mutable_power_param()->set_shift(10);
  AddLayer(network, "Power", "prob", {"more"}).mutable_power_param()->set_shift(10);
  AddLayer(network, "ReLU", "bbox", {"x"});
  return network;
}

// y = x for x > 0, else the weight of its channel times x.
caffe::NetParameter Slopes() {
  caffe::NetParameter network;
  AddInput(network, "x", {1, 3});
  // The slopes of the three channels: a row of -1 turns into -1, -2, -3, so a mixed-up channel is
  // noticed.
  AddBlob(AddLayer(network, "PReLU", "y", {"x"}), {1, 2, 3});
  return network;
}

TEST(CaffeModelVRK, ReturnsOutputsByNameOrAsListed) {
  LayerPackage package = PackageOf(Chain());
  package.description += "\0\0padding"s;
  // The zero bytes and the text behind the description do not keep it from loading.
  const auto net = package.Load();
  ASSERT_TRUE(net);
  EXPECT_THAT(net->GetLayerNames(), ElementsAre("twice", "more", "prob", "bbox"));
  // No outputs are listed, so the blobs that no layer reads are returned, sorted by name: `bbox`
  // before `prob`, though `prob` is computed first.
  const auto outputs = RunOn(*net, {-1, 2});
  ASSERT_EQ(outputs.size(), 2u);
  EXPECT_THAT(Values(outputs[0]), ElementsAre(0, 2));
  EXPECT_THAT(Values(outputs[1]), ElementsAre(18, 24));
  // Without a list of blobs to keep, an inner blob such as `twice` can still be read after the
  // run.
  EXPECT_THAT(Values(net->GetBlobByName("twice", false)), ElementsAre(-2, 4));
  EXPECT_EQ(Thrown([&] { net->GetBlobByName("nope", false); }), "GetBlobByName: getTensorByName failed -4");

  package.outputs = {"prob", "twice"};
  package.keep = {"prob"};
  // Naming blobs to keep lets the others share memory. `more` is last read by `prob`, so `bbox`,
  // which is computed after it, takes its place, and `more` can no longer be asked for. `twice`
  // stays readable because it is listed as an output.
  const auto reusing = package.Load();
  const auto listed = RunOn(*reusing, {-1, 2});
  ASSERT_EQ(listed.size(), 2u);
  EXPECT_EQ(listed[0].name, "prob");
  EXPECT_THAT(Values(listed[1]), ElementsAre(-2, 4));
  EXPECT_THAT(Values(reusing->GetBlobByName("bbox", false)), ElementsAre(0, 2));
  EXPECT_EQ(Thrown([&] { reusing->GetBlobByName("more", false); }), "GetBlobByName: getTensorByName failed -4")
      << "`bbox` has its memory";
}

TEST(CaffeModelVRK, LoadsNothingThatCannotRun) {
  const LayerPackage good = PackageOf(Slopes());
  caffe::NetParameter only_an_input;
  AddInput(only_an_input, "x", {1});
  // In turn: an output that does not exist, a description and then weights that are one byte
  // short, no weights, a description that starts with a zero byte, and a network without layers.
  // Each gives null, not an exception.
  const LayerPackage packages[] = {
      {good.description, good.weights, {"nope"}},
      {good.description.substr(0, good.description.size() - 1), good.weights},
      {good.description, good.weights.substr(0, good.weights.size() - 1)},
      {good.description, ""},
      {"\0 is no description"s, good.weights},
      PackageOf(only_an_input),
  };
  for (const LayerPackage& package : packages) EXPECT_FALSE(package.Load()) << &package - packages;
}

TEST(CaffeModelVRK, FollowsTheShapesOfItsInputs) {
  const auto net = PackageOf(Slopes()).Load();
  ASSERT_TRUE(net);
  float first[] = {-1, -1, -1}, second[] = {4, -2, 0};
  // Two blobs for the single input form a batch of two. The second row shows each kind of value: 4
  // stays, -2 is multiplied by the slope 2 of its channel, and 0 stays 0.
  std::vector<ShadowBlob> two = {{first, 1, 3, 1, 1}, {second, 1, 3, 1, 1}};
  EXPECT_THAT(Values(net->Run(two, false).at(0)), ElementsAre(-1, -2, -3, 4, -4, 0));

  // Eight channels do not match three slopes. The refusal leaves the network with the shape of the
  // last good run, 2x3x1x1, and it keeps working.
  EXPECT_EQ(Thrown([&] { RunOn(*net, Floats(8)); }), "set input fails -4");
  EXPECT_THAT(net->GetInputDimension(0), ElementsAre(2, 3, 1, 1));
  EXPECT_THAT(Values(net->Run(two, false).at(0)), ElementsAre(-1, -2, -3, 4, -4, 0));
  // After a release the next run sets the network up again, here for a batch of one.
  net->ReleaseNet();
  EXPECT_THAT(Values(RunOn(*net, {-1, 5, -1}).at(0)), ElementsAre(-1, 5, -3));

  // 18 values fill 1x3x2x3: the height and width may grow although the network declares just a
  // batch and channels.
  Floats image(18, -1);
  std::vector<ShadowBlob> one = {{image.data(), 1, 3, 2, 3}};
  EXPECT_THAT(net->Run(one, false).at(0).shape, ElementsAre(1, 3, 2, 3));

  caffe::NetParameter joining;
  AddInput(joining, "a", {1, 1});
  AddInput(joining, "b", {1, 1});
  AddLayer(joining, "Concat", "both", {"a", "b"});
  // `b` grows from one channel to three. Both blobs start at `second`, so `a` is {4}, `b` is {4,
  // -2, 0}, and joined they give 4, 4, -2, 0.
  std::vector<ShadowBlob> longer = {{second, 1, 1, 1, 1}, {second, 1, 3, 1, 1}};
  EXPECT_THAT(Values(PackageOf(joining).Load()->Run(longer, false).at(0)), ElementsAre(4, 4, -2, 0));

  caffe::NetParameter covering;  // there is only room for what is written over `b`
  AddInput(covering, "a", {1, 1});
  AddInput(covering, "b", {1, 3});
  // The layer's result takes the shape of `a`, one value, and is stored in `b`. The three values
  // given for the input `b` do not fit there, so the run is refused before any layer runs.
  AddLayer(covering, "Power", "b", {"a"});
  EXPECT_EQ(Thrown([&] { PackageOf(covering).Load()->Run(longer, false); }), "set input fails -4");
}

TEST(CaffeModelVRK, RemembersTheShapeOfAnInputThatIsFlattenedInPlace) {
  caffe::NetParameter network;
  AddInput(network, "x", {1, 1, 2, 2});
  AddBlob(AddLayer(network, "PReLU", "y", {"x"}), {3});
  // The top has the name of the bottom, so after a run `x` has the shape 1x4x1x1 and no longer
  // that of the input.
  AddLayer(network, "Flatten", "x", {"x"});
  const auto net = PackageOf(network).Load();
  ASSERT_TRUE(net);
  float values[] = {-1, 2, -3, 4};
  // The repeated height meets an `x` that the first run has flattened; the last one changes the
  // shape to 1x1x1x4. Each time the input has to get its own shape back, while the flattened
  // output stays 1x4x1x1.
  for (int height : {2, 2, 1}) {
    std::vector<ShadowBlob> inputs = {{values, 1, 1, height, 4 / height}};
    const auto outputs = net->Run(inputs, false);
    EXPECT_THAT(outputs.at(0).shape, ElementsAre(1, 4, 1, 1));
    // The one slope, 3, holds for all the values: -1 and -3 become -3 and -9.
    EXPECT_THAT(Values(outputs.at(1)), ElementsAre(-3, 2, -9, 4));
    EXPECT_EQ(net->GetInputDimension(0), inputs[0].shape);
  }
}

// Proposals of 16 pixels side by side give 2 and 3. They are written over the input `x`, and `y` is multiplied by their
// mean.
TEST(CaffeModelVRK, TakesInputsThatHadFewerProposalsWrittenOverThem) {
  const auto net =
      PackageOf(MessageOf(Input("scores", {1, 2, 1, 2}) + Input("shifts", {1, 4, 1, 2}) + Input("info", {1, 3, 1, 1}) +
                          Input("map", {1, 1, 1, 3}) + Input("x", {2, 1, 1, 1}) + Input("y", {1, 1, 1, 2}) + R"(
      layer { type: Power name: seen top: seen bottom: x }
      layer { type: RpnProposal name: rois top: rois bottom: scores bottom: shifts bottom: info
              rpn_proposal_param { anchor_scales: 1 anchor_ratios: 1 score: 0.5
                                   test_desc_param { rpn_post_nms_top_n: 2 } } }
      layer { type: ROIPooling name: pooled top: pooled bottom: map bottom: rois
              roi_pooling_param { pooled_h: 1 pooled_w: 1 spatial_scale: 0.0625 } }
      layer { type: Power name: over top: x bottom: pooled }
      layer { type: Mean name: mean top: mean bottom: pooled mean_param { dim: 0 } }
      layer { type: Scale name: scaled top: y bottom: y bottom: mean })"))
          .Load();
  ASSERT_TRUE(net);
  const struct {
    float left, right;  // scores
    Floats given, x, y;
  } runs[] = {{0.1f, 0.1f, {10, 20}, {}, {}},
              {0.9f, 0.8f, {12, 24}, {2, 3}, {30, 60}},
              {0.1f, 0.8f, {14, 26}, {3}, {42, 78}},
              {0.8f, 0.1f, {16, 28}, {2}, {32, 56}}};
  for (auto [left, right, given, x, y] : runs) {
    float scores[] = {0, 0, left, right}, shifts[8] = {}, info[] = {100, 100, 1}, map[] = {1, 2, 3};
    std::vector<ShadowBlob> inputs = {{scores, 1, 2, 1, 2}, {shifts, 1, 4, 1, 2},       {info, 1, 3, 1, 1},
                                      {map, 1, 1, 1, 3},    {given.data(), 2, 1, 1, 1}, {given.data(), 1, 1, 1, 2}};
    net->Run(inputs, false);
    // `seen` copies `x` before it is written over, so it proves that the new input arrived whole.
    EXPECT_EQ(Values(net->GetBlobByName("seen", false)), given);
    EXPECT_EQ(Values(net->GetBlobByName("x", false)), x);
    EXPECT_EQ(Values(net->GetBlobByName("y", false)), y);
  }
}

TEST(CaffeModelVRK, RunsARangeOnABlobThatWasSet) {
  caffe::NetParameter network = Chain();
  AddLayer(network, "Power", "later", {"prob"});  // it could take the memory of `more`
  AddLayer(network, "ReLU", "last", {"later"});
  LayerPackage package = PackageOf(network);
  package.outputs = package.keep = {"prob"};
  const auto net = package.Load();
  ASSERT_TRUE(net);
  // Gives `more` memory that no later layer takes. Without this, `later` could write over it, and
  // neither the partial runs nor the reading below would find its values.
  net->SetBlobReadWrite("more");
  // The end is included, so `more` is computed but `prob` is not reached and still holds zeros.
  EXPECT_THAT(Values(RunOn(*net, {1, 2}, nullptr, "more").at(0)), ElementsAre(0, 0));
  // Starts from the `more` of the run before: 2 * {1, 2} + 10 is {12, 14}, and `prob` adds 10. The
  // zeros given as input are not used.
  EXPECT_THAT(Values(RunOn(*net, {0, 0}, "prob").at(0)), ElementsAre(22, 24));
  RunOn(*net, {1, 2});
  EXPECT_THAT(Values(net->GetBlobByName("more", false)), ElementsAre(12, 14));

  float values[] = {5, 6};
  ShadowBlob more(values, 1, 2, 1, 1);
  net->SetBlobByName("more", more);
  // Now `prob` is computed from the values that were set, 5 + 10 and 6 + 10.
  EXPECT_THAT(Values(RunOn(*net, {0, 0}, "prob").at(0)), ElementsAre(15, 16));

  // A stage that does not exist gives an empty list, and after this failed run the output `prob`
  // can't be read either.
  EXPECT_THAT(RunOn(*net, {0, 0}, "nope"), testing::IsEmpty());
  EXPECT_NE(Thrown([&] { net->GetBlobByName("prob", false); }), "");
}

TEST(CaffeModelVRK, ReturnsTheWholeListOfDetections) {
  const auto net = PackageOf(MessageOf(Input("shifts", {1, 8, 1, 1}) + Input("scores", {1, 4, 1, 1}) + R"(
      layer { type: PriorBox name: p bottom: shifts bottom: shifts top: priors
              prior_box_param { min_size: 1 max_size: 4 variance: 1 variance: 1 variance: 1 variance: 1 } }
      layer { type: DetectionOutput name: d bottom: shifts bottom: scores bottom: priors top: found
              detection_output_param { num_classes: 2 confidence_threshold: 0.5 nms_param { top_k: 5 } } })"))
                       .Load();
  ASSERT_TRUE(net);
  float shifts[8] = {};
  for (float score : {0.9f, 0.1f}) {
    // Two classes for each of two priors. The first prior has `score` for class 1, the second has
    // 0, so at most one detection passes the threshold of 0.5.
    float scores[] = {1 - score, score, 1, 0};
    std::vector<ShadowBlob> inputs = {{shifts, 1, 8, 1, 1}, {scores, 1, 4, 1, 1}};
    const ShadowBlob found = net->Run(inputs, false).at(0);
    // The shape stays the same however many detections there are, so a caller can't take their
    // number from it.
    ASSERT_THAT(found.shape, ElementsAre(1, 1, 64, 7));
    // A row holds the image, the class, the score and the box, so index 2 is the score of the
    // first row.
    EXPECT_EQ(Values(found)[2] == score, score > 0.5f);
  }

  // This layer allocates while it runs. Only another failure gives an empty list.
  float scores[] = {0, 1, 1, 0};
  std::vector<ShadowBlob> inputs = {{shifts, 1, 8, 1, 1}, {scores, 1, 4, 1, 1}};
  allocations.fails_once = true;
  // Each round allows one more allocation than the last. `left` stays negative as long as the
  // allowance runs out; the first round that gets by with it ends the loop.
  for (long succeeding = 0, left = -1; left < 0; ++succeeding) {
    allocations.left = succeeding;
    try {
      // A run either returns its one output or throws bad_alloc. An empty list would mean that a
      // lack of memory was taken for another failure.
      EXPECT_EQ(net->Run(inputs, false).size(), 1u) << succeeding;
    } catch (const std::bad_alloc&) {
    }
    // Reads what is left and switches the failing off in one step, before other code allocates.
    left = allocations.left.exchange(-1);
  }
  allocations.fails_once = false;
}

TEST(CaffeModelVRK, KeepsItsElementType) {
  caffe::NetParameter network;
  AddInput(network, "x", {1, 2});
  AddLayer(network, "Flatten", "y", {"x"});
  cv_model_net_option_t option = {};
  option.element_type = oplib::kFloat16;
  const auto net = PackageOf(network).Load(option);
  ASSERT_TRUE(net);
  EXPECT_EQ(net->PreferredType(), sdk_cv::ELEMENT_TYPE_FLOAT16);
  // A half float has 11 significant bits, so 2049 can't be represented and is rounded to 2048.
  // This shows that the network really computes with halves although Values returns floats.
  EXPECT_THAT(Values(RunOn(*net, {1, 2049}).at(0)), ElementsAre(1, 2048));
  // Both ways of asking for the native form have to give the bits of a half; 0x3C00 is 1.
  for (const ShadowBlob& native : {net->GetBlobByName("y", true), net->GetOutput(true).at(0)})
    EXPECT_EQ(*reinterpret_cast<const uint16_t*>(native.data.get()), 0x3C00);
}

TEST(CaffeModelVRK, TakesBytesAsTheCodesOfAnEightBitInput) {
  // The code 128 + 2 v stands for the value v.
  const caffe::NetParameter network = MessageOf(Input("x", {1, 2, 1, 2}) + R"(
      layer { type: Flatten name: f bottom: x top: y quantize_param { type: bottom step: 0.5 zero_point: 128 }
                                                     quantize_param { type: top step: 0.5 zero_point: 128 } })");
  cv_model_net_option_t option = {};
  option.element_type = oplib::kUint8;
  const auto net = PackageOf(network).Load(option);
  ASSERT_TRUE(net);
  uint8_t codes[] = {130, 132, 0, 255};
  std::vector<ShadowBlob> inputs = {{codes, 1, 2, 1, 2, sdk_cv::ELEMENT_TYPE_UINT8}};
  // For example 130 gives (130 - 128) * 0.5 = 1, and the ends of the range, 0 and 255, give -64
  // and 63.5.
  EXPECT_THAT(Values(net->Run(inputs, false).at(0)), ElementsAre(1, 2, -64, 63.5));
  // The same bytes now mean the pixels (130, 132) and (0, 255), so the channels are {130, 0} and
  // {132, 255}.
  inputs[0].layout = sdk_cv::NHWC;
  EXPECT_THAT(Values(net->Run(inputs, false).at(0)), ElementsAre(1, -64, 2, 63.5));
}

TEST(CaffeModelVRK, AsksTheCallerForAlgorithmsAndHandsThemBack) {
  caffe::NetParameter network;
  AddInput(network, "x", {1, 1, 4, 4});
  caffe::LayerParameter& layer = AddLayer(network, "Convolution", "y", {"x"});
  layer.mutable_convolution_param()->set_num_output(1);
  layer.mutable_convolution_param()->set_kernel_size(3);
  // Nine weights of the 3x3 kernel and one bias.
  AddBlob(layer, Floats(10));

  struct Cache {
    int claimed_size;
    std::string stored;
  };
  cv_model_net_option_t option = {};
  option.conv_algorithm_mode = 1;
  // Always offers the same bytes but claims the size that the test case sets, so that claims which
  // do not fit the data can be tried.
  option.load_algorithm = [](void* cache, const char*, void* buffer, int capacity) {
    "\7\11\0\20\2"s.copy(static_cast<char*>(buffer), capacity);
    return static_cast<Cache*>(cache)->claimed_size;
  };
  option.store_algorithm = [](void* cache, const char* key, const void* data, int size) {
    static_cast<Cache*>(cache)->stored = key + std::string(static_cast<const char*>(data), size);
  };
  // With the right size, 5, the offered algorithm \2 is used and stored again. The sizes 0, -1 and
  // 65537 are not accepted: the network still loads, with the algorithm \4 chosen instead. The key
  // in front joins the names of the package and the network.
  for (const auto& [size, algorithm] : {std::pair{5, '\2'}, {0, '\4'}, {-1, '\4'}, {65537, '\4'}}) {
    Cache cache = {size, ""};
    // Reaches both callbacks as their first argument, so it has to point to a cache that lives
    // until Load returns.
    option.context = &cache;
    EXPECT_TRUE(PackageOf(network).Load(option));
    EXPECT_EQ(cache.stored, "M_Vostrel_detect\7\11\0\20"s + algorithm) << size;
  }
  Cache cache = {0, ""};
  option.context = &cache;
  option.conv_algorithm_mode = 8;  // the one that takes the least memory
  EXPECT_TRUE(PackageOf(network).Load(option));
  EXPECT_EQ(cache.stored.back(), '\2');
}

TEST(CaffeModelVRK, LosesNothingWhereverMemoryRunsOut) {
  // Opened before the counting starts, so its own memory is the same in each round.
  const auto loader = Open(PackageOf(Slopes()).Pack());
  const auto load_and_run = [&] {
    try {
      const auto net = Load<CaffeModel>(*loader, "detect");
      float values[6] = {0, 0, 0, 0, 0, -1};
      std::vector<ShadowBlob> inputs = {{values, 2, 3, 1, 1}};
      // The last value belongs to the third channel, whose slope is 3, so -1 has to become -3.
      return net && Values(net->Run(inputs, false).at(0)).back() == -3;
    } catch (const std::bad_alloc&) {
      return false;
    }
  };
  // The first round comes before the count is taken, so that memory which is allocated once and
  // then kept is not mistaken for a loss.
  ASSERT_TRUE(load_and_run());
  const long living = allocations.living;
  allocations.fails_once = true;
  for (long succeeding = 0, left = -1; left < 0; ++succeeding) {
    allocations.left = succeeding;
    const bool ran = load_and_run();
    left = allocations.left.exchange(-1);
    // A round may fail only if its allowance ran out; any other failure is an error.
    EXPECT_TRUE(ran || left < 0);
    // The network is gone when load_and_run returns, so the count has to be back at its start,
    // wherever the allocation failed.
    ASSERT_EQ(allocations.living, living) << succeeding;
  }
  allocations.fails_once = false;
}

TEST(CaffeModelVRK, TellsALackOfMemoryFromABadPackage) {
  constexpr int kChannels = 1 << 20;
  caffe::NetParameter network;
  AddInput(network, "x", {1, kChannels});
  AddLayer(network, "ReLU", "y", {"x"});
  // Packed and opened before the limit is set. The package is small, but the blobs of the network
  // need 4 MiB for 1 << 20 floats, so loading is what runs into the limit.
  const auto loader = Open(PackageOf(network).Pack());
  allocations.limit = kChannels;
  // A null model would tell the caller that the package is bad, so a lack of memory has to come
  // out as an exception.
  EXPECT_THROW(Load<CaffeModel>(*loader, "detect"), std::bad_alloc);
  allocations.limit = SIZE_MAX;
}

const std::string kImageHead = "KVWI" + Words({1, 1});  // of one layer

TEST(WeightImage, GivesTheLayersTheirValues) {
  caffe::NetParameter network = Slopes();
  AddLayer(network, "PReLU", "z", {"y"});
  // Three blobs of one value each: a float, a half with its padding, and a constant of the runtime. Then those of the
  // second layer.
  const std::string image = "KVWI" + Words({1, 2}) + Words({3}) + Words({1, 1, 0, 4}) + Words<float>({4}) +
                            Words({0, 1, 2, 0x4500}) + Words({2, 1, 1, 2, 4}) + Words<float>({6}) +
                            Words({1, 2, 1, 3, 0, 12}) + Words<float>({1, 2, 3});
  const auto net = LayerPackage{network.SerializeAsString(), image}.Load();
  ASSERT_TRUE(net);
  // The three blobs together act as the slopes 4, 5 and 6 of the first layer, in place of those
  // from Slopes. The second multiplies by 1, 2 and 3: -5 * 2 = -10 and -6 * 3 = -18.
  EXPECT_THAT(Values(RunOn(*net, {-1, -1, -1}).at(0)), ElementsAre(-4, -10, -18));
  protector::ReadWeightImage(ToBytes(image), &network);
  EXPECT_THAT(network.layer(1).blobs(0).shape().dim(), ElementsAre(1, 3));
}

TEST(WeightImage, AnEncodedBlobMayBeEmpty) {
  caffe::NetParameter network = Slopes();
  // One blob with one dimension of 0, in encoding 2, with no bytes. The blob is still added to the
  // layer, without values.
  protector::ReadWeightImage(ToBytes(kImageHead + Words({1, 1, 0, 2, 0})), &network);
  ASSERT_EQ(network.layer(0).blobs_size(), 1);
  EXPECT_EQ(network.layer(0).blobs(0).data_size(), 0);
}

TEST(WeightImage, TellsHowItIsDamaged) {
  // The codes follow the kind of damage: a bad head or a number of layers that is not the
  // network's; data that ends too early; a size, encoding or number of dimensions that can't be
  // right, such as 8 bytes for three floats; encoded data that can't be decoded; and too many
  // values. In the last case four dimensions of 1 << 16 multiply to 2^64, which wraps to 0 in 64
  // bits and would then agree with the stated size of 0.
  const std::pair<std::string, uint32_t> cases[] = {
      {"KVWI" + Words({2, 1, 0}), 0x89200000},
      {"KVWI" + Words({1, 2, 0, 0}), 0x89200000},
      {kImageHead + Words({UINT32_MAX}), 0x89200001},
      {kImageHead + Words({1, 1, 1 << 28, 0, 1 << 30, 0}), 0x89200001},
      {kImageHead + Words({1, 1, 3, 0, 8, 0, 0}), 0x89200002},
      {kImageHead + Words({1, 1, 3, 2, 6, 0, 0}), 0x89200002},
      {kImageHead + Words({1, 1, 3, 3, 12, 0, 0, 0}), 0x89200002},
      {kImageHead + Words({1, 9}), 0x89200002},
      {kImageHead + Words({1, 1, 3, 2, 4, UINT32_MAX}), 0x89200003},
      {kImageHead + Words({1, 4, 1 << 16, 1 << 16, 1 << 16, 1 << 16, 0, 0}), 0x89200004},
  };
  for (const auto& [image, code] : cases) {
    caffe::NetParameter network = Slopes();
    const protector::Bytes bytes = ToBytes(image);
    EXPECT_EQ(Thrown([&] { protector::ReadWeightImage(bytes, &network); }),
              " " + std::to_string(static_cast<int>(code)));
    // Loading the same image as part of a package gives null instead of the exception.
    EXPECT_FALSE((LayerPackage{network.SerializeAsString(), image}.Load()));
  }
}

}  // namespace
