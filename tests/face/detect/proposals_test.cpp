#include "face/detect/proposals.h"

#include <gmock/gmock.h>

#include <cmath>

#include "base/android_log.h"
#include "face/detect/fake_net.h"

using namespace kvsdk::detection;
using testing::ElementsAre;
using testing::FloatNear;

namespace {

// Maps of one level, in which nothing is found yet.
struct Maps {
  int width, height, score_channels, anchors = 1;
  std::vector<float> scores = std::vector<float>(width * height * score_channels);
  std::vector<float> deltas = std::vector<float>(width * height * 4 * anchors);

  void Set(int x, int y, int score_channel, float score, std::array<float, 4> delta = {}, int anchor = 0) {
    scores[(score_channel * height + y) * width + x] = score;
    for (int k = 0; k < 4; ++k) deltas[((4 * anchor + k) * height + y) * width + x] = delta[k];
  }
  protector::ShadowBlob Scores() const { return Blob({1, score_channels, height, width}, scores); }
  protector::ShadowBlob Deltas() const { return Blob({1, 4 * anchors, height, width}, deltas); }
};

VostrelParameters OneLevel() {
  VostrelParameters params;
  params.stride_x = params.stride_y = {16};
  params.anchors = {{{0, 0, 15, 15}}};
  params.rpn_pre_topk = params.rpn_aft_topk = 10;
  params.rpn_thres = 0.5f;
  params.rpn_nms = 0.4f;
  return params;
}

VostrelParameters TwoLevels() {
  VostrelParameters params = OneLevel();
  params.rpn_output_name = {{"s0", "b0"}, {"s1", "b1"}};
  params.rpn_output_num = 2;
  params.stride_x = params.stride_y = {8, 16};
  params.anchors = {{{0, 0, 9, 9}}, {{0, 0, 19, 19}}};
  return params;
}

FakeNet Named(const Maps& first, const Maps& second) {
  FakeNet net;
  net.named = {{"s0", first.Scores()}, {"b0", first.Deltas()}, {"s1", second.Scores()}, {"b1", second.Deltas()}};
  return net;
}

void ExpectBox(const Box& box, float left, float top, float right, float bottom) {
  EXPECT_THAT(
      (std::vector{box.left, box.top, box.right, box.bottom}),
      ElementsAre(FloatNear(left, 1e-3), FloatNear(top, 1e-3), FloatNear(right, 1e-3), FloatNear(bottom, 1e-3)));
}

template <class Call>
void ExpectPackageError(Call call, const char* what) {
  try {
    call();
    ADD_FAILURE() << what;
  } catch (const kvsdk::core::CV_Common_Exception& error) {
    EXPECT_EQ(error.code, CV_E_OPERATION_FAILED) << what;
  }
}

constexpr float kLn2 = 0.693147181f;
constexpr BoxSizes kSizes{640, 480, 320, 240};

}  // namespace

