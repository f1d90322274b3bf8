/*
 * Copies elements to new positions without computing on them. Most routines give Rearrange a
 * function that tells for an output position where in the input its value comes from, so they
 * differ just in index arithmetic. Reshaping goes through a plain copy in scratch instead, and
 * reflection padding through CopyWindow. Routines that leave the channels of a blocked tensor in
 * place move four floats at once.
 */
#include "network/runtime/kernels/movement.h"

#include "network/kernels/window.h"
#include "network/runtime/kernels/layout.h"

namespace vrk {
namespace {

// out(n, c, y, x) = in(source(n, c, y, x)). With kFloats 4 whole pixels of a blocked tensor move, whose channels stay.
template <int kFloats = 1, class Source>
void Rearrange(const RuntimeTensor& in, const RuntimeTensor& out, Source source) {
  const auto [out_n, out_c, out_h, out_w] = out.dims;
  for (int64_t n = 0; n < out_n; ++n)
    for (int64_t c = 0; c < out_c; c += kFloats)
      for (int64_t y = 0; y < out_h; ++y)
        for (int64_t x = 0; x < out_w; ++x) {
          const auto [from_n, from_c, from_y, from_x] = source(n, c, y, x);
          std::copy_n(in.Data() + in.Offset(from_n, from_c, from_y, from_x), kFloats,
                      out.Data() + out.Offset(n, c, y, x));
        }
}

template <int kFloats>
void MirrorPixels(const RuntimeTensor& in, const RuntimeTensor& out) {
  Rearrange<kFloats>(in, out, [last = in.dims[3] - 1](int64_t n, int64_t c, int64_t y, int64_t x) {
    return Dims{n, c, y, last - x};
  });
}

}  // namespace

void TransposeNc4hw4(const TransposeWords& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  Rearrange(in, out, [&](int64_t n, int64_t c, int64_t y, int64_t x) {
    const auto& order = words.order;
    // Unset at first: a valid order is a permutation, so the four lines below fill all axes. With
    // order {0, 2, 3, 1}, c becomes the input row, y its column and x its channel.
    Dims from;
    from[order[0]] = n;
    from[order[1]] = c;
    from[order[2]] = y;
    from[order[3]] = x;
    return from;
  });
}

Dims ReshapeWords::Shape(const Dims& in) const {
  Dims out;
  int64_t count = 1, known = 1;
  for (int axis = 0; axis < 4; ++axis) {
    count *= in[axis];
    out[axis] = extents[axis] == 0 ? in[axis] : extents[axis];
    if (out[axis] > 0) known *= out[axis];
    // Tested after each factor, so that large extents cannot pile up in the product.
    if (known > kMaxElements) return {};
  }
  for (int64_t& extent : out)
    if (extent < 0) {
      // An input of (1, 6, 4, 5) has 120 elements. Extents {0, -1, 8, 0} give known = 40 and 120 /
      // 40 = 3, which fits; {0, -1, 7, 0} give 120 / 35 = 3, but 3 * 35 = 105 is not 120, so the
      // shape is refused below.
      extent = count / known;
      known *= extent;
    }
  return known == count ? out : Dims{};
}

void ReshapeNc4hw4(const ReshapeWords&, const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) {
  const auto [n, c, h, w] = in.dims;
  const auto [out_n, out_c, out_h, out_w] = out.dims;
  if (n == out_n && c == out_c) {  // then the blocks are the same as well
    std::copy_n(in.Data(), in.PaddedElements(), out.Data());
    return;
  }
  // N, C, H, W is the memory order of a plain tensor, so the same scratch can be read back with
  // the new extents.
  Nc4hw4ToNchw(in.Data(), n, c, h, w, scratch);
  NchwToNc4hw4(scratch, out_n, out_c, out_h, out_w, out.Data());
}

void TileForward(const TileWords& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  const auto source = [&, axis = words.axis](int64_t n, int64_t c, int64_t y, int64_t x) {
    Dims from{n, c, y, x};
    from[axis] %= in.dims[axis];
    return from;
  };
  // Repeated channels can change lanes: with 6 input channels, output channel 6 is in lane 2 but
  // comes from lane 0. Along the other axes whole blocks stay together.
  words.axis == 1 ? Rearrange(in, out, source) : Rearrange<4>(in, out, source);
}

template <>
void SubpixelForward(const SubpixelDown& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  Rearrange(in, out, [s = int64_t{words.side}](int64_t n, int64_t c, int64_t y, int64_t x) {
    // With a side of 2, output (c 7, y 1, x 3) comes from channel 1, row 1 * 2 + 1 = 3, column 3 *
    // 2 + 1 = 7.
    return Dims{n, c / (s * s), y * s + c % (s * s) / s, x * s + c % s};
  });
}

template <>
void SubpixelForward(const SubpixelUp& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  Rearrange(in, out, [s = int64_t{words.side}](int64_t n, int64_t c, int64_t y, int64_t x) {
    // The inverse of SubpixelDown: with a side of 2, output (c 1, y 3, x 7) comes from channel (1
    // * 2 + 1) * 2 + 1 = 7, row 1, column 3.
    return Dims{n, (c * s + y % s) * s + x % s, y / s, x / s};
  });
}

void ReflectionPadNc4hw4(const ReflectionPadWords& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  const auto [n, c, h, w] = in.dims;
  const int64_t out_h = out.dims[2], out_w = out.dims[3], top = words.pad_h, left = words.pad_w;
  // A plane here is a block of four channels. Shape demands pads smaller than the extents, so one
  // reflection stays inside the input: with a top of 2, output row 0 is input row 2.
  for (int64_t plane = 0; plane < n * ((c + 3) / 4); ++plane)
    kernels::CopyWindow<4, kernels::Beyond::kMirror>(in.Data() + 4 * plane * h * w, h, w, -top, -left, out_h, out_w,
                                                     out.Data() + 4 * plane * out_h * out_w);
}

void MirrorNc4hw4(const NoWords&, const RuntimeTensor& in, const RuntimeTensor& out) { MirrorPixels<4>(in, out); }
void MirrorNchw(const NoWords&, const RuntimeTensor& in, const RuntimeTensor& out) { MirrorPixels<1>(in, out); }

void NnUpsampleNc4hw4(const NnUpsampleWords& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  Rearrange<4>(in, out, [s = int64_t{words.factor}](int64_t n, int64_t c, int64_t y, int64_t x) {
    return Dims{n, c, y / s, x / s};
  });
}

}  // namespace vrk
