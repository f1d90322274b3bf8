// The model packages inside the library, for cv_common_load_model_from_buffer.
#pragma once

#include <cstdint>

// C linkage keeps the symbol names unmangled, so that data from outside C++ can define them. The
// arrays are declared without a length; only the distance between the two symbols of a pair gives
// it.
extern "C" const uint8_t cvface_detector_begin[], cvface_detector_end[], cvface_fast_detector_begin[],
    cvface_fast_detector_end[], cvface_aligner_106_begin[], cvface_aligner_106_end[], cvface_aligner_106_still_begin[],
    cvface_aligner_106_still_end[], cvface_aligner_21_begin[], cvface_aligner_21_end[], cvface_aligner_282_begin[],
    cvface_aligner_282_end[], cvface_template_begin[], cvface_template_end[], cvface_pose_begin[], cvface_pose_end[],
    cvface_iris_begin[], cvface_iris_end[];

namespace protector {

// A half-open range of bytes that it does not own: the size is end - begin.
struct BuiltinPackage {
  const uint8_t* begin;
  const uint8_t* end;
};

// The address of a global array is a constant expression, so these need no start-up code and can
// be used from other static initialisers. inline keeps one object per package for the whole
// program.
inline constexpr BuiltinPackage kDetectorPackage{cvface_detector_begin, cvface_detector_end};
inline constexpr BuiltinPackage kFastDetectorPackage{cvface_fast_detector_begin, cvface_fast_detector_end};
inline constexpr BuiltinPackage kAligner106Package{cvface_aligner_106_begin, cvface_aligner_106_end};
inline constexpr BuiltinPackage kStillAligner106Package{cvface_aligner_106_still_begin, cvface_aligner_106_still_end};
inline constexpr BuiltinPackage kAligner21Package{cvface_aligner_21_begin, cvface_aligner_21_end};
inline constexpr BuiltinPackage kAligner282Package{cvface_aligner_282_begin, cvface_aligner_282_end};
inline constexpr BuiltinPackage kTemplatePackage{cvface_template_begin, cvface_template_end};
inline constexpr BuiltinPackage kPosePackage{cvface_pose_begin, cvface_pose_end};
inline constexpr BuiltinPackage kIrisPackage{cvface_iris_begin, cvface_iris_end};

}  // namespace protector
