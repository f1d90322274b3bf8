// The settings of a detector package.
#pragma once

#include <array>
#include <cstdint>
#include <istream>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "cv_face.h"
#include "sdk_model/model.h"

namespace kvsdk::detection {

// Members carry the names of their JSON keys. A threshold with "_low" serves dark images, "_low2" the darkest; those of
// the proposal network do so only with `all_in_one`.
struct VostrelParameters {
  // The network input.
  cv_pixel_format inputimage_format = CV_PIX_FMT_BGR888;
  std::string resize_type;
  std::vector<std::vector<int>> scale;  // sizes to try in turn until faces are found
  int size_divisor = 0;                 // the input is filled up to multiples of it
  bool is_resize_nearest = false;
  bool is_int8 = false;       // bytes in place of normalised floats
  int input_tensor_type = 0;  // 1: the channels of a BGR pixel stay together
  std::array<float, 3> image_mean{}, image_std{};
  float image_scale_factor = 1;  // 0 counts as 1

  // Dark images.
  bool equalize_hist = false;
  bool equalize_hist_global = true;  // the whole image, not each picture that a network sees
  bool clahe = false;
  int equalize_threshold = 255, equalize_threshold2 = 0;  // mean gray levels

  // The levels of the proposal network.
  std::vector<std::vector<std::string>> rpn_output_name;
  int rpn_output_num = 1;
  std::vector<int> stride_x, stride_y;
  std::vector<std::vector<std::vector<float>>> anchors;  // level, anchor, box at the first cell
  bool multi_anchors = false;
  bool all_in_one = false;
  bool all_in_one_oj1 = false;  // picks a decoder of other devices; changes nothing on the CPU
  std::string pod_name;

  // Proposals.
  std::string rpn_mod;
  bool rpn_drop_boxes_runoff_image = false, rpn_output_orientation = false;
  int rpn_pre_topk = 0, rpn_aft_topk = 0;
  float rpn_thres = 0, rpn_thres_low = 0, rpn_thres_low2 = 0;
  std::array<float, 5> thresh_presets{};  // rpn_thres as read, then custom_thresh_0 to custom_thresh_3
  float rpn_nms = 0;
  int rpn_min_proposal_size = 8;
  bool velquorn2 = false;
  bool with_keypoint = false;
  int kp_nums = 0;

  // Labels of the all-in-one decoder.
  bool keep_label = false, ignore_orientation = false;
  std::map<int, int> class_map;  // class of the network, id

  // The second stage.
  bool rpn_only = true;
  std::string det_mod;
  std::vector<std::string> shared_rpn_layer;
  float det_thres = 0, det_thres_low = 0, det_thres_low2 = 0;
  float det_nms = 0, det_external_nms = 0;
  std::array<float, 4> detection_stds{};

  // The filter stage.
  bool filter = false;
  float filter_lower_thres = 0, det_thres_high = 0;
  float filter_thres = 0, filter_thres_low = 0, filter_thres_low2 = 0;

  float horizontal_padding = -1;  // the detector does not use it
};

// The optional network that looks at each box once more.
struct VostrelStage2Parameters {
  int input_size = 48;
  float score_threshold = 0;
  std::unique_ptr<protector::CaffeModel> net;
  std::array<float, 8> box_means{}, box_stds{};
  std::array<float, 3> image_means{};
  float nms_threshold = 0;  // a lower bound for the score
  float overlap_threshold = 0;
};

// Readers for ReadParameterEntry; the context is the record. False for a text that is no JSON, and for a
// "score_threshold" that has fewer than three numbers.
bool ParseVostrelParameters(const std::string& file_name, std::istream& in, void* context);
bool ParseVostrelStage2Parameters(const std::string& file_name, std::istream& in, void* context);
// Takes `box_means` and `box_stds` as they lie in memory, or as much as there is. Always true.
bool ParseVostrelStage2MeanStd(const std::string& file_name, std::istream& in, void* context);

// "gray", "bgr" and so on. Leaves *out as it was and returns false for another name.
bool PixelFormatFromName(const std::string& name, cv_pixel_format* out);

}  // namespace kvsdk::detection
