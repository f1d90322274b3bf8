// What the sources of the colour kernels share.
#pragma once

#include <type_traits>

#include "image/fastcv/colour.h"
#include "image/imgcore/pixel.h"

namespace QMT::fastcv {

using u8 = unsigned char;

// With three channels or, with alpha behind them, four.
template <int C>
using BgrOf = std::conditional_t<C == 3, imgcore::Bgr, imgcore::Bgra>;
template <int C>
using RgbOf = std::conditional_t<C == 3, imgcore::Rgb, imgcore::Rgba>;

}  // namespace QMT::fastcv

// Makes a kernel for images of bytes, and for images of floats.
#define BYTES_AND_FLOATS(kernel, Cin, Cout)               \
  template ImageKernel<u8, u8> kernel<u8, Cin, u8, Cout>; \
  template ImageKernel<float, float> kernel<float, Cin, float, Cout>;