// Every decoder finds the same objects, by two anchors a cell. No cell, box or scale is square.
TEST(Proposals, CellsAnchorsAndLimits) {
  const auto fine = [](int channel_of_first_anchor) {
    Maps maps{.width = 8, .height = 7, .score_channels = 4, .anchors = 2};
    maps.Set(2, 3, 3, 0.9f, {0.5f, -0.5f, 0, 0}, 1);
    maps.Set(5, 1, channel_of_first_anchor, 0.8f);
    maps.Set(4, 1, channel_of_first_anchor, 0.6f, {1, 0, 0, 0});  // moves onto its neighbour
    return maps;
  };
  const Maps halves = fine(2), in_turn = fine(1);
  Maps coarse{.width = 4, .height = 3, .score_channels = 4, .anchors = 2};
  coarse.Set(0, 1, 3, 0.7f, {}, 1);
  FakeNet net = Named(halves, coarse);
  const Outputs outputs{halves.Deltas(), halves.Scores()}, outputs_in_turn{in_turn.Deltas(), in_turn.Scores()};
  const BoxSizes sizes{129, 145, 65, 49};  // two pixels across and three down for one of the input

  using Scores = std::vector<float>;
  struct Found {
    Scores as_set, one_before, one_after, overlapping;  // with the usual limits, and with another one each
  };
  const Found one_level{
      .as_set = {0.9f, 0.8f}, .one_before = {0.9f}, .one_after = {0.9f}, .overlapping = {0.9f, 0.8f, 0.6f}};
  const Found two_levels{.as_set = {0.9f, 0.8f, 0.7f},
                         .one_before = {0.9f, 0.8f},
                         .one_after = {0.9f},
                         .overlapping = {0.9f, 0.8f, 0.7f, 0.6f}};
  Found each_level = two_levels, without_end = two_levels;
  each_level.one_before = {0.9f, 0.7f};        // the limit is not one for all levels together
  without_end.one_after = without_end.as_set;  // has no last limit
  const struct {
    const char* name;
    std::function<std::vector<DetectionRecord>(const VostrelParameters&)> decode;
    Found found;
    bool in_input = false;
  } cases[] = {
      {"RpnPost", [&](const auto& params) { return RpnPost(params, outputs, sizes); }, one_level},
      {"ProProposals", [&](const auto& params) { return ProProposals(params, outputs, sizes); }, one_level},
      {"DecodeFasterRCNN", [&](const auto& params) { return DecodeFasterRCNN(params, outputs_in_turn, 65, 49); },
       one_level, /*in_input=*/true},
      {"AllInOnePost", [&](const auto& params) { return AllInOnePost(params, net, sizes, params.rpn_thres); },
       two_levels},
      {"MultiLevelRpnPost", [&](const auto& params) { return MultiLevelRpnPost(params, net, sizes); }, each_level},
      {"ProAllInOne", [&](const auto& params) { return ProAllInOne(params, net, sizes); }, without_end},
  };
  VostrelParameters params = TwoLevels();
  params.stride_x = {8, 16};
  params.stride_y = {6, 12};
  params.anchors = {{{1, 1, 8, 12}, {1, 1, 16, 6}}, {{1, 1, 4, 4}, {1, 1, 10, 20}}};
  params.det_nms = params.rpn_nms;
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    const auto scores = [&](const auto& change) {
      VostrelParameters changed = params;
      change(changed);
      Scores found;
      for (const DetectionRecord& face : row.decode(changed)) found.push_back(face.score);
      return found;
    };
    const std::vector<DetectionRecord> faces = row.decode(params);
    EXPECT_EQ(scores([](auto&) {}), row.found.as_set);
    EXPECT_EQ(scores([](auto& changed) { changed.rpn_pre_topk = 1; }), row.found.one_before);
    EXPECT_EQ(scores([](auto& changed) { changed.rpn_aft_topk = 1; }), row.found.one_after);
    EXPECT_EQ(scores([](auto& changed) { changed.rpn_nms = changed.det_nms = 1; }), row.found.overlapping);
    EXPECT_EQ(scores([](auto& changed) { changed.rpn_thres = 0.85f; }), Scores{0.9f});
    ASSERT_EQ(faces.size(), row.found.as_set.size());
    if (row.in_input) {
      ExpectBox(faces[0], 25, 16, 40, 21);
      ExpectBox(faces[1], 41, 7, 48, 18);
    } else {
      ExpectBox(faces[0], 49, 46, 79, 61);
      ExpectBox(faces[1], 81, 19, 95, 52);
    }
    if (faces.size() > 2) ExpectBox(faces[2], 1, 37, 19, 94);
  }

  // Maps beside the scores: four groups of orientations, and a second classification, here the same once more.
  std::vector<float> groups(8 * 7 * 8);
  groups[((1 * 2 + 1) * 7 + 3) * 8 + 2] = 1;
  groups[((3 * 2 + 0) * 7 + 1) * 8 + 5] = 1;
  params.rpn_output_orientation = true;
  const std::vector<DetectionRecord> turned =
      RpnPost(params, {outputs[0], outputs[1], Blob({1, 8, 7, 8}, groups)}, sizes);
  EXPECT_EQ(turned.at(0).orientation, 3);
  EXPECT_EQ(turned.at(1).orientation, 1);
  params.rpn_output_name = {{"s0", "b0", "s0"}, {"s1", "b1", "s1"}};
  for (const DetectionRecord& face : AllInOnePost(params, net, sizes, 0.5f)) {
    EXPECT_EQ(face.aux_value, face.score);
    EXPECT_EQ(face.aux_index, 1);
  }
}

