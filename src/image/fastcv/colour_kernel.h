// How the sources of the colour kernels write a kernel down: KERNEL(name) { ... } and a line for each instance.
#pragma once

#include <type_traits>

#include "image/imgcore/pixel.h"

#define KERNEL(name)                                  \
  template <class Tin, int Cin, class Tout, int Cout> \
  void name(int height, int width, int inStride, const Tin* in, int outStride, Tout* out)
#define INSTANCE(name, T, Cin, Cout) template void name<T, Cin, T, Cout>(int, int, int, const T*, int, T*);
#define BYTES(name, Cin, Cout) INSTANCE(name, u8, Cin, Cout)
#define BYTES_AND_FLOATS(name, Cin, Cout) BYTES(name, Cin, Cout) INSTANCE(name, float, Cin, Cout)

namespace QMT::fastcv {

using u8 = unsigned char;

// With three channels or, with alpha behind them, four.
template <int C>
using BgrOf = std::conditional_t<C == 3, imgcore::Bgr, imgcore::Bgra>;
template <int C>
using RgbOf = std::conditional_t<C == 3, imgcore::Rgb, imgcore::Rgba>;

}  // namespace QMT::fastcv
