// Copies of planes with a border, as they are or four of them interleaved.
#pragma once

#include <cstdint>

#include "network/oplib/context.h"

namespace oplib {

// Rows y to y + rows - 1 and columns x to x + cols - 1 of 1 to 4 consecutive planes become pixels of four lanes, one
// lane for each plane. Pixels beyond the planes hold `border`; in the others, lanes without a plane hold 0.
void JoinWindow(const float* planes, int count, int64_t height, int64_t width, int64_t y, int64_t x, int64_t rows,
                int64_t cols, float border, float* pixels);

// The way back: 1 to 4 consecutive planes are filled from the top left of pixels whose rows are `cols` long.
void SplitWindow(const float* pixels, int64_t cols, int count, int64_t height, int64_t width, float* planes);

// Borders of zeros; a negative one cuts. The two functions differ in the order of top and bottom.
void pad_planes_zero(const float* src, int64_t height, int64_t width, int64_t planes, int64_t left, int64_t right,
                     int64_t bottom, int64_t top, float* dst);
void zero_pad_planes(const float* src, int64_t height, int64_t width, int64_t planes, int64_t left, int64_t right,
                     int64_t top, int64_t bottom, float* dst);
void pad_planes_zero_parallel(const OpContext& context, const float* src, int64_t height, int64_t width, int64_t planes,
                              int64_t left, int64_t right, int64_t bottom, int64_t top, float* dst);

}  // namespace oplib
