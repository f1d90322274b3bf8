// The built-in models of detector and tracker. A caller can replace only the detector of kDetectorModels.
#pragma once

#include <bit>
#include <cstdint>

#include "api/steps.h"
#include "sdk_model/builtin_packages.h"

struct BuiltinModel {
  const char* kind;
  const char* name;
  const protector::BuiltinPackage& package;
};

struct BuiltinModelSet {
  BuiltinModel detector;
  BuiltinModel aligners[2];  // 106 points, 21 points
};

extern const BuiltinModelSet kDetectorModels, kTrackerModels;

// Detector and tracker make their head-pose estimators alike.
constexpr PackageLines PoseLines(const char* loaded, const char* unload) {
  return {.load = {.timer = "load_calc_pose_model", .after = loaded, .after_level = 0},
          .engine = {.before = "pose set vrk3 config in\n", .after = "FACE_SDK set pose model config ret:%d\n"},
          .create = {.timer = "cv_face_calcpose_cnn_create"},
          .unload = unload};
}

// The threshold preset of the detector that creation flags ask for, or 0 for none. The strictest flag counts: its
// preset is 2, 3 or 4.
inline int PresetFromFlags(uint32_t flags) {
  const int strictness = std::bit_width(flags >> 28 & 7);
  return strictness ? strictness + 1 : 0;
}

// One line per model in the Android log.
void PrintBuiltinModels(const char* module, const BuiltinModelSet& models);
