// Descriptions by chance, always the same ones. Each is refused or runs: no crash, no hang, no report of a sanitizer.
#include <gtest/gtest.h>

#include <optional>

#include "base/allocations.h"
#include "network/vrkwrapper/chance.h"
#include "network/vrkwrapper/engine_test.h"

namespace qmt::vrkwrapper {
namespace {

using namespace std::string_literals;

// Up to four layers of the table. Their operands are new blobs as their cases have them, or any that are there.
std::string AnyNetwork(Chance& chance) {
  // Built once, since this function runs thousands of times.
  static const LayerCases cases = AllCases();
  std::string inputs, layers;
  std::vector<std::string> blobs;
  // The lambda returns a copy of the name, because auto drops the reference; a reference into
  // blobs would dangle once the vector grows.
  const auto new_blob = [&] { return blobs.emplace_back("b" + std::to_string(blobs.size())); };
  // One to four layers; counting down keeps their names apart, which matters as weights are found
  // by name.
  for (size_t left = 1 + chance.Below(4); left > 0; --left) {
    const LayerCase& layer = chance.OneOf(cases);
    layers += "layer { name: L" + std::to_string(left) + " type: " + layer.type + " " + layer.settings;
    for (const Blob& bottom : layer.bottoms) {
      // Half of the bottoms are new inputs, a quarter are the latest blob, which favours chains,
      // and a quarter are drawn from all blobs so far. The first has to be new as there is nothing
      // to draw from.
      const bool is_new = blobs.empty() || chance.Below(2) == 0;
      if (is_new) inputs += Input(new_blob(), bottom.nchw);
      layers += " bottom: " + (is_new || chance.Below(2) == 0 ? blobs.back() : chance.OneOf(blobs));
    }
    // One top in five takes the name of an existing blob, which produces layers in place and blobs
    // written twice.
    for (size_t i = 0; i < layer.tops.size(); ++i)
      layers += " top: " + (blobs.empty() || chance.Below(5) > 0 ? new_blob() : chance.OneOf(blobs));
    layers += " }\n";
  }
  // Inputs are collected apart and put in front, so that they are declared before the layers that
  // use them.
  return inputs + layers;
}

// As many as its layers ask for.
WeightsMap WeightsFor(const std::string& text) {
  // Loads the text without weights, just to ask the layers for their counts. The outcome is
  // ignored on purpose: a refused text yields entries for those layers that the model got.
  NetModel model({});
  model.SetConvAlgorithmMode(1);
  Succeeds([&] { return InitFromText(model, text); });
  WeightsMap weights;
  for (size_t i = 0; i < model.GetLayerCount(); ++i) {
    const LayerParameter& layer = *model.GetLayerParameter(i);
    // The cap keeps an absurd count from a damaged text from being allocated here; such a layer
    // then gets too few weights.
    weights[layer.name()] = Counting(std::min<uint64_t>(layer.GetWeightCount(), 10000));
  }
  return weights;
}

std::string StreamOf(const WeightsMap& weights) {
  // The suffix s keeps the zero bytes, at which a plain literal would end. The heads, each a name,
  // a zero byte and a count, come first; the values follow together in the same order.
  std::string heads = "\6\0\0\0"s + Words({0, static_cast<uint32_t>(weights.size())}), values;
  for (const auto& [name, floats] : weights) {
    heads += name + '\0' + Words({static_cast<uint32_t>(floats.size())});
    values.append(reinterpret_cast<const char*>(floats.data()), floats.size() * sizeof(float));
  }
  return heads + values;
}

// The bytes of all outputs after two runs, or nothing when the engine refuses.
std::optional<std::string> Outputs(const NetModel& model, bool reuse) {
  Net net;
  net.setMemoryReuse(reuse);
  std::string bytes;
  const bool ran = Succeeds([&] {
    if (!net.init(model) || !net.reshape()) return false;
    // The second run starts with different inputs on used memory, so leftovers of the first can
    // show in the result.
    for (float first : {5.0f, 0.0f}) {
      for (Tensor* input : net.getInputTensors()) input->setFloatMemoryData(Counting(input->count, first).data());
      net.forward();
    }
    for (const Tensor* output : net.getOutputTensors())
      bytes.append(static_cast<const char*>(output->getDataPtr()), output->byte_size);
    return true;
  });
  return ran ? std::optional(bytes) : std::nullopt;
}

// The limit is global, so the destructor must lift it for the tests that follow. A fixture is made
// anew for each test, hence its chance starts afresh and a failure can be repeated by running that
// test alone.
struct Fuzz : testing::Test {
  // Absurd extents end at once, as they would on a small device.
  Fuzz() { allocations.limit = 1 << 20; }
  ~Fuzz() { allocations.limit = SIZE_MAX; }