TEST(Proposals, EqualScores) {
  Maps maps{6, 4, 2};
  maps.Set(1, 3, 1, 0.9f);
  maps.Set(4, 0, 1, 0.9f);
  VostrelParameters params = TwoLevels();
  FakeNet net = Named(maps, {6, 4, 2});
  const BoxSizes same{96, 64, 96, 64};
  const auto first = [&] { return MultiLevelRpnPost(params, net, same).at(0).left; };
  EXPECT_EQ(RpnPost(params, {maps.Deltas(), maps.Scores()}, same).at(0).left, 8) << "the column further left";
  EXPECT_EQ(first(), 8);
  params.rpn_pre_topk = 1;
  EXPECT_EQ(RpnPost(params, {maps.Deltas(), maps.Scores()}, same).at(0).left, 8);
  EXPECT_EQ(first(), 32) << "of a level the last places stay";

  // In the order in which a heap gives them up, whatever the C++ library makes of one.
  params.rpn_pre_topk = 10;
  Maps row{4, 2, 1};
  for (int x = 0; x < 4; ++x) row.Set(x, 0, 0, 0.9f);
  net = Named(row, {4, 2, 1});
  std::vector<float> lefts;
  for (const DetectionRecord& face : AllInOnePost(params, net, same, 0.5f)) lefts.push_back(face.left);
  EXPECT_THAT(lefts, ElementsAre(24, 8, 16, 1));
}

// Scores that are no better than -1 choose no class.
TEST(Proposals, AnchorsWithoutAClass) {
  Maps maps{1, 1, 2};
  maps.scores = {-1, NAN};
  FakeNet net = Named(maps, maps);
  VostrelParameters params = TwoLevels();
  const std::vector<DetectionRecord> faces = AllInOnePost(params, net, {64, 48, 64, 48}, -1);
  ASSERT_EQ(faces.size(), 2u);
  EXPECT_EQ(faces[0].orientation, -1);
  params.rpn_thres = -1;
  EXPECT_TRUE(ProAllInOne(params, net, {64, 48, 64, 48}).empty());
}

TEST(Proposals, OneLevel) {
  Maps maps{20, 15, 2};
  maps.Set(5, 4, 1, 0.9f, {0.25f, -0.5f, kLn2, 0});
  maps.Set(0, 0, 1, NAN);
  maps.Set(1, 0, 0, 1);  // a background
  Outputs outputs{maps.Deltas(), maps.Scores()};
  std::vector<std::string> lines;
  base::SetAndroidLogListener([&](int, const char*, const char* text) { lines.push_back(text); });
  VostrelParameters params = OneLevel();
  std::vector<DetectionRecord> faces = RpnPost(params, outputs, kSizes);
  base::SetAndroidLogListener(nullptr);
  ASSERT_EQ(faces.size(), 1u);
  ExpectBox(faces[0], 151.235f, 111.230f, 213.332f, 141.293f);
  EXPECT_EQ(faces[0].score, 0.9f);
  EXPECT_EQ(faces[0].orientation, -1);
  ASSERT_EQ(lines.size(), 10u);
  EXPECT_THAT(lines[0], testing::HasSubstr("score[00] = 0.9"));

  std::vector<float> groups(4 * 20 * 15);
  groups[(1 * 15 + 4) * 20 + 5] = 2;
  outputs.push_back(Blob({1, 4, 15, 20}, groups));
  params.rpn_output_orientation = true;
  EXPECT_EQ(RpnPost(params, outputs, kSizes)[0].orientation, 3);

  params.rpn_thres = 0.9f;  // is reached
  // The cell begins at 80, 64 in an input of 320 x 240. Anchors may touch its edges.
  for (const std::vector<float>& anchor :
       {std::vector<float>{-80, -64, 240, 176}, {-81, 0, 15, 15}, {0, -65, 15, 15}, {0, 0, 241, 15}, {0, 0, 15, 177}}) {
    params.anchors = {{anchor}};
    params.rpn_drop_boxes_runoff_image = false;
    EXPECT_EQ(RpnPost(params, outputs, kSizes).size(), 1u);
    params.rpn_drop_boxes_runoff_image = true;
    EXPECT_EQ(RpnPost(params, outputs, kSizes).size(), anchor[0] == -80 ? 1u : 0u);
  }
  EXPECT_TRUE(RpnPost(OneLevel(), outputs, {640, 480, 1, 240}).empty());
  EXPECT_TRUE(RpnPost(OneLevel(), outputs, {640, 480, 320, 1}).empty());
}

