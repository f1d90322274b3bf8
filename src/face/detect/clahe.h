// Brightens a dark 8-bit image: contrast limited adaptive histogram equalisation.
#pragma once

#include <cstdint>

namespace kvsdk::detection {

// Every tile of the grid gets a mapping of its gray values by its own histogram, and pixels between the centres of
// tiles blend the mappings around them. The values stay between the darkest and the brightest of the image.
struct Clahe {
  uint32_t regions_x = 8, regions_y = 8;
  uint32_t bins = 256;   // 0 means 128
  float clip_limit = 2;  // how far a bin may exceed the mean; 1 leaves the image as it is, 0 or less allows anything

  // Rows are packed. Pixels right of the last whole tile and below it stay, and so does an image whose tiles would be
  // less than 2 x 2 pixels. Returns 0.
  int Apply(uint8_t* image, uint32_t width, uint32_t height);
};

}  // namespace kvsdk::detection
