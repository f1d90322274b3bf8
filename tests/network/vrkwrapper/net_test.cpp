/*
 * Builds small networks from prototxt text, runs them on a few numbers and compares values, buffer
 * addresses, status codes and log text with results worked out by hand. Chain adds to TestNet the
 * steps that the memory tests share: load, set the input, run, then look at values or data
 * pointers. In the chain x, a, b, c the input 1, 2 becomes 2, 4, then 12, 14, then 22, 24, so a
 * wrong number shows which layer read overwritten memory. Settings such as kept blobs and memory
 * reuse are made before the network is loaded. Proposals is a second network, whose output size
 * depends on its input values.
 */
#include "network/vrkwrapper/net.h"

#include <gmock/gmock.h>

#include <thread>

#include "network/vrkwrapper/engine_test.h"

namespace qmt::vrkwrapper {
namespace {

using namespace std::string_literals;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

// A layer of a text; it has the name of its top.
std::string LayerText(const std::string& type, const std::string& top, const std::string& bottom,
                      const std::string& more = "") {
  // The layer name equals its top, so one string serves as blob name, as end of a range and as key
  // for weights. `more` goes in unquoted before the closing brace and can hold a parameter block
  // or further fields: "bottom: x" there gives the layer a second bottom.
  return "layer { type: " + type + " name: " + top + " top: " + top + " bottom: " + bottom + " " + more + " }\n";
}

const std::string kX = Input("x", {1, 2, 1, 1});
const std::string kA = LayerText("Power", "a", "x", "power_param { scale: 2 }");
const std::string kB = LayerText("Power", "b", "a", "power_param { shift: 10 }");
const std::string kC = LayerText("Power", "c", "b", "power_param { shift: 10 }");

struct Chain : TestNet {
  Floats Values(const char* blob) const { return Get(blob).values; }
  void* Data(const char* blob) const { return net.getTensorByName(blob)->getDataPtr(); }
  // Counts distinct data addresses, so 4 means that nothing is shared. All four blobs must exist,
  // because Data() dereferences the tensor it looks up.
  size_t Buffers() const { return std::set{Data("x"), Data("a"), Data("b"), Data("c")}.size(); }

