// Clean-up of segmentation masks: 0 is background, everything else foreground.
#pragma once

#include <cstdint>
#include <vector>

#include "image/sdk_framework/geometry.h"
#include "image/sdk_framework/image_view.h"

namespace imgbase {

// Closes small gaps, drops the regions that enclose less than a quarter of what the largest one does, and fills the
// others solid. Prints the areas to standard output.
void cleanMaskRegions(CImageRef<uint8_t>& mask);

// Every pixel with a value above 100 at most two steps away becomes 255.
void dilateMaskDiamond(CImageRef<uint8_t>& mask);

// Twice the area, negative when the points go round counter-clockwise on the screen.
int32_t polygonAreaTwice(const std::vector<Point_<int32_t>>& points);

}  // namespace imgbase
