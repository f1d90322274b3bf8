// What needs more than one layer, one net or one run.

#include <gmock/gmock.h>

#include "base/allocations.h"
#include "network/vrkwrapper/layers/filter.h"
#include "network/vrkwrapper/layers/test_net.h"

namespace qmt::vrkwrapper {
namespace {

using testing::ElementsAre, testing::FloatNear, testing::HasSubstr, testing::Pointwise;

// The type doubles as the layer's name, and weights are looked up by name, so the keys of a
// WeightsMap in these tests are type names.
std::string LayerText(const std::string& type, const std::string& bottom, const std::string& top,
                      const std::string& settings = "") {
  return "layer { name: " + type + " type: " + type + " bottom: " + bottom + " top: " + top + " " + settings + " }\n";
}

// Repeatable values from -1 to 1 in a mixed order that repeats after 23 steps: index 0 gives -1,
// index 1 gives 7 / 11 - 1, about -0.36.
Floats Wave(size_t count) {
  Floats values(count);
  for (size_t i = 0; i < count; ++i) values[i] = static_cast<float>(i * 7 % 23) / 11 - 1;
  return values;
}

// 3 x 3 over 8 channels of 9 x 11.
const std::string kFiltered =
    Input("x", {1, 8, 9, 11}) +
    LayerText("Convolution", "x", "y", "convolution_param { num_output: 8 kernel_size: 3 pad: 1 }");
// 8 outputs times 8 inputs times 3 * 3 places make 576 factors, and 8 biases follow them.
const WeightsMap kFilter = {{"Convolution", Wave(8 * 8 * 9 + 8)}};

// Loads and runs the convolution, with further layers behind it if given. A caller that wants a
// certain algorithm must set it on net.model beforehand, because the choice falls during Load. The
// result is empty when the net does not load.
Floats Filtered(TestNet& net, const std::string& more = "") {
  if (!net.Load(kFiltered + more, kFilter)) return {};
  net.Set("x", Wave(8 * 9 * 11));
  EXPECT_TRUE(net.Run());
  return net.Get("y").values;
}

// Both nets are built from the same model. A global window spans the whole input, so it differs
// per net: if the size were kept in the model, the reshape of the small net to one pixel would
// spoil the large one, which must still average 0 to 15 to 7.5.
TEST(Frame, NetsOfOneModelKeepTheirOwnWindows) {
  TestNet large;
  ASSERT_TRUE(large.Load(Input("x", {1, 1, 4, 4}) +
                         LayerText("Pooling", "x", "y", "pooling_param { pool: AVE global_pooling: true }")));
  Net small;
  ASSERT_TRUE(small.init(large.model));
  small.getTensorByName("x")->reshape4D(2, 2, 1, 1);
  ASSERT_TRUE(small.reshape());

  large.Set("x", Counting(16, 0));
  ASSERT_TRUE(large.Run());
  EXPECT_THAT(large.Get("y").values, ElementsAre(7.5));
}

// Flatten gives y a new shape without touching its values. The convolution must go on writing 8
// channels of 9 x 11 although the net now shows y as 792 channels of one pixel.
TEST(Frame, AViewInPlaceDoesNotDisturbTheLayerBeforeIt) {
  TestNet plain, flattened;
  EXPECT_EQ(Filtered(flattened, LayerText("Flatten", "y", "y")), Filtered(plain));
  EXPECT_THAT(flattened.Get("y").nchw, ElementsAre(1, 8 * 9 * 11, 1, 1));
}

// Power would write 64 values to y, while the Reshape in place declares y to hold 2.
TEST(Frame, RefusesBlobsThatLayersDisagreeAbout) {
  const std::string shrink = "reshape_param { shape { dim: 1 dim: 1 dim: 1 dim: 2 } }";
  const EngineLog log;  // the blob has too little room for the first layer
  EXPECT_FALSE(
      TestNet().Load(Input("x", {1, 1, 8, 8}) + LayerText("Power", "x", "y") + LayerText("Reshape", "y", "y", shrink)));
  EXPECT_EQ(log.status(), oplib::kInvalidArguments);
}

// The four slopes belong to four channels. Eight channels would read past them, so that reshape is
// refused, and the message must come from the layer that found it.
TEST(Frame, RefusesBottomsThatWantOtherWeights) {
  const EngineLog log;
  TestNet net;
  ASSERT_TRUE(net.Load(Input("x", {1, 4, 1, 1}) + LayerText("PReLU", "x", "y"), {{"PReLU", Counting(4)}}));
  EXPECT_FALSE(net.Reshape("x", {1, 8, 1, 1}));
  EXPECT_THAT(log.text(), HasSubstr("[vrkwrapper_m/src/vrkwrapper/layers/prelu_base:"));
  // After the refusal the net must still be usable, and batch and height may change freely since
  // the slopes depend on the channels alone.
  EXPECT_TRUE(net.Reshape("x", {3, 4, 2, 1}) && net.Run());
}

// A few megabytes for one layer, more than two gigabytes for all.
TEST(Frame, ManyLayersCannotAskForAnyAmountOfMemory) {
  // As floats this is 4 MiB, and 600 layers of that need 2,516,582,400 bytes, beyond the
  // 2,147,483,648 of two gigabytes.
  constexpr int64_t kMany = 1 << 20;
  const struct {
    int64_t channels;
    std::string layer;
    const char* log;
  } kCases[] = {
      {kMany, LayerText("PReLU", "x", "x"), "Allocate memory failed"},
      {kMany, LayerText("MovingAvg", "x", "x"), "Allocate memory failed"},
      {0, LayerText("InnerProduct", "x", "y", "inner_product_param { num_output: 1048576 bias_term: false }"),
       "parameters/fc_base_param"},
  };
  for (const auto& [channels, layer, expected] : kCases) {
    std::string text = Input("x", {1, channels, 1, 1});
    // The repeated layers share a name and thereby one entry of the weights, so the input of the
    // test stays small.
    for (int i = 0; i < 600; ++i) text += layer;
    const EngineLog log;
    EXPECT_FALSE(TestNet().Load(text, {{"PReLU", Floats(kMany)}})) << layer;
    EXPECT_THAT(log.text(), HasSubstr(expected));
  }
}

// Flatten can let y share the memory of x, and the Abs behind it then overwrites x in place. With
// shared memory y would read 1 2 3 4; the kept blob must show the signs from before Abs.
TEST(Frame, AKeptViewGetsACopy) {
  TestNet net;
  net.net.keepBlob("y");
  ASSERT_TRUE(net.Load(Input("x", {1, 1, 2, 2}) + LayerText("Flatten", "x", "y") + LayerText("Abs", "x", "x")));
  net.Set("x", {-1, 2, -3, 4});
  ASSERT_TRUE(net.Run());
  EXPECT_THAT(net.Get("y").values, ElementsAre(-1, 2, -3, 4));
}

TEST(Frame, SomeTypesTakeOtherElements) {
  const struct {
    const char *type, *settings;
    uint32_t element_type;
    Floats values;  // of (2, 1, 2, 3) = 1 to 12; none when the layer refuses them
  } kCases[] = {
      {"Transpose",
       "transpose_param { dim: 3 dim: 1 dim: 2 dim: 0 }",
       oplib::kFloat16,
       {1, 7, 4, 10, 2, 8, 5, 11, 3, 9, 6, 12}},
      {"ReflectionPad",
       "pad_param { pad_w: 2 pad_h: 1 }",
       oplib::kFloat16,
       {6,  5,  4,  5,  6,  5,  4,  3, 2, 1, 2, 3, 2, 1, 6,  5,  4,  5,  6,  5,  4,  3, 2, 1, 2, 3, 2, 1,
        12, 11, 10, 11, 12, 11, 10, 9, 8, 7, 8, 9, 8, 7, 12, 11, 10, 11, 12, 11, 10, 9, 8, 7, 8, 9, 8, 7}},
      {"ChannelShuffle", "", oplib::kFloat16, Counting(12)},
      {"Reverse", "", oplib::kUint8, {7, 8, 9, 10, 11, 12, 1, 2, 3, 4, 5, 6}},
      {"ArgMax", "", oplib::kUint8, {5, 5}},
      {"ArgMax", "", oplib::kFloat16, {}},
      {"Transpose", "", oplib::kUint8, {}},
      {"Sqrt", "", oplib::kFloat16, {}},
  };
  // Given to the float cases too, where the expected values are the same whole numbers. The uint8
  // cases get their input back unchanged, such as 7 to 12 from Reverse.
  const std::string whole_numbers = " quantize_param { type: bottom } quantize_param { type: top }";
  for (const auto& [type, settings, element_type, values] : kCases) {
    SCOPED_TRACE(type);
    const EngineLog log;
    TestNet net(element_type);
    // A refusal may come from Load or from Run. Either way the status below decides, so a case
    // that expects values cannot pass by being refused.
    if (net.Load(Input("x", {2, 1, 2, 3}) + LayerText(type, "x", "y", settings + whole_numbers))) {
      net.Set("x", Counting(12));
      if (net.Run()) {
        EXPECT_EQ(net.Get("y").values, values);
      }
    }
    EXPECT_EQ(log.status(), values.empty() ? oplib::kNotSupported : oplib::kSuccess);
  }
}

// The chain of Power layers adds 100 and takes it away again, which gives later blobs the chance
// to take over the memory of a. An average kept in that memory would be overwritten by values
// around 102.
TEST(MovingAvg, OutlivesTheReuseOfItsTopAndStartsAnewAtAReshape) {
  TestNet net;
  ASSERT_TRUE(net.Load(Input("x", {1, 1, 1, 1}) + LayerText("MovingAvg", "x", "a", "movingavg_param { decay: 0.5 }") +
                       LayerText("Power", "a", "b", "power_param { shift: 100 }") + LayerText("Power", "b", "c") +
                       LayerText("Power", "c", "y", "power_param { shift: -100 }")));
  // A call is one forward pass and so moves the average on by one step.
  const auto average_with = [&](float value) {
    net.Set("x", {value});
    EXPECT_TRUE(net.Run());
    return net.Get("y").values[0];
  };
  // The braces matter: an initializer list evaluates its calls from left to right. The first value
  // is taken as it is, then 0.5 * 2 + 0.5 * 4 = 3 and 0.5 * 3 + 0.5 * 4 = 3.5.
  EXPECT_THAT((Floats{average_with(2), average_with(4), average_with(4)}), ElementsAre(2, 3, 3.5));
  // The extents stay the same, yet the history must go: a continued average would give 0.5 * 3.5 +
  // 0.5 * 9 = 6.25 instead of 9.
  ASSERT_TRUE(net.net.reshape());
  EXPECT_EQ(average_with(9), 9);
}

TEST(Convolution, TakesTheAlgorithmOfItsText) {
  Floats first;
  for (char algorithm : {2, 3, 4, 6, 7, 8}) {
    SCOPED_TRACE(int{algorithm});
    // The braces make a string of five bytes, not of digits; the last byte is the number of the
    // algorithm.
    const std::string text = {7, 9, 0, 16, algorithm};
    TestNet net;
    net.model.SetAlgorithmString(text);
    const Floats values = Filtered(net);
    // The first algorithm sets the reference. The others add up in another order, hence a
    // tolerance instead of equality.
    if (first.empty()) first = values;
    EXPECT_THAT(values, Pointwise(FloatNear(1e-3), first));
    // An unchanged text after loading shows that the engine kept the given algorithm and did not
    // fall back to another with the same result.
    EXPECT_EQ(net.model.GetAlgorithmString(), text);
    EXPECT_EQ(net.model.GetLayerParameter(0)->GetAlgorithmName(), std::to_string(algorithm));
    // Algorithm 2 is the one here that works without packed weights.
    EXPECT_EQ(net.model.GetLayerParameter(0)->GetPackedWeightSize() > 0, algorithm != 2);
  }
}

TEST(Convolution, ChoosesInEveryModeWhenTheGivenAlgorithmDoesNotApply) {
  TestNet preferred;
  const Floats expected = Filtered(preferred);
  EXPECT_EQ(preferred.model.GetAlgorithmString().back(), 4);
  // Modes 2 and 4 go by time, 8 by memory: 39 kB for algorithm 6, from 46 to 63 kB for the others.
  const std::pair<uint32_t, std::vector<char>> kModes[] = {{2, {2, 3, 4, 6, 7, 8}}, {4, {2, 3, 4, 6, 7, 8}}, {8, {6}}};
  // Choices by time depend on the machine, so six results are accepted there, and the values must
  // agree whichever is chosen.
  for (const auto& [mode, algorithms] : kModes) {
    TestNet net;
    net.model.SetConvAlgorithmMode(mode);
    net.model.SetConvAlgorithm(5);
    EXPECT_THAT(Filtered(net), Pointwise(FloatNear(1e-3), expected)) << mode;
    EXPECT_THAT(net.model.GetAlgorithmString().back(), testing::AnyOfArray(algorithms)) << mode;
  }
}

// The count is read in the return statement, while the net is still alive, so it covers what a
// loaded net holds. Keeping the raw weights costs exactly one block more.
TEST(Convolution, HoldsItsRawWeightsOnlyWhenTold) {
  const auto living_blocks = [](uint32_t release) {
    const long before = allocations.living;
    TestNet net;
    net.model.SetReleaseRawWeights(release);
    Filtered(net);
    return allocations.living - before;
  };
  living_blocks(0);  // the first net also fills tables that stay
  EXPECT_EQ(living_blocks(0), living_blocks(1) + 1);
}

// Shows the weights of an 8-bit model, which no operator computes with.
struct QuantisedFilter : PackedFilterType {
  // Static because the registry creates the layer and the test has no access to the object; Run is
  // const and could not fill ordinary members either.
  static inline std::vector<int> filter, bias;