  // Loads the layers behind the input x, and runs them on 1, 2.
  bool LoadAndRun(const std::string& layers) {
    if (!Load(kX + layers)) return false;
    Set("x", {1, 2});
    return Run();
  }
};

// Once a is computed nobody reads x, so b takes its memory, and c takes that of a in the same way.
// Keeping a withdraws its buffer and c needs a third one. Without reuse each blob has its own.
TEST(MemoryPlan, AChainRunsOnTwoBuffersUnlessBlobsAreKept) {
  Chain reusing, keeping, plain;
  keeping.net.keepBlob("a");
  // A name that no blob has must neither make loading fail nor change the plan.
  keeping.net.keepBlob("no such blob");
  plain.net.setMemoryReuse(false);
  for (Chain* chain : {&reusing, &keeping, &plain}) {
    ASSERT_TRUE(chain->LoadAndRun(kA + kB + kC));
    EXPECT_THAT(chain->Values("c"), ElementsAre(22, 24));
  }
  EXPECT_EQ(reusing.Data("x"), reusing.Data("b"));
  EXPECT_EQ(reusing.Data("a"), reusing.Data("c"));
  EXPECT_EQ(keeping.Buffers(), 3u);
  EXPECT_THAT(keeping.Values("a"), ElementsAre(2, 4));
  EXPECT_EQ(plain.Buffers(), 4u);
}

// Flatten makes f share the memory of a, so that memory is free only when neither name needs it.
// In the first case no layer reads f, which makes it a result of the network: b is the last reader
// of a, yet c must not take the buffer. In the other two b reads through f, and keeping either
// name has to protect both.
TEST(MemoryPlan, OverwritesNothingThatIsNeededThroughAView) {
  const std::string flatten = LayerText("Flatten", "f", "a");
  const std::string from_f = LayerText("Power", "b", "f", "power_param { shift: 10 }");
  const struct {
    std::string layers;
    const char *kept, *read;
  } cases[] = {
      {kA + flatten + kB + kC, "", "f"},
      {kA + flatten + from_f + kC, "a", "a"},
      {kA + flatten + from_f + kC, "f", "f"},
  };
  for (const auto& [layers, kept, read] : cases) {
    Chain chain;
    chain.net.keepBlob(kept);
    ASSERT_TRUE(chain.LoadAndRun(layers));
    // If c had been placed over a, this would read 22, 24.
    EXPECT_THAT(chain.Values(read), ElementsAre(2, 4)) << kept;
    EXPECT_THAT(chain.Values("c"), ElementsAre(22, 24)) << kept;
  }
}

// A tensor stops holding its values once another blob has written to its memory. In the second
// network the Power layer works in place on f, which shares memory with a, so a is lost, while x
// survives because no later layer needed a buffer.
TEST(MemoryPlan, TellsWhichBlobsHoldTheirValues) {
  const std::string view = kA + LayerText("Flatten", "f", "a");
  const std::pair<std::string, std::vector<std::string>> cases[] = {
      {view + LayerText("Power", "b", "f"), {"a", "f", "b"}},  // b has the memory of x
      {view + LayerText("Power", "f", "f"), {"x", "f"}},       // over a
  };
  for (const auto& [layers, expected] : cases) {
    Chain chain;
    ASSERT_TRUE(chain.LoadAndRun(layers));
    std::vector<std::string> held;
    // The second network has no blob b, hence the test for null before the tensor is asked.
    for (const char* blob : {"x", "a", "f", "b"})
      if (const Tensor* tensor = chain.net.getTensorByName(blob); tensor && tensor->holdsItsValues())
        held.push_back(blob);
    EXPECT_EQ(held, expected);
  }
}

// Split gives b and copy the values 2, 4 of a, and the next layer adds 10 to b in place. Were that
// written to shared memory, copy would read 12, 14 and c would become 22, 24. So c checks the
// untouched view and d the changed one.
TEST(MemoryPlan, ALayerInPlaceChangesNoOtherView) {
  const std::string split = LayerText("Split", "b", "a", "top: copy"), add = "power_param { shift: 10 }";
  Chain chain;
  ASSERT_TRUE(chain.LoadAndRun(kA + split + LayerText("Power", "b", "b", add) + LayerText("Power", "c", "copy", add) +
                               LayerText("Power", "d", "b", add)));
  EXPECT_THAT(chain.Values("c"), ElementsAre(12, 14));
  EXPECT_THAT(chain.Values("d"), ElementsAre(22, 24));
}

// Here a is x + x = 2, 4, b is 12, 14 and c is b + a = 14, 18. The first layer names x twice, but
// its buffer may become free only once. Handed back twice, it could go to b and again to c while c
// still reads b. As a is needed until the end, three buffers are right.
TEST(MemoryPlan, HandsABlobThatIsReadTwiceBackOnce) {
  Chain chain;
  ASSERT_TRUE(
      chain.LoadAndRun(LayerText("Eltwise", "a", "x", "bottom: x") + kB + LayerText("Eltwise", "c", "b", "bottom: a")));
  EXPECT_THAT(chain.Values("c"), ElementsAre(14, 18));
  EXPECT_EQ(chain.Buffers(), 3u);
}

// Without keepBlob, b would lie in the memory of x, and the zeros set below would reach c as 10,
// 10. Only c runs the second time, so it has to find the 12, 14 of the first run in b.
TEST(MemoryPlan, AKeptBlobOutlivesTheNextInput) {
  Chain chain;
  chain.net.keepBlob("b");
  ASSERT_TRUE(chain.LoadAndRun(kA + kB + kC));
  chain.Set("x", {0, 0});
  chain.net.forwardFromTo("c", "");
  EXPECT_THAT(chain.Values("c"), ElementsAre(22, 24));
}

// Both ends of a range are included. Layers outside it do not run, so their blobs stay zero: from
// b on, a is 0, b is 10 and c is 20. A start behind the end, or an unknown start, runs nothing,
// while an unknown end runs through to the last layer.
TEST(Net, RunsARange) {
  const struct {
    const char *start, *end;
    Floats abc;
  } cases[] = {
      {"", "b", {2, 12, 0}}, {"b", "", {0, 10, 20}},   {"b", "b", {0, 10, 0}},
      {"c", "a", {0, 0, 0}}, {"nope", "c", {0, 0, 0}}, {"a", "nope", {2, 12, 22}},
  };
  for (const auto& [start, end, abc] : cases) {
    Chain chain;
    // With reuse, a blob that was not computed would show the values of the blob it shares memory
    // with instead of zeros.
    chain.net.setMemoryReuse(false);
    ASSERT_TRUE(chain.Load(kX + kA + kB + kC));
    chain.Set("x", {1, 2});
    chain.net.forwardFromTo(start, end);
    EXPECT_EQ((Floats{chain.Values("a")[0], chain.Values("b")[0], chain.Values("c")[0]}), abc)
        << start << " to " << end;
  }
}

// The pointers are set after loading, when f is already a view of x. The result 2, 4 shows that
// the view follows x to the caller's array and that the last layer writes straight into the other
// one.
TEST(Net, ReadsAndWritesACallersMemory) {
  Chain chain;
  ASSERT_TRUE(
      chain.Load(kX + LayerText("Flatten", "f", "x") + LayerText("Power", "a", "f", "power_param { scale: 2 }")));
  float x[] = {1, 2}, a[2] = {};
  chain.net.getTensorByName("x")->setRawPointer(x, sizeof x);
  chain.net.getTensorByName("a")->setRawPointer(a, sizeof a);
  ASSERT_TRUE(chain.Run());
  EXPECT_THAT(a, ElementsAre(2, 4));
}

// Goes through the states in order: before init neither reshape nor forward works, a second init
// is refused, and a failed reshape blocks running until another one succeeds.
TEST(Net, RunsOnlyAfterAReshapeThatSucceeded) {
  Chain chain;
  const EngineLog log;
  // Keeps the four blobs apart so that the requested total is exactly 4 * 2^30 bytes; shared
  // buffers would ask for less.
  chain.net.setMemoryReuse(false);
  EXPECT_FALSE(chain.net.reshape());
  EXPECT_EQ(StatusOf([&] { chain.net.forward(); }), oplib::kNotInitialized);
  EXPECT_THAT(log.text(), HasSubstr("Exception caught!!!"));
  ASSERT_TRUE(chain.Load(kX + kA + kB + kC));
  EXPECT_FALSE(chain.net.init(chain.model));

  EXPECT_FALSE(chain.Reshape("x", {1, 1, 1 << 14, 1 << 14}));  // four blobs of a gigabyte
  EXPECT_THAT(log.text(), HasSubstr("Allocate memory failed 4294967296."));
  EXPECT_EQ(StatusOf([&] { chain.net.forwardFromTo("a", ""); }), oplib::kNotInitialized);

  // The same net recovers without a new init, and with three channels instead of two.
  ASSERT_TRUE(chain.Reshape("x", {1, 3, 1, 1}));
  chain.Set("x", {1, 2, 3});
  ASSERT_TRUE(chain.Run());
  EXPECT_THAT(chain.Values("c"), ElementsAre(22, 24, 26));
}

// Abs neither shapes nor writes its second top. The reader would get what the last layer left in the run before.
TEST(Net, ABottomWithoutAShapeIsRefused) {
  const std::string text = Input("x", {1, 2, 1, 1}) + R"(
      layer { type: Abs name: first bottom: x top: first top: late }
      layer { type: Abs name: reader bottom: late top: out }
      layer { type: Scales name: writer bottom: x top: late })";
  // Both ways of giving the network have to end in the same refusal.
  for (const Form form : {Form::kText, Form::kMessage}) {
    const EngineLog log;
    EXPECT_FALSE(TestNet().Load(text, {}, form));
    EXPECT_THAT(log.text(), HasSubstr("Bottom blob late of layer reader has no shape."));
  }
}

// Two anchors of 16 pixels side by side, whose scores are x. Each proposal takes the maximum of its cells of `map`,
// and the output is ten times that. The map is read through a view, and two layers between want memory.
struct Proposals : Chain {
  // The scale 0.0625 is 1/16, which turns the 16 pixels of an anchor into one step on the map. In
  // the Reshape, dim 0 copies the batch size, so one row per proposal reaches the InnerProduct,
  // whose single weight 10 makes the output.
  bool LoadNetwork() {
    return Load(Input("x", {1, 2, 1, 2}) + Input("shifts", {1, 4, 1, 2}) + Input("info", {1, 3, 1, 1}) +
                    Input("map", {1, 1, 1, 3}) + R"(
        layer { type: Split name: view top: view bottom: map }
        layer { type: RpnProposal name: rois top: rois bottom: x bottom: shifts bottom: info
                rpn_proposal_param { feat_stride: 16 anchor_scales: 1 anchor_ratios: 1 score: 0.5 } }
        layer { type: ROIPooling name: pooled top: pooled bottom: view bottom: rois
                roi_pooling_param { pooled_h: 1 pooled_w: 1 spatial_scale: 0.0625 } }
        layer { type: Power name: beside top: beside bottom: shifts }
        layer { type: Power name: further top: further bottom: beside }
        layer { type: Reshape name: rows top: rows bottom: pooled reshape_param { shape { dim: 0 dim: -1 } } }
        layer { type: InnerProduct name: out top: out bottom: rows
                inner_product_param { num_output: 1 bias_term: false } })",
                {{"out", {10}}});
  }

