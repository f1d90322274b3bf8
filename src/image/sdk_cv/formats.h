// What the pixel formats are made of. A new one gets a row here, and its place in the lists of what each engine can
// resize, move, blur and convert: the tables at the end of fast_engine.cpp, internal_geometry.cpp, internal_colour.cpp
// and portable_engine.cpp.
#pragma once

#include <array>

#include "cv_face.h"
#include "image/sdk_cv/types.h"

namespace sdk_cv {

enum class PixelLayout {
  kNone,
  kInterleaved,
  kPlanar,       // one plane per channel
  kSubsampled,   // 4:2:0: luma rows, then chroma
  kPackedPairs,  // 4:2:2: one 16-bit element per pixel
};

struct FormatInfo {
  PixelFormat format;  // its own place in the table
  int channels;
  ElementType element;
  PixelLayout layout;
  PixelFormat as_float;  // the same image in floats, as normalising gives it; there is none for BGRF and RGBF
  PixelFormat as_bytes;  // a float image in bytes
  int c_format;          // cv_pixel_format, or -1
};

inline constexpr auto kFormats = [] {
  constexpr auto u8 = ELEMENT_TYPE_UINT8, u16 = ELEMENT_TYPE_UINT16, f32 = ELEMENT_TYPE_FLOAT;
  constexpr auto none = PIX_FMT_NONE;
  using enum PixelLayout;
  return std::to_array<FormatInfo>({
      {PIX_FMT_NONE, 0, ELEMENT_TYPE_NONE, kNone, none, none, -1},
      {PIX_FMT_GRAY8, 1, u8, kInterleaved, PIX_FMT_GRAYF32, none, CV_PIX_FMT_GRAY8},
      {PIX_FMT_GRAY16, 1, u16, kInterleaved, none, none, CV_PIX_FMT_GRAY16},
      {PIX_FMT_GRAYF32, 1, f32, kInterleaved, PIX_FMT_GRAYF32, PIX_FMT_GRAY8, CV_PIX_FMT_GRAYF32},
      {PIX_FMT_BGR24, 3, u8, kInterleaved, PIX_FMT_BGRF, none, CV_PIX_FMT_BGR888},
      {PIX_FMT_RGB24, 3, u8, kInterleaved, PIX_FMT_RGBF, none, CV_PIX_FMT_RGB888},
      {PIX_FMT_ARGB, 4, u8, kInterleaved, none, none, -1},
      {PIX_FMT_RGBA, 4, u8, kInterleaved, none, none, CV_PIX_FMT_RGBA8888},
      {PIX_FMT_ABGR, 4, u8, kInterleaved, none, none, CV_PIX_FMT_ABGR8888},
      {PIX_FMT_BGRA, 4, u8, kInterleaved, none, none, CV_PIX_FMT_BGRA8888},
      {PIX_FMT_RGB565, 1, u16, kInterleaved, none, none, CV_PIX_FMT_RGB565},
      {PIX_FMT_BGRF, 3, f32, kInterleaved, none, PIX_FMT_BGR24, -1},
      {PIX_FMT_RGBF, 3, f32, kInterleaved, none, PIX_FMT_RGB24, -1},
      {PIX_FMT_BGRP24, 3, u8, kPlanar, PIX_FMT_BGRPF, none, -1},
      {PIX_FMT_RGBP24, 3, u8, kPlanar, PIX_FMT_RGBPF, none, -1},
      {PIX_FMT_BGRPF, 3, f32, kPlanar, PIX_FMT_BGRPF, PIX_FMT_BGRP24, -1},
      {PIX_FMT_RGBPF, 3, f32, kPlanar, PIX_FMT_RGBPF, PIX_FMT_RGBP24, -1},
      {PIX_FMT_YUV420P, 1, u8, kSubsampled, none, none, CV_PIX_FMT_YUV420P},
      {PIX_FMT_NV12, 1, u8, kSubsampled, none, none, CV_PIX_FMT_NV12},
      {PIX_FMT_NV21, 1, u8, kSubsampled, none, none, CV_PIX_FMT_NV21},
      {PIX_FMT_YUYV, 1, u16, kPackedPairs, none, none, CV_PIX_FMT_YUYV},
      {PIX_FMT_UYVY, 1, u16, kPackedPairs, none, none, CV_PIX_FMT_UYVY},
  });
}();

// PIX_FMT_NONE and unknown values give a row without channels.
constexpr const FormatInfo& InfoOf(PixelFormat format) {
  return kFormats[static_cast<size_t>(format) < kFormats.size() ? format : PIX_FMT_NONE];
}

// Bytes from pixel to pixel, in a plane of the planar formats.
constexpr int PixelSize(PixelFormat format) {
  const FormatInfo& info = InfoOf(format);
  return ElementSize(info.element) * (info.layout == PixelLayout::kPlanar ? 1 : info.channels);
}

}  // namespace sdk_cv