  // What a layer reads without anybody having written it differs when memory is reused.
  template <class Init>
  void Try(Init init) {
    const EngineLog quiet;
    NetModel model({});
    model.SetConvAlgorithmMode(1);
    // A refusal is a valid end here and does not count as a run.
    if (!Succeeds([&] { return init(model); })) return;
    const std::optional<std::string> apart = Outputs(model, false), reused = Outputs(model, true);
    if (!apart || !reused) return;
    // Compares bytes, so equal NaNs count as equal, and a failure does not print the whole output.
    EXPECT_TRUE(*apart == *reused);
    ++runs;
  }

  // Draws until a network loads, so that the damage done later starts from a description that
  // works.
  std::string NetworkThatLoads() {
    const EngineLog quiet;
    while (true)
      if (const std::string text = AnyNetwork(chance); TestNet().Load(text, WeightsFor(text), Form::kText)) return text;
  }

  static constexpr int kRounds = 500;
  Chance chance;
  int runs = 0;
};

TEST_F(Fuzz, Graphs) {
  for (int round = 0; round < 4 * kRounds; ++round) {
    const std::string text = AnyNetwork(chance);
    SCOPED_TRACE(text);
    Try([&](NetModel& model) { return InitFromText(model, text, WeightsFor(text)); });
  }
  // More than 250 of the 2000 networks must run, or the test would pass by refusing nearly
  // everything.
  EXPECT_GT(runs, kRounds / 2);
}

TEST_F(Fuzz, TextsAndWeightStreams) {
  for (int round = 0; round < kRounds; ++round) {
    std::string text = NetworkThatLoads();
    // Three rounds in four damage the text, the others the weights. The text is damaged before the
    // trace and before its weights are counted, so the trace shows what was loaded and the weights
    // fit it.
    const bool in_the_text = chance.Below(4) > 0;
    if (in_the_text) chance.Damage(text);
    SCOPED_TRACE(text);
    Try([&](NetModel& model) {
      std::string weights = StreamOf(WeightsFor(text));
      if (!in_the_text) chance.Damage(weights);
      MemoryInputStream description(text), values(weights);
      return model.InitFromStreams(&description, &values);
    });
  }
  EXPECT_GT(runs, kRounds / 50);
}

// Damages the serialised network alone; the weights fit the original text. The partial calls of
// protobuf accept messages that lack required fields, so more of the damaged ones reach the
// engine.
TEST_F(Fuzz, Messages) {
  for (int round = 0; round < kRounds; ++round) {
    const std::string text = NetworkThatLoads();
    SCOPED_TRACE("round " + std::to_string(round) + ", from " + text);
    Try([&](NetModel& model) {
      std::string bytes = MessageOf(text).SerializePartialAsString();
      chance.Damage(bytes);
      caffe::NetParameter network, weights;
      for (const auto& [name, values] : WeightsFor(text)) AddBlob(AddLayer(weights, "", name, {}), values);
      return network.ParsePartialFromString(bytes) && model.InitFromCaffe(network, weights);
    });
  }
  EXPECT_GT(runs, kRounds / 50);
}

}  // namespace
}  // namespace qmt::vrkwrapper