  void Read(const Settings& layer) override { ReadFilter(layer.Block(FIELD(inner_product_param))); }
  // Two factors and two biases, which split the four values of the test into -1 2 and 5 -5.
  std::vector<Weight> Weights(const Operands&) const override { return {{.dims = {2}}, {.dims = {2}}}; }
  void Run(Work& work) const override {
    filter.assign(work.weight(0).As<uint8_t>(), work.weight(0).As<uint8_t>() + 2);
    bias.assign(work.weight(1).As<int32_t>(), work.weight(1).As<int32_t>() + 2);
  }
};

TEST(PackedFilter, QuantisesItsWeightsInAnEightBitModel) {
  const LayerRow row = Row<QuantisedFilter>("QuantisedFilter");
  // Must come before the first Load, which finds the layer by its type name.
  LayerRegistry::Instance().Register(row.type, row.layer, row.parameter, 0);
  const Floats values = {-1, 2, 5, -5};
  for (Form form : {Form::kText, Form::kMessage}) {
    TestNet net(oplib::kUint8);
    ASSERT_TRUE(net.Load(
        Input("x", {1, 1, 1, 1}) + LayerText(row.type, "x", "y",
                                             "quantize_param { type: bottom step: 4 zero_point: 0 } "
                                             "inner_product_param { quantize_param { step: 0.5 zero_point: 128 } }"),
        {{row.type, values}}, form));
    net.model.GetLayerParameter(0)->SetWeights(values.data());
    ASSERT_TRUE(net.Run());
    EXPECT_THAT(QuantisedFilter::filter, ElementsAre(126, 132));
    EXPECT_THAT(QuantisedFilter::bias, ElementsAre(3, -3));
  }
}

}  // namespace
}  // namespace qmt::vrkwrapper