TEST(Proposals, FasterRcnnStaysInTheInput) {
  Maps maps{20, 15, 2};
  maps.Set(5, 4, 1, 0.9f);
  maps.Set(0, 0, 1, 0.5f, {-0.5f, 0, 0, 0});
  const Outputs outputs{maps.Deltas(), maps.Scores()};
  VostrelParameters params = OneLevel();
  std::vector<DetectionRecord> faces = DecodeFasterRCNN(params, outputs, 320, 240);
  ASSERT_EQ(faces.size(), 2u);
  ExpectBox(faces[0], 80, 64, 95, 79);
  ExpectBox(faces[1], 1, 1, 7, 15);
  params.rpn_drop_boxes_runoff_image = true;
  EXPECT_EQ(DecodeFasterRCNN(params, outputs, 320, 240).size(), 1u);
}

TEST(Proposals, AllInOne) {
  Maps fine{6, 4, 2}, coarse{3, 2, 2};  // the grids differ in size
  fine.Set(5, 3, 0, 0.5f);
  fine.Set(5, 3, 1, 0.5f);                     // the first of equal classes
  coarse.Set(2, 1, 1, 0.8f, {0, 0, kLn2, 0});  // 40 x 20
  coarse.Set(0, 1, 1, 0.6f, {0, 0, 0, kLn2});  // 20 x 40
  FakeNet net = Named(fine, coarse);
  VostrelParameters params = TwoLevels();
  params.all_in_one = true;
  const BoxSizes same{64, 48, 64, 48};
  std::vector<DetectionRecord> faces = AllInOnePost(params, net, same, 0.5f);
  ASSERT_EQ(faces.size(), 3u);
  ExpectBox(faces[0], 22, 16, 61, 35);
  ExpectBox(faces[2], 40, 24, 49, 33);
  EXPECT_EQ(faces[0].orientation, 1);
  EXPECT_EQ(faces[2].orientation, 0);
  EXPECT_EQ(faces[0].label, 1);
  EXPECT_EQ(faces[0].aux_value, -1);
  params.rpn_pre_topk = -1;  // no limit
  EXPECT_EQ(AllInOnePost(params, net, same, 0.5f).size(), 3u);

  params.class_map = {{0, 7}, {1, 8}};
  faces = AllInOnePost(params, net, same, 0.5f);
  EXPECT_EQ(faces[0].label, 221488);
  EXPECT_EQ(faces[1].label, 221488);
  EXPECT_EQ(faces[2].label, 37017);
  for (const auto& [right, label] : {std::pair{4.0f, 37017}, {6.0f, 221488}}) {  // 0.8 is nearly square, 1.2 is not
    params.anchors = {{{0, 0, right, 5}}, {{0, 0, right, 5}}};
    EXPECT_EQ(AllInOnePost(params, net, same, 0.5f).back().label, label);
  }
  params.keep_label = params.ignore_orientation = true;
  EXPECT_EQ(AllInOnePost(params, net, same, 0.5f)[0].label, 1);
  EXPECT_EQ(AllInOnePost(params, net, same, 0.5f)[0].orientation, 0);

  EXPECT_EQ(AllInOnePost(params, net, same, 0.6f).size(), 2u);

  params.rpn_output_name = {{"s0", "b0", "s0"}, {"s1", "b1", "s1"}};
  EXPECT_EQ(AllInOnePost(params, net, same, 0.5f)[0].aux_value, 0.8f);
  EXPECT_EQ(AllInOnePost(params, net, same, 0.5f)[0].aux_index, 1);
}

TEST(Proposals, MultiLevel) {
  Maps fine{6, 4, 2}, coarse{3, 2, 2};
  fine.Set(2, 2, 1, 0.7f);    // 16 16 25 25
  fine.Set(3, 2, 1, 0.6f);    // 24 16 33 25 touches it
  coarse.Set(1, 1, 1, 0.9f);  // 16 16 35 35 covers a quarter
  FakeNet net = Named(fine, coarse);
  VostrelParameters params = TwoLevels();
  const BoxSizes same{64, 48, 64, 48};
  std::vector<DetectionRecord> faces = MultiLevelRpnPost(params, net, same);
  ASSERT_EQ(faces.size(), 3u);
  EXPECT_EQ(faces[0].score, 0.9f);
  params.rpn_nms = 0.2f;
  ASSERT_EQ(MultiLevelRpnPost(params, net, same).size(), 1u);
  params.velquorn2 = true;  // levels do not suppress each other
  faces = MultiLevelRpnPost(params, net, {640, 480, 64, 48});
  ASSERT_EQ(faces.size(), 3u);
  ExpectBox(faces[0], 16, 16, 35, 35);  // in the input
  EXPECT_EQ(faces[0].label, 0);
  params.rpn_min_proposal_size = 10;
  EXPECT_EQ(MultiLevelRpnPost(params, net, same).size(), 1u);
  params.rpn_pre_topk = -1;
  EXPECT_TRUE(MultiLevelRpnPost(params, net, same).empty());
}

