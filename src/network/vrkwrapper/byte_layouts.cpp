/*
 * Copies a tensor element by element between two memory orders by pairing their index formulas.
 * Each order is a struct whose Index turns a place into an offset; Reorder walks the places of the
 * target and asks one struct where to read and the other where to write. The exported functions
 * pick the pair, except the two between Nchw and Nc4hw4, which go to the operator library.
 */
#include "network/vrkwrapper/byte_layouts.h"

#include "base/numeric.h"
#include "network/oplib/quantise.h"

namespace qmt::vrkwrapper {
namespace {

// A shape, or a place in it.
struct Nchw {
  int64_t n, c, h, w;
};

template <int kChannels>
struct Grouped {
  static constexpr int64_t kLanes = kChannels;
  // A partly filled last group still takes a whole plane, hence the rounding. With four lanes,
  // C=6, H=2 and W=3, the place c=5, h=1, w=2 of the first image is in group 1, at ((1 * 2 + 1) *
  // 3 + 2) * 4 + 1 = 45.
  static int64_t Index(Nchw shape, Nchw at) {
    const int64_t group = at.n * (base::RoundUp(shape.c, kLanes) / kLanes) + at.c / kLanes;
    return ((group * shape.h + at.h) * shape.w + at.w) * kLanes + at.c % kLanes;
  }
};
using Plain = Grouped<1>;

struct Reversed {
  static constexpr int64_t kLanes = 1;
  static int64_t Index(Nchw shape, Nchw at) { return at.n + shape.n * (at.c + shape.c * (at.h + shape.h * at.w)); }
};

// The channel loop runs to the target's rounded count so that padding lanes are written too, and
// the test on at.c keeps them from being read in the source. `src` and `dst` must not overlap.
template <class From, class To, class T>
void Reorder(const T* src, Nchw shape, T* dst, T fill = 0) {
  Nchw at;
  for (at.n = 0; at.n < shape.n; ++at.n)
    for (at.c = 0; at.c < base::RoundUp(shape.c, To::kLanes); ++at.c)
      for (at.h = 0; at.h < shape.h; ++at.h)
        for (at.w = 0; at.w < shape.w; ++at.w)
          dst[To::Index(shape, at)] = at.c < shape.c ? src[From::Index(shape, at)] : fill;
}

}  // namespace

void NchwToNc4hw4U8(const uint8_t* src, int n, int c, int h, int w, uint8_t fill, uint8_t* dst) {
  oplib::convert_nchw_to_nc4hw4_u8(src, n, c, h, w, fill, dst);
}
void Nc4hw4ToNchwU8(const uint8_t* src, int n, int c, int h, int w, uint8_t* dst) {
  oplib::nc4hw4_to_nchw_u8(src, n, c, h, w, dst);
}
void NchwToNc2hw2U16(const uint16_t* src, int n, int c, int h, int w, uint16_t fill, uint16_t* dst) {
  Reorder<Plain, Grouped<2>>(src, {n, c, h, w}, dst, fill);
}
void Nc2hw2ToNchwU16(const uint16_t* src, int n, int c, int h, int w, uint16_t* dst) {
  Reorder<Grouped<2>, Plain>(src, {n, c, h, w}, dst);
}
void ReversedToNchwU8(const uint8_t* src, int n, int c, int h, int w, uint8_t* dst) {
  Reorder<Reversed, Plain>(src, {n, c, h, w}, dst);
}
void NchwToReversedU8(const uint8_t* src, int n, int c, int h, int w, uint8_t* dst) {
  Reorder<Plain, Reversed>(src, {n, c, h, w}, dst);
}
void ReversedToNc4hw4U8(const uint8_t* src, int n, int c, int h, int w, uint8_t fill, uint8_t* dst) {
  Reorder<Reversed, Grouped<4>>(src, {n, c, h, w}, dst, fill);
}
void Nc4hw4ToReversedU8(const uint8_t* src, int n, int c, int h, int w, uint8_t* dst) {
  Reorder<Grouped<4>, Reversed>(src, {n, c, h, w}, dst);
}

}  // namespace qmt::vrkwrapper
