#include "face/detect/vostrel_pro.h"

#include <cmath>
#include <fstream>
#include <limits>
#include <utility>

#include "base/errors.h"
#include "face/common/outputs.h"
#include "face/detect/proposals.h"
#include "face/detect/refine.h"
#include "image/sdk_cv/engine.h"

namespace kvsdk::detection {

void DumpMat(const sdk_cv::IMat& mat, const char* path) {
  const sdk_cv::IMat on_cpu = mat.To(sdk_cv::DEV_CPU);
  std::ofstream(path, std::ios::binary).write(on_cpu.Data<char>(), static_cast<std::streamsize>(on_cpu.ByteSize()));
}

bool DetectorVostrelProTemp::Init(protector::ModelLoader& loader) {
  if (initialized) return false;
  initialized = LoadNetworks(loader);
  if (!initialized) {
    static_cast<VostrelModel&>(*this) = VostrelModel();
    return false;
  }
  params.is_int8 = false;
  params.input_tensor_type = 0;
  params.size_divisor = 0;
  params.image_scale_factor = 1;
  threshold = params.rpn_only ? params.rpn_thres_low2 : params.det_thres_low2;
  return true;
}

void DetectorVostrelProTemp::Detect(const cv_image_t* image, cv_detection_result_t** results, int* count) {
  DetectMat(cv_image_to_imat(image), results, count);
}

void DetectorVostrelProTemp::DetectMat(const sdk_cv::IMat& image, cv_detection_result_t** results, int* count) {
  base::Assert(sdk_cv::Context::Instance().DefaultDevice() == sdk_cv::DEV_CPU,
               "!\"When you use device(cuda) you need to turn on the vrk3.register_cv_cuda option\"");
  HandOut(FindFaces(imat_to_cv_image(image, 0, 1)), results, count);
}

std::vector<DetectionRecord> DetectorVostrelProTemp::FindFaces(const cv_image_t& image) {
  if (params.inputimage_format != CV_PIX_FMT_BGR888)
    throw core::CV_Common_Exception("conf_.InputImage_Format == sdk_cv::PixelFormat::PIX_FMT_BGR24", -4);
  if (!params.all_in_one && (params.rpn_output_num != 1 || params.rpn_only))
    throw core::CV_Common_Exception("conf_.num_rpn_output == 1 && !conf_.OnlyRunRPN", -4);
  image_width = image.width;
  image_height = image.height;
  const bool ready = IsReady(image, CV_PIX_FMT_BGR888);
  if (!ready) converted_image_cache_ = ConvertedImage(image, CV_PIX_FMT_BGR888, std::move(converted_image_cache_));
  const cv_image_t& working = ready ? image : *converted_image_cache_;
  for (const std::vector<int>& entry : params.scale) {
    const ResizePlan plan = PlanResize(params.resize_type, image.width, image.height, entry, /*even=*/false);
    const bool resize = params.resize_type != "none";
    if (resize) resized_image_cache_ = DrawForNetwork(working, plan, false, std::move(resized_image_cache_));
    input_blob_cache_ = FillBlob(resize ? *resized_image_cache_ : working, params, std::move(input_blob_cache_));
    std::vector<protector::ShadowBlob> inputs{input_blob_cache_};
    const Outputs outputs = RequireOutputs(rpn_net->Run(inputs, true));
    const BoxSizes sizes{static_cast<float>(image.width), static_cast<float>(image.height),
                         static_cast<float>(plan.width), static_cast<float>(plan.height)};
    std::vector<DetectionRecord> faces;
    if (params.all_in_one) {
      faces = ProAllInOne(params, *rpn_net, sizes);
    } else {
      // Only a score above the threshold will do.
      const float above = std::nextafter(params.det_thres, std::numeric_limits<float>::infinity());
      std::vector<DetectionRecord> proposals = ProProposals(params, outputs, sizes);
      faces = RunDetNet(*this, proposals, {.threshold = above, .to_input = plan.factor, .native = true});
    }
    if (!faces.empty()) return faces;
  }
  return {};
}

}  // namespace kvsdk::detection
