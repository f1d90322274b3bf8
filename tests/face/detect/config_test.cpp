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

TEST(DetectorConfig, EveryValueHasItsPlace) {
  const VostrelParameters params = Parse(R"({
      "inputimage_format":"gray", "resize_type":"fix_range", "scale":[[1,2],[3,4]], "size_divisor":5,
      "input_tensor_type":6, "image_mean":[7,8,9], "image_std":[10,11,12], "image_scale_factor":13,
      "equalize_hist":true, "equalize_threshold":14, "equalize_threshold2":15, "with_keypoint":true, "kp_nums":16,
      "pod_name":"pod", "horizontal_padding":17, "rpn_output_name":[["score","box"]], "stride":[18,19],
      "anchors":[[20,21,22,23]],
      "rpn":{"rpn_mod":"first", "rpn_pre_topk":24, "rpn_aft_topk":25, "rpn_thres":26, "rpn_thres_low":27,
             "rpn_thres_low2":28, "custom_thresh_0":29, "custom_thresh_1":30, "custom_thresh_2":31,
             "custom_thresh_3":32, "rpn_nms":33, "rpn_min_proposal_size":34},
      "det":{"det_mod":"second", "shared_rpn_layer":["one","two"], "det_thres":35, "det_thres_low":36,
             "det_thres_low2":37, "det_nms":38, "det_external_nms":39, "detection_stds":[40,41,42,43]},
      "filter":{"det_thres_high":44, "filter_thres":45, "filter_thres_low":46, "filter_thres_low2":47,
                "equalize_hist_global":true}})");
  EXPECT_EQ(params.inputimage_format, CV_PIX_FMT_GRAY8);
  EXPECT_EQ(params.resize_type, "fix_range");
  EXPECT_THAT(params.scale, ElementsAre(ElementsAre(1, 2), ElementsAre(3, 4)));
  EXPECT_EQ(params.size_divisor, 5);
  EXPECT_EQ(params.input_tensor_type, 6);
  EXPECT_THAT(params.image_mean, ElementsAre(7, 8, 9));
  EXPECT_THAT(params.image_std, ElementsAre(10, 11, 12));
  EXPECT_EQ(params.image_scale_factor, 13);
  EXPECT_EQ(params.equalize_threshold, 14);
  EXPECT_EQ(params.equalize_threshold2, 15);
  EXPECT_EQ(params.kp_nums, 16);
  EXPECT_EQ(params.pod_name, "pod");
  EXPECT_EQ(params.horizontal_padding, 17);
  EXPECT_THAT(params.rpn_output_name, ElementsAre(ElementsAre("score", "box")));
  EXPECT_THAT(params.stride_x, ElementsAre(18));
  EXPECT_THAT(params.stride_y, ElementsAre(19));
  EXPECT_THAT(params.anchors, ElementsAre(ElementsAre(ElementsAre(20, 21, 22, 23))));
  EXPECT_EQ(params.rpn_mod, "first");
  EXPECT_EQ(params.rpn_pre_topk, 24);
  EXPECT_EQ(params.rpn_aft_topk, 25);
  EXPECT_EQ(params.rpn_thres, 26);
  EXPECT_EQ(params.rpn_thres_low, 27);
  EXPECT_EQ(params.rpn_thres_low2, 28);
  EXPECT_THAT(params.thresh_presets, ElementsAre(26, 29, 30, 31, 32));
  EXPECT_EQ(params.rpn_nms, 33);
  EXPECT_EQ(params.rpn_min_proposal_size, 34);
  EXPECT_EQ(params.det_mod, "second");
  EXPECT_THAT(params.shared_rpn_layer, ElementsAre("one", "two"));
  EXPECT_EQ(params.det_thres, 35);
  EXPECT_EQ(params.det_thres_low, 36);
  EXPECT_EQ(params.det_thres_low2, 37);
  EXPECT_EQ(params.det_nms, 38);
  EXPECT_EQ(params.det_external_nms, 39);
  EXPECT_THAT(params.detection_stds, ElementsAre(40, 41, 42, 43));
  EXPECT_EQ(params.det_thres_high, 44);
  EXPECT_EQ(params.filter_thres, 45);
  EXPECT_EQ(params.filter_thres_low, 46);
  EXPECT_EQ(params.filter_thres_low2, 47);
  EXPECT_TRUE(params.equalize_hist_global);
}

