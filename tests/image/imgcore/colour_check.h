// Compares colour kernels with their definition, pixel by pixel: widths 1 to 40, packed and padded rows, in memory that
// ends where the image ends.
#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <functional>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "image/imgcore/test_image.h"

namespace colour_check {

// Values followed by a page that nobody may touch: vector code that reads or writes too far ends the test.
template <class T>
class Guarded {
 public:
  explicit Guarded(const std::vector<T>& values) : count_(values.size()) {
    const size_t page = sysconf(_SC_PAGESIZE);
    size_ = (count_ * sizeof(T) + page - 1) / page * page + page;
    block_ = static_cast<uint8_t*>(mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    mprotect(block_ + size_ - page, page, PROT_NONE);
    data_ = reinterpret_cast<T*>(block_ + size_ - page) - count_;
    std::copy(values.begin(), values.end(), data_);
  }
  Guarded(const Guarded&) = delete;
  ~Guarded() { munmap(block_, size_); }

  T* data() { return data_; }
  std::vector<T> Values() const { return {data_, data_ + count_}; }

 private:
  size_t count_, size_;
  uint8_t* block_;
  T* data_;
};

template <class T>
std::vector<T> Noise(size_t count) {
  static std::mt19937 generator;
  std::vector<T> values(count);
  for (T& value : values) {
    // Extreme values are frequent, so that sums saturate.
    const int byte = generator() % 4 == 0 ? generator() % 2 * 255 : generator() % 256;
    value = std::is_floating_point_v<T> ? static_cast<T>(byte / 255.0) : static_cast<T>(byte);
  }
  return values;
}

template <class T>
using Kernel = void (*)(int height, int width, int in_stride, const T* in, int out_stride, T* out);

// What a pixel becomes. Layouts are written as channels in memory order; Y is gray. `grouped` tells whether the column
// belongs to a whole group of eight.
template <class T>
std::vector<T> ConvertPixel(std::string_view from, const T* in, std::string_view to, bool grouped) {
  const auto channel = [&](char name) {
    const size_t at = from == "Y" && name != 'A' ? 0 : from.find(name);
    return at == from.npos ? (std::is_floating_point_v<T> ? T{1} : T{255}) : in[at];
  };
  if (to == "Y" && from != "Y") {
    const T b = channel('B'), g = channel('G'), r = channel('R');
    if constexpr (std::is_floating_point_v<T>) {
      if (grouped) return {std::fma(0.299f, r, std::fma(0.114f, b, 0.587f * g))};
      return {std::fma(0.587f, g, std::fma(0.299f, r, 0.114f * b))};
    } else {
      return {static_cast<T>((29 * b + 150 * g + 77 * r + 128) / 256)};
    }
  }
  std::vector<T> out;
  for (char name : to) out.push_back(channel(name));
  return out;
}

template <class T>
void ExpectConversion(std::string_view name, Kernel<T> run, std::string_view from, std::string_view to) {
  constexpr int kHeight = 2;
  for (int width = 1; width <= 40; ++width) {
    for (int gap : {0, 5}) {
      const int in_stride = width * from.size() + gap, out_stride = width * to.size() + gap;
      Guarded<T> in(Noise<T>(kHeight * in_stride)), out(Noise<T>(kHeight * out_stride));
      std::vector<T> expected = out.Values();
      for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < width; ++x) {
          const auto pixel = ConvertPixel(from, in.data() + y * in_stride + x * from.size(), to, x < width / 8 * 8);
          std::copy(pixel.begin(), pixel.end(), expected.begin() + y * out_stride + x * to.size());
        }
      }
      run(kHeight, width, in_stride, in.data(), out_stride, out.data());
      ASSERT_EQ(out.Values(), expected) << name << ", width " << width << ", gap " << gap;
    }
  }
}

// Where the chroma of a 4:2:0 image lies in its buffer, behind height * stride bytes of luma.
enum class Place {
  kPairsUv,    // rows with the stride of the luma
  kPairsVu,    // the same
  kTwoToARow,  // U rows, then V rows, two in each stride row
  kHalfUv,     // U rows, then V rows, of half the stride
  kHalfVu,     // V rows, then U rows
  kTightUv,    // U rows, then V rows, without gaps behind luma rows that have them
  kPackedUv,   // without any gaps
  kPackedVu,
  kPackedPlanes
};

