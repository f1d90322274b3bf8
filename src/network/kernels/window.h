// Windows cut out of one plane; they may reach over its edges.
#pragma once

#include <arm_neon.h>

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace kernels {

enum class Beyond : uint8_t {  // what a window holds beyond the plane
  kZero,
  kMirror,  // the plane mirrored at its first or last pixel; 0 where the mirror lies outside as well
};

// The row or column of a plane that stands at place i, or -1 beyond it.
constexpr int64_t SourceOf(Beyond beyond, int64_t i, int64_t size) {
  if (beyond == Beyond::kMirror) i = i < 0 ? -i : i < size ? i : 2 * (size - 1) - i;
  return i >= 0 && i < size ? i : -1;
}

// Of `positions` places from `from` on, `step` apart: the first that is inside [0, size), and how many are.
struct Inside {
  int64_t begin = 0, count;
  Inside(int64_t from, int64_t step, int64_t positions, int64_t size) : count(positions) {
    if (from >= 0 && from + (positions - 1) * step < size) return;
    const auto reaching = [&](int64_t place) {
      return std::clamp<int64_t>((place - from + step - 1) / step, 0, positions);
    };
    begin = from < 0 ? reaching(0) : 0;
    count = from < size ? reaching(size) - begin : 0;
  }
};

// The part of a pooling window that lies inside the plane, along one axis.
struct PoolRange {
  int64_t begin, end;
  int64_t padded;  // length with padding
  PoolRange(int64_t window, int64_t stride, int64_t pad, int64_t position, int64_t extent) {
    const int64_t first = position * stride - pad, last = std::min(first + window, extent + pad);
    begin = std::max<int64_t>(first, 0);
    end = std::min(last, extent);
    padded = last - first;
  }
  int64_t Length() const { return end - begin; }
};

// How many pooling windows there are along one axis; the stride is at least 1. When either axis is `padded`, a last
// window that would begin behind the plane is left out.
inline int64_t PooledExtent(int64_t extent, int64_t window, int64_t stride, int64_t pad, bool round_up, bool padded) {
  const float steps = static_cast<float>(extent + 2 * pad - window) / static_cast<float>(stride);
  const auto windows = static_cast<int64_t>(round_up ? std::ceil(steps) : std::floor(steps)) + 1;
  const bool behind = (windows - 1) * stride - pad >= extent;
  return padded && behind ? windows - 1 : windows;
}

// Copies rows y to y + rows - 1 and columns x to x + cols - 1 of a plane of height x width pixels. The pixels of the
// window lie one behind the other.
template <int kLanes, Beyond kBeyond, class Element = float>
void CopyWindow(const Element* plane, int64_t height, int64_t width, int64_t y, int64_t x, int64_t rows, int64_t cols,
                Element* out) {
  const int64_t first = std::clamp<int64_t>(-x, 0, cols), last = std::clamp<int64_t>(width - x, first, cols);
  for (int64_t r = 0; r < rows; ++r, out += cols * kLanes) {
    const int64_t from = SourceOf(kBeyond, y + r, height);
    const Element* row = plane + from * width * kLanes;
    const auto fill = [&](int64_t begin, int64_t end) {
      if (kBeyond == Beyond::kZero || from < 0) {
        std::fill(out + begin * kLanes, out + end * kLanes, Element{});
        return;
      }
      for (int64_t c = begin; c < end; ++c) {
        const int64_t column = SourceOf(kBeyond, x + c, width);
        for (int i = 0; i < kLanes; ++i) out[c * kLanes + i] = column < 0 ? Element{} : row[column * kLanes + i];
      }
    };
    if (from < 0) {
      fill(0, cols);
    } else {
      fill(0, first);
      if (first < last) std::copy(row + (x + first) * kLanes, row + (x + last) * kLanes, out + first * kLanes);
      fill(last, cols);
    }
  }
}

// Windows side by side at stride 1 have most pixels in common: each is loaded once. Calls step(column, pixel) for the
// columns of one row of the windows, in order; pixel(i) belongs to window i. There is at least one column.
template <int kWindows, class Step>
[[gnu::always_inline]] inline void Slide(const float* row, int64_t cols, Step step) {
  // Pixel n lies at n % kWindows. A whole turn is unrolled, so that every place is a register and no pixel moves.
  float32x4_t ring[kWindows];
  for (int i = 0; i < kWindows - 1; ++i) ring[i] = vld1q_f32(row + 4 * i);
  for (int64_t x = 0;; x += kWindows) {
#pragma GCC unroll 16
    for (int turn = 0; turn < kWindows; ++turn) {
      ring[(turn + kWindows - 1) % kWindows] = vld1q_f32(row + 4 * (x + turn + kWindows - 1));
      step(x + turn, [&](int i) { return ring[(turn + i) % kWindows]; });
      if (x + turn + 1 == cols) return;
    }
  }
}

}  // namespace kernels
