// The model packages inside the library, for cv_common_load_model_from_buffer. An absent one is two null pointers.
#pragma once

#include <cstdint>

namespace protector {

struct BuiltinPackage {
  const uint8_t* begin;
  const uint8_t* end;
};

inline constexpr BuiltinPackage kDetectorPackage{};
inline constexpr BuiltinPackage kFastDetectorPackage{};
inline constexpr BuiltinPackage kAligner106Package{};
inline constexpr BuiltinPackage kAligner21Package{};
inline constexpr BuiltinPackage kAligner282Package{};
inline constexpr BuiltinPackage kTemplatePackage{};
inline constexpr BuiltinPackage kPosePackage{};
inline constexpr BuiltinPackage kIrisPackage{};

}  // namespace protector
