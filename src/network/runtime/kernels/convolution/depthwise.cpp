/*
 * Filters each channel by itself, four channels at a time. Forward walks over images and blocks
 * and cuts leading zeros off a filter where LeadingZeros finds them. Block then asks Filter
 * whether the input plane can be read as it is or must first be copied with its border into
 * scratch, and runs the first kernel in kKernels that matches, or else DepthwiseRowsGeneric.
 * DepthwiseScratchSize relies on the same InPlace test, so the two must keep agreeing.
 */
#include "network/runtime/kernels/convolution/depthwise.h"

#include <arm_neon.h>

#include <algorithm>

#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/core_type.h"
#include "network/kernels/window.h"

namespace vrk {
namespace {

// The filter of a block of four channels, and how far its windows reach over each edge of the plane.
struct Filter {
  const float* taps;
  // The window sizes are the input rows and columns that all outputs span together. An edge above
  // zero is border to supply, one below zero is input left unread. With h 224, kernel 3, stride 2,
  // pad 1 and 112 output rows, window_rows is 225, top 1 and bottom 0.
  int64_t rows, cols, window_rows, window_cols, top, left, bottom, right;

  Filter(const ConvShape& s, const float* weights, int64_t zeros)
      : taps(weights),
        rows(s.kernel_h - zeros),
        cols(s.kernel_w - zeros),
        window_rows(int64_t{s.out_h - 1} * s.stride_h + rows),
        window_cols(int64_t{s.out_w - 1} * s.stride_w + cols),
        top(s.pad_h - zeros),
        left(s.pad_w - zeros),
        bottom(window_rows - top - s.h),
        right(window_cols - left - s.w) {}

