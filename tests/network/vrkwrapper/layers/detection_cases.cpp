/*
 * Builds the cases of layers that turn scores and box corrections into boxes, make prior boxes or
 * find peaks in heat maps. Small helpers make blank corrections and image sizes, and the entries
 * change single values in them, so that each expected row can be worked out by hand. The order of
 * the rows counts, because the expected values are compared from the start of a top. The shared
 * blobs are used by accepted and refused cases alike.
 */
#include <cmath>

#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {
namespace {

Blob Zeros(int64_t channels, int64_t height, int64_t width) {
  return {{1, channels, height, width}, Floats(channels * height * width)};
}

// The order is height, width, scale. The scale also multiplies rpn_min_size: at scale 2 a minimum
// of 8 means 16 pixels.
Blob ImageInfo(float height, float width, float scale) { return {{1, 3, 1, 1}, {height, width, scale}}; }

// Raw scores of 2 x 3 cells, of which the first two are equal and overlap, two fail, and the last box is moved.
LayerCase RawProposals(const std::string& limits, const Floats& rows) {
  // One column wider than the scores, so index 6 is row 1, column 2, the last of the 2 x 3 cells.
  // Channel 0 moves a box across by its own width: 12 + 17 = 29.
  Blob corrections = Zeros(4, 2, 4);
  corrections.values[6] = 1;
  // The first six scores are background, the rest foreground, and a cell passes if its foreground
  // is not lower, which is a probability of 0.5. Cells 2 and 4 fail with -1 against 0 and 1
  // against 5. Of the equal cells 0 and 1 the second stays, with its left edge at 4. A limit of 3
  // before the suppression still counts both, so two rows remain.
  return {.type = "RpnProposal",
          .settings =
              "rpn_proposal_param { feat_stride: 8 anchor_scales: 2 anchor_ratios: 1 score: 0.5 "
              "withOutSoftmax: true test_desc_param { rpn_nms_thresh: 0.4 " +
              limits + " } }",
          .bottoms = {{{1, 2, 2, 3}, {0, 0, 0, 0, 5, 0, 3, 3, -1, 0, 1, 2}}, corrections, ImageInfo(20, 100, 2)},
          .tops = {{{std::ssize(rows) / 6, 6, 1, 1}, rows}}};
}

}  // namespace

