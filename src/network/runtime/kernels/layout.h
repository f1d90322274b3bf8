// Conversions between the layouts of tensors: NCHW, NC4HW4, NHWC4 (pixels of all channels, padded to 4) and 8-bit codes
// in NCHW or NC8HW8. Source and destination do not overlap.
#pragma once

#include <cstdint>

namespace vrk {

void NchwToNc4hw4(const float* in, int n, int c, int h, int w, float* out);  // padding lanes become 0
void Nc4hw4ToNchw(const float* in, int n, int c, int h, int w, float* out);
void Nc4hw4ToNhwc4(const float* in, int n, int c, int h, int w, float* out);
void Nhwc4ToNc4hw4(const float* in, int n, int c, int h, int w, float* out);

// code = (x - minimum) / scale, rounded and limited to 0 .. 2^bits - 1. Padding lanes hold the zero point.
void QuantizeNchw(const float* in, int n, int c, int h, int w, uint32_t zero_point, int bits, uint8_t* out, float scale,
                  float minimum);
void QuantizeNchwToNc8hw8(const float* in, int n, int c, int h, int w, uint32_t zero_point, int bits, uint8_t* out,
                          float scale, float minimum);
void DequantizeNc8hw8ToNchw(const uint8_t* in, int n, int c, int h, int w, uint32_t zero_point, float* out, float scale,
                            float minimum);

}  // namespace vrk
