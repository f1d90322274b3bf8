// What the library says about itself, and its log switch.
#include "api/builtin_models.h"
#include "api/guard.h"

// The mutex is allocated once and never freed, so it outlives the static objects that are
// destroyed at exit.
std::mutex& face_sdk_mutex = *new std::mutex;

const char* cv_face_get_version(void) { return "v6.11.10-vrk"; }

void cv_face_open_log(uint8_t on) {
  // The switch is set first, so the line that reports it is already logged under the new setting.
  base::SetApiLogEverything(on);
  base::ApiLog("dllmain", "cv_face_open_log")({0, 39}, "cv_face_open_log:%d\n", on);
}

void cv_face_algorithm_info(void) {
  const base::ApiLog log("dllmain", "cv_face_algorithm_info");
  constexpr char kRule[] = "--------------------------------------------------------------------------\n";
  log({3, 48}, kRule);
  log({3, 49}, "module\t\ttype\t\talgorithm\tbuildin model\n");
  log({3, 50}, kRule);
  cv_face_detector_info();
  cv_face_track_info();
}

void cv_face_detector_info(void) { PrintBuiltinModels("detect", kDetectorModels); }
void cv_face_track_info(void) { PrintBuiltinModels("track", kTrackerModels); }
