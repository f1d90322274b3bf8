// Windows cut out of one plane; they may reach over its edges.
#pragma once

#include <algorithm>
#include <cstdint>

namespace vrk {

enum class Beyond : uint8_t {  // what a window holds beyond the plane
  kZero,
  kMirror,  // the plane mirrored at its first or last pixel; 0 where the mirror lies outside as well
  kKeep,    // what was there before
};

// The row or column of a plane that stands at place i, or -1 beyond it.
constexpr int64_t SourceOf(Beyond beyond, int64_t i, int64_t size) {
  if (beyond == Beyond::kMirror) i = i < 0 ? -i : i < size ? i : 2 * (size - 1) - i;
  return i >= 0 && i < size ? i : -1;
}

// Copies rows y to y + rows - 1 and columns x to x + cols - 1 of a plane of height x width pixels. The pixels of the
// window lie one behind the other.
template <int kFloats, Beyond kBeyond>
void CopyWindow(const float* plane, int64_t height, int64_t width, int64_t y, int64_t x, int64_t rows, int64_t cols,
                float* out) {
  const int64_t first = std::clamp<int64_t>(-x, 0, cols), last = std::clamp<int64_t>(width - x, first, cols);
  for (int64_t r = 0; r < rows; ++r, out += cols * kFloats) {
    const int64_t from = SourceOf(kBeyond, y + r, height);
    const float* row = plane + from * width * kFloats;
    const auto fill = [&](int64_t begin, int64_t end) {
      if (kBeyond == Beyond::kKeep) return;
      if (kBeyond == Beyond::kZero || from < 0)
        return (void)std::fill(out + begin * kFloats, out + end * kFloats, 0.0f);
      for (int64_t c = begin; c < end; ++c) {
        const int64_t column = SourceOf(kBeyond, x + c, width);
        for (int i = 0; i < kFloats; ++i) out[c * kFloats + i] = column < 0 ? 0.0f : row[column * kFloats + i];
      }
    };
    if (from < 0) {
      fill(0, cols);
    } else {
      fill(0, first);
      if (first < last) std::copy(row + (x + first) * kFloats, row + (x + last) * kFloats, out + first * kFloats);
      fill(last, cols);
    }
  }
}

}  // namespace vrk
