// How a network wants to see its crops. The keys stand in the settings of its package.
#pragma once

#include <vector>

#include "face/common/json.h"
#include "face/common/refusal.h"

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
  std::vector<float> norm_mean{}, norm_std{};           // a value per channel

  // False after an unknown word, and when the lists do not fit the network: `lists_fit` says that in the log.
  bool Serves(int channels, const char* lists_fit) const {
    if (interpolate < 0 || normalize < 0) return false;
    if (normalize != kStatic) return true;
    const size_t size = channels;
    return kvsdk::Holds(!norm_mean.empty() && !norm_std.empty(), "!norm_mean.empty()&&!norm_std.empty()") &&
           kvsdk::Holds(norm_mean.size() == size && norm_std.size() == size, lists_fit);
  }
};

// They log what Serves will refuse.
inline constexpr kvsdk::JsonField<InputSettings> kInputFields[] = {
    {"interpolate",
     [](const kvsdk::Json& value, InputSettings& input) {
       constexpr char kKnown[] =
           R"(json["interpolate"].string_value()=="bilinear"||json["interpolate"].string_value()=="nearest")";
       if (!kvsdk::Holds(ReadChoice(value, {"bilinear", "nearest"}, &input.interpolate), kKnown))
         input.interpolate = -1;
       return true;
     }},
    {"normalize",
     [](const kvsdk::Json& value, InputSettings& input) {
       constexpr char kKnown[] = R"(json["normalize"].string_value()=="zscore"||)"
                                 R"(json["normalize"].string_value()=="standard"|| )"
                                 R"(json["normalize"].string_value()=="static")";
       if (!kvsdk::Holds(ReadChoice(value, {"zscore", "standard", "static"}, &input.normalize), kKnown))
         input.normalize = -1;
       return true;
     }},
    {"norm_mean",
     [](const kvsdk::Json& value, InputSettings& input) {
       kvsdk::Holds(input.normalize != InputSettings::kStatic || !value.IsNull(), R"(!json["norm_mean"].is_null())");
       return kvsdk::IfPresent<&InputSettings::norm_mean>(value, input);
     }},
    {"norm_std",
     [](const kvsdk::Json& value, InputSettings& input) {
       kvsdk::Holds(input.normalize != InputSettings::kStatic || !value.IsNull(), R"(!json["norm_std"].is_null())");
       return kvsdk::IfPresent<&InputSettings::norm_std>(value, input);
     }},
};
