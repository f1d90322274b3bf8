// Tensors of 8-bit codes: from floats and back, as plain planes (NCHW) and with four channels interleaved (NC4HW4),
// where the last block of an image is filled up. Source and destination do not overlap. A function that takes a `count`
// does nothing when that is below 1, or when `src` or `dst` is null. No other pointer may be null.
#pragma once

#include <cstdint>

#include "network/oplib/tensor_desc.h"

namespace oplib {

// Codes are rounded to the nearest and limited to 0 .. 255; not-a-number gives 0. The plain functions treat whole
// groups of values as vectors, and can differ from their `_ref` twins there: by one code at a half, or in the last bit.
void quantize_fp32_to_u8(const float* src, int64_t count, const QuantParam* q, uint8_t* dst);
void quantize_fp32_to_u8_ref(const float* src, int64_t count, const QuantParam* q, uint8_t* dst);
void dequantize_u8_to_fp32(const uint8_t* src, int64_t count, const QuantParam* q, float* dst);
void dequantize_u8_to_fp32_ref(const uint8_t* src, int64_t count, const QuantParam* q, float* dst);

// These two start threads of their own for each call.
void quantize_fp32_to_u8_parallel(const float* src, int64_t count, const QuantParam* q, uint8_t* dst, int threads);
void dequantize_u8_to_fp32_parallel(const uint8_t* src, int64_t count, const QuantParam* q, float* dst, int threads);

// Sets q to the range of the values first, widened to hold 0.0.
void quantize_fp32_to_u8_auto_range(const float* src, int64_t count, QuantParam* q, uint8_t* dst);
void quantize_fp32_to_i32(const float* src, int64_t count, int32_t zero_point, int32_t* dst, float scale);

void quantize_fp32_nchw_to_u8_nc4hw4(const float* src, int64_t batch, int64_t channels, int64_t height, int64_t width,
                                     const QuantParam* q, uint8_t filler, uint8_t* dst);
void convert_nchw_to_nc4hw4_u8(const uint8_t* src, int64_t batch, int64_t channels, int64_t height, int64_t width,
                               uint8_t filler, uint8_t* dst);
void convert_nc4hw4_to_nchw_u8(const uint8_t* src, int64_t batch, int64_t channels, int64_t height, int64_t width,
                               uint8_t* dst);
inline constexpr auto convert_nchw_to_nc4hw4_u8_x32 = convert_nchw_to_nc4hw4_u8;
inline constexpr auto nc4hw4_to_nchw_u8 = convert_nc4hw4_to_nchw_u8;

uint8_t saturate_round_u8(float value);
uint8_t clamp_to_bits_u8(int32_t value, int32_t bits);
uint8_t round_clamp_to_bits_u8(int32_t bits, float value);
// value / 2^shift, halves rounded up.
int64_t rounding_shift_right(int64_t value, uint8_t shift);

// multiplier = mantissa / 2^shift, with the highest of 31, 15 or bits - 1 bits set. Both are 0 unless the multiplier is
// finite and at least 1e-10. A shift below 0 wraps: -1 is 255.
void float_to_fixed_q31(uint32_t* mantissa, uint8_t* shift, float multiplier);
void float_to_fixed_q15(uint16_t* mantissa, uint8_t* shift, float multiplier);
void float_to_fixed_bits(uint32_t* mantissa, uint8_t* shift, int32_t bits, float multiplier);

// The monotonic clock.
double get_time_seconds();

}  // namespace oplib
