// Perspective warps of image views, and the face crops.
#pragma once

#include <cstdint>
#include <type_traits>

#include "image/sdk_framework/geometry.h"
#include "image/sdk_framework/image_view.h"

namespace imgbase {

// What output pixels get whose position lies outside the source, or on its last row or column.
enum WarpBorder : int32_t {
  kWarpZero = 0,
  kWarpConstant = 1,
  kWarpReplicate = 2,  // only for bilinear sampling; else like kWarpZero
};

// Fills all of dst, the gaps between its rows with 0. M maps pixels of dst to positions in src, (x, y) being the middle
// of pixel (x, y). Without a border value bytes become 127 (alpha 255) and other numbers 0. Positions up to one pixel
// before the first row or column extrapolate.
//
// Exist for gray bytes and the four colour orders without leading alpha, and the bilinear form also from bytes to
// floats, between floats, and between 16-bit images.
template <class Tin, class Tout = Tin>
void WarpPerspectiveBilinear(const CImageRef<Tin>& src, CImageRef<Tout>& dst, const float* M, int border_mode,
                             const std::type_identity_t<Tout>* border_value = nullptr);
template <class T>
void WarpPerspectiveNearest(const CImageRef<T>& src, CImageRef<T>& dst, const float* M, int border_mode,
                            const std::type_identity_t<T>* border_value = nullptr);

struct FaceBox {
  int32_t left, top, width, height;
};

// Stretches the box over all of an image of width x height, turned clockwise by 0, 90, 180 or 270 degrees. Sides below
// 1 count as 1.
CropTransformPair CropRectTransform(const FaceBox& box, int width, int height, int angle);
template <class T>
void WarpCropRect(const CImageRef<T>& src, CImageRef<T>& dst, const FaceBox& box, bool bilinear,
                  CropTransformPair* transform, int angle);

}  // namespace imgbase
