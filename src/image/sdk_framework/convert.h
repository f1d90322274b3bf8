// Colour conversions of whole views, and between views and packed YUV buffers: luma, then chroma for every two rows and
// columns, without gaps.
//
// With a buffer, the answer is false, and nothing is written, when either side is missing or empty.
#pragma once

#include <cstdint>

#include "image/sdk_framework/image_view.h"

namespace imgbase {

using BgrView = CImageRef<Pixel_BGR_888>;
using BgraView = CImageRef<Pixel_BGRA_8888>;
using RgbaView = CImageRef<Pixel_RGBA_8888>;
using GrayView = CImageRef<uint8_t>;

// Between views. The destination is at least as large as the source, or else base::ImageError is thrown; an empty
// source is a success.
bool bgraToRgbaImage(const BgraView& src, RgbaView& dst);
bool bgraToRgbaImage(const RgbaView& src, BgraView& dst);
bool bgrToBgraImage(const BgrView& src, BgraView& dst);
bool bgraToBgrImage(const BgraView& src, BgrView& dst);
// False when a view is missing or the sizes differ.
bool grayToBgrImage(const GrayView& src, BgrView& dst);
bool grayToBgraImage(const GrayView& src, BgraView& dst);
void grayBufferToImage(const uint8_t* src, GrayView& dst);

bool bgrImageToI420(const BgrView& src, uint8_t* dst);
bool bgrImageToNV12(const BgrView& src, uint8_t* dst);
bool bgrImageToNV21(const BgrView& src, uint8_t* dst);
bool bgraImageToI420(const BgraView& src, uint8_t* dst);
bool bgraImageToNV12(const BgraView& src, uint8_t* dst);
bool bgraImageToNV21(const BgraView& src, uint8_t* dst);

bool i420ToBgrImage(const uint8_t* src, BgrView& dst);
bool nv12ToBgrImage(const uint8_t* src, BgrView& dst);
bool nv21ToBgrImage(const uint8_t* src, BgrView& dst);
bool i420ToBgraImage(const uint8_t* src, BgraView& dst);
bool nv12ToBgraImage(const uint8_t* src, BgraView& dst);
bool nv21ToBgraImage(const uint8_t* src, BgraView& dst);
bool nv12ToRgbaImage(const uint8_t* src, RgbaView& dst);
bool nv21ToRgbaImage(const uint8_t* src, RgbaView& dst);
// The chroma rows lie one width apart, also when it is odd.
void nv21ToRgbaImageDirect(const uint8_t* src, RgbaView& dst);

}  // namespace imgbase
