// Regions of a feature map, their bins, and values between pixels.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <optional>

#include "base/numeric.h"
#include "network/kernels/lanes.h"

namespace kernels {

struct Region {
  int64_t image;
  float x1, y1, x2, y2;
};

// A record is image index, x1, y1, x2, y2. Nothing when the index lies outside the batch or a value is not below 2^24.
inline std::optional<Region> ReadRegion(const std::array<float, 5>& record, int64_t images) {
  const auto [index, x1, y1, x2, y2] = record;
  if (!std::ranges::all_of(record, [](float v) { return std::abs(v) < 1 << 24; })) return {};
  if (!(index > -1) || static_cast<int64_t>(index) >= images) return {};
  return Region{static_cast<int64_t>(index), x1, y1, x2, y2};
}

// Whole pixels along one axis, within the map.
struct IntSpan {
  int64_t begin, end;
  IntSpan(double begin, double end, int64_t extent)
      : begin(std::clamp<int64_t>(base::Saturate<int64_t>(begin), 0, extent)),
        end(std::clamp<int64_t>(base::Saturate<int64_t>(end), 0, extent)) {}
  int64_t Length() const { return end - begin; }
};

// One axis of a region that begins at a whole pixel. A bin takes all pixels that it touches.
struct RoiAxis {
  double start;
  float size;  // of a bin

  // The edges are scaled to the map and rounded; both belong to the region.
  static RoiAxis Rounded(float low, float high, float scale, int64_t bins) {
    const double first = std::round(double{scale * low}), last = std::round(double{scale * high});
    return {first, static_cast<float>(std::max(last - first, 0.) + 1) / static_cast<float>(bins)};
  }
  IntSpan Bin(int64_t bin, int64_t extent) const {
    return IntSpan(std::floor(static_cast<float>(bin) * size) + start,
                   std::ceil(static_cast<float>(bin + 1) * size) + start, extent);
  }
};

// One axis of a position-sensitive region: scaled around its centre, then rounded to whole pixels of the network's
// input.
struct PsRoiAxis {
  float start, size;
  PsRoiAxis(float low, float high, float region_scale, float spatial_scale, int64_t bins) {
    const float half = (high - low) * region_scale * 0.5f;
    start = static_cast<float>(std::round(double{std::fma(low + high, 0.5f, -half)}) * spatial_scale);
    const auto end = static_cast<float>((std::round(double{std::fma(low + high, 0.5f, half)}) + 1) * spatial_scale);
    size = std::max(end - start, 0.1f) / static_cast<float>(bins);
  }
  IntSpan Bin(int64_t bin, int64_t extent) const {
    return IntSpan(std::floor(std::fma(static_cast<float>(bin), size, start)),
                   std::ceil(std::fma(static_cast<float>(bin + 1), size, start)), extent);
  }
};

// The mean of cell(y, x) over a bin, summed row by row; 0 for an empty one.
template <class Cell>
float BinMean(const IntSpan& rows, const IntSpan& columns, Cell cell) {
  if (rows.Length() < 1 || columns.Length() < 1) return 0;
  float sum = 0;
  for (int64_t y = rows.begin; y < rows.end; ++y)
    for (int64_t x = columns.begin; x < columns.end; ++x) sum += cell(y, x);
  return sum / static_cast<float>(rows.Length() * columns.Length());
}

// One axis of a region whose bins are sampled at even distances.
struct SampledAxis {
  static constexpr int64_t kMaxSamples = 4096;

  float start, size, step;
  int64_t samples;  // of a bin

  // With `wanted` below 1 there is a sample for each pixel of a bin.
  SampledAxis(float low, float high, float scale, int64_t bins, int64_t wanted)
      : start(scale * low), size(std::max(scale * high - start, 1.f) / static_cast<float>(bins)) {
    samples = wanted > 0 ? wanted : base::Saturate<int64_t>(std::ceil(size));
    step = size / static_cast<float>(samples);
  }
  // A sample counts within one pixel around the map, where it has the value of the edge. Further out: nothing.
  std::optional<float> Place(int64_t bin, int64_t sample, int64_t extent) const {
    const float at = std::fma(static_cast<float>(sample) + 0.5f, step, std::fma(size, static_cast<float>(bin), start));
    if (!(at >= -1 && at <= static_cast<float>(extent))) return {};
    return std::clamp(at, 0.f, static_cast<float>(extent - 1));
  }
};

// Adds the value between four pixels to a sum of one float or four. (y, x) lies in the map, whose pixels are at(y, x).
template <class V, class At>
V AddBetween(V sum, float y, float x, int64_t height, int64_t width, At at) {
  const auto top = static_cast<int64_t>(y), left = static_cast<int64_t>(x);
  const int64_t low = std::min(top + 1, height - 1), right = std::min(left + 1, width - 1);
  const float v = y - static_cast<float>(top), u = x - static_cast<float>(left);
  sum = Fma(at(top, right), All<V>((1 - v) * u), sum);
  sum = Fma(at(top, left), All<V>((1 - v) * (1 - u)), sum);
  sum = Fma(at(low, left), All<V>(v * (1 - u)), sum);
  return Fma(at(low, right), All<V>(v * u), sum);
}

}  // namespace kernels