struct YuvBuffer {
  Place place;
  int height, width, stride;

  YuvBuffer(Place place, int height, int width, int gap)
      : place(place), height(height), width(width), stride(place >= Place::kPackedUv ? width : width + gap) {}

  size_t Size() const {
    const int blocks = (width + 1) / 2 * ((height + 1) / 2);
    if (place >= Place::kPackedUv) return height * width + 2 * blocks;
    // The last pair of an odd width is a byte longer than the row.
    return stride * (height + (height + 1) / 2) + (width % 2 != 0 && stride == width);
  }
  size_t Luma(int y, int x) const { return y * stride + x; }
  size_t Chroma(char plane, int row, int column) const {
    const int columns = (width + 1) / 2, rows = (height + 1) / 2, luma = height * stride;
    const bool v = plane == 'V';
    switch (place) {
      case Place::kPairsUv:
        return luma + row * stride + 2 * column + v;
      case Place::kPairsVu:
        return luma + row * stride + 2 * column + !v;
      case Place::kTwoToARow:
        row += v ? height / 2 : 0;
        return luma + row / 2 * stride + row % 2 * columns + column;
      case Place::kHalfUv:
        return luma + (v ? luma / 4 : 0) + row * (stride / 2) + column;
      case Place::kHalfVu:
        return luma + (v ? 0 : luma / 4) + row * (stride / 2) + column;
      case Place::kPackedUv:
        return luma + 2 * (row * columns + column) + v;
      case Place::kPackedVu:
        return luma + 2 * (row * columns + column) + !v;
      case Place::kTightUv:
      case Place::kPackedPlanes:
        return luma + (row + (v ? rows : 0)) * columns + column;
    }
    return 0;
  }
};

// The planes of a packed image of even size in memory of their own: luma, then the pairs, or U and V. Each has its own
// gap behind its rows.
inline std::vector<TestImage<uint8_t>> PlanesApart(int height, int width, const uint8_t* packed,
                                                   std::initializer_list<int> gaps) {
  const int chroma_width = gaps.size() == 2 ? width : width / 2;
  std::vector<TestImage<uint8_t>> planes;
  for (const int gap : gaps) {
    const bool luma = planes.empty();
    planes.emplace_back(luma ? height : height / 2, luma ? width : chroma_width, 1, gap);
    planes.back().Fill([&](int, int, int) { return *packed++; });
  }
  return planes;
}
inline void PackAgain(const std::vector<TestImage<uint8_t>>& planes, uint8_t* packed) {
  for (const auto& plane : planes) {
    EXPECT_TRUE(plane.GapsAreWhole());
    for (int y = 0; y < plane.height; ++y) packed = std::copy_n(&plane.At(0, y), plane.width, packed);
  }
}

struct Decoding {
  int shift, luma, black, b_u, g_u, g_v, r_v, half;
};
// Which colour of a block gives its chroma.
enum class BlockColour {
  kTopLeft,
  kMean,           // rounded down
  kMeanOfColumns,  // the mean of the means of both columns, rounded up each time
};
struct Encoding {
  int y_shift, y[4], shift, u[4], v[4];  // weights of B, G and R, and what is added
  BlockColour chroma = BlockColour::kTopLeft;
};

inline uint8_t Clamp(int value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); }

// The images that a YUV conversion is tried with.
struct Sweep {
  bool odd_sizes = true;
  int first_width = 1, last_width = 40;
};

