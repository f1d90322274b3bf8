// How a network wants to see its crops. The keys stand in the settings of its package.
#pragma once

#include <vector>

#include "face/common/json.h"

struct InputSettings {
  int interpolate = 0;  // 0 bilinear, 1 the nearest pixel
  // 0 every plane by itself to mean 0 and deviation 1, 1 bytes to -0.5..0.5, 2 by the lists, 3 not at all
  int normalize = 0;
  std::vector<float> norm_mean, norm_std;  // a value per channel

  // False after an unknown word, and when the lists do not fit the network.
  bool Serves(int channels) const {
    const auto fits = [&](const std::vector<float>& list) { return list.size() == static_cast<size_t>(channels); };
    return interpolate >= 0 && normalize >= 0 && (normalize != 2 || (fits(norm_mean) && fits(norm_std)));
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
