#include "base/half.h"

#include <arm_neon.h>

#include <cstring>

void fp32_to_fp16(uint64_t count, const float* src, uint16_t* dst) {
  for (uint64_t i = 0; i < count; i += 8) {
    const float16x4_t low = vcvt_f16_f32(vld1q_f32(src + i));
    const float16x8_t all = vcvt_high_f16_f32(low, vld1q_f32(src + i + 4));
    vst1q_u16(dst + i, vreinterpretq_u16_f16(all));
  }
}

void fp16_to_fp32(uint64_t count, const uint16_t* src, float* dst) {
  for (uint64_t i = 0; i < count; i += 8) {
    const float16x8_t all = vreinterpretq_f16_u16(vld1q_u16(src + i));
    vst1q_f32(dst + i, vcvt_f32_f16(vget_low_f16(all)));
    vst1q_f32(dst + i + 4, vcvt_high_f32_f16(all));
  }
}

namespace {

// Whole groups of eight, then the rest through a zero-filled group.
template <class In, class Out>
void ConvertAny(void (*convert)(uint64_t, const In*, Out*), const In* src, Out* dst, uint64_t count) {
  const uint64_t whole = count / 8 * 8, rest = count - whole;
  if (whole) convert(whole, src, dst);
  if (!rest) return;
  In in[8] = {};
  Out out[8];
  std::memcpy(in, src + whole, rest * sizeof(In));
  convert(8, in, out);
  std::memcpy(dst + whole, out, rest * sizeof(Out));
}

}  // namespace

void convert_fp32_to_fp16(const float* src, uint16_t* dst, uint64_t count) {
  ConvertAny(fp32_to_fp16, src, dst, count);
}
void convert_fp16_to_fp32(const uint16_t* src, float* dst, uint64_t count) {
  ConvertAny(fp16_to_fp32, src, dst, count);
}
