/*
 * Applies a function to every element of tensors whose channels are stored in blocks of four, with
 * NEON. The routines at the end pick a walk and pass it a small function: MapVectors and MapSums
 * work on whole vectors, MapLanes calls scalar code lane by lane, and MapPairs combines two
 * tensors and repeats extents of 1. The vector walks compute padding lanes like real ones, while
 * MapLanes sets them to 0. No state outlives a call, and the caller provides an output of matching
 * size.
 */
#include "network/runtime/kernels/elementwise.h"

#include <arm_neon.h>

#include <cmath>

#include "network/kernels/exp.h"

namespace vrk {
namespace {

// Channels round up to whole blocks: 1 x 6 x 2 x 3 has 2 blocks of 6 pixels, so 12 vectors. The
// first factor is widened, so the whole product is formed in 64 bits.
int64_t Vectors(int n, int c, int h, int w) { return int64_t{n} * ((c + 3) / 4) * h * w; }

// out[i] = value(i), in vectors. The loads of a step come before its stores.
template <class F>
void ForEachVector(int64_t vectors, float* out, F value) {
  int64_t i = 0;
  for (; i + 4 <= vectors; i += 4) {
    // All four results exist before the first store, so `out` may be the input itself.
    const float32x4_t four[] = {value(i), value(i + 1), value(i + 2), value(i + 3)};
    for (int j = 0; j < 4; ++j) vst1q_f32(out + 4 * (i + j), four[j]);
  }
  for (; i < vectors; ++i) vst1q_f32(out + 4 * i, value(i));
}

template <class F>
void MapVectors(const float* in, int64_t vectors, float* out, F f) {
  ForEachVector(vectors, out, [=](int64_t i) { return f(vld1q_f32(in + 4 * i)); });
}

template <class F>
void MapSums(const float* a, const float* b, int64_t vectors, float* out, F f) {
  // Without a second tensor the function sees `a` alone, and `b` is never dereferenced.
  if (!b) return MapVectors(a, vectors, out, f);
  ForEachVector(vectors, out, [=](int64_t i) { return f(vaddq_f32(vld1q_f32(a + 4 * i), vld1q_f32(b + 4 * i))); });
}

// For functions that take long: one call for each real channel, 0 in the padding lanes.
template <class F>
void MapLanes(const float* in, int n, int c, int h, int w, float* out, F f) {
  for (int image = 0; image < n; ++image)
    for (int first = 0; first < c; first += 4) {
      const int lanes = std::min(c - first, 4);
      // Both pointers move by a whole vector even in a partly filled block. With c = 6 the second
      // block has 2 real lanes; the other two become 0 without a call, so a logarithm of padding
      // can't leave an infinity there.
      for (int64_t p = 0; p < int64_t{h} * w; ++p, in += 4, out += 4)
        for (int lane = 0; lane < 4; ++lane) out[lane] = lane < lanes ? f(in[lane]) : 0;
    }
}

float32x4_t Positive(float32x4_t x) { return vmaxq_f32(x, vdupq_n_f32(0)); }
float32x4_t Negative(float32x4_t x) { return vminq_f32(x, vdupq_n_f32(0)); }
// The comparison is strict, so 0 and NaN take the product too and stay 0 and NaN for a finite
// slope. With slope 0.25, -2 becomes -0.5.
float32x4_t Leaky(float32x4_t x, float32x4_t slope) { return vbslq_f32(vcgtzq_f32(x), x, vmulq_f32(x, slope)); }

// Each axis of an operand runs along, or stays at position 0 where its extent is 1 and the result's is not.
template <class F>
void MapPairs(const float* a, const Dims& a_dims, const float* b, const Dims& b_dims, float* out, F f) {
  // With equal extents nothing is repeated, so both tensors can be read straight through as one
  // run of vectors.
  if (a_dims == b_dims) {
    const auto [n, c, h, w] = a_dims;
    ForEachVector(Vectors(n, c, h, w), out, [=](int64_t i) { return f(vld1q_f32(a + 4 * i), vld1q_f32(b + 4 * i)); });
    return;
  }
  Dims extents;
  for (int axis = 0; axis < 4; ++axis) extents[axis] = std::max(a_dims[axis], b_dims[axis]);
  struct Operand {
    const float* data;
    Dims steps;        // in vectors, from one position of an axis to the next
    bool one_channel;  // for all lanes

    Operand(const float* data, const Dims& dims, const Dims& extents) : data(data) {
      // Differs from the result only when this operand has 1 channel and the other has more. If
      // both have 1, vectors are loaded as they are.
      one_channel = dims[1] != extents[1];
      int64_t step = 1;
      // Runs from the innermost axis outwards, so `step` is the number of vectors that one
      // position of the axis spans. For 1 x 8 x 1 x 1 against 1 x 8 x 2 x 3 the steps become 2, 1,
      // 0, 0: every pixel of block 1 reads vector 1.
      for (int axis = 3; axis >= 0; --axis) {
        steps[axis] = dims[axis] == extents[axis] ? step : 0;
        // The channel axis counts blocks, not channels, because a vector already holds four of
        // them.
        step *= axis == 1 ? (dims[1] + 3) / 4 : dims[axis];
      }
    }
    float32x4_t At(int64_t n, int64_t block, int64_t y, int64_t x) const {
      const float* pixel = data + 4 * (n * steps[0] + block * steps[1] + y * steps[2] + x * steps[3]);
      // A single channel stands in lane 0 with padding behind it, so its value is copied to all
      // lanes.
      return one_channel ? vdupq_n_f32(*pixel) : vld1q_f32(pixel);
    }
  };
  const Operand first(a, a_dims, extents), second(b, b_dims, extents);
  // The loops follow the memory order of the result, which is why `out` simply advances. The first
  // operand stays the first argument of `f`, as subtraction needs.
  for (int64_t n = 0; n < extents[0]; ++n)
    for (int64_t block = 0; block < (extents[1] + 3) / 4; ++block)
      for (int64_t y = 0; y < extents[2]; ++y)
        for (int64_t x = 0; x < extents[3]; ++x, out += 4)
          vst1q_f32(out, f(first.At(n, block, y, x), second.At(n, block, y, x)));
}

}  // namespace

void ReluNc4hw4(const float* in, int n, int c, int h, int w, float* out, const float* more) {
  MapSums(in, more, Vectors(n, c, h, w), out, Positive);
}

void Relu6Nc4hw4(const float* in, int n, int c, int h, int w, float* out, float slope) {
  MapVectors(in, Vectors(n, c, h, w), out, [=](float32x4_t x) {
    const float32x4_t clipped = vminq_f32(Positive(x), vdupq_n_f32(6));
    // Negative(x) is 0 for positive lanes, so the slope touches only values below 0: with slope
    // 0.1, 8 gives 6 and -2 gives -0.2. A slope of 0 skips the product, which would turn minus
    // infinity into NaN.
    return slope == 0 ? clipped : vfmaq_n_f32(clipped, Negative(x), slope);
  });
}

void PreluSharedNc4hw4(const float* in, int n, int c, int h, int w, float* out, float slope, const float* more) {
  MapSums(in, more, Vectors(n, c, h, w), out, [=](float32x4_t x) { return Leaky(x, vdupq_n_f32(slope)); });
}

void PreluChannelNc4hw4(const float* in, const float* slopes, int n, int c, int h, int w, float* out,
                        const float* more) {
  const int64_t plane = int64_t{h} * w, blocks = (c + 3) / 4;
  // `i` counts blocks across all images, and the remainder restarts the slopes with each image:
  // with c = 6 there are 2 blocks, so i = 2 uses the first four slopes again.
  for (int64_t i = 0; i < n * blocks; ++i) {
    const float32x4_t slope = vld1q_f32(slopes + i % blocks * 4);
    const int64_t at = i * 4 * plane;
    // The offset is added only to a real pointer, since MapSums tells by null that there is no
    // second tensor.
    MapSums(in + at, more ? more + at : nullptr, plane, out + at, [=](float32x4_t x) { return Leaky(x, slope); });
  }
}

void SigmoidNc4hw4(const float* in, int n, int c, int h, int w, float* out) {
  MapVectors(in, Vectors(n, c, h, w), out, [](float32x4_t x) {
    const float32x4_t one = vdupq_n_f32(1);
    const auto [fraction, exponent] = kernels::SplitExp(vnegq_f32(x));
    // Builds 2^exponent from its bits: the biased exponent of a float starts at bit 23, so 3
    // becomes 130 << 23, which is 8.0. The next line multiplies it by the fraction to get exp(-x)
    // and adds 1 in the same step.
    const int32x4_t power = vshlq_n_s32(vaddq_s32(exponent, vdupq_n_s32(127)), 23);
    return vdivq_f32(one, vfmaq_f32(one, fraction, vreinterpretq_f32_s32(power)));
  });
}

void SigmoidNchw(const float* in, int n, int c, int h, int w, float* out) {
  // Walks blocks of four lanes as well, and leaves 0 in padding, where the vector version would
  // make 0.5 of a 0.
  MapLanes(in, n, c, h, w, out, [](float x) { return 1 / (std::exp(-x) + 1); });
}

void TanhNc4hw4(const float* in, int n, int c, int h, int w, float* out) {
  MapLanes(in, n, c, h, w, out, [](float x) { return static_cast<float>(std::tanh(double{x})); });
}

void SqrtNc4hw4(const float* in, int n, int c, int h, int w, float* out) {
  MapVectors(in, Vectors(n, c, h, w), out, [](float32x4_t x) { return vsqrtq_f32(x); });
}

void ScalesForward(const float* in, int n, int c, int h, int w, float* out, float scale, float bias) {
  MapVectors(in, Vectors(n, c, h, w), out, [=](float32x4_t x) { return vfmaq_n_f32(vdupq_n_f32(bias), x, scale); });
}

void PowerNc4hw4(const float* in, int n, int c, int h, int w, float* out, float exponent, float scale, float shift) {
  MapLanes(in, n, c, h, w, out,
           [=](float x) { return static_cast<float>(std::pow(double{std::fma(scale, x, shift)}, double{exponent})); });
}

void LogNc4hw4(const float* in, int n, int c, int h, int w, float* out, float base, float scale, float shift) {
  // Turns the natural logarithm into one of the given base: for base 2 the factor is about 1.4427,
  // so an argument of 8 gives 3.
  const double factor = base > 0 ? static_cast<float>(1 / std::log(double{base})) : 1;
  MapLanes(in, n, c, h, w, out,
           [=](float x) { return static_cast<float>(std::log(double{std::fma(x, scale, shift)}) * factor); });
}

void AddNc4hw4(const float* a, const Dims& a_dims, const float* b, const Dims& b_dims, float* out) {
  MapPairs(a, a_dims, b, b_dims, out, [](float32x4_t x, float32x4_t y) { return vaddq_f32(x, y); });
}
void SubNc4hw4(const float* a, const Dims& a_dims, const float* b, const Dims& b_dims, float* out) {
  MapPairs(a, a_dims, b, b_dims, out, [](float32x4_t x, float32x4_t y) { return vsubq_f32(x, y); });
}
void MulNc4hw4(const float* a, const Dims& a_dims, const float* b, const Dims& b_dims, float* out) {
  MapPairs(a, a_dims, b, b_dims, out, [](float32x4_t x, float32x4_t y) { return vmulq_f32(x, y); });
}

}  // namespace vrk