inline void ExpectDecoding(std::string_view name, Kernel<uint8_t> run, const Decoding& set, Place place,
                           std::string_view to, const Sweep& sweep = {}) {
  for (int width = sweep.first_width; width <= sweep.last_width; ++width) {
    for (int height : {3, 4, 6}) {
      if (!sweep.odd_sizes && (width % 2 != 0 || height % 2 != 0)) continue;
      for (int gap : {0, 6}) {
        const YuvBuffer yuv(place, height, width, gap);
        const int out_stride = width * to.size() + gap;
        Guarded<uint8_t> in(Noise<uint8_t>(yuv.Size())), out(Noise<uint8_t>(height * out_stride));
        std::vector<uint8_t> expected = out.Values();
        for (int y = 0; y < height; ++y) {
          for (int x = 0; x < width; ++x) {
            const int u = in.data()[yuv.Chroma('U', y / 2, x / 2)] - 128;
            const int v = in.data()[yuv.Chroma('V', y / 2, x / 2)] - 128;
            const int luma = set.luma * std::max(in.data()[yuv.Luma(y, x)] - set.black, 0) + set.half;
            const uint8_t bgra[] = {Clamp((luma + set.b_u * u) >> set.shift),
                                    Clamp((luma + set.g_u * u + set.g_v * v) >> set.shift),
                                    Clamp((luma + set.r_v * v) >> set.shift), 255};
            const auto pixel = ConvertPixel<uint8_t>("BGRA", bgra, to, false);
            std::copy(pixel.begin(), pixel.end(), expected.begin() + y * out_stride + x * to.size());
          }
        }
        run(height, width, yuv.stride, in.data(), out_stride, out.data());
        ASSERT_EQ(out.Values(), expected) << name << ", " << width << " x " << height << ", gap " << gap;
      }
    }
  }
}

inline void ExpectEncoding(std::string_view name, Kernel<uint8_t> run, const Encoding& set, Place place,
                           std::string_view from, const Sweep& sweep = {}) {
  for (int width = sweep.first_width; width <= sweep.last_width; ++width) {
    for (int height : {3, 4, 6}) {
      if (!sweep.odd_sizes && (width % 2 != 0 || height % 2 != 0)) continue;
      for (int gap : {0, 6}) {
        const YuvBuffer yuv(place, height, width, gap);
        const int in_stride = width * from.size() + gap;
        Guarded<uint8_t> in(Noise<uint8_t>(height * in_stride)), out(Noise<uint8_t>(yuv.Size()));
        std::vector<uint8_t> expected = out.Values();
        const auto pixel = [&](int y, int x) {
          return ConvertPixel<uint8_t>(from, in.data() + y * in_stride + x * from.size(), "BGR", false);
        };
        const auto weigh = [&](const int* weights, int shift, const auto& bgr) {
          return Clamp((weights[0] * bgr[0] + weights[1] * bgr[1] + weights[2] * bgr[2] + weights[3]) >> shift);
        };
        for (int y = 0; y < height; ++y) {
          for (int x = 0; x < width; ++x) {
            expected[yuv.Luma(y, x)] = weigh(set.y, set.y_shift, pixel(y, x));
            if (y % 2 != 0 || x % 2 != 0) continue;
            // At the end of an odd side the last pixels stand for those that are missing.
            const int right = std::min(x + 1, width - 1), lower = std::min(y + 1, height - 1);
            int bgr[3];
            for (int c = 0; c < 3; ++c) {
              const int first[] = {pixel(y, x)[c], pixel(lower, x)[c]};
              const int second[] = {pixel(y, right)[c], pixel(lower, right)[c]};
              bgr[c] = first[0];
              if (set.chroma == BlockColour::kMean) bgr[c] = (first[0] + first[1] + second[0] + second[1]) / 4;
              if (set.chroma == BlockColour::kMeanOfColumns) {
                bgr[c] = ((first[0] + first[1] + 1) / 2 + (second[0] + second[1] + 1) / 2 + 1) / 2;
              }
            }
            expected[yuv.Chroma('U', y / 2, x / 2)] = weigh(set.u, set.shift, bgr);
            expected[yuv.Chroma('V', y / 2, x / 2)] = weigh(set.v, set.shift, bgr);
          }
        }
        run(height, width, in_stride, in.data(), yuv.stride, out.data());
        ASSERT_EQ(out.Values(), expected) << name << ", " << width << " x " << height << ", gap " << gap;
      }
    }
  }
}

}  // namespace colour_check