  bool Is(const ConvShape& s, int size, int stride) const {
    return rows == size && cols == size && s.stride_h == stride && s.stride_w == stride;
  }
  // Can it run on the plane itself? The 3 x 3 kernels know a border of one pixel.
  bool InPlace(const ConvShape& s) const {
    // With no reach over an edge nothing outside the plane is read. Otherwise a negative top or
    // left forces the copy, even if the reach is one pixel.
    const int64_t reach = std::max({top, left, bottom, right});
    return reach <= 0 || (reach == 1 && std::min(top, left) >= 0 && (Is(s, 3, 2) || (Is(s, 3, 1) && s.out_h > 1)));
  }
};

// A 3 x 3 filter at stride 2 with less border above and left than below and right comes as a larger one that begins
// with rows and columns of zeros. How many?
int64_t LeadingZeros(const ConvShape& s, const float* taps) {
  // A 5 x 5 filter has 2 zeros to confirm: rows 0 and 1 entirely, then the first two taps of the
  // other rows. All four channels of the block must agree, because they run as one filter.
  const int64_t size = s.kernel_h, zeros = size - 3;
  if (s.kernel_w != size || zeros < 1 || zeros > 2 || s.stride_h != 2 || s.stride_w != 2) return 0;
  for (int64_t row = 0; row < size; ++row, taps += 4 * size)
    if (std::any_of(taps, taps + 4 * (row < zeros ? size : zeros), [](float tap) { return tap != 0; })) return 0;
  return zeros;
}

// Any filter, on a plane that holds its border.
template <bool kRelu>
void DepthwiseRowsGeneric(const ConvShape& s, const float* in, int64_t in_width, const float* taps, const float* bias,
                          float* out) {
  const auto pixels = [&]<int kCols>(const float* window) {
    float32x4_t sum[kCols];
    for (float32x4_t& v : sum) v = vld1q_f32(bias);
    const float* tap = taps;
    for (int64_t ky = 0; ky < s.kernel_h; ++ky, window += 4 * in_width) {
      const auto add = [&](int64_t kx, auto pixel) {
        const float32x4_t weight = vld1q_f32(tap + 4 * kx);
        for (int i = 0; i < kCols; ++i) sum[i] = vfmaq_f32(sum[i], weight, pixel(i));
      };
      // At stride 1 neighbouring outputs share most of their input pixels, which Slide can make
      // use of. Other strides load each pixel separately.
      if (kCols > 1 && s.stride_w == 1)
        kernels::Slide<kCols>(window, s.kernel_w, add);
      else
        for (int64_t kx = 0; kx < s.kernel_w; ++kx)
          add(kx, [&](int i) { return vld1q_f32(window + 4 * (kx + int64_t{i} * s.stride_w)); });
      tap += 4 * s.kernel_w;
    }
    for (int i = 0; i < kCols; ++i, out += 4) vst1q_f32(out, kRelu ? vmaxq_f32(sum[i], vdupq_n_f32(0)) : sum[i]);
  };
  for (int64_t y = 0; y < s.out_h; ++y) {
    const float* row = in + 4 * y * s.stride_h * in_width;
    int64_t x = 0;
    // 19 columns are done as two runs of 8 and three single ones.
    for (; x + 8 <= s.out_w; x += 8) pixels.template operator()<8>(row + 4 * x * s.stride_w);
    for (; x < s.out_w; ++x) pixels.template operator()<1>(row + 4 * x * s.stride_w);
  }
}

struct Kernel {
  // The minimums are output rows and columns. Smaller outputs fall through to the generic code.
  int size, stride, min_rows, min_cols;
  DsconvFn* run[2];  // without and with relu
};
constexpr Kernel kKernels[] = {
    {3, 1, 1, 1, {dsconv_f3s1, dsconv_f3s1_with_relu}},
    {3, 2, 1, 1, {dsconv_f3s2, dsconv_f3s2_with_relu}},
    {5, 1, 2, 4, {dsconv_f5s1, dsconv_f5s1_with_relu}},
    {5, 2, 2, 4, {dsconv_f5s2, dsconv_f5s2_with_relu}},
};

template <bool kRelu>
void Block(const ConvShape& s, const float* in, const Filter& f, const float* bias, float* scratch, float* out) {
  int64_t in_width = s.w, flags = kernels::DetectCoreType() * kDsconvInOrder;
  // In place, the flags tell the kernel which edges need a border. A negative top or left instead
  // moves the start: with pad 1 and 2 leading zeros, top is -1 and one row of the plane is
  // skipped.
  if (f.InPlace(s)) {
    flags |= (f.top > 0) * kDsconvTop | (f.left > 0) * kDsconvLeft | (f.right > 0) * kDsconvRight |
             (f.bottom > 0) * kDsconvBottom;
    in += 4 * (std::max<int64_t>(-f.top, 0) * s.w + std::max<int64_t>(-f.left, 0));
  } else {
    in_width = f.window_cols;
    kernels::CopyWindow<4, kernels::Beyond::kZero>(in, s.h, s.w, -f.top, -f.left, f.window_rows, in_width, scratch);
    in = scratch;
  }
  for (const Kernel& k : kKernels)
    if (f.Is(s, k.size, k.stride) && s.out_h >= k.min_rows && s.out_w >= k.min_cols)
      return k.run[kRelu](in, s.out_h, s.out_w, in_width, s.out_w, f.taps, bias, out, flags);
  // Knows no border and reads the full s.kernel_h by s.kernel_w taps. That holds because a plane
  // used in place with a border, and a filter with its zeros cut off, are 3 x 3 cases that always
  // find a kernel above.
  DepthwiseRowsGeneric<kRelu>(s, in, in_width, f.taps, bias, out);
}

template <bool kRelu>
int Forward(const ConvShape& s, const ConvData& d) {
  const int64_t blocks = (s.c + 3) / 4, taps = 4 * s.Taps();
  const float* in = d.in;
  float* out = d.out;
  for (int64_t image = 0; image < s.n; ++image)
    for (int64_t block = 0; block < blocks; ++block, in += 4 * s.Pixels(), out += 4 * s.OutPixels()) {
      const float* weights = d.weights + block * taps;
      Filter f(s, weights, LeadingZeros(s, weights));
      // 3 x 3 taps of four channels. It must outlive the call of Block, as f.taps may point to it.
      float nine[36];
      if (f.rows < s.kernel_h) {
        // Keeps the lower right 3 x 3 taps. In a 5 x 5 filter the first one starts at float 4 * (5
        // * 2 + 2) = 48.
        for (int64_t row = 0; row < 3; ++row)
          std::copy_n(weights + 4 * (s.kernel_w * (s.kernel_h - 3 + row) + s.kernel_w - 3), 12, nine + 12 * row);
        f.taps = nine;
      }
      Block<kRelu>(s, in, f, d.bias + 4 * block, d.scratch, out);
    }
  return kOk;
}

}  // namespace

bool DepthwiseFits(const ConvShape& s) { return s.group == s.c && s.outputs == s.c; }

uint64_t DepthwiseWeightSize(const ConvShape& s) { return 4 * s.Taps() * base::RoundUp<uint64_t>(s.c, 4); }

void DepthwisePackWeights(const ConvShape& s, const float* raw, float* packed) {
  // With 6 channels the last two lanes of the second block are zeros.
  for (int64_t block = 0; block < s.c; block += 4)
    for (int64_t tap = 0; tap < s.Taps(); ++tap)
      for (int64_t channel = block; channel < block + 4; ++channel)
        *packed++ = channel < s.c ? raw[channel * s.Taps() + tap] : 0.0f;
}

uint64_t DepthwiseScratchSize(const ConvShape& s) {
  // Measured with the zeros left in. Cutting them off shrinks the window and lowers top and left,
  // while bottom and right stay the same, so Forward never needs more than this. The 16 is four
  // floats per pixel.
  const Filter f(s, nullptr, 0);
  return f.InPlace(s) ? 0 : 16 * f.window_rows * f.window_cols;
}

int DepthwiseForward(const ConvShape& s, const ConvData& d) { return Forward<false>(s, d); }
int DepthwiseForwardRelu(const ConvShape& s, const ConvData& d) { return Forward<true>(s, d); }

}  // namespace vrk