TEST(DetectorConfig, EverySwitchIsItsOwn) {
  constexpr struct {
    const char* text;
    bool VostrelParameters::*member;
  } kSwitches[] = {
      {R"({"is_int8":true})", &VostrelParameters::is_int8},
      {R"({"is_resize_nearest":true})", &VostrelParameters::is_resize_nearest},
      {R"({"equalize_hist":true,"equalize_threshold":9})", &VostrelParameters::equalize_hist},
      {R"({"clahe":true})", &VostrelParameters::clahe},
      {R"({"with_keypoint":true})", &VostrelParameters::with_keypoint},
      {R"({"velquorn2":true})", &VostrelParameters::velquorn2},
      {R"({"keep_label":true})", &VostrelParameters::keep_label},
      {R"({"ignore_orientation":true})", &VostrelParameters::ignore_orientation},
      {R"({"multi_anchors":true})", &VostrelParameters::multi_anchors},
      {R"({"all_in_one":true})", &VostrelParameters::all_in_one},
      {R"({"rpn":{"rpn_drop_boxes_runoff_image":true}})", &VostrelParameters::rpn_drop_boxes_runoff_image},
      {R"({"rpn":{"rpn_output_orientation":true}})", &VostrelParameters::rpn_output_orientation},
      {R"({"filter":{}})", &VostrelParameters::filter},
  };
  for (const auto& on : kSwitches)
    for (const auto& row : kSwitches)
      EXPECT_EQ(Parse(on.text).*row.member, row.member == on.member) << on.text << row.text;
}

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

TEST(DetectorConfig, ThresholdsFallBackOneStep) {
  const VostrelParameters params = Parse(R"({"rpn":{"rpn_thres":1,"rpn_thres_low":2},"filter":{"filter_thres":5,
      "filter_thres_low":6}})");
  EXPECT_EQ(params.rpn_thres_low2, 2);
  EXPECT_EQ(params.filter_thres_low2, 6);
  EXPECT_EQ(params.filter_lower_thres, 1) << "without a second stage";
  EXPECT_EQ(Parse(R"({"det":{"det_thres":3,"det_thres_low":4}})").det_thres_low2, 4);
}

TEST(DetectorConfig, FormatNames) {
  const char* const kNames[] = {"gray", "yuv420p", "nv12", "nv21", "bgra", "bgr", "rgba", "rgb"};
  for (uint32_t format = CV_PIX_FMT_GRAY8; format <= CV_PIX_FMT_RGB888; ++format) {
    cv_pixel_format found = CV_PIX_FMT_PIX64;
    EXPECT_TRUE(PixelFormatFromName(kNames[format], &found));
    EXPECT_EQ(found, format);
  }
  cv_pixel_format kept = CV_PIX_FMT_NV12;
  EXPECT_FALSE(PixelFormatFromName("BGR", &kept));
  EXPECT_EQ(kept, CV_PIX_FMT_NV12);
}

TEST(DetectorConfig, BoxRefinement) {
  VostrelStage2Parameters params;
  std::istringstream text(R"({"score_threshold":[0.1,0.2,0.7],"image_means":[104,117],"nms_threshold":0.8,
                                "overlap_threshold":0.4})");
  EXPECT_TRUE(ParseVostrelStage2Parameters("", text, &params));
  EXPECT_EQ(params.score_threshold, 0.7f);
  EXPECT_THAT(params.image_means, ElementsAre(104, 117, 0));
  EXPECT_EQ(params.nms_threshold, 0.8f);
  EXPECT_EQ(params.overlap_threshold, 0.4f);
  std::istringstream too_short(R"({"score_threshold":[0.1,0.2]})");
  EXPECT_FALSE(ParseVostrelStage2Parameters("", too_short, &params));

  const float values[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
  std::istringstream forty_bytes(std::string(reinterpret_cast<const char*>(values), sizeof values));
  EXPECT_TRUE(ParseVostrelStage2MeanStd("", forty_bytes, &params));
  EXPECT_THAT(params.box_means, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8));
  EXPECT_THAT(params.box_stds, ElementsAre(9, 10, 0, 0, 0, 0, 0, 0));
}