  // The first channel of x holds the complements and the second the scores themselves. Zero shifts
  // leave the anchors in place. On the map 1, 2, 3 the left anchor covers the first two cells and
  // gives 2, the right one the last two and gives 3.
  void Feed(float left, float right) {
    Set("x", {1 - left, 1 - right, left, right});
    Set("shifts", Floats(8));
    Set("info", {100, 100, 1});
    Set("map", {1, 2, 3});
  }
};

// Scores below 0.5 are dropped and the rest come in falling order, so 0.7 and 0.8 give 30 before
// 20. One object serves all runs on purpose: the batch shrinks to zero and grows again, and every
// layer behind the proposals must follow.
TEST(Net, TheLayersBehindFollowTheProposals) {
  const struct {
    float left, right;
    Floats out;
  } runs[] = {
      {0.9f, 0.8f, {20, 30}}, {0.1f, 0.1f, {}}, {0.9f, 0.8f, {20, 30}}, {0.1f, 0.8f, {30}}, {0.7f, 0.8f, {30, 20}}};
  Proposals proposals;
  ASSERT_TRUE(proposals.LoadNetwork());
  for (const auto& [left, right, out] : runs) {
    proposals.Feed(left, right);
    ASSERT_TRUE(proposals.Run());
    EXPECT_EQ(proposals.Values("out"), out) << left << " " << right;
    EXPECT_THAT(proposals.Get("out").nchw, ElementsAre(out.size(), 1, 1, 1));
  }
}

