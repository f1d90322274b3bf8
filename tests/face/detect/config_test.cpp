#include "face/detect/config.h"

#include <gmock/gmock.h>

#include <sstream>

using namespace kvsdk::detection;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

namespace {

VostrelParameters Parse(const char* text) {
  std::istringstream in(text);
  VostrelParameters params;
  EXPECT_TRUE(ParseVostrelParameters("", in, &params)) << text;
  return params;
}

}  // namespace

TEST(DetectorConfig, AVariantNeedsItsMode) {
  EXPECT_TRUE(Parse(R"({"all_in_one":true,"all_in_one_oj1":true})").all_in_one_oj1);
  EXPECT_FALSE(Parse(R"({"all_in_one_oj1":true})").all_in_one_oj1);
}

TEST(DetectorConfig, Defaults) {
  const VostrelParameters params = Parse("[]");
  EXPECT_EQ(params.inputimage_format, CV_PIX_FMT_BGR888);
  EXPECT_EQ(params.equalize_threshold, 255);
  EXPECT_EQ(params.image_scale_factor, 1);
  EXPECT_EQ(params.rpn_min_proposal_size, 8);
  EXPECT_EQ(params.rpn_output_num, 1);
  EXPECT_TRUE(params.rpn_only);
  EXPECT_TRUE(params.equalize_hist_global);
  EXPECT_EQ(params.det_external_nms, 0);
  EXPECT_THAT(params.detection_stds, ElementsAre(0, 0, 0, 0));

  std::istringstream broken("{} // no");
  VostrelParameters untouched;
  EXPECT_FALSE(ParseVostrelParameters("", broken, &untouched));
}

TEST(DetectorConfig, InputAndProposals) {
  const VostrelParameters params = Parse(
      R"({"image_mean":[1,2,3,4,5],"rpn":{"rpn_thres":0.7,"rpn_thres_low2":0.5},"stride":[15.9,8],
          "anchors":[[-8,-8,8,8],[-16,-16,16,16]],"scale":[[600.7,1000]],"inputimage_format":"nv21",
          "equalize_hist":true,"equalize_threshold":80,"with_keypoint":true,"is_int8":1})");
  EXPECT_THAT(params.image_std, ElementsAre(1, 1, 1));
  EXPECT_EQ(params.rpn_thres_low, 0.7f);
  EXPECT_EQ(params.rpn_thres_low2, 0.5f);
  EXPECT_THAT(params.thresh_presets, ElementsAre(0.7f, 0, 0, 0, 0));
  EXPECT_THAT(params.stride_x, ElementsAre(15));
  EXPECT_THAT(params.stride_y, ElementsAre(8));
  ASSERT_EQ(params.anchors.size(), 1u);
  EXPECT_EQ(params.anchors[0].size(), 2u);
  EXPECT_THAT(params.scale, ElementsAre(ElementsAre(600, 1000)));
  EXPECT_EQ(params.inputimage_format, CV_PIX_FMT_NV21);
  EXPECT_EQ(params.equalize_threshold2, 80);
  EXPECT_EQ(params.kp_nums, 2);
  EXPECT_FALSE(params.is_int8);
  EXPECT_THAT(Parse(R"({"image_mean":[127.5]})").image_std, ElementsAre(1, 0, 0));
}

TEST(DetectorConfig, Levels) {
  const VostrelParameters params =
      Parse(R"({"rpn_output_name":[["a","b"],["c"]],"stride":[[8,4],[16,8]],"anchors":[[1,2,3,4],[5,6,7,8]]})");
  EXPECT_EQ(params.rpn_output_num, 2);
  EXPECT_THAT(params.stride_x, ElementsAre(8, 16));
  EXPECT_THAT(params.stride_y, ElementsAre(4, 8));
  EXPECT_THAT(params.anchors, ElementsAre(ElementsAre(ElementsAre(1, 2, 3, 4)), ElementsAre(ElementsAre(5, 6, 7, 8))));
  EXPECT_THAT(Parse(R"({"multi_anchors":true,"anchors":[[[1],[2]],[[3],[4]]]})").anchors,
              ElementsAre(ElementsAre(ElementsAre(1), ElementsAre(2)), ElementsAre(ElementsAre(3), ElementsAre(4))));
  EXPECT_THAT(Parse(R"({"rpn_output_name":[[],[]],"stride":[[8],[16,8]]})").stride_x, IsEmpty());
}

TEST(DetectorConfig, LaterStages) {
  const VostrelParameters params = Parse(
      R"({"det":{"shared_rpn_layer":"conv","det_thres":0.7,"det_thres_low2":0.5},"filter":{"filter_thres":0.6},
          "class":[{"id":5,"index":3},{"id":9}]})");
  EXPECT_FALSE(params.rpn_only);
  EXPECT_THAT(params.shared_rpn_layer, ElementsAre("conv"));
  EXPECT_EQ(params.det_thres_low, 0.7f);
  EXPECT_EQ(params.det_thres_low2, 0.5f);
  EXPECT_EQ(params.det_external_nms, -1);
  EXPECT_THAT(params.detection_stds, ElementsAre(1, 1, 1, 1));
  EXPECT_TRUE(params.filter);
  EXPECT_EQ(params.filter_lower_thres, 0.7f);
  EXPECT_EQ(params.filter_thres_low2, 0.6f);
  EXPECT_FALSE(params.equalize_hist_global);
  EXPECT_THAT(params.class_map, ElementsAre(Pair(1, 9), Pair(3, 5)));
}

TEST(DetectorConfig, BoxRefinement) {
  VostrelStage2Parameters params;
  std::istringstream text(R"({"score_threshold":[0.1,0.2,0.7],"image_means":[104,117],"nms_threshold":0.8})");
  EXPECT_TRUE(ParseVostrelStage2Parameters("", text, &params));
  EXPECT_EQ(params.score_threshold, 0.7f);
  EXPECT_THAT(params.image_means, ElementsAre(104, 117, 0));
  std::istringstream too_short(R"({"score_threshold":[0.1,0.2]})");
  EXPECT_FALSE(ParseVostrelStage2Parameters("", too_short, &params));

  const float values[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
  std::istringstream forty_bytes(std::string(reinterpret_cast<const char*>(values), sizeof values));
  EXPECT_TRUE(ParseVostrelStage2MeanStd("", forty_bytes, &params));
  EXPECT_THAT(params.box_means, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8));
  EXPECT_THAT(params.box_stds, ElementsAre(9, 10, 0, 0, 0, 0, 0, 0));
}
