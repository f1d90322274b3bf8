// IEEE 754 half floats, stored as 16-bit words. Rounds to nearest, ties to even.
#pragma once

#include <cstdint>

#include "base/visibility.h"

// The count is a multiple of 8.
extern "C" {
CVFACE_EXPORT void fp32_to_fp16(uint64_t count, const float* src, uint16_t* dst);
CVFACE_EXPORT void fp16_to_fp32(uint64_t count, const uint16_t* src, float* dst);
}

// Any count; exactly count values are read and written.
void convert_fp32_to_fp16(const float* src, uint16_t* dst, uint64_t count);
void convert_fp16_to_fp32(const uint16_t* src, float* dst, uint64_t count);

inline void FloatArrayToHalf(const float* in, uint16_t* out, uint64_t count) { convert_fp32_to_fp16(in, out, count); }
inline void HalfArrayToFloat(const uint16_t* in, float* out, uint64_t count) { convert_fp16_to_fp32(in, out, count); }