// Splits one pass into three ranges. The second and third must work with the number of proposals
// found by the first, not with the shape from loading.
TEST(Net, ARangePassesTheProposalsOn) {
  Proposals proposals;
  proposals.net.setMemoryReuse(false);
  ASSERT_TRUE(proposals.LoadNetwork());
  proposals.Feed(0.9f, 0.8f);
  proposals.net.forwardFromTo("", "rois");
  EXPECT_THAT(proposals.Values("pooled"), Each(0));
  proposals.net.forwardFromTo("rois", "pooled");
  EXPECT_THAT(proposals.Values("pooled"), ElementsAre(2, 3));
  EXPECT_THAT(proposals.Values("out"), Each(0));
  proposals.Set("map", {4, 5, 6});  // which only `pooled` reads
  proposals.net.forwardFromTo("out", "");
  // A rerun of `pooled` on the new map would give 50, 60.
  EXPECT_THAT(proposals.Values("out"), ElementsAre(20, 30));
}

// Two 3 x 3 convolutions of ones over 8 channels, and the mean of each plane.
bool InitConvolutions(NetModel& model) {
  const std::string settings = "convolution_param { num_output: 8 kernel_size: 3 bias_term: false }";
  // 8 outputs * 8 inputs * 9 kernel cells make 576 weights. With all of them one, each convolution
  // multiplies a constant input by 8 * 9 = 72.
  const Floats ones(8 * 8 * 9, 1);
  return InitFromText(model,
                      Input("x", {1, 8, 9, 9}) + LayerText("Convolution", "a", "x", settings) +
                          LayerText("Convolution", "b", "a", settings) +
                          LayerText("Pooling", "c", "b", "pooling_param { pool: AVE global_pooling: true }"),
                      {{"a", ones}, {"b", ones}});
}

