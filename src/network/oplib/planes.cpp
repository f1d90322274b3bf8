/*
 * Converts between separate planes of floats and pixels of four floats, and pads planes with
 * zeros. The conversions pick a template by the number of planes, so that the inner loops know it
 * at compile time. The padding functions all end in the parallel one, which copies a window that
 * is larger than the plane.
 */
#include "network/oplib/planes.h"

#include "network/kernels/transpose.h"
#include "network/kernels/window.h"
#include "network/oplib/parallel.h"

namespace oplib {
namespace {

template <int kLanes>
void Join(const float* planes, int64_t height, int64_t width, int64_t y, int64_t x, int64_t rows, int64_t cols,
          float border, float* pixels) {
  const kernels::Inside down(y, 1, rows, height), across(x, 1, cols, width);
  // The right border of a row and the left border of the next are one run.
  int64_t done = 0;
  // `done` counts the pixels written so far. In a window 4 wide whose columns 1 and 2 lie inside,
  // row 0 ends at pixel 3, and the call for row 1 fills pixels 3 and 4.
  const auto border_up_to = [&](int64_t end) {
    for (; done < end; ++done) vst1q_f32(pixels + 4 * done, vdupq_n_f32(border));
  };
  for (int64_t r = down.begin; r < down.begin + down.count && across.count > 0; ++r) {
    border_up_to(r * cols + across.begin);
    kernels::JoinPlanes<kLanes>(planes + (y + r) * width + x + across.begin, height * width, across.count,
                                pixels + 4 * done);
    done += across.count;
  }
  // Fills the rest below the last row inside, or the whole window if it misses the planes.
  border_up_to(rows * cols);
}

template <int kLanes>
void Split(const float* pixels, int64_t cols, int64_t height, int64_t width, float* planes) {
  // Without surplus columns the rows lie back to back and can be split in one go.
  if (cols == width) return kernels::SplitPlanes<kLanes>(pixels, height * width, height * width, planes);
  for (int64_t r = 0; r < height; ++r)
    kernels::SplitPlanes<kLanes>(pixels + 4 * r * cols, height * width, width, planes + r * width);
}

}  // namespace

void JoinWindow(const float* planes, int count, int64_t height, int64_t width, int64_t y, int64_t x, int64_t rows,
                int64_t cols, float border, float* pixels) {
  // `count` has to be from 1 to 4, as it picks the entry unchecked.
  static constexpr std::array kJoin = {Join<1>, Join<2>, Join<3>, Join<4>};
  kJoin[count - 1](planes, height, width, y, x, rows, cols, border, pixels);
}

void SplitWindow(const float* pixels, int64_t cols, int count, int64_t height, int64_t width, float* planes) {
  static constexpr std::array kSplit = {Split<1>, Split<2>, Split<3>, Split<4>};
  kSplit[count - 1](pixels, cols, height, width, planes);
}

void zero_pad_planes(const float* src, int64_t height, int64_t width, int64_t planes, int64_t left, int64_t right,
                     int64_t top, int64_t bottom, float* dst) {
  // This function takes top before bottom, but the one it calls takes bottom first, hence the
  // swapped order.
  pad_planes_zero_parallel(OpContext{}, src, height, width, planes, left, right, bottom, top, dst);
}

void pad_planes_zero(const float* src, int64_t height, int64_t width, int64_t planes, int64_t left, int64_t right,
                     int64_t bottom, int64_t top, float* dst) {
  pad_planes_zero_parallel(OpContext{}, src, height, width, planes, left, right, bottom, top, dst);
}

void pad_planes_zero_parallel(const OpContext& context, const float* src, int64_t height, int64_t width, int64_t planes,
                              int64_t left, int64_t right, int64_t bottom, int64_t top, float* dst) {
  // The window starts at -top and -left. Pads of 1 turn a 3x4 plane into 5x6.
  const int64_t rows = top + height + bottom, cols = left + width + right;
  ForRanges(context, planes, [&](int64_t begin, int64_t end, int) {
    for (int64_t plane = begin; plane < end; ++plane)
      kernels::CopyWindow<1, kernels::Beyond::kZero>(src + plane * height * width, height, width, -top, -left, rows,
                                                     cols, dst + plane * rows * cols);
  });
}

}  // namespace oplib
