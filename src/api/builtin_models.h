// The models that handles are made of when the caller names no package.
#pragma once

#include <bit>
#include <cstdint>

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

// The threshold preset that creation flags ask for: the highest of 3 to 1, or 0 for none.
inline int PresetFromFlags(uint32_t flags) { return std::bit_width(flags >> 28 & 7); }

// One line per model in the Android log.
void PrintBuiltinModels(const char* module, const BuiltinModelSet& models);