// The escapes are octal. An accepted string starts with 7, 9, any third byte such as the 5 here,
// and 0x10, followed by one byte per convolution. A byte of 0xFF is not taken over: the first
// convolution reports 4. Three bytes alone pass without complaint but choose nothing, so both
// convolutions keep the 6 set below, as they do after a refusal.
TEST(AlgorithmText, IsTakenOnlyWhenItFitsTheNetwork) {
  const struct {
    // Strings with a zero byte need the s suffix, as a plain literal would end there.
    std::string given, complaint, chosen;
  } cases[] = {
      {"\7\11\5\20\2\3", "", "\2\3"},
      {"\7\11\0\20\377\2"s, "", "\4\2"},
      {"\7\11\0"s, "", "\6\6"},
      {"\10\11\0\20\2\2"s, "Invalid version: 8, 9 <> 7, 9", "\6\6"},
      {"\7\11\0\21\2\2"s, "Invalid magic number of algorithm string: 0x11 vs 0x10", "\6\6"},
      {"\7\11\0\20\2"s, "Invalid length of algorithm string: 5, the number of convolutions: 2", "\6\6"},
  };
  for (const auto& [given, complaint, chosen] : cases) {
    EngineLog log;
    NetModel model({});
    model.SetConvAlgorithmMode(1);
    model.SetConvAlgorithm(6);
    model.SetAlgorithmString(given);
    ASSERT_TRUE(InitConvolutions(model));
    EXPECT_EQ(model.GetAlgorithmString(), "\7\11\0\20"s + chosen) << complaint;
    // HasSubstr matches any text when the complaint is empty, so silence needs its own check.
    EXPECT_EQ(log.text().empty(), complaint.empty());
    EXPECT_THAT(log.text(), HasSubstr(complaint));
  }
}

TEST(Net, TwoThreadsRunTwoNetsOfOneModel) {
  const auto work = [](const NetModel& model, int first_side, float value) {
    Net net;
    ASSERT_TRUE(net.init(model));
    // One thread uses sides 5, 7 up to 15, the other 6, 8 up to 14, so the nets differ in size all
    // the time. Each convolution takes 2 off the side, which leaves a single cell from a side of
    // 5.
    for (int side = first_side; side < 16; side += 2) {
      Tensor& x = *net.getInputTensors()[0];
      x.reshape4D(side, side, 8, 1);
      ASSERT_TRUE(net.reshape());
      x.setFloatMemoryData(Floats(x.count, value).data());
      net.forward();
      // Two factors of 72 give 5184 times the value, and the mean over a constant plane does not
      // change it.
      EXPECT_THAT(ValuesOf(*net.getOutputTensors()[0]), testing::Each(testing::FloatNear(72 * 72 * value, 0.1f)));
    }
  };
  for (int workers : {1, 3}) {
    NetModel model({.thread_count = workers});
    model.SetConvAlgorithmMode(1);
    ASSERT_TRUE(InitConvolutions(model));
    EXPECT_EQ(model.GetLayerParameter(0)->context()->thread_count, workers);
    // The model is initialised before the thread starts and passed by reference, since std::thread
    // would otherwise copy it.
    std::thread other(work, std::cref(model), 5, 1);
    work(model, 6, 2);
    // A failed ASSERT inside the lambda leaves only the lambda, so this join is still reached
    // before the model is destroyed.
    other.join();
  }
}

}  // namespace
}  // namespace qmt::vrkwrapper
