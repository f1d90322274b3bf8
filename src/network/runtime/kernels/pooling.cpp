/*
 * Takes the largest or mean value of windows, four channels at a time. The dispatching routines
 * choose between a pool over the whole plane, one with side and stride fixed at 2, and one for any
 * extents; 3 by 3 windows have entry points of their own. Pool walks the output rows, hands the
 * run of windows that lie wholly inside the plane to WholeWindows, and takes those cut by an edge
 * singly. The operation is a template parameter with a start value, a step for each pixel and a
 * final step.
 */
#include "network/runtime/kernels/pooling.h"

#include <arm_neon.h>

#include <cmath>
#include <limits>

#include "network/kernels/window.h"

namespace vrk {
namespace {

// How a window becomes a value. `scale` is one divided by the number of its pixels.
struct Max {
  static constexpr float kEmpty = std::numeric_limits<float>::lowest();
  // A not-a-number in the window reaches the result, since vmaxq_f32 returns it whichever operand
  // holds it.
  static float32x4_t Add(float32x4_t sum, float32x4_t x, float) { return vmaxq_f32(x, sum); }
  static float32x4_t Finish(float32x4_t sum, float) { return sum; }
};
struct Mean {
  static constexpr float kEmpty = 0;
  static float32x4_t Add(float32x4_t sum, float32x4_t x, float) { return vaddq_f32(sum, x); }
  static float32x4_t Finish(float32x4_t sum, float scale) { return vmulq_n_f32(sum, scale); }
};
// Scales each pixel while adding it, with one rounding for both, so the last bits can differ from
// those of Mean. Finish has nothing left to do.
struct MeanOfProducts {
  static constexpr float kEmpty = 0;
  static float32x4_t Add(float32x4_t sum, float32x4_t x, float scale) { return vfmaq_n_f32(sum, x, scale); }
  static float32x4_t Finish(float32x4_t sum, float) { return sum; }
};

// Windows side by side. A side of 0 stands for any extents.
template <class Op, int kSide, int kWindows>
[[gnu::always_inline]] inline void Windows(const float* first, int64_t rows, int64_t cols, int64_t width,
                                           int64_t stride, float scale, float* out) {
  // A fixed side turns the loop bounds into constants.
  if (kSide) rows = cols = kSide;
  float32x4_t sum[kWindows];
  // The start decides what a maximum gives for a window of nothing but minus infinity: minus
  // infinity with a fixed side, the lowest finite float with any extents.
  for (float32x4_t& s : sum) s = vdupq_n_f32(kSide && Op::kEmpty < 0 ? -INFINITY : Op::kEmpty);
  for (int64_t y = 0; y < rows; ++y, first += 4 * width) {
    // pixel(i) is the pixel at this place in window i, which lies i * stride pixels to the right
    // of window 0.
    const auto add = [&](int64_t, auto pixel) {
      for (int i = 0; i < kWindows; ++i) sum[i] = Op::Add(sum[i], pixel(i), scale);
    };
    if (kWindows > 1 && stride == 1)
      kernels::Slide<kWindows>(first, cols, add);
    else
      for (int64_t x = 0; x < cols; ++x) add(x, [&](int i) { return vld1q_f32(first + 4 * (x + i * stride)); });
  }
  for (int i = 0; i < kWindows; ++i) vst1q_f32(out + 4 * i, Op::Finish(sum[i], scale));
}

// `count` windows side by side that lie inside the plane.
template <class Op, int kSide>
void WholeWindows(const PoolWords& s, const float* first, int64_t width, int64_t count, float* out) {
  const int64_t rows = s.window_h, cols = s.window_w, stride = kSide == 2 ? 2 : s.stride_w;
  const float scale = 1.0f / static_cast<float>(rows * cols);
  // Four windows further on is 4 * stride pixels of four floats: with a stride of 2, 32 floats.
  for (; count >= 4; count -= 4, first += 16 * stride, out += 16)
    Windows<Op, kSide, 4>(first, rows, cols, width, stride, scale, out);
  for (; count > 0; --count, first += 4 * stride, out += 4)
    Windows<Op, kSide, 1>(first, rows, cols, width, stride, scale, out);
}

// A side of 2 stands for a stride of 2 as well.
template <class Op, int kSide, bool kPaddingCounts = false>
void Pool(const PoolWords& s, const RuntimeTensor& input, const RuntimeTensor& output) {
  const auto [n, c, h, w] = input.dims;
  const auto [out_n, out_c, out_h, out_w] = output.dims;
  // The output columns whose windows need no clipping. A width of 7, window 3, pad 1 and stride 2
  // give starts -1, 1, 3 and 5, of which 1 and 3 are among the possible starts 0 to 4: begin is 1
  // and count 2. A window wider than the plane has no such start, hence the 0.
  const kernels::Inside whole(-s.pad_w, s.stride_w, out_w, std::max<int64_t>(w - s.window_w + 1, 0));
  const float* in = input.Data();
  float* out = output.Data();
  for (int64_t block = 0; block < n * ((c + 3) / 4); ++block, in += 4 * h * w)
    for (int64_t y = 0; y < out_h; ++y, out += 4 * out_w) {
      const kernels::PoolRange rows(s.window_h, s.stride_h, s.pad_h, y, h);
      for (int64_t x = 0; x < out_w; ++x) {
        const kernels::PoolRange cols(s.window_w, s.stride_w, s.pad_w, x, w);
        const float* first = in + 4 * (rows.begin * w + cols.begin);
        if (rows.Length() == s.window_h && x == whole.begin && whole.count > 0) {
          WholeWindows<Op, kSide>(s, first, w, whole.count, out + 4 * x);
          // The loop adds the last one itself.
          x += whole.count - 1;
        } else if (rows.Length() < 1 || cols.Length() < 1) {
          vst1q_f32(out + 4 * x, vdupq_n_f32(Op::kEmpty));
        } else {
          // The corner window of a 3 by 3 pool with a pad of 1 holds 4 pixels of the plane: their
          // sum is divided by 4, or by 9 when padding counts.
          const int64_t pixels = kPaddingCounts ? rows.padded * cols.padded : rows.Length() * cols.Length();
          // The extents are those left after clipping, so even a pool of a fixed side takes the
          // general form here. The stride of 0 is not used, as there is just one window.
          Windows<Op, 0, 1>(first, rows.Length(), cols.Length(), w, 0, 1.0f / static_cast<float>(pixels), out + 4 * x);
        }
      }
    }
}

constexpr auto PoolMaxNaive = Pool<Max, 0>, PoolMaxF2S2 = Pool<Max, 2>;
constexpr auto PoolMeanExcludeNaive = Pool<Mean, 0>, PoolMeanIncludeNaive = Pool<Mean, 0, true>,
               PoolMeanF2S2 = Pool<Mean, 2>;

// The whole plane, whatever the window.
template <auto kNaive>
void Global(PoolWords words, const RuntimeTensor& in, const RuntimeTensor& out) {
  words.window_h = in.dims[2];
  words.window_w = in.dims[3];
  kNaive(words, in, out);
}
constexpr auto PoolMaxGlobal = Global<PoolMaxNaive>, PoolMeanGlobal = Global<PoolMeanExcludeNaive>;

template <auto kGlobal, auto kF2S2, auto kNaive>
void Dispatch(const PoolWords& s, const RuntimeTensor& in, const RuntimeTensor& out) {
  // Both kinds of mean share the global and the 2 by 2 routine, which leave padding out of the
  // count; so padded pools have to go to the general one.
  const bool padded = s.pad_h || s.pad_w;
  if (out.dims[2] == 1 && out.dims[3] == 1 && !padded)
    kGlobal(s, in, out);
  else if (s.window_h == 2 && s.window_w == 2 && s.stride_h == 2 && s.stride_w == 2 && !padded)
    kF2S2(s, in, out);
  else
    kNaive(s, in, out);
}

}  // namespace

Dims PoolWords::Shape(const Dims& in) const {
  const auto extent = [&](int64_t in, int64_t window, int64_t pad, int64_t stride) -> int64_t {
    // Padding on either axis is reported for both.
    return global == 1 ? 1 : kernels::PooledExtent(in, window, stride, pad, ceil == 1, pad_h || pad_w);
  };
  return {in[0], in[1], extent(in[2], window_h, pad_h, stride_h), extent(in[3], window_w, pad_w, stride_w)};
}

void PoolMaxDispatch(const PoolWords& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  Dispatch<PoolMaxGlobal, PoolMaxF2S2, PoolMaxNaive>(words, in, out);
}
void PoolMeanExcludeDispatch(const PoolWords& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  Dispatch<PoolMeanGlobal, PoolMeanF2S2, PoolMeanExcludeNaive>(words, in, out);
}
void PoolMeanIncludeDispatch(const PoolWords& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  Dispatch<PoolMeanGlobal, PoolMeanF2S2, PoolMeanIncludeNaive>(words, in, out);
}
// The words of this type are valid just for a 3 by 3 window, which is what lets the side be fixed
// in the template.
void PoolMaxF3S1(const PoolF3Words<1>& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  Pool<Max, 3>(words, in, out);
}
void PoolMaxF3S2(const PoolF3Words<2>& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  Pool<Max, 3>(words, in, out);
}
void PoolMeanExcludeF3S1(const PoolF3Words<1>& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  Pool<MeanOfProducts, 3>(words, in, out);
}

}  // namespace vrk
