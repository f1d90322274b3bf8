/*
 * Fills the parameter records of the detector from the JSON and binary entries of a package.
 * Tables pair each key with a reader that stores its value in one member, and ReadFields applies a
 * table to one JSON object. ParseVostrelParameters then handles what depends on several keys, so
 * its steps build on each other: the level count decides how strides and anchors are read, and the
 * second stage decides where the filter gets its lower threshold. The second network has its own
 * record, filled by two separate parsers.
 */
#include "face/detect/config.h"

#include "face/common/json.h"

namespace kvsdk::detection {
namespace {

using P = VostrelParameters;

constexpr JsonField<P> kFields[] = {
    {"is_int8", IfSameKind<&P::is_int8>},
    {"is_resize_nearest", IfSameKind<&P::is_resize_nearest>},
    {"input_tensor_type", IfSameKind<&P::input_tensor_type>},
    {"scale", Always<&P::scale>},
    {"inputimage_format",
     [](const Json& value, P& params) {
       // The result is ignored on purpose of the table: an unknown name keeps the default, BGR,
       // and does not count as a failed field.
       PixelFormatFromName(value.Text(), &params.inputimage_format);
       return true;
     }},
    {"with_keypoint", IfPresent<&P::with_keypoint>},
    {"velquorn2", IfPresent<&P::velquorn2>},
    {"clahe", IfPresent<&P::clahe>},
    {"keep_label", IfPresent<&P::keep_label>},
    {"ignore_orientation", IfPresent<&P::ignore_orientation>},
    {"size_divisor", IfPresent<&P::size_divisor>},
    {"resize_type", Always<&P::resize_type>},
    {"image_mean", Always<&P::image_mean>},
    {"image_scale_factor", IfPresent<&P::image_scale_factor>},
    {"pod_name", IfPresent<&P::pod_name>},
    {"rpn_output_name", IfPresent<&P::rpn_output_name>},
    {"multi_anchors", IfPresent<&P::multi_anchors>},
    {"horizontal_padding", IfPresent<&P::horizontal_padding>},
    {"all_in_one", IfPresent<&P::all_in_one>},
};

// Stores one entry of the preset list. `kIndex` must stay below 5, the length of thresh_presets.
template <size_t kIndex>
bool Preset(const Json& value, P& params) {
  Convert(value, &params.thresh_presets[kIndex]);
  return true;
}

// "rpn_thres" stands here twice because it fills both the active threshold and preset 0. Rows that
// name a second member follow the row that fills it: rpn_thres, then rpn_thres_low, then
// rpn_thres_low2. Keep that order when adding rows.
constexpr JsonField<P> kRpnFields[] = {
    {"rpn_mod", Always<&P::rpn_mod>},
    {"rpn_drop_boxes_runoff_image", Always<&P::rpn_drop_boxes_runoff_image>},
    {"rpn_pre_topk", Always<&P::rpn_pre_topk>},
    {"rpn_output_orientation", Always<&P::rpn_output_orientation>},
    {"rpn_aft_topk", Always<&P::rpn_aft_topk>},
    {"rpn_thres", Always<&P::rpn_thres>},
    {"rpn_thres", Preset<0>},
    {"custom_thresh_0", Preset<1>},
    {"custom_thresh_1", Preset<2>},
    {"custom_thresh_2", Preset<3>},
    {"custom_thresh_3", Preset<4>},
    {"rpn_thres_low", PresentOr<&P::rpn_thres_low, &P::rpn_thres>},
    {"rpn_thres_low2", PresentOr<&P::rpn_thres_low2, &P::rpn_thres_low>},
    {"rpn_nms", Always<&P::rpn_nms>},
    {"rpn_min_proposal_size", IfPresent<&P::rpn_min_proposal_size>},
};

constexpr JsonField<P> kDetFields[] = {
    {"shared_rpn_layer",
     [](const Json& value, P& params) {
       // Appends, so it relies on the list being empty, as the reset in ParseVostrelParameters
       // leaves it.
       AppendTexts(value, &params.shared_rpn_layer);
       return true;
     }},
    {"det_mod", Always<&P::det_mod>},
    {"det_thres", Always<&P::det_thres>},
    {"det_thres_low", PresentOr<&P::det_thres_low, &P::det_thres>},
    {"det_thres_low2", PresentOr<&P::det_thres_low2, &P::det_thres_low>},
    {"det_nms", Always<&P::det_nms>},
    {"det_external_nms", IfPresent<&P::det_external_nms>},
    {"detection_stds", IfPresent<&P::detection_stds>},
};

constexpr JsonField<P> kFilterFields[] = {
    {"det_thres_high", Always<&P::det_thres_high>},
    {"filter_thres", Always<&P::filter_thres>},
    {"equalize_hist_global", Always<&P::equalize_hist_global>},
    {"filter_thres_low", PresentOr<&P::filter_thres_low, &P::filter_thres>},
    {"filter_thres_low2", PresentOr<&P::filter_thres_low2, &P::filter_thres_low>},
};

constexpr JsonField<VostrelStage2Parameters> kStage2Fields[] = {
    {"score_threshold",
     [](const Json& value, VostrelStage2Parameters& params) {
       // Of the list only the third number is used: 0.1, 0.2, 0.7 gives a threshold of 0.7.
       Convert(value[2], &params.score_threshold);
       return value.size() >= 3;
     }},
    {"image_means", Always<&VostrelStage2Parameters::image_means>},
    {"nms_threshold", Always<&VostrelStage2Parameters::nms_threshold>},
    {"overlap_threshold", Always<&VostrelStage2Parameters::overlap_threshold>},
};

// One pair for a single level, else a list of pairs. A level without a pair is noticed when its boxes are decoded.
void ReadStrides(const Json& value, P& params) {
  // A single level has its pair directly, as in [16, 16]; several levels have [[8, 8], [16, 16]].
  const bool single = params.rpn_output_num == 1;
  for (size_t i = 0; i < (single ? 1 : value.size()); ++i) {
    const Json pair = single ? value : value[i];
    // Stops instead of skipping, because the position in stride_x and stride_y is the level: a
    // skipped pair would shift all later ones to the wrong level.
    if (pair.size() < 2) return;
    params.stride_x.push_back(pair[0].Integer());
    params.stride_y.push_back(pair[1].Integer());
  }
}

// Brings three layouts into the form level, anchor, box. With multi_anchors the JSON already has
// it. Otherwise a list of two boxes means one level with two anchors when there is one output, and
// two levels with one anchor each when there are more.
void ReadAnchors(const Json& value, P& params) {
  if (params.multi_anchors) {
    Convert(value, &params.anchors);
  } else if (params.rpn_output_num == 1) {
    Convert(value, &params.anchors.emplace_back());
  } else {
    for (size_t i = 0; i < value.size(); ++i) Convert(value[i], &params.anchors.emplace_back().emplace_back());
  }
}

}  // namespace

bool ParseVostrelParameters(const std::string&, std::istream& in, void* context) {
  const auto json = Json::Parse(in);
  if (!json) return false;
  P& params = *static_cast<P*>(context);
  // Comes after parsing, so a text that is no JSON leaves the record untouched. Starting afresh
  // matters because strides, anchors and layer names are appended, and a second reading would
  // otherwise add to the first.
  params = P();
  const Json& top = *json;

  ReadFields(top, kFields, params);
  ReadFields(top["rpn"], kRpnFields, params);
  // The presence of "all_in_one" counts here, not its value.
  if (!top["all_in_one"].IsNull()) IfPresent<&P::all_in_one_oj1>(top["all_in_one_oj1"], params);
  if (params.with_keypoint) {
    // Two keypoints unless the package gives a number; without keypoints the count stays 0.
    params.kp_nums = 2;
    IfPresent<&P::kp_nums>(top["kp_nums"], params);
  }
  // Both keys are needed; with just one of them equalisation stays off.
  if (!top["equalize_hist"].IsNull() && !top["equalize_threshold"].IsNull()) {
    Always<&P::equalize_hist>(top["equalize_hist"], params);
    Always<&P::equalize_threshold>(top["equalize_threshold"], params);
    PresentOr<&P::equalize_threshold2, &P::equalize_threshold>(top["equalize_threshold2"], params);
  }
  if (top["image_std"].IsNull())
    std::fill_n(params.image_std.begin(), std::min(top["image_mean"].size(), params.image_std.size()), 1.0f);
  else
    Always<&P::image_std>(top["image_std"], params);

  // Must precede the strides and anchors, which are laid out by this number. Without the key it
  // stays 1.
  if (!top["rpn_output_name"].IsNull()) params.rpn_output_num = static_cast<int>(params.rpn_output_name.size());
  ReadStrides(top["stride"], params);
  ReadAnchors(top["anchors"], params);

  if (const Json det = top["det"]; !det.IsNull()) {
    params.rpn_only = false;
    // These defaults differ from those of a package without "det", so they are set before the
    // fields are read and give way to values in the package.
    params.det_external_nms = -1;
    if (det["detection_stds"].IsNull()) params.detection_stds.fill(1);
    ReadFields(det, kDetFields, params);
  }
  if (const Json filter = top["filter"]; !filter.IsNull()) {
    params.filter = true;
    // Needs rpn_only and det_thres, so "filter" has to be handled after "det".
    params.filter_lower_thres = params.rpn_only ? params.rpn_thres : params.det_thres;
    ReadFields(filter, kFilterFields, params);
  }
  const Json classes = top["class"];
  for (size_t i = 0; i < classes.size(); ++i) {
    const Json index = classes[i]["index"];
    // A class without an index takes its position. The list {id 7}, {index 5, id 9} maps 0 to 7
    // and 5 to 9; when an index repeats, the later entry wins.
    params.class_map[index.IsNull() ? static_cast<int>(i) : index.Integer()] = classes[i]["id"].Integer();
  }
  return true;
}

bool ParseVostrelStage2Parameters(const std::string&, std::istream& in, void* context) {
  const auto json = Json::Parse(in);
  // Unlike the main parser this does not reset the record, so the network and the means already
  // stored in it survive.
  return json && ReadFields(*json, kStage2Fields, *static_cast<VostrelStage2Parameters*>(context));
}

bool ParseVostrelStage2MeanStd(const std::string&, std::istream& in, void* context) {
  auto* params = static_cast<VostrelStage2Parameters*>(context);
  // Eight floats of means, then eight of deviations, 32 bytes each in the byte order of the
  // machine. When the stream ends early, the failed first read keeps the second from storing
  // anything.
  for (auto* values : {&params->box_means, &params->box_stds})
    in.read(reinterpret_cast<char*>(values->data()), sizeof *values);
  return true;
}

// Compares the whole name, including case, so "BGR" is not found.
bool PixelFormatFromName(const std::string& name, cv_pixel_format* out) {
  static constexpr struct {
    const char* name;
    cv_pixel_format format;
  } kNames[] = {
      {"gray", CV_PIX_FMT_GRAY8}, {"yuv420p", CV_PIX_FMT_YUV420P}, {"nv12", CV_PIX_FMT_NV12},
      {"nv21", CV_PIX_FMT_NV21},  {"bgr", CV_PIX_FMT_BGR888},      {"bgra", CV_PIX_FMT_BGRA8888},
      {"rgb", CV_PIX_FMT_RGB888}, {"rgba", CV_PIX_FMT_RGBA8888},
  };
  for (const auto& row : kNames) {
    if (name != row.name) continue;
    *out = row.format;
    return true;
  }
  return false;
}

}  // namespace kvsdk::detection
