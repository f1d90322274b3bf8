#include "network/oplib/quantise.h"

#include <arm_neon.h>

#include <algorithm>
#include <chrono>
#include <cmath>

#include "base/numeric.h"
#include "network/kernels/quantise.h"
#include "network/oplib/parallel.h"

namespace oplib {
namespace {

constexpr int kQuantiseGroup = 16, kDequantiseGroup = 8;

// convert(begin, end) on ranges of the values, in threads that are started for it; on the caller if they cannot be.
template <class Convert>
void InOwnThreads(int threads, int64_t count, Convert convert) {
  if (threads < 1) return;
  OpContext* context;
  if (op_context_create(&context, threads) != kSuccess) return convert(0, count);
  ForRanges(*context, count, [&](int64_t begin, int64_t end, int) { convert(begin, end); });
  op_context_destroy(context);
}

// body(first, lanes, block) for every block of up to four channels: where its first plane and the block itself begin.
template <class Body>
void ForBlocks(int64_t batch, int64_t channels, int64_t plane, Body body) {
  for (int64_t image = 0, block = 0; image < batch; ++image)
    for (int64_t channel = 0; channel < channels; channel += 4, block += 4 * plane)
      body((image * channels + channel) * plane, static_cast<int>(std::min<int64_t>(channels - channel, 4)), block);
}

int64_t LargestCode(int32_t bits) { return (int64_t{1} << std::clamp(bits, 0, 32)) - 1; }

}  // namespace

void quantize_fp32_to_u8(const float* src, int64_t count, const QuantParam* q, uint8_t* dst) {
  if (src && dst && count > 0) kernels::Quantise(src, count, kQuantiseGroup, 8, q->step, q->range_min, dst, 1);
}

void quantize_fp32_to_u8_ref(const float* src, int64_t count, const QuantParam* q, uint8_t* dst) {
  if (src && dst && count > 0) kernels::Quantise(src, count, 0, 8, q->step, q->range_min, dst, 1);
}

void dequantize_u8_to_fp32(const uint8_t* src, int64_t count, const QuantParam* q, float* dst) {
  if (!src || !dst || count < 1) return;
  const int64_t grouped = count - count % kDequantiseGroup;
  const float step = q->step, minimum = q->range_min;
  for (int64_t i = 0; i < grouped; ++i) dst[i] = src[i] * step + minimum;
  dequantize_u8_to_fp32_ref(src + grouped, count - grouped, q, dst + grouped);
}

void dequantize_u8_to_fp32_ref(const uint8_t* src, int64_t count, const QuantParam* q, float* dst) {
  if (!src || !dst || count < 1) return;
  const float step = q->step, minimum = q->range_min;
  for (int64_t i = 0; i < count; ++i) dst[i] = std::fma(static_cast<float>(src[i]), step, minimum);
}

void quantize_fp32_to_u8_parallel(const float* src, int64_t count, const QuantParam* q, uint8_t* dst, int threads) {
  if (!src || !dst || count < 1) return;
  InOwnThreads(threads, count,
               [&](int64_t begin, int64_t end) { quantize_fp32_to_u8(src + begin, end - begin, q, dst + begin); });
}

void dequantize_u8_to_fp32_parallel(const uint8_t* src, int64_t count, const QuantParam* q, float* dst, int threads) {
  if (!src || !dst || count < 1) return;
  InOwnThreads(threads, count,
               [&](int64_t begin, int64_t end) { dequantize_u8_to_fp32(src + begin, end - begin, q, dst + begin); });
}

void quantize_fp32_to_u8_auto_range(const float* src, int64_t count, QuantParam* q, uint8_t* dst) {
  if (!src || !dst || count < 1) return;
  q->range_min = *std::min_element(src, src + count);
  q->range_max = *std::max_element(src, src + count);
  quant_param_adjust_range(q);
  quantize_fp32_to_u8_ref(src, count, q, dst);
}

void quantize_fp32_to_i32(const float* src, int64_t count, int32_t zero_point, int32_t* dst, float scale) {
  if (!src || !dst) return;
  for (int64_t i = 0; i < count; ++i) dst[i] = base::Saturate<int32_t>(double{std::round(src[i] / scale)} + zero_point);
}

void quantize_fp32_nchw_to_u8_nc4hw4(const float* src, int64_t batch, int64_t channels, int64_t height, int64_t width,
                                     const QuantParam* q, uint8_t filler, uint8_t* dst) {
  const int64_t plane = height * width;
  ForBlocks(batch, channels, plane, [&](int64_t first, int lanes, int64_t block) {
    if (lanes < 4) std::fill_n(dst + block, 4 * plane, filler);
    for (int lane = 0; lane < lanes; ++lane)
      kernels::Quantise(src + first + lane * plane, plane, kQuantiseGroup, 8, q->step, q->range_min, dst + block + lane,
                        4);
  });
}

void convert_nchw_to_nc4hw4_u8(const uint8_t* src, int64_t batch, int64_t channels, int64_t height, int64_t width,
                               uint8_t filler, uint8_t* dst) {
  const int64_t plane = height * width;
  ForBlocks(batch, channels, plane, [=](int64_t first, int lanes, int64_t block) {
    int64_t i = 0;
    for (; i + 16 <= plane; i += 16) {
      uint8x16x4_t rows;
      for (int lane = 0; lane < 4; ++lane)
        rows.val[lane] = lane < lanes ? vld1q_u8(src + first + lane * plane + i) : vdupq_n_u8(filler);
      vst4q_u8(dst + block + 4 * i, rows);
    }
    for (; i < plane; ++i)
      for (int lane = 0; lane < 4; ++lane)
        dst[block + 4 * i + lane] = lane < lanes ? src[first + lane * plane + i] : filler;
  });
}

void convert_nc4hw4_to_nchw_u8(const uint8_t* src, int64_t batch, int64_t channels, int64_t height, int64_t width,
                               uint8_t* dst) {
  const int64_t plane = height * width;
  ForBlocks(batch, channels, plane, [=](int64_t first, int lanes, int64_t block) {
    int64_t i = 0;
    for (; i + 16 <= plane; i += 16) {
      const uint8x16x4_t rows = vld4q_u8(src + block + 4 * i);
      for (int lane = 0; lane < 4; ++lane)
        if (lane < lanes) vst1q_u8(dst + first + lane * plane + i, rows.val[lane]);
    }
    for (; i < plane; ++i)
      for (int lane = 0; lane < lanes; ++lane) dst[first + lane * plane + i] = src[block + 4 * i + lane];
  });
}

uint8_t saturate_round_u8(float value) { return base::RoundSaturate<uint8_t>(value); }

uint8_t clamp_to_bits_u8(int32_t value, int32_t bits) {
  return static_cast<uint8_t>(std::clamp<int64_t>(value, 0, LargestCode(bits)));
}

uint8_t round_clamp_to_bits_u8(int32_t bits, float value) {
  return clamp_to_bits_u8(base::RoundSaturate<int32_t>(value), bits);
}

int64_t rounding_shift_right(int64_t value, uint8_t shift) {
  if (shift == 0) return value;
  const int64_t halves = value >> std::min(shift - 1, 63);
  return (halves >> 1) + (halves & 1);
}

void float_to_fixed_bits(uint32_t* mantissa, uint8_t* shift, int32_t bits, float multiplier) {
  *mantissa = *shift = 0;
  if (!std::isfinite(multiplier) || multiplier < 1e-10) return;
  int exponent;
  const float fraction = std::frexp(multiplier, &exponent);
  *mantissa = base::Saturate<uint32_t>(std::ldexp(fraction, bits - 1));
  *shift = static_cast<uint8_t>(bits - 1 - exponent);
}

void float_to_fixed_q31(uint32_t* mantissa, uint8_t* shift, float multiplier) {
  float_to_fixed_bits(mantissa, shift, 32, multiplier);
}

void float_to_fixed_q15(uint16_t* mantissa, uint8_t* shift, float multiplier) {
  uint32_t wide;
  float_to_fixed_bits(&wide, shift, 16, multiplier);
  *mantissa = static_cast<uint16_t>(wide);
}

double get_time_seconds() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

}  // namespace oplib
