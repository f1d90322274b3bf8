#include "face/detect/vostrel.h"

#include <numeric>

#include "base/numeric.h"
#include "face/common/outputs.h"
#include "face/common/package.h"
#include "face/detect/clahe.h"
#include "face/detect/proposals.h"

namespace kvsdk::detection {
namespace {

// The mean of the first width x height bytes: the gray level, or that of the luma plane.
int Brightness(const cv_image_t& image) {
  const uint8_t* pixels = cv_image_get_data(&image, 0);
  const int64_t count = int64_t{image.width} * image.height;
  return static_cast<int>(std::accumulate(pixels, pixels + count, int64_t{0}) / count);
}

// How dark an image is, as in `equalize_mode`.
uint32_t Darkness(const cv_image_t& image, const VostrelParameters& params) {
  const int mean = Brightness(image);
  if (mean >= params.equalize_threshold) return 0;
  return mean >= params.equalize_threshold2 ? 1 : 2;
}

bool HasLuma(const cv_image_t& image) { return image.pixel_format <= CV_PIX_FMT_NV21; }
bool IsSubsampled(const cv_image_t& image) { return HasLuma(image) && image.pixel_format != CV_PIX_FMT_GRAY8; }

template <class T>
void CopyFields(const DetectionRecord& record, T* result) {
  result->rect = ToRect(record);
  result->score = record.score;
  result->label = record.label;
  result->orientation = record.orientation;
  result->aux_value = record.aux_value;
  result->aux_index = record.aux_index;
}

}  // namespace

void ToResult(const DetectionRecord& record, cv_detection_result_t* result) { CopyFields(record, result); }

void ToResult(const DetectionRecord& record, DetectionResult* result) {
  CopyFields(record, result);
  result->point_count = static_cast<int>(record.keypoints.size() / 2);
  for (int i = 0; i < result->point_count; ++i)
    result->points.push_back({record.keypoints[2 * i], record.keypoints[2 * i + 1], -1});
}

bool VostrelModel::LoadNetworks(protector::ModelLoader& loader) {
  if (!ReadParameterEntry(loader, "parameters", ParseVostrelParameters, &params)) return false;
  rpn_net = LoadNetwork(loader, params.rpn_mod);
  if (rpn_net && !params.rpn_only) det_net = LoadNetwork(loader, params.det_mod);
  return rpn_net && (params.rpn_only || det_net);
}

void VostrelModel::ReleaseNetworks() {
  for (protector::CaffeModel* net : {rpn_net.get(), det_net.get(), filter_net.get()})
    if (net) net->ReleaseNet();
}

bool VostrelCore::LoadLaterStages(protector::ModelLoader& loader) {
  if (auto net = LoadNetwork(loader, "face_deploy_x48_bbox")) {
    stage2 = std::make_unique<VostrelStage2Parameters>();
    stage2->net = std::move(net);
    if (!ReadParameterEntry(loader, "stage2_parameters", ParseVostrelStage2Parameters, stage2.get()) ||
        !ReadParameterEntry(loader, "stage2_mean_std", ParseVostrelStage2MeanStd, stage2.get()))
      return false;
  }
  if (params.filter) filter_net = LoadNetwork(loader, "filter");
  return !params.filter || filter_net;
}

bool VostrelCore::Open(protector::ModelLoader& loader, float* threshold) {
  if (initialized) return false;
  initialized = LoadNetworks(loader) && LoadLaterStages(loader);
  if (initialized)
    *threshold = LastThreshold();
  else
    *this = VostrelCore();
  return initialized;
}

float VostrelCore::LastThreshold() const {
  if (filter_net) return params.filter_thres_low2;
  if (stage2) return stage2->nms_threshold;
  return det_net ? params.det_thres_low2 : params.rpn_thres_low2;
}

void VostrelCore::EqualizeIfDark(cv_image_t* image) {
  if (image->pixel_format != CV_PIX_FMT_GRAY8) return;
  const uint32_t darkness = Darkness(*image, params);
  if (darkness == 0) return;
  RequireOk(cv_common_image_histogram_equalization(image, image), "the histogram is equalized");
  equalize_mode = darkness;
}

std::vector<DetectionRecord> VostrelCore::FindFaces(const cv_image_t& image) {
  CheckInputFormat(params);
  RequireOk(ExamineImage(&image), "the image can be read");
  image_width = image.width;
  image_height = image.height;
  equalize_mode = 0;

  // The stages read packed rows in the format of the package, and equalising needs an image of its own.
  const uint32_t format = params.inputimage_format;
  ImagePtr copy;
  if (!IsReady(image, format) || params.equalize_hist || params.clahe) copy = ConvertedImage(image, format);
  const cv_image_t& working = copy ? *copy : image;

  if (params.equalize_hist && params.equalize_hist_global) EqualizeIfDark(copy.get());
  if (params.clahe && HasLuma(working)) {
    if (const uint32_t darkness = Darkness(working, params)) {
      Clahe().Apply(cv_image_get_data(&working, 0), working.width, working.height);
      equalize_mode = darkness;
    }
  }

  for (const std::vector<int>& entry : params.scale) {
    const ResizePlan plan = PlanResize(params.resize_type, image.width, image.height, entry, IsSubsampled(working));
    ImagePtr drawn;
    if (params.resize_type != "none") drawn = DrawForNetwork(working, plan, params.is_resize_nearest);
    if (params.equalize_hist && !params.equalize_hist_global) EqualizeIfDark(drawn ? drawn.get() : copy.get());
    std::vector<DetectionRecord> faces = RunStages(working, drawn ? *drawn : working, plan);
    if (!faces.empty()) return faces;
  }
  return {};
}

std::vector<DetectionRecord> VostrelCore::RunStages(const cv_image_t& working, const cv_image_t& picture,
                                                    const ResizePlan& plan) {
  std::vector<protector::ShadowBlob> inputs{FillBlob(picture, params)};
  const std::vector<protector::ShadowBlob> outputs = RequireOutputs(rpn_net->Run(inputs, false));
  const auto width = static_cast<float>(picture.width), height = static_cast<float>(picture.height);
  if (params.pod_name == "faster_rcnn") {
    std::vector<DetectionRecord> proposals = DecodeFasterRCNN(params, outputs, width, height);
    return RunSecondStage(proposals, plan.factor);
  }
  if (!params.pod_name.empty()) return {};

  const BoxSizes sizes{static_cast<float>(working.width), static_cast<float>(working.height),
                       static_cast<float>(plan.width), static_cast<float>(plan.height)};
  const float threshold = Choose(params.rpn_thres, params.rpn_thres_low, params.rpn_thres_low2);
  std::vector<DetectionRecord> faces;
  if (params.rpn_output_num == 1)
    faces = RpnPost(params, outputs, sizes);
  else if (params.all_in_one)
    faces = AllInOnePost(params, *rpn_net, sizes, threshold);
  else
    faces = MultiLevelRpnPost(params, *rpn_net, sizes);
  if (!params.rpn_only && !faces.empty()) faces = RefineProposals(faces, plan.factor);
  if (stage2) faces = RcnnDetect(faces, working);
  if (params.filter) faces = Filter(faces, working);
  return faces;
}

}  // namespace kvsdk::detection