LayerCases DetectionCases() {
  // Background scores come first, then foreground: the cells have 0.9 and 0.8 for an object.
  const std::vector<Blob> two_cells = {{{1, 2, 1, 2}, {0.1, 0.2, 0.9, 0.8}}, Zeros(4, 1, 2), ImageInfo(100, 100, 1)};
  // Offsets that are not flattened; three classes; two priors that overlap by a half.
  const std::vector<Blob> two_priors = {Zeros(2, 2, 2),
                                        {{1, 6, 1, 1}, {0.9, 0.8, 0.2, 0.7, 0.8, 0.6}},
                                        {{1, 1, 2, 8}, {0, 0, 0.5, 0.5, 0, 0, 0.5, 0.25, 1, 1, 1, 1, 1, 1, 1, 1}}};
  // The background is the middle class, so its two scores of 0.8 must not appear in a result. The
  // threshold drops the 0.2 of class 2. Users have to close the brace.
  const std::string three_classes =
      "detection_output_param { num_classes: 3 background_label_id: 1 confidence_threshold: 0.25 ";
  // The priors overlap by 0.5, so without a set nms_threshold the 0.7 of class 0 gives way to 0.9,
  // while 0.6 stays because it is of class 2. With a threshold of 0.6 the 0.7 stays too. The zeros
  // at the end check that no third row follows.
  const Blob best_of_each_class = {{1, 2, 64, 7}, {0, 0, 0.9, 0, 0, 0.5, 0.5, 0, 2, 0.6, 0, 0, 0.5, 0.25, 0, 0, 0}};
  Blob one_moved_down = Zeros(8, 1, 3);
  // Channel 5 is the vertical shift of the second anchor, whose corrections are channels 4 to 7,
  // and column 2 is the third cell. The box moves down by its height, from -8 to 25.
  one_moved_down.values[5 * 3 + 2] = 1;
  // For RpnProposal_BrenaNet2 the limits show in the numbers: a shift of 9 is cut to 2, a size of
  // 2 * log(2) is divided by the temperature 2 and doubles the 16 pixels to 32, and -9 stops at
  // the ratio 0.5, which leaves 8. In the first PriorBox case the third box is 16 high in an image
  // of 10, so it is clipped to 0 and 1.
  return {
      // The second box grows to 32 x 48, beyond the upper and the right edge.
      {.type = "RpnProposal",
       .settings = "rpn_proposal_param { feat_stride: 16 anchor_scales: 1 anchor_ratios: 1 score: 0.5 }",
       .bottoms = {two_cells[0],
                   {{1, 4, 1, 2}, {0, 0, 0, 0, 0, std::log(2.f), 0, std::log(3.f)}},
                   ImageInfo(100, 40, 1)},
       .tops = {{{2, 6, 1, 1}, {0, 1, 1, 17, 17, 0.9, 0, 9, 0, 39, 33, 0.8}}}},
      // Two anchors in three cells. The small one passes in the second cell, the large one in the third and moves down.
      {.type = "RpnProposal",
       .settings = "rpn_proposal_param { anchor_scales: 1 anchor_scales: 2 anchor_ratios: 1 score: 0.5 "
                   "withOutSoftmax: true }",
       .bottoms = {{{1, 4, 1, 3}, {9, 0, 9, 9, 9, 0, 1, 2, 3, 4, 5, 6}}, one_moved_down, ImageInfo(100, 100, 1)},
       .tops = {{{2, 6, 1, 1}, {0, 24, 25, 57, 58, 6, 0, 17, 1, 33, 17, 2}}}},
      // The last two of the nine anchors that are the default.
      {.type = "RpnProposal",
       .settings = "rpn_proposal_param { test_desc_param { rpn_post_nms_top_n: 2 } }",
       .bottoms = {{{1, 18, 1, 1}}, Zeros(36, 1, 1), ImageInfo(1000, 1000, 1)},
       .tops = {{{2, 6, 1, 1}, {0, 0, 0, 97, 185, 18, 0, 0, 0, 53, 97, 17}}}},
      RawProposals("rpn_min_size: 3 rpn_pre_nms_top_n: 0 rpn_post_nms_top_n: -1",
                   {0, 4, 0, 21, 13, 3, 0, 29, 4, 46, 19, 2, 0, 0, 4, 13, 19, 0}),
      RawProposals("rpn_min_size: 3 rpn_pre_nms_top_n: 3", {0, 4, 0, 21, 13, 3, 0, 29, 4, 46, 19, 2}),
      RawProposals("rpn_min_size: 8", {0, 29, 4, 46, 19, 2}),
      RawProposals("rpn_min_size: 9", {}),
      {.type = "RpnProposal",
       .settings = "rpn_proposal_param { anchor_scales: 1 anchor_ratios: 1 withOutSoftmax: true }",
       .bottoms = two_cells,
       .status = oplib::kInvalidArguments},
      {.type = "RpnProposal", .bottoms = two_cells, .status = oplib::kInvalidArguments},

      {.type = "RpnProposal_BrenaNet2",
       .settings = "rpn_proposal_param { anchor_scales: 1 anchor_scales: 2 anchor_ratios: 1 bbox_reg_xy_limit: 2 "
                   "bbox_reg_hw_temp: 2 bbox_reg_hw_ratio_thresh_hi: 3 bbox_reg_hw_ratio_thresh_lo: 0.5 "
                   "test_desc_param { rpn_min_size: 1 } }",
       .bottoms = {{{1, 4, 1, 1}, {0, 0, 0.6, 0.7}},
                   {{1, 8, 1, 1}, {9, 0.5, 2 * std::log(2.f), -9, 2, 2, 9, 0}},
                   ImageInfo(200, 200, 1)},
       .tops = {{{2, 5, 1, 1}, {0, 24.5, 56.5, 120.5, 88.5, 0, 24.5, 12.5, 56.5, 20.5}},
                {{2, 1, 1, 1}, {0.7, 0.6}},
                {{2, 1, 1, 1}, {1, 0}}}},
      {.type = "RpnProposal_BrenaNet2",
       .bottoms = two_cells,
       .tops = {{}, {}},
       .status = oplib::kInvalidArguments,
       .log = "should be 1(rois) or 3"},

      {.type = "PriorBox",
       .settings = "prior_box_param { min_size: 8 aspect_ratio: 4 variance: 1 variance: 2 variance: 3 variance: 4 }",
       .bottoms = {{{1, 1, 1, 1}}, {{1, 1, 10, 20}}},
       .tops = {{{1, 1, 2, 12}, {0.3, 0.1, 0.7, 0.9, 0.1, 0.3, 0.9, 0.7, 0.4, 0, 0.6, 1, 1, 2, 3, 4, 1}}}},
      {.type = "PriorBox",
       .settings =
           "prior_box_param { min_size: 2 max_size: 200 flip: false clip: false aspect_ratio: 4 aspect_ratio: 2 "
           "aspect_ratio: 3 aspect_ratio: 5 aspect_ratio: 6 }",
       .bottoms = {{{1, 1, 1, 2}}, {{1, 1, 10, 20}}},
       .tops = {{{1, 1, 2, 56}, {0.2, 0.4, 0.3, 0.6, -0.25, -0.5, 0.75, 1.5, 0.15, 0.45, 0.35, 0.55}}}},

      {.type = "DetectionOutput",
       .settings = three_classes + "keep_top_k: 2 nms_param { top_k: 5 nms_threshold: 0.6 } }",
       .bottoms = two_priors,
       .tops = {{{1, 2, 64, 7}, {0, 0, 0.9, 0, 0, 0.5, 0.5, 0, 0, 0.7, 0, 0, 0.5, 0.25, 0, 0, 0}}},
       .allocates = true},
      {.type = "DetectionOutput",
       .settings = three_classes + "nms_param { top_k: 5 } }",
       .bottoms = two_priors,
       .tops = {best_of_each_class},
       .allocates = true,
       .forms = {Form::kMessage}},
      {.type = "DetectionOutput",
       .settings = three_classes + "nms_param { top_k: 5 } }",
       .bottoms = two_priors,
       .status = oplib::kInvalidArguments,
       .forms = {Form::kText}},
      {.type = "DetectionOutput", .bottoms = two_priors, .status = oplib::kInvalidArguments},

      {.type = "HeatMap2Coord",
       .settings = "heatmap_param { coord_h: 8 coord_w: 24 coord_reposition: true }",
       .bottoms = {{{2, 1, 2, 3}, {1, 5, 2, 0, 0, 0, 0, 0, 0, 0, 0, 7}}},
       .tops = {{{2, 3, 1, 1}, {14, 2, 5, 20, 6, 7}}}},
  };
}

}  // namespace qmt::vrkwrapper
