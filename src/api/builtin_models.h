// The models that handles are made of when the caller names no package.
#pragma once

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

// One line per model in the Android log.
void PrintBuiltinModels(const char* module, const BuiltinModelSet& models);
