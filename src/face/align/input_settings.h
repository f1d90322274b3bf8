// How a network wants to see its crops. The keys stand in the settings of its package.
#pragma once

#include <vector>

#include "face/common/json.h"

struct InputSettings {
  // In the order of their words in the settings.
  enum Interpolation { kBilinear, kNearest };
  enum Normalization {
    kEachPlane,  // to mean 0 and deviation 1
    kStandard,   // bytes to -0.5..0.5
    kStatic,     // by norm_mean and norm_std
    kNone
  };

  int interpolate = kBilinear, normalize = kEachPlane;  // -1 after an unknown word
  std::vector<float> norm_mean, norm_std;               // a value per channel

  // False after an unknown word, and when the lists do not fit the network.
  bool Serves(int channels) const {
    const auto fits = [&](const std::vector<float>& list) { return list.size() == static_cast<size_t>(channels); };
    return interpolate >= 0 && normalize >= 0 && (normalize != kStatic || (fits(norm_mean) && fits(norm_std)));
  }
};

inline constexpr kvsdk::JsonField<InputSettings> kInputFields[] = {
    {"interpolate",
     [](const kvsdk::Json& value, InputSettings& input) {
       if (!ReadChoice(value, {"bilinear", "nearest"}, &input.interpolate)) input.interpolate = -1;
       return true;
     }},
    {"normalize",
     [](const kvsdk::Json& value, InputSettings& input) {
       if (!ReadChoice(value, {"zscore", "standard", "static"}, &input.normalize)) input.normalize = -1;
       return true;
     }},
    {"norm_mean", kvsdk::IfPresent<&InputSettings::norm_mean>},
    {"norm_std", kvsdk::IfPresent<&InputSettings::norm_std>},
};
