// Networks whose second half runs on as many regions as a proposal layer has found.
#include <gmock/gmock.h>

#include "network/vrkwrapper/layers/test_net.h"

namespace qmt::vrkwrapper {
namespace {

using testing::ElementsAre;

// Two cells with one anchor each, whose boxes cover columns 0 to 1 and 1 to 2 of the map.
std::string ProposalLayer(const std::string& type, const std::string& scores, const std::string& tops) {
  return "layer { name: propose type: " + type + " bottom: " + scores + " bottom: corrections bottom: image " + tops +
         " rpn_proposal_param { anchor_scales: 1 anchor_ratios: 1 score: 0.5"
         "                      test_desc_param { rpn_post_nms_top_n: 3 } } }";
}

std::string Proposing(const std::string& type, const std::string& tops) {
  return Input("scores", {1, 2, 1, 2}) + Input("corrections", {1, 4, 1, 2}) + Input("image", {1, 3, 1, 1}) +
         Input("map", {1, 2, 2, 3}) + ProposalLayer(type, "scores", tops);
}

bool RunWithScores(TestNet& net, float first, float second) {
  net.Set("scores", {0, 0, first, second});
  net.Set("corrections", Floats(8));
  net.Set("image", {100, 100, 1});
  net.Set("map", Counting(12));
  return net.Run();
}

TEST(Proposals, TheSecondHalfFollowsTheirNumber) {
  const std::string text = Proposing("RpnProposal", "top: regions") + R"(
      layer { name: pool type: ROIPooling bottom: map bottom: regions top: pooled
              roi_pooling_param { pooled_h: 1 pooled_w: 1 spatial_scale: 0.0625 } }
      layer { name: rows type: Reshape bottom: pooled top: rows reshape_param { shape { dim: 0 dim: -1 } } }
      layer { name: sum type: InnerProduct bottom: rows top: out inner_product_param { num_output: 1 } })";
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

// The pooling is built on six values a record and runs on five. The reader of the scores belongs to the first half.
TEST(Proposals, FurtherTopsEndInZeros) {
  const EngineLog quiet;
  TestNet net;
  ASSERT_TRUE(net.Load(Proposing("RpnProposal_BrenaNet2", "top: regions top: kept top: anchors") + R"(
      layer { name: double type: Power bottom: kept top: doubled power_param { scale: 2 } }
      layer { name: pool type: ROIAlignPoolingPod bottom: map bottom: regions top: pooled
              roi_align_pooling_pod_param { pooled_h: 1 pooled_w: 1 spatial_scale: 0.0625 } })"));
  ASSERT_TRUE(RunWithScores(net, 0.875, 0.75));
  EXPECT_THAT(net.Get("doubled").values, ElementsAre(1.75, 1.5, 0));
  EXPECT_THAT(net.Get("anchors").values, ElementsAre(0, 0));  // two cells have the same one
  ASSERT_TRUE(RunWithScores(net, 0.125, 0.75));
  EXPECT_THAT(net.Get("doubled").values, ElementsAre(1.5, 0, 0));
  EXPECT_THAT(net.Get("pooled").values, ElementsAre(4.125, 10.125));  // at x = 1 + 17 / 32, y = 17 / 32
}

// One branch reads the first proposal layer alone, the other reads both.
TEST(Proposals, EachLayerFollowsThoseThatItReads) {
  const std::string pooling = "roi_pooling_param { pooled_h: 1 pooled_w: 1 spatial_scale: 0.0625 }";
  const std::string of_first = Input("others", {1, 2, 1, 2}) + Proposing("RpnProposal", "top: first") +
                               ProposalLayer("RpnProposal", "others", "top: second") + R"(
      layer { name: pool type: ROIPooling bottom: map bottom: first top: pooled )" +
                               pooling + R"( }
      layer { name: rows type: Reshape bottom: pooled top: of_first reshape_param { shape { dim: 0 dim: -1 } } })";
  const std::string of_both = R"(
      layer { name: join type: Concat bottom: first bottom: second top: both concat_param { axis: 0 } }
      layer { name: pool_both type: ROIPooling bottom: map bottom: both top: of_both )" +
                              pooling + " }";
  const struct {
    Floats first, second;  // scores of the two cells, whose boxes give 5, 11 and 6, 12
    Floats of_first, of_both;
  } kRuns[] = {{{0.9, 0.8}, {0.9, 0.1}, {5, 11, 6, 12}, {5, 11, 6, 12, 5, 11}},
               {{0.1, 0.8}, {0.9, 0.1}, {6, 12}, {6, 12, 5, 11}},
               {{0.1, 0.8}, {0.8, 0.9}, {6, 12}, {6, 12, 6, 12, 5, 11}},
               {{0.1, 0.8}, {0.1, 0.1}, {6, 12}, {6, 12}},
               {{0.1, 0.1}, {0.1, 0.1}, {}, {}},
               {{0.1, 0.1}, {0.9, 0.1}, {}, {5, 11}},
               {{0.9, 0.1}, {0.9, 0.1}, {5, 11}, {5, 11, 5, 11}}};
  for (const bool joined : {false, true}) {
    TestNet net;
    ASSERT_TRUE(net.Load(joined ? of_first + of_both : of_first));
    for (const auto& run : kRuns) {
      SCOPED_TRACE(testing::Message() << "run " << &run - kRuns << ", joined " << joined);
      net.Set("others", {0, 0, run.second[0], run.second[1]});
      ASSERT_TRUE(RunWithScores(net, run.first[0], run.first[1]));
      EXPECT_EQ(net.Get("of_first").values, run.of_first);
      if (!joined) continue;
      EXPECT_EQ(net.Get("of_both").values, run.of_both);
    }
  }
}

TEST(Proposals, AViewInPlaceHoldsInEveryRun) {
  TestNet net;
  ASSERT_TRUE(net.Load(Proposing("RpnProposal", "top: regions") + R"(
      layer { name: pool type: ROIPooling bottom: map bottom: regions top: pooled
              roi_pooling_param { pooled_h: 1 pooled_w: 1 spatial_scale: 0.0625 } }
      layer { name: flat type: Flatten bottom: regions top: regions flatten_param { axis: 0 } })"));
  for (const int found : {1, 1, 2, 2, 0, 1}) {
    ASSERT_TRUE(RunWithScores(net, found > 0 ? 0.9 : 0.1, found > 1 ? 0.8 : 0.1));
    EXPECT_EQ(net.Get("regions").nchw[0], 6 * found);
    EXPECT_EQ(net.Get("pooled").nchw[0], found);
  }
}

}  // namespace
}  // namespace qmt::vrkwrapper