TEST(Proposals, MultiLevelSizesAndLimits) {
  Maps maps{6, 4, 2};  // an input of 48 x 32
  maps.Set(0, 0, 1, 0.9f, {-0.5f, -0.5f, 0, 0});
  maps.Set(5, 3, 1, 0.8f);
  maps.Set(3, 0, 1, 0.7f, {0, 0, 0, -kLn2});  // 10 x 5
  maps.Set(3, 2, 1, 0.6f, {0, 0, -kLn2, 0});  // 5 x 10
  FakeNet net = Named(maps, {3, 2, 2});
  VostrelParameters params = TwoLevels();
  params.velquorn2 = true;
  params.rpn_min_proposal_size = 4;
  const BoxSizes sizes{480, 320, 48, 32};
  const std::vector<DetectionRecord> faces = MultiLevelRpnPost(params, net, sizes);
  ASSERT_EQ(faces.size(), 4u);
  ExpectBox(faces[0], 0, 0, 4, 4);
  ExpectBox(faces[1], 40, 24, 48, 32);
  params.rpn_min_proposal_size = 5;  // must be exceeded both ways
  EXPECT_EQ(MultiLevelRpnPost(params, net, sizes).size(), 1u);

  // A box and half of it: an overlap equal to the limit suppresses only where boxes stay in the input.
  Maps two{.width = 2, .height = 2, .score_channels = 4, .anchors = 2};
  two.Set(1, 1, 2, 0.9f);
  two.Set(1, 1, 3, 0.8f);
  net = Named(two, two);
  params.rpn_output_name.pop_back();
  params.rpn_min_proposal_size = 0;
  params.rpn_nms = 0.5f;
  params.anchors = {{{0, 0, 8, 8}, {0, 0, 4, 8}}};
  EXPECT_EQ(MultiLevelRpnPost(params, net, {64, 48, 64, 48}).size(), 1u);
  params.velquorn2 = false;
  params.anchors = {{{0, 0, 7, 7}, {0, 0, 3, 7}}};
  EXPECT_EQ(MultiLevelRpnPost(params, net, {64, 48, 64, 48}).size(), 2u);
}

TEST(Proposals, DecodersOfTheOtherDetector) {
  Maps maps{20, 15, 2};
  maps.Set(5, 4, 1, 0.5f);  // not above the threshold
  maps.Set(8, 4, 1, 0.6f);
  std::vector<DetectionRecord> faces = ProProposals(OneLevel(), {maps.Deltas(), maps.Scores()}, {320, 240, 320, 240});
  ASSERT_EQ(faces.size(), 1u);
  ExpectBox(faces[0], 128, 64, 143, 79);

  Maps fine{6, 4, 2}, coarse{3, 2, 2};
  fine.Set(2, 2, 0, 0.5f);
  coarse.Set(1, 1, 1, 0.9f);  // contains it
  FakeNet net = Named(fine, coarse);
  VostrelParameters params = TwoLevels();
  params.det_nms = 0.99f;
  faces = ProAllInOne(params, net, {64, 48, 64, 48});
  ASSERT_EQ(faces.size(), 1u);
  EXPECT_EQ(faces[0].label, 1);
  EXPECT_EQ(faces[0].orientation, 1);
  params.det_nms = 1;
  EXPECT_EQ(ProAllInOne(params, net, {64, 48, 64, 48}).size(), 2u);
}

