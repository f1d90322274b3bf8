/*
 * Tests how a NetModel is built from a message, a text or a pair of streams, and what it holds
 * afterwards: input shapes, weights and quantisation. The fixture registers two layer types in a
 * registry that all tests share; one needs no weights, the other wants three and keeps their
 * bytes. The tests of refusals spoil one thing in a small network and look for the complaint in
 * the engine's log. The last test compares the functions that read quantisation entries, without a
 * model.
 */
#include "network/vrkwrapper/net_model.h"

#include <gmock/gmock.h>

#include "network/vrkwrapper/engine_test.h"
#include "network/vrkwrapper/quantisation.h"
#include "network/vrkwrapper/registry.h"

namespace qmt::vrkwrapper {
namespace {

using namespace std::string_literals;
using caffe::NetParameter;
using testing::ElementsAre;
using testing::HasSubstr;

// A type that wants three weights, and keeps their bytes.
struct Weighted : LayerParameter {
  uint64_t GetWeightCount() const override { return 3; }
  void SetWeights(const void* values) override {
    // The values arrive in the element type of the output, so the size follows it: three elements
    // are 12 bytes as float32 and 6 as float16.
    bytes.assign(static_cast<const char*>(values), 3 * oplib::ElementSize(top(0)->elem_type));
  }
  std::string bytes;
};

template <class Base, class Derived = Base>
std::unique_ptr<Base> Make() {
  return std::make_unique<Derived>();
}

struct Model : testing::Test {
  Model() {
    // The registry outlives a test, so later tests register these names again. The first entry
    // then stays.
    LayerRegistry::Instance().Register("Plain", Make<Layer>, Make<LayerParameter>, 0);
    LayerRegistry::Instance().Register("Weighted", Make<Layer>, Make<LayerParameter, Weighted>, 0);
  }
  NetParameter network;
  NetModel model{{}};
};

TEST_F(Model, TheRegistryKeepsTheFirstAndFallsBackOnTheGreatestBackend) {
  LayerRegistry& registry = LayerRegistry::Instance();
  registry.Register("Twice", Make<Layer>, Make<LayerParameter>, 3);
  registry.Register("Twice", Make<Layer>, Make<LayerParameter, Weighted>, 7);
  EXPECT_FALSE(registry.Register("Twice", Make<Layer>, Make<LayerParameter, Weighted>, 3));
  // Backend 3 still has the plain parameter, since the second entry for 3 was refused. Backend 5
  // has none and falls back on 7, the greatest, whose parameter wants three weights; so does
  // kAnyBackend. Names are compared with their case.
  EXPECT_EQ(registry.CreateLayerParameter("Twice", 3)->GetWeightCount(), 0u);
  EXPECT_EQ(registry.CreateLayerParameter("Twice", 5)->GetWeightCount(), 3u);
  EXPECT_EQ(registry.CreateLayerParameter("Twice", LayerRegistry::kAnyBackend)->GetWeightCount(), 3u);
  EXPECT_EQ(registry.CreateLayer("twice", 3), nullptr);
}

TEST_F(Model, WithoutABackendDoesNothing) {
  const EngineLog log;
  NetModel none({.device = 2});
  EXPECT_THAT(log.text(), HasSubstr("UNREGISTERED backend: OpenCL"));
  none.SetConvAlgorithmMode(1);
  EXPECT_FALSE(none.InitFromCaffe(network, network));
  EXPECT_EQ(none.FindBlob("x"), nullptr);
  EXPECT_FALSE(Net().init(none));
}

TEST_F(Model, GivesInputsItsElementType) {
  network.add_input("x");
  network.add_input("y");
  // Eight extents serve two inputs, four for each in order. x has 1 * 3 * 4 * 5 = 60 elements, so
  // the byte counts below mean 4, 2, 1 and again 4 bytes for an element.
  for (int extent : {1, 3, 4, 5, 6, 7, 8, 9}) network.add_input_dim(extent);
  for (const auto& [type, bytes] : {std::pair{101u, 240u}, {91, 120}, {51, 60}, {7, 240}}) {
    NetModel typed({.element_type = type, .thread_count = -3, .data_layout = 1});
    ASSERT_TRUE(typed.InitFromCaffe(network, network));
    EXPECT_THAT(ShapeOf(*typed.FindBlob("x")), ElementsAre(1, 3, 4, 5));
    EXPECT_THAT(ShapeOf(*typed.FindBlob("y")), ElementsAre(6, 7, 8, 9));
    EXPECT_EQ(typed.FindBlob("x")->byte_size, bytes);
    EXPECT_EQ(typed.FindBlob("x")->layout, kPlainOrder);
    // A model that is already loaded refuses to load again.
    EXPECT_FALSE(typed.InitFromCaffe(network, network));
  }
  // Index 1 is the channel extent of x. A negative extent makes the call throw, and the model is
  // then refused by a net.
  network.set_input_dim(1, -1);
  EXPECT_EQ(StatusOf([&] { model.InitFromCaffe(network, network); }), oplib::kInvalidArguments);
  EXPECT_FALSE(Net().init(model));
}

TEST_F(Model, FindsItsInputsAndOutputs) {
  for (const char* name : {"x", "named", "counted"}) AddInput(network, name, {2, 3, 64});
  caffe::MemoryDataParameter& fed = *AddLayer(network, "Data", "fed", {}).mutable_memory_data_param();
  fed.set_batch_size(8);
  fed.set_channels(7);
  fed.set_height(6);
  fed.set_width(5);
  AddLayer(network, "MemoryData", "bare", {});
  AddLayer(network, "Plain", "read", {"x"});
  AddLayer(network, "Plain", "z", {"read"});
  AddLayer(network, "Plain", "a", {"fed"});
  AddLayer(network, "Plain", "a", {"a"});
  // The width comes first, so 1, 2, 3, 4 becomes {4, 3, 2, 1}. Indices count the inputs from 0.
  // Index 1 is named, where the shape set by name wins; index 2 is counted, which becomes {8 + 2,
  // 7, 6, 5}.
  model.SetInputShape("named", 1, 2, 3, 4);
  for (int index : {1, 2}) model.SetInputShape(index, 5, 6, 7, 8 + index);
  ASSERT_TRUE(model.InitFromCaffe(network, network));

  EXPECT_EQ(model.GetLayerCount(), 4u);
  EXPECT_THAT(ShapeOf(*model.FindBlob("z")), ElementsAre(2, 3, 64, 1));
  EXPECT_THAT(ShapeOf(*model.FindBlob("named")), ElementsAre(4, 3, 2, 1));
  EXPECT_THAT(ShapeOf(*model.FindBlob("counted")), ElementsAre(10, 7, 6, 5));
  EXPECT_THAT(ShapeOf(*model.FindBlob("fed")), ElementsAre(8, 7, 6, 5));
  EXPECT_THAT(ShapeOf(*model.FindBlob("bare")), ElementsAre(0, 0, 0, 0));
  Net net;
  ASSERT_TRUE(net.init(model));
  // Inputs that no layer reads are left out: named, counted and bare. Among the outputs a stands
  // before z, although the layer of z was added first.
  EXPECT_THAT(net.getInputTensors(), ElementsAre(net.getTensorByName("x"), net.getTensorByName("fed")));
  EXPECT_THAT(net.getOutputTensors(), ElementsAre(net.getTensorByName("a"), net.getTensorByName("z")));
}

TEST_F(Model, FindsTheInputsOfAText) {
  ASSERT_TRUE(InitFromText(model, R"(input: x input: shapeless input_shape { dim: 2 dim: 10 }
      layer { name: d type: MemoryData top: fed
              memory_data_param { batch_size: 8 channels: 7 height: 6 width: 5 } }
      layer { name: e type: Data top: bare })"));
  // For a data layer without a shape the two forms differ: bare is all ones here and all zeros
  // from a message. An input without an input_shape of its own gets no blob.
  EXPECT_THAT(ShapeOf(*model.FindBlob("x")), ElementsAre(2, 10, 1, 1));
  EXPECT_THAT(ShapeOf(*model.FindBlob("fed")), ElementsAre(8, 7, 6, 5));
  EXPECT_THAT(ShapeOf(*model.FindBlob("bare")), ElementsAre(1, 1, 1, 1));
  EXPECT_EQ(model.FindBlob("shapeless"), nullptr);

  NetModel by_dims({});
  // The extents may stand between the inputs. They are collected in order, four for each input.
  ASSERT_TRUE(InitFromText(by_dims, R"(input: x input_dim: 1 input_dim: 2 input_dim: 3 input_dim: 4
      input: y input_dim: 5 input_dim: 6 input_dim: 7 input_dim: 8 layer { name: p type: Plain bottom: x top: z })"));
  EXPECT_THAT(ShapeOf(*by_dims.FindBlob("x")), ElementsAre(1, 2, 3, 4));
  EXPECT_THAT(ShapeOf(*by_dims.FindBlob("y")), ElementsAre(5, 6, 7, 8));
}

TEST_F(Model, SaysWhatIsWrongWithAMessage) {
  AddInput(network, "x", {1});
  AddBlob(AddLayer(network, "Weighted", "w", {"x"}), {1, 2, 3});
  // Only the network is damaged, while the intact one still serves as the weights. That is why
  // renaming w to v leaves the layer without its three values. The type %s has to appear in the
  // log as it is written.
  const struct {
    void (*damage)(NetParameter&);
    const char* complaint;
  } cases[] = {
      {[](NetParameter& n) { n.add_input_dim(1); },
       "You cannot specify \"input_dim\" and \"input_shape\" at one time."},
      {[](NetParameter& n) { n.clear_input_shape(), n.add_input_dim(1); }, "input_size: 1, input_dim_size: 1"},
      {[](NetParameter& n) { n.add_input("y"); }, "input size and input shape do not equal."},
      {[](NetParameter& n) {
         AddInput(n, "y", {1, 1, 1, 1, 1});
       },
       "Invalid dim size: 5 of shape."},
      {[](NetParameter& n) { AddInput(n, "x", {1}); }, "Duplicate input specified: x"},
      {[](NetParameter& n) { AddLayer(n, "MemoryData", "w", {}); }, "Duplicated input specified: w."},
      {[](NetParameter& n) { AddLayer(n, "%s", "y", {}); }, "not registered, which type and name are %s, y"},
      {[](NetParameter& n) { n.clear_input_shape(); }, "Inexistent bottom blob: x"},
      {[](NetParameter& n) { n.mutable_layer(0)->set_name("v"); }, "Model not found, but required: 3 v"},
  };
  for (const auto& [damage, complaint] : cases) {
    NetParameter damaged = network;
    damage(damaged);
    const EngineLog log;
    EXPECT_FALSE(NetModel({}).InitFromCaffe(damaged, network)) << complaint;
    EXPECT_THAT(log.text(), testing::AllOf(HasSubstr("/vrkwrapper/netmodelimpl.pb:"), HasSubstr(complaint)));
  }
  // A layer of this type without inputs makes the call throw, where the cases above return false.
  AddLayer(network, "Plain", "y", {});
  EXPECT_EQ(StatusOf([&] { model.InitFromCaffe(network, network); }), oplib::kIndexOutOfBound);
}

TEST_F(Model, SaysWhatIsWrongWithAText) {
  // Each text is appended to a network that has the input x, one shape and a layer that writes x
  // in place. So a second shape or a data layer with the top x is a duplicate. Weighted wants
  // exactly three values: two are refused, and four as well.
  const std::pair<const char*, const char*> cases[] = {
      {"layer { name: many type: Weighted bottom: x top: y }", "Model given: 4, but required: 3 many"},
      {"input_dim: 1", "You cannot specify"},
      {"input_shape {}", "Duplicate input specified: x"},
      {"layer { name: d type: Data top: x }", "Duplicate input specified: x"},
      {"layer: 5", "layer is not a map type"},
      {"layer { name: n }", "layer type is not registered:  n"},
      {"layer { type: Plain }", "layer type is not registered: Plain "},
      {"layer { name: n type: Plain bottom: later top: later }", "A bottom blob must be an output of another layer"},
      {"layer { name: n type: Weighted bottom: x top: y }", "Model given: 2, but required: 3 n"},
  };
  for (const auto& [damage, complaint] : cases) {
    NetModel damaged({});
    const EngineLog log;
    EXPECT_FALSE(InitFromText(damaged,
                              "input: x input_shape {} layer { name: p type: Plain bottom: x top: x } "s + damage,
                              {{"n", {1, 2}}, {"many", {1, 2, 3, 4}}}));
    EXPECT_THAT(log.text(), testing::AllOf(HasSubstr("/vrkwrapper/netmodelimpl:"), HasSubstr(complaint)));
  }
  const EngineLog log;
  EXPECT_FALSE(InitFromText(model, "input: x input_dim: 1 layer {}"));
  EXPECT_THAT(log.text(), HasSubstr("input_size: 1, input_dim_size: 1"));
}

TEST_F(Model, BindsWeightsByNameInItsElementType) {
  AddInput(network, "x", {1});
  AddLayer(network, "Weighted", "w", {"x"});
  NetParameter weights = network;
  // Two layers with values are called w. As float32 the blobs of the first are joined to 1, 2, 3;
  // as float16 the values of the second arrive, where 0x4000 is 2 and 0x3C00 is 1. As uint8 no
  // weights are set, yet loading succeeds.
  AddBlob(*weights.mutable_layer(0), {1, 2});
  AddBlob(*weights.mutable_layer(0), {3});
  AddBlob(AddLayer(weights, "", "w", {}), {2, 2, 1});
  AddLayer(weights, "", "w", {});
  const std::pair<uint32_t, std::string> cases[] = {
      {oplib::kFloat32, Words<float>({1, 2, 3})},
      {oplib::kFloat16, Words<uint16_t>({0x4000, 0x4000, 0x3C00})},
      {oplib::kUint8, ""},
  };
  for (const auto& [type, bytes] : cases) {
    NetModel typed({.element_type = type});
    ASSERT_TRUE(typed.InitFromCaffe(network, weights));
    EXPECT_EQ(static_cast<Weighted*>(typed.FindLayerParameter("w"))->bytes, bytes) << type;
  }
}

TEST_F(Model, LoadsFromStreams) {
  const EngineLog log;
  const std::string text = "input: x input_shape {} layer { name: w type: Weighted bottom: x top: y }";
  // The suffix s keeps the zero bytes; without it the string would end at the first one.
  const std::string weights = "\6\0\0\0"s + Words({0, 1}) + "w\0"s + Words({3}) + Words<float>({1, 2, 3});
  MemoryInputStream description(text), values(weights);
  ASSERT_TRUE(model.InitFromStreams(&description, &values));
  EXPECT_EQ(static_cast<Weighted*>(model.GetLayerParameter(0))->bytes, Words<float>({1, 2, 3}));

  // The cut falls before the end of the three floats, so w counts as a layer without weights.
  MemoryInputStream again(text), cut(std::string_view(weights).substr(0, 20));
  EXPECT_FALSE(NetModel({}).InitFromStreams(&again, &cut));
  EXPECT_THAT(log.text(), HasSubstr("Model not found, but required: 3 w"));
}

Floats Quantisation(const TensorDesc& desc) {
  return {desc.quant.step, static_cast<float>(desc.quant.zero_point), desc.quant.range_min, desc.quant.range_max};
}

TEST_F(Model, HandsQuantisationEntriesToTheBlobsOfEachSide) {
  const EngineLog log;
  ASSERT_TRUE(InitFromText(model, R"(input: x input_shape {}
      layer { name: p type: Plain bottom: x top: a top: b top: c
        quantize_param { type: top step: 1 }  quantize_param { type: Bottom step: 2 }
        quantize_param { type: bottom step: 3 }  quantize_param { type: bottom step: 4 }
        quantize_param { type: top step: 5 }  quantize_param: text  quantize_param { type: top step: 6 } })"));
  // Entries go to the blobs of their side in order: a gets 1 and b gets 5. Bottom with a capital
  // matches no side, so x gets 3, and 4 has no second input to go to. After the entry that is a
  // text, the 6 no longer reaches c.
  for (const auto& [blob, step] : {std::pair{"x", 3}, {"a", 1}, {"b", 5}, {"c", 0}})
    EXPECT_EQ(model.FindBlob(blob)->quant.step, step) << blob;
  EXPECT_THAT(log.text(), HasSubstr("layer is not a map type"));

  AddInput(network, "x", {1});
  caffe::QuantizeParameter& entry = *AddLayer(network, "Plain", "y", {"x"}).add_quantize_param();
  entry.set_type("top");
  entry.set_step(0.5f);
  entry.set_zero_point(128);
  NetModel from_message({});
  ASSERT_TRUE(from_message.InitFromCaffe(network, network));
  // The range follows from step and zero point: (0 - 128) * 0.5 = -64 and (255 - 128) * 0.5 =
  // 63.5.
  EXPECT_THAT(Quantisation(*from_message.FindBlob("y")), ElementsAre(0.5, 128, -64, 63.5));
}

TEST(Quantisation, TheFourFormsDifferInIncompleteAndInFullEntries) {
  // Step, zero point, minimum, maximum.
  const Floats standard = {1, 0, 0, 255}, by_step = {1, 44, -44, 211}, by_range = {2, 5, -10, 500}, full = {3, 4, 5, 6},
               from_zero = {5 / 255.0f, 0, 0, 5};
  // With a step and a zero point the range is derived: 300 is kept as 44, which is 300 - 256, so
  // it runs from -44 to 255 - 44 = 211. A range without a zero point wins over the step: (500 +
  // 10) / 255 = 2, and the zero point is 10 / 2 = 5. With adjust_range the minimum 2 moves to 0.
  // Incomplete entries fall back on the standard, except where a text form keeps what is given.
  const struct {
    const char* text;
    Floats blob_message, blob_text, weight_message, weight_text;
  } cases[] = {
      {"step: 1 zero_point: 300", by_step, by_step, by_step, by_step},
      {"range_min: -10 range_max: 500 step: 9", by_range, by_range, by_range, by_range},
      {"step: 3 zero_point: 4 range_min: 5 range_max: 6", full, full, standard, full},
      {"range_min: 2 range_max: 5 adjust_range: true", from_zero, from_zero, from_zero, from_zero},
      {"step: 0.25 range_min: 2", standard, {0.25, 0, 2, 255}, standard, {0.25, 0, 2, 255}},
      {"zero_point: 7 range_max: 9", standard, standard, standard, {1, 7, 0, 9}},
  };
  for (const auto& row : cases) {
    MemoryInputStream in(row.text);
    PrototxtBlock root;
    ASSERT_TRUE(PrototxtReader::Parse(&root, &in));
    const PrototxtNode text(&root);
    caffe::QuantizeParameter message;
    // Fields that the text lacks must stay unset in the message, because the results depend on
    // which fields are present and not only on their values.
    if (const auto value = text.find<float>("step")) message.set_step(*value);
    if (const auto value = text.find<uint32_t>("zero_point")) message.set_zero_point(*value);
    if (const auto value = text.find<float>("range_min")) message.set_range_min(*value);
    if (const auto value = text.find<float>("range_max")) message.set_range_max(*value);
    if (const auto value = text.find<bool>("adjust_range")) message.set_adjust_range(*value);

    TensorDesc descs[4];
    SetBlobQuantisation(message, &descs[0]);
    SetBlobQuantisation(text, &descs[1]);
    SetWeightQuantisation(message, &descs[2]);
    SetWeightQuantisation(text, &descs[3]);
    EXPECT_EQ(Quantisation(descs[0]), row.blob_message) << row.text;
    EXPECT_EQ(Quantisation(descs[1]), row.blob_text) << row.text;
    EXPECT_EQ(Quantisation(descs[2]), row.weight_message) << row.text;
    EXPECT_EQ(Quantisation(descs[3]), row.weight_text) << row.text;
  }
}

}  // namespace
}  // namespace qmt::vrkwrapper
