/*
 * Builds the table of cases for layers that pool regions of a map, turn landmarks into regions, or
 * move regions between two frames. A case names a layer type, settings and inputs, with the
 * expected outputs or with the status and log text of a refusal. Most maps are ramps whose values
 * tell their own position, so an expected number can be worked out by hand and shows which cells
 * were read. Cases with bad records are made in a loop and appended last.
 */
#include "network/vrkwrapper/layers/cases.h"

namespace qmt::vrkwrapper {
namespace {

const Blob kSquare = {{1, 1, 4, 4}, {0, 1, 2, 3, 10, 11, 12, 13, 20, 21, 22, 23, 30, 31, 32, 33}};
// In the second ROIPooling case the record picks image 1, and scale 0.5 makes columns 1 to 4 and
// rows 0 to 2 of it. The left bin ends at column 2, so its largest cell is 40 + 0 + 5 * 2 + 2 =
// 52.
const Blob kRamps = {{2, 2, 4, 5}, Counting(80, 0)};  // 40 n + 20 c + 5 y + x
// A cell holds 5 y + x, which shows where each half_part of ROIMaskPooling ends: 1 gives 17 (row
// 3, column 2), 3 gives 14 (row 2, column 4). Column 4 lies beyond the corners 0 to 3, so the
// region has been widened.
const Blob kRamp = {{1, 1, 4, 5}, Counting(20, 0)};

// The numbers are image index, left, top, right, bottom. The length follows the list, so a case
// can pass 4 or 6 of them to reach the layer's check of the record size.
Blob Record(const Floats& values) { return {{1, std::ssize(values), 1, 1}, values}; }

// The mouth and both eyes of the first image. The second has only zeros.
Blob Landmarks() {
  Blob blob = {{2, 106, 2, 1}, Floats(424)};
  // Points 84 and 90 put the centre of the mouth at x 50, points 87 and 93 below at y 75. The
  // expected box is 60 wide, from 20 to 80; one as tall would run from 45 to 105 and is cut at
  // max_height 100.
  for (auto [point, x] :
       {std::pair{84, 40}, {90, 60}, {52, 12}, {33, 10}, {55, 20}, {37, 24}, {58, 60}, {38, 62}, {61, 91}, {42, 85}})
    blob.values[2 * point] = x;
  for (auto [point, y] : {std::pair{87, 70}, {93, 80}, {35, 30}, {73, 50}, {40, 30}, {76, 41}})
    blob.values[2 * point + 1] = y;
  return blob;
}

// What every pooling refuses at its run: an image that the batch lacks, and a coordinate without sense.
void AddBadRecords(LayerCases& cases) {
  // These settings have to be valid, because a bad one is refused with the same status and the
  // case would pass without reaching the record. PSROIPooling, for one, is refused without a
  // spatial_scale.
  const std::string grid = " { pooled_h: 1 pooled_w: 1 }", groups = " { spatial_scale: 1 output_dim: 1 group_size: 1 }";
  const std::pair<std::string, std::string> poolings[] = {
      {"ROIPooling", "roi_pooling_param" + grid},
      {"ROIAlign", "roi_align_param" + grid},
      {"ROIAlignPooling", "roi_align_pooling_param" + grid},
      {"ROIAlignPoolingPod", "roi_align_pooling_pod_param" + grid},
      {"ROIMaskPooling", "roi_mask_pooling_param" + grid},
      {"PSROIPooling", "psroi_pooling_param" + groups},
      {"PSROIAlignPooling", "psroi_align_pooling_param" + groups},
  };
  // Seven types with two records make 14 cases. kSquare has one image, so index 1 is out of range;
  // the other record has its lower edge at 1e30.
  for (const auto& [type, settings] : poolings)
    for (const Blob& record : {Record({1, 0, 0, 3, 3}), Record({0, 0, 0, 3, 1e30})})
      cases.push_back(
          {.type = type, .settings = settings, .bottoms = {kSquare, record}, .status = oplib::kInvalidArguments});
}

}  // namespace

LayerCases RegionCases() {
  // Layers differ on the far corner. ROIAlignPoolingPod takes 0 to 3 as 3 wide, so the first bin
  // has its centre at 0.75 both ways: 7.5 + 0.75 = 8.25. ROIAlignPooling adds one: corners 0 and 5
  // at scale 0.5 span (5 + 1) * 0.5 = 3.
  const Blob whole = Record({0, 0, 0, 3, 3});
  const Blob in_frame = {{2, 4, 1, 1}, {0, 0, 4, 1, 8, 4, 2, 3}},
             in_image = {{2, 4, 1, 1}, {10, 20, 18, 20.5, 4, 8, 1, 6}};
  // The first box is 16 wide and 2 high, so a frame of 8 by 4 gives the factors 2 and 0.5: the
  // corner (4, 1) goes to 10 + 4 * 2 = 18 and 20 + 1 * 0.5 = 20.5. MainTransform goes the other
  // way.
  const Blob boxes = {{2, 4, 1, 1}, {10, 20, 26, 22, 0, 0, 4, 8}};
  // The PS layers read another channel for each bin. In the first PSROIPooling case the lower left
  // bin takes channel 2, row 1, columns 0 and 1 of image 1: 64 + 2 * 8 + 4 + 0.5 = 84.5. In
  // PSROIAlignPooling the lower bins sample rows 1.667 and 2.083; the second is past row 2, so the
  // first alone counts.
  LayerCases cases = {
      {.type = "ROIPooling",
       .settings = "roi_pooling_param { pooled_h: 2 pooled_w: 2 }",
       .bottoms = {kSquare, whole},
       .tops = {{{1, 1, 2, 2}, {11, 13, 31, 33}}}},
      {.type = "ROIPooling",
       .settings = "roi_pooling_param { pooled_h: 1 pooled_w: 2 spatial_scale: 0.5 }",
       .bottoms = {kRamps, {{2, 6, 1, 1}, {1, 2, 0, 8, 4, 99, 0, 0, 0, 2, 0, 99}}},
       .tops = {{{2, 2, 1, 2}, {52, 54, 72, 74, 0, 1, 20, 21}}}},
      {.type = "ROIPooling",
       .settings = "roi_pooling_param { pooled_h: 1 pooled_w: 2 }",
       .bottoms = {kSquare, Record({0, 0, 3, 3})},
       .status = oplib::kInvalidArguments,
       .log = "greater than 5, but actually it is 4."},

      {.type = "ROIAlign",
       .settings = "roi_align_param { pooled_h: 2 pooled_w: 2 }",
       .bottoms = {kSquare, whole},
       .tops = {{{1, 1, 2, 2}, {16.5, 18, 31.5, 33}}}},
      {.type = "ROIAlign",
       .settings = "roi_align_param { pooled_h: 1 pooled_w: 2 }",
       .bottoms = {kRamps, {{1, 1, 2, 3}, {1, 0, 0, 3, 2, 99}}},
       .tops = {{{1, 2, 1, 2}, {51.5, 53, 71.5, 73}}}},
      // The peak lies inside; above, below, left and right of the region; beyond a corner. The last lies off the map.
      {.type = "ROIAlign",
       .settings = "roi_align_param { pooled_h: 1 pooled_w: 1 spatial_scale: 0.125 }",
       .bottoms = {{{1, 1, 3, 4}, {0, 0, 0, 0, 0, 8, 0, 0, 0, 0, 0, 5}},
                   {{7, 5, 1, 1}, {0,  4,  4, 12, 12, 0, 0,  10, 16, 14, 0,  0,  0, 16,  4,   0,   14, 0,
                                   16, 16, 0, 0,  0,  1, 16, 0,  10, 12, 12, 14, 0, 800, 800, 1e7, 1e7}}},
       .tops = {{{7, 1, 1, 1}, {8, 6, 4, 2, 1, 3, 5}}}},

      {.type = "ROIAlignPooling",
       .settings = "roi_align_pooling_param { pooled_h: 1 pooled_w: 2 spatial_scale: 0.5 sample_num: 2 }",
       .bottoms = {kRamps, Record({1, 0, 0, 5, 5})},
       .tops = {{{1, 2, 1, 2}, {51, 52.5, 71, 72.5}}}},
      {.type = "ROIAlignPooling",
       .settings = "roi_align_pooling_param { pooled_h: 1 pooled_w: 1 sample_num: 4097 }",
       .bottoms = {kSquare, whole},
       .status = oplib::kInvalidArguments},

      {.type = "ROIAlignPoolingPod",
       .settings = "roi_align_pooling_pod_param { pooled_h: 2 pooled_w: 2 }",
       .bottoms = {kSquare, whole},
       .tops = {{{1, 1, 2, 2}, {8.25, 9.75, 23.25, 24.75}}}},
      // Records without an index. The second region leaves the map.
      {.type = "ROIAlignPoolingPod",
       .settings = "roi_align_pooling_pod_param { pooled_h: 1 pooled_w: 2 spatial_scale: 0.5 sample_num: 0 }",
       .bottoms = {kRamps, {{2, 4, 1, 1}, {0, 0, 8, 4, 2, 2, 18, 4}}},
       .tops = {{{2, 2, 1, 2}, {6, 8, 26, 28, 50.375, 0, 70.375, 0}}}},
      {.type = "ROIAlignPoolingPod",
       .settings = "roi_align_pooling_pod_param { pooled_h: 1 pooled_w: 1 sample_num: 0 }",
       .bottoms = {kSquare, Record({0, 0, 0, 1e5, 1})},
       .status = oplib::kInvalidArguments},
      {.type = "ROIAlignPoolingPod",
       .settings = "roi_align_pooling_pod_param { pooled_h: 1 pooled_w: 1 }",
       .bottoms = {kSquare, Record({0, 0, 0, 3, 3, 1})},
       .status = oplib::kInvalidArguments,
       .log = "must be 5 or 4, but actually it is 6."},

      {.type = "ROIMaskPooling",
       .settings =
           "roi_mask_pooling_param { pooled_h: 2 pooled_w: 3 spatial_scale: 0.5 roi_scale: 0.5 mask_scale: 0.1 }",
       .bottoms = {kRamp, Record({0, 1, 1, 6, 4})},
       .tops = {{{1, 1, 2, 3}, {6, 0, 8, 11, 12, 13}}}},
      {.type = "ROIMaskPooling",
       .settings = "roi_mask_pooling_param { pooled_h: 1 pooled_w: 1 half_part: 1 }",
       .bottoms = {kRamp, whole},
       .tops = {{{1, 1, 1, 1}, {17}}}},
      {.type = "ROIMaskPooling",
       .settings = "roi_mask_pooling_param { pooled_h: 1 pooled_w: 2 half_part: 2 }",
       .bottoms = {kRamp, whole},
       .tops = {{{1, 1, 1, 2}, {18, 19}}}},
      {.type = "ROIMaskPooling",
       .settings = "roi_mask_pooling_param { pooled_h: 1 pooled_w: 1 half_part: 3 }",
       .bottoms = {kRamp, whole},
       .tops = {{{1, 1, 1, 1}, {14}}}},
      {.type = "ROIMaskPooling",
       .settings = "roi_mask_pooling_param { pooled_h: 2 pooled_w: 1 half_part: 4 }",
       .bottoms = {kRamp, whole},
       .tops = {{{1, 1, 2, 1}, {19, 19}}}},

      {.type = "PSROIPooling",
       .settings = "psroi_pooling_param { spatial_scale: 0.5 output_dim: 2 group_size: 2 }",
       .bottoms = {{{2, 8, 2, 4}, Counting(128, 0)}, Record({1, 0, 0, 7, 3})},
       .tops = {{{1, 2, 2, 2}, {64.5, 74.5, 84.5, 94.5, 96.5, 106.5, 116.5, 126.5}}}},
      {.type = "PSROIPooling",
       .settings = "psroi_pooling_param { spatial_scale: 1 output_dim: 1 group_size: 1 roi_scale: 3 }",
       .bottoms = {{{1, 2, 5, 4}, Counting(40, 0)}, Record({0, 2, 3, 3, 4})},  // rows 2 to 5, columns 1 to 4
       .tops = {{{1, 1, 1, 1}, {14}}},
       .log = "input channel is 2, but outptu_dim * pooled_height * pooled_width is 1."},
      {.type = "PSROIPooling",
       .settings = "psroi_pooling_param { output_dim: 1 group_size: 1 }",
       .bottoms = {kSquare, whole},
       .status = oplib::kInvalidArguments},

      // The lower bins are cut at the last row, and lose their second row of samples.
      {.type = "PSROIAlignPooling",
       .settings = "psroi_align_pooling_param { spatial_scale: 0.5 output_dim: 1 group_size: 2 sample_num: 2 }",
       .bottoms = {{{2, 4, 3, 5}, Counting(120, 0)}, Record({1, 0, 0, 5, 4})},
       .tops = {{{1, 1, 2, 2}, {63.875, 80.375, 99.08333, 115.58333}}}},
      {.type = "PSROIAlignPooling",
       .settings = "psroi_align_pooling_param { spatial_scale: 1 output_dim: 1 group_size: 2 }",
       .bottoms = {kSquare, whole},
       .status = oplib::kInvalidArguments,
       .log = "poolng's input channel is 1, but output_dim"},

      {.type = "AlignmentToRoi",
       .settings = "alignment_to_roi_param { mouth_scale: 2 eye_scale: 1.5 max_width: 90 max_height: 100 }",
       .bottoms = {Landmarks()},
       .tops = {{{2, 5, 1, 1}, {0, 20, 45, 80, 100, 1, 0, 0, 0, 0}},
                {{2, 5, 1, 1}, {0, 0, 22, 33, 58, 1}},
                {{2, 5, 1, 1}, {0, 50, 13, 90, 58, 1}}}},
      {.type = "AlignmentToRoi",
       .bottoms = {Landmarks()},
       .status = oplib::kIndexOutOfBound,
       .log = "tops must be 3, but which is: 1."},

      {.type = "ROITransform",
       .settings = "roi_transform_param { roi_pooled_h: 4 roi_pooled_w: 8 }",
       .bottoms = {in_frame, boxes},
       .tops = {in_image},
       .in_place = true},
      {.type = "MainTransform",
       .settings = "main_transform_param { roi_pooled_h: 4 roi_pooled_w: 8 }",
       .bottoms = {in_image, boxes},
       .tops = {in_frame},
       .in_place = true},
      {.type = "MainTransform",
       .bottoms = {in_image, {{2, 3, 1, 1}}},
       .status = oplib::kInvalidArguments,
       .log = "rects 4, but actually it is 3"},
  };
  AddBadRecords(cases);
  return cases;
}

}  // namespace qmt::vrkwrapper
