// Networks in which layers run on as many regions as a proposal layer has found.
#include <gmock/gmock.h>

#include <set>

#include "base/allocations.h"
#include "network/vrkwrapper/chance.h"
#include "network/vrkwrapper/layers/frame.h"
#include "network/vrkwrapper/layers/test_net.h"

namespace qmt::vrkwrapper {
namespace {

using testing::ElementsAre;

// Only a score above 0.5 makes a proposal, so the tests choose the number found by putting scores
// on either side of it. The layers behind are built for three, but two cells with one anchor each
// never give more than two.
constexpr char kThreeProposals[] =
    "rpn_proposal_param { anchor_scales: 1 anchor_ratios: 1 score: 0.5 test_desc_param { rpn_post_nms_top_n: 3 } }";
// A single bin yields one maximum per channel, so each region turns into two values. The scale of
// 1/16 takes pixels of the image to cells of the map.
constexpr char kOneBin[] = "roi_pooling_param { pooled_h: 1 pooled_w: 1 spatial_scale: 0.0625 }";

// Two cells with one anchor each, whose boxes cover columns 0 to 1 and 1 to 2 of the map.
std::string ProposalLayer(const std::string& type, const std::string& scores, const std::string& tops) {
  // The layer is named after its scores. A test cuts the net into ranges by these names, and two
  // such layers in one net need different scores.
  return "layer { name: propose_" + scores + " type: " + type + " bottom: " + scores +
         " bottom: corrections bottom: image " + tops + " " + kThreeProposals + " }";
}

std::string Proposing(const std::string& type, const std::string& tops) {
  return Input("scores", {1, 2, 1, 2}) + Input("corrections", {1, 4, 1, 2}) + Input("image", {1, 3, 1, 1}) +
         Input("map", {1, 2, 2, 3}) + ProposalLayer(type, "scores", tops);
}

std::string Pooling(const std::string& regions, const std::string& top) {
  return "layer { name: " + top + " type: ROIPooling bottom: map bottom: " + regions + " top: " + top + " " + kOneBin +
         " }\n";
}

void SetInputs(TestNet& net, float first, float second) {
  net.Set("scores", {0, 0, first, second});
  // Zero corrections leave the boxes where their anchors are.
  net.Set("corrections", Floats(8));
  net.Set("image", {100, 100, 1});
  // The first channel has the rows 1 2 3 and 4 5 6, so the first box has the maximum 5 and the
  // second 6; the other channel adds 6 to each. The map is filled again because a layer may have
  // written into it.
  net.Set("map", Counting(12));
}

bool RunWithScores(TestNet& net, float first, float second) {
  SetInputs(net, first, second);
  return net.Run();
}

TEST(Proposals, TheLayersBehindFollowTheirNumber) {
  const std::string text = Proposing("RpnProposal", "top: regions") + Pooling("regions", "pooled") + R"(
      layer { name: rows type: Reshape bottom: pooled top: rows reshape_param { shape { dim: 0 dim: -1 } } }
      layer { name: sum type: InnerProduct bottom: rows top: out inner_product_param { num_output: 1 } })";
  // The weights are 1 and 100 for the two channels, and 0.5 is the bias: 5 + 100 * 11 + 0.5 =
  // 1105.5. The numbers found go 2, 0, 2, 1, 2, so the net has to shrink to nothing and recover.
  // The last run swaps the scores, and with them the order of the regions.
  const struct {
    float first, second;
    Floats out;
  } kRuns[] = {{0.9, 0.8, {1105.5, 1206.5}},
               {0.1, 0.1, {}},
               {0.9, 0.8, {1105.5, 1206.5}},
               {0.1, 0.8, {1206.5}},
               {0.8, 0.9, {1206.5, 1105.5}}};
  for (const Form form : {Form::kText, Form::kMessage}) {
    TestNet net;
    ASSERT_TRUE(net.Load(text, {{"sum", {1, 100, 0.5}}}, form));
    for (const auto& [first, second, out] : kRuns) {
      ASSERT_TRUE(RunWithScores(net, first, second));
      EXPECT_THAT(net.Get("out").nchw, ElementsAre(out.size(), 1, 1, 1));
      EXPECT_EQ(net.Get("out").values, out);
    }
  }
}

// The pooling is built on six values a record and runs on five.
TEST(Proposals, ReadersOfFurtherTopsFollowToo) {
  const EngineLog quiet;
  TestNet net;
  ASSERT_TRUE(net.Load(Proposing("RpnProposal_BrenaNet2", "top: regions top: kept top: anchors") + R"(
      layer { name: double type: Power bottom: kept top: doubled power_param { scale: 2 } }
      layer { name: pool type: ROIAlignPoolingPod bottom: map bottom: regions top: pooled
              roi_align_pooling_pod_param { pooled_h: 1 pooled_w: 1 spatial_scale: 0.0625 } })"));
  ASSERT_TRUE(RunWithScores(net, 0.875, 0.75));
  EXPECT_THAT(net.Get("doubled").values, ElementsAre(1.75, 1.5));
  EXPECT_THAT(net.Get("anchors").values, ElementsAre(0, 0));  // two cells have the same one
  ASSERT_TRUE(RunWithScores(net, 0.125, 0.75));
  EXPECT_THAT(net.Get("doubled").values, ElementsAre(1.5));
  // The map rises from 1 by 1 per column and 3 per row, so interpolation gives 1 + 49 / 32 + 3 *
  // 17 / 32 = 4.125, and 6 more in the other channel.
  EXPECT_THAT(net.Get("pooled").values, ElementsAre(4.125, 10.125));  // at x = 1 + 17 / 32, y = 17 / 32
}

TEST(Proposals, EachLayerFollowsThoseThatItReads) {
  const std::string text = Input("others", {1, 2, 1, 2}) + Proposing("RpnProposal", "top: first") +
                           ProposalLayer("RpnProposal", "others", "top: second") + Pooling("first", "of_first") +
                           Pooling("second", "of_second") + R"(
      layer { name: copy type: Power bottom: second top: copy }
      layer { name: join type: Concat bottom: first bottom: copy top: both concat_param { axis: 0 } })" +
                           Pooling("both", "of_both");
  // The numbers found are (2, 1), (1, 1), (1, 2), (1, 0), (0, 0), (0, 2) and (1, 1). Each of the
  // two thus changes alone at least once, and Concat also meets an empty bottom beside a full one.
  const struct {
    Floats first, second;  // scores of the two cells, whose boxes give 5, 11 and 6, 12
    Floats of_first, of_second;
  } kRuns[] = {{{0.9, 0.8}, {0.9, 0.1}, {5, 11, 6, 12}, {5, 11}},
               {{0.1, 0.8}, {0.9, 0.1}, {6, 12}, {5, 11}},
               {{0.1, 0.8}, {0.8, 0.9}, {6, 12}, {6, 12, 5, 11}},
               {{0.1, 0.8}, {0.1, 0.1}, {6, 12}, {}},
               {{0.1, 0.1}, {0.1, 0.1}, {}, {}},
               {{0.1, 0.1}, {0.9, 0.8}, {}, {5, 11, 6, 12}},
               {{0.9, 0.1}, {0.9, 0.1}, {5, 11}, {5, 11}}};
  TestNet net;
  ASSERT_TRUE(net.Load(text));
  for (const auto& run : kRuns) {
    SCOPED_TRACE(testing::Message() << "run " << &run - kRuns);
    net.Set("others", {0, 0, run.second[0], run.second[1]});
    ASSERT_TRUE(RunWithScores(net, run.first[0], run.first[1]));
    EXPECT_EQ(net.Get("of_first").values, run.of_first);
    EXPECT_EQ(net.Get("of_second").values, run.of_second);
    Floats of_both = run.of_first;
    of_both.insert(of_both.end(), run.of_second.begin(), run.of_second.end());
    EXPECT_EQ(net.Get("of_both").values, of_both);
  }
}

// The two numbers change together. A layer that reads both must not be shaped for a new one beside an old one.
TEST(Proposals, ARangeLeavesTheLayersBehindItAlone) {
  const std::string text = Input("others", {1, 2, 1, 2}) + Proposing("RpnProposal", "top: first") +
                           ProposalLayer("RpnProposal", "others", "top: second") + Pooling("first", "of_first");
  // In the first case the sum stays 3, so the average must go on. Shaping `both` between the
  // ranges would see 1 + 1 = 2 records and start the average anew. In the second case the numbers
  // go from 1 and 1 to 2 and 2, and Eltwise would meet 2 records beside 1.
  const struct {
    std::string layers;
    std::pair<int, int> found[2];
  } kCases[] = {{"layer { name: join type: Concat bottom: first bottom: second top: both concat_param { axis: 0 } }"
                 "layer { name: last type: MovingAvg bottom: both top: last movingavg_param { decay: 0.5 } }",
                 {{2, 1}, {1, 2}}},
                {"layer { name: last type: Eltwise bottom: first bottom: second top: last }", {{1, 1}, {2, 2}}}};
  for (const auto& [layers, found] : kCases) {
    TestNet whole, in_ranges;
    ASSERT_TRUE(whole.Load(text + layers) && in_ranges.Load(text + layers));
    for (const auto& [first, second] : found) {
      for (TestNet* net : {&whole, &in_ranges}) {
        SetInputs(*net, 0.9, first > 1 ? 0.8 : 0);
        net->Set("others", {0, 0, 0.9, second > 1 ? 0.8f : 0});
      }
      ASSERT_TRUE(whole.Run());
      // The cut lies between the two proposal layers. The first range ends with a new number in
      // `first` and the old one in `second`, and the layers that read both run in the second
      // range.
      ASSERT_TRUE(in_ranges.Run("", "propose_scores") && in_ranges.Run("propose_others", ""));
      EXPECT_EQ(in_ranges.Get("last").values, whole.Get("last").values);
    }
  }
}

// The views change the dims of blobs that are read before, and the number of proposals stays what it was.
TEST(Proposals, AViewInPlaceHoldsInEveryRunAndLeavesAveragesAlone) {
  TestNet net;
  ASSERT_TRUE(net.Load(Proposing("RpnProposal", "top: regions") + Pooling("regions", "pooled") + R"(
      layer { name: average type: MovingAvg bottom: pooled top: average movingavg_param { decay: 0.5 } }
      layer { name: flat type: Flatten bottom: regions top: regions flatten_param { axis: 0 } }
      layer { name: flat_map type: Flatten bottom: map top: map })"));
  // With decay 0.5, a map of 8 takes the average from 0 to 4, 6 and 7. A new number of proposals
  // starts it afresh, so the last run gives 6 and not a mix with the earlier 5. If the flattened
  // dims passed for a change, the second run would give 8 at once.
  const struct {
    int64_t found;
    float map, average;
  } kRuns[] = {{1, 0, 0}, {1, 8, 4}, {1, 8, 6}, {1, 8, 7}, {2, 5, 5}, {0, 5, 0}, {2, 6, 6}};
  for (const auto& [found, map, average] : kRuns) {
    net.Set("scores", {0, 0, found > 0 ? 0.9f : 0, found > 1 ? 0.8f : 0});
    net.Set("corrections", Floats(8));
    net.Set("image", {100, 100, 1});
    net.Set("map", Floats(12, map));
    ASSERT_TRUE(net.Run());
    EXPECT_EQ(net.Get("regions").nchw[0], 6 * found);
    EXPECT_EQ(net.Get("average").values, Floats(2 * found, average));
  }
}

TEST(Proposals, ALayerInPlaceWaitsForItsTurn) {
  TestNet net;
  ASSERT_TRUE(net.Load(Proposing("RpnProposal", "top: regions") + Pooling("regions", "pooled") +
                       "layer { name: late type: Power bottom: map top: map power_param { scale: 100 } }"));
  ASSERT_TRUE(RunWithScores(net, 0.9, 0.1));
  // If `late` ran before the pooling, these would be a hundred times as large.
  EXPECT_THAT(net.Get("pooled").values, ElementsAre(5, 11));
}

// Wants a larger workspace for two proposals than for three, and a larger top for one.
struct Contrary : Type {
  // The net is built for three proposals, so the top gets room for one value; a run with a single
  // proposal then asks for 100 and has to fail.
  void Shape(Operands& io) const override { io.out(0).reshape1D(io.in(0).batch() == 1 ? 100 : 1); }
  void Prepare(Work& work) const override { work.workspace_bytes = work.in(0).batch() == 2 ? 1 << 20 : 1; }
  void Run(Work& work) const override {
    // Writing each byte lets a memory checker notice a workspace that did not grow.
    std::fill_n(work.workspace<char>(), work.workspace_bytes, 1);
    work.out(0).Clear();
  }
};

TEST(Proposals, AWorkspaceGrowsWithinARunAndABlobDoesNot) {
  const LayerRow row = Row<Contrary>("Contrary");
  LayerRegistry::Instance().Register(row.type, row.layer, row.parameter, 0);
  TestNet net;
  net.net.setMemoryReuse(false);
  ASSERT_TRUE(net.Load(Proposing("RpnProposal", "top: regions") + Pooling("regions", "pooled") +
                       "layer { name: contrary type: Contrary bottom: regions top: top }"));
  // The failure comes twice in a row and a good run follows, so an error must not leave the net
  // unusable.
  for (const int found : {2, 1, 1, 2}) {
    const EngineLog log;
    EXPECT_EQ(RunWithScores(net, 0.9, found > 1 ? 0.8 : 0.1), found == 2);
    EXPECT_EQ(log.status(), found == 2 ? oplib::kSuccess : oplib::kAllocationFailed);
  }
}

// A layer of a random net, which also runs alone, in a net of its own.
struct RandomLayer {
  std::string name, type, settings;
  std::vector<std::string> bottoms;
  std::string top;

  // The names are passed in because the same layer is written once with the blobs of the big net
  // and once with the private names of its own net.
  std::string Text(const std::vector<std::string>& from, const std::string& to) const {
    std::string text = "layer { name: " + name + " type: " + type + " " + settings + " top: " + to;
    for (const std::string& name : from) text += " bottom: " + name;
    return text + " }\n";
  }
};

using Blobs = std::map<std::string, Blob>;

// What a net has to give: one layer runs after the other, and each is reshaped only when the extents of its bottoms
// have changed. A layer is idle while all proposals that it depends on are empty.
class OneByOne {
 public:
  // Works on the caller's blobs, which must outlive the object. It reads extents there and adds
  // each top, so layers must come in the order of the net: each one looks up what earlier ones
  // left under the names of its bottoms.
  OneByOne(const std::vector<RandomLayer>& layers, Blobs& blobs) : blobs_(blobs) {
    std::map<std::string, std::set<const Alone*>> proposals;  // behind each blob
    for (const RandomLayer& layer : layers) {
      // Held by pointer, so that the addresses in the sets of proposals stay valid while the
      // vector grows.
      Alone& alone = *layers_.emplace_back(std::make_unique<Alone>(layer));
      std::string inputs;
      for (const std::string& bottom : layer.bottoms) {
        alone.ins.push_back("in" + std::to_string(alone.ins.size()));
        alone.extents.push_back(blobs[bottom].nchw);
        inputs += Input(alone.ins.back(), blobs[bottom].nchw);
        alone.proposals.insert(proposals[bottom].begin(), proposals[bottom].end());
      }
      EXPECT_TRUE(alone.net.Load(inputs + layer.Text(alone.ins, "out")));
      blobs[layer.top] = alone.net.Get("out");
      // A proposal layer starts a new set with itself alone: what follows depends on its number,
      // not on what lies behind its scores. The top of another layer inherits the sets of all its
      // bottoms.
      proposals[layer.top] = layer.type == "RpnProposal" ? std::set<const Alone*>{&alone} : alone.proposals;
    }
  }

  void Run() {
    for (const auto& alone : layers_) {
      // Asks the proposal layer's own net, because the blob of that name may since have been
      // flattened or written over.
      const auto found_nothing = [](const Alone* layer) { return layer->net.Get("out").nchw[0] == 0; };
      std::vector<std::array<int64_t, 4>> extents;
      for (const std::string& bottom : alone->layer.bottoms) extents.push_back(blobs_[bottom].nchw);
      // The exchange stores the new extents and hands back the old ones to compare. It also
      // happens for an idle layer, so one whose bottoms had become empty counts as changed when
      // proposals return.
      const bool changed = std::exchange(alone->extents, extents) != extents;
      // all_of is true for an empty set, so without the first test a layer that depends on no
      // proposals would be idle. Of two proposal layers behind a layer, one that found something
      // is enough to make it run.
      const bool idle = !alone->proposals.empty() && std::ranges::all_of(alone->proposals, found_nothing);
      if (!idle) RunAlone(*alone, changed);
      Blob& top = blobs_[alone->layer.top] = alone->net.Get("out");
      if (idle) top = {.nchw = {0, top.nchw[1], top.nchw[2], top.nchw[3]}};
    }
  }

 private:
  // Each layer keeps its net through all runs, because a moving average carries state from one run
  // to the next.
  struct Alone {
    explicit Alone(const RandomLayer& given) : layer(given) {}

    RandomLayer layer;
    TestNet net;
    std::vector<std::string> ins;
    std::vector<std::array<int64_t, 4>> extents;  // of the bottoms, in the last run
    std::set<const Alone*> proposals;             // the layers that make those on which it depends
  };

  void RunAlone(Alone& alone, bool changed) {
    for (size_t i = 0; changed && i < alone.ins.size(); ++i) alone.net.SetShape(alone.ins[i], alone.extents[i]);
    EXPECT_TRUE(!changed || alone.net.net.reshape());
    for (size_t i = 0; i < alone.ins.size(); ++i) alone.net.Set(alone.ins[i], blobs_[alone.layer.bottoms[i]].values);
    EXPECT_TRUE(alone.net.Run());
  }

  Blobs& blobs_;
  std::vector<std::unique_ptr<Alone>> layers_;
};

// Random layers over the inputs `map` and `rows`, behind one or two proposal layers and before them. Many are views,
// work in place, or write over another blob.
class RandomLayers {
 public:
  explicit RandomLayers(Chance& chance) : chance_(chance) {
    // `second` comes 1 to 8 places after `first` and can reach 11, past the last of the ten
    // layers; the net then has a single proposal layer.
    const size_t first = chance.Below(4), second = first + 1 + chance.Below(8);
    while (layers.size() < 10) {
      if (layers.size() == first)
        AddProposals("scores");
      else if (layers.size() == second)
        AddProposals(chance.Below(2) ? "others" : "scores");
      else
        AddAny();
    }
  }

  std::vector<RandomLayer> layers;

 private:
  enum Kind { kOther, kMap, kRegions, kPooled, kMeans };
  struct Usable {
    std::string name;
    size_t count = 0;  // of its values, for as many proposals as there can be
    int shape = 0;     // blobs with the same number always have the same shape
    Kind kind = kOther;
  };

  // Names and shapes share this counter, which starts at 1. The shapes of the given blobs and of
  // the proposals are negative, so the two never meet.
  int NewNumber() { return ++numbers_; }
  std::string NewName() { return "blob" + std::to_string(NewNumber()); }

  void Add(const std::string& type, const std::string& settings, const std::vector<std::string>& bottoms, Usable top) {
    layers.push_back({"layer" + std::to_string(layers.size()), type, settings, bottoms, top.name});
    // A name that is written again keeps one entry only, with the shape and kind that later layers
    // will find.
    std::erase_if(blobs_, [&](const Usable& blob) { return blob.name == top.name; });
    blobs_.push_back(top);
  }

  void AddProposals(const std::string& scores) {
    // Layers on the same scores find the same number, so their tops share a shape and may be
    // joined by Eltwise; those on `scores` and on `others` may not.
    Add("RpnProposal", kThreeProposals, {scores, "corrections", "image"},
        {.name = NewName(), .count = 15, .shape = scores == "scores" ? -3 : -4, .kind = kRegions});
  }

  // A new name, or that of a blob with as many values.
  std::string NameFor(size_t count, const std::vector<std::string>& taken) {
    // Only a blob with the same count can be written over. `taken` keeps a layer that must not
    // work in place off its own bottoms.
    std::vector<std::string> names = {NewName()};
    for (const Usable& blob : blobs_)
      if (blob.count == count && !std::ranges::count(taken, blob.name)) names.push_back(blob.name);
    return chance_.Below(2) ? names[0] : chance_.OneOf(names);
  }

  void AddAny() {
    // These are copies, because Add changes the vector they come from. The checks go from pairs
    // that suit one type of layer to single blobs that suit several, and each path adds exactly
    // one layer.
    const Usable a = chance_.OneOf(blobs_), b = chance_.OneOf(blobs_);
    const std::vector<std::string> both = {a.name, b.name};
    const auto add_apart = [&](const char* type, const char* settings, size_t count, Kind kind) {
      Add(type, settings, both, {.name = NameFor(count, both), .count = count, .shape = NewNumber(), .kind = kind});
    };
    if (a.kind == kMap && b.kind == kRegions) return add_apart("ROIPooling", kOneBin, b.count / 5 * 2, kPooled);
    if (a.kind == kRegions && b.kind == kRegions && a.shape != b.shape)
      return add_apart("Concat", "concat_param { axis: 0 }", a.count + b.count, kRegions);
    // The mean over the batch has the same shape for one region or more, and its two values can
    // later scale the two channels of a map.
    if (a.kind == kPooled && chance_.Below(2))
      return Add("Mean", "mean_param { dim: 0 }", {a.name},
                 {.name = NewName(), .count = 2, .shape = NewNumber(), .kind = kMeans});

    Usable top = {.name = chance_.Below(3) ? NameFor(a.count, {}) : a.name, .count = a.count, .shape = NewNumber()};
    if (a.kind == kMap && b.kind == kMeans) return Add("Scale", "", both, top);
    if (chance_.Below(3) == 0)
      return Add("Flatten", "flatten_param { axis: " + std::to_string(chance_.Below(2)) + " }", {a.name}, top);
    // From here on the layers work value by value, so the shape stays. Only a map keeps its kind:
    // regions with changed values must not go on to a pooling as boxes.
    top.shape = a.shape;
    if (a.kind == kMap) top.kind = kMap;
    if (a.shape == b.shape && a.name != b.name) return Add("Eltwise", "", both, top);
    if (chance_.Below(2)) return Add("MovingAvg", "movingavg_param { decay: 0.5 }", {a.name}, top);
    Add("Power", "power_param { scale: 0.5 shift: 1 }", {a.name}, top);
  }

  Chance& chance_;
  std::vector<Usable> blobs_ = {{.name = "map", .count = 12, .shape = -1, .kind = kMap},
                                {.name = "rows", .count = 6, .shape = -2}};
  int numbers_ = 0;
};

// Up to three ranges that follow each other, as the names of their first and last layers.
std::vector<std::pair<std::string, std::string>> RandomRanges(const std::vector<RandomLayer>& layers, Chance& chance) {
  const size_t last = layers.size() - 1;
  // The set sorts the ends and drops doubles, and `last` is always in it, so the ranges cover each
  // layer once. With ten layers, draws of 6 and 2 give 0 to 2, 3 to 6 and 7 to 9. There must be at
  // least two layers, or nothing lies below `last`.
  std::set<size_t> ends = {chance.Below(last), chance.Below(last), last};
  std::vector<std::pair<std::string, std::string>> ranges;
  size_t start = 0;
  for (size_t end : ends) {
    ranges.emplace_back(layers[start].name, layers[end].name);
    start = end + 1;
  }
  return ranges;
}

TEST(Proposals, RandomNetsGiveWhatTheirLayersGiveOneByOne) {
  Chance chance;
  for (int round = 0; round < 40; ++round) {
    const std::vector<RandomLayer> layers = RandomLayers(chance).layers;
    Blobs blobs = {{"scores", {{1, 2, 1, 2}}},
                   {"others", {{1, 2, 1, 2}}},
                   {"corrections", {{1, 4, 1, 2}, Floats(8)}},
                   {"image", {{1, 3, 1, 1}, {100, 100, 1}}},
                   {"map", {{1, 2, 2, 3}}},
                   {"rows", {{3, 2, 1, 1}}}};
    std::string text;
    for (const auto& [name, blob] : blobs) text += Input(name, blob.nchw);
    for (const RandomLayer& layer : layers) text += layer.Text(layer.bottoms, layer.top);
    SCOPED_TRACE(text);

    TestNet net;
    const bool reuse = chance.Below(2);
    net.net.setMemoryReuse(reuse);
    ASSERT_TRUE(net.Load(text));
    // Copied before OneByOne adds the tops to `blobs`, so that this holds the six inputs alone.
    Blobs inputs = blobs;
    OneByOne one_by_one(layers, blobs);
    const auto set_inputs = [&] {
      for (const auto& [name, blob] : inputs) {
        if (!net.net.getTensorByName(name)) continue;
        // The shape is set as well, since a Flatten in place may have changed the extents of an
        // input.
        net.SetShape(name, blob.nchw);
        net.Set(name, blob.values);
      }
    };
    for (int run = 0; run < 6; ++run) {
      for (const char* scores : {"scores", "others"})
        inputs[scores].values = {0, 0, chance.Below(2) ? 0.9f : 0.1f, chance.Below(2) ? 0.8f : 0.1f};
      inputs["map"].values = Counting(12, chance.Below(9));
      inputs["rows"].values = Counting(6, chance.Below(9));
      for (const auto& [name, blob] : inputs) blobs[name] = blob;
      one_by_one.Run();
      set_inputs();
      if (chance.Below(3) == 0) {
        ASSERT_TRUE(net.Run());
      } else {
        for (const auto& [start, end] : RandomRanges(layers, chance)) ASSERT_TRUE(net.Run(start, end)) << start;
      }
      for (const RandomLayer& layer : layers) {
        const std::string& top = layer.top;
        // With reuse, a blob may have given its memory to another, and there is nothing left to
        // compare. That must not happen to an output of the net.
        if (reuse && !net.net.getTensorByName(top)->holdsItsValues()) {
          EXPECT_EQ(std::ranges::count(net.net.getOutputTensors(), net.net.getTensorByName(top)), 0) << top;
          continue;
        }
        ASSERT_EQ(net.Get(top).nchw, blobs[top].nchw) << top << " in run " << run;
        ASSERT_EQ(net.Get(top).values, blobs[top].values) << top << " in run " << run;
      }
    }
    // The values are those of the last run, so the number of proposals and all shapes stay the
    // same.
    set_inputs();
    const auto ranges = RandomRanges(layers, chance);
    constexpr long kPlenty = 1'000'000;
    allocations.left = kPlenty;
    // The net is called directly, on ranges drawn before the count starts, so that the helpers of
    // the test do not add allocations of their own.
    for (const auto& [start, end] : ranges) net.net.forwardFromTo(start, end);
    EXPECT_EQ(allocations.left.exchange(-1), kPlenty) << "a run on the same shapes allocates nothing";
  }
}

}  // namespace
}  // namespace qmt::vrkwrapper
