#include "api/builtin_models.h"

#include "base/android_log.h"
#include "base/api_log.h"

namespace {

constexpr BuiltinModel kDetector = {"vostrel", "M_Vostrel_Pellomir_BGR_0_7_0_vrk3_arm64_model",
                                    protector::kDetectorPackage};
constexpr BuiltinModel kAligner21 = {"deep", "M_Align_Occlusion_21_1_1_0_arm64_vrk3_model",
                                     protector::kAligner21Package};

}  // namespace

constinit const BuiltinModelSet kDetectorModels = {
    kDetector,
    {{"deep", "M_BrenaVideo_LandmarkTrackOcclusion_Face106pt_FastV1_1_0_3_arm64_vrk3_model",
      protector::kStillAligner106Package},
     kAligner21}};

constinit const BuiltinModelSet kTrackerModels = {
    kDetector,
    {{"deep", "M_BrenaVideo_LandmarkQualityOcclusion_Face106pt_FastV1_13_17_4_arm64_vrk3_model",
      protector::kAligner106Package},
     kAligner21}};

void PrintBuiltinModels(const char* module, const BuiltinModelSet& models) {
  const auto print = [&](const char* type, const BuiltinModel& model) {
    base::AndroidLogPrint(base::kAndroidInfo, base::kLogTag, "%s\t\t%s\t\t%s\t\t%s\n", module, type, model.kind,
                          model.name);
  };
  print("detect", models.detector);
  for (const BuiltinModel& aligner : models.aligners) print("align", aligner);
}