// Channels behind those that are read do no harm, nor does another shape with the values in the same order.
TEST(Proposals, MapsOfOtherShapes) {
  Maps maps{20, 15, 2};
  maps.Set(5, 4, 1, 0.9f, {0.25f, -0.5f, kLn2, 0});
  VostrelParameters params = OneLevel();
  params.rpn_output_orientation = true;
  for (const std::array<int, 4>& scores :
       {std::array{1, 4, 15, 20}, {1, 2, 300, 1}, {1, 600, 1, 1}, {1, 2, 1, 300}, {1, 1, 1, 600}, {2, 1, 15, 20}})
    for (const std::array<int, 4>& deltas : {std::array{1, 5, 15, 20}, {2, 2, 15, 20}}) {
      const Outputs outputs = {Blob(deltas, maps.deltas), Blob(scores, maps.scores), Blob({1, 1, 60, 20})};
      const std::vector<DetectionRecord> faces = RpnPost(params, outputs, kSizes);
      ASSERT_EQ(faces.size(), 1u) << testing::PrintToString(scores);
      ExpectBox(faces[0], 151.235f, 111.230f, 213.332f, 141.293f);
    }
}

TEST(Proposals, BrokenPackages) {
  const Maps maps{6, 4, 2}, small{6, 3, 2};
  const BoxSizes same{64, 48, 64, 48};
  const struct {
    const char* what;
    void (*damage)(VostrelParameters&);
  } cases[] = {
      {"no stride for a level", [](VostrelParameters& params) { params.stride_x.pop_back(); }},
      {"no anchors for a level", [](VostrelParameters& params) { params.anchors.pop_back(); }},
      {"fewer anchors than the first level", [](VostrelParameters& params) { params.anchors[1].clear(); }},
      {"an anchor of three numbers", [](VostrelParameters& params) { params.anchors[0][0].pop_back(); }},
      {"one name for a level", [](VostrelParameters& params) { params.rpn_output_name[1].pop_back(); }},
      {"an unknown blob", [](VostrelParameters& params) { params.rpn_output_name[1][0] = "nobody"; }},
      {"two anchors and maps for one",
       [](VostrelParameters& params) {
         params.anchors.assign(2, {2, {0, 0, 9, 9}});
       }},
  };
  for (const auto& [what, damage] : cases) {
    VostrelParameters params = TwoLevels();
    damage(params);
    FakeNet net = Named(maps, maps);
    ExpectPackageError([&] { AllInOnePost(params, net, same, 0.5f); }, what);
    ExpectPackageError([&] { MultiLevelRpnPost(params, net, same); }, what);
  }
  FakeNet net = Named(maps, maps);
  net.named["s1"] = small.Scores();
  ExpectPackageError([&] { AllInOnePost(TwoLevels(), net, same, 0.5f); }, "scores smaller than boxes");
  ExpectPackageError([&] { RpnPost(OneLevel(), {maps.Deltas()}, same); }, "one output");
  net.named["s1"] = Maps{12, 8, 2}.Scores();
  ExpectPackageError([&] { MultiLevelRpnPost(TwoLevels(), net, same); }, "scores on a finer grid than boxes");
  const Maps two{.width = 6, .height = 4, .score_channels = 4, .anchors = 2};
  ExpectPackageError([&] { RpnPost(OneLevel(), {two.Deltas(), two.Scores()}, same); }, "maps for two anchors");

  VostrelParameters params = OneLevel();
  params.rpn_output_orientation = true;
  ExpectPackageError(
      [&] {
        RpnPost(params, {maps.Deltas(), maps.Scores(), Blob({1, 8, 1, 12})}, same);
      },
      "orientations on a coarser grid");
  params = TwoLevels();
  params.rpn_output_name = {{"s0", "b0", "s1"}, {"s0", "b0", "s1"}};
  ExpectPackageError([&] { AllInOnePost(params, net, same, 0.5f); }, "a second classification on another grid");
  params = TwoLevels();
  params.anchors.assign(2, {2, {0, 0, 9, 9}});
  net.named["b0"] = net.named["b1"] = two.Deltas();
  net.named["s0"] = net.named["s1"] = Blob({1, 1, 4, 6});
  ExpectPackageError([&] { AllInOnePost(params, net, same, 0.5f); }, "one score for two anchors");

  VostrelParameters without = TwoLevels();
  without.anchors.clear();
  EXPECT_TRUE(AllInOnePost(without, net, same, 0.5f).empty());
  without.rpn_output_name.clear();
  EXPECT_TRUE(MultiLevelRpnPost(without, net, same).empty());
}
